// What all tests of video processing need, whichever renderer they look at: the control panel,
// surfaces, and the entries of a video-process device.
//
// The kernels of the passes are there, batches are kept, and the control panel's filters are off.
#pragma once

#include <bit>
#include <initializer_list>

#include "media/vp/sample_format.h"
#include "support/media/media_test.h"

class VideoDeviceTest : public MediaTest {
protected:
    static constexpr LONG kWidth = 128, kHeight = 64;
    static constexpr int64_t kFrameTime = 400000;

    VideoDeviceTest();

    void SetFlags(std::initializer_list<EAdapterFlag> flags);
    // In the control panel; the processor has heard of it on return.
    static void Set(const char* name, DWORD value);
    static void SetFloat(const char* name, float value) { Set(name, std::bit_cast<DWORD>(value)); }
    static DXVADDI_FIXED32 Fixed(float value) { return {LONG(value * 65536)}; }

    sim::SResource* Surface(D3DDDIFORMAT format, UINT width = kWidth, UINT height = kHeight);

    HRESULT CreateVideoProcessDevice(const GUID& guid, HANDLE& handle);
    void SetRenderTarget(HANDLE processor, HANDLE surface, UINT subresource = 0);
    // Opaque, and one frame long.
    static DXVADDI_VIDEOSAMPLE MakeVideoSample(HANDLE surface, DXVADDI_EXTENDEDFORMAT format,
        int64_t frame, const RECT& source, const RECT& destination);

    DXVADDI_VIDEODESC description = {kWidth, kHeight, {2}, FourCc("NV12"), {25, 1}, {50, 1}, 0, 0};
};
