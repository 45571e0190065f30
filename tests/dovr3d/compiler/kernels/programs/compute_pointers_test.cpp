// What compute shaders reach through pointers, and with how many messages.
#include <gtest/gtest.h>

#include "dovr3d/compiler/kernels/programs/compute_kernel.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using namespace shader_run;

// Results go through ptr1, which for 60 threads covers bytes 0 to 959 of u0, so no thread writes
// over the pattern while another still reads it.
constexpr uint32_t kPattern = 4096; // where u0 has one

// Without the division the bytes would repeat every 256 addresses. With it byte 0 is 0 and byte
// 256 is 4, so a load that is off by such a distance shows.
uint8_t GetByte(uint32_t address) {
    return uint8_t(address * 7 + address / 64);
}
// The lowest address goes to the lowest bits: bytes 0, 7, 14 and 21 make GetBytes(0) equal to
// 0x150E0700. With a count of 2 the upper half stays zero, as the 16-bit loads expect. A count
// above 4 would shift past the 32 bits.
uint32_t GetBytes(uint32_t address, uint32_t count = 4) {
    uint32_t value = 0;
    for (uint32_t i = 0; i < count; ++i)
        value |= uint32_t{GetByte(address + i)} << 8 * i;
    return value;
}
// The pattern must be in u0 before the threads start. Its 2048 bytes are enough for the farthest
// load here, the vector of thread 59, which ends at byte 959 of the pattern.
void RunWithPattern(CComputeKernel& kernel) {
    for (uint32_t address = 0; address < 2048; ++address)
        kernel.GetView(0)[kPattern + address] = GetByte(address);
    kernel.RunGroup();
}

// ---- On every generation

using ComputePointers = ComputeTest;

// The three addresses differ in what can be known of them: v0.x gives any alignment and another
// one per channel, 7 is the same odd offset for all, and r0.x is a multiple of 16. A swizzle on
// the pointer picks the doubleword, so ptr3.wy reads at 12 and then at 4.
TEST_P(ComputePointers, LoadAtEveryAlignment) {
    CComputeKernel kernel = Compile("", R"(ptr_add ptr2, ptr0, 4096
        ptr_add ptr3, ptr2, v0.x
        ptr_ld r1.xy, ptr3.wy
        ptr_add ptr3, ptr2, 7
        ptr_ld r1.z, ptr3.z
        ptr_add ptr3, ptr2, r0.x
        ptr_ld r2, ptr3
        iadd r1.w, r2.y, r2.w
        ptr_store ptr1, r1)");
    RunWithPattern(kernel);
    ExpectVectors(kernel, [](uint32_t i) {
        return Ints(GetBytes(i + 12), GetBytes(i + 4), GetBytes(15),
            GetBytes(16 * i + 4) + GetBytes(16 * i + 12));
    });
}

// Pointers are stored side by side and the second is loaded again. Had ptr0 come back in its
// place, the load would find the word of thread 0, which is 0, and not i.
TEST_P(ComputePointers, ComeBackFromEachPlaceInMemory) {
    CComputeKernel kernel = Compile("", R"(ptr_add ptr2, ptr0, 4096
        ptr_add ptr2, ptr2, r0.x
        ptr_store ptr2.x, ptr0
        ptr_store ptr2.y, ptr1
        ptr_store ptr1.x, v0.x
        ptr_ld ptr3, ptr2.y
        ptr_ld r1.y, ptr3.x
        ptr_store ptr1.y, r1)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) { return Ints(i, i, 0, 0); });
}

