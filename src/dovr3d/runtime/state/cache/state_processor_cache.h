// What the state processor builds once and uses again: the kernel program of each shader under each
// state of the pipeline, with its copy in the instruction heap, and the stages' scratch space.
//
// The cache owns the indirect-state memory manager. It reads the processor's current record, picks
// the programs that the next draw runs, and writes what the hardware must know of them into the
// record. When to do which is the processor's business.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/kernels/programs/stage_dispatch.h"
#include "dovr3d/runtime/state/cache/kernel_program_entry.h"
#include "dovr3d/runtime/state/cache/resource_state_entry.h"
#include "dovr3d/runtime/state/cache/scratch_space_entry.h"
#include "dovr3d/runtime/state/cache/state_cache.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

class CVorn6PixelShaderKernelProgram;
class CVorn6PrivateStateProcessor;
class CVorn6VertexShaderKernelProgram;

// What the entries of the caches reach: the state processor and its memory.
class CStateProcessorCache : public Ktl::CObject<CAllocator> {
public:
    ~CStateProcessorCache() override { SafeRelease(memoryManager_); }
    uint32_t Initialize();

    CVorn6PrivateStateProcessor& GetOwner() const { return owner_; }
    CIndirectStateMemoryManager& GetMemoryManager() const { return *memoryManager_; }
    SProgramTarget GetProgramTarget() const;

protected:
    explicit CStateProcessorCache(CVorn6PrivateStateProcessor& owner) : owner_(owner) {}

    CVorn6PrivateStateProcessor& owner_;

private:
    CIndirectStateMemoryManager* memoryManager_ = nullptr;
};

template <class Key>
using CKernelProgramStateCache = CStateCache<Key, CVorn6KernelProgramCacheData>;

class CVorn6StateProcessorCache : public CStateProcessorCache {
public:
    static uint32_t Create(CVorn6PrivateStateProcessor& owner, CVorn6StateProcessorCache*& out) {
        return CreateObject(out, owner);
    }
    explicit CVorn6StateProcessorCache(CVorn6PrivateStateProcessor& owner);

    // ---- Shaders come and go. A program that cannot be compiled now is tried again at its draw.

    uint32_t OnVertexShaderCreated(CVertexShader& shader);
    uint32_t OnPixelShaderCreated(CPixelShader& shader, const SSamplerSpecialization* request);
    // Called before the shader's last reference goes.
    void OnVertexShaderDestroyed(CVertexShader& shader);
    void OnGeometryShaderDestroyed(CGeometryShader& shader);
    void OnPixelShaderDestroyed(CPixelShader& shader);
    void OnStreamOutputDestroyed(CStreamOutput& streamOutput);

    // ---- The programs of the next draw: compiled and uploaded where they are new. After a failure
    // the stage has none.

    uint32_t SelectVertexProgram();
    uint32_t SelectGeometryProgram();
    uint32_t SelectPixelProgram();

    // The stage's current program. Null while the stage has none.
    const CVorn6KernelProgram* GetProgram(EShaderStage stage) const {
        const CVorn6KernelProgramCacheData* entry = Current(stage);
        return entry ? &entry->GetProgram() : nullptr;
    }
    const CVorn6VertexShaderKernelProgram* GetVertexProgram() const;
    const CGeometryKernelProgram* GetGeometryProgram() const {
        return static_cast<const CGeometryKernelProgram*>(GetProgram(EShaderStage::Geometry));
    }
    const CVorn6PixelShaderKernelProgram* GetPixelProgram() const;
    // The offset of the stage's program in the instruction heap; 0 without one.
    uint32_t GetKernelStartAddress(EShaderStage stage) const {
        const CVorn6KernelProgramCacheData* entry = Current(stage);
        return entry ? entry->GetHeapOffset() : 0;
    }
    // In bytes.
    uint32_t GetScratchSizePerThread(EShaderStage stage) const;

    // ---- The fields of a stage's commands that come from its program, or their idle values

