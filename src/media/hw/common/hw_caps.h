// What every media device knows of the adapter's media hardware.
#pragma once

#include <cstdint>

#include "media/os/kernel_table.h"
#include "services/platform_descriptor.h"

struct SAdapterInfo;

namespace Media {

inline constexpr uint32_t kGeneration4 = 3;

// What generation 7.5 wants as the driver id of a patch entry, by engine and command. All 0 on
// other generations.
struct SPatchIds {
    // The address goes through the global table.
    static constexpr uint32_t kGlobalTable = 1 << 0;
    static constexpr uint32_t kWritten = 1 << 2;

    struct {
        uint32_t plain = 0;
        uint32_t batchStart = 0;
        uint32_t pipeControl = 0;
        uint32_t store = 0;
        uint32_t registerStore = 0;
    } render;
    struct {
        uint32_t plain = 0;
        uint32_t batchStart = 0;
        uint32_t conditionalEnd = 0;
        uint32_t flush = 0;
        uint32_t store = 0;
        uint32_t registerStore = 0;
        uint32_t buffers = 0;
    } video;
};

// Sizes are in bytes, and 0 where the generation lacks the thing.
struct MediaHwCaps {
    bool IsAtLeastVorn6() const { return generation >= Dovr3D::kGeneration6; }
    bool IsVorn5() const { return generation == Dovr3D::kGeneration5; }
    bool IsVorn5_75() const { return generation == Dovr3D::kGeneration5_75; }
    bool IsVorn6() const { return generation == Dovr3D::kGeneration6; }
    bool IsVorn7() const { return generation == Dovr3D::kGeneration7; }
    bool IsVorn7_5() const { return generation == Dovr3D::kGeneration7_5; }

    // 0 for an adapter that has no media kernels.
    uint32_t generation = 0;
    EKernelTableIndex kernelTable = EKernelTableIndex::Vorn4;
    uint32_t mediaObjectHeaderSize = 0;
    uint32_t interfaceDescriptorSize = 0;
    uint32_t maxThreadsMinusOne = 0;
    uint32_t registersPerUrbUnit = 0;
    uint32_t urbSize = 0;

    uint32_t vc1BitstreamObjectSize = 0;
    uint32_t avcBitstreamObjectSize = 0;
    uint32_t pipeBuffersSize = 0;
    uint32_t avcPictureSize = 0;
    uint32_t avcFrameStoresSize = 0;
    uint32_t pipeModeSize = 0;
    uint32_t blockWidth = 0;
    uint32_t blockHeight = 0;

    SPatchIds patchIds;
};

MediaHwCaps MediaHw_InitCaps(const SAdapterInfo& adapter);
uint32_t MediaHw_GetMaxThreads(const SAdapterInfo& adapter);

} // namespace Media
