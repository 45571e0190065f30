#include "media/encode/avc/avc_codec.h"

#include <algorithm>

#include "commands/memory_commands.h"
#include "media/encode/avc/image_state.h"
#include "media/encode/avc/parameter_checks.h"
#include "media/encode/avc/parameter_set_writer.h"
#include "media/encode/avc/scaling_lists.h"
#include "media/encode/avc/slice_header_writer.h"
#include "media/encode/packing/packing_commands.h"
#include "media/os/decode_device.h"
#include "media/os/dxva_registry.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

// The most bytes of a picture's state: the image state or a call of it, and the matrices of any
// generation.
constexpr uint32_t kPictureStateBytes = 1024;

uint32_t GetKernelMode(const SEncoderSetup& setup, uint32_t targetUsage) {
    constexpr uint8_t kModes[] = {0, 2, 2, 0, 0, 0, 1, 1};
    constexpr uint8_t kVorn7Modes[] = {0, 2, 2, 0, 0, 0, 0, 1};
    const uint8_t* modes = setup.caps.IsVorn7() ? kVorn7Modes : kModes;
    return setup.isCallerControlled ? 0 : modes[targetUsage % std::size(kModes)];
}

EEncodeStructure GetStructure(const SAvcPictureParameters& picture) {
    if (!(picture.coding & picture.kField))
        return EEncodeStructure::Frame;
    return picture.source.flag ? EEncodeStructure::BottomField : EEncodeStructure::TopField;
}

struct SFieldOffsets {
    uint32_t code = 0;
    uint32_t vectors = 0;
};

// A bottom field's records follow the top field's, among the codes and among the vectors.
SFieldOffsets GetFieldOffsets(const SEncodeGeometry& size, EEncodeStructure structure) {
    if (structure != EEncodeStructure::BottomField)
        return {};
    const uint32_t macroblocks = size.widthInMbs * ((size.heightInMbs + 1) / 2);
    return {macroblocks * kMacroblockCodeSize, RoundUpToPage(macroblocks * kMacroblockVectorsSize)};
}

void ReportUnlessZero(const char* name, uint32_t value) {
    if (value)
        MediaOs_WriteReportValue(name, value);
}

} // namespace

std::unique_ptr<IEncodeCodec> NewAvcCodec(CEncodeContext& context) {
    return std::unique_ptr<IEncodeCodec>(new CAvcCodec(context));
}

HRESULT CAvcCodec::Initialize(const CKernelTable& kernels) {
    // A slice has at least one row of macroblocks, so there are at most as many slices.
    if (!slices_.Allocate(setup_.GetEvenRows()) || !sliceHeaders_.Allocate(slices_.size()) ||
        (setup_.Packs() && sliceCommands_.Initialize() < 0))
        return E_OUTOFMEMORY;
    return setup_.Searches() ? CreateAvcKernelStage(context_, kernels, kernels_) : S_OK;
}

HRESULT CAvcCodec::SetSequenceParams(SCallerBytes bytes) {
    SAvcSequenceParameters sent;
    if (!ReadRecord(bytes, sent))
        return E_INVALIDARG;
    SAvcSequenceParameters settled = sent;
    if (!SettleAvcSequence(context_.device, setup_, settled))
        return E_INVALIDARG;
    // Where the profile lacks matrices, the caller finds the flags cleared in its own record.
    if (sent.hasMatrices != settled.hasMatrices || sent.hasLists != settled.hasLists) {
        sent.hasMatrices = sent.hasLists = false;
        WriteRecord(bytes, sent);
    }
    latestSequence_ = settled.id;
    sequences_[settled.id].parameters = settled;
    sequences_[settled.id].isInStream = false;
    isRateResetPending_ |= settled.resetsRateControl;
    return S_OK;
}

HRESULT CAvcCodec::SetPictureParams(SCallerBytes bytes) {
    SAvcPictureParameters picture{};
    if (bytes.size() < picture.kLeastSize)
        return E_INVALIDARG;
    std::memcpy(&picture, bytes.data(), picture.kLeastSize);
    if (!SettleAvcPicture(picture))
        return E_INVALIDARG;
    const auto& sequence = sequences_[picture.sequenceId].parameters;
    if (sequence && sequence->profile != kAvcHigh)
        DropHighProfileTools(picture);
    // The caller sees in its own record what was dropped, and the QP that it gets.
    if (std::memcmp(bytes.data(), &picture, picture.kLeastSize) != 0)
        std::memcpy(bytes.data(), &picture, picture.kLeastSize);
    sentParameters_ = picture;
    return S_OK;
}

HRESULT CAvcCodec::SetSliceParams(SCallerBytes bytes) {
    const uint32_t count = bytes.size() / sizeof(SAvcSliceParameters);
    const bool allowsSeveral = !context_.device.IsSet(EAdapterFlag::NoSecondLevelVideoBatches);
    if (count == 0 || count > (allowsSeveral ? slices_.size() : 1))
        return E_INVALIDARG;
    std::memcpy(slices_.data(), bytes.data(), count * sizeof(SAvcSliceParameters));
    sliceCount_ = count;
    return S_OK;
}

