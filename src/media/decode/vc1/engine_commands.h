// The engine's picture and slice commands for VC-1, in the form of the generation.
#pragma once

#include "media/decode/vc1/picture_layer.h"
#include "media/decode/vc1/vc1_slices.h"
#include "media/hw/common/video_commands.h"

namespace Media {

// `bitplanePitchMinusOne` is 0 while the application has sent no bit planes.
void WriteVc1Picture(CVideoCommands& commands, const SDecoderSetup& setup,
    const SMpegPicture& picture, const SVc1PictureLayer& layer, uint32_t bitplanePitchMinusOne);
void WriteVc1Slice(CVideoCommands& commands, SVc1Slice slice);

} // namespace Media
