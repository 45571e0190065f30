/*
 * Walks the indexed temporary arrays upward and marks those whose size still fits what is left of
 * a budget of 32: sizes 20, 16 and 12 mark the first and third, as 16 exceeds the remaining 12.
 */
#include "dovr3d/compiler/kernels/il_passes/indices/array_register_budget.h"

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

uint32_t PromoteIndexedTemporaryArrays(CShader& shader) {
    uint32_t budget = 32;
    const CShaderIndexedTemporaryArrayDecl& arrays = shader.GetData().indexedTemporaries;
    for (uint32_t array = arrays.GetLowestIndex(); budget && array <= arrays.GetHighestIndex();
         ++array) {
        const SIndexedTempDeclType record = arrays.GetRecord(array);
        if (arrays.IsDeclared(array) && !record.isInRegisters && record.size <= budget) {
            budget -= record.size;
            shader.SetIndexedTemporaryArrayAttribute(array, true);
        }
    }
    return kSuccess;
}

} // namespace Dovr3D
