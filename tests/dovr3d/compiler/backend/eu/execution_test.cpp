// What the encoder and compaction build, as the machine executes it. The machine reads the words by
// a table of its own, so a field in the wrong place shows as a wrong result.
#include <gmock/gmock.h>

#include <random>

#include "dovr3d/compiler/backend/eu/compaction_block.h"
#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "simulator/eu/compact_form.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

using CAlign1 = CCreated<CVorn6EUInstructionEncoder_Align1>;
using CAlign16 = CCreated<CVorn6EUInstructionEncoder_Align16>;

constexpr auto kArchitecture = EURegisterFile::Architecture;
constexpr auto kGeneral = EURegisterFile::General;
constexpr uint32_t kSeed = 4711;
constexpr uint32_t kRegisters = 128;
constexpr uint32_t kElements = 8;

// Takes remainders of an engine whose sequence the standard fixes, so a failing round comes back
// at the same index with every library.
class CRandom {
public:
    uint32_t Below(uint32_t bound) { return random_() % bound; }
    SEUSwizzle Swizzle() { return SEUSwizzle::Unpack(random_() & 0xFF); }

private:
    std::minstd_rand random_{kSeed};
};

// Every element holds a number of its own, small enough that floats stay exact.
void NumberRegisters(eu::CMachine& machine) {
    // The index runs on across registers: element 9 is r1.1 and holds 9, element 10 is r1.2 and
    // holds -10. With both signs present, a lost negate or absolute value can show in the result.
    for (uint32_t i = 0; i < kRegisters * kElements; ++i) {
        machine.SetElement(eu::R(0), i, i % 2 ? float(i) : -float(i));
    }
}

TEST(EUExecution, FindsEveryElementOfEveryRegister) {
    CRandom random;
    for (uint32_t generation : kEUGenerations) {
        CAlign1 encoder(generation);
        eu::CMachine machine(generation, 8);
        for (uint32_t i = 0; i < 200; ++i) {
            SCOPED_TRACE(i);
            // The round before has overwritten an element, so the numbers are laid out again.
            NumberRegisters(machine);
            encoder->Begin(EUOpcode::Add, 1);
            const uint32_t to = random.Below(kRegisters), toElement = random.Below(kElements);
            encoder->SetDestination(kGeneral, to, toElement, EUType::F);
            float sum = 0;
            for (uint32_t source : {0, 1}) {
                const uint32_t from = random.Below(kRegisters), element = random.Below(kElements);
                const bool negates = random.Below(2), isAbsolute = random.Below(2);
                encoder->SetSource(source, kGeneral, from, element, EUType::F);
                encoder->SetSourceNegate(source, negates);
                encoder->SetSourceAbsolute(source, isAbsolute);
                // Read before the instruction runs, since the destination may be one of the
                // sources.
                float value = machine.GetElement<float>(eu::R(from), element);
                // The absolute value is taken before the negation, so with both set 5 and -5 alike
                // become -5.
                value = isAbsolute ? std::abs(value) : value;
                sum += negates ? -value : value;
            }
            ASSERT_TRUE(machine.RunFragment(encoder->GetNativeInstruction().dw));
            ASSERT_EQ(machine.GetElement<float>(eu::R(to), toElement), sum);
        }
    }
}

