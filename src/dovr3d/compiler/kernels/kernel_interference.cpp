/*
 * Builds one interference graph for all functions of a kernel and merges values that copies
 * connect. Values are collected and linked first; then edges are built and values merged in turns,
 * until a turn merges nothing. The edges that remain thus belong to the final values.
 */
#include "dovr3d/compiler/kernels/kernel_interference.h"

#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/registers/interference_builder.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

uint32_t BuildInterferenceGraph(CVorn4KernelFunctionList& kernel,
    const CVorn4ShaderSymbolTable& symbols, std::span<CRegisterClass> classes,
    const SInterferenceOptions& options, CVorn4LIRInterferenceGraph& interference) {
    CInterferenceBuilder builder(interference, classes, symbols, options.pairsFlags);
    uint32_t result = builder.Initialize();
    if (Succeeded(result)) {
        result = kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
            return builder.CollectValues(function.GetGraph());
        });
    }
    if (!Succeeded(result))
        return result;
    const CShader* const shader = kernel.GetShader();
    // A shader of any stage but Hull must end its thread somewhere. A kernel without a shader is
    // let through.
    if (!builder.GetEndOfThreadCount() && shader && shader->GetStage() != EShaderStage::Hull)
        return kInvalidRequest;
    interference.LinkValues();

    SCoalescingOptions coalescing = options.coalescing;
    // Also true when there is no end of thread at all.
    coalescing.hasOneEndOfThread = builder.GetEndOfThreadCount() < 2;
    const bool coalesces =
        coalescing.coalescesCopies || coalescing.coalescesSplits || coalescing.coalescesJoins;
    // Merged values interfere with less than their parts did, so that more may be merged.
    for (bool isMerged = true; isMerged;) {
        // Edges from the last turn describe values that may have been merged since, so they are
        // built from nothing.
        interference.ResetEdges();
        result = kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
            return builder.BuildInterferenceGraph(function.GetGraph());
        });
        if (!Succeeded(result))
            return result;
        isMerged = false;
        kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
            // A merge in one function does not keep the others from their turn. Without a
            // coalescing option this stays false, and the loop ends after one turn.
            isMerged |= coalesces && CoalesceCopies(function.GetGraph(), interference, classes,
                                         symbols, coalescing);
            return kSuccess;
        });
        // The merging step returns no error code, so a failure in it shows only here.
        if (!interference.IsComplete())
            return kOutOfMemory;
    }
    return kSuccess;
}

} // namespace Dovr3D
