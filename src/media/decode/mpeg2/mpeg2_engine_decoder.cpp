#include "media/decode/mpeg2/mpeg2_engine_decoder.h"

#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

// The bytes of picture state, matrices and the start of every batch.
constexpr uint32_t kPictureBytes = 640;

// Each direction has a semaphore: with a single one a context could take its own signal.
constexpr uint32_t kDataHasComeSemaphore = 0;
constexpr uint32_t kBufferIsFreeSemaphore = 1;

template <class Command>
Command DescribePicture(const SMpegPicture& picture) {
    const uint32_t extension = picture.parameters.wBitstreamPCEelements;
    Command command;
    for (uint32_t which = 0; which < 4; ++which)
        command.Set(command.FCode(which), picture.parameters.wBitstreamFcodes >> (12 - 4 * which));
    command.Set(command.kIntraDcPrecision, extension >> 14);
    command.Set(command.kStructure, uint32_t(picture.structure));
    command.Set(command.kTopFieldFirst,
        picture.IsField() ? picture.IsTopFieldFirst() : extension >> 11 & 1);
    command.Set(command.kCodingFlags, extension >> 6);
    command.Set(command.kCodingType, uint32_t(picture.coding));
    return command;
}

// Answers the forward and backward references for top fields, then for bottom fields.
std::array<const MediaOsSurface*, 4> GetReferences(const SMpegPicture& picture) {
    const MediaOsSurface* forward = &picture.forward;
    const MediaOsSurface* backward = picture.IsBidirectional() ? &picture.backward : forward;
    std::array references{forward, backward, forward, backward};
    if (picture.IsPredicted() && picture.isSecondField)
        references[picture.IsTopFieldFirst() ? 0 : 2] = &picture.target;
    return references;
}

} // namespace

bool CMpeg2EngineDecoder::NeedsWholePictures() const {
    return setup_.IsSet(EAdapterFlag::PartialMpeg2Pictures);
}

HRESULT CMpeg2EngineDecoder::Initialize() {
    // The engine can't be told of a longer slice.
    constexpr uint32_t kMostMacroblocks = 127;
    if (IsBitstream() && setup_.widthInMbs > kMostMacroblocks)
        return E_INVALIDARG;
    HRESULT result = CEngineDecoder::Initialize();
    if (result >= 0 && NeedsWholePictures())
        result = UseGpuContext(kStreamOutSlot, kVideoEngine);
    if (result < 0)
        return result;
    const bool isAllocated =
        batches_.Allocate(setup_, Mpeg2Macroblock::kBytes,
            NeedsWholePictures() ? CBatchRing::kLargestCount : CBatchRing::kUsualCount) &&
        (!IsBitstream() || slices_.Allocate(setup_)) &&
        (!NeedsWholePictures() || assembled_.Allocate());
    return isAllocated ? S_OK : E_INVALIDARG;
}

bool CMpeg2EngineDecoder::ParsePictureParameters(const CRecordBuffer& buffer) {
    const auto* parameters = buffer.GetRecord<DXVA_PictureParameters>();
    if (!parameters)
        return false;
    const bool isFrame = (parameters->bPicStructure & 3) == 3;
    const uint32_t rows = (isFrame ? 1 : 2) * (parameters->wPicHeightInMBminus1 + 1);
    return parser_.Parse(*parameters, GetTargetFor(rows), {}, parsed_);
}

bool CMpeg2EngineDecoder::ParseMatrices(const CRecordBuffer& buffer) {
    return matrices_.Load(buffer.GetRecord<DXVA_QmatrixData>());
}

void CMpeg2EngineDecoder::ForgetSurface(const D3d::D3DRESOURCE& resource) {
    parser_.Forget(resource);
    parsed_.Forget(resource);
    picture_.Forget(resource);
}

void CMpeg2EngineDecoder::OnBeginFrame() {
    openBatches_ = 0;
    objects_ = {};
}

