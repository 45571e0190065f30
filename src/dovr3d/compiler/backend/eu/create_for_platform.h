// Creates encoders and decoders for a generation.
#pragma once

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "services/platform_descriptor.h"
#include "services/result.h"

namespace Dovr3D {

// Answers an object with one reference.
template <class T>
uint32_t CreateForPlatform(const SPlatformDescriptor& platform, T*& out) {
    out = nullptr;
    if (!HasEUInstructions(platform.renderCoreGeneration))
        return kUnsupportedGeneration;
    out = new T(platform.renderCoreGeneration);
    if (!out)
        return kOutOfMemory;
    out->IncRefCount();
    return kSuccess;
}

} // namespace Dovr3D
