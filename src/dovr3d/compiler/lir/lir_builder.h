// Appends low-level instructions to a list, one line an instruction:
//
//     CLirBuilder b(list, descriptor, {.width = 16, .quarter = quarter});
//     b.Alu(FMAD, dst, a, -x, Abs(c));
//     b.Compare(FCMP, EComparison::Less, flag, a, x);
//     b.If(flag).Alu(FADD, Saturate(dst), a, Float(1.0f));
//     return b.GetResult();
//
// The opcode's type chooses the family and the class. Operands (lir_operand.h) stand in the order
// that the class's first comment gives. The first failure sticks: nothing is appended behind it,
// and every function answers null where it would answer its instruction. The list owns the
// instructions; the builder owns nothing and leaves the choice of registers to its caller.
//
// A copy shares the result of its original, which must outlive it.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "dovr3d/compiler/lir/comparison_condition.h"
#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/lir_operand.h"

namespace Dovr3D {

class CVorn4CommonDataMovementInstruction;
class CVorn4CommonJoinInstruction;
class CVorn4CommonSplitInstruction;
class CVorn6CommonFlowControlInstruction;
class CVorn6CommonFunctionInstruction;
struct SDataMovementOptions;

// What all instructions of a builder have in common.
struct SLirForm {
    uint32_t width = 8;
    uint32_t quarter = 0;
    // The EInstructionFlags to set, besides those that an instruction gives itself.
    uint32_t flags = 0;
    // The size of one value. 0 stands for the usual: two registers above 8 channels and for the
    // doubles of pixels, else one.
    uint32_t registerCount = 0;
    // Whether registers hold whole vectors. Only branches ask.
    bool isChannelParallel = false;
};

// A list of operands, in braces or in an array.
class CLirOperands : public std::span<const SLirOperand> {
public:
    using span::span;
    CLirOperands(std::span<const SLirOperand> operands) : span(operands) {}
    CLirOperands(std::initializer_list<SLirOperand> operands)
        : span(operands.begin(), operands.size()) {}
};

class CLirBuilder {
public:
    using Operand = const SLirOperand&;

    CLirBuilder(
        CVorn4LIRInstructionList& list, const SPlatformDescriptor& descriptor, const SLirForm& form)
        : CLirBuilder(list, descriptor, form, ownResult_) {}
    // Keeps the result in the caller's word `result`, and does nothing while that tells of a
    // failure.
    CLirBuilder(CVorn4LIRInstructionList& list, const SPlatformDescriptor& descriptor,
        const SLirForm& form, uint32_t& result)
        : list_(&list), descriptor_(&descriptor), form_(form), result_(&result) {}

    uint32_t GetResult() const { return *result_; }
    bool HasSucceeded() const { return Succeeded(*result_); }
    // Takes over a result from elsewhere; answers whether nothing has failed so far.
    bool Report(uint32_t result) const {
        if (HasSucceeded() && !Succeeded(result))
            *result_ = result;
        return HasSucceeded();
    }

    CVorn4LIRInstructionList& GetList() const { return *list_; }
    const SPlatformDescriptor& GetDescriptor() const { return *descriptor_; }
    const SLirForm& GetForm() const { return form_; }

    // ---- The same builder with one thing changed

    // Predicates what Alu makes; !flag inverts, kNoOperand predicates nothing.
    [[nodiscard]] CLirBuilder If(Operand flag) const;
    [[nodiscard]] CLirBuilder With(const SLirForm& form) const;
    [[nodiscard]] CLirBuilder Width(uint32_t width) const;
    [[nodiscard]] CLirBuilder Quarter(uint32_t quarter) const;
    [[nodiscard]] CLirBuilder RegisterCount(uint32_t count) const;
    [[nodiscard]] CLirBuilder Flags(uint32_t flags) const;
    [[nodiscard]] CLirBuilder NoMask() const { return Flags(form_.flags | kNoMask); }

    // ---- Arithmetic, of doubles too. Opcode is EAluOpcode or EParallelOpcode. Immediates are
    // given at their place in the opcode's formula: Alu(MOV_I, d, Int(1)), Alu(FMAD_IR, d, a,
    // Float(2), c).

    template <class Opcode, class... Sources>
    CVorn4LIRInstruction* Alu(Opcode opcode, Operand destination, const Sources&... sources) const {
        return Compute(opcode, {destination}, {sources...});
    }
    // Appends arithmetic with several destinations: for opcodes with more than one result, or with
    // a flag to work with, which comes first.
    CVorn4LIRInstruction* Compute(
        EAluOpcode opcode, CLirOperands destinations, CLirOperands sources) const;
    CVorn4LIRInstruction* Compute(
        EParallelOpcode opcode, CLirOperands destinations, CLirOperands sources) const;
    // Chooses the first value where the flag holds, else the second.
    template <class Opcode>
    CVorn4LIRInstruction* Select(
        Opcode opcode, Operand destination, Operand flag, Operand first, Operand second) const {
        return If(flag).Compute(opcode, {destination}, {first, second});
    }

