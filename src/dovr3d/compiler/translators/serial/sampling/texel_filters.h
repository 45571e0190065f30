// What a kernel does to texels in the sampler's stead.
#pragma once

#include "dovr3d/compiler/translators/serial/sampling/sampler_request.h"

namespace Dovr3D {

// Converts the texels of a video sampler, which have Cr, Y and Cb in the studio range. Those of
// other samplers stay as they are.
void ConvertYuvToRgb(CSerialEmitter& e, uint32_t sampler, CLirVector& texel);

// Whether the kernel compares a depth texture itself for this instruction.
bool UsesCompareEmulation(const CSerialEmitter& e, const SSampledResource& resource);
// Whether the kernel then blends four texels, which it must gather.
bool BlendsComparisons(const CSerialEmitter& e);
// Turns each texel into 0 where its comparison with the reference holds, else into 1, as the
// sampler does.
void CompareTexels(CSerialEmitter& e, const SSampledResource& resource, const CLirVector& address,
    const SLirOperand& reference, CLirVector& texels);

} // namespace Dovr3D
