// What all AVC kernels derive from a picture's parameters. The kernels know only the picture's
// first slice, and only the first entry of each of its lists.
#pragma once

#include "media/encode/avc/encoded_picture.h"
#include "media/encode/kernels/kernel_stage.h"

namespace Media {

// The kernel modes, as the target usage chooses them.
enum class ESearchMode : uint32_t { Normal, Fast, Thorough };

struct SSearchedReference {
    const SAvcReference* picture; // null where there is none
    bool isBottomField;
};

struct SAvcKernelPicture {
    SAvcKernelPicture(const CKernelStage& stage, const SAvcEncodedPicture& picture);

    bool IsI() const { return type == EPictureType::I; }
    bool IsP() const { return type == EPictureType::P; }
    bool IsB() const { return type == EPictureType::B; }

    SSearchedReference GetReference(uint32_t list, uint32_t position = 0) const;
    SPictureView GetSourceView() const { return GetPictureView(common, cachesPictures); }
    SPictureView GetReferenceView(const SSearchedReference& reference) const;

    // The kernel's number among the four of its mode and structure.
    uint32_t GetKernelOfType() const;
    // The range in quarter samples.
    uint32_t GetVerticalRange() const;
    // These two are for B pictures: the later reference's share in 64ths, and temporal direct's
    // factor.
    uint32_t GetBiWeight() const;
    int32_t GetDistScaleFactor() const;

    const SAvcEncodedPicture& encoded;
    const SEncodePicture& common;
    const SAvcSequenceParameters& sequence;
    const SAvcPictureParameters& parameters;
    const SAvcSliceParameters& slice;
    const MediaHwCaps& caps;

    EPictureType type;
    SBlockGrid frame;
    SBlockGrid grid; // the field's, where the picture is one
    uint32_t qp;
    ESearchMode mode;
    bool hasSuperHme; // as the sequence has it, whatever the picture's type
    bool usesHme;
    bool usesSuperHme;
    bool needsIntraPass;

    bool hasGenericKernels;
    bool usesMultiPrediction;
    bool cachesPictures;
    // Whether the kernels choose each macroblock's QP, as those of generation 7.5 always do. The
    // kernels of 6 and 7 could, but no parameter asks for that yet.
    bool choosesMacroblockQp;
};

} // namespace Media
