/*
 * Turns the slice records of a call into a list of macroblock addresses, byte ranges and starting
 * bits. Each record is tested against the picture and the data, and one that fails is passed over
 * or, under some adapter flags, ends the list. The list is rebuilt by each call in an array that
 * Allocate must have sized before.
 */
#include "media/decode/mpeg2/slices.h"

#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

constexpr uint32_t kPositionMask = 0x7F;
constexpr uint32_t kUnknownColumn = 0xFFFF;
constexpr uint64_t kLongestSlice = 0x1FFE0;

} // namespace

HRESULT CMpeg2Slices::Read(
    const SDecoderSetup& setup, const SPicture& picture, const SCompressedBuffers& buffers) {
    count_ = 0;
    const std::span<DXVA_SliceInfo> records = buffers.slices.GetRecords<DXVA_SliceInfo>();
    // A record adds at most one entry, so this bound keeps count_ within the array.
    if (records.size() > slices_.size())
        return E_INVALIDARG;
    const bool checksOrder = setup.usesMfx && setup.IsSet(EAdapterFlag::CheckMpeg2SliceOrder);
    const bool checksLength = setup.IsSet(EAdapterFlag::PartialMpeg2Pictures);
    CResourceLock bitstream;
    if (setup.IsSet(EAdapterFlag::TrimMpeg2Slices) &&
        !(bitstream = CResourceLock(buffers.data.resource, D3d::kLockReadOnly)))
        return E_OUTOFMEMORY;

    const uint32_t width = picture.widthInMbs;
    uint32_t expected = 0;
    DXVA_SliceInfo* lastGood = nullptr;
    for (DXVA_SliceInfo& record : records) {
        const DXVA_SliceInfo slice = record;
        // The mask alone would turn 0xFFFF into column 127.
        const uint32_t column = slice.wHorizontalPosition == kUnknownColumn
                                    ? 0
                                    : slice.wHorizontalPosition & kPositionMask;
        const uint32_t row = slice.wVerticalPosition & kPositionMask;
        const uint32_t address = row * width + column;
        const bool isOutside = column >= width || row >= picture.heightInMbs;
        // Nothing that follows a slice in the wrong place is trusted.
        if (checksOrder && lastGood && (address < expected || isOutside))
            break;
        if (isOutside)
            continue;
        // A slice ends with its row. Players count its macroblocks on to the next slice that has
        // reached them.
        const uint32_t macroblocks = std::min<uint32_t>(slice.wNumberMBsInSlice, width - column);
        expected = address + macroblocks;
        if (checksLength && macroblocks == 0)
            break;

        // Adding in 64 bits keeps a bit count near the 32-bit limit from wrapping to a tiny size.
        // 1001 bits become 126 bytes.
        uint32_t bytes = std::min((uint64_t{slice.dwSliceBitsInBuffer} + 7) / 8, kLongestSlice);
        const uint32_t headerBytes = slice.wMBbitOffset / 8;
        if (headerBytes >= bytes || !buffers.data.Contains(slice.dwSliceDataLocation, bytes))
            continue;
        while (bitstream && bytes > headerBytes &&
               bitstream.GetBytes()[slice.dwSliceDataLocation + bytes - 1] == 0)
            --bytes;

        // A bit offset of 38 moves the start on by 4 bytes and leaves 6 as the first bit.
        slices_[count_++] = {address, macroblocks, slice.dwSliceDataLocation + headerBytes,
            bytes - headerBytes, slice.wMBbitOffset % 8u, slice.wQuantizerScaleCode};
        if (slice.wHorizontalPosition == kUnknownColumn)
            record.wHorizontalPosition = 0;
        record.bReservedBits = 0;
        lastGood = &record;
    }
    // The loop has cleared the mark on each good record, so only the last one carries it, even if
    // bad records follow.
    if (lastGood)
        lastGood->bReservedBits = 1;
    return S_OK;
}

} // namespace Media
