// The copies of the AVC encoder's pictures at a quarter and a sixteenth of their size, and the
// kernels that make them. A picture's copies lie in its data slot, so a reference keeps its own.
#pragma once

#include "media/encode/avc/kernels/kernel_picture.h"
#include "media/encode/kernels/scaling.h"

namespace Media {

// A frame, or one of the two fields, which lie one above the other.
struct SReducedPicture {
    void Bind(CSurfaceRecords& surfaces, uint32_t plainEntry,
        EKernelAccess access = EKernelAccess::Read) const {
        surfaces.BindLuma(plainEntry, surface, view, offset, access);
    }
    void BindForSearch(CSurfaceRecords& surfaces, uint32_t entry) const {
        surfaces.BindReducedForSearch(entry, surface, view, offset);
    }

    const MediaOsSurface& surface;
    SPictureView view;
    uint32_t offset;
};

class CReducedPictures {
public:
    explicit CReducedPictures(CKernelStage& stage) : stage_(stage), scaler_(stage) {}

    // Makes the surfaces that are lacking, so the first picture makes them all.
    HRESULT ScaleSource(const SAvcKernelPicture& picture);
    // A copy has a frame as a whole or its fields apart, as the frame was coded. Where the picture
    // needs the other form, the reference is scaled anew, and stays so.
    HRESULT ScaleUnlikeReferences(const SAvcKernelPicture& picture);

    // The copies in a slot are as large as the picture's own, and the picture sees frames or fields
    // of them.
    SReducedPicture Get(
        const SAvcKernelPicture& picture, uint32_t dataSlot, uint32_t factor, bool isBottom) const;
    SReducedPicture GetSource(const SAvcKernelPicture& picture, uint32_t factor) const {
        return Get(picture, picture.encoded.dataSlot, factor, picture.common.IsBottomField());
    }

private:
    using SPool = std::array<COwnedSurface, CEncodeContext::kMacroblockBufferCount>;

    struct SOriginal {
        const MediaOsSurface& surface;
        uint32_t dataSlot;
    };

    bool AllocateScaledSurfaces(uint32_t factor);
    void BindInput(CSurfaceRecords& surfaces, const SAvcKernelPicture& picture, SOriginal original,
        uint32_t factor) const;
    HRESULT RunStep(const SAvcKernelPicture& picture, SOriginal original, uint32_t factor);
    HRESULT Scale(const SAvcKernelPicture& picture, SOriginal original);

    CKernelStage& stage_;
    CScaler scaler_;
    // The copies by the first factor and by the second.
    std::array<SPool, 2> pools_;
    std::array<bool, CEncodeContext::kMacroblockBufferCount> hasFieldsApart_{};
};

} // namespace Media
