/*
 * Builds lists of low-level instructions and checks both the list as a container and the code that
 * its instructions emit. The fixture owns one pool and one list, and the container tests fill that
 * list with labels, whose numbers make the order readable. Append takes over the caller's
 * reference whether it succeeds or fails, so nobody releases an instruction after handing it in.
 * The last test gives a whole chain of data movements to an emulated machine and compares the
 * registers at its end.
 */
#include "dovr3d/compiler/lir/instruction_list.h"

#include <gmock/gmock.h>

#include <numeric>

#include "containers/release.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/join_instruction.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/emission.h"
#include "dovr3d/compiler/lir/label_instruction.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::ElementsAre;

// The destructor body gives the list back before the members are destroyed, so the pool that the
// list was created from is still alive at that moment.
class InstructionList : public testing::Test {
protected:
    InstructionList() { EXPECT_EQ(CVorn4LIRInstructionList::Create(pool, list), kSuccess); }
    ~InstructionList() override { SafeRelease(list); }

    // A failed ASSERT leaves only this helper. The test that called it goes on with a shorter
    // list, and its own expectations then fail as well.
    void AppendLabels(std::initializer_list<uint32_t> numbers) {
        for (const uint32_t number : numbers) {
            CVorn4LabelInstruction* label;
            ASSERT_EQ(CVorn4LabelInstruction::Create(
                          list->GetPool(), PlatformOf(kGeneration7), number, label),
                kSuccess);
            ASSERT_EQ(list->Append(label), kSuccess);
        }
    }
    // Reads immediate 0 of each instruction, which for a label is its number, so it is meant for
    // lists that hold labels alone.
    std::vector<uint32_t> GetLabels() const {
        std::vector<uint32_t> labels;
        for (const CVorn4LIRInstruction* instruction : *list)
            labels.push_back(instruction->GetImmediate(0));
        return labels;
    }

    CLIRPool pool;
    CVorn4LIRInstructionList* list;
};

// Both ends of a range are positions and both belong to it: 2 to 3 takes two instructions out of
// the middle and puts them behind 4 and 5.
TEST_F(InstructionList, MovesARangeBehindTheRest) {
    AppendLabels({0, 1, 2, 3, 4, 5});
    EXPECT_EQ(list->MoveRangeToEnd(2, 3), kSuccess);
    EXPECT_THAT(GetLabels(), ElementsAre(0, 1, 4, 5, 2, 3));
    // Positions 4 and 5 are the end already, so the move succeeds and changes nothing.
    EXPECT_EQ(list->MoveRangeToEnd(4, 5), kSuccess);
    // A last position that is one before the first means no instructions, and that is allowed.
    EXPECT_EQ(list->MoveRangeToEnd(3, 2), kSuccess) << "an empty range";
    // Six instructions end at position 5, so 6 is refused. In the next call the ends are crossed
    // by more than one, which no longer counts as empty.
    EXPECT_EQ(list->MoveRangeToEnd(3, 6), kInvalidRequest);
    EXPECT_EQ(list->MoveRangeToEnd(5, 2), kInvalidRequest);
    EXPECT_THAT(GetLabels(), ElementsAre(0, 1, 4, 5, 2, 3));
    // The order seen by walking forward could be right while the end of the list is stale, so the
    // last instruction is asked for separately.
    EXPECT_EQ(list->GetLastInstruction()->GetImmediate(0), 3u);
}

// The lambda captures nothing and makes its own pool and list, so their allocations are among
// those that can fail. It has to accept success and failure at each step, because it can't tell
// which allocation is refused.
TEST_F(InstructionList, ReleasesAnInstructionThatItCannotTake) {
    WithEachAllocationFailing([] {
        CLIRPool pool;
        CVorn4LIRInstructionList* list;
        // A failed creation must also clear the pointer, which is not initialised here.
        if (!Succeeded(CVorn4LIRInstructionList::Create(pool, list))) {
            EXPECT_EQ(list, nullptr);
            return;
        }
        CVorn4LabelInstruction* label;
        const uint32_t created =
            CVorn4LabelInstruction::Create(pool, PlatformOf(kGeneration6), 1, label);
        EXPECT_EQ(created, label ? kSuccess : kOutOfMemory);
        if (label) {
            // The second reference keeps the label alive after Append, so that its count can still
            // be read if the list has dropped it.
            label->IncRefCount();
            const uint32_t result = list->Append(label);
            EXPECT_EQ(result, list->GetSize() ? kSuccess : kOutOfMemory);
            // The count is 2 before Append. If the list takes the label it holds one of them, so 2
            // = 1 + 1 remain. If it can't, it releases the one it was given, and 1 + 0 remains.
            EXPECT_EQ(label->GetRefCount(), 1 + list->GetSize());
            label->Release();
        }
        SafeRelease(list);
    });
}

