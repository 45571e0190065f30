#include "dovr3d/compiler/passes/motion/loop_forest.h"

#include <algorithm>

#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

using CBlock = CVorn4LIRBasicBlock;

CLoopForest::~CLoopForest() {
    for (CBlock* block : graph_.GetBlocks())
        block->innermostLoop = nullptr;
}

uint32_t CLoopForest::Build() {
    const auto& blocks = graph_.GetBlocks();
    const auto loopCount = static_cast<uint32_t>(
        std::ranges::count_if(blocks, [](const CBlock* block) { return block->isLoopStart; }));
    // Blocks and loops point into the array: it must not grow any more.
    if (!loops_.Resize(loopCount))
        return kOutOfMemory;

    CBlock* previous = nullptr;
    for (CBlock* block : blocks) {
        if (previous && previous->isLoopStart && !previous->isConditionalLoop)
            Open(*block, previous);
        if (block->isLoopStart && block->isConditionalLoop)
            Open(*block, previous);
        block->innermostLoop = current_;
        if (current_)
            AddToCurrent(*block);
        previous = block;
    }
    return kSuccess;
}

void CLoopForest::Open(CBlock& first, CBlock* previous) {
    SLoopElement& loop = loops_.GetElement(openedCount_++);
    loop = {.depth = current_ ? current_->depth + 1 : 1, .parent = current_, .firstBlock = &first};
    current_ = &loop;

    // Code that is moved in front of the loop must reach the loop, and nothing but the loop.
    if (!previous || !first.HasPredecessor(previous))
        return;
    CBlock::CPosition end = previous->GetInstructions().End();
    const CVorn4LIRInstruction* const last = previous->GetLastInstruction();
    if (last && last->IsFlowControl()) {
        if (!last->Is(ECommonOpcode::LOOP))
            return;
        --end;
        loop.isCompilerMade =
            static_cast<const CVorn6CommonFlowControlInstruction*>(last)->GetLoopFlag() != 0;
    }
    loop.preheader = previous;
    loop.insertionPoint = end;
}

void CLoopForest::AddToCurrent(CBlock& block) {
    SLoopElement& loop = *current_;
    loop.pressure = std::max(loop.pressure, block.registerPressure);
    loop.contents.Add(block.contents);
    if (!block.isLoopEnd)
        return;
    loop.lastBlock = &block;
    current_ = loop.parent;
    if (current_)
        current_->contents.Add(loop.contents);
}

} // namespace Dovr3D
