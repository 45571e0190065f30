// A shader in the language between the front end and the compiler.
//
// Whoever makes a shader creates the object of its stage, declares its registers, appends its
// instructions, calls PrepareDeclarations and hands it to the state processor. The compiler then
// analyses, checks and finalises it: nobody else calls Revalidate or Finalize, for a shader that is
// already finalised is not compiled.
//
// A shader holds one reference to its record (shader_data.h), which its clones share. It owns
// nothing else; cache entry and precompiled kernel belong to those who set them.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/shaders/shader_data.h"

namespace Dovr3D {

enum class EShaderStage : uint32_t {
    Vertex,
    Geometry,
    Pixel,
    Hull,
    Domain,
    Compute,
};

// The kernel of a shader that was compiled before the driver was built. Arrays of three have an
// entry for each width: 32, 16 and 8 channels, in this order.
struct SPrecompiledKernel {
    const void* code = nullptr;
    uint32_t codeSize = 0; // in bytes
    uint32_t bindingTableEntryCount = 0;
    uint8_t barycentricModes[6]{};
    uint8_t hasWidth[3]{};
    uint32_t kernelSizes[3]{};
    uint32_t startRegisters[3]{};
};

class CShader : public Ktl::CObject<CAllocator> {
public:
    // Levels count from 0; each allows more opcodes and registers.
    static constexpr uint32_t kHighestLevel = 3;

    ~CShader() override { SafeRelease(data_); }

    EShaderStage GetStage() const { return stage_; }
    uint32_t GetLevel() const { return level_; }

    // What belongs to this shader alone.
    SShaderData& GetData() { return *data_; }
    const SShaderData& GetData() const { return *data_; }
    // What the phases of a hull shader have in common: resources, samplers, constants, interfaces.
    // For every other shader this is the record that GetData answers.
    SShaderData& GetSharedData() { return FindSharedData(); }
    const SShaderData& GetSharedData() const { return FindSharedData(); }

    // Answers a shader that shares this one's record. Null once the record is finalised, and when
    // memory ran out.
    virtual CShader* Clone() const = 0;

    // ---- Declarations. What a list has no room for is not declared.

    virtual void DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t mask);
    // Declares a range of registers from which an index may pick.
    virtual void DeclareInputRange(uint32_t first, uint32_t last);
    virtual void DeclareOutputRange(uint32_t first, uint32_t last);
    virtual void DeclareOutput(
        uint32_t reg, EShaderUsage usage, uint32_t usageIndex, uint32_t mask);
    virtual void DeclareTemporary(uint32_t index);
    // Declares the temporaries from 0 to count - 1.
    virtual void DeclareTemporaryCount(uint32_t count);
    virtual void DeclareIndexedTemporaryArray(uint32_t index, uint32_t size);
    // Whether the compiler keeps the array in registers.
    virtual void SetIndexedTemporaryArrayAttribute(uint32_t index, bool isInRegisters);
    void UndeclareIndexedTemporaryArray(uint32_t index);

    void DeclareDirectConstant(uint32_t index);
    void DeclareConstantBuffer(uint32_t index);
    void DeclareSampler(uint32_t index);
    void DeclareResource(
        uint32_t index, EResourceDimension dimension, EResourceReturnKind returnKind);
    void DeclareWritableResource(uint32_t index, EResourceDimension dimension,
        EResourceReturnKind returnKind, bool declarationFlag);
    // No caller reaches this.
    void DeclareWritableRawResource(uint32_t index, bool declarationFlag);
    // No caller reaches this.
    void DeclareWritableStructuredResource(uint32_t index, uint32_t stride, bool declarationFlag);
    // Only the first trace buffer that is declared counts. The stride is a multiple of 4.
    void DeclareTraceBuffer(uint32_t index, uint32_t stride);
    // Declares one register of a hull shader's control points.
    void DeclareControlPointInput(uint32_t reg, EShaderUsage usage, uint32_t mask);

    // ---- Register files of single stages

    // Says whether the shader picks the vertex of an input by an index.
    virtual void SetRelativeInputIndexing(bool) {}
    virtual bool HasRelativeInputIndexing() const { return false; }
    // Memory that a thread group shares and memory of each thread. Null in stages without.
    virtual const CShaderResourceDecl* GetGroupMemory() const { return nullptr; }
    virtual const CShaderResourceDecl* GetThreadMemory() const { return nullptr; }
    virtual bool IsPointerDeclared(uint32_t) const { return false; }

    // ---- Instructions

    virtual uint32_t AppendInstruction(CShaderInstruction& instruction);
    // Appends instructions that the caller holds in their encoded form.
    uint32_t AppendTokens(std::span<const uint8_t> tokens); // No caller reaches this.
    bool IsEmpty() const { return data_->instructions->IsEmpty(); }
    // GetInstructionCount and GetInstruction only know the instructions that the list has indexed.
    uint32_t GetInstructionCount() const { return data_->instructions->GetInstructionCount(); }
    uint32_t GetInstruction(uint32_t number, CShaderInstruction& out) const {
        return data_->instructions->GetInstruction(number, out);
    }
    // Takes over the caller's reference to the new list and gives back the one to the old list.
    void SetInstructions(CShaderInstructionList& instructions); // No caller reaches this.

