/*
 * Keeps a shader's functions in the order they were added, with a hash table beside the list that
 * leads from a number to a position.
 */
#include "dovr3d/il/shader_functions_map.h"

namespace Dovr3D {

CShaderFunctionsMap::~CShaderFunctionsMap() {
    for (uint32_t position = GetFunctionCount(); position-- > 0;)
        SafeRelease(functions_.GetElement(position));
}

uint32_t CShaderFunctionsMap::AddFunction(CShaderFunction* function) {
    const uint32_t position = GetFunctionCount();
    const bool hasNumber = !function->IsMainFunction();
    // The number goes in first because it can be taken out again if the list can't grow. The
    // reference is taken after both steps, so a failed call leaves the function's count alone.
    if (hasNumber && !positions_.Add(function->GetNumber(), position))
        return kOutOfMemory;
    if (!functions_.Append(function)) {
        uint32_t unused;
        if (hasNumber)
            positions_.Remove(function->GetNumber(), unused);
        return kOutOfMemory;
    }
    function->IncRefCount();
    function->SetPosition(position);
    return kSuccess;
}

CShaderFunction* CShaderFunctionsMap::FindFunction(uint32_t number) const {
    uint32_t position;
    return positions_.Get(number, position) ? GetFunction(position) : nullptr;
}

} // namespace Dovr3D
