// Runs a codec's scaling kernel, which makes a smaller copy of a picture for the motion search. The
// codec keeps the copies and binds the surfaces.
#pragma once

#include "media/encode/kernels/kernel_stage.h"

namespace Media {

class CScaler {
public:
    static constexpr uint32_t kConstantRegisters = 6;
    // The second step of a reduction by 16 starts from the first one's copy.
    static constexpr uint32_t kFirstFactor = 4;
    static constexpr uint32_t kSecondFactor = 16;

    explicit CScaler(CKernelStage& stage) : stage_(stage) {}

    // The size of the picture that the scaling kernel reads to reduce by `factor`.
    static SPictureView GetInputSize(const SEncodeGeometry& size, uint32_t factor);
    // An NV12 surface for a copy. False when memory ran out.
    bool CreateCopy(COwnedSurface& surface, uint32_t width, uint32_t height) const;

    // Runs the scaling kernel. For a field picture it scales both fields of the frame.
    HRESULT Submit(const SEncodePicture& picture, uint32_t factor, uint32_t kernel,
        const CSurfaceRecords& surfaces);

private:
    struct SDispatchShape {
        SBlockGrid grid;
        bool isField;
        float columnStep;

        bool operator==(const SDispatchShape&) const = default;
    };

    bool SetupScalingCurbe(const SEncodePicture& picture, uint32_t factor) const;
    void WriteObjects(V6HDL::CCommandWriter& batch, const SDispatchShape& shape) const;

    CKernelStage& stage_;
    // The batches for the first step and for the second.
    std::array<CCachedBatch<SDispatchShape>, 2> batches_;
};

} // namespace Media
