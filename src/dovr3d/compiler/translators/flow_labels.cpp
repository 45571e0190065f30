/*
 * Numbers labels with one rising counter and keeps those of open blocks on four stacks. A loop
 * pushes onto three of them at once, and a switch shares the stack for breaks, so blocks must be
 * closed in the reverse order of their opening.
 */
#include "dovr3d/compiler/translators/flow_labels.h"

#include <algorithm>
#include <span>

#include "services/result.h"

namespace Dovr3D {

uint32_t CFlowLabels::AllocateLabel(uint32_t& label) {
    label = next_++;
    return label < kLimit ? kSuccess : kInvalidRequest;
}

uint32_t CFlowLabels::GetFunctionLabel(uint32_t function, uint32_t& label) {
    if (functions_.Get(function, label))
        return kSuccess;
    // The first request for a function takes a label, whether that is a call or the body, and
    // later ones find it in the table.
    const uint32_t result = AllocateLabel(label);
    return !Succeeded(result) || functions_.Add(function, label) ? result : kOutOfMemory;
}

uint32_t CFlowLabels::PushLoopLabels() {
    for (const EStack stack : {LoopStart, LoopContinue, Break}) {
        if (const uint32_t result = Push(stack); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CFlowLabels::PopLoopLabels() {
    // Relies on the three loop stacks standing last in EStack.
    const auto loopStacks = std::span(stacks_).subspan(LoopStart);
    if (std::ranges::any_of(loopStacks, [](const SStack& stack) { return !stack.depth; }))
        return kInvalidRequest;
    for (SStack& stack : loopStacks)
        --stack.depth;
    return kSuccess;
}

uint32_t CFlowLabels::Push(EStack which) {
    uint32_t label;
    const uint32_t result = AllocateLabel(label);
    if (!Succeeded(result))
        return result;
    SStack& stack = stacks_[which];
    // Popping only lowers the depth, so this may overwrite a label of a closed block.
    if (!stack.labels.SetElement(stack.depth, label))
        return kOutOfMemory;
    ++stack.depth;
    return kSuccess;
}

uint32_t CFlowLabels::Pop(EStack which) {
    if (!stacks_[which].depth)
        return kInvalidRequest;
    --stacks_[which].depth;
    return kSuccess;
}

} // namespace Dovr3D
