#include "media/decode/mpeg2/engine_objects.h"

namespace Media {

using namespace V6HDL;

Mpeg2SliceData CMpeg2Objects::MakeSlice(const SMpeg2Slice& slice, bool isLast) const {
    const uint32_t end = slice.GetEnd();
    Mpeg2SliceData object;
    object.Set(object.kSize, slice.size);
    object.Set(object.kStart, slice.start);
    object.Set(object.kColumn, slice.address % width_);
    object.Set(object.kRow, slice.address / width_);
    object.Set(object.kMacroblockCount, slice.macroblockCount);
    object.Set(object.kEndsRow, end / width_ != slice.address / width_);
    object.Set(object.kIsLastSlice, isLast && end == count_);
    object.Set(object.kEndsPicture, isLast && end == count_);
    object.Set(object.kFirstBit, slice.firstBit);
    object.Set(object.kQuantiserScaleCode, slice.quantiserScaleCode);
    if (tellsNextSlices_) {
        object.Set(object.kNextColumn, end % width_);
        object.Set(object.kNextRow, end / width_);
    }
    return object;
}

void CMpeg2Objects::WriteSlices(
    CCommandWriter& batch, std::span<const SMpeg2Slice> slices, SDataRange data) {
    for (const SMpeg2Slice& slice : slices) {
        SMpeg2Slice moved = slice;
        moved.start += data.start;
        // A gap is filled with the slice before it. A gap before the first slice is filled with
        // that one.
        if (!lastSlice_.size)
            lastSlice_ = moved;
        FillWithSlices(batch, slice.address);
        lastSlice_ = moved;
        batch.Write(MakeSlice(lastSlice_, &slice == &slices.back()));
        next_ = slice.GetEnd();
    }
}

void CMpeg2Objects::FillWithSlices(CCommandWriter& batch, uint32_t end) {
    SMpeg2Slice filler = filler_.value_or(lastSlice_);
    filler.macroblockCount = 1;
    for (; next_ < end && batch.Fits(); ++next_) {
        filler.address = next_;
        batch.Write(MakeSlice(filler, true));
    }
}

// A macroblock that is like the reference at the same place.
Mpeg2Macroblock CMpeg2Objects::MakeStill() const {
    constexpr uint32_t kBothFromBottom = 3;
    Mpeg2Macroblock object;
    object.Set(object.kIntra, false);
    object.Set(object.kForward, true);
    object.Set(object.kMotionType, isField_ ? object.kOneVectorInField : object.kOneVectorInFrame);
    object.Set(object.kFieldSelects, isBottomField_ ? kBothFromBottom : 0);
    return object;
}

Mpeg2Macroblock CMpeg2Objects::MakeMacroblock(
    const CMpeg2Macroblocks& macroblocks, uint32_t index) const {
    const DXVA_MBctrl_I& record = macroblocks[index];
    // Where nothing moves, an application may tell no direction, as the stream does.
    if (!isIntra_ && !(record.wMBtype & (record.kIntra | record.kForward | record.kBackward))) {
        Mpeg2Macroblock still = MakeStill();
        still.Set(still.kFieldTransform, record.wMBtype & record.kFieldResidual);
        return still;
    }
    Mpeg2Macroblock object;
    object.Set(object.kFieldTransform, record.wMBtype & record.kFieldResidual);
    object.Set(object.kIntra, isIntra_ || record.wMBtype & record.kIntra);
    object.Set(object.kForward, record.wMBtype & record.kForward);
    object.Set(object.kBackward, record.wMBtype & record.kBackward);
    object.Set(object.kMotionType, record.GetMotionType());
    object.Set(object.kFieldSelects, isIntra_ ? 0 : record.GetFieldSelects());
    for (uint32_t which = 0; const uint32_t vector : macroblocks.GetVectors(index))
        object.Set(object.Vector(which++), vector);
    return object;
}

void CMpeg2Objects::WriteMacroblocks(
    CCommandWriter& batch, const CMpeg2Macroblocks& macroblocks, SDataRange data, bool fillsGaps) {
    for (uint32_t index = 0; index < macroblocks.GetCount() && batch.Fits(); ++index) {
        const DXVA_MBctrl_I record = macroblocks[index];
        const uint32_t address = record.wMBaddress;
        const uint32_t end = address + record.GetSkipCount() + 1;
        if (end > count_)
            return batch.Fail();
        if (fillsGaps)
            FillWithMacroblocks(batch, address);
        next_ = address;
        Mpeg2Macroblock object = lastMacroblock_ = MakeMacroblock(macroblocks, index);
        if (record.GetSkipCount()) {
            WriteEmpty(batch, object, end);
            continue;
        }
        const uint32_t bytes =
            macroblocks.GetCoefficientBytes(record) & object.kCoefficientBytes.Mask();
        if (bytes && record.GetDataOffset() + bytes > data.size)
            return batch.Fail();
        object.Set(object.kCoefficientBytes, bytes);
        object.Set(object.kCoefficientStart, data.start + record.GetDataOffset());
        object.Set(object.kCodedBlocks, record.GetCodedBlocks());
        object.Set(object.kColumn, address % width_);
        object.Set(object.kRow, address / width_);
        object.Set(object.kLastColumn, end % width_ == 0);
        batch.Write(object);
        next_ = end;
    }
}

// Missing macroblocks are what the standard calls skipped: in a predicted picture they are like the
// reference, and in a bidirectional one they move as the macroblock before them, but as a whole.
void CMpeg2Objects::FillWithMacroblocks(CCommandWriter& batch, uint32_t end) {
    const Mpeg2Macroblock last = lastMacroblock_;
    if (isIntra_)
        return WriteEmpty(batch, last, end);
    Mpeg2Macroblock object = MakeStill();
    if (isPredicted_ || last.Get(last.kIntra))
        return WriteEmpty(batch, object, end);
    object.Set(object.kForward, last.Get(last.kForward));
    object.Set(object.kBackward, last.Get(last.kBackward));
    // A vector into a field of a frame counts every second row.
    const bool isFieldInFrame = !isField_ && last.Get(last.kMotionType) != last.kOneVectorInFrame;
    for (const uint32_t which : {0, 1}) {
        const uint32_t vector = last.Get(last.Vector(which));
        object.Set(
            object.Vector(which), (vector & 0xFFFF0000) << isFieldInFrame | (vector & 0xFFFF));
    }
    WriteEmpty(batch, object, end);
}

void CMpeg2Objects::WriteEmpty(CCommandWriter& batch, Mpeg2Macroblock object, uint32_t end) {
    for (; next_ < end && batch.Fits(); ++next_) {
        object.Set(object.kColumn, next_ % width_);
        object.Set(object.kRow, next_ / width_);
        object.Set(object.kLastColumn, (next_ + 1) % width_ == 0);
        batch.Write(object);
    }
}

} // namespace Media
