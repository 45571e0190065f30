/*
 * Unrolls the counted loops of each function by writing its instruction list anew. A run gathers
 * the loops, lets Choose decide what happens to them and then has Rewrite walk the old list once,
 * copying, repeating or dropping instructions. The decisions travel from Choose to Rewrite as
 * flags in the loops' facts, whose indices refer to the old list. GetInductionValue turns the
 * counter into a number for a written pass, so that indexed operands can become fixed ones.
 */
#include "dovr3d/compiler/kernels/il_passes/loops/loop_unrolling.h"

#include <algorithm>

#include "dovr3d/compiler/kernels/il_passes/block_exits.h"
#include "dovr3d/compiler/kernels/il_passes/loops/loop_facts.h"
#include "dovr3d/compiler/kernels/il_passes/loops/partial_unrolling.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

bool IsCounted(const CShaderLoopInformation& loop) {
    return loop.GetCounter().isValid && loop.GetFacts().hasExitTest &&
           !loop.GetFacts().hasInterfaceCall;
}

// What a temporary's component holds before instruction `index` of a pass, if its value follows
// from the counter.
std::optional<uint32_t> GetInductionValue(
    const CShaderLoopInformation& loop, SSourceToken token, uint32_t index, uint32_t pass) {
    const SShaderLoopInductionVar& counter = loop.GetCounter();
    // A place behind the counter's add already sees the next value. With a start of 0, a step of 2
    // and the add at 20, pass 3 gives 6 at place 15 and 8 at place 25.
    const auto getCounterAt = [&](uint32_t place) {
        return counter.start.value + counter.step * (pass + (place > counter.definitionIndex));
    };
    // The sums here are made on integers and would be wrong for the bits of a float.
    if (counter.dataType == ESourceDataType::Float)
        return {};
    if (IsComponentOf(token, counter.reg, counter.component))
        return getCounterAt(index);
    for (const SShaderLoopInductionVar& variable : loop.GetInductionVars()) {
        // Up to its definition the variable still holds what the pass before left in it, so no
        // value is given there.
        if (variable.base != &counter || variable.definitionIndex >= index ||
            !IsComponentOf(token, variable.reg, variable.component))
            continue;
        // The variable follows the counter as it stood at the definition, which may lie before the
        // counter's add while the reading place lies behind it.
        const uint32_t base = getCounterAt(variable.definitionIndex);
        if (variable.opcode != UnsignedDivide)
            return variable.opcode == Move ? base : base + variable.step;
        // A divisor of zero yields no number, and the index register stays.
        if (variable.step)
            return base / variable.step;
    }
    return {};
}

class CFunctionUnroller {
public:
    CFunctionUnroller(CShader& shader, const SUnrollLimits& limits, CListRewrite& list)
        : shader_(shader), limits_(limits), list_(list) {}

    // Answers whether another run may unroll loops whose inner ones are gone now.
    bool Run();

private:
    int64_t GetBudget() const;
    void Choose();
    void Rewrite();
    void UnrollFully(const CShaderLoopInformation& loop);
    bool HasLostInnerLoop(const CShaderLoopInformation& outer) const;

    CShader& shader_;
    const SUnrollLimits& limits_;
    CListRewrite& list_;
    CLoopList loops_;
};

bool CFunctionUnroller::Run() {
    const uint32_t temporaryCount = shader_.GetData().temporaries.GetHighestIndex() + 1;
    if (!list_.Report(
            BuildLoopInformation(temporaryCount, *list_.GetFunction().GetInstructions(), loops_)))
        return false;
    Choose();
    Rewrite();
    return std::ranges::any_of(loops_, [&](const CShaderLoopInformation* loop) {
        return IsCounted(*loop) && loop->GetTripCount() && !loop->GetFacts().isRepeat &&
               HasLostInnerLoop(*loop);
    });
}

// How long the function may become, in instructions. Each makes more native code where a register
// holds one component.
int64_t CFunctionUnroller::GetBudget() const {
    // A budget of 3600 allows 100 instructions in a pixel or compute shader and 300 in the other
    // stages.
    constexpr uint32_t kVectorCost = 12;
    constexpr uint32_t kChannelCost = 36;
    const EShaderStage stage = shader_.GetStage();
    const bool isChannelSerial = stage == EShaderStage::Pixel || stage == EShaderStage::Compute;
    return limits_.budget / (isChannelSerial ? kChannelCost : kVectorCost);
}

