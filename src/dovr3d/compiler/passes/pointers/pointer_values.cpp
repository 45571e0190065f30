/*
 * Follows register values through the instructions that write them, to learn which may not be
 * multiples of four and which are known immediates. The first search runs forward over all
 * functions until nothing changes; the second runs backward from one register through the mapping
 * table and needs no preparation by the first.
 */
#include "dovr3d/compiler/passes/pointers/pointer_values.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

// The registers from which this one may have its bits; none for a value that is computed.
std::span<const uint32_t> GetOrigins(const CVorn4LIRInstruction& writer, uint32_t reg) {
    const auto read = writer.ReadRegisters();
    const auto written = writer.WrittenRegisters();
    if (writer.IsPhi())
        return read;
    // A copy that belongs to a call counts as a copy, too.
    const bool isCopy =
        writer.GetKind() == EInstructionKind::DataMovement && writer.Is(ECommonOpcode::COPYREG);
    if (!isCopy || read.size() != written.size())
        return {};
    // Sources and results of a copy correspond by place: if r4 and r5 are copied to r20 and r21,
    // the origin of r21 is r5 alone.
    return read.subspan(std::ranges::find(written, reg) - written.begin(), 1);
}

// A predicated move does not give the immediate to every channel, and saturation may change it, so
// neither counts.
bool WritesImmediate(const CVorn4LIRInstruction& writer) {
    return writer.IsMoveImmediate() && !writer.IsPredicated() && !writer.IsDestinationSaturated(0);
}

} // namespace

uint32_t FindUnalignedValues(CVorn4KernelFunctionList& kernel,
    const CVorn4ShaderSymbolTable& symbols, CRegisterSet& unaligned) {
    constexpr uint32_t kAlignment = 4;
    const uint32_t payload = symbols.GetPayloadRegisterCount();
    if (!unaligned.Resize(payload + symbols.GetVirtualRegisterCount()))
        return kOutOfMemory;
    for (uint32_t reg = 0; reg < payload; ++reg)
        unaligned.SetBit(reg);
    // A phi or a call may read what is written further on, so one round is not enough. The rounds
    // end with the first that adds nothing in any function.
    for (bool changed = true; changed;) {
        changed = false;
        kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
            for (const CVorn4LIRBasicBlock* block : function.GetGraph().GetBlocks()) {
                for (const CVorn4LIRInstruction* instruction : block->GetInstructions())
                    instruction->UpdateNonMultipleSet(kAlignment, unaligned, changed);
            }
            return kSuccess;
        });
    }
    return kSuccess;
}

// If a phi reads r10 and r11, and both lead to moves of 16, the answer is 16; if one leads to 32,
// there is none. Finding no constant is a success with `constant` empty; only lack of memory is an
// error.
uint32_t FindConstantValue(
    const CVorn4SSAMappingTable& table, uint32_t reg, std::optional<uint32_t>& constant) {
    constant.reset();
    Ktl::CDynamicArray<uint32_t, CAllocator> reached;
    if (!reached.Append(reg))
        return kOutOfMemory;
    std::optional<uint32_t> found;
    for (uint32_t i = 0; i < reached.GetSize(); ++i) {
        const CVorn4LIRInstruction* const writer = table.GetInstruction(reached.GetElement(i));
        if (!writer)
            return kSuccess;
        if (WritesImmediate(*writer)) {
            if (found && found != writer->GetImmediate(0))
                return kSuccess;
            found = writer->GetImmediate(0);
            continue;
        }
        const auto origins = GetOrigins(*writer, reached.GetElement(i));
        if (origins.empty())
            return kSuccess;
        for (const uint32_t origin : origins) {
            // `reached` is both the work list and the record of what was seen. Without this test,
            // phis of a loop that read each other would keep the search going forever.
            if (std::ranges::find(reached, origin) == reached.end() && !reached.Append(origin))
                return kOutOfMemory;
        }
    }
    constant = found;
    return kSuccess;
}

} // namespace Dovr3D
