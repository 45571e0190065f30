/*
 * Decodes a VC-1 picture by writing a batch of objects that start kernels, either here from the
 * application's macroblock records or by the bitstream engine from slices. DecodePicture leads the
 * way: it checks the input, binds the surfaces, waits for the targets, makes the constants, writes
 * the state, then runs the macroblocks and the passes behind them. WriteState and the object
 * builders share the numbering of the descriptors, so neither can change alone. The level in the
 * setup decides whether objects carry residuals or coefficients, and with that whether a
 * scoreboard is used.
 */
#include "media/decode/kernel_path/vc1_kernel_decoder.h"

#include "media/decode/kernel_path/vc1_objects.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL::Vorn5;

HRESULT CVc1KernelDecoder::Initialize() {
    // The flag says that there is no kernel for the second output, and this decoder has nothing but
    // kernels to decode with.
    if (setup_.IsSet(EAdapterFlag::NoVc1SecondOutput))
        return E_INVALIDARG;
    if (const HRESULT result = InitializeKernels(Vc1IdctObject::kBytes); result < 0)
        return result;
    const auto create = [&](COwnedSurface& buffer, uint32_t size) {
        return buffer.CreateCodecBuffer(setup_.device, size) >= 0;
    };
    const uint32_t rows = setup_.GetMaxHeightInMbs();
    const uint32_t macroblocks = setup_.GetMaxMacroblocks();
    bool isAllocated = create(secondOutputObjects_,
        SecondOutputObject::kBytes * (macroblocks + (setup_.widthInMbs + 1) * rows / 2) + 8 +
            dialect_.batchPadding);
    // The surface has 8 * 16 bytes by 4 rows for a macroblock. DecodePicture binds it in words, as
    // twice the coded width.
    if (setup_.level != EDecodeLevel::MotionCompensation)
        isAllocated &= coefficients_.Create(setup_.device, EMediaFormat::A8,
                           8 * 16 * setup_.widthInMbs, 4 * rows) >= 0;
    if (UsesBitstreamEngine()) {
        // Each frame index has its own pair of buffers, as the kernels of one frame may still read
        // theirs while the engine parses the next.
        for (SParsedFrame& frame : parsed_)
            isAllocated &= create(frame.residuals, macroblocks * 1536) &&
                           create(frame.deblockingData, macroblocks * 8);
        isAllocated &= create(rowStore_, setup_.widthInMbs * 128) &&
                       create(directVectors_[0], macroblocks * 8) &&
                       create(directVectors_[1], macroblocks * 8) && slices_.Allocate(setup_);
    }
    return isAllocated ? S_OK : E_INVALIDARG;
}

bool CVc1KernelDecoder::ParsePictureParameters(const CRecordBuffer& buffer) {
    const auto* parameters = buffer.GetRecord<DXVA_PictureParameters>();
    if (!parameters || !parser_.Parse(*parameters, renderTarget_, secondRenderTarget_, picture_))
        return false;
    // The history may still hold compensations from the picture that was in this surface before.
    // They must not be applied to the new one; pictures that refer to it will note their own.
    picture_.history->compensations = 0;
    return true;
}

bool CVc1KernelDecoder::ParseVc1Extension(const CRecordBuffer& buffer) {
    return layer_.Parse(buffer.GetRecord<SVc1ExtensionRecord>(), picture_);
}

// The parser and the current picture can both refer to the surface, so both have to let go of it.
void CVc1KernelDecoder::ForgetSurface(const D3d::D3DRESOURCE& resource) {
    parser_.Forget(resource);
    picture_.Forget(resource);
}

