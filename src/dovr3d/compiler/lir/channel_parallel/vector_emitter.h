// Writes the native instructions of what computes on vectors of four components. Knows where such
// vectors lie: in a native register or in one of its halves or, for a message, in its payload.
#pragma once

#include <optional>

#include "dovr3d/compiler/lir/channel_parallel/alu_operations.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

class CVectorEmitter : public CNativeEmitter {
public:
    static constexpr uint32_t kComponents = 4;

    // Whether instructions have four or eight channels, for one vertex or for two. For other widths
    // nothing is emitted.
    static constexpr bool HasWidth(uint32_t simdWidth) {
        return simdWidth == kComponents || simdWidth == 2 * kComponents;
    }
    // Plain arithmetic may also compute x alone, or x and y, of the first vertex.
    static constexpr bool IsPartOfVector(uint32_t simdWidth) {
        return simdWidth == 1 || simdWidth == 2;
    }
    CVectorEmitter(CVorn4CodeGeneratorContext& context, const CVorn4LIRInstruction& instruction);

    // ---- Operands, read or written as values of `type`

    // A source as a vector, with its swizzle and modifiers.
    SNativeOperand GetVector(uint32_t source, EUType type, uint32_t index = 0) const;
    // The component that the source's swizzle picks first, for all channels. With eight channels
    // `vertex` says whose.
    SNativeOperand GetElement(uint32_t source, uint32_t vertex = 0) const;
    // The place of a destination, with its mask.
    SNativeOperand GetResultPlace(uint32_t destination, EUType type, uint32_t index = 0) const;
    // The operand of an operation that a table describes: a source or an immediate of the
    // instruction.
    SNativeOperand GetOperand(
        const SParallelOperation& operation, uint32_t operand, EUType type) const;
    // The accumulator, in the half of its register in which an instruction that writes `operand`
    // leaves it.
    static SNativeOperand GetAccumulator(const SNativeOperand& operand, uint32_t index = 0);
    // Of a pair of temporary registers, the one that begins at this element of its native register.
    SNativeOperand GetTemporary(uint32_t pair, uint32_t element, EUType type);

    // Reads or writes the element with one channel for each vertex: with two vertices, the second
    // channel has the same element of the second one's vector.
    SNativeOperand GetAcrossVertices(const SNativeOperand& element) const {
        const uint32_t distance =
            ElementOffset(kComponents, EUType::UD) / ElementOffset(1, element.type);
        return GetVertexCount() == 1 ? element.ForAllChannels() : element.In({distance, 1, 0});
    }

    // ---- In which channels native instructions run

    uint32_t GetVertexCount() const { return instruction_.GetSimdWidth() / kComponents; }

    SExecution GetWhole() const;
    // Restricts `execution` to channels where the predicate of a predicated instruction holds.
    SExecution IfPredicated(SExecution execution) const;
    // Has the flag that the instruction reads choose, whether the instruction counts as predicated
    // or not.
    SExecution IfChosen(SExecution execution) const;
    // Predicates `execution` and saturates it as the destination demands.
    SExecution ForResult(SExecution execution, uint32_t destination = 0) const;

    // Calls emit(execution, vertex) for the doubles of each vertex. One instruction for both would
    // run its four doubles in the channels of the first vertex.
    template <class Emit>
    void ForEachVertex(Emit emit) {
        for (uint32_t vertex = 0; vertex < instruction_.GetSimdWidth() / kComponents; ++vertex) {
            emit(SExecution{.channels = GetDoubleChannels(kComponents),
                     .isSecondNibble = vertex == 1},
                vertex);
        }
    }
    // How many channels a native instruction needs for the doubles in this many components.
    uint32_t GetDoubleChannels(uint32_t components) const {
        return components / 2 * channelsPerDouble_;
    }
    static SNativeOperand OfVertex(const SNativeOperand& operand, uint32_t vertex) {
        const bool isSame = operand.walk == SNativeOperand::EWalk::Region;
        return isSame ? operand : operand.Skip(vertex * kComponents);
    }

    // Copies to the destination the old values that its other components, and channels without
    // predicate, keep.
    void KeepPreviousValue(uint32_t destination = 0);
    // Copies to the flag that a comparison writes the old bits that it must keep.
    void KeepPreviousFlag();

    // Serves native instructions that write one result and leave the other in the accumulator.
    // compute(place) emits those that write to the place.
    template <class Compute>
    void ComputeTwoResults(EUType type, Compute compute) {
        KeepPreviousValue(0);
        KeepPreviousValue(1);
        const SNativeOperand first = GetResultPlace(0, type);
        const uint32_t mask = GetResultPlace(1, type).writeMask;
        if (first.writeMask)
            compute(first);
        // The accumulator takes no more components than the result.
        if (mask & ~first.writeMask)
            compute(NullRegister(type).Skip(first.element));
        if (mask)
            MoveFromAccumulator(1, GetAccumulator(first));
    }

    // Emits an instruction with three sources. A source can be the same for both vertices only
    // where it repeats one component.
    void EmitVector(EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source0, const SNativeOperand& source1,
        const SNativeOperand& source2);
    using CNativeEmitter::EmitVector;

private:
    void MoveFromAccumulator(uint32_t destination, const SNativeOperand& accumulator);

    const CVorn4LIRInstruction& instruction_;
    // How many channels compute one double: generation 7 counts two.
    const uint32_t channelsPerDouble_;
};

// How many of the compiler's registers make up a whole native one, as headers, payloads and answers
// of messages must have: kernels four channels wide keep a vector in half of one.
constexpr uint32_t GetWholeRegisterCount(uint32_t simdWidth) {
    return simdWidth == CVectorEmitter::kComponents ? 2 : 1;
}

// Answers the component that a swizzle has for all four, if there is one.
constexpr std::optional<uint32_t> GetReplicatedComponent(uint32_t swizzle) {
    constexpr uint32_t kReplicate = 0x55;
    const uint32_t component = swizzle & 3;
    return swizzle == component * kReplicate ? std::optional(component) : std::nullopt;
}

} // namespace Dovr3D
