// The macroblock records of a VC-1 call, and what the objects of every generation derive from them.
#pragma once

#include "media/decode/compressed_buffers.h"
#include "media/decode/picture_parameters.h"

namespace Media {

class CVc1Macroblocks {
public:
    // In a pattern of luma blocks bit 3 stands for block 0.
    static constexpr uint32_t kAllBlocks = 15;

    CVc1Macroblocks(const SMpegPicture& picture, const CRecordBuffer& buffer);

    // False when the application states more macroblocks than the buffer holds.
    bool IsValid() const { return count_ <= capacity_; }
    uint32_t GetCount() const { return count_; }
    DXVA_MBctrl_I& operator[](uint32_t index) const {
        return picture_.IsIntra() ? buffer_.GetRecords<DXVA_MBctrl_I>()[index]
                                  : GetPredicted(index);
    }
    DXVA_MBctrl_P& GetPredicted(uint32_t index) const {
        return buffer_.GetRecords<DXVA_MBctrl_P>()[index];
    }

    bool IsIntra(uint32_t index) const {
        return picture_.IsIntra() || (*this)[index].wMBtype & DXVA_MBctrl_I::kIntra;
    }
    // The luma blocks that are smoothed with their neighbours. No blocks for an index that has no
    // record.
    uint32_t GetOverlappingBlocks(uint32_t index) const;
    // The transform of each of the six blocks with its coded sub-blocks, a byte each.
    uint64_t GetTransforms(uint32_t index, bool reordersSubBlocks) const;

private:
    const SMpegPicture& picture_;
    const CRecordBuffer& buffer_;
    uint32_t count_;
    uint32_t capacity_;
};

} // namespace Media
