// The constants of the AVC kernels that search the reduced pictures.
#pragma once

#include "media/encode/avc/kernels/kernel_picture.h"
#include "media/encode/kernels/constant_block.h"

namespace Media {

// Generations 6 and 7 have the first register only.
using SMotionConstants = ConstantBlock<32>;

// The constants for searching the pictures reduced by 4 or by 16.
SMotionConstants FillMeCurbe(const SAvcKernelPicture& picture, uint32_t factor);

} // namespace Media
