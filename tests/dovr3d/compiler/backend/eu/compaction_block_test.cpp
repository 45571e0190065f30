/*
 * Checks the compaction of kernels in place: instructions with a short form shrink from 16 to 8
 * bytes, and jumps must still reach the same instructions. A test builds a vector of native
 * instructions and passes it to Compact; SFinishedKernel then expands the short ones and notes
 * where each begins. Positions and distances count units of 8 bytes, so a native instruction takes
 * two. Other tests cover kernels that must stay as they were, tables of recorded positions and
 * failing allocations.
 */
#include "dovr3d/compiler/backend/eu/compaction_block.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "dovr3d/compiler/backend/eu/created.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kSeed = 1113;

// r10:f r12:f r14:f, eight channels, and the same with a region that has no short form.
constexpr SEUInstruction kShort = {{0x00600040, 0x214077BD, 0x008D0180, 0x008D01C0}};
constexpr SEUInstruction kLong = {{0x00600040, 0x214077BD, 0x00910180, 0x008D01C0}};

struct SDistances {
    int32_t target = 0;
    int32_t update = 0;
};

// How a jump holds its distances, which are counted from its own beginning in units of 8 bytes.
struct SJumpKind {
    const char* name;
    uint32_t firstGeneration;
    uint32_t lastGeneration;
    // Where this is false, the random test aims the update at the jump itself, because read then
    // returns 0 for it.
    bool hasUpdate;
    SEUInstruction (*make)(SDistances distances);
    SDistances (*read)(const SEUInstruction& instruction, int32_t ownSize);
};

constexpr SEUInstruction MakeJump(EUOpcode opcode, uint32_t operands, uint32_t lastWord) {
    return {{0x00600000 | uint32_t(opcode), operands, 0, lastWord}};
}
// The casts keep a negative distance from running into the other half: target -2 and update 3 give
// 0x0003FFFE.
constexpr uint32_t BothHalves(SDistances distances) {
    return uint16_t(distances.target) | uint32_t{uint16_t(distances.update)} << 16;
}
// The narrow casts bring the sign back: 0x0003FFFE gives -2 and 3. A while has zeros in the upper
// half, so its update reads as 0.
SDistances ReadHalves(const SEUInstruction& jump, int32_t) {
    return {int16_t(jump.dw[3]), int16_t(jump.dw[3] >> 16)};
}
SDistances ReadJumpCount(const SEUInstruction& jump, int32_t) {
    return {int16_t(jump.dw[1] >> 16)};
}

constexpr SJumpKind kJumpKinds[] = {
    {"jmpi", kGeneration6, kGeneration7_5, false,
        [](SDistances d) {
            // null:ud r0:ud immediate:ud
            return MakeJump(EUOpcode::Jmpi, 0x20000C20, uint16_t(d.target - 2));
        },
        [](const SEUInstruction& jump, int32_t ownSize) {
            // A jmpi counts from its own end, which is why make takes off the 2 units of a native
            // one. Compaction may have left it only 1 unit long, so its present length is added
            // back.
            return SDistances{int32_t(jump.dw[3]) + ownSize};
        }},
    {"add to ip", kGeneration6, kGeneration7_5, false,
        [](SDistances d) {
            // ip:d ip:d immediate:d
            SEUInstruction add = MakeJump(EUOpcode::Add, 0x34001C84, d.target * 8);
            // The register number sits above five lower bits, as r12 is 0x180 in kShort. The
            // immediate counts bytes, so a distance of 3 units is stored as 24.
            add.dw[2] = EURegister::kInstructionPointer << 5;
            return add;
        },
        [](const SEUInstruction& jump, int32_t) { return SDistances{int32_t(jump.dw[3]) / 8}; }},
    {"call", kGeneration6, kGeneration7_5, false,
        [](SDistances d) { return MakeJump(EUOpcode::Call, 0x20000085, uint16_t(d.target)); },
        [](const SEUInstruction& jump, int32_t) { return SDistances{int32_t(jump.dw[3])}; }},
    {"break", kGeneration6, kGeneration7_5, true,
        [](SDistances d) { return MakeJump(EUOpcode::Break, 0, BothHalves(d)); }, ReadHalves},
    {"if of generation 6", kGeneration6, kGeneration6, false,
        [](SDistances d) { return MakeJump(EUOpcode::If, uint32_t(d.target) << 16, 0); },
        ReadJumpCount},
    {"fork of generation 6", kGeneration6, kGeneration6, false,
        [](SDistances d) { return MakeJump(EUOpcode::Fork, uint32_t(d.target) << 16, 0); },
        ReadJumpCount},
    {"if", kGeneration7, kGeneration7_5, true,
        [](SDistances d) { return MakeJump(EUOpcode::If, 0, BothHalves(d)); }, ReadHalves},
    {"while", kGeneration7, kGeneration7_5, false,
        [](SDistances d) { return MakeJump(EUOpcode::While, 0, uint16_t(d.target)); }, ReadHalves},
};

