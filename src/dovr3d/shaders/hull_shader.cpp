/*
 * Takes in a hull shader as one stream and distributes it over its phases. Beginning a phase makes
 * it current, and most declarations and instructions then go to it, while subroutines collect in a
 * list that all phases share. Facts about the whole shader, such as synchronization or which kinds
 * of phases read control points, are noted in the hull's record on the way. From these it is
 * worked out whether one thread can do all the work. It can also build a control-point phase that
 * passes its input on, alone or with fixed tessellation factors.
 */
#include "dovr3d/shaders/hull_shader.h"

#include <algorithm>

#include "dovr3d/il/il_builder.h"

namespace Dovr3D {

using enum EShaderOpcode;

namespace {

// Lists the usage of each factor register of a domain, in register order. An unknown domain gives
// an empty list.
std::span<const EShaderUsage> GetFactorUsages(ETessellationDomain domain) {
    using enum EShaderUsage;
    // Relies on the usages of one group having consecutive values.
    constexpr auto kNth = [](EShaderUsage first, uint8_t n) {
        return static_cast<EShaderUsage>(static_cast<uint8_t>(first) + n);
    };
    // The middle edges trade places: register 1 holds the edge with offset 2, and register 2 the
    // one with offset 1. The arrays are static because the answered span points into them.
    static constexpr EShaderUsage kQuad[] = {QuadEdgeFactor0, kNth(QuadEdgeFactor0, 2),
        kNth(QuadEdgeFactor0, 1), kNth(QuadEdgeFactor0, 3), QuadInsideFactor0,
        kNth(QuadInsideFactor0, 1)};
    static constexpr EShaderUsage kTriangle[] = {TriangleEdgeFactor0, kNth(TriangleEdgeFactor0, 1),
        kNth(TriangleEdgeFactor0, 2), TriangleInsideFactor};
    static constexpr EShaderUsage kIsoline[] = {LineFactor0, kNth(LineFactor0, 1)};
    switch (domain) {
    case ETessellationDomain::Quad:
        return kQuad;
    case ETessellationDomain::Triangle:
        return kTriangle;
    case ETessellationDomain::Isoline:
        return kIsoline;
    }
    return {};
}

} // namespace

// ---- The record

SHullShaderInfo::SHullShaderInfo() : SShaderData({.controlPoints = kPatchRegisterCount}) {}

// currentPhase isn't released, as it is only a second pointer to one of the phases released here.
SHullShaderInfo::~SHullShaderInfo() {
    SafeRelease(controlPointPhase);
    for (CPhases* phases : {&forkPhases, &joinPhases}) {
        for (CPatchConstantShader*& phase : *phases)
            SafeRelease(phase);
    }
    SafeRelease(subroutines);
}

// The patch-constant outputs and the subroutine list come on top of the base record, so they are
// set up here. The first failure ends the sequence.
uint32_t SHullShaderInfo::Initialize() {
    uint32_t result = SShaderData::Initialize();
    if (Succeeded(result))
        result = patchConstantOutputs.Initialize();
    return Succeeded(result) ? CShaderInstructionList::Create(subroutines) : result;
}

uint32_t SHullShaderInfo::FinalizeDeclarations() {
    const uint32_t result = SShaderData::FinalizeDeclarations();
    return Succeeded(result) ? patchConstantOutputs.Finalize() : result;
}

// ---- Phases

uint32_t CHullShader::BeginControlPointPhase() {
    SHullShaderInfo& info = EditInfo();
    CControlPointShader* phase = nullptr;
    // The new phase is made in a local pointer, so a failure leaves the old phase in place and
    // current.
    const uint32_t result = CreateObject(phase, info);
    if (Succeeded(result)) {
        SafeRelease(info.controlPointPhase);
        // Both pointers are replaced together, since currentPhase may still point to the phase
        // just released.
        info.currentPhase = info.controlPointPhase = phase;
    }
    return result;
}

// Any kind but Fork lands among the join phases, so callers must pass Fork or Join.
uint32_t CHullShader::BeginPatchConstantPhase(EHullPhase kind) {
    SHullShaderInfo& info = EditInfo();
    CPatchConstantShader* phase = nullptr;
    const uint32_t result = CreateObject(phase, info, kind);
    if (!Succeeded(result))
        return result;
    // The list takes over the reference. If it can't grow, nobody else owns the phase, so it is
    // released here, and the previous phase stays current.
    if (!(kind == EHullPhase::Fork ? info.forkPhases : info.joinPhases).Append(phase)) {
        SafeRelease(phase);
        return kOutOfMemory;
    }
    info.currentPhase = phase;
    return kSuccess;
}

EHullPhase CHullShader::GetCurrentPhase() const {
    return GetInfo().currentPhase ? GetInfo().currentPhase->GetKind() : EHullPhase::None;
}

// Depends on the order of EHullPhase: Fork and Join come last, and phases of these kinds are
// CPatchConstantShader objects, which makes the cast valid. Answers null in a control-point phase
// or before any phase.
CPatchConstantShader* CHullShader::FindPatchConstantPhase() {
    return GetCurrentPhase() >= EHullPhase::Fork
               ? static_cast<CPatchConstantShader*>(GetInfo().currentPhase)
               : nullptr;
}

// ---- Declarations

void CHullShader::DeclarePatchConstantOutput(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    // A declaration that doesn't fit isn't reported to the caller. It leaves a mark that later
    // successful declarations don't clear.
    GetData().exceedsRegisterFiles |=
        !DeclareComponents(EditInfo().patchConstantOutputs, reg, usage, mask);
}

// Like the declarations that follow, this one belongs to the current phase and is dropped if none
// has begun.
void CHullShader::DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    if (CShader* phase = GetInfo().currentPhase)
        phase->DeclareInput(reg, usage, mask);
}

