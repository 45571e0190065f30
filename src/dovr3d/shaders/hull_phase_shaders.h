// The phases of a hull shader, each a shader with registers and instructions of its own. All else
// they find in the record of the hull shader, which owns the phases.
#pragma once

#include <cstdint>

#include "dovr3d/shaders/patch_declarations.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

struct SHullShaderInfo;

enum class EHullPhase : uint32_t { None, ControlPoint, Fork, Join };

inline bool IsPhaseInstance(SSourceToken source) {
    return source.GetType() == ERegisterType::ForkInstance ||
           source.GetType() == ERegisterType::JoinInstance;
}

class CHullMiniShader : public CShader {
public:
    // What is known of the instructions that were appended so far.
    struct SProgram {
        uint32_t length = 0;
        bool callsSubroutines = false;
        bool endsWithReturn = false;
        // Whether the program has a return besides the one at its end.
        bool returnsEarly = false;
    };

    EHullPhase GetKind() const { return kind_; }
    const SHullShaderInfo& GetHull() const { return hull_; }
    const SProgram& GetProgram() const { return program_; }

    CShader* Clone() const final { return nullptr; }
    uint32_t AppendInstruction(CShaderInstruction& instruction) final;
    // Appends the first `count` instructions of the list, each after `change(instruction)`.
    template <class Change>
    uint32_t AppendInstructions(CShaderInstructionList& list, uint32_t count, Change change) {
        uint32_t result = list.BuildIndex();
        CShaderInstruction instruction;
        for (uint32_t i = 0; Succeeded(result) && i < count && i < list.GetInstructionCount();
             ++i) {
            result = list.GetInstruction(i, instruction);
            if (Succeeded(result)) {
                change(instruction);
                result = AppendInstruction(instruction);
            }
        }
        return result;
    }
    uint32_t AppendInstructions(CShaderInstructionList& list, uint32_t count = UINT32_MAX) {
        return AppendInstructions(list, count, [](CShaderInstruction&) {});
    }
    uint32_t AppendOpcode(EShaderOpcode opcode);

protected:
    CHullMiniShader(SHullShaderInfo& hull, EHullPhase kind)
        : CShader(EShaderStage::Hull, kHighestLevel), hull_(hull), kind_(kind) {}
    uint32_t Initialize();

    SShaderData& FindSharedData() const final;

    SHullShaderInfo& hull_;
    SProgram program_;

private:
    const EHullPhase kind_;
};

struct SControlPointShaderInfo {
    // The tessellation factors that the phase writes. Each is also the patch constant with the same
    // number.
    CShaderOutputDecl tessellationFactorOutputs{kPatchRegisterCount};
    // The phase writes no control points: the kernel hands on those of its payload.
    bool copiesPayload = false;
};

class CControlPointShader final : public CHullMiniShader {
public:
    explicit CControlPointShader(SHullShaderInfo& hull)
        : CHullMiniShader(hull, EHullPhase::ControlPoint) {}
    uint32_t Initialize();

    SControlPointShaderInfo& GetInfo() { return info_; }
    const SControlPointShaderInfo& GetInfo() const { return info_; }
    uint32_t Finalize() override;

private:
    bool ValidateStageRegister(ERegisterType file, uint32_t reg, bool isIndexed) const override;

    SControlPointShaderInfo info_;
};

struct SPatchConstantShaderInfo {
    // What the phase reads of the output patch.
    CShaderInputDecl controlPointReads{kPatchRegisterCount};
    CShaderInputDecl patchConstantReads{kPatchRegisterCount};
    uint32_t instanceCount = 1;
    // The number of the phase's first instance among those of all phases of its kind.
    uint32_t firstInstance = 0;
    bool wantsUnrolling = false;
};

// A fork or a join phase.
class CPatchConstantShader final : public CHullMiniShader {
public:
    CPatchConstantShader(SHullShaderInfo& hull, EHullPhase kind) : CHullMiniShader(hull, kind) {}
    uint32_t Initialize();

    SPatchConstantShaderInfo& GetInfo() { return info_; }
    const SPatchConstantShaderInfo& GetInfo() const { return info_; }

    // Makes one program that does the work of all instances.
    bool CanBeUnrolled() const;
    uint32_t Unroll();

    // Makes a phase that does what this one and then the other does, and answers it with one
    // reference.
    bool IsMergeable() const;
    uint32_t MergeWith(const CPatchConstantShader& other, CPatchConstantShader*& out) const;

private:
    bool ValidateStageSourceRegister(
        ERegisterType file, uint32_t reg, bool isIndexed) const override;
    // Appends the instructions of the other phase, without its return.
    uint32_t Absorb(const CPatchConstantShader& source);

    SPatchConstantShaderInfo info_;
};

} // namespace Dovr3D
