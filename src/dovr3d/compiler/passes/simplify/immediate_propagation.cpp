/*
 * Walks the blocks from the last postorder entry to the first and offers their instructions the
 * immediates found so far, in one map that all blocks share. A replacement takes the old
 * instruction's place in the list, and the mapping table follows. The first failure ends the walk.
 */
#include "dovr3d/compiler/passes/simplify/immediate_propagation.h"

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

uint32_t PropagateImmediates(CVorn4LIRBasicBlock& block, CVorn4RegImmedMap& known) {
    CVorn4SSAMappingTable& table = block.GetSSAMappingTable();
    for (CVorn4LIRInstruction*& instruction : block.GetInstructions()) {
        CVorn4LIRInstruction* replacement = nullptr;
        uint32_t result = instruction->Simplify(replacement, table, known);
        if (!Succeeded(result))
            return result;
        if (!replacement)
            continue;
        // The old instruction leaves the table while it still exists, and only then is it
        // released. Its successor enters last, so the two are not both listed as writers of one
        // register.
        instruction->RemoveFromSSAMappingTable(table);
        instruction->Release();
        instruction = replacement;
        result = instruction->AddToSSAMappingTable(table);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace

uint32_t PropagateImmediates(CVorn4LIRControlFlowGraph& graph) {
    CVorn4RegImmedMap known;
    // In reverse postorder each value is known before it is read, but for those that come around a
    // loop.
    for (uint32_t i = graph.forwardPostorder.GetSize(); i--;) {
        CVorn4LIRBasicBlock* const block =
            graph.FindBlockById(graph.forwardPostorder.GetElement(i));
        if (!block)
            return kInvalidRequest;
        const uint32_t result = PropagateImmediates(*block, known);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace Dovr3D
