/*
 * Finds registers for a whole kernel by repeated trial. Run takes the kernel out of SSA form, then
 * goes through rounds that build an interference graph, estimate spill costs and try budgets of
 * registers. A round that falls short renames or spills, and since this changes the code, classes
 * and liveness are made anew before the next. The graph, the costs and the allocation are members
 * through which the steps hand on their results. The caller gets either the number of registers
 * used or a request for a rebuild.
 */
#include "dovr3d/compiler/kernels/allocation_loop.h"

#include <algorithm>

#include "containers/release.h"
#include "dovr3d/compiler/backend/codegen/kernel_caps.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/kernels/kernel_interference.h"
#include "dovr3d/compiler/kernels/kernel_liveness.h"
#include "dovr3d/compiler/kernels/kernel_spilling.h"
#include "dovr3d/compiler/kernels/kernel_ssa.h"
#include "dovr3d/compiler/kernels/register_banks.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/shader_decomposer.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dead_instructions.h"
#include "dovr3d/compiler/passes/registers/redundant_fills.h"
#include "dovr3d/shaders/shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

// The first count is payload plus virtual registers. Once LeaveSSAForm has run, the symbol table's
// renumbering counter takes its place.
CAllocationLoop::CAllocationLoop(CVorn4KernelFunctionList& kernel,
    const CVorn4KernelFunctionList::SCompileInput& input, const SKernelCompileFlags& flags,
    CVorn4KernelFunctionList::SCompileOutput& output)
    : kernel_(kernel), input_(input), flags_(flags), output_(output), symbols_(*input.symbols),
      registerCount_(symbols_.GetPayloadRegisterCount() + symbols_.GetVirtualRegisterCount()),
      mayRename_(flags.options & SKernelCompileFlags::kRenameBeforeSpill) {}

CAllocationLoop::~CAllocationLoop() {
    SafeRelease(interference_);
    delete[] classes_;
}

uint32_t CAllocationLoop::Run() {
    output_.secondClassRegisters = input_.secondClassRegisters;
    kernel_.GetSSAMappingTable().SetActive(false);
    uint32_t result = ResetClasses(registerCount_);
    if (Succeeded(result))
        result = LeaveSSAForm(kernel_, symbols_, GetClasses());
    // Nobody can place so many registers. A kernel that the caller can do without then counts as
    // one that doesn't fit, not as a failure.
    if (Succeeded(result) && !input_.mustFinish &&
        symbols_.GetRenumberingCounter() > CVorn4LIRInterferenceGraph::kMostRegisters) {
        output_.needsRebuild = true;
        return kSuccess;
    }

    for (; Succeeded(result) && round_ < kMostRounds; ++round_) {
        // The order matters: BuildInterference sets the register count that EstimateCosts sizes
        // its data by, and AttemptBudgets starts from the `mostAlive` found there.
        for (auto step : {&CAllocationLoop::BuildInterference, &CAllocationLoop::EstimateCosts,
                 &CAllocationLoop::AttemptBudgets}) {
            result = (this->*step)();
            if (!Succeeded(result))
                return result;
        }
        // Tested before `needsRebuild`, which an earlier round may have left set; Finish clears
        // it.
        if (allocation_.IsComplete())
            return Finish();
        // A kernel that wants a rebuild is not spilled before that: a rebuild leaves out some
        // passes and may need no spilling.
        const bool maySpill = input_.mustFinish && !output_.mayRebuild;
        if ((allocation_.IsStuck() && !IsSparing()) || (output_.needsRebuild && !maySpill))
            break;
        result = MakeRoom();
    }
    if (!Succeeded(result))
        return result;
    // Reached when the allocation is stuck, when a rebuild is preferred to spilling, or when the
    // rounds run out. Except where the kernel must finish and no rebuild is allowed, the answer is
    // kSuccess, so a caller must look at `needsRebuild` as well as the result.
    output_.needsRebuild = true;
    return input_.mustFinish && !output_.mayRebuild ? kInvalidRequest : kSuccess;
}

// Puts each register into a class of its own. The count changes together with the array, because
// liveness and costs are sized by it. Pointers into the old array are dead after this call.
uint32_t CAllocationLoop::ResetClasses(uint32_t count) {
    delete[] classes_;
    classes_ = new CRegisterClass[count];
    registerCount_ = count;
    if (!classes_)
        return kOutOfMemory;
    for (uint32_t reg = 0; reg < count; ++reg)
        classes_[reg].SetValue(reg);
    return kSuccess;
}

