// What only compute shaders compute, and how their threads end.
#include "dovr3d/compiler/lir/compute/compute_alu.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_serial/message_fixture.h"
#include "dovr3d/compiler/lir/compute/compute_alu_vorn7.h"
#include "dovr3d/compiler/lir/compute/compute_control.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {
namespace {

using enum EComputeOpcode;
using testing::Each;
using EStage = CEmission::EStage;

constexpr uint32_t kWidths[] = {8, 16};
// Of a group of threads.
constexpr uint32_t kSizeX = 8, kSizeY = 5, kGroup = 70'000;

// Sources lie two registers apart, because sixteen 32-bit values fill two registers. This has to
// agree with the numbers that NumberRegisters hands out.
constexpr eu::SRegister GetSource(uint32_t source) {
    return eu::R(kFirstSource + 2 * source);
}

class ComputeAluTest : public testing::Test {
protected:
    // The holder gives the instruction back when the test's scope ends, which is before the
    // fixture destroys the pool.
    template <class Instruction = CVorn6ComputeShaderALUInstruction>
    CHolder<Instruction> Make(EComputeOpcode opcode, uint32_t width) {
        Instruction* instruction;
        EXPECT_EQ(Instruction::Create(pool, opcode, width, instruction), kSuccess)
            << GetOpcodeName(opcode);
        NumberRegisters(*instruction);
        return CHolder<Instruction>(instruction);
    }
    // A word for each thread: its place along one axis.
    static void SetPlaces(CEmission& emission, uint32_t source, uint32_t axis) {
        // Sixteen words fit one register, so all are filled whatever the width.
        for (uint32_t i = 0; i < 16; ++i)
            emission.machine.SetElement(GetSource(source), i, uint16_t(GetPlace(i, axis)));
    }
    static uint32_t GetPlace(uint32_t thread, uint32_t axis) {
        // Thread 6 is at 2 on axis 0, at 1 on axis 1 and at 106 on axis 2. The large values on the
        // last axis make mixed-up operands visible.
        return axis == 0 ? thread % 4 : axis == 1 ? thread / 4 : 100 + thread;
    }

    CLIRPool pool;
};

TEST_F(ComputeAluTest, NumbersThreads) {
    for (const uint32_t width : kWidths) {
        for (const EComputeOpcode opcode : {THREAD_ID_I, THREAD_ID, THREAD_ID_IN_GROUP,
                 THREAD_ID_IN_GROUP_FLATTENED_I, THREAD_ID_IN_GROUP_FLATTENED}) {
            SCOPED_TRACE(testing::Message() << GetOpcodeName(opcode) << ", width " << width);
            CEmission emission(kGeneration6, width, {}, EStage::Compute);
            const auto instruction = Make(opcode, width);
            // Relies on the order of the enumeration: both flattened opcodes come last among those
            // tested here.
            const bool isFlattened = opcode >= THREAD_ID_IN_GROUP_FLATTENED_I;
            if (isFlattened) {
                for (uint32_t axis = 0; axis < 3; ++axis)
                    SetPlaces(emission, axis, axis);
                emission.machine.Fill(GetSource(3), kSizeX, width);
                emission.machine.Fill(GetSource(4), kSizeY, width);
                // Sizes are supplied both as registers and as immediates, so one setup serves the
                // opcode with immediates and the one without.
                instruction->SetImmediate(0, kSizeX);
                instruction->SetImmediate(1, kSizeY);
            } else if (opcode == THREAD_ID_IN_GROUP) {
                SetPlaces(emission, 0, 2);
            } else {
                // The group number needs more than 16 bits. A product made from its low word would
                // be 4464 * 8 = 35712 instead of 560000.
                emission.machine.Fill(GetSource(0), kGroup, width);
                emission.machine.Fill(GetSource(1), kSizeX, width);
                // Has to come after the fill above: THREAD_ID_I takes its size as an immediate and
                // its places from source 1, so the places replace the size there. THREAD_ID reads
                // both and finds its places in source 2.
                SetPlaces(emission, opcode == THREAD_ID ? 2 : 1, 2);
                instruction->SetImmediate(0, kSizeX);
            }
            std::vector<uint32_t> expected;
            for (uint32_t i = 0; i < width; ++i) {
                // For thread 6 the flattened number is (106 * 5 + 1) * 8 + 2 = 4250, and the
                // number across groups is 70000 * 8 + 106 = 560106.
                expected.push_back(
                    isFlattened
                        ? (GetPlace(i, 2) * kSizeY + GetPlace(i, 1)) * kSizeX + GetPlace(i, 0)
                    : opcode == THREAD_ID_IN_GROUP ? GetPlace(i, 2)
                                                   : kGroup * kSizeX + GetPlace(i, 2));
            }
            ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
            EXPECT_EQ(emission.machine.Get<uint32_t>(eu::R(kFirstResult), width), expected);

            // The halves of a message need not be neighbours.
            instruction->passState.writesPayload = width / 8;
            instruction->passState.payloadRegisters[0] = 5;
            instruction->passState.payloadRegisters[1] = 9;
            ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
            for (uint32_t i = 0; i < width; ++i) {
                EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::M(i < 8 ? 5 : 9), i % 8),
                    expected[i]);
            }
        }
    }
}

