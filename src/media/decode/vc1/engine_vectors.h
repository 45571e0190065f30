// A VC-1 macroblock's vectors, from the application's order into the engine's.
#pragma once

#include "media/decode/picture_parameters.h"
#include "media/decode/vc1/chroma_vectors.h"

namespace Media {

struct SVc1Motion {
    SVc1Vectors luma{};
    SVc1Vector chroma;
    uint32_t fieldSelects = 0;
    bool chromaRefersToBottom = false;
    bool switchesFields = false;
};

SVc1Motion PrepareVc1MotionVectors(const SMpegPicture& picture, const DXVA_MBctrl_P& record);

} // namespace Media
