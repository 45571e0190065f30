#include "media/decode/vc1/vc1_engine_decoder.h"

#include "media/decode/vc1/engine_commands.h"
#include "media/decode/vc1/engine_objects.h"
#include "media/decode/vc1/engine_prediction.h"
#include "media/os/guids.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

// Room for all commands of a picture but its slices: buffers, prediction, picture, direct mode and
// the jump to the macroblocks, or the copies of a skipped picture.
constexpr uint32_t kPictureBytes = 320;

// The bytes of a row of a bit plane. Each byte has the bits of two macroblocks.
uint32_t GetBitplanePitch(const SPicture& picture) {
    return (picture.widthInMbs + 1) / 2;
}

// Whether the first slice says that the picture is skipped. Applications that leave the picture's
// header to the engine tell it in this way.
bool IsMarkedAsSkipped(const SCompressedBuffers& buffers) {
    constexpr uint16_t kNoMacroblocks = 0xFFFF;
    const auto slices = buffers.slices.GetRecords<DXVA_SliceInfo>();
    return !slices.empty() && slices[0].wMBbitOffset == kNoMacroblocks;
}

} // namespace

bool CVc1EngineDecoder::HasSecondOutputKernel() const {
    return !setup_.IsSet(EAdapterFlag::NoVc1SecondOutput);
}

bool CVc1EngineDecoder::UsesFieldSurfaces() const {
    return setup_.hasVc1OddHeight && picture_.isInterlacedField && HasOddHeight(picture_.target);
}

HRESULT CVc1EngineDecoder::Initialize() {
    if (const HRESULT result = CEngineDecoder::Initialize(); result < 0)
        return result;
    const auto allocateVectors = [&](COwnedSurface& vectors) {
        return vectors.CreateCodecBuffer(
                   setup_.device, setup_.GetMaxMacroblocks() * (dialect_.isVorn6 ? 8 : 64)) >= 0;
    };
    const bool hasExtraPicture = dialect_.isVorn6 && CMpeg2ExtraPicture::IsWanted(setup_);
    const bool isAllocated =
        (IsBitstream() ? slices_.Allocate(setup_) &&
                             std::ranges::all_of(directVectors_, allocateVectors) &&
                             allocateVectors(zeroVectors_) &&
                             MediaOs_FillResource(zeroVectors_, zeroVectors_.GetSize(), 0) >= 0
                       : batches_.Allocate(setup_, Vc1Macroblock::kBytes)) &&
        (!setup_.hasVc1OddHeight || fieldSurfaces_.Allocate(setup_)) &&
        (!hasExtraPicture || extraPicture_.Allocate(setup_.device));
    canMakeSecondOutput_ = HasSecondOutputKernel() && secondOutput_.Create(dialect_);
    // Players of the public mode hardly ever ask for a second output, so there its kernel may be
    // missing.
    const bool isComplete =
        canMakeSecondOutput_ || !HasSecondOutputKernel() || setup_.guid == DXVA2_ModeVC1_D;
    return isAllocated && isComplete ? S_OK : E_INVALIDARG;
}

bool CVc1EngineDecoder::ParsePictureParameters(const CRecordBuffer& buffer) {
    const auto* parameters = buffer.GetRecord<DXVA_PictureParameters>();
    const EPictureStructure structure = picture_.structure;
    const SVc1History* history = picture_.history;
    if (!parameters ||
        !parser_.Parse(*parameters, renderTarget_,
            HasSecondOutputKernel() ? secondRenderTarget_ : MediaOsSurface{}, picture_))
        return false;
    if (picture_.structure != structure || picture_.history != history)
        BeginNewPicture();
    // A picture's parameters may be sent again after its first call. They must not forget what a
    // second field has done to the intensity of its first.
    if (!prediction_)
        picture_.history->compensations = 0;
    return true;
}

void CVc1EngineDecoder::BeginNewPicture() {
    nextAddress_ = 0;
    prediction_.reset();
}

bool CVc1EngineDecoder::ParseVc1Extension(const CRecordBuffer& buffer) {
    return layer_.Parse(buffer.GetRecord<SVc1ExtensionRecord>(), picture_);
}

void CVc1EngineDecoder::ForgetSurface(const D3d::D3DRESOURCE& resource) {
    parser_.Forget(resource);
    picture_.Forget(resource);
    fieldSurfaces_.Forget(resource);
}

