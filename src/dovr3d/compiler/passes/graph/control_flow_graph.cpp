#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

#include <algorithm>

#include "containers/release.h"
#include "services/result.h"

namespace Dovr3D {

CVorn4LIRControlFlowGraph::CVorn4LIRControlFlowGraph(
    const CVorn4LIRBasicBlock::SKernel& kernel, CVorn4KernelFunction* function)
    : kernel_(kernel), function_(function) {}

CVorn4LIRControlFlowGraph* CVorn4LIRControlFlowGraph::Create(
    const CVorn4LIRBasicBlock::SKernel& kernel, CVorn4KernelFunction* function) {
    auto* graph = new CVorn4LIRControlFlowGraph(kernel, function);
    if (graph)
        graph->IncRefCount();
    return graph;
}

CVorn4LIRControlFlowGraph::~CVorn4LIRControlFlowGraph() {
    if (!ownsBlocks_)
        return;
    for (CVorn4LIRBasicBlock*& block : blocks_)
        SafeRelease(block);
}

CVorn4LIRBasicBlock* CVorn4LIRControlFlowGraph::FindBlockById(uint32_t id) const {
    // A block's id is its place, unless an inserted block has moved it.
    CVorn4LIRBasicBlock* const expected = blocks_.GetElement(id);
    if (expected && expected->id == id)
        return expected;
    const auto found = std::find_if(blocks_.begin(), blocks_.end(),
        [&](const CVorn4LIRBasicBlock* block) { return block->id == id; });
    return found == blocks_.end() ? nullptr : *found;
}

uint32_t CVorn4LIRControlFlowGraph::GetInstructionCount() const {
    uint32_t count = 0;
    for (const CVorn4LIRBasicBlock* block : blocks_)
        count += block->GetInstructions().GetCount();
    return count;
}

uint32_t CVorn4LIRControlFlowGraph::CreateBlock(CVorn4LIRBasicBlock* predecessor,
    const CVorn4LIRBasicBlock::SNesting& nesting, CVorn4LIRBasicBlock*& out) {
    out = CVorn4LIRBasicBlock::Create(kernel_, blocks_.GetSize(), nesting);
    if (!out)
        return kOutOfMemory;
    const uint32_t result = AppendBlock(out);
    if (!Succeeded(result)) {
        out = nullptr;
        return result;
    }
    return predecessor ? predecessor->AddEdgeTo(*out) : kSuccess;
}

uint32_t CVorn4LIRControlFlowGraph::AppendBlock(CVorn4LIRBasicBlock* block) {
    if (blocks_.Append(block))
        return kSuccess;
    SafeRelease(block);
    return kOutOfMemory;
}

uint32_t CVorn4LIRControlFlowGraph::InsertBlockAt(
    CVorn4LIRBasicBlock* block, uint32_t index, bool becomesExit) {
    const uint32_t result = AppendBlock(block);
    if (!Succeeded(result))
        return result;
    std::rotate(
        blocks_.begin() + std::min(index, GetBlockCount() - 1), blocks_.end() - 1, blocks_.end());
    if (becomesExit)
        exit = block;
    return kSuccess;
}

uint32_t CVorn4LIRControlFlowGraph::Clone(uint32_t idOffset, uint32_t ifDepthOffset,
    uint32_t loopDepthOffset, CVorn4LIRControlFlowGraph*& out) const {
    out = Create(kernel_, function_);
    if (!out)
        return kOutOfMemory;
    // The copied graph owns its blocks until it is complete, so that after a failure they go with
    // it.
    const auto fail = [&](uint32_t result) {
        SafeRelease(out);
        return result;
    };
    for (uint32_t i = 0; i < GetBlockCount(); ++i) {
        CVorn4LIRBasicBlock* block =
            blocks_.GetElement(i)->Clone(i + idOffset, ifDepthOffset, loopDepthOffset);
        if (!block || !Succeeded(out->AppendBlock(block)))
            return fail(kOutOfMemory);
    }

    const auto copyOf = [&](const CVorn4LIRBasicBlock* block) -> CVorn4LIRBasicBlock* {
        if (!block)
            return nullptr;
        // A block's id is its place in both graphs, unless a block was inserted.
        if (blocks_.GetElement(block->id) == block)
            return out->blocks_.GetElement(block->id);
        const auto found = std::find(blocks_.begin(), blocks_.end(), block);
        return found == blocks_.end() ? nullptr : out->blocks_.GetElement(found - blocks_.begin());
    };
    const auto copyEdges = [&](const CBlockArray& from, CBlockArray& to) -> uint32_t {
        for (const CVorn4LIRBasicBlock* block : from) {
            CVorn4LIRBasicBlock* copy = copyOf(block);
            if (!copy)
                return kInvalidRequest;
            if (!to.Append(copy))
                return kOutOfMemory;
        }
        return kSuccess;
    };
    for (uint32_t i = 0; i < GetBlockCount(); ++i) {
        const CVorn4LIRBasicBlock& block = *blocks_.GetElement(i);
        CVorn4LIRBasicBlock& copy = *out->blocks_.GetElement(i);
        uint32_t result = copyEdges(block.predecessors, copy.predecessors);
        if (Succeeded(result))
            result = copyEdges(block.successors, copy.successors);
        if (!Succeeded(result))
            return fail(result);
    }
    out->entry = copyOf(entry);
    out->exit = copyOf(exit);
    out->ownsBlocks_ = false;
    return kSuccess;
}

uint32_t CVorn4LIRControlFlowGraph::AppendCopyToExit(CVorn4LIRBasicBlock::ECopy copy,
    uint32_t simdWidth, uint32_t count, uint32_t firstDestination, uint32_t firstSource) {
    return exit->AppendCopyBeforeLast(copy, simdWidth, count, firstDestination, firstSource);
}

} // namespace Dovr3D
