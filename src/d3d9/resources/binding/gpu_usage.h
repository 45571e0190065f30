// Which resources the batch that is being written uses. Draws only note what kinds of binding they
// have used; the bound resources are marked when a binding is about to change, or when somebody
// asks.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"

namespace D3d {

class LH_D3DCONTEXT;

namespace GpuWork {
inline constexpr uint32_t kReadsTextures = 0x1;
inline constexpr uint32_t kWritesTargets = 0x2;
inline constexpr uint32_t kWritesDepth = 0x4;
inline constexpr uint32_t kReadsBuffers = 0x8;
} // namespace GpuWork

class CGpuUsage final : public Ktl::CObject<CAllocator> {
public:
    explicit CGpuUsage(LH_D3DCONTEXT& context) : context_(context) {}

    // Notes a draw or a clear; `work` has flags of GpuWork. Buffers are marked at once.
    void RecordGpuWork(uint32_t work) {
        pending_ |= work;
        if (work & GpuWork::kReadsBuffers)
            MarkBuffers();
    }

    void FlushTargetMarks();
    // Called before one of the validated textures is replaced.
    void FlushTextureMarks();
    void FlushMarks() {
        FlushTargetMarks();
        FlushTextureMarks();
    }

private:
    void MarkBuffers() const;

    LH_D3DCONTEXT& context_;
    uint32_t pending_ = 0;
};

} // namespace D3d
