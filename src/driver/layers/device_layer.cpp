#include "driver/layers/device_layer.h"

#include "d3d9/device/device.h"
#include "dovr3d/shaders/shader_hash.h"

namespace D3d {

bool SShaderSignature::Matches(uint32_t codeSize, const UINT* code) const {
    return code && codeSize == size && Dovr3D::ComputeShaderHash(code, size / sizeof *code) == hash;
}

DeviceLayer9& DeviceLayer9::Of(HANDLE device) {
    return *LH_D3DDEVICE::FromHandle(device)->GetLayer();
}

void DeviceLayer9::Attach(HANDLE device, D3DDDI_DEVICEFUNCS& functions) {
    device_ = device;
    saved_ = functions;
    LH_D3DDEVICE::FromHandle(device)->SetLayer(this);
    Install(functions);
    functions.pfnDestroyDevice = Entry<&DeviceLayer9::DestroyDevice>;
}

HRESULT DeviceLayer9::DestroyDevice() {
    Uninstall();
    const HRESULT result = saved_.pfnDestroyDevice(device_);
    delete this;
    return result;
}

} // namespace D3d
