// Finds the loops of a list and what the unroller must know about each. Two shapes have a counter:
// a repeat with immediates for its start and step, and
//
//     mov counter, start; loop; setp done, counter, bound; breakp done; ... add counter ...;
//     endloop
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "dovr3d/il/loop_information.h"

namespace Dovr3D {

// The loops that begin with Loop or Repeat, in the order of their beginnings. Owns their records.
class CLoopList {
public:
    CLoopList() = default;
    ~CLoopList();
    CLoopList(const CLoopList&) = delete;
    CLoopList& operator=(const CLoopList&) = delete;

    // Null when memory ran out.
    CShaderLoopInformation* Add(uint32_t temporaryCount);
    CShaderLoopInformation* const* begin() const { return loops_.begin(); }
    CShaderLoopInformation* const* end() const { return loops_.end(); }

private:
    Ktl::CDynamicArray<CShaderLoopInformation*, CAllocator> loops_;
};

// Answers 2 when the loops and the blocks in them are not nested.
uint32_t BuildLoopInformation(
    uint32_t temporaryCount, const CShaderInstructionList& list, CLoopList& loops);

// Which source of the exit test, or of the repeat, is the bound.
uint32_t GetBoundSlot(const CShaderLoopInformation& loop);

} // namespace Dovr3D
