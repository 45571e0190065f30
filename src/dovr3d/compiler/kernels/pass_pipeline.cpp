/*
 * Leads a kernel through all passes between its first code and the allocation of registers. Run
 * calls the stages in a fixed order: into SSA form, lowering of pointers, a look at what the code
 * contains, simplification, isolation of phis, a check of the register pressure, motion of code
 * and the last preparations. The stages share the flags, which earlier ones narrow for later ones,
 * and one result, after whose first failure Step does no more work. Liveness, register summaries
 * and the mapping table grow stale as the code changes, so the stages renew them before a pass
 * that relies on them.
 */
#include "dovr3d/compiler/kernels/pass_pipeline.h"

#include <algorithm>
#include <type_traits>

#include "dovr3d/compiler/backend/codegen/kernel_caps.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/kernels/allocation_loop.h"
#include "dovr3d/compiler/kernels/kernel_liveness.h"
#include "dovr3d/compiler/kernels/kernel_ssa.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/shader_decomposer.h"
#include "dovr3d/compiler/passes/graph/block_contents.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dead_instructions.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/graph/register_collection.h"
#include "dovr3d/compiler/passes/liveness/entry_setup.h"
#include "dovr3d/compiler/passes/liveness/register_pressure.h"
#include "dovr3d/compiler/passes/loads/buffer_load_combining.h"
#include "dovr3d/compiler/passes/loads/constant_buffer_merging.h"
#include "dovr3d/compiler/passes/loads/load_coalescing.h"
#include "dovr3d/compiler/passes/loads/scattered_constants.h"
#include "dovr3d/compiler/passes/messages/accumulator_forwarding.h"
#include "dovr3d/compiler/passes/messages/payload_placement.h"
#include "dovr3d/compiler/passes/messages/sample_runs.h"
#include "dovr3d/compiler/passes/motion/loop_hoisting.h"
#include "dovr3d/compiler/passes/motion/message_scheduling.h"
#include "dovr3d/compiler/passes/motion/sinking.h"
#include "dovr3d/compiler/passes/pointers/pointer_lowering.h"
#include "dovr3d/compiler/passes/pointers/pointer_values.h"
#include "dovr3d/compiler/passes/simplify/dead_code.h"
#include "dovr3d/compiler/passes/simplify/double_precision_folding.h"
#include "dovr3d/compiler/passes/simplify/immediate_propagation.h"
#include "dovr3d/compiler/passes/simplify/move_propagation.h"
#include "dovr3d/compiler/passes/simplify/peephole.h"
#include "dovr3d/compiler/passes/simplify/reader_redirection.h"
#include "dovr3d/compiler/passes/simplify/replicate_folding.h"
#include "dovr3d/compiler/passes/simplify/saturating_moves.h"
#include "dovr3d/compiler/passes/simplify/tied_source_bypass.h"
#include "dovr3d/compiler/passes/simplify/value_numbering.h"
#include "dovr3d/compiler/passes/ssa/loop_end_copies.h"
#include "dovr3d/compiler/passes/ssa/phi_isolation.h"
#include "dovr3d/compiler/passes/uniformity/simd16_splitting.h"
#include "dovr3d/compiler/passes/uniformity/uniform_analysis.h"
#include "dovr3d/compiler/passes/uniformity/uniform_atomics.h"
#include "dovr3d/compiler/passes/uniformity/uniform_scalarisation.h"
#include "dovr3d/shaders/shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using CGraph = CVorn4LIRControlFlowGraph;
using EPass = SKernelCompileFlags::EPass;
using EOption = SKernelCompileFlags::EOption;

} // namespace

// The output must be cleared here, because the pipeline adds to `mayRebuild` and does not set it
// afresh.
uint32_t CVorn4KernelFunctionList::Compile(const SCompileInput& input, SCompileOutput& output) {
    output = {};
    return CPassPipeline(*this, input, output).Run();
}

