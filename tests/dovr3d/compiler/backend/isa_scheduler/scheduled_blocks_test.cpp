// Whatever the scheduler does to a block, it computes the same afterwards.

#include <gtest/gtest.h>

#include <array>
#include <sstream>

#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/backend/isa_scheduler/random_block.h"
#include "dovr3d/compiler/backend/isa_scheduler/scheduler.h"
#include "simulator/eu/listing.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

// Every block runs at this width both before and after scheduling, so a difference in a single
// channel is enough to show.
constexpr uint32_t kWidth = 32;

// The order of the values counts, which makes two exchanged messages visible. The multiplier is
// odd, so for one and the same value each step maps different states to different states: a
// difference, once in the chain, can't vanish by mixing equal values in behind it.
uint32_t Mix(uint32_t state, uint32_t value) {
    return (state ^ value) * 0x01000193 + 0x9E3779B9;
}

// What messages do to each other: each write leaves other memory behind, each read tells it.
struct SMemory {
    // Two separate chains: exchanging a URB message with a data message is no difference, while
    // exchanging two writes to the same chain is one.
    uint32_t data = 1;
    uint32_t urb = 1;
    bool operator==(const SMemory&) const = default;
};

struct SAccess {
    bool reads;
    bool writes;
};

// The message type is in bits 14 to 17 of the descriptor and means something else for each
// function. In the data cache types 0 to 5 only read, 6 and 7 do both and 8 to 15 only write.
SAccess GetDataAccess(const eu::SMessage& message) {
    const uint32_t type = message.descriptor >> 14 & 0xF;
    // Bit n of the mask stands for type n. By the two masks below, type 1 only reads, type 9 only
    // writes, type 2 does both and type 0 does neither.
    const auto isOneOf = [&](uint32_t types) { return (types >> type & 1) != 0; };
    switch (static_cast<EUSharedFunction>(message.function)) {
    case EUSharedFunction::SamplerCache:
        return {true, false};
    case EUSharedFunction::RenderCache:
    // Counted as reading and writing, so that such a message can't trade places with another
    // access to data unnoticed.
    case EUSharedFunction::Gateway:
        return {true, true};
    case EUSharedFunction::DataCache:
        return {type <= 7, type >= 6};
    case EUSharedFunction::DataCache1:
        return {isOneOf(0b0001'1000'1111'1110), isOneOf(0b0011'1110'1100'1100)};
    default:
        return {false, false};
    }
}

// The response is made from the whole message, so a payload register that was written too late or
// overwritten too early shows up in the registers that receive the answer.
void Answer(const eu::SMessage& message, SMemory& memory) {
    uint32_t hash = Mix(message.function, message.descriptor);
    for (const uint8_t byte : message.payload)
        hash = Mix(hash, byte);
    const SAccess access = GetDataAccess(message);
    // Must come before the write below: a message that does both answers with what was there
    // before it. Messages that only read may trade places, since none of them changes what the
    // next one finds.
    if (access.reads)
        hash = Mix(hash, memory.data);
    // Takes in the hash of the whole message, so exchanged writes leave other data behind even if
    // nothing reads it later: SState compares the memory too.
    if (access.writes)
        memory.data = Mix(memory.data, hash);
    // Each URB message changes its chain and answers with the new value, so their order among
    // themselves is fixed.
    if (message.function == static_cast<uint32_t>(EUSharedFunction::Urb))
        memory.urb = hash = Mix(memory.urb, hash);
    // Repeats the four bytes of the hash over the response: byte 5 gets bits 8 to 15, as 5 % 4 * 8
    // is 8.
    for (size_t i = 0; i < message.response.size(); ++i)
        message.response[i] = static_cast<uint8_t>(hash >> i % 4 * 8);
}

// All that a block can change, but for the accumulators: nobody reads them after its end.
struct SState {
    std::vector<uint32_t> general;
    std::vector<uint32_t> message;
    std::vector<uint32_t> architecture;
    SMemory memory;
    bool operator==(const SState&) const = default;
};

