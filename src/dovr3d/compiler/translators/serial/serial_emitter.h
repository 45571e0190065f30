// Lets a handler write one instruction of a shader as the formula that it is:
//
//     e.Write(FMIN, e.Alu(FMAX, e.Source(0), e.Source(1)), e.Source(2));
//
// Code is made for one place at a time: a row of the dispatch, which is the channels that one
// instruction serves, and in it a component. Every value is a fresh one, whose registers are the
// emitter's until its walk leaves the place. Sources are fetched when they are first asked for.
// Results wait in staging registers until Finish, so that a destination may also be a source.
//
// The emitter keeps the hardware's rules from the formulas: immediates and modifiers may stand
// anywhere. Saturation and the predicate belong to the Write functions alone. No formula opens a
// block; it selects.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/registers/register_scope.h"
#include "dovr3d/compiler/lir/registers/temporary_register.h"
#include "dovr3d/compiler/translators/serial/operand_list.h"
#include "dovr3d/compiler/translators/serial/serial_context.h"
#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

enum EComponent : uint32_t { kX, kY, kZ, kW };

class CSerialEmitter {
public:
    using Operand = const SLirOperand&;

    CSerialEmitter(SSerialContext& context, const CShaderInstruction& instruction,
        CVorn4LIRInstructionList& list);
    ~CSerialEmitter() { GiveBackRegisters(0); }

    // Stores the results and answers how all went. The emitter may go on: it then fetches its
    // sources anew.
    uint32_t Finish();
    uint32_t GetResult() const { return scope_.GetResult(); }
    // Fails with 2 unless the condition holds. Answers whether all is well still.
    bool Require(bool holds) { return builder_.Report(holds ? kSuccess : kInvalidRequest); }

    SSerialContext& GetContext() const { return context_; }
    CVorn4ShaderDecomposer& GetStage() const { return context_.stage; }
    const CVorn4ChannelSerialShaderSymbolTable& GetSymbols() const { return context_.symbols; }
    const CShaderInstruction& GetInstruction() const { return scope_.GetInstruction(); }
    EShaderOpcode GetOpcode() const { return GetInstruction().GetOpcode(); }
    bool IsPixelStage() const { return context_.IsPixelStage(); }
    bool IsGeneration6() const { return GetStage().GetGeneration() == kGeneration6; }
    bool IsSet(EAdapterFlag flag) const { return GetStage().GetAdapterFlags().IsSet(flag); }

    // A builder for the channels of the current row, or for half of them. It takes operands as they
    // are.
    const CLirBuilder& GetBuilder() const { return builder_; }
    // A builder for all channels of the dispatch together.
    CLirBuilder GetDispatchBuilder() const;

    // ---- Walks

    template <class Visit>
    void ForEachRow(Visit visit) {
        for (scope_.BeginRows(false); scope_.IsRowValid(); scope_.NextRow()) {
            const uint32_t mark = takenCount_;
            builder_ = builder_.Quarter(scope_.GetQuarter());
            visit();
            GiveBackRegisters(mark);
        }
        builder_ = builder_.Quarter(0);
    }
    // Visits the components of the mask, for the channels of the current row.
    template <class Visit>
    void ForEachComponent(uint32_t mask, Visit visit) {
        for (scope_.BeginColumns(mask); scope_.IsColumnValid(); scope_.NextColumn()) {
            const uint32_t mark = takenCount_;
            visit(GetComponent());
            GiveBackRegisters(mark);
        }
    }
    // Visits the components that any destination has.
    template <class Visit>
    void ForEachWritten(Visit visit) {
        ForEachComponent(GetWriteMask(0) | GetWriteMask(1), visit);
    }
    // Has `compute` work on all channels, whichever run.
    template <class Compute>
    void ForAllChannels(Compute compute) {
        const CLirBuilder own = builder_;
        builder_ = own.NoMask();
        compute();
        builder_ = own;
    }
    // Has `compute` make its values also for the channels that a branch has turned off, here or
    // around a call, as their neighbours may need them. So are the sources made that it is the
    // first to fetch.
    template <class Compute>
    void ForNeighboursToo(Compute compute) {
        if (context_.blocks.IsOutsideAllBlocks() && GetStage().IsMainFunction())
            compute();
        else
            ForAllChannels(compute);
    }
    // For instructions that exist for eight channels only: splits the channels of the current row
    // in halves. `compute` gets the values of each half and answers its results, which are put
    // together again. It may need the neighbours' values.
    template <class Compute>
    COperandList InHalves(
        const COperandList& values, Compute compute, bool dependsOnNeighbours = false) {
        if (GetRegisterCount() == 1)
            return compute(values);
        const CLirBuilder row = builder_;
        std::array<COperandList, 2> halves;
        const auto split = [&] { halves = SplitRow(values); };
        if (dependsOnNeighbours)
            ForNeighboursToo(split);
        else
            split();
        std::array<COperandList, 2> results;
        for (uint32_t half = 0; half < 2; ++half) {
            builder_ = row.Width(8).Quarter(row.GetForm().quarter + half);
            results[half] = compute(halves[half]);
        }
        builder_ = row;
        return JoinRow(results);
    }

