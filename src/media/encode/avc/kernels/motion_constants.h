// The constants of the AVC kernels that search the reduced pictures.
#pragma once

#include "media/encode/avc/kernels/kernel_picture.h"
#include "media/encode/kernels/constant_block.h"

namespace Media {

// The constants of a motion search kernel. On generations 6 and 7 they end with the first register.
using SMotionConstants = ConstantBlock<32>;

// The constants for searching the pictures reduced by 4 or by 16.
SMotionConstants FillMeCurbe(const SAvcKernelPicture& picture, uint32_t factor);

} // namespace Media
