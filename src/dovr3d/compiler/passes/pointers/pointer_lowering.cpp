/*
 * Has a lowering write into a fresh list what replaces each pointer macro, and puts that list
 * where the macro stood. Both passes share the walk in ExpandMacros and differ in the callback
 * alone: the first tests offset registers against the unaligned set, the second examines surface
 * and offset for constants and sharing before it asks for messages. Instructions that the first
 * pass puts in count as varying to the second until an analysis has seen them. Failures reach the
 * walk through the builder's result and end it.
 */
#include "dovr3d/compiler/passes/pointers/pointer_lowering.h"

#include <algorithm>

#include "containers/release.h"
#include "dovr3d/compiler/lir/compute/pointer_instruction.h"
#include "dovr3d/compiler/lir/compute/pointer_macro.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/inserted_loops.h"
#include "dovr3d/compiler/passes/pointers/pointer_values.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CGraph = CVorn4LIRControlFlowGraph;
using CMacro = CVorn6ComputeShaderPointerInstruction;
using ESharing = SPointerPart::ESharing;

// Inserts the list before `position`, which stays on the same instruction, so that the list keeps
// its order. After a failure, what is already inserted remains in the block.
uint32_t InsertAll(CBlock& block, const CBlock::CPosition& position,
    const CVorn4LIRInstructionList& list, CVorn4ShaderSymbolTable& symbols) {
    for (CVorn4LIRInstruction* instruction : list) {
        instruction->NumberWrittenRegisters(symbols);
        // No analysis has seen the new instruction.
        instruction->passState.uniformRegion = SPassState::kVarying;
        // ExpandMacros releases the list afterwards, so the block needs a reference of its own.
        instruction->IncRefCount();
        const uint32_t result = block.InsertNewInstruction(position, instruction);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

// `expand(builder, macro)` writes what takes the place of each macro, or nothing.
template <class Expand>
uint32_t ExpandMacros(CGraph& graph, CVorn4ShaderSymbolTable& symbols, Expand expand) {
    for (CBlock* block : graph.GetBlocks()) {
        CBlock::CPosition next = block->GetInstructions().Begin();
        while (next != block->GetInstructions().End()) {
            // Advanced before the macro is touched: `next` outlives its removal, and what is
            // inserted before `next` is not visited in this walk.
            CBlock::CPosition position = next++;
            if (!(*position)->IsPointerMacro())
                continue;
            auto& macro = static_cast<CMacro&>(**position);
            // The form below carries width, quarter and flags but no predicate. A predicated macro
            // would be replaced by code that runs for too many channels.
            if (macro.HasPredicate())
                return kInvalidRequest;
            CVorn4LIRInstructionList* list;
            uint32_t result = CVorn4LIRInstructionList::Create(block->GetPool(), list);
            if (!Succeeded(result))
                return result;
            const SLirForm form = {macro.GetSimdWidth(), macro.GetQuarter(), macro.GetFlags()};
            expand(CLirBuilder(*list, graph.GetKernel().descriptor, form, result), macro);
            // An empty list leaves the macro in place. Otherwise the macro goes first, because its
            // replacement writes the same result registers and SSA form allows each of them one
            // writer.
            if (Succeeded(result) && list->GetSize()) {
                block->RemoveInstruction(position);
                result = InsertAll(*block, next, *list, symbols);
            }
            SafeRelease(list);
            if (!Succeeded(result))
                return result;
        }
    }
    return kSuccess;
}

// Goes by the region noted at the writer: kVarying shares nothing, zero holds everywhere, and
// another number holds only in the writer's own block. A register without a writer shares nothing,
// either.
ESharing FindSharing(const CGraph& graph, const CMacro& macro, uint32_t reg) {
    const CVorn4LIRInstruction* const writer = graph.GetKernel().ssa->GetInstruction(reg);
    if (!writer || writer->passState.uniformRegion == SPassState::kVarying)
        return ESharing::None;
    // The value is the same for all channels only within the block that computes it. Elsewhere each
    // channel still has the value of its last pass through that block.
    if (writer->passState.uniformRegion) {
        return writer->passState.block == macro.passState.block ? ESharing::RunningChannels
                                                                : ESharing::None;
    }
    // A subroutine may be called without the first channel.
    const CVorn4KernelFunction* const function = graph.GetFunction();
    return !function || function->IsMainProgram() ? ESharing::AllChannels
                                                  : ESharing::RunningChannels;
}

// A constant settles the sharing, whichever block wrote it: a phi of two moves of 64 gives the
// constant 64 and AllChannels, even if the phi itself is marked as varying. If the search fails,
// the builder gets the error and the part has no constant.
SPointerPart Examine(
    const CLirBuilder& b, const CGraph& graph, const CMacro& macro, const SLirOperand& value) {
    SPointerPart part;
    b.Report(FindConstantValue(*graph.GetKernel().ssa, value.GetRegister(), part.constant));
    part.sharing =
        part.constant ? ESharing::AllChannels : FindSharing(graph, macro, value.GetRegister());
    return part;
}

// A thread may have a row without any channel that runs. What a message reads for all channels must
// be computed there, too.
uint32_t ComputeSharedSources(const CVorn4LIRInstructionList& list, CVorn4SSAMappingTable& table) {
    for (const CVorn4LIRInstruction* message : list) {
        if (message->GetKind() != EInstructionKind::ComputePointer)
            continue;
        // Only scalar slots are read regardless of the channels that run. Their writer is marked
        // with all that it depends on, since a marked instruction is of no use if its own sources
        // were not computed.
        for (const SReadSlot& slot : message->ReadSlots()) {
            CVorn4LIRInstruction* const writer =
                slot.isScalar ? table.GetInstruction(message->RegistersOf(slot)[0]) : nullptr;
            if (const uint32_t result = writer ? writer->MarkDependencyClosure(table) : kSuccess;
                !Succeeded(result))
                return result;
        }
    }
    return kSuccess;
}

} // namespace

bool HasPointerMacros(const CGraph& graph) {
    return std::ranges::any_of(graph.GetBlocks(), [](const CBlock* block) {
        return std::ranges::any_of(block->GetInstructions(), &CVorn4LIRInstruction::IsPointerMacro);
    });
}

uint32_t ExpandUnalignedAccesses(CGraph& graph, const CRegisterSet& unaligned,
    IPointerLowering& lowering, CVorn4ShaderSymbolTable& symbols) {
    return ExpandMacros(graph, symbols, [&](const CLirBuilder& b, CMacro& macro) {
        const SPointerMacro access = SPointerMacro::Of(macro);
        const auto offset = std::span(access.offset.listed).first(access.offset.listedCount);
        // One doubtful register is enough: with the offsets r20 and r21, the access is expanded
        // even if only r21 is in the set.
        if (std::ranges::none_of(offset, [&](uint32_t reg) { return unaligned.IsSet(reg); }))
            macro.SetAligned(true);
        else if (access.IsLoad())
            lowering.ExpandUnalignedLoad(b, access);
        else if (access.IsStore())
            lowering.ExpandUnalignedStore(b, access);
    });
}

uint32_t ReplacePointerMacros(CGraph& graph, IPointerLowering& lowering,
    CVorn4ShaderSymbolTable& symbols, bool& hasNewBlocks) {
    const uint32_t result = ExpandMacros(graph, symbols, [&](const CLirBuilder& b, CMacro& macro) {
        const SPointerMacro access = SPointerMacro::Of(macro);
        const SPointerPart surface = Examine(b, graph, macro, access.surface);
        lowering.WriteMessages(b, access, surface, Examine(b, graph, macro, access.offset));
        // Comes after the messages, since only their read slots tell what is read for all
        // channels. After a failure the list may be incomplete and is left alone.
        if (b.HasSucceeded())
            b.Report(ComputeSharedSources(b.GetList(), *graph.GetKernel().ssa));
    });
    // Loops are split only when the walk is over, because new blocks would change the block list
    // that it iterates over.
    return Succeeded(result) ? SplitInsertedLoops(graph, hasNewBlocks) : result;
}

} // namespace Dovr3D
