// The base of all who turn a shader's instructions into low-level ones.
//
// Two kinds of classes derive it. A *stage decomposer* (decomposers/) knows one stage: where its
// inputs come from, how its thread ends, which labels are open. It owns a *translator*, which knows
// the arithmetic, and hands it every instruction that is not the stage's own. The translator asks
// back for all that depends on the stage.
//
// Those questions are declared here. A translator passes each of them to its owner, without a line
// of its own; a stage answers those that concern it, and the others get a neutral answer.
//
// A decomposer serves one kernel on one thread. It owns nothing that its setup points to.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/adapter_access.h"
#include "dovr3d/compiler/passes/functions/shader_decomposer.h"
#include "dovr3d/il/opcode_table.h"
#include "dovr3d/il/operand_token.h"
#include "dovr3d/il/resource_dimension.h"
#include "services/platform_descriptor.h"
#include "services/result.h"

namespace Dovr3D {

class CShaderInstruction;
class CShaderInstructionList;
class CVorn4ShaderSymbolTable;

// What every decomposer is made with.
struct SDecomposerSetup {
    CAdapterFlags adapter;
    SPlatformDescriptor descriptor;
    // Of one instruction: 8 or 16 channels, or 4 where a kernel serves a single vertex.
    uint32_t simdWidth;
    CVorn4ShaderSymbolTable& symbols;
};

// Whether a register holds whole vectors, or one component of many channels.
enum class EChannelLayout : uint32_t { Parallel, Serial };

// How the inputs of a channel-parallel kernel lie in its registers.
enum class EInputAccessKind : uint32_t {
    Single = 0,       // one object a thread
    DualObject = 1,   // two objects side by side
    DualInstance = 2, // two instances share one object's inputs, two of which fill a register
    None = 3,
};

class CVorn4ShaderDecomposer : public Ktl::CObject<CAllocator>, public IShaderDecomposer {
public:
    // Called once by whoever creates a decomposer.
    virtual uint32_t Initialize() { return kSuccess; }

    const SDecomposerSetup& GetSetup() const { return setup_; }
    const CAdapterFlags& GetAdapterFlags() const { return setup_.adapter; }
    const SPlatformDescriptor& GetPlatformDescriptor() const { return setup_.descriptor; }
    uint32_t GetGeneration() const { return setup_.descriptor.renderCoreGeneration; }
    uint32_t GetSimdWidth() const final { return setup_.simdWidth; }
    CVorn4ShaderSymbolTable& GetSymbolTable() const { return setup_.symbols; }
    // The bytes that one vertex or one channel takes of a register.
    static constexpr uint32_t GetElementSize(EChannelLayout layout) {
        return layout == EChannelLayout::Parallel ? 16 : 4;
    }

    // ---- Translating. The list takes the low-level instructions.

    virtual uint32_t DecomposeInstruction(
        uint32_t /*number*/, const CShaderInstructionList&, CVorn4LIRInstructionList&) {
        return kSuccess;
    }
    uint32_t DecomposeFunction(CShaderFunction&, CVorn4LIRInstructionList&) override {
        return kSuccess;
    }
    uint32_t DecomposeDefaultKernel(CVorn4LIRInstructionList&) override { return kSuccess; }
    // The flow control without a condition: else, the ends of blocks, loops, breaks and calls.
    virtual uint32_t TranslateFlowControl(const CShaderInstruction&, CVorn4LIRInstructionList&) {
        return kInvalidRequest;
    }
    // Finds the channel that stands for all, where UsesIndexedBindings. No caller reaches this.
    virtual uint32_t EmitActiveChannelSetup(CVorn4LIRInstructionList&) { return kSuccess; }

    // Around a conversion whose opcode names a rounding mode; 2 for any other.
    uint32_t SetRoundingMode(const CShaderInstruction& instruction, CVorn4LIRInstructionList& list);
    uint32_t RestoreRoundingMode(CVorn4LIRInstructionList& list);