HRESULT CVc1EngineDecoder::ReadSlices(const SCompressedBuffers& buffers) {
    isSkipped_ = layer_.IsSkipped(picture_) ||
                 (picture_.IsPredicted() && !picture_.IsField() && IsMarkedAsSkipped(buffers));
    picture_.history->isSkipped = isSkipped_;
    if (isSkipped_)
        return picture_.IsPredicted() ? S_OK : E_OUTOFMEMORY;
    const MediaOsResource& bitplanes = buffers.bitplanes.resource;
    if (!slices_.Read(picture_, buffers) ||
        (layer_.hasBitplanes &&
            (!bitplanes.IsLive() ||
                bitplanes.GetSize() < GetBitplanePitch(picture_) * picture_.pictureHeightInMbs)))
        return E_INVALIDARG;
    return S_OK;
}

HRESULT CVc1EngineDecoder::WriteMacroblocks(const SCompressedBuffers& buffers) {
    const CVc1Macroblocks macroblocks(picture_, buffers.macroblocks);
    if (!macroblocks.IsValid())
        return E_INVALIDARG;
    picture_.hasInLoopDeblocking &= buffers.deblocking.IsLive();
    CResourceLock filters;
    if (picture_.hasInLoopDeblocking &&
        !(filters = CResourceLock(buffers.deblocking.resource, D3d::kLockReadOnly)))
        return E_OUTOFMEMORY;

    CVc1Objects objects({picture_, macroblocks, buffers.data.size, filters.GetBytes(),
                            setup_.IsSet(EAdapterFlag::ReorderVc1SubBlocks)},
        nextAddress_);
    CBatchWriter batch(batches_.Get());
    objects.Write(batch);
    batch.Write(VideoFlush());
    if (!dialect_.WriteBatchEnd(batch))
        return E_OUTOFMEMORY;
    nextAddress_ = objects.GetEndOfRecords();
    return S_OK;
}

bool CVc1EngineDecoder::PrepareFieldSurfaces(CVideoCommands& commands, SSurfaces& surfaces) {
    const auto choice = fieldSurfaces_.Choose(picture_);
    const auto prepare = [&](CVc1FieldSurfaces::SEntry* entry, const MediaOsSurface& reference) {
        if (entry == choice.target || entry->isPrepared)
            return true;
        return entry->isPrepared =
                   CopyFieldSurface(commands, reference, entry->surface, setup_.height);
    };
    surfaces = {&choice.target->surface, &choice.forward->surface, &choice.backward->surface};
    return prepare(choice.forward, picture_.forward) && prepare(choice.backward, picture_.backward);
}

HRESULT CVc1EngineDecoder::DecodePicture(const SCompressedBuffers& buffers) {
    // The engine compensates motion only together with the inverse transform.
    if (setup_.level == EDecodeLevel::MotionCompensation)
        return E_OUTOFMEMORY;
    if (!picture_.target.IsLive() || !picture_.forward.IsLive() || !picture_.backward.IsLive() ||
        (picture_.hasSecondOutput && !(canMakeSecondOutput_ && picture_.secondOutput.IsLive())))
        return E_INVALIDARG;
    if (const HRESULT result = IsBitstream() ? ReadSlices(buffers) : WriteMacroblocks(buffers);
        result < 0)
        return result;

    CVideoCommands commands(setup_.device, dialect_);
    SSurfaces surfaces{&picture_.target, &picture_.forward, &picture_.backward};
    fieldSurfaces_.Invalidate(picture_.target);
    const uint32_t bytes = kPictureBytes + slices_.GetGoodSlices().size() * Vc1SliceData::kBytes +
                           extraPicture_.IsAllocated() * CMpeg2ExtraPicture::kCommandBytes;
    if ((UsesFieldSurfaces() && !PrepareFieldSurfaces(commands, surfaces)) ||
        !BeginPicture(commands, picture_, bytes))
        return E_OUTOFMEMORY;
    if (isSkipped_) {
        CopyBuffer(commands, picture_.forward, picture_.target,
            GetSkippedPictureSize(setup_, picture_, true));
    } else {
        WritePicture(commands, buffers, surfaces);
        WriteObjects(commands);
    }
    return Finish(commands, *surfaces.target) ? S_OK : E_OUTOFMEMORY;
}

