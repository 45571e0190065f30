// Which operands the instructions of a generation have, as far as the scheduler must know them.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D::ISAScheduler {

// The bits of a table row. Each stands for an operand that the instruction has.
inline constexpr uint8_t kSource0 = 1;
// Source n has the bit 1 << n, here 1 << 1 = 2. The bits of a row are joined with |, so each
// operand needs a bit of its own.
inline constexpr uint8_t kSource1 = 2;
inline constexpr uint8_t kSource2 = 4;
inline constexpr uint8_t kDestination = 8;
inline constexpr uint8_t kAccumulatorRead = 16; // reads it without naming it
// An instruction without this bit is unknown: nothing may be assumed of it.
inline constexpr uint8_t kIsKnown = 128;

// What one opcode has over a span of generations, both ends included. An opcode whose operands
// changed has several rows with spans that don't overlap: If has two sources on generation 6, and
// from generation 7 on a destination instead.
struct SOperandRow {
    EUOpcode opcode;
    uint8_t operands;
    // A row that names no generations holds for all from 6 to 7.5; one that names only the first
    // holds from there up to 7.5.
    uint32_t firstGeneration = kGeneration6;
    uint32_t lastGeneration = kGeneration7_5;
};

// The common shapes of rows. Here 1 | 8 = 9; kBinary comes to 11 and kTernary to 15.
inline constexpr uint8_t kUnary = kSource0 | kDestination;
inline constexpr uint8_t kBinary = kSource0 | kSource1 | kDestination;
inline constexpr uint8_t kTernary = kBinary | kSource2;
// Two sources without a destination. Cmp and Cmpn don't use it, because they have a destination
// too and so are kBinary.
inline constexpr uint8_t kCompare = kSource0 | kSource1;

// Flow control of generation 6 has no destination here: its jump count stands in those bits.
inline constexpr SOperandRow kOperandRows[] = {
    {EUOpcode::Mov, kUnary},
    {EUOpcode::Sel, kBinary},
    {EUOpcode::Not, kUnary},
    {EUOpcode::And, kBinary},
    {EUOpcode::Or, kBinary},
    {EUOpcode::Xor, kBinary},
    {EUOpcode::Shr, kBinary},
    {EUOpcode::Shl, kBinary},
    {EUOpcode::Dim, kUnary, kGeneration7_5},
    {EUOpcode::Asr, kBinary},
    {EUOpcode::Cmp, kBinary},
    {EUOpcode::Cmpn, kBinary},
    {EUOpcode::F32To16, kUnary, kGeneration7},
    {EUOpcode::F16To32, kUnary, kGeneration7},
    {EUOpcode::Bfrev, kUnary, kGeneration7},
    {EUOpcode::Bfe, kTernary, kGeneration7},
    {EUOpcode::Bfi1, kBinary, kGeneration7},
    {EUOpcode::Bfi2, kTernary, kGeneration7},
    {EUOpcode::Jmpi, kCompare},
    {EUOpcode::Brd, kSource0, kGeneration7},
    {EUOpcode::If, kCompare, kGeneration6, kGeneration6},
    {EUOpcode::If, kDestination, kGeneration7},
    {EUOpcode::Brc, kSource0, kGeneration7},
    {EUOpcode::Else, 0, kGeneration6, kGeneration6},
    {EUOpcode::Else, kDestination, kGeneration7},
    {EUOpcode::Endif, 0, kGeneration6, kGeneration6},
    {EUOpcode::Endif, kDestination, kGeneration7},
    {EUOpcode::Case, kCompare},
    {EUOpcode::While, kCompare, kGeneration6, kGeneration6},
    {EUOpcode::While, kDestination, kGeneration7},
    {EUOpcode::Break, kDestination},
    {EUOpcode::Cont, kDestination},
    {EUOpcode::Halt, kDestination},
    {EUOpcode::Call, kDestination},
    {EUOpcode::Ret, kSource0},
    {EUOpcode::Fork, kSource0},
    {EUOpcode::Wait, kSource0},
    {EUOpcode::Send, kSource0 | kDestination},
    {EUOpcode::Sendc, kSource0 | kDestination},
    {EUOpcode::Math, kBinary},
    {EUOpcode::Add, kBinary},
    {EUOpcode::Mul, kBinary},
    {EUOpcode::Avg, kBinary},
    {EUOpcode::Frc, kUnary},
    {EUOpcode::Rndu, kUnary},
    {EUOpcode::Rndd, kUnary},
    {EUOpcode::Rnde, kUnary},
    {EUOpcode::Rndz, kUnary},
    {EUOpcode::Mac, kBinary | kAccumulatorRead},
    {EUOpcode::Mach, kBinary | kAccumulatorRead},
    {EUOpcode::Lzd, kUnary},
    {EUOpcode::Fbh, kUnary, kGeneration7},
    {EUOpcode::Fbl, kUnary, kGeneration7},
    {EUOpcode::Cbit, kUnary, kGeneration7},
    {EUOpcode::Addc, kBinary, kGeneration7},
    {EUOpcode::Subb, kBinary, kGeneration7},
    {EUOpcode::Sad2, kBinary},
    {EUOpcode::Sada2, kBinary},
    {EUOpcode::Dp4, kBinary},
    {EUOpcode::Dph, kBinary},
    {EUOpcode::Dp3, kBinary},
    {EUOpcode::Dp2, kBinary},
    {EUOpcode::Line, kBinary},
    {EUOpcode::Plane, kBinary},
    {EUOpcode::Mad, kTernary},
    {EUOpcode::Lrp, kTernary},
    {EUOpcode::Nenop, 0},
    {EUOpcode::Nop, 0},
};

using COperandPresence = std::array<uint8_t, EUField::kOpcode.Mask() + 1>;

// Turns the rows into an array indexed by opcode. An opcode without a row for the generation stays
// 0 and so lacks kIsKnown: Bfe is 0 on generation 6 but 128 | 15 = 143 on generation 7. Nop
// becomes 128, which means known to have no operands and must not be confused with 0.
constexpr COperandPresence BuildOpcodeTable(uint32_t generation) {
    COperandPresence table{};
    for (const SOperandRow& row : kOperandRows) {
        // Needs the generation constants to ascend with the generations. If two rows of an opcode
        // matched, the later one would replace the earlier one, not add to it.
        if (generation >= row.firstGeneration && generation <= row.lastGeneration)
            table[static_cast<uint32_t>(row.opcode)] = kIsKnown | row.operands;
    }
    return table;
}

// Built at compile time, so a row whose opcode doesn't fit the opcode field stops the build. The
// array has an entry for each value of that field, so an opcode read from an instruction can index
// it without a check.
inline constexpr COperandPresence kVorn6Operands = BuildOpcodeTable(kGeneration6);
inline constexpr COperandPresence kVorn7Operands = BuildOpcodeTable(kGeneration7);
inline constexpr COperandPresence kVorn7_5Operands = BuildOpcodeTable(kGeneration7_5);

// Any generation other than 6 and 7 gets the table of 7.5. The reference is to a constant and
// stays valid for the whole run.
constexpr const COperandPresence& GetOperandPresence(uint32_t generation) {
    return generation == kGeneration6   ? kVorn6Operands
           : generation == kGeneration7 ? kVorn7Operands
                                        : kVorn7_5Operands;
}

} // namespace Dovr3D::ISAScheduler
