// What the indirect-state memory manager tells the one whose commands point into its heaps. The
// state processor implements it, so that the manager knows neither the processor nor its cache.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CIndirectStateHeap;

enum class EStatePool : uint32_t {
    // Kernels and their scratch space.
    Instructions,
    // Binding tables and surface states. The pool has no heap where they travel in the batch.
    Surfaces,
    // Samplers, viewports, blend and depth-stencil states, push constants.
    Dynamic,
};
inline constexpr uint32_t kStatePoolCount = 3;

class IIndirectStateClient {
public:
    // Makes the heap the base that the pool's offsets count from, and enters it into the batch.
    virtual uint32_t BindIndirectStateHeap(EStatePool pool, CIndirectStateHeap& heap) = 0;
    // What stood in the pool is gone: the state that points into it must be written again.
    virtual void MarkPoolStateDirty(EStatePool pool) = 0;
    // A heap was replaced: the GPU must forget what it has read from the old one.
    virtual void RequestStateCacheFlush() = 0;
    // A heap could not be locked again: no block of any pool can be relied on.
    virtual void OnIndirectStateMemoryReset() = 0;
    // The most bytes of surface states that a binding table can reach.
    virtual uint32_t GetIndirectStatePoolLimit() const = 0;

protected:
    ~IIndirectStateClient() = default;
};

} // namespace Dovr3D
