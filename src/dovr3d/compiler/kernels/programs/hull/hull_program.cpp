/*
 * Joins the separately compiled phases of a hull shader into one kernel. Initialize fills in the
 * dispatch state, and AssembleHullKernel then opens the thread, links the control-point phase, the
 * fork phases and the join phases, and ends it. All phases run in the same thread, so the symbol
 * table of each begins with the same payload from CreatePayload. CPhaseLinker adds the jumps by
 * which an instance passes over phases outside its share, and it gathers errors for a check at the
 * end.
 */
#include "dovr3d/compiler/kernels/programs/hull/hull_program.h"

#include <algorithm>
#include <array>

#include "dovr3d/compiler/backend/codegen/channel_parallel_context.h"
#include "dovr3d/compiler/decomposers/hull/control_point_decomposer.h"
#include "dovr3d/compiler/decomposers/hull/patch_constant_decomposer.h"
#include "dovr3d/compiler/kernels/programs/hull/phase_linker.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/compiler/kernels/programs/vector_registers.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/compiler/lir/common/kernel_trace.h"

namespace Dovr3D {

using CProgram = CVorn7HullShaderKernelProgram;
using EJump = CPhaseLinker::EJump;

namespace {

constexpr uint32_t kChannelsPerRegister = 8;
constexpr uint32_t kHandlesPerRegister = 8;
// The last registers keep the trace's record from the control-point phase to the thread's end.
constexpr uint32_t kTraceRegisters = 3;

bool HasCalls(const SHullShaderInfo& hull) {
    bool hasCalls = false;
    hull.ForEachPhase([&](const CShader& phase) {
        // The shader's main body counts as a function too, so calls need more than one.
        hasCalls |= phase.GetData().functions.GetFunctionCount() > 1;
        return kSuccess;
    });
    return hasCalls;
}

bool CallsThroughTables(const CShader& phase) {
    const CShaderFunctionsMap& bodies = phase.GetData().interfaceBodies;
    for (uint32_t i = 0; i < bodies.GetFunctionCount(); ++i) {
        const CShaderFunction& body = *bodies.GetFunction(i);
        // A body that cannot be reached needs no table, so it does not count.
        if (body.GetCallGraph().isReachable && !body.IsUnreachable())
            return true;
    }
    return false;
}

} // namespace

uint32_t CProgram::Create(const SProgramTarget& target, const SKey& key, CProgram*& out) {
    out = nullptr;
    // Generation 6 is refused by itself, since IsServed alone would let it pass.
    if (!IsServed(target) || target.descriptor.renderCoreGeneration == kGeneration6)
        return kUnsupportedGeneration;
    return key.shader && key.shader->IsFinalized() ? CreateObject(out, target, *key.shader)
                                                   : kInvalidRequest;
}

uint32_t CProgram::Initialize() {
    // The limit on instances is also the size of the array of exits in LinkPhaseKernels.
    if (!hull_.inputPatchSize || plan_.instanceCount > SHullPlan::kMostInstances)
        return kInvalidRequest;
    const CProgramBuildScope scope(
        EMetricsTimer::CompileHullShader, ETraceEvent::CompileHullShader);
    // Must run before the kernel is assembled, because LayoutInputs takes its registers by the
    // inputReadLength_ set here.
    DescribeDispatch();
    CContext* context = nullptr;
    uint32_t result = CContext::Create(MakeStageSetup(shader_), context);
    if (Succeeded(result)) {
        bindingTable_ = context->GetBindingTable();
        bindingTableEntryCount_ = bindingTable_.GetEntryCount();
        result = AssembleHullKernel(*context);
    }
    SafeRelease(context);
    return result;
}

void CProgram::DescribeDispatch() {
    dispatch_.instanceCount = plan_.instanceCount;
    dispatch_.pullsInputs = dispatch_.needsUrbTail = plan_.pullsInputs;
    dispatch_.inputControlPointCount = hull_.inputPatchSize;
    dispatch_.outputControlPointCount = hull_.outputPatchSize;
    dispatch_.patchConstantLength = plan_.patch.constantRows;
    dispatch_.domain = static_cast<uint32_t>(hull_.tessellator.domain);
    dispatch_.partitioning = hull_.tessellator.partitioning;
    dispatch_.outputTopology = hull_.tessellator.outputTopology;
    // Without control-point outputs the entry has no rows.
    outputEntryLength_ = hull_.controlPointOutputs.GetCount() ? plan_.patch.rowsPerPoint : 0;
    inputReadOffset_ = plan_.inputOffset;
    // A kernel that pulls its inputs has a length of 1 here, but CreatePayload then lays out
    // handles in place of the inputs.
    inputReadLength_ = plan_.pullsInputs ? 1 : CountPatchRows(hull_.controlPointInputs);
}

// ---- The kernel

uint32_t CProgram::AssembleHullKernel(CContext& context) {
    CSymbols* payload = nullptr;
    // This table serves only to find the register of the saved header, which the linker needs for
    // the code between the phases. It counts whole hardware registers and declares nothing of a
    // phase, as the header's place does not depend on them.
    const uint32_t result = CreatePayload({}, 1, payload);
    if (!Succeeded(result))
        return result;
    CPhaseLinker linker(
        context, GetKernelBinary(), payload->savedHeader.Get(), plan_.instanceCount);
    SafeRelease(payload);

    linker.BeginThread();
    LinkControlPointPhase(context, linker);
    LinkPatchConstantPhases(context, linker);
    // Comes after the last phase, since until then a phase may still read control points through
    // the handles.
    if (plan_.pullsInputs)
        linker.ReleaseInputs(hull_.inputPatchSize);
    if (plan_.writesTrace) {
        // Only the threads that run the control-point phase have begun a record.
        linker.LoadInstance();
        // Instances from controlPointInstances on jump over the epilogue to the landing below.
        const EJump others = linker.SkipFrom(plan_.controlPointInstances);
        linker.Report(EmitKernelTraceEpilogue(context, GetKernelBinary()));
        linker.Land(others);
    }
    linker.EndThread(HasCalls(hull_));

    // Compaction leaves a kernel with calls through tables as it is, so their distances hold.
    context.BeginKernel(GetKernelBinary(), EKernelKind::Hull, kChannelsPerRegister);
    // An error reported by the linker's steps comes out here, and then the incomplete kernel is
    // not compacted.
    return Succeeded(linker.GetResult()) ? context.CompactInstructions() : linker.GetResult();
}

void CProgram::LinkControlPointPhase(CContext& context, CPhaseLinker& linker) {
    if (!hull_.controlPointPhase)
        return;
    // If all instances run the phase, there is none to skip and the number is not needed. With 4
    // instances of which 2 have control points, instances 2 and 3 jump to the landing.
    if (plan_.controlPointInstances < plan_.instanceCount)
        linker.LoadInstance();
    const EJump others = linker.SkipFrom(plan_.controlPointInstances);
    LinkPhase<CVorn7_0HullShaderControlPointDecomposer>(context, linker, *hull_.controlPointPhase);
    linker.Land(others);
}

void CProgram::LinkPatchConstantPhases(CContext& context, CPhaseLinker& linker) {
    if (!hull_.maxPhaseInstances)
        return;
    // Other instances write some of the control points, so a fork phase that reads them must wait
    // until all have finished.
    if (hull_.forkReadsControlPoints)
        linker.WaitForAllInstances();
    const EJump begin = linker.BeginFourChannels();
    LinkPhaseKernels(context, linker, hull_.forkPhases);
    // A second wait is needed only for data the first did not cover: control points that the fork
    // phases did not wait for, or patch constants from other instances. A single instance has
    // written its patch constants itself.
    if ((hull_.joinReadsControlPoints && !hull_.forkReadsControlPoints) ||
        (hull_.joinReadsPatchConstants && hull_.maxPhaseInstances > 1))
        linker.WaitForAllInstances();
    LinkPhaseKernels(context, linker, hull_.joinPhases);
    linker.EndFourChannels(begin);
}

// A single thread runs all the phases. Of several threads each runs one phase: it skips those of
// earlier instances, and jumps behind the last phase after its own.
void CProgram::LinkPhaseKernels(
    CContext& context, CPhaseLinker& linker, const SHullShaderInfo::CPhases& phases) {
    std::array<EJump, SHullPlan::kMostInstances> exits;
    uint32_t exitCount = 0;
    if (phases.GetSize())
        linker.LoadInstance();
    for (CPatchConstantShader* phase : phases) {
        const SPatchConstantShaderInfo& info = phase->GetInfo();
        // A phase without instances has no thread to run it, so it gets no code.
        if (!info.instanceCount)
            continue;
        // Tests only the upper end of the phase's range: a phase with first instance 2 and count 1
        // sends instances from 3 on to the next phase. Lower ones have already left through the
        // exit behind their own phase.
        const EJump later = linker.SkipFrom(info.firstInstance + info.instanceCount);
        LinkPhase<CVorn7_0HullShaderPatchConstantDecomposer>(context, linker, *phase);
        // The exit is written before the landing, so that only the instances that ran this phase
        // take it; the later ones land behind it. The last phase needs none, as its end is already
        // the common end.
        if (later != EJump::None && phase != phases.GetElement(phases.GetSize() - 1))
            exits[exitCount++] = linker.Skip();
        linker.Land(later);
    }
    for (const EJump exit : std::span(exits).first(exitCount))
        linker.Land(exit);
}

template <class Decomposer, class Phase>
void CProgram::LinkPhase(CContext& context, CPhaseLinker& linker, Phase& phase) {
    // A decomposer of 8 channels uses whole registers, one of 4 channels halves, two to each
    // register.
    constexpr uint32_t kWidth = Decomposer::kSimdWidth, kWhole = kChannelsPerRegister / kWidth;
    constexpr uint32_t kUnusedByHalves = 2;
    if (!linker.Report(SelectFunctionTables(context, phase)))
        return;
    // Keeps the allocator out of the registers that hold the trace's record. The ceiling is then
    // given in the compiler's own count: with 128 registers, a trace and four channels it is (128
    // - 3 - 2) * 2 = 246.
    const uint32_t registers = GetTarget().caps.generalRegisterCount -
                               (plan_.writesTrace ? kTraceRegisters : 0) -
                               (kWhole > 1 ? kUnusedByHalves : 0);
    const SKernelRequest request = {.shader = phase,
        .flags = CVorn6VertexShaderKernelProgram::GetCompileFlags(GetGeneration()),
        .registerCeiling = registers * kWhole};

    // The phase gets a stream of its own, so the kernel receives nothing of it until each step has
    // succeeded.
    CKernelStream code;
    context.SetSimd8Mode(kWhole == 1);
    context.BeginKernel(code, EKernelKind::Hull, kWidth);
    SKernelOutcome outcome;
    const uint32_t result = CompileKernel<CSymbols, Decomposer>(
        context, request, outcome, [&](CSymbols*& symbols, Decomposer*& decomposer) {
            const uint32_t created = CreateSymbolTable(phase, kWhole, symbols);
            if (!Succeeded(created))
                return created;
            symbols->functionTableSet = context.GetFunctionTableSet();
            const SDecomposerSetup setup = {
                GetTarget().adapter, GetTarget().descriptor, kWidth, *symbols};
            return CreateObject(decomposer, setup, phase, plan_);
        });
    // The chain stops at the first failure. An empty phase is no error: it merely adds nothing.
    // Scheduling has to precede the append, as it works on the phase's own code.
    if (linker.Report(result) && linker.Report(RequireScratchSpace(outcome.scratchRegisters)) &&
        code.GetSize() && linker.Report(ScheduleKernel(context, request)) &&
        linker.Report(FinishFunctionTables(context, phase)))
        linker.Append(code);
    // Reached after a failure too, to match BeginKernel.
    context.EndKernel();
}

// Each phase has bodies of its own, and so needs a set of the tables for itself.
uint32_t CProgram::SelectFunctionTables(CContext& context, const CShader& phase) {
    if (!CallsThroughTables(phase))
        return kSuccess;
    context.SetFunctionTableSet(functionTableSets_);
    // Reading the number back shows whether the context accepted it; if not, the shader needs more
    // sets than there are. The counter moves on, so the next phase with tables gets a new set.
    return context.GetFunctionTableSet() == functionTableSets_++ ? kSuccess : kInvalidRequest;
}

// ---- Registers

uint32_t CProgram::CreatePayload(SDeclaredRegisters declared, uint32_t whole, CSymbols*& out) {
    // Covers the whole input patch whatever the phase itself declares, because the payload is
    // common to all phases.
    declared.inputs = hull_.inputPatchSize * (hull_.controlPointInputs.GetHighestIndex() + 1);
    const uint32_t result = CSymbols::Create(whole, declared, out);
    if (!Succeeded(result))
        return result;
    CSymbols& symbols = *out;
    symbols.threadHeader.Set(symbols.TakePayloadRegisters(whole));
    if (plan_.pullsInputs) {
        // Rounds up to full registers: 10 control points need (10 + 7) / 8 = 2 registers, or 4
        // halves.
        symbols.inputHandleRegisterCount =
            whole * ((hull_.inputPatchSize + kHandlesPerRegister - 1) / kHandlesPerRegister);
        symbols.inputHandles.Set(symbols.TakePayloadRegisters(symbols.inputHandleRegisterCount));
    }
    // Marks the end of the thread header and the handles, so it has to be read before the
    // constants are taken.
    dispatch_.firstPayloadRegister = symbols.GetPayloadRegisterCount() / whole;
    LayoutPushConstants(shader_, 0, symbols, whole);
    if (!plan_.pullsInputs)
        LayoutInputs(symbols);
    // Taken directly behind the payload and before anything of the phase, so that each phase and
    // the linker find it in the same hardware register.
    symbols.savedHeader.Set(symbols.TakePayloadRegisters(whole));
    return kSuccess;
}

// Two control points share their inputs, so there a register holds a whole row.
void CProgram::LayoutInputs(CSymbols& symbols) const {
    const uint32_t whole = symbols.GetRegistersPerValue();
    // Counts rows with whole registers, else input registers up to the highest index, gaps
    // included. With a read length of 3 and a highest index of 4, a point takes 6 halves and names
    // 5; input 1 of point 2 is symbol 2 * 5 + 1 = 11.
    const uint32_t perPoint =
        whole == 1 ? inputReadLength_ : hull_.controlPointInputs.GetHighestIndex() + 1;
    for (uint32_t point = 0; point < hull_.inputPatchSize; ++point) {
        const uint32_t first = symbols.TakePayloadRegisters(inputReadLength_ * whole);
        for (uint32_t i = 0; i < perPoint; ++i)
            symbols.inputs.Set(first + i, point * perPoint + i);
    }
}

uint32_t CProgram::CreateSymbolTable(const CHullMiniShader& phase, uint32_t whole, CSymbols*& out) {
    // The payload comes first; the call stack and the shader's own vectors follow it.
    uint32_t result = CreatePayload(CountDeclaredRegisters(phase), whole, out);
    if (Succeeded(result))
        result = LayoutCallStack(phase, whole, *out);
    if (Succeeded(result))
        result = LayoutShaderVectors(phase, GetGeneration(), *out);
    if (!Succeeded(result))
        return result;
    CSymbols& symbols = *out;
    symbols.primitiveId.TakeAll(symbols);
    LayoutStagingVectors(symbols);
    // Fork and join phases track their instance and the outputs they have written. What follows
    // below is for the control-point phase alone.
    if (phase.GetKind() != EHullPhase::ControlPoint) {
        symbols.phaseInstance.TakeAll(symbols);
        symbols.writtenOutputs.TakeAll(symbols);
        return kSuccess;
    }
    symbols.controlPointId.TakeAll(symbols);
    symbols.controlPointIndex.TakeAll(symbols);
    // The table needs room for each patch register, because the factors are stored by register
    // number. Only the declared ones then get a virtual register.
    if (!symbols.patchFactors.SetCount(kPatchRegisterCount))
        return kOutOfMemory;
    for (const uint32_t reg :
        hull_.controlPointPhase->GetInfo().tessellationFactorOutputs.GetDeclaredIndices())
        symbols.patchFactors.Set(symbols.TakeVirtualRegisters(), reg);
    return kSuccess;
}

} // namespace Dovr3D
