// Joins the components of a recipe, adds those that they depend on or call, and writes the
// distances of the jumps between them.
#pragma once

#include <cstdint>
#include <span>

#include "media/hw/kernels/component_table.h"
#include "media/hw/kernels/rule_search.h"

namespace Media {

struct SComponentTables {
    const CComponentTable& primary;
    const CComponentTable* secondary = nullptr;
};

// Answers the length of the kernel, or 0 when it doesn't fit, or the file's symbols make no sense.
uint32_t MediaHw_BuildKernel(const SKernelRecipe& recipe, SComponentTables tables,
    uint32_t generation, std::span<uint8_t> code);

} // namespace Media