// It is aligned on one way only, or only at first.
TEST_P(ComputePointers, DoNotTrustWhatIsSometimesAligned) {
    // Four ways to lose alignment, one for each component of r1: a predicated move, a branch, a
    // second round of a loop, and a subroutine called with two pointers. Odd threads load at 1, 2
    // and 3 and even ones at 0. The second call overwrites what the first loaded, so w is from
    // offset 5 for all.
    CComputeKernel kernel = Compile("", R"(ptr_add ptr2, ptr0, 4096
        ptr_add ptr3, ptr2, 1
        and r2.x, v0.x, 1
        isetp_eq p0.x, r2.x, 0
        (p0.x) mov ptr3, ptr2
        ptr_ld r1.x, ptr3.x
        mov ptr3, ptr2
        if_nz r2.x
            ptr_add ptr3, ptr3, 2
        endif
        ptr_ld r1.y, ptr3.x
        mov ptr3, ptr2
        loop
            ptr_ld r1.z, ptr3.x
            breakp_z r2.x
            mov r2.x, 0
            ptr_add ptr3, ptr3, 3
        endloop
        call l1
        ptr_add ptr2, ptr2, 5
        call l1
        ptr_store ptr1, r1
        ret
        label l1
        ptr_ld r1.w, ptr2.x
        ret)");
    RunWithPattern(kernel);
    ExpectVectors(kernel, [](uint32_t i) {
        return Ints(GetBytes(i % 2), GetBytes(i % 2 * 2), GetBytes(i % 2 * 3), GetBytes(5));
    });
}

// Odd threads get a pointer to u1 and even ones to u0, so neighbouring channels of one message
// need different surfaces. The atomic returns i and leaves i + 100, which the load after it must
// already see. The comparison with ptr3 gives -1 only for pointers into u1.
TEST_P(ComputePointers, ServeChannelsThatPointIntoDifferentSurfaces) {
    CComputeKernel kernel = Compile("dcl u1, buffer, raw \n dcl v1.z, groupid", R"(ptr_make ptr3, u1
        and r1.x, v0.x, 1
        movc_nz ptr2, r1.x, ptr3, ptr0
        ptr_add ptr2, ptr2, r0.x
        ptr_store ptr2.xy, v0.x
        ptr_fetch_add r1.y, ptr2, 100
        ptr_ld r1.xz, ptr2.yxx
        ptr_setp_ge r1.w, ptr2, ptr3
        iadd r1.y, r1.y, r1.x
        iadd r1.y, r1.y, v1.z
        ptr_store ptr2.yzw, r1)");
    kernel.RunGroup({0, 0, 9});
    // The places a thread did not choose must still be zero, so a write that went to both surfaces
    // fails as well.
    for (const uint32_t view : {0u, 1u}) {
        const auto expected = [&](uint32_t i) {
            return i % 2 == view ? Ints(i + 100, 2 * i + 9, i + 100, view ? -1 : 0) : Ints(0);
        };
        ExpectVectors(kernel, expected, view);
    }
}

// Each round a thread goes on to the other surface, and threads leave after different rounds. The
// first channels have nothing to do.
TEST_P(ComputePointers, ChangeSurfacesInLoopsBranchesAndSubroutines) {
    // The counter in r2.x runs down from i % 8, and its lowest bit picks the surface. Thread 7
    // sees 6, 5, 4, 3, 2, 1, 0: four rounds add 10 in u0 and three add 1 in u1. The last round
    // that does anything has the counter at 0, so ptr2 ends on u0 and the load after the loop
    // reads there.
    CComputeKernel kernel = Compile("dcl u1, buffer, raw", R"(ptr_make ptr3, u1
        ptr_add ptr3, ptr3, r0.x
        mov ptr2, ptr1
        and r2.x, v0.x, 7
        mov r1, 0
        loop
            breakp_z r2.x
            iadd r2.x, r2.x, -1
            and r2.y, r2.x, 1
            movc_nz ptr2, r2.y, ptr3, ptr1
            if_nz r2.y
                call l1
                continue
            endif
            ptr_fetch_add r2.z, ptr2, 10
            iadd r1.y, r1.y, r2.z
        endloop
        ptr_ld r1.z, ptr2.x
        ptr_store ptr1.yz, r1
        ret
        label l1
        ptr_fetch_add r2.z, ptr2, 1
        ret)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) {
        // The even numbers below i % 8 are the rounds in u0. For thread 7 that is 4, so the word
        // ends at 40, and the values found on the way, 0, 10, 20 and 30, add up to 60.
        const uint32_t rounds = (i % 8 + 1) / 2;
        return Ints(10 * rounds, 5 * rounds * (rounds - 1), 10 * rounds, 0);
    });
    ExpectVectors(
        kernel, [](uint32_t i) { return Ints(i % 8 / 2, 0, 0, 0); }, 1);
}

