/*
 * Widens a compact instruction of two words into the full form of four. The short form stores few
 * operand and control bits directly. Five-bit indexes select entries from tables of common bit
 * patterns, and Expand spreads each entry over the fields of the full instruction. Control bits
 * and data types have to be placed first, since later steps read the access mode and the register
 * files back from the result.
 */
#include "simulator/eu/compact_form.h"

#include "simulator/eu/opcodes.h"
#include "simulator/eu/register_file.h"

namespace eu {
namespace {

using CTable = std::array<uint32_t, 32>;

// Each table has 32 entries, as many as a five-bit index can name, so a lookup needs no range
// check.
struct STables {
    // The table of control bits: the first word from the access mode to the execution size,
    // saturation, the flag register.
    CTable control;
    // The table of data types: register files and types of all operands; stride and address mode of
    // the destination.
    CTable dataType;
    // Three sub-register numbers of five bits each: destination lowest, then source 0, then source
    // 1. 0x05A94 holds 20, 20 and 22.
    CTable subRegister;
    // The table of source operands: the modifiers and the region of one.
    CTable source;
};

// An entry's position is its encoding, so entries must not be sorted or merged. 0x0F7BD stands at
// both 23 and 25 among the data types, and either index has to decode.
constexpr STables kTables6 = {
    .control = {0x00000, 0x08000, 0x06000, 0x00100, 0x02000, 0x01100, 0x00102, 0x00002, 0x08100,
        0x0A000, 0x16000, 0x04000, 0x1A000, 0x18000, 0x09100, 0x08008, 0x08004, 0x00008, 0x00004,
        0x07100, 0x01102, 0x06100, 0x06001, 0x04001, 0x06002, 0x06005, 0x06009, 0x06010, 0x06003,
        0x06004, 0x06108, 0x04009},
    .dataType = {0x09C00, 0x08C20, 0x09C01, 0x08060, 0x0AD29, 0x081AD, 0x0C62C, 0x0BDAD, 0x081EC,
        0x08061, 0x08CA5, 0x08041, 0x08231, 0x08229, 0x08020, 0x08232, 0x0A529, 0x0B4A5, 0x081A5,
        0x0C629, 0x0B62C, 0x0B5A5, 0x0BDA5, 0x0F7BD, 0x0F7BC, 0x0F7BD, 0x0F79D, 0x0F7BE, 0x08021,
        0x08022, 0x09FDD, 0x083BE},
    .subRegister = {0x00000, 0x00004, 0x00180, 0x07000, 0x03C08, 0x00400, 0x00010, 0x00C0C, 0x01000,
        0x00200, 0x00294, 0x00056, 0x02000, 0x06000, 0x00800, 0x00080, 0x00008, 0x04000, 0x00280,
        0x01400, 0x01800, 0x00054, 0x05A94, 0x02800, 0x0008F, 0x03000, 0x07C00, 0x05000, 0x0000F,
        0x0088F, 0x0108F, 0x00C00},
    .source = {0x00000, 0x00588, 0x00468, 0x00228, 0x00690, 0x00120, 0x0046C, 0x00570, 0x00678,
        0x00328, 0x0058C, 0x00220, 0x0058A, 0x00002, 0x00550, 0x00568, 0x00F4C, 0x00F2C, 0x00670,
        0x00589, 0x00558, 0x00348, 0x0042C, 0x00400, 0x00370, 0x00310, 0x00300, 0x0046A, 0x00378,
        0x00070, 0x00320, 0x00350},
};

// Serves every generation other than 6. Control entries here can reach bit 17 and above, which
// carry flag register bits: 0x28100 >> 17 is 1.
constexpr STables kTables7 = {
    .control = {0x00002, 0x04000, 0x04001, 0x04002, 0x04003, 0x04004, 0x04005, 0x04007, 0x04008,
        0x04009, 0x0400D, 0x06000, 0x06001, 0x06002, 0x06003, 0x06004, 0x06005, 0x06007, 0x06009,
        0x0600D, 0x06010, 0x06100, 0x08000, 0x08002, 0x08004, 0x08100, 0x16000, 0x16010, 0x18000,
        0x18100, 0x28000, 0x28100},
    .dataType = {0x08001, 0x08020, 0x08021, 0x08061, 0x080BD, 0x082FD, 0x083A1, 0x083A5, 0x083BD,
        0x08421, 0x08C20, 0x08C21, 0x094A5, 0x09CA4, 0x09CA5, 0x0F3BD, 0x0F79D, 0x0F7BC, 0x0F7BD,
        0x0FFBC, 0x0020C, 0x0803D, 0x080A5, 0x08420, 0x094A4, 0x09C84, 0x0A509, 0x0DFBD, 0x0FFBD,
        0x0BDAC, 0x0A528, 0x0AD28},
    .subRegister = {0x00000, 0x00001, 0x00008, 0x0000F, 0x00010, 0x00080, 0x00100, 0x00180, 0x00200,
        0x00210, 0x00280, 0x01000, 0x01001, 0x01081, 0x01082, 0x01083, 0x01084, 0x01087, 0x01088,
        0x0108E, 0x0108F, 0x01180, 0x011E8, 0x02000, 0x02180, 0x03000, 0x03C87, 0x04000, 0x05000,
        0x06000, 0x07000, 0x0701C},
    .source = {0x00000, 0x00002, 0x00010, 0x00012, 0x00018, 0x00020, 0x00028, 0x00048, 0x00050,
        0x00070, 0x00078, 0x00300, 0x00302, 0x00308, 0x00310, 0x00312, 0x00320, 0x00328, 0x00338,
        0x00340, 0x00342, 0x00348, 0x00350, 0x00360, 0x00368, 0x00370, 0x00371, 0x00378, 0x00468,
        0x00469, 0x0046A, 0x00588},
};

// The fields of the compact instruction itself, as the low two of four words.
namespace compact {
constexpr SField kBreakpoint = Bit(0, 7);
constexpr SField kControl = Bits(0, 8, 12);
constexpr SField kDataType = Bits(0, 13, 17);
constexpr SField kSubRegister = Bits(0, 18, 22);
constexpr SField kWritesAccumulator = Bit(0, 23);
constexpr SField kFlagSubRegister = Bit(0, 28); // on generation 6 only
// Straddles two words: bits 30 and 31 of the first, then bits 0 to 2 of the second.
constexpr SField kSource0 = {30, 5};
constexpr SField kSource1 = Bits(1, 3, 7);
constexpr SField kDestinationRegister = Bits(1, 8, 15);
constexpr SField kSource0Register = Bits(1, 16, 23);
constexpr SField kSource1Register = Bits(1, 24, 31);
} // namespace compact

constexpr uint32_t kImmediateFile = uint32_t(EFile::Immediate);

} // namespace

SWords Expand(uint32_t low, uint32_t high, uint32_t generation) {
    const SWords from{{low, high, 0, 0}};
    SWords to;
    to.Set(field::kOpcode, from[field::kOpcode]);
    // This opcode has no operands to expand, so only the opcode is carried over and no table is
    // consulted.
    if (from[field::kOpcode] == uint32_t(EOpcode::Nenop)) {
        return to;
    }

    const STables& tables = generation == kGeneration6 ? kTables6 : kTables7;
    const uint32_t control = tables.control[from[compact::kControl]];
    const uint32_t dataType = tables.dataType[from[compact::kDataType]];
    const uint32_t subRegister = tables.subRegister[from[compact::kSubRegister]];

    // Entries are wider than the field they go to. Here and below, Set must keep just the low bits
    // that fit, and the shifts bring the next part down.
    to.Set(Bits(0, 8, 23), control);
    to.Set(field::kSaturate, control >> 16);
    to.Set(field::kCondition, from[field::kCondition]);
    to.Set(field::kWritesAccumulator, from[compact::kWritesAccumulator]);
    to.Set(field::kBreakpoint, from[compact::kBreakpoint]);

    // The low 15 bits describe files and types, the three above them the destination's stride and
    // address mode, which lie apart in the full form.
    to.Set(Bits(1, 0, 14), dataType);
    to.Set(Bits(1, 29, 31), dataType >> 15);
    // Reads the access mode that the control entry has just set. In this mode the stride from the
    // data type entry is dropped.
    if (to[field::kIsAlign16]) {
        to.Set(field::kDestinationStride, 0);
    }
    to.Set(field::kDestinationSubRegister, subRegister);
    to.Set(field::kDestinationRegister, from[compact::kDestinationRegister]);

    to.Set(field::SourceSubRegister(0), subRegister >> 5);
    to.Set(field::SourceRegister(0), from[compact::kSource0Register]);
    to.Set(field::Source(0, 13, 24), tables.source[from[compact::kSource0]]);
    // Generation 6 keeps the flag sub-register in the instruction itself, while later tables
    // supply two flag bits through the control entry.
    if (generation == kGeneration6) {
        to.Set(field::kFlagSubRegister, from[compact::kFlagSubRegister]);
    } else {
        to.Set(Bits(2, 25, 26), control >> 17);
    }

    // With an immediate operand, the index and register number of source 1 are no longer a lookup
    // but the two halves of a 13-bit value, which takes the whole last word.
    if (to[field::SourceFile(0)] == kImmediateFile || to[field::SourceFile(1)] == kImmediateFile) {
        const uint32_t value = from[compact::kSource1] << 8 | from[compact::kSource1Register];
        constexpr uint32_t kSign = 1u << 12;
        // Extends the sign from bit 12, giving -4096 to 4095: 0x1FFF becomes 0x0FFF, and
        // subtracting 0x1000 leaves 0xFFFFFFFF, or -1, while 5 stays 5.
        to.word[3] = (value ^ kSign) - kSign;
        return to;
    }
    to.Set(field::SourceSubRegister(1), subRegister >> 10);
    to.Set(field::SourceRegister(1), from[compact::kSource1Register]);
    to.Set(field::Source(1, 13, 24), tables.source[from[compact::kSource1]]);
    return to;
}

} // namespace eu
