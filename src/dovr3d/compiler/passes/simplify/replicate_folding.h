// Has instructions read one element for all channels themselves, where it was replicated into a
// register for them.
//
// In SSA form. The replicating instructions are left to dead-code removal.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// `sparesThreeSources`: the adapter wants instructions with three sources left alone
// (EAdapterFlag::KeepReplicatedOperands).
uint32_t FoldReplicates(CVorn4LIRControlFlowGraph& graph, bool sparesThreeSources);

} // namespace Dovr3D
