#include "media/decode/codec_layer/avc_decoder.h"

#include "commands/memory_commands.h"
#include "media/os/guids.h"

namespace Media {

using namespace V6HDL;

HRESULT CodecAvcDecoder::Initialize() {
    if (const HRESULT result = CodecDecoder::Initialize(); result < 0)
        return result;
    const bool conceals = CAvcExtraPicture::IsWanted(setup_);
    const SAvcBufferSizes sizes(setup_, conceals);
    const auto create = [&](COwnedSurface& buffer, uint32_t size) {
        return buffer.CreateBuffer(setup_.device, size) >= 0;
    };
    const bool isAllocated =
        slices_.Allocate(setup_) && create(deblockingScratch_, setup_.GetMaxMacroblocks() * 384) &&
        create(mpcScratch_, setup_.widthInMbs * 128) &&
        (!conceals || extraPicture_.Allocate(setup_.device)) &&
        create(intraScratch_, sizes.rowStore) && create(mprScratch_, 2 * sizes.rowStore) &&
        std::ranges::all_of(
            mvBuffers_, [&](COwnedSurface& buffer) { return create(buffer, sizes.slot); });
    return isAllocated ? S_OK : E_OUTOFMEMORY;
}

bool CodecAvcDecoder::ParsePictureParameters(const CRecordBuffer& buffer) {
    if (setup_.type != ECodecType::AvcMultiviewVld) {
        const auto* parameters = buffer.GetRecord<DXVA_PicParams_H264_Common>();
        return parameters &&
               parser_.Parse(*parameters, GetTargetFor(parameters->wFrameHeightInMbsMinus1 + 1));
    }
    const auto* parameters = buffer.GetRecord<DXVA_PicParams_H264_MVC>();
    if (!parameters ||
        !parser_.Parse(*parameters, GetTargetFor(parameters->wFrameHeightInMbsMinus1 + 1)))
        return false;
    views_.Parse(*parameters);
    return true;
}

HRESULT CodecAvcDecoder::DecodePicture(const SCompressedBuffers& buffers) {
    constexpr ECodecMode kMode = ECodecMode::AvcVld;
    const SAvcPicture& picture = parser_.GetPicture();
    if (!parser_.HasSurfaces() || !slices_.Read(setup_, picture, buffers))
        return E_INVALIDARG;

    const uint32_t sliceBytes = hw_.GetSliceCommandSize(kMode);
    uint32_t pictureBytes = hw_.GetPictureCommandSize(kMode);
    if (extraPicture_.IsAllocated())
        pictureBytes += pictureBytes + 2 * sliceBytes;
    CVideoCommands commands = hw_.GetCommandBuffer();
    if (!AcquireTarget(picture, kVideoSlot) ||
        !BeginPicture(commands, pictureBytes, sliceBytes, slices_.GetGoodSlices().size() + 1))
        return E_FAIL;

    const CAvcCommands avc(commands, setup_, picture, &parser_,
        {.remapsPictureIds = views_.RemapsPictureIds(),
            .isPublicMode = setup_.guid != kAvcVldGuid && setup_.guid != kAvcVldFilmGrainGuid,
            .marksMissingReferences = false,
            .views = views_.Get()});
    WritePicture(commands, avc,
        {.mode = kMode,
            .deblocks = Deblocks(buffers),
            .hasShortSlices = setup_.usesShortSlices,
            .target = picture.target,
            .data = buffers.data});
    ForEachEngineSlice(setup_, picture, slices_,
        [&](const SAvcEngineSlice& slice) { WriteSlice(commands, avc, slice); });
    if (extraPicture_.IsAllocated())
        ConcealPicture(commands);
    const HRESULT result = FinishPicture(commands, picture, picture.parameters.CurrPic.GetIndex(),
        picture.parameters.StatusReportFeedbackNumber);
    if (result >= 0)
        parser_.NoteSubmitted();
    return result;
}

// The registry's deblocking mode has no say here.
bool CodecAvcDecoder::Deblocks(const SCompressedBuffers& buffers) const {
    constexpr uint32_t kNoDeblocking = 1;
    return setup_.usesShortSlices ||
           std::ranges::any_of(
               buffers.slices.GetRecords<DXVA_Slice_H264_Long>(), [](const auto& slice) {
                   return slice.disable_deblocking_filter_idc != kNoDeblocking;
               });
}

uint32_t CodecAvcDecoder::FindSameInstant() const {
    const SAvcPicture& picture = parser_.GetPicture();
    uint32_t positions = 0;
    for (uint32_t position = 0; position < kAvcFrameStoreCount; ++position) {
        if (picture.references[position] != SAvcPicture::kNoReference &&
            picture.parameters.FieldOrderCntList[position][0] ==
                picture.parameters.CurrFieldOrderCnt[0])
            positions |= 1 << position;
    }
    return positions;
}

void CodecAvcDecoder::WritePicture(
    CVideoCommands& commands, const CAvcCommands& avc, SCodecPipe pipe) const {
    pipe.intraRowStore = &intraScratch_;
    pipe.deblockingRowStore = &deblockingScratch_;
    pipe.mpcRowStore = &mpcScratch_;
    pipe.mprRowStore = &mprScratch_;
    WithAddresses<PipeBuffers> buffers = hw_.GetDialect().MakePipeBuffers();
    avc.SetReferences(buffers);
    hw_.WritePipe(commands, pipe, buffers);

    if (setup_.caps.IsVorn7_5())
        avc.WritePictureIds();
    else
        commands.Write(Idle());
    avc.WritePicture();
    avc.WriteMatrices(scalingLists_);

    CAvcCommands::SSlotAddresses slots;
    for (uint32_t slot = 0; slot < slots.size(); ++slot)
        slots[slot] = commands.Listed(mvBuffers_[slot]);
    CAvcCommands::SDirectMode direct = avc.DescribeDirectMode(slots);
    avc.AddReferences(direct, slots);
    commands.WriteAddressed(direct);
}

void CodecAvcDecoder::WriteSlice(
    CVideoCommands& commands, const CAvcCommands& avc, const SAvcEngineSlice& slice) const {
    const bool isLast = !slice.next;
    if (slice.record) {
        avc.WriteReferenceLists(*slice.record);
        avc.WriteWeights(*slice.record);
        commands.Write(avc.DescribeSlice(slice, isLast));
    } else {
        avc.WriteFrameStores(FindSameInstant());
        if (!isLast)
            avc.WriteNextSlice(*slice.next);
    }
    avc.WriteSliceData(slice, isLast);
    commands.WriteFlush();
    if (isLast && hw_.GetDialect().isVorn6) {
        commands.Write(avc.MoveBehindPicture(avc.DescribeSlice(slice, false)), AvcSliceData());
        commands.WriteFlush();
    }
}

void CodecAvcDecoder::ConcealPicture(CVideoCommands& commands) {
    const SAvcPicture picture = extraPicture_.Describe();
    const CAvcCommands avc(commands, setup_, picture);
    const MediaOsResource& bitstream = extraPicture_.GetBitstream();
    commands.WriteFlush(true);
    WritePicture(commands, avc,
        {.mode = ECodecMode::AvcVld,
            .target = picture.target,
            .data = {bitstream, bitstream.GetSize()}});
    WriteSlice(commands, avc, extraPicture_.GetSlice());
}

void CodecAvcDecoder::GetDecodeStatus(std::span<uint8_t> entries) {
    constexpr size_t kEntryBytes = sizeof(DXVA_Status_H264);
    entries = entries.first(entries.size() / kEntryBytes * kEntryBytes);
    std::ranges::fill(entries, 0);
    for (const SCodecReport& report : QueryStatus(entries.size() / kEntryBytes)) {
        SAvcPicture picture;
        picture.parameters.StatusReportFeedbackNumber = report.statusId;
        picture.parameters.CurrPic.bPicEntry = report.decoded.index;
        picture.structure = report.decoded.structure;
        DXVA_Status_H264 status = picture.MakeStatus();
        status.bStatus = uint8_t(report.status);
        if (report.status != ECodecStatus::InFlight)
            WriteRecord(entries, status);
        entries = entries.subspan(kEntryBytes);
    }
}

} // namespace Media
