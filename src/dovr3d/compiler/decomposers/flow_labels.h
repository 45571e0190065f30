// The labels of one kernel: hands out their numbers, and knows those of the blocks that are open and
// of the functions that were called.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "containers/hash_table.h"

namespace Dovr3D {

class CFlowLabels {
public:
    // Labels lie below this. A request that fails uses its numbers up, so later ones fail too.
    static constexpr uint32_t kLimit = 32767;

    enum class EStack : uint32_t { Conditional, LoopStart, LoopContinue, Break };

    explicit CFlowLabels(uint32_t firstLabel) : next_(firstLabel), functions_(kFunctionBuckets) {}

    uint32_t Allocate(uint32_t& label);
    uint32_t GetFunctionLabel(uint32_t function, uint32_t& label);

    // With a new label.
    uint32_t Push(EStack stack);
    // 2 when the stack is empty.
    uint32_t Pop(EStack stack);
    // A label on each of the three stacks of loops. Either all three are popped or none.
    uint32_t PushLoop();
    uint32_t PopLoop();

    bool IsEmpty(EStack stack) const { return !Get(stack).depth; }
    // 0 when the stack is empty.
    uint32_t GetTop(EStack stack) const {
        return Get(stack).labels.GetElement(Get(stack).depth - 1);
    }

private:
    static constexpr uint32_t kFunctionBuckets = 53;

    struct SStack {
        Ktl::CDynamicArray<uint32_t, CAllocator> labels;
        uint32_t depth = 0;
    };
    SStack& Get(EStack stack) { return stacks_[static_cast<uint32_t>(stack)]; }
    const SStack& Get(EStack stack) const { return stacks_[static_cast<uint32_t>(stack)]; }

    uint32_t next_;
    SStack stacks_[4];
    Ktl::CHashTable<uint32_t, uint32_t, CAllocator> functions_;
};

} // namespace Dovr3D
