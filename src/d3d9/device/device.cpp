#include "d3d9/device/device.h"

#include <cpuid.h>

#include "containers/release.h"
#include "d3d9/device/adapter/adapter.h"
#include "d3d9/device/context/device_context.h"
#include "d3d9/resources/blit/blit_context.h"
#include "d3d9/resources/resource_cache.h"
#include "platform/results.h"

namespace D3d {
namespace {

constexpr uint32_t kRenderNode = 0;

// The levels are 1 to 4, for ever wider vector instructions.
uint32_t ReadCpuFeatureLevel() {
    unsigned eax = 0, ebx = 0, ecx = 0, edx = 0;
    __get_cpuid(1, &eax, &ebx, &ecx, &edx);
    return ecx & bit_PCLMUL ? 4 : edx & bit_SSE2 ? 3 : edx & bit_SSE ? 2 : edx & bit_MMX ? 1 : 0;
}

} // namespace

void* LH_D3DDEVICE::operator new(size_t size) noexcept {
    return AllocateMemory(0, size);
}

void LH_D3DDEVICE::operator delete(void* device) noexcept {
    FreeMemory(device);
}

LH_D3DDEVICE::LH_D3DDEVICE(LH_D3DADAPTER& adapter, const D3DDDIARG_CREATEDEVICE& arguments)
    : CRuntimeCallbacks(adapter.GetRuntimeHandle(), arguments.hDevice, *arguments.pCallbacks),
      adapter_(adapter), interface_(arguments.Interface), cpuFeatureLevel_(ReadCpuFeatureLevel()) {}

HRESULT LH_D3DDEVICE::Create(
    LH_D3DADAPTER& adapter, const D3DDDIARG_CREATEDEVICE& arguments, LH_D3DDEVICE*& device) {
    device = new LH_D3DDEVICE(adapter, arguments);
    if (!device)
        return E_OUTOFMEMORY;
    if (device->Initialize())
        return S_OK;
    Destroy(*std::exchange(device, nullptr));
    return E_FAIL;
}

bool LH_D3DDEVICE::Initialize() {
    uint32_t index = 0;
    resourceCache_ = new CResourceCache(*this);
    if (!resourceCache_ || CreateGpuContext(kRenderNode, index) < 0)
        return false;

    context_ = new LH_D3DCONTEXT(*this);
    if (!context_ || !context_->Initialize())
        return false;
    context_->InitializeDefaultStates();

    blitContext_ = Dovr2DContext::Create(*context_);
    if (!blitContext_)
        return false;
    surfaceTurns_.CreatePoolSyncObjects();
    return true;
}

HRESULT LH_D3DDEVICE::Destroy(LH_D3DDEVICE& device) {
    const HRESULT result = device.TearDown();
    delete &device;
    return result;
}

// Works for a device that is half made, too.
HRESULT LH_D3DDEVICE::TearDown() {
    delete std::exchange(guest_, nullptr);
    HRESULT result = resourceCache_ ? resourceCache_->Empty() : S_OK;
    Dovr2DContext::Destroy(blitContext_);
    Ktl::SafeDelete(context_);
    Ktl::SafeDelete(resourceCache_);
    surfaceTurns_.DestroyPoolSyncObjects();
    overlaySync_.DestroyOverlaySyncObject();
    for (uint32_t index = 0; index < gpuContexts_.GetSize(); ++index) {
        const HRESULT destroyed = DestroyGpuContextAt(index);
        if (result >= 0)
            result = destroyed;
    }
    return result;
}

const SAdapterInfo& LH_D3DDEVICE::GetAdapterInfo() const {
    return adapter_.GetInfo();
}

void LH_D3DDEVICE::ForgetResource(const D3DRESOURCE& resource) {
    if (overlaySync_.GetShownResource() == &resource)
        overlaySync_.SetShownSurface(nullptr, 0);
    if (guest_)
        guest_->ForgetResource(resource);
}

} // namespace D3d
