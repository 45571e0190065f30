#include "dovr3d/runtime/state/processor/generation_limits.h"

#include "services/adapter_flag.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {
namespace {

constexpr SGenerationLimits kVorn6Limits{
    .largestSurface = 0x2000,
    .largestArray = 512,
    .lastMipLevel = 13,
    .largestGuardBand = 16384,
    .longestPushConstants = 32,
    .counterStorageUnits = 64,
    .urbReadOffset = {0, 63},
    .urbReadLength = {1, 63},
    .domainUrbReadOffset = {},
    .domainUrbReadLength = {},
    .vertexUrb = {{24, 256}, {1, 5}},
    .hullUrb = {},
    .domainUrb = {},
    .geometryUrb = {{0, 256}, {1, 5}},
    .urbEntryGranule = 4,
    .hullUrbTail = 0,
    .geometryUrbTail = 0,
    .attributeCount = 32,
    .bindingTableReach = 0x2000000,
    .computeUrbEntries = {},
    .largestLinearScratch = 0x3000,
    .shaders = {},
};

constexpr SGenerationLimits kVorn7Limits{
    .largestSurface = 0x4000,
    .largestArray = 2048,
    .lastMipLevel = 14,
    .largestGuardBand = 65536,
    .longestPushConstants = 64,
    .counterStorageUnits = 128,
    .urbReadOffset = {0, 63},
    .urbReadLength = {0, 63},
    .domainUrbReadOffset = {0, 63},
    .domainUrbReadLength = {0, 64},
    .vertexUrb = {{32, 704}, {1, 10}},
    .hullUrb = {{0, 64}, {1, 512}},
    .domainUrb = {{0, 448}, {1, 10}},
    .geometryUrb = {{0, 320}, {1, 512}},
    .urbEntryGranule = 8,
    .hullUrbTail = 32,
    .geometryUrbTail = 128,
    .attributeCount = 48,
    .bindingTableReach = 0x10000,
    .computeUrbEntries = {0, 64},
    .largestLinearScratch = 0x3000,
    .shaders = {},
};

void UseSmallerUrb(SGenerationLimits& limits) {
    limits.vertexUrb.entries.greatest = 512;
    limits.hullUrb.entries.greatest = 32;
    limits.domainUrb.entries.greatest = 288;
    limits.geometryUrb.entries.greatest = 192;
}

SGenerationLimits GetVorn7Limits(const CAdapterFlags& adapter) {
    SGenerationLimits limits = kVorn7Limits;
    if (adapter.IsSet(EAdapterFlag::HalfConfiguration)) {
        UseSmallerUrb(limits);
        limits.computeUrbEntries.greatest = 36;
    }
    if (adapter.IsSet(EAdapterFlag::RecalculateScratchBase))
        limits.largestLinearScratch = 0x200000;
    if (adapter.IsSet(EAdapterFlag::SmallestConfiguration)) {
        UseSmallerUrb(limits);
        limits.urbEntryGranule = 2;
    }
    return limits;
}

} // namespace

SGenerationLimits GetGenerationLimits(uint32_t generation, const CAdapterFlags& adapter) {
    SGenerationLimits limits = generation >= kGeneration7 ? GetVorn7Limits(adapter) : kVorn6Limits;
    limits.shaders = GetShaderLimits(generation, adapter);
    return limits;
}

} // namespace Dovr3D