// A constant chooses the surface: for all channels, in a branch, and in a subroutine. The first
// channel takes part in neither of the last two.
TEST_P(ComputePointers, TakeASurfaceThatAllChannelsShare) {
    CComputeKernel kernel = Compile("dcl u1, buffer, raw \n dcl c0", R"(ptr_make ptr3, u1
        movc_nz ptr2, c0.x, ptr3, ptr0
        ptr_add ptr2, ptr2, r0.x
        ptr_store ptr2.x, v0.x
        and r2.x, v0.x, 1
        if_nz r2.x
            ptr_make ptr4, u0
            ptr_make ptr5, u1
            movc_z ptr2, c0.y, ptr5, ptr4
            ptr_add ptr2, ptr2, r0.x
            ptr_store ptr2.y, 2
            call l1
        endif
        ret
        label l1
        ptr_make ptr4, u0
        ptr_make ptr5, u1
        movc_z ptr2, c0.z, ptr5, ptr4
        ptr_add ptr2, ptr2, r0.x
        ptr_store ptr2.z, 3
        ret)");
    // With these values the three selections agree on u1: movc_nz takes its first pointer for 1,
    // and movc_z takes its first for 0. That is why u0 has to stay zero throughout.
    kernel.constants[0] = Ints(1, 0, 0, 0);
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t) { return Ints(0); });
    ExpectVectors(
        kernel, [](uint32_t i) { return Ints(i, i % 2 * 2, i % 2 * 3, 0); }, 1);
}

// The last round of the loop chooses, which is another one for each channel. What the subroutine
// does between says nothing of that.
TEST_P(ComputePointers, TakeTheSurfaceThatALoopHasChosenForEachChannel) {
    // The round count is ((i + 1) ^ 1) & 3, which is 0, 3, 2, 1 for threads 0 to 3 and then
    // repeats. Only every fourth thread skips the move to ptr1 and keeps its pointer into u1.
    CComputeKernel kernel = Compile("dcl u1, buffer, raw \n dcl c0", R"(ptr_make ptr2, u1
        ptr_add ptr2, ptr2, r0.x
        mov r1, 0
        iadd r2.x, v0.x, 1
        xor r2.x, r2.x, 1
        and r2.x, r2.x, 3
        loop
            breakp_z r2.x
            iadd r2.x, r2.x, -1
            mov ptr2, ptr1
        endloop
        call l1
        movc_z ptr2, c0.x, ptr2, ptr1
        ptr_store ptr2, r1
        ret
        label l1
        if_nz v0.x
            mov r1.x, 1
            if_nz v0.x
                mov r1.y, 2
            endif
            if_nz v0.x
                mov r1.z, v0.x
            endif
        endif
        ret)");
    // Zero makes the movc_z behind the call keep ptr2, the choice of the loop. Any other value
    // would send all threads to u0.
    kernel.constants[0] = Ints(0);
    kernel.RunGroup();
    for (const uint32_t view : {0u, 1u}) {
        const auto isHere = [&](uint32_t i) { return (i % 4 ? 0 : 1) == view; };
        // Thread 0 leaves the subroutine with r1 still zero, so it writes zeros to u1 and is
        // expected as such in both views.
        ExpectVectors(
            kernel, [&](uint32_t i) { return i && isHere(i) ? Ints(1, 2, i, 0) : Ints(0); }, view);
    }
}

