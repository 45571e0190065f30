/*
 * Walks a function once and records its reads of constant buffers at fixed places, each with an
 * estimate of how often it runs. The weight is scaled up on entering loops and down on entering
 * branches, and scaled back at their ends. Reads are gathered in a stack of regions, one for the
 * function and one for each open branch; a closing region is merged into the total and into the
 * region around it. Loops change the weight but open no region.
 */
#include "dovr3d/compiler/kernels/il_passes/indices/constant_weights.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"
#include "dovr3d/il/block_nesting.h"
#include "dovr3d/il/direct_constant_access_list.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;
using CAccessList = CShaderDirectConstantBufferAccessList;

// How much more often what follows the opcode is taken to run.
constexpr float GetFrequencyFactor(EShaderOpcode opcode) {
    // Each opening factor is undone by its closing one. Starting from 1, a loop gives 10, an if
    // inside it 5, and the two ends lead back through 10 to 1, apart from the decay.
    if (OpensIf(opcode) || opcode == EndIf)
        return opcode == EndIf ? 2.0f : 0.5f;
    if (OpensLoop(opcode) || ClosesLoop(opcode))
        return OpensLoop(opcode) ? 10.0f : 0.1f;
    return opcode == Switch ? 0.2f : opcode == EndSwitch ? 5.0f : 1.0f;
}

// The operation that may be done to the constant once, before the kernel runs.
EShaderOpcode GetOperation(const CShaderInstruction& instruction, uint32_t slot) {
    const EShaderOpcode opcode = instruction.GetOpcode();
    const SSourceToken token = instruction.GetSourceOperand(slot);
    if (opcode == Reciprocal || (opcode == Divide && slot == 1))
        return Reciprocal;
    // A conversion with a modifier asks for the plain integer instead, as the modifier acts before
    // the conversion.
    return opcode == SignedToFloat && !token.IsNegated() && !token.IsAbsolute() ? opcode : None;
}

// The reads of each branch are gathered by themselves and weighed against those around it.
class CAccessWalk {
public:
    CAccessWalk(CAccessList& total, float weight) : total_(total), weight_(weight) {}
    // Regions remain on the stack only when the walk stopped early; CloseRegion releases the
    // others.
    ~CAccessWalk() {
        while (depth_)
            SafeRelease(regions_.GetElement(--depth_));
    }

    uint32_t OpenRegion();
    uint32_t CloseRegion();
    uint32_t Follow(const CShaderInstruction& instruction);

private:
    CAccessList& Innermost() { return *regions_.GetElement(depth_ - 1); }

    CAccessList& total_;
    float weight_;
    uint32_t index_ = 0;
    Ktl::CDynamicArray<CAccessList*, CAllocator> regions_;
    uint32_t depth_ = 0;
};

uint32_t CAccessWalk::OpenRegion() {
    CAccessList* region;
    const uint32_t result = CAccessList::Create(SShaderData::kConstantBufferCount, region);
    if (Succeeded(result) && regions_.SetElement(depth_, region)) {
        ++depth_;
        return kSuccess;
    }
    SafeRelease(region);
    return kOutOfMemory;
}

uint32_t CAccessWalk::CloseRegion() {
    // The region leaves the stack here, so it must be released below whatever the merges answer:
    // the destructor no longer sees it.
    CAccessList* region = regions_.GetElement(--depth_);
    const CAccessList::CLists around(regions_.begin(), depth_);
    if (depth_)
        region->ReduceCovered(around);
    else
        region->ScoreBlocks(around);
    uint32_t result = total_.Merge(*region);
    if (Succeeded(result) && depth_)
        result = Innermost().Merge(*region);
    SafeRelease(region);
    return result;
}

uint32_t CAccessWalk::Follow(const CShaderInstruction& instruction) {
    // Of two reads that run equally often the earlier one has less time to wait for a load.
    constexpr float kDecay = 0.999f;
    // After a hundred instructions about 0.905 of the weight is left, enough to order equal reads
    // without outweighing a loop's factor of ten.
    weight_ *= kDecay;
    uint32_t result = kSuccess;
    for (uint32_t slot = 0; Succeeded(result) && slot < instruction.GetSourceOperandCount();
         ++slot) {
        const SSourceToken token = instruction.GetSourceOperand(slot);
        // The mask covers what all four selectors name, not just the components the instruction
        // needs, because a later replacement must find all four in one direct constant.
        if (IsFixedBufferConstant(token)) {
            result = Innermost().AddAccess({.buffer = token.number,
                .element = token.HasIndexOffset() ? instruction.GetSourceIndexOffset(slot) : 0,
                .componentMask = GetReadMask(token, SDestinationToken::kAllComponents),
                .orderKey = index_,
                .weight = weight_,
                .operation = GetOperation(instruction, slot)});
        }
    }
    ++index_;

    const EShaderOpcode opcode = instruction.GetOpcode();
    const bool isAlternative = opcode == Else || opcode == Case || opcode == Default;
    // Applied after the operands are recorded, so the condition of an if counts as often as the
    // code before it. The regions switch below for the same reason.
    weight_ *= GetFrequencyFactor(opcode);
    // The function's own region must survive until CollectFunctionConstantBufferAccesses closes
    // it, so an end without a matching start is refused at depth 1.
    if (Succeeded(result) && (isAlternative || opcode == EndIf || opcode == EndSwitch))
        result = depth_ > 1 ? CloseRegion() : kInvalidRequest;
    if (Succeeded(result) && (isAlternative || OpensIf(opcode) || opcode == Switch))
        result = OpenRegion();
    return result;
}

} // namespace

uint32_t CollectFunctionConstantBufferAccesses(
    const CShaderFunction& function, CAccessList& accesses) {
    // Functions other than the main one start at zero, which no factor changes: their reads are
    // recorded without weight.
    CAccessWalk walk(accesses, function.IsMainFunction() ? 1.0f : 0.0f);
    uint32_t result = walk.OpenRegion();
    if (Succeeded(result)) {
        result = ForEachInstruction(
            function, [](EShaderOpcode) { return true; },
            [&](const CShaderInstruction& instruction) { return walk.Follow(instruction); });
    }
    if (Succeeded(result))
        result = walk.CloseRegion();
    accesses.NormalizeWeights();
    return result;
}

} // namespace Dovr3D
