// Writes the answers of GetCaps. An answer that doesn't fit is E_INVALIDARG, and nothing is
// written.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>

#include "media/os/decode_device.h"
#include "platform/d3dddi_caps.h"

namespace Media {

inline std::span<uint8_t> GetOutput(const D3DDDIARG_GETCAPS& request) {
    return {static_cast<uint8_t*>(request.pData), request.pData ? request.DataSize : 0};
}

template <class Value>
HRESULT Answer(std::span<uint8_t> output, const Value& value) {
    return WriteRecord(output, value) ? S_OK : E_INVALIDARG;
}

// Writes as many values as fit. E_INVALIDARG when those are fewer than `least`.
template <class Value>
HRESULT AnswerList(std::span<uint8_t> output, const Value* values, size_t count, size_t least) {
    const size_t fitting = std::min(count, output.size() / sizeof(Value));
    if (fitting < least)
        return E_INVALIDARG;
    std::memcpy(output.data(), values, fitting * sizeof(Value));
    return S_OK;
}

} // namespace Media
