// Starts the compute kernel that the state processor has made ready, as a grid of thread groups.
// Only generation 7 has such a processor, and only for a context that computes or is instrumented.
//
// A dispatch goes: validate and emit the compute state, SetThreadGroupCount or
// SetIndirectArguments, BeginDispatch, GetDispatchSize, reserve, Dispatch or DispatchIndirect, give
// back what was not written.
//
// No caller reaches this: Direct3D 9 dispatches nothing.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/compiler/kernels/programs/stage_dispatch.h"

namespace Dovr3D {

class CContext;
class CPrivateResource;
class CResource;

class CPublicComputeGroupProcessor final : public Ktl::CObject<CAllocator> {
public:
    // Succeeds with null where the context has no such processor.
    static uint32_t Create(CContext& context, CPublicComputeGroupProcessor*& out);
    explicit CPublicComputeGroupProcessor(CContext& context) : context_(context) {}
    ~CPublicComputeGroupProcessor() override;
    uint32_t Initialize();

    void SetThreadGroupCount(uint32_t x, uint32_t y, uint32_t z);
    // The buffer holds the three group counts at `offset`. The caller keeps it alive.
    void SetIndirectArguments(CResource& arguments, uint32_t offset);
    void SetPredicateEnable(bool on) { isPredicated_ = on; }

    // Asks the current kernel for the threads of a group. kInvalidRequest when there is no kernel.
    uint32_t BeginDispatch();
    // The most bytes that the dispatch writes; 0 when that is more than is available.
    uint32_t GetDispatchSize(uint32_t available) const;
    // Dispatch and DispatchIndirect advance the cursor; with a null cursor they write nothing.
    uint32_t Dispatch(uint8_t*& cursor);
    uint32_t DispatchIndirect(uint8_t*& cursor);

private:
    uint32_t WriteGroups(uint8_t*& cursor, bool isIndirect, bool isPredicated);
    void Finish(uint8_t*& cursor, bool hasDispatched);
    uint32_t GetLastThreadExecutionMask() const;

    CContext& context_;
    // Holds the hardware's predicate while a dispatch uses that for its own test.
    CPrivateResource* savedPredicate_ = nullptr;
    bool isPredicated_ = false;
    std::array<uint32_t, 3> groupCounts_{};
    // The buffer of the group counts. Null while the counts are given directly.
    CResource* arguments_ = nullptr;
    uint32_t argumentsOffset_ = 0;

    SComputeDispatch kernel_;
    uint32_t channelsPerGroup_ = 0;
};

} // namespace Dovr3D
