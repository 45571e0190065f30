#include "media/vp/hd/hd_state.h"

#include <algorithm>
#include <cstring>

#include "media/os/decode_device.h"
#include "media/os/guids.h"

namespace Media {

namespace {

using Data = std::span<const uint8_t>;

template <class State>
HRESULT Store(Data data, State& state) {
    return ReadRecord(data, state) ? S_OK : E_INVALIDARG;
}

HRESULT StorePrivate(Data data, DXVAHD_PRIVATE_STATE& state) {
    if (!ReadRecord(data, state))
        return E_INVALIDARG;
    return IsHdProcessorGuid(state.Guid) ? S_OK : E_FAIL;
}

HRESULT StoreRate(Data data, DXVAHD_STREAM_STATE_OUTPUT_RATE_DATA& state) {
    const auto isAsked = [&](const D3DDDI_DXVAHD_CUSTOM_RATE_DATA& offered) {
        return offered.CustomRate.Numerator == state.CustomRate.Numerator &&
               offered.CustomRate.Denominator == state.CustomRate.Denominator;
    };
    return ReadRecord(data, state) && (EHdOutputRate{state.OutputRate} != EHdOutputRate::Custom ||
                                          std::ranges::any_of(kHdCustomRates, isAsked))
               ? S_OK
               : E_INVALIDARG;
}

HRESULT StorePalette(Data data, std::span<uint32_t> palette) {
    DXVAHD_STREAM_STATE_PALETTE_DATA given;
    if (!ReadRecord(data, given) || (given.Count > 0 && !given.pEntries))
        return E_INVALIDARG;
    if (const size_t count = std::min<size_t>(given.Count, palette.size()))
        std::memcpy(palette.data(), given.pEntries, count * sizeof palette[0]);
    return S_OK;
}

} // namespace

bool IsHdProcessorGuid(const GUID& guid) {
    return guid == kVideoProcessorGuid || guid == kFrameRateProcessorGuid;
}

HRESULT SHdStreamState::Set(DXVAHD_STREAM_STATE state, Data data) {
    switch (state) {
    case DXVAHD_STREAM_STATE_FRAME_FORMAT:
        return Store(data, frameFormat);
    case DXVAHD_STREAM_STATE_INPUT_COLOR_SPACE:
        return Store(data, colourSpace);
    case DXVAHD_STREAM_STATE_OUTPUT_RATE:
        return StoreRate(data, outputRate);
    case DXVAHD_STREAM_STATE_SOURCE_RECT:
        return Store(data, source);
    case DXVAHD_STREAM_STATE_DESTINATION_RECT:
        return Store(data, destination);
    case DXVAHD_STREAM_STATE_ALPHA:
        return Store(data, alpha);
    case DXVAHD_STREAM_STATE_PALETTE:
        return StorePalette(data, palette);
    case DXVAHD_STREAM_STATE_LUMA_KEY:
        return Store(data, lumaKey);
    case DXVAHD_STREAM_STATE_ASPECT_RATIO:
        return Store(data, aspectRatio);
    case DXVAHD_STREAM_STATE_PRIVATE:
        return StorePrivate(data, privateState);
    default:
        const uint32_t filter = state - DXVAHD_STREAM_STATE_FILTER_BRIGHTNESS;
        return filter < filters.size() ? Store(data, filters[filter]) : E_INVALIDARG;
    }
}

HRESULT SHdBltState::Set(DXVAHD_BLT_STATE state, Data data) {
    switch (state) {
    case DXVAHD_BLT_STATE_TARGET_RECT:
        return Store(data, target);
    case DXVAHD_BLT_STATE_BACKGROUND_COLOR:
        return Store(data, background);
    case DXVAHD_BLT_STATE_OUTPUT_COLOR_SPACE:
        return Store(data, colourSpace);
    case DXVAHD_BLT_STATE_ALPHA_FILL: {
        DXVAHD_BLT_STATE_ALPHA_FILL_DATA fill;
        if (!ReadRecord(data, fill) || fill.StreamNumber >= alphaFillModes.size())
            return E_INVALIDARG;
        alphaFillModes[fill.StreamNumber] = fill.Mode;
        return S_OK;
    }
    case DXVAHD_BLT_STATE_CONSTRICTION:
        return Store(data, constriction);
    case DXVAHD_BLT_STATE_PRIVATE:
        return StorePrivate(data, privateState);
    default:
        return E_INVALIDARG;
    }
}

} // namespace Media
