/*
 * Tests how the code generator context takes in instructions and what it changes in them.
 * CTestKernel opens a kernel when made, so a test can add instructions, labels and block ends at
 * once and read the stored code back. Calls outside an open kernel are refused, and beginning
 * another kernel clears what the last one recorded. Creation and emission are also run with
 * allocations failing one after the other.
 */
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "services/adapter_flag.h"
#include "simulator/eu/machine.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// mov (8) r10:ud r12:ud
constexpr SEUInstruction kMove = {{0x00600001, 0x21400021, 0x008D0180, 0}};

// Takes the instruction by value, so the constants stay as they are and a case differs from them
// in the field it names.
SEUInstruction With(SEUInstruction instruction, SEUField field, uint32_t value) {
    instruction.Set(field, value);
    return instruction;
}

TEST(CodeGeneratorContext, IsMadeWholeOrNotAtAll) {
    const CTestAdapter adapter;
    CVorn4CodeGeneratorContext* context = nullptr;
    const uint32_t allocations = WithEachAllocationFailing([&] {
        const uint32_t result = CVorn4CodeGeneratorContext::Create(
            adapter.GetFlags(), PlatformOf(kGeneration7), MakeTestCaps(), context);
        // In a round that fails, the pointer must be null and the result kOutOfMemory; a half-made
        // context would show as a mismatch. SafeRelease gets null in those rounds.
        EXPECT_EQ(result, context ? kSuccess : kOutOfMemory);
        SafeRelease(context);
    });
    EXPECT_EQ(allocations, 5u);

    for (const uint32_t generation : {kGeneration5_75, kLastCompilerGeneration}) {
        EXPECT_EQ(CVorn4CodeGeneratorContext::Create(
                      adapter.GetFlags(), PlatformOf(generation), MakeTestCaps(), context),
            kInvalidRequest);
        EXPECT_EQ(context, nullptr);
    }
}

TEST(CodeGeneratorContext, AddsOnlyBetweenBeginAndEnd) {
    CTestKernel kernel(kGeneration7);
    kernel->EndKernel();
    // To the control register, which would be adjusted.
    const SEUInstruction original = {{0x00000001, 0x30000060, 0, 0}};
    // Added to an open kernel, this would get a thread switch. The copy shows that a refused
    // instruction isn't touched.
    SEUInstruction instruction = original;
    EXPECT_EQ(kernel->AddInstruction(instruction), kInvalidRequest);
    EXPECT_EQ(instruction, original);
    EXPECT_EQ(kernel->AddLabel(1), kInvalidRequest);
    EXPECT_EQ(kernel->RecordCallSite(1, 1), kInvalidRequest);
    EXPECT_EQ(kernel->RecordFunctionBody(1), kInvalidRequest);
    EXPECT_EQ(kernel->InsertCallBeforeLastInstruction(), kInvalidRequest);
    EXPECT_EQ(kernel->ResolveLabels(), kInvalidRequest);
    EXPECT_EQ(kernel->SetDependencyControl(), kInvalidRequest);
    EXPECT_EQ(kernel->CompactInstructions(), kInvalidRequest);
}

