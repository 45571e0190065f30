/*
 * Checks where the payloads of messages are placed and which values are computed straight into
 * them. A wrapper class parses a kernel, analyses it and runs the pass in its constructor. Tests
 * then read the result from the state that the pass left on the instructions, or from the printed
 * kernel, where a gap marks a value that no longer has a register. Instructions are visited in
 * block order, while the pass allots registers from the end, so expected lists often run
 * downwards.
 */
#include "dovr3d/compiler/passes/messages/payload_placement.h"

#include <gmock/gmock.h>

#include "containers/release.h"
#include "dovr3d/compiler/backend/codegen/eu_register_allocator.h"
#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/lir/urb/vertex_urb_write.h"
#include "dovr3d/compiler/passes/motion/analysed_kernel.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kMessageRegisters = 24;

// Puts something behind the text.
using CAddition = uint32_t (*)(CVorn4LIRBasicBlock& block);

// Holds a kernel after placement. The checks in its constructor use EXPECT, so a failed step is
// reported while the test goes on.
class CPlacedKernel {
public:
    explicit CPlacedKernel(std::string_view text, uint32_t width = 8, bool maySpill = false)
        : CPlacedKernel(text, {.generation = kGeneration6, .simdWidth = width}, maySpill) {}
    CPlacedKernel(std::string_view text, const lir_text::SSetup& setup, bool maySpill = false,
        CAddition add = nullptr)
        : kernel_(text, setup) {
        // Comes before SSA form is built, so that an added instruction has its registers treated
        // like those of the text.
        EXPECT_EQ(add ? add(kernel_.GetBlock(0)) : kSuccess, kSuccess);
        kernel_.EnterSSAForm();
        EXPECT_EQ(Analyse(kernel_), kSuccess);
        CVorn4EURegisterAllocator* registers;
        EXPECT_EQ(CVorn4EURegisterAllocator::Create(kMessageRegisters, registers), kSuccess);
        EXPECT_EQ(PlaceMessagePayloads(kernel_.GetGraph(),
                      {.registerCount = kernel_.GetRegisterCount(),
                          .simdWidth = setup.simdWidth,
                          .messageRegisterCount = kMessageRegisters,
                          .leavesRoomForSpills = maySpill},
                      *registers),
            kSuccess);
        SafeRelease(registers);
    }

    // The first register of each message.
    std::vector<uint32_t> GetMessages() const {
        std::vector<uint32_t> messages;
        ForEach([&](const CVorn4LIRInstruction& instruction) {
            // Only instructions that send something have a payload length, so the others are
            // skipped.
            if (instruction.passState.payloadLength)
                messages.push_back(instruction.passState.payloadRegisters[0]);
        });
        return messages;
    }
    // The message registers that the others write.
    std::vector<uint32_t> GetWrittenPayload() const {
        std::vector<uint32_t> written;
        ForEach([&](const CVorn4LIRInstruction& instruction) {
            const SPassState& state = instruction.passState;
            // writesPayload counts the registers that the instruction fills, and with 0 nothing is
            // added. A value for sixteen channels adds two.
            written.insert(written.end(), state.payloadRegisters,
                state.payloadRegisters + state.writesPayload);
        });
        return written;
    }
    std::string Print() const { return kernel_.Print(); }

private:
    template <class Visit>
    void ForEach(Visit visit) const {
        for (const CVorn4LIRBasicBlock* block : kernel_.GetGraph().GetBlocks()) {
            for (const CVorn4LIRInstruction* instruction : block->GetInstructions())
                visit(*instruction);
        }
    }

    lir_text::CKernel kernel_;
};

TEST(PayloadPlacement, HasValuesComputedInTheirMessage) {
    // The message takes registers 1 and 2, one for each value of eight channels. Both sums write
    // there directly, which leaves gaps in the print.
    const CPlacedKernel kernel(R"(
        r20 = FADD r1, r2
        r21 = FADD r1, r3
        r22 = SAMPLE r20, r21
        USEREG r22-r25)");
    EXPECT_THAT(kernel.GetMessages(), ElementsAre(1));
    EXPECT_THAT(kernel.GetWrittenPayload(), ElementsAre(1, 2));
    EXPECT_EQ(kernel.Print(), R"(_ = FADD r1, r2
_ = FADD r1, r3
r22-r25 = SAMPLE _, _
USEREG r22-r25
)");
}