TEST(EUExecution, ReadsThreeSourcesByTheirSwizzles) {
    CRandom random;
    for (uint32_t generation : kEUGenerations) {
        CAlign16 encoder(generation);
        eu::CMachine machine(generation, 8);
        for (uint32_t i = 0; i < 200; ++i) {
            SCOPED_TRACE(i);
            NumberRegisters(machine);
            encoder->Begin(EUOpcode::Mad, 8);
            float values[3][kElements];
            for (uint32_t source = 0; source < 3; ++source) {
                const uint32_t from = random.Below(kRegisters), element = random.Below(kElements);
                const SEUSwizzle swizzle = random.Swizzle();
                const uint32_t selectors[] = {swizzle.x, swizzle.y, swizzle.z, swizzle.w};
                const bool replicates = random.Below(2), negates = random.Below(2),
                           isAbsolute = random.Below(2);
                // An element is named only where it is replicated to all lanes; otherwise the
                // swizzle does the picking, counted from element 0.
                encoder->SetThreeSourceSource(source, from, replicates ? element : 0, EUType::F);
                encoder->SetThreeSourceSwizzle(source, swizzle);
                encoder->SetThreeSourceReplicate(source, replicates);
                encoder->SetThreeSourceNegate(source, negates);
                encoder->SetThreeSourceAbsolute(source, isAbsolute);
                for (uint32_t lane = 0; lane < kElements; ++lane) {
                    // A swizzle picks within the lane's own group of four: lane 6 with z = 1 reads
                    // element 4 + 1 = 5.
                    const uint32_t selected =
                        replicates ? element : lane / 4 * 4 + selectors[lane % 4];
                    const float value = machine.GetElement<float>(eu::R(from), selected);
                    const float magnitude = isAbsolute ? std::abs(value) : value;
                    values[source][lane] = negates ? -magnitude : magnitude;
                }
            }
            const uint32_t to = random.Below(kRegisters), mask = random.Below(16);
            encoder->SetThreeSourceDestination(kGeneral, to, 0, EUType::F);
            encoder->SetThreeSourceWriteMask(mask & 1, mask & 2, mask & 4, mask & 8);
            // Starts from what the destination holds before the run, because lanes that the mask
            // leaves out must keep it. With a mask of 0 nothing may change.
            std::vector<float> expected = machine.Get<float>(eu::R(to));
            for (uint32_t lane = 0; lane < kElements; ++lane) {
                if (mask >> lane % 4 & 1) {
                    // The first source is the summand. The largest result possible, 1023 * 1023 +
                    // 1023 = 1047552, is below 2^24, so floats hold it exactly and a rounding
                    // after the product can't make a difference.
                    expected[lane] = values[1][lane] * values[2][lane] + values[0][lane];
                }
            }
            ASSERT_TRUE(machine.RunFragment(encoder->GetNativeInstruction().dw));
            ASSERT_EQ(machine.Get<float>(eu::R(to)), expected);
        }
    }
}

// Both sides have typed the 32 entries of each table.
TEST(EUExecution, ExpandsCompactInstructionsAlike) {
    // A 64-bit engine fills both words at once. Only the expansions are compared and nothing runs,
    // so a pattern needn't be a valid instruction.
    std::mt19937_64 random(kSeed);
    for (uint32_t generation : kEUGenerations) {
        const CBasicInstCompaction compaction(generation);
        for (uint32_t i = 0; i < 10000; ++i) {
            constexpr uint64_t kIsCompact = 1u << 29;
            const uint64_t compact = random() | kIsCompact;
            ASSERT_THAT(eu::Expand(uint32_t(compact), uint32_t(compact >> 32), generation).word,
                ElementsAreArray(compaction.Expand(compact).dw))
                << std::hex << compact << " on " << generation;
        }
    }
}

