// The objects by which kernels get the macroblocks of VC-1.
#pragma once

#include "commands/vorn5_decode.h"
#include "media/decode/vc1/chroma_vectors.h"
#include "media/decode/vc1/vc1_macroblocks.h"

namespace Media {

struct SVc1KernelMotion {
    SVc1Vectors luma{};
    SVc1Vector chroma;
    bool chromaRefersToBottom = false;
    bool swapsFields = false;
};

// The record's vectors as the kernels take them.
SVc1KernelMotion AdjustVc1MotionVectors(const SMpegPicture& picture, const DXVA_MBctrl_P& record);

// Both functions make the object of one macroblock, still without its data and its position. A
// macroblock that has no motion at all becomes a forward one.
V6HDL::Vorn5::Vc1MoCompObject MakeVc1MoCompObject(
    const SMpegPicture& picture, const CVc1Macroblocks& macroblocks, uint32_t index);
V6HDL::Vorn5::Vc1IdctObject MakeVc1IdctObject(const SMpegPicture& picture,
    const CVc1Macroblocks& macroblocks, uint32_t index, bool reordersSubBlocks);

} // namespace Media
