// The description of the hardware platform, as the kernel-mode driver reports it. The memory
// manager, the hardware layer and every object of the shader compiler keep a copy.
#pragma once

#include <cstdint>

namespace Dovr3D {

// The values of SPlatformDescriptor::renderCoreGeneration that the driver tells apart. They are
// ordered: what a generation brought, the later ones have too.
inline constexpr uint32_t kGeneration5 = 6;
inline constexpr uint32_t kGeneration5_75 = 7;
inline constexpr uint32_t kGeneration6 = 8;
inline constexpr uint32_t kGeneration7 = 9;
inline constexpr uint32_t kGeneration7_5 = 10;
// Some instructions can be made for the next generation, none can be emitted.
inline constexpr uint32_t kLastCompilerGeneration = 11;

constexpr bool IsCompilerGeneration(uint32_t generation) {
    return generation >= kGeneration6 && generation <= kLastCompilerGeneration;
}

constexpr bool HasDoubles(uint32_t generation) {
    return IsCompilerGeneration(generation) && generation >= kGeneration7;
}

// Copied verbatim out of the adapter-information block. The words without a name are carried for
// those who receive the block from us.
struct SPlatformDescriptor {
    uint32_t productCode = 0;
    uint32_t word1 = 0;
    uint32_t word2 = 0;
    uint32_t renderCoreGeneration = 0;
    uint32_t word4 = 0;
    uint32_t word5 = 0;

    bool operator==(const SPlatformDescriptor&) const = default;
};
static_assert(sizeof(SPlatformDescriptor) == 24);

} // namespace Dovr3D
