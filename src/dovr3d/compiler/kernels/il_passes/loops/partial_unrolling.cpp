/*
 * Puts a copy of a counted loop, which tests once for several passes, in front of the loop itself.
 * UnrollPartially writes a guard, a lowered bound, the copy and the beginning of the remaining
 * loop, whose body and end the caller must copy. With a step of 1, a factor of 4 and a loop that
 * runs while its counter is below 10, the copy tests against 7, starts at 0 and at 4, and leaves 8
 * and 9 to the remaining loop. CanUnrollPartially must have agreed before.
 */
#include "dovr3d/compiler/kernels/il_passes/loops/partial_unrolling.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/loops/loop_facts.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

using enum EShaderOpcode;

bool CanUnrollPartially(CListRewrite& list, CShaderLoopInformation& loop, uint32_t factor) {
    const SShaderLoopInductionVar& counter = loop.GetCounter();
    // A negative step is a large unsigned number and fails the last comparison: -1 times 4 lies
    // far above INT32_MAX in 64 bits.
    if (!counter.isValid || counter.definitionCount != 1 ||
        counter.dataType == ESourceDataType::Float || !counter.step ||
        uint64_t{counter.step} * factor > INT32_MAX)
        return false;
    const SSourceToken bound =
        list.Read(loop.GetFacts().testIndex).GetSourceOperand(GetBoundSlot(loop));
    switch (bound.GetType()) {
    case ERegisterType::Temporary:
        // The set numbers components across all temporaries, so that component z of temporary 5 is
        // 5 * 4 + 2 = 22.
        return IsTemporary(bound) && !loop.GetWrittenComponents().IsSet(
                                         bound.number * kComponentCount + bound.GetSelector(0));
    case ERegisterType::Immediate:
    case ERegisterType::DirectConstant:
    case ERegisterType::ConstantBuffer:
        // An index register could change in the body and pick another bound.
        return !bound.HasRelativeIndex() && !bound.HasSecondRelativeIndex();
    default:
        return false;
    }
}

void UnrollPartially(
    CShader& shader, CListRewrite& list, const CShaderLoopInformation& loop, uint32_t factor) {
    const SLoopFacts& facts = loop.GetFacts();
    const SShaderLoopInductionVar& variable = loop.GetCounter();
    const IL::SOperand counter = Scalar(variable.reg, variable.component);
    const uint32_t boundSlot = GetBoundSlot(loop);
    CShaderInstruction test = list.Read(facts.testIndex);
    if (facts.isRepeat) {
        // Sets the counter here, as the copy and the remaining loop both go on from where it
        // stands.
        list.Append(MakeInstruction(Move, counter, IL::Integer(variable.start.value)));
        test.SetSourceOperand(0, {counter.type, counter.number, counter.swizzle});
    }

    // The last of the passes that run at a time must lie within the bound, too. So the copy tests
    // against a lower bound, whose computation must not wrap around.
    const uint32_t ahead = variable.step * (factor - 1);
    const bool isSigned = variable.dataType == ESourceDataType::Signed;
    const IL::SOperand bound = Scalar(DeclareFreshTemporary(shader));
    const auto appendWithBound = [&](CShaderInstruction instruction) {
        instruction.CopySourceOperand(test, boundSlot, 0);
        ReplicateX(instruction, 0);
        list.Append(instruction);
    };
    // With ahead at 3, a signed bound must be at least INT32_MIN + 3 and an unsigned one at least
    // 3. Below that the copy is skipped, and the remaining loop runs all the passes.
    appendWithBound(MakeInstruction(
        IL::Comparing(isSigned ? IfSignedCompare : IfUnsignedCompare, EComparison::GreaterEqual),
        kCopiedOperand, IL::Integer(ahead + (isSigned ? uint32_t(INT32_MIN) : 0))));
    appendWithBound(MakeInstruction(SignedAdd, bound, kCopiedOperand, IL::Integer(0 - ahead)));

    CShaderInstruction earlierTest;
    list.Report(earlierTest.CopyFrom(test));
    earlierTest.SetSourceOperand(boundSlot, {bound.type, bound.number, bound.swizzle});
    list.Copy(facts.startIndex, facts.testIndex - facts.startIndex);
    list.Append(earlierTest);
    list.Copy(facts.testIndex + 1, facts.exitIndex - facts.testIndex);
    for (uint32_t pass = 0; pass < factor; ++pass) {
        // The end of a repeat adds the step once, so the other factor - 1 steps are written
        // between the bodies.
        if (pass && facts.isRepeat)
            list.Append(MakeInstruction(SignedAdd, counter, counter, IL::Integer(variable.step)));
        list.Copy(facts.exitIndex + 1, facts.endIndex - facts.exitIndex - 1);
    }
    list.Copy(facts.endIndex);
    list.Append(MakeInstruction(EndIf));

    // This repeat starts from the counter's register, so it does not run the passes of the copy
    // again.
    if (facts.isRepeat)
        list.Append(test);
    else
        list.Copy(facts.startIndex);
}

} // namespace Dovr3D
