// What the kernel-mode driver tells about its adapter. A test changes it before the adapter is
// opened.
#pragma once

#include <array>
#include <cstdint>

#include "simulator/eu/generation.h"

namespace sim {

using eu::kGeneration6;
using eu::kGeneration7;
using eu::kGeneration7_5;

class CAdapterBlock {
public:
    static constexpr uint32_t kSize = 1323;
    // The adapter's registry key, below HKEY_LOCAL_MACHINE.
    static constexpr char kRegistryKey[] = R"(SYSTEM\CurrentControlSet\Control\Video\0000)";

    // Describes an adapter with shader model 3, float formats, several targets, vertex processing
    // and occlusion queries, and without any workaround.
    explicit CAdapterBlock(uint32_t generation);

    uint32_t Generation() const;
    void SetBuildNumber(uint16_t number);

    // Whether a bit of the block is set. `word` counts words of four bytes from its start.
    bool IsSet(uint32_t word, uint32_t bit) const;
    void SetBit(uint32_t word, uint32_t bit, bool isSet = true);

    // Whether the kernel-mode driver orders GPU contexts by the allocations that batches name. It
    // does unless the driver says that it orders them by semaphores, both inside the decoders and
    // between them and blits.
    bool OrdersContextsByAllocation() const { return !IsSet(21, 26) || !IsSet(23, 3); }

    uint32_t ValueAt(uint32_t byteOffset) const;
    void SetValueAt(uint32_t byteOffset, uint32_t value);

    const std::array<uint8_t, kSize>& Bytes() const { return bytes_; }

private:
    std::array<uint8_t, kSize> bytes_ = {};
};

} // namespace sim