void CHullShader::DeclareInputRange(uint32_t first, uint32_t last) {
    if (CShader* phase = GetInfo().currentPhase)
        phase->DeclareInputRange(first, last);
}

void CHullShader::DeclareOutputRange(uint32_t first, uint32_t last) {
    if (CShader* phase = GetInfo().currentPhase)
        phase->DeclareOutputRange(first, last);
}

void CHullShader::DeclareOutput(
    uint32_t reg, EShaderUsage usage, uint32_t usageIndex, uint32_t mask) {
    if (CShader* phase = GetInfo().currentPhase)
        phase->DeclareOutput(reg, usage, usageIndex, mask);
}

void CHullShader::DeclareTemporary(uint32_t index) {
    if (CShader* phase = GetInfo().currentPhase)
        phase->DeclareTemporary(index);
}

// The hull keeps the largest count of all phases: 4, 9 and 6 give 9. It is noted even when no
// phase has begun.
void CHullShader::DeclareTemporaryCount(uint32_t count) {
    SHullShaderInfo& info = EditInfo();
    info.maxTemporaryCount = std::max(info.maxTemporaryCount, count);
    if (info.currentPhase)
        info.currentPhase->DeclareTemporaryCount(count);
}

void CHullShader::DeclareIndexedTemporaryArray(uint32_t index, uint32_t size) {
    if (CShader* phase = GetInfo().currentPhase)
        phase->DeclareIndexedTemporaryArray(index, size);
}

void CHullShader::SetIndexedTemporaryArrayAttribute(uint32_t index, bool isInRegisters) {
    if (CShader* phase = GetInfo().currentPhase)
        phase->SetIndexedTemporaryArrayAttribute(index, isInRegisters);
}

void CHullShader::DeclarePrimitiveId() {
    if (CShader* phase = GetInfo().currentPhase)
        phase->GetData().readsPrimitiveId = true;
}

// Goes to the control-point phase even if a fork or join phase is current, and is ignored if there
// is no control-point phase.
void CHullShader::DeclareTessellationFactorOutput(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    if (CControlPointShader* phase = GetInfo().controlPointPhase) {
        GetData().exceedsRegisterFiles |=
            !DeclareComponents(phase->GetInfo().tessellationFactorOutputs, reg, usage, mask);
    }
}

// Has no effect outside fork and join phases; a phase for which it isn't called keeps its count of
// 1.
void CHullShader::SetInstanceCount(uint32_t count) {
    if (CPatchConstantShader* phase = FindPatchConstantPhase())
        phase->GetInfo().instanceCount = count;
}

// Only records the wish. Nothing is unrolled here, and Unroll clears the flag when it does the
// work.
void CHullShader::RequestUnroll() {
    if (CPatchConstantShader* phase = FindPatchConstantPhase())
        phase->GetInfo().wantsUnrolling = true;
}