// Counts the steps of n -> 3n + 1 or n / 2 down to 1: a loop with an exit and a branch inside.
std::vector<SEUInstruction> BuildLoop(uint32_t generation) {
    // The kernel keeps n in r12, n & 1 in r11 and the number of steps in r13; behind the loop r14
    // gets that number plus one.
    CAlign1 encoder(generation);
    std::vector<SEUInstruction> code;
    const auto add = [&] { code.push_back(encoder->GetNativeInstruction()); };
    // Leaves the instruction in the encoder without adding it, so that compare can still change
    // it; other callers call add themselves.
    const auto compute = [&](EUOpcode opcode, uint32_t to, uint32_t from, int32_t value) {
        encoder->Begin(opcode, 8);
        encoder->SetDestination(kGeneral, to, 0, EUType::D);
        encoder->SetSource(0, kGeneral, from, 0, EUType::D);
        encoder->SetImmediateSource(1, uint32_t(value), EUType::D);
    };
    const auto compare = [&](EUCondition condition, uint32_t from, int32_t value, uint32_t flag) {
        compute(EUOpcode::Cmp, EURegister::kNull, from, value);
        // compute has named a general register, but null belongs to the architecture file.
        encoder->SetDestinationRegisterFile(kArchitecture);
        encoder->SetConditionalModifier(condition);
        encoder->SetFlagRegister(flag);
        add();
    };
    // Targets are indices; two units lie between native instructions.
    const auto jump = [&](EUOpcode opcode, int32_t near, int32_t far) {
        const int32_t here = int32_t(code.size());
        // On generation 6 the jumps here other than break have a single target, so far is dropped.
        if (generation == kGeneration6 && opcode != EUOpcode::Break) {
            encoder->SetJumpCount(2 * (near - here));
        } else {
            encoder->SetJumpTarget(2 * (near - here));
            encoder->SetUpdateTarget(2 * (far - here));
        }
        add();
    };
    // On registers: this has a compact form on every generation.
    const auto addOne = [&](uint32_t to) {
        // The sources are the same whatever the destination: with r13 it counts a step, with r14
        // it stores the count plus one.
        encoder->Begin(EUOpcode::Add, 8);
        encoder->SetDestination(kGeneral, to, 0, EUType::F);
        encoder->SetSource(0, kGeneral, 13, 0, EUType::F);
        encoder->SetSource(1, kGeneral, 15, 0, EUType::F);
        add();
    };
    const auto predicate = [&](uint32_t flag) {
        encoder->SetPredicateControl(EUPredicate::Normal);
        encoder->SetFlagRegister(flag);
    };

    // The jumps below name instructions by index: break is 1, if 4, else 7, endif 9, while 11, and
    // 12 follows the loop. Adding or removing an instruction means changing these numbers.
    compare(EUCondition::LessEqual, 12, 1, 0);
    encoder->Begin(EUOpcode::Break, 8);
    predicate(0);
    jump(EUOpcode::Break, 11, generation == kGeneration6 ? 12 : 11);
    compute(EUOpcode::And, 11, 12, 1);
    add();
    compare(EUCondition::NotZero, 11, 0, 1);
    encoder->Begin(EUOpcode::If, 8);
    predicate(1);
    // Odd numbers go on at 5 and even ones at 8, the first instruction of the else part, so 7
    // becomes 22 and 22 becomes 11.
    jump(EUOpcode::If, 8, 9);
    compute(EUOpcode::Mul, 12, 12, 3);
    add();
    compute(EUOpcode::Add, 12, 12, 1);
    add();
    encoder->Begin(EUOpcode::Else, 8);
    // The 7 is the else itself, which makes its second distance 0; endif and while name themselves
    // in the same way.
    jump(EUOpcode::Else, 9, 7);
    compute(EUOpcode::Shr, 12, 12, 1);
    add();
    encoder->Begin(EUOpcode::Endif, 8);
    jump(EUOpcode::Endif, 11, 9);
    addOne(13);
    encoder->Begin(EUOpcode::While, 8);
    jump(EUOpcode::While, 0, 11);
    addOne(14);
    return code;
}

TEST(EUExecution, CompactionKeepsWhatALoopComputes) {
    for (uint32_t generation : kEUGenerations) {
        SCOPED_TRACE(generation);
        const std::vector<SEUInstruction> native = BuildLoop(generation);
        std::vector<SEUInstruction> compact = native;
        CVorn6InstCompactBlock block(generation, reinterpret_cast<uint8_t*>(compact.data()),
            uint32_t(compact.size() * sizeof(SEUInstruction)));
        ASSERT_EQ(block.Compact(), kSuccess);
        // If nothing had been compacted, both machines would run the same code and the comparison
        // would prove nothing.
        EXPECT_NE(native, compact);
        eu::CMachine before(generation, 8), after(generation, 8);
        for (eu::CMachine* machine : {&before, &after}) {
            machine->Set(eu::R(12), {1, 2, 3, 4, 5, 6, 7, 27});
            // This is the 1 that addOne adds. r13 isn't set, so the counts below rely on a new
            // machine holding zero there.
            machine->Fill(eu::R(15), 1.0f);
        }
        ASSERT_TRUE(before.RunFragment(native));
        ASSERT_TRUE(after.RunFragment(compact));
        // These are steps plus one: 1 leaves the loop at once and gives 1, 3 takes 7 steps and
        // gives 8, 27 takes 111 and gives 112.
        EXPECT_THAT(before.Get<float>(eu::R(14)), ElementsAre(1, 2, 8, 3, 6, 9, 17, 112));
        EXPECT_TRUE(before.HoldsTheSameAs(after));
    }
}

} // namespace
} // namespace Dovr3D