TEST_F(ComputeAluTest, ChangesOneElementOfAHeader) {
    constexpr uint32_t kOld = 50;
    const struct {
        EComputeOpcode opcode;
        uint32_t element;
        uint32_t expected;
    } kCases[] = {
        {COMPUTE_TGSM_START_OFFSET, 7, 3 * 0x2000},
        {COMPUTE_SCRATCH_THREAD_ID, 6, 0x0300'7C00 >> 10},
        {ZERO_GLOBAL_OFFSET, 2, 0},
    };
    for (const auto& test : kCases) {
        // The old header is either in the result register already or in r50, from where the
        // untouched elements must be copied.
        for (const bool isCopied : {false, true}) {
            CEmission emission(kGeneration6, 8, {}, EStage::Compute);
            const auto instruction = Make(test.opcode, 1);
            // The instruction writes one element of a register, so it needs the old contents as a
            // further source to keep the other seven.
            instruction->AddPartialWriteSources();
            ASSERT_EQ(instruction->GetAddedSourceCount(), 1u);
            const uint32_t added = instruction->GetSourceCount() - 1;
            const uint32_t old = isCopied ? kOld : kFirstResult;
            instruction->SourceRegisters(added)[0] = old;
            emission.machine.SetElement(eu::R(old), 7, 0x1234'2000);
            // The added source comes last. If its index is 0, the opcode has no source of its own,
            // as with ZERO_GLOBAL_OFFSET.
            if (added) {
                emission.machine.SetElement(GetSource(0), 3, 0x0300'7C00);
                instruction->SetScalarSource(0, kFirstSource, 3);
            }
            // Read before the run, because without a copy the old register is also the one that
            // gets written.
            const auto before = emission.machine.Get<uint32_t>(eu::R(old));
            ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
            for (uint32_t i = 0; i < 8; ++i) {
                EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kFirstResult), i),
                    i == test.element ? test.expected : before[i])
                    << GetOpcodeName(test.opcode) << ", element " << i;
            }
        }
    }
}

