#include "media/decode/avc/avc_engine_decoder.h"

namespace Media {

using namespace V6HDL;

namespace {

constexpr uint32_t kPictureBytes = 512;
constexpr uint32_t kExtraPictureBytes = 1288;
// The bytes of a slice's commands: the direct mode, two reference lists with their weights, the
// slice, its data and a flush.
constexpr uint32_t kSliceBytes = 1544;
constexpr uint32_t kSlicePatches = AvcDirectMode::kAddresses.count;

// Finds the references that belong to the same moment as the current picture, as they have its
// order count. Answers a bit for each position in the picture's list of references.
uint32_t FindSameInstant(const SAvcPicture& picture, const AvcDirectMode& direct) {
    uint32_t positions = 0;
    for (uint32_t position = 0; position < kAvcFrameStoreCount; ++position) {
        if (picture.references[position] != SAvcPicture::kNoReference &&
            direct.Get(direct.OrderCount(2 * position)) ==
                direct.Get(direct.OrderCount(direct.kCurrentPicture)))
            positions |= 1 << position;
    }
    return positions;
}

void WriteClosingSlice(CVideoCommands& commands, const CAvcCommands& avc, const AvcSlice& last) {
    AvcSliceData nothing;
    nothing.Set(nothing.kFixesSkippedMacroblocks, true);
    commands.Write(avc.MoveBehindPicture(last), nothing);
}

} // namespace

HRESULT CAvcEngineDecoder::Initialize() {
    if (const HRESULT result = CEngineDecoder::Initialize(); result < 0 || !Decodes())
        return result;
    CMediaDevice& device = setup_.device;
    const bool hasExtraPicture = dialect_.isVorn6 && CAvcExtraPicture::IsWanted(setup_);
    const SAvcBufferSizes sizes(setup_, hasExtraPicture);
    slotSize_ = sizes.slot;
    const bool isAllocated =
        slices_.Allocate(setup_) && (!hasExtraPicture || extraPicture_.Allocate(device)) &&
        intraRowStore_.CreateCodecBuffer(device, sizes.rowStore) >= 0 &&
        mprRowStore_.CreateCodecBuffer(device, sizes.rowStore * (dialect_.isVorn6 ? 1 : 2)) >= 0 &&
        directVectors_.CreateCodecBuffer(device, kAvcSlotCount * slotSize_) >= 0;
    return isAllocated ? S_OK : E_INVALIDARG;
}

HRESULT CAvcEngineDecoder::DecodePicture(const SCompressedBuffers& buffers) {
    // The engine takes AVC only as a bitstream.
    if (setup_.level != EDecodeLevel::Bitstream)
        return E_OUTOFMEMORY;
    SAvcPicture picture = parser_.GetPicture();
    if (!parser_.HasSurfaces() || (Decodes() && !slices_.Read(setup_, picture, buffers)))
        return E_INVALIDARG;
    if (Decodes() && !setup_.usesShortSlices)
        picture.coding = GetPictureCoding(buffers.slices.GetRecords<DXVA_Slice_H264_Long>());
    picture.hasInLoopDeblocking = CodecHal_DecideAvcDeblocking(setup_, picture, buffers);

    const uint32_t sliceCount = slices_.GetGoodSlices().size() + 1; // counts a leading slice, too
    const uint32_t bytes = kPictureBytes + (sliceCount + 1) * kSliceBytes +
                           extraPicture_.IsAllocated() * kExtraPictureBytes;
    CVideoCommands commands(setup_.device, dialect_);
    if (!BeginPicture(commands, picture, bytes, sliceCount * kSlicePatches))
        return E_OUTOFMEMORY;
    if (Decodes()) {
        const CAvcCommands avc(commands, setup_, picture, &parser_, GetConventions());
        WritePicture(commands, avc, buffers.data);
        WriteSlices(commands, avc);
    } else {
        WritePipe(commands, DescribePipe(commands, picture, buffers.data));
    }
    statusRing_.WriteEnd(commands, picture.MakeStatus());
    if (extraPicture_.IsAllocated())
        WriteExtraPicture(commands);
    const HRESULT result = SubmitPicture(commands);
    if (result < 0)
        return result;
    parser_.NoteSubmitted();
    return S_OK;
}

SAvcConventions CAvcEngineDecoder::GetConventions() const {
    return {.remapsPictureIds = views_.RemapsPictureIds() && !dialect_.isVorn6,
        .isPublicMode = setup_.IsPublicAvc(),
        .views = views_.Get()};
}

CAvcCommands::SSlotAddresses CAvcEngineDecoder::GetSlotAddresses(CVideoCommands& commands) const {
    SSlotAddresses slots;
    slots.fill(commands.Scratch(directVectors_));
    for (uint32_t slot = 0; slot < slots.size(); ++slot)
        slots[slot].offset = slot * slotSize_;
    return slots;
}

void CAvcEngineDecoder::WritePicture(
    CVideoCommands& commands, const CAvcCommands& avc, const SDataBuffer& data) const {
    SPipeCommands pipe = DescribePipe(commands, avc.GetPicture(), data);
    pipe.buffers[PipeBuffers::kIntraRowStore] = commands.Scratch(intraRowStore_);
    avc.SetReferences(pipe.buffers);
    WritePipe(commands, pipe);

    auto parserBuffers = DescribeBitstreamBuffers(commands);
    parserBuffers[BitstreamBuffers::kMprRowStore] = commands.Scratch(mprRowStore_);
    commands.WriteAddressed(parserBuffers);
    if (setup_.caps.IsVorn7_5())
        avc.WritePictureIds();
    avc.WritePicture();
    avc.WriteMatrices(scalingLists_);
}

void CAvcEngineDecoder::WriteSlices(CVideoCommands& commands, const CAvcCommands& avc) {
    const SSlotAddresses slots = GetSlotAddresses(commands);
    CAvcCommands::SDirectMode ofPicture = avc.DescribeDirectMode(slots);
    for (uint32_t address = 0; address < AvcDirectMode::kAddresses.count; ++address)
        ofPicture.SetCacheControl(address, setup_.GetCacheControl(EDecodeBuffer::DirectVectors));
    avc.AddReferences(ofPicture, slots);

    ForEachEngineSlice(setup_, avc.GetPicture(), slices_, [&](const SAvcEngineSlice& slice) {
        commands.WriteAddressed(ofPicture);
        if (slice.record) {
            avc.WriteReferenceLists(*slice.record);
            avc.WriteWeights(*slice.record);
            commands.Write(lastSlice_ = avc.DescribeSlice(slice, slice.nextMacroblock == 0));
        } else {
            avc.WriteFrameStores(FindSameInstant(avc.GetPicture(), ofPicture));
            if (slice.next)
                avc.WriteNextSlice(*slice.next);
        }
        avc.WriteSliceData(slice, !slice.record && !slice.next);
        commands.WriteFlush();
    });
    if (dialect_.isVorn6) {
        WriteClosingSlice(commands, avc, lastSlice_);
        commands.WriteFlush(true);
    }
}

void CAvcEngineDecoder::WriteExtraPicture(CVideoCommands& commands) {
    constexpr uint32_t kChroma420 = 1;
    const SAvcPicture picture = extraPicture_.Describe();
    const CAvcCommands avc(commands, setup_, picture);
    extraPicture_.WriteVorn6Pipe(commands, EVideoCodec::Avc,
        {&deblockingRowStore_, &mpcRowStore_, &intraRowStore_, &mprRowStore_});
    Vorn6AvcPicture state = avc.DescribeVorn6Picture();
    state.Set(state.kWeightedBipredIdc, 0);
    state.Set(state.kDirect8x8Inference, true);
    state.Set(state.kIsDisposable, false);
    state.Set(state.kChromaFormat, kChroma420);
    commands.Write(state);
    commands.WriteAddressed(avc.DescribeDirectMode(GetSlotAddresses(commands)));

    const AvcSlice slice = avc.DescribeSlice(extraPicture_.GetSlice(), true);
    commands.Write(slice);
    avc.WriteSliceData(extraPicture_.GetSlice(), true);
    commands.WriteFlush();
    WriteClosingSlice(commands, avc, slice);
    commands.WriteFlush();
}

} // namespace Media
