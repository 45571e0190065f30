// Runs the rules over prepared layers, and lists the components of their kernel.
#pragma once

#include <array>
#include <cstdint>

#include "media/hw/kernels/kernel_layer.h"
#include "media/hw/kernels/rules.h"

namespace Media {

struct MediaKernelPatchRecord {
    std::array<uint8_t, 64> data{};
    uint32_t dataSize = 0;
    std::array<SKernelPatch, 8> patches{};
    uint32_t patchCount = 0;
};

struct SKernelRecipe {
    struct SComponent {
        int16_t kernel = 0;
        bool isSecondary = false;
        int8_t patchRecord = -1;
    };

    std::array<SComponent, 150> components{};
    uint32_t componentCount = 0;
    std::array<MediaKernelPatchRecord, 4> patchRecords{};
    uint32_t patchRecordCount = 0;
};

// A selector is one value or a class of them, as a rule names it.
bool MediaHw_MatchColorSpace(EColourSpace space, int32_t selector);
bool MediaHw_MatchFormat(EMediaFormat format, EColourSpace space, int32_t selector);

// Fills an empty recipe. False when no rule applies, an action fails or the search never ends.
bool MediaHw_SearchKernelRules(const CRuleIndex& rules, const SPreparedLayers& layers,
    uint32_t generation, SKernelRecipe& recipe);

} // namespace Media
