// Writes native instructions on doubles, from generation 7 on.
//
// The doubles of eight channels fill two registers, and each native instruction computes those of
// one register. Generation 7 counts its channels and elements in doublewords, two for each double;
// 7.5 counts doubles.
#pragma once

#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

class CDoubleEmitter : public CNativeEmitter {
public:
    // Serves instructions of eight channels; for others nothing is emitted.
    CDoubleEmitter(CVorn4CodeGeneratorContext& context, const CVorn4LIRInstruction& instruction);

    // Calls emit(execution, index) for each register of doubles.
    template <class Emit>
    void ForEachRegister(Emit emit) {
        const uint32_t channels = countsDoublewords_ ? 8 : 4;
        for (const uint32_t index : {0u, 1u})
            emit(SExecution{.channels = channels, .isSecondNibble = index == 1}, index);
    }

    SNativeOperand GetDouble(uint32_t source, uint32_t index) const;
    SNativeOperand GetPlace(uint32_t destination, uint32_t index) const {
        return GetDestination(destination, index).As(EUType::DF);
    }
    // A source with values of 32 bits, with its modifiers.
    SNativeOperand GetSingle(uint32_t source, EUType type) const;
    // The values of 32 bits that stand where a register's doubles would, for an instruction that
    // converts them.
    SNativeOperand GetSpread(const SNativeOperand& registerOfDoubles, EUType type) const;

private:
    SNativeOperand Modify(SNativeOperand operand, uint32_t source) const;

    const CVorn4LIRInstruction& instruction_;
    const bool countsDoublewords_;
};

// Selects every other doubleword: the low halves of doubles, or from the second one on the high
// halves.
inline constexpr SEURegion kHalvesOfDoubles = {8, 4, 2};

} // namespace Dovr3D
