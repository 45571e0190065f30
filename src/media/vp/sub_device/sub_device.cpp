/*
 * Answers format and capability questions about the sub-device and creates its processors. GetCaps
 * passes the client's record to VpSubDevice_Query without a processor. Create checks the
 * description against the caps of the wanted kind, then builds and opens that kind's processor.
 * The table's methods keep no state between calls.
 */
#include "media/vp/sub_device/sub_device.h"

#include "media/os/guids.h"
#include "media/vp/sub_device/compositing_processor.h"
#include "media/vp/sub_device/pre_processor.h"
#include "media/vp/sub_device/query.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

// Answers no formats on a generation without video processing.
VpCaps::Formats GetFormats(const CMediaDevice& device, EStreamKind kind) {
    // The format queries name no processor kind, so they get the compositing processor's lists.
    // Those of the variant are reached through GetCaps.
    const std::optional<VpCaps> caps = VpGetCaps(device, VpCreateDesc::EKind::Compositing);
    return caps ? caps->GetFormats(kind) : VpCaps::Formats();
}

bool Allows(const VpCaps& caps, const VpCreateDesc& wanted) {
    // The caller must have tested wanted.video for null, as Create does.
    const DXVADDI_VIDEODESC& video = *wanted.video;
    // IYUV and I420 are two names of one layout.
    const D3DDDIFORMAT format = video.Format == FourCc("IYUV") ? FourCc("I420") : video.Format;
    return caps.Accepts(EStreamKind::Target, wanted.targetFormat) &&
           caps.Accepts(EStreamKind::Video, format) &&
           video.SampleWidth <= caps.sources.video.largestWidth &&
           video.SampleHeight <= caps.sources.video.largestHeight &&
           wanted.GetSubStreamCount() <= caps.sources.mostSubStreams;
}

} // namespace

const GUID& CVideoProcessingTable::GetGuid() const {
    return kVideoProcessorGuid;
}

bool CVideoProcessingTable::IsSupported(CMediaDevice& device) const {
    using enum EAdapterFlag;
    // The FastCopy flag alone is enough, since CPreProcessor can copy a frame without
    // pre-processing. Its Blt tests the flags again for the request at hand.
    return device.IsSet(HighDefinitionVideoProcessing) || device.IsSet(PreProcessing) ||
           device.IsSet(FastCopy);
}

HRESULT CVideoProcessingTable::GetInputFormatCount(
    CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    const uint32_t count = GetFormats(device, EStreamKind::Target).size();
    return count ? Answer(block, count) : E_INVALIDARG;
}

HRESULT CVideoProcessingTable::GetInputFormats(
    CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    const VpCaps::Formats formats = GetFormats(device, EStreamKind::Target);
    // An empty list gives E_INVALIDARG and a failing AnswerList E_FAIL. GetOutputFormats returns
    // E_FAIL and S_FALSE in these two cases, so the results can't be read alike.
    return formats.empty() ? E_INVALIDARG : AnswerList(block, formats) < 0 ? E_FAIL : S_OK;
}

HRESULT CVideoProcessingTable::GetOutputFormatCount(
    CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    const uint32_t count = GetFormats(device, EStreamKind::Video).size();
    return count ? Answer(block, count) : E_INVALIDARG;
}

HRESULT CVideoProcessingTable::GetOutputFormats(
    CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    const VpCaps::Formats formats = GetFormats(device, EStreamKind::Video);
    return formats.empty() ? E_FAIL : AnswerList(block, formats) < 0 ? S_FALSE : S_OK;
}

HRESULT CVideoProcessingTable::GetCaps(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    return VpSubDevice_Query(device, nullptr, block);
}

HRESULT CVideoProcessingTable::Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& parameters,
    std::unique_ptr<IDecodeDevice>& created) const {
    if (!IsSupported(device))
        return E_FAIL;
    VpCreateDesc wanted;
    if (!ReadRecord(GetBytes(&parameters), wanted) || !wanted.video)
        return E_INVALIDARG;
    // The kind lies above the low byte of the flags, which counts the sub-streams: 0x102 asks for
    // the pre-processing variant with 2 sub-streams.
    const std::optional<VpCaps> caps = VpGetCaps(device, wanted.GetKind());
    if (!caps || !Allows(*caps, wanted))
        return E_INVALIDARG;

    COpenedProcessor* processor;
    if (wanted.GetKind() == VpCreateDesc::EKind::PreProcessing)
        processor = new CPreProcessor(device, *caps);
    else
        processor = new CCompositingProcessor(device, *caps);
    // Ownership passes to the caller before Open runs, so after a failing Open `created` still
    // holds the processor.
    created.reset(processor);
    return processor ? processor->Open(*wanted.video) : E_OUTOFMEMORY;
}

} // namespace Media
