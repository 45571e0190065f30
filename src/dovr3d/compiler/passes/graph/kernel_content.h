// What kinds of instructions a kernel function has. The compile driver leaves out the passes that
// would find nothing to do.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

struct SKernelContent {
    bool hasDoublePrecision = false; // other than joins and splits of doubles
    bool accessesMemory = false;     // loads and stores of pixel and compute shaders
    bool loadsMemory = false;
    bool loadsConstants = false;
    bool loadsBuffers = false; // in vertex, hull, domain and geometry shaders
    bool replicates = false;
    bool branches = false;
    bool hasWideAlu = false; // sixteen channels at a time, without flags
    bool samplesOrWritesTargets = false;
    bool movesFloats = false;
};

// Adds to the record and clears nothing: one record may serve several functions.
void CollectContent(const CVorn4LIRControlFlowGraph& graph, SKernelContent& content);

// The second register that the first thread-group barrier writes; `reg` if no barrier has one.
uint32_t FindSyncResultRegister(const CVorn4LIRControlFlowGraph& graph, uint32_t reg);

} // namespace Dovr3D
