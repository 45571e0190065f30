/*
 * Pins the exact bits that the instruction encoders write. Some tests compare all four words of an
 * instruction, others set one thing on a fresh or prepared encoder and look at one word or field.
 * Several cases first write a valid value and then an invalid one, which shows that the setter
 * ignored the second and did not clear the field. The order of calls matters in places: the
 * channel count has to be set before a source, because the Align1 encoder derives the source
 * region from it. The last tests cover small conversions and the errors of the creators.
 */
#include <gmock/gmock.h>

#include <functional>
#include <random>

#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/backend/eu/instruction_decoder.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

using CAlign1 = CCreated<CVorn6EUInstructionEncoder_Align1>;
using CAlign16 = CCreated<CVorn6EUInstructionEncoder_Align16>;

constexpr auto kArchitecture = EURegisterFile::Architecture;
constexpr auto kGeneral = EURegisterFile::General;

TEST(InstructionEncoder, BuildsWholeInstructions) {
    CAlign1 encoder(kGeneration7);
    encoder->Begin(EUOpcode::Add, 8);
    encoder->SetDestination(kGeneral, 10, 0, EUType::F);
    encoder->SetSource(0, kGeneral, 12, 0, EUType::F);
    encoder->SetSource(1, kGeneral, 14, 0, EUType::F);
    // A register takes 32 bytes, and operands are byte addresses: r10 is 320 or 0x140, r12 is
    // 0x180 and r14 is 0x1C0. The channel count is stored as its logarithm from bit 21 on, so 8
    // gives 3 << 21 or 0x00600000.
    EXPECT_THAT(encoder->GetNativeInstruction().dw,
        ElementsAre(0x00600040, 0x214077BD, 0x008D0180, 0x008D01C0));

    CCreated<CVorn6MessageDescriptorKernelLibrary> library(kGeneration7);
    // Begin starts the next instruction in the same encoder, and nothing of the addition may
    // remain in it.
    encoder->Begin(EUOpcode::Send, 8);
    encoder->SetSharedFunctionId(EUSharedFunction::ThreadSpawner);
    encoder->SetDestination(kArchitecture, EURegister::kNull, 0, EUType::UD);
    encoder->SetSource(0, kGeneral, 112, 0, EUType::UD);
    encoder->SetImmediateSource(1,
        library->BuildThreadSpawnerDescriptor(
            {.messageLength = 1, .endOfThread = true, .bit4 = true}),
        EUType::UD);
    // The unit number 7 stands in bits 24 to 27 of the first word, where a comparison has its
    // condition. The descriptor is the immediate and fills the last word.
    EXPECT_THAT(encoder->GetNativeInstruction().dw,
        ElementsAre(0x07600031, 0x20000C20, 0x008D0E00, 0x82000010));
}

TEST(InstructionEncoder, BuildsThreeSourceInstructions) {
    const auto build = [](CVorn6EUInstructionEncoder_Align16& encoder) {
        encoder.Begin(EUOpcode::Mad, 8);
        encoder.SetThreeSourceDestination(EURegisterFile::Message, 10, 4, EUType::UD);
        encoder.SetThreeSourceSource(0, 12, 0, EUType::UD);
        // The sub-register of source 1 runs over into the last word.
        encoder.SetThreeSourceSource(1, 14, 5, EUType::UD);
        encoder.SetThreeSourceSource(2, 16, 0, EUType::UD);
        encoder.SetThreeSourceNegate(1, true);
        encoder.SetThreeSourceFlagRegister(3);
    };
    CAlign16 encoder6(kGeneration6), encoder7(kGeneration7);
    // The 5 of source 1 is binary 101: its low bits 01 end word 2, and its high bit is bit 0 of
    // the last word, next to 14 << 1, which gives 0x1D.
    build(*encoder6);
    EXPECT_THAT(encoder6->GetNativeInstruction().dw,
        ElementsAre(0x0060015B, 0x0A9E0083, 0x7900C1C8, 0x0407201D));
    // Only word 1 differs. Generation 6 marks the message file in bit 0, keeps one bit of flag 3
    // and stores no types. Generation 7 leaves bit 0 clear, keeps both flag bits and adds the two
    // type codes as 0x2800.
    build(*encoder7);
    EXPECT_THAT(encoder7->GetNativeInstruction().dw,
        ElementsAre(0x0060015B, 0x0A9E2886, 0x7900C1C8, 0x0407201D));

    // These calls change the instruction built above, so the expected words also show that the
    // neighbouring fields survive.
    encoder7->SetThreeSourceWriteMask(true, false, false, true);
    // The first selector is packed lowest: 3 + 2 * 4 + 1 * 16 + 0 * 64 is 0x1B, which goes to bit
    // 22 of word 2.
    encoder7->SetThreeSourceSwizzle(1, {3, 2, 1, 0});
    encoder7->SetThreeSourceReplicate(2, true);
    encoder7->SetThreeSourceAbsolute(0, true);
    EXPECT_THAT(encoder7->GetNativeInstruction().dw,
        ElementsAre(0x0060015B, 0x0A922896, 0x46C0C1C8, 0x0407241D));
}

