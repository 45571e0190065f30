#include "dovr3d/compiler/passes/liveness/liveness_transfer.h"

#include <algorithm>

#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/called_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/liveness/empty_writes.h"
#include "dovr3d/compiler/passes/liveness/register_sets.h"

namespace Dovr3D {

namespace {

uint8_t GetComponents(const CLiveComponents& alive, std::span<const uint32_t> registers) {
    uint8_t components = 0;
    for (const uint32_t reg : registers)
        components |= alive.GetComponents(reg);
    return components;
}

// The components of a source that these components of the result come from.
uint8_t SelectComponents(uint8_t swizzle, uint8_t ofResult) {
    uint8_t selected = 0;
    for (uint32_t component = 0; component < 4; ++component) {
        if (ofResult >> component & 1)
            selected |= 1 << GetSelector(swizzle, component);
    }
    return selected;
}

bool ReadsResultOf(const CVorn4LIRInstruction& instruction, const CVorn4LIRInstruction& previous) {
    return std::ranges::find_first_of(instruction.ReadRegisters(), previous.WrittenRegisters()) !=
           instruction.ReadRegisters().end();
}

} // namespace

uint32_t CLivenessTransfer::Apply(CVorn4LIRBasicBlock& block, CVorn4LIRInstruction& instruction,
    const CVorn4LIRInstruction* previous) {
    const uint8_t components = CanNarrow(instruction) ? NarrowMasks(instruction) : kAllChannels;
    instruction.passState.isDead = !IsNeeded(instruction);
    if (instruction.passState.isDead)
        return kSuccess;

    uint32_t result = DropUnusedSources(instruction, previous);
    if (!Succeeded(result))
        return result;
    const uint32_t fixedCount = instruction.GetFixedDestinationCount();
    for (uint32_t i = 0; i < instruction.GetWrittenSlotCount(); ++i) {
        for (const uint32_t reg : instruction.RegistersOf(instruction.WrittenSlots()[i]))
            (i < fixedCount ? alive_.flags : alive_.general).Remove(reg);
    }
    if (instruction.IsCall())
        result = FollowCall(instruction);
    if (Succeeded(result) && !AddSources(instruction, components))
        result = kOutOfMemory;
    if (Succeeded(result))
        result = AddFlagSources(instruction, components);
    block.needsCopies |= IsEmptyWrite(instruction);
    return result;
}

// ---- Masks

bool CLivenessTransfer::CanNarrow(const CVorn4LIRInstruction& instruction) const {
    if (!options_.narrowsMasks || instruction.passState.writesPayload)
        return false;
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        if (instruction.SupportsComponentMask(i, false))
            return true;
    }
    for (uint32_t i = 0; i < instruction.GetFixedDestinationCount(); ++i) {
        if (instruction.SupportsComponentMask(i, true))
            return true;
    }
    return false;
}

// Answers the components of the result for which the sources are read.
uint8_t CLivenessTransfer::NarrowMasks(CVorn4LIRInstruction& instruction) const {
    const uint32_t fixedCount = instruction.GetFixedDestinationCount();
    const auto narrows = [&](uint32_t slot) {
        return slot < fixedCount ? instruction.SupportsComponentMask(slot, true)
                                 : instruction.SupportsComponentMask(slot - fixedCount, false);
    };
    const auto getOldComponents = [&](const SWrittenSlot& slot) -> uint8_t {
        return instruction.IsPredicated() ? kAllChannels : slot.liveMask & ~slot.writeMask;
    };

    uint8_t computed = 0;
    bool needsOldValues = false;
    for (uint32_t i = 0; i < instruction.GetWrittenSlotCount(); ++i) {
        if (!narrows(i))
            continue;
        SWrittenSlot& slot = instruction.WrittenSlots()[i];
        slot.liveMask = GetComponents(
            i < fixedCount ? alive_.flags : alive_.general, instruction.RegistersOf(slot));
        computed |= slot.GetEffectiveMask();
        needsOldValues |= getOldComponents(slot) != 0;
    }
    if (needsOldValues)
        instruction.AddPartialWriteSources();
    for (uint32_t i = 0; i < instruction.GetWrittenSlotCount(); ++i) {
        SReadSlot* const old = i < fixedCount ? instruction.FindFixedOldValue(i)
                                              : instruction.FindOldValue(i - fixedCount);
        if (old && narrows(i))
            old->neededMask = old->count ? getOldComponents(instruction.WrittenSlots()[i]) : 0;
    }
    return instruction.IsComponentWise() ? computed : kAllChannels;
}

// ---- Is it of any use?

bool CLivenessTransfer::IsNeeded(CVorn4LIRInstruction& instruction) const {
    const SPassState& state = instruction.passState;
    if (instruction.IsFlowControl() || instruction.HasSideEffects() || instruction.IsLabel() ||
        state.writesPayload || state.writesAccumulator ||
        std::ranges::find(state.sourceIsAccumulator, true) != std::end(state.sourceIsAccumulator))
        return true;

    const uint32_t fixedCount = instruction.GetFixedDestinationCount();
    for (uint32_t i = 0; i < instruction.GetWrittenSlotCount(); ++i) {
        const SWrittenSlot& slot = instruction.WrittenSlots()[i];
        const auto written = instruction.RegistersOf(slot);
        const uint8_t components =
            GetComponents(i < fixedCount ? alive_.flags : alive_.general, written);
        if (components & slot.GetEffectiveMask())
            return true;
        // An old value that the instruction only passes on is needed, too, when it comes from
        // another register.
        const SReadSlot* const old = i < fixedCount ? instruction.FindFixedOldValue(i)
                                                    : instruction.FindOldValue(i - fixedCount);
        if (components && old && old->count &&
            !std::ranges::equal(written, instruction.RegistersOf(*old)))
            return true;
    }
    return false;
}

