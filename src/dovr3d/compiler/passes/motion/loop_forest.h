// The loops of one function: which blocks each has, what happens in them, and where code goes that
// leaves it.
#pragma once

#include <cstdint>

#include "containers/dynamic_array.h"
#include "dovr3d/compiler/passes/graph/basic_block.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

struct SLoopElement {
    uint32_t depth = 1; // of an outermost loop
    SLoopElement* parent = nullptr;
    CVorn4LIRBasicBlock* firstBlock = nullptr;
    // Null for a loop that is never closed.
    CVorn4LIRBasicBlock* endBlock = nullptr;
    // Those that lie in no loop inside this one.
    Ktl::CDynamicArray<CVorn4LIRBasicBlock*, CAllocator> ownBlocks;

    // The block in front of the loop; what leaves the loop goes in front of this position.
    CVorn4LIRBasicBlock* preheader = nullptr;
    CVorn4LIRBasicBlock::CPosition insertionPoint;
    // Put in by the compiler: the passes leave it alone.
    bool isCompilerMade = false;

    // Of all blocks, those of the loops inside included.
    SBlockContents contents;
    // The largest of its own blocks, and what instructions that left the loop have added since.
    uint32_t pressure = 0;
    int32_t hoistingLoad = 0;

    // Whether the other loop is this one or lies in it.
    bool Contains(const SLoopElement* other) const;
};

// Owns the records. While it exists each block names its innermost loop.
class CLoopForest {
public:
    // Needs the dominators, the block summaries and the register pressure. An enclosing loop stands
    // in front of those inside.
    explicit CLoopForest(CVorn4LIRControlFlowGraph& graph) : graph_(graph) {}
    ~CLoopForest();
    CLoopForest(const CLoopForest&) = delete;

    // A result word; 2 for a loop without a body.
    uint32_t Build();
    const Ktl::CDynamicArray<SLoopElement*, CAllocator>& GetLoops() const { return loops_; }

private:
    uint32_t OpenLoop(CVorn4LIRBasicBlock& block);
    uint32_t CloseLoop(CVorn4LIRBasicBlock& block);
    void CollectContents();

    CVorn4LIRControlFlowGraph& graph_;
    Ktl::CDynamicArray<SLoopElement*, CAllocator> loops_;
    SLoopElement* current_ = nullptr;
};

} // namespace Dovr3D