// Writes the front end, the descriptors and the constants into the state buffer. The order of the
// add() calls gives the descriptors their numbers, on which SelectDescriptor relies: 0 for intra
// pictures, 1 for intra macroblocks, motion from 2. For a progressive picture from coefficients,
// motion takes 2 to 5, the scoreboard 6, deblocking 7 to 15 and the second output 16. `constants_`
// must have been made before, as it is copied here and also picks the kernels.
bool CVc1KernelDecoder::WriteState() {
    const bool hasScoreboard = setup_.level != EDecodeLevel::MotionCompensation;
    SDescriptors descriptors{};
    uint32_t next = 0;
    const auto add = [&](uint32_t firstKernel, uint32_t count, uint32_t constants,
                         uint32_t table = 0) {
        for (uint32_t i = 0; i < count; ++i)
            descriptors[next++] = Describe(firstKernel + i, constants, 0, table);
    };
    // Descriptors for intra pictures, for intra macroblocks of others, then by the kind of motion.
    constexpr uint32_t kRegisters = sizeof(SVc1Constants) / 32;
    const uint32_t intraKernel = picture_.IsInterlacedFrame() ? 12 : 1;
    // With the bitstream engine this one is left out, and the numbers behind it are one lower.
    add(intraKernel, !UsesBitstreamEngine(), kRegisters);
    add(intraKernel + 1, 1, kRegisters);
    if (picture_.IsProgressive())
        add(constants_.IsCompensated() ? 33 : 3, 4, kRegisters);
    else if (picture_.IsInterlacedFrame())
        add(constants_.IsCompensated() ? 37 : 14, 8, kRegisters);
    else
        add(7, 5, kRegisters);
    // This must stay the last one before deblocking: MakeScoreboard finds it as
    // firstDeblockingDescriptor_ - 1.
    add(46, hasScoreboard, 0);
    firstDeblockingDescriptor_ = next;
    add(22, kDeblockingKernels, 0, kDeblockingTable);
    add(31, 1, 1, kSecondOutputTable);
    // These two have fixed places, apart from the running number.
    descriptors[Vc1IdctObject::kLeading] = Describe(47);
    descriptors[Vc1IdctObject::kFiller] = Describe(45);

    DecodeFrontEnd frontEnd =
        MakeFrontEnd(hasScoreboard ? EFrontEndMode::Vc1Idct : EFrontEndMode::Plain);
    frontEnd.Set(frontEnd.kScoreboard, hasScoreboard);
    frontEnd.Set(frontEnd.kHasCodecState, hasScoreboard);
    const CResourceLock state(GetStateBuffer(), D3d::kLockWriteOnly);
    return Put(state, CStateBuffers::kFrontEnd, frontEnd) &&
           Put(state, CStateBuffers::kDescriptors, descriptors) &&
           Put(state, CStateBuffers::kConstants, constants_);
}

void CVc1KernelDecoder::WriteStart(CVideoCommands& commands, const SPictureStart& start) const {
    Vc1IdctObject leading;
    leading.Set(leading.kDescriptor, leading.kLeading);
    leading.Set(leading.kLastColumn, true);
    leading.Set(leading.kLastRow, true);
    // The change is made to a copy, because DecodePicture hands the same `start` to the passes
    // behind the picture, which must not get the leading object.
    SPictureStart withLeading = start;
    if (setup_.level != EDecodeLevel::MotionCompensation && !picture_.IsInterlacedFrame())
        withLeading.leadingObject = leading.words;
    WritePictureCommands(commands, withLeading);
}

ScoreboardObject CVc1KernelDecoder::MakeScoreboard(uint32_t macroblocks) const {
    ScoreboardObject object;
    object.Set(object.kDescriptor, firstDeblockingDescriptor_ - 1);
    object.Set(object.kIsRoot, true);
    object.Set(object.kVc1LastColumn, true);
    object.Set(object.kVc1Columns, picture_.widthInMbs);
    object.Set(object.kVc1Macroblocks, macroblocks);
    return object;
}