TEST_F(ComputeAluTest, FindsTheThreadsScratchMemory) {
    for (const uint32_t size : {0, 2048}) {
        CTestAdapter adapter;
        CVorn5_75ComputeShaderCodeGeneratorContext* context;
        ASSERT_EQ(CVorn5_75ComputeShaderCodeGeneratorContext::Create(
                      {.adapter = adapter.GetFlags(),
                          .descriptor = PlatformOf(kGeneration6),
                          .caps = MakeTestCaps(),
                          .bindings = {}},
                      context),
            kSuccess);
        // Must be set before the code is emitted, since the size decides what is emitted.
        context->SetScratchSpacePerThread(size);
        CTestKernel kernel(context, EKernelKind::Pixel8, 8);
        const auto instruction = Make(COMPUTE_SURFACE_SCRATCH_BASE, 1);
        instruction->SetScalarSource(0, 20, 6);
        // The second source is where the result goes: element 6 of r21 is written although it is
        // passed as a source. That is why the instruction must report side effects; otherwise it
        // would look as if its work were unused.
        instruction->SetScalarSource(1, 21, 6);
        EXPECT_TRUE(instruction->HasSideEffects());
        ASSERT_EQ(instruction->EmitCode(*kernel), kSuccess);
        // Without scratch memory there is no base to compute, and no code may come out.
        if (!size) {
            EXPECT_TRUE(kernel.GetCode().empty());
            continue;
        }
        eu::CMachine machine(kGeneration6, 8);
        machine.SetElement(eu::R(20), 6, 100'000);
        machine.SetElement(eu::R(21), 5, 1);
        ASSERT_TRUE(machine.RunFragment(kernel.GetCode()));
        // The base is counted in units of 16 bytes: 100000 * 2048 / 16 = 12800000. Element 5
        // beside it must keep its 1.
        EXPECT_EQ(machine.GetElement<uint32_t>(eu::R(21), 6), 100'000 * size / 16);
        EXPECT_EQ(machine.GetElement<uint32_t>(eu::R(21), 5), 1u);
    }
}

// One channel after the other gives its value, until all values had their turn.
TEST_F(ComputeAluTest, TakesEachValueOfTheActiveChannelsOnce) {
    constexpr uint32_t kElementRegister = 30, kElement = 0, kOldFlag = 0, kNewFlag = 1;
    const struct {
        uint32_t width;
        bool isUpperHalf;
    } kParts[] = {{8, false}, {8, true}, {16, false}};
    for (const uint32_t generation : {kGeneration6, kGeneration7, kGeneration7_5}) {
        for (const auto& part : kParts) {
            const uint32_t shift = part.isUpperHalf ? 8 : 0;
            CEmission emission(generation, 16, {}, EStage::Compute);
            const auto find = Make(GET_ACTIVE_CHANNEL, 1);
            const auto read = Make(INDEX_WITH_ACTIVE_CHANNEL, part.width);
            // Three instructions make one round: find picks a channel, read fetches that channel's
            // value, and update clears the channels that hold the same value.
            const auto update = Make(UPDATE_ACTIVE_CHANNEL_MASK, part.width);
            update->AddPartialWriteSources();
            ASSERT_EQ(update->GetFixedSourceCount(), 1u);
            find->DestinationRegisters(0)[0] = kElementRegister;
            // The value replaces the channel number in the same register, so read must use the
            // number before overwriting it, and update then compares with the value.
            read->DestinationRegisters(0)[0] = kElementRegister;
            read->SetScalarSource(1, kElementRegister, kElement);
            update->SetScalarSource(1, kElementRegister, kElement);
            // The two flags are the 16-bit halves of kFlag0. Find and update both read the old
            // mask, and update writes the new one beside it.
            find->FixedSourceRegister(0) = kOldFlag;
            update->FixedSourceRegister(0) = kOldFlag;
            update->FixedDestinationRegister(0) = kNewFlag;
            for (CVorn4LIRInstruction* one :
                {(CVorn4LIRInstruction*)find.get(), (CVorn4LIRInstruction*)update.get()}) {
                // The upper half uses bits 8 to 15 of the mask. Read is left out, as its operands
                // are counted from the start of the part.
                one->SetQuarter(part.isUpperHalf);
            }
            for (uint32_t i = 0; i < part.width; ++i)
                emission.machine.SetElement(GetSource(0), i, 500 + i % 3);

            // In the narrow mask the channels 0, 1, 3, 5 and 6 are on. Channel 6 gives 500 and
            // takes 0 and 3 with it, then 5 gives 502, and last 1 gives 501.
            uint32_t mask = (part.width == 8 ? 0b0110'1011 : 0b1010'0000'0110'1011) << shift;
            emission.machine.SetElement(eu::kFlag0, kOldFlag, uint16_t(mask));
            uint32_t rounds = 0;
            for (; mask; ++rounds) {
                // Ends the loop if update fails to clear anything, which would otherwise go on
                // forever.
                ASSERT_LT(rounds, 3u);
                // The highest active channel is the one to be picked, counted within the part.
                const uint32_t highest = std::bit_width(mask >> shift) - 1;
                uint32_t rest = mask;
                for (uint32_t i = 0; i < part.width; ++i) {
                    // Channels of equal value share the same remainder. Clearing bits that are off
                    // already does no harm.
                    if (i % 3 == highest % 3)
                        rest &= ~(1u << (i + shift));
                }
                const CMessageInstructions instructions = {find.get(), read.get(), update.get()};
                std::vector<SEUInstruction> code;
                ASSERT_EQ(emission.Emit(instructions, code), kSuccess);
                ASSERT_TRUE(emission.machine.RunFragment(code));
                EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kElementRegister), kElement),
                    500 + highest % 3);
                mask = emission.machine.GetElement<uint16_t>(eu::kFlag0, kNewFlag);
                EXPECT_EQ(mask, rest);
                // The new mask becomes the old one for the next round.
                emission.machine.SetElement(eu::kFlag0, kOldFlag, uint16_t(mask));
            }
            EXPECT_EQ(rounds, 3u);
        }
    }
}

