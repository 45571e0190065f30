#include "media/devices/sub_devices/desktop_compositor.h"

#include <array>
#include <optional>

#include "crypto/sha256.h"
#include "media/devices/sub_devices/compositor_key.h"
#include "media/os/command_buffer.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "platform/system.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

constexpr uint32_t kMemoryLimit = 75 << 20;
constexpr uint32_t kLargestWidth = 1920;
constexpr uint32_t kLargestHeight = 1200;
// A success: the client's record was of another version and is now of ours.
constexpr HRESULT kVersionChanged = 0x4002;

struct SCreateParameters {
    uint32_t width;
    uint32_t height;
    uint32_t unread[2];
};

struct SLists {
    uint32_t formatsSize;
    uint32_t parametersSize;
    void* formats;
    void* parameters;
};
static_assert(sizeof(SLists) == 24);

#pragma pack(push, 2)
struct SListedParameters {
    uint32_t memoryLimit = kMemoryLimit;
    uint16_t count = 1;
};
#pragma pack(pop)
static_assert(sizeof(SListedParameters) == 6);

using CChallenge = std::array<uint8_t, 16>;

struct SHandshake {
    CChallenge bytes;
    uint32_t isRefused;
};
static_assert(sizeof(SHandshake) == 20);

// What the kernel-mode driver writes while it takes the batch.
struct SComposeResult {
    uint8_t first;
    uint32_t second;
    uint8_t third;
};
static_assert(sizeof(SComposeResult) == 12);

// The later form of the record has a version before it.
struct SComposeRecord {
    SComposeResult result;
    uint32_t request;
    uint32_t unread;
};
static_assert(sizeof(SComposeRecord) == 20);
constexpr uint32_t kComposeVersion = 1;

bool IsAnswer(const CChallenge& challenge, const CChallenge& answer) {
    const std::string_view key = GetCompositorKey();
    crypto::Sha256Context context;
    crypto::Sha256Update({reinterpret_cast<const uint8_t*>(key.data()), key.size()}, context);
    crypto::Sha256Update(challenge, context);
    const crypto::Sha256Value expected = crypto::Sha256Final(context);
    uint8_t difference = 0;
    for (size_t i = 0; i < answer.size(); ++i)
        difference |= answer[i] ^ expected[i];
    return !key.empty() && difference == 0;
}

class CDesktopCompositor final : public IDecodeDevice, CResourceObserver {
public:
    explicit CDesktopCompositor(CMediaDevice& device)
        : CResourceObserver(device), device_(device) {}

    HRESULT SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET& arguments) override {
        target_ = MediaOsResource::FromHandle(
            device_, arguments.hRenderTarget, arguments.SubResourceIndex);
        return target_.IsLive() ? S_OK : E_INVALIDARG;
    }

    HRESULT ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) override {
        const std::span<uint8_t> output = GetBytes(arguments.pPrivateOutput);
        switch (ECompositorFunction{arguments.Function}) {
        case ECompositorFunction::GetListSizes:
            return WriteRecord(output, std::array<uint32_t, 2>{1, 1}) ? S_OK : E_INVALIDARG;
        case ECompositorFunction::GetLists:
            return GetLists(output);
        case ECompositorFunction::GetChallenge:
            return IssueChallenge(output);
        case ECompositorFunction::AnswerChallenge:
            return CheckAnswer(output);
        case ECompositorFunction::Compose:
            return isVerified_ ? Compose(GetBytes(arguments.pPrivateInput)) : E_INVALIDARG;
        default:
            return E_INVALIDARG;
        }
    }

