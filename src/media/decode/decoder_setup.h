// All that is settled when a decoder is created: by the application, the adapter and the registry.
#pragma once

#include "media/decode/caps/decode_modes.h"
#include "media/hw/common/hw_caps.h"
#include "media/os/command_buffer.h"
#include "platform/d3dddi_video.h"

namespace Media {

// The kinds of buffer that have a cache setting.
enum class EDecodeBuffer : uint32_t {
    PreDeblocking,
    PostDeblocking,
    OriginalPicture,
    StreamOut,
    IntraRowStore,
    DeblockingRowStore,
    ReferencePicture,
    MacroblockStatus,
    Bitstream,
    Vectors,
    Coefficients,
    EncodedBitstream,
    MpcRowStore,
    MprRowStore,
    Bitplanes,
    AacsBitVector,
    DirectVectors,
    WrittenDirectVectors,
    ReadDirectVectors,
    Count,
};

struct SDecoderSetup : SDecodeMode {
    // The size must be within the generation's limits.
    SDecoderSetup(CMediaDevice& owner, const D3DDDIARG_CREATEDECODEDEVICE& arguments,
        const SDecodeMode& mode);

    bool IsSet(EAdapterFlag flag) const { return device.IsSet(flag); }
    // The size of the largest picture that is accepted, which buffers are made for.
    uint32_t GetMaxHeightInMbs() const { return (heightInMbs + 1) & ~1u; }
    uint32_t GetMaxMacroblocks() const { return widthInMbs * GetMaxHeightInMbs(); }
    uint32_t GetCacheControl(EDecodeBuffer kind) const { return cacheSettings[uint32_t(kind)]; }
    // Whether the processor fills second-level batches for the video engine. Motion compensation
    // has none, nor have several views.
    bool FillsBatchesForEngine() const {
        return level != EDecodeLevel::MotionCompensation && !HasSeveralViews();
    }

    CMediaDevice& device;
    uint32_t width;
    uint32_t height;
    uint32_t widthInMbs;
    uint32_t heightInMbs;
    MediaHwCaps caps;

    // Whether the adapter has the engine that decodes by itself; without it kernels decode.
    bool usesMfx;
    bool usesShortSlices = false;
    // Whether VC-1 fields are decoded through taller surfaces.
    bool hasVc1OddHeight;
    SBatchFlags batchFlags;

    // Settings from the registry.
    bool reportsStatus;
    bool usesCodecLayer;
    uint32_t avcPicIdRemapMode = 0;
    // When pictures are deblocked in the loop: 0 never, 2 only those that others refer to, else
    // those that ask for it.
    uint32_t deblockingMode = 0;
    bool hasAvcHwScoreboard = false;
    std::array<uint8_t, uint32_t(EDecodeBuffer::Count)> cacheSettings{};
};

} // namespace Media
