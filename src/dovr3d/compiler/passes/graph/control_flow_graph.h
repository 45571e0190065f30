// The control-flow graph of one kernel function: its blocks, where execution enters and leaves, and
// the orders in which the analyses visit them.
//
// A pass is a class of its own in a file of its own that is given the graph; nothing here analyses
// anything. Emission, loop detection and fall-through follow the order of the array, which is the
// order of the code.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/indexed_array.h"
#include "containers/object.h"
#include "dovr3d/compiler/passes/graph/basic_block.h"

namespace Dovr3D {

class CVorn4KernelFunction;

class CVorn4LIRControlFlowGraph : public Ktl::CObject<CAllocator> {
public:
    using CBlockArray = CVorn4LIRBasicBlock::CBlockArray;
    using COrder = Ktl::CArray<uint32_t, CAllocator>;

    // `function` is null when the graph stands alone. Answers null when memory runs out.
    static CVorn4LIRControlFlowGraph* Create(
        const CVorn4LIRBasicBlock::SKernel& kernel, CVorn4KernelFunction* function);
    ~CVorn4LIRControlFlowGraph() override;

    const CVorn4LIRBasicBlock::SKernel& GetKernel() const { return kernel_; }
    // The function that the graph belongs to; a pass follows calls into other functions through it.
    CVorn4KernelFunction* GetFunction() const { return function_; }

    // The blocks in the order of the code.
    CBlockArray& GetBlocks() { return blocks_; }
    const CBlockArray& GetBlocks() const { return blocks_; }
    uint32_t GetBlockCount() const { return blocks_.GetSize(); }
    // After an insertion a block's id is no longer its place.
    CVorn4LIRBasicBlock* FindBlockById(uint32_t id) const;
    uint32_t GetInstructionCount() const;

    CVorn4LIRBasicBlock* entry = nullptr;
    CVorn4LIRBasicBlock* exit = nullptr;

    // Block ids in postorder of the depth-first searches over the edges and over the reversed
    // edges.
    COrder forwardPostorder;
    COrder reversePostorder;

    bool hasLoops = false;
    bool hasDoublePrecision = false;

    // ---- Results are result words; the block handed in is released on failure.

    // Appends a new block behind the predecessor, if one is given, and adds the edge.
    uint32_t CreateBlock(CVorn4LIRBasicBlock* predecessor,
        const CVorn4LIRBasicBlock::SNesting& nesting, CVorn4LIRBasicBlock*& out);
    uint32_t AppendBlock(CVorn4LIRBasicBlock* block);
    uint32_t InsertBlockAt(CVorn4LIRBasicBlock* block, uint32_t index, bool becomesExit);
    // A graph whose blocks hold the same instructions. It does not own them: the caller moves them
    // into another graph.
    uint32_t Clone(uint32_t idOffset, uint32_t ifDepthOffset, uint32_t loopDepthOffset,
        CVorn4LIRControlFlowGraph*& out) const;
    // Copies registers in front of the function's last instruction.
    uint32_t AppendCopyToExit(CVorn4LIRBasicBlock::ECopy copy, uint32_t simdWidth, uint32_t count,
        uint32_t firstDestination, uint32_t firstSource);

private:
    CVorn4LIRControlFlowGraph(
        const CVorn4LIRBasicBlock::SKernel& kernel, CVorn4KernelFunction* function);

    CVorn4LIRBasicBlock::SKernel kernel_;
    CVorn4KernelFunction* function_;
    bool ownsBlocks_ = true;
    CBlockArray blocks_;
};

} // namespace Dovr3D