// Here no address depends on the thread. With 5 in c0.x the first pointer is 20 bytes on, so w and
// y are read at 32 and 24. The last is 5 bytes on and therefore not aligned.
TEST_P(ComputePointers, ReadOnePlaceForAllChannels) {
    CComputeKernel kernel = Compile("dcl c0", R"(ptr_add ptr2, ptr0, 4096
        shl r2.x, c0.x, 2
        ptr_add ptr3, ptr2, r2.x
        ptr_ld r1.xy, ptr3.wy
        ptr_ld r1.z, ptr2.z
        ptr_add ptr3, ptr2, c0.x
        ptr_ld r1.w, ptr3.x
        ptr_store ptr1, r1)");
    kernel.constants[0] = Ints(5);
    RunWithPattern(kernel);
    ExpectVectors(kernel,
        [](uint32_t) { return Ints(GetBytes(32), GetBytes(24), GetBytes(8), GetBytes(5)); });
}

TEST_P(ComputePointers, ChangeMemoryAtomically) {
    // The number is both the operation given to ComputeAtomic and the kilobyte of u1 that the case
    // uses, so the list must stay in order and without gaps. Eleven cases end at 11264, within the
    // 16384 bytes of the surface.
    const struct {
        const char* instruction;
        uint32_t operation; // of ComputeAtomic
    } kCases[] = {{"add r1.x, ptr2, r2.x", 0}, {"add r1.x, ptr2, -r2.x", 1},
        {"imax r1.x, ptr2, r2.x", 2}, {"imin r1.x, ptr2, r2.x", 3}, {"umax r1.x, ptr2, r2.x", 4},
        {"umin r1.x, ptr2, r2.x", 5}, {"and r1.x, ptr2, r2.x", 6}, {"or r1.x, ptr2, r2.x", 7},
        {"xor r1.x, ptr2, r2.x", 8}, {"xchg r1.x, ptr2, r2.x", 9},
        {"cmpxchg r1.x, ptr2, r2.x, 5", 10}};
    // Each leaves what it made and what it found in a kilobyte of its own.
    std::string body = "iadd r2.x, v0.x, -30 \n ptr_make ptr2, u1 \n ptr_add ptr2, ptr2, r0.x \n";
    // The operand i - 30 is negative for half of the threads, which tells signed from unsigned
    // comparisons: for thread 10, imax leaves 10 but umax leaves the bits of -20. Moving ptr2 on
    // by 1024 at the end of each case is what keeps the cases apart.
    for (const auto& test : kCases) {
        body += std::string("ptr_store ptr2.x, v0.x \n ptr_fetch_") + test.instruction +
                "\n ptr_store ptr2.y, r1.x \n ptr_add ptr2, ptr2, 1024 \n";
    }
    CComputeKernel kernel = Compile("dcl u1, buffer, raw", body);
    kernel.RunGroup();
    for (const auto& [instruction, operation] : kCases) {
        for (uint32_t i = 0; i < kThreads; ++i) {
            // Counted in words: 1024 bytes are 256 words, and each thread has a vector of 4. The
            // first word holds the result and the second what the atomic returned, which is the i
            // stored before.
            const uint32_t word = 256 * operation + 4 * i;
            ASSERT_EQ(kernel.Read(1, word), ComputeAtomic(operation, i, i - 30, 5)) << instruction;
            ASSERT_EQ(kernel.Read(1, word + 1), i) << instruction;
        }
    }
}

