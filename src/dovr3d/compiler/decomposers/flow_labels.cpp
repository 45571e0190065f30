/*
 * Numbers labels upwards from the first one, and keeps those of open blocks on four stacks and
 * those of functions in a table. Each stack is an array with a depth of its own, which Push raises
 * and Pop lowers without clearing the element.
 */
#include "dovr3d/compiler/decomposers/flow_labels.h"

#include <algorithm>

#include "services/result.h"

namespace Dovr3D {

namespace {

using enum CFlowLabels::EStack;

constexpr CFlowLabels::EStack kLoopStacks[] = {LoopStart, LoopContinue, Break};

} // namespace

uint32_t CFlowLabels::Allocate(uint32_t& label) {
    label = next_++;
    return label < kLimit ? kSuccess : kInvalidRequest;
}

uint32_t CFlowLabels::GetFunctionLabel(uint32_t function, uint32_t& label) {
    // A function that was met before keeps its label, so each request for it gets the same number.
    if (functions_.Get(function, label))
        return kSuccess;
    const uint32_t result = Allocate(label);
    return !Succeeded(result) || functions_.Add(function, label) ? result : kOutOfMemory;
}

uint32_t CFlowLabels::Push(EStack which) {
    uint32_t label;
    const uint32_t result = Allocate(label);
    if (!Succeeded(result))
        return result;
    SStack& stack = Get(which);
    if (!stack.labels.SetElement(stack.depth, label))
        return kOutOfMemory;
    // The depth rises once the label is stored, so a failed store leaves the stack as it was.
    ++stack.depth;
    return kSuccess;
}

uint32_t CFlowLabels::Pop(EStack stack) {
    if (IsEmpty(stack))
        return kInvalidRequest;
    --Get(stack).depth;
    return kSuccess;
}

uint32_t CFlowLabels::PushLoop() {
    for (const EStack stack : kLoopStacks) {
        if (const uint32_t result = Push(stack); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CFlowLabels::PopLoop() {
    // Looks at the three stacks before the first is popped, so none of the pops below can fail.
    if (std::ranges::any_of(kLoopStacks, [&](EStack stack) { return IsEmpty(stack); }))
        return kInvalidRequest;
    for (const EStack stack : kLoopStacks)
        Pop(stack);
    return kSuccess;
}

} // namespace Dovr3D
