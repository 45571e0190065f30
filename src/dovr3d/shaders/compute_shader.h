// The shader of the compute stage, whose threads run in groups and share memory.
//
// Direct3D 9 has no compute shaders; contexts that a performance tool watches make one of their
// own.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

// What is known of a compute shader. The shader and its clones share it.
struct SComputeShaderInfo {
    static constexpr uint32_t kMemoryBlockCount = 8192;

    bool synchronizesThreads = false; // all threads of a group wait for each other
    bool usesCounters = false;

    // The components that the shader reads of each kind of thread number.
    uint32_t threadIdMask = 0;
    uint32_t threadGroupIdMask = 0;
    uint32_t threadIdInGroupMask = 0;
    uint32_t threadIndexInGroupMask = 0;

    // Whether the size of a thread group is part of the shader, or comes with each dispatch. Only
    // one of these two flags is ever set.
    bool hasThreadGroupSize = false;
    bool isThreadGroupSizeDeferred = false;
    std::array<uint32_t, 3> threadGroupSize{};

    // Memory that a group shares, and memory of each thread. Where the blocks lie, and how many
    // bytes they take together, is known once the declarations have been checked.
    CShaderResourceDecl groupMemory{kMemoryBlockCount};
    CShaderResourceDecl threadMemory{kMemoryBlockCount};
    uint32_t groupMemorySize = 0;
    uint32_t threadMemorySize = 0;

    CShaderDecl pointers;
    CShaderDecl extraSurfaces;

    // How many blocks of group memory, among the registers below `end`, get their place only with a
    // dispatch.
    uint32_t CountBlocksPlacedAtDispatch(uint32_t end = kMemoryBlockCount) const;
};

class CComputeShader : public CShader {
public:
    static uint32_t Create(uint32_t level, CComputeShader*& out) {
        return CreateObject(out, level);
    }
    explicit CComputeShader(uint32_t level) : CShader(EShaderStage::Compute, level) {}
    uint32_t Initialize();

    CComputeShader* Clone() const override;

    const SComputeShaderInfo& GetInfo() const;
    SComputeShaderInfo& GetInfo();

    // The size of a thread group is set once: after a call of either function, further calls of
    // both have no effect.
    void SetThreadGroupSize(uint32_t x, uint32_t y, uint32_t z);
    void DeferThreadGroupSize(); // No caller reaches this.

    void DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t mask) override;
    // Sizes are in bytes.
    // No caller reaches this.
    void DeclareRawGroupMemory(uint32_t reg, uint32_t size, uint32_t alignment);
    // No caller reaches this.
    void DeclareStructuredGroupMemory(uint32_t reg, uint32_t stride, uint32_t count);
    // Declares group memory whose place is only known with each dispatch.
    void DeclareExternalGroupMemory(uint32_t reg, uint32_t alignment); // No caller reaches this.
    // No caller reaches this.
    void DeclareThreadMemory(uint32_t reg, uint32_t size, uint32_t alignment);
    void DeclarePointer(uint32_t reg);        // No caller reaches this.
    void DeclareExtraSurface(uint32_t index); // No caller reaches this.

    const CShaderResourceDecl* GetGroupMemory() const override;
    const CShaderResourceDecl* GetThreadMemory() const override;
    bool IsPointerDeclared(uint32_t reg) const override;

    void AnalyzeInstruction(const CShaderInstruction& instruction) override;

protected:
    uint32_t ValidateDeclarations() override;

private:
    struct SData;

    CComputeShader(const CComputeShader&) = default;
    friend CShader;
};

} // namespace Dovr3D
