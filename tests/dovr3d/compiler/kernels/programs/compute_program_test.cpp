/*
 * Runs small compute shaders for one group and compares what they leave in u0 and in group memory
 * with values worked out here for each thread index. The parameterized tests write only a body and
 * take pointers and thread index from the fixture, while the plain ones bring their whole text.
 * Constants and input memory have to be set before RunGroup, and counters and group memory are
 * read after it. The last tests look at the dispatch: its width, thread counters, barrier and
 * memory size.
 */
#include <gtest/gtest.h>

#include "dovr3d/compiler/kernels/programs/compute_kernel.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace shader_run;

std::string Number(uint32_t value) {
    return std::to_string(value);
}

// ---- On every generation

using ComputeProgram = ComputeTest;

constexpr const char* kThreadNumbers =
    "dcl v1.xyz, threadid \n dcl v2.xyz, groupid \n dcl v3.y, threadidingroup \n dcl c1 \n";
// Kept apart from the declarations so that the generation 6 test can put its own pointer setup
// between the two. It expects ptr1 to point to the thread's vector already.
constexpr const char* kShowThreadNumbers = R"(mov r1.xyz, v1
    iadd r1.w, v2.z, v3.y
    iadd r1.w, r1.w, c1.y
    ptr_store ptr1, r1)";

// For a group of 5 by 4 by 3 threads at position (2, 3, 7), whose first thread is (10, 12, 21).
// Thread 33 is at (3, 2, 1) in its group, which gives (13, 14, 22). The last component adds the
// group's z, 7, the row within the group, 2, and 1000 from c1.y, so 1009.
SVector GetThreadNumbers(uint32_t i) {
    return Ints(10 + i % 5, 12 + i / 5 % 4, 21 + i / 20, 1007 + i / 5 % 4);
}

TEST_P(ComputeProgram, NumbersItsThreads) {
    CComputeKernel kernel = Compile(kThreadNumbers, kShowThreadNumbers);
    kernel.constants[1] = Ints(0, 1000, 0, 0);
    kernel.RunGroup({2, 3, 7});
    ExpectVectors(kernel, GetThreadNumbers);
}

// Every third thread calls twice. Each then reads what all have added, and its neighbour's share.
TEST_P(ComputeProgram, SumsInGroupMemoryThroughASubroutine) {
    // The remainder of i / 3 goes to r2.x. Threads where it is 0 call twice and end with 2i and a
    // count of 2, the others with i and 101. Without the barrier a thread could read the sum or
    // its neighbour's share before they are written.
    CComputeKernel kernel = Compile("dcl gm0[16], raw, 4 \n dcl gm1[1024], raw, 4", R"(
        mov r1, 0
        udiv r2.y, r2.x, v0.x, 3
        if_z r2.x
            call l1
        else
            mov r1.y, 100
        endif
        call l1
        ptr_make ptr3, gm1
        ptr_add ptr3, ptr3, r0.x
        ptr_store ptr3.x, r1.x
        sync_sub3
        ptr_make ptr2, gm0
        ptr_ld r1.z, ptr2.y
        ptr_ld r1.w, ptr3.x
        ptr_add ptr3, ptr3, 16
        ptr_ld r1.w, ptr3.x
        ptr_store ptr1, r1
        ret
        label l1
        iadd r1.x, r1.x, v0.x
        iadd r1.y, r1.y, 1
        ptr_make ptr2, gm0
        ptr_add ptr2, ptr2, 4
        ptr_fetch_add r2.y, ptr2, v0.x
        ret)");
    kernel.RunGroup();
    // The last thread reads one vector past the shares, at byte 960 of gm1, where nobody has
    // written, hence the 0. The whole sum is 1770 plus 570 for the second calls, 2340.
    const auto share = [](uint32_t i) { return i >= kThreads ? 0 : i % 3 ? i : 2 * i; };
    uint32_t sum = 0;
    for (uint32_t i = 0; i < kThreads; ++i)
        sum += share(i);
    ExpectVectors(
        kernel, [&](uint32_t i) { return Ints(share(i), i % 3 ? 101 : 2, sum, share(i + 1)); });
    EXPECT_EQ(kernel.ReadGroupMemory(4), sum);
}