// Both passes use registerCount_, so ResetClasses must have run for the present numbering.
uint32_t CAllocationLoop::FindLiveness(const SLivenessOptions& options) {
    const uint32_t result = ComputeMustWriteSets(kernel_, registerCount_);
    return Succeeded(result) ? ComputeLiveness(kernel_, registerCount_, options) : result;
}

uint32_t CAllocationLoop::BuildInterference() {
    // The old graph is released first, as Create puts the new one into the same pointer.
    SafeRelease(interference_);
    const SPlatformDescriptor& platform = kernel_.GetPlatformDescriptor();
    uint32_t result = CVorn4LIRInterferenceGraph::Create(
        platform, symbols_.GetRenumberingCounter(), interference_);
    if (!Succeeded(result))
        return result;
    // Copies are merged in the first round only: later rounds have spill code, whose copies must
    // stay where they are.
    const auto coalesces = [&](uint32_t which) {
        return round_ == 0 && (flags_.passes & which) != 0;
    };
    const SInterferenceOptions options = {
        .coalescing = {.coalescesCopies = coalesces(SKernelCompileFlags::kCoalesceCopies),
            .coalescesSplits = coalesces(SKernelCompileFlags::kCoalesceSplits),
            .coalescesJoins = coalesces(SKernelCompileFlags::kCoalesceJoins)},
        .pairsFlags = input_.dispatchWidth >= 32 && platform.renderCoreGeneration >= kGeneration7};
    result = BuildInterferenceGraph(kernel_, symbols_, GetClasses(), options, *interference_);
    // Emptied so that registers found in an earlier round, under other numbers, don't stay in the
    // list.
    endOfThreadRegisters_.Delete();
    if (Succeeded(result))
        result = ApplyRegisterClasses(kernel_, GetClasses(), endOfThreadRegisters_);
    // On generation 6 the last message is sent from registers of its own, so no general register is
    // bound to it.
    if (platform.renderCoreGeneration < kGeneration7)
        endOfThreadRegisters_.Delete();
    // Applying the classes changes which registers the code names, so the classes start over and
    // liveness is found again for the merged code.
    if (Succeeded(result))
        result = ResetClasses(symbols_.GetRenumberingCounter());
    if (Succeeded(result))
        result = FindLiveness({.narrowsMasks = true});
    if (!Succeeded(result))
        return result;
    // Dead instructions must go now: no later pass drops them, and each would need registers.
    return kernel_.ForEachFunction([](CVorn4KernelFunction& function) {
        RemoveDeadInstructions(function.GetGraph());
        return kSuccess;
    });
}

uint32_t CAllocationLoop::EstimateCosts() {
    uint32_t result = costs_.Initialize(registerCount_);
    if (Succeeded(result)) {
        result = kernel_.ForEachFunction([&](CVorn4KernelFunction& function) {
            return ComputeSpillCosts(function.GetGraph(), costs_);
        });
    }
    // Recorded in the first round only, before any spilling lowers the need. With 20 registers
    // alive and a payload of 24 it is 24.
    if (round_ == 0)
        output_.firstBudget = std::max(costs_.mostAlive, symbols_.GetPayloadRegisterCount());
    return result;
}

// Rounds up to a whole number of steps, with at least one step and room for the payload. With a
// step of 16 and a payload of 4, 17 becomes 32 and 0 becomes 16. A step of 0 counts as 1, which
// avoids a division by zero.
uint32_t CAllocationLoop::RoundToStep(uint32_t registers) const {
    const uint32_t step = std::max(input_.registerStep, 1u);
    const uint32_t atLeast = std::max({registers, step, symbols_.GetPayloadRegisterCount()});
    return (atLeast + step - 1) / step * step;
}