using CCode = std::vector<SEUInstruction>;

// Works on the vector's own memory and leaves its size alone, so a kernel that shrinks has unused
// bytes at the end.
uint32_t Compact(uint32_t generation, CCode& code) {
    return CVorn6InstCompactBlock(
        generation, reinterpret_cast<uint8_t*>(code.data()), code.size() * 16)
        .Compact();
}

// A finished kernel, its compact instructions expanded again.
struct SFinishedKernel {
    std::vector<SEUInstruction> instructions;
    // Holds one entry more than instructions, the end of the kernel, so that the difference of two
    // neighbours gives the length of the last instruction too.
    std::vector<int32_t> positions;

    SFinishedKernel(uint32_t generation, const CCode& code) {
        const auto* place = reinterpret_cast<const uint8_t*>(code.data());
        int32_t position = 0;
        while (instructions.size() < code.size()) {
            SEUInstruction instruction;
            uint64_t compact;
            // The first eight bytes tell the form: bit 29 marks a compact instruction, and a
            // native one is then copied whole.
            std::memcpy(&compact, place + position * 8, sizeof(compact));
            const bool isCompact = compact >> 29 & 1;
            if (isCompact)
                instruction = CBasicInstCompaction(generation).Expand(compact);
            else
                std::memcpy(&instruction, place + position * 8, sizeof(instruction));
            instructions.push_back(instruction);
            positions.push_back(position);
            position += isCompact ? 1 : 2;
        }
        positions.push_back(position);
        const uint8_t* end = place + code.size() * 16;
        EXPECT_TRUE(std::all_of(place + position * 8, end, [](uint8_t byte) { return !byte; }));
    }
};

TEST(CompactionBlock, JumpsReachTheSameInstructions) {
    constexpr uint32_t kKernels = 300;
    constexpr uint32_t kLength = 60;
    struct SJump {
        const SJumpKind* kind = nullptr;
        uint32_t target = 0;
        uint32_t update = 0;
    };
    for (const uint32_t generation : kEUGenerations) {
        std::vector<SJumpKind> kinds;
        std::copy_if(std::begin(kJumpKinds), std::end(kJumpKinds), std::back_inserter(kinds),
            [&](const SJumpKind& kind) {
                return generation >= kind.firstGeneration && generation <= kind.lastGeneration;
            });
        // Seeding anew keeps the kernels of one generation independent of those before. The
        // remainder in below, unlike a standard distribution, gives the same numbers with every
        // library.
        std::mt19937 random(kSeed);
        const auto below = [&](uint32_t bound) -> uint32_t { return random() % bound; };
        for (uint32_t kernel = 0; kernel < kKernels; ++kernel) {
            CCode code;
            std::vector<SJump> jumps(kLength);
            for (uint32_t index = 0; index < kLength; ++index) {
                if (below(4)) {
                    code.push_back(below(3) ? kShort : kLong);
                    continue;
                }
                SJump& jump = jumps[index];
                jump = {&kinds[below(kinds.size())], below(kLength), below(kLength)};
                if (!jump.kind->hasUpdate)
                    jump.update = index;
                // From index 10 to target 4 the distance is -12, two units for each native
                // instruction.
                code.push_back(jump.kind->make({2 * (int32_t(jump.target) - int32_t(index)),
                    2 * (int32_t(jump.update) - int32_t(index))}));
            }

            ASSERT_EQ(Compact(generation, code), kSuccess);
            const SFinishedKernel finished(generation, code);
            for (uint32_t index = 0; index < kLength; ++index) {
                const SJump& jump = jumps[index];
                if (!jump.kind)
                    continue;
                const auto& at = finished.positions;
                const SDistances distances =
                    jump.kind->read(finished.instructions[index], at[index + 1] - at[index]);
                ASSERT_EQ(at[index] + distances.target, at[jump.target])
                    << jump.kind->name << ", generation " << generation << ", kernel " << kernel
                    << " of seed " << kSeed;
                ASSERT_EQ(at[index] + distances.update, at[jump.update])
                    << jump.kind->name << ", generation " << generation << ", kernel " << kernel
                    << " of seed " << kSeed;
            }
        }
    }
}