TEST_F(InstructionList, RecordsLabelsWhereTheyStand) {
    AppendLabels({7, 8});
    CTestKernel kernel(kGeneration7);
    // One instruction goes ahead of the labels, so that a recorded position differs from zero.
    kernel.Add({});
    for (CVorn4LIRInstruction* instruction : *list)
        EXPECT_EQ(instruction->EmitCode(*kernel), kSuccess);
    // The labels emit no code of their own: the size is still that of the one instruction added
    // above, and both labels share the position behind it.
    EXPECT_EQ(kernel.GetCode().size(), 1u);
    for (const uint32_t label : {7u, 8u}) {
        int32_t distance;
        EXPECT_EQ(kernel->GetLabelDistance(label, 0, distance), kSuccess);
        EXPECT_EQ(distance, kNativeInstructionUnits);
    }
    CVorn4LabelInstruction* label;
    // A generation beyond the last known one gives the same result code as an exhausted memory,
    // and the pointer is cleared too.
    EXPECT_EQ(
        CVorn4LabelInstruction::Create(pool, PlatformOf(kLastCompilerGeneration + 1), 1, label),
        kOutOfMemory);
    EXPECT_EQ(label, nullptr);
}

// The road of a value: loaded, cut, spilled, filled, joined and copied.
TEST_F(InstructionList, ComputesWhatItsInstructionsSayTogether) {
    // The load, the spill and the fill each read this register first, ahead of any data.
    constexpr uint32_t kHeader = 1;
    for (const uint32_t generation : kEUGenerations) {
        for (const uint32_t width : {8u, 16u}) {
            CEmission emission(generation, width);
            CVorn4LIRInstructionList* kernel;
            ASSERT_EQ(CVorn4LIRInstructionList::Create(pool, kernel), kSuccess);
            // Registers that a test line doesn't name are numbered from here, well away from the
            // named 20 to 51.
            uint32_t payload = 100;
            // Fills in the registers before the instruction joins the list. Named written
            // registers come first and the remaining ones get fresh numbers, so the spill, which
            // names none, has all its written registers numbered from payload.
            const auto append = [&](CVorn4LIRInstruction* instruction, std::vector<uint32_t> read,
                                    std::vector<uint32_t> written) {
                std::copy(read.begin(), read.end(), instruction->ReadRegisters().begin());
                const auto registers = instruction->WrittenRegisters();
                const auto rest = std::copy(written.begin(), written.end(), registers.begin());
                std::generate(rest, registers.end(), [&] { return payload++; });
                EXPECT_EQ(kernel->Append(instruction), kSuccess);
            };
            const auto move = [&](ECommonOpcode opcode, uint32_t registers, uint32_t immediate,
                                  std::vector<uint32_t> read, std::vector<uint32_t> written) {
                CVorn4CommonDataMovementInstruction* movement;
                ASSERT_EQ(CVorn4CommonDataMovementInstruction::Create(
                              pool, PlatformOf(generation), opcode, width, registers, movement),
                    kSuccess);
                // Only messages get the immediate; the copy at the end passes a 0 that is not
                // used.
                if (movement->IsMessage())
                    movement->SetImmediate(0, immediate);
                append(movement, std::move(read), std::move(written));
            };

            // Element i holds 100 + i, so a value found later tells which element it was loaded
            // from.
            auto& constants = emission.memory.surfaces[CEmission::kFirstConstantBuffer];
            for (uint32_t i = 0; i < 64; ++i)
                constants.push_back(100 + i);
            // The spill and the fill need room in the scratch surface before the code runs.
            emission.memory.surfaces[eu::CDataPort::kScratch].resize(64);

            // Offset 3 counts groups of four elements, so register 20 starts with element 12,
            // which is 112, and register 21 with 120.
            move(LOADBLOCKCONSTANT_I, 2, 3, {kHeader}, {20, 21});
            CVorn4CommonSplitInstruction* split;
            ASSERT_EQ(CVorn4CommonSplitInstruction::Create(
                          pool, PlatformOf(generation), CHANNELSPLITREG, width, {1, 2}, split),
                kSuccess);
            append(split, {20, 21}, {30, 35});
            // Register 35 goes out to scratch offset 2 and comes back from the same offset as 36,
            // so the join depends on both messages.
            move(WRITEBLOCKSCRATCHREG_SPILL_I, 1, 2, {kHeader, 35}, {});
            move(READBLOCKSCRATCHREG_FILL_I, 1, 2, {kHeader}, {36});
            CVorn4CommonJoinInstruction* join;
            ASSERT_EQ(CVorn4CommonJoinInstruction::Create(
                          pool, PlatformOf(generation), JOINREG, width, {1, 2}, join),
                kSuccess);
            // The halves are joined in the opposite order: 36 holds what was in 21, and 30 what
            // was in 20.
            append(join, {36, 30}, {40, 41});
            move(COPYREG, 2, 0, {40, 41}, {50, 51});

            EXPECT_TRUE(emission.Run(*kernel));
            std::vector<uint32_t> expected(16);
            std::iota(expected.begin(), expected.end(), 100 + 4 * 3);
            // 112 to 127 turned by eight gives 120 to 127 and then 112 to 119, the swap made by
            // the join.
            std::rotate(expected.begin(), expected.begin() + 8, expected.end());
            EXPECT_EQ(emission.machine.Get<uint32_t>(eu::R(50), 16), expected)
                << "width " << width << " on " << generation;
            SafeRelease(kernel);
        }
    }
}

} // namespace
} // namespace Dovr3D