CPassPipeline::CPassPipeline(CVorn4KernelFunctionList& kernel,
    const CVorn4KernelFunctionList::SCompileInput& input,
    CVorn4KernelFunctionList::SCompileOutput& output)
    : kernel_(kernel), input_(input), output_(output), symbols_(*input.symbols),
      simdWidth_(input.decomposer->GetSimdWidth()), flags_(kernel.GetCompileFlags()) {
    // A rebuilt kernel does without the passes that may ask for a rebuild, as they would ask again.
    if (input.isRebuilt) {
        flags_.passes &= ~(EPass::kScheduleBlocks | EPass::kHoistLoopInvariants);
        flags_.options &= ~EOption::kAllowRebuild;
    }
    // Instructions for all channels must not overwrite what waiting channels keep for the code
    // behind a conditional. The graph's edges between the two parts of a conditional see to that,
    // but a conditional with a single part has none: there the dominator siblings tell.
    flags_.analyses |= SKernelCompileFlags::kDominatorSiblings;
    // FindDominators and PrepareForAllocation both go by this bit, so siblings are collected by
    // the liveness just when the graph has them.
    if ((input.stage == EShaderStage::Geometry || input.stage == EShaderStage::Hull) &&
        simdWidth_ == 4)
        flags_.analyses &= ~SKernelCompileFlags::kDominatorSiblings;
}

// Lets the stages call pass after pass without looking at results: once one has failed, the work
// of all later ones is skipped and the first failure stays. Work that returns nothing counts as
// successful.
template <class Work>
void CPassPipeline::Step(Work work) {
    if (!Succeeded(result_))
        return;
    if constexpr (std::is_void_v<decltype(work())>)
        work();
    else
        result_ = work();
}

// Takes passes with and without a result, as Step tells them apart. A failure in one function
// keeps the pass from the functions behind it.
template <class Pass>
void CPassPipeline::ForEachGraph(Pass pass) {
    kernel_.ForEachFunction([&](CVorn4KernelFunction& function) {
        Step([&] { return pass(function.GetGraph()); });
        return result_;
    });
}

template <class Pass>
void CPassPipeline::ForEachGraphFromLast(Pass pass) {
    // The test lowers the index before the body uses it: three functions are visited as 2, 1, 0,
    // and an empty list not at all. Places in the list may be empty.
    for (uint32_t i = kernel_.GetFunctions().GetSize(); i--;) {
        if (CVorn4KernelFunction* const function = kernel_.GetFunctions().GetElement(i))
            Step([&] { return pass(function->GetGraph()); });
    }
}

uint32_t CPassPipeline::GetRegisterCount() const {
    // Asked anew each time, since many passes take new registers from the symbol table. A number
    // kept across such a pass would make sets that are too small.
    return symbols_.GetPayloadRegisterCount() + symbols_.GetVirtualRegisterCount();
}

uint32_t CPassPipeline::Run() {
    EnterSSAForm();
    LowerPointers();
    FindContent();
    OptimizeValues();
    OptimizeConstants();
    NumberAndIsolate();
    OptimizeReads();
    CheckPressure();
    // Stops with a successful result and no allocation; the caller has to look at `needsRebuild`.
    // A kernel that must finish goes on in spite of the pressure.
    if (output_.needsRebuild && !input_.mustFinish)
        return result_;
    MoveCode();
    PrepareForAllocation();
    Step([&] { return CAllocationLoop(kernel_, input_, flags_, output_).Run(); });
    // Has to come after the allocation. The scheduler puts samples together under the same two
    // flags, so without it there is no point in looking for runs.
    if (Wants(EPass::kScheduleBlocks) && Wants(EPass::kMarkSampleRuns))
        ForEachGraph(MarkSampleRuns);
    return result_;
}

// ---- Steps

void CPassPipeline::FindDominators() {
    // The frontiers are derived from the dominators and must follow them. All of this is out of
    // date as soon as a pass adds blocks.
    ForEachGraph(ComputeDominators);
    ForEachGraph(ComputePostDominators);
    ForEachGraph(ComputeDominanceFrontiers);
    if (flags_.analyses & SKernelCompileFlags::kDominatorSiblings)
        ForEachGraph(CollectDominatorSiblings);
}

