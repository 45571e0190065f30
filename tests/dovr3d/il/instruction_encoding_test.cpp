/*
 * Checks the byte form of instructions in both directions. Check comes first, as it works out the
 * size that GetEncodedSize gives and Encode fills; an instruction that came from Decode is ready
 * to be encoded without it. One test fixes the layout word by word, another sends a whole text
 * through both directions and compares the printed result. The rest give the decoder input that is
 * cut short, altered or random, which it must refuse or accept without leaving its memory.
 */
#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "dovr3d/il/shader_instruction.h"
#include "services/result.h"
#include "support/il_text/parser.h"
#include "support/il_text/printer.h"

namespace {

using namespace Dovr3D;
using il_text::ParseInstruction;
using il_text::Print;

// In memory of exactly the size that the check announced.
std::vector<uint8_t> Encode(CShaderInstruction& instruction) {
    EXPECT_EQ(instruction.Check(), kSuccess) << Print(instruction);
    std::vector<uint8_t> encoded(instruction.GetEncodedSize());
    EXPECT_EQ(instruction.Encode(encoded.data()), kSuccess) << Print(instruction);
    return encoded;
}

std::vector<uint8_t> Encode(const char* text) {
    CShaderInstruction instruction = ParseInstruction(text);
    return Encode(instruction);
}

// Copies the words in the byte order of the machine. The bytes expected for `loop` have the lowest
// one first, so the tests suppose a little-endian machine.
std::vector<uint8_t> ToBytes(const std::vector<uint32_t>& words) {
    std::vector<uint8_t> bytes(words.size() * sizeof(uint32_t));
    std::memcpy(bytes.data(), words.data(), bytes.size());
    return bytes;
}

TEST(InstructionEncoding, LaysFieldsEndToEnd) {
    // After the opcode each operand is a number and a token, followed by what it needs in
    // addition. For an immediate the number is the count of values, which come next: 1, 0x3909,
    // 0x3F800000 for 1.0. In a destination token the write mask starts at bit 6, so xyzw gives
    // 0x3C0 and x alone 0x40. In a source token the swizzle stands there: 0xE4 shifted by six is
    // 0x3900.
    const struct {
        const char* text;
        std::vector<uint32_t> words;
    } cases[] = {
        {"mov r0.xyzw, 1.0", {0x1, 0x0, 0x3C1, 0x1, 0x3909, 0x3F800000}},
        {"mov r0.x, (1, 2, 3, 4)", {0x1, 0x0, 0x41, 0x4, 0x3909, 1, 2, 3, 4}},
        {"end", {0x14A}},
        // The index register and its offset stand before the destination's own offset.
        {"mov r1[r2[3].y + 4], r0", {0x1, 0x1, 0x1BC1, 0x2, 0x41541, 3, 4, 0x0, 0x3901}},
        // The second index comes first.
        {"mov r0, cb0[r1.x + 5]{r2.y + 6}",
            {0x1, 0x0, 0x3C1, 0x0, 0x1E3906, 0x2, 0x1541, 6, 0x1, 0x1, 5}},
        {"(!p1.x) mov r0, r1", {0x8001, 0x0, 0x3C1, 0x1, 0x4008, 0x1, 0x3901}},
        // Texel offsets follow the address, the dimension the last source.
        {"sample(2d) r0, v0+(1, 0, -1), t0, s0",
            {0x2000E4, 0x0, 0x3C1, 0x0, 0x13902, 1, 0, UINT32_MAX, 0x0, 0x3905, 0x0, 0x3904, 4}},
        {"callnz_nz l7, r0", {0x20D1, 0x0, 0x3901, 7}},
        {"emit_stream m2", {0x10A, 2}},
        {"append r0, u1, 3:0x9, 6:r1",
            {0x149, 2, 0x0, 0x3C1, 0x1, 0x3D3, 3, 0x1, 0x3909, 9, 6, 0x1, 0x3901}},
    };
    for (const auto& [text, words] : cases)
        EXPECT_EQ(Encode(text), ToBytes(words)) << text;

    // The flag takes a single byte after the opcode, so the encoded size is 5 and need not be a
    // multiple of four.
    EXPECT_EQ(Encode("loop"), (std::vector<uint8_t>{0xC9, 0, 0, 0, 0}));
    EXPECT_EQ(Encode("loop_flag"), (std::vector<uint8_t>{0xC9, 0, 0, 0, 1}));
}

// One after another, so that most begin at odd addresses.
TEST(InstructionEncoding, DecodesWhatItEncoded) {
    // Normalized first, because the decoded instructions are compared in the form that the printer
    // gives them.
    const std::string text = il_text::Normalize(R"(
        loop
        mov_sat_pp r1[r2[3].y + 4].xw, -|cb0[r1.x + 5]{r2.y + 6}.wzyx|
        rep_flag r5.x, 0, 10, 1
        (!p0.x) mad r0.xy, v0{2}, c3, (1.0, 2.0, 3.0, 4.0)
        sample_c_l_p(cubearray) r0, v1+(1, 0, -8), t0[r1.x], s0, r2, r3
        append r0, u0, 1:1, 2:2, 3:3, 4:4, 5:5, 6:6, 7:7, 8:(1, 2, 3, 4), 9:-9
        sync_sub5
        fcall l3, r0, 2
        unpack8 r0, r1, r2, r3, r4
        end)");
    std::vector<uint8_t> encoded;
    for (CShaderInstruction& instruction : il_text::ParseProgram(text).instructions)
        std::ranges::copy(Encode(instruction), std::back_inserter(encoded));

    std::string decoded;
    CShaderInstruction instruction;
    // Each step moves on by the size of the instruction just decoded, so a wrong size spoils
    // whatever follows. The same object is decoded into each time, which would also show anything
    // left over from a longer instruction.
    for (std::span<const uint8_t> rest = encoded; !rest.empty();
         rest = rest.subspan(instruction.GetEncodedSize())) {
        ASSERT_EQ(instruction.Decode(rest), kSuccess) << decoded;
        decoded += Print(instruction) + "\n";
    }
    EXPECT_EQ(decoded, text);
}

TEST(InstructionEncoding, AnyNonZeroByteIsALoopFlag) {
    std::vector<uint8_t> encoded = Encode("loop");
    encoded.back() = 0x7F;
    CShaderInstruction instruction;
    ASSERT_EQ(instruction.Decode(encoded), kSuccess);
    EXPECT_TRUE(instruction.GetLoopFlag());
    // The flag is kept as true or false, so 0x7F comes back as 1 and the bytes need not be equal
    // after a round trip.
    EXPECT_EQ(Encode(instruction).back(), 1);
}

TEST(InstructionEncoding, RefusesWhatIsCutShort) {
    for (const char* text : {"loop", "mov r0, (1.0, 2.0, 3.0, 4.0)", "callnz_nz l7, r0",
             "sample(2d) r0, v0+(1, 0, -1), t0[r1.x], s0", "append r0, u0, 3:r0, 4:r0"}) {
        const std::vector<uint8_t> encoded = Encode(text);
        // Runs from no bytes at all to one byte too few. The full size is left out, as that would
        // be accepted.
        for (size_t size = 0; size < encoded.size(); ++size) {
            // Its own block, so that a read past the end shows.
            const std::vector<uint8_t> part(encoded.begin(), encoded.begin() + size);
            CShaderInstruction instruction;
            EXPECT_EQ(instruction.Decode(part), kInvalidRequest) << text << " cut to " << size;
        }
    }
}

// Shaders come from the application, so the decoder must survive any bytes. Half of the cases are
// instructions with a few bytes changed, which get further than noise does.
TEST(InstructionEncoding, RandomBytesAreAcceptedOrRefused) {
    // The seed is fixed and appears in the messages with the case number, so a failure can be
    // repeated.
    constexpr uint32_t kSeed = 6145;
    constexpr uint32_t kCaseCount = 1'000'000;
    std::vector<std::vector<uint8_t>> patterns;
    for (const char* text : {"mad r0, v0[r1.x + 2], -cb0[r2.x]{r3.y + 1}, (1.0, 2.0, 3.0, 4.0)",
             "sample_c_l_p(2d) r0, v0+(1, 0, -1), t0[r1.x], s0[r1.x], r2, r3", "rep r0, 0, 1, r1",
             "append r0, u0, 1:1, 2:2, 3:3, 4:4, 5:5, 6:r0, 7:r1, 8:r2, 9:r3",
             "(p0.x) unpack8 r0, r1, r2, r3, r4"})
        patterns.push_back(Encode(text));

    std::mt19937 random(kSeed);
    // Must be at least as long as the longest pattern and the 63 bytes of the longest random case,
    // since last() needs that many.
    std::vector<uint8_t> block(256);
    std::vector<uint8_t> encoded;
    CShaderInstruction instruction;
    uint32_t acceptedCount = 0;
    for (uint32_t i = 0; i < kCaseCount; ++i) {
        // Always at the end of the block: what is read or written behind the case shows.
        std::span<uint8_t> bytes;
        if (i % 2) {
            const std::vector<uint8_t>& pattern = patterns[random() % patterns.size()];
            bytes = std::span(block).last(pattern.size());
            std::ranges::copy(pattern, bytes.begin());
            // Flips one bit up to three times. With no change the case is a valid instruction, and
            // two flips of the same bit cancel out.
            for (uint32_t change = random() % 4; change > 0; --change)
                bytes[random() % bytes.size()] ^= 1 << random() % 8;
        } else {
            bytes = std::span(block).last(random() % 64);
            for (uint8_t& byte : bytes)
                byte = static_cast<uint8_t>(random());
        }
        // The object is reused for all cases, including those after a refusal, so a half-decoded
        // instruction must not disturb the next one.
        const uint32_t result = instruction.Decode(bytes);
        if (!Succeeded(result)) {
            ASSERT_EQ(result, kInvalidRequest) << "seed " << kSeed << ", case " << i;
            continue;
        }
        ++acceptedCount;
        // The case may be longer than the instruction it starts with, but the decoder must not
        // claim more bytes than it was given.
        ASSERT_LE(instruction.GetEncodedSize(), bytes.size()) << "seed " << kSeed << ", case " << i;
        encoded.resize(instruction.GetEncodedSize());
        // Asks for memory without spare room, so that a write past the announced size would leave
        // the vector's memory and can be noticed.
        encoded.shrink_to_fit();
        ASSERT_EQ(instruction.Encode(encoded.data()), kSuccess)
            << "seed " << kSeed << ", case " << i;
    }
    // Both outcomes must be there, or the cases test nothing.
    EXPECT_GT(acceptedCount, kCaseCount / 100);
    // Together with the line above, this wants more than 10,000 and fewer than 500,000 accepted
    // cases.
    EXPECT_LT(acceptedCount, kCaseCount / 2);
}

} // namespace