// It computes nothing with them that would tell which channels they belong to.
TEST_P(ComputeProgram, ExchangesValuesInASubroutine) {
    // The number of swaps is (i + 8) / 16, so it changes in the middle of sixteen channels:
    // threads 0 to 7 swap nothing and 8 to 15 once. After an odd number r1 holds what was in r2,
    // which begins at i + 5.
    CComputeKernel kernel = Compile("", R"(iadd r1, v0.x, (1, 2, 3, 4)
        iadd r2, v0.x, (5, 6, 7, 8)
        iadd r3.x, v0.x, 8
        shr r3.x, r3.x, 4
        call l1
        ptr_store ptr1, r1
        ret
        label l1
        loop
            breakp_z r3.x
            iadd r3.x, r3.x, -1
            mov r4, r1
            mov r1, r2
            mov r2, r4
        endloop
        ret)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) {
        const uint32_t first = (i + 8) / 16 % 2 ? i + 5 : i + 1;
        return Ints(first, first + 1, first + 2, first + 3);
    });
}

// One way and the other.
TEST_P(ComputeProgram, SharesPredicatesWithASubroutine) {
    // The subroutine uses the caller's p0.x and replaces p0.y. Thread 2 enters with p0.y set but
    // returns with it clear, so its z stays 2. Thread 4 has it the other way round and gets 104.
    CComputeKernel kernel = Compile("", R"(mov r1, v0.x
        and r2, v0.x, (1, 2, 4, 8)
        isetp_ne p0.xy, r2, 0
        call l1
        (p0.x) iadd r1.y, r1.y, 100
        (p0.y) iadd r1.z, r1.z, 100
        ptr_store ptr1, r1
        ret
        label l1
        (p0.x) iadd r1.x, r1.x, 100
        isetp_ne p0.y, r2.z, 0
        ret)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) {
        const uint32_t odd = i + (i & 1 ? 100 : 0);
        return Ints(odd, odd, i + (i & 4 ? 100 : 0), i);
    });
}

// The first operand lands in the lowest bits. Unpacking goes in the same order, so z is the third
// byte, 3, and w the upper half, i. The parts written to r2 are not looked at.
TEST_P(ComputeProgram, PacksAndUnpacks) {
    CComputeKernel kernel = Compile("", R"(pack8 r1.x, v0.x, 2, 3, 4
        pack16 r1.y, 7, v0.x
        unpack8 r2.x, r2.y, r1.z, r2.z, r1.x
        unpack16 r2.x, r1.w, r1.y
        ptr_store ptr1, r1)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) { return Ints(0x04030200 + i, i << 16 | 7, 3, i); });
}

// The subroutine needs the whole header, though few channels call it.
TEST_P(ComputeProgram, KeepsArraysInScratchMemory) {
    // Threads whose i & 6 is 0 call the subroutine, which puts 5 in w. For thread 1 that equals i
    // + 4 anyway, but thread 9 would have 13 there without the call.
    CComputeKernel kernel = Compile("dcl r0[4]", R"(mov r0[0], 5
        iadd r0[1], v0.x, (1, 2, 3, 4)
        and r1.x, v0.x, 1
        mov r2, r0[r1.x]
        and r1.y, v0.x, 6
        if_z r1.y
            call l1
        endif
        ptr_store ptr1, r2
        ret
        label l1
        mov r2.w, r0[0].x
        ret)");
    kernel.RunGroup();
    ExpectVectors(kernel,
        [](uint32_t i) { return i % 2 ? Ints(i + 1, i + 2, i + 3, i & 6 ? i + 4 : 5) : Ints(5); });
}

// The addition reads and writes the same element through a varying index and may change only y,
// from 2 to 7. The other three components must survive it.
TEST_P(ComputeProgram, KeepsConstantsInAnArray) {
    CComputeKernel kernel = Compile("dcl r0[4] \n dcl c0", R"(and r1.x, v0.x, 3
        mov r0[r1.x], c0
        iadd r0[r1.x].y, r0[r1.x], 5
        ptr_store ptr1, r0[r1.x])");
    kernel.constants[0] = Ints(1, 2, 3, 4);
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t) { return Ints(1, 7, 3, 4); });
}

// The upper half of 32 threads has its flags in the upper half of a register.
TEST_P(ComputeProgram, KeepsPredicatesAcrossAConditional) {
    // No channel enters the empty conditional, as r7 is zero. The predicate is set before it and
    // used only after it, so a flag lost on the way would swap the 5 and the i in x.
    CComputeKernel kernel = Compile("", R"(and r3, v0.x, (1, 2, 4, 8)
        isetp_ne p0.x, r3, 0
        mov r7, 0
        mov r2, v0.x
        if_nz r7.x
        endif
        (!p0.x) mov r2.x, 5
        ptr_store ptr1, r2)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) { return Ints(i % 2 ? i : 5, i, i, i); });
}

