// The state blocks of a device, by the handles that the runtime has chosen for them.
#pragma once

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "platform/d3dddi_state.h"

namespace D3d {

class CStateBlock;
class LH_D3DCONTEXT;

// Owns the blocks. The runtime learns of no failure: a handle without a block does nothing.
class CStateSets : public Ktl::CObject<CAllocator> {
public:
    explicit CStateSets(LH_D3DCONTEXT& context) : context_(context) {}
    ~CStateSets() override;

    void StateSet(const D3DDDIARG_STATESET& request);
    // While there is one, render and texture-stage states go into it and not to the pipeline.
    CStateBlock* GetRecordingBlock() const { return recording_; }
    // The shader is about to go.
    void ForgetShader(HANDLE shader);

private:
    static constexpr uint32_t kTableSize = 193;

    // In place of one that has the handle already. Null when memory ran out.
    CStateBlock* Add(HANDLE handle);
    CStateBlock* Find(HANDLE handle) const;
    void DeleteStateSet(HANDLE handle);
    void CreatedStateSet(D3DSTATEBLOCKTYPE type, HANDLE handle);

    LH_D3DCONTEXT& context_;
    Ktl::CHashTable<HANDLE, CStateBlock*, CAllocator> blocks_{kTableSize};
    CStateBlock* recording_ = nullptr;
};

} // namespace D3d
