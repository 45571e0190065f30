/*
 * Spills registers chosen by hand and compares the whole kernel with the text expected after it.
 * General registers go to scratch memory and flags go to general registers, with a store behind
 * each write that matters and a fill before each instruction that reads. Check builds the
 * interference graph, fills in the list an allocation would have produced, and leaves the rest to
 * CRegisterPasses. The last two tests call InsertSpillCode directly, for the base of scratch
 * memory and for failing allocations.
 */
#include "dovr3d/compiler/passes/registers/spill_code.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/registers/register_passes.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

struct SCase {
    const char* what;
    const char* text;
    // The first registers of the values to spill, by their numbers in the text. Naming 20 spills
    // r20-r21 when the two are one value.
    std::initializer_list<uint32_t> spilled;
    const char* expected;
    lir_text::SSetup setup = {.generation = kGeneration6};
};

void Check(const SCase& test) {
    SCOPED_TRACE(test.what);
    // The closing `end` is added to both texts, so the cases leave it out.
    const lir_text::CKernel kernel(test.text + std::string("\nend"), test.setup);
    // The passes must know of siblings exactly when the kernel was made with them, so the answer
    // is taken from the same flags.
    CRegisterPasses passes(
        kernel, test.setup.flags.analyses & SKernelCompileFlags::kDominatorSiblings);
    // Nothing is coalesced, so the numbers in `spilled` still mean the registers of the text.
    ASSERT_EQ(passes.BuildInterference(), kSuccess);
    SRegisterAllocation allocation;
    // Stands in for an allocation that ran out of room; no costs are needed for it.
    for (uint32_t head : test.spilled)
        allocation.spilled.Add(head);
    passes.Spill(allocation);
    std::string text = kernel.Print();
    // The printed text may carry this mark, which the expected texts leave out. Each turn erases
    // one, so the loop ends when none is left.
    const std::string kMark = "(dead) ";
    for (size_t place; (place = text.find(kMark)) != std::string::npos;)
        text.erase(place, kMark.size());
    EXPECT_EQ(text, kernel.Normalize(test.expected + std::string("\nend")));
}

