#include "dovr3d/compiler/kernels/pass_pipeline.h"

#include <algorithm>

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
#include "dovr3d/compiler/passes/simplify/copy_widening.h"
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

uint32_t CVorn4KernelFunctionList::Compile(const SCompileInput& input, SCompileOutput& output) {
    output = {};
    return CPassPipeline(*this, input, output).Run();
}

CPassPipeline::CPassPipeline(CVorn4KernelFunctionList& kernel,
    const CVorn4KernelFunctionList::SCompileInput& input,
    CVorn4KernelFunctionList::SCompileOutput& output)
    : kernel_(kernel), input_(input), output_(output), symbols_(*input.symbols),
      simdWidth_(input.decomposer->GetSimdWidth()), flags_(kernel.GetCompileFlags()) {
    // These passes may ask for a rebuild; in a rebuilt kernel they would ask again.
    if (input.isRebuilt) {
        flags_.passes &= ~(EPass::kScheduleBlocks | EPass::kHoistLoopInvariants);
        flags_.options &= ~EOption::kAllowRebuild;
    }
    // Instructions for all channels must not write what others hold for after a conditional. The
    // edges that the graph has for this between the parts of a conditional say nothing of one that
    // has a single part.
    flags_.analyses |= SKernelCompileFlags::kDominatorSiblings;
    if ((input.stage == EShaderStage::Geometry || input.stage == EShaderStage::Hull) &&
        simdWidth_ == 4)
        flags_.analyses &= ~SKernelCompileFlags::kDominatorSiblings;
}

template <class Pass>
uint32_t CPassPipeline::ForEachGraph(Pass pass) {
    return kernel_.ForEachFunction(
        [&](CVorn4KernelFunction& function) { return pass(function.GetGraph()); });
}