void CFunctionUnroller::Choose() {
    // Indices that become numbers are worth more code.
    constexpr int64_t kIndexFactor = 2;
    int64_t total = list_.GetCount();
    for (CShaderLoopInformation* loop : loops_) {
        SLoopFacts& facts = loop->GetFacts();
        // The beginning of the loop goes, and so does everything from the exit to the end: with
        // the exit at 30 and the end at 32 these are four instructions.
        if (facts.runsOnce)
            total -= facts.endIndex - facts.exitIndex + 2;
        if (!IsCounted(*loop) || !loop->GetTripCount() || facts.hasNestedLoop)
            continue;
        const int64_t length = facts.endIndex - facts.startIndex - 1;
        const int64_t copies = int64_t{*loop->GetTripCount()} - 1;
        // The cost is the growth of the list. A loop of 4 passes with 6 instructions between its
        // brackets, test and break among them, grows from 8 to 1 + 4 * 5 = 21, which is 3 * 5 - 2
        // = 13. A count of zero makes copies -1, and just the first test remains.
        const int64_t cost = facts.isRepeat ? copies * (length + 1) : copies * (length - 1) - 2;
        const int64_t factor = facts.indexesWithInductionVar ? kIndexFactor : 1;
        facts.isToBeUnrolled =
            cost <= limits_.fullUnrollLimit * factor && total + cost < GetBudget() * factor;
        total += facts.isToBeUnrolled ? cost : 0;
    }

    // Full unrolling has taken its share of the total by now, so these loops compete for what is
    // left.
    const uint32_t factor = limits_.partialUnrollFactor;
    for (CShaderLoopInformation* loop : loops_) {
        SLoopFacts& facts = loop->GetFacts();
        if (factor < 2 || facts.isToBeUnrolled || !IsCounted(*loop) || facts.hasNestedLoop)
            continue;
        const int64_t frame = facts.isRepeat ? 2 : 4;
        // Counts the body and one add for each pass, then the brackets, the guard and the lowered
        // bound. A loop with 5 instructions behind its exit and a factor of 4 costs 6 * 4 + 4 + 3
        // = 31.
        const int64_t cost = (facts.endIndex - facts.startIndex - frame + 2) * factor + frame + 3;
        facts.isToBeUnrolledPartially =
            total + cost < GetBudget() && CanUnrollPartially(list_, *loop, factor);
        total += facts.isToBeUnrolledPartially ? cost : 0;
    }
}

void CFunctionUnroller::Rewrite() {
    COpenBlocks singlePasses(list_);
    auto next = loops_.begin();
    for (uint32_t i = 0; i < list_.GetCount(); ++i) {
        // The loops are in the order of their beginnings, so one iterator that only moves forward
        // keeps up with the walk.
        while (next != loops_.end() && (*next)->GetFacts().startIndex < i)
            ++next;
        if (next == loops_.end() || (*next)->GetFacts().startIndex != i) {
            if (!singlePasses.CloseAt(i))
                list_.Copy(i);
            continue;
        }
        const CShaderLoopInformation& loop = **next;
        const SLoopFacts& facts = loop.GetFacts();
        if (facts.isToBeUnrolled) {
            UnrollFully(loop);
            // The passes are written already, so the walk goes on behind the loop's end.
            i = facts.endIndex;
        } else if (facts.runsOnce) {
            singlePasses.Push({facts.exitIndex, facts.endIndex});
        } else if (facts.isToBeUnrolledPartially) {
            // This also writes the beginning of the loop that remains. The walk therefore does not
            // jump, and copies that loop's body and end in its next steps.
            UnrollPartially(shader_, list_, loop, limits_.partialUnrollFactor);
        } else {
            list_.Copy(i);
        }
    }
}

// The counter and the outcome of its test end with the values that the loop would have left.
void CFunctionUnroller::UnrollFully(const CShaderLoopInformation& loop) {
    const SLoopFacts& facts = loop.GetFacts();
    const SShaderLoopInductionVar& variable = loop.GetCounter();
    const IL::SOperand counter = Scalar(variable.reg, variable.component);
    if (facts.isRepeat)
        list_.Append(MakeInstruction(Move, counter, IL::Integer(variable.start.value)));
    else
        list_.Copy(facts.testIndex);
    for (uint32_t pass = 0; list_.HasSucceeded() && pass < *loop.GetTripCount(); ++pass) {
        for (uint32_t i = facts.exitIndex + 1; i < facts.endIndex; ++i) {
            // Reads the instruction anew in each pass, because ResolveIndices puts the numbers of
            // one pass into it. The place i counts in the old list, as the definition indices do.
            CShaderInstruction instruction = list_.Read(i);
            ResolveIndices(shader_, instruction,
                [&](SSourceToken token) { return GetInductionValue(loop, token, i, pass); });
            list_.Append(instruction);
        }
        if (facts.isRepeat)
            list_.Append(MakeInstruction(SignedAdd, counter, counter, IL::Integer(variable.step)));
        else
            list_.Copy(facts.testIndex);
    }
}

// Looks for a loop strictly inside the outer one that loses its brackets in this run. A loop
// unrolled partially keeps them and does not count.
bool CFunctionUnroller::HasLostInnerLoop(const CShaderLoopInformation& outer) const {
    return std::ranges::any_of(loops_, [&](const CShaderLoopInformation* loop) {
        const SLoopFacts& inner = loop->GetFacts();
        return inner.startIndex > outer.GetFacts().startIndex &&
               inner.endIndex < outer.GetFacts().endIndex &&
               (inner.isToBeUnrolled || inner.runsOnce);
    });
}

} // namespace

uint32_t UnrollLoops(CShader& shader, const SUnrollLimits& limits) {
    constexpr uint32_t kMostRuns = 3;
    return ForEachFunction(shader, [&](CShaderFunction& function) {
        uint32_t result = kSuccess;
        bool runsAgain = true;
        // Each run takes a new unroller, since the indices gathered by the last one do not fit the
        // rewritten list.
        for (uint32_t run = 0; Succeeded(result) && runsAgain && run < kMostRuns; ++run) {
            result = RewriteFunction(function, [&](CListRewrite& list) {
                runsAgain = CFunctionUnroller(shader, limits, list).Run();
            });
        }
        return result;
    });
}

} // namespace Dovr3D
