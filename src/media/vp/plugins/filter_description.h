// The filters of a plug-in: what its package says of them, and what the plug-in has set since.
//
// The package is 32-bit words, and its offsets count from its start:
//   header   a word, the version, (before 5.0: a word), which of the driver's features it takes
//            part in, the filters' count and the offset of their offsets, two words
//   filter   SPackagedFilter in filter_description.cpp
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "media/hw/common/media_kernel.h"
#include "media/vp/plugins/client_data.h"
#include "media/vp/plugins/plugin_library.h"
#include "media/vp/plugins/settings_key.h"

namespace Media {

inline constexpr uint32_t kCfbMajorVersions[] = {5, 4};

struct VpPluginArgSlot {
    enum class EKind : uint32_t { General, Sampler, Surface };
    // How the kernel reaches a surface: by blocks, through a sampler, or both, with the sampler's
    // states behind the others.
    enum class EAccess : uint32_t { Blocks, Sampled, Both, Unspecified };

    EKind kind = EKind::General;
    uint32_t size = 0; // how much of a thread's data the argument takes
    uint32_t offset = 0;
    EAccess access = EAccess::Unspecified;

    // The argument as the plug-in has set it; a buffer's bytes are in `storage`.
    std::optional<DpiArg> argument;
    std::span<uint8_t> storage;
};

struct VpPluginKernel {
    SMediaKernel kernel;
    EMediaFormat inputFormat = EMediaFormat::Invalid;
};

struct VpPluginFilter {
    static constexpr uint32_t kMostSlots = 64;

    uint32_t id = 0;
    uint32_t blockWidth = 0; // width and height may be 0 where the thread counts are fixed
    uint32_t blockHeight = 0;
    uint32_t threadBytes = 0; // in whole words
    CObjectArray<VpPluginArgSlot> slots;
    CObjectArray<VpPluginKernel> kernels;
    CHeapBlock storage;

    CSettingsKey key;
    bool isEnabled = false;
    bool hasHadArguments = false;
    // 0 stands for a thread in each block of the source.
    uint32_t fixedColumns = 0;
    uint32_t fixedRows = 0;
};

// One of the driver's own features, which the plug-in may switch off.
struct SFeatureFilter {
    CSettingsKey key;
    bool isPresent = false;
    bool isEnabled = false;
};

struct VpPluginFilterDesc {
    static constexpr uint32_t kChainCount = 2;

    struct SChain {
        bool isPresent = false;
        CHeapArray<VpPluginFilter*> order; // ends before the first null
    };

    // To be called once. The payload lies in `package`, and no thread's data may be larger than
    // `mostThreadBytes`.
    HRESULT Parse(
        std::span<const uint8_t> payload, uint32_t mostThreadBytes, CPluginStatus& status);

    SFeatureFilter& GetFeature(uint32_t id) { return features[id - kDpiScalerFilter]; }

    CHeapBlock package; // the kernels' code lies in here
    bool isVersion5_0 = false;
    std::array<SFeatureFilter, kDpiProcAmpFilter> features;
    SExternalAvsTables scaler;
    CObjectArray<VpPluginFilter> filters;
    std::array<SChain, kChainCount> chains;
};

} // namespace Media
