/*
 * Checks that the decoder reads back what the encoders wrote, with random operands on each
 * generation, and what it answers for sources that an instruction does not have. An encoder builds
 * an instruction, the decoder is attached to it, and its getters are compared with the drawn
 * values. Where a generation has no room for a value, the expectation is what remains of it. The
 * same encoder and decoder serve all rounds of a generation, so a value left over from an earlier
 * round can show as a mismatch.
 */
#include "dovr3d/compiler/backend/eu/instruction_decoder.h"

#include <gtest/gtest.h>

#include <random>

#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kSeed = 112;
constexpr uint32_t kRounds = 2000;

class CRandom {
public:
    uint32_t Below(uint32_t bound) { return generator_() % bound; }
    bool Flag() { return Below(2); }
    // Codes without a gap.
    template <class Enumeration>
    Enumeration Any(uint32_t count) {
        // Gives the codes from 0 to count - 1, so count must not be zero and must not pass the
        // last valid code.
        return Enumeration{Below(count)};
    }

private:
    std::mt19937 generator_{kSeed};
};

// What the encoder writes, in any order and over each other's neighbours, the decoder reads back.
TEST(InstructionDecoder, ReadsBackTwoSourceInstructions) {
    CRandom random;
    for (const uint32_t generation : kEUGenerations) {
        CCreated<CVorn6EUInstructionEncoder_Align1> encoder(generation);
        CCreated<CVorn6EUInstructionDecoder> decoder(generation);
        for (uint32_t round = 0; round < kRounds; ++round) {
            SCOPED_TRACE(testing::Message() << "seed " << kSeed << ", generation " << generation
                                            << ", round " << round);
            // Three codes leave out Immediate, the fourth, which has a setter of its own.
            const auto file = random.Any<EURegisterFile>(3);
            const auto sourceFile = random.Any<EURegisterFile>(3);
            const auto type = random.Any<EUType>(8), sourceType = random.Any<EUType>(8);
            const uint32_t source = random.Below(2), quarter = random.Below(4);
            // Generation 6 has flags 0 and 1 only and would store 2 as 0, so a wider range would
            // fail the comparison below.
            const uint32_t flag = random.Below(generation == kGeneration6 ? 2 : 4);
            const bool nibble = random.Flag(), noMask = random.Flag(), accumulator = random.Flag();
            encoder->Begin(EUOpcode::Add, 8);
            // Written before the source on purpose of the check: the flag lies in bits 25 and 26
            // of word 2, next to the operand of source 0, and SetSource must leave it alone.
            encoder->SetFlagRegister(flag);
            // Register and element numbers are not read back in this test. They only fill the bits
            // around the fields that are.
            encoder->SetSource(source, sourceFile, random.Below(256), random.Below(8), sourceType);
            encoder->SetCompressionControl(quarter);
            encoder->SetDestination(file, random.Below(256), random.Below(8), type);
            encoder->SetNibbleControl(nibble);
            encoder->SetMaskControl(noMask);
            encoder->SetAccumulatorWriteEnable(accumulator);

            decoder->Attach(encoder->GetNativeInstruction());
            EXPECT_FALSE(decoder->IsThreeSourceMode());
            EXPECT_EQ(decoder->GetFlagRegister(), flag);
            EXPECT_EQ(decoder->GetDestinationRegisterFile(), file);
            // The type getters return the bare code of the field, because three-source
            // instructions number the types differently: DF is 6 here and 3 there.
            EXPECT_EQ(decoder->GetDestinationType(), uint32_t(type));
            EXPECT_EQ(decoder->GetSourceRegisterFile(source), sourceFile);
            EXPECT_EQ(decoder->GetSourceType(source), uint32_t(sourceType));
            EXPECT_EQ(decoder->GetCompressionControl(), quarter);
            // Generation 6 drops the nibble, so false is expected there whatever was set.
            EXPECT_EQ(decoder->GetNibbleControl(), nibble && generation != kGeneration6);
            EXPECT_EQ(decoder->GetMaskControl(), noMask);
            EXPECT_EQ(decoder->GetAccumulatorWriteEnable(), accumulator);
        }
    }
}

