/*
 * Withdraws the marks that let registers be picked by index where no operand does so. One walk
 * over the instructions gathers three flags, which only ever turn from false to true, and
 * afterwards each kind of mark is cleared whose flag stayed false.
 */
#include "dovr3d/compiler/kernels/il_passes/indices/unused_indexing.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"

namespace Dovr3D {

namespace {

struct SIndexUse {
    bool picksInputs = false;
    bool picksVertices = false;
    bool picksOutputs = false;

    void Note(const CShaderInstruction& instruction) {
        for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
            const SSourceToken source = instruction.GetSourceOperand(slot);
            const bool isPicked = source.HasRelativeIndex() || source.HasSecondRelativeIndex();
            // On an input, a second index register sets both input flags, so the inputs stay
            // indexable even if only the vertex is picked.
            const bool isInput = source.GetType() == ERegisterType::Input;
            picksInputs |= isInput && isPicked;
            picksVertices |= isInput && source.HasSecondRelativeIndex();
            picksOutputs |= source.GetType() == ERegisterType::Output && isPicked;
        }
        for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
            const SDestinationToken destination = instruction.GetDestinationOperand(slot);
            picksOutputs |=
                destination.GetType() == ERegisterType::Output && destination.HasRelativeIndex();
        }
    }
};

template <class List>
void ClearIndexable(List& list) {
    // Stops as soon as the list has no indexable register left, instead of visiting its whole
    // capacity.
    for (uint32_t reg = 0; list.HasIndexable() && reg < list.GetCapacity(); ++reg)
        list.SetIndexable(reg, false);
}

} // namespace

uint32_t ClearUnusedIndexing(CShader& shader) {
    SShaderData& data = shader.GetData();
    // The threads of a compute shader have no outputs.
    const bool mindsOutputs =
        shader.GetStage() != EShaderStage::Compute && data.outputs.HasIndexable();
    // Without any mark to withdraw, the walk over the instructions is spared.
    if (!data.inputs.HasIndexable() && !shader.HasRelativeInputIndexing() && !mindsOutputs)
        return kSuccess;
    SIndexUse use;
    const uint32_t result = ForEachInstruction(shader, [&](const CShaderInstruction& instruction) {
        use.Note(instruction);
        return kSuccess;
    });
    // After an incomplete walk a false flag proves nothing, so the marks stay as they are.
    if (!Succeeded(result))
        return result;
    if (!use.picksInputs)
        ClearIndexable(data.inputs);
    if (!use.picksVertices)
        shader.SetRelativeInputIndexing(false);
    if (mindsOutputs && !use.picksOutputs)
        ClearIndexable(data.outputs);
    return kSuccess;
}

} // namespace Dovr3D