HRESULT CAvcCodec::SetQuantMatrices(SCallerBytes bytes) {
    SAvcMatrixParameters matrices;
    if (!ReadRecord(bytes, matrices) ||
        matrices.id >= (matrices.isForPicture ? pictureLists_.size() : sequences_.size()))
        return E_INVALIDARG;
    (matrices.isForPicture ? pictureLists_[matrices.id] : sequences_[matrices.id].lists) =
        matrices.lists;
    return S_OK;
}

HRESULT CAvcCodec::SetVuiParams(SCallerBytes bytes) {
    SAvcVuiParameters vui;
    if (!ReadRecord(bytes, vui) ||
        ((vui.hasNalHrd || vui.hasVclHrd) && vui.bufferCountMinusOne >= vui.kMostBuffers))
        return E_INVALIDARG;
    vui_ = vui;
    return S_OK;
}

SMacroblockLayout CAvcCodec::QueryBufferInfo() const {
    // The first bytes of a macroblock's record are the head of its command.
    constexpr uint32_t kCodeOffset = 16;
    constexpr uint32_t kRecordSize = 32;
    SFieldOffsets field;
    if (sentParameters_) {
        if (const auto& sequence = sequences_[sentParameters_->sequenceId].parameters)
            field = GetFieldOffsets(GetAvcGeometry(*sequence), GetStructure(*sentParameters_));
    }
    const uint32_t vectors = setup_.GetMacroblockCodeSize();
    return {{kRecordSize, kCodeOffset, field.code + kCodeOffset, kMacroblockCodeSize},
        {kRecordSize, vectors, vectors + field.vectors, kMacroblockVectorsSize}};
}

bool CAvcCodec::WantsRateControl(const SAvcSequenceParameters& sequence) const {
    return setup_.mode == EEncodeMode::Full && Media::WantsRateControl(context_.device, sequence);
}

void CAvcCodec::WriteReport() const {
    const auto& sequence = sequences_[latestSequence_].parameters;
    MediaOs_WriteReportValue("AVC Encode Mode", uint32_t(setup_.mode));
    ReportUnlessZero("AVC Encode BRC Mode", sequence && WantsRateControl(*sequence));
    ReportUnlessZero("AVC Encode HME Mode", setup_.settings.usesHme);
    ReportUnlessZero("AVC Encode SuperHME", setup_.settings.usesSuperHme);
    ReportUnlessZero("Encode HW Walker", setup_.settings.walker != EWalkerMode::None);
}

HRESULT CAvcCodec::PreparePicture(SEncodePicture& common) {
    if (!DescribePicture(common))
        return E_INVALIDARG;
    references_.Place(common, picture_);
    // A caller may mark both fields of the frame as IDR; the first alone begins a group.
    parameters_.isIdr = parameters_.isIdr && common.isNewFrame;
    if (!SettleSlices())
        return E_INVALIDARG;
    PlanKernels(common);
    if (common.IsPacked()) {
        if (!WriteHeaders())
            return E_INVALIDARG;
        PlanPacking(common);
    }
    return common.IsSearched() ? kernels_->Check(picture_) : S_OK;
}

bool CAvcCodec::DescribePicture(SEncodePicture& common) {
    if (!sentParameters_)
        return false;
    parameters_ = *sentParameters_;
    SSequence& stored = sequences_[parameters_.sequenceId];
    const auto& sequence = stored.parameters;
    if (!sequence || !FitToSequence(*sequence, parameters_))
        return false;
    if (!stored.isInStream)
        stored.mostHeldFrames = GetMostHeldFrames(*sequence, vui_);
    common.type = parameters_.type;
    common.structure = GetStructure(parameters_);
    common.size = GetAvcGeometry(*sequence);
    common.feedbackNumber = parameters_.feedbackNumber;
    common.reportedIndex = parameters_.reconstructed.index;
    common.reconstructed = MediaOsSurface::FromHandle(
        context_.device, common.reconstructedPictures, parameters_.reconstructed.index);

    picture_.common = &common;
    picture_.sequence = &*sequence;
    picture_.vui = &vui_;
    picture_.parameters = &parameters_;
    picture_.mostHeldFrames = stored.mostHeldFrames;
    picture_.slices = {slices_.data(), sliceCount_};
    picture_.sliceRows = GetSliceRows(common.GetRows(), parameters_.sliceCount).value_or(0);
    picture_.codeOffset = GetFieldOffsets(common.size, common.structure).code;
    const uint32_t vectors = setup_.GetMacroblockCodeSize();
    picture_.vectorOffsets = {
        vectors, vectors + GetFieldOffsets(common.size, EEncodeStructure::BottomField).vectors};

    const bool needsNoReconstruction =
        !setup_.Packs() && parameters_.control & parameters_.kSearchesSourcePictures;
    return picture_.sliceRows && (common.reconstructedPictures || needsNoReconstruction);
}

bool CAvcCodec::SettleSlices() {
    if (picture_.common->IsPacked() && sliceCount_ != parameters_.sliceCount)
        return false;
    return std::ranges::all_of(std::span(slices_.data(), sliceCount_),
        [&](SAvcSliceParameters& slice) { return SettleAvcSlice(picture_, slice); });
}

