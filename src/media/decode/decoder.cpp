#include "media/decode/decoder.h"

#include <bit>

#include "d3d9/resources/resource.h"
#include "d3d9/resources/stand_ins.h"
#include "media/decode/mode_report.h"
#include "media/os/dxva_registry.h"
#include "media/os/media_escapes.h"
#include "services/adapter_flag.h"
#include "services/float_environment.h"

namespace Media {

namespace {

constexpr UINT kStatusFunction = 7;
constexpr char kResetCountName[] = "Media Reset Count";
constexpr uint32_t kMostBytesOfMpeg2Macroblock = 512;

HRESULT Accept(bool isAccepted) {
    return isAccepted ? S_OK : E_INVALIDARG;
}

} // namespace

CDecoder::~CDecoder() {
    for (const D3DKMT_HANDLE semaphore : semaphores_) {
        if (semaphore)
            setup_.device.GetDevice().DestroySemaphore(semaphore);
    }
}

HRESULT CDecoder::Open() {
    if (const HRESULT result = Initialize(); result < 0)
        return result;
    if (setup_.standard == ECodecStandard::Mpeg2 && setup_.IsSet(EAdapterFlag::Mpeg2Settings))
        settings_.emplace();
    const uint32_t resetCount = MediaOs_ReadRegistryDword(kResetCountName, 0, kReportKey);
    const HRESULT result = NotifyDecodeState(true);
    MediaOs_MediaEscapeDword(setup_.device, EMediaEscape::SetResetCount, resetCount);
    return result;
}

HRESULT CDecoder::Close() {
    MediaOs_WriteReportValue(
        kResetCountName, MediaOs_MediaEscapeDword(setup_.device, EMediaEscape::GetResetCount, 0));
    return NotifyDecodeState(false);
}

HRESULT CDecoder::NotifyDecodeState(bool isStarted) {
    const bool hasFamily = setup_.family != EDecoderFamily::None;
    return MediaOs_NotifyDecodeState(
        setup_.device, isStarted, uint32_t(setup_.family), hasFamily ? uint32_t(setup_.level) : 0);
}

HRESULT CDecoder::SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET& arguments) {
    const bool isSecond = awaitsSecondTarget_ && setup_.standard == ECodecStandard::Vc1;
    if (!isSecond)
        secondRenderTarget_ = {};
    const MediaOsSurface shown = MediaOsSurface::FromHandle(
        setup_.device, arguments.hRenderTarget, arguments.SubResourceIndex);
    // Macroblocks are written whole. Where a surface ends within one, the last rows would run into
    // the chroma, so another surface stands in for it.
    const D3d::D3DSUBRESOURCE* whole =
        shown.IsLive() ? D3d::GetWholePicture(*shown.GetSubresource()) : nullptr;
    const MediaOsSurface written = whole ? MediaOsSurface::FromHandle(setup_.device,
                                               &whole->GetResource(), arguments.SubResourceIndex)
                                         : MediaOsSurface();
    (isSecond ? secondRenderTarget_ : renderTarget_) = written;
    if (!written.IsLive())
        return shown.IsLive() ? E_OUTOFMEMORY : E_INVALIDARG;
    // The content tag is 1 for MPEG-2, 2 for VC-1 and 3 for AVC.
    const uint32_t contentTag = std::bit_width(uint32_t(setup_.standard));
    shown.resource->SetContentTag(contentTag);
    written.resource->SetContentTag(contentTag);
    awaitsSecondTarget_ = true;
    return S_OK;
}

const MediaOsSurface& CDecoder::GetTargetFor(uint32_t rowsOfMacroblocks) {
    if (!renderTarget_.IsLive() || renderTarget_.height + 16 != 16 * rowsOfMacroblocks)
        return renderTarget_;
    if (D3d::D3DSUBRESOURCE* whole = D3d::GetWholePicture(*renderTarget_.GetSubresource(), true)) {
        whole->GetResource().SetContentTag(renderTarget_.resource->GetContentTag());
        renderTarget_ = MediaOsSurface::FromHandle(
            setup_.device, &whole->GetResource(), renderTarget_.subresource);
    }
    return renderTarget_;
}

