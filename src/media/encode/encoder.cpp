#include "media/encode/encoder.h"

#include <algorithm>

#include "commands/memory_commands.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_cache.h"
#include "d3d9/resources/stand_ins.h"
#include "media/encode/buffer_descriptions.h"
#include "media/os/kernel_table.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

template <class Record>
HRESULT Answer(std::span<uint8_t> output, const Record& record) {
    return WriteRecord(output, record) ? S_OK : E_INVALIDARG;
}

SEncodeControl MakeControl(bool isCallerControlled) {
    return {{}, isCallerControlled ? SEncodeControl::kCallerControl : 0};
}

// The video engine is told of one layout for all pictures.
bool HasUsableSurfaces(const SEncodePicture& picture) {
    const MediaOsSurface& source = picture.source;
    const auto isLikeSource = [&](const MediaOsSurface& surface) {
        return HoldsFrame(surface, picture.size) && surface.pitch == source.pitch &&
               surface.GetRow(surface.uPlane) == source.GetRow(source.uPlane);
    };
    const auto isAbsentOrLikeSource = [&](const MediaOsSurface& surface) {
        return !surface.IsLive() || isLikeSource(surface);
    };
    if (!HoldsFrame(source, picture.size))
        return false;
    // The engine reconstructs whole macroblocks, whose last rows must not run into the chroma.
    return !picture.IsPacked() ||
           (source.GetRow(source.uPlane) >= picture.size.GetHeight() &&
               isLikeSource(picture.reconstructed) &&
               std::ranges::all_of(picture.packing.references, isAbsentOrLikeSource));
}

} // namespace

HRESULT CEncoder::Initialize() {
    const SEncoderSetup& setup = context_.setup;
    if (const HRESULT result = context_.OpenGpuContexts(); result < 0)
        return result;
    CKernelTable kernels;
    if (!kernels.Open(setup.caps.kernelTable, EKernelTableKind::Plain))
        return E_FAIL;
    codec_ = setup.IsAvc() ? NewAvcCodec(context_) : NewMpeg2Codec(context_);
    if (!codec_ || context_.AllocateBuffers() < 0 || buffers_.Initialize() < 0 ||
        (setup.Packs() && packer_.Initialize() < 0))
        return E_OUTOFMEMORY;
    const HRESULT result = codec_->Initialize(kernels);
    isCounted_ = result >= 0 && context_.device.IsSet(EAdapterFlag::NoDecodeLockWithEncoder);
    context_.device.encoderCount += isCounted_;
    // Of the client's surfaces only source pictures are waited for. The engine may still write into
    // others when they are destroyed, so none of them may serve as a new surface at once.
    if (result >= 0)
        context_.device.GetDevice().GetResourceCache()->SwitchOff();
    return result;
}

CEncoder::~CEncoder() {
    context_.device.encoderCount -= isCounted_;
}

HRESULT CEncoder::ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) {
    const EEncodeFunction function{arguments.Function};
    const std::span<uint8_t> input = GetBytes(arguments.pPrivateInput);
    const std::span<uint8_t> output = GetBytes(arguments.pPrivateOutput);
    switch (function) {
    case EEncodeFunction::Search:
    case EEncodeFunction::Pack:
    case EEncodeFunction::SearchAndPack:
        return Do(function, input);
    case EEncodeFunction::GetBufferCount:
        return GetEncodeBufferCount(context_.setup, output);
    case EEncodeFunction::GetBufferDescriptions:
        return GetEncodeBufferDescriptions(context_.setup, output);
    case EEncodeFunction::GetControlCaps:
        return Answer(output, MakeControl(true));
    case EEncodeFunction::GetControl:
        return Answer(output, MakeControl(context_.setup.isCallerControlled));
    case EEncodeFunction::SetControl:
        return SetControl(input);
    case EEncodeFunction::GetMacroblockLayout:
        return Answer(output, codec_->QueryBufferInfo());
    case EEncodeFunction::QueryStatus:
        return QueryStatus(output);
    default:
        return E_INVALIDARG;
    }
}

HRESULT CEncoder::SetControl(std::span<const uint8_t> input) {
    SEncoderSetup& setup = context_.setup;
    SEncodeControl control;
    if (!ReadRecord(input, control))
        return E_INVALIDARG;
    if (setup.isCallerControlled)
        return S_OK;
    if (!(control.flags & control.kCallerControl) || !setup.Searches()) {
        setup.comesInParts = false;
        setup.partCount = 1;
        return S_OK;
    }
    if (const HRESULT result = codec_->SetAlternateKernelMode(); result < 0)
        return result;
    setup.isCallerControlled = true;
    setup.settings.usesHme = setup.settings.usesSuperHme = false;
    setup.settings.walker = EWalkerMode::None;
    return S_OK;
}

// A batch that jumps to another without coming back can't say that it has finished.
HRESULT CEncoder::QueryStatus(std::span<uint8_t> output) {
    if (output.size() < sizeof(SEncodeStatusReport))
        return E_INVALIDARG;
    context_.status.Query(
        output, {.packing = !context_.device.IsSet(EAdapterFlag::NoSecondLevelVideoBatches),
                    .kernels = context_.setup.settings.walker != EWalkerMode::None});
    return S_OK;
}

