#include "media/decode/codec_layer/codec_decoder.h"

namespace Media {

namespace {

// Bytes for the header, the status commands and the second words of long addresses. They are added
// to the size of a picture's own commands.
constexpr uint32_t kFrameBytes = 512;
// How many patch entries a picture gets room for. It is enough for two pictures: slices name no
// memory.
constexpr uint32_t kPatchCount = 128;

} // namespace

HRESULT CodecDecoder::Initialize() {
    // The decoder takes the GPU context before the codec layer takes its share of it, as it must
    // keep the context for longer.
    const bool isReady = UseGpuContext(kVideoSlot, kVideoEngine) >= 0 && hw_.Initialize() >= 0 &&
                         (!setup_.reportsStatus || (status_.Allocate(setup_.device) &&
                                                       reports_.Allocate(status_.kEntryCount)));
    return isReady ? S_OK : E_OUTOFMEMORY;
}

bool CodecDecoder::BeginPicture(
    CVideoCommands& commands, uint32_t pictureBytes, uint32_t sliceBytes, uint32_t sliceCount) {
    if (!commands.EnsureSpace(kFrameBytes + pictureBytes + (sliceCount + 1) * sliceBytes,
            hw_.GetDialect().usesPatches ? kPatchCount : 0, 0, hw_.GetBatchFlags()))
        return false;
    hw_.WriteCommandBufferHeader(commands);
    commands.WriteFlush(true);
    status_.StartStatus(commands);
    return commands.Fits();
}

HRESULT CodecDecoder::FinishPicture(
    CVideoCommands& commands, const SPicture& picture, uint32_t index, uint32_t statusId) {
    const SCodecReport::SPictureName name{{}, index, picture.structure};
    status_.EndStatus(commands,
        {statusId, 0, name, name, ECodecStatus::Unavailable, picture.GetMacroblockCount()});
    if (commands.Submit() < 0)
        return E_FAIL;
    // The picture has been submitted, so a tag that can't be is no failure: the next picture's tag
    // tells of this one, too.
    status_.SubmitStatusTag(commands, hw_.GetBatchFlags());
    return S_OK;
}

std::span<const SCodecReport> CodecDecoder::QueryStatus(size_t count) {
    const std::span reports(reports_.data(), std::min<size_t>(count, reports_.size()));
    return reports.first(status_.QueryStatus(reports));
}

} // namespace Media
