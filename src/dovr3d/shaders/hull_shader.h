// The shader of the hull stage, which makes an output patch of an input patch: a control-point
// phase computes its control points, fork phases and then join phases its constants.
//
// The hull shader has no instructions of its own. Whoever makes it begins a phase, and declarations
// of registers and instructions go to that phase's shader (hull_phase_shaders.h), which the hull
// shader owns. Subroutines may come in any phase and are kept apart. Resources, samplers, constants
// and interfaces are declared on the hull shader and serve all phases.
//
// The shader compiler calls Split, compiles each phase and calls FinalizeFromPhases.
//
// No caller reaches this: Direct3D 9 has no hull shaders.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/il/block_nesting.h"
#include "dovr3d/shaders/hull_phase_shaders.h"

namespace Dovr3D {

enum class ETessellationDomain : uint32_t { Quad, Triangle, Isoline };

// What the shader tells the tessellator.
struct STessellatorDeclaration {
    ETessellationDomain domain = ETessellationDomain::Quad;
    // How edges are divided: into integers, powers of two, odd or even fractions, numbered in this
    // order.
    uint32_t partitioning = 0;
    // What the tessellator makes: points, lines, or triangles of either winding, numbered in this
    // order.
    uint32_t outputTopology = 0;
};

// The record that a hull shader, its clones and its phases share.
struct SHullShaderInfo final : SShaderData {
    using CPhases = Ktl::CDynamicArray<CPatchConstantShader*, CAllocator>;

    SHullShaderInfo();
    ~SHullShaderInfo() override;
    uint32_t Initialize() override;
    uint32_t FinalizeDeclarations() override;

    // Calls `visit(phase)` for the phases in the order in which they run, until a call answers a
    // failure.
    template <class Visit>
    uint32_t ForEachPhase(Visit visit) const {
        uint32_t result = controlPointPhase ? visit(*controlPointPhase) : kSuccess;
        for (const CPhases* phases : {&forkPhases, &joinPhases}) {
            for (CPatchConstantShader* phase : *phases) {
                if (Succeeded(result))
                    result = visit(*phase);
            }
        }
        return result;
    }

    CShaderOutputDecl patchConstantOutputs{kPatchRegisterCount};
    uint32_t inputPatchSize = 0;
    uint32_t outputPatchSize = 0;
    STessellatorDeclaration tessellator;

    // The record holds one reference to each phase.
    CControlPointShader* controlPointPhase = nullptr;
    CPhases forkPhases;
    CPhases joinPhases;

    // Set where the phases wait for each other: because they say so, or because one reads what
    // another wrote.
    bool synchronizes = false;
    bool forkReadsControlPoints = false;
    bool joinReadsControlPoints = false;
    bool joinReadsPatchConstants = false;

    // ---- While the shader is made

    CHullMiniShader* currentPhase = nullptr;
    CShaderInstructionList* subroutines = nullptr;
    bool isInSubroutine = false;
    SBlockNesting subroutineNesting;
    bool subroutinesReadInstance = false;
    uint32_t maxTemporaryCount = 0;

    // ---- Known when the shader is split

    bool isSplit = false;
    bool isSingleInstance = false;
    // The instances of all fork phases or of all join phases, whichever are more.
    uint32_t maxPhaseInstances = 0;
};

class CHullShader : public CShader {
public:
    static uint32_t Create(uint32_t level, CHullShader*& out) { return CreateObject(out, level); }
    explicit CHullShader(uint32_t level) : CShader(EShaderStage::Hull, level) {}
    uint32_t Initialize() { return InitializeCommon(new SHullShaderInfo); }

    CHullShader* Clone() const override { return CloneShader(*this); }
    const SHullShaderInfo& GetInfo() const {
        return static_cast<const SHullShaderInfo&>(GetData());
    }

    // ---- The whole shader