// A plain fill reads a whole block with _nomask, which also overwrites channels that are switched
// off. In a loop, a branch or a function called from a loop those channels may still need what
// they hold, so the scattered read is used, which respects the mask. The block read comes back
// where dominator siblings are known, or where the reader takes a single element or has _nomask
// itself.
TEST(SpillCode, KeepsRegistersInMemory) {
    // Registers and flags share one numbering, so after r20 and f21 the first new register is r22.
    // Each write and each fill gets a register of its own. The last operand is the place in
    // memory, counted from 0 over all that is spilled: with 20 and 21 spilled as two values, r21
    // is kept at 1 even though r20 is not stored at all.
    const SCase kCases[] = {
        {"a store behind the write, a fill before each instruction that reads", R"(
            r20 = IADD r1, 1
            r21 = IADD r20, r20
            r21 = IADD r21, r20
            USEREG r21)",
            {20}, R"(
            r22 = IADD r1, 1
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r22, 0
            r23 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 0
            r21 = IADD r23, r23
            r24 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 0
            r21 = IADD r21, r24
            USEREG r21)"},
        {"in a loop a fill leaves the channels alone that have left it", R"(
            r20 = IADD r1, 1
            loop
                f21 = ICMP_gt r20, r2
                break f21
            endloop)",
            {20}, R"(
            r22 = IADD r1, 1
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r22, 0
            loop
                r23 = READSCATTEREDSCRATCHREG_FILL_I r0, 0
                f21 = ICMP_gt r23, r2
                break f21
            endloop)"},
        {"so it does in a branch", R"(
            r20 = IADD r1, 1
            if f21
                USEREG r20
            endif)",
            {20}, R"(
            r22 = IADD r1, 1
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r22, 0
            if f21
                r23 = READSCATTEREDSCRATCHREG_FILL_I r0, 0
                USEREG r23
            endif)"},
        {"unless it is known what the other channels keep", R"(
            r20 = IADD r1, 1
            if f21
                USEREG r20
            endif)",
            {20}, R"(
            r22 = IADD r1, 1
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r22, 0
            if f21
                r23 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 0
                USEREG r23
            endif)",
            {.generation = kGeneration6,
                .flags = {.analyses = SKernelCompileFlags::kDominatorSiblings}}},
        {"a function may be called from a loop", R"(
            r20 = IADD r1, 1
            loop
                call 1
                break f22
            endloop
            end
            function 1:
                r21 = IADD r20, 1
                USEREG r21
                ret)",
            {20}, R"(
            r23 = IADD r1, 1
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r23, 0
            loop
                call 1
                break f22
            endloop
            end
            function 1:
                r24 = READSCATTEREDSCRATCHREG_FILL_I r0, 0
                r21 = IADD r24, 1
                USEREG r21
                ret)"},
        {"the channel of a single element may have left the loop", R"(
            r20 = IADD r1, 1
            loop
                f21 = ICMP_gt r2, r20[3]
                break f21
            endloop)",
            {20}, R"(
            r22 = IADD r1, 1
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r22, 0
            loop
                r23 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 0
                f21 = ICMP_gt r2, r23[3]
                break f21
            endloop)"},
        {"and others are read as well where a reader minds no mask", R"(
            r20 = IADD r1, 1
            loop
                r21 = IADD_nomask r20, 1
                break f22
            endloop
            USEREG r21)",
            {20}, R"(
            r23 = IADD r1, 1
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r23, 0
            loop
                r24 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 0
                r21 = IADD_nomask r24, 1
                break f22
            endloop
            USEREG r21)"},
        {"so a block of constants is kept whole", R"(
            if f21
                r20 = LOADBLOCKCONSTANT_I cb2, r0, 3
                r22 = REPLICATECOMPONENT r20[2]
                USEREG r22
            endif)",
            {20}, R"(
            if f21
                r23 = LOADBLOCKCONSTANT_I cb2, r0, 3
                WRITEBLOCKSCRATCHREG_SPILL_I_nomask r0, r23, 0
                r24 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 0
                r22 = REPLICATECOMPONENT r24[2]
                USEREG r22
            endif)"},
        {"a value that has not begun is not kept", R"(
            r20 = init
            if f21
                r20 = IADD r1, 1
            endif
            USEREG r20)",
            {20}, R"(
            r22 = init
            if f21
                r23 = IADD r1, 1
                WRITEBLOCKSCRATCHREG_SPILL_I r0, r23, 0
            endif
            r24 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 0
            USEREG r24)"},
        {"what nobody reads is not kept", R"(
            r20, r21 = CHANNELSPLITREG r2-r3
            USEREG r21)",
            {20, 21}, R"(
            r20, r22 = CHANNELSPLITREG r2-r3
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r22, 1
            r23 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 1
            USEREG r23)"},
        {"a part of a value has its own place there", R"(
            r20 = IADD r1, 1
            r21 = IADD r1, 2
            USEREG r20-r21)",
            {20}, R"(
            r22 = IADD r1, 1
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r22, 0
            r23 = IADD r1, 2
            WRITEBLOCKSCRATCHREG_SPILL_I r0, r23, 1
            r24-r25 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 0
            USEREG r24-r25)"},
        {"a half of the channels is stored by itself", R"(
            r20, r21 = SIMDSPLITREG r2-r3
            r22-r23 = JOINREG r1, r21
            USEREG r22)",
            {21}, R"(
            r20, r24 = SIMDSPLITREG r2-r3
            WRITEBLOCKSCRATCHREG_SPILL_I_w8_q1 r0, r24, 0
            r25 = READBLOCKSCRATCHREG_FILL_I_w8_nomask r0, 0
            r22-r23 = JOINREG r1, r25
            USEREG r22)",
            {.generation = kGeneration6, .simdWidth = 16}},
    };
    // A failed ASSERT leaves Check alone, so the other cases still run.
    for (const SCase& test : kCases)
        Check(test);
}

