#include "media/decode/mpeg2/assembled_data.h"

namespace Media {

namespace {

constexpr uint32_t kAlignment = 64;
constexpr uint32_t kStartCodeSize = 4;
constexpr uint32_t kHeaderBits = 6;

// The filler slices for the two kinds of quantiser scale, and within each for the two formats of
// intra codes.
constexpr uint8_t kFillerSlices[4][12] = {
    {0x00, 0x00, 0x01, 0x01, 0x52, 0x97, 0xE2, 0x54, 0xA5, 0x22, 0x20, 0x00},
    {0x00, 0x00, 0x01, 0x01, 0x52, 0x97, 0xE2, 0x4D, 0x1A, 0x34, 0x61, 0x86},
    {0x00, 0x00, 0x01, 0x01, 0x72, 0xA7, 0xE2, 0x54, 0xA5, 0x22, 0x20, 0x00},
    {0x00, 0x00, 0x01, 0x01, 0x72, 0xA7, 0xE2, 0x4D, 0x1A, 0x34, 0x61, 0x86},
};

} // namespace

bool CAssembledData::Allocate() {
    const bool isBitstream = setup_.level == EDecodeLevel::Bitstream;
    const uint32_t macroblocks = setup_.GetMaxMacroblocks();
    const uint32_t size = isBitstream ? macroblocks * 512 + 560 : (macroblocks * 3 + 6) * 512;
    capacity_ = size / kAlignment * kAlignment;
    for (COwnedSurface& buffer : buffers_) {
        if (buffer.CreateCodecBuffer(setup_.device, size) < 0)
            return false;
    }
    if (!isBitstream)
        return true;
    fillers_.CreateCodecBuffer(setup_.device, kAlignment);
    const CResourceLock lock(fillers_, D3d::kLockWriteOnly);
    return V6HDL::CCommandWriter(lock.GetBytes()).Write(kFillerSlices);
}

void CAssembledData::Begin() {
    index_ = (index_ + 1) % buffers_.size();
    fill_ = 0;
}

std::optional<SDataRange> CAssembledData::Append(const SDataBuffer& data) {
    if (!HasRoomFor(data.size))
        return std::nullopt;
    const SDataRange place{fill_, data.size};
    if (data.size == 0)
        return place;
    CVideoCommands commands(setup_.device, dialect_, kStreamOutSlot);
    commands.WriteHeader(0, setup_.batchFlags);
    commands.WriteCopyBases(data.resource, data.size, buffers_[index_]);
    commands.WriteCopy(data.size, 0, fill_);
    commands.WriteFlush();
    if (commands.Submit() < 0)
        return std::nullopt;
    fill_ += (data.size + kAlignment - 1) / kAlignment * kAlignment;
    return place;
}

std::optional<SMpeg2Slice> CAssembledData::AppendFiller(uint32_t codingExtension) {
    constexpr uint32_t kSliceSize = sizeof kFillerSlices[0];
    const std::optional<SDataRange> all = Append({fillers_, sizeof kFillerSlices});
    if (!all)
        return std::nullopt;
    const uint32_t which = codingExtension >> 7 & 3;
    return SMpeg2Slice{.address = 0,
        .macroblockCount = 1,
        .start = all->start + which * kSliceSize + kStartCodeSize,
        .size = kSliceSize - kStartCodeSize,
        .firstBit = kHeaderBits,
        .quantiserScaleCode = uint32_t{kFillerSlices[which][kStartCodeSize]} >> 3};
}

} // namespace Media
