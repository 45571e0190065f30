// The loops of a function: which blocks each has, what happens in them, and where code goes that
// leaves it.
#pragma once

#include <cstdint>

#include "containers/dynamic_array.h"
#include "dovr3d/compiler/passes/graph/basic_block.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

struct SLoopElement {
    uint32_t depth = 0; // 1 for an outermost loop
    SLoopElement* parent = nullptr;
    // The order is that of the code, and so of the graph's array. A loop that never ends has no
    // last block.
    CVorn4LIRBasicBlock* firstBlock = nullptr;
    CVorn4LIRBasicBlock* lastBlock = nullptr;

    // The block in front of the loop; what leaves the loop goes there, in front of this position.
    // Null when there is no such place.
    CVorn4LIRBasicBlock* preheader = nullptr;
    CVorn4LIRBasicBlock::CPosition insertionPoint{};
    // Whether the compiler has put the loop in: the passes leave it alone.
    bool isCompilerMade = false;

    // What all blocks of the loop contain, those of inner loops included.
    SBlockContents contents{};
    // The largest register pressure of the blocks that lie in no inner loop.
    uint32_t pressure = 0;
    // How many more registers are occupied all through the loop because instructions have left it.
    int32_t hoistingLoad = 0;

    // Whether the loop, null for none, is this one or lies in it.
    bool Contains(const SLoopElement* loop) const {
        while (loop && loop != this)
            loop = loop->parent;
        return loop;
    }
};

// Owns the records of all loops. While it exists each block names its innermost loop.
class CLoopForest {
public:
    explicit CLoopForest(CVorn4LIRControlFlowGraph& graph) : graph_(graph) {}
    ~CLoopForest();
    CLoopForest(const CLoopForest&) = delete;

    // To be called once. Needs the block summaries and the register pressure. Answers a result
    // word.
    uint32_t Build();

private:
    void Open(CVorn4LIRBasicBlock& first, CVorn4LIRBasicBlock* previous);
    void AddToCurrent(CVorn4LIRBasicBlock& block);

    CVorn4LIRControlFlowGraph& graph_;
    Ktl::CDynamicArray<SLoopElement, CAllocator> loops_;
    uint32_t openedCount_ = 0;
    SLoopElement* current_ = nullptr;
};

} // namespace Dovr3D
