// What a kernel does to the coordinates of a sample before the sampler gets them.
#pragma once

#include "dovr3d/compiler/translators/serial/sampling/sampler_request.h"

namespace Dovr3D {

// The components of source 0 that the resource needs.
CLirVector LoadAddress(CSerialEmitter& e, const SSampledResource& resource);

// Makes the largest component of a direction 1 or -1.
void NormalizeCubeCoordinates(CSerialEmitter& e, CLirVector& address);

// Clamps the layer where the sampler would not keep it within its limit.
void ClampArrayIndex(CSerialEmitter& e, const SSampledResource& resource, CLirVector& address);

// Whether the kernel knows the resource's size, and is to add texel offsets itself.
bool AddsTexelOffsets(const CSerialEmitter& e, const SSampledResource& resource);
// The offsets are floats, in texels; kNoOperand for none.
void AddTexelOffsets(CSerialEmitter& e, const CLirVector& offsets, CLirVector& address);

struct SGradients {
    CLirVector alongX;
    CLirVector alongY;
};

// Turns a direction into the place on its face and the face's number, and its gradients into those
// on the face.
void ProjectOntoCubeFace(CSerialEmitter& e, CLirVector& address, SGradients& gradients);

} // namespace Dovr3D