// A pointer to u0 goes through gm1 and must come back usable, with the same distance from ptr0 and
// equal to ptr1. Sixty vectors take 960 of the 1024 bytes.
TEST_P(ComputePointers, LieInGroupMemory) {
    CComputeKernel kernel = Compile("dcl gm0[8], raw, 4 \n dcl gm1[1024], raw, 4", R"(
        ptr_make ptr2, gm1
        ptr_add ptr2, ptr2, r0.x
        ptr_store ptr1.x, v0.x
        ptr_store ptr2.x, ptr1
        ptr_ld ptr3, ptr2.x
        ptr_ld r1.y, ptr3.x
        ptr_sub r1.z, ptr3, ptr0
        ptr_setp_eq r1.w, ptr3, ptr1
        ptr_store ptr1.yzw, r1)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) { return Ints(i, i, 16 * i, -1); });
    // gm1 begins behind the 8 bytes of gm0. What thread 3 stored there is 48, so a pointer into u0
    // lies in memory as its plain byte offset.
    EXPECT_EQ(kernel.ReadGroupMemory(8 + 16 * 3), 16u * 3);
}

// Ten of them: the offsets of the last two come in a second register.
TEST_P(ComputePointers, FindTheGroupMemoryThatTheDispatchPlaces) {
    // The blocks are declared by number from 1, as gm0 comes from the text. Only odd threads write
    // to gm10, and they do so in a subroutine, so its offset must still be at hand there.
    const auto declare = [](CShader& shader) {
        for (uint32_t block = 1; block <= 10; ++block)
            static_cast<CComputeShader&>(shader).DeclareExternalGroupMemory(block, 4);
    };
    CComputeKernel kernel = Compile("dcl gm0[16], raw, 4 \n dcl c0", R"(ptr_make ptr2, gm1
        ptr_store ptr2.x, c0.x
        ptr_make ptr2, gm3
        ptr_store ptr2.x, 3
        and r2.x, v0.x, 1
        if_nz r2.x
            call l1
        endif
        ret
        label l1
        ptr_make ptr2, gm10
        ptr_store ptr2.x, 10
        ret)",
        declare);
    kernel.constants[0] = Ints(1);
    // Entry n is for block n + 1 and counts from the end of the 16 bytes of gm0. So gm1 is at 16,
    // gm3 at 16 + 20 = 36 and gm10 at 16 + 100 = 116.
    kernel.dispatchOffsets = {0, 8, 20, 24, 28, 32, 36, 40, 44, 100};
    kernel.RunGroup();
    EXPECT_EQ(kernel.ReadGroupMemory(16), 1u);
    EXPECT_EQ(kernel.ReadGroupMemory(36), 3u);
    EXPECT_EQ(kernel.ReadGroupMemory(116), 10u);
}

// All have written before any reads.
TEST_P(ComputePointers, GiveEachThreadMemoryOfItsOwn) {
    // If two threads shared a place, the later write would have replaced the earlier one by the
    // time the barrier lets them read, and one of them would find a number that is not its own.
    CComputeKernel kernel = Compile("dcl tm0[4], raw, 4 \n dcl tm1[12], raw, 4", R"(
        ptr_make ptr2, tm0
        ptr_make ptr3, tm1
        iadd r1, v0.x, (100, 200, 300, 400)
        ptr_store ptr2.x, r1.w
        ptr_store ptr3.xyz, r1
        sync_sub3
        ptr_ld r2.xyz, ptr3
        ptr_ld r2.w, ptr2.x
        ptr_store ptr1, r2)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) { return Ints(i + 100, i + 200, i + 300, i + 400); });
}

INSTANTIATE_TEST_SUITE_P(
    Later, ComputePointers, testing::ValuesIn(kLaterComputeCases), NameComputeCase);
INSTANTIATE_TEST_SUITE_P(
    Generation6, ComputePointers, testing::ValuesIn(kGeneration6ComputeCases), NameComputeCase);

// ---- From generation 7 on

using ComputeBytes = ComputeTest;