// Marks the kind of phase in the hull's record and answers where the read is to be declared. Null
// means that no fork or join phase is current, and the callers then ignore the declaration. The
// mark is set even if the declaration turns out not to fit.
CShaderInputDecl* CHullShader::NoteControlPointRead() {
    CPatchConstantShader* phase = FindPatchConstantPhase();
    if (!phase)
        return nullptr;
    SHullShaderInfo& info = EditInfo();
    (phase->GetKind() == EHullPhase::Fork ? info.forkReadsControlPoints
                                          : info.joinReadsControlPoints) = true;
    return &phase->GetInfo().controlPointReads;
}

// Only join phases read patch constants; in a fork phase the answer is null as well.
CShaderInputDecl* CHullShader::NotePatchConstantRead() {
    if (GetCurrentPhase() != EHullPhase::Join)
        return nullptr;
    EditInfo().joinReadsPatchConstants = true;
    // Can't be null here, as the current phase was just found to be a join phase.
    return &FindPatchConstantPhase()->GetInfo().patchConstantReads;
}

void CHullShader::DeclareControlPointRead(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    if (CShaderInputDecl* reads = NoteControlPointRead())
        GetData().exceedsRegisterFiles |= !DeclareComponents(*reads, reg, usage, mask);
}

void CHullShader::DeclareControlPointReadRange(uint32_t first, uint32_t last) {
    if (CShaderInputDecl* reads = NoteControlPointRead())
        GetData().exceedsRegisterFiles |= !DeclareIndexable(*reads, first, last);
}

void CHullShader::DeclarePatchConstantRead(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    if (CShaderInputDecl* reads = NotePatchConstantRead())
        GetData().exceedsRegisterFiles |= !DeclareComponents(*reads, reg, usage, mask);
}

void CHullShader::DeclarePatchConstantReadRange(uint32_t first, uint32_t last) {
    if (CShaderInputDecl* reads = NotePatchConstantRead())
        GetData().exceedsRegisterFiles |= !DeclareIndexable(*reads, first, last);
}

// ---- Instructions

uint32_t CHullShader::AppendInstruction(CShaderInstruction& instruction) {
    SHullShaderInfo& info = EditInfo();
    const EShaderOpcode opcode = instruction.GetOpcode();
    // The end of the whole stream belongs to no phase, so it is accepted without being stored.
    if (opcode == EndProgram)
        return kSuccess;
    // Noted before the instruction is routed, so that a synchronization inside a subroutine counts
    // too.
    info.synchronizes |= opcode == Synchronize;
    // A label or function body opens a subroutine, and isInSubroutine keeps the following
    // instructions there until it ends.
    if (info.isInSubroutine || opcode == Label || opcode == FunctionBody)
        return AppendToSubroutines(instruction);
    // Instructions ahead of the first phase are dropped, and that counts as success.
    return info.currentPhase ? info.currentPhase->AppendInstruction(instruction) : kSuccess;
}

// A subroutine ends with its first return outside all blocks.
uint32_t CHullShader::AppendToSubroutines(CShaderInstruction& instruction) {
    SHullShaderInfo& info = EditInfo();
    const EShaderOpcode opcode = instruction.GetOpcode();
    const uint32_t result = info.subroutines->Append(instruction);
    if (!Succeeded(result))
        return result;
    // The nesting must take in this instruction before it is asked below. For Label, If, Return,
    // EndIf, Return, the first return is still inside the block and the subroutine goes on; the
    // second one ends it.
    info.subroutineNesting.Follow(opcode);
    info.isInSubroutine =
        (opcode != Return && opcode != FunctionReturn) || !info.subroutineNesting.IsOutsideAll();
    // CanBeUnrolled reads this mark: a phase that calls subroutines can't be unrolled once any
    // subroutine has read the instance's number.
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot)
        info.subroutinesReadInstance |= IsPhaseInstance(instruction.GetSourceOperand(slot));
    return result;
}

// ---- How the shader runs

