// Reads the engine's commands for a VC-1 picture into the elements of a stream's headers.
#pragma once

#include "simulator/media/codecs/picture.h"
#include "simulator/media/codecs/vc1/coded_frame.h"

namespace sim::vc1 {

struct SCommandedPicture {
    SSequence sequence;
    // Has no slices when the stream is so damaged that its header doesn't end where the macroblocks
    // begin, or that what the application has parsed of it makes no sense.
    SCodedField field;
};

// For a second field, `first` is the frame's first field, if that is known. Throws eu::CRefusal
// where the commands and the stream's own header disagree.
SCommandedPicture ReadCommands(const SVideoPicture& commands, const SCodedField* first);

} // namespace sim::vc1
