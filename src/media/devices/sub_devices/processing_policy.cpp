#include "media/devices/sub_devices/processing_policy.h"

#include "media/os/guids.h"
#include "media/os/media_device.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

enum class EQuery : uint32_t { Sizes = 1, Streams = 2, ProcessingMode = 3 };

struct SQueryHeader {
    EQuery kind;
    uint32_t unread;
};

struct SFrameSize {
    uint32_t width;
    uint32_t height;

    bool IsNarrow() const { return width <= 1280; }
    bool IsLow() const { return height <= 720; }
};

struct SSizesQuery {
    SQueryHeader header;
    SFrameSize frames[2];
    uint32_t answer;
};
static_assert(sizeof(SSizesQuery) == 28);

struct SStream {
    SFrameSize size;
    uint32_t format; // the format's kind is in the lowest four bits
    uint32_t unread[3];

    bool IsSmall() const { return size.IsNarrow() && size.IsLow(); }
    bool IsPlain() const { return (format & 0xF) == 1 || (format & 0xF) == 2; }
};

struct SStreamsQuery {
    SQueryHeader header;
    SStream streams[2];
    uint32_t answer;
};
static_assert(sizeof(SStreamsQuery) == 60);

struct SModeRequest {
    SQueryHeader header;
    uint32_t mode;
};
static_assert(sizeof(SModeRequest) == 12);

// Whether the oldest generation with this processing can afford the sizes; the later ones afford
// all.
bool IsAffordable(const SSizesQuery& query) {
    const auto& [first, second] = query.frames;
    return first.IsNarrow() || first.IsLow() || second.IsNarrow() || second.IsLow();
}

bool IsAffordable(const SStreamsQuery& query) {
    const auto& [first, second] = query.streams;
    return first.IsSmall() || second.IsSmall() || (first.IsPlain() && second.IsPlain());
}

template <class Query>
HRESULT Decide(const CMediaDevice& device, std::span<uint8_t> bytes) {
    Query query;
    if (bytes.size() != sizeof query || !ReadRecord(bytes, query))
        return E_INVALIDARG;
    const uint32_t generation = device.GetGeneration();
    query.answer = generation == Dovr3D::kGeneration5_75 ? IsAffordable(query)
                                                         : Dovr3D::IsCompilerGeneration(generation);
    WriteRecord(bytes, query);
    return S_OK;
}

HRESULT RequestMode(CMediaDevice& device, std::span<const uint8_t> bytes) {
    constexpr uint32_t kLastMode = 2;
    SModeRequest request;
    if (!device.IsSet(EAdapterFlag::ProcessingModeRequests) || bytes.size() != sizeof request ||
        !ReadRecord(bytes, request) || request.mode > kLastMode)
        return E_INVALIDARG;
    device.pendingProcessingMode = request.mode;
    return S_OK;
}

} // namespace

const GUID& CProcessingPolicyTable::GetGuid() const {
    return kProcessingPolicyGuid;
}

HRESULT CProcessingPolicyTable::GetCaps(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    const std::span<uint8_t> bytes = GetBytes(&block);
    SQueryHeader header{};
    ReadRecord(bytes, header);
    switch (header.kind) {
    case EQuery::Sizes:
        return Decide<SSizesQuery>(device, bytes);
    case EQuery::Streams:
        return Decide<SStreamsQuery>(device, bytes);
    case EQuery::ProcessingMode:
        return RequestMode(device, bytes);
    default:
        return E_INVALIDARG;
    }
}

HRESULT CProcessingPolicyTable::Create(
    CMediaDevice&, DXVADDI_PRIVATEDATA&, std::unique_ptr<IDecodeDevice>& created) const {
    created.reset(new IDecodeDevice);
    return created ? S_OK : E_OUTOFMEMORY;
}

} // namespace Media
