// The command that tells the video engine of the AVC picture that it is to pack, and the matrices
// that follow it.
#pragma once

#include <span>

#include "media/encode/avc/encoded_picture.h"

namespace V6HDL {
class CCommandWriter;
}

namespace Media {

class CEncodeContext;
class CPackingCommands;

void WriteAvcImageState(V6HDL::CCommandWriter& commands, const CEncodeContext& context,
    const SAvcEncodedPicture& picture, uint32_t pass);

// The matrices are in raster order.
void WriteAvcMatrices(CPackingCommands& commands, const SAvcMatrices& matrices);

} // namespace Media
