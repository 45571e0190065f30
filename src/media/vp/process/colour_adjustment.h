// The user's picture controls (ProcAmp) and the matrix from YUV into RGB: among the constants of a
// render pass's kernels, and in the state of the enhancement unit.
#pragma once

#include "media/hw/common/colour_matrix.h"
#include "media/hw/common/enhancement_state.h"
#include "media/vp/process/slot_state.h"

namespace Media {

// Kernels take these constants as floats before generation 6, and in fixed point from then on.
enum class EConstantForm { Float, Fixed };

void VpSetProcAmp(
    VpKernelConstants& constants, EConstantForm form, const MediaProcAmpParams& values);
void VpSetColorSpaceMatrix(
    VpKernelConstants& constants, EConstantForm form, const ColourMatrix& matrix);

void VpSetProcAmp(EnhancementState& state, const MediaProcAmpParams& values);
// Takes no offsets from the matrix, for the enhancement unit has its own.
void VpSetColorSpaceMatrix(EnhancementState& state, const ColourMatrix& matrix);

} // namespace Media
