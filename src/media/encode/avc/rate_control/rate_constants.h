// What the AVC rate control's kernels are told: of the stream when they start, and of each picture.
#pragma once

#include "media/encode/avc/kernels/kernel_picture.h"
#include "media/encode/kernels/constant_block.h"

namespace Media {

struct SRateConstants {
    ConstantBlock<24> start;
    // The constants of the update kernel. From generation 7 on it reads only the first two
    // registers.
    ConstantBlock<192> update;
};

SRateConstants FillVorn6BrcCurbe(const SAvcKernelPicture& picture);
// From generation 7 on `fullness` keeps the bits that the stream is meant to have had so far, less
// whole buffers. `starts` sets it anew; it is left ready for the next picture.
SRateConstants FillBrcCurbe(const SAvcKernelPicture& picture, bool starts, double& fullness);

// The tables that the update reads as a surface, from generation 7 on.
inline constexpr SRowLayout kRateTablesLayout{64, 10};
using SRateTables = std::array<uint8_t, 640>;
SRateTables CodecHal_AvcFillBrcConstantData(const SAvcKernelPicture& picture);

} // namespace Media
