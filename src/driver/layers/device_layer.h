// The base of the layers that see an application's calls before the device does.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/object.h"
#include "platform/d3dddi.h"
#include "platform/d3dddi_state.h"
#include "platform/results.h"

namespace D3d {

// How a layer knows a shader of its application.
struct SShaderSignature {
    uint32_t size; // in bytes
    uint64_t hash;

    bool Matches(uint32_t codeSize, const UINT* code) const;
};

// A layer keeps the device's own functions, and lives until the device is destroyed.
class DeviceLayer9 : public Ktl::CObject<CAllocator> {
public:
    // The layer of a device that has one.
    static DeviceLayer9& Of(HANDLE device);

    // From here on the layer belongs to the device, whose table of functions it changes.
    void Attach(HANDLE device, D3DDDI_DEVICEFUNCS& functions);
    const D3DDDI_DEVICEFUNCS& GetSavedFunctions() const { return saved_; }

protected:
    virtual void Install(D3DDDI_DEVICEFUNCS& functions) = 0;
    // Called while the device is still there.
    virtual void Uninstall() {}

    // The entry that calls a member function of the device's layer: entry = Entry<&Layer::Function>
    template <auto kFunction, class... Arguments>
    static HRESULT Entry(HANDLE device, Arguments... arguments) {
        return device ? Call(kFunction, Of(device), arguments...) : E_INVALIDARG;
    }

    HANDLE device_ = nullptr;
    D3DDDI_DEVICEFUNCS saved_{};

private:
    template <class Layer, class... Arguments>
    static HRESULT Call(
        HRESULT (Layer::*function)(Arguments...), DeviceLayer9& layer, Arguments... arguments) {
        return (static_cast<Layer&>(layer).*function)(arguments...);
    }

    HRESULT DestroyDevice();
};

} // namespace D3d
