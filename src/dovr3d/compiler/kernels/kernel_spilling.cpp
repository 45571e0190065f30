/*
 * Turns the set of spilled values into a plan and has each graph rewritten after it. MakeHomes
 * gives every register of a spilled value its new place, CollectReads notes which of them the code
 * reads, and only then does the per-graph InsertSpillCode change anything. The plan is shared by
 * all functions, because a value keeps its one home wherever it is used. New registers and slots
 * come from the symbol table.
 */
#include "dovr3d/compiler/kernels/kernel_spilling.h"

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/liveness/entry_setup.h"
#include "dovr3d/compiler/passes/registers/spill_code.h"

namespace Dovr3D {

namespace {

// Finds a home for each register of the spilled values.
uint32_t MakeHomes(const CVorn4LIRInterferenceGraph& interference,
    const Ktl::CSparseSet<CAllocator>& spilled, CVorn4ShaderSymbolTable& symbols,
    SSpillPlan& plan) {
    for (uint32_t head : spilled) {
        const CVorn4LIRInterferenceGraphNode& node = interference.GetNode(head);
        // A value without a kind can be given neither a slot nor a register, so the whole request
        // fails.
        if (node.kind == ERegisterKind::None)
            return kInvalidRequest;
        for (uint32_t reg = head; reg < head + node.width; ++reg) {
            plan.spilled.SetBit(reg);
            // Only general registers go to memory, one slot for each register; those of the other
            // kinds move to a new register.
            if (node.kind == ERegisterKind::General) {
                plan.homes.GetElement(reg) = symbols.TakeSpillSlot();
                continue;
            }
            plan.homes.GetElement(reg) = symbols.TakeRenumberedRegister();
            // The home is the first number of a whole value, and the rest are taken so that nobody
            // else gets them. With two registers per value and the counter at 40, the first
            // register gets home 40 and the next one 42.
            for (uint32_t i = 1; i < symbols.GetRegistersPerValue(); ++i)
                symbols.TakeRenumberedRegister();
        }
    }
    return kSuccess;
}

void CollectReads(const CVorn4LIRControlFlowGraph& graph, SSpillPlan& plan) {
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            for (uint32_t reg : instruction->ReadRegisters()) {
                if (plan.spilled.IsSet(reg))
                    plan.read.SetBit(reg);
            }
        }
    }
}

} // namespace

uint32_t InsertSpillCode(CVorn4KernelFunctionList& kernel, IShaderDecomposer& decomposer,
    CVorn4ShaderSymbolTable& symbols, const CVorn4LIRInterferenceGraph& interference,
    const Ktl::CSparseSet<CAllocator>& spilled, const SSpillingOptions& options) {
    const uint32_t registerCount = interference.GetRegisterCount();
    SSpillPlan plan;
    plan.knowsSiblings = options.knowsSiblings;
    if (!plan.spilled.Resize(registerCount) || !plan.read.Resize(registerCount) ||
        !plan.homes.Resize(registerCount))
        return kOutOfMemory;

    // The kernel remembers that the pointer is there, so a later call of this function neither
    // takes another register nor inserts the calculation twice.
    if (options.recalculatesScratchBase && !kernel.isSpillBaseReady) {
        symbols.scratchPointer = symbols.TakeRenumberedRegister();
        const uint32_t result =
            InsertScratchPointerRecalculation(kernel.GetMainFunction()->GetGraph(), symbols);
        if (!Succeeded(result))
            return result;
        kernel.isSpillBaseReady = true;
    }

    const uint32_t result = MakeHomes(interference, spilled, symbols, plan);
    if (!Succeeded(result))
        return result;
    const auto forEachGraph = [&](auto visit) -> uint32_t {
        for (CVorn4KernelFunction* function : kernel.GetFunctions()) {
            // The list may have empty places.
            if (!function)
                continue;
            const uint32_t visited = visit(function->GetGraph());
            if (!Succeeded(visited))
                return visited;
        }
        return kSuccess;
    };
    // This walk must be through with all functions before the next one starts: a register written
    // in one function may be read in another.
    forEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
        CollectReads(graph, plan);
        return kSuccess;
    });
    return forEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
        return InsertSpillCode(graph, plan, interference, decomposer, symbols);
    });
}

} // namespace Dovr3D
