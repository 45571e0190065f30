// A stage as its translator sees it: what the kernel is made for, what its shader declares, the
// labels and counters of the kernel, and the questions to which only some stages have an answer of
// their own.
//
// CStageDecomposer (decomposers/) derives it, does the stage's own work and owns the translator.
// Translators are decomposers by name, too, but share another base (channel_translator.h): they
// ask.
//
// A decomposer serves one kernel on one thread. It owns nothing that its setup points to.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/adapter_access.h"
#include "dovr3d/compiler/passes/functions/shader_decomposer.h"
#include "dovr3d/compiler/translators/flow_labels.h"
#include "dovr3d/il/opcode_table.h"
#include "dovr3d/il/operand_token.h"
#include "dovr3d/il/resource_dimension.h"
#include "dovr3d/shaders/shader.h"
#include "services/platform_descriptor.h"
#include "services/result.h"

namespace Dovr3D {

class CShaderInstruction;
class CVorn4ShaderSymbolTable;

// What every decomposer is made with.
struct SDecomposerSetup {
    CAdapterFlags adapter;
    SPlatformDescriptor descriptor;
    // How many channels one instruction serves: 8 or 16, or 4 where a kernel has a single vertex.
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
    const SDecomposerSetup& GetSetup() const { return setup_; }
    const CAdapterFlags& GetAdapterFlags() const { return setup_.adapter; }
    const SPlatformDescriptor& GetPlatformDescriptor() const { return setup_.descriptor; }
    uint32_t GetGeneration() const { return setup_.descriptor.renderCoreGeneration; }
    uint32_t GetSimdWidth() const final { return setup_.simdWidth; }
    CVorn4ShaderSymbolTable& GetSymbolTable() const { return setup_.symbols; }
    // The bytes that one vertex or one channel takes of a register. No caller reaches this.
    static constexpr uint32_t GetElementSize(EChannelLayout layout) {
        return layout == EChannelLayout::Parallel ? 16 : 4;
    }

    CShader* GetStageShader() const final { return &shader_; }
    const SShaderData& GetShaderData() const { return shader_.GetData(); }
    bool IsChannelParallel() const final { return layout_ == EChannelLayout::Parallel; }
    // Whether the function that is being translated is the main one, and its number.
    bool IsMainFunction() const { return !function_ || function_ == shader_.GetMainFunction(); }
    uint32_t GetCurrentFunctionIndex() const { return function_ ? function_->GetNumber() : 0; }

    CFlowLabels& GetLabels() { return labels_; }
    // How deep blocks lie in each other. No caller reaches this but to update it.
    uint32_t GetMaxIfDepth() const { return maxIfDepth_; }
    uint32_t GetMaxLoopDepth() const { return maxLoopDepth_; }
    void UpdateMaxIfDepth(uint32_t depth) { maxIfDepth_ = std::max(maxIfDepth_, depth); }
    void UpdateMaxLoopDepth(uint32_t depth) { maxLoopDepth_ = std::max(maxLoopDepth_, depth); }

    // How often each area of scratch memory was written. A read notes the count, so that no pass
    // takes it for a read of the same place before a write.
    enum class EScratchArea : uint32_t { IndexedTemporaries, IndexedOutputs, Spills };
    uint32_t GetScratchSerial(EScratchArea area) const {
        return scratchSerials_[static_cast<uint32_t>(area)];
    }
    void AdvanceScratchSerial(EScratchArea area) { ++scratchSerials_[static_cast<uint32_t>(area)]; }

    // ---- Declared resources. The type is Resource, WritableResource, GroupMemory or ThreadMemory.

    EResourceDimension GetResourceDimension(uint32_t reg, ERegisterType type) const;
    static constexpr auto kNoElementKind = static_cast<EResourceReturnKind>(7);
    EResourceReturnKind GetResourceElementKind(uint32_t reg, ERegisterType type) const;
    // The stride in bytes; kNoStride for a type of which the stage has no registers.
    static constexpr uint32_t kNoStride = 0x7FFFFFFF;
    uint32_t GetStructureStride(uint32_t reg, ERegisterType type) const;
    uint32_t GetGroupMemoryOffset(uint32_t reg) const;
    // Whether an index picks a resource, a sampler or a constant buffer while the shader runs.
    bool UsesIndexedBindings() const;

    // ---- Declared inputs and outputs

