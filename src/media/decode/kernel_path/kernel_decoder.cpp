/*
 * Sets up the kernels' state buffers and object batches, and writes the commands that open and
 * close a picture on the render engine. A derived decoder first calls InitializeKernels. For a
 * picture it then fills the state buffer, calls BeginBatch and WritePictureCommands, puts objects
 * into the current batch of the ring and ends with FinishPicture, which submits and moves the ring
 * on. With the bitstream engine, WriteEmptyObjects copies prepared headers into that same batch,
 * for the engine to complete.
 */
#include "media/decode/kernel_path/kernel_decoder.h"

#include "commands/memory_commands.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL::Vorn5;
using enum EAdapterFlag;
using V6HDL::CCommandWriter;

namespace {

constexpr uint32_t kRenderSlot = 2;
constexpr uint32_t kRenderEngine = 0;
constexpr uint32_t kObjectSlotSize = 64;
constexpr uint32_t kSelectMediaPipeline = 0x69040001;

// Numbers of the surfaces of MPEG-2 and VC-1. A reference has each plane twice, for top and for
// bottom fields.
constexpr uint32_t kTarget = 1;
// Three planes times two fields take six numbers, so the forward reference has 4 to 9 and the
// backward one 10 to 15. DescribeMpegPicture also uses both constants as the ends of its shorter
// tables.
constexpr uint32_t kForward = 4;
constexpr uint32_t kBackward = 10;
constexpr uint8_t kMpegTable[] = {0, 1, 2, 3, 7, 10, 8, 11, 9, 12, 16, 19, 17, 20, 18, 21};
constexpr uint8_t kFirstKernelsTable[] = {0, 1, 2, 3, 7, 10, 8, 11, 9, 12, 4, 5, 6, 16, 19, 17};

} // namespace

// With the bitstream engine the caller's object size is replaced, because the objects of that
// engine lie 64 bytes apart whatever they hold.
HRESULT CKernelDecoder::InitializeKernels(uint32_t objectSize) {
    if (UsesBitstreamEngine()) {
        if (!setup_.IsSet(VideoEngineContext) || !setup_.caps.avcBitstreamObjectSize)
            return E_INVALIDARG;
        if (const HRESULT result = UseGpuContext(kVideoSlot, kVideoEngine); result < 0)
            return result;
        // A failure here is no error: the kernels then stay on the main slot, with which
        // kernelSlot_ starts.
        if (setup_.IsSet(MediaSemaphores) && UseGpuContext(kRenderSlot, kRenderEngine) >= 0)
            kernelSlot_ = kRenderSlot;
        objectSize = kObjectSlotSize;
        // One slot more than there are macroblocks leaves room for the commands behind the
        // objects. For 120 by 68 macroblocks that makes 8161 * 64 = 522304 bytes, plus the
        // padding.
        if (emptyObjects_.CreateCodecBuffer(setup_.device,
                (setup_.GetMaxMacroblocks() + 1) * kObjectSlotSize + dialect_.batchPadding) < 0)
            return E_INVALIDARG;
    } else if (setup_.IsSet(PrefetchMediaData)) {
        objectSize += Prefetch::kBytes;
    }
    if (!states_.Create(setup_) || !batches_.Allocate(setup_, objectSize))
        return E_INVALIDARG;
    return CreateSemaphores(setup_.type == ECodecType::Vc1Vld);
}

// The kernel's word gives both its place, once the offset of the kernels is added, and its
// register blocks, from the bits above the lowest one, less one. A table at unit 1 becomes the
// offset 32.
MediaDescriptor CKernelDecoder::Describe(uint32_t kernel, uint32_t constantLength,
    uint32_t constantOffset, uint32_t tableInUnits) const {
    const uint32_t entry = states_.GetKernelWord(kernel);
    MediaDescriptor descriptor;
    descriptor.Set(descriptor.kKernel, entry + CStateBuffers::kKernels);
    descriptor.Set(descriptor.kRegisterBlocks, (entry >> 1) - 1);
    descriptor.Set(descriptor.kConstantLength, constantLength);
    descriptor.Set(descriptor.kConstantOffset, constantOffset);
    descriptor.Set(descriptor.kBindingTable, 32 * tableInUnits);
    return descriptor;
}

