// What pixel shaders can do from generation 7 on: evaluate an input elsewhere than at the pixel,
// and wait for their writes to memory.

#include "dovr3d/compiler/decomposers/pixel/pixel_decomposer.h"
#include "dovr3d/compiler/lir/common/sync_instruction.h"
#include "dovr3d/compiler/lir/pixel/attribute_evaluation.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace Dovr3D {

namespace {

// These index the source operands of an evaluation: source 0 is the input, source 1 says where to
// evaluate it.
enum ESource : uint32_t { kInput, kPlace };

// Centroid and sample are told by the shader's opcode. What remains is an evaluation at an offset,
// where the operand's type decides: an immediate travels in the message itself, anything else must
// be loaded into registers first.
EPixelOpcode GetEvaluation(const CShaderInstruction& instruction) {
    if (instruction.GetOpcode() == EShaderOpcode::EvaluateCentroid)
        return EPixelOpcode::EVAL_CENTROID;
    if (instruction.GetOpcode() == EShaderOpcode::EvaluateSample)
        return EPixelOpcode::EVAL_SAMPLEINDEX;
    return instruction.GetSourceOperand(kPlace).GetType() == ERegisterType::Immediate
               ? EPixelOpcode::EVAL_MESSAGE_OFFSET
               : EPixelOpcode::EVAL_SLOT_OFFSET;
}

// Fills all fields whatever the opcode. A lone immediate serves for both axes: one value 3 gives
// offsets 3 and 3 and sample 3, while the pair (-2, 5) gives offsets -2 and 5. The cast to signed
// is what brings back negative offsets.
SEvaluationOptions GetImmediatePlace(const CShaderInstruction& instruction, uint32_t row) {
    const bool hasOneValue = instruction.GetSourceOperand(kPlace).number == 1;
    const uint32_t first = instruction.GetSourceImmediate(kPlace, 0);
    return {.channelGroup = row,
        .offsetX = static_cast<int32_t>(first),
        .offsetY =
            static_cast<int32_t>(hasOneValue ? first : instruction.GetSourceImmediate(kPlace, 1)),
        .sampleIndex = first};
}

} // namespace

void CVorn6_0PixelShaderDecomposer::DecomposeEvaluation(
    const CLirBuilder& builder, const CShaderInstruction& instruction) {
    CVorn4LIRInstructionList& list = builder.GetList();
    const EPixelOpcode opcode = GetEvaluation(instruction);
    const SSourceToken input = instruction.GetSourceOperand(kInput);
    const SDestinationToken destination = instruction.GetDestinationOperand(0);
    // An immediate part of an index is added to the register here: input 2 with an index offset of
    // 3 reads register 5.
    const uint32_t reg =
        input.number + (input.HasIndexOffset() ? instruction.GetSourceIndexOffset(kInput) : 0);
    // The sample's number must be an immediate, as the message has room for one only. And no index
    // may pick the input, as the kernel knows the plane of one input only.
    const bool picksSample =
        opcode == EPixelOpcode::EVAL_SAMPLEINDEX &&
        instruction.GetSourceOperand(kPlace).GetType() != ERegisterType::Immediate;
    // The report makes HasSucceeded false, which keeps the loads before the rows and the stores
    // behind them from being written.
    if (picksSample || input.HasRelativeIndex())
        builder.Report(kInvalidRequest);

    // Only offsets held in registers become sources of the message. For the other opcodes the
    // count of 0 skips the loads and also hands the instruction an empty list of sources.
    const uint32_t offsetCount = opcode == EPixelOpcode::EVAL_SLOT_OFFSET ? 2 : 0;
    for (uint32_t axis = 0; builder.HasSucceeded() && axis < offsetCount; ++axis)
        builder.Report(translator_->LoadSourceOperand(instruction, kPlace, axis, list));

    // The shift binds tighter than the mask, so this tests a single bit: a write mask of 0b1010
    // gives components 1 and 3.
    const auto isWritten = [&](uint32_t c) { return destination.GetWriteMask() >> c & 1; };
    ForEachRow(builder, [&](const CLirBuilder& b, uint32_t row) {
        const SLirOperand barycentrics = Barycentrics(symbols_.computedBarycentrics, row);
        const SLirOperand offsets[] = {
            Value(symbols_.sources, kPlace, 0, row), Value(symbols_.sources, kPlace, 1, row)};
        // Each row first gets its own coordinates, which all its written components then share.
        // InterpolateAt reads them, so this has to come before the loop over the components.
        b.Add<CVorn7PSEvalInstruction>({barycentrics}, {offsets, offsetCount}, opcode,
            GetSimdWidth(), GetImmediatePlace(instruction, row));
        for (uint32_t component = 0; component < symbols_.kComponents; ++component) {
            if (isWritten(component)) {
                InterpolateAt(b, barycentrics,
                    Value(symbols_.results, 0, component, row).Saturated(destination.IsSaturated()),
                    reg, input.GetSelector(component));
            }
        }
    });
    // The results are staged for all rows before anything is stored, since StoreDestination is
    // called once for a component and not once for a row. Saturation has been applied to the
    // staged values already.
    for (uint32_t component = 0; component < symbols_.kComponents; ++component) {
        if (builder.HasSucceeded() && isWritten(component))
            builder.Report(
                translator_->StoreDestination(instruction, 0, component, component, list));
    }
}

void CVorn6_0PixelShaderDecomposer::DecomposeSynchronize(
    const CLirBuilder& b, const CShaderInstruction& instruction) const {
    constexpr uint32_t kFenceWritableResources = 8;
    // Without writable views there is nothing to wait for, so no message is sent.
    if (!GetShaderData().writableResources.GetCount())
        return;
    auto* sync = b.With({}).Add<CVorn7CommonSyncInstruction>(
        {}, {ThreadHeader()}, ECommonOpcode::SYNC, 8u, false);
    // The fences are set only where the sub code is exactly this value. With any other the message
    // goes out as Add made it.
    if (sync && instruction.GetOpcodeToken().GetSubCode() == kFenceWritableResources)
        FenceViews(*sync);
}

} // namespace Dovr3D
