// Writes the native instructions of what computes one value in each channel. Knows where such
// values lie: in registers or, for a message, in its payload; narrow ones at the distance of
// doublewords.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

class CChannelEmitter : public CNativeEmitter {
public:
    // Serves instructions of 1, 8 and 16 channels; for others nothing is emitted.
    CChannelEmitter(CVorn4CodeGeneratorContext& context, const CVorn4LIRInstruction& instruction);

    // ---- Operands, read or written as values of `type`. A value of 16 channels has two registers:
    // native instructions for all channels name the first, those for half of them the one of their
    // `half`.

    SNativeOperand GetValue(uint32_t source, EUType type, uint32_t half = 0) const;
    SNativeOperand GetResultPlace(uint32_t destination, EUType type, uint32_t half = 0) const;
    static SNativeOperand GetAccumulator(EUType type, uint32_t half = 0);
    // The word in the header of a pixel thread that has a bit for each pixel that is still drawn.
    static constexpr SNativeOperand GetPixelMask(const SNativeOperand& header) {
        constexpr uint32_t kMaskWord = 14;
        return header.As(EUType::UW).Skip(kMaskWord);
    }
    SNativeOperand GetPixelMask(uint32_t reg) const { return GetPixelMask(GetRegister(reg)); }
    // Whether one native instruction for all channels can write the result.
    bool AreResultsAdjacent() const;

    // ---- In which channels native instructions run

    // Calls emit(execution, half) once for all channels, or for each half when one native
    // instruction cannot do it.
    template <class Emit>
    void ForEachPart(bool canBeWhole, Emit emit) {
        if (instruction_.GetSimdWidth() <= kHalf || (canBeWhole && AreResultsAdjacent()))
            return emit(GetWhole(), 0);
        emit(SExecution{.channels = kHalf}, 0);
        emit(SExecution{.channels = kHalf, .isSecondPart = true}, 1);
    }
    SExecution GetWhole() const;

    // Restricts `execution` to channels where the predicate of a predicated instruction holds.
    SExecution IfPredicated(SExecution execution) const;
    // Predicates `execution` and saturates it as the destination demands.
    SExecution ForResult(SExecution execution, uint32_t destination = 0) const;
    // Copies the old value to the destination, for channels where the predicate does not hold.
    void KeepPreviousValue(uint32_t destination = 0);

private:
    static constexpr uint32_t kHalf = 8;

    uint32_t GetPayloadRegister(uint32_t destination, uint32_t half) const;

    const CVorn4LIRInstruction& instruction_;
};

} // namespace Dovr3D