bool CHullShader::IsSingleInstance() const {
    constexpr uint32_t kLongestControlPointPhase = 64;
    const SHullShaderInfo& info = GetInfo();
    // Once the shader is split, the stored answer holds and the phases are no longer examined.
    if (info.isSplit)
        return info.isSingleInstance;
    // A phase fits if it has one instance already or if its instances can be lined up in one
    // program.
    const auto fitsOneThread = [](const CPatchConstantShader* phase) {
        return phase->GetInfo().instanceCount == 1 || phase->CanBeUnrolled();
    };
    // A synchronization anywhere rules out a single thread. A control-point phase of 64
    // instructions still passes and one of 65 doesn't; having no such phase, or no fork or join
    // phases, is no obstacle.
    return !info.synchronizes &&
           (!info.controlPointPhase ||
               info.controlPointPhase->GetProgram().length <= kLongestControlPointPhase) &&
           std::ranges::all_of(info.forkPhases, fitsOneThread) &&
           std::ranges::all_of(info.joinPhases, fitsOneThread);
}

// Each row of the input patch counts as two vectors per control point: 3 control points with 4
// rows make 3 * 2 * 4 = 24. The product is formed in 64 bits so that it can't wrap around before
// the comparison.
bool CHullShader::NeedsControlPointHandles() const {
    return uint64_t{GetInfo().inputPatchSize} * 2 * CountPatchRows(GetData().controlPointInputs) >
           kMostPushedPatchVectors;
}

// ---- Ready-made phases

uint32_t CHullShader::BuildPassThroughControlPointPhase() {
    if (const uint32_t result = BeginControlPointPhase(); !Succeeded(result))
        return result;
    CControlPointShader& phase = *GetInfo().controlPointPhase;
    const CShaderOutputDecl& registers = GetData().controlPointInputs;
    // Decided from the fork and join phases that exist at this moment. The new control-point phase
    // is still empty, so its length can't stand in the way.
    const bool copiesPayload = IsSingleInstance() && !NeedsControlPointHandles();
    phase.GetInfo().copiesPayload = copiesPayload;
    // Inputs and outputs are declared alike, from the hull's control-point inputs, even when no
    // copy instructions follow.
    MergeDeclarations(phase.GetData().inputs, registers);
    MergeDeclarations(phase.GetData().outputs, registers);
    phase.DeclareTemporary(0);

    CILBuilder il(phase);
    // Temporary 0 holds the number of the control point, which the copies below use as their
    // vertex index.
    il.Emit(Move, IL::Temporary(0), IL::Register(ERegisterType::ControlPointId, 0));
    // Runs not even once if the payload is copied, so the move above is then the only instruction.
    for (uint32_t reg = 0; !copiesPayload && reg <= registers.GetHighestIndex(); ++reg) {
        const uint32_t mask = registers.GetRecord(reg).componentMask;
        // The register numbers may have gaps; an empty mask means there is nothing to copy.
        if (!mask)
            continue;
        CShaderInstruction& copy =
            il.Prepare(Move, std::array{IL::Output(reg).Write(mask), IL::Input(reg)});
        // Makes the source the input of the vertex that temporary 0 names in x. Each run thus
        // copies the control point with its own number.
        copy.GetWritableSourceOperand(0).SetHasSecondRelativeIndex(true);
        copy.SetSourceSecondRelativeIndex(0, {ERegisterType::Temporary, 0, IL::Swizzle("x")});
        il.Append(copy);
    }
    return il.GetResult();
}

// Builds a pass-through phase that also writes constant factors. A triangle needs 4 of them: 3 are
// refused before anything is changed, and of 6 the last two are ignored.
uint32_t CHullShader::BuildDefaultHullShader(
    ETessellationDomain domain, std::span<const float> factors) {
    const std::span<const EShaderUsage> usages = GetFactorUsages(domain);
    const uint32_t result =
        factors.size() < usages.size() ? kInvalidRequest : BuildPassThroughControlPointPhase();
    if (!Succeeded(result))
        return result;
    EditInfo().tessellator.domain = domain;
    // The control-point phase just built is still the current one, so the factor writes belong to
    // it.
    CILBuilder il(*this);
    for (uint32_t reg = 0; reg < usages.size(); ++reg) {
        // Each factor is declared twice under the same number: as a patch constant without a known
        // usage, and as a factor output with its real one. Only the x component is used.
        DeclarePatchConstantOutput(reg, EShaderUsage::Unknown, IL::Mask("x"));
        DeclareTessellationFactorOutput(reg, usages[reg], IL::Mask("x"));
        il.Emit(Move, IL::Register(ERegisterType::PatchFactor, reg), IL::Float(factors[reg]));
    }
    return il.GetResult();
}

} // namespace Dovr3D
