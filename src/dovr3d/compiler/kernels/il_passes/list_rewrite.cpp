/*
 * Builds a function's new list only when it is needed. While a pass copies the old list from its
 * front without a gap, only keptCount_ grows; the first other copy or append creates a list, puts
 * that prefix in, and the rest follows behind it. Finish indexes the new list and hands it to the
 * function, unless something has failed.
 */
#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"

#include <utility>

namespace Dovr3D {

CShaderInstruction CListRewrite::Read(uint32_t index) {
    CShaderInstruction instruction;
    Report(old_.GetInstruction(index, instruction));
    return instruction;
}

bool CListRewrite::BeginNewList() {
    if (HasSucceeded() && !new_ && Report(CShaderInstructionList::Create(new_)))
        Report(new_->AppendEncoded(old_.GetEncoded(0, keptCount_)));
    return HasSucceeded();
}

void CListRewrite::Copy(uint32_t first, uint32_t count) {
    if (!new_ && first == keptCount_)
        keptCount_ += count;
    else
        Copy(old_, first, count);
}

void CListRewrite::Copy(const CShaderInstructionList& other, uint32_t first, uint32_t count) {
    if (count && BeginNewList())
        Report(new_->AppendEncoded(other.GetEncoded(first, count)));
}

void CListRewrite::CopyBody(const CShaderFunction& other) {
    const CShaderInstructionList& body = *other.GetInstructions();
    // The label and the return are left out, so the body must hold at least these two.
    Copy(body, 1, body.GetInstructionCount() - 2);
}

void CListRewrite::Append(CShaderInstruction& instruction) {
    if (BeginNewList())
        Report(new_->Append(instruction));
}

uint32_t CListRewrite::Finish() {
    // A pass that dropped only the tail has no new list yet; it is made here from the prefix.
    if (IsChanged() && BeginNewList() && Report(new_->BuildIndex()))
        function_.ReplaceInstructions(std::exchange(new_, nullptr));
    return result_;
}

uint32_t DeclareFreshTemporary(CShader& shader) {
    const uint32_t reg = shader.GetData().temporaries.GetHighestIndex() + 1;
    shader.DeclareTemporary(reg);
    return reg;
}

} // namespace Dovr3D
