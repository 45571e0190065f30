// Which handle of an input goes into a message's header.
#include "dovr3d/compiler/lir/hull/control_point_handle.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {
namespace {

using enum EVorn7ParallelOpcode;

// Source 0 is the old header, from which the components without a handle are kept.
constexpr uint32_t kHandles = 1, kInput = 2; // sources

class ControlPointHandleTest : public VectorTest {
protected:
    // The options fix how many registers of handles there are, so they have to be complete before
    // the registers are numbered.
    CHolder<CVorn7CPICPHandleInstruction> Make(
        EVorn7ParallelOpcode opcode, const SInputHandleOptions& options) {
        CVorn7CPICPHandleInstruction* instruction;
        EXPECT_EQ(CVorn7CPICPHandleInstruction::Create(pool, opcode, width, options, instruction),
            kSuccess);
        NumberVectorRegisters(*instruction);
        return CHolder<CVorn7CPICPHandleInstruction>(instruction);
    }
    // The handles follow each other, or each four of them stand beside those of the second object.
    uint32_t GetHandle(const CVectorEmission& emission, const CVorn4LIRInstruction& instruction,
        const SInputHandleOptions& options, uint32_t input, uint32_t object) const {
        // With handles for each object, input 5 of object 1 is element 8 + 4 + 1 = 13, which is
        // channel 5 of the second register when the width is 8. Otherwise both objects share one
        // list and the element is the input itself.
        const uint32_t element =
            options.hasOneForEachObject ? input / 4 * 8 + object * 4 + input % 4 : input;
        return emission.Get(
            instruction.SourceRegisters(kHandles)[element / width], element % width);
    }
};

INSTANTIATE_TEST_SUITE_P(Generations, ControlPointHandleTest, kLaterPlatforms);

TEST_P(ControlPointHandleTest, PutsTheHandleIntoTheHeader) {
    for (const bool hasOneForEachObject : {false, true}) {
        // Four channels have no second object whose handles could stand beside the first's.
        if (hasOneForEachObject && width == 4)
            continue;
        // With four channels, input 13 lies in the last of the four registers, and adding 2
        // reaches 15, the last handle there is.
        for (const uint32_t input : {0u, 3u, 5u, 13u}) {
            const SInputHandleOptions options = {
                .registerCount = 4, .input = input, .hasOneForEachObject = hasOneForEachObject};
            for (const uint32_t added : {0u, 2u}) {
                SCOPED_TRACE(testing::Message() << input << " + " << added);
                CVectorEmission emission(generation, width);
                const auto handle = Make(added ? SET_ICP_HANDLE_DYN : SET_ICP_HANDLE, options);
                if (added) {
                    // All components read y, so each object finds its index in channel 4 * object
                    // + 1.
                    handle->Source(kInput).swizzle = 0x55;
                    // The objects get different indices, 2 and 1, so using the first object's
                    // index for both would be noticed.
                    for (uint32_t object = 0; object < emission.GetVertexCount(); ++object) {
                        emission.Set(
                            handle->SourceRegisters(kInput)[0], 4 * object + 1, added - object);
                    }
                }
                ASSERT_TRUE(emission.Run(std::array{handle.get()}));
                for (uint32_t i = 0; i < 4; ++i) {
                    // Component i of the header belongs to object i. At width 8, input 5 with 2
                    // added puts the handle of input 7 into x and that of input 6 into y, while z
                    // and w keep the old header. For i = 3 the subtraction wraps, but the value
                    // isn't used.
                    const uint32_t own = added ? added - i : 0;
                    const uint32_t expected =
                        i < emission.GetVertexCount()
                            ? GetHandle(emission, *handle, options, input + own, i)
                            : emission.Get(kFirstVectorSource, i);
                    EXPECT_EQ(emission.Get(kFirstVectorResult, i), expected) << i;
                }
            }
        }
    }
}

TEST_P(ControlPointHandleTest, IsTheSameOnlyForTheSameInput) {
    const auto getKey = [&](uint32_t input) {
        // Zeroed first, since the keys are compared as raw bytes and a field left unset must not
        // differ between calls.
        SVorn7CPICPHandleValueNumberingHashKey key = {};
        EXPECT_EQ(Make(SET_ICP_HANDLE, {.input = input})->GetValueNumberingHashKey(key), kSuccess);
        // Parentheses matter here: in braces the two pointers would become the elements of the
        // vector instead of its range.
        return std::vector(
            reinterpret_cast<const uint8_t*>(&key), reinterpret_cast<const uint8_t*>(&key + 1));
    };
    EXPECT_EQ(getKey(1), getKey(1));
    EXPECT_NE(getKey(1), getKey(2));
}

TEST_P(ControlPointHandleTest, RefusesInputsWithoutAHandle) {
    const auto create = [&](EVorn7ParallelOpcode opcode, const SInputHandleOptions& options) {
        CVorn7CPICPHandleInstruction* instruction;
        const uint32_t result =
            CVorn7CPICPHandleInstruction::Create(pool, opcode, width, options, instruction);
        EXPECT_EQ(instruction, nullptr);
        return result;
    };
    // Two registers hold the inputs 0 to 2 * width − 1, so this is the first one beyond them.
    EXPECT_EQ(create(SET_ICP_HANDLE, {.registerCount = 2, .input = 2 * width}), kInvalidRequest);
    // Multiplied by four bytes this wraps to 0 in 32 bits, so a range check on such an offset
    // would mistake it for input 0.
    EXPECT_EQ(create(SET_ICP_HANDLE, {.input = 0x40000000}), kInvalidRequest);
    // An opcode of the same enumeration, but none of the two that fetch a handle.
    EXPECT_EQ(create(GET_INDEXED_REG, {}), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