void CPassPipeline::Refresh(const SLivenessOptions& options) {
    // Liveness reads the must-write sets at calls, so they come first.
    Step([&] { return ComputeMustWriteSets(kernel_, GetRegisterCount()); });
    Step([&] { return ComputeLiveness(kernel_, GetRegisterCount(), options); });
    // Takes out what the liveness has marked as dead. The mapping table is not renewed here;
    // stages that go on to use it call RebuildMappingTable themselves.
    ForEachGraph([](CGraph& graph) { RemoveDeadInstructions(graph); });
}

void CPassPipeline::Summarize() {
    Step([&] { return ComputeRegisterSummaries(kernel_, GetRegisterCount()); });
}

void CPassPipeline::RebuildMappingTable() {
    CVorn4SSAMappingTable& table = kernel_.GetSSAMappingTable();
    // Entries of instructions that were moved, replaced or removed must not survive, so the table
    // is emptied and not just added to.
    Step([&] { table.Clear(); });
    ForEachGraphFromLast([&](CGraph& graph) {
        for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                // A dead instruction may still stand in its block; entered here, it would pass for
                // a definition or a reader.
                if (instruction->passState.isDead)
                    continue;
                // Set before the instruction enters the table, and right again even for
                // instructions that a pass has moved to another block.
                instruction->passState.block = block;
                const uint32_t result = instruction->AddToSSAMappingTable(table);
                if (!Succeeded(result))
                    return result;
            }
        }
        return kSuccess;
    });
}

void CPassPipeline::RemoveDeadCode() {
    ForEachGraph([](CGraph& graph) { EliminateDeadCode(graph); });
}

void CPassPipeline::CleanUp() {
    // The table comes first, so that dead code is judged by the readers that the code has now.
    RebuildMappingTable();
    RemoveDeadCode();
}

void CPassPipeline::Widen(ECopyWidening copies) {
    Step([&] {
        // Gets the whole function list and not one graph, because the result of a subroutine is
        // written in one function and read in another.
        return WidenCopies(kernel_.GetFunctions(), copies, GetRegisterCount(), simdWidth_);
    });
}

void CPassPipeline::InitializeUndefined(uint32_t firstRegister) {
    // Undefined values are dealt with in the main program alone, where the thread starts. Needs
    // the liveness, so both callers do a Refresh before it.
    if (CVorn4KernelFunction* const main = kernel_.GetMainFunction())
        Step([&] { return InitializeUndefinedRegisters(main->GetGraph(), firstRegister, 0); });
}

// ---- Stages

void CPassPipeline::EnterSSAForm() {
    // Without a loop there is nothing to hoist, and MoveCode is spared the work.
    bool hasLoops = false;
    ForEachGraph([&](CGraph& graph) { hasLoops |= graph.hasLoops; });
    if (!hasLoops)
        flags_.passes &= ~EPass::kHoistLoopInvariants;

    FindDominators();
    Refresh({});
    // Begins behind the payload, whose registers have their values when the thread starts. The
    // summaries follow, so that they include the writes added here.
    InitializeUndefined(symbols_.GetPayloadRegisterCount());
    Summarize();
    Step([&] { return BuildSSAForm(kernel_, simdWidth_, GetRegisterCount(), symbols_); });
    // Not before renaming: the table maps a register to its definition, which makes sense once
    // each register has just one.
    Step([&] { kernel_.GetSSAMappingTable().SetActive(true); });
    // The liveness from above speaks of the old names, and renaming has raised the number of
    // registers.
    Refresh({});
    RebuildMappingTable();
}