TEST_F(ComputeAluTest, NumbersThreadsFromGeneration7On) {
    constexpr uint32_t kOffset = 1000;
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        for (const uint32_t width : kWidths) {
            for (const EComputeOpcode opcode :
                {THREAD_ID_I_VORN7, OFFSET_THREAD_ID_I, OFFSET_THREAD_ID}) {
                CEmission emission(generation, width, {}, EStage::Compute);
                const auto instruction = Make<CVorn7ComputeShaderALUInstruction>(opcode, width);
                // On the way the result holds what no channel owns.
                EXPECT_EQ(instruction->GetWrittenSlotPartition(0), kWholePlacement);
                // OFFSET_THREAD_ID reads the size from source 1, which pushes its places to source
                // 2. The other two have the size as an immediate.
                const uint32_t places = opcode == OFFSET_THREAD_ID ? 2 : 1;
                // The group number is a single element for all threads, here element 5, so reading
                // element 0 by mistake would show.
                emission.machine.SetElement(GetSource(0), 5, kGroup);
                instruction->SetScalarSource(0, kFirstSource, 5);
                emission.machine.SetElement(GetSource(1), 0, kSizeX);
                instruction->SetImmediate(0, kSizeX);
                std::vector<uint32_t> expected;
                for (uint32_t i = 0; i < width; ++i) {
                    // This opcode takes its places as 32-bit values, the two with an offset as
                    // 16-bit words. Writing the places also replaces the size stored above where
                    // both use source 1.
                    if (opcode == THREAD_ID_I_VORN7)
                        emission.machine.SetElement(GetSource(places), i, GetPlace(i, 2));
                    expected.push_back(kGroup * kSizeX + GetPlace(i, 2) +
                                       (opcode == THREAD_ID_I_VORN7 ? 0 : kOffset));
                }
                if (opcode != THREAD_ID_I_VORN7) {
                    SetPlaces(emission, places, 2);
                    // The offset follows the places and is added for all channels alike: thread 6
                    // gets 560000 + 106 + 1000 = 561106.
                    emission.machine.SetElement(GetSource(places + 1), 0, kOffset);
                }
                ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
                EXPECT_EQ(emission.machine.Get<uint32_t>(eu::R(kFirstResult), width), expected)
                    << GetOpcodeName(opcode);
            }
        }
    }
}

