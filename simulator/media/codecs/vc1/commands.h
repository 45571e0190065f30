// What the engine's commands say of a VC-1 picture, in the words of a stream's headers.
#pragma once

#include "simulator/media/codecs/picture.h"
#include "simulator/media/codecs/vc1/coded_frame.h"

namespace sim::vc1 {

struct SCommandedPicture {
    SSequence sequence;
    // Without slices when the stream is so damaged that its header doesn't end where the
    // macroblocks begin, or what the application has parsed of it makes no sense.
    SCodedField field;
};

// `first` is the frame's first field, where this is the second and the first is known. Throws
// eu::CRefusal where the commands and the stream's own header disagree.
SCommandedPicture ReadCommands(const SVideoPicture& commands, const SCodedField* first);

} // namespace sim::vc1
