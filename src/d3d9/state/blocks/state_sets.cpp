#include "d3d9/state/blocks/state_sets.h"

#include "d3d9/state/blocks/predefined_states.h"
#include "d3d9/state/blocks/state_block.h"

namespace D3d {

CStateSets::~CStateSets() {
    for (const auto& entry : blocks_)
        delete entry.GetValue();
}

void CStateSets::StateSet(const D3DDDIARG_STATESET& request) {
    switch (request.Operation) {
    case D3DHAL_STATESETBEGIN:
        recording_ = Add(request.hStateSet);
        break;
    case D3DHAL_STATESETEND:
        recording_ = nullptr;
        break;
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
        CreatedStateSet(request.StateBlockType, request.hStateSet);
        break;
    }
}

CStateBlock* CStateSets::Add(HANDLE handle) {
    DeleteStateSet(handle);
    auto* block = new CStateBlock(context_);
    if (block && blocks_.Add(handle, block))
        return block;
    delete block;
    return nullptr;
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

void CStateSets::CreatedStateSet(D3DSTATEBLOCKTYPE type, HANDLE handle) {
    if (type != D3DSBT_ALL && type != D3DSBT_PIXELSTATE && type != D3DSBT_VERTEXSTATE)
        return;
    if (CStateBlock* block = Add(handle)) {
        AddPredefinedStates(context_, type, *block);
        block->Capture();
    }
}

void CStateSets::ForgetShader(HANDLE shader) {
    if (blocks_.IsEmpty())
        return;
    for (const auto& entry : blocks_)
        entry.GetValue()->ForgetShader(shader);
}

} // namespace D3d