    // The first and the last of an instrumented kernel. The layout is that of the symbol table.
    uint32_t EmitKernelTraceStart(
        CVorn4LIRInstructionList& list, EChannelLayout layout, bool usesLastRegisters = false);
    uint32_t EmitKernelTraceEnd(CVorn4LIRInstructionList& list, EChannelLayout layout);

    // Translators make these; stages pass the calls on to theirs.
    uint32_t CreateSpillWrite(CVorn4LIRBasicBlock&, const CVorn4LIRBasicBlock::CPosition&,
        const SScratchAccess&) override {
        return kInvalidRequest;
    }
    uint32_t CreateFillRead(CVorn4LIRBasicBlock&, const CVorn4LIRBasicBlock::CPosition&,
        const SScratchAccess&) override {
        return kInvalidRequest;
    }

    // ---- The stage and its shader

    CShader* GetStageShader() const override { return owner_ ? owner_->GetStageShader() : nullptr; }
    bool IsChannelParallel() const override { return owner_ && owner_->IsChannelParallel(); }
    // Of the function being translated.
    virtual bool IsMainFunction() const { return !owner_ || owner_->IsMainFunction(); }
    virtual uint32_t GetCurrentFunctionIndex() const {
        return owner_ ? owner_->GetCurrentFunctionIndex() : 0;
    }

    // ---- What the key of a pixel kernel says about each sampler

    virtual bool IsYuvSampler(uint32_t sampler) const {
        return owner_ && owner_->IsYuvSampler(sampler);
    }
    // 0 for BT.601, 1 for BT.709.
    virtual uint32_t GetYuvColorStandard(uint32_t sampler) const {
        return owner_ ? owner_->GetYuvColorStandard(sampler) : 0;
    }
    virtual bool IsChromaKeySampler(uint32_t sampler) const {
        return owner_ && owner_->IsChromaKeySampler(sampler);
    }
    virtual uint32_t GetChromaKeyIndex(uint32_t sampler) const {
        return owner_ ? owner_->GetChromaKeyIndex(sampler) : 0;
    }
    // Its texture has one level: a bias or a level of detail changes nothing.
    virtual bool IgnoresSamplerLod(uint32_t sampler) const {
        return owner_ && owner_->IgnoresSamplerLod(sampler);
    }

    // The one sampler whose comparison the kernel makes itself, from generation 7 on: the opcode
    // that samples with it, its comparison function (the parameter) and its filter (the mode).
    static constexpr auto kNoSpecialSampleOpcode = static_cast<EShaderOpcode>(331);
    virtual EShaderOpcode GetSpecialSampleOpcode() const {
        return owner_ ? owner_->GetSpecialSampleOpcode() : kNoSpecialSampleOpcode;
    }
    virtual bool IsSpecialSampler(uint32_t sampler) const {
        return owner_ && owner_->IsSpecialSampler(sampler);
    }
    virtual uint32_t GetSpecialSamplerParameter() const {
        return owner_ ? owner_->GetSpecialSamplerParameter() : 8;
    }
    virtual uint32_t GetSpecialSamplerMode() const {
        return owner_ ? owner_->GetSpecialSamplerMode() : 6;
    }

    // ---- Declared resources. The type is Resource, WritableResource, GroupMemory or ThreadMemory.

    virtual EResourceDimension GetResourceDimension(
        uint32_t reg, ERegisterType type = ERegisterType::Resource) const {
        return owner_ ? owner_->GetResourceDimension(reg, type) : EResourceDimension::None;
    }
    static constexpr auto kNoElementKind = static_cast<EResourceReturnKind>(7);
    virtual EResourceReturnKind GetResourceElementKind(
        uint32_t reg, ERegisterType type = ERegisterType::Resource) const {
        return owner_ ? owner_->GetResourceElementKind(reg, type) : kNoElementKind;
    }
    // In bytes. kNoStride for a type of which the stage has no registers.
    static constexpr uint32_t kNoStride = 0x7FFFFFFF;
    virtual uint32_t GetStructureStride(uint32_t reg, ERegisterType type) const {
        return owner_ ? owner_->GetStructureStride(reg, type) : kNoStride;
    }
    virtual uint32_t GetGroupMemoryOffset(uint32_t reg) const {
        return owner_ ? owner_->GetGroupMemoryOffset(reg) : 0;
    }
    // An index picks a resource, a sampler or a constant buffer while the shader runs.
    virtual bool UsesIndexedBindings() const { return owner_ && owner_->UsesIndexedBindings(); }