bool CKernelDecoder::BeginBatch(CVideoCommands& commands) const {
    // The longest batch is an AVC picture with all its surfaces, and an object for each thread.
    constexpr uint32_t kLongest = 4096;
    return commands.EnsureSpace(kLongest + CStateBuffers::kTailSize, 0, CStateBuffers::kTailSize,
               setup_.batchFlags) &&
           commands.WriteHeader(CStateBuffers::kTailSize, setup_.batchFlags);
}

// A second field may be predicted from the first field of its own frame, which already lies in the
// target. So the field of the other parity comes from the target, and that of the same parity from
// the forward surface: for a bottom field, top is read from the target and bottom from the older
// frame. With a history this holds for bidirectional fields, too.
void CKernelDecoder::SetReferences(
    const SMpegPicture& picture, CSurfaceTable& surfaces, bool isBackward) const {
    constexpr uint32_t kRepeatsFrameEdge = 2, kRepeatsFieldEdges = 3;
    const SVc1History* history = isBackward ? picture.backwardHistory : picture.forwardHistory;
    const bool refersToFirstField = !isBackward && picture.IsField() && picture.isSecondField &&
                                    (history || picture.IsPredicted());
    for (const bool isBottom : {false, true}) {
        const bool isFirstField = refersToFirstField && isBottom != picture.IsBottomField();
        const MediaOsSurface& surface = isFirstField ? picture.target
                                        : isBackward ? picture.backward
                                                     : picture.forward;
        // The mode stays 0 without a history. What is read from the target is a lone field, so it
        // gets the mode for fields even if the history is progressive.
        uint32_t boundaryMode = 0;
        if (history && !setup_.IsSet(NoVc1ReferenceBoundaryMode))
            boundaryMode =
                history->isProgressive && !isFirstField ? kRepeatsFrameEdge : kRepeatsFieldEdges;
        // SetPlane ignores a plane that the format doesn't have, so the loop can run over three.
        // The bottom field of plane 1 of the backward reference gets 10 + 2 + 1 = 13.
        for (uint32_t plane = 0; plane < 3; ++plane)
            surfaces.SetPlane((isBackward ? kBackward : kForward) + 2 * plane + isBottom, surface,
                plane, boundaryMode);
    }
}

// The result refers to `surfaces` and `data` without copying them, so both must live until
// WritePictureCommands has used it.
CKernelDecoder::SPictureStart CKernelDecoder::DescribeMpegPicture(
    const SMpegPicture& picture, CSurfaceTable& surfaces, const MediaOsResource& data) const {
    surfaces.SetTarget(kTarget, picture.target);
    if (!picture.IsIntra())
        SetReferences(picture, surfaces, false);
    if (picture.IsBidirectional())
        SetReferences(picture, surfaces, true);
    // This is both the length of the table and the end of the surfaces: 4 for an intra picture, 10
    // with a forward reference, 16 with both. Surfaces from there on haven't been set above.
    const uint32_t count = picture.IsIntra()       ? kForward
                           : picture.IsPredicted() ? kBackward
                                                   : std::size(kMpegTable);
    // Only VC-1's inverse transform has a surface 0.
    const uint32_t first = !setup_.TransformsVc1();
    // If the first surface is 1, bit 0 alone is cleared, and entry 0 counts as neither present nor
    // used. If it is 0, all bits are set.
    const uint64_t entries = ~uint64_t{first};
    return {surfaces,
        {0, {setup_.IsSet(FirstMpeg2Kernels) ? kFirstKernelsTable : kMpegTable, count}, entries,
            entries},
        first, count, data};
}