void CVc1EngineDecoder::WritePicture(
    CVideoCommands& commands, const SCompressedBuffers& buffers, const SSurfaces& surfaces) {
    // The engine wants four references: forward and backward for top fields, then the same for
    // bottom fields.
    const MediaOsSurface* backward =
        picture_.IsBidirectional() ? surfaces.backward : surfaces.forward;
    std::array references{surfaces.forward, backward, surfaces.forward, backward};
    if (picture_.isSecondField)
        references[picture_.IsTopFieldFirst() ? 0 : 2] = surfaces.target;
    SPipeCommands pipe = DescribePipe(commands, picture_, buffers.data, *surfaces.target);
    for (uint32_t address = PipeBuffers::kReferences; const MediaOsSurface* reference : references)
        pipe.buffers[address++] = commands.ReadPicture(*reference);
    WritePipe(commands, pipe);

    if (IsBitstream()) {
        auto stores = DescribeBitstreamBuffers(commands);
        if (layer_.hasBitplanes)
            stores[stores.kBitplanes] = commands.Read(buffers.bitplanes.resource);
        commands.WriteAddressed(stores);
    }
    if (!prediction_)
        prediction_ = SetupVc1PredPipeState(picture_);
    if (dialect_.isVorn6)
        commands.Write(*prediction_);
    else
        commands.Write(Vc1Prediction(*prediction_));
    WriteVc1Picture(commands, setup_, picture_, layer_,
        buffers.bitplanes.IsLive() ? GetBitplanePitch(picture_) - 1 : 0);
    if (IsBitstream())
        WriteDirectMode(commands);
}

void CVc1EngineDecoder::WriteDirectMode(CVideoCommands& commands) const {
    WithAddresses<Vc1DirectMode> direct;
    const COwnedSurface& own = directVectors_[picture_.IsBottomField()];
    direct[direct.kWrittenVectors] = commands.Scratch(own);
    direct[direct.kReadVectors] = commands.Scratch(
        picture_.IsBidirectional() && picture_.backwardHistory->isSkipped ? zeroVectors_ : own);
    direct.SetCacheControl(
        direct.kWrittenVectors, setup_.GetCacheControl(EDecodeBuffer::WrittenDirectVectors));
    direct.SetCacheControl(
        direct.kReadVectors, setup_.GetCacheControl(EDecodeBuffer::ReadDirectVectors));
    commands.WriteAddressed(direct);
}

void CVc1EngineDecoder::WriteObjects(CVideoCommands& commands) {
    if (!IsBitstream()) {
        commands.WriteJumpToBatch(batches_.Get());
        batches_.Advance();
    } else if (slices_.GetGoodSlices().empty()) {
        commands.Write(Idle());
    } else {
        for (const SVc1Slice& slice : slices_.GetGoodSlices())
            WriteVc1Slice(commands, slice);
        commands.WriteFlush();
    }
}

bool CVc1EngineDecoder::Finish(CVideoCommands& commands, const MediaOsSurface& decoded) {
    statusRing_.WriteEnd(commands, picture_.MakeStatus());
    if (extraPicture_.IsAllocated() && !isSkipped_)
        extraPicture_.Write(commands, deblockingRowStore_, mpcRowStore_);
    if (picture_.hasSecondOutput ? !RunSecondOutput(commands, decoded)
                                 : SubmitPicture(commands) < 0)
        return false;
    return !UsesFieldSurfaces() || !picture_.isSecondField ||
           CopyFieldSurface(commands, decoded, picture_.target, setup_.height);
}

bool CVc1EngineDecoder::RunSecondOutput(CVideoCommands& commands, const MediaOsSurface& decoded) {
    if (commands.Submit() < 0)
        return false;
    // Should the hand-over fail, the kernel-mode driver still orders the two engines by the surface
    // that they share.
    HandOver(kVideoSlot, D3d::kMainSlot);
    if (!setup_.device.WaitForResources(D3d::kMainSlot, decoded, D3d::EGpuUse::Read) ||
        !setup_.device.WaitForResources(D3d::kMainSlot, picture_.secondOutput, D3d::EGpuUse::Write))
        return false;
    TagExtraWork(EExtraWork::SecondOutput);
    setup_.device.workloadTag.submissionCount = 0;
    CVideoCommands render(setup_.device, dialect_, D3d::kMainSlot);
    if (!secondOutput_.Run(render, picture_, decoded, frameIndex_))
        return false;
    statusRing_.SubmitFence(dialect_.usesPatches ? commands : render, setup_.batchFlags);
    return true;
}

} // namespace Media
