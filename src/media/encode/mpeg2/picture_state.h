// What the video engine is told of an MPEG-2 picture before its slices, and behind them.
#pragma once

#include "media/encode/mpeg2/header_writer.h"

namespace Media {

class CPackingCommands;

inline constexpr uint32_t kMpeg2PictureCommandSize = 512;

// Writes the picture's state and the four matrices.
void WriteMpeg2PictureState(CPackingCommands& commands, const SEncodeGeometry& size,
    const SMpeg2PictureParameters& picture, const SMpeg2Matrices& matrices, bool isRepeatedPass);

// A caller that packs by a request of its own appends the end code itself, and gets a zero byte.
void WriteMpeg2SequenceEnd(CPackingCommands& commands, bool writesEndCode);

} // namespace Media