// A flag is kept in as many registers as a value of its width. At 16 channels that is r21-r22, so
// the next new number is f23. At 32 channels each flag of the pair covers 16 and gets two
// registers, r26-r27 and r28-r29, and the second half is saved and restored with _q2. Each reader
// gets a flag of its own, filled just before it.
TEST(SpillCode, KeepsFlagsInRegisters) {
    const SCase kCases[] = {
        {"of the size of a value", R"(
            f20 = ICMP_gt r2, 0
            if f20
            endif
            if f20
            endif)",
            {20}, R"(
            f23 = ICMP_gt r2, 0
            r21 = FLAGTOREG f23
            f24 = REGTOFLAG r21
            if f24
            endif
            f25 = REGTOFLAG r21
            if f25
            endif)",
            {.generation = kGeneration6, .simdWidth = 16}},
        {"both flags of a pair, each for its half of the dispatch", R"(
            f20-f21, r22-r23 = JOINFLAG_w16 f24, f25
            if f20
            endif)",
            {20}, R"(
            f30-f31, r22-r23 = JOINFLAG_w16 f24, f25
            r26-r27 = FLAGTOREG_w16 f30
            r28-r29 = FLAGTOREG_w16_q2 f31
            f32 = REGTOFLAG_w16 r26
            f33 = REGTOFLAG_w16_q2 r28
            if f32
            endif)",
            {.generation = kGeneration7, .simdWidth = 32}},
    };
    for (const SCase& test : kCases)
        Check(test);
}

// Nothing is spilled here; the option alone brings the instruction in.
TEST(SpillCode, ComputesTheBaseOfScratchMemoryOnce) {
    const lir_text::CKernel kernel("USEREG r20\n end");
    CRegisterPasses passes(kernel);
    ASSERT_EQ(passes.BuildInterference(), kSuccess);
    // The second round expects the same text as the first: the base is already known, so no
    // further instruction is added.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(InsertSpillCode(kernel.GetFunctions(), kernel.GetDecomposer(),
                      kernel.GetSymbols(), passes.GetInterference(), Ktl::CSparseSet<CAllocator>(),
                      {.recalculatesScratchBase = true}),
            kSuccess);
        EXPECT_EQ(kernel.Print(), kernel.Normalize(R"(
            r21 = RECALC_SCRATCH_PTR_nomask r0
            USEREG r20
            end
        )"));
    }
    // The symbols remember the register, the first number behind r20, and this is how later calls
    // can find it.
    EXPECT_EQ(kernel.GetSymbols().scratchPointer, 21u);
}

// Lets the first allocation fail, then the second, and so on, until a run gets through without
// reaching the one that was to fail.
TEST(SpillCode, ReportsALackOfMemory) {
    uint32_t result = kSuccess;
    // The result starts out as success, so the test for number 1 is what lets the loop begin.
    for (uint32_t number = 1; number == 1 || !Succeeded(result); ++number) {
        // Made anew each time, because an insertion that failed may have changed the kernel in
        // part.
        const lir_text::CKernel kernel(
            "r20 = IADD r1, 1\n f21 = ICMP_gt r20, 0\n if f21\n endif\n end");
        CRegisterPasses passes(kernel);
        ASSERT_EQ(passes.BuildInterference(), kSuccess);
        SRegisterAllocation allocation;
        // A register and a flag, so that the ways into memory and into registers both meet
        // failures.
        allocation.spilled.Add(20);
        allocation.spilled.Add(21);
        // Switched on after the setup, so that only allocations within InsertSpillCode are
        // counted.
        sim::FailAllocation(number);
        result = InsertSpillCode(kernel.GetFunctions(), kernel.GetDecomposer(), kernel.GetSymbols(),
            passes.GetInterference(), allocation.spilled, {});
        // Switched off before the check, which may allocate too. When no allocation was refused
        // the result must be success, and that ends the loop.
        const bool hasFailed = sim::StopFailingAllocations();
        ASSERT_EQ(result, hasFailed ? kOutOfMemory : kSuccess) << "allocation " << number;
    }
}

} // namespace
} // namespace Dovr3D
