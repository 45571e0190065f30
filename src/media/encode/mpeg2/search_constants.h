// The constants of the MPEG-2 kernels, which search a picture and decide how each macroblock is
// coded.
#pragma once

#include "media/encode/kernels/constant_block.h"
#include "media/encode/mpeg2/searched_picture.h"
#include "media/hw/common/hw_caps.h"

namespace Media {

// The constants of an MPEG-2 kernel. On generations 6 and 7 they end with the second register.
using SMpeg2SearchConstants = ConstantBlock<48>;

struct SMpeg2SearchHistory {
    // The position of a B picture between its references, in 64ths.
    uint32_t position = 0;
    // On generation 6: no P picture has left vectors since the last I picture.
    bool followsIntra = false;
};

// The search path of P or B pictures, which reaches every fourth pixel of their window. Generation
// 7.5 has the path among the constants, and the others in the search tables.
std::span<const uint32_t> GetMpeg2SearchPath(bool isP);

SMpeg2SearchConstants CodecHal_Mpeg2EncSetCurbe(const MediaHwCaps& caps,
    const SMpeg2SearchedPicture& picture, const SMpeg2SearchHistory& history);

} // namespace Media