TEST_F(ComputeAluTest, IsNumberedByItsImmediates) {
    using Key = SVorn6ComputeShaderALUValueNumberingHashKey;
    const auto first = Make(THREAD_ID_IN_GROUP_FLATTENED_I, 8);
    const auto second = Make(THREAD_ID_IN_GROUP_FLATTENED_I, 8);
    // Opcode, width and registers are the same, so the immediate alone tells the two apart. If the
    // key left it out, value numbering could take threads numbered with different group sizes for
    // the same value.
    first->SetImmediate(1, 4);
    EXPECT_FALSE(HaveEqualKeys<Key>(*first, *second));
    second->SetImmediate(1, 4);
    EXPECT_TRUE(HaveEqualKeys<Key>(*first, *second));
}

TEST_F(ComputeAluTest, EachClassHasItsOwnOpcodes) {
    CVorn6ComputeShaderALUInstruction* vorn6;
    CVorn7ComputeShaderALUInstruction* vorn7;
    CVorn6ComputeShaderControlInstruction* control;
    // Refused requests create nothing, so there is nothing to release in this test.
    for (const EComputeOpcode opcode : {END_OF_THREAD, POINTER_BLOCKREAD, OFFSET_THREAD_ID})
        EXPECT_EQ(
            CVorn6ComputeShaderALUInstruction::Create(pool, opcode, 8, vorn6), kInvalidRequest);
    for (const EComputeOpcode opcode : {THREAD_ID_I, END_OF_THREAD})
        EXPECT_EQ(
            CVorn7ComputeShaderALUInstruction::Create(pool, opcode, 8, vorn7), kInvalidRequest);
    EXPECT_EQ(CVorn6ComputeShaderControlInstruction::Create(pool, THREAD_ID, 8, control),
        kInvalidRequest);
    // The opcode is right here, and it is the width of 32 that gets refused.
    EXPECT_EQ(
        CVorn6ComputeShaderALUInstruction::Create(pool, THREAD_ID, 32, vorn6), kInvalidRequest);
}

TEST_F(ComputeAluTest, BeginsAndEndsThreads) {
    using Control = CVorn6ComputeShaderControlInstruction;
    constexpr uint32_t kThreadSpawner = 7;
    CEmission emission(kGeneration6, 8, {}, EStage::Compute);
    // Both halves are filled so that the check at the end can tell that clearing reached them.
    emission.machine.Fill(eu::kFlag0, uint16_t(0xFFFF), 2);
    const auto clear = Make<Control>(CLEAR_FLAG_REGISTERS, 8);
    const auto push = Make<Control>(EXECUTION_MASK_PUSH, 8);
    const auto end = Make<Control>(END_OF_THREAD, 8);
    EXPECT_EQ(push->GetFixedSourceCount(), 1u);
    EXPECT_TRUE(end->IsEndOfThread());
    end->passState.payloadRegisters[0] = kMessageRegister;
    uint32_t messages = 0;
    emission.machine.SetSendHandler([&](const eu::SMessage& message) {
        ++messages;
        EXPECT_EQ(message.function, kThreadSpawner);
        // The message must carry the source register unchanged, which is compared with the values
        // that CEmission put there at the start.
        EXPECT_EQ(message.descriptor, 0x82000010);
        for (uint32_t i = 0; i < 8; ++i)
            EXPECT_EQ(message.Get<uint32_t>(0, i), CEmission::GetInitial(kFirstSource, i));
    });
    std::vector<SEUInstruction> code;
    ASSERT_EQ(
        emission.Emit(CMessageInstructions{clear.get(), push.get(), end.get()}, code), kSuccess);
    // Three instructions become four, so one of them needs a second machine instruction.
    EXPECT_EQ(code.size(), 4u);
    // This code ends its thread itself, so it runs as a whole program and not as a fragment.
    ASSERT_TRUE(emission.machine.Run(code));
    // The checks in the handler count for nothing unless it was called, and a thread may end just
    // once.
    EXPECT_EQ(messages, 1u);
    EXPECT_THAT(emission.machine.Get<uint16_t>(eu::kFlag0, 2), Each(0));
}

} // namespace
} // namespace Dovr3D
