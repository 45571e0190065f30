// What the machine knows of each opcode: its name, its operands and where it exists.
//
// "dim", "min", "max", "sad2", "sada2" and "dpa2" have names too, but no kernel of ours holds them.
// They are left out, so that one which slips in is refused.
#pragma once

#include <array>
#include <cstdint>

#include "simulator/eu/generation.h"

namespace eu {

// Ties each opcode number to one row of facts, so that the rest of the simulator need not repeat
// them. FindOpcode turns a number into a pointer to its row in kOpcodes, and CMachine::Execute
// picks the method that runs an instruction by the shape in that row. CMachine then looks at the
// code itself only where instructions of one shape differ, as in Branch. The enumerators' values
// are the indexes of the lookup table, so they can't be renumbered freely.
enum class EOpcode : uint8_t {
    // Has no row in kOpcodes, so FindOpcode answers null for 0 as it does for a gap such as 3.
    Illegal = 0,
    Mov = 1,
    // CMachine::Compute treats this one apart: a condition on it picks values and never reaches
    // SetFlags.
    Sel = 2,
    Not = 4,
    And = 5,
    Or = 6,
    Xor = 7,
    Shr = 8,
    Shl = 9,
    Asr = 12,
    Cmp = 16,
    Cmpn = 17,
    F32To16 = 19,
    F16To32 = 20,
    Bfrev = 23,
    Bfe = 24,
    Bfi1 = 25,
    Bfi2 = 26,
    Jmpi = 32,
    Brd = 33,
    If = 34,
    Brc = 35,
    Else = 36,
    Endif = 37,
    Case = 38,
    While = 39,
    Break = 40,
    Cont = 41,
    Halt = 42,
    Call = 44,
    Ret = 45,
    // CMachine::Branch reaches this one through its default case, so a new opcode of the Branch
    // shape needs a case of its own there or it runs as a fork.
    Fork = 46,
    Wait = 48,
    Send = 49,
    // Runs just as "send" does, because CMachine::Send doesn't look at the opcode.
    Sendc = 50,
    // CMachine::Compute takes this one to have no condition, so it leaves the flags alone.
    Math = 56,
    Add = 64,
    Mul = 65,
    Avg = 66,
    Frc = 67,
    Rndu = 68,
    Rndd = 69,
    Rnde = 70,
    Rndz = 71,
    Mac = 72,
    Mach = 73,
    Lzd = 74,
    Fbh = 75,
    Fbl = 76,
    Cbit = 77,
    Addc = 78,
    Subb = 79,
    Dp4 = 84,
    Dph = 85,
    Dp3 = 86,
    Dp2 = 87,
    Line = 89,
    Plane = 90,
    Mad = 91,
    Lrp = 92,
    Nenop = 125,
    Nop = 126,
};

// The switch in CMachine::Execute has no default. A shape without a case there would never move
// on, and the run would end at the instruction limit.
enum class EShape : uint8_t {
    Compute,      // an instruction with a destination and up to two sources
    ThreeSources, // an instruction with three sources, whose fields lie elsewhere
    Branch,       // a branch; its sources, if any, are compared on generation 6 only
    Wait,
    // The one shape that can end the thread; after the others the loop goes on.
    Send,
    Nothing,
};

// Which values an instruction can compute on.
enum EComputesOn : uint8_t {
    // One bit for each kind, so that a row can join them: integers and floats together are 3.
    kIntegers = 1,
    kFloats = 2,
    kDoubles = 4,
    kAnyType = kIntegers | kFloats | kDoubles,
};

// Rows fill these members in order, so one that narrows the generations must also spell out the
// two numbers before them, as "fork" does with 0, 0.
struct SOpcode {
    EOpcode code;
    const char* name;
    EShape shape;
    // Zero doesn't mean that nothing is read: "ret" has 0 here, yet CMachine::Return reads its
    // first source.
    uint8_t sourceCount = 0;
    uint8_t computesOn = 0;
    // Both ends count: "case" gives generation 6 twice and exists there alone.
    uint32_t firstGeneration = kGeneration6;
    uint32_t lastGeneration = kGeneration7_5;
};

// The order of rows is free, but a code must appear once, since a later row would silently replace
// an earlier one in FindOpcode's table.
inline constexpr SOpcode kOpcodes[] = {
    {EOpcode::Mov, "mov", EShape::Compute, 1, kAnyType},
    {EOpcode::Sel, "sel", EShape::Compute, 2, kAnyType},
    {EOpcode::Not, "not", EShape::Compute, 1, kIntegers},
    {EOpcode::And, "and", EShape::Compute, 2, kIntegers},
    {EOpcode::Or, "or", EShape::Compute, 2, kIntegers},
    {EOpcode::Xor, "xor", EShape::Compute, 2, kIntegers},
    {EOpcode::Shr, "shr", EShape::Compute, 2, kIntegers},
    {EOpcode::Shl, "shl", EShape::Compute, 2, kIntegers},
    {EOpcode::Asr, "asr", EShape::Compute, 2, kIntegers},
    {EOpcode::Cmp, "cmp", EShape::Compute, 2, kAnyType},
    {EOpcode::Cmpn, "cmpn", EShape::Compute, 2, kAnyType},
    {EOpcode::F32To16, "f32to16", EShape::Compute, 1, kFloats, kGeneration7},
    {EOpcode::F16To32, "f16to32", EShape::Compute, 1, kFloats, kGeneration7},
    {EOpcode::Bfrev, "bfrev", EShape::Compute, 1, kIntegers, kGeneration7},
    {EOpcode::Bfe, "bfe", EShape::ThreeSources, 3, kIntegers, kGeneration7},
    {EOpcode::Bfi1, "bfi1", EShape::Compute, 2, kIntegers, kGeneration7},
    {EOpcode::Bfi2, "bfi2", EShape::ThreeSources, 3, kIntegers, kGeneration7},
    {EOpcode::Jmpi, "jmpi", EShape::Branch},
    {EOpcode::Brd, "brd", EShape::Branch, 0, 0, kGeneration7},
    {EOpcode::If, "if", EShape::Branch, 2, kIntegers | kFloats},
    {EOpcode::Brc, "brc", EShape::Branch, 0, 0, kGeneration7},
    {EOpcode::Else, "else", EShape::Branch},
    {EOpcode::Endif, "endif", EShape::Branch},
    {EOpcode::Case, "case", EShape::Branch, 2, kIntegers | kFloats, kGeneration6, kGeneration6},
    {EOpcode::While, "while", EShape::Branch, 2, kIntegers | kFloats},
    {EOpcode::Break, "break", EShape::Branch},
    {EOpcode::Cont, "cont", EShape::Branch},
    {EOpcode::Halt, "halt", EShape::Branch},
    {EOpcode::Call, "call", EShape::Branch},
    {EOpcode::Ret, "ret", EShape::Branch},
    {EOpcode::Fork, "fork", EShape::Branch, 0, 0, kGeneration6, kGeneration6},
    {EOpcode::Wait, "wait", EShape::Wait},
    {EOpcode::Send, "send", EShape::Send},
    {EOpcode::Sendc, "sendc", EShape::Send},
    {EOpcode::Math, "math", EShape::Compute, 2, kIntegers | kFloats},
    {EOpcode::Add, "add", EShape::Compute, 2, kAnyType},
    {EOpcode::Mul, "mul", EShape::Compute, 2, kAnyType},
    {EOpcode::Avg, "avg", EShape::Compute, 2, kIntegers},
    {EOpcode::Frc, "frc", EShape::Compute, 1, kFloats},
    {EOpcode::Rndu, "rndu", EShape::Compute, 1, kFloats},
    {EOpcode::Rndd, "rndd", EShape::Compute, 1, kFloats},
    {EOpcode::Rnde, "rnde", EShape::Compute, 1, kFloats},
    {EOpcode::Rndz, "rndz", EShape::Compute, 1, kFloats},
    {EOpcode::Mac, "mac", EShape::Compute, 2, kIntegers | kFloats},
    {EOpcode::Mach, "mach", EShape::Compute, 2, kIntegers},
    {EOpcode::Lzd, "lzd", EShape::Compute, 1, kIntegers},
    {EOpcode::Fbh, "fbh", EShape::Compute, 1, kIntegers, kGeneration7},
    {EOpcode::Fbl, "fbl", EShape::Compute, 1, kIntegers, kGeneration7},
    {EOpcode::Cbit, "cbit", EShape::Compute, 1, kIntegers, kGeneration7},
    {EOpcode::Addc, "addc", EShape::Compute, 2, kIntegers, kGeneration7},
    {EOpcode::Subb, "subb", EShape::Compute, 2, kIntegers, kGeneration7},
    {EOpcode::Dp4, "dp4", EShape::Compute, 2, kFloats},
    {EOpcode::Dph, "dph", EShape::Compute, 2, kFloats},
    {EOpcode::Dp3, "dp3", EShape::Compute, 2, kFloats},
    {EOpcode::Dp2, "dp2", EShape::Compute, 2, kFloats},
    {EOpcode::Line, "line", EShape::Compute, 2, kFloats},
    {EOpcode::Plane, "plane", EShape::Compute, 2, kFloats},
    {EOpcode::Mad, "mad", EShape::ThreeSources, 3, kFloats | kDoubles},
    {EOpcode::Lrp, "lrp", EShape::ThreeSources, 3, kFloats},
    {EOpcode::Nenop, "nenop", EShape::Nothing},
    {EOpcode::Nop, "nop", EShape::Nothing},
};

// Answers null when no instruction has this number.
constexpr const SOpcode* FindOpcode(uint32_t number) {
    constexpr auto kByNumber = [] {
        // Entries start as null, which is what marks a number without a row.
        std::array<const SOpcode*, 128> table{};
        for (const SOpcode& opcode : kOpcodes) {
            // This runs while compiling, so a code of 128 or more would stop the build instead of
            // writing past the table.
            table[uint32_t(opcode.code)] = &opcode;
        }
        return table;
    }();
    // 16 gives the row of "cmp"; 3 and 200 give null. The generation isn't checked here, so a row
    // may be found for an opcode that the caller's generation lacks.
    return number < kByNumber.size() ? kByNumber[number] : nullptr;
}

} // namespace eu