// What the setters make of numbers at the edge of their range, or beyond it. Each case starts from
// a fresh "nop" of its encoder and names the one word that it looks at.
struct SSetterCase {
    const char* name;
    uint32_t generation;
    // Takes the common base class, so the setters tried here are those that do not need the
    // concrete encoder type.
    std::function<void(CVorn6EUInstructionEncoder&)> set;
    uint32_t word;
    // The whole word and not just the field, so a setter that touches its neighbours fails. In
    // word 0 this includes the opcode 0x7E of the "nop".
    uint32_t expected;
};

TEST(InstructionEncoder, Align1SettersWriteTheirField) {
    using Encoder = CVorn6EUInstructionEncoder;
    // Addresses are 32 bytes per register plus the element's offset. Element 9 of r3 wraps to
    // element 1, so with type D the address is 96 + 4 or 0x64. A double's element is counted in
    // units of four bytes: 2 gives 96 + 8 or 0x68.
    const SSetterCase cases[] = {
        {"32 channels", kGeneration7, [](Encoder& e) { e.SetExecutionSize(32); }, 0, 0x00A0007E},
        {"no size of 3 channels", kGeneration7,
            [](Encoder& e) {
                e.SetExecutionSize(4);
                // Three is no power of two, so the size stays at 4, coded as 2 << 21.
                e.SetExecutionSize(3);
            },
            0, 0x0040007E},
        {"a scalar reads one element", kGeneration7,
            [](Encoder& e) { e.SetSource(0, kGeneral, 2, 0, EUType::F); }, 2, 0x00000040},
        {"two channels", kGeneration7,
            [](Encoder& e) {
                // Has to come before SetSource, which picks the region by the channel count. Two
                // channels give the region 2;2,1, stored as 0x45: vertical code 2, width code 1,
                // horizontal code 1.
                e.SetExecutionSize(2);
                e.SetSource(0, kGeneral, 2, 0, EUType::F);
            },
            2, 0x00450040},
        {"four channels", kGeneration7,
            [](Encoder& e) {
                e.SetExecutionSize(4);
                e.SetSource(1, kGeneral, 2, 0, EUType::F);
            },
            3, 0x00690040},
        {"16 channels read rows of eight", kGeneration7,
            [](Encoder& e) {
                // The same region 8;8,1 as for eight channels, as a row cannot be wider than the
                // eight floats of one register.
                e.SetExecutionSize(16);
                e.SetSource(0, kGeneral, 2, 0, EUType::F);
            },
            2, 0x008D0040},
        {"a source keeps its modifiers", kGeneration7,
            [](Encoder& e) {
                e.SetSourceNegate(0, true);
                e.SetSourceAbsolute(0, true);
                // Rewrites the operand but not bits 13 and 14, where absolute and negate stand.
                // Element 3 of a UW is byte 6, so r2 gives 0x46.
                e.SetSource(0, kGeneral, 2, 3, EUType::UW);
            },
            2, 0x00006046},
        {"an element wraps within the register", kGeneration7,
            [](Encoder& e) { e.SetDestination(kGeneral, 3, 9, EUType::D); }, 1, 0x20640005},
        {"a double counts as two elements", kGeneration7,
            [](Encoder& e) { e.SetDestination(kGeneral, 3, 2, EUType::DF); }, 1, 0x20680019},
        {"no vertical stride of 3", kGeneration7,
            [](Encoder& e) {
                e.SetSourceRegion(0, {8, 8, 1});
                // The parts of a region are judged one by one: the vertical stride 3 is ignored
                // and 8 stays, while the width 4 and the horizontal stride 2 are written. Together
                // they make 0x8A.
                e.SetSourceRegion(0, {3, 4, 2});
            },
            2, 0x008A0000},
        {"no width of 3 or 32", kGeneration7,
            [](Encoder& e) {
                e.SetSourceRegion(1, {8, 8, 1});
                // Only the 256 is taken. A vertical stride is stored as its logarithm plus one,
                // here 9; width and horizontal stride keep the 8 and 1 from before.
                e.SetSourceRegion(1, {256, 3, 3});
                // Nothing here is in range, since 256, 16 and 4 are the largest values, so the 256
                // just written must survive.
                e.SetSourceRegion(1, {512, 32, 8});
            },
            3, 0x012D0000},
        {"a scalar region", kGeneration7,
            [](Encoder& e) {
                // Makes the fields nonzero first, so that the zero expected below proves that the
                // scalar region was written.
                e.SetSourceRegion(1, {8, 8, 1});
                e.SetSourceRegion(1, SEURegion::kScalar);
            },
            3, 0},
        {"the vertical stride alone", kGeneration7,
            [](Encoder& e) {
                e.SetSourceRegion(1, {8, 8, 1});
                e.SetSourceVerticalStride(1, 256);
            },
            3, 0x012D0000},
        {"there is no source 2", kGeneration7,
            [](Encoder& e) {
                // Word 1 holds the files and types of the sources, and an index beyond 1 must not
                // reach into it.
                e.SetSource(2, kGeneral, 2, 0, EUType::F);
                e.SetSourceRegion(2, {8, 8, 1});
            },
            1, 0},
        {"an indirect source", kGeneration7,
            [](Encoder& e) { e.SetSourceIndirect(0, kGeneral, 7, -4, EUType::D); }, 2, 0x00699FFC},
        {"an indirect destination", kGeneration7,
            [](Encoder& e) { e.SetDestinationIndirect(kGeneral, 7, -4, EUType::D); }, 1,
            0xBFFC0005},
        {"the destination's stride", kGeneration7,
            [](Encoder& e) {
                e.SetDestinationHorizontalStride(4);
                // Ignored; the stride 4 stays, which has the code 3 in bits 29 and 30.
                e.SetDestinationHorizontalStride(3);
            },
            1, 0x60000000},
        {"an immediate source 0 stands in the last word", kGeneration7,
            [](Encoder& e) { e.SetImmediateSource(0, 0x3F800000, EUType::F); }, 3, 0x3F800000},
        {"and leaves its own alone", kGeneration7,
            [](Encoder& e) { e.SetImmediateSource(0, 0x3F800000, EUType::F); }, 2, 0},
        {"a flag of generation 6", kGeneration6, [](Encoder& e) { e.SetFlagRegister(1); }, 2,
            0x02000000},
        {"generation 6 has one flag register", kGeneration6,
            [](Encoder& e) { e.SetFlagRegister(2); }, 2, 0},
        {"generation 7 has two", kGeneration7, [](Encoder& e) { e.SetFlagRegister(2); }, 2,
            0x04000000},
        {"generation 6 has no nibbles", kGeneration6, [](Encoder& e) { e.SetNibbleControl(true); },
            1, 0},
        {"generation 7 has them", kGeneration7, [](Encoder& e) { e.SetNibbleControl(true); }, 1,
            0x00008000},
        {"a checked mask mode beyond 1 changes nothing", kGeneration7,
            [](Encoder& e) {
                e.SetMaskControlChecked(1);
                e.SetMaskControlChecked(2);
            },
            0, 0x0000027E},
        {"a jump count makes a word of the destination", kGeneration6,
            [](Encoder& e) {
                e.SetDestination(kGeneral, 1, 0, EUType::F);
                // The count takes the upper half of word 1 in place of the register, -2 being
                // 0xFFFE. The lower half loses the type F and the general file and becomes 0x000C,
                // the type code 3 with file 0.
                e.SetJumpCount(-2);
            },
            1, 0xFFFE000C},
        {"jump and update target", kGeneration7,
            [](Encoder& e) {
                // The two targets share the last word: this one is the upper half, 0xFFFF, and the
                // jump target the lower, 0xFFFC.
                e.SetUpdateTarget(-1);
                e.SetJumpTarget(-4);
            },
            3, 0xFFFFFFFC},
        {"everything in the control word", kGeneration7,
            [](Encoder& e) {
                // From the low end: 0x10 is the opcode, 0x8000 the thread control, 0xB the
                // predicate at bit 16 and bit 20 its inverse. The condition 6 starts at bit 24,
                // bit 28 enables the accumulator and bit 31 saturates.
                e.SetOpcode(EUOpcode::Cmp);
                e.SetThreadControl(EUThreadControl::Switch);
                e.SetPredicateControl(EUPredicate::All16H);
                e.SetPredicateInverse(true);
                e.SetConditionalModifier(EUCondition::LessEqual);
                e.SetAccumulatorWriteEnable(true);
                e.SetSaturate(true);
            },
            0, 0x961B8010},
    };
    for (const SSetterCase& test : cases) {
        CAlign1 encoder(test.generation);
        test.set(*encoder);
        EXPECT_EQ(encoder->GetNativeInstruction().dw[test.word], test.expected) << test.name;
    }
}

