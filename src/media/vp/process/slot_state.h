// The state at the beginning of a render slot's buffer. The code of the slot's kernel lies behind
// it.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "commands/vorn5_media.h"
#include "media/hw/common/sampler_state.h"

namespace Media {

// A value in a block of bytes. Kernels of different kinds give the same bytes different meanings.
template <class Value>
struct SPlace {
    uint32_t offset;
};

template <size_t Size>
struct SByteBlock {
    template <class Value>
    void Set(SPlace<Value> place, const std::type_identity_t<Value>& value) {
        std::memcpy(&bytes[place.offset], &value, sizeof value);
    }
    template <class Value>
    Value Get(SPlace<Value> place) const {
        Value value;
        std::memcpy(&value, &bytes[place.offset], sizeof value);
        return value;
    }
    template <class Value>
    void SetBits(SPlace<Value> place, std::type_identity_t<Value> bits) {
        Set(place, Get(place) | bits);
    }

    bool operator==(const SByteBlock&) const = default;

    std::array<uint8_t, Size> bytes{};
};

using VpKernelConstants = SByteBlock<128>;
using VpSamplerSet = SByteBlock<256>;
// The data behind the header of a media object.
using VpInlineData = SByteBlock<64>;

// A sampler that clamps coordinates to the surface.
SamplerState MakePassSampler(uint32_t generation, ESamplerFilter filter);

// The part of a slot's state that each pass decides.
struct VpPassState {
    VpPassState() = default;
    // Begins with bilinear samplers, and with zeros for all else.
    explicit VpPassState(uint32_t generation);

    // Each of the slot's descriptors has a set of its own.
    std::array<VpSamplerSet, 3> samplers;
    // A pass loads one of these blocks (SPassLaunch::constantBlock).
    std::array<VpKernelConstants, 3> constants;
    SByteBlock<576> scalerTable;
    V6HDL::Record<80> enhancement; // only later generations read more than 64 words

    bool operator==(const VpPassState&) const = default;
};

struct VpSlotStateBuffer {
    static constexpr uint32_t kSize = 53248;
    static constexpr uint32_t kSetCount = 3;

    struct SFrontEnd {
        V6HDL::Vorn5::FrontEndState state;
        uint32_t unused[5] = {};
    };
    using Descriptor = V6HDL::Record<8>;

    std::array<SFrontEnd, kSetCount> frontEnds;
    std::array<Descriptor, kSetCount> descriptors;
    VpPassState pass;
};

inline constexpr uint32_t kSlotDescriptorsOffset = offsetof(VpSlotStateBuffer, descriptors);
inline constexpr uint32_t kSlotSamplersOffset = offsetof(VpSlotStateBuffer, pass.samplers);
inline constexpr uint32_t kSlotConstantsOffset = offsetof(VpSlotStateBuffer, pass.constants);
inline constexpr uint32_t kSlotScalerOffset = offsetof(VpSlotStateBuffer, pass.scalerTable);
inline constexpr uint32_t kSlotEnhancementOffset = offsetof(VpSlotStateBuffer, pass.enhancement);
inline constexpr uint32_t kSlotKernelOffset = sizeof(VpSlotStateBuffer);
static_assert(kSlotDescriptorsOffset == 0x60 && kSlotSamplersOffset == 0xC0);
static_assert(kSlotConstantsOffset == 0x3C0 && kSlotScalerOffset == 0x540);
static_assert(kSlotEnhancementOffset == 0x780 && kSlotKernelOffset == 0x8C0);

} // namespace Media