TEST(InstructionDecoder, ReadsBackThreeSourceInstructions) {
    CRandom random;
    for (const uint32_t generation : kEUGenerations) {
        const bool isVorn6 = generation == kGeneration6;
        CCreated<CVorn6EUInstructionEncoder_Align16> encoder(generation);
        CCreated<CVorn6EUInstructionDecoder> decoder(generation);
        for (uint32_t round = 0; round < kRounds; ++round) {
            SCOPED_TRACE(testing::Message() << "seed " << kSeed << ", generation " << generation
                                            << ", round " << round);
            struct SSource {
                uint32_t registerNumber, element;
                SEUSwizzle swizzle;
                bool negate, absolute, replicate;
            } sources[3];
            const auto file = random.Flag() ? EURegisterFile::Message : EURegisterFile::General;
            const uint32_t destination = random.Below(256), element = random.Below(8);
            const uint32_t mask = random.Below(16), flag = random.Below(isVorn6 ? 2 : 4);
            encoder->Begin(EUOpcode::Lrp, 8);
            encoder->SetThreeSourceFlagRegister(flag);
            encoder->SetThreeSourceDestination(file, destination, element, EUType::D);
            // Bit 0 of the mask stands for x and bit 3 for w. A mask of 9 thus enables x and w,
            // and the decoder must return 9.
            encoder->SetThreeSourceWriteMask(mask & 1, mask & 2, mask & 4, mask & 8);
            for (uint32_t source = 0; source < 3; ++source) {
                // A packed swizzle is four selectors of two bits, so the 256 values cover every
                // swizzle there is.
                sources[source] = {random.Below(256), random.Below(8),
                    SEUSwizzle::Unpack(random.Below(256)), random.Flag(), random.Flag(),
                    random.Flag()};
                const SSource& set = sources[source];
                encoder->SetThreeSourceSource(source, set.registerNumber, set.element, EUType::DF);
                encoder->SetThreeSourceSwizzle(source, set.swizzle);
                encoder->SetThreeSourceNegate(source, set.negate);
                encoder->SetThreeSourceAbsolute(source, set.absolute);
                encoder->SetThreeSourceReplicate(source, set.replicate);
            }

            decoder->Attach(encoder->GetNativeInstruction());
            EXPECT_TRUE(decoder->IsThreeSourceMode());
            EXPECT_EQ(decoder->GetFlagRegister(), flag);
            // Only generation 6 can name the message file in this layout; on the later ones the
            // same call ends up as General.
            EXPECT_EQ(
                decoder->GetDestinationRegisterFile(), isVorn6 ? file : EURegisterFile::General);
            EXPECT_EQ(decoder->GetThreeSourceDestinationRegister(), destination);
            EXPECT_EQ(decoder->GetThreeSourceDestinationSubRegister(), element);
            EXPECT_EQ(decoder->GetThreeSourceWriteMask(), mask);
            // Generation 6 has no type fields here and reads as 0. The later ones have codes of
            // two bits, 1 for D and 3 for DF.
            EXPECT_EQ(decoder->GetDestinationType(), isVorn6 ? 0u : 1u);
            EXPECT_EQ(decoder->GetSourceType(0), isVorn6 ? 0u : 3u);
            for (uint32_t source = 0; source < 3; ++source) {
                const SSource& set = sources[source];
                EXPECT_EQ(decoder->GetSourceRegisterFile(source), EURegisterFile::General);
                EXPECT_EQ(decoder->GetThreeSourceSourceRegister(source), set.registerNumber);
                EXPECT_EQ(decoder->GetThreeSourceSourceSubRegister(source), set.element);
                EXPECT_EQ(decoder->GetThreeSourceSwizzle(source).Pack(), set.swizzle.Pack());
                EXPECT_EQ(decoder->GetThreeSourceNegate(source), set.negate);
                EXPECT_EQ(decoder->GetThreeSourceAbsolute(source), set.absolute);
                EXPECT_EQ(decoder->GetThreeSourceReplicate(source), set.replicate);
            }
        }
    }
}

TEST(InstructionDecoder, AnswersForSourcesThatTheLayoutLacks) {
    CCreated<CVorn6EUInstructionDecoder> decoder(kGeneration6);
    SEUInstruction instruction = {{uint32_t(EUOpcode::Add), 0, 0x04000000, 0}};
    decoder->Attach(instruction);
    // A two-source instruction has no source 2, and the getters answer with General and F instead
    // of reading other bits.
    EXPECT_EQ(decoder->GetSourceRegisterFile(2), EURegisterFile::General);
    EXPECT_EQ(decoder->GetSourceType(2), uint32_t(EUType::F));
    // Generation 6 never writes this bit; where it is set it shows.
    EXPECT_EQ(decoder->GetFlagRegister(), 2u);

    instruction.Set(EUField::kOpcode, EUOpcode::Mad);
    // The opcode was changed in the caller's instruction after Attach, and the decoder has to see
    // that. It therefore works on that instruction, which must outlive its use, and this call
    // makes it follow the new layout.
    decoder->UpdateThreeSourceMode();
    // Three-source instructions keep the flag in word 1, which is zero here; the bit in word 2 no
    // longer counts as a flag.
    EXPECT_EQ(decoder->GetFlagRegister(), 0u);
    // Sources are numbered 0 to 2, so index 3 has no field and reads as false.
    EXPECT_FALSE(decoder->GetThreeSourceNegate(3));
}

} // namespace
} // namespace Dovr3D
