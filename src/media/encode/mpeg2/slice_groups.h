// The slices of an MPEG-2 picture. Those that continue each other with the same quantiser form a
// group, which the video engine packs with one command, writing the slices' headers itself.
#pragma once

#include <span>

#include "media/encode/bit_writer.h"
#include "media/encode/mpeg2/parameter_records.h"
#include "media/os/media_heap.h"

namespace Media {

class CPackingCommands;

struct SMpeg2CodedSlice {
    SMpeg2SliceParameters parameters;
    // The slice's first record in the macroblock data, where the slices lie one behind the other.
    uint32_t firstRecord;
    bool beginsGroup;
    bool endsGroup;
};

class CSliceGroups {
public:
    // False when memory ran out.
    bool Create(uint32_t macroblockCount) { return slices_.Allocate(macroblockCount); }

    // Copies the caller's records. A quantiser code out of range becomes 1; in the first
    // `mendedCount` records the caller's own is mended, too. False when there are no records or too
    // many.
    bool Take(std::span<uint8_t> records, uint32_t mendedCount);
    // Finds the groups. False when a slice is empty or leaves the picture, or when all slices
    // together have more macroblocks than the picture.
    bool CodecHal_Mpeg2BuildSliceTable(const SEncodeGeometry& size);

    std::span<const SMpeg2CodedSlice> GetSlices() const { return {slices_.data(), count_}; }
    // No less than the bytes that WriteCommands writes, with `headerSize` bytes before the first
    // group.
    uint32_t GetCommandSize(uint32_t headerSize) const;
    uint32_t GetGroupCount() const { return groupCount_; }

    // Makes commands of records that the caller has filled, and ends the batch of each group.
    HRESULT CodecHal_Mpeg2WriteSliceGroups(const MediaOsResource& macroblockData) const;

    struct SGroupCommands {
        SBitRun pictureHeaders;
        bool endsSequence;
        // Whether CodecHal_Mpeg2WriteSliceGroups has prepared the records, which puts one group's
        // end into the next one's first record.
        bool areRecordsPrepared;
    };
    void WriteCommands(CPackingCommands& commands, const SEncodePicture& picture,
        const SGroupCommands& groups) const;

private:
    CHeapArray<SMpeg2CodedSlice> slices_;
    uint32_t count_ = 0;
    uint32_t groupCount_ = 0;
    uint32_t recordCount_ = 0;
};

} // namespace Media