HRESULT CDecoder::BeginFrame(D3DDDIARG_DECODEBEGINFRAME&) {
    OnBeginFrame();
    return S_OK;
}

HRESULT CDecoder::EndFrame(D3DDDIARG_DECODEENDFRAME&) {
    const CDefaultFloatEnvironment floats;
    // Some pictures are completed only now, at the end of the frame.
    const HRESULT result = ShowPicture(OnEndFrame());
    frameIndex_ = (frameIndex_ + 1) % kFrameCount;
    secondRenderTarget_ = {};
    awaitsSecondTarget_ = false;
    return result;
}

HRESULT CDecoder::ShowPicture(HRESULT result) {
    const bool isWritten = std::exchange(isTargetWritten_, false);
    for (const MediaOsSurface* written : {&renderTarget_, &secondRenderTarget_}) {
        if (isWritten && result >= 0 && written->IsLive())
            result = D3d::ShowWholePicture(*written->GetSubresource());
    }
    return result;
}

HRESULT CDecoder::Execute(const D3DDDIARG_DECODEEXECUTE& arguments) {
    // The frame has its targets now. A target that comes later is the next frame's, also where a
    // player hasn't ended this one.
    awaitsSecondTarget_ = false;
    if (!std::exchange(hasReportedMode_, true))
        ReportDecodeMode(setup_);
    if (arguments.NumCompBuffers && !arguments.pCompressedBuffers)
        return E_INVALIDARG;
    buffers_.macroblocks = buffers_.slices = buffers_.vectors = {};
    buffers_.data = {};
    for (const auto& description :
        std::span(arguments.pCompressedBuffers, arguments.NumCompBuffers)) {
        if (const HRESULT result = TakeBuffer(description, arguments.NumCompBuffers); result < 0)
            return result;
    }
    // Parameters alone wait for the call that brings their data.
    if (!buffers_.data.IsLive())
        return S_OK;
    if (settings_)
        settings_->Poll();
    const CDefaultFloatEnvironment floats;
    // The picture is shown after each call: programs may look at it at once, and don't always end
    // its frame.
    return ShowPicture(hasParameters_ ? DecodePicture(buffers_) : E_INVALIDARG);
}

HRESULT CDecoder::TakeBuffer(const DXVADDI_DECODEBUFFERDESC& description, uint32_t bufferCount) {
    if (!description.hBuffer)
        return E_INVALIDARG;
    const auto parse = [&](auto parser) {
        const CRecordBuffer record = CRecordBuffer::ToEnd(setup_.device, description);
        return record.IsValid() && (this->*parser)(record);
    };
    const auto keep = [&](CRecordBuffer& kept) {
        return Accept((kept = CRecordBuffer(setup_.device, description)).IsValid());
    };
    const auto keepData = [&](SDataBuffer& kept, uint32_t subresource) {
        return Accept((kept = SDataBuffer::From(setup_.device, description, subresource)).IsLive());
    };
    switch (uint32_t{description.CompressedBufferType}) {
    case D3DDDIFMT_PICTUREPARAMSDATA:
        return Accept(hasParameters_ = parse(&CDecoder::ParsePictureParameters));
    case D3DDDIFMT_INVERSEQUANTIZATIONDATA:
        return Accept(parse(&CDecoder::ParseMatrices));
    case kVc1ExtensionBuffer:
        return Accept(parse(&CDecoder::ParseVc1Extension));
    case kAvcMultiviewBuffer:
        return Accept(parse(&CDecoder::ParseAvcMultiview));
    case D3DDDIFMT_MACROBLOCKDATA:
        return keep(buffers_.macroblocks);
    case D3DDDIFMT_SLICECONTROLDATA:
        return keep(buffers_.slices);
    case D3DDDIFMT_MOTIONVECTORBUFFER:
        return keep(buffers_.vectors);
    case D3DDDIFMT_RESIDUALDIFFERENCEDATA:
    case D3DDDIFMT_BITSTREAMDATA:
        return TakeData(description, bufferCount);
    case D3DDDIFMT_DEBLOCKINGDATA:
        return keepData(buffers_.deblocking, description.BufferIndex);
    case kVc1BitplaneBuffer:
        return keepData(buffers_.bitplanes, 0);
    default:
        return S_OK;
    }
}

