// Messages to the URB from generation 7 on.
#include "dovr3d/compiler/lir/urb/urb_access.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"
#include "dovr3d/compiler/lir/urb/urb_message_header.h"
#include "dovr3d/compiler/passes/registers/channel_placement.h"

namespace Dovr3D {
namespace {

using enum EVorn7ParallelOpcode;

constexpr uint32_t kUrbFunction = 6;

// Runs each test for the platforms in kLaterPlatforms, with vectors for one object (width 4) or
// for two (width 8). The difference shapes nearly everything below: for two objects a vector
// register fills a message register, for one object two of them share it.
class UrbTest : public VectorTest {
protected:
    template <class Instruction, class Options>
    CHolder<Instruction> Make(EVorn7ParallelOpcode opcode, const Options& options) {
        Instruction* instruction;
        EXPECT_EQ(
            Instruction::Create(pool, PlatformOf(generation), opcode, width, options, instruction),
            kSuccess);
        // Gives the operands register numbers, which the tests then use to look values up in the
        // emission or replace to force a certain placement.
        NumberVectorRegisters(*instruction);
        return CHolder<Instruction>(instruction);
    }
    CHolder<CVorn7CPURBAccessInstruction> MakeAccess(
        EVorn7ParallelOpcode opcode, const SUrbAccessOptions& options = {}) {
        return Make<CVorn7CPURBAccessInstruction>(opcode, options);
    }
    // Counts the moves together with the send, so a result of 1 means that nothing had to be
    // copied.
    size_t CountInstructions(CVectorEmission& emission, CVorn4LIRInstruction& instruction) {
        std::vector<SEUInstruction> code;
        EXPECT_EQ(emission.Emit(std::array{&instruction}, code), kSuccess);
        return code.size();
    }

