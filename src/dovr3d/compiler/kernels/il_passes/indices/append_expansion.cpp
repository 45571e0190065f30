/*
 * Turns each Append into instructions that reserve room in the buffer, test it against a capacity
 * held in a direct constant, and write the record piece by piece. Expand adds up the record's size
 * first, because a single FetchAdd reserves all of it before anything is stored. The constant is
 * reserved with the first Append and shared by the rest, through its number in the shader's data.
 */
#include "dovr3d/compiler/kernels/il_passes/indices/append_expansion.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

enum EDestination : uint32_t { kOverflow, kBuffer };
constexpr uint32_t kWordSize = sizeof(uint32_t);

// The size of an appended value in words. The record that is appended has each value's kind before
// the value.
uint32_t GetValueSize(const CShaderInstruction& append, uint32_t slot) {
    constexpr uint32_t kDoubleKind = 6;
    return append.GetSourceParameter(slot) == kDoubleKind ? 2 : 1;
}

uint32_t ReserveCapacityConstant(CShader& shader) {
    SShaderData& data = shader.GetData();
    if (data.hasCapacityConstant)
        return kSuccess;
    // Takes the number behind the highest one declared. If that is beyond kDirectConstantCount, or
    // equal to it, the flag stays false and the request fails.
    data.capacityConstant = shader.GetSharedData().directConstants.GetHighestIndex() + 1;
    data.hasCapacityConstant = data.capacityConstant < SShaderData::kDirectConstantCount;
    shader.DeclareDirectConstant(data.capacityConstant);
    return data.hasCapacityConstant ? kSuccess : kInvalidRequest;
}

void Expand(CShader& shader, CListRewrite& list, const CShaderInstruction& append) {
    if (!list.Report(ReserveCapacityConstant(shader)))
        return;
    // One word for the leading number, then kind and value for each slot: a one-word value and a
    // double make 4 + 8 + 12 = 24 bytes.
    uint32_t size = kWordSize;
    for (uint32_t slot = 1; slot < append.GetSourceOperandCount(); ++slot)
        size += (1 + GetValueSize(append, slot)) * kWordSize;
    const IL::SOperand offset = Scalar(DeclareFreshTemporary(shader));
    const IL::SOperand end = Scalar(DeclareFreshTemporary(shader));
    const SDestinationToken target = append.GetDestinationOperand(kBuffer);
    const IL::SOperand buffer = IL::Register(target.GetType(), target.number).Write("x");

    // The buffer's first word tells how far the buffer is filled.
    list.Append(MakeInstruction(FetchAdd, offset, buffer, IL::Integer(0), IL::Integer(size)));
    list.Append(MakeInstruction(SignedAdd, end, offset, IL::Integer(size)));
    // Storing requires the end to be less than the capacity. The fill level has already risen by
    // then, also for a record that does not fit.
    list.Append(MakeInstruction(IL::Comparing(IfSignedCompare, EComparison::Less), end,
        IL::DirectConstant(shader.GetData().capacityConstant)["x"]));
    const auto store = [&](CShaderInstruction instruction, uint32_t words) {
        // One word gives the mask 1, which is x; two words give 3, which is x and y.
        instruction.GetWritableDestinationOperand(0).SetWriteMask((1 << words) - 1);
        list.Append(instruction);
        list.Append(MakeInstruction(SignedAdd, offset, offset, IL::Integer(words * kWordSize)));
    };
    const auto makeStore = [&](uint32_t word) {
        return MakeInstruction(StoreRaw, buffer, offset, IL::Integer(word));
    };
    store(makeStore(append.GetSourceOperand(0).number), 1);
    for (uint32_t slot = 1; slot < append.GetSourceOperandCount(); ++slot) {
        store(makeStore(append.GetSourceParameter(slot)), 1);
        CShaderInstruction value = makeStore(0);
        value.CopySourceOperand(append, slot, 1);
        store(std::move(value), GetValueSize(append, slot));
    }

    // The first round finishes the storing branch: it answers 0 and opens the else. The second
    // answers 0xFFFFFFFF there and ends the if.
    for (const uint32_t overflow : {0u, 0xFFFFFFFFu}) {
        CShaderInstruction answer = MakeInstruction(Move, kCopiedOperand, IL::Integer(overflow));
        answer.CopyDestinationOperand(append, kOverflow, 0);
        list.Append(answer);
        list.Append(MakeInstruction(overflow ? EndIf : Else));
    }
    shader.GetData().hasFlowControl = true;
}

} // namespace

uint32_t ExpandAppendInstructions(CShader& shader) {
    return RewriteFunctions(shader, [&](CListRewrite& list) {
        for (uint32_t i = 0; i < list.GetCount(); ++i) {
            if (list.GetOpcode(i) == Append)
                Expand(shader, list, list.Read(i));
            else
                list.Copy(i);
        }
    });
}

} // namespace Dovr3D