HRESULT CDecoder::TakeData(const DXVADDI_DECODEBUFFERDESC& description, uint32_t bufferCount) {
    if (bufferCount < 2)
        return E_INVALIDARG;
    if (setup_.type == ECodecType::Mpeg2Vld &&
        description.DataSize > setup_.widthInMbs * setup_.heightInMbs * kMostBytesOfMpeg2Macroblock)
        return E_OUTOFMEMORY;
    buffers_.data = SDataBuffer::From(setup_.device, description, 0);
    return Accept(buffers_.data.IsLive());
}

HRESULT CDecoder::ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) {
    if (arguments.Function == kStatusFunction && setup_.reportsStatus)
        GetDecodeStatus(GetBytes(arguments.pPrivateOutput));
    return S_OK;
}

void CDecoder::ForgetResource(const D3d::D3DRESOURCE& resource) {
    if (const D3d::D3DRESOURCE* written = resource.GetStandIns().wholePicture)
        ForgetResource(*written);
    ForgetIfSame(renderTarget_, resource);
    ForgetIfSame(secondRenderTarget_, resource);
    ForgetIfSame(buffers_.deblocking.resource, resource);
    ForgetIfSame(buffers_.bitplanes.resource, resource);
    ForgetSurface(resource);
}

HRESULT CDecoder::UseGpuContext(uint32_t slot, uint32_t engine) {
    return setup_.device.CreateGpuContext(slot, engine);
}

HRESULT CDecoder::CreateSemaphores(bool hasSecond) {
    if (!setup_.IsSet(EAdapterFlag::MediaSemaphores) || !setup_.FillsBatchesForEngine())
        return S_OK;
    for (D3DKMT_HANDLE& semaphore : std::span(semaphores_, 1 + hasSecond)) {
        if (!(semaphore = setup_.device.GetDevice().CreateSemaphore(kFrameCount, 0)))
            return E_OUTOFMEMORY;
    }
    return S_OK;
}

bool CDecoder::HandOver(uint32_t signallingSlot, uint32_t waitingSlot, uint32_t semaphore) {
    const D3d::LH_D3DDEVICE& device = setup_.device.GetDevice();
    const auto contextOf = [&](uint32_t slot) {
        return device.GetGpuContextHandle(device.GetGpuContextIndex(slot));
    };
    // Without semaphores the kernel-mode driver orders the contexts by the allocations they name.
    const D3DKMT_HANDLE handle = semaphores_[semaphore];
    return !handle || (device.SignalSemaphore(contextOf(signallingSlot), handle) >= 0 &&
                          device.WaitForSemaphore(contextOf(waitingSlot), handle) >= 0);
}

void CDecoder::BeginWorkload(EPictureCoding coding) {
    setup_.device.workloadTag.BeginPicture();
    ResumeWorkload(coding);
}

void CDecoder::ResumeWorkload(EPictureCoding coding) {
    setup_.device.workloadTag.Set(
        V6HDL::EWorkload::Decode, uint32_t(setup_.type) << 4 | uint32_t(coding));
    (void)setup_.device.GetDevice().Flush(); // a refused batch no longer reads the target
}

void CDecoder::TagExtraWork(EExtraWork work) {
    const uint32_t standard = setup_.usesMfx ? uint32_t(setup_.standard) : 0;
    setup_.device.workloadTag.Set(
        V6HDL::EWorkload::Decode, standard << 8 | uint32_t(setup_.type) << 4 | uint32_t(work));
}

} // namespace Media