    void SetInputPatchSize(uint32_t count) { EditInfo().inputPatchSize = count; }
    void SetOutputPatchSize(uint32_t count) { EditInfo().outputPatchSize = count; }
    void SetTessellator(const STessellatorDeclaration& declared) {
        EditInfo().tessellator = declared;
    }
    void DeclarePatchConstantOutput(uint32_t reg, EShaderUsage usage, uint32_t mask);

    // ---- Phases. A second control-point phase replaces the first.

    uint32_t BeginControlPointPhase();
    uint32_t BeginForkPhase() { return BeginPatchConstantPhase(EHullPhase::Fork); }
    uint32_t BeginJoinPhase() { return BeginPatchConstantPhase(EHullPhase::Join); }
    EHullPhase GetCurrentPhase() const;

    // ---- For the current phase, which drops what it can't have. Without a phase all is dropped.

    void DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t mask) override;
    void DeclareInputRange(uint32_t first, uint32_t last) override;
    void DeclareOutputRange(uint32_t first, uint32_t last) override;
    void DeclareOutput(
        uint32_t reg, EShaderUsage usage, uint32_t usageIndex, uint32_t mask) override;
    void DeclareTemporary(uint32_t index) override;
    void DeclareTemporaryCount(uint32_t count) override;
    void DeclareIndexedTemporaryArray(uint32_t index, uint32_t size) override;
    void SetIndexedTemporaryArrayAttribute(uint32_t index, bool isInRegisters) override;
    void DeclarePrimitiveId();
    uint32_t AppendInstruction(CShaderInstruction& instruction) override;

    // For the control-point phase.
    void DeclareTessellationFactorOutput(uint32_t reg, EShaderUsage usage, uint32_t mask);
    // For fork and join phases: how often the phase runs, and whether one thread is to run all of
    // that.
    void SetInstanceCount(uint32_t count);
    void RequestUnroll();
    void DeclareControlPointRead(uint32_t reg, EShaderUsage usage, uint32_t mask);
    void DeclareControlPointReadRange(uint32_t first, uint32_t last);
    // For join phases.
    void DeclarePatchConstantRead(uint32_t reg, EShaderUsage usage, uint32_t mask);
    void DeclarePatchConstantReadRange(uint32_t first, uint32_t last);

    // ---- Ready-made phases, once the patch sizes are set and the control points declared

    // A control-point phase that hands on every control point as it is.
    uint32_t BuildPassThroughControlPointPhase();
    // Makes a hull shader that hands on every control point as it is, and has constant tessellation
    // factors: those of the edges, then those of the inside. They are also the patch's constants.
    uint32_t BuildDefaultHullShader(ETessellationDomain domain, std::span<const float> factors);

    // ---- For the compiler

    // Whether one thread does all that a patch needs.
    bool IsSingleInstance() const;
    // Whether the input patch is too large for the payload, which then brings handles of its
    // points.
    bool NeedsControlPointHandles() const;

    // Brings the phases into the form in which each becomes a kernel. Works only once.
    uint32_t Split();
    uint32_t FinalizeFromPhases();

private:
    CHullShader(const CHullShader&) = default;
    friend CShader;

    SHullShaderInfo& EditInfo() { return static_cast<SHullShaderInfo&>(GetData()); }
    uint32_t BeginPatchConstantPhase(EHullPhase kind);
    // Null unless the current phase is a fork or join phase.
    CPatchConstantShader* FindPatchConstantPhase();
    // Both functions note that the current phase reads control points, or patch constants, and
    // answer its list of those. Null for a phase that can't read them.
    CShaderInputDecl* NoteControlPointRead();
    CShaderInputDecl* NotePatchConstantRead();
    uint32_t AppendToSubroutines(CShaderInstruction& instruction);

    uint32_t ProvideControlPointPhase();
    void CompleteDeclarations();
    uint32_t UnrollInstances();
    uint32_t ClosePrograms();
};

} // namespace Dovr3D
