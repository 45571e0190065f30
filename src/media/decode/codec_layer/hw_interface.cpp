#include "media/decode/codec_layer/hw_interface.h"

#include "media/os/dxva_registry.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;
using enum EAdapterFlag;

namespace {

EVideoCodec GetCodec(ECodecMode mode) {
    return EVideoCodec{uint32_t(mode) / 2};
}

bool TakesCoefficients(ECodecMode mode) {
    return mode == ECodecMode::Mpeg2Idct || mode == ECodecMode::Vc1Idct;
}

} // namespace

CodecHwInterface::CodecHwInterface(const SDecoderSetup& setup)
    : setup_(setup), os_(setup.device), dialect_(setup.device, setup.caps),
      batchFlags_{.allowsMediaReset = MediaOs_ReadRegistryDword("Media Reset", 1, kUserKey) != 0,
          .isLargePicture = setup.batchFlags.isLargePicture} {
    dialect_.marksWrittenPatches = false;
    dialect_.marksSecondLevel = true;
    dialect_.patchIds.video.buffers = dialect_.patchIds.video.plain;
    dialect_.patchIds.video.batchStart = dialect_.patchIds.video.flush;
    if (setup.caps.IsVorn7())
        dialect_.pipeModeSize = setup.IsSet(SmallestConfiguration) ? 20 : 16;
}

uint32_t CodecHwInterface::GetPictureCommandSize(ECodecMode mode) const {
    constexpr uint32_t kSizes[3][5] = {{616, 680, 680, 632, 804}, {656, 848}, {0, 0, 0, 0, 920}};
    return kSizes[setup_.caps.generation - Dovr3D::kGeneration6][uint32_t(mode)];
}

uint32_t CodecHwInterface::GetSliceCommandSize(ECodecMode mode) const {
    constexpr uint32_t kSizes[2][3] = {{52, 52, 1696}, {52, 48, 1544}};
    return kSizes[dialect_.isVorn6][uint32_t(GetCodec(mode))];
}

uint32_t CodecHwInterface::GetMaxThreads() const {
    if (setup_.IsSet(HalfConfiguration))
        return dialect_.isVorn6 ? 24 : 36;
    if (dialect_.isVorn6)
        return 60;
    if (setup_.caps.IsVorn7_5())
        return setup_.IsSet(FullConfiguration) ? 160 : 320;
    return setup_.IsSet(FullConfiguration) ? 128 : setup_.IsSet(SmallestConfiguration) ? 16 : 0;
}

bool CodecHwInterface::WriteCommandBufferHeader(CVideoCommands& commands) const {
    return !commands.IsEmpty() || commands.WriteHeader(0, batchFlags_);
}

PipeMode CodecHwInterface::DescribeMode(const SCodecPipe& pipe) const {
    PipeMode mode = dialect_.MakePipeMode();
    mode.Set(mode.kCodec, GetCodec(pipe.mode));
    mode.Set(pipe.deblocks ? mode.kWritesAfterDeblocking : mode.kWritesBeforeDeblocking, true);
    mode.Set(mode.kStreamsOut, pipe.streamOut);
    mode.Set(mode.kInverseTransformOnly, TakesCoefficients(pipe.mode));
    mode.Set(mode.kLongFormat, !pipe.hasShortSlices);
    mode.SetOutputLink(pipe.outputLink);
    mode.Set(mode.kVorn6ClockGating, setup_.IsSet(VideoClockGating));
    mode.Set(mode.kReportsErrors, true);
    return mode;
}

bool CodecHwInterface::WritePipe(
    CVideoCommands& commands, const SCodecPipe& pipe, WithAddresses<PipeBuffers> buffers) const {
    const auto listed = [&](const MediaOsResource* resource) {
        return resource ? commands.Listed(*resource) : SAddress{};
    };
    const MediaOsSurface& target = pipe.target;
    buffers[pipe.deblocks ? PipeBuffers::kAfterDeblocking : PipeBuffers::kBeforeDeblocking] =
        commands.Written(target, target.yPlane.offset);
    buffers[PipeBuffers::kStreamOut] = listed(pipe.streamOut);
    if (pipe.mode == ECodecMode::AvcVld)
        buffers[PipeBuffers::kIntraRowStore] = listed(pipe.intraRowStore);
    buffers[PipeBuffers::kDeblockingRowStore] = listed(pipe.deblockingRowStore);

    WithAddresses<IndirectBases> bases;
    const uint32_t base = TakesCoefficients(pipe.mode) ? bases.kCoefficients : bases.kBitstream;
    bases[base] = commands.Read(pipe.data.resource);
    bases.SetBound(base, pipe.data.size);

    WithAddresses<BitstreamBuffers> parserBuffers;
    parserBuffers.addresses = {listed(pipe.mpcRowStore), listed(pipe.mprRowStore),
        pipe.bitplanes ? commands.Read(*pipe.bitplanes) : SAddress{}};

    commands.Write(DescribeMode(pipe),
        VideoSurface(dialect_.isVorn6, target.width, target.height, target.pitch, target.height));
    commands.WriteAddressed(buffers);
    commands.WriteAddressed(bases);
    return commands.WriteAddressed(parserBuffers);
}

} // namespace Media