// Behind the barrier the values come back in a loop, where fills mind the channels that run.
TEST_P(ComputeProgram, SpillsKeepTheirValues) {
    // All 36 vectors are loaded before the barrier and used after it, so 144 values per thread are
    // alive at once. Odd threads go round the loop twice and must find the values unchanged the
    // second time.
    constexpr uint32_t kValues = 36;
    std::string body = "ptr_add ptr2, ptr1, 2048 \n";
    for (uint32_t i = 4; i < 4 + kValues; ++i)
        body += "ptr_ld r" + Number(i) + ", ptr2 \n ptr_add ptr2, ptr2, 16 \n";
    body += "sync_sub9 \n mov r1, 0 \n and r2.x, v0.x, 1 \n loop \n";
    for (uint32_t i = 4; i < 4 + kValues; ++i)
        body += "iadd r1, r1, r" + Number(i) + "\n";
    body += "breakp_z r2.x \n mov r2.x, 0 \n endloop \n ptr_store ptr1, r1";
    CComputeKernel kernel = Compile("", body);
    // Each word holds its own index. The farthest load, by thread 59 of its 36th vector, ends at
    // word 379, below the 384 filled here.
    for (uint32_t word = 0; word < 4 * (kThreads + kValues); ++word)
        std::memcpy(&kernel.GetView(0)[2048 + 4 * word], &word, sizeof word);
    kernel.RunGroup();
    EXPECT_NE(kernel.scratchMessages, 0u);
    for (uint32_t word = 0; word < 4 * kThreads; ++word) {
        // The vector number k that a thread loads holds word + 4k, and k runs from 0 to 35. For
        // word 5 this is 36 * 5 + 4 * 630 = 2700, doubled to 5400 because thread 1 is odd.
        const uint32_t sum = kValues * word + 4 * (kValues * (kValues - 1) / 2);
        ASSERT_EQ(kernel.Read(0, word), word / 4 % 2 ? 2 * sum : sum) << word;
    }
}

// With 32 threads the registers run out where flags are joined. Those that the join works in are no
// value that memory could keep.
TEST_P(ComputeProgram, FindsRoomBesideFlags) {
    // r5 is zero, so the loop is left at its first break and serves only to keep values alive. The
    // first exchange returns the 0 that memory started with, so r1.x is 0 and the final x is just
    // the i + 2 from r2.x.
    CComputeKernel kernel = Compile("dcl u1, buffer, raw", R"(ptr_make ptr4, u1
        ptr_add ptr4, ptr4, r0.x
        mov ptr2, ptr1
        mov ptr3, ptr4
        imad r1, v0.x, (1, 3, 5, 7), 1
        imad r2, v0.x, (1, 3, 5, 7), 2
        imad r3, v0.x, (1, 3, 5, 7), 3
        mov r5, 0
        call l1
        ptr_fetch_cmpxchg r3.x, ptr1, r1.x, 0
        ptr_store ptr2.x, r3
        iadd r1, r1, r2
        ptr_store ptr1, r1
        ret
        label l1
        ptr_fetch_cmpxchg r1.x, ptr1, r3.x, 0
        ptr_fetch_cmpxchg r3.x, ptr1, r1.x, 0
        loop
            breakp_z r5.x
            iadd r3, r1, r1.x
            breakp_z r5.y
            ptr_fetch_add r2.x, ptr3, r1.x
            movc_z ptr2, r5.z, ptr1, ptr4
            ptr_store ptr3.x, r1
            iadd r1, r3, r3.x
        endloop
        ret)");
    kernel.RunGroup();
    ExpectVectors(
        kernel, [](uint32_t i) { return Ints(i + 2, 6 * i + 3, 10 * i + 3, 14 * i + 3); });
}

INSTANTIATE_TEST_SUITE_P(
    Later, ComputeProgram, testing::ValuesIn(kLaterComputeCases), NameComputeCase);
INSTANTIATE_TEST_SUITE_P(
    Generation6, ComputeProgram, testing::ValuesIn(kGeneration6ComputeCases), NameComputeCase);