void CPassPipeline::LowerPointers() {
    IPointerLowering* const lowering = input_.decomposer->GetPointerLowering();
    bool hasMacros = false;
    if (lowering)
        ForEachGraph([&](CGraph& graph) { hasMacros |= HasPointerMacros(graph); });
    // Left early when the decomposer offers no lowering or no function has a macro, as the
    // analyses are then still valid.
    if (!hasMacros)
        return;

    CRegisterSet unaligned;
    // Looks at the whole kernel before any graph is changed, because an unaligned value may come
    // from another function.
    Step([&] { return FindUnalignedValues(kernel_, symbols_, unaligned); });
    ForEachGraph([&](CGraph& graph) {
        return ExpandUnalignedAccesses(graph, unaligned, *lowering, symbols_);
    });
    // Comes after the expansion, so that it covers the instructions which that has added, and
    // before the macros are replaced.
    ForEachGraph([&](CGraph& graph) { return AnalyzeUniformValues(graph, symbols_); });
    bool hasNewBlocks = false;
    ForEachGraph([&](CGraph& graph) {
        return ReplacePointerMacros(graph, *lowering, symbols_, hasNewBlocks);
    });
    // New blocks change the dominators; new instructions in old blocks do not.
    if (hasNewBlocks)
        FindDominators();
    Refresh({});
    RebuildMappingTable();
}

void CPassPipeline::FindContent() {
    // Gathers the content of all functions into one record, so a pass stays on if a single
    // function has work for it. Runs after the pointer lowering, which brings in new kinds of
    // instructions.
    ForEachGraph([&](CGraph& graph) { CollectContent(graph, content_); });
    // Can clear a flag but not set one. If no function loads from buffers, for example,
    // kCombineBufferLoads is cleared, and OptimizeReads then also saves the CleanUp before that
    // pass.
    const auto keepIf = [](bool isUseful, uint32_t& flags, uint32_t flag) {
        if (!isUseful)
            flags &= ~flag;
    };
    keepIf(content_.hasDoublePrecision, flags_.passes, EPass::kFoldDoublePrecision);
    keepIf(content_.accessesMemory, flags_.passes, EPass::kScalarizeUniformAtomics);
    keepIf(content_.loadsConstants, flags_.passes,
        EPass::kEarlyConstantBlocks | EPass::kLateConstantBlocks);
    keepIf(content_.loadsBuffers, flags_.passes, EPass::kCombineBufferLoads);
    keepIf(content_.replicates, flags_.passes, EPass::kRegisterCandidates);
    keepIf(content_.loadsMemory, flags_.passes, EPass::kCoalesceLoads);
    keepIf(content_.hasWideAlu, flags_.passes, EPass::kSplitWideAlu);
    keepIf(content_.branches, flags_.options, EOption::kSinkInstructions);
    keepIf(content_.samplesOrWritesTargets, flags_.passes, EPass::kMarkSampleRuns);
    keepIf(content_.movesFloats, flags_.passes, EPass::kFoldMoveModifiers);
    keepIf(content_.movesFloats, flags_.options, EOption::kPropagateMoves);
}

