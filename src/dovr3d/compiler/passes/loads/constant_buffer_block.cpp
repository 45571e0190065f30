/*
 * Compares loads with a block of constants and counts, element by element, the loads that read it;
 * the mask of elements still needed and the need to load again both follow from these counts.
 */
#include "dovr3d/compiler/passes/loads/constant_buffer_block.h"

#include <algorithm>

namespace Dovr3D {

namespace {

// Visits the elements that a mask names.
template <class Visit>
void ForEachElement(uint32_t mask, Visit visit) {
    for (uint32_t element = 0; mask; ++element, mask >>= 1) {
        if (mask & 1)
            visit(element);
    }
}

} // namespace

bool CVorn4ConstantBufferBlock::IsSameBlock(const SConstantBufferBlockDesc& load) const {
    const bool hasSameIndex =
        !load.isIndirect || (load.indexRegister == descriptor_.indexRegister &&
                                load.indexSwizzle == descriptor_.indexSwizzle);
    return load.isIndirect == descriptor_.isIndirect && load.slot == descriptor_.slot &&
           load.row == descriptor_.row && hasSameIndex;
}

void CVorn4ConstantBufferBlock::AddLoad(const SConstantBufferBlockDesc& load) {
    ForEachElement(load.mask, [&](uint32_t element) {
        if (descriptor_.counts[element]++ == 0)
            descriptor_.isLoaded = false;
    });
    descriptor_.mask |= load.mask;
    // RemoveLoad doesn't raise the offset again, so it can stay below what the remaining loads
    // need.
    descriptor_.offset = std::min(descriptor_.offset, load.offset);
}

void CVorn4ConstantBufferBlock::RemoveLoad(const SConstantBufferBlockDesc& load) {
    // Elements already gone from the mask are left out, so that their counts aren't lowered past
    // zero.
    ForEachElement(load.mask & descriptor_.mask, [&](uint32_t element) {
        if (--descriptor_.counts[element] == 0)
            descriptor_.mask &= ~(1u << element);
    });
}

} // namespace Dovr3D