template <class Pass>
uint32_t CPassPipeline::ForEachGraphFromLast(Pass pass) {
    for (uint32_t i = kernel_.GetFunctions().GetSize(); i--;) {
        CVorn4KernelFunction* const function = kernel_.GetFunctions().GetElement(i);
        const uint32_t result = function ? pass(function->GetGraph()) : kSuccess;
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CPassPipeline::GetRegisterCount() const {
    return symbols_.GetPayloadRegisterCount() + symbols_.GetVirtualRegisterCount();
}

uint32_t CPassPipeline::Run() {
    // Calls hand over values of one register, which has eight channels. The rest would be lost.
    constexpr uint32_t kChannelsInRegister = 8;
    if (simdWidth_ > kChannelsInRegister && HasCalls()) {
        output_.needsRebuild = true;
        return input_.mustFinish ? kInvalidRequest : kSuccess;
    }
    uint32_t result = EnterSSAForm();
    if (!Succeeded(result))
        return result;
    FindContent();
    for (auto stage : {&CPassPipeline::OptimizeValues, &CPassPipeline::OptimizeConstants,
             &CPassPipeline::NumberAndIsolate, &CPassPipeline::OptimizeReads,
             &CPassPipeline::CheckPressure}) {
        result = (this->*stage)();
        if (!Succeeded(result))
            return result;
    }
    if (output_.needsRebuild && !input_.mustFinish)
        return result;
    result = MoveCode();
    if (Succeeded(result))
        result = PrepareForAllocation();
    if (Succeeded(result))
        result = CAllocationLoop(kernel_, input_, flags_, output_).Run();
    if (Succeeded(result) && Wants(EPass::kScheduleBlocks) && Wants(EPass::kMarkSampleRuns)) {
        result = ForEachGraph([](CGraph& graph) {
            MarkSampleRuns(graph);
            return kSuccess;
        });
    }
    return result;
}

// ---- Steps

bool CPassPipeline::HasCalls() {
    bool hasCalls = false;
    kernel_.ForEachFunction([&](CVorn4KernelFunction& function) {
        hasCalls |= !function.IsMainProgram();
        return kSuccess;
    });
    return hasCalls;
}

uint32_t CPassPipeline::Refresh(const SLivenessOptions& options) {
    uint32_t result = ComputeMustWriteSets(kernel_, GetRegisterCount());
    if (Succeeded(result))
        result = ComputeLiveness(kernel_, GetRegisterCount(), options);
    if (!Succeeded(result))
        return result;
    return ForEachGraph([](CGraph& graph) {
        RemoveDeadInstructions(graph);
        return kSuccess;
    });
}

uint32_t CPassPipeline::Summarize() {
    return ComputeRegisterSummaries(kernel_, GetRegisterCount());
}

uint32_t CPassPipeline::RebuildMappingTable() {
    CVorn4SSAMappingTable& table = kernel_.GetSSAMappingTable();
    table.Clear();
    return ForEachGraphFromLast([&](CGraph& graph) {
        for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                if (instruction->passState.isDead)
                    continue;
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
    ForEachGraph([](CGraph& graph) {
        EliminateDeadCode(graph);
        return kSuccess;
    });
}

uint32_t CPassPipeline::CleanUp() {
    const uint32_t result = RebuildMappingTable();
    if (Succeeded(result))
        RemoveDeadCode();
    return result;
}

// ---- Stages

uint32_t CPassPipeline::EnterSSAForm() {
    const bool knowsSiblings = flags_.analyses & SKernelCompileFlags::kDominatorSiblings;
    bool hasLoops = false;
    uint32_t result = ForEachGraphFromLast([&](CGraph& graph) {
        hasLoops |= graph.hasLoops;
        uint32_t computed = kSuccess;
        for (auto compute : {ComputeDominators, ComputePostDominators, ComputeDominanceFrontiers}) {
            if (Succeeded(computed))
                computed = compute(graph);
        }
        return Succeeded(computed) && knowsSiblings ? CollectDominatorSiblings(graph) : computed;
    });
    if (!hasLoops)
        flags_.passes &= ~EPass::kHoistLoopInvariants;

    if (Succeeded(result))
        result = Refresh({});
    if (Succeeded(result) && kernel_.GetMainFunction()) {
        result = InitializeUndefinedRegisters(
            kernel_.GetMainFunction()->GetGraph(), symbols_.GetPayloadRegisterCount(), 0);
    }
    if (Succeeded(result))
        result = Summarize();
    if (Succeeded(result))
        result = BuildSSAForm(kernel_, simdWidth_, GetRegisterCount(), symbols_);
    if (!Succeeded(result))
        return result;
    kernel_.GetSSAMappingTable().SetActive(true);
    result = Refresh({});
    return Succeeded(result) ? RebuildMappingTable() : result;
}

void CPassPipeline::FindContent() {
    ForEachGraphFromLast([&](CGraph& graph) {
        CollectContent(graph, content_);
        return kSuccess;
    });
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

uint32_t CPassPipeline::OptimizeValues() {
    uint32_t result = kSuccess;
    bool changed = false;
    if (Wants(EPass::kBypassTiedSources))
        result =
            ForEachGraphFromLast([&](CGraph& graph) { return BypassTiedSources(graph, changed); });
    if (Succeeded(result) && HasOption(EOption::kPropagateMoves)) {
        result = ForEachGraphFromLast([&](CGraph& graph) {
            return PropagateMoves(graph, symbols_, input_.decomposer->IsChannelParallel(), changed);
        });
    }
    if (Succeeded(result) && changed)
        RemoveDeadCode();

    const bool groupsConstants = Wants(EPass::kScatteredConstantMode);
    if (Succeeded(result) && (Wants(EPass::kAnalyzeUniformValues) || groupsConstants)) {
        result = ForEachGraph([&](CGraph& graph) { return AnalyzeUniformValues(graph, symbols_); });
        if (Succeeded(result) && Wants(EPass::kAnalyzeUniformValues) &&
            kernel_.GetFunctions().GetSize() == 1)
            result = ForEachGraph(ScalarizeUniformValues);
        if (Succeeded(result) && groupsConstants)
            result = GroupScatteredConstants();
    }
    if (Succeeded(result) && Wants(EPass::kFoldDoublePrecision))
        result = ForEachGraph(FoldDoublePrecisionSplitJoins);
    if (Succeeded(result) && Wants(EPass::kScalarizeUniformAtomics) &&
        IsAdapterFlagSet(EAdapterFlag::AddUniformAtomicsOnce) &&
        !input_.decomposer->UsesPixelKill()) {
        result =
            ForEachGraph([&](CGraph& graph) { return ScalarizeUniformAtomics(graph, symbols_); });
    }
    if (Succeeded(result))
        result = CleanUp();
    if (Succeeded(result) && kernel_.GetFunctions().GetSize() >= 2) {
        result = WidenCopies(kernel_.GetFunctions(), ECopyWidening::SubroutineResults,
            GetRegisterCount(), simdWidth_);
    }

    if (Succeeded(result) && Wants(EPass::kCombineInstructions)) {
        const SPeepholeOptions options = {
            .fusesMultiplyAdd = Wants(EPass::kCombineInstructionsMode),
            .expandsPowers = IsAdapterFlagSet(EAdapterFlag::ExpandPower)};
        bool combined = false;
        result = ForEachGraphFromLast(
            [&](CGraph& graph) { return CombineInstructions(graph, symbols_, options, combined); });
        if (Succeeded(result) && combined)
            RemoveDeadCode();
    }
    return result;
}

uint32_t CPassPipeline::GroupScatteredConstants() {
    const uint32_t mode =
        (flags_.passes & EPass::kScatteredConstantMode) >> EPass::kScatteredConstantModeShift;
    if (mode > static_cast<uint32_t>(EScatteredConstantMode::PairsAnywhere))
        return kInvalidRequest;
    const uint32_t result = ForEachGraph([&](CGraph& graph) {
        SScatteredConstants constants;
        const uint32_t grouped = GroupScatteredConstantLoads(
            graph, static_cast<EScatteredConstantMode>(mode), constants);
        return Succeeded(grouped) ? RewriteScatteredConstantLoads(graph, symbols_, constants,
                                        IsAdapterFlagSet(EAdapterFlag::SamplerConstantLoad))
                                  : grouped;
    });
    if (Succeeded(result))
        RemoveDeadCode();
    return result;
}

uint32_t CPassPipeline::MergeConstantLoads(bool isDirect) {
    const uint32_t countBefore = GetRegisterCount();
    const SKernelCaps& caps = *input_.caps;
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
    uint32_t result = ForEachGraph([&](CGraph& graph) {
        return MergeConstantBufferLoads(graph, options, symbols_, replacements);
    });
    if (Succeeded(result)) {
        result = ForEachGraph(
            [&](CGraph& graph) { return ApplyRegisterReplacements(graph, replacements); });
    }
    return Succeeded(result) && GetRegisterCount() != countBefore ? CleanUp() : result;
}

uint32_t CPassPipeline::FoldReplicatedReads() {
    return ForEachGraph([&](CGraph& graph) {
        return FoldReplicates(graph, IsAdapterFlagSet(EAdapterFlag::KeepReplicatedOperands));
    });
}

uint32_t CPassPipeline::OptimizeConstants() {
    uint32_t result = kSuccess;
    if (Wants(EPass::kEarlyConstantBlocks))
        result = MergeConstantLoads(true);
    if (Succeeded(result) && Wants(EPass::kRegisterCandidates))
        result = FoldReplicatedReads();
    if (Succeeded(result) && Wants(EPass::kPropagateImmediates)) {
        result = RebuildMappingTable();
        if (Succeeded(result))
            result = ForEachGraphFromLast(PropagateImmediates);
    }
    return result;
}

uint32_t CPassPipeline::NumberAndIsolate() {
    uint32_t result = kSuccess;
    if (Wants(EPass::kValueNumbering)) {
        result = CleanUp();
        if (Succeeded(result))
            result = ForEachGraph(NumberValues);
    }
    const bool isOneBlock = kernel_.GetFunctions().GetSize() < 2 && kernel_.GetMainFunction() &&
                            kernel_.GetMainFunction()->GetGraph().GetBlockCount() < 2;
    if (!Succeeded(result) || isOneBlock)
        return result;

    // From here on nothing may pass a value around the copies that isolation makes.
    RemoveDeadCode();
    result = ForEachGraph([&](CGraph& graph) {
        const uint32_t isolated = IsolatePhis(graph, simdWidth_, symbols_);
        return Succeeded(isolated) ? SplitLoopEndCopies(graph, simdWidth_, symbols_) : isolated;
    });
    if (!Succeeded(result))
        return result;
    return WidenCopies(kernel_.GetFunctions(), ECopyWidening::All, GetRegisterCount(), simdWidth_);
}

uint32_t CPassPipeline::OptimizeReads() {
    uint32_t result = kSuccess;
    if (Wants(EPass::kFoldMoveModifiers))
        result = ForEachGraph(FoldMoveModifiers);
    if (Succeeded(result) && Wants(EPass::kCoalesceLoads) &&
        input_.stage == EShaderStage::Compute) {
        result = RebuildMappingTable();
        if (Succeeded(result))
            result = ForEachGraph([&](CGraph& graph) { return CoalesceLoads(graph, symbols_); });
    }
    if (Succeeded(result) && Wants(EPass::kLateConstantBlocks))
        result = MergeConstantLoads(false);
    if (Succeeded(result) && Wants(EPass::kRegisterCandidates))
        result = FoldReplicatedReads();
    if (Succeeded(result) && Wants(EPass::kCombineBufferLoads)) {
        result = CleanUp();
        if (Succeeded(result))
            result =
                ForEachGraph([&](CGraph& graph) { return CombineBufferLoads(graph, symbols_); });
    }
    if (Succeeded(result))
        result = CleanUp();
    if (Succeeded(result) && Wants(EPass::kSplitWideAlu))
        result =
            ForEachGraph([&](CGraph& graph) { return SplitWideALUInstructions(graph, symbols_); });
    return result;
}

uint32_t CPassPipeline::CheckPressure() {
    uint32_t result = Refresh({.narrowsMasks = true});
    if (Succeeded(result))
        result = Summarize();
    uint32_t pressure = 0;
    if (Succeeded(result)) {
        result = ForEachGraph([&](CGraph& graph) {
            return EstimateRegisterPressure(graph, GetRegisterCount(), pressure);
        });
    }
    output_.needsRebuild = pressure > input_.registerCeiling;
    return result;
}

uint32_t CPassPipeline::MoveCode() {
    const auto reportChange = [&](bool changed) {
        output_.mayRebuild |= changed && HasOption(EOption::kAllowRebuild);
    };
    const bool hoists = Wants(EPass::kHoistLoopInvariants) && !output_.needsRebuild;
    const bool sinks = HasOption(EOption::kSinkInstructions);
    uint32_t result = RebuildMappingTable();
    if (Succeeded(result) && (hoists || sinks)) {
        ForEachGraph([](CGraph& graph) {
            SummarizeBlocks(graph);
            return kSuccess;
        });
        bool sunk = false;
        bool hoisted = false;
        if (sinks)
            result = ForEachGraph([&](CGraph& graph) { return SinkInstructions(graph, sunk); });
        if (Succeeded(result) && hoists) {
            result = ForEachGraph([&](CGraph& graph) {
                return HoistLoopInvariantCode(graph, input_.registerCeiling, symbols_, hoisted);
            });
        }
        reportChange(hoisted);
        ForEachGraph([](CGraph& graph) {
            ForgetBlockSummaries(graph);
            return kSuccess;
        });
        if (Succeeded(result) && (sunk || hoisted)) {
            result = Refresh({.narrowsMasks = true});
            if (Succeeded(result))
                result = Summarize();
            if (Succeeded(result))
                result = RebuildMappingTable();
        }
    }

    if (Succeeded(result) && Wants(EPass::kBypassTiedSources)) {
        CRegisterSet written;
        result = ForEachGraphFromLast(
            [&](CGraph& graph) { return RedirectReadersAfterPartialWrite(graph, written); });
    }
    if (Succeeded(result) && Wants(EPass::kScheduleBlocks) && !output_.needsRebuild) {
        const SMessageSchedulingOptions options = {.registerCount = GetRegisterCount(),
            .registerBudget = input_.registerCeiling,
            .groupsSamples = Wants(EPass::kMarkSampleRuns)};
        bool scheduled = false;
        result = ForEachGraph(
            [&](CGraph& graph) { return ScheduleBlockInstructions(graph, options, scheduled); });
        reportChange(scheduled);
    }
    return result;
}

uint32_t CPassPipeline::PrepareForAllocation() {
    uint32_t result = kSuccess;
    if (Wants(EPass::kPlaceMessagePayloads) && input_.messageRegisters) {
        const SPayloadPlacementOptions options = {.registerCount = GetRegisterCount(),
            .simdWidth = simdWidth_,
            .messageRegisterCount = input_.caps->messageRegisterCount,
            .leavesRoomForSpills = input_.mustFinish};
        result = ForEachGraph([&](CGraph& graph) {
            return PlaceMessagePayloads(graph, options, *input_.messageRegisters);
        });
    }
    if (Succeeded(result) && Wants(EPass::kForwardThroughAccumulator))
        result = ForEachGraph(ForwardThroughAccumulator);
    if (Succeeded(result)) {
        result = Refresh({.narrowsMasks = true,
            .collectsSiblings = (flags_.analyses & SKernelCompileFlags::kDominatorSiblings) != 0,
            .prunesSamples = true});
    }
    if (Succeeded(result) && kernel_.GetMainFunction()) {
        result = InitializeUndefinedRegisters(kernel_.GetMainFunction()->GetGraph(), 0, 0);
    }
    return Succeeded(result) ? Summarize() : result;
}

} // namespace Dovr3D
