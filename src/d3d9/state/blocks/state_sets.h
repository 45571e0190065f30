// The state blocks of a device, found by their handles.
#pragma once

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "platform/d3dddi_state.h"

namespace D3d {

class CStateBlock;
class LH_D3DCONTEXT;

// Owns the blocks. The runtime chooses their handles, or leaves that to the driver. A handle
// without a block does nothing.
class CStateSets : public Ktl::CObject<CAllocator> {
public:
    explicit CStateSets(LH_D3DCONTEXT& context) : context_(context) {}
    ~CStateSets() override;

    // Fails only when a block could not be made, or when memory ran out for some of its states.
    HRESULT StateSet(D3DDDIARG_STATESET& request);
    // The block that is being recorded, or null. While there is one, render and texture-stage
    // states go into it and not to the pipeline.
    CStateBlock* GetRecordingBlock() const { return recording_; }
    // Called when the shader is about to go.
    void ForgetShader(HANDLE shader);

private:
    static constexpr uint32_t kTableSize = 193;

    // Adds a block, in place of one that has the handle already; a null handle becomes the block's
    // own. Null when memory ran out.
    CStateBlock* Add(HANDLE& handle);
    CStateBlock* Find(HANDLE handle) const;
    void DeleteStateSet(HANDLE handle);
    HRESULT CreatedStateSet(D3DSTATEBLOCKTYPE type, HANDLE& handle);

    LH_D3DCONTEXT& context_;
    Ktl::CHashTable<HANDLE, CStateBlock*, CAllocator> blocks_{kTableSize};
    CStateBlock* recording_ = nullptr;
};

} // namespace D3d
