// The part of the VC-1 kernel decoder that speaks to the bitstream engine.

#include "media/decode/kernel_path/vc1_kernel_decoder.h"
#include "media/decode/vc1/picture_layer_fields.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL::Vorn5;

Vc1Picture CVc1KernelDecoder::DescribePicture() const {
    Vc1Picture state;
    state.Set(state.kWidthInMbs, picture_.widthInMbs);
    state.Set(state.kHeightInMbs, picture_.pictureHeightInMbs);
    state.Set(state.kIsSecondField, picture_.isSecondField);
    state.Set(state.kOverlap, picture_.HasOverlap());
    state.Set(state.kWritesDeblockingData, picture_.hasInLoopDeblocking);
    // Two macroblocks share a byte, so an odd width is rounded up: 45 macroblocks take 23 bytes a
    // row. DescribeBuffers checks the buffer's size with the same pitch, so the two must change
    // together.
    state.Set(state.kBitplanePitch, (picture_.widthInMbs + 1) / 2);
    state.Set(state.kObjectOpening, Vc1IdctObject::kHeader);
    SetVc1PictureLayer(state, picture_, layer_);
    return state;
}

Vc1Buffers CVc1KernelDecoder::DescribeBuffers(
    CVideoCommands& commands, const SDataBuffer& bitplanes) const {
    const SParsedFrame& frame = parsed_[frameIndex_];
    const uint32_t rowStore = commands.AddResource(rowStore_, true);
    const uint32_t vectors = commands.AddResource(directVectors_[picture_.IsBottomField()], true);
    // A picture of 45 by 30 macroblocks needs 23 * 30 = 690 bytes. A smaller buffer marks the
    // commands as failed, and the description is still filled in to the end.
    if (layer_.hasBitplanes &&
        bitplanes.resource.GetSize() < (picture_.widthInMbs + 1) / 2 * picture_.pictureHeightInMbs)
        commands.Fail();
    Vc1Buffers buffers;
    // Without bitplanes the row store takes their place, so the entry names an allocation either
    // way.
    buffers.Set(buffers.kBitplanes,
        layer_.hasBitplanes ? commands.AddResource(bitplanes.resource, false) : rowStore);
    buffers.Set(buffers.kRowStore, rowStore);
    // One buffer, picked by the field's parity, is bound for reading and for writing, so what a
    // picture writes here replaces what it was given to read.
    buffers.Set(buffers.kReadVectors, vectors);
    buffers.Set(buffers.kWrittenVectors, vectors);
    buffers.Set(buffers.kObjects, commands.AddResource(batches_.Get(), true));
    buffers.Set(buffers.kResiduals, commands.AddResource(frame.residuals, true));
    buffers.Set(buffers.kDeblockingData, commands.AddResource(frame.deblockingData, true));
    return buffers;
}

bool CVc1KernelDecoder::CopySkippedPicture(CVideoCommands& commands) {
    // The kernels may still be writing the reference.
    if (!picture_.IsPredicted() || !HandOver(kernelSlot_, kVideoSlot, 1))
        return false;
    const uint32_t source = commands.AddResource(picture_.forward, false);
    return commands.Write(CopyAllocation(source, commands.AddResource(picture_.target, true),
        GetSkippedPictureSize(setup_, picture_, states_.HasInterleavedChroma())));
}

// Fills two command streams. `commands` is for the bitstream engine and is submitted here;
// `kernelCommands` gets the jump to the batch that the engine writes, and the caller adds its
// passes and finishes it. The early returns, for a skipped picture and for one without good
// slices, leave that jump out.
bool CVc1KernelDecoder::RunBitstream(
    CVideoCommands& kernelCommands, const SCompressedBuffers& buffers) {
    constexpr uint32_t kPictureBytes = 256;
    const std::span<const SVc1Slice> slices = slices_.GetGoodSlices();
    CVideoCommands commands(setup_.device, dialect_);
    if (!commands.EnsureSpace(
            kPictureBytes + slices.size() * Vc1Slice::kBytes, 0, 0, setup_.batchFlags))
        return false;
    commands.WriteHeader(0, setup_.batchFlags);
    if (layer_.IsSkipped(picture_))
        return CopySkippedPicture(commands) && SubmitBitstream(commands);
    if (slices.empty())
        return commands.WriteZeros(4) && SubmitBitstream(commands);

    const bool hasScoreboard = !picture_.IsInterlacedFrame();
    WriteEmptyObjects(commands, picture_, hasScoreboard);
    commands.Write(
        SetVc1BitstreamBase(commands.AddResource(buffers.data.resource, false)), DescribePicture());
    commands.Write(DescribeBuffers(commands, buffers.bitplanes));
    for (const SVc1Slice& slice : slices) {
        Vc1Slice object;
        // With the flag set, the size also covers the bytes between the last multiple of 64 and
        // the start: a slice of 500 bytes at 100 is given as 500 + 36 = 536.
        object.Set(object.kSize,
            slice.size +
                (setup_.IsSet(EAdapterFlag::UnalignedVc1SliceLength) ? slice.start % 64 : 0));
        object.Set(object.kStart, slice.start);
        object.Set(object.kFirstBit, slice.firstBit);
        object.Set(object.kFirstRow, slice.firstRow);
        object.Set(object.kEndRow, slice.endRow);
        WriteSlice(commands, object, setup_.caps.vc1BitstreamObjectSize);
    }
    // The scoreboard has to come before the jump. Its count is that of the whole picture, whatever
    // slices there are.
    if (hasScoreboard)
        kernelCommands.Write(MakeScoreboard(picture_.widthInMbs * picture_.pictureHeightInMbs));
    kernelCommands.Write(JumpToBatch(kernelCommands.AddResource(batches_.Get(), false)));
    return SubmitBitstream(commands);
}

} // namespace Media