void CKernelDecoder::WriteBases(CVideoCommands& commands, const MediaOsResource* data) const {
    const uint32_t state = commands.AddResource(GetStateBuffer(), false);
    const uint32_t indirect = data ? commands.AddResource(*data, false) : 0;
    if (setup_.caps.IsVorn5_75())
        commands.Write(SetDecodeBases<8>(state, indirect));
    else
        commands.Write(SetDecodeBases<6>(state, indirect));
    commands.Write(kSelectMediaPipeline);
}

// At offset 56 a line has 8 bytes left; if the command needs more, 8 zero bytes move it to 64. The
// padding depends on the place in the batch, so it is worked out anew for each partition.
void CKernelDecoder::WriteUrbPartition(CVideoCommands& commands, bool isForPass) {
    // The command must not straddle two lines of the cache.
    if (const uint32_t room = 64 - commands.GetOffset() % 64; room < PartitionDecodeUrb::kBytes)
        commands.WriteZeros(room);
    commands.Write(PartitionDecodeUrb(isForPass));
}

// `size` has to be a multiple of 64, as the reservation counts units of 64 bytes: 1024 bytes make
// 16.
void CKernelDecoder::WriteConstants(
    CVideoCommands& commands, uint32_t offset, uint32_t size) const {
    const ReserveConstantUrb reservation(1, size / 64);
    if (setup_.IsSet(RepeatConstantUrbState))
        commands.Write(reservation);
    commands.Write(reservation, LoadConstants(offset, size));
}

void CKernelDecoder::WritePictureCommands(
    CVideoCommands& commands, const SPictureStart& start) const {
    const bool hasCodecState = setup_.type == ECodecType::Mpeg2Vld || setup_.TransformsVc1() ||
                               setup_.standard == ECodecStandard::Avc;
    const PointToDecodeState statePointers(
        hasCodecState ? CStateBuffers::kCodecState : 0, CStateBuffers::kFrontEnd);
    WriteBases(commands, &start.data);
    if (setup_.IsSet(MediaNeedsPipelinedState))
        commands.Write(PointToLastState(GetStateBuffer().GetSize() - 64));
    // The state buffer has new content for this picture, so the cache must drop the old one before
    // the commands below point to it.
    commands.Write(Flush(Flush::kStateCache));
    if (setup_.IsSet(PrefetchMediaData))
        commands.Write(SwitchOnFetch());
    WriteUrbPartition(commands, false);
    CSurfaceTable::WriteTable(commands, start.table);
    start.surfaces.WriteStates(commands, start.firstSurface, start.surfaceEnd - start.firstSurface);
    commands.Write(statePointers);
    if (setup_.IsSet(PrefetchMediaData))
        commands.Write(DescribeFetchedElements());
    if (setup_.standard == ECodecStandard::Avc && setup_.IsSet(AvcModeRegister))
        commands.Write(SetAvcMode(false));
    if (setup_.type != ECodecType::Mpeg2MoComp)
        WriteConstants(commands, CStateBuffers::kConstants, 1024);
    // The leading object runs with the state set up so far. The partition and the state pointers
    // are then written once more, between flushes, for the picture's own objects.
    if (!start.leadingObject.empty() && setup_.IsSet(LeadingScoreboardObject)) {
        commands.WriteBytes(start.leadingObject.data(), start.leadingObject.size_bytes());
        commands.Write(Flush(Flush::kStateCache));
        WriteUrbPartition(commands, false);
        commands.Write(statePointers, Flush(Flush::kStateCache));
    }
}

