// What the decomposers of all stages share: the walk through a function, the labels and counters of
// the kernel, and the answers that stand in the shader's declarations.
//
// A stage adds what comes before and behind the main function, and the instructions that only it
// has. It creates its translator in Initialize and hands it over to this class, which owns it.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/decomposers/flow_labels.h"
#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/translators/shader_decomposer.h"

namespace Dovr3D {

class CShaderResourceDecl;
struct SShaderData;

class CStageDecomposer : public CVorn4ShaderDecomposer {
public:
    ~CStageDecomposer() override;

    uint32_t DecomposeFunction(CShaderFunction& function, CVorn4LIRInstructionList& list) override;
    // The translator's.
    uint32_t DecomposeInstruction(uint32_t number, const CShaderInstructionList& instructions,
        CVorn4LIRInstructionList& list) override;
    uint32_t CreateSpillWrite(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) override;
    uint32_t CreateFillRead(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) override;

    CShader* GetStageShader() const final { return &shader_; }
    bool IsMainFunction() const override;
    uint32_t GetCurrentFunctionIndex() const override;

    EResourceDimension GetResourceDimension(uint32_t reg, ERegisterType type) const override;
    EResourceReturnKind GetResourceElementKind(uint32_t reg, ERegisterType type) const override;
    uint32_t GetStructureStride(uint32_t reg, ERegisterType type) const override;
    uint32_t GetGroupMemoryOffset(uint32_t reg) const override;
    bool UsesIndexedBindings() const override;

    uint32_t GetInputCount() const override;
    uint32_t GetOutputCount() const override;
    uint32_t GetHighestInputIndex() const override;
    uint32_t GetHighestOutputIndex() const override;
    bool IsOutputDeclared(uint32_t reg) const override;
    bool IsInputIndexed(uint32_t reg) const override;
    bool IsOutputIndexed(uint32_t reg) const override;
    uint32_t GetLastIndexedInput() const override;
    uint32_t GetIndexedInputCount() const override;

    uint32_t PushLoopLabels() final { return labels_.PushLoop(); }
    uint32_t PopLoopLabels() final { return labels_.PopLoop(); }
    uint32_t GetLoopStartLabel() const final { return labels_.GetTop(EStack::LoopStart); }
    uint32_t GetLoopContinueLabel() const final { return labels_.GetTop(EStack::LoopContinue); }
    uint32_t GetBreakLabel() const final { return labels_.GetTop(EStack::Break); }
    uint32_t PushBreakLabel() final { return labels_.Push(EStack::Break); }
    uint32_t PopBreakLabel() final { return labels_.Pop(EStack::Break); }
    uint32_t PushLabel() final { return labels_.Push(EStack::Conditional); }
    uint32_t PopLabel() final { return labels_.Pop(EStack::Conditional); }
    uint32_t GetLabel() const final { return labels_.GetTop(EStack::Conditional); }
    bool IsLabelStackEmpty() const final { return labels_.IsEmpty(EStack::Conditional); }
    uint32_t GetFunctionLabel(uint32_t function, uint32_t& label) final {
        return labels_.GetFunctionLabel(function, label);
    }
    uint32_t AllocateLabel(uint32_t& label) final { return labels_.Allocate(label); }

    uint32_t GetMaxIfDepth() const final { return maxIfDepth_; }
    uint32_t GetMaxLoopDepth() const final { return maxLoopDepth_; }
    void UpdateMaxIfDepth(uint32_t depth) final;
    void UpdateMaxLoopDepth(uint32_t depth) final;

    uint32_t GetScratchSerial(EScratchArea area) const final {
        return scratchSerials_[static_cast<uint32_t>(area)];
    }
    void AdvanceScratchSerial(EScratchArea area) final {
        ++scratchSerials_[static_cast<uint32_t>(area)];
    }

protected:
    // The shader is finalised and outlives the decomposer. Labels begin at 1 in the channel-serial
    // stages and at 0 in the others.
    CStageDecomposer(const SDecomposerSetup& setup, CShader& shader, EChannelLayout layout);

    // Takes over the reference. Null is fine.
    void SetTranslator(CVorn4ShaderDecomposer* translator) { translator_ = translator; }
    const SShaderData& GetShaderData() const;

    // Both leave their result in the builder, which has the form of the stage's instructions.
    virtual void EmitPrologue(const CLirBuilder& b) = 0;
    virtual void EmitEpilogue(const CLirBuilder& b) = 0;
    // Prologue, instructions and epilogue.
    virtual void DecomposeMainFunction(const CLirBuilder& b);

    CLirBuilder MakeBuilder(CVorn4LIRInstructionList& list, uint32_t& result) const;
    // Where the shader has calls.
    void EmitCallStackSetup(const CLirBuilder& b) const;
    // Behind the last message, on adapters that want register 0 as it came.
    void KeepThreadHeader(const CLirBuilder& b) const;
    // Gives every instruction what it reads and writes beside its operands. Once for each list.
    void CompleteInstructions(CVorn4LIRInstructionList& list) const;

private:
    using EStack = CFlowLabels::EStack;

    void DecomposeBody(const CLirBuilder& b);
    // Null for a type of which the stage has no registers.
    const CShaderResourceDecl* FindResources(ERegisterType type) const;

    CShader& shader_;
    const EChannelLayout layout_;
    CVorn4ShaderDecomposer* translator_ = nullptr;
    const CShaderFunction* function_ = nullptr;
    CFlowLabels labels_;
    std::array<uint32_t, 3> scratchSerials_{};
    uint32_t maxIfDepth_ = 0;
    uint32_t maxLoopDepth_ = 0;
};

} // namespace Dovr3D