    uint32_t GetRow() const { return scope_.GetCurrentRow(); }
    uint32_t GetComponent() const { return scope_.GetCurrentColumn(); }
    // How many registers a value has for the channels of the current row, or for half of them.
    uint32_t GetRegisterCount() const { return builder_.GetForm().width > 8 ? 2 : 1; }
    // The registers that the symbol table has for the current row. `get` answers one of them for a
    // row and a half.
    template <class Get>
    SLirOperand InRow(Get get) const {
        const uint32_t first = get(GetRow(), 0u);
        return GetSymbols().GetHalfCount() == 1 ? Reg(first) : Regs({first, get(GetRow(), 1u)});
    }
    SLirOperand GetSourceStaging(uint32_t source, uint32_t component) const;
    SLirOperand GetResultStaging(uint32_t destination, uint32_t component) const;

    // ---- Sources

    // Fetches the values of sources that are the same for all channels. To be called before the
    // first walk that reads them.
    void LoadSharedValues();
    // The index that picks a resource, sampler or constant buffer, or the clock. kNoOperand for a
    // source that has neither.
    Operand GetSharedValue(uint32_t source) const { return sharedValues_[source]; }

    // A component of the source, swizzled and with its modifiers.
    SLirOperand Source(uint32_t source, uint32_t component);
    SLirOperand Source(uint32_t source) { return Source(source, GetComponent()); }
    // The flag that a token naming the predicate register selects; never inverted.
    SLirOperand GetPredicateFlag(SSourceToken token, uint32_t component);

    // ---- Values

    SLirOperand NewRegisters(uint32_t count);
    SLirOperand NewValue() { return NewRegisters(GetRegisterCount()); }
    SLirOperand NewFlag();

    template <class... Sources>
    SLirOperand Alu(EAluOpcode opcode, const Sources&... sources) {
        return AluInto(NewValue(), opcode, {sources...});
    }
    template <class... Sources>
    SLirOperand Saturated(EAluOpcode opcode, const Sources&... sources) {
        return AluInto(Saturate(NewValue()), opcode, {sources...});
    }
    void Compute(EAluOpcode opcode, CLirOperands destinations, CLirOperands sources);
    // Answers the flag, a fresh one unless it is given. `mask` gets all ones where the comparison
    // holds.
    SLirOperand Compare(EAluOpcode opcode, EComparison comparison, Operand first, Operand second,
        Operand flag = kNoOperand, Operand mask = kNoOperand);
    SLirOperand Select(EAluOpcode opcode, Operand flag, Operand ifSet, Operand ifClear) {
        return AluInto(NewValue(), opcode, {ifSet, ifClear}, flag);
    }
    SLirOperand InRegisters(Operand value, bool isFloat);
    // Moves the bits of the value, whose modifiers are not looked at.
    void Move(Operand destination, Operand value);
    // The components of a message's answer, each a value of its own.
    COperandList TakeApart(Operand answer, bool dropsUnusedParts);

    // ---- Results. They go to the current component, if the destination has it.

    // The components to write; 0 for a destination that takes no values.
    uint32_t GetWriteMask(uint32_t destination) const;
    bool IsWritten(uint32_t destination) const {
        return GetWriteMask(destination) >> GetComponent() & 1;
    }
    bool IsSaturated(uint32_t destination) const {
        return GetInstruction().GetDestinationOperand(destination).IsSaturated();
    }

    template <class... Sources>
    void Write(EAluOpcode opcode, const Sources&... sources) {
        WriteTo(0, opcode, {sources...});
    }
    void WriteTo(uint32_t destination, EAluOpcode opcode, CLirOperands sources);
    void WriteSelected(
        EAluOpcode opcode, Operand flag, Operand ifSet, Operand ifClear, uint32_t destination = 0);
    void WriteFloat(Operand value, uint32_t destination = 0);
    // Writes the value's bits as they are, without saturation.
    void WriteBits(Operand value, uint32_t destination = 0);
    // Writes all components for the current row's channels: each gets the one that the source's
    // swizzle selects.
    void WriteSwizzled(const CLirVector& value, uint32_t source);

private:
    static constexpr uint32_t kSources = CShaderInstruction::kInlineSources;
    static constexpr uint32_t kDestinations = 2;

    SLirOperand AluInto(
        Operand destination, EAluOpcode opcode, CLirOperands sources, Operand flag = kNoOperand);
    // Computes with the given builder, and so with its predicate, if it has one.
    void Compute(
        const CLirBuilder& b, EAluOpcode opcode, CLirOperands destinations, CLirOperands sources);

    uint32_t Keep(uint32_t reg);
    void GiveBackRegisters(uint32_t mark);

    std::array<COperandList, 2> SplitRow(const COperandList& values);
    COperandList JoinRow(const std::array<COperandList, 2>& halves);

    CTemporaryRegister& GetResultTemporary(uint32_t destination);
    // Where the current component goes, holding its old value if the predicate may keep that.
    struct SResultPlace {
        SLirOperand registers;
        SLirOperand predicate;
    };
    SResultPlace BeginResult(uint32_t destination);

    SSerialContext& context_;
    CChannelSerialRegisterScope scope_;
    CLirBuilder builder_;

    // The sources that were fetched. Their columns are the components of the register, before the
    // swizzle.
    std::array<std::optional<CTemporaryRegister>, kSources> sources_;
    std::array<std::optional<CTemporaryRegister>, kDestinations> results_;
    std::optional<CTemporaryRegister> predicate_;
    std::array<SLirOperand, kSources> sharedValues_;

    uint32_t takenCount_ = 0;
    std::array<uint32_t, CVorn4ChannelSerialShaderSymbolTable::kPoolRegisters> taken_;
};

} // namespace Dovr3D