    virtual uint32_t GetInputCount() const { return GetShaderData().inputs.GetCount(); }
    virtual uint32_t GetHighestInputIndex() const {
        return GetShaderData().inputs.GetHighestIndex();
    }
    uint32_t GetOutputCount() const { return GetShaderData().outputs.GetCount(); }
    uint32_t GetHighestOutputIndex() const { return GetShaderData().outputs.GetHighestIndex(); }
    bool IsOutputDeclared(uint32_t reg) const { return GetShaderData().outputs.IsDeclared(reg); }
    // Whether the register lies in a range that an index may address.
    bool IsInputIndexed(uint32_t reg) const {
        return GetShaderData().inputs.GetRecord(reg).isIndexable;
    }
    bool IsOutputIndexed(uint32_t reg) const {
        return GetShaderData().outputs.GetRecord(reg).isIndexable;
    }
    // The highest of the indexed inputs.
    uint32_t GetLastIndexedInput() const {
        return GetShaderData().inputs.GetIndexableRange().highest;
    }
    // How many indexed inputs there are. No caller reaches this.
    uint32_t GetIndexedInputCount() const {
        return GetShaderData().inputs.GetIndexableRange().count;
    }

    // ---- Pixel stages: what the kernel's key says about each sampler

    virtual bool IsYuvSampler(uint32_t /*sampler*/) const { return false; }
    // 0 for BT.601, 1 for BT.709.
    virtual uint32_t GetYuvColorStandard(uint32_t /*sampler*/) const { return 0; }
    virtual bool IsChromaKeySampler(uint32_t /*sampler*/) const { return false; }
    virtual uint32_t GetChromaKeyIndex(uint32_t /*sampler*/) const { return 0; }
    // Whether the sampler's texture has a single level: a bias or a level of detail changes
    // nothing.
    virtual bool IgnoresSamplerLod(uint32_t /*sampler*/) const { return false; }

    // The one sampler whose comparison the kernel makes itself, from generation 7 on: the opcode
    // that samples with it, its comparison function (the parameter) and its filter (the mode).
    static constexpr auto kNoSpecialSampleOpcode = static_cast<EShaderOpcode>(331);
    virtual EShaderOpcode GetSpecialSampleOpcode() const { return kNoSpecialSampleOpcode; }
    virtual bool IsSpecialSampler(uint32_t /*sampler*/) const { return false; }
    virtual uint32_t GetSpecialSamplerParameter() const { return 8; }
    virtual uint32_t GetSpecialSamplerMode() const { return 6; }

    // ---- Pixel stages: inputs that an index picks, and pixels that die

    virtual bool IsIndexedInputStrided() const { return false; }
    // To be called when an instruction was made that may kill pixels.
    virtual uint32_t NotePixelKill() { return kInvalidRequest; }
    bool UsesPixelKill() const override { return false; }
    // Ends a thread without living pixels, if that was put off. To be called outside all blocks.
    virtual uint32_t FlushPendingPixelKill(CVorn4LIRInstructionList&) { return kSuccess; }

    // ---- Channel-parallel stages: where their inputs are

    // The vertices or control points that the stage reads.
    virtual uint32_t GetInputVertexCount() const { return 1; }
    virtual EInputAccessKind GetInputAccessKind() const { return EInputAccessKind::None; }
    // Whether the inputs are not part of the payload: EmitInputAttributeFetch then reads them.
    virtual bool HasInputAccessOverride() const { return false; }
    // Reads the input that the source names into the source's staging register.
    virtual uint32_t EmitInputAttributeFetch(
        const CShaderInstruction&, uint32_t /*source*/, CVorn4LIRInstructionList&) {
        return kInvalidRequest;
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
    virtual uint32_t EmitPatchConstantRead(const SPatchRead&, CVorn4LIRInstructionList&) {
        return kInvalidRequest;
    }
    // Reads from the output control points of the patch. They lie one after the other, each with an
    // even number of registers.
    virtual uint32_t EmitOutputControlPointRead(const SPatchRead&, CVorn4LIRInstructionList&) {
        return kInvalidRequest;
    }
    // Reads from the control points in the very kernel that writes them.
    virtual uint32_t EmitControlPointRecordRead(const SPatchRead&, CVorn4LIRInstructionList&) {
        return kInvalidRequest;
    }
    virtual uint32_t GetHighestOutputControlPointIndex() const { return 0; }

protected:
    // The shader is finalised and outlives the decomposer. Labels begin at 1 in the channel-serial
    // stages and at 0 in the others.
    CVorn4ShaderDecomposer(const SDecomposerSetup& setup, CShader& shader, EChannelLayout layout)
        : setup_(setup), shader_(shader), layout_(layout),
          labels_(layout == EChannelLayout::Serial ? 1 : 0) {}

    // The function that is being translated.
    const CShaderFunction* function_ = nullptr;

private:
    // Answers null for a type of which the stage has no registers.
    const CShaderResourceDecl* FindResources(ERegisterType type) const;

    const SDecomposerSetup setup_;
    CShader& shader_;
    const EChannelLayout layout_;
    CFlowLabels labels_;
    std::array<uint32_t, 3> scratchSerials_{};
    uint32_t maxIfDepth_ = 0;
    uint32_t maxLoopDepth_ = 0;
};

} // namespace Dovr3D
