// The engine as an encoder. The bits are for a test to make of its commands; here it leaves in
// memory what later passes and pictures need, and refuses to read what is not theirs.
#pragma once

#include "simulator/media/codecs/picture.h"

namespace sim {

// Throws eu::CRefusal for commands that no driver may give.
void EncodePicture(const SVideoPicture& picture, CLeftData& leftData);

} // namespace sim
