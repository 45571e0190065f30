#include "media/decode/vc1/engine_objects.h"

#include <bit>

#include "media/decode/vc1/engine_vectors.h"

namespace Media {

using namespace V6HDL;

namespace {

constexpr uint32_t kAllCoded = 63;
constexpr uint32_t kMostCoefficientBytes = 1536;
constexpr uint32_t kBeginsSlice = 1 << 11;

bool HasIntraChroma(uint32_t intraBlocks) {
    return std::popcount(intraBlocks) >= 3;
}

} // namespace

CVc1Objects::CVc1Objects(const SSources& sources, uint32_t firstAddress)
    : sources_(sources), width_(sources.picture.widthInMbs),
      count_(width_ * (sources.picture.IsField() ? (sources.picture.heightInMbs + 1) / 2
                                                 : sources.picture.heightInMbs)),
      next_(firstAddress), endOfRecords_(firstAddress) {}

void CVc1Objects::SetMotion(Vc1Macroblock& object, uint32_t index) const {
    const SMpegPicture& picture = sources_.picture;
    DXVA_MBctrl_P& record = sources_.macroblocks.GetPredicted(index);
    SVc1Motion motion;
    motion.fieldSelects = record.GetFieldSelects();
    if (record.wMBtype & (record.kForward | record.kBackward))
        motion = PrepareVc1MotionVectors(picture, record);
    else
        record.wMBtype |= record.kForward;

    const bool hasFourVectors = record.wMBtype & record.kFourVectors;
    const uint32_t intraBlocks =
        hasFourVectors && picture.IsProgressive() ? record.wPatternCode >> 12 : 0;
    object.Set(object.kFourVectors, hasFourVectors);
    object.Set(object.kFieldSelects, motion.fieldSelects);
    object.Set(object.kIntraBlocks, intraBlocks);
    object.Set(object.kIntraChroma, HasIntraChroma(intraBlocks));
    object.Set(object.kCodedBlocks, record.GetCodedBlocks() | intraBlocks << 2);
    if (intraBlocks == CVc1Macroblocks::kAllBlocks)
        return;
    object.Set(object.kIntra, false);
    object.Set(object.kForward, record.wMBtype & record.kForward);
    object.Set(object.kBackward, record.wMBtype & record.kBackward);
    object.Set(
        object.kMotionType, picture.IsField() ? object.kOneVectorInField : record.GetMotionType());
    object.Set(object.kChromaRefersToBottom, motion.chromaRefersToBottom);
    object.Set(object.kSwitchesFields, motion.switchesFields);
    for (uint32_t which = 0; const SVc1Vector vector : motion.luma)
        object.Set(object.Vector(which++), vector.Pack());
    object.Set(object.kChromaVector, motion.chroma.Pack());
}

uint32_t CVc1Objects::GetOverlappingBlocksBefore(uint32_t index, uint32_t distance) const {
    const CVc1Macroblocks& macroblocks = sources_.macroblocks;
    const uint32_t address = macroblocks[index].wMBaddress;
    uint32_t other = index - std::min(index, distance);
    while (other < index && macroblocks[other].wMBaddress + distance < address)
        ++other;
    return other < index && macroblocks[other].wMBaddress + distance == address
               ? macroblocks.GetOverlappingBlocks(other)
               : 0;
}

void CVc1Objects::SetOverlap(Vc1Macroblock& object, uint32_t index) const {
    const uint32_t own = sources_.macroblocks.GetOverlappingBlocks(index);
    if (!own)
        return;
    const DXVA_MBctrl_I record = sources_.macroblocks[index];
    const bool hasTop = !(record.wMBtype & kBeginsSlice) && !sources_.picture.IsInterlacedFrame();
    const uint32_t top = hasTop ? GetOverlappingBlocksBefore(index, width_) : 0;
    const uint32_t left = record.wMBaddress % width_ ? GetOverlappingBlocksBefore(index, 1) : 0;
    const auto has = [](uint32_t blocks, uint32_t block) { return blocks >> (3 - block) & 1; };
    object.Set(object.kOverlap, true);
    for (uint32_t block = 0; block < 4; ++block) {
        const uint32_t above = block < 2 ? has(top, block + 2) : has(own, block - 2);
        const uint32_t before = block % 2 ? has(own, block - 1) : has(left, block + 1);
        object.Set(object.LumaOverlapsTop(block), has(own, block) & above);
        object.Set(object.LumaOverlapsLeft(block), has(own, block) & before);
    }
    object.Set(object.kChromaOverlapsTop, HasIntraChroma(own) && HasIntraChroma(top));
    object.Set(object.kChromaOverlapsLeft, HasIntraChroma(own) && HasIntraChroma(left));
}

Vc1Macroblock CVc1Objects::Describe(uint32_t index) const {
    const DXVA_MBctrl_I record = sources_.macroblocks[index];
    Vc1Macroblock object;
    object.Set(object.kFieldTransform,
        sources_.picture.IsField() || record.wMBtype & record.kFieldResidual);
    if (sources_.macroblocks.IsIntra(index)) {
        object.Set(object.kCodedBlocks, kAllCoded);
        object.Set(object.kFieldSelects, record.GetFieldSelects());
        object.Set(object.kMotionType, sources_.picture.IsField() ? 0 : record.GetMotionType());
    } else {
        SetMotion(object, index);
    }
    SetOverlap(object, index);
    const uint64_t transforms =
        sources_.macroblocks.GetTransforms(index, sources_.reordersSubBlocks);
    object.Set(object.kLumaTransforms, transforms);
    object.Set(object.kChromaTransforms, transforms >> 32);
    return object;
}

void CVc1Objects::WriteNext(CCommandWriter& batch, Vc1Macroblock object) {
    object.Set(object.kColumn, next_ % width_);
    object.Set(object.kRow, next_ / width_);
    object.Set(object.kLastColumn, next_ % width_ == width_ - 1);
    object.Set(object.kLastRow, next_ / width_ == sources_.picture.heightInMbs - 1);
    if (sources_.filters.size() >= kFilterBytes * (next_ + 1))
        std::memcpy(&object.words[object.kLumaFilters.word],
            &sources_.filters[kFilterBytes * next_], kFilterBytes);
    batch.Write(object);
    ++next_;
}

void CVc1Objects::WriteSkipped(CCommandWriter& batch, const Vc1Macroblock& model, uint32_t end) {
    Vc1Macroblock object;
    object.Set(object.kIntra, sources_.picture.IsIntra());
    for (const Flag flag :
        {object.kForward, object.kBackward, object.kFourVectors, object.kFieldTransform})
        object.Set(flag, model.Get(flag));
    for (const Field<> field : {object.kMotionType, object.kFieldSelects})
        object.Set(field, model.Get(field));
    // The macroblocks skipped beside an intra macroblock have no motion: they are like the
    // reference.
    if (const SMpegPicture& picture = sources_.picture;
        !picture.IsIntra() && model.Get(model.kIntra)) {
        constexpr uint32_t kAllFromBottom = 15;
        object.Set(object.kForward, true);
        object.Set(object.kMotionType,
            picture.IsField() ? object.kOneVectorInField : object.kOneVectorInFrame);
        object.Set(object.kFieldSelects, picture.IsBottomField() ? kAllFromBottom : 0);
    }
    for (; next_ < end && batch.Fits(); ++next_) {
        object.Set(object.kColumn, next_ % width_);
        object.Set(object.kRow, next_ / width_);
        object.Set(object.kLastColumn, next_ % width_ == width_ - 1);
        batch.Write(object);
    }
}

void CVc1Objects::Write(CCommandWriter& batch) {
    const CVc1Macroblocks& macroblocks = sources_.macroblocks;
    const bool isScaled = sources_.picture.hasSecondOutput && sources_.picture.GetUpsampling();
    uint32_t largest = 0;
    for (uint32_t index = 0; index < macroblocks.GetCount() && batch.Fits(); ++index) {
        const DXVA_MBctrl_I record = macroblocks[index];
        const bool isLast = index + 1 == macroblocks.GetCount();
        const uint32_t start = record.GetDataOffset();
        const uint32_t end =
            isLast ? sources_.coefficientBytes : macroblocks[index + 1].GetDataOffset();
        const uint32_t bytes = record.GetSkipCount() ? 0 : end - std::min(start, end);
        endOfRecords_ = record.wMBaddress + record.GetSkipCount() + 1;
        if (endOfRecords_ > count_ || (bytes && end > sources_.coefficientBytes))
            return batch.Fail();

        Vc1Macroblock object = Describe(index);
        WriteSkipped(batch, object, record.wMBaddress);
        next_ = record.wMBaddress;
        // In a scaled picture nobody tells the length of the last macroblock's coefficients: the
        // buffer was sized for the scaled picture, and goes on behind them.
        const bool isLengthUnknown = isLast && isScaled && !macroblocks.IsIntra(index) &&
                                     (bytes > kMostCoefficientBytes || bytes > 2 * largest);
        largest = std::max(largest, bytes);
        if (record.GetSkipCount())
            object.Set(object.kCodedBlocks, 0);
        object.Set(object.kCoefficientBytes, bytes);
        object.Set(object.kCoefficientStart, bytes ? start : 0);
        while (!isLengthUnknown && next_ < endOfRecords_)
            WriteNext(batch, object);
        if (isLast)
            WriteSkipped(batch, object, count_);
    }
}

} // namespace Media
