#include "media/decode/jpeg/jpeg_decoder.h"

#include "media/decode/picture.h"
#include "media/os/dxva_registry.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

constexpr uint32_t kFirstProductWithPatches = 13;
constexpr uint32_t kBitstreamMode = 4;
constexpr uint32_t kJpegWork = 0xC1;
// The bytes for header, pipe and four quantisation tables; and those that each bitstream buffer
// adds.
constexpr uint32_t kPictureBytes = 768;
constexpr uint32_t kRunBytes = 4 * IndirectBases::kWideWordCount;

void WriteBitstreamBase(CVideoCommands& commands, const SDataBuffer& bitstream) {
    WithAddresses<IndirectBases> bases;
    bases[bases.kBitstream] = commands.Read(bitstream.resource);
    bases.SetBound(bases.kBitstream, bitstream.size);
    commands.WriteAddressed(bases);
}

} // namespace

JpegDecodeDevice::JpegDecodeDevice(CMediaDevice& device)
    : CResourceObserver(device), device_(device),
      dialect_(device, MediaHw_InitCaps(device.GetAdapterInfo())) {
    dialect_.usesPatches = device.GetAdapterInfo().GetProductCode() >= kFirstProductWithPatches;
    dialect_.patchIds = {};
}

HRESULT JpegDecodeDevice::Open() {
    // The context stays with the device: the targets remember who has written them.
    return device_.GetGeneration() >= Dovr3D::kGeneration6 &&
                   scanCommands_.Allocate(kScanCommandBytes) &&
                   device_.CreateGpuContext(kVideoSlot, kVideoEngine) >= 0
               ? S_OK
               : E_FAIL;
}

HRESULT JpegDecodeDevice::SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET& arguments) {
    ForgetPicture(); // if the application hasn't ended its frame
    renderTarget_ =
        MediaOsSurface::FromHandle(device_, arguments.hRenderTarget, arguments.SubResourceIndex);
    return renderTarget_.IsLive() ? S_OK : E_INVALIDARG;
}

HRESULT JpegDecodeDevice::EndFrame(D3DDDIARG_DECODEENDFRAME& arguments) {
    if (!arguments.pHandleComplete)
        return E_INVALIDARG;
    // Clients of this decoder have room for the whole record where others expect a handle.
    std::memcpy(arguments.pHandleComplete, &status_, sizeof status_);
    ForgetPicture();
    return S_OK;
}

void JpegDecodeDevice::ForgetPicture() {
    scansDecoded_ = 0;
    open_.reset();
}

HRESULT JpegDecodeDevice::Execute(const D3DDDIARG_DECODEEXECUTE& arguments) {
    if (!std::exchange(hasReportedMode_, true))
        MediaOs_WriteReportValue("JPEG Decode Mode", kBitstreamMode);
    if (arguments.NumCompBuffers && !arguments.pCompressedBuffers)
        return E_INVALIDARG;
    std::span<const SJpegScanRecord> scans;
    for (const auto& description :
        std::span(arguments.pCompressedBuffers, arguments.NumCompBuffers)) {
        if (!description.hBuffer || !TakeBuffer(description, scans))
            return E_INVALIDARG;
    }
    if (scans.empty())
        return S_OK;

    // A call that fails may be repeated, so it leaves the picture as the calls before have.
    std::optional<SOpenPicture> open = open_;
    if (!open) {
        const auto firstRows = picture_->PlaceIn(renderTarget_);
        if (!firstRows)
            return E_INVALIDARG;
        open = SOpenPicture{*picture_, renderTarget_, *firstRows, tables_.quantisation};
        status_.pitch = renderTarget_.pitch;
    }
    if (const HRESULT result = AddScans(*open, scans); result < 0)
        return result;
    const uint32_t scansDecoded = scansDecoded_ + scans.size();
    if (scansDecoded >= open->picture.GetParameters().scanCount) {
        if (const HRESULT result = Submit(*open); result < 0)
            return result;
        open.reset();
    }
    open_ = open;
    scansDecoded_ = scansDecoded;
    return S_OK;
}

bool JpegDecodeDevice::TakeBuffer(
    const DXVADDI_DECODEBUFFERDESC& description, std::span<const SJpegScanRecord>& scans) {
    const bool hasScans = uint32_t{description.CompressedBufferType} == kJpegScanBuffer;
    const CRecordBuffer records(device_, description, hasScans ? description.DataOffset : 0);
    switch (uint32_t{description.CompressedBufferType}) {
    case kJpegPictureBuffer: {
        auto* parameters = records.GetRecord<SJpegParameters>();
        picture_ = parameters ? CJpegPicture::From(*parameters) : std::nullopt;
        if (picture_)
            *parameters = picture_->GetParameters();
        return picture_.has_value();
    }
    case kJpegQuantisationBuffer:
        return records.IsValid() &&
               tables_.LoadQuantTables(records.GetRecords<SJpegQuantisationRecord>());
    case kJpegHuffmanBuffer:
        return records.IsValid() &&
               tables_.LoadHuffmanTables(records.GetRecords<SJpegHuffmanRecord>());
    case kJpegScanBuffer:
        if (picture_ && scansDecoded_ < picture_->GetParameters().scanCount)
            scans = records.GetRecords<SJpegScanRecord>();
        return picture_ && records.IsValid();
    case D3DDDIFMT_BITSTREAMDATA:
        bitstream_ = SDataBuffer::From(device_, description, description.BufferIndex);
        return bitstream_.IsLive();
    default:
        return true;
    }
}

