// What the instructions of a basic block do besides computing values. The passes that move code
// consult it before they carry an instruction across the block.
#pragma once

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

struct SBlockContents {
    bool writesScratch = false;
    bool writesUnorderedAccess = false;
    bool writesSharedMemory = false;
    bool hasPointerSideEffects = false;
    bool changesRounding = false;
    bool synchronizes = false;

    void Add(const SBlockContents& other) {
        writesScratch |= other.writesScratch;
        writesUnorderedAccess |= other.writesUnorderedAccess;
        writesSharedMemory |= other.writesSharedMemory;
        hasPointerSideEffects |= other.hasPointerSideEffects;
        changesRounding |= other.changesRounding;
        synchronizes |= other.synchronizes;
    }
};

// Sets the contents of each block and lets each instruction know its block. Both hold until blocks
// or instructions change; whoever is done with them forgets them.
void SummarizeBlocks(CVorn4LIRControlFlowGraph& graph);
void ForgetBlockSummaries(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
