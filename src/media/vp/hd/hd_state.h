// The state of a DXVA-HD processor, as the runtime has set it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "platform/d3dddi_video_hd.h"

namespace Media {

inline constexpr uint32_t kHdStreamStateCount = 8;
inline constexpr uint32_t kHdInputStreamCount = 6;
inline constexpr D3DDDI_DXVAHD_CUSTOM_RATE_DATA kHdCustomRates[] = {
    {{60, 24}, 5, FALSE, 2}, {{60, 30}, 2, FALSE, 1}};

enum class EHdFrameFormat : uint32_t { Progressive, TopFieldFirst, BottomFieldFirst };
enum class EHdOutputRate : uint32_t { Normal, Half, Custom };
// The filters in the order of their stream states.
enum class EHdFilter { Brightness, Contrast, Hue, Saturation, Noise, Edges, Anamorphic, Count };

// The range of each EHdFilter. A filter is set in steps of the multiplier.
inline constexpr D3DDDI_DXVAHD_FILTER_RANGE_DATA kHdFilterRanges[] = {{-1000, 1000, 0, 0.1f},
    {0, 1000, 100, 0.01f}, {-1800, 1800, 0, 0.1f}, {0, 1000, 100, 0.01f}, {0, 1, 0, 1},
    {0, 64, 0, 1}};

bool IsHdProcessorGuid(const GUID& guid);

// The functions `Set` of the two states below store nothing of data that is too short. An unknown
// output rate or GUID is stored, and then refused.

struct SHdStreamState {
    HRESULT Set(DXVAHD_STREAM_STATE state, std::span<const uint8_t> data);

    bool IsInterlaced() const {
        return frameFormat == EHdFrameFormat::TopFieldFirst ||
               frameFormat == EHdFrameFormat::BottomFieldFirst;
    }
    EHdOutputRate GetRate() const { return EHdOutputRate{outputRate.OutputRate}; }
    const DXVAHD_STREAM_STATE_FILTER_DATA& GetFilter(EHdFilter filter) const {
        return filters[size_t(filter)];
    }
    // The level of a filter that has a range; the default when the filter is off.
    int32_t GetLevel(EHdFilter filter) const {
        return GetFilter(filter).Enable ? GetFilter(filter).Level
                                        : kHdFilterRanges[size_t(filter)].Default;
    }
    float GetValue(EHdFilter filter) const {
        return GetLevel(filter) * kHdFilterRanges[size_t(filter)].Multiplier;
    }

    EHdFrameFormat frameFormat{};
    DXVAHD_COLOR_SPACE colourSpace{};
    DXVAHD_STREAM_STATE_OUTPUT_RATE_DATA outputRate{};
    DXVAHD_STREAM_STATE_SOURCE_RECT_DATA source{};
    DXVAHD_STREAM_STATE_DESTINATION_RECT_DATA destination{};
    DXVAHD_STREAM_STATE_ALPHA_DATA alpha{};
    std::array<uint32_t, 256> palette{};
    DXVAHD_STREAM_STATE_LUMA_KEY_DATA lumaKey{};
    DXVAHD_STREAM_STATE_ASPECT_RATIO_DATA aspectRatio{};
    std::array<DXVAHD_STREAM_STATE_FILTER_DATA, size_t(EHdFilter::Count)> filters{};
    DXVAHD_PRIVATE_STATE privateState{};
};

struct SHdBltState {
    HRESULT Set(DXVAHD_BLT_STATE state, std::span<const uint8_t> data);

    DXVAHD_BLT_STATE_TARGET_RECT_DATA target{};
    // The background is opaque black until it is set.
    DXVAHD_BLT_STATE_BACKGROUND_COLOR_DATA background{FALSE, {{0, 0, 0, 1}}};
    DXVAHD_COLOR_SPACE colourSpace{};
    std::array<uint32_t, kHdStreamStateCount> alphaFillModes{};
    DXVAHD_BLT_STATE_CONSTRICTION_DATA constriction{};
    DXVAHD_PRIVATE_STATE privateState{};
};

} // namespace Media
