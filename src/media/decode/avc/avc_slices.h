// Sorts the slices of an AVC call into those that can be decoded and those that are passed over,
// and tells what follows from them for the picture.
#pragma once

#include <optional>

#include "media/decode/avc/avc_picture.h"
#include "media/decode/compressed_buffers.h"

namespace Media {

enum class EAvcSliceType : uint32_t { P, B, I };

// A type that doesn't exist counts as P.
EAvcSliceType GetSliceType(const DXVA_Slice_H264_Long& slice);
uint32_t GetListCount(const DXVA_Slice_H264_Long& slice);
// How many entries of list 0 or 1 count; none where the type has no such list.
uint32_t CountReferences(const DXVA_Slice_H264_Long& slice, uint32_t list);
bool HasExplicitWeights(const SAvcPicture& picture, const DXVA_Slice_H264_Long& slice);

// The coding that the long records tell; for the workload tag.
EPictureCoding GetPictureCoding(std::span<const DXVA_Slice_H264_Long> slices);
bool CodecHal_DecideAvcDeblocking(
    const SDecoderSetup& setup, const SAvcPicture& picture, const SCompressedBuffers& buffers);

// Whether a slice without bytes must stand for the macroblocks before the first slice of a call.
bool NeedsLeadingAvcSlice(const SDecoderSetup& setup, const SAvcPicture& picture);

// A slice that lies within the bitstream. A long one also begins within the picture and has lists
// of at most 32 entries.
struct SAvcSlice {
    DXVA_Slice_H264_Long* record; // null for a short slice
    uint32_t location;            // where its start code lies
    // For a long slice: the bytes from its start code to the byte in which its macroblocks begin.
    uint32_t headerSize;
    uint32_t size; // what follows the header
};

class CAvcSlices {
public:
    bool Allocate(const SDecoderSetup& setup) {
        return slices_.Allocate(setup.GetMaxMacroblocks());
    }

    // Reads the slices of a call. False when there are more slices than macroblocks. In the
    // application's long records NumMbsForSlice becomes the first macroblock of the next good
    // slice, 0 after the last.
    bool Read(
        const SDecoderSetup& setup, const SAvcPicture& picture, const SCompressedBuffers& buffers);
    std::span<const SAvcSlice> GetGoodSlices() const { return {slices_.data(), count_}; }

    // For hardware whose weights have eight bits: puts a value that no slice uses in the place of
    // 128 in the long records, and answers it. Nothing where no weight is 128.
    std::optional<int8_t> ReplaceWeight128(const SAvcPicture& picture) const;

private:
    void ReadLong(const SDecoderSetup& setup, const SAvcPicture& picture,
        DXVA_Slice_H264_Long& record, const SDataBuffer& data);

    CHeapArray<SAvcSlice> slices_;
    uint32_t count_ = 0;
};

} // namespace Media
