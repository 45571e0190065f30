#include "dovr3d/compiler/backend/codegen/comparison_rewrite.h"

#include <cstring>
#include <iterator>

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D {

namespace {

EUCondition GetCondition(uint32_t comparisonFunction) {
    using enum EUCondition;
    // The conditions in the order of the comparison functions, from "never", which is 1, to
    // "always".
    static constexpr EUCondition kConditions[] = {
        None, None, Less, Zero, LessEqual, Greater, NotZero, GreaterEqual, None};
    return comparisonFunction < std::size(kConditions) ? kConditions[comparisonFunction] : None;
}

} // namespace

void RewriteComparisonConditions(
    std::span<uint8_t> kernel, uint32_t instructionLimit, uint32_t comparisonFunction) {
    const EUCondition condition = GetCondition(comparisonFunction);
    uint32_t visited = 0;
    while (kernel.size() >= kCompactInstructionSize) {
        // Native and compact instructions keep the opcode, the condition and the compaction bit at
        // the same places of the first word.
        SEUInstruction instruction = {};
        std::memcpy(instruction.dw, kernel.data(), sizeof(instruction.dw[0]));
        const uint32_t size =
            instruction.Get(EUField::kCompacted) ? kCompactInstructionSize : kNativeInstructionSize;
        if (size > kernel.size())
            return;
        if (instruction.Get<EUOpcode>(EUField::kOpcode) == EUOpcode::Cmp &&
            instruction.Get<EUCondition>(EUField::kCondition) == EUCondition::Deferred) {
            instruction.Set(EUField::kCondition, condition);
            std::memcpy(kernel.data(), instruction.dw, sizeof(instruction.dw[0]));
        }
        kernel = kernel.subspan(size);
        if (++visited == instructionLimit)
            return;
    }
}

} // namespace Dovr3D
