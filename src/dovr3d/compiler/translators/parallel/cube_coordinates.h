// What the sampler leaves to the kernel when it is to read a cube map.
#pragma once

#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D {

// Divides x, y and z of a temporary by the largest of their magnitudes. A projective w can only
// turn the direction round.
void NormalizeCubeCoordinates(
    CVectorTranslation& t, const SLirOperand& direction, bool isProjective);

// A direction and its gradients on their face of the cube: x and y reach from -1 to 1 across it. z
// of `place` is the face's number, w is the direction's own.
struct SOnCubeFace {
    SLirOperand place;
    SLirOperand alongX;
    SLirOperand alongY;
};
SOnCubeFace ProjectOntoCubeFace(CVectorTranslation& t, const SLirOperand& direction,
    const SLirOperand& alongX, const SLirOperand& alongY);

} // namespace Dovr3D
