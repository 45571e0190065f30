// A small bitstream of the driver's own, and a surface to decode it into. Some engines are left in
// a bad state by a damaged picture until they have decoded a sound one.
#pragma once

#include "media/hw/common/video_commands.h"

namespace Media {

class CBuiltInPicture {
public:
    struct SRowStores {
        const MediaOsResource* deblocking;
        const MediaOsResource* mpc;
        // Two row stores that only AVC needs.
        const MediaOsResource* intra = nullptr;
        const MediaOsResource* mpr = nullptr;
    };

    bool IsAllocated() const { return surface_.IsLive(); }
    const MediaOsSurface& GetSurface() const { return surface_; }
    const MediaOsResource& GetBitstream() const { return bitstream_; }

    // Writes all that comes before the codec's picture command. The surface is every reference,
    // too.
    void WriteVorn6Pipe(
        CVideoCommands& commands, V6HDL::EVideoCodec codec, const SRowStores& rowStores) const;

protected:
    bool Allocate(
        CMediaDevice& device, std::span<const uint8_t> bytes, uint32_t width, uint32_t height);

private:
    COwnedSurface bitstream_;
    COwnedSurface surface_;
};

} // namespace Media
