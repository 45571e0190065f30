// What the state processor builds once and uses again: the kernel program of each shader under each
// pipeline state, with its copy in the instruction heap, and the stages' scratch space.
//
// The cache owns the indirect-state memory manager. It reads the processor's current record, picks
// the programs that the next draw runs, and writes what the hardware must know of them into the
// record's image. When to do which is the processor's business.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

class CGeometryShader;
class CIndirectStateMemoryManager;
class CPixelShader;
class CStreamOutput;
class CVertexShader;
class CVorn6PrivateStateProcessor;
struct SSamplerSpecialization;

class CStateProcessorCache : public Ktl::CObject<CAllocator> {
public:
    ~CStateProcessorCache() override;

    CVorn6PrivateStateProcessor& GetOwner() const { return owner_; }
    CIndirectStateMemoryManager& GetMemoryManager() const { return *memoryManager_; }

protected:
    explicit CStateProcessorCache(CVorn6PrivateStateProcessor& owner) : owner_(owner) {}

    CVorn6PrivateStateProcessor& owner_;
    CIndirectStateMemoryManager* memoryManager_ = nullptr;
};

class CVorn6StateProcessorCache : public CStateProcessorCache {
public:
    static uint32_t Create(CVorn6PrivateStateProcessor& owner, CVorn6StateProcessorCache*& out);

    // ---- Shaders come and go. A program that cannot be compiled now is tried again at its draw.

    uint32_t OnVertexShaderCreated(CVertexShader& shader);
    uint32_t OnPixelShaderCreated(CPixelShader& shader, const SSamplerSpecialization* request);
    // Before the shader's last reference goes.
    void OnVertexShaderDestroyed(CVertexShader& shader);
    void OnGeometryShaderDestroyed(CGeometryShader& shader);
    void OnPixelShaderDestroyed(CPixelShader& shader);
    virtual void OnStreamOutputDestroyed(CStreamOutput& streamOutput);

    // ---- The programs of the next draw: compiled and uploaded where they are new.

    uint32_t SelectVertexProgram();
    uint32_t SelectGeometryProgram();
    uint32_t SelectPixelProgram();

    // The fields of the stage's commands that come from its program, or their idle values.
    uint32_t ApplyVertexProgramState();
    virtual uint32_t ApplyGeometryProgramState();
    virtual uint32_t ApplyPixelProgramState();
    virtual uint32_t UpdateScratchSpace();
    virtual uint32_t MarkCurrentMemoryUsed();

    // Of the stage's current program; 0 without one. The offset in the instruction heap where the
    // kernel-mode driver fills in the heap's address.
    uint32_t GetKernelStartAddress(EShaderStage stage) const;
    // In bytes for each thread.
    uint32_t GetScratchSizePerThread(EShaderStage stage) const;

    // Gives back the heap blocks of the programs that were not used lately.
    bool Trim();

protected:
    using CStateProcessorCache::CStateProcessorCache;
};

} // namespace Dovr3D
