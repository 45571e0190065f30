// How the engine reads a VC-1 picture's references: their edges, range and intensity.
#pragma once

#include "commands/video_vc1.h"
#include "media/decode/picture_parameters.h"

namespace Media {

// To be called once for each picture, as it notes in the references' histories what this picture
// does to them.
V6HDL::Vorn6Vc1Prediction SetupVc1PredPipeState(const SMpegPicture& picture);

} // namespace Media
