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
    None, // no opcode of computations
    // The classes of comparisons have these, those of arithmetic all others.
    Comparison,
    ComparisonDiscard,
    MoveImmediate,
    // One native instruction, except that a source or the channels may need two.
    OneSource,
    TwoSources,
    ThreeSources,
    // The second source is subtracted.
    Difference,
    // The predicate chooses one of the sources.
    Select,
    // A sequence.
    WideProduct,
    MultiplyAdd,
    // The factors are 16 and 32 bits wide.
    MixedMultiplyAdd,
    DotProduct,
    Gradient,
    Interpolation,
    MaskConjunction,
    // From generation 7 on.
    VerticalGradient,
    CarryArithmetic,
    BitFieldInsert,
    ReplaceElement,
    UnpackWords,
    RecalculateScratch,
    ChannelSum,
    ChannelSumRest,
    PullInterpolation,
    // Of vectors alone.
    InverseTrigonometry,
    ReadElement,
};

struct SAluOperation {
    EAluForm form = EAluForm::None;
    EUOpcode native = EUOpcode::Illegal;
    // Of the sources, and of the result where nothing else is said.
    EUType type = EUType::UD;
    EUType resultType = EUType::UD;
    // A "sel" takes the source for which it holds.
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

    // The one behind the last opcode's stays empty, for numbers that are no opcodes.
    std::array<Operation, kOpcodes + 1> operations_{};
};

// Types whose values fill only a part of their doubleword.
constexpr bool IsNarrow(EUType type) {
    return ElementOffset(1, type) < ElementOffset(1, EUType::UD);
}

} // namespace Dovr3D
