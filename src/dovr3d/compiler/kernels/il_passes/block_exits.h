// How the body of a loop or a switch is left.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"

namespace Dovr3D {

struct SBlockExits {
    // The instruction that closes the block.
    uint32_t end = 0;
    // The first break that stands in no other block; the end when there is none. What follows this
    // break cannot be reached from above.
    uint32_t firstBreak = 0;
    // What stands in front of the first break: a way out of the block under a condition, or a
    // continue of a loop around the block.
    bool hasConditionalBreak = false;
    bool hasContinue = false;
    // The labels of a switch.
    uint32_t labelCount = 0;
    uint32_t firstLabel = 0;
};
SBlockExits FindBlockExits(const CListRewrite& list, uint32_t opener);

// For a walk that takes the brackets off blocks: remembers where the bodies of those that are still
// open stop and where their ends stand.
class COpenBlocks {
public:
    struct SBlock {
        uint32_t bodyEnd;
        uint32_t end;
        // The opcode that takes the place of the end; None for nothing.
        EShaderOpcode closer = EShaderOpcode::None;
    };
    explicit COpenBlocks(CListRewrite& list) : list_(list) {}

    void Push(const SBlock& block);
    // When the innermost body stops at this instruction: closes the block and moves the index to
    // its end.
    bool CloseAt(uint32_t& index);

private:
    CListRewrite& list_;
    Ktl::CDynamicArray<SBlock, CAllocator> blocks_;
    uint32_t depth_ = 0;
};

} // namespace Dovr3D
