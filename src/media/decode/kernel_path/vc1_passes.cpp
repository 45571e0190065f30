// What the VC-1 kernel decoder does to a picture whose macroblocks are done.

#include "media/decode/kernel_path/vc1_kernel_decoder.h"
#include "media/decode/vc1/second_output_constants.h"

namespace Media {

using namespace V6HDL::Vorn5;

bool CVc1KernelDecoder::BeginPass(
    CVideoCommands& commands, EExtraWork work, const SPictureStart& start) {
    if (commands.Submit() < 0)
        return false;
    TagExtraWork(work);
    if (!BeginBatch(commands))
        return false;
    WriteStart(commands, start);
    return true;
}

void CVc1KernelDecoder::WritePassState(CVideoCommands& commands, uint32_t constantSize) const {
    const bool hasCodecState = setup_.level != EDecodeLevel::MotionCompensation;
    commands.Write(Flush(), PointToDecodeState(hasCodecState ? CStateBuffers::kCodecState : 0,
                                CStateBuffers::kPassFrontEnd));
    WriteUrbPartition(commands, true);
    WriteConstants(commands, CStateBuffers::kConstants, constantSize);
}

bool CVc1KernelDecoder::Deblock(CVideoCommands& commands, const SPictureStart& start) {
    // The surfaces for luma and then for chroma: the control data, and the target to read and to
    // write.
    static constexpr uint8_t kSurfaces[] = {
        kDeblockingData, 1, 2, 3, 1, 2, 3, kDeblockingData, 1, 2, 3, 1, 2, 3};
    if (!BeginPass(commands, EExtraWork::Deblocking, start))
        return false;
    CSurfaceTable::WriteTable(commands,
        {.offsetInUnits = kDeblockingTable, .surfaces = kSurfaces, .used = ReadsDeblockingData()});
    if (ReadsDeblockingData())
        start.surfaces.WriteStates(commands, kDeblockingData);
    WritePassState(commands, 64);

    const uint32_t side = picture_.IsProgressive() ? 256 : picture_.IsField() ? 192 : 128;
    Vc1DeblockingObject object;
    object.Set(object.kDescriptor, firstDeblockingDescriptor_);
    object.Set(object.kBlockWidth, side);
    object.Set(object.kBlockHeight, side);
    object.Set(object.kColumns, picture_.widthInMbs);
    object.Set(object.kRows, picture_.heightInMbs);
    object.Set(object.kBlockColumns, (picture_.codedWidth + side - 1) / side);
    object.Set(object.kBlockRows, (picture_.codedHeight + side - 1) / side);
    object.Set(object.kThreadLimit, setup_.caps.maxThreadsMinusOne + 5);
    object.Set(object.kQuantiser, picture_.parameters.bReservedBits);
    object.Set(object.kMode, picture_.IsProgressive()
                                 ? picture_.IsPredicted()
                                 : 2 * picture_.IsInterlacedFrame() + !picture_.IsIntra());
    object.Set(object.kReadsControlData, ReadsDeblockingData() || !picture_.IsProgressive());
    object.Set(object.kBottomField, picture_.IsBottomField());
    object.Set(object.kWidth, picture_.codedWidth);
    object.Set(object.kHeight, picture_.codedHeight);
    return commands.Write(object);
}

bool CVc1KernelDecoder::PrepareSecondOutputObjects() {
    const std::array shape{
        picture_.widthInMbs, picture_.heightInMbs, firstDeblockingDescriptor_ + kDeblockingKernels};
    if (shape == secondOutputShape_)
        return true;
    secondOutputShape_ = {};
    const auto [width, height, descriptor] = shape;
    const bool isInterleaved = states_.HasInterleavedChroma();
    CBatchWriter batch(secondOutputObjects_);
    SecondOutputObject object;
    object.Set(object.kDescriptor, descriptor);
    for (uint32_t plane = 0; plane < (isInterleaved ? 2 : 3); ++plane) {
        const uint32_t columns = plane && !isInterleaved ? (width + 1) / 2 : width;
        object.Set(object.kInterleavedChroma, plane && isInterleaved);
        object.Set(object.kSource, plane);
        object.Set(object.kDestination, 3 + plane);
        for (uint32_t block = 0; block < columns * (plane ? (height + 1) / 2 : height); ++block) {
            object.Set(object.kX, 16 * (block % columns));
            object.Set(object.kY, 16 * (block / columns));
            batch.Write(object);
        }
    }
    if (WriteBatchEnd(batch))
        secondOutputShape_ = shape;
    return batch.Fits();
}

bool CVc1KernelDecoder::WriteSecondOutput(CVideoCommands& commands, const SPictureStart& start) {
    static constexpr uint8_t kSurfaces[] = {22, 23, 24, 25, 26, 27};
    SSecondOutputConstants constants(picture_);
    constants.Set(constants.kBlockWidth, 16);
    constants.Set(constants.kBlockHeight, 16);

    // The picture's own constants are still being read, so the pass takes the next state buffer.
    frameIndex_ = (frameIndex_ + 1) % kFrameCount;
    if (!WriteState() ||
        !Put(CResourceLock(GetStateBuffer(), D3d::kLockWriteOnly), CStateBuffers::kConstants,
            constants) ||
        !PrepareSecondOutputObjects() || !BeginPass(commands, EExtraWork::SecondOutput, start))
        return false;
    CSurfaceTable::WriteTable(
        commands, {.offsetInUnits = kSecondOutputTable, .surfaces = kSurfaces});
    start.surfaces.WriteStates(commands, kSecondOutputSource, std::size(kSurfaces));
    WritePassState(commands, 256);
    return commands.Write(JumpToBatch(commands.AddResource(secondOutputObjects_, false)));
}

} // namespace Media
