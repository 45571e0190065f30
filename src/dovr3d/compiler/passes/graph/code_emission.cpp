#include "dovr3d/compiler/passes/graph/code_emission.h"

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

uint32_t EmitGraph(const CVorn4LIRControlFlowGraph& graph, CVorn4CodeGeneratorContext& context) {
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            if (const uint32_t result = instruction->EmitCode(context); !Succeeded(result))
                return result;
        }
        if (const uint32_t result = context.RecordBlockEnd(); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace Dovr3D
