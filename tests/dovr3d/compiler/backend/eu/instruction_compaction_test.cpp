/*
 * Checks the packing of 16-byte instructions into 8-byte compact words from both directions.
 * Random instructions go through Compact and back through Expand, and random compact words go
 * through Expand and are held against the simulator's own expansion. Fixed cases pin one known
 * encoding and the limits beyond which Compact refuses. Refusal is a normal result, so the random
 * tests skip it and count the successes instead, which keeps them from passing with nothing
 * compared.
 */
#include "dovr3d/compiler/backend/eu/instruction_compaction.h"

#include <gmock/gmock.h>

#include <random>

#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "simulator/eu/compact_form.h"

namespace Dovr3D {

// GoogleTest finds this printer by argument-dependent lookup, so it stands in the namespace of
// SEUInstruction and not in the unnamed one below, where the lookup would miss it.
void PrintTo(const SEUInstruction& instruction, std::ostream* out) {
    for (const uint32_t word : instruction.dw)
        *out << std::hex << word << ' ';
}

namespace {

constexpr uint32_t kSeed = 113;

// r10:f r12:f r14:f, eight channels
constexpr SEUInstruction kAdd = {{0x00600040, 0x214077BD, 0x008D0180, 0x008D01C0}};

TEST(InstructionCompaction, StoresAnAdditionInEightBytes) {
    const CBasicInstCompaction compaction(kGeneration7);
    uint64_t compact = 0;
    ASSERT_TRUE(compaction.Compact(kAdd, compact));
    // The register numbers are bytes of the upper half: 0x0A for the destination, 0x0C and 0x0E
    // for the sources. Bit 29 marks the word as compact, and the low seven bits keep the opcode
    // 0x40.
    EXPECT_EQ(compact, 0x0E0C0AE720024B40u);
    EXPECT_EQ(compaction.Expand(compact), kAdd);
}

// Every object starts from kSeed, so each generation gets the same draws. A draw added to Fill
// changes the instructions that follow it.
class CRandomInstructions {
public:
    explicit CRandomInstructions(uint32_t generation) : align1_(generation), align16_(generation) {}

    // Common operands, so that many combinations have table entries.
    SEUInstruction Next() {
        // One in four is Align16. The lambdas hide that the source setters have different names,
        // so that Fill serves both encoders.
        if (Below(4) == 0)
            return Fill(
                *align16_, [&](auto... operand) { align16_->SetSourceAlign16(operand...); });
        return Fill(*align1_, [&](auto... operand) { align1_->SetSource(operand...); });
    }

private:
    uint32_t Below(uint32_t bound) { return random_() % bound; }

    template <class Encoder, class SetSource>
    SEUInstruction Fill(Encoder& encoder, SetSource setSource) {
        constexpr EUOpcode kOpcodes[] = {
            EUOpcode::Mov, EUOpcode::Add, EUOpcode::Mul, EUOpcode::Cmp, EUOpcode::Sel};
        constexpr uint32_t kChannels[] = {1, 8, 8, 16};
        constexpr EUType kTypes[] = {EUType::F, EUType::F, EUType::D, EUType::UD, EUType::UW};
        const EUType type = kTypes[Below(std::size(kTypes))];
        encoder.Begin(kOpcodes[Below(std::size(kOpcodes))], kChannels[Below(std::size(kChannels))]);
        encoder.SetMaskControl(Below(2));
        encoder.SetSaturate(Below(8) == 0);
        encoder.SetConditionalModifier(EUCondition{Below(3)});
        encoder.SetAccumulatorWriteEnable(Below(2));
        encoder.SetFlagRegister(Below(8) ? 0 : 1);
        encoder.SetPredicateControl(EUPredicate{Below(8) == 0});
        // A run-time branch: both calls are compiled for either encoder, so both types must offer
        // both destination setters.
        if (encoder.GetNativeInstruction().Get(EUField::kAccessMode))
            encoder.SetDestinationAlign16(EURegisterFile::General, Below(256), 0, type);
        else
            encoder.SetDestination(EURegisterFile::General, Below(256), 0, type);
        setSource(0u, EURegisterFile::General, Below(256), 0u, type);
        encoder.SetSourceNegate(0, Below(4) == 0);
        // Half of the instructions get an immediate, a quarter of them in source 0, over the
        // register set above. Values run from -5000 to 4999, past the limits of -4096 and 4095, so
        // some are too large or too small to compact.
        if (Below(2))
            setSource(1u, EURegisterFile::General, Below(256), 0u, type);
        else
            encoder.SetImmediateSource(Below(4) ? 1 : 0, Below(10000) - 5000, type);
        return encoder.GetNativeInstruction();
    }