HRESULT CMpeg2EngineDecoder::OnEndFrame() {
    return openBatches_ ? FinishOpenPicture() : S_OK;
}

bool CMpeg2EngineDecoder::ContinuesOpenPicture() const {
    return parsed_.target == picture_.target && parsed_.structure == picture_.structure &&
           parsed_.coding == picture_.coding && parsed_.widthInMbs == picture_.widthInMbs &&
           parsed_.heightInMbs == picture_.heightInMbs;
}

bool CMpeg2EngineDecoder::BringsWholePicture(const SCompressedBuffers& buffers) const {
    const uint32_t count = picture_.GetMacroblockCount();
    if (IsBitstream()) {
        const std::span<const SMpeg2Slice> slices = slices_.GetGoodSlices();
        return !slices.empty() && slices.back().GetEnd() == count &&
               !(slices[0].address && setup_.IsSet(EAdapterFlag::FillLeadingMpeg2Macroblocks));
    }
    const CMpeg2Macroblocks macroblocks(picture_, buffers.macroblocks);
    return macroblocks.GetCount() == count && macroblocks[count - 1].wMBaddress == count - 1;
}

HRESULT CMpeg2EngineDecoder::DecodePicture(const SCompressedBuffers& buffers) {
    // The engine compensates motion only together with the inverse transform.
    if (setup_.level == EDecodeLevel::MotionCompensation)
        return E_OUTOFMEMORY;
    const bool isSamePicture = ContinuesOpenPicture();
    if (openBatches_ && !isSamePicture) {
        if (const HRESULT result = FinishOpenPicture(); result < 0)
            return result;
    }
    if (!openBatches_) {
        picture_ = parsed_;
        pictureMatrices_ = matrices_;
        const bool goesOn = isSamePicture && !NeedsWholePictures();
        objects_ = CMpeg2Objects(
            picture_, goesOn ? objects_.GetNextAddress() : 0, setup_.caps.IsVorn7_5());
    }

    BeginWorkload(picture_.coding);

    // A call that fails leaves the picture as the calls before it have.
    const CMpeg2Objects before = objects_;
    if (const HRESULT result = AddCall(buffers); result < 0) {
        objects_ = before;
        return result;
    }
    status_ = parsed_.MakeStatus();
    if (isAssembled_)
        return objects_.IsComplete() ? Submit(assembled_.GetData()) : S_OK;
    return Submit(buffers.data);
}

HRESULT CMpeg2EngineDecoder::AddCall(const SCompressedBuffers& buffers) {
    if (const HRESULT result = IsBitstream() ? slices_.Read(setup_, picture_, buffers) : S_OK;
        result < 0)
        return result;
    // The last batch is kept for the macroblocks that the end of the frame fills in.
    if (openBatches_ + 1 >= batches_.GetCount())
        return E_OUTOFMEMORY;
    if (!openBatches_ && (isAssembled_ = NeedsWholePictures() && !BringsWholePicture(buffers)))
        assembled_.Begin();

    std::span<const SMpeg2Slice> slices = slices_.GetGoodSlices();
    SDataRange data{0, buffers.data.size};
    if (isAssembled_ && IsBitstream() && !assembled_.HasRoomFor(data.size)) {
        slices = {};
    } else if (isAssembled_) {
        // The first copy waits until the buffer's last picture has been decoded.
        const bool isFree =
            openBatches_ || HandOver(kVideoSlot, kStreamOutSlot, kBufferIsFreeSemaphore);
        const auto place = isFree ? assembled_.Append(buffers.data) : std::nullopt;
        if (!place)
            return E_OUTOFMEMORY;
        data = *place;
    }

    CBatchWriter batch(batches_.Get());
    if (IsBitstream()) {
        for (uint32_t next = objects_.GetNextAddress(); const SMpeg2Slice& slice : slices) {
            if (slice.address > std::exchange(next, slice.GetEnd()) && !PrepareFiller())
                return E_OUTOFMEMORY;
        }
        objects_.WriteSlices(batch, slices, data);
    } else {
        objects_.WriteMacroblocks(
            batch, {picture_, buffers.macroblocks}, data, NeedsWholePictures());
    }
    return EndBatch(batch) ? S_OK : E_OUTOFMEMORY;
}

