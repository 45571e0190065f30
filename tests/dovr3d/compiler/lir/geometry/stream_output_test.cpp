// What geometry shaders of generation 6 stream out to buffers.
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"
#include "dovr3d/compiler/lir/geometry/stream_output_index_write.h"
#include "dovr3d/compiler/lir/geometry/stream_output_write.h"

namespace Dovr3D {
namespace {

using enum EUrbWriteOpcode;

constexpr uint32_t kRenderCache = 5;

// The generation and a width of four are fixed here, so there is one object and no parameter.
// Instructions come from the pool, which has to outlive the holders; tests keep those as locals,
// so they are released before the fixture goes.
class StreamOutputTest : public testing::Test {
protected:
    CHolder<CVorn4GSSvbWriteInstruction> MakeWrite(
        EUrbWriteOpcode opcode, uint32_t declarations, uint32_t control) {
        CVorn4GSSvbWriteInstruction* write;
        // EXPECT and not ASSERT, because a fatal assertion of GoogleTest can only stand in a
        // function that returns void.
        EXPECT_EQ(CVorn4GSSvbWriteInstruction::Create(
                      pool, PlatformOf(kGeneration6), opcode, declarations, control, write),
            kSuccess);
        NumberVectorRegisters(*write);
        return CHolder<CVorn4GSSvbWriteInstruction>(write);
    }
    CHolder<CVorn4GSIndexWriteInstruction> MakeIndexWrite(
        const SStreamOutputIndexOptions& options) {
        CVorn4GSIndexWriteInstruction* write;
        EXPECT_EQ(
            CVorn4GSIndexWriteInstruction::Create(pool, PlatformOf(kGeneration6), options, write),
            kSuccess);
        NumberVectorRegisters(*write);
        return CHolder<CVorn4GSIndexWriteInstruction>(write);
    }