void CPassPipeline::OptimizeValues() {
    // Both passes report into the same variable, so one removal of dead code serves the two.
    bool changed = false;
    if (Wants(EPass::kBypassTiedSources))
        ForEachGraphFromLast([&](CGraph& graph) { return BypassTiedSources(graph, changed); });
    if (HasOption(EOption::kPropagateMoves)) {
        ForEachGraphFromLast([&](CGraph& graph) {
            return PropagateMoves(graph, symbols_, input_.decomposer->IsChannelParallel(), changed);
        });
    }
    if (changed)
        RemoveDeadCode();

    const bool hasSubroutines = kernel_.GetFunctions().GetSize() > 1;
    // The analysis has two users, the scalarization and the grouping of constants, and runs if
    // either is wanted. In a kernel with subroutines just the grouping makes use of it.
    if (Wants(EPass::kAnalyzeUniformValues | EPass::kScatteredConstantMode))
        ForEachGraph([&](CGraph& graph) { return AnalyzeUniformValues(graph, symbols_); });
    if (Wants(EPass::kAnalyzeUniformValues) && !hasSubroutines)
        ForEachGraph(ScalarizeUniformValues);
    if (Wants(EPass::kScatteredConstantMode))
        GroupScatteredConstants();
    if (Wants(EPass::kFoldDoublePrecision))
        ForEachGraph(FoldDoublePrecisionSplitJoins);
    if (Wants(EPass::kScalarizeUniformAtomics) &&
        IsAdapterFlagSet(EAdapterFlag::AddUniformAtomicsOnce) &&
        !input_.decomposer->UsesPixelKill())
        ForEachGraph([&](CGraph& graph) { return ScalarizeUniformAtomics(graph, symbols_); });
    // The passes above leave behind instructions without readers and a table that no longer fits
    // the code; the widening and the peephole pass should see neither.
    CleanUp();
    if (hasSubroutines)
        Widen(ECopyWidening::SubroutineResults);

    if (Wants(EPass::kCombineInstructions)) {
        const SPeepholeOptions options = {
            .fusesMultiplyAdd = Wants(EPass::kCombineInstructionsMode),
            .expandsPowers = IsAdapterFlagSet(EAdapterFlag::ExpandPower)};
        bool combined = false;
        ForEachGraphFromLast(
            [&](CGraph& graph) { return CombineInstructions(graph, symbols_, options, combined); });
        if (combined)
            RemoveDeadCode();
    }
}

void CPassPipeline::GroupScatteredConstants() {
    // The mode is a field of several bits within the pass flags: the mask cuts it out and the
    // shift brings it down to a plain number.
    const auto mode = static_cast<EScatteredConstantMode>(
        (flags_.passes & EPass::kScatteredConstantMode) >> EPass::kScatteredConstantModeShift);
    ForEachGraph([&](CGraph& graph) {
        // The cast accepts every number the field can hold, so those beyond the last mode are
        // turned away here.
        if (mode > EScatteredConstantMode::PairsAnywhere)
            return kInvalidRequest;
        // A fresh record for each graph: loads are grouped within one function and rewritten
        // before the next is looked at.
        SScatteredConstants constants;
        const uint32_t grouped = GroupScatteredConstantLoads(graph, mode, constants);
        return Succeeded(grouped) ? RewriteScatteredConstantLoads(graph, symbols_, constants,
                                        IsAdapterFlagSet(EAdapterFlag::SamplerConstantLoad))
                                  : grouped;
    });
    RemoveDeadCode();
}

// Called twice, early for direct loads and late for indexed ones, so that the passes in between
// can still simplify the code around the indexed loads.
void CPassPipeline::MergeConstantLoads(bool isDirect) {
    const uint32_t countBefore = GetRegisterCount();
    const SKernelCaps& caps = *input_.caps;
    // Takes the last entry in use: a count of 3 gives sizes[2]. A count of 0, or one larger than
    // the table, gives a block size of 1.
    const auto largest = [](std::span<const uint32_t> sizes, uint32_t count) {
        return count && count <= sizes.size() ? sizes[count - 1] : 1;
    };
    const SConstantMergingOptions options = {.mergesDirectLoads = isDirect,
        .mergesIndexedLoads = !isDirect,
        .directBlockSize = largest(caps.directBlockSizes, caps.directBlockSizeCount),
        .indexedBlockSize = largest(caps.indexedBlockSizes, caps.indexedBlockSizeCount),
        .shaderInstructionCount =
            kernel_.GetShader() ? kernel_.GetShader()->GetInstructionCount() : 0};
    CRegisterReplacements replacements;
    ForEachGraph([&](CGraph& graph) {
        return MergeConstantBufferLoads(graph, options, symbols_, replacements);
    });
    // A second walk, because a replaced register may be read in a function that the first walk had
    // already left behind.
    ForEachGraph([&](CGraph& graph) { return ApplyRegisterReplacements(graph, replacements); });
    // Merged loads write to new registers, so an unchanged count means that there is nothing to
    // clean up.
    if (GetRegisterCount() != countBefore)
        CleanUp();
}

