#include "d3d9/state/blocks/state_sets.h"

#include <utility>

#include "d3d9/state/blocks/predefined_states.h"
#include "d3d9/state/blocks/state_block.h"
#include "platform/results.h"

namespace D3d {

CStateSets::~CStateSets() {
    for (const auto& entry : blocks_)
        delete entry.GetValue();
}

HRESULT CStateSets::StateSet(D3DDDIARG_STATESET& request) {
    switch (request.Operation) {
    case D3DHAL_STATESETBEGIN:
        recording_ = Add(request.hStateSet);
        return recording_ ? S_OK : E_OUTOFMEMORY;
    case D3DHAL_STATESETEND: {
        const CStateBlock* block = std::exchange(recording_, nullptr);
        return !block || block->IsComplete() ? S_OK : E_OUTOFMEMORY;
    }
    case D3DHAL_STATESETDELETE:
        DeleteStateSet(request.hStateSet);
        break;
    case D3DHAL_STATESETEXECUTE:
        if (const CStateBlock* block = Find(request.hStateSet))
            block->Apply();
        break;
    case D3DHAL_STATESETCAPTURE:
        if (CStateBlock* block = Find(request.hStateSet))
            block->Capture();
        break;
    case D3DHAL_STATESETCREATE:
        return CreatedStateSet(request.StateBlockType, request.hStateSet);
    }
    return S_OK;
}

CStateBlock* CStateSets::Add(HANDLE& handle) {
    DeleteStateSet(handle);
    auto* block = new CStateBlock(context_);
    const HANDLE name = handle ? handle : block;
    if (!block || !blocks_.Add(name, block)) {
        delete block;
        return nullptr;
    }
    handle = name;
    return block;
}

CStateBlock* CStateSets::Find(HANDLE handle) const {
    CStateBlock* block = nullptr;
    blocks_.Get(handle, block);
    return block;
}

void CStateSets::DeleteStateSet(HANDLE handle) {
    CStateBlock* block = nullptr;
    blocks_.Remove(handle, block);
    if (block == recording_)
        recording_ = nullptr;
    delete block;
}

HRESULT CStateSets::CreatedStateSet(D3DSTATEBLOCKTYPE type, HANDLE& handle) {
    if (type != D3DSBT_ALL && type != D3DSBT_PIXELSTATE && type != D3DSBT_VERTEXSTATE)
        return S_OK;
    HANDLE name = handle;
    CStateBlock* block = Add(name);
    if (!block)
        return E_OUTOFMEMORY;
    AddPredefinedStates(context_, type, *block);
    if (!block->IsComplete()) {
        DeleteStateSet(name);
        return E_OUTOFMEMORY;
    }
    block->Capture();
    handle = name;
    return S_OK;
}

void CStateSets::ForgetShader(HANDLE shader) {
    if (blocks_.IsEmpty())
        return;
    for (const auto& entry : blocks_)
        entry.GetValue()->ForgetShader(shader);
}

} // namespace D3d
