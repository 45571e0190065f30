// Makes the pixels of the pictures that the engine decodes, with a software decoder that loads some
// ninety libraries. Only programs that play video name this function, so that no other links them.
#pragma once

#include "simulator/media/codecs/picture.h"

namespace sim {

// `codec` is the number that PipeMode has.
void DecodePicture(const SVideoPicture& picture, uint32_t codec, CLeftData& leftData);
using DecodePictureFunction = decltype(&DecodePicture);

} // namespace sim
