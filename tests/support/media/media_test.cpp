/*
 * Sets up a simulated machine and opens the driver on it. The constructor makes the registry keys,
 * the test adds flags and files, and Open then creates the adapter and the device from that state.
 * Decode devices and the registration device are remembered as they are made, so that Close can
 * destroy them while the device still exists. Sub-devices take two steps: a hub is created as a
 * decode device, then an extension call has it create the sub-device.
 */
#include "support/media/media_test.h"

#include <cstring>
#include <string>

#include "driver/open_adapter.h"
#include "media/devices/sub_devices/compositor_key.h"
#include "media/devices/sub_devices/hub.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "support/signing/signed_blob_builder.h"

using Media::CKernelTable;
using Media::EKernelTableIndex;
using Media::EKernelTableKind;

// Supplies the driver with the test's keys. Sign also starts from a default SignedBlobBuilder,
// which is why the driver accepts its files; a change of keys has to reach both.
const crypto::STrustedKeys* crypto::GetTrustedKeys() {
    static const STrustedKeys keys = reference::SignedBlobBuilder().Trusted();
    return &keys;
}

std::string_view Media::GetCompositorKey() {
    return kTestCompositorKey;
}

MediaTest::MediaTest() {
    Media::MediaOs_ForgetUnusableKeys();
    sim::CreateRegistryKey(HKEY_CURRENT_USER, Media::kReportKeyPath);
    sim::CreateRegistryKey(HKEY_LOCAL_MACHINE, Media::kMachineKeyPath);
}

MediaTest::~MediaTest() {
    Close();
}

void MediaTest::SetFlag(EAdapterFlag flag, bool on) {
    // The flag's value is a bit position across 32-bit words: 37 is bit 5 of word 1.
    const auto position = static_cast<uint32_t>(flag);
    kernel.adapterBlock.SetBit(position / 32, position % 32, on);
}

void MediaTest::Close() {
    // DestroyDecodeDevice takes the handle off the list whatever the driver answers, so the loop
    // ends even when a destruction fails.
    while (!decodeDevices_.empty())
        DestroyDecodeDevice(decodeDevices_.back());
    if (registrationDevice_)
        device->Call(&D3DDDI_DEVICEFUNCS::pfnDestroyVideoProcessDevice,
            std::exchange(registrationDevice_, nullptr));
    // The device was made on the adapter, so it goes first.
    device.reset();
    adapter.reset();
}

void MediaTest::Open() {
    Close();
    // Undoes what an earlier OpenAs has left in the kernel.
    kernel.mediaGeneration = 0;
    adapter.emplace(kernel, sim::SRuntimeVersion{}, OpenAdapter);
    device.emplace(*adapter);
}

void MediaTest::OpenAs(uint32_t generation) {
    Open();
    D3d::LH_D3DDEVICE& real = *D3d::LH_D3DDEVICE::FromHandle(device->Handle());
    // Only a copy is altered, and the media side is attached anew with it. Open has to come first,
    // as it makes the device and sets the kernel's generation back to 0. The copy is a member, so
    // it outlasts this call.
    pretendedAdapter_ = real.GetAdapterInfo();
    pretendedAdapter_.platform[3] = kernel.mediaGeneration = generation;
    Media::CMediaDevice::Attach(real, pretendedAdapter_);
}

std::vector<uint8_t> MediaTest::Sign(std::span<const uint8_t> payload) {
    reference::SignedBlobBuilder builder;
    builder.payload.assign(payload.begin(), payload.end());
    return builder.Build();
}

