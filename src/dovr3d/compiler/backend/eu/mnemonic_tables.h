// The names of the native opcodes and what stands behind them in a listing.
#pragma once

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D {

// Gives each native opcode its name in a listing and the class of operands that follows it, for
// the generations in which that pairing holds. The data is one constant table, and FindMnemonic
// walks it from the top with an opcode and a generation. Both are needed because a code can change
// its meaning between generations: 19 is "max" on generation 6 and "f32to16" from generation 7 on.
// The row found then tells, through its operand class, which of the overlapping fields of the
// instruction apply.
enum class EUOperandClass : uint8_t {
    None,
    OneSource,
    TwoSources,
    // The rows of this class are the opcodes that IsThreeSource accepts, and the two must stay in
    // step, since these instructions have their own bit layout.
    ThreeSources,
    // Bits 24 to 27 of the first word hold the math function here, where other instructions have a
    // condition.
    Math,
    // The same four bits name the shared function, and the last word can hold the message
    // descriptor as an immediate.
    Send,
    Wait,
    Jmpi,
    Branch,         // "if" and its like, whose form depends on the generation
    // The last word holds both, kJumpTarget in its low half and kUpdateTarget in its high half.
    DistantBranch,  // has JIP and UIP
    ComputedBranch, // has distances or a register
    Call,
    Ret,
};

// The table fills the members by position, so their order can't change without the rows.
struct SMnemonic {
    const char* text;
    EUOpcode opcode;
    EUOperandClass operands;
    // Both bounds are inclusive, and the defaults span the range that HasEUInstructions accepts. A
    // row that gives only the first bound lasts to the end of that range; to end earlier it must
    // give both, as "max" does.
    uint32_t firstGeneration = kGeneration6;
    uint32_t lastGeneration = kGeneration7_5;
};

// Rows that share an opcode must have generation ranges that don't overlap, or the later one would
// be hidden.
inline constexpr SMnemonic kMnemonics[] = {
    {"illegal", EUOpcode::Illegal, EUOperandClass::None},
    {"mov", EUOpcode::Mov, EUOperandClass::OneSource},
    {"sel", EUOpcode::Sel, EUOperandClass::TwoSources},
    {"not", EUOpcode::Not, EUOperandClass::OneSource},
    {"and", EUOpcode::And, EUOperandClass::TwoSources},
    {"or", EUOpcode::Or, EUOperandClass::TwoSources},
    {"xor", EUOpcode::Xor, EUOperandClass::TwoSources},
    {"shr", EUOpcode::Shr, EUOperandClass::TwoSources},
    {"shl", EUOpcode::Shl, EUOperandClass::TwoSources},
    {"dim", EUOpcode::Dim, EUOperandClass::OneSource},
    {"asr", EUOpcode::Asr, EUOperandClass::TwoSources},
    {"cmp", EUOpcode::Cmp, EUOperandClass::TwoSources},
    {"cmpn", EUOpcode::Cmpn, EUOperandClass::TwoSources},
    {"min", EUOpcode::Min, EUOperandClass::TwoSources},
    {"max", EUOpcode::Max, EUOperandClass::TwoSources, kGeneration6, kGeneration6},
    {"f32to16", EUOpcode::F32To16, EUOperandClass::OneSource, kGeneration7},
    {"f16to32", EUOpcode::F16To32, EUOperandClass::OneSource, kGeneration7},
    {"bfrev", EUOpcode::Bfrev, EUOperandClass::OneSource, kGeneration7},
    {"bfe", EUOpcode::Bfe, EUOperandClass::ThreeSources, kGeneration7},
    {"bfi1", EUOpcode::Bfi1, EUOperandClass::TwoSources, kGeneration7},
    {"bfi2", EUOpcode::Bfi2, EUOperandClass::ThreeSources, kGeneration7},
    {"jmpi", EUOpcode::Jmpi, EUOperandClass::Jmpi},
    {"brd", EUOpcode::Brd, EUOperandClass::ComputedBranch, kGeneration7},
    {"if", EUOpcode::If, EUOperandClass::Branch},
    {"brc", EUOpcode::Brc, EUOperandClass::ComputedBranch, kGeneration7},
    {"else", EUOpcode::Else, EUOperandClass::Branch},
    {"endif", EUOpcode::Endif, EUOperandClass::Branch},
    {"case", EUOpcode::Case, EUOperandClass::Branch},
    {"while", EUOpcode::While, EUOperandClass::Branch},
    {"break", EUOpcode::Break, EUOperandClass::DistantBranch},
    {"cont", EUOpcode::Cont, EUOperandClass::DistantBranch},
    {"halt", EUOpcode::Halt, EUOperandClass::DistantBranch},
    {"call", EUOpcode::Call, EUOperandClass::Call},
    {"ret", EUOpcode::Ret, EUOperandClass::Ret},
    {"fork", EUOpcode::Fork, EUOperandClass::Branch},
    {"wait", EUOpcode::Wait, EUOperandClass::Wait},
    {"send", EUOpcode::Send, EUOperandClass::Send},
    {"sendc", EUOpcode::Sendc, EUOperandClass::Send},
    {"math", EUOpcode::Math, EUOperandClass::Math},
    {"add", EUOpcode::Add, EUOperandClass::TwoSources},
    {"mul", EUOpcode::Mul, EUOperandClass::TwoSources},
    {"avg", EUOpcode::Avg, EUOperandClass::TwoSources},
    {"frc", EUOpcode::Frc, EUOperandClass::OneSource},
    {"rndu", EUOpcode::Rndu, EUOperandClass::OneSource},
    {"rndd", EUOpcode::Rndd, EUOperandClass::OneSource},
    {"rnde", EUOpcode::Rnde, EUOperandClass::OneSource},
    {"rndz", EUOpcode::Rndz, EUOperandClass::OneSource},
    {"mac", EUOpcode::Mac, EUOperandClass::TwoSources},
    {"mach", EUOpcode::Mach, EUOperandClass::TwoSources},
    {"lzd", EUOpcode::Lzd, EUOperandClass::OneSource},
    {"fbh", EUOpcode::Fbh, EUOperandClass::OneSource, kGeneration7},
    {"fbl", EUOpcode::Fbl, EUOperandClass::OneSource, kGeneration7},
    {"cbit", EUOpcode::Cbit, EUOperandClass::OneSource, kGeneration7},
    {"addc", EUOpcode::Addc, EUOperandClass::TwoSources, kGeneration7},
    {"subb", EUOpcode::Subb, EUOperandClass::TwoSources, kGeneration7},
    {"sad2", EUOpcode::Sad2, EUOperandClass::TwoSources},
    {"sada2", EUOpcode::Sada2, EUOperandClass::TwoSources},
    {"dp4", EUOpcode::Dp4, EUOperandClass::TwoSources},
    {"dph", EUOpcode::Dph, EUOperandClass::TwoSources},
    {"dp3", EUOpcode::Dp3, EUOperandClass::TwoSources},
    {"dp2", EUOpcode::Dp2, EUOperandClass::TwoSources},
    {"dpa2", EUOpcode::Dpa2, EUOperandClass::TwoSources},
    {"line", EUOpcode::Line, EUOperandClass::TwoSources},
    {"plane", EUOpcode::Plane, EUOperandClass::TwoSources},
    {"mad", EUOpcode::Mad, EUOperandClass::ThreeSources},
    {"lrp", EUOpcode::Lrp, EUOperandClass::ThreeSources},
    {"nenop", EUOpcode::Nenop, EUOperandClass::None},
    {"nop", EUOpcode::Nop, EUOperandClass::None},
};

// Answers null for an opcode that the generation doesn't have.
constexpr const SMnemonic* FindMnemonic(EUOpcode opcode, uint32_t generation) {
    // The loop variable must stay a reference: its address is returned and has to point into the
    // table, not to a local copy.
    for (const SMnemonic& mnemonic : kMnemonics) {
        // For opcode 19 on generation 7 the "max" row fails the upper bound, so the search goes on
        // to "f32to16".
        if (mnemonic.opcode == opcode && generation >= mnemonic.firstGeneration &&
            generation <= mnemonic.lastGeneration)
            return &mnemonic;
    }
    // Reached for a code without a row, such as 3, and for one outside its range, such as "bfe" on
    // generation 6. The opcode field has seven bits and is read without a check, so a decoded word
    // can lead here.
    return nullptr;
}

} // namespace Dovr3D