    // ---- Declared inputs and outputs

    virtual uint32_t GetInputCount() const { return owner_ ? owner_->GetInputCount() : 0; }
    virtual uint32_t GetOutputCount() const { return owner_ ? owner_->GetOutputCount() : 0; }
    virtual uint32_t GetHighestInputIndex() const {
        return owner_ ? owner_->GetHighestInputIndex() : 0;
    }
    virtual uint32_t GetHighestOutputIndex() const {
        return owner_ ? owner_->GetHighestOutputIndex() : 0;
    }
    virtual bool IsOutputDeclared(uint32_t reg) const {
        return owner_ && owner_->IsOutputDeclared(reg);
    }
    // It lies in a range that an index may address.
    virtual bool IsInputIndexed(uint32_t reg) const {
        return owner_ && owner_->IsInputIndexed(reg);
    }
    virtual bool IsOutputIndexed(uint32_t reg) const {
        return owner_ && owner_->IsOutputIndexed(reg);
    }
    // The highest of those inputs, and how many there are.
    virtual uint32_t GetLastIndexedInput() const {
        return owner_ ? owner_->GetLastIndexedInput() : 0;
    }
    virtual uint32_t GetIndexedInputCount() const {
        return owner_ ? owner_->GetIndexedInputCount() : 0;
    }
    virtual bool IsIndexedInputStrided() const { return owner_ && owner_->IsIndexedInputStrided(); }

    // The vertices or control points that the stage reads.
    virtual uint32_t GetInputVertexCount() const {
        return owner_ ? owner_->GetInputVertexCount() : 1;
    }
    virtual EInputAccessKind GetInputAccessKind() const {
        return owner_ ? owner_->GetInputAccessKind() : EInputAccessKind::None;
    }
    // The inputs are not part of the payload: EmitInputAttributeFetch reads them.
    virtual bool HasInputAccessOverride() const {
        return owner_ && owner_->HasInputAccessOverride();
    }
    // Reads that source into its staging register. The flags are those of the instructions made.
    virtual uint32_t EmitInputAttributeFetch(uint32_t flags, const CShaderInstruction& instruction,
        uint32_t source, CVorn4LIRInstructionList& list) {
        return owner_ ? owner_->EmitInputAttributeFetch(flags, instruction, source, list)
                      : kInvalidRequest;
    }

    // ---- What a hull shader reads of its patch's own entry. Registers count from 0 within their
    // file; where the read is relative, the staging register of `source` holds what is to be added.

    struct SPatchRead {
        uint32_t reg = 0;
        bool isRelative = false;
        uint32_t source = 0;
        // The source whose staging registers, as many as a value has, take the answer.
        uint32_t result = 0;
    };
    virtual uint32_t EmitPatchConstantRead(const SPatchRead& read, CVorn4LIRInstructionList& list) {
        return owner_ ? owner_->EmitPatchConstantRead(read, list) : kInvalidRequest;
    }
    // Of the output control points, one after the other, each with an even number of registers.
    virtual uint32_t EmitOutputControlPointRead(
        const SPatchRead& read, CVorn4LIRInstructionList& list) {
        return owner_ ? owner_->EmitOutputControlPointRead(read, list) : kInvalidRequest;
    }
    // The same in the kernel that writes them.
    virtual uint32_t EmitControlPointRecordRead(
        const SPatchRead& read, CVorn4LIRInstructionList& list) {
        return owner_ ? owner_->EmitControlPointRecordRead(read, list) : kInvalidRequest;
    }
    virtual uint32_t GetHighestOutputControlPointIndex() const {
        return owner_ ? owner_->GetHighestOutputControlPointIndex() : 0;
    }

    // ---- Labels. Pushing takes new ones; popping an empty stack answers 2, reading one 0.

