// Interpolation at other places than the centres of pixels.
#include "dovr3d/compiler/lir/pixel/attribute_evaluation.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_serial/message_fixture.h"

namespace Dovr3D {
namespace {

using enum EPixelOpcode;

constexpr uint32_t kPixelInterpolator = 11;

// Runs each test once for every generation given below, and the instructions are created for that
// generation.
class AttributeEvaluationTest : public testing::TestWithParam<uint32_t> {
protected:
    const uint32_t generation = GetParam();

    // Registers are numbered before the instruction is handed out, so that a test can emit it at
    // once.
    CHolder<CVorn7PSEvalInstruction> Make(
        EPixelOpcode opcode, uint32_t width, const SEvaluationOptions& options = {}) {
        CVorn7PSEvalInstruction* instruction;
        EXPECT_EQ(CVorn7PSEvalInstruction::Create(
                      pool, PlatformOf(generation), opcode, width, options, instruction),
            kSuccess);
        NumberMessageRegisters(*instruction);
        return CHolder<CVorn7PSEvalInstruction>(instruction);
    }

    CLIRPool pool;
};

INSTANTIATE_TEST_SUITE_P(
    Generations, AttributeEvaluationTest, testing::Values(kGeneration7, kGeneration7_5));

// The send handler plays the interpolator: it checks the request, then answers with numbers that
// must arrive in the destination registers.
TEST_P(AttributeEvaluationTest, AsksForThePlace) {
    const struct {
        EPixelOpcode opcode;
        uint32_t width;
        SEvaluationOptions options;
        uint32_t descriptor;
    } kCases[] = {
        {EVAL_CENTROID, 8, {}, 0x02202000},
        {EVAL_CENTROID, 16, {}, 0x02412000},
        {EVAL_SAMPLEINDEX, 8, {.sampleIndex = 3}, 0x02201030},
        {EVAL_MESSAGE_OFFSET, 16, {.channelGroup = 1, .offsetX = 4, .offsetY = -4}, 0x024108C4},
        {EVAL_SLOT_OFFSET, 8, {}, 0x04203000},
        {EVAL_SLOT_OFFSET, 16, {}, 0x08413000},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(testing::Message() << GetOpcodeName(test.opcode) << ", width " << test.width);
        const auto instruction = Make(test.opcode, test.width, test.options);
        // One register holds eight channels, so a component has one register at width 8 and two at
        // width 16. Two components come back, hence 2 * registers below.
        const uint32_t registers = test.width / 8;
        CEmission emission(generation, test.width);
        emission.machine.SetSendHandler([&](const eu::SMessage& message) {
            EXPECT_EQ(message.function, kPixelInterpolator);
            EXPECT_EQ(message.descriptor, test.descriptor);
            // Only EVAL_SLOT_OFFSET is checked for a payload, the offsets of the channels. At
            // width 16, message register 3 must come from source 3 / 2 = 1, register 3 % 2 = 1.
            for (uint32_t i = 0; test.opcode == EVAL_SLOT_OFFSET && i < 2 * registers; ++i) {
                const uint32_t source = instruction->SourceRegisters(i / registers)[i % registers];
                EXPECT_EQ(message.Get<uint32_t>(i, 6), CEmission::GetInitial(source, 6)) << i;
            }
            for (uint32_t i = 0; i < 2 * registers; ++i)
                message.Respond(i, 5, 1000 + i);
        });
        ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
        // One element of each register is enough, as every register is answered with a different
        // number, from 1000 on.
        for (uint32_t i = 0; i < 2 * registers; ++i)
            EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kAnswer + i), 5), 1000 + i);
    }
}

// Each of the two sources has two registers at width 16, so payload element 3 is register 1 of
// read slot 1.
TEST_P(AttributeEvaluationTest, CopiesNoOffsetsThatStandInPlace) {
    const auto instruction = Make(EVAL_SLOT_OFFSET, 16);
    const auto element = instruction->LocatePayloadElement(1, 3);
    EXPECT_TRUE(element.isFound);
    EXPECT_EQ(element.readSlot, 1u);
    EXPECT_EQ(element.index, 1u);
    const auto payload = instruction->DestinationRegisters(1);
    // Gives source 0 the registers where the payload expects it. Its copy then falls away, and
    // what remains is the copy of source 1 and the message.
    std::copy(payload.begin(), payload.begin() + 2, instruction->SourceRegisters(0).begin());
    CEmission emission(generation, 16);
    std::vector<SEUInstruction> code;
    ASSERT_EQ(emission.Emit(CMessageInstructions{instruction.get()}, code), kSuccess);
    EXPECT_EQ(code.size(), 2u);
}

// A generation without this instruction gives kOutOfMemory, while an unsuitable opcode or width on
// a supported one gives kInvalidRequest.
TEST(AttributeEvaluationCreation, RefusesWhatDoesNotExist) {
    CLIRPool pool;
    const struct {
        uint32_t generation;
        EPixelOpcode opcode;
        uint32_t width;
        uint32_t result;
    } kCases[] = {{kGeneration6, EVAL_CENTROID, 8, kOutOfMemory},
        {kGeneration7, SIMD_VORN8_SAMPLEINDEX, 8, kInvalidRequest},
        {kGeneration7, EVAL_CENTROID, 32, kInvalidRequest}};
    for (const auto& test : kCases) {
        CVorn7PSEvalInstruction* instruction;
        EXPECT_EQ(CVorn7PSEvalInstruction::Create(
                      pool, PlatformOf(test.generation), test.opcode, test.width, {}, instruction),
            test.result);
        // The pointer starts uninitialised, so a refusal has to clear it.
        EXPECT_EQ(instruction, nullptr);
    }
}

} // namespace
} // namespace Dovr3D
