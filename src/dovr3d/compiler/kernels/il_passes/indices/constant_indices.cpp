/*
 * Tracks which integers the components of temporaries hold while walking a function's instructions
 * once, in order, and puts known values in place of index registers and if conditions. For each
 * instruction the block structure is followed first, then operands are resolved with the values
 * that held before it, and last its own results are noted. Knowledge is kept only where
 * straight-line order proves it: it is dropped at the edges of loops, and what a branch learns is
 * dropped at its end. A component counts as unknown whenever its value cannot be computed exactly.
 */
#include "dovr3d/compiler/kernels/il_passes/indices/constant_indices.h"

#include <array>

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"
#include "dovr3d/il/block_nesting.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;
using CValue = std::optional<uint32_t>;
// What one component gets in each of an instruction's destinations.
using CResults = std::array<CValue, 2>;

// Evaluate must have a case for whatever is listed here: its default takes the remaining opcodes
// for comparisons that set a mask.
constexpr bool IsEvaluated(EShaderOpcode opcode) {
    return opcode == Move || opcode == SignedCompareSelect || opcode == SignedAdd ||
           opcode == UnsignedAdd || opcode == SignedDivide || opcode == UnsignedDivide ||
           opcode == SignedMultiply || opcode == UnsignedMultiply || opcode == SignedNegate ||
           opcode == Not || opcode == SetSignedCompare || opcode == SetUnsignedCompare;
}

CResults Evaluate(SOpcodeToken token, const std::array<uint32_t, 4>& sources) {
    const auto [a, b, c, d] = sources;
    // Only equality is decided, which is the same for signed and unsigned operands; other
    // comparisons give no result. With a = b = 3 and NotEqual, true is compared with false and
    // `fails` is chosen.
    const auto choose = [&](uint32_t holds, uint32_t fails) -> CResults {
        const EComparison comparison = token.GetComparison();
        if (comparison != EComparison::Equal && comparison != EComparison::NotEqual)
            return {};
        return {(a == b) == (comparison == EComparison::Equal) ? holds : fails};
    };
    switch (token.GetOpcode()) {
    case Move:
        return {a};
    case SignedCompareSelect:
        return choose(c, d);
    case SignedAdd:
    case UnsignedAdd:
        return {a + b};
    case SignedDivide:
        // Division by zero and INT32_MIN / -1 are undefined in C++, so their results stay unknown.
        // Otherwise the quotient goes to the first destination and the remainder to the second: -7
        // / 2 gives -3 and -1.
        if (!b || (int32_t(a) == INT32_MIN && int32_t(b) == -1))
            return {};
        return {uint32_t(int32_t(a) / int32_t(b)), uint32_t(int32_t(a) % int32_t(b))};
    case UnsignedDivide:
        return b ? CResults{a / b, a % b} : CResults{};
    case SignedMultiply:
    case UnsignedMultiply:
        // The low word belongs to the second destination and is the same for signed and unsigned
        // factors. The high word in the first is left unknown.
        return {CValue{}, a * b};
    case SignedNegate:
        return {0 - a};
    case Not:
        return {~a};
    default:
        return choose(0xFFFFFFFF, 0);
    }
}

// What the components of the temporaries are known to hold. What a branch learns ends with it; what
// it overwrites is not known behind it either.
class CKnownValues {
public:
    // Places have to stay below kBranch, or one could be mistaken for the mark of a branch. The
    // 64-bit product cannot wrap before it is compared.
    bool Initialize(uint64_t temporaryCount) {
        const uint64_t size = temporaryCount * kComponentCount;
        return size < kBranch && values_.Resize(static_cast<uint32_t>(size));
    }

    CValue Get(uint32_t reg, uint32_t component) const {
        const SEntry& entry = values_.GetElement(reg * kComponentCount + component);
        return entry.isKnown ? CValue(entry.value) : CValue();
    }
    // Set and EnterBranch answer false when memory ran out.
    bool Set(uint32_t reg, uint32_t component, CValue value) {
        const uint32_t place = reg * kComponentCount + component;
        values_.GetElement(place) = {value.value_or(0), value.has_value()};
        // Only known values are pushed, since an unknown one leaves nothing to forget. A place
        // pushed twice is merely cleared twice.
        return !value || Push(place);
    }
    bool EnterBranch() { return Push(kBranch); }
    // Pops down to and including the innermost mark. If a component held 5 before the branch and 7
    // was stored inside it, the entry is cleared and the 5 does not return, because either may
    // hold afterwards. Without a mark the whole stack is emptied.
    void LeaveBranch() {
        while (learntCount_ && learnt_.GetElement(--learntCount_) != kBranch)
            values_.GetElement(learnt_.GetElement(learntCount_)).isKnown = false;
    }
    void ForgetAll() {
        while (learntCount_)
            LeaveBranch();
    }

private:
    static constexpr uint32_t kBranch = UINT32_MAX;
    struct SEntry {
        uint32_t value;
        bool isKnown;
    };
    bool Push(uint32_t place) { return learnt_.SetElement(learntCount_, place) && ++learntCount_; }