    // Of a loop: where it starts, where it continues and where a break leads.
    virtual uint32_t PushLoopLabels() {
        return owner_ ? owner_->PushLoopLabels() : kInvalidRequest;
    }
    virtual uint32_t PopLoopLabels() { return owner_ ? owner_->PopLoopLabels() : kInvalidRequest; }
    virtual uint32_t GetLoopStartLabel() const { return owner_ ? owner_->GetLoopStartLabel() : 0; }
    virtual uint32_t GetLoopContinueLabel() const {
        return owner_ ? owner_->GetLoopContinueLabel() : 0;
    }
    virtual uint32_t GetBreakLabel() const { return owner_ ? owner_->GetBreakLabel() : 0; }
    // Of a switch, which has the last of these alone.
    virtual uint32_t PushBreakLabel() {
        return owner_ ? owner_->PushBreakLabel() : kInvalidRequest;
    }
    virtual uint32_t PopBreakLabel() { return owner_ ? owner_->PopBreakLabel() : kInvalidRequest; }
    // Of a conditional block.
    virtual uint32_t PushLabel() { return owner_ ? owner_->PushLabel() : kInvalidRequest; }
    virtual uint32_t PopLabel() { return owner_ ? owner_->PopLabel() : kInvalidRequest; }
    virtual uint32_t GetLabel() const { return owner_ ? owner_->GetLabel() : 0; }
    virtual bool IsLabelStackEmpty() const { return owner_ && owner_->IsLabelStackEmpty(); }
    // The same one whenever a function is asked for.
    virtual uint32_t GetFunctionLabel(uint32_t function, uint32_t& label) {
        return owner_ ? owner_->GetFunctionLabel(function, label) : kInvalidRequest;
    }
    // One that lies on no stack.
    virtual uint32_t AllocateLabel(uint32_t& label) {
        return owner_ ? owner_->AllocateLabel(label) : kInvalidRequest;
    }
    // How deep blocks lie in each other. No caller reaches this but to update it.
    virtual uint32_t GetMaxIfDepth() const { return owner_ ? owner_->GetMaxIfDepth() : 0; }
    virtual uint32_t GetMaxLoopDepth() const { return owner_ ? owner_->GetMaxLoopDepth() : 0; }
    virtual void UpdateMaxIfDepth(uint32_t depth) {
        if (owner_)
            owner_->UpdateMaxIfDepth(depth);
    }
    virtual void UpdateMaxLoopDepth(uint32_t depth) {
        if (owner_)
            owner_->UpdateMaxLoopDepth(depth);
    }

    // ---- How often each area of scratch memory was written. A read notes the count, so that no
    // pass takes it for a read of the same place before a write.

    enum class EScratchArea : uint32_t { IndexedTemporaries, IndexedOutputs, Spills };
    virtual uint32_t GetScratchSerial(EScratchArea area) const {
        return owner_ ? owner_->GetScratchSerial(area) : 0;
    }
    virtual void AdvanceScratchSerial(EScratchArea area) {
        if (owner_)
            owner_->AdvanceScratchSerial(area);
    }

    // ---- Pixels that die

    // An instruction was made that may kill pixels.
    virtual uint32_t NotePixelKill() { return owner_ ? owner_->NotePixelKill() : kInvalidRequest; }
    bool UsesPixelKill() const override { return owner_ && owner_->UsesPixelKill(); }
    // Outside all blocks: ends a thread without living pixels, if that was waited for.
    virtual uint32_t FlushPendingPixelKill(CVorn4LIRInstructionList& list) {
        return owner_ ? owner_->FlushPendingPixelKill(list) : kSuccess;
    }

protected:
    // The owner is the stage decomposer of a translator, which outlives it. Stages have none.
    explicit CVorn4ShaderDecomposer(
        const SDecomposerSetup& setup, CVorn4ShaderDecomposer* owner = nullptr)
        : setup_(setup), owner_(owner) {}

    CVorn4ShaderDecomposer* GetOwner() const { return owner_; }

private:
    const SDecomposerSetup setup_;
    CVorn4ShaderDecomposer* const owner_;
};

} // namespace Dovr3D
