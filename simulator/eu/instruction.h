// An instruction as the machine runs it: every lane's operands are worked out once, so that
// regions, swizzles and the two access modes are gone by the time it executes.
#pragma once

#include <array>
#include <cstdint>

#include "simulator/eu/instruction_words.h"
#include "simulator/eu/opcodes.h"
#include "simulator/eu/register_file.h"

namespace eu {

// An instruction that computes has so many lanes at most; branches cover up to 32 channels.
inline constexpr uint32_t kMaxLanes = 16;

// The types have the instruction's own numbers, except for Half, which stands for the source of
// "f16to32" and is the machine's own.
enum class EType : uint8_t { UD, D, UW, W, UB, B, DF, F, Half };

constexpr uint32_t GetSize(EType type) {
    constexpr uint8_t kSizes[] = {4, 4, 2, 2, 1, 1, 8, 4, 2};
    return kSizes[uint32_t(type)];
}
constexpr bool IsReal(EType type) {
    return type >= EType::DF;
}

struct SOperand {
    EFile file = EFile::Architecture;
    EType type = EType::UD;
    bool isNull = false;
    bool isAccumulator = false;
    bool isNegated = false;
    bool isAbsolute = false;
    bool isIndirect = false;
    // For indirect operands: the word of the address register that each lane adds to its offset.
    std::array<uint8_t, kMaxLanes> address{};
    // The place of each lane among the bytes of all registers. For an immediate, among the
    // instruction's own bytes.
    std::array<uint16_t, kMaxLanes> offset{};
};

enum class ECondition : uint8_t {
    None,
    Zero,
    NotZero,
    Greater,
    GreaterOrEqual,
    Less,
    LessOrEqual,
    Overflow = 8, // counts for integers only
    Unordered = 9,
};

struct SInstruction {
    SWords words;          // the instruction as it was read, kept for the listing
    uint32_t position = 0; // where the instruction begins, from the kernel's start, in 8-byte units
    const SOpcode* opcode = nullptr;
    // The value of a field with three meanings: a condition, a mathematical function or where a
    // message goes.
    uint8_t function = 0;
    EComputesOn computesOn = kIntegers;
    bool isAlign16 = false;
    bool ignoresMask = false;
    bool saturates = false;
    bool writesAccumulator = false;
    bool invertsPredicate = false;
    uint8_t predicate = 0;
    uint8_t flagRegister = 0;
    uint8_t flagSubRegister = 0;

    uint32_t laneCount = 0;
    uint32_t firstChannel = 0;  // the channel of the dispatch that is lane 0
    uint32_t writableLanes = 0; // the lanes that the destination's write mask lets through

    SOperand destination{};
    std::array<SOperand, 3> sources{};
    // The place of each lane in the accumulator, for instructions that use the accumulator without
    // naming it.
    std::array<uint16_t, kMaxLanes> accumulator{};
    std::array<uint32_t, 8> immediate{};

    // The targets of branches. At first they are distances from this instruction, in 8-byte units;
    // the kernel turns them into indices.
    int32_t nearTarget = 0;
    int32_t farTarget = 0;

    ECondition GetCondition() const { return ECondition(function); }
    uint32_t GetLanes() const { return uint32_t((uint64_t{1} << laneCount) - 1); }
};

} // namespace eu