// Thread i writes at 17 i, over the doublewords' borders.
TEST_P(ComputeBytes, AreStoredAtEveryAlignment) {
    // A component of the pointer counts in units of the access: ptr2.z is 8 bytes on for a
    // doubleword but 2 for a byte, and ptr2.y is 2 for a 16-bit store. That last one lands at 7 +
    // 2 = 9. Adding i, which is below 60, changes only the lowest byte of each constant.
    CComputeKernel kernel = Compile("", R"(ptr_add ptr2, ptr1, v0.x
        iadd r1, v0.x, (0x01020300, 0x05060700, 0x090A0B00, 0x0D0E0F00)
        ptr_store ptr2.yw, r1
        ptr_store8 ptr2.xz, r1
        ptr_add ptr2, ptr2, 7
        ptr_store16 ptr2.y, r1.z)");
    kernel.RunGroup();
    for (uint8_t i = 0; i < kThreads; ++i) {
        const auto first = kernel.GetView(0).begin() + 17 * i;
        // The zeros are bytes that no store may touch, among them the one before the next thread's
        // place at 17 (i + 1).
        const std::vector<uint8_t> expected = {
            i, 0, i, 0, i, 7, 6, 5, 0, i, 11, 0, i, 15, 14, 13, 0};
        ASSERT_EQ(std::vector(first, first + 17), expected) << int(i);
    }
}

// Narrow loads fill the rest of the register with zeros. Thread 20 reads the byte at 23, which is
// 161, and must get 161 although its top bit is set.
TEST_P(ComputeBytes, AreLoadedAtEveryAlignment) {
    CComputeKernel kernel = Compile("", R"(ptr_add ptr2, ptr0, 4096
        ptr_add ptr3, ptr2, v0.x
        ptr_ld8 r1.x, ptr3.w
        ptr_ld16 r1.yz, ptr3.xxz
        ptr_ld8 r1.w, ptr2.x
        ptr_store ptr1, r1)");
    RunWithPattern(kernel);
    ExpectVectors(kernel, [](uint32_t i) {
        return Ints(GetByte(i + 3), GetBytes(i, 2), GetBytes(i + 4, 2), GetByte(0));
    });
}

// Generation 6 is left out because it refuses byte and 16-bit stores, which ComputeMessages
// checks.
INSTANTIATE_TEST_SUITE_P(
    Later, ComputeBytes, testing::ValuesIn(kLaterComputeCases), NameComputeCase);

// ---- One hardware thread

constexpr const char* kDeclarations = R"(dcl v0.x, threadindex
    dcl r0-r1
    dcl ptr0-ptr2
    dcl u0, buffer, raw
    dcl u1, buffer, raw
    ptr_make ptr0, u0
    ptr_make ptr1, u1
    shl r0.x, v0.x, 4
    )";

// Sixteen threads at width 16 fit into one hardware thread, so message counts are not multiplied.
// Unlike in ComputeTest, ptr1 is here the start of u1.
CComputeKernel CompileForSixteen(const std::string& body, uint32_t generation) {
    return CComputeKernel(kDeclarations + body, {16, 1, 1}, {.generation = generation},
        {.generation6Width = generation == kGeneration6 ? 16u : 0});
}

// Each case loads a vector and stores it back. Two surfaces double the count of the aligned case,
// from 2 to 4 and from 8 to 16. In the last case the choice is made per thread, but v0.x + 1 is
// never 0, so all take ptr1 and one surface is served.
TEST(ComputeMessages, AreAsFewAsAlignmentAndSurfacesAllow) {
    const struct {
        const char* address;
        uint32_t generation6; // 0: refused
        uint32_t later;
    } kCases[] = {
        {"ptr_add ptr2, ptr0, r0.x", 8, 2},
        {"imad r0.x, v0.x, 12, 8 \n ptr_add ptr2, ptr0, r0.x", 8, 2},
        {"ishl r0.x, v0.x, 4 \n ptr_add ptr2, ptr0, r0.x", 0, 2},
        {"ptr_add ptr2, ptr0, v0.x", 0, 8},
        {"ptr_add ptr2, ptr0, 6", 0, 8},
        {"and r1.x, v0.x, 1 \n movc_z ptr2, r1.x, ptr0, ptr1 \n ptr_add ptr2, ptr2, r0.x", 16, 4},
        {"iadd r1.x, v0.x, 1 \n movc_z ptr2, r1.x, ptr0, ptr1", 8, 2},
    };
    for (const auto& test : kCases) {
        for (const uint32_t generation : kGenerations) {
            CComputeKernel kernel = CompileForSixteen(
                test.address + std::string("\n ptr_ld r1, ptr2 \n ptr_store ptr2, r1.yzwx"),
                generation);
            const uint32_t expected = generation == kGeneration6 ? test.generation6 : test.later;
            ASSERT_EQ(kernel.GetResult(), expected ? kSuccess : kInvalidRequest) << test.address;
            if (expected)
                kernel.RunGroup();
            // A refused kernel is not run, so its count is still 0, which is also what the table
            // has for it.
            EXPECT_EQ(kernel.buffers.messages, expected) << test.address << ", " << generation;
        }
    }
}