    // `destination`, if given, gets all ones where the comparison holds, else 0.
    CVorn4LIRInstruction* Compare(EAluOpcode opcode, EComparison comparison, Operand flag,
        Operand first, Operand second, Operand destination = kNoOperand) const;
    CVorn4LIRInstruction* Compare(EParallelOpcode opcode, EComparison comparison, Operand flag,
        Operand first, Operand second, Operand destination = kNoOperand) const;

    // ---- Moving data

    CVorn4CommonDataMovementInstruction* Move(
        ECommonOpcode opcode, CLirOperands destinations, CLirOperands sources) const;
    CVorn4CommonDataMovementInstruction* Move(ECommonOpcode opcode,
        const SDataMovementOptions& options, CLirOperands destinations, CLirOperands sources) const;
    CVorn4CommonDataMovementInstruction* Copy(Operand destination, Operand source) const {
        return Move(ECommonOpcode::COPYREG, {destination}, {source});
    }
    CVorn4CommonJoinInstruction* Join(ECommonOpcode opcode, Operand whole, CLirOperands parts,
        uint32_t registersPerPart = 1) const;
    CVorn4CommonSplitInstruction* Split(ECommonOpcode opcode, CLirOperands parts, Operand whole,
        uint32_t registersPerPart = 1) const;
    void Init(Operand registers, uint32_t count = 1) const;

    // ---- Control flow. Immediates that the generation's form has no room for are left out.

    using Immediates = std::initializer_list<uint32_t>;

    void Label(uint32_t label) const;
    CVorn6CommonFlowControlInstruction* Branch(
        ECommonOpcode opcode, Immediates labels, Operand flag = kNoOperand) const;
    // Makes branches of generation 6 that compare two registers, or one with their first immediate.
    CVorn6CommonFlowControlInstruction* Branch(ECommonOpcode opcode, Immediates immediates,
        EComparison comparison, CLirOperands sources) const;
    CVorn6CommonFunctionInstruction* Function(ECommonOpcode opcode, uint32_t functionId,
        Immediates immediates = {}, CLirOperands sources = {}) const;

    // ---- The same instructions, appended without operands: those are left to the caller.

    CVorn4LIRInstruction* CreateComputation(EAluOpcode opcode, bool isPredicated) const;
    CVorn4LIRInstruction* CreateComputation(EParallelOpcode opcode, bool isPredicated) const;
    CVorn4LIRInstruction* CreateComparison(
        EAluOpcode opcode, EComparison comparison, bool hasDestination) const;
    CVorn4LIRInstruction* CreateComparison(
        EParallelOpcode opcode, EComparison comparison, bool hasDestination) const;
    CVorn6CommonFlowControlInstruction* CreateBranch(
        ECommonOpcode opcode, Immediates immediates) const;

    // ---- Any other class

    // Appends what Instruction::Create makes of the arguments; pool and descriptor are supplied.
    // Operands fill the slots in turn, fixed ones first; immediates beyond the last source become
    // the instruction's own. Slots for which none is given stay as they are.
    template <class Instruction, class... Arguments>
    Instruction* Add(
        CLirOperands destinations, CLirOperands sources, const Arguments&... arguments) const {
        Instruction* made = Create<Instruction>(arguments...);
        return made && Fill(*made, destinations, sources) ? made : nullptr;
    }
    // Appends an instruction that was made elsewhere, and takes over its first reference.
    bool Append(CVorn4LIRInstruction* instruction) const;
    bool Fill(CVorn4LIRInstruction& instruction, CLirOperands destinations, CLirOperands sources,
        bool readsFloats = false) const;

private:
    template <class Instruction, class... Arguments>
    Instruction* Create(const Arguments&... arguments) const {
        if (!HasSucceeded())
            return nullptr;
        Instruction* made = nullptr;
        CMultiPoolAllocator& pool = list_->GetPool();
        if constexpr (requires { Instruction::Create(pool, *descriptor_, arguments..., made); })
            Report(Instruction::Create(pool, *descriptor_, arguments..., made));
        else
            Report(Instruction::Create(pool, arguments..., made));
        return HasSucceeded() && Append(made) ? made : nullptr;
    }

    uint32_t GetRegisterCount() const;
    uint32_t GetDoubleRegisterCount() const;
    CVorn4LIRInstruction* FillComputation(CVorn4LIRInstruction* made, CLirOperands destinations,
        CLirOperands sources, bool readsFloats) const;

    CVorn4LIRInstructionList* list_;
    const SPlatformDescriptor* descriptor_;
    SLirForm form_;
    SLirOperand predicate_;
    uint32_t ownResult_ = kSuccess;
    uint32_t* result_;
};

} // namespace Dovr3D
