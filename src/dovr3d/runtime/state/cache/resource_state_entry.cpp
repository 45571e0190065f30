#include "dovr3d/runtime/state/cache/resource_state_entry.h"

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/zeroed_buffer.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {

CResourceStateCacheData::~CResourceStateCacheData() {
    if (view_)
        owner_.GetOwner().DestroySurfaceState(view_);
}

uint32_t CResourceStateCacheData::Initialize() {
    if (size_ == 0)
        return kSuccess;
    CVorn6PrivateStateProcessor& processor = owner_.GetOwner();
    CPrivateResource* buffer = nullptr;
    CConstantBufferState* view = nullptr;
    uint32_t result = CreateZeroedBuffer(processor.GetContext().GetOwner(),
        EPrivateBufferKind::State, size_, ResourceUsage::kConstantBuffer, buffer);
    if (Succeeded(result)) {
        result = CConstantBufferState::Create(
            0, size_ / CConstantBufferState::kConstantSize, buffer, view);
    }
    if (Succeeded(result)) {
        view_ = processor.CreateSurfaceState(*view);
        result = view_ ? kSuccess : kOutOfMemory;
    }
    SafeRelease(view);
    SafeRelease(buffer);
    return result;
}

} // namespace Dovr3D
