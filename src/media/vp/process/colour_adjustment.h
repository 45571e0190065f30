// ProcAmp and the matrix into RGB, as the kernels of the render passes take them among their
// constants and as the enhancement unit takes them in its state.
#pragma once

#include "media/hw/common/colour_matrix.h"
#include "media/hw/common/enhancement_state.h"
#include "media/vp/process/slot_state.h"

namespace Media {

// Floats before generation 6, fixed point from then on.
enum class EConstantForm { Float, Fixed };

void VpSetProcAmp(
    VpKernelConstants& constants, EConstantForm form, const MediaProcAmpParams& values);
void VpSetColorSpaceMatrix(
    VpKernelConstants& constants, EConstantForm form, const ColourMatrix& matrix);

void VpSetProcAmp(EnhancementState& state, const MediaProcAmpParams& values);
// The unit has offsets of its own.
void VpSetColorSpaceMatrix(EnhancementState& state, const ColourMatrix& matrix);

} // namespace Media