TEST(InstructionEncoder, Align16SettersKeepMaskAndSwizzle) {
    CAlign16 encoder(kGeneration7);
    // Mask and swizzle go in before the operands they belong to, since the later calls write to
    // the same words and have to leave them alone.
    encoder->SetDestinationChannelEnables(false, false, true, false);
    encoder->SetDestinationAlign16(kGeneral, 5, 4, EUType::UD);
    encoder->SetSourceSwizzle(0, {2, 3, 2, 3});
    encoder->SetSourceAlign16(0, kGeneral, 6, 4, EUType::F);
    encoder->SetSourceAlign16(1, kGeneral, 7, 3, EUType::F);
    // Only the upper or lower half of a register can be addressed. Element 4 is byte 16, so r6
    // gives 0xD0, while element 3 of r7 falls into the lower half and gives 0xE0. The swizzle is
    // split: x and y make the low 0xE of word 2, z and w the one at bit 16. Source 1 shows the
    // swizzle that stands when none is set.
    EXPECT_THAT(encoder->GetNativeInstruction().dw,
        ElementsAre(0x0080017E, 0x20B477A1, 0x006E00DE, 0x006E00E4));
}

// The quarter is written where the instruction can have one and cleared elsewhere.
TEST(InstructionEncoder, QuarterDependsOnChannelsAndOpcode) {
    struct SCase {
        EUOpcode opcode;
        uint32_t channels;
        uint32_t quarter;
        uint32_t inAlign1;
        uint32_t inAlign16;
    };
    // With eight channels the quarters are 0 to 3, and 4 is cleared. A Mov of 4 or 16 channels has
    // a quarter in Align1 only. Endif keeps it in both encoders at 16 channels, and at 32 in
    // Align16 alone.
    constexpr SCase kCases[] = {
        {EUOpcode::Mov, 2, 1, 0, 0},
        {EUOpcode::Mov, 4, 3, 3, 0},
        {EUOpcode::Mov, 8, 3, 3, 3},
        {EUOpcode::Mov, 8, 4, 0, 0},
        {EUOpcode::Mov, 16, 2, 2, 0},
        {EUOpcode::Mov, 32, 1, 0, 0},
        {EUOpcode::Endif, 16, 2, 2, 2},
        {EUOpcode::Endif, 32, 1, 0, 1},
    };
    const auto getQuarter = [](CVorn6EUInstructionEncoder& encoder, const SCase& test) {
        encoder.Begin(test.opcode, test.channels);
        // Starts the field at 1, so an expected 0 means that the setter cleared it and not that it
        // did nothing.
        encoder.GetNativeInstruction().Set(EUField::kCompressionControl, 1);
        encoder.SetCompressionControl(test.quarter);
        return encoder.GetNativeInstruction().Get(EUField::kCompressionControl);
    };
    CAlign1 align1(kGeneration7);
    CAlign16 align16(kGeneration7);
    for (const SCase& test : kCases) {
        SCOPED_TRACE(testing::Message() << "opcode " << uint32_t(test.opcode) << ", "
                                        << test.channels << " channels, " << test.quarter);
        EXPECT_EQ(getQuarter(*align1, test), test.inAlign1);
        EXPECT_EQ(getQuarter(*align16, test), test.inAlign16);
    }
    // Bfe keeps its quarter at 16 channels in Align16, where Mov loses it. The last two numbers
    // are not used here, as the lambda reads only the first three members.
    EXPECT_EQ(getQuarter(*align16, {EUOpcode::Bfe, 16, 2, 0, 2}), 2u);
}