void CPassPipeline::FoldReplicatedReads() {
    ForEachGraph([&](CGraph& graph) {
        return FoldReplicates(graph, IsAdapterFlagSet(EAdapterFlag::KeepReplicatedOperands));
    });
}

void CPassPipeline::OptimizeConstants() {
    // Replicates are folded after the merging, so that the fold also sees the reads of merged
    // blocks.
    if (Wants(EPass::kEarlyConstantBlocks))
        MergeConstantLoads(true);
    if (Wants(EPass::kRegisterCandidates))
        FoldReplicatedReads();
    if (Wants(EPass::kPropagateImmediates)) {
        // Needed even if the passes above are switched off or have changed nothing, since the
        // propagation finds definitions through the table.
        RebuildMappingTable();
        ForEachGraphFromLast(PropagateImmediates);
    }
}

void CPassPipeline::NumberAndIsolate() {
    if (Wants(EPass::kValueNumbering)) {
        CleanUp();
        ForEachGraph(NumberValues);
    }
    // A single block has no place where ways meet and so no phis to isolate. With subroutines the
    // entry phis are there even if each function is one block.
    const bool isOneBlock = kernel_.GetFunctions().GetSize() < 2 && kernel_.GetMainFunction() &&
                            kernel_.GetMainFunction()->GetGraph().GetBlockCount() < 2;
    if (isOneBlock)
        return;

    // From here on no pass may replace a copy's result by its source: the isolation of phis relies
    // on the copies that it makes.
    RemoveDeadCode();
    ForEachGraph([&](CGraph& graph) {
        const uint32_t isolated = IsolatePhis(graph, simdWidth_, symbols_);
        // Works on the copies that the isolation has just made in the same graph, so the order of
        // the two matters.
        return Succeeded(isolated) ? SplitLoopEndCopies(graph, simdWidth_, symbols_) : isolated;
    });
    // Last, so that the copies made just above are widened too, and across all functions at once.
    Widen(ECopyWidening::All);
}

void CPassPipeline::OptimizeReads() {
    if (Wants(EPass::kFoldMoveModifiers))
        ForEachGraph(FoldMoveModifiers);
    if (Wants(EPass::kCoalesceLoads) && input_.stage == EShaderStage::Compute) {
        RebuildMappingTable();
        ForEachGraph([&](CGraph& graph) { return CoalesceLoads(graph, symbols_); });
    }
    // The indexed loads have their turn now; the direct ones were merged in OptimizeConstants. The
    // replicated reads are then folded a second time for the new blocks.
    if (Wants(EPass::kLateConstantBlocks))
        MergeConstantLoads(false);
    if (Wants(EPass::kRegisterCandidates))
        FoldReplicatedReads();
    if (Wants(EPass::kCombineBufferLoads)) {
        CleanUp();
        ForEachGraph([&](CGraph& graph) { return CombineBufferLoads(graph, symbols_); });
    }
    // Dead instructions go first, so that no wide one is split for nothing.
    CleanUp();
    if (Wants(EPass::kSplitWideAlu))
        ForEachGraph([&](CGraph& graph) { return SplitWideALUInstructions(graph, symbols_); });
}

void CPassPipeline::CheckPressure() {
    // The estimate needs liveness for the code as the passes above have left it, including the
    // registers they have added.
    Refresh({.narrowsMasks = true});
    Summarize();
    uint32_t pressure = 0;
    ForEachGraph([&](CGraph& graph) {
        return EstimateRegisterPressure(graph, GetRegisterCount(), pressure);
    });
    // One pressure value goes through all functions. With a ceiling of 100, a pressure of 100
    // still passes and 101 asks for a rebuild. After an earlier failure the value stays 0, so
    // nothing is asked for.
    output_.needsRebuild = pressure > input_.registerCeiling;
}