bool CEncoder::CanDo(EEncodeFunction function) const {
    const SEncoderSetup& setup = context_.setup;
    if (function == EEncodeFunction::SearchAndPack)
        return setup.mode == EEncodeMode::Full;
    return function == EEncodeFunction::Search ? setup.Searches() : setup.Packs();
}

HRESULT CEncoder::Do(EEncodeFunction function, std::span<const uint8_t> input) {
    SEncodeInput request;
    if (!CanDo(function) || !ReadRecord(input, request))
        return E_INVALIDARG;
    SEncodePicture picture;
    picture.function = function;
    HRESULT result = buffers_.Take(request, *codec_, picture);
    if (buffers_.WasReadWhole() && !std::exchange(hasReported_, true))
        codec_->WriteReport();
    if (result == S_FALSE)
        return S_OK;
    if (result >= 0)
        result = Encode(picture);
    if (result < 0 || picture.IsPacked())
        buffers_.DropPackedHeaders();
    return result;
}

HRESULT CEncoder::Encode(SEncodePicture& picture) {
    HRESULT result = codec_->PreparePicture(picture);
    if (result < 0)
        return result;
    if (!HasUsableSurfaces(picture))
        return E_INVALIDARG;
    if (picture.IsPacked() && packer_.MakeRoom(picture) < 0)
        return E_OUTOFMEMORY;

    if (!WaitForSurfaces(picture))
        return E_OUTOFMEMORY;
    context_.device.workloadTag.BeginPicture();
    context_.status.Begin(picture);
    if (picture.IsSearched())
        result = Search(picture);
    if (result >= 0)
        result = picture.IsPacked() ? Pack(picture) : SubmitKernelTag(picture);
    if (result < 0)
        return result;

    context_.status.Commit();
    codec_->CommitPicture(picture);
    if (context_.setup.comesInParts)
        buffers_.CountPart();
    return S_OK;
}

bool CEncoder::WaitForSurfaces(const SEncodePicture& picture) {
    const auto wait = [&](uint32_t slot, const MediaOsResource& source) {
        return context_.device.WaitForResources(slot, source, D3d::EGpuUse::Read);
    };
    const auto waitInKernels = [&](const MediaOsResource& source) {
        return wait(context_.GetKernelSlot(), source);
    };
    return (!picture.IsSearched() ||
               (waitInKernels(picture.source) &&
                   std::ranges::all_of(picture.searchedSources, waitInKernels))) &&
           (!picture.IsPacked() || wait(context_.GetPackingSlot(), picture.source)) &&
           (!OwesReconstructed(picture) ||
               context_.device.WaitForResources(
                   context_.GetPackingSlot(), picture.reconstructed, D3d::EGpuUse::Write));
}

bool CEncoder::OwesReconstructed(const SEncodePicture& picture) const {
    return !context_.setup.Searches() && picture.reconstructed.resource->GetStandIns().shownPicture;
}

HRESULT CEncoder::Search(const SEncodePicture& picture) {
    const HRESULT result = codec_->RunKernels(picture);
    return result < 0 ? result : context_.turns.SignalSearched();
}

HRESULT CEncoder::Pack(const SEncodePicture& picture) {
    // A request that has itself searched waits for all signals of searches: any before its own are
    // left from requests that failed.
    HRESULT result = context_.turns.WaitForSearched(picture.IsSearched());
    if (result >= 0)
        result = packer_.Pack(*codec_, picture);
    // Every picture signals, which also keeps the kernels from getting around the ring of
    // macroblock data.
    if (result >= 0)
        result = context_.turns.SignalPacked();
    if (result >= 0)
        result = packer_.SubmitTag(picture);
    return result >= 0 && OwesReconstructed(picture)
               ? D3d::ShowWholePicture(*picture.reconstructed.GetSubresource())
               : result;
}

HRESULT CEncoder::SubmitKernelTag(const SEncodePicture& picture) {
    using namespace V6HDL;
    constexpr uint32_t kAddressWord = FlushAndWrite::kAddress.word;
    const uint32_t patchId = context_.setup.caps.patchIds.render.pipeControl;
    const uint32_t offset = context_.status.GetTagOffset(picture.function);
    FlushAndWrite flush;
    flush.Set(flush.kRenderTargetCache, true);
    flush.Set(flush.kPostSync, EPostSync::Data);
    flush.Set(flush.kVorn7GlobalAddress, patchId & 1);
    flush.Set(flush.kVorn6GlobalAddress, true);
    flush.Set(flush.kLow, context_.status.GetTag());

    CCommandBuffer commands(context_.device, context_.GetKernelSlot());
    context_.BeginBatch(commands, EEncodeStage::Macroblocks, picture.type);
    const uint32_t buffer = commands.AddResource(context_.status.GetBuffer(), true);
    if (context_.setup.caps.IsVorn7_5()) {
        // Generation 6 has a flag in the word of the address. Here that bit belongs to the address,
        // so the flag is left out.
        commands.AddPatchLocation(buffer, offset, commands.GetOffset() + 4 * kAddressWord, patchId);
    } else {
        AddressPair address;
        address.Set(address.kIsUsed, true);
        address.Set(address.kAllocation, buffer);
        address.Set(address.kOffset, offset);
        commands.Write(AddressPair::BlockHeader(flush.kHeader, 1), address);
    }
    commands.Write(flush);
    return commands.Submit() < 0 ? E_OUTOFMEMORY : S_OK;
}

} // namespace Media
