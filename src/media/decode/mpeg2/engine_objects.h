// Writes the slices or macroblocks of one MPEG-2 picture as objects of the video engine. The engine
// must be told of every macroblock, so this fills in those that the stream leaves out.
#pragma once

#include <optional>

#include "commands/command_writer.h"
#include "commands/video_mpeg2.h"
#include "media/decode/mpeg2/macroblocks.h"
#include "media/decode/mpeg2/slices.h"

namespace Media {

// A range of the data that the picture's objects count from.
struct SDataRange {
    uint32_t start = 0;
    uint32_t size = 0;
};

// An object whose place lies outside the picture, or whose data lies outside the buffer, fails the
// batch.
class CMpeg2Objects {
public:
    CMpeg2Objects() = default;
    // On generation 7.5 each slice also tells where the next begins.
    CMpeg2Objects(const SPicture& picture, uint32_t nextAddress, bool tellsNextSlices)
        : width_(picture.widthInMbs), count_(picture.GetMacroblockCount()),
          isIntra_(picture.IsIntra()), isPredicted_(picture.IsPredicted()),
          isField_(picture.IsField()), isBottomField_(picture.IsBottomField()),
          tellsNextSlices_(tellsNextSlices), next_(nextAddress) {}

    // The macroblock that the engine expects.
    uint32_t GetNextAddress() const { return next_; }
    bool IsComplete() const { return next_ == count_; }
    // Sets a macroblock to fill gaps with; only its place in the data matters. Without a filler the
    // slice before a gap is used again.
    void SetFiller(const SMpeg2Slice& filler) { filler_ = filler; }
    bool HasFiller() const { return filler_.has_value(); }

    void WriteSlices(
        V6HDL::CCommandWriter& batch, std::span<const SMpeg2Slice> slices, SDataRange data);
    void FillWithSlices(V6HDL::CCommandWriter& batch, uint32_t end);

    void WriteMacroblocks(V6HDL::CCommandWriter& batch, const CMpeg2Macroblocks& macroblocks,
        SDataRange data, bool fillsGaps);
    void FillWithMacroblocks(V6HDL::CCommandWriter& batch, uint32_t end);

private:
    V6HDL::Mpeg2SliceData MakeSlice(const SMpeg2Slice& slice, bool isLast) const;
    V6HDL::Mpeg2Macroblock MakeStill() const;
    V6HDL::Mpeg2Macroblock MakeMacroblock(
        const CMpeg2Macroblocks& macroblocks, uint32_t index) const;
    void WriteEmpty(V6HDL::CCommandWriter& batch, V6HDL::Mpeg2Macroblock object, uint32_t end);

    uint32_t width_ = 1;
    uint32_t count_ = 0;
    bool isIntra_ = true;
    bool isPredicted_ = false;
    bool isField_ = false;
    bool isBottomField_ = false;
    bool tellsNextSlices_ = false;
    uint32_t next_ = 0;
    std::optional<SMpeg2Slice> filler_;
    SMpeg2Slice lastSlice_{};
    V6HDL::Mpeg2Macroblock lastMacroblock_;
};

} // namespace Media