void MediaTest::PutSystemFile(std::string_view name, std::span<const uint8_t> bytes) {
    ASSERT_TRUE(sim::PutFile(R"(C:\Windows\system32\)" + std::string(name),
        {reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

std::vector<uint8_t> MediaTest::MakeKernelTable(
    EKernelTableIndex index, EKernelTableKind kind, uint32_t kernelSize) {
    const uint32_t count = kind == EKernelTableKind::Plain ? CKernelTable::kPlainKernelCount
                                                           : CKernelTable::kPackedKernelCount;
    // One offset more than there are kernels; the last is the end of them all. Offsets count from
    // the end of this table, so with 64 bytes each, kernel 2 is at 128.
    std::vector<uint8_t> table((count + 1) * sizeof(uint32_t));
    for (uint32_t number = 0; number <= count; ++number) {
        const uint32_t offset = number * kernelSize;
        std::memcpy(&table[number * sizeof offset], &offset, sizeof offset);
        // The fill is a byte, so a number above 255 would keep only its low eight bits.
        if (number < count)
            table.insert(table.end(), kernelSize, number);
    }
    return CKernelTable::IsSigned(index, kind) ? Sign(table) : table;
}

void MediaTest::PutKernelTables() {
    for (uint32_t number = 0; number <= uint32_t(EKernelTableIndex::Vorn7_5); ++number) {
        const EKernelTableIndex index{number};
        for (EKernelTableKind kind : {EKernelTableKind::Plain, EKernelTableKind::Packed})
            PutSystemFile(CKernelTable::GetFileName(index, kind), MakeKernelTable(index, kind));
    }
}

HRESULT MediaTest::CreateDecodeDevice(const GUID& guid, HANDLE& handle,
    const DXVADDI_VIDEODESC& video, const DXVADDI_CONFIGPICTUREDECODE* configuration) {
    D3DDDIARG_CREATEDECODEDEVICE arguments{&guid, video, configuration, nullptr};
    const HRESULT result = device->Call(&D3DDDI_DEVICEFUNCS::pfnCreateDecodeDevice, &arguments);
    handle = arguments.hDecode;
    // Goes by the handle and not by the result, so whatever the driver has handed out is destroyed
    // in the end.
    if (handle)
        decodeDevices_.push_back(handle);
    return result;
}

HRESULT MediaTest::DestroyDecodeDevice(HANDLE handle) {
    // Off the list first, or Close would destroy it a second time.
    std::erase(decodeDevices_, handle);
    return device->Call(&D3DDDI_DEVICEFUNCS::pfnDestroyDecodeDevice, handle);
}

HRESULT MediaTest::CallExtension(HANDLE decoder, UINT function, std::span<std::byte> input,
    std::span<std::byte> output, UINT* outputSize) {
    DXVADDI_PRIVATEDATA in{input.data(), UINT(input.size())};
    DXVADDI_PRIVATEDATA out{output.data(), UINT(output.size())};
    const D3DDDIARG_DECODEEXTENSIONEXECUTE arguments{decoder, function, &in, &out, 0, nullptr};
    const HRESULT result = device->Call(&D3DDDI_DEVICEFUNCS::pfnDecodeExtensionExecute, &arguments);
    // The driver may have changed the size in the block, so it is read after the call, and also
    // when that failed.
    if (outputSize)
        *outputSize = out.DataSize;
    return result;
}

// The registration travels as an address in the blit's TargetFrame, and the only sample names the
// surface. It goes to the registration device, so OpenSubDevice must have succeeded in making that
// before.
HRESULT MediaTest::RegisterSurface(const Media::VpSurfaceTable* table,
    Media::VpRegistration::SRequest& request, HANDLE surface, UINT subresource) {
    Media::VpRegistration registration = {table, {}, 1, &request};
    DXVADDI_VIDEOSAMPLE sample{};
    sample.SrcResource = surface;
    sample.SrcSubResourceIndex = subresource;
    D3DDDIARG_VIDEOPROCESSBLT blt{};
    blt.TargetFrame = LONGLONG(&registration);
    blt.hVideoProcess = registrationDevice_;
    blt.pSrcSurfaces = &sample;
    blt.NumSrcSurfaces = 1;
    return device->Call(&D3DDDI_DEVICEFUNCS::pfnVideoProcessBlt, &blt);
}

HRESULT MediaTest::OpenSubDevice(GUID guid, std::span<std::byte> parameters, HANDLE& handle) {
    // Made at the first sub-device and shared by later ones until Close. If it can't be made,
    // `handle` is left as it was.
    if (!registrationDevice_) {
        D3DDDIARG_CREATEVIDEOPROCESSDEVICE creation = {
            &Media::kRegistrationDeviceGuid, {}, D3DDDIFMT_X8R8G8B8, 0, nullptr};
        if (const HRESULT result =
                device->Call(&D3DDDI_DEVICEFUNCS::pfnCreateVideoProcessDevice, &creation);
            result < 0)
            return result;
        registrationDevice_ = creation.hVideoProcess;
    }
    const HRESULT result = CreateDecodeDevice(Media::kSubDeviceHubGuid, handle);
    // When the hub refuses, its handle is still set and remembered, so Close destroys it. The
    // parameters go in as the output block, the GUID as the input.
    return result < 0 ? result
                      : CallExtension(
                            handle, UINT(Media::EHubFunction::Create), BytesOf(guid), parameters);
}