private:
    void ForgetResource(const D3d::D3DRESOURCE& resource) override {
        if (target_.resource == &resource)
            target_ = {};
    }

    static HRESULT GetLists(std::span<uint8_t> output) {
        constexpr D3DDDIFORMAT kFormat = FourCc("NV12");
        constexpr SListedParameters kParameters;
        SLists lists;
        if (!ReadRecord(output, lists) || !lists.formats || !lists.parameters ||
            lists.formatsSize < sizeof kFormat || lists.parametersSize < sizeof kParameters)
            return E_INVALIDARG;
        std::memcpy(lists.formats, &kFormat, lists.formatsSize = sizeof kFormat);
        std::memcpy(lists.parameters, &kParameters, lists.parametersSize = sizeof kParameters);
        WriteRecord(output, lists);
        return S_OK;
    }

    HRESULT IssueChallenge(std::span<uint8_t> output) {
        if (output.size() < sizeof(SHandshake))
            return E_INVALIDARG;
        CChallenge challenge;
        if (!RtlGenRandom(challenge.data(), challenge.size()))
            return E_FAIL;
        challenge_ = challenge;
        WriteRecord(output, challenge);
        return S_OK;
    }

    HRESULT CheckAnswer(std::span<uint8_t> output) {
        SHandshake handshake;
        if (!ReadRecord(output, handshake))
            return E_INVALIDARG;
        isVerified_ = challenge_ && IsAnswer(*challenge_, handshake.bytes);
        handshake.isRefused = !isVerified_;
        WriteRecord(output, handshake);
        return challenge_ ? S_OK : E_INVALIDARG;
    }

    HRESULT Compose(std::span<uint8_t> bytes) {
        const bool hasVersion = bytes.size() >= sizeof kComposeVersion + sizeof(SComposeRecord);
        uint32_t version = kComposeVersion;
        if (hasVersion)
            ReadRecord(bytes, version);
        const bool isOurVersion = version == kComposeVersion;
        const std::span<uint8_t> place = bytes.subspan(hasVersion ? sizeof version : 0);
        SComposeRecord record;
        if (!target_.IsLive() || (isOurVersion && place.size() != sizeof record) ||
            !ReadRecord(place, record))
            return E_INVALIDARG;
        if (!SubmitComposition(isOurVersion ? record.request : 0))
            return E_OUTOFMEMORY;

        record.result.first = result_.first;
        record.result.second = result_.second;
        record.result.third = result_.third;
        WriteRecord(place, record);
        if (hasVersion)
            WriteRecord(bytes, kComposeVersion);
        return isOurVersion ? S_OK : kVersionChanged;
    }

    bool SubmitComposition(uint32_t request) {
        CCommandBuffer commands(device_, D3d::kMainSlot);
        commands.AddResource(target_, true);
        device_.workloadTag.BeginPicture();
        device_.workloadTag.Set(V6HDL::EWorkload::Composition, request & 1);
        V6HDL::MediaCommandBufferHeader header;
        header.Set(header.kWorkloadTag, std::bit_cast<uint32_t>(device_.workloadTag));
        commands.Write(header, reinterpret_cast<uint64_t>(&result_));
        return commands.Submit() >= 0;
    }

    CMediaDevice& device_;
    MediaOsResource target_;
    std::optional<CChallenge> challenge_;
    bool isVerified_ = false;
    SComposeResult result_{};
    // The area that the kernel-mode driver may write has 16 bytes.
    [[maybe_unused]] uint32_t resultEnd_ = 0;
};

} // namespace

const GUID& CDesktopCompositorTable::GetGuid() const {
    return kDesktopCompositorGuid;
}

bool CDesktopCompositorTable::IsSupported(CMediaDevice& device) const {
    return (MediaOs_ReadRegistryDword("Castly Compose", 1, kUserKey) & 1) &&
           device.IsSet(EAdapterFlag::DesktopCompositorHardware) &&
           device.IsSet(EAdapterFlag::DesktopCompositor);
}

HRESULT CDesktopCompositorTable::GetCaps(CMediaDevice&, DXVADDI_PRIVATEDATA& block) const {
    const HRESULT result = Answer(block, kMemoryLimit);
    block.DataSize = sizeof kMemoryLimit;
    return result;
}

HRESULT CDesktopCompositorTable::Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& block,
    std::unique_ptr<IDecodeDevice>& created) const {
    if (!IsSupported(device))
        return E_FAIL;
    SCreateParameters size;
    if (!ReadRecord(GetBytes(&block), size) || size.width == 0 || size.width > kLargestWidth ||
        size.height == 0 || size.height > kLargestHeight)
        return E_INVALIDARG;
    created.reset(new CDesktopCompositor(device));
    return created ? S_OK : E_OUTOFMEMORY;
}

} // namespace Media
