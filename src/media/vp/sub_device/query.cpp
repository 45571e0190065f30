/*
 * Answers one query by reading its code from the client's record and writing the answer over the
 * payload in place. VpSubDevice_Query checks the block's size once, so the helpers can count on
 * the full payload. The surface table and the standalone requests depend on an opened processor,
 * the other answers on the device and its caps.
 */
#include "media/vp/sub_device/query.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "media/vp/composition/feature_selection.h"
#include "media/vp/composition/renderer.h"
#include "media/vp/sub_device/opened_processor.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using Payload = std::span<uint8_t>;
using PerList = std::array<uint32_t, VpCaps::kListCount>;

// `sizes` are in bytes: on the way in the room in the client's buffers, on the way out what the
// lists take.
struct SFormatsPayload {
    PerList sizes;
    std::array<void*, VpCaps::kListCount> buffers;
};

struct SFrameRatePayload {
    uint32_t unread[4];
    uint32_t layerCount;
    uint32_t framesPerSecond;
};

template <class Value>
HRESULT Answer(Payload payload, const Value& value) {
    // Keeps an answer within the 160 bytes that the size check in VpSubDevice_Query has made sure
    // of.
    static_assert(sizeof value <= sizeof(VpQueryRecord::payload));
    WriteRecord(payload, value);
    return S_OK;
}

HRESULT AnswerFormatCounts(Payload payload, const VpCaps& caps) {
    PerList counts;
    std::ranges::transform(caps.GetLists(), counts.begin(), &VpCaps::Formats::size);
    return Answer(payload, counts);
}

HRESULT AnswerFormats(Payload payload, const VpCaps& caps) {
    SFormatsPayload lists{};
    ReadRecord(payload, lists);
    const std::array formats = caps.GetLists();
    for (uint32_t list = 0; list < formats.size(); ++list) {
        const uint32_t size = formats[list].size_bytes();
        // Stores the needed size and tests the client's old one. For a list of 20 bytes, 16 fail,
        // while 32 pass and come back as 20. The copying waits for a second loop, so that one
        // short buffer leaves the client's buffers and record untouched.
        if (std::exchange(lists.sizes[list], size) < size)
            return E_INVALIDARG;
    }
    for (uint32_t list = 0; list < formats.size(); ++list) {
        if (lists.buffers[list] && !formats[list].empty())
            std::memcpy(lists.buffers[list], formats[list].data(), lists.sizes[list]);
    }
    return Answer(payload, lists);
}

HRESULT AnswerFrameRate(Payload payload, const CMediaDevice& device) {
    SFrameRatePayload rate{};
    ReadRecord(payload, rate);
    // The layer count matters on generation 5 alone: without fast memory, 3 layers give 60 frames
    // per second and 4 give 30. Elsewhere the adapter flag decides.
    const bool isHalved = device.GetGeneration() == Dovr3D::kGeneration5
                              ? !HasFastMemory(device) && rate.layerCount >= 4
                              : device.IsSet(EAdapterFlag::HalfRateProcessing);
    rate.framesPerSecond = isHalved ? 30 : 60;
    return Answer(payload, rate);
}

HRESULT VpQueryStandaloneVersion(Payload payload, const CMediaDevice& device) {
    constexpr std::array<uint32_t, 2> kVersion = {1, 0};
    return device.IsSet(EAdapterFlag::StandaloneKernels) ? Answer(payload, kVersion) : E_FAIL;
}

HRESULT ForwardStandaloneRequest(
    EVpQuery code, std::span<uint8_t> record, CMediaDevice& device, COpenedProcessor* opened) {
    if (!opened || !opened->TakesStandaloneRequests())
        return E_FAIL;
    CCompositionRenderer* renderer = opened->GetCompositionRenderer();
    // A processor without a composition renderer still gets its request forwarded, with both
    // pointers null.
    const SStandaloneTarget target = {device,
        renderer ? renderer->GetStandaloneRenderer() : nullptr,
        renderer ? renderer->GetAvsState() : nullptr};
    return code == EVpQuery::StandalonePackage ? VpStandalone_SetCfb(target, record)
                                               : VpStandalone_SetFilters(target, record);
}

} // namespace

HRESULT VpSubDevice_Query(
    CMediaDevice& device, COpenedProcessor* opened, DXVADDI_PRIVATEDATA& block) {
    using enum EVpQuery;
    // The span is taken before DataSize is overwritten, so the test below sees the client's own
    // size. A client whose block is too small finds the needed 168 bytes in DataSize.
    const std::span<uint8_t> record = GetBytes(&block);
    block.DataSize = sizeof(VpQueryRecord);
    if (record.size() < sizeof(VpQueryRecord))
        return S_FALSE;
    EVpQuery code{};
    ReadRecord(record, code);
    // The range test relies on the variant's codes lying together, from 7 to 10. Other codes get
    // the compositing caps and fail without them, even those whose answer doesn't use caps.
    const std::optional<VpCaps> caps = VpGetCaps(
        device, code >= VariantCaps && code <= VariantFormats ? VpCreateDesc::EKind::PreProcessing
                                                              : VpCreateDesc::EKind::Compositing);
    if (!caps)
        return E_FAIL;

    const Payload payload = record.subspan(offsetof(VpQueryRecord, payload));
    switch (code) {
    case Caps:
    case VariantCaps:
        return Answer(payload, caps->sources);
    case FormatCounts:
    case VariantFormatCounts:
        return AnswerFormatCounts(payload, *caps);
    case Formats:
    case VariantFormats:
        return AnswerFormats(payload, *caps);
    case Features:
    case VariantFeatures:
        return Answer(payload, caps->features);
    case SurfaceTable:
        return Answer(payload, opened ? opened->GetSurfaceTable() : nullptr);
    case FrameRate:
        return AnswerFrameRate(payload, device);
    case StandaloneVersion:
        return VpQueryStandaloneVersion(payload, device);
    case StandalonePackage:
    case StandaloneFilters:
        return ForwardStandaloneRequest(code, record, device, opened);
    default:
        return E_FAIL;
    }
}

} // namespace Media