TEST(InstructionEncoder, SecondHalfIsAQuarterOrAHalf) {
    const auto getQuarter = [](CVorn6EUInstructionEncoder& encoder, uint32_t channels) {
        encoder.Begin(EUOpcode::Mov, channels);
        // The field counts in units of eight channels, so the second half is 1 for eight channels
        // and 2 for sixteen. Four channels get 0.
        encoder.SetSecondHalf(true);
        return encoder.GetNativeInstruction().Get(EUField::kCompressionControl);
    };
    CAlign1 align1(kGeneration7);
    EXPECT_EQ(getQuarter(*align1, 8), 1u);
    EXPECT_EQ(getQuarter(*align1, 16), 2u);
    EXPECT_EQ(getQuarter(*align1, 4), 0u);
    EXPECT_EQ(getQuarter(*CAlign16(kGeneration6), 8), 1u);
    // Unlike SetCompressionControl, which accepts a quarter for eight channels in this encoder,
    // SetSecondHalf leaves 0 here on generation 7.
    EXPECT_EQ(getQuarter(*CAlign16(kGeneration7), 8), 0u);
}

TEST(InstructionEncoder, EachGenerationHasItsMessageUnitsAndRegisters) {
    struct SCase {
        uint32_t generation;
        EURegisterFile messageFile;
        // Indexed by the code of the data port. A zero stands for a port that the generation does
        // not have.
        std::array<uint32_t, 6> functionsOfPorts;
    };
    constexpr SCase kCases[] = {
        {kGeneration6, EURegisterFile::Message, {4, 5, 4, 9, 0, 0}},
        {kGeneration7, EURegisterFile::General, {10, 5, 4, 9, 0, 0}},
        {kGeneration7_5, EURegisterFile::General, {10, 5, 4, 9, 12, 0}},
    };
    for (const SCase& test : kCases) {
        SCOPED_TRACE(test.generation);
        CAlign1 encoder(test.generation);
        // Plain numbers and not the constants, so that the codes themselves are pinned; 11 belongs
        // to no generation that an encoder can be created for.
        for (const uint32_t generation : {8u, 9u, 10u, 11u})
            EXPECT_EQ(encoder->IsPlatform(generation), generation == test.generation);
        for (uint32_t port = 0; port < test.functionsOfPorts.size(); ++port) {
            // Starts afresh for each port, so that the number of the previous one cannot pass for
            // a result where 0 is expected.
            encoder->ResetToSend();
            encoder->SetDataPortTarget(EUDataPort{port});
            EXPECT_EQ(encoder->GetNativeInstruction().Get(EUField::kSharedFunction),
                test.functionsOfPorts[port]);
        }
        encoder->SetMessageSource(20, EUType::UW);
        EXPECT_EQ(
            encoder->GetNativeInstruction().Get<EURegisterFile>(EUField::kSourceRegisterFile[0]),
            test.messageFile);
    }
}

