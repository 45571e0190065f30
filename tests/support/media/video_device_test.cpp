#include "support/media/video_device_test.h"

#include <algorithm>

#include "media/os/media_settings.h"
#include "support/media/pass_kernels.h"

using namespace Media;
using Funcs = D3DDDI_DEVICEFUNCS;

VideoDeviceTest::VideoDeviceTest() {
    PutPassKernels();
    Set("NoiseReductionEnabledAlways", 0);
    kernel.keepsSubmissions = true;
}

void VideoDeviceTest::SetFlags(std::initializer_list<EAdapterFlag> flags) {
    for (const EAdapterFlag flag : flags)
        SetFlag(flag);
}

void VideoDeviceTest::Set(const char* name, DWORD value) {
    sim::SetRegistryValue(HKEY_CURRENT_USER, kMediaSettingsPath, name, value);
}

sim::SResource* VideoDeviceTest::Surface(D3DDDIFORMAT format, UINT width, UINT height) {
    return device->CreateResource({.format = format,
        .width = width,
        .height = height,
        .flags = D3DDDI_RESOURCEFLAGS::VideoProcessRenderTarget});
}

HRESULT VideoDeviceTest::CreateVideoProcessDevice(const GUID& guid, HANDLE& handle) {
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE arguments = {
        &guid, description, D3DDDIFMT_X8R8G8B8, 15, nullptr};
    const HRESULT result = device->Call(&Funcs::pfnCreateVideoProcessDevice, &arguments);
    handle = arguments.hVideoProcess;
    return result;
}

void VideoDeviceTest::SetRenderTarget(HANDLE processor, HANDLE surface, UINT subresource) {
    const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET arguments = {processor, surface, subresource};
    EXPECT_EQ(device->Call(&Funcs::pfnSetVideoProcessRenderTarget, &arguments), S_OK);
}

DXVADDI_VIDEOSAMPLE VideoDeviceTest::MakeVideoSample(HANDLE surface, DXVADDI_EXTENDEDFORMAT format,
    int64_t frame, const RECT& source, const RECT& destination) {
    return {frame * kFrameTime, (frame + 1) * kFrameTime, format, 0, surface, 0, source,
        destination, {}, Fixed(1)};
}
