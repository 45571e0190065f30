// The AVC encoder's rate control, which is done by kernels. This class owns their buffers and
// submits them.
//
// Before each picture the update kernel reads what packing has counted of the last one. It writes
// the image state of each packing pass, and a copy of the state heap with the picture's QP, which
// the macroblock kernel then runs with.
#pragma once

#include "media/encode/avc/kernel_stage.h"
#include "media/encode/avc/kernels/kernel_picture.h"

namespace Media {

class CRateControl {
public:
    explicit CRateControl(CKernelStage& stage) : stage_(stage) {}

    // Makes the buffers. False when memory ran out. Until it has succeeded, no buffer is live.
    bool Create();
    SRateControlBuffers GetSharedBuffers() const;
    // The buffer in which the search, or the intra pass, measures the picture, from generation 7
    // on.
    const MediaOsResource& GetDistortion() const { return distortion_; }

    // ---- For each picture, in this order

    // Writes all that the kernels read. False when something can't be locked.
    bool Prepare(const SAvcKernelPicture& picture);
    // Submits nothing unless the stream begins, or is to begin anew.
    HRESULT BrcInitReset(const SAvcKernelPicture& picture);
    HRESULT BrcUpdate(const SAvcKernelPicture& picture);
    void Commit();

private:
    bool IsFirst(const SAvcKernelPicture& picture) const {
        return picture.common.isFirst || !hasStarted_;
    }
    bool UsesFieldKernels(const SAvcKernelPicture& picture) const;
    void BindDistortion(
        CSurfaceRecords& surfaces, uint32_t entry, const SAvcKernelPicture& picture) const;
    CSurfaceRecords SetupUpdateSurfaces(const SAvcKernelPicture& picture) const;

    CKernelStage& stage_;
    COwnedSurface history_;
    COwnedSurface statistics_;
    // The image states that the driver proposes, in one buffer for each heap, and those that the
    // update writes.
    std::array<COwnedSurface, CEncodeHeaps::kCount> proposedStates_;
    COwnedSurface imageStates_;
    COwnedSurface tables_;
    COwnedSurface distortion_;

    bool hasStarted_ = false;
    double fullness_ = 0;
    double fullnessAfterPicture_ = 0;
};

} // namespace Media