HRESULT JpegDecodeDevice::AddScans(SOpenPicture& open, std::span<const SJpegScanRecord> scans) {
    const SRun last = open.runCount ? open.runs[open.runCount - 1] : SRun{};
    CCommandWriter writer({scanCommands_.data(), scanCommands_.size()}, last.end);
    SLoadedTables loaded;
    for (const SJpegScanRecord& scan : scans) {
        if (!WriteScan(writer, open, scan, loaded))
            return E_INVALIDARG;
    }
    const bool goesOn = last.bitstream.resource == bitstream_.resource;
    if (!writer.Fits() || (!goesOn && open.runCount == kMostBitstreams))
        return E_OUTOFMEMORY;
    open.runCount += !goesOn;
    open.runs[open.runCount - 1] = {
        {bitstream_.resource, std::max(bitstream_.size, goesOn ? last.bitstream.size : 0)},
        writer.GetOffset()};
    return S_OK;
}

bool JpegDecodeDevice::WriteScan(
    CCommandWriter& writer, const SOpenPicture& open, SJpegScanRecord scan, SLoadedTables& loaded) {
    if (!scan.componentCount || scan.componentCount > std::size(scan.componentIds) ||
        !bitstream_.IsLive() || !bitstream_.Contains(scan.dataOffset, scan.dataSize))
        return false;
    uint32_t planes = 0;
    SLoadedTables needed;
    for (uint32_t k = 0; k < scan.componentCount; ++k) {
        const std::optional plane = open.picture.FindPlane(scan.componentIds[k]);
        const std::pair selectors(scan.dcTables[k], scan.acTables[k]);
        if (!plane || std::max(selectors.first, selectors.second) >= SJpegTables::kHuffmanCount)
            return false;
        planes |= 1 << *plane;
        status_.planeOffsets[*plane] = open.firstRows[*plane] * open.target.pitch;
        const bool isChroma = *plane > 0;
        // Both chroma planes of a scan are decoded with one pair of Huffman tables.
        if (std::exchange(needed[isChroma], selectors).value_or(selectors) != selectors)
            return false;
        if (std::exchange(loaded[isChroma], selectors) != selectors) {
            writer.Write(JpegHuffman{.isChroma = isChroma,
                .dc = tables_.dc[selectors.first],
                .ac = tables_.ac[selectors.second]});
        }
    }
    JpegScan object;
    object.Set(object.kSize, scan.dataSize);
    object.Set(object.kStart, scan.dataOffset);
    object.Set(object.kColumn, scan.column);
    object.Set(object.kRow, scan.row);
    object.Set(object.kMcuCount, scan.mcuCount);
    object.Set(object.kPlanes, planes);
    object.Set(object.kIsInterleaved, scan.componentCount > 1);
    object.Set(object.kRestartInterval, scan.restartInterval);
    writer.Write(object);
    return true;
}

void JpegDecodeDevice::WritePicture(CVideoCommands& commands, const SOpenPicture& open) const {
    PipeMode mode = dialect_.MakePipeMode();
    mode.Set(mode.kCodec, EVideoCodec::Jpeg);
    mode.Set(mode.kWritesBeforeDeblocking, true);
    mode.Set(mode.kReportsErrors, true);
    auto buffers = dialect_.MakePipeBuffers();
    buffers[buffers.kBeforeDeblocking] = commands.Listed(open.target);

    commands.WriteFlush();
    commands.Write(mode, open.picture.DescribeSurface(open.target.pitch, open.firstRows));
    commands.WriteAddressed(buffers);
    WriteBitstreamBase(commands, open.runs[0].bitstream);
    commands.Write(open.picture.Describe());
    const SJpegParameters& parameters = open.picture.GetParameters();
    for (uint32_t component = 0; component < parameters.componentCount; ++component)
        commands.Write(
            QuantMatrix(component, open.quantisation[parameters.quantisationTables[component]]));
}

HRESULT JpegDecodeDevice::Submit(const SOpenPicture& open) {
    const std::span runs(open.runs.data(), open.runCount);
    device_.workloadTag.Set(EWorkload::Decode, kJpegWork);
    device_.workloadTag.BeginPicture();
    if (!device_.WaitForResources(kVideoSlot, open.target, D3d::EGpuUse::Write))
        return E_OUTOFMEMORY;
    CVideoCommands commands(device_, dialect_);
    if (!commands.EnsureSpace(kPictureBytes + runs.size() * kRunBytes + runs.back().end,
            dialect_.usesPatches ? 1 + 2 * runs.size() : 0, 0, {}))
        return E_OUTOFMEMORY;
    commands.WriteHeader();
    WritePicture(commands, open);
    for (uint32_t start = 0; const SRun& run : runs) {
        if (start)
            WriteBitstreamBase(commands, run.bitstream);
        commands.WriteBytes(scanCommands_.data() + start, run.end - start);
        start = run.end;
    }
    return commands.Submit() >= 0 ? S_OK : E_OUTOFMEMORY;
}

void JpegDecodeDevice::ForgetResource(const D3d::D3DRESOURCE& resource) {
    ForgetIfSame(renderTarget_, resource);
    ForgetIfSame(bitstream_.resource, resource);
    if (!open_)
        return;
    ForgetIfSame(open_->target, resource);
    for (SRun& run : open_->runs)
        ForgetIfSame(run.bitstream.resource, resource);
}

} // namespace Media
