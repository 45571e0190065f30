// The MPEG-2 encoder's work on the render engine: one kernel a picture, which searches and writes
// the command of each macroblock.
#pragma once

#include "media/encode/mpeg2/search_dispatch.h"

namespace Media {

namespace Mpeg2Kernel {
inline constexpr uint32_t kCount = 17;
// The kernels of I, P and B frames come first; generation 6 has three more for fields.
inline constexpr uint32_t kFirstOfFields = 3;
// The kernel that scales, and the one behind it.
inline constexpr uint32_t kScaling = 15;
} // namespace Mpeg2Kernel

// Writes descriptors, search tables and samplers into all heaps.
bool CodecHal_Mpeg2EncInitKernelStates(const CKernelStage& stage);

class CMpeg2Kernels {
public:
    explicit CMpeg2Kernels(CEncodeContext& context) : stage_(context), dispatch_(stage_) {}

    HRESULT Initialize(const CKernelTable& table);

    HRESULT Run(const SMpeg2SearchedPicture& picture);
    // To be called when all of the picture has gone well.
    void Commit(const SMpeg2SearchedPicture& picture);
    // To be called for an I picture that is not searched at all.
    void CommitUnsearched();

private:
    void EndRunOfBPictures();
    uint32_t ChooseKernel(const SMpeg2SearchedPicture& picture) const;
    uint32_t GetNextBPosition() const;

    CKernelStage stage_;
    CMpeg2Dispatch dispatch_;
    // The B pictures since the last anchor. As many are expected as the last run of B pictures had.
    uint32_t bCount_ = 0;
    uint32_t previousBCount_ = 2;
    // Whether no P picture has left vectors since the last I picture, for each parity.
    std::array<bool, 2> followsIntra_{};
};

} // namespace Media