    std::mt19937 random_{kSeed};
    CCreated<CVorn6EUInstructionEncoder_Align1> align1_;
    CCreated<CVorn6EUInstructionEncoder_Align16> align16_;
};

// Without what no instruction reads: the stride of an Align16 destination and the register fields
// of a source that is immediate.
SEUInstruction ClearUnreadFields(SEUInstruction instruction) {
    if (instruction.Get(EUField::kAccessMode))
        instruction.Set(EUField::kDestinationHorizontalStride, 0);
    if (instruction.Get<EURegisterFile>(EUField::kSourceRegisterFile[0]) ==
        EURegisterFile::Immediate)
        instruction.dw[2] &= 0x06000000;
    return instruction;
}

TEST(InstructionCompaction, ExpansionRestoresTheInstruction) {
    constexpr uint32_t kRounds = 10000;
    for (const uint32_t generation : kEUGenerations) {
        const CBasicInstCompaction compaction(generation);
        CRandomInstructions instructions(generation);
        uint32_t compacted = 0;
        for (uint32_t round = 0; round < kRounds; ++round) {
            const SEUInstruction instruction = instructions.Next();
            // May be read only after Compact has returned true.
            uint64_t compact;
            if (!compaction.Compact(instruction, compact))
                continue;
            ++compacted;
            ASSERT_EQ(ClearUnreadFields(compaction.Expand(compact)), ClearUnreadFields(instruction))
                << "seed " << kSeed << ", generation " << generation << ", round " << round;
        }
        // Otherwise the operands above are no longer common.
        EXPECT_GT(compacted, kRounds / 20) << generation;
    }
}

// Every compact word means something, also those that no compiler makes. The machine of the tests
// has tables of its own.
TEST(InstructionCompaction, EveryWordMeansWhatTheMachineReads) {
    std::mt19937_64 random(kSeed);
    for (const uint32_t generation : kEUGenerations) {
        const CBasicInstCompaction compaction(generation);
        uint32_t compacted = 0;
        for (uint32_t round = 0; round < 10000; ++round) {
            SCOPED_TRACE(testing::Message() << "seed " << kSeed << ", generation " << generation
                                            << ", round " << round);
            // Only the opcode and bit 29 are fixed. The other 56 bits are random, which reaches
            // combinations that the encoders above do not draw.
            const uint64_t word = (random() & ~0x7Full) | uint32_t(EUOpcode::Add) | 1u << 29;
            const SEUInstruction expanded = compaction.Expand(word);
            ASSERT_THAT(expanded.dw,
                testing::ElementsAreArray(
                    eu::Expand(uint32_t(word), uint32_t(word >> 32), generation).word));

            uint64_t again;
            if (!compaction.Compact(expanded, again))
                continue; // the cleared stride of an Align16 destination has no entry
            ++compacted;
            // Compares what the two words expand to, not the words, so another word of the same
            // meaning passes.
            ASSERT_EQ(ClearUnreadFields(compaction.Expand(again)), ClearUnreadFields(expanded));
        }
        EXPECT_GT(compacted, 5000u) << generation;
    }
}

// Changes a copy, so a case differs from its base in the one field named, and that field explains
// a refusal.
constexpr SEUInstruction With(SEUInstruction instruction, SEUField field, auto value) {
    instruction.Set(field, value);
    return instruction;
}

TEST(InstructionCompaction, RefusesWhatTheShortFormCannotHold) {
    constexpr SEUInstruction kSend = With(kAdd, EUField::kOpcode, EUOpcode::Send);
    constexpr SEUInstruction kCall = With(kAdd, EUField::kOpcode, EUOpcode::Call);
    constexpr SEUInstruction kCase = With(kAdd, EUField::kOpcode, EUOpcode::Case);
    // null:ud r12:ud 0:ud
    constexpr SEUInstruction kAddImmediate = {{0x00600040, 0x20000C20, 0x008D0180, 0}};
    // For the end of the thread: -1 is within the range of immediates, so what is refused there is
    // a send whose descriptor has its top bit set.
    constexpr SEUInstruction kSendImmediate = With(kAddImmediate, EUField::kOpcode, EUOpcode::Send);

    // No generation has the code 0, so it can stand for all of them.
    constexpr uint32_t kAll = 0;
    struct SCase {
        const char* name;
        SEUInstruction instruction;
        bool hasCompactForm;
        uint32_t generation = kAll;
    };
    // An immediate has 13 signed bits, and both limits are tried together with the first value
    // beyond them. The width code 4 is one step above the 3 that kAdd carries for eight elements.
    constexpr SCase kCases[] = {
        {"an addition", kAdd, true},
        {"the largest immediate", With(kAddImmediate, EUField::kImmediate, 4095), true},
        {"the smallest immediate", With(kAddImmediate, EUField::kImmediate, -4096), true},
        {"an immediate too large", With(kAddImmediate, EUField::kImmediate, 4096), false},
        {"an immediate too small", With(kAddImmediate, EUField::kImmediate, -4097), false},
        {"a second nibble", With(kAdd, EUField::kNibbleControl, 1), false},
        {"an unused bit of source 0", With(kAdd, {2, 31, 31}, 1), false},
        {"an unused bit of source 1", With(kAdd, {3, 25, 25}, 1), false},
        {"one that is compact already", With(kAdd, EUField::kCompacted, 1), false},
        {"a width without an entry", With(kAdd, EUField::kSourceWidth[0], 4), false},
        {"a send", kSend, true},
        {"the end of the thread", With(kSendImmediate, EUField::kImmediate, -1), false},
        {"a call whose distance is no immediate", kCall, false},
        {"three sources", With(kAdd, EUField::kOpcode, EUOpcode::Mad), false},
        {"a branch", With(kAdd, EUField::kOpcode, EUOpcode::Endif), false},
        {"a case", kCase, false, kGeneration6},
        {"a case", kCase, true, kGeneration7},
    };
    for (const SCase& test : kCases) {
        for (const uint32_t generation : kEUGenerations) {
            if (test.generation != kAll && test.generation != generation)
                continue;
            // Zero for the second check below: a refusal must leave zero here, while a success
            // cannot be zero because bit 29 is set.
            uint64_t compact = 0;
            EXPECT_EQ(CBasicInstCompaction(generation).Compact(test.instruction, compact),
                test.hasCompactForm)
                << test.name << " on generation code " << generation;
            EXPECT_EQ(compact != 0, test.hasCompactForm) << test.name;
        }
    }
}

} // namespace
} // namespace Dovr3D