// The seed alone decides the channels, registers and flags at the start, so two results can be
// compared only if they come from the same seed.
SState Execute(const CBlock& block, uint32_t generation, uint32_t seed) {
    eu::CMachine machine(generation, kWidth);
    std::mt19937 random(seed);
    machine.SetChannels(random());
    for (uint8_t& byte : machine.GetGeneralRegisters())
        byte = static_cast<uint8_t>(random());
    machine.SetElement<uint32_t>(eu::kFlag0, 0, random());
    machine.SetElement<uint32_t>(eu::kFlag1, 0, random());
    machine.SetElement<uint32_t>(eu::kNotification, 0, 1000);
    SMemory memory;
    machine.SetSendHandler([&](const eu::SMessage& message) { Answer(message, memory); });

    EXPECT_TRUE(machine.RunFragment(block));
    SState state;
    // Counts are in values of four bytes, eight to a register: 128 registers are 1024 values.
    state.general = machine.Get<uint32_t>(eu::R(0), 128 * 8);
    state.message = machine.Get<uint32_t>(eu::M(0), 24 * 8);
    for (const eu::SRegister at :
        {eu::kFlag0, eu::kFlag1, eu::kAddress, eu::kControl, eu::kNotification})
        state.architecture.push_back(machine.GetElement<uint32_t>(at, 0));
    state.memory = memory;
    return state;
}

// Takes the code by value because the scheduler reorders it in place; the caller's block stays as
// it was emitted. Each entry of blockEnds is the index of a block's last instruction.
CBlock Schedule(CBlock code, std::span<const uint32_t> blockEnds, uint32_t generation) {
    ISAScheduler::CScheduler scheduler(
        {.instructions = code, .blockEnds = blockEnds, .platform = PlatformOf(generation)});
    EXPECT_EQ(scheduler.Schedule(), kSuccess);
    return code;
}

// Treats everything as one block, which must not be empty: the index of its last instruction would
// wrap around.
CBlock Schedule(const CBlock& block, uint32_t generation) {
    const uint32_t end = static_cast<uint32_t>(block.size()) - 1;
    return Schedule(block, {&end, 1}, generation);
}

bool IsBroken(const CBlock& block, uint32_t generation, uint32_t seed) {
    return Execute(block, generation, seed) !=
           Execute(Schedule(block, generation), generation, seed);
}

// Drops instructions as long as the rest still fails.
CBlock Shrink(CBlock block, uint32_t generation, uint32_t seed) {
    // Slides a window over the block and tries to do without what it covers. After a success the
    // window stays, as other instructions have moved into it. It is halved only after a pass
    // without success, so in the end no single instruction can be dropped.
    for (size_t size = block.size() / 2; size > 0;) {
        bool hasShrunk = false;
        for (size_t at = 0; at + size <= block.size();) {
            CBlock shorter = block;
            shorter.erase(shorter.begin() + at, shorter.begin() + at + size);
            // A reader of an accumulator whose writer was dropped would fail for a reason that is
            // not the scheduler's. The check for an empty block comes first, since Schedule can't
            // take one.
            if (!shorter.empty() && KeepsAccumulatorPromise(shorter, generation) &&
                IsBroken(shorter, generation, seed)) {
                block = std::move(shorter);
                hasShrunk = true;
            } else {
                ++at;
            }
        }
        if (!hasShrunk)
            size /= 2;
    }
    return block;
}

std::string List(const CBlock& block, uint32_t generation) {
    std::ostringstream text;
    for (const SEUInstruction& instruction : block)
        text << eu::ListInstruction(std::bit_cast<eu::SWords>(instruction), generation) << '\n';
    return text.str();
}

class CScheduledBlocksTest : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Generations, CScheduledBlocksTest, testing::ValuesIn(kEUGenerations));