void CAvcCodec::PlanKernels(SEncodePicture& common) {
    constexpr uint32_t kFastestKernels = 1;
    const bool isIntra = common.type == EPictureType::I;
    picture_.kernelMode = GetKernelMode(setup_, picture_.sequence->targetUsage);
    picture_.scalesForHme = setup_.settings.usesHme;
    picture_.scalesForSuperHme =
        setup_.settings.usesSuperHme && picture_.kernelMode != kFastestKernels;
    picture_.bPictureNumber =
        common.type == EPictureType::B ? bPictureCount_ + common.isNewFrame : 0;

    const bool controlsRate =
        common.function == EEncodeFunction::SearchAndPack && WantsRateControl(*picture_.sequence);
    picture_.controlsRate = controlsRate;
    picture_.resetsRateControl = controlsRate && isRateResetPending_;
    picture_.needsIntraPass = controlsRate && isIntra && !setup_.caps.IsVorn6() &&
                              context_.device.IsSet(EAdapterFlag::ExtendedRateControl);
    picture_.imageStates = {};

    common.isFirst = common.size != searchedSize_;
    common.waitsForPacking |=
        controlsRate || (!isIntra && !(parameters_.control & parameters_.kSearchesSourcePictures));
}

bool CAvcCodec::WriteHeaders() {
    const SSequence& sequence = sequences_[parameters_.sequenceId];
    CBitWriter bits(context_.GetHeaderBuffer());
    const auto write = [&](auto put) {
        const uint32_t start = bits.BeginRun();
        put();
        return bits.EndRun(start);
    };
    headers_ = {};
    if (!OmitsHeaders()) {
        headers_.delimiter = write([&] { PutAvcDelimiter(bits, parameters_.type); });
        if (!sequence.isInStream) {
            headers_.sequence =
                write([&] { PutAvcSequenceSet(bits, *picture_.sequence, sequence.lists, vui_); });
        }
        headers_.picture = write([&] {
            PutAvcPictureSet(bits, *picture_.sequence, parameters_, pictureLists_[parameters_.id]);
        });
        headers_.callers = write([&] { bits.PutBytes(picture_.common->packedHeaders); });
    }
    for (uint32_t i = 0; i < sliceCount_; ++i)
        sliceHeaders_[i] = write([&] { PutAvcSliceHeader(bits, picture_, slices_[i]); });
    headers_.slices = {sliceHeaders_.data(), sliceCount_};
    headers_.size = bits.GetSize();
    return bits.Fits();
}

void CAvcCodec::PlanPacking(SEncodePicture& common) {
    SSequence& sequence = sequences_[parameters_.sequenceId];
    if (!sequence.isInStream)
        sequence.matrices = GetSequenceMatrices(*picture_.sequence, sequence.lists);
    matrices_ = GetPictureMatrices(
        *picture_.sequence, sequence.matrices, parameters_, pictureLists_[parameters_.id]);

    SPackingPlan& plan = common.packing;
    for (const SAvcReference& reference : picture_.references) {
        if (reference.exists)
            plan.references[reference.frameStore] = reference.reconstructed;
    }
    plan.vectorOffset = picture_.GetVectorOffset(common.IsBottomField());
    plan.deblocks = std::ranges::any_of(picture_.slices,
        [](const SAvcSliceParameters& slice) { return slice.disableDeblockingIdc != 1; });
    plan.commandBytes = kPictureStateBytes;
    CAvcSliceCommands::Reserve(headers_, plan);
    plan.extraPasses = picture_.controlsRate ? SRateControlBuffers::kPassCount - 1 : 1;
    if (!picture_.controlsRate)
        return;

    const SRateControlBuffers buffers = kernels_->GetRateControlBuffers();
    plan.rateStatistics = buffers.statistics;
    plan.passCountOffset = buffers.passCountOffset;
    for (uint32_t pass = 0; pass < buffers.kPassCount; ++pass) {
        V6HDL::CCommandWriter state(imageStates_, pass * buffers.kImageStateStride);
        WriteAvcImageState(state, context_, picture_, pass);
        state.Write(V6HDL::EndBatch());
    }
    picture_.imageStates = imageStates_;
}

void CAvcCodec::WritePictureState(
    CPackingCommands& commands, const SEncodePicture&, SPackingPass pass) {
    if (picture_.controlsRate) {
        commands.Call(kernels_->GetRateControlBuffers().imageStates,
            pass.index * SRateControlBuffers::kImageStateStride);
    } else {
        WriteAvcImageState(commands, context_, picture_, pass.index);
    }
    WriteAvcMatrices(commands, matrices_);
}

void CAvcCodec::CommitPicture(const SEncodePicture& common) {
    references_.Commit(picture_);
    if (common.IsPacked() && !OmitsHeaders())
        sequences_[parameters_.sequenceId].isInStream = true;
    if (common.IsSearched()) {
        searchedSize_ = common.size;
        bPictureCount_ = picture_.bPictureNumber;
    }
    if (picture_.controlsRate)
        isRateResetPending_ = false;
}

} // namespace Media