TEST(PayloadPlacement, LeavesValuesInTheRegistersInWhichTheyAreNeeded) {
    struct SCase {
        const char* what;
        const char* code;
        std::vector<uint32_t> written;
    };
    // The first case is the plain one: a sum with one reader, filling two registers for sixteen
    // channels. The others differ from it in one respect that keeps the value in an ordinary
    // register, hence the empty lists.
    const SCase kCases[] = {
        {"sixteen channels", "r20 = FADD r2, r4 \n r22 = SAMPLE r20, r6", {1, 2}},
        {"read before", "r20 = FADD r2, r4 \n USEREG r20 \n r22 = SAMPLE r20, r6", {}},
        {"read afterwards", "r20 = FADD r2, r4 \n r22 = SAMPLE r20, r6 \n USEREG r20", {}},
        {"read elsewhere",
            "r20 = FADD r2, r4 \n r22 = SAMPLE r20, r6 \n if f4 \n USEREG r20 \n endif", {}},
        {"sent twice", "r20 = FADD r2, r4 \n r22 = SAMPLE r20, r20", {}},
        {"sent by two", "r20 = FADD r2, r4 \n r22 = SAMPLE r20, r6 \n r30 = SAMPLE r20, r6", {}},
        {"negated on the way", "r20 = FADD r2, r4 \n r22 = SAMPLE -r20, r6", {}},
        {"one element", "r20 = FADD r2, r4 \n r22 = SAMPLE r20[3], r6", {}},
        {"a copy", "r20 = COPYREG r2 \n r22 = SAMPLE r20, r6", {}},
        {"a function", "r20 = FSIN r2 \n r22 = SAMPLE r20, r6", {}},
        {"in some channels", "(f5) r20 = FADD r2, r4 | r6 \n r22 = SAMPLE r20, r6", {}},
        {"more results than can be named", "r20, r22 = UMUL r2, r4 \n r24 = SAMPLE r20, r22", {}},
        {"an answer", "r20 = SAMPLE r2, r4 \n r30 = SAMPLE r20, r4", {}},
    };
    for (const SCase& test : kCases) {
        SCOPED_TRACE(test.what);
        const CPlacedKernel kernel(test.code, 16);
        EXPECT_EQ(kernel.GetWrittenPayload(), test.written);
    }
}

TEST(PayloadPlacement, GoesRoundTheRegisters) {
    std::string text;
    // Each message takes four registers, two for either source. From the end they begin at 1, 5,
    // 9, 13 and 17; a sixth at 21 would need 24, one past the last, so it begins at 1 again. With
    // room left for spills the round starts at 4 and still reaches 20.
    for (uint32_t i = 0; i < 8; ++i)
        text += "r" + std::to_string(20 + 8 * i) + " = SAMPLE r2, r4\n";
    // From the end, in fours.
    EXPECT_THAT(CPlacedKernel(text, 16).GetMessages(), ElementsAre(9, 5, 1, 17, 13, 9, 5, 1));
    EXPECT_THAT(
        CPlacedKernel(text, 16, true).GetMessages(), ElementsAre(12, 8, 4, 20, 16, 12, 8, 4));
}

// The value waits in its message while others are sent.
TEST(PayloadPlacement, KeepsWhatWaitsApartFromOtherMessages) {
    // The last message gets 1 to 4, and r200 waits in 1 and 2 from the beginning of the block. The
    // messages in between go to 5, 9, 13 and 17. The next round cannot use 1 and 2, so it begins
    // at 3, and 7, 11 and 15 follow.
    std::string text = "r200 = FADD r2, r4\n";
    for (uint32_t i = 0; i < 8; ++i)
        text += "r" + std::to_string(20 + 8 * i) + " = SAMPLE r2, r4\n";
    const CPlacedKernel kernel(text + "r100 = SAMPLE r200, r4", 16);
    EXPECT_THAT(kernel.GetWrittenPayload(), ElementsAre(1, 2));
    EXPECT_THAT(kernel.GetMessages(), ElementsAre(15, 11, 7, 3, 17, 13, 9, 5, 1));
}