// Blocks have 3 to 52 instructions. Counting the reordered ones keeps the test from passing with a
// scheduler that leaves everything in place: more than 750 of the 1500 have to change.
TEST_P(CScheduledBlocksTest, ComputeTheSame) {
    const uint32_t generation = GetParam();
    constexpr uint32_t kBlocks = 1500;
    uint32_t reorderedCount = 0;
    for (uint32_t seed = 0; seed < kBlocks; ++seed) {
        const CBlock block = CRandomBlock(generation, seed).Make(3 + seed % 50);
        reorderedCount += Schedule(block, generation) != block;
        if (IsBroken(block, generation, seed)) {
            const CBlock shortest = Shrink(block, generation, seed);
            FAIL() << "seed " << seed << "\n-- emitted\n"
                   << List(shortest, generation) << "-- scheduled\n"
                   << List(Schedule(shortest, generation), generation);
        }
    }
    EXPECT_GT(reorderedCount, kBlocks / 2);
}

// A branch over the given numbers of instructions, by the flag f0.0.
SEUInstruction MakeBranch(EUOpcode opcode, uint32_t toNear, uint32_t toFar, uint32_t generation) {
    // Distances are given in instructions and stored in these units: 6 instructions become 12.
    constexpr uint32_t kUnits = 2; // in an instruction
    SEUInstruction branch{};
    branch.Set(EUField::kOpcode, opcode);
    branch.Set(EUField::kExecutionSize, 5);
    if (opcode == EUOpcode::If)
        branch.Set(EUField::kPredicate, EUPredicate::Normal);
    // There is only one distance to store here, so toFar goes unused.
    if (generation == kGeneration6) {
        branch.Set(EUField::kJumpCount, toNear * kUnits);
    } else {
        branch.Set(EUField::kJumpTarget, toNear * kUnits);
        branch.Set(EUField::kUpdateTarget, toFar * kUnits);
    }
    return branch;
}

// An If and an Else around random blocks. The branches hold fixed distances, so the scheduler must
// keep If and Else last in their blocks and Endif first in its own.
TEST_P(CScheduledBlocksTest, TakeTheSameBranches) {
    const uint32_t generation = GetParam();
    for (uint32_t seed = 0; seed < 300; ++seed) {
        CRandomBlock random(generation, seed);
        CBlock code;
        std::vector<uint32_t> ends;
        const auto append = [&](const CBlock& block) {
            code.insert(code.end(), block.begin(), block.end());
        };
        const auto branch = [&](EUOpcode opcode, uint32_t toNear, uint32_t toFar) {
            code.push_back(MakeBranch(opcode, toNear, toFar, generation));
        };
        const auto endBlock = [&] { ends.push_back(static_cast<uint32_t>(code.size()) - 1); };
        const uint32_t length = 4 + seed % 12;
        append(random.Make(length));
        // Distances count from the branch itself. With a length of 4 the If is at 4, the Else at 9
        // and the Endif at 14: the near target 4 + 6 is the first instruction behind the Else, the
        // far one 4 + 10 the Endif.
        branch(EUOpcode::If, length + 2, 2 * length + 2);
        endBlock();
        append(random.Make(length));
        branch(EUOpcode::Else, length + 1, length + 1);
        endBlock();
        append(random.Make(length));
        endBlock();
        branch(EUOpcode::Endif, 1, 1);
        append(random.Make(length));
        endBlock();

        const CBlock scheduled = Schedule(code, ends, generation);
        // Lists the whole code, since Shrink would drop instructions without correcting the
        // distances in the branches.
        ASSERT_TRUE(Execute(code, generation, seed) == Execute(scheduled, generation, seed))
            << "seed " << seed << '\n'
            << List(code, generation) << "-- scheduled\n"
            << List(scheduled, generation);
    }
}

} // namespace
} // namespace Dovr3D