TEST(ComputeMessages, AreRefusedWhereThereAreNone) {
    for (const char* body : {"ptr_store8 ptr0.x, 1", "ptr_store16 ptr0.x, 1"})
        EXPECT_EQ(CompileForSixteen(body, kGeneration6).GetResult(), kInvalidRequest) << body;
    // In turn: a buffer that is not declared, a register where memory is needed, thread memory
    // that is not declared, a pointer beyond ptr2, and a store under a predicate.
    for (const char* body : {"ptr_make ptr2, u5", "ptr_make ptr2, r0", "ptr_make ptr2, tm0",
             "ptr_store ptr7.x, 1", "isetp_eq p0.x, v0.x, 0 \n (p0.x) ptr_store ptr0.x, 1"})
        EXPECT_EQ(CompileForSixteen(body, kGeneration7).GetResult(), kInvalidRequest) << body;
}

TEST(ComputeMessages, AreNotMadeWithoutMemory) {
    for (const uint32_t generation : {kGeneration6, kGeneration7}) {
        CComputeKernel kernel = CompileForSixteen(R"(and r1.x, v0.x, 1
            movc_z ptr2, r1.x, ptr0, ptr1
            ptr_add ptr2, ptr2, v0.x
            ptr_ld r1.x, ptr2.y
            ptr_fetch_add r1.x, ptr0, r1.x)",
            generation);
        // Taken while allocations still succeed, as the measure for the rounds below.
        const std::vector<uint8_t> expected = kernel.GetCode();
        WithEachAllocationFailing([&] {
            kernel.CreateProgram();
            // Putting the code together may be what fails.
            const auto code = Succeeded(kernel.GetResult()) ? kernel.GetCode() : expected;
            // A failure may show in the result or as empty code. What must not come out is code
            // that differs from the full program.
            ASSERT_TRUE(code.empty() || code == expected);
        });
    }
}

// Short branches become predicates elsewhere.
TEST(ComputeMessages, StayInTheirBranches) {
    for (const uint32_t generation : kGenerations) {
        // Each branch holds a single instruction: a store, a load and a pack. Even threads must
        // keep 0 in memory and 7 in both registers, while odd ones get 5, the 5 loaded again, and
        // 1 in both halves.
        CComputeKernel kernel = CompileForSixteen(R"(ptr_add ptr2, ptr0, r0.x
            and r1.x, v0.x, 1
            mov r1.yz, 7
            if_nz r1.x
                ptr_store ptr2.x, 5
            endif
            if_nz r1.x
                ptr_ld r1.y, ptr2.x
            endif
            if_nz r1.x
                pack16 r1.z, 1, 1
            endif
            ptr_store ptr2.yz, r1)",
            generation);
        kernel.RunGroup();
        for (uint32_t i = 0; i < 16; ++i) {
            ASSERT_EQ(Ints(kernel.Read(0, 4 * i), kernel.Read(0, 4 * i + 1),
                          kernel.Read(0, 4 * i + 2), 0),
                i % 2 ? Ints(5, 5, 0x10001, 0) : Ints(0, 7, 7, 0));
        }
    }
}

} // namespace
} // namespace Dovr3D
