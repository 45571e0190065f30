// The fixture of the media side's tests: a device of the driver that is linked into the test, on a
// machine with a disk. It accepts files that `Sign` has signed.
//
// A test changes bits of `kernel.adapterBlock` and puts files before it calls `Open`. It then goes
// through the device's function table, or makes the media side's classes on `GetMediaDevice()`.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "media/os/client_surfaces.h"
#include "media/os/kernel_table.h"
#include "media/os/media_device.h"
#include "platform/d3dddi_video.h"
#include "support/driver/driver_test.h"

inline constexpr std::string_view kTestCompositorKey = "a key for tests";

class MediaTest : public AdapterTest {
protected:
    MediaTest();
    ~MediaTest() override;

    void SetFlag(EAdapterFlag flag, bool on = true);
    // Opens adapter and device, anew if they are open.
    void Open();
    // The same, but the media side takes the adapter for one of a generation that gets no device.
    void OpenAs(uint32_t generation);
    Media::CMediaDevice& GetMediaDevice() {
        return *Media::CMediaDevice::FromHandle(device->Handle());
    }

    static std::vector<uint8_t> Sign(std::span<const uint8_t> payload);
    static void PutSystemFile(std::string_view name, std::span<const uint8_t> bytes);
    // Each kernel is its own number, `kernelSize` times; signed where it must be.
    static std::vector<uint8_t> MakeKernelTable(
        Media::EKernelTableIndex index, Media::EKernelTableKind kind, uint32_t kernelSize = 64);
    static void PutKernelTables();

    // Destroyed with the fixture, unless DestroyDecodeDevice has been.
    HRESULT CreateDecodeDevice(const GUID& guid, HANDLE& handle,
        const DXVADDI_VIDEODESC& video = {},
        const DXVADDI_CONFIGPICTUREDECODE* configuration = nullptr);
    HRESULT DestroyDecodeDevice(HANDLE handle);
    // `outputSize` gets the size that the driver left in the block.
    HRESULT CallExtension(HANDLE decoder, UINT function, std::span<std::byte> input,
        std::span<std::byte> output, UINT* outputSize = nullptr);
    // Makes a hub and has it open the sub-device; also the device that takes surfaces for it.
    HRESULT OpenSubDevice(GUID guid, std::span<std::byte> parameters, HANDLE& handle);

    // Sends a surface to a sub-device's table, as its client does.
    HRESULT RegisterSurface(const Media::VpSurfaceTable* table,
        Media::VpRegistration::SRequest& request, HANDLE surface, UINT subresource = 0);

    template <class Record>
    static std::span<std::byte> BytesOf(Record& record) {
        return std::as_writable_bytes(std::span(&record, 1));
    }

    std::optional<sim::CAdapter> adapter;
    std::optional<sim::CDevice> device;

private:
    void Close();

    SAdapterInfo pretendedAdapter_{};
    std::vector<HANDLE> decodeDevices_;
    HANDLE registrationDevice_ = nullptr;
};
