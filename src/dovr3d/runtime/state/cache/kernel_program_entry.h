// A kernel program, compiled when the entry is made, and its copy in the instruction heap.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/kernels/programs/kernel_program.h"
#include "dovr3d/runtime/state/cache/state_cache_entry.h"

namespace Dovr3D {

class CVorn6KernelProgramCacheData final : public CPrivateStateCacheData {
public:
    // Works for the key of any stage.
    template <class Key>
    static uint32_t Create(Owner& owner, const Key& key, CVorn6KernelProgramCacheData*& out);
    // An entry that shares the other's program and has a copy of its own in the heap.
    // No caller reaches this.
    static uint32_t CreateFrom(
        const CVorn6KernelProgramCacheData& other, CVorn6KernelProgramCacheData*& out) {
        return CreateObject(out, other.owner_, *other.program_);
    }

    CVorn6KernelProgramCacheData(Owner& owner, CVorn6KernelProgram& program)
        : CPrivateStateCacheData(owner), program_(&program) {
        program.IncRefCount();
    }
    ~CVorn6KernelProgramCacheData() override { SafeRelease(program_); }
    uint32_t Initialize() const { return kSuccess; }

    uint32_t Upload() override;

    // The program is of the class that belongs to the key's stage.
    CVorn6KernelProgram& GetProgram() const { return *program_; }

private:
    CVorn6KernelProgram* program_;
};

} // namespace Dovr3D
