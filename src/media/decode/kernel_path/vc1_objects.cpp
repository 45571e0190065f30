/*
 * Turns the records of macroblocks into the objects that start VC-1 kernels. Both public makers go
 * through MakeObject, which completes the record, has AdjustVc1MotionVectors prepare the vectors
 * and picks a descriptor with SelectDescriptor. The maker for coefficients then adds the
 * transforms and what the kernel must know of neighbouring macroblocks. The records of predicted
 * pictures are changed in place, so the steps in MakeObject depend on their order.
 */
#include "media/decode/kernel_path/vc1_objects.h"

namespace Media {

using namespace V6HDL::Vorn5;

namespace {

using SRecord = DXVA_MBctrl_P;

constexpr uint32_t kFieldMotion = 1;
constexpr uint32_t kAtTopOfSlice = 1 << 11;

// Moves a vector so that its block stays within one block's width of the picture. The vector's
// fraction stays as it is.
void PullBack(SVc1Vector& vector, const SPicture& picture, uint32_t address, int32_t side) {
    const auto pull = [&](int32_t& value, int32_t place, int32_t count) {
        // Vectors are in quarters of a sample; the shift takes the whole part and `& 3` the
        // fraction. At place 0 with side 16, -103 is -26 and 1/4, which becomes -16 and 1/4, or
        // -63. std::max keeps the upper bound from falling below the lower one, which std::clamp
        // doesn't allow.
        value = 4 * std::clamp(value >> 2, -side * (place + 1), side * std::max(count - place, 0)) +
                (value & 3);
    };
    pull(vector.x, address % picture.widthInMbs, picture.widthInMbs);
    pull(vector.y, address / picture.widthInMbs, picture.heightInMbs);
}

// The numbers follow the order in which CVc1KernelDecoder::WriteState adds its descriptors. In an
// interlaced frame, forward field motion with four vectors gives 5, and backward field motion
// gives 7.
uint32_t SelectDescriptor(const SMpegPicture& picture, const SRecord& record) {
    const bool isForward = record.wMBtype & record.kForward;
    const bool isBackward = record.wMBtype & record.kBackward;
    const bool hasFour = record.wMBtype & record.kFourVectors;
    if (record.wMBtype & record.kIntra)
        return 1;
    if (!picture.IsInterlacedFrame())
        return !isBackward ? 2 + hasFour : isForward ? 4 : 5 + hasFour;
    const bool movesFields = record.GetMotionType() == kFieldMotion;
    if (!isBackward)
        return (movesFields ? 4 : 2) + hasFour;
    return (movesFields ? 6 : 8) + !isForward;
}

template <class Object>
Object MakeObject(const SMpegPicture& picture, const CVc1Macroblocks& macroblocks, uint32_t index) {
    Object object;
    // An intra macroblock has all six blocks coded, whatever its record says.
    object.Set(object.kCodedBlocks,
        macroblocks.IsIntra(index) ? 0x3F : macroblocks[index].GetCodedBlocks());
    // Records of intra pictures have no motion part, so this must return before GetPredicted.
    if (picture.IsIntra()) {
        object.Set(object.kPrediction, SRecord::kIntra);
        return object;
    }
    SRecord& record = macroblocks.GetPredicted(index);
    SVc1KernelMotion motion;
    // A macroblock without any prediction counts as forward with the default motion. The bit goes
    // into the record itself, as the descriptor and the prediction are read from there below.
    if (!(record.wMBtype & (record.kIntra | record.kForward | record.kBackward)))
        record.wMBtype |= record.kForward;
    else if (!(record.wMBtype & record.kIntra))
        motion = AdjustVc1MotionVectors(picture, record);

    object.Set(object.kDescriptor, SelectDescriptor(picture, record));
    object.Set(object.kFieldTransform,
        picture.IsInterlacedFrame() && record.wMBtype & record.kFieldResidual);
    object.Set(object.kPrediction, record.wMBtype);
    object.Set(object.kMotionType, record.GetMotionType());
    object.Set(object.kFourVectors, record.wMBtype & record.kFourVectors);
    object.Set(object.kFieldSelects, record.GetFieldSelects());
    // Exchanges bits 14 and 15 of the type, in step with the swap of the third and fourth vector.
    if (motion.swapsFields)
        object.Set(object.kLaterFieldSelects, (record.wMBtype >> 15) | (record.wMBtype >> 13 & 2));
    if (record.wMBtype & record.kFourVectors && picture.IsProgressive()) {
        object.Set(object.kIntraBlocks, record.wPatternCode >> 12);
        // Chroma is intra once at least three of the four luma blocks are.
        object.Set(object.kIntraChroma, std::popcount(object.Get(object.kIntraBlocks)) >= 3);
    }
    for (uint32_t which = 0; const SVc1Vector& vector : motion.luma)
        object.Set(object.Vector(which++), vector.Pack());
    object.Set(object.kChromaVector, motion.chroma.Pack());
    object.Set(object.kChromaFieldSelect, motion.chromaRefersToBottom);
    object.Set(object.kSwapsFields, motion.swapsFields);
    return object;
}

// Which edges are smoothed: a bit for each edge between two luma blocks that both take part, and
// above those bits one for the chroma towards each neighbour.
uint32_t GetOverlapEdges(uint32_t own, uint32_t above, uint32_t left, uint32_t right) {
    const auto edge = [&](uint32_t block, uint32_t other, uint32_t otherBlock) {
        // Block 0 has the highest of the four bits, hence 3 - block. The shifts bind more tightly
        // than the `&`.
        return own >> (3 - block) & other >> (3 - otherBlock) & 1;
    };
    const auto chroma = [&](uint32_t other) -> uint32_t {
        return std::popcount(own) >= 3 && std::popcount(other) >= 3;
    };
    uint32_t edges = 0;
    // The first entry ends up highest, in bit 12, and the last in bit 0. A macroblock with all
    // blocks taking part but no such neighbours gets just its four inner edges, 0xAC. The lower
    // edge isn't here, as the macroblock below has it as its upper one.
    for (const uint32_t bit :
        {chroma(right), chroma(left), chroma(above), edge(1, right, 0), edge(3, right, 2),
            edge(0, own, 1), edge(0, left, 1), edge(2, own, 3), edge(2, left, 3), edge(0, own, 2),
            edge(1, own, 3), edge(0, above, 2), edge(1, above, 3)})
        edges = edges << 1 | bit;
    return edges;
}

} // namespace

SVc1KernelMotion AdjustVc1MotionVectors(const SMpegPicture& picture, const SRecord& record) {
    const bool isForward = record.wMBtype & record.kForward;
    const bool isBackward = record.wMBtype & record.kBackward;
    const bool hasFour = record.wMBtype & record.kFourVectors;
    const bool isFast = picture.HasFastChromaMotion();
    const uint32_t selects = record.GetFieldSelects();
    const auto given = [&](uint32_t which) {
        return SVc1Vector{record.MVector[which].horz, record.MVector[which].vert};
    };

    SVc1KernelMotion motion;
    SVc1Vectors& luma = motion.luma;
    luma[0] = given(0);
    // In a progressive picture the second place is for the backward vector. The record has it
    // third if there is a forward one as well, and first if it stands alone.
    luma[1] = given(hasFour || !picture.IsProgressive() ? 1 : isForward ? 2 : 0);
    const bool movesFields = picture.IsInterlacedFrame() && record.GetMotionType() == kFieldMotion;
    if (hasFour || movesFields) {
        luma[2] = given(2);
        luma[3] = given(3);
    }
    // Stands for the cases that set nothing else below, such as interlaced frames.
    motion.chroma = ToChroma(luma[0]);

    if (picture.IsProgressive()) {
        if (hasFour)
            motion.chroma = CodecHal_Vc1ChromaMv(record.wPatternCode >> 12, luma);
        if (isFast)
            motion.chroma = ToHalfPixels(motion.chroma);
    } else if (picture.IsField() && hasFour) {
        const SFieldChroma chroma =
            CodecHal_Vc1FieldChromaMv(selects, picture.IsBottomField(), isFast, luma);
        motion.chroma = chroma.vector;
        motion.chromaRefersToBottom = chroma.refersToBottom;
    } else if (picture.IsField()) {
        // Each vector is corrected for the parity of the field it refers to. Chroma is derived
        // again afterwards, since it must follow the corrected vector, the second one if the
        // prediction is backward alone.
        for (const uint32_t which : {0, 1})
            luma[which].y += GetParityOffset(picture.IsBottomField(), selects >> which & 1);
        motion.chroma = ToChroma(luma[isForward ? 0 : 1]);
        if (isFast)
            motion.chroma = ToHalfPixels(motion.chroma);
    } else if (movesFields) {
        // Four quarters are one row, which is added where the select bit is clear.
        for (const uint32_t which : {2, 3})
            luma[which].y += selects >> which & 1 ? 0 : 4;
        // Applies to prediction from one side. The bit that decides is bit 1 for forward and bit 0
        // for backward: forward with selects of 2 swaps.
        motion.swapsFields = isForward != isBackward && selects >> isForward & 1;
        if (motion.swapsFields)
            std::swap(luma[2], luma[3]);
    }

    // Comes last, so that chroma is derived from the luma vectors as they were before being pulled
    // back. Vectors that the macroblock doesn't use are left alone.
    if (!picture.IsAdvancedProfile()) {
        for (SVc1Vector& vector : std::span(luma).first(isBackward ? 2 : hasFour ? 4 : 1))
            PullBack(vector, picture, record.wMBaddress, 16);
        PullBack(motion.chroma, picture, record.wMBaddress, 8);
    }
    return motion;
}

Vc1MoCompObject MakeVc1MoCompObject(
    const SMpegPicture& picture, const CVc1Macroblocks& macroblocks, uint32_t index) {
    return MakeObject<Vc1MoCompObject>(picture, macroblocks, index);
}

Vc1IdctObject MakeVc1IdctObject(const SMpegPicture& picture, const CVc1Macroblocks& macroblocks,
    uint32_t index, bool reordersSubBlocks) {
    auto object = MakeObject<Vc1IdctObject>(picture, macroblocks, index);
    constexpr uint64_t kKnownBits = 0x3F3F3F3F3F3F;
    // A block has one byte, of which six bits are kept. The chroma blocks are the two bytes above
    // the lower 32 bits.
    const uint64_t transforms = macroblocks.GetTransforms(index, reordersSubBlocks) & kKnownBits;
    object.Set(object.kLumaTransforms, transforms);
    object.Set(object.kChromaTransforms, transforms >> 32);

    // The index of a neighbour before the first record wraps round, so there is no record for it.
    const DXVA_MBctrl_I& record = macroblocks[index];
    const uint32_t width = picture.widthInMbs;
    const uint32_t none = macroblocks.GetCount();
    const uint32_t left = record.wMBaddress % width > 0 ? index - 1 : none;
    const uint32_t right = record.wMBaddress % width < width - 1 ? index + 1 : none;
    // The top row, the first row of a slice and interlaced frames have no macroblock above to
    // smooth with.
    const bool hasAbove = record.wMBaddress >= width && !(record.wMBtype & kAtTopOfSlice) &&
                          !picture.IsInterlacedFrame();
    if (picture.IsInterlacedFrame()) {
        const auto transformsFields = [&](uint32_t other) {
            // The comparison with `none` covers a missing neighbour and an index that wrapped
            // round, and must come before the access.
            return other < none && macroblocks[other].wMBtype & record.kFieldResidual;
        };
        object.Set(object.kFieldTransform, transformsFields(index));
        object.Set(object.kLeftFieldTransform, transformsFields(left));
        object.Set(object.kRightFieldTransform, transformsFields(right));
    }
    const uint32_t own = macroblocks.GetOverlappingBlocks(index);
    // In predicted pictures an object with skips is written again for the macroblocks it skips,
    // which would then be smoothed with its edges. Without skips the object stands for one
    // macroblock.
    if (own && (picture.IsIntra() || !record.GetSkipCount())) {
        object.Set(object.kOverlaps, true);
        object.Set(object.kOverlapEdges,
            GetOverlapEdges(own, macroblocks.GetOverlappingBlocks(hasAbove ? index - width : none),
                macroblocks.GetOverlappingBlocks(left), macroblocks.GetOverlappingBlocks(right)));
    }
    return object;
}

} // namespace Media
