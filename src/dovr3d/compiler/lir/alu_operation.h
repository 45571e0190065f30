// What an arithmetic opcode means: how it is computed, and by which native instruction on which
// types. Each family of opcodes has a table of these.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D {

// How an operation is computed.
enum class EAluForm : uint8_t {
    None, // the opcode computes nothing
    // The next two forms are those of comparison instructions, all others those of arithmetic.
    Comparison,
    ComparisonDiscard,
    MoveImmediate,
    // The next three forms become one native instruction, or two where a source or the channels
    // need it.
    OneSource,
    TwoSources,
    ThreeSources,
    // A difference subtracts the second source.
    Difference,
    // The predicate chooses one of the sources.
    Select,
    // The next two forms become a sequence of native instructions.
    WideProduct,
    MultiplyAdd,
    // Adds to a product whose factors are 16 and 32 bits wide.
    MixedMultiplyAdd,
    DotProduct,
    Gradient,
    Interpolation,
    MaskConjunction,
    // The forms from here to PullInterpolation exist from generation 7 on.
    VerticalGradient,
    CarryArithmetic,
    BitFieldInsert,
    ReplaceElement,
    UnpackWords,
    RecalculateScratch,
    ChannelSum,
    ChannelSumRest,
    PullInterpolation,
    // The next two forms exist for vectors alone.
    InverseTrigonometry,
    ReadElement,
};

struct SAluOperation {
    EAluForm form = EAluForm::None;
    EUOpcode native = EUOpcode::Illegal;
    // The type of the sources, and of the result where `resultType` says nothing else.
    EUType type = EUType::UD;
    EUType resultType = EUType::UD;
    // The condition for which a "sel" takes a source.
    EUCondition condition = EUCondition::None;
    EUMathFunction function = {};
    // The result depends on the rounding mode that the shader has set.
    bool followsRoundingMode = false;

    constexpr bool IsDivision() const {
        return function == EUMathFunction::Quotient || function == EUMathFunction::Remainder;
    }
};

// The operations of a family, found by opcode. An opcode without an entry has the empty operation.
template <auto kLastOpcode, class Operation>
class COperationTable {
public:
    template <class Entry, size_t kEntries>
    constexpr explicit COperationTable(const Entry (&entries)[kEntries]) {
        for (const Entry& entry : entries)
            operations_[static_cast<size_t>(entry.opcode)] = entry.operation;
    }

    constexpr const Operation& operator[](decltype(kLastOpcode) opcode) const {
        const auto number = static_cast<size_t>(opcode);
        return operations_[number < kOpcodes ? number : kOpcodes];
    }

private:
    static constexpr size_t kOpcodes = static_cast<size_t>(kLastOpcode) + 1;

    // The last element stays empty: it stands for numbers that are no opcodes.
    std::array<Operation, kOpcodes + 1> operations_{};
};

// Types whose values fill only a part of their doubleword.
constexpr bool IsNarrow(EUType type) {
    return ElementOffset(1, type) < ElementOffset(1, EUType::UD);
}

} // namespace Dovr3D