    // ---- Functions, into which the compiler cuts the instructions

    // Indexes the function's instructions and puts it where its kind belongs.
    uint32_t AddFunction(CShaderFunction* function);
    // Null until the compiler has added the main function.
    CShaderFunction* GetMainFunction() const { return data_->functions.GetFunction(0); }
    // Creates the function of an interface body and those of its copies. On failure none is left.
    uint32_t CollectBodyFunctions(
        uint32_t body, std::span<CShaderFunction*> functions, uint32_t& count) const;
    // Where a call through an interface finds its function in the table of all such calls of the
    // shader.
    bool GetCallSiteSlot(uint32_t interfaceNumber, uint32_t callSite, uint32_t& slot) const;

    // ---- From the last instruction to the kernel

    // Called by whoever made the shader, after the last instruction.
    uint32_t PrepareDeclarations() { return kSuccess; }
    // Analyses and checks all instructions and the declarations.
    virtual uint32_t Revalidate();
    // Called once, when the instructions will not change any more.
    virtual uint32_t Finalize();
    bool IsFinalized() const { return data_->isFinalized; }

    // Notes what the instruction says about the shader. Takes any instruction that decodes, before
    // it is known to be valid.
    virtual void AnalyzeInstruction(const CShaderInstruction& instruction);
    // Whether the shader's level allows the instruction and everything it names is declared.
    uint32_t ValidateInstruction(const CShaderInstruction& instruction) const;

    // ---- What others keep with the shader

    // The state-processor cache's entry. A clone begins without: the entry dies with the shader
    // that it was made for.
    void SetCacheEntry(void* entry) { cacheEntry_ = entry; }
    void* GetCacheEntry() const { return cacheEntry_; }
    // 1 when the kernel is to write a trace.
    void SetKernelTraceMode(uint32_t mode) { kernelTraceMode_ = mode; } // No caller reaches this.
    uint32_t GetKernelTraceMode() const { return kernelTraceMode_; }
    // Computes the hash of the encoded instructions.
    uint32_t ComputeHash(); // No caller reaches this.
    uint64_t GetHash() const { return hash_; }
    // Set for a vertex shader that is created on another thread than the device's.
    void SetBuiltAsynchronously(bool on) { isBuiltAsynchronously_ = on; }
    bool IsBuiltAsynchronously() const { return isBuiltAsynchronously_; }
    // The code must outlive the shader and its clones. No caller reaches this.
    void SetPrecompiledKernel(const SPrecompiledKernel& kernel) { precompiledKernel_ = kernel; }
    // Null when the shader is to be compiled.
    const SPrecompiledKernel* GetPrecompiledKernel() const {
        return precompiledKernel_.code ? &precompiledKernel_ : nullptr;
    }

protected:
    CShader(EShaderStage stage, uint32_t level) : stage_(stage), level_(level) {}
    // Makes a clone, which shares the record.
    CShader(const CShader& other);
    bool IsClone() const { return isClone_; }

    // Takes the record that the stage made, null when there was no memory for it.
    uint32_t InitializeCommon(SShaderData* data);

    virtual SShaderData& FindSharedData() const { return *data_; }
    virtual uint32_t ValidateDeclarations() { return kSuccess; }
    // Whether a source may name a register of a patch. These two functions check the types
    // PatchConstant and OutputControlPoint for sources, and PatchFactor everywhere.
    virtual bool ValidateStageSourceRegister(ERegisterType, uint32_t, bool /*isIndexed*/) const {
        return false;
    }
    virtual bool ValidateStageRegister(ERegisterType, uint32_t, bool /*isIndexed*/) const {
        return false;
    }

    // The dimension of the texture that a sampling instruction reads.
    EResourceDimension GetSampledDimension(const CShaderInstruction& instruction) const;

    // What the Clone of each stage answers.
    template <class Shader>
    static Shader* CloneShader(const Shader& source) {
        return source.IsFinalized() ? nullptr : CopyShader(source);
    }
    // Null when memory ran out.
    template <class Shader>
    static Shader* CopyShader(const Shader& source) {
        auto* copy = new Shader(source);
        if (copy)
            copy->IncRefCount();
        return copy;
    }

private:
    struct SRegisterUse;

    void NoteSample(const CShaderInstruction& instruction);
    bool IsRegisterAllowed(const SRegisterUse& use) const;

    EShaderStage stage_;
    uint32_t level_;
    SShaderData* data_ = nullptr;
    void* cacheEntry_ = nullptr;
    uint64_t hash_ = 0;
    uint32_t kernelTraceMode_ = 0;
    bool isBuiltAsynchronously_ = false;
    SPrecompiledKernel precompiledKernel_;
    bool isClone_ = false;
};

} // namespace Dovr3D
