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

    // Instructions of four and eight channels, for one vertex and for two; for others nothing is
    // emitted.
    static constexpr bool HasWidth(uint32_t simdWidth) {
        return simdWidth == kComponents || simdWidth == 2 * kComponents;
    }
    // Plain arithmetic may also compute x alone, or x and y, of the first vertex.
    static constexpr bool IsPartOfVector(uint32_t simdWidth) {
        return simdWidth == 1 || simdWidth == 2;
    }
    CVectorEmitter(CVorn4CodeGeneratorContext& context, const CVorn4LIRInstruction& instruction);

    // ---- Operands, as the type

    // With the source's swizzle and modifiers.
    SNativeOperand GetVector(uint32_t source, EUType type, uint32_t index = 0) const;
    // The component that its swizzle picks first, for all channels; with eight of them the first or
    // the second vertex's.
    SNativeOperand GetElement(uint32_t source, uint32_t vertex = 0) const;
    // With the destination's mask.
    SNativeOperand GetResultPlace(uint32_t destination, EUType type, uint32_t index = 0) const;
    // Of an operation that a table describes: a source or an immediate of the instruction itself.
    SNativeOperand GetOperand(
        const SParallelOperation& operation, uint32_t operand, EUType type) const;
    // In the half of its register in which an instruction that writes the operand leaves it.
    static SNativeOperand GetAccumulator(const SNativeOperand& operand, uint32_t index = 0);
    // One of a pair of temporary registers, the one that begins at this element of its native
    // register.
    SNativeOperand GetTemporary(uint32_t pair, uint32_t element, EUType type);

    // An element of a vector and, where there are two vertices, that of the second: a channel each.
    SNativeOperand GetAcrossVertices(const SNativeOperand& element) const {
        const uint32_t distance =
            ElementOffset(kComponents, EUType::UD) / ElementOffset(1, element.type);
        return GetVertexCount() == 1 ? element.ForAllChannels() : element.In({distance, 1, 0});
    }

    // ---- In which channels

    uint32_t GetVertexCount() const { return instruction_.GetSimdWidth() / kComponents; }

    SExecution GetWhole() const;
    // The same only where the instruction's predicate holds.
    SExecution IfPredicated(SExecution execution) const;
    // By the flag that the instruction reads, predicated or not.
    SExecution IfChosen(SExecution execution) const;
    // The same for the instruction that writes the destination.
    SExecution ForResult(SExecution execution, uint32_t destination = 0) const;

    // Calls emit(execution, vertex) for the doubles of each vertex. An instruction for both would
    // take the channels of the first one for its four doubles.
    template <class Emit>
    void ForEachVertex(Emit emit) {
        for (uint32_t vertex = 0; vertex < instruction_.GetSimdWidth() / kComponents; ++vertex) {
            emit(SExecution{.channels = GetDoubleChannels(kComponents),
                     .isSecondNibble = vertex == 1},
                vertex);
        }
    }
    // For the doubles in this many components.
    uint32_t GetDoubleChannels(uint32_t components) const {
        return components / 2 * channelsPerDouble_;
    }
    static SNativeOperand OfVertex(const SNativeOperand& operand, uint32_t vertex) {
        const bool isSame = operand.walk == SNativeOperand::EWalk::Region;
        return isSame ? operand : operand.Skip(vertex * kComponents);
    }

    // Copies to the destination what its other components, and channels without predicate, hold on
    // to.
    void KeepPreviousValue(uint32_t destination = 0);
    // The same for the flag that a comparison writes.
    void KeepPreviousFlag();

    // For native instructions that write one result and leave the other in the accumulator.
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

    // Three sources. They can be the same for both vertices only where all components are.
    void EmitVector(EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source0, const SNativeOperand& source1,
        const SNativeOperand& source2);
    using CNativeEmitter::EmitVector;

private:
    void MoveFromAccumulator(uint32_t destination, const SNativeOperand& accumulator);

    const CVorn4LIRInstruction& instruction_;
    // Generation 7 counts two.
    const uint32_t channelsPerDouble_;
};

// Kernels four channels wide keep a vector in half of a native register. Of the compiler's, so many
// make up a whole one, which headers, payloads and answers of messages must have.
constexpr uint32_t GetWholeRegisterCount(uint32_t simdWidth) {
    return simdWidth == CVectorEmitter::kComponents ? 2 : 1;
}

// The component that a swizzle has for all four, if it has one.
constexpr std::optional<uint32_t> GetReplicatedComponent(uint32_t swizzle) {
    constexpr uint32_t kReplicate = 0x55;
    const uint32_t component = swizzle & 3;
    return swizzle == component * kReplicate ? std::optional(component) : std::nullopt;
}

} // namespace Dovr3D
