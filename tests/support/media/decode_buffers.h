// What an application sends to a decoder in one call: a resource for each compressed buffer, and
// its description.
#pragma once

#include <algorithm>
#include <cstring>
#include <optional>
#include <ranges>
#include <vector>

#include "platform/d3dddi_video.h"
#include "simulator/runtime/device.h"

// From one record, or from a row of them.
struct SDecodeBuffer {
    template <class Content>
    SDecodeBuffer(uint32_t format, const Content& content, UINT macroblocks = 0)
        : type(D3DDDIFORMAT{format}), macroblockCount(macroblocks) {
        if constexpr (std::ranges::contiguous_range<Content>) {
            const sim::SBytes all(content);
            bytes.assign(all.begin(), all.end());
        } else {
            bytes.resize(sizeof content);
            std::memcpy(bytes.data(), &content, sizeof content);
        }
    }

    D3DDDIFORMAT type;
    std::vector<uint8_t> bytes;
    UINT macroblockCount;
    std::optional<UINT> statedSize; // in place of the true one
    UINT offset = 0;
};

struct SDecodeCall {
    // The resources are the caller's to destroy.
    SDecodeCall(sim::CDevice& device, const std::vector<SDecodeBuffer>& buffers);

    std::vector<sim::SResource*> resources;
    std::vector<DXVADDI_DECODEBUFFERDESC> descriptions;
};
