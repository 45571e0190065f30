// How a pass changes a function: it reads the old list and says, in order, what the new one holds.
//
//     return RewriteFunctions(shader, [](CListRewrite& list) {
//         for (uint32_t i = 0; i < list.GetCount(); ++i) {
//             if (list.GetOpcode(i) != EShaderOpcode::None)
//                 list.Copy(i);
//         }
//     });
//
// A pass that copies everything costs no list: the function keeps its own. So it does after a
// failure. The first failure sticks, and ends the walk by letting the list seem empty.
#pragma once

#include <cstdint>

#include "dovr3d/il/instruction_list.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

class CListRewrite {
public:
    explicit CListRewrite(CShaderFunction& function)
        : function_(function), old_(*function.GetInstructions()) {}
    ~CListRewrite() { SafeRelease(new_); }
    CListRewrite(const CListRewrite&) = delete;
    CListRewrite& operator=(const CListRewrite&) = delete;

    CShaderFunction& GetFunction() const { return function_; }
    bool HasSucceeded() const { return Succeeded(result_); }
    // Answers whether all is well still.
    bool Report(uint32_t result) {
        if (HasSucceeded())
            result_ = result;
        return HasSucceeded();
    }

    // ---- The old list

    uint32_t GetCount() const { return HasSucceeded() ? old_.GetInstructionCount() : 0; }
    // Answers None past the end.
    EShaderOpcode GetOpcode(uint32_t index) const { return old_.GetOpcode(index); }
    CShaderInstruction Read(uint32_t index);

    // ---- The new one

    void Copy(uint32_t first, uint32_t count = 1);
    // Copies from another function.
    void Copy(const CShaderInstructionList& other, uint32_t first, uint32_t count = 1);
    // Copies all of another function between its label and its return.
    void CopyBody(const CShaderFunction& other);
    // Puts in the instruction that was read at `index`, with its changes if there are any.
    void Keep(uint32_t index, CShaderInstruction& instruction, bool isChanged) {
        isChanged ? Append(instruction) : Copy(index);
    }
    void Append(CShaderInstruction& instruction);
    void Append(CShaderInstruction&& instruction) { Append(instruction); }

    bool IsChanged() const { return new_ || keptCount_ != old_.GetInstructionCount(); }
    // Gives the function the new list. Nothing may follow. Answers the result of it all.
    uint32_t Finish();

private:
    bool BeginNewList();

    CShaderFunction& function_;
    const CShaderInstructionList& old_;
    CShaderInstructionList* new_ = nullptr;
    // As long as there is no new list: how many of the old one's first instructions it would have.
    uint32_t keptCount_ = 0;
    uint32_t result_ = kSuccess;
};

// Visits the main program and the subroutines, then the interface bodies, until a visit fails.
template <class Visit>
uint32_t ForEachFunction(const CShader& shader, Visit visit) {
    const SShaderData& data = shader.GetData();
    for (const CShaderFunctionsMap* map : {&data.functions, &data.interfaceBodies}) {
        for (uint32_t i = 0; i < map->GetFunctionCount(); ++i) {
            if (const uint32_t result = visit(*map->GetFunction(i)); !Succeeded(result))
                return result;
        }
    }
    return kSuccess;
}

// Calls `visit(instruction)` for the function's instructions whose opcode `isWanted`; the others
// are not decoded.
template <class IsWanted, class Visit>
uint32_t ForEachInstruction(const CShaderFunction& function, IsWanted isWanted, Visit visit) {
    const CShaderInstructionList& list = *function.GetInstructions();
    CShaderInstruction instruction;
    uint32_t result = kSuccess;
    for (uint32_t i = 0; Succeeded(result) && i < list.GetInstructionCount(); ++i) {
        if (!isWanted(list.GetOpcode(i)))
            continue;
        result = list.GetInstruction(i, instruction);
        if (Succeeded(result))
            result = visit(instruction);
    }
    return result;
}
// Calls `visit(instruction)` for every instruction of all the shader's functions.
template <class Visit>
uint32_t ForEachInstruction(const CShader& shader, Visit visit) {
    return ForEachFunction(shader, [&](const CShaderFunction& function) {
        return ForEachInstruction(
            function, [](EShaderOpcode) { return true; }, visit);
    });
}

// Sets `*isChanged` when the function got a new list.
template <class Rewrite>
uint32_t RewriteFunction(CShaderFunction& function, Rewrite rewrite, bool* isChanged = nullptr) {
    CListRewrite list(function);
    rewrite(list);
    if (isChanged)
        *isChanged |= list.HasSucceeded() && list.IsChanged();
    return list.Finish();
}
template <class Rewrite>
uint32_t RewriteFunctions(const CShader& shader, Rewrite rewrite, bool* isChanged = nullptr) {
    return ForEachFunction(shader,
        [&](CShaderFunction& function) { return RewriteFunction(function, rewrite, isChanged); });
}

// Declares a temporary that no instruction names yet.
uint32_t DeclareFreshTemporary(CShader& shader);

} // namespace Dovr3D