// Writes one object for each macroblock, those that a record skips included. Residual objects tell
// their size by their coded blocks, coefficient objects by the distance to the next record's data.
// A record that points outside the picture or its data fails the batch and ends the work.
template <class Object>
void CVc1KernelDecoder::WriteMacroblocks(CBatchWriter& batch, const CVc1Macroblocks& macroblocks,
    const SDataBuffer& data, uint32_t dataAllocation) const {
    constexpr bool kHasResiduals = std::is_same_v<Object, Vc1MoCompObject>;
    const uint32_t width = picture_.widthInMbs;
    Object object;
    const auto writeAt = [&](uint32_t address) {
        object.Set(object.kColumn, address % width);
        object.Set(object.kRow, address / width);
        object.Set(object.kLastColumn, !kHasResiduals && address % width == width - 1);
        object.Set(object.kLastRow, !kHasResiduals && address / width == picture_.heightInMbs - 1);
        batch.Write(object);
    };
    // Lives beyond the loop, since the filling of the last row goes on from where the records
    // stopped.
    uint32_t next = 0;
    for (uint32_t index = 0; index < macroblocks.GetCount() && batch.Fits(); ++index) {
        const DXVA_MBctrl_I record = macroblocks[index];
        const uint32_t skips = picture_.IsIntra() ? 0 : record.GetSkipCount();
        uint32_t size;
        if constexpr (kHasResiduals) {
            object = MakeVc1MoCompObject(picture_, macroblocks, index);
            // A coded block has 64 bytes in an intra picture and 128 in others, so six blocks take
            // 384 or 768 bytes.
            size = std::popcount(object.Get(object.kCodedBlocks)) * (picture_.IsIntra() ? 64 : 128);
            WritePrefetch(batch, dataAllocation, record.GetDataOffset(), size);
        } else {
            object = MakeVc1IdctObject(
                picture_, macroblocks, index, setup_.IsSet(EAdapterFlag::ReorderVc1SubBlocks));
            const uint32_t end = index + 1 < macroblocks.GetCount()
                                     ? macroblocks[index + 1].GetDataOffset()
                                     : data.size;
            // Offsets of 96 and then 160 give 64 bytes. If the next offset is the lower one,
            // std::min makes the size 0 where the subtraction would wrap round.
            size = end - std::min(end, record.GetDataOffset());
        }
        // The skipped macroblocks count too: in a picture of 1350, address 1348 with 3 skips
        // reaches 1351 and fails. This has to come before the writing, which trusts the addresses.
        if (record.wMBaddress + skips >= picture_.GetMacroblockCount() ||
            (size && !data.Contains(record.GetDataOffset(), size)))
            return batch.Fail();
        object.Set(object.kDataSize, size);
        object.Set(object.kDataStart, record.GetDataOffset());
        for (next = record.wMBaddress; next <= record.wMBaddress + skips; ++next) {
            writeAt(next);
            // The record's own macroblock is out by now. Those it skips repeat its prediction
            // without coded blocks: address 10 with 2 skips writes 10, 11 and 12, and leaves
            // `next` at 13.
            object.Set(object.kCodedBlocks, 0);
        }
    }
    // The scoreboard waits for whole rows, so the last row is filled up.
    if constexpr (!kHasResiduals) {
        // An interlaced frame has no scoreboard to satisfy. The last object is written once more,
        // now marked as the end of its row.
        if (next % width && picture_.IsInterlacedFrame()) {
            object.Set(object.kLastColumn, true);
            batch.Write(object);
            return;
        }
        object.Set(object.kDescriptor, object.kFiller);
        // At a width of 45 and with `next` at 50, this writes 40 fillers, for 50 to 89.
        for (; next % width; ++next)
            writeAt(next);
    }
}

bool CVc1KernelDecoder::RunMacroblocks(
    CVideoCommands& commands, const CVc1Macroblocks& macroblocks, const SDataBuffer& data) {
    const uint32_t width = picture_.widthInMbs;
    const bool hasResiduals = setup_.level == EDecodeLevel::MotionCompensation;
    const bool hasScoreboard = !hasResiduals && !picture_.IsInterlacedFrame();
    // The count is rounded up to whole rows, to match the fillers: 50 records at a width of 45
    // give 90.
    if (hasScoreboard)
        commands.Write(MakeScoreboard((macroblocks.GetCount() + width - 1) / width * width));
    // The jump is written before the batch has its content. That works because the commands aren't
    // submitted until FinishPicture.
    commands.Write(JumpToBatch(commands.AddResource(batches_.Get(), false)));

    CBatchWriter batch(batches_.Get());
    const uint32_t allocation = commands.AddResource(data.resource, false);
    if (hasResiduals)
        WriteMacroblocks<Vc1MoCompObject>(batch, macroblocks, data, allocation);
    else
        WriteMacroblocks<Vc1IdctObject>(batch, macroblocks, data, allocation);
    if (hasScoreboard)
        batch.Write(Flush(Flush::kScoreboard | Flush::kStateCache));
    return WriteBatchEnd(batch);
}

