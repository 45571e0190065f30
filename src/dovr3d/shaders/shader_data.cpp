/*
 * Prepares a shader's record and later completes it, running through the same set of lists both
 * times. Either pass stops at the first list that fails and answers its error.
 */
#include "dovr3d/shaders/shader_data.h"

#include <algorithm>

namespace Dovr3D {

// A new list has to be added here, or it is neither initialised nor finalised.
std::array<CShaderDecl*, 15> SShaderData::GetLists() {
    return {&inputs, &outputs, &temporaries, &indexedTemporaries, &resources, &writableResources,
        &traceBuffer, &samplers, &directConstants, &constantBuffers, &controlPointInputs,
        &controlPointOutputs, &functionBodies, &functionTables, &interfaces};
}

uint32_t SShaderData::Initialize() {
    for (CShaderDecl* list : GetLists()) {
        const uint32_t result = list->Initialize();
        if (!Succeeded(result))
            return result;
    }
    // Comes last, so instructions is not created when a list fails.
    return CShaderInstructionList::Create(instructions);
}

uint32_t SShaderData::FinalizeDeclarations() {
    for (CShaderDecl* list : GetLists()) {
        const uint32_t result = list->Finalize();
        if (!Succeeded(result))
            return result;
    }
    bodyCopies.Delete();

    // The outputs' usages are looked up only now, because they may have been replaced since the
    // outputs were declared.
    writesClipOrCullDistances =
        std::ranges::any_of(outputs.GetDeclaredIndices(), [&](uint32_t reg) {
            // One register may carry several usages, so each of them is looked at.
            return std::ranges::any_of(outputs.GetRecord(reg).usages, [](EShaderUsage usage) {
                return usage == EShaderUsage::ClipDistance || usage == EShaderUsage::CullDistance;
            });
        });
    return kSuccess;
}

} // namespace Dovr3D