// ---- Sources

uint32_t CLivenessTransfer::DropUnusedSources(
    CVorn4LIRInstruction& instruction, const CVorn4LIRInstruction* previous) const {
    // Only the split right behind a message takes part in what the message leaves out. Splits
    // further on read the whole answer.
    if (instruction.IsSplit() &&
        !(previous && !previous->IsSplit() && ReadsResultOf(instruction, *previous)))
        return kSuccess;
    const bool isSplitOfSample = instruction.IsSplit() && previous->IsChannelSerialSample();
    if (isSplitOfSample || instruction.IsChannelSerialSample()) {
        if (!options_.prunesSamples)
            return kSuccess;
    }
    if (isSplitOfSample && !previous->HasMessageHeader())
        return kSuccess;

    const CRegisterSet& alive = alive_.general.GetRegisters().GetBits();
    // A final walk takes sources away: recording a second time would miss them.
    if (!options_.isFinal || options_.isOnlyWalk)
        instruction.RecordLiveWrittenRegisters(alive);
    if (!options_.isFinal)
        return kSuccess;
    // A sample can leave out channels only with its header, its last source. This one loses the
    // header.
    if (isSplitOfSample && previous->GetSourceCount() &&
        previous->IsAddedDestinationSourceUnused(previous->GetSourceCount() - 1, 0))
        return kSuccess;
    return instruction.DropUnneededPartialWriteSources(
        alive, alive_.flags.GetRegisters().GetBits(), *graph_.GetKernel().ssa);
}

bool CLivenessTransfer::AddSources(const CVorn4LIRInstruction& instruction, uint8_t components) {
    const uint32_t ownCount = instruction.GetSourceCount() - instruction.GetAddedSourceCount();
    components &= instruction.GetSourceChannels();
    for (uint32_t i = 0; i < instruction.GetSourceCount(); ++i) {
        const SReadSlot& slot = instruction.Source(i);
        const uint8_t read =
            i < ownCount ? SelectComponents(slot.swizzle, components) : slot.neededMask;
        const auto registers = instruction.SourceRegisters(i);
        for (uint32_t k = 0; k < registers.size(); ++k) {
            if (!instruction.IsAddedDestinationSourceUnused(i, k) &&
                !alive_.general.Add(registers[k], read))
                return false;
        }
    }
    return true;
}

uint32_t CLivenessTransfer::AddFlagSources(CVorn4LIRInstruction& instruction, uint8_t components) {
    CVorn4KernelFunction* const function = graph_.GetFunction();
    const uint32_t ownCount =
        instruction.GetFixedSourceCount() - instruction.GetAddedFixedSourceCount();
    for (uint32_t i = 0; i < instruction.GetFixedSourceCount(); ++i) {
        const SReadSlot& slot = instruction.ReadSlots()[i];
        const uint8_t read =
            i < ownCount ? SelectComponents(slot.swizzle, components) : slot.neededMask;
        bool isAlive = false;
        for (const uint32_t reg : instruction.RegistersOf(slot)) {
            if (!alive_.flags.Add(reg, read))
                return kOutOfMemory;
            isAlive |= alive_.flags.GetComponents(reg) != 0;
            if (i < ownCount && function && alive_.flags.GetComponents(reg))
                function->GetOwner().registerMarks.SetBit(reg);
        }
        if (isAlive || i >= ownCount || !options_.isFinal || !slot.count)
            continue;
        // Nothing that the flag decides is needed, so the flag isn't either. Before the last walk
        // this may still change.
        CVorn4SSAMappingTable& table = *graph_.GetKernel().ssa;
        uint32_t result = instruction.RemoveFromSSAMappingTable(table);
        while (slot.count)
            instruction.RemoveReadRegister(slot.offset);
        instruction.SetPredicated(false);
        if (Succeeded(result))
            result = instruction.AddToSSAMappingTable(table);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

// ---- Calls

// What is alive behind the call is alive at the end of the function called; what that function
// overwrites on every path is not needed before the call, and what it reads is.
uint32_t CLivenessTransfer::FollowCall(const CVorn4LIRInstruction& call) {
    CVorn4KernelFunction* const callee = FindCalledFunction(graph_, call);
    if (!callee)
        return kInvalidRequest;
    CVorn4KernelFunction::SRegisterUse& use = callee->registers;
    if (!AddRegisters(use.liveOut, alive_.general.GetRegisters(), changed_) ||
        !AddRegisters(use.liveOutFlags, alive_.flags.GetRegisters(), changed_))
        return kOutOfMemory;
    alive_.general.Remove(use.mustWrite);
    alive_.flags.Remove(use.mustWrite);
    return alive_.general.AddWhole(use.liveIn) && alive_.flags.AddWhole(use.liveInFlags)
               ? kSuccess
               : kOutOfMemory;
}

} // namespace Dovr3D