TEST(CompactionBlock, ShortInstructionsCloseUp) {
    CCode code = {kLong, kShort, kShort, kLong, kShort};
    ASSERT_EQ(Compact(kGeneration7, code), kSuccess);
    const SFinishedKernel finished(kGeneration7, code);
    // Two units for each long add and one for each short one end the kernel at 7 of its 10 units.
    EXPECT_EQ(finished.positions, (std::vector{0, 2, 3, 4, 6, 7}));
    EXPECT_EQ(finished.instructions, (CCode{kLong, kShort, kShort, kLong, kShort}));
}

// The jump lies at unit 2 of 6, so a distance of 4 leads just past the last instruction and -4
// leads to -2. A target in a register is unknown until the kernel runs. Compact still reports
// success, and even the short adds keep their native form.
TEST(CompactionBlock, KernelsWithUnknownTargetsStayNative) {
    struct SCase {
        const char* name;
        SEUInstruction jump;
    };
    const SCase cases[] = {
        {"behind the end", MakeJump(EUOpcode::While, 0, 4)},
        {"before the beginning", MakeJump(EUOpcode::While, 0, uint16_t(-4))},
        {"an update target outside", MakeJump(EUOpcode::Break, 0, 4u << 16)},
        {"brc to a register", MakeJump(EUOpcode::Brc, 0x200000A0, 0)},
        {"brd to a register", MakeJump(EUOpcode::Brd, 0x200000A0, 0)},
        {"jmpi to a register", MakeJump(EUOpcode::Jmpi, 0x200000A0, 0)},
    };
    for (const SCase& test : cases) {
        const CCode emitted = {kShort, test.jump, kShort};
        CCode code = emitted;
        EXPECT_EQ(Compact(kGeneration7, code), kSuccess) << test.name;
        EXPECT_EQ(code, emitted) << test.name;
    }
}

TEST(CompactionBlock, RecordedPositionsFollow) {
    // In the test above this brd keeps a kernel native; with the tables attached, the kernel is
    // compacted all the same.
    const SEUInstruction call = MakeJump(EUOpcode::Brd, 0x200000A0, 0);
    CCode code = {kShort, kShort, call, kShort, kLong, kShort};
    CVorn6InstCompactBlock::CCallSites callSites(53);
    CVorn6InstCompactBlock::CFunctionBodies bodies(53);
    ASSERT_TRUE(callSites.Add(0x10003, 2 * 2));
    ASSERT_TRUE(bodies.Add(7, 2 * 4));
    ASSERT_TRUE(bodies.Add(8, 2 * 6));
    // Left behind by a longer kernel.
    ASSERT_TRUE(bodies.Add(9, 2 * 1000));

    CVorn6InstCompactBlock block(
        kGeneration7, reinterpret_cast<uint8_t*>(code.data()), code.size() * 16);
    block.AttachPositionTables(callSites, bodies);
    ASSERT_EQ(block.Compact(), kSuccess);
    // The instructions now begin at 0, 1, 2, 4, 5 and 7, and the kernel ends at 8. So the call
    // site moves from 4 to 2, body 7 from 8 to 5, and body 8, at the very end, from 12 to 8. Body
    // 9 lies outside the kernel and keeps its 2000.
    uint32_t position = 0;
    EXPECT_TRUE(callSites.Get(0x10003, position));
    EXPECT_EQ(position, 2u);
    EXPECT_TRUE(bodies.Get(7, position));
    EXPECT_EQ(position, 5u);
    EXPECT_TRUE(bodies.Get(8, position));
    EXPECT_EQ(position, 8u);
    EXPECT_TRUE(bodies.Get(9, position));
    EXPECT_EQ(position, 2000u);
}

TEST(CompactionBlock, WithoutMemoryTheKernelStaysNative) {
    const CCode emitted = {kShort, MakeJump(EUOpcode::While, 0, uint16_t(-2)), kShort};
    const uint32_t failures = WithEachAllocationFailing([&] {
        CCode code = emitted;
        const uint32_t result = Compact(kGeneration7, code);
        // Ties the result to the code both ways: running out of memory must leave every byte
        // alone, and success must have changed something, which the short adds make possible.
        EXPECT_EQ(result, code == emitted ? kOutOfMemory : kSuccess);
    });
    EXPECT_GE(failures, 2u);
    EXPECT_EQ(CVorn6InstCompactBlock(kGeneration7, nullptr, 0).Compact(), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
