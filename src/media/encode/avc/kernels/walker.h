// The command that has the hardware start an AVC kernel's threads, in place of a list of objects.
#pragma once

#include <cstdint>

#include "commands/media_pipeline.h"
#include "media/encode/kernels/object_lists.h"

namespace Media {

// Visits the blocks as the list of that shape would. `sliceCount` is 1, 2 or 4: how many slices of
// the chip share the walk.
V6HDL::WalkBlocks CodecHal_AvcSetupWalker(const SObjectListShape& shape, uint32_t sliceCount);

} // namespace Media