TEST(CodeGeneratorContext, AdjustsWhatTheHardwareNeedsOtherwise) {
    constexpr SEUInstruction kControlWrite = {{0x00000001, 0x30000060, 0, 0}};
    // cmp.l.f0.1 (16) null:d r12:d r14:d, of the second half
    constexpr SEUInstruction kSecondHalf = {{0x05802010, 0x200014A4, 0x028D0180, 0x008D01C0}};
    constexpr SEUInstruction kThreeSources = {{0x0080215B, 0x0A1E0002, 0x390001C8, 0x00072000}};
    struct SCase {
        const char* text;
        uint32_t generation;
        SEUInstruction added;
        SEUInstruction stored;
    };
    // The flag register has 32 bits, and f0.1 names its upper 16. With compression control 2,
    // generations 7 and 7.5 turn to the upper bits by themselves, so the sub-register is stored as
    // 0. With control 1 the channels are 8 to 15, which fit the 16 bits that were named, so it
    // stays. In the last two cases the flag's usual place holds other bits: one has immediate data
    // there, which must not change, and the other has its flag in another field.
    const SCase cases[] = {
        {"a write of the control register switches the thread", kGeneration6, kControlWrite,
            With(kControlWrite, EUField::kThreadControl, 2)},
        {"a write of a general register doesn't", kGeneration6, kMove, kMove},
        {"the second half has its flags in the upper bits", kGeneration7, kSecondHalf,
            With(kSecondHalf, EUField::kFlagSubRegister, 0)},
        {"so it has on the next generation", kGeneration7_5, kSecondHalf,
            With(kSecondHalf, EUField::kFlagSubRegister, 0)},
        {"but in a register of its own on generation 6", kGeneration6, kSecondHalf, kSecondHalf},
        {"the second quarter lies in the lower bits", kGeneration7,
            With(kSecondHalf, EUField::kCompressionControl, 1),
            With(kSecondHalf, EUField::kCompressionControl, 1)},
        {"an immediate double fills the place of the flag", kGeneration7,
            With(kSecondHalf, EUField::kOpcode, 10), With(kSecondHalf, EUField::kOpcode, 10)},
        {"three sources keep the flag elsewhere", kGeneration7, kThreeSources,
            With(kThreeSources, EUField::kThreeSourceFlagSubRegister, 0)},
    };
    for (const SCase& test : cases) {
        SCOPED_TRACE(test.text);
        CTestKernel kernel(test.generation);
        kernel.Add(test.added);
        EXPECT_THAT(kernel.GetCode(), ElementsAre(test.stored));
    }
}

TEST(CodeGeneratorContext, WaitsForAPayloadThatWasWrittenThroughAnAddress) {
    // mov (8) m3:ud [a0]:ud and a send of m2 to m4
    constexpr SEUInstruction kIndirect = {{0x00600001, 0x20600022, 0x00698000, 0}};
    // A message of three registers from m2 reads m2, m3 and m4, so writing m3 hits it, and m5 and
    // m1 are the nearest misses.
    constexpr SEUInstruction kSend = {{0x02600031, 0x21400C41, 0x008D0040, 0x06000000}};
    struct SCase {
        const char* text;
        SEUInstruction previous;
        SEUInstruction next;
        bool hasFlag;
        bool switches;
    };
    const SCase cases[] = {
        {"in the payload", kIndirect, kSend, true, true},
        {"on an adapter that doesn't need it", kIndirect, kSend, false, false},
        {"behind the payload", With(kIndirect, EUField::kDestinationRegister, 5), kSend, true,
            false},
        {"before the payload", With(kIndirect, EUField::kDestinationRegister, 1), kSend, true,
            false},
        {"read directly", With(kIndirect, EUField::kSourceIndirect[0], 0), kSend, true, false},
        {"an instruction without sources", With(kIndirect, EUField::kOpcode, 126), kSend, true,
            false},
        {"no send follows", kIndirect, With(kSend, EUField::kOpcode, 1), true, false},
    };
    for (const SCase& test : cases) {
        SCOPED_TRACE(test.text);
        CTestKernel kernel(kGeneration6, 8,
            test.hasFlag ? std::initializer_list{EAdapterFlag::SwitchAfterIndirectPayload}
                         : std::initializer_list<EAdapterFlag>{});
        kernel.Add(test.previous);
        kernel.Add(test.next);
        // The switch is expected on the first instruction, though the send behind it is what calls
        // for it.
        EXPECT_EQ(kernel.GetCode()[0].Get<EUThreadControl>(EUField::kThreadControl),
            test.switches ? EUThreadControl::Switch : EUThreadControl::Normal);
    }
}

TEST(CodeGeneratorContext, KnowsWhereBlocksEnd) {
    CTestKernel kernel(kGeneration7);
    EXPECT_EQ(kernel->RecordBlockEnd(), kSuccess); // nothing emitted yet
    // An end is the index of the last instruction so far: one instruction gives 0, the empty block
    // adds nothing, and three more give 3.
    for (const uint32_t length : {1, 0, 3}) {
        for (uint32_t i = 0; i < length; ++i)
            kernel.Add(kMove);
        EXPECT_EQ(kernel->RecordBlockEnd(), kSuccess);
    }
    EXPECT_THAT(kernel->GetBlockEnds(), ElementsAre(0, 3));
}