void CPassPipeline::MoveCode() {
    // Notes that a pass has changed something which a rebuild could do without. In a rebuilt
    // kernel the constructor has cleared kAllowRebuild, so this stays false there.
    const auto reportChange = [&](bool changed) {
        output_.mayRebuild |= changed && HasOption(EOption::kAllowRebuild);
    };
    // Hoisting keeps values alive through the whole loop. If the pressure is too high already,
    // which gets here only for a kernel that must finish, that would make it worse; sinking
    // remains allowed.
    const bool hoists = Wants(EPass::kHoistLoopInvariants) && !output_.needsRebuild;
    const bool sinks = HasOption(EOption::kSinkInstructions);
    // Refresh in CheckPressure has removed instructions since the table was last built.
    RebuildMappingTable();
    if (hoists || sinks) {
        ForEachGraph([](CGraph& graph) { SummarizeBlocks(graph); });
        bool sunk = false;
        bool hoisted = false;
        if (sinks)
            ForEachGraph([&](CGraph& graph) { return SinkInstructions(graph, sunk); });
        if (hoists) {
            ForEachGraph([&](CGraph& graph) {
                return HoistLoopInvariantCode(graph, input_.registerCeiling, symbols_, hoisted);
            });
        }
        // Sinking does not count here, as a rebuild does not switch it off.
        reportChange(hoisted);
        // The summaries describe the blocks before the motion and must not outlive it.
        ForEachGraph([](CGraph& graph) { ForgetBlockSummaries(graph); });
        // Moved instructions change where registers live, which the scheduler has to know. If
        // nothing moved, the results of CheckPressure still hold.
        if (sunk || hoisted) {
            Refresh({.narrowsMasks = true});
            Summarize();
            RebuildMappingTable();
        }
    }

    if (Wants(EPass::kBypassTiedSources)) {
        CRegisterSet written;
        ForEachGraphFromLast(
            [&](CGraph& graph) { return RedirectReadersAfterPartialWrite(graph, written); });
    }
    // Reordering may lengthen the life of values, so it is left out when the registers are already
    // short. The ceiling is its budget otherwise.
    if (Wants(EPass::kScheduleBlocks) && !output_.needsRebuild) {
        const SMessageSchedulingOptions options = {.registerCount = GetRegisterCount(),
            .registerBudget = input_.registerCeiling,
            .groupsSamples = Wants(EPass::kMarkSampleRuns)};
        bool scheduled = false;
        ForEachGraph(
            [&](CGraph& graph) { return ScheduleBlockInstructions(graph, options, scheduled); });
        reportChange(scheduled);
    }
}

void CPassPipeline::PrepareForAllocation() {
    // Also needs a list from the caller to write the placed registers to; without one the pass is
    // skipped.
    if (Wants(EPass::kPlaceMessagePayloads) && input_.messageRegisters) {
        // A kernel that must finish may have to spill, and the messages for that need registers of
        // their own.
        const SPayloadPlacementOptions options = {.registerCount = GetRegisterCount(),
            .simdWidth = simdWidth_,
            .messageRegisterCount = input_.caps->messageRegisterCount,
            .leavesRoomForSpills = input_.mustFinish};
        ForEachGraph([&](CGraph& graph) {
            return PlaceMessagePayloads(graph, options, *input_.messageRegisters);
        });
    }
    if (Wants(EPass::kForwardThroughAccumulator))
        ForEachGraph(ForwardThroughAccumulator);
    // The last liveness before the allocation, and the one place that asks for siblings and lets
    // samples lose unneeded results. Both message passes come before it, as they change which
    // registers are in use.
    Refresh({.narrowsMasks = true,
        .collectsSiblings = (flags_.analyses & SKernelCompileFlags::kDominatorSiblings) != 0,
        .prunesSamples = true});
    // Starts at register 0 this time, so payload registers are looked at as well. The summaries
    // come after it and include what it has written.
    InitializeUndefined(0);
    Summarize();
}

} // namespace Dovr3D