uint32_t CAllocationLoop::AttemptBudgets() {
    // A ceiling above the general register count selects the double register file.
    const bool isWide = input_.registerCeiling > input_.caps->generalRegisterCount;
    SAllocationOptions options = {
        .budget = std::min(RoundToStep(costs_.mostAlive), input_.registerCeiling),
        .flagCount = input_.secondClassRegisters,
        .reservedCount = flags_.reservedRegisters,
        .sparedCount = IsSparing() ? kSparedRegisters : 0,
        .file = isWide ? ERegisterFile::Double : ERegisterFile::Single,
        .stage = input_.stage,
        .usesBanks = (flags_.passes & SKernelCompileFlags::kAssignRegisterBanks) &&
                     input_.stage != EShaderStage::Geometry && input_.stage != EShaderStage::Hull,
        .rotatesStart = (flags_.passes & SKernelCompileFlags::kRotatingStartRegister) != 0,
        .allowsRename = mayRename_};
    uint32_t result = kSuccess;
    if (options.usesBanks)
        result = AssignRegisterBanks(kernel_, symbols_, options.file, *interference_);

    // Starts near what is alive and grows by a step while registers are lacking or a rename is
    // wanted: from 48 with a step of 16 and a ceiling of 128 it tries 48, 64, 80 and so on.
    // Clamping to the ceiling makes the equality test below certain to stop the growth.
    while (Succeeded(result)) {
        output_.registersUsed = options.budget;
        // Banks may be given up only at the ceiling, where no larger budget is left to try.
        options.mayDropBanks = options.budget == input_.registerCeiling;
        result = AllocateRegisters(
            *interference_, symbols_, costs_, endOfThreadRegisters_, options, allocation_);
        if (!allocation_.lacksRegisters && !allocation_.wantsRename)
            break;
        if (options.budget == input_.registerCeiling) {
            // A wanted rename alone asks for no rebuild, since MakeRoom can still deal with it. An
            // earlier request stays set.
            output_.needsRebuild |= allocation_.lacksRegisters;
            break;
        }
        options.budget =
            std::min(options.budget + std::max(input_.registerStep, 1u), input_.registerCeiling);
    }
    return result;
}

uint32_t CAllocationLoop::Finish() {
    // The kernel fits after all, if only with values in memory.
    output_.needsRebuild = false;
    // Replaces the budget that AttemptBudgets left here with what was really used: 35 registers
    // out of a budget of 64 give 48 with a step of 16.
    output_.registersUsed = RoundToStep(allocation_.registersUsed);
    return kernel_.ForEachFunction([&](CVorn4KernelFunction& function) {
        // Renumbering comes first, so that the search for redundant fills sees the final
        // registers. It is needed only if this loop has spilled.
        RenumberRegisters(function.GetGraph(), allocation_.assignment);
        return hasSpilled_
                   ? RemoveRedundantFills(function.GetGraph(), input_.decomposer->GetSimdWidth(),
                         input_.secondClassRegisters, input_.registerCeiling)
                   : kSuccess;
    });
}

uint32_t CAllocationLoop::MakeRoom() {
    uint32_t result = kSuccess;
    // Renaming is tried before spilling, and once at most: with mayRename_ cleared, the next
    // AttemptBudgets no longer allows it, so a kernel that still lacks room is spilled.
    if (allocation_.wantsRename) {
        mayRename_ = false;
        result = kernel_.ForEachFunction([&](CVorn4KernelFunction& function) {
            RenameAuxiliaryResults(function.GetGraph(), symbols_, allocation_.renamed);
            return kSuccess;
        });
    } else {
        // Remembered over all later rounds, for Finish.
        hasSpilled_ = true;
        const bool isCompute = input_.stage == EShaderStage::Compute;
        result = InsertSpillCode(kernel_, *input_.decomposer, symbols_, *interference_,
            allocation_.spilled,
            {.knowsSiblings = KnowsSiblings(),
                .recalculatesScratchBase =
                    isCompute && input_.adapter &&
                    input_.adapter->IsSet(EAdapterFlag::RecalculateScratchBase)});
    }
    // Either way may have added registers, so the counter is read again and everything sized by it
    // is rebuilt before the next round.
    if (Succeeded(result))
        result = ResetClasses(symbols_.GetRenumberingCounter());
    if (Succeeded(result))
        result = FindLiveness({.narrowsMasks = true, .collectsSiblings = KnowsSiblings()});
    return Succeeded(result) ? ComputeRegisterSummaries(kernel_, registerCount_) : result;
}

} // namespace Dovr3D