HRESULT CVc1KernelDecoder::DecodePicture(const SCompressedBuffers& buffers) {
    const CVc1Macroblocks macroblocks(picture_, buffers.macroblocks);
    const bool isParsed = UsesBitstreamEngine();
    if (isParsed ? !slices_.Read(picture_, buffers) : !macroblocks.IsValid())
        return E_INVALIDARG;
    // Deblocking needs decoded macroblocks: a skipped picture or one without good slices has none,
    // and records from the application must have come along.
    const bool deblocks =
        picture_.hasInLoopDeblocking &&
        (isParsed ? !layer_.IsSkipped(picture_) && !slices_.GetGoodSlices().empty()
                  : buffers.deblocking.IsLive());
    // The kernels want each record with its macroblock's position.
    const auto addPosition = [&](uint32_t index, uint8_t* added) {
        // Counts on from the first record's address: with address 45 and a width of 45, index 3 is
        // column 3 of row 1.
        added[0] = (macroblocks[0].wMBaddress + index) % picture_.widthInMbs;
        added[1] = (macroblocks[0].wMBaddress + index) / picture_.widthInMbs;
    };
    // The records grow from 6 to 8 bytes by the two of the position, so the buffer must have room
    // for 8 bytes for each macroblock of the picture.
    if (deblocks && !isParsed && ReadsDeblockingData() &&
        (buffers.deblocking.resource.GetSize() < 8 * picture_.GetMacroblockCount() ||
            !ExpandDeblockingData(buffers.deblocking, macroblocks.GetCount(), 6, 8, addPosition)))
        return E_INVALIDARG;

    const SParsedFrame& frame = parsed_[frameIndex_];
    CSurfaceTable surfaces(picture_, states_.HasInterleavedChroma());
    const SPictureStart start =
        DescribeMpegPicture(picture_, surfaces, isParsed ? frame.residuals : buffers.data.resource);
    surfaces.SetRows(
        kCoefficients, coefficients_, 2 * picture_.codedWidth, 4 * picture_.heightInMbs, true);
    surfaces.SetRows(kDeblockingData, isParsed ? frame.deblockingData : buffers.deblocking.resource,
        2 * picture_.widthInMbs, picture_.heightInMbs, false);
    // The second output is made from whole frames, so both surfaces are bound as frames even for a
    // field picture.
    surfaces.SetTarget(kSecondOutputSource, picture_.target, true);
    surfaces.SetTarget(kSecondOutput, picture_.secondOutput, true);

    BeginWorkload(picture_.coding);
    if (!AcquireTarget(picture_, kernelSlot_) ||
        (picture_.hasSecondOutput && !setup_.device.WaitForResources(
                                         kernelSlot_, picture_.secondOutput, D3d::EGpuUse::Write)))
        return E_OUTOFMEMORY;
    // Comes after the checks and waits, since it can note a compensation with the reference, which
    // a picture turned away earlier must not do. WriteState needs the result.
    constants_ = SVc1Constants::Make(picture_, setup_.level);
    CVideoCommands commands = OpenKernelCommands();
    if (!WriteState() || !BeginBatch(commands))
        return E_OUTOFMEMORY;
    WriteStart(commands, start);
    // The order matters: deblocking works on the decoded picture, and the second output reads the
    // target, so it has to come last.
    if (!(isParsed ? RunBitstream(commands, buffers)
                   : RunMacroblocks(commands, macroblocks, buffers.data)) ||
        (deblocks && !Deblock(commands, start)) ||
        (picture_.hasSecondOutput && !WriteSecondOutput(commands, start)))
        return E_OUTOFMEMORY;
    return FinishPicture(commands);
}

} // namespace Media
