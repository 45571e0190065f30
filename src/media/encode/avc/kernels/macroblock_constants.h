// The constants of the AVC kernels that decide how each macroblock is coded.
#pragma once

#include "media/encode/avc/kernels/kernel_picture.h"
#include "media/encode/kernels/constant_block.h"

namespace Media {

// The block has all that the heap has room for; a kernel loads what its generation needs.
using SMacroblockConstants = ConstantBlock<48>;

// The intra pass looks at the reduced picture.
SMacroblockConstants FillMbEncCurbe(const SAvcKernelPicture& picture, bool isIntraPass);

} // namespace Media