    Ktl::CDynamicArray<SEntry, CAllocator> values_;
    // The places in the order in which they became known, with a mark where each branch began.
    Ktl::CDynamicArray<uint32_t, CAllocator> learnt_;
    uint32_t learntCount_ = 0;
};

class CIndexPropagation {
public:
    CIndexPropagation(CShader& shader, CListRewrite& list) : shader_(shader), list_(list) {}
    void Run();

private:
    void FollowBlocks(EShaderOpcode opcode);
    CValue GetSource(
        const CShaderInstruction& instruction, uint32_t slot, uint32_t component) const;
    bool ResolveCondition(CShaderInstruction& instruction) const;
    CResults Compute(const CShaderInstruction& instruction, uint32_t component) const;
    void NoteResults(const CShaderInstruction& instruction);
    void Require(bool hasMemory) { list_.Report(hasMemory ? kSuccess : kOutOfMemory); }

    CShader& shader_;
    CListRewrite& list_;
    CKnownValues known_;
};

void CIndexPropagation::Run() {
    // The highest index is widened before 1 is added, so the count cannot wrap to zero.
    Require(known_.Initialize(uint64_t{shader_.GetData().temporaries.GetHighestIndex()} + 1));
    for (uint32_t i = 0; i < list_.GetCount(); ++i) {
        CShaderInstruction instruction = list_.Read(i);
        FollowBlocks(instruction.GetOpcode());
        bool isChanged = ResolveIndices(shader_, instruction,
            [&](SSourceToken index) { return known_.Get(index.number, index.GetSelector(0)); });
        isChanged |= ResolveCondition(instruction);
        // Has to come after the operands are resolved: an instruction may overwrite the very
        // register that indexes one of its sources.
        NoteResults(instruction);
        list_.Keep(i, instruction, isChanged);
    }
}

void CIndexPropagation::FollowBlocks(EShaderOpcode opcode) {
    const bool isAlternative = opcode == Else || opcode == Case || opcode == Default;
    // A loop body can be entered again with values written further down, so nothing from before
    // holds at its start, nor anything from inside it behind its end. This also removes the marks
    // of enclosing branches; their later LeaveBranch then clears whatever has been learnt since.
    if (OpensLoop(opcode) || ClosesLoop(opcode) || WritesManyTemporaries(opcode))
        known_.ForgetAll();
    // An alternative first ends the branch before it and then begins its own, so that an else does
    // not see what the if side stored.
    if (isAlternative || opcode == EndIf || opcode == EndSwitch)
        known_.LeaveBranch();
    if (isAlternative || OpensIf(opcode) || opcode == Switch)
        Require(known_.EnterBranch());
}

CValue CIndexPropagation::GetSource(
    const CShaderInstruction& instruction, uint32_t slot, uint32_t component) const {
    const SSourceToken token = instruction.GetSourceOperand(slot);
    return IsPlainTemporary(token) ? known_.Get(token.number, token.GetSelector(component))
                                   : GetImmediate(instruction, slot, component);
}

bool CIndexPropagation::ResolveCondition(CShaderInstruction& instruction) const {
    // A condition that is already a number is skipped; it would otherwise be reported as a change
    // on each run of the pass.
    const CValue value =
        instruction.GetOpcode() == If && IsTemporary(instruction.GetSourceOperand(0))
            ? GetSource(instruction, 0, 0)
            : CValue();
    if (value)
        SetImmediate(instruction, 0, *value);
    return value.has_value();
}

CResults CIndexPropagation::Compute(
    const CShaderInstruction& instruction, uint32_t component) const {
    std::array<uint32_t, 4> sources{};
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        const CValue value = GetSource(instruction, slot, component);
        // One unknown source is enough to give up on the component, even if the operation would
        // not depend on it.
        if (!value)
            return {};
        sources[slot] = *value;
    }
    return Evaluate(instruction.GetOpcodeToken(), sources);
}

void CIndexPropagation::NoteResults(const CShaderInstruction& instruction) {
    // All components are computed before the first is stored: they may read each other's places.
    std::array<CResults, kComponentCount> results;
    // For other opcodes and predicated instructions the results stay empty, so the loop below
    // makes the written components unknown. A predicated write may not happen, and then the old
    // value remains.
    if (IsEvaluated(instruction.GetOpcode()) && !instruction.GetOpcodeToken().IsPredicated()) {
        for (uint32_t component = 0; component < kComponentCount; ++component)
            results[component] = Compute(instruction, component);
    }
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        const SDestinationToken token = instruction.GetDestinationOperand(slot);
        // Saturation would alter the computed value, and Evaluate answers for two destinations
        // only; further ones become unknown.
        const bool takesResult = !token.IsSaturated() && slot < std::tuple_size_v<CResults>;
        for (uint32_t component = 0; IsTemporary(token) && component < kComponentCount;
             ++component) {
            if (HasComponent(token.GetWriteMask(), component))
                Require(known_.Set(
                    token.number, component, takesResult ? results[component][slot] : CValue()));
        }
    }
}

} // namespace

uint32_t PropagateConstantIndices(CShader& shader, bool& isChanged) {
    return RewriteFunctions(
        shader, [&](CListRewrite& list) { CIndexPropagation(shader, list).Run(); }, &isChanged);
}

} // namespace Dovr3D
