/*
 * Merges register classes so that values which SSA form kept apart share one register.
 * CoalescePhiWebs does this within one graph, for phis and for pixel masks narrowed under control
 * flow, and then removes the phis. CoalescePixelMasks works across all functions and spreads the
 * class of one mask along copies until nothing more joins. Both go through Unite, which keeps the
 * classes and the set of values in step. After a failure the classes united so far stay united, so
 * the caller can't go on with them as if nothing had happened.
 */
#include "dovr3d/compiler/passes/ssa/leaving_ssa.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dead_instructions.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"

namespace Dovr3D {

namespace {

// Unites the classes of a phi's result and one of its sources. Answers 2 when both hold registers
// of the payload, as neither can give way then.
uint32_t Unite(
    CRegisterClass& result, CRegisterClass& source, uint32_t firstVirtual, CRegisterSet& values) {
    const uint32_t resultValue = result.GetValue();
    const uint32_t sourceValue = source.GetValue();
    if (resultValue == sourceValue)
        return kSuccess;
    // A payload register is fixed and must stand for the class. If virtual registers begin at 128,
    // result 200 and source 5 leave 5 as the value, and 200 is taken out. Between two virtual
    // registers the result stays, as long as its value is in use.
    const bool sourceHolds = sourceValue < firstVirtual || !values.IsSet(resultValue);
    if (sourceHolds && resultValue < firstVirtual)
        return kInvalidRequest;
    // The class that is handed over as the argument keeps its value, and the other one takes it
    // on.
    if (sourceHolds)
        result.Union(source);
    else
        source.Union(result);
    values.ClearBit(sourceHolds ? resultValue : sourceValue);
    return kSuccess;
}

// Whether the instruction takes pixels out of the mask of living ones. The header with that mask is
// the last register that it reads and writes.
bool NarrowsPixelMask(const CVorn4LIRInstruction& instruction) {
    return instruction.IsDiscard() ||
           (instruction.GetKind() == EInstructionKind::ChannelSerialAlu &&
               instruction.Is(EAluOpcode::AND_COMPOSED));
}

template <class Visit>
void ForEachInstruction(const CKernelFunctions& functions, Visit visit) {
    for (CVorn4KernelFunction* function : functions) {
        // The list may have empty places.
        if (!function)
            continue;
        for (const CVorn4LIRBasicBlock* block : function->GetGraph().GetBlocks()) {
            for (const CVorn4LIRInstruction* instruction : block->GetInstructions())
                visit(*function, *instruction);
        }
    }
}

} // namespace

uint32_t CoalescePixelMasks(const CKernelFunctions& functions,
    const CVorn4ShaderSymbolTable& symbols, std::span<CRegisterClass> classes,
    CRegisterSet& values) {
    std::optional<uint32_t> mask;
    // The main program does not count here. If no subroutine narrows the mask, none is set, the
    // loop below does not run, and the answer is success.
    ForEachInstruction(functions, [&](const auto& function, const auto& instruction) {
        if (!function.IsMainProgram() && NarrowsPixelMask(instruction))
            mask = instruction.ReadRegisters().back();
    });
    uint32_t result = kSuccess;
    // Copies may be met before the ones that they depend on. With a = b ahead of b = mask, the
    // first round joins b, the second a, and the third finds nothing and ends the loop.
    for (bool hasGrown = mask.has_value(); std::exchange(hasGrown, false) && Succeeded(result);) {
        ForEachInstruction(functions, [&](const auto&, const CVorn4LIRInstruction& instruction) {
            const bool isCopy =
                instruction.IsPlainAssignment() && instruction.ReadRegisters().size() == 1;
            if (!isCopy && !NarrowsPixelMask(instruction))
                return;
            CRegisterClass& after = classes[instruction.WrittenRegisters().back()];
            CRegisterClass& before = classes[instruction.ReadRegisters().back()];
            // Read anew for each instruction, as a union may have changed which register stands
            // for the mask's class.
            const uint32_t value = classes[*mask].GetValue();
            // Acts only if exactly one side belongs to the mask. Other copies stay apart, and
            // pairs already joined don't cause another round.
            if (Succeeded(result) && (after.GetValue() == value) != (before.GetValue() == value)) {
                result = Unite(after, before, symbols.GetFirstVirtualRegister(), values);
                hasGrown = true;
            }
        });
    }
    return result;
}

uint32_t CoalescePhiWebs(CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols,
    std::span<CRegisterClass> classes, CRegisterSet& values) {
    const uint32_t firstVirtual = symbols.GetFirstVirtualRegister();
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (CVorn4LIRInstruction* instruction : block->GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            for (uint32_t i = phi.GetValueCount(); i--;) {
                // Registers without a class can't be united; the test comes before both are used
                // as indices.
                if (phi.Result() >= classes.size() || phi.Value(i) >= classes.size())
                    return kInvalidRequest;
                const uint32_t result =
                    Unite(classes[phi.Result()], classes[phi.Value(i)], firstVirtual, values);
                if (!Succeeded(result))
                    return result;
            }
            // Only marked here, so that the list of phis stays as it is during the walk. They are
            // removed together at the end.
            phi.passState.isDead = true;
        }
        // Both branches of a conditional may run, one after the other, and the mask of living
        // pixels is written for all channels at once: the second branch must go on from the mask
        // that the first has left.
        for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            // Outside of conditionals and loops the mask before and the one after may keep
            // separate registers.
            if (!(block->nesting.ifDepth || block->nesting.loopDepth) ||
                !NarrowsPixelMask(*instruction))
                continue;
            const uint32_t after = instruction->WrittenRegisters().back();
            const uint32_t before = instruction->ReadRegisters().back();
            // Testing the larger number covers both indices.
            const uint32_t result =
                std::max(after, before) < classes.size()
                    ? Unite(classes[after], classes[before], firstVirtual, values)
                    : kInvalidRequest;
            if (!Succeeded(result))
                return result;
        }
    }
    RemoveDeadInstructions(graph);
    return kSuccess;
}

} // namespace Dovr3D