    uint32_t ApplyVertexProgramState();
    virtual uint32_t ApplyGeometryProgramState();
    virtual uint32_t ApplyPixelProgramState();
    // Gives the stages that draw their scratch space, for the numbers of threads that the record
    // notes.
    virtual uint32_t UpdateScratchSpace();

    // ---- The system kernel, which the hardware runs at a breakpoint. No client asks for it.

    uint32_t SelectSystemInstructionProgram(); // No caller reaches this.
    // The buffer in which the system kernel keeps the registers of the threads. `view` is null
    // while the kernel is not selected.
    uint32_t GetSystemInstructionScratchBuffer(CSurfaceState*& view); // No caller reaches this.
    // Has the resource manager keep the system kernel's buffer for the batch, and the instruction
    // heap its program.
    uint32_t MarkCurrentMemoryUsed();

    // Gives back the heap blocks of the programs that were not used lately. No caller reaches this.
    bool Trim();

protected:
    CVorn6KernelProgramCacheData*& Current(EShaderStage stage) {
        return current_[static_cast<uint32_t>(stage)];
    }
    const CVorn6KernelProgramCacheData* Current(EShaderStage stage) const {
        return current_[static_cast<uint32_t>(stage)];
    }

    // Selects the program of a stage. `lookUp` looks it up in the cache and sets the entry that it
    // is given.
    template <class LookUp>
    uint32_t Select(EShaderStage stage, LookUp lookUp) {
        CVorn6KernelProgramCacheData*& entry = Current(stage);
        if (!IsPresent(stage)) {
            entry = nullptr;
            return kSuccess;
        }
        const uint32_t result = MustDerive(stage) ? lookUp(entry) : Restore(entry);
        if (!Succeeded(result))
            entry = nullptr;
        return result;
    }
    template <class Key>
    void RemovePrograms(CKernelProgramStateCache<Key>& programs, CShader& shader) {
        const uint32_t count = programs.GetCount();
        programs.RemoveMatching([&](const Key& key) { return key.shader == &shader; });
        shader.SetCacheEntry(nullptr);
        if (programs.GetCount() != count)
            ForgetProgram(shader.GetStage());
    }
    // Has the stage's program selected anew.
    void ForgetProgram(EShaderStage stage);
    bool WritesTrace(EShaderStage stage) const;

    // The scratch space of the stage's program, for so many threads. The offset is 0 where the
    // program needs none.
    uint32_t GetScratchSpace(
        EShaderStage stage, uint32_t threadCount, uint32_t sizePerThread, uint32_t& offset);
    uint32_t GetScratchSpace(EShaderStage stage, uint32_t& offset);
    virtual void SetGeometryScratchSpace(uint32_t offset);
    // Applies the pixel settings that the generations have in common. The program may be null.
    void ApplyPixelSettings(const CVorn6PixelShaderKernelProgram* program);
    bool IsDeferred() const;

    CKernelProgramStateCache<SVorn6PixelShaderKernelProgramCacheKey> pixelPrograms_;

private:
    bool IsPresent(EShaderStage stage) const;
    bool MustDerive(EShaderStage stage) const;
    static uint32_t Restore(CPrivateStateCacheData* entry);

    CKernelProgramStateCache<SVorn6VertexShaderKernelProgramCacheKey> vertexPrograms_;
    CKernelProgramStateCache<SVorn6GeometryShaderKernelProgramCacheKey> geometryPrograms_;
    CKernelProgramStateCache<SVorn6SystemInstructionKernelProgramCacheKey> systemPrograms_;
    CStateCache<SVorn6ScratchSpaceStateCacheKey, CVorn6ScratchSpaceStateCacheData> scratchSpaces_;
    CStateCache<SResourceStateCacheKey, CResourceStateCacheData> resourceStates_;
    std::array<CVorn6KernelProgramCacheData*, kShaderStageCount> current_{};
    CVorn6KernelProgramCacheData* systemProgram_ = nullptr;
    CResourceStateCacheData* systemScratch_ = nullptr;
};

} // namespace Dovr3D
