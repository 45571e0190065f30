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

// Every jump of every generation, from the middle of a kernel to its start and to its end.
TEST(ResolveLabels, RefusesWhatIsTooFar) {
    constexpr uint32_t kMarks = 3; // on each side
    constexpr uint32_t kStart = 1, kEnd = 2;
    constexpr int32_t kBack = -2 * int32_t{kMarks}, kAhead = 2 * int32_t{kMarks} + 2;
    using enum EUOpcode;
    const auto getLabels = [](EUOpcode opcode, bool isVorn6) -> std::vector<SEUField> {
        const bool hasTwo =
            opcode == Break || opcode == Cont || opcode == Brc || (opcode == If && !isVorn6);
        if (hasTwo)
            return {EUField::kJumpTarget, EUField::kUpdateTarget};
        const bool isPlain = opcode == Jmpi || opcode == Call || !isVorn6;
        return {isPlain ? EUField::kJumpTarget : EUField::kJumpCount};
    };
    const auto resolve = [](uint32_t generation, const SEUInstruction& jump, int32_t smallest,
                             int32_t largest) {
        SKernelCaps caps = MakeTestCaps();
        caps.smallestJump = smallest;
        caps.largestJump = largest;
        CTestKernel kernel(generation, 8, {}, caps);
        EXPECT_EQ(kernel->AddLabel(kStart), kSuccess);
        for (uint32_t i = 0; i < kMarks; ++i)
            AddMark(kernel, 1);
        kernel.Add(jump);
        for (uint32_t i = 0; i < kMarks; ++i)
            AddMark(kernel, 1);
        EXPECT_EQ(kernel->AddLabel(kEnd), kSuccess);
        return kernel->ResolveLabels();
    };
    for (const uint32_t generation : kEUGenerations) {
        for (const EUOpcode opcode :
            {Jmpi, If, Else, Endif, While, Break, Cont, Call, Case, Fork, Brc}) {
            if ((opcode == Brc && generation == kGeneration6) ||
                ((opcode == Case || opcode == Fork) && generation != kGeneration6))
                continue;
            // That one counts from the instruction behind it.
            const int32_t own = opcode == Jmpi ? 2 : 0;
            for (const SEUField& field : getLabels(opcode, generation == kGeneration6)) {
                SCOPED_TRACE(testing::Message()
                             << "generation " << generation << ", opcode "
                             << static_cast<uint32_t>(opcode) << ", word " << uint32_t{field.word}
                             << " bit " << uint32_t{field.first});
                const auto make = [&](uint32_t label) {
                    SEUInstruction jump = {};
                    jump.Set(EUField::kOpcode, static_cast<uint32_t>(opcode));
                    if (opcode == Brc)
                        jump.Set(EUField::kSourceRegisterFile[0],
                            static_cast<uint32_t>(EURegisterFile::Immediate));
                    for (const SEUField& other : getLabels(opcode, generation == kGeneration6))
                        jump.Set(other, kStart + kEnd - label);
                    jump.Set(field, label);
                    return jump;
                };
                const int32_t back = kBack - own, ahead = kAhead - own;
                EXPECT_EQ(resolve(generation, make(kStart), back, ahead), kSuccess);
                EXPECT_EQ(resolve(generation, make(kStart), back + 1, ahead), kInvalidRequest);
                EXPECT_EQ(resolve(generation, make(kEnd), back, ahead - 1), kInvalidRequest);
            }
        }
    }
}

TEST(ResolveLabels, RefusesWhatHasNoTarget) {
    struct SCase {
        const char* text;
        SEUInstruction jump;
    };
    const SCase cases[] = {
        {"else without its label", {{0x00600024, 0, 0, 9}}},
        {"branch by a register that nobody loads", {{0x00000023, 0x34000021 | 5 << 7, 5 << 5, 0}}},
    };
    for (const SCase& test : cases) {
        SCOPED_TRACE(test.text);
        CTestKernel kernel(kGeneration7);
        kernel.Add(test.jump);
        EXPECT_EQ(kernel->AddLabel(1), kSuccess);
        EXPECT_EQ(kernel->ResolveLabels(), kInvalidRequest);
        EXPECT_EQ(kernel.GetCode()[0], test.jump);
    }
}

} // namespace
} // namespace Dovr3D
