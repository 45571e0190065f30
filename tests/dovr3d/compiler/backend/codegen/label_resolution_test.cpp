#include <gmock/gmock.h>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

using testing::Each;
using testing::ElementsAre;

void BeginInstructionPointerWrite(CTestKernel& kernel, EUOpcode opcode) {
    CVorn6EUInstructionEncoder_Align1& encoder = kernel->GetAlign1Encoder();
    encoder.Begin(opcode, 1);
    encoder.SetDestination(
        EURegisterFile::Architecture, EURegister::kInstructionPointer, 0, EUType::UD);
}

std::vector<uint32_t> RunMarks(CTestKernel& kernel, uint32_t generation) {
    eu::CMachine machine(generation, 8);
    EXPECT_TRUE(machine.RunFragment(kernel.GetCode()));
    return machine.Get<uint32_t>(eu::R(10));
}

TEST(ResolveLabels, CountsDistancesInCompactInstructions) {
    CTestKernel kernel(kGeneration7);
    int32_t distance = 1;
    EXPECT_EQ(kernel->GetLabelDistance(7, 0, distance), kInvalidRequest);
    EXPECT_EQ(distance, 0);
    AddMark(kernel, 1);
    ASSERT_EQ(kernel->AddLabel(7), kSuccess);
    ASSERT_EQ(kernel->AddLabel(8), kSuccess);
    AddMark(kernel, 1);
    for (const uint32_t label : {7, 8}) {
        EXPECT_EQ(kernel->GetLabelDistance(label, 3, distance), kSuccess);
        EXPECT_EQ(distance, -4);
    }
    EXPECT_EQ(kernel->AddLabel(0x10000), kInvalidRequest);
}

TEST(ResolveLabels, SkipsForwardAndBack) {
    // The first jump passes mark 2, the one at the end goes back to it.
    for (const uint32_t generation : kEUGenerations) {
        CTestKernel kernel(generation);
        CVorn6EUInstructionEncoder_Align1& encoder = kernel->GetAlign1Encoder();
        const auto addSkip = [&](uint32_t label) {
            BeginInstructionPointerWrite(kernel, EUOpcode::Jmpi);
            encoder.SetSource(
                0, EURegisterFile::Architecture, EURegister::kInstructionPointer, 0, EUType::UD);
            encoder.SetImmediateSource(1, label, EUType::D);
            kernel.Add();
        };
        addSkip(1);
        EXPECT_EQ(kernel->AddLabel(2), kSuccess);
        AddMark(kernel, 2);
        addSkip(3);
        EXPECT_EQ(kernel->AddLabel(1), kSuccess);
        AddMark(kernel, 4);
        addSkip(2);
        AddMark(kernel, 8);
        EXPECT_EQ(kernel->AddLabel(3), kSuccess);
        AddMark(kernel, 16);
        ASSERT_EQ(kernel->ResolveLabels(), kSuccess);
        EXPECT_THAT(RunMarks(kernel, generation), Each(22u));
        ASSERT_EQ(kernel->CompactInstructions(), kSuccess);
        EXPECT_THAT(RunMarks(kernel, generation), Each(22u));
    }
}

TEST(ResolveLabels, LeavesASkipWithoutLabel) {
    CTestKernel kernel(kGeneration7);
    constexpr SEUInstruction kSkip = {{0x00000020, 0x34001C00, 0x00001400, 6}};
    kernel.Add(kSkip);
    EXPECT_EQ(kernel->ResolveLabels(), kSuccess);
    EXPECT_THAT(kernel.GetCode(), ElementsAre(kSkip));
}

TEST(ResolveLabels, LoadsTheTargetOfABranchByRegister) {
    // The distance stands in r5 (and r5.1); the branch passes mark 2 or goes back to mark 4.
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        for (const bool isImmediate : {false, true}) {
            SCOPED_TRACE(testing::Message() << generation << " immediate " << isImmediate);
            CTestKernel kernel(generation);
            CVorn6EUInstructionEncoder_Align1& encoder = kernel->GetAlign1Encoder();
            const auto addBranch = [&](uint32_t label) {
                if (!isImmediate) {
                    encoder.Begin(EUOpcode::Mov, generation == kGeneration7 ? 1 : 2);
                    encoder.SetMaskControl(true);
                    encoder.SetDestination(EURegisterFile::General, 5, 0, EUType::UD);
                    encoder.SetImmediateSource(0, label, EUType::UD);
                    kernel.Add();
                }
                BeginInstructionPointerWrite(kernel, EUOpcode::Brc);
                if (isImmediate) {
                    encoder.SetSourceRegisterFile(0, EURegisterFile::Immediate);
                    encoder.SetSourceType(0, EUType::D);
                    encoder.SetJumpTarget(label);
                    encoder.SetUpdateTarget(label);
                } else {
                    encoder.SetSource(0, EURegisterFile::General, 5, 0, EUType::D);
                    if (generation != kGeneration7)
                        encoder.SetSourceRegion(0, {2, 2, 1});
                }
                kernel.Add();
            };
            addBranch(1);
            EXPECT_EQ(kernel->AddLabel(2), kSuccess);
            AddMark(kernel, 2);
            addBranch(3);
            EXPECT_EQ(kernel->AddLabel(1), kSuccess);
            AddMark(kernel, 4);
            addBranch(2);
            AddMark(kernel, 8);
            EXPECT_EQ(kernel->AddLabel(3), kSuccess);
            AddMark(kernel, 16);
            ASSERT_EQ(kernel->ResolveLabels(), kSuccess);
            EXPECT_THAT(RunMarks(kernel, generation), Each(22u));
        }
    }
}

TEST(ResolveLabels, RefusesWhatItCannotReach) {
    SKernelCaps shortJumps = MakeTestCaps();
    shortJumps.largestJump = 4;
    // Each is the first instruction of a kernel; label 1 lies four instructions behind it.
    struct SCase {
        const char* text;
        uint32_t generation;
        SEUInstruction jump;
    };
    const SCase cases[] = {
        {"if of generation 6", kGeneration6, {{0x00600022, 0x00010000, 0, 0}}},
        {"endif", kGeneration7, {{0x00600025, 0, 0, 1}}},
        {"break", kGeneration7, {{0x00600028, 0, 0, 0x00010001}}},
        {"call", kGeneration7, {{0x0020002C, 0, 0, 1}}},
        {"else without its label", kGeneration7, {{0x00600024, 0, 0, 9}}},
        {"branch by a register that nobody loads", kGeneration7,
            {{0x00000023, 0x34000021 | 5 << 7, 5 << 5, 0}}},
    };
    for (const SCase& test : cases) {
        SCOPED_TRACE(test.text);
        CTestKernel kernel(test.generation, 8, {}, shortJumps);
        kernel.Add(test.jump);
        for (uint32_t i = 0; i < 3; ++i)
            AddMark(kernel, 1);
        EXPECT_EQ(kernel->AddLabel(1), kSuccess);
        EXPECT_EQ(kernel->ResolveLabels(), kInvalidRequest);
        EXPECT_EQ(kernel.GetCode()[0], test.jump);
    }
}

} // namespace
} // namespace Dovr3D