    CLIRPool pool;
    CVectorEmission emission{kGeneration6, 4, {}, CEmission::EStage::Vorn6Geometry};
};

// Sources come in pairs, the data of declaration i at 2 * i and its header at 2 * i + 1. A message
// carries the header in its first four components and the data in the next four.
TEST_F(StreamOutputTest, SendsAMessageForEachDeclaration) {
    for (const bool hasCommit : {false, true}) {
        // Also where the message registers end before the declarations.
        for (const uint32_t firstRegister : {1u, 22u}) {
            const auto write =
                MakeWrite(hasCommit ? STREAMED_VERTEX_BUFFER_WRITE_WITH_BTP_AND_WRITE_COMMIT
                                    : STREAMED_VERTEX_BUFFER_WRITE_WITH_BTP,
                    3, 5);
            write->passState.payloadRegisters[0] = 2 * firstRegister;
            write->Source(1).swizzle = 0b11'11'10'01; // from y on
            const auto messages = SendVectors(emission, *write, 60);
            ASSERT_EQ(messages.size(), 3u);
            for (uint32_t i = 0; i < 3; ++i) {
                // Only the last message asks for an answer, which then stands for the whole write.
                const bool isAnswered = hasCommit && i == 2;
                EXPECT_EQ(messages[i].function, kRenderCache);
                // The control value 5 goes into the first message alone, shifted by 8, and the
                // lowest bits select the declaration. With a commit the three descriptors are
                // 0x209A500, 0x209A000 and 0x21BA000 before the declaration is put in.
                EXPECT_EQ(messages[i].descriptor,
                    0x209A000u | (isAnswered ? 0x120000 : 0) | (i ? 0 : 5 << 8) |
                        (CEmission::kFirstStreamOutputDeclaration + i));
                for (uint32_t component = 0; component < 4; ++component) {
                    // The swizzle was changed for the first header only, so its components come
                    // from channels 1, 2, 3 and 3; the other headers are read in order.
                    const uint32_t from = i ? component : std::min(component + 1, 3u);
                    EXPECT_EQ(messages[i].Get(0, component),
                        emission.Get(write->SourceRegisters(2 * i + 1)[0], from));
                    EXPECT_EQ(messages[i].Get(0, 4 + component),
                        emission.Get(write->SourceRegisters(2 * i)[0], component));
                }
            }
            if (hasCommit) {
                // The answer counts up from the last argument of SendVectors, so channel 1 holds
                // 60 + 1.
                EXPECT_EQ(emission.Get(kFirstVectorResult, 1), 61u);
            }
        }
    }
    // Without declarations one message is still sent, with a fixed value of 27 set bits in
    // component 5.
    const auto nothing = MakeWrite(STREAMED_VERTEX_BUFFER_WRITE_WITH_BTP, 0, 0);
    const auto messages = SendVectors(emission, *nothing);
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_EQ(messages[0].Get(0, 5), 0x7FFFFFFu);
}

TEST_F(StreamOutputTest, WritesHowFarItHasCome) {
    // Descriptors leave out the first buffer's slot, which is added in the comparison. The second
    // case exceeds the first by 0x120001: 0x120000 for the answer, as in the vertex writes, and 1
    // for the buffer.
    struct {
        SStreamOutputIndexOptions options;
        uint32_t descriptor;
    } const kCases[] = {
        {{.count = 1}, 0x6096200},
        {{.count = 1, .buffer = 1, .hasPlaceInPayload = true, .hasAnswer = true}, 0x61B6201},
        {{.count = 4, .hasPlaceInPayload = true}, 0x4090000},
        {{.count = 8, .hasPlaceInPayload = true, .endsThread = true}, 0x84090200},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(testing::Message() << test.options.count << " " << test.options.buffer);
        const auto write = MakeIndexWrite(test.options);
        // A single value is taken from channel 1 to show that the subregister is respected; larger
        // writes start at channel 0.
        write->Source(1).subRegister = test.options.count == 1;
        constexpr uint32_t kBefore = 3;
        // Only the low part is the place. The bits above it are filled so that the comparison
        // fails if they are taken along.
        emission.Set(kFirstVectorSource + 1, 1, 0xABCDEF00 | kBefore);
        const SSentVectors message = SendVectors(emission, *write, 80).at(0);
        EXPECT_EQ(message.function, kRenderCache);
        EXPECT_EQ(message.endsThread, test.options.endsThread);
        EXPECT_EQ(message.descriptor, test.descriptor + CEmission::kFirstStreamOutputBuffer);
        EXPECT_EQ(message.Get(0, 1), emission.Get(kFirstVectorSource, 1));
        // The place counts whole writes and is scaled by their size: 3 becomes 12 for four values
        // and 24 for eight. Without a place in the payload it is 0.
        const uint32_t place = test.options.hasPlaceInPayload ? kBefore * test.options.count : 0;
        const uint32_t values = write->SourceRegisters(1)[0];
        // A single value has a register of its own for the place, with the value in the one after.
        // Larger writes keep the place in the low 16 bits of the header's component 2 and the
        // values in register 1.
        if (test.options.count == 1) {
            EXPECT_EQ(message.Get(1, 0), place);
            EXPECT_EQ(message.Get(2, 0), emission.Get(values, 1));
        } else {
            EXPECT_EQ(message.Get(0, 2) & 0xFFFF, place);
            EXPECT_EQ(message.Get(1, 3), emission.Get(values, 3));
        }
        if (test.options.hasAnswer) {
            EXPECT_EQ(emission.Get(kFirstVectorResult, 0), 80u);
        }
    }
}

TEST_F(StreamOutputTest, RefusesWhatNoMessageCanDo) {
    CVorn4GSSvbWriteInstruction* write;
    EXPECT_EQ(
        CVorn4GSSvbWriteInstruction::Create(pool, PlatformOf(kGeneration6), URB_WRITE, 1, 0, write),
        kInvalidRequest);
    // The wrong generation is reported as kOutOfMemory, unlike the wrong opcode above, and the
    // output is null as well.
    EXPECT_EQ(CVorn4GSSvbWriteInstruction::Create(pool, PlatformOf(kGeneration7),
                  STREAMED_VERTEX_BUFFER_WRITE_WITH_BTP, 1, 0, write),
        kOutOfMemory);
    EXPECT_EQ(write, nullptr);
    CVorn4GSIndexWriteInstruction* index;
    // The sizes used above are 1, 4 and 8; 16 has no message.
    EXPECT_EQ(
        CVorn4GSIndexWriteInstruction::Create(pool, PlatformOf(kGeneration6), {.count = 16}, index),
        kInvalidRequest);
    EXPECT_EQ(index, nullptr);
}

} // namespace
} // namespace Dovr3D