// The start is moved down to a unit and the count rounded up. If a unit had 32 bytes, 30 bytes at
// offset 40 would take 2 units from 32 on.
void CKernelDecoder::WritePrefetch(
    CCommandWriter& batch, uint32_t allocation, uint32_t offset, uint32_t size) const {
    constexpr uint32_t kUnit = Prefetch::kUnit;
    if (size && setup_.IsSet(PrefetchMediaData)) {
        // For motion compensation the data is residuals, which fill whole units from wherever they
        // begin. Other data is fetched from the start of the unit in which it begins.
        const uint32_t before =
            setup_.level == EDecodeLevel::MotionCompensation ? 0 : offset % kUnit;
        batch.Write(Prefetch(allocation, offset - before, (before + size + kUnit - 1) / kUnit));
    }
}

bool CKernelDecoder::WriteBatchEnd(CCommandWriter& batch) const {
    return dialect_.WriteBatchEnd(batch) &&
           (!setup_.IsSet(IdleAfterMediaBatch) || batch.Write(V6HDL::Idle()));
}

// The ring advances only after a successful submission; after a failure the current batch stays
// the current one.
HRESULT CKernelDecoder::FinishPicture(CVideoCommands& commands) {
    if (commands.Submit() < 0)
        return E_OUTOFMEMORY;
    batches_.Advance();
    return S_OK;
}

// The description in written_ is cleared first and set again only when everything has fit, so a
// failed attempt can't pass for a finished batch later.
bool CKernelDecoder::RewriteEmptyObjects(SEmptyObjects wanted) {
    written_ = {};
    CBatchWriter batch(emptyObjects_);
    for (uint32_t address = 0; address < wanted.columns * wanted.rows; ++address) {
        Vc1IdctObject object;
        object.words[0] = AvcIdctObject::kHeader;
        object.Set(object.kDescriptor, object.kFiller);
        if (setup_.standard == ECodecStandard::Vc1) {
            // The engine doesn't fill in headers, so the place must be here already. With 45
            // columns, address 100 is column 10 of row 2.
            object.Set(object.kColumn, address % wanted.columns);
            object.Set(object.kRow, address / wanted.columns);
            object.Set(object.kLastColumn, address % wanted.columns == wanted.columns - 1);
            object.Set(object.kLastRow, address / wanted.columns == wanted.rows - 1);
        } else {
            object.Set(object.kMotionType, 0);
        }
        batch.Write(object);
        // Zeros bring the object to the full 64 bytes, so that the next one begins where the
        // engine expects it.
        batch.WriteZeros(kObjectSlotSize - object.kBytes);
    }
    if (wanted.endsScoreboard)
        batch.Write(Flush(Flush::kScoreboard | Flush::kStateCache));
    // WritePictureCommands sets this mode to false when an AVC picture begins; the batch sets it
    // to true behind the last object.
    if (setup_.standard == ECodecStandard::Avc && setup_.IsSet(AvcModeRegister))
        batch.Write(SetAvcMode(true));
    if (!WriteBatchEnd(batch))
        return false;
    written_ = wanted;
    written_.size = batch.GetOffset();
    return true;
}

void CKernelDecoder::WriteEmptyObjects(
    CVideoCommands& commands, const SPicture& picture, bool endsScoreboard) {
    const bool isWritten = written_.columns == picture.widthInMbs &&
                           written_.rows == picture.pictureHeightInMbs &&
                           written_.endsScoreboard == endsScoreboard;
    // This method returns nothing, so the failure is noted in the commands.
    if (!isWritten &&
        !RewriteEmptyObjects({picture.widthInMbs, picture.pictureHeightInMbs, endsScoreboard}))
        commands.Fail();
    // The GPU makes the copy, so the prepared batch stays as it is and serves further pictures of
    // the same shape. The size includes the commands behind the objects, so the copy is already
    // closed by a batch end.
    const uint32_t source = commands.AddResource(emptyObjects_, false);
    commands.Write(Flush(Flush::kMediaCaches | Flush::kStateCache),
        CopyAllocation(source, commands.AddResource(batches_.Get(), true), written_.size));
}

} // namespace Media