bool CMpeg2EngineDecoder::PrepareFiller() {
    if (!isAssembled_ || objects_.HasFiller() || !assembled_.HasRoomFor(1))
        return true;
    const auto filler = assembled_.AppendFiller(picture_.parameters.wBitstreamPCEelements);
    if (filler)
        objects_.SetFiller(*filler);
    return filler.has_value();
}

bool CMpeg2EngineDecoder::EndBatch(CBatchWriter& batch) {
    if (!isAssembled_ || objects_.IsComplete())
        batch.Write(VideoFlush());
    if (!dialect_.WriteBatchEnd(batch))
        return false;
    batches_.Advance();
    ++openBatches_;
    return true;
}

HRESULT CMpeg2EngineDecoder::FinishOpenPicture() {
    ResumeWorkload(picture_.coding);
    {
        CBatchWriter batch(batches_.Get());
        if (!IsBitstream())
            objects_.FillWithMacroblocks(batch, picture_.GetMacroblockCount());
        else if (PrepareFiller())
            objects_.FillWithSlices(batch, picture_.GetMacroblockCount());
        if (!objects_.IsComplete() || !EndBatch(batch)) {
            openBatches_ = 0;
            return E_OUTOFMEMORY;
        }
    }
    return Submit(assembled_.GetData());
}

HRESULT CMpeg2EngineDecoder::Submit(const SDataBuffer& data) {
    const uint32_t batchCount = std::exchange(openBatches_, 0);
    CVideoCommands commands(setup_.device, dialect_);
    if ((isAssembled_ && !HandOver(kStreamOutSlot, kVideoSlot, kDataHasComeSemaphore)) ||
        !OpenPictureBatch(commands, picture_, kPictureBytes, batchCount))
        return E_OUTOFMEMORY;
    SPipeCommands pipe = DescribePipe(commands, picture_, data);
    for (uint32_t address = PipeBuffers::kReferences;
         const MediaOsSurface* reference : GetReferences(picture_))
        pipe.buffers[address++] = commands.ReadPicture(*reference);
    WritePipe(commands, pipe);
    WritePictureState(commands);
    for (uint32_t back = batchCount; back > 0; --back)
        commands.WriteJumpToBatch(batches_.Get(back));
    return FinishPicture(commands, status_);
}

void CMpeg2EngineDecoder::WritePictureState(CVideoCommands& commands) const {
    if (IsBitstream())
        commands.WriteAddressed(DescribeBitstreamBuffers(commands));
    const uint32_t frameHeight = picture_.heightInMbs * (picture_.IsField() ? 2 : 1);
    if (dialect_.isVorn6) {
        auto state = DescribePicture<Vorn6Mpeg2Picture>(picture_);
        state.Set(state.kWidthInMbs, picture_.widthInMbs);
        state.Set(state.kFrameHeightInMbs, frameHeight);
        commands.Write(state);
    } else {
        auto state = DescribePicture<Mpeg2Picture>(picture_);
        state.Set(state.kWidthInMbsMinusOne, picture_.widthInMbs - 1);
        state.Set(state.kFrameHeightInMbsMinusOne, frameHeight - 1);
        commands.Write(state);
    }
    for (uint32_t kind = 0; IsBitstream() && kind < SMpeg2Matrices::kCount; ++kind) {
        std::array<uint8_t, 64> bytes;
        std::ranges::copy(pictureMatrices_.values[kind], bytes.begin());
        if (dialect_.isVorn6)
            commands.Write(Vorn6Mpeg2Matrix(kind, bytes));
        else
            commands.Write(QuantMatrix(kind, bytes));
    }
}

} // namespace Media
