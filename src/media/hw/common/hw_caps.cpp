#include "media/hw/common/hw_caps.h"

#include "d3d9/device/adapter/adapter_info.h"
#include "services/adapter_flag.h"
#include "surface_layout/cache_policy.h"

namespace Media {

namespace {

using namespace Dovr3D;

// The two products of generation 7.
constexpr uint32_t kFullProduct = 12;
constexpr uint32_t kSmallProduct = 14;

SPatchIds MakePatchIds() {
    constexpr uint32_t kRender = 1;
    constexpr uint32_t kVideo = 3;
    const auto id = [](uint32_t engine, uint32_t purpose, uint32_t bits = 0) {
        SarqGetUseGlobalGtt(engine, purpose, &bits);
        return bits;
    };
    return {
        .render = {.plain = id(kRender, 0),
            .batchStart = id(kRender, 1, 0x6FFA),
            .pipeControl = id(kRender, 12, 0xBFFA),
            .store = id(kRender, 8),
            .registerStore = id(kRender, 10)},
        .video = {.plain = id(kVideo, 0),
            .batchStart = id(kVideo, 1, 0x57FA),
            .conditionalEnd = id(kVideo, 3, 0xA7F2),
            .flush = id(kVideo, 4, 0xC7FA),
            .store = id(kVideo, 8),
            .registerStore = id(kVideo, 10),
            .buffers = 0x1802},
    };
}

void DescribeKernelGeneration(MediaHwCaps& caps) {
    caps.mediaObjectHeaderSize = caps.interfaceDescriptorSize = 16;
    caps.registersPerUrbUnit = 1;
    caps.blockHeight = 8;
    if (caps.IsVorn5()) {
        caps.kernelTable = EKernelTableIndex::Vorn5;
        caps.vc1BitstreamObjectSize = 24;
        caps.avcBitstreamObjectSize = 36;
    } else if (caps.IsVorn5_75()) {
        caps.kernelTable = EKernelTableIndex::Vorn5_75;
        caps.vc1BitstreamObjectSize = 36;
        caps.avcBitstreamObjectSize = 64;
        caps.registersPerUrbUnit = 2;
        caps.blockHeight = 4;
    }
}

void DescribeEngineGeneration(MediaHwCaps& caps, const SAdapterInfo& adapter) {
    caps.mediaObjectHeaderSize = 24;
    caps.interfaceDescriptorSize = 32;
    caps.registersPerUrbUnit = 2;
    caps.blockHeight = 4;
    caps.pipeBuffersSize = 96;
    caps.pipeModeSize = 16;
    caps.urbSize = 2048;
    if (caps.IsVorn6()) {
        caps.kernelTable = EKernelTableIndex::Vorn6;
        if (adapter.IsSet(EAdapterFlag::HalfConfiguration))
            caps.urbSize = 1024;
    } else if (caps.IsVorn7()) {
        caps.kernelTable = EKernelTableIndex::Vorn7;
        caps.avcPictureSize = 64;
        caps.avcFrameStoresSize = 44;
        if (adapter.GetProductCode() == kSmallProduct) {
            caps.pipeModeSize = 20;
            caps.urbSize = 3040;
        } else if (adapter.GetProductCode() != kFullProduct) {
            caps.urbSize = 0;
        }
    } else {
        caps.kernelTable = EKernelTableIndex::Vorn7_5;
        caps.pipeBuffersSize = 100;
        caps.avcPictureSize = 68;
        caps.avcFrameStoresSize = 108;
        caps.pipeModeSize = 20;
        caps.patchIds = MakePatchIds();
    }
}

} // namespace

MediaHwCaps MediaHw_InitCaps(const SAdapterInfo& adapter) {
    const uint32_t generation = adapter.GetGeneration();
    MediaHwCaps caps;
    if (generation != kGeneration4 && (generation < kGeneration5 || generation > kGeneration7_5))
        return caps;
    caps.generation = generation;
    caps.maxThreadsMinusOne = MediaHw_GetMaxThreads(adapter);
    caps.blockWidth = 16;
    if (caps.IsAtLeastVorn6())
        DescribeEngineGeneration(caps, adapter);
    else
        DescribeKernelGeneration(caps);
    return caps;
}

uint32_t MediaHw_GetMaxThreads(const SAdapterInfo& adapter) {
    const bool isHalf = adapter.IsSet(EAdapterFlag::HalfConfiguration);
    switch (adapter.GetGeneration()) {
    case kGeneration4:
        return 31;
    case kGeneration5:
        return 49;
    case kGeneration5_75:
        return 71;
    case kGeneration6:
        return isHalf ? 23 : 59;
    case kGeneration7:
        if (adapter.GetProductCode() == kFullProduct)
            return isHalf ? 35 : 127;
        return adapter.GetProductCode() == kSmallProduct ? 15 : 0;
    case kGeneration7_5:
        if (adapter.IsSet(EAdapterFlag::OneSlice))
            return 35;
        return adapter.IsSet(EAdapterFlag::TwoSlices) ? 127 : 255;
    default:
        return 0;
    }
}

} // namespace Media
