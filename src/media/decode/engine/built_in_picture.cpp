#include "media/decode/engine/built_in_picture.h"

#include <algorithm>

#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

bool CBuiltInPicture::Allocate(
    CMediaDevice& device, std::span<const uint8_t> bytes, uint32_t width, uint32_t height) {
    bitstream_.CreateCodecBuffer(device, (bytes.size() + 63) & ~63u);
    const CResourceLock lock(bitstream_, D3d::kLockWriteOnly);
    if (!lock)
        return false;
    std::ranges::fill(lock.GetBytes(), 0);
    std::ranges::copy(bytes, lock.GetBytes().begin());
    return surface_.Create(device, EMediaFormat::NV12, width, height,
               D3DDDI_RESOURCEFLAGS::DecodeRenderTarget) >= 0;
}

void CBuiltInPicture::WriteVorn6Pipe(
    CVideoCommands& commands, EVideoCodec codec, const SRowStores& rowStores) const {
    PipeMode mode = commands.GetDialect().MakePipeMode();
    mode.Set(mode.kCodec, codec);
    mode.Set(mode.kWritesBeforeDeblocking, true);
    mode.Set(mode.kVorn6ClockGating, commands.GetDevice().IsSet(EAdapterFlag::VideoClockGating));
    mode.Set(mode.kReportsErrors, true);

    WithAddresses<IndirectBases> bases;
    bases[bases.kBitstream] = commands.Read(bitstream_);
    WithAddresses<PipeBuffers> buffers = commands.GetDialect().MakePipeBuffers();
    buffers[buffers.kBeforeDeblocking] = commands.Written(surface_);
    buffers[buffers.kDeblockingRowStore] = commands.Scratch(*rowStores.deblocking);
    std::fill_n(
        &buffers[buffers.kReferences], codec == EVideoCodec::Avc ? 16 : 4, commands.Read(surface_));
    WithAddresses<BitstreamBuffers> parserBuffers;
    parserBuffers[parserBuffers.kMpcRowStore] = commands.Scratch(*rowStores.mpc);
    if (codec == EVideoCodec::Avc) {
        buffers[buffers.kIntraRowStore] = commands.Scratch(*rowStores.intra);
        parserBuffers[parserBuffers.kMprRowStore] = commands.Scratch(*rowStores.mpr);
    }

    commands.WriteFlush(true);
    commands.Write(
        mode, VideoSurface(true, surface_.width, surface_.height, surface_.pitch, surface_.height));
    commands.WriteAddressed(buffers);
    commands.WriteAddressed(bases);
    commands.WriteAddressed(parserBuffers);
}

} // namespace Media