// Twelve messages fill all places. The one before them takes the places of others, whose values
// then stay where they are.
TEST(PayloadPlacement, BreaksAllPromisesWhenThePlacesRunOut) {
    // The values are computed before the first message is sent, so they wait together. Placing
    // starts at the end, and after twelve messages the second takes 1 and the first takes 3. These
    // two values alone are still written in place, which in the order of the text gives 3 and 1.
    std::string values, messages;
    for (uint32_t i = 0; i < 14; ++i) {
        const std::string value = "r" + std::to_string(200 + i);
        values += value + " = FADD r2, r4\n";
        messages += "r" + std::to_string(20 + 4 * i) + " = SAMPLE " + value + ", r4\n";
    }
    EXPECT_THAT(CPlacedKernel(values + messages).GetWrittenPayload(), ElementsAre(3, 1));
}

TEST(PayloadPlacement, SaturatesColoursWhereTheyAreComputed) {
    struct SCase {
        const char* code;
        const char* expected;
    };
    // When the message saturates its colours, the FADD that writes into it has to do so itself. An
    // IADD cannot stand in for that and keeps its register, unless its value is the depth, which
    // is not saturated.
    const SCase kCases[] = {
        {"r20 = FADD r1, r2 \n WRITERT_SIMD8_LO r1, r20, r2, r3",
            "_ = FADD r1, r2 \n WRITERT_SIMD8_LO r1, _, r2, r3"},
        {"r20 = FADD r1, r2 \n WRITERT_SIMD8_LO_sat r1, r20, r2, r3",
            "_ = FADD_sat r1, r2 \n WRITERT_SIMD8_LO_sat r1, _, r2, r3"},
        {"r20 = IADD r1, r2 \n WRITERT_SIMD8_LO_sat r1, r20, r2, r3",
            "r20 = IADD r1, r2 \n WRITERT_SIMD8_LO_sat r1, r20, r2, r3"},
        // The depth is none.
        {"r20 = IADD r1, r2 \n WRITERT_SIMD8_LO_SD_sat r1, r4, r2, r3, r20",
            "_ = IADD r1, r2 \n WRITERT_SIMD8_LO_SD_sat r1, r4, r2, r3, _"},
        // Chooses its samples.
        {"r20 = FADD r1, r2 \n WRITERT_SIMD8_LO_OM r4, r1, r20, r2, r3",
            "r20 = FADD r1, r2 \n WRITERT_SIMD8_LO_OM r4, r1, r20, r2, r3"},
    };
    // The expected text has to be parsed for the same generation as the placed kernel for the two
    // prints to match.
    const lir_text::SSetup setup = {.generation = kGeneration6};
    for (const SCase& test : kCases)
        EXPECT_EQ(
            CPlacedKernel(test.code).Print(), lir_text::CKernel(test.expected, setup).Print());
}

// The values of vertex shaders are vectors, and a message begins with its header.
TEST(PayloadPlacement, HasVerticesWrittenInPlace) {
    const CPlacedKernel kernel(R"(
        r20 = FADD r1, r2
        r21.xy = FADD r1, r3 | r2.zw
        r22 = FMUL r1, r3)",
        {.generation = kGeneration6, .isChannelParallel = true}, false,
        [](CVorn4LIRBasicBlock& block) {
            CVorn4VSWriteURBInstruction* write;
            // The instruction is made by hand and added behind the text. A failure is handed back
            // to the constructor, which reports it.
            const uint32_t result = CVorn4VSWriteURBInstruction::Create(
                block.GetPool(), PlatformOf(kGeneration6), 3, 0, true, write);
            if (!Succeeded(result))
                return result;
            // The three values come first and r0 last among the sources, though the header comes
            // first in the message.
            std::ranges::copy(std::array{20u, 21u, 22u, 0u}, write->ReadRegisters().begin());
            return block.AppendInstruction(write);
        });
    EXPECT_THAT(kernel.GetMessages(), ElementsAre(1));
    // Register 1 holds the header, so the values belong in 2, 3 and 4. The second is missing
    // because r21 takes only xy from its sum and zw from r2, so it is not written in place.
    EXPECT_THAT(kernel.GetWrittenPayload(), ElementsAre(2, 4));
}

} // namespace
} // namespace Dovr3D
