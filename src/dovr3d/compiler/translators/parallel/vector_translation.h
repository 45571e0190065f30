// One instruction of a vertex, geometry, hull or domain shader on its way to low-level ones. It
// gives a handler the words in which to write its formula:
//
//     const SLirOperand v = t.Source(0);
//     const SLirOperand scale = t.Value(FRSQ, t.Value(FDP3, v, v));
//     t.Result(FMUL, v, scale);
//
// Sources come with their swizzle and modifiers. Values go to fresh registers, whole and whatever
// the predicate says. Results go to a destination, with its mask, saturation and the predicate; a
// handler writes them last, for a destination may be a source as well.
//
// As a builder it keeps the first failure, so no handler needs to ask.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"
#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/translators/parallel/parallel_translator.h"
#include "dovr3d/compiler/translators/register_address.h"

namespace Dovr3D {

enum EComponent : uint32_t { kX, kY, kZ, kW };

constexpr uint32_t MaskOf(uint32_t component) {
    return 1u << component;
}
// The mask of the first `count` components.
constexpr uint32_t MaskOfFirst(uint32_t count) {
    return (1u << count) - 1;
}

class CVectorTranslation : public CLirBuilder {
public:
    CVectorTranslation(CVorn4ChannelParallelShaderDecomposer& translator,
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list, uint32_t flags = 0);
    CVectorTranslation(const CVectorTranslation&) = delete;
    CVectorTranslation& operator=(const CVectorTranslation&) = delete;

    CVorn4ShaderDecomposer& GetStage() const { return translator_.GetStage(); }
    CBlockWriter& GetBlocks() const { return translator_.GetBlocks(); }
    CVorn4ChannelParallelShaderSymbolTable& GetSymbols() const { return symbols_; }
    const CShaderInstruction& GetInstruction() const { return instruction_; }
    EShaderOpcode GetOpcode() const { return instruction_.GetOpcode(); }
    EComparison GetComparison() const { return instruction_.GetOpcodeToken().GetComparison(); }
    bool IsGeneration6() const { return GetStage().GetGeneration() == kGeneration6; }
    bool Has(EAdapterFlag flag) const { return GetStage().GetAdapterFlags().IsSet(flag); }

    // Fails the translation with result 2 unless the condition holds.
    bool Require(bool holds) const { return Report(holds ? kSuccess : kInvalidRequest); }
    SLirOperand Refuse() const;
    // A register from the symbol table, which answers 0 for what the shader has not declared.
    SLirOperand Declared(uint32_t reg) const { return reg ? Reg(reg) : Refuse(); }

    // ---- Reading

    SLirOperand Source(uint32_t source);
    SLirOperand Read(const SRegisterAddress& address);
    // The value of an index register, in all components.
    SLirOperand ReadIndex(const SRegisterIndex& index);
    // Which of `count` elements the index picks, counting from `first` on; none for an index
    // without a register. Whatever the application computes, the answer lies among them.
    SLirOperand ReadElement(const SRegisterIndex& index, uint32_t first, uint32_t count);
    // Looks up, from generation 7 on, where a register lies among the declared ones of its file.
    SLirOperand LookUp(const CRegisterBlock<2>& table, Operand number);
    // `element`, counted within a vertex, plus `perVertex` elements for each vertex before; either
    // operand may be none.
    SLirOperand AddVertices(Operand element, Operand vertex, uint32_t perVertex);
    // The flag that a token names, inverted when it is negated.
    SLirOperand ReadPredicate(SSourceToken token);
    SLirOperand Constant(const std::array<uint32_t, 4>& bits);
    // One of the two vectors in a register, for all vertices.
    SLirOperand ReplicateHalf(Operand reg, uint32_t half = 0);

    // ---- Values

    // A fresh register. Its first write should be whole: what it held before would count as needed.
    SLirOperand Temporary() { return Reg(symbols_.TakeVirtualRegisters()); }
    // A fresh register that is saturated as the destination is, so that Deliver need not do it.
    SLirOperand TemporaryFor(uint32_t destination);
    template <class... Sources>
    SLirOperand Value(EParallelOpcode opcode, const Sources&... sources) {
        return ValueIn(Temporary(), opcode, {sources...});
    }
    SLirOperand ValueIn(Operand place, EParallelOpcode opcode, CLirOperands sources);
    // Answers the flag with the outcome of a comparison.
    SLirOperand Test(EParallelOpcode opcode, EComparison comparison, Operand first, Operand second);
    SLirOperand Choose(EParallelOpcode select, Operand flag, Operand first, Operand second);
    // Applies the source's modifiers, for instructions that take none.
    SLirOperand Unmodified(Operand source, EParallelOpcode move = EParallelOpcode::FMOV) {
        return source.HasModifiers() ? Value(move, source) : source;
    }

    // ---- What fills a whole register of the hardware: two of ours where a kernel serves a single
    // vertex

    uint32_t GetWholeCount() const { return symbols_.GetRegistersPerValue(); }
    SLirOperand WholeRegister() { return Reg(symbols_.TakeVirtualRegisters(GetWholeCount())); }
    // The value of a whole register, once it is written.
    SLirOperand VectorOf(Operand whole);
    SLirOperand Header() const { return Reg(symbols_.threadHeader.Get()); }

    // ---- Results

    // The components to write; 0 for a destination that nobody reads.
    uint32_t GetMask(uint32_t destination = 0) const;
    bool IsPredicated() const { return instruction_.GetOpcodeToken().IsPredicated(); }

    template <class... Sources>
    void Result(EParallelOpcode opcode, const Sources&... sources) {
        ResultOf(opcode, {sources...});
    }
    void ResultOf(EParallelOpcode opcode, CLirOperands sources);
    void Deliver(Operand value, uint32_t destination = 0);
    // Calls emit(builder, place) for instructions that take the predicate from the builder.
    template <class Emit>
    void Write(uint32_t destination, Emit emit) {
        if (!GetMask(destination))
            return;
        const SOpenDestination open = Open(destination);
        emit(Precise().If(GetPredicate()), open.place);
        Close(destination, open);
    }
    // Calls emit(builder, place) for instructions that cannot be predicated.
    template <class Emit>
    void WriteUnpredicated(Emit emit) {
        if (!IsPredicated())
            return Write(0, emit);
        const SLirOperand value = TemporaryFor(0);
        emit(Precise(), value);
        Deliver(value);
    }

private:
    struct SOpenDestination {
        SLirOperand place;
        bool needsStore;
    };
    SOpenDestination Open(uint32_t destination);
    void Close(uint32_t destination, const SOpenDestination& open);
    SLirOperand GetPredicate();
    // A builder with the precision that the instruction asks for.
    CLirBuilder Precise() const;

    SLirOperand LoadImmediate(uint32_t source);
    void Apply(const CLirBuilder& b, EParallelOpcode opcode, Operand place, CLirOperands sources);
    void ApplyMath(
        const CLirBuilder& b, EParallelOpcode opcode, Operand place, CLirOperands sources);

    CVorn4ChannelParallelShaderDecomposer& translator_;
    CVorn4ChannelParallelShaderSymbolTable& symbols_;
    const CShaderInstruction& instruction_;
};

} // namespace Dovr3D