// With defersSize the shader must give the same numbers as NumbersItsThreads, though x, y and z of
// a thread depend on the group's size.
TEST(ComputeGeneration6, TakesTheSizeOfItsGroupFromThePayload) {
    const std::string text = std::string(kThreadNumbers) + R"(dcl v0.x, threadindex
        dcl r0-r1
        dcl ptr1
        dcl u0, buffer, raw
        shl r0.x, v0.x, 4
        ptr_make ptr1, u0
        ptr_add ptr1, ptr1, r0.x
        )" + kShowThreadNumbers;
    for (const uint32_t width : {8u, 16u}) {
        CComputeKernel kernel(text, {5, 4, 3}, {.generation = kGeneration6},
            {.generation6Width = width, .defersSize = true});
        kernel.constants[1] = Ints(0, 1000, 0, 0);
        kernel.RunGroup({2, 3, 7});
        for (uint32_t word = 0; word < 4 * 60; ++word)
            ASSERT_EQ(kernel.Read(0, word), GetThreadNumbers(word / 4).bits[word % 4]) << word;
    }
    // Asking for a width is refused with the default setup.
    EXPECT_EQ(
        CComputeKernel("", {8, 1, 1}, {}, {.generation6Width = 8}).GetResult(), kInvalidRequest);
}

// ---- From generation 7 on

using ComputeDispatch = ComputeTest;

// gm1 lies behind the 16 bytes of gm0, so the sum, 1770, is at 16 + 4 = 20. The barrier stands in
// the subroutine and must hold the threads back before the caller loads.
TEST_P(ComputeDispatch, SumsInGroupMemoryBehindABarrier) {
    CComputeKernel kernel = Compile("dcl gm0[16], raw, 4 \n dcl gm1[16], raw, 4", R"(call l1
        ld_raw r1, 0, gm1
        store_raw u0, r0.x, r1
        ret
        label l1
        atomic_add gm1, 4, v0.x
        sync_sub3
        ret)");
    kernel.RunGroup();
    constexpr uint32_t kSum = kThreads * (kThreads - 1) / 2;
    ExpectVectors(kernel, [](uint32_t) { return Ints(0, kSum, 0, 0); });
    const SComputeDispatch& dispatch = kernel.GetDispatch();
    EXPECT_EQ(kernel.ReadGroupMemory(20), kSum);
    // Every hardware thread of the group is counted twice, although the text has a single sync.
    EXPECT_EQ(kernel.barriers, 2 * dispatch.threadsPerGroup);
    EXPECT_TRUE(dispatch.needsGroupBarrier);
    EXPECT_EQ(dispatch.sharedMemorySize, 32u);
    EXPECT_EQ(dispatch.barrierRegister != 0, GetParam().hasWorkarounds);
}

INSTANTIATE_TEST_SUITE_P(
    Later, ComputeDispatch, testing::ValuesIn(kLaterComputeCases), NameComputeCase);

TEST(ComputeWidths, FollowTheSizeOfTheGroup) {
    // More values than sixteen channels have room for.
    std::string crowded = "dcl r0-r16 \n dcl u0, buffer, raw \n";
    for (uint32_t i = 0; i < 17; ++i)
        crowded += "ld_raw r" + Number(i) + ", " + Number(16 * i) + ", u0 \n";
    // The stores come only after the last load, so all 17 vectors, 68 values, are alive at the
    // same time.
    for (uint32_t i = 0; i < 17; ++i)
        crowded += "store_raw u0, " + Number(32 * i) + ", r" + Number(i) + "\n";
    // The counters hold the highest number, not the count: 600 threads at 16 need 38 hardware
    // threads, so 37. At width 8, 1024 threads need 128, which is spread over two counters as 2 *
    // 64. With a barrier 900 threads would need 57 at width 16, and 32 is chosen, which needs 29.
    const struct {
        uint32_t size;
        std::string text;
        uint32_t width;
        CSize lastThread;
    } kCases[] = {{64, "", 16, {0, 0, 3}}, {1024, "", 16, {0, 0, 63}},
        {1024, "dcl r0 \n call l1 \n ret \n label l1 \n mov r0, 1 \n ret", 16, {0, 0, 63}},
        {1024, crowded, 8, {1, 0, 63}}, {600, "sync_sub1", 16, {0, 0, 37}},
        {900, "sync_sub1", 32, {0, 0, 28}}};
    for (const auto& [size, text, width, lastThread] : kCases) {
        const CComputeKernel kernel(
            text, {size, 1, 1}, {.options = kAsWritten}, {.threadsAtOnce = 64});
        EXPECT_EQ(kernel.GetDispatch().simdWidth, width) << size << text;
        EXPECT_EQ(kernel.GetDispatch().threadCounterMaximums, lastThread) << size << text;
    }
    // On generation 6 a kernel without a requested width is refused.
    EXPECT_EQ(
        CComputeKernel("", {8, 1, 1}, {.generation = kGeneration6}).GetResult(), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
