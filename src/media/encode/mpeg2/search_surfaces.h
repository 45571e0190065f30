// What the MPEG-2 kernels read and write.
#pragma once

#include "media/encode/kernels/kernel_stage.h"
#include "media/encode/mpeg2/searched_picture.h"

namespace Media {

// All kernels share one table, with every surface state.
inline constexpr SBindingTablePlace kMpeg2Table{0, 0, CSurfaceRecords::kStateCount};

CSurfaceRecords SetupMpeg2SearchSurfaces(
    const CKernelStage& stage, const SMpeg2SearchedPicture& picture, bool readsPreviousData);

} // namespace Media
