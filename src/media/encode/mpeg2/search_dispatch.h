// The batches that start an MPEG-2 kernel's threads, one thread for each macroblock.
//
// In an encoder that packs, each thread is told where slices and groups begin and end, so the batch
// is written for every picture. Each type of picture has two batches, as the GPU may still run the
// other.
#pragma once

#include "media/encode/kernels/kernel_stage.h"
#include "media/encode/mpeg2/searched_picture.h"

namespace Media {

class CMpeg2Dispatch {
public:
    explicit CMpeg2Dispatch(const CKernelStage& stage) : stage_(stage) {}

    // False when memory ran out.
    bool Create();
    // Empty when the batch can't be written.
    std::optional<SGpuPlace> CodecHal_Mpeg2EncBuildDispatchBatch(
        const SMpeg2SearchedPicture& picture);

private:
    struct SBatches {
        std::array<CCachedBatch<SBlockGrid>, 2> both;
        uint32_t current = 0;
    };

    void MarkSlices(std::span<const SMpeg2CodedSlice> slices, uint32_t columns);
    void WriteObjects(V6HDL::CCommandWriter& batch, SBlockGrid grid, EPictureType type);

    const CKernelStage& stage_;
    std::array<SBatches, 3> batches_;
    CBlockSorter sorter_;
    // For each macroblock, the first word of its thread's record.
    CHeapArray<uint32_t> marks_;
};

} // namespace Media