TEST(CodeGeneratorContext, ForgetsTheLastKernel) {
    CTestKernel kernel(kGeneration7);
    kernel->SetDoublePrecisionControl(true);
    kernel.Add(kMove);
    EXPECT_EQ(kernel->AddLabel(5), kSuccess);
    EXPECT_EQ(kernel->RecordBlockEnd(), kSuccess);
    kernel->EndKernel();

    CVorn4CodeGeneratorContext::CKernelStream stream;
    kernel->BeginKernel(stream, EKernelKind::Pixel16, 16);
    int32_t distance;
    // Label 5 was placed in the kernel before, so a distance found here would be a stale one.
    EXPECT_EQ(kernel->GetLabelDistance(5, 0, distance), kInvalidRequest);
    EXPECT_THAT(kernel->GetBlockEnds(), IsEmpty());
    EXPECT_FALSE(kernel->HasDoublePrecisionControl());
    EXPECT_EQ(kernel->GetKernelKind(), EKernelKind::Pixel16);
    EXPECT_EQ(kernel->GetSimdWidth(), 16u);
}

TEST(CodeGeneratorContext, CallsTheLastInstruction) {
    for (const uint32_t generation : kEUGenerations) {
        CTestKernel kernel(generation);
        // An empty kernel has no last instruction to call, so the request is refused.
        EXPECT_EQ(kernel->InsertCallBeforeLastInstruction(), kInvalidRequest);
        const SEUInstruction last = With(kMove, EUField::kDestinationRegister, 11);
        kernel.Add(kMove);
        kernel.Add(last);
        EXPECT_EQ(kernel->RecordBlockEnd(), kSuccess);
        ASSERT_EQ(kernel->InsertCallBeforeLastInstruction(), kSuccess);
        // The inserted call moves the last instruction from index 1 to 2, and the recorded end
        // moves with it.
        EXPECT_THAT(kernel->GetBlockEnds(), ElementsAre(2));
        // Units are 8 bytes: the call is 16 bytes long, so a distance of 2 from its start leads to
        // the instruction behind it.
        ASSERT_EQ(kernel->ResolveLabels(), kSuccess);
        // call (2) null:d null<2;2,1>:d, NoMask, two units on
        constexpr SEUInstruction kCall = {{0x0020022C, 0x20000084, 0x00450000, 2}};
        EXPECT_THAT(kernel.GetCode(), ElementsAre(kMove, kCall, last));
    }
}

TEST(CodeGeneratorContext, ReportsThatMemoryRanOut) {
    // Each round fails one later allocation, until a round needs fewer than that many.
    for (uint32_t number = 1;; ++number) {
        SCOPED_TRACE(number);
        CTestKernel kernel(kGeneration7);
        // Armed after the kernel is made, so the allocations of its construction don't count.
        sim::FailAllocation(number);
        SEUInstruction instruction = kMove;
        const bool succeeds =
            Succeeded(kernel->AddInstruction(instruction)) && Succeeded(kernel->AddLabel(1)) &&
            Succeeded(kernel->RecordBlockEnd()) && Succeeded(kernel->RecordCallSite(1, 1)) &&
            Succeeded(kernel->RecordFunctionBody(1)) &&
            Succeeded(kernel->InsertCallBeforeLastInstruction()) &&
            Succeeded(kernel->ResolveLabels()) && Succeeded(kernel->CompactInstructions());
        const bool hasFailed = sim::StopFailingAllocations();
        // Success and a failed allocation must exclude each other, which catches both an error
        // that is swallowed and one without a cause.
        ASSERT_NE(succeeds, hasFailed);
        if (!hasFailed)
            break;
    }
}

TEST(KernelKind, HasAName) {
    EXPECT_STREQ(GetKernelKindName(EKernelKind::Vertex), "VS");
    EXPECT_STREQ(GetKernelKindName(EKernelKind::Compute32), "CS32");
    // Values 0 and 13 have no name and still give a string instead of null.
    EXPECT_STREQ(GetKernelKindName(EKernelKind{0}), "UNKNOWN");
    EXPECT_STREQ(GetKernelKindName(EKernelKind{13}), "UNKNOWN");
}

} // namespace
} // namespace Dovr3D