    const bool isForTwo = width == 8;
    // The number of vector registers that hold the 8 elements of a header: one of 8 elements or
    // two of 4.
    const uint32_t whole = isForTwo ? 1 : 2;
};

INSTANTIATE_TEST_SUITE_P(Generations, UrbTest, kLaterPlatforms);

// Each by its descriptor for one object and for two.
TEST_P(UrbTest, AsksForWhatTheOpcodeSays) {
    struct {
        EVorn7ParallelOpcode opcode;
        SUrbAccessOptions options;
        uint32_t descriptor;       // for one object
        uint32_t descriptorForTwo; // for two
        // An opcode that answers has one more destination than the payload, which is there in each
        // case.
        uint32_t answers = 0;      // registers
    } const kCases[] = {
        {URB_WRITE_HWORD, {.valueCount = 1}, 0x4080000, 0x4084000},
        {URB_WRITE_HWORD, {.valueCount = 3, .globalOffset = 5}, 0x6080028, 0x8084028},
        {URB_WRITE_HWORD, {.valueCount = 14, .hasObjectOffsets = true}, 0x10090000, 0x1E094000},
        {URB_WRITE_HWORD, {.valueCount = 2, .isForOneObject = true}, 0x4080000, 0x6080000},
        {URB_WRITE_HWORD, {.endsThread = true}, 0x82080000, 0x82084000},
        {URB_WRITE_OWORD, {.globalOffset = 1, .isForOneObject = true}, 0x4080009, 0x4084009},
        {URB_READ_OWORD, {.globalOffset = 2}, 0x2180013, 0x2184013, 1},
        {URB_READ_OWORD, {.hasObjectOffsets = true, .releasesEntry = true}, 0x2198003, 0x219C003,
            1},
        {URB_READ_OWORD, {.endsThread = true}, 0x82080003, 0x82084003},
        {URB_ATOMIC_INC, {}, 0x2180005, 0x2180005, 1},
        {URB_ATOMIC_MOV, {}, 0x2080004, 0x2080004},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(
            testing::Message() << GetOpcodeName(test.opcode) << " of " << test.options.valueCount);
        CVectorEmission emission(generation, width);
        const auto access = MakeAccess(test.opcode, test.options);
        EXPECT_EQ(access->IsEndOfThread(), test.options.endsThread);
        // A read counts as having side effects when it releases its entry. One that ends the
        // thread without releasing it does not.
        EXPECT_EQ(
            access->HasSideEffects(), test.opcode != URB_READ_OWORD || test.options.releasesEntry);
        const bool isAtomic = test.opcode == URB_ATOMIC_INC || test.opcode == URB_ATOMIC_MOV;
        if (isAtomic) {
            // The swizzle 0x55 selects y four times, so the 0x3F8 put into element 1 is the value
            // used. It reaches the message by way of the descriptor and not the payload, which is
            // why it is added to the expected descriptor below.
            access->Source(1).swizzle = 0x55;
            emission.Set(access->SourceRegisters(1)[0], 1, 0x3F8);
        }
        const auto messages = SendVectors(emission, *access, 30);
        ASSERT_EQ(messages.size(), 1u);
        EXPECT_EQ(messages[0].function, kUrbFunction);
        EXPECT_EQ(messages[0].descriptor,
            (isForTwo ? test.descriptorForTwo : test.descriptor) | (isAtomic ? 0x3F8 : 0));
        EXPECT_EQ(access->GetDestinationCount(), 1 + test.answers);
        if (test.answers) {
            // The answer is numbered upwards from the 30 passed to SendVectors, so element 2 holds
            // 32.
            EXPECT_EQ(emission.Get(kFirstVectorResult, 2), 32u);
        }
        // Where a register has one vector, the header says that it is in the first half.
        const bool saysHalf =
            !isForTwo && (test.opcode == URB_READ_OWORD || test.opcode == URB_WRITE_OWORD);
        for (uint32_t element = 0; element < 8; ++element) {
            // Element 5 of the header is element 5 of the one register for two objects, but
            // element 1 of the second register for one.
            const uint32_t reg = access->SourceRegisters(0)[isForTwo ? 0 : element / 4];
            const uint32_t value = emission.Get(reg, isForTwo ? element : element % 4);
            // Bit 16 of element 5 must be clear in the message, whatever the source had there. The
            // other elements arrive unchanged.
            EXPECT_EQ(
                messages[0].Get(0, element), saysHalf && element == 5 ? value & 0xFFFEFFFF : value);
        }
        // Source 0 is the header, so the values start at source 1. An atomic's source 1 is not
        // part of the payload and is left out.
        for (uint32_t i = 1; i < access->GetSourceCount() && !isAtomic; ++i) {
            for (uint32_t channel = 0; channel < width; ++channel) {
                // The values follow each other without gaps. Channel 1 of source 2 has place 5 at
                // width 4, which is element 5 of message register 1, and place 9 at width 8, which
                // is element 1 of message register 2.
                const uint32_t place = (i - 1) * width + channel;
                EXPECT_EQ(messages[0].Get(1 + place / 8, place % 8),
                    emission.Get(access->SourceRegisters(i)[0], channel));
            }
        }
    }
}

TEST_P(UrbTest, CopiesNothingThatStandsInPlace) {
    CVectorEmission emission(generation, width);
    const auto write = MakeAccess(URB_WRITE_HWORD, {.valueCount = 3});
    const auto payload = write->DestinationRegisters(0);
    // Two objects need the header and three values. For one object there are two header vectors
    // and three values, rounded up to six so that whole registers are sent.
    EXPECT_EQ(payload.size(), isForTwo ? 4u : 6u);
    // Makes the sources the very registers that the payload occupies, as a register allocator
    // could do, so that the send alone remains.
    for (uint32_t i = 0; i < whole; ++i)
        write->SourceRegisters(0)[i] = payload[i];
    for (uint32_t i = 0; i < 3; ++i)
        write->SourceRegisters(1 + i)[0] = payload[whole + i];
    EXPECT_EQ(CountInstructions(emission, *write), 1u);
    // One of them comes from elsewhere.
    write->SourceRegisters(2)[0] = kFirstVectorSource;
    // The one value that moved away costs one move. The others must still be left alone.
    EXPECT_EQ(CountInstructions(emission, *write), 2u);
    const SSentVectors message = SendVectors(emission, *write).at(0);
    // The second value sits in message register 2 for two objects, and in the upper half of
    // register 1 for one object.
    EXPECT_EQ(message.Get(isForTwo ? 2 : 1, isForTwo ? 1 : 5), emission.Get(kFirstVectorSource, 1));

    // Only the values belong to channels.
    const uint32_t placement = write->GetWrittenSlotPartition(0);
    EXPECT_EQ(GetChannelPlacement(placement, 0), EChannelPlacement::Any);
    // For two objects the slot after the header holds a vector for each of them and is tied to a
    // quarter. For one object it is as free as the header.
    EXPECT_EQ(GetChannelPlacement(placement, whole),
        isForTwo ? EChannelPlacement::Quarter : EChannelPlacement::Any);

    // A header that is changed on the way keeps its register.
    const auto read = MakeAccess(URB_READ_OWORD);
    // Puts the header source into the payload. For two objects the send is all that remains, but
    // for one object the bit in element 5 still has to be cleared, which leaves two instructions
    // before the send.
    read->CopyWrittenToSource(*read, 1, 0);
    EXPECT_EQ(CountInstructions(emission, *read), isForTwo ? 1u : 3u);
}

TEST_P(UrbTest, RefusesWhatNoMessageCanDo) {
    const auto create = [&](uint32_t forGeneration, EVorn7ParallelOpcode opcode,
                            const SUrbAccessOptions& options) {
        CVorn7CPURBAccessInstruction* access;
        const uint32_t result = CVorn7CPURBAccessInstruction::Create(
            pool, PlatformOf(forGeneration), opcode, width, options, access);
        // The pointer starts out uninitialized, so Create has to set it to null itself when it
        // refuses.
        EXPECT_EQ(access, nullptr);
        return result;
    };
    EXPECT_EQ(create(generation, URB_READ_HWORD, {}), kInvalidRequest);
    // One value too many: 14 fit for two objects, and 28 for one object, where two vectors share a
    // register.
    EXPECT_EQ(create(generation, URB_WRITE_HWORD, {.valueCount = 14 * whole + 1}), kInvalidRequest);
    EXPECT_EQ(create(generation, URB_ATOMIC_INC, {.endsThread = true}), kInvalidRequest);
    // A generation without these messages is reported as a lack of memory and not as an invalid
    // request.
    EXPECT_EQ(create(kGeneration6, URB_READ_OWORD, {}), kOutOfMemory);
}

// ---- Headers

TEST_P(UrbTest, ChangesOneFieldOfTheHeader) {
    struct {
        SUrbHeaderField field;
        // The bits of the element outside the field. A field of 24 bits from bit 8 keeps 0xFF, one
        // of 5 bits from bit 27 keeps 0x7FFFFFF.
        uint32_t kept;
        // The value moved to its first bit: 0xFF << 8 is 0xFF00, and 31 << 27 is 0xF8000000.
        uint32_t written;
        // A partial field needs one instruction to clear it and one to set it, hence 3 with the
        // copy. A value of zero needs no setting and one of all ones needs no clearing, so both
        // make do with 2, as does a whole element.
        size_t instructions; // with the copy
    } const kCases[] = {
        {{.element = 2, .value = 0x50005}, 0, 0x50005, 2},
        {{.element = 5, .firstBit = 8, .bitCount = 24, .value = 0xFF}, 0xFF, 0xFF00, 3},
        {{.element = 0, .firstBit = 27, .bitCount = 5, .value = 0}, 0x7FFFFFF, 0, 2},
        {{.element = 1, .firstBit = 27, .bitCount = 5, .value = 31}, 0x7FFFFFF, 0xF8000000, 2},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.field.element);
        CVectorEmission emission(generation, width);
        const auto header =
            Make<CVorn7CPURBMessageHeaderInstruction>(URB_MESSAGE_HEADER_SET_IMM_VALUE, test.field);
        EXPECT_EQ(CountInstructions(emission, *header), test.instructions);
        ASSERT_TRUE(emission.Run(std::array{header.get()}));
        for (uint32_t i = 0; i < 8; ++i) {
            const uint32_t part = isForTwo ? 0 : i / 4, element = isForTwo ? i : i % 4;
            const uint32_t before = emission.Get(kFirstVectorSource + part, element);
            // Apart from the addressed element, the header must come through the copy bit for bit.
            EXPECT_EQ(emission.Get(kFirstVectorResult + part, element),
                i == test.field.element ? (before & test.kept) | test.written : before);
        }
        header->CopyWrittenToSource(*header, 0, 0);
        // With source and result in the same register the copy goes away and the change itself
        // stays.
        EXPECT_EQ(CountInstructions(emission, *header), test.instructions - 1);
    }
}

TEST_P(UrbTest, WritesComputedValuesIntoTheHeader) {
    const SUrbHeaderField kFields[] = {{.element = 3}, {.element = 2, .bitCount = 16},
        {.element = 2, .firstBit = 16, .bitCount = 16}};
    for (SUrbHeaderField field : kFields) {
        for (const bool isOfSecondObject : {false, true}) {
            // The result may take the register of the value.
            for (const bool isValueOverwritten : {false, true}) {
                // A message for one object has no second vector to take a value from.
                if (isOfSecondObject && !isForTwo)
                    continue;
                field.isOfSecondObject = isOfSecondObject;
                CVectorEmission emission(generation, width);
                const auto header = Make<CVorn7CPURBMessageHeaderInstruction>(
                    URB_MESSAGE_HEADER_SET_DYN_VALUE, field);
                // The copy of the header goes to this same register, so the value has to be read
                // before it is overwritten.
                if (isValueOverwritten)
                    header->SourceRegisters(1)[0] = kFirstVectorResult;
                header->Source(1).swizzle = 0xFF; // w
                // The swizzle picks w, which is element 3 for the first object and element 7 for
                // the second. It is fetched before the run, since the run may replace the
                // register.
                const uint32_t value =
                    emission.Get(header->SourceRegisters(1)[0], isOfSecondObject ? 7 : 3);
                const uint32_t before = emission.Get(kFirstVectorSource, field.element);
                ASSERT_TRUE(emission.Run(std::array{header.get()}));
                // A whole element is treated apart because 0xFFFF covers just 16 bits. The upper
                // field gives 0xFFFF << 16, or 0xFFFF0000.
                const uint32_t mask = field.bitCount == 32 ? ~0u : 0xFFFFu << field.firstBit;
                // The low 16 bits of the value fill the field. The object decides where the value
                // comes from, not which header element receives it.
                EXPECT_EQ(emission.Get(kFirstVectorResult, field.element),
                    (before & ~mask) | (value << field.firstBit & mask));
                EXPECT_EQ(emission.Get(kFirstVectorResult, 1), emission.Get(kFirstVectorSource, 1));
            }
        }
    }
}

TEST_P(UrbTest, RefusesFieldsThatAHeaderLacks) {
    const auto create = [&](EVorn7ParallelOpcode opcode, const SUrbHeaderField& field) {
        CVorn7CPURBMessageHeaderInstruction* header;
        const uint32_t result = CVorn7CPURBMessageHeaderInstruction::Create(
            pool, PlatformOf(generation), opcode, width, field, header);
        EXPECT_EQ(header, nullptr);
        return result;
    };
    constexpr auto kConstant = URB_MESSAGE_HEADER_SET_IMM_VALUE;
    constexpr auto kComputed = URB_MESSAGE_HEADER_SET_DYN_VALUE;
    EXPECT_EQ(create(kConstant, {.element = 8}), kInvalidRequest);
    // The field would be 32 bits wide from bit 1 and so run past the end of the element.
    EXPECT_EQ(create(kConstant, {.firstBit = 1}), kInvalidRequest);
    EXPECT_EQ(create(kConstant, {.bitCount = 0}), kInvalidRequest);
    // A computed value fills a whole element or one of its 16-bit halves. Other widths, and 16
    // bits that straddle the halves, are refused, though a constant may have them.
    EXPECT_EQ(create(kComputed, {.bitCount = 8}), kInvalidRequest);
    EXPECT_EQ(create(kComputed, {.firstBit = 8, .bitCount = 16}), kInvalidRequest);
    EXPECT_EQ(create(URB_READ_OWORD, {}), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
