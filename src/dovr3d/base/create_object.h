// How the hardware layer's factories make an object.
#pragma once

#include <utility>

#include "containers/release.h"
#include "services/result.h"

namespace Dovr3D {

// Allocates and constructs the object, takes the first reference and initialises it. On failure
// `out` is null and the result says why.
template <class T, class... Arguments>
uint32_t CreateObject(T*& out, Arguments&&... arguments) {
    out = new T(std::forward<Arguments>(arguments)...);
    if (!out)
        return kOutOfMemory;
    out->IncRefCount();
    const uint32_t result = out->Initialize();
    if (!Succeeded(result))
        SafeRelease(out);
    return result;
}

} // namespace Dovr3D
