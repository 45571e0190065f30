// The labels of one kernel: hands out their numbers, and knows those of the blocks that are open
// and of the functions that were called.
//
// Pushing takes a new label; popping an empty stack answers 2, and reading one 0.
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

    explicit CFlowLabels(uint32_t firstLabel) : next_(firstLabel), functions_(kFunctionBuckets) {}

    // Takes a label that lies on no stack.
    uint32_t AllocateLabel(uint32_t& label);
    // Answers the same label whenever the same function is asked for.
    uint32_t GetFunctionLabel(uint32_t function, uint32_t& label);

    // The label of a conditional block.
    uint32_t PushLabel() { return Push(Conditional); }
    uint32_t PopLabel() { return Pop(Conditional); }
    uint32_t GetLabel() const { return GetTop(Conditional); }
    bool IsLabelStackEmpty() const { return !stacks_[Conditional].depth; }

    // The labels of a loop: where it starts, where it continues and where a break leads. Either all
    // three are popped or none.
    uint32_t PushLoopLabels();
    uint32_t PopLoopLabels();
    uint32_t GetLoopStartLabel() const { return GetTop(LoopStart); }
    uint32_t GetLoopContinueLabel() const { return GetTop(LoopContinue); }
    uint32_t GetBreakLabel() const { return GetTop(Break); }
    // The label of a switch, which has one for breaks alone.
    uint32_t PushBreakLabel() { return Push(Break); }
    uint32_t PopBreakLabel() { return Pop(Break); }

private:
    static constexpr uint32_t kFunctionBuckets = 53;

    enum EStack { Conditional, LoopStart, LoopContinue, Break, StackCount };
    struct SStack {
        Ktl::CDynamicArray<uint32_t, CAllocator> labels;
        uint32_t depth = 0;
    };

    uint32_t Push(EStack which);
    uint32_t Pop(EStack which);
    uint32_t GetTop(EStack which) const {
        return stacks_[which].labels.GetElement(stacks_[which].depth - 1);
    }

    uint32_t next_;
    SStack stacks_[StackCount];
    Ktl::CHashTable<uint32_t, uint32_t, CAllocator> functions_;
};

} // namespace Dovr3D