TEST(InstructionEncoder, CopiesIntoThePayload) {
    CAlign1 align1(kGeneration6);
    align1->EncodeMoveToMessage({.destinationRegister = 2,
        .sourceRegister = 3,
        .sourceElement = 1,
        .channels = 8,
        .type = EUType::F,
        .negate = true});
    // Bit 9 of the first word shows that the copy ignores the channel mask. In word 2, 0x4000 is
    // the negation and 0x64 is element 1 of r3.
    EXPECT_THAT(align1->GetNativeInstruction().dw,
        ElementsAre(0x00600201, 0x204003BE, 0x008D4064, 0x00000000));
    // The region given here replaces the one derived from eight channels. The negation is left out
    // and must not linger from the copy before.
    align1->EncodeMoveToMessage({2, 3, 1, 8, EUType::F}, SEURegion::kScalar);
    EXPECT_EQ(align1->GetNativeInstruction().dw[2], 0x00000064u);

    CAlign16 align16(kGeneration7);
    // The number after the copy is the code of the vertical stride. The swizzle {1, 1, 1, 1} packs
    // to 5 in both of its halves, and 0x2000 is the absolute value.
    align16->EncodeMoveToMessage({2, 3, 4, 8, EUType::F, false, true}, 0, SEUSwizzle{1, 1, 1, 1});
    EXPECT_THAT(align16->GetNativeInstruction().dw,
        ElementsAre(0x00600301, 0x204F03BD, 0x00052075, 0x000E0004));
    // The code 3 goes to bit 21 of word 2 as 0x00600000. Without a swizzle the elements keep their
    // order, which gives 0xE and 4.
    align16->EncodeMoveToMessage({2, 3, 4, 8, EUType::F}, 3);
    EXPECT_EQ(align16->GetNativeInstruction().dw[2], 0x006E0074u);
}

TEST(InstructionEncoder, ConvertsOffsetsTowardsZero) {
    using Encoder = CVorn6EUInstructionEncoder;
    // -40 / 16 is -2.5 and becomes -2, and -41 / 4 becomes -10. An arithmetic shift would round
    // down to -3 and -11.
    EXPECT_EQ(Encoder::ConvertByteOffset(-40, EUOffsetUnit::OWords), -2);
    EXPECT_EQ(Encoder::ConvertByteOffset(-41, EUOffsetUnit::DWords), -10);
    EXPECT_EQ(Encoder::ConvertByteOffset(-41, EUOffsetUnit::Bytes), -41);
}

TEST(InstructionEncoder, NumbersArchitectureRegisters) {
    // The kind of register is the upper half of the byte and its number the lower: 0x30 + 1 is 49.
    // What has no valid number gives 0, which is also the null register.
    EXPECT_EQ(MakeARFRegisterNumber(EURegister::kFlag, 1), 49u);
    EXPECT_EQ(MakeARFRegisterNumber(EURegister::kTimestamp, 0), 192u);
    EXPECT_EQ(MakeARFRegisterNumber(EURegister::kFlowControl, 1), 0u);
    EXPECT_EQ(MakeARFRegisterNumber(17, 1), 0u);
    EXPECT_EQ(MakeIndexedARFRegisterNumber(EURegister::kState, 1), 113u);
    // The index is dropped for this kind, so the result is 128 and not 129.
    EXPECT_EQ(MakeIndexedARFRegisterNumber(EURegister::kControl, 1), 128u);
    EXPECT_EQ(MakeIndexedARFRegisterNumber(80, 1), 0u);
}

template <class Class>
void ExpectCreationToReport(uint32_t unknownGeneration) {
    for (const uint32_t generation : {0u, 7u, 11u}) {
        // A pointer that is not null and is never followed, so the check below proves that a
        // failed Create resets its output.
        Class* object = reinterpret_cast<Class*>(1);
        EXPECT_EQ(Class::Create(PlatformOf(generation), object), unknownGeneration) << generation;
        EXPECT_EQ(object, nullptr);
    }
    const uint32_t failures = WithEachAllocationFailing([] {
        Class* object = nullptr;
        const uint32_t result = Class::Create(PlatformOf(kGeneration7), object);
        // Holds for both outcomes: an object comes with success, and no object comes with the
        // out-of-memory code and nothing else.
        EXPECT_EQ(result, object ? kSuccess : kOutOfMemory);
        SafeRelease(object);
    });
    // One failing allocation means that creating an object allocates exactly once. A second
    // allocation in Create would change this number.
    EXPECT_EQ(failures, 1u);
}

TEST(InstructionEncoder, CreatorsReportWhatTheyCannotMake) {
    ExpectCreationToReport<CVorn6EUInstructionEncoder_Align1>(kUnsupportedGeneration);
    ExpectCreationToReport<CVorn6EUInstructionEncoder_Align16>(kUnsupportedGeneration);
    ExpectCreationToReport<CVorn6EUInstructionDecoder>(kUnsupportedGeneration);
    // The descriptor library reports an unknown generation with a different code than the encoders
    // and the decoder, hence the parameter.
    ExpectCreationToReport<CVorn6MessageDescriptorKernelLibrary>(kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
