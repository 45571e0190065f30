// What the data movements compute, on the machine.
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/common/data_movement_vorn7.h"
#include "dovr3d/compiler/lir/emission.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::ElementsAre;

// The header, result and payload registers are kept away from the sources that the tests pick, so
// that a stray write shows up. The message register takes the payload of movements that have no
// payload destination of their own.
constexpr uint32_t kHeader = 1;
constexpr uint32_t kResult = 40;
constexpr uint32_t kPayload = 100;
constexpr uint32_t kMessageRegister = 2;

constexpr uint32_t kBuffer = 2;

// Makes movements whose operands are runs of registers.
class CMovements {
public:
    // The emission is kept by reference and must outlive this object.
    explicit CMovements(CEmission& emission) : emission_(emission) {}
    // The body runs before the pool is destroyed, so the movements are released while their pool
    // still exists.
    ~CMovements() {
        for (auto* movement : movements_)
            movement->Release();
    }

    // The sources are given without the header.
    CVorn4CommonDataMovementInstruction& Make(ECommonOpcode opcode,
        const SDataMovementOptions& options, std::vector<uint32_t> sources,
        uint32_t destination = kResult) {
        // The list of movements keeps the instruction until the destructor, so the reference that
        // is returned stays good for the whole test and must not be released by it.
        CVorn4CommonDataMovementInstruction* movement;
        EXPECT_EQ(CVorn4CommonDataMovementInstruction::CreateWithOptions(pool_,
                      emission_.GetPlatform(), opcode, emission_.GetWidth(), options, movement),
            kSuccess);
        movements_.push_back(movement);
        if (movement->HasMessageHeader())
            sources.insert(sources.begin(), kHeader);
        // Each read slot takes one entry of the sources as its first register and counts up from
        // there: a slot of two registers with source 20 gets 20 and 21. Entries beyond the last
        // slot are ignored, which lets a test pass the same list to different opcodes; too few
        // would read past the end.
        uint32_t source = 0;
        for (SReadSlot& slot : movement->ReadSlots()) {
            for (uint32_t i = 0; i < slot.count; ++i)
                movement->RegistersOf(slot)[i] = sources[source] + i;
            ++source;
        }
        if (!movement->HasPayloadDestination())
            movement->passState.payloadRegisters[0] = kMessageRegister;
        // A message with a payload destination has it as its last written slot. It gets registers
        // from 100 on, so that building the payload does not disturb the result.
        for (SWrittenSlot& slot : movement->WrittenSlots()) {
            const bool isPayload = movement->HasPayloadDestination() && movement->IsMessage() &&
                                   &slot == &movement->WrittenSlots().back();
            for (uint32_t i = 0; i < slot.count; ++i)
                movement->RegistersOf(slot)[i] = (isPayload ? kPayload : destination) + i;
        }
        return *movement;
    }

private:
    CLIRPool pool_;
    CEmission& emission_;
    std::vector<CVorn4CommonDataMovementInstruction*> movements_;
};

// A constant's component.
constexpr uint32_t Constant(uint32_t index, uint32_t component) {
    // Components go from 0 to 3, so each constant and component has a number of its own: component
    // 1 of constant 7 is 71.
    return 10 * index + component;
}

// Fills 400 words, which are constants 0 to 99 with four components each. Tests must stay within
// these.
void FillConstants(CEmission& emission) {
    auto& constants = emission.memory.surfaces[CEmission::kFirstConstantBuffer + kBuffer];
    for (uint32_t i = 0; i < 400; ++i)
        constants.push_back(Constant(i / 4, i % 4));
}

// Runs each test on every generation at widths 8 and 16.
class DataMovementEmission : public testing::TestWithParam<std::tuple<uint32_t, uint32_t>> {
protected:
    // The order of the members matters: the emission is built from generation and width, and the
    // movements refer to the emission.
    const uint32_t generation = std::get<0>(GetParam());
    const uint32_t width = std::get<1>(GetParam());
    // Registers of a value.
    const uint32_t count = width / 8;
    CEmission emission{generation, width};
    CMovements movements{emission};

    void Run(std::vector<CVorn4LIRInstruction*> instructions) {
        EXPECT_TRUE(emission.Run(instructions));
    }
    // Registers have eight elements of 32 bits, so a value at width 16 comes back as 16 elements
    // from two registers.
    std::vector<uint32_t> Get(uint32_t reg, uint32_t registers) const {
        return emission.machine.Get<uint32_t>(eu::R(reg), 8 * registers);
    }
    // The value in each channel.
    std::vector<uint32_t> Get(uint32_t reg = kResult) const { return Get(reg, count); }
    // Builds the expected value of a register run by asking the function for each channel, in the
    // order in which Get returns them.
    template <class Function>
    std::vector<uint32_t> PerChannel(Function function) const {
        std::vector<uint32_t> values(width);
        for (uint32_t channel = 0; channel < width; ++channel)
            values[channel] = function(channel);
        return values;
    }
};

INSTANTIATE_TEST_SUITE_P(Generations, DataMovementEmission,
    testing::Combine(
        testing::Values(kGeneration6, kGeneration7, kGeneration7_5), testing::Values(8u, 16u)));

// The index counts components, four to a constant, while the immediate counts whole constants and
// the constant offset picks the component. At width 8, channel 0 has index 32, which is constant
// 8; with 2 added and component 3 it reads 103. The indices fall as channels rise, so mixed-up
// channels would show.
TEST_P(DataMovementEmission, LoadsAConstantForEachChannel) {
    constexpr uint32_t kIndex = 20;
    FillConstants(emission);
    for (uint32_t channel = 0; channel < width; ++channel)
        emission.machine.SetElement(eu::R(kIndex), channel, 4 * (width - channel));

    auto& indexed = movements.Make(LOADSCATTEREDCONSTANT, {.registerCount = count}, {kIndex});
    indexed.SetConstantBuffer(kBuffer);
    indexed.SetConstantOffset(3);
    indexed.SetImmediate(0, 2);
    Run({&indexed});
    EXPECT_EQ(
        Get(), PerChannel([&](uint32_t channel) { return Constant(width - channel + 2, 3); }));

    // The form without an index is tested on generation 6 alone. All channels get component 1 of
    // constant 7, which is 71.
    if (generation != kGeneration6)
        return;
    auto& direct = movements.Make(LOADSCATTEREDCONSTANT_I, {.registerCount = count}, {});
    direct.SetConstantBuffer(kBuffer);
    direct.SetConstantOffset(1);
    direct.SetImmediate(0, 7);
    Run({&direct});
    EXPECT_EQ(Get(), PerChannel([](uint32_t) { return Constant(7, 1); }));
}

TEST_P(DataMovementEmission, LoadsRunsOfConstantsWhoeverIsActive) {
    constexpr uint32_t kOffset = 20;
    FillConstants(emission);
    // Element 0 holds the offset although channel 0 is off below, as a block load takes one offset
    // for the whole run. It counts constants: 4 + 5 makes the run begin at 9.
    emission.machine.SetElement(eu::R(kOffset), 0, 4);
    emission.machine.SetChannels(2);
    for (const ECommonOpcode opcode : {LOADBLOCKCONSTANT_I, LOADBLOCKCONSTANT}) {
        for (const uint32_t registers : {1u, 2u, 3u, 4u}) {
            auto& load = movements.Make(opcode, {.registerCount = registers}, {kOffset});
            load.SetConstantBuffer(kBuffer);
            load.SetImmediate(0, 5);
            Run({&load});
            const uint32_t first = opcode == LOADBLOCKCONSTANT ? 9 : 5;
            std::vector<uint32_t> expected;
            // A register holds two constants, so two registers from constant 9 on hold constants 9
            // to 12.
            for (uint32_t i = 0; i < 8 * registers; ++i)
                expected.push_back(Constant(first + i / 4, i % 4));
            EXPECT_EQ(Get(kResult, registers), expected) << GetOpcodeName(opcode);
        }
    }
}

// Writes a value in two steps, each for a part of the channels, and reads it back in all of them.
TEST_P(DataMovementEmission, KeepsEachChannelsValueInScratchMemory) {
    // A value has up to 4 * 2 = 8 registers, so 20 to 27, 28 to 35 and the base at 36 just fit
    // without overlapping.
    constexpr uint32_t kFirst = 20, kSecond = 28, kBase = 36;
    constexpr uint32_t kSlot = 5;
    constexpr uint32_t kFirstChannels = 0x5A5A;
    emission.memory.surfaces[eu::CDataPort::kScratch].resize(200);
    emission.memory.surfaces[0].resize(200);
    emission.machine.SetElement(eu::R(kBase), 0, 4); // in rows

    struct SAccess {
        ECommonOpcode opcode;
        std::vector<uint32_t> more; // behind the value
    };
    // Reads are paired with writes of the same row of these tables: the first row goes by the
    // immediate alone, the second and third by a base register as well. The rows do not place the
    // value alike, so a read must not be combined with a write of another row.
    const std::vector<SAccess> writes[] = {
        {{WRITEBLOCKSCRATCHREG_SPILL_I, {}}, {WRITEBLOCKSCRATCHREG_I, {}}},
        {{WRITEBLOCKSCRATCHREG_SPILL_SSS_I, {kBase}}}, {{WRITEBLOCKSCRATCHREG, {kBase}}}};
    const std::vector<SAccess> reads[] = {
        {{READBLOCKSCRATCHREG_FILL_I, {}}, {READSCATTEREDSCRATCHREG_FILL_I, {}}},
        {{READBLOCKSCRATCHREG_FILL_SSS_I, {kBase}}, {READSCATTEREDSCRATCHREG_FILL_SSS_I, {kBase}}},
        {{READBLOCKSCRATCHREG, {kBase}}}};
    // A value of several components, too.
    for (const uint32_t registers : {count, 4 * count}) {
        for (size_t place = 0; place < std::size(writes); ++place) {
            for (const SAccess& write : writes[place]) {
                for (const SAccess& read : reads[place]) {
                    SCOPED_TRACE(testing::Message() << GetOpcodeName(write.opcode) << ", "
                                                    << GetOpcodeName(read.opcode));
                    const auto store = [&](uint32_t value, uint32_t channels) {
                        std::vector<uint32_t> sources = {value};
                        sources.insert(sources.end(), write.more.begin(), write.more.end());
                        auto& movement =
                            movements.Make(write.opcode, {.registerCount = registers}, sources);
                        movement.SetImmediate(0, kSlot);
                        // The complement of the first channels has bits above the width, which are
                        // cut off here. At width 8 the first step covers channels 1, 3, 4 and 6.
                        emission.machine.SetChannels(channels & ((1u << width) - 1));
                        Run({&movement});
                    };
                    // The two steps write to the same place with complementary channels. If the
                    // second wrote more than its own channels, it would destroy values of the
                    // first.
                    store(kFirst, kFirstChannels);
                    store(kSecond, ~kFirstChannels);

                    auto& fill =
                        movements.Make(read.opcode, {.registerCount = registers}, read.more);
                    fill.SetImmediate(0, kSlot);
                    emission.machine.SetChannels((1u << width) - 1);
                    Run({&fill});
                    std::vector<uint32_t> expected;
                    for (uint32_t i = 0; i < 8 * registers; ++i) {
                        // Elements repeat the channels for each component. At width 16, element 17
                        // is channel 1, which belongs to the first step, so element 1 of register
                        // 20 + 2 = 22 is expected.
                        const bool isFirst = kFirstChannels >> i % width & 1;
                        expected.push_back(
                            CEmission::GetInitial((isFirst ? kFirst : kSecond) + i / 8, i % 8));
                    }
                    EXPECT_EQ(Get(kResult, registers), expected);
                }
            }
        }
    }
}

// The offsets count words and the immediate counts registers of eight words. At width 8, channel 2
// has offset 12 and goes to word 3 * 8 + 12 = 36. Offsets fall as channels rise, so that memory
// order differs from channel order.
TEST_P(DataMovementEmission, ReachesScratchMemoryByAnOffsetForEachChannel) {
    constexpr uint32_t kOffsets = 20, kValue = 24;
    auto& scratch = emission.memory.surfaces[eu::CDataPort::kScratch];
    scratch.resize(200);
    for (uint32_t channel = 0; channel < width; ++channel)
        emission.machine.SetElement(eu::R(kOffsets), channel, 2 * (width - channel));

    auto& write =
        movements.Make(WRITESCATTEREDSCRATCHREG, {.registerCount = count}, {kOffsets, kValue});
    auto& read = movements.Make(READSCATTEREDSCRATCHREG, {.registerCount = count}, {kOffsets});
    write.SetImmediate(0, 3);
    read.SetImmediate(0, 3);
    // Channels 1 to 6 are on. Channel 7, and channels 8 to 15 at width 16, must neither store a
    // value nor change the result register.
    emission.machine.SetChannels(0x7E);
    Run({&write, &read});
    // The immediate's part is 24 words. At width 8, channel 7 would have gone to word 24 + 2 = 26,
    // which still has the zero from resize.
    EXPECT_EQ(scratch[3 * 8 + 2 * (width - 2)], CEmission::GetInitial(kValue, 2));
    EXPECT_EQ(scratch[3 * 8 + 2 * (width - 7)], 0u) << "a channel that is off";
    EXPECT_EQ(Get(), PerChannel([&](uint32_t channel) {
        const uint32_t reg = 0x7E >> channel & 1 ? kValue : kResult;
        return CEmission::GetInitial(reg + channel / 8, channel % 8);
    }));
}

// ---- Registers and flags

TEST_P(DataMovementEmission, MovesValuesOfTheActiveChannelsAlone) {
    constexpr uint32_t kA = 20, kB = 24, kC = 28, kD = 32;
    constexpr uint32_t kChannels = 0x36C9;
    const auto get = [](uint32_t value, uint32_t channel) {
        return CEmission::GetInitial(value + channel / 8, channel % 8);
    };
    struct SCase {
        ECommonOpcode opcode;
        // Of the channel; the other bits keep what they have.
        std::function<uint32_t(uint32_t channel)> expected;
        // The bits that the movement writes in an active channel. An unpack to a byte writes the
        // low 8 bits and must leave the upper 24 as they were, so expected values may have other
        // bits set above the mask.
        uint32_t written = 0xFFFFFFFF;
    };
    const SCase cases[] = {
        {COPYREG, [&](uint32_t i) { return get(kA, i); }},
        {IRAMP_I, [&](uint32_t i) { return i; }},
        {REPLICATECOMPONENT, [&](uint32_t) { return get(kA, 3); }},
        {INTERLEAVEWORDS, [&](uint32_t i) { return (get(kA, i) & 0xFFFF) | get(kB, i) << 16; }},
        {SHORTPACK, [&](uint32_t i) { return (get(kA, i) & 0xFFFF) | get(kB, i) << 16; }},
        {BYTEPACK,
            [&](uint32_t i) {
                return (get(kA, i) & 0xFF) | (get(kB, i) & 0xFF) << 8 | (get(kC, i) & 0xFF) << 16 |
                       get(kD, i) << 24;
            }},
        {BYTEUNPACK0, [&](uint32_t i) { return get(kA, i); }, 0xFF},
        {BYTEUNPACK1, [&](uint32_t i) { return get(kA, i) >> 8; }, 0xFF},
        {BYTEUNPACK2, [&](uint32_t i) { return get(kA, i) >> 16; }, 0xFF},
        {BYTEUNPACK3, [&](uint32_t i) { return get(kA, i) >> 24; }, 0xFF},
        {SHORTUNPACK0, [&](uint32_t i) { return get(kA, i); }, 0xFFFF},
        {SHORTUNPACK1, [&](uint32_t i) { return get(kA, i) >> 16; }, 0xFFFF},
    };
    for (const SCase& test : cases) {
        SCOPED_TRACE(GetOpcodeName(test.opcode));
        // Each case begins with the result register's initial values again, since these are what
        // inactive channels and unwritten bits are compared with.
        for (uint32_t channel = 0; channel < width; ++channel)
            emission.machine.SetElement(eu::R(kResult), channel, get(kResult, channel));
        auto& movement = movements.Make(test.opcode, {.registerCount = count}, {kA, kB, kC, kD});
        // Element 3 of the source goes to all active channels.
        if (test.opcode == REPLICATECOMPONENT)
            movement.Source(0).subRegister = 3;
        emission.machine.SetChannels(kChannels & ((1u << width) - 1));
        Run({&movement});
        // Merges the two expectations: written bits of active channels come from the case, and the
        // rest from before the movement. At width 8 the channels 0xC9 are 0, 3, 6 and 7.
        EXPECT_EQ(Get(), PerChannel([&](uint32_t channel) {
            const uint32_t written = kChannels >> channel & 1 ? test.written : 0;
            return (test.expected(channel) & written) | (get(kResult, channel) & ~written);
        }));
    }
}

TEST_P(DataMovementEmission, CarriesFlagsThroughRegisters) {
    constexpr uint32_t kFlag = 0, kOther = 1;
    constexpr uint32_t kBits = 0x5AC3, kChannels = 0x0FF6;
    const uint32_t all = (1u << width) - 1;
    // Flags are 16-bit elements of one register. At width 8 the upper byte has no channels and is
    // left out of the comparison.
    const auto getFlag = [&](uint32_t flag) {
        return emission.machine.GetElement<uint16_t>(eu::kFlag0, flag) & all;
    };
    emission.machine.SetElement<uint16_t>(eu::kFlag0, kFlag, kBits);
    emission.machine.SetElement<uint16_t>(eu::kFlag0, kOther, 0);

    // Turns the flag into 0 or 1 for each channel. The result also serves as the source of the
    // move back to a flag below.
    auto& toRegister = movements.Make(FLAGTOREG, {.registerCount = count}, {kFlag});
    Run({&toRegister});
    EXPECT_EQ(Get(), PerChannel([](uint32_t channel) { return kBits >> channel & 1; }));

    // Only the bits of the active channels change.
    emission.machine.SetChannels(kChannels & all);
    auto& toFlag = movements.Make(REGTOFLAG, {.registerCount = count}, {kResult}, kOther);
    Run({&toFlag});
    // The other flag began as 0, so bits of inactive channels are 0. At width 8 this is 0xC3 &
    // 0xF6 = 0xC2.
    EXPECT_EQ(getFlag(kOther), kBits & kChannels & all);

    auto& copy = movements.Make(COPYFLAG, {}, {kFlag}, kOther);
    // Ones in the target make it visible that the copy leaves inactive bits alone: at width 8,
    // 0xC2 with the untouched bits 0x09 gives 0xCB. Without the mask, the copy gives the whole
    // 0xC3.
    emission.machine.SetElement<uint16_t>(eu::kFlag0, kOther, 0xFFFF);
    Run({&copy});
    EXPECT_EQ(getFlag(kOther), ((kBits & kChannels) | ~kChannels) & all);
    copy.SetFlags(kNoMask);
    Run({&copy});
    EXPECT_EQ(getFlag(kOther), kBits & all);

    auto& active = movements.Make(ACTIVE_CHANNEL_MASK, {}, {}, kOther);
    // Inactive channels must get a 0 here, so the write has to ignore the channel mask; otherwise
    // their old bits would stay.
    active.SetFlags(kNoMask);
    Run({&active});
    EXPECT_EQ(getFlag(kOther), kChannels & all);

    // Words of a register, whatever the channels.
    constexpr uint32_t kWords = 20;
    const std::vector<uint16_t> words = emission.machine.Get<uint16_t>(eu::R(kWords), 16);
    auto& mask = movements.Make(MASKTOFLAG, {}, {kWords}, kOther);
    Run({&mask});
    // This movement takes word 14 of the register and inverts it, whereas REGBITSTOFLAG below
    // takes the word that subRegister names as it is.
    EXPECT_EQ(getFlag(kOther), ~words[14] & all);
    auto& bits = movements.Make(REGBITSTOFLAG, {}, {kWords}, kOther);
    bits.Source(0).subRegister = 5;
    Run({&bits});
    EXPECT_EQ(getFlag(kOther), words[5] & all);
}

// The destination is registers 40 to 43, and some of them are sources too. A plain copy in rising
// order fails for sources 39 to 42: it overwrites 40 with 39 and then copies that into 41 in place
// of the old 40. Exchanges and circles have no order that works without a spare place.
TEST_P(DataMovementEmission, CopiesRegistersThatOverlap) {
    const std::vector<std::vector<uint32_t>> sources = {{41, 42, 43, 44}, // down by one
        {39, 40, 41, 42},                                                 // up by one
        {42, 43, 40, 41},                                                 // exchanged
        {41, 40, 43, 42}, {43, 40, 41, 42},                               // in a circle
        {40, 41, 42, 50},                                                 // mostly in place
        {41, 41, 40, 40}};
    for (const auto& from : sources) {
        SCOPED_TRACE(testing::PrintToString(from));
        // Read before the copy runs, because the copy overwrites its own sources. Each case goes
        // on from the registers that the case before it left.
        std::vector<uint32_t> expected;
        for (uint32_t i = 0; i < 32; ++i)
            expected.push_back(emission.machine.GetElement<uint32_t>(eu::R(from[i / 8]), i % 8));
        // The source given here is a placeholder; the line below replaces its run with the
        // registers of the case, which need not be consecutive.
        auto& copy = movements.Make(COPYREG, {.registerCount = 4}, {0});
        std::copy(from.begin(), from.end(), copy.SourceRegisters(0).begin());
        Run({&copy});
        EXPECT_EQ(Get(kResult, 4), expected);
    }
}

// Two movements work together: the first builds a table with an entry for each input number, and
// the second looks up its index there and reads the input register that the entry leads to. Inputs
// 1 and 3 can be indexed and lie in registers 50 and 53.
TEST_P(DataMovementEmission, ReadsInputsByTheirNumber) {
    if (width != 8)
        return;
    constexpr uint32_t kIndex = 20, kOffsets = 21, kTable = 60;
    constexpr uint32_t kFirstInput = 50, kThirdInput = 53;
    for (const uint32_t slot : {1u, 3u})
        emission.inputs.SetIndexable(slot, true);
    emission.inputs.Declare(0);
    emission.inputs.Declare(18);
    // Each index counts bytes of the table. What cannot be indexed reads as the first that can.
    const uint32_t slots[] = {3, 1, 0, 3, 18, 2, 1, 1};
    for (uint32_t channel = 0; channel < width; ++channel) {
        // Entries take two bytes, so number 18 is byte 36. That is past the 32 bytes of one
        // register, which is why the table has two.
        emission.machine.SetElement(eu::R(kIndex), channel, 2 * slots[channel]);
        // Each channel reads its own element of the input, so the offset is four bytes for each
        // channel.
        emission.machine.SetElement(eu::R(kOffsets), channel, 4 * channel);
    }
    const SDataMovementOptions options = {.inputCount = 2, .tableRegisterCount = 2};
    auto& table = movements.Make(INPUTLOOKUPTABLE, options, {kFirstInput, kThirdInput}, kTable);
    auto& load = movements.Make(
        LOADINDIRECTINPUT, options, {kIndex, kTable, kOffsets, kFirstInput, kThirdInput});
    // The table has to be built before the load reads it.
    Run({&table, &load});
    // Number 3 leads to register 53. Number 1 leads to register 50, and so do 0, 2 and 18, which
    // cannot be indexed.
    EXPECT_EQ(Get(), PerChannel([&](uint32_t channel) {
        return CEmission::GetInitial(slots[channel] == 3 ? kThirdInput : kFirstInput, channel);
    }));
}

TEST_P(DataMovementEmission, WritesIntoThePayloadOfALaterMessage) {
    if (generation != kGeneration6)
        return;
    constexpr uint32_t kSource = 20;
    const auto source = emission.machine.Get<uint32_t>(eu::R(kSource));
    // At width 16 the second payload register is once next to the first, 5 and 6, and once apart,
    // 5 and 9, since a value may be spread over the payload.
    for (const uint32_t second : {6u, 9u}) {
        auto& component = movements.Make(REPLICATECOMPONENT, {.registerCount = count}, {kSource});
        component.passState.writesPayload = count;
        component.passState.payloadRegisters[0] = 5;
        component.passState.payloadRegisters[1] = second;
        auto& vector = movements.Make(REPLICATEVECTOR, {.registerCount = count}, {kSource});
        vector.passState.writesPayload = count;
        vector.passState.payloadRegisters[0] = 12;
        vector.passState.payloadRegisters[1] = 13;
        // Compared again after the run: a movement that writes into the payload must leave its
        // ordinary destination alone.
        const auto before = Get();
        Run({&component, &vector});
        EXPECT_EQ(Get(), before);
        EXPECT_THAT(emission.machine.Get<uint32_t>(eu::M(5)), testing::Each(source[0]));
        // The vector form repeats the first four source elements in both halves, whereas the
        // component form above spreads element 0 over the register.
        EXPECT_THAT(emission.machine.Get<uint32_t>(eu::M(12)),
            ElementsAre(source[0], source[1], source[2], source[3], source[0], source[1], source[2],
                source[3]));
        // At width 8 the value has one register, and the second payload register is not used.
        if (width == 16) {
            EXPECT_THAT(emission.machine.Get<uint32_t>(eu::M(second)), testing::Each(source[0]));
        }
    }
}

// ---- Two vertices side by side: each half of a register has its own

TEST(DualDataMovement, LoadsAConstantForEachVertex) {
    // The lower vertex reads its index from element 1 and the upper from element 5, component y of
    // each half.
    constexpr uint32_t kIndex = 20;
    // In component y of the index.
    constexpr uint32_t kFirst = 3, kSecond = 6;
    for (const uint32_t generation : kEUGenerations) {
        CEmission emission(generation, 8);
        CMovements movements(emission);
        FillConstants(emission);
        emission.machine.SetElement(eu::R(kIndex), 1, kFirst);
        emission.machine.SetElement(eu::R(kIndex), 5, kSecond);

        const auto expectConstants = [&](CVorn4CommonDataMovementInstruction& load, uint32_t lower,
                                         uint32_t upper) {
            load.SetConstantBuffer(kBuffer);
            ASSERT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{&load}));
            const uint32_t registers = load.Destination(0).count;
            std::vector<uint32_t> expected;
            // Elements 0 to 3 belong to the lower vertex and 4 to 7 to the upper, and each further
            // register brings the next constant. For a lower index of 5, the second register's
            // lower half holds constant 6, that is 60 to 63.
            for (uint32_t i = 0; i < 8 * registers; ++i)
                expected.push_back(Constant((i % 8 < 4 ? lower : upper) + i / 8, i % 4));
            EXPECT_EQ(emission.machine.Get<uint32_t>(eu::R(kResult), 8 * registers), expected)
                << GetOpcodeName(load.GetCommonOpcode()) << " on " << generation;
        };
        for (const ECommonOpcode opcode : {LOADDUALCONSTANT, LOADDUALCONSTANT_SAMPLER}) {
            if (opcode == LOADDUALCONSTANT_SAMPLER && generation == kGeneration6)
                continue;
            for (const uint32_t registers : {1u, 2u, 3u, 4u}) {
                auto& load = movements.Make(opcode, {.registerCount = registers}, {kIndex});
                // A header takes source 0 and moves the index to source 1, so the bool serves as
                // the source's number.
                const uint32_t index = load.HasMessageHeader();
                // Two bits for each component, all 01, so y is read throughout.
                load.Source(index).swizzle = 0x55;
                load.SetImmediate(0, 2);
                expectConstants(load, kFirst + 2, kSecond + 2);
                // The same constants must arrive when the load ignores the channel mask.
                load.SetFlags(kNoMask);
                expectConstants(load, kFirst + 2, kSecond + 2);
            }
        }
        // One index for both, but two offsets.
        auto& indexed = movements.Make(LOADDUALCONSTANT, {}, {kIndex});
        // Both vertices take element 1, which is 3, and differ by their immediates alone: 3 + 4 =
        // 7 and 3 + 9 = 12.
        indexed.SetScalarSource(indexed.HasMessageHeader(), kIndex, 1);
        indexed.SetDualOffsets(true);
        indexed.SetImmediate(0, 4);
        indexed.SetImmediate(1, 9);
        expectConstants(indexed, kFirst + 4, kFirst + 9);
        auto& direct = movements.Make(LOADDUALCONSTANT_I, {}, {});
        direct.SetImmediate(0, 4);
        direct.SetImmediate(1, 9);
        // Until dual offsets are switched on, the first immediate holds for both vertices and the
        // 9 is ignored.
        expectConstants(direct, 4, 4);
        direct.SetDualOffsets(true);
        expectConstants(direct, 4, 9);
    }
}

// A register is two rows in scratch memory, the lower vertex's before the upper's. Values are
// stored and read back first by the immediate alone and then with an offset for each vertex, in
// elements 0 and 4 of the offset register.
TEST(DualDataMovement, KeepsEachVertexsValueInScratchMemory) {
    constexpr uint32_t kOffset = 20, kValue = 24;
    constexpr uint32_t kSlot = 3;
    for (const uint32_t generation : kEUGenerations) {
        CEmission emission(generation, 8);
        CMovements movements(emission);
        auto& scratch = emission.memory.surfaces[eu::CDataPort::kScratch];
        scratch.resize(100);
        // In rows of 16 bytes: the vertices' values lie next to each other.
        emission.machine.SetElement(eu::R(kOffset), 0, 2);
        emission.machine.SetElement(eu::R(kOffset), 4, 8);

        const auto run = [&](ECommonOpcode opcode, std::vector<uint32_t> sources) {
            auto& movement = movements.Make(opcode, {}, std::move(sources));
            movement.SetImmediate(0, kSlot);
            EXPECT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{&movement}));
            return emission.machine.Get<uint32_t>(eu::R(kResult));
        };
        const auto value = emission.machine.Get<uint32_t>(eu::R(kValue));
        run(WRITEDUALSCRATCHREG_I, {kValue});
        // The immediate counts registers of eight words, so slot 3 begins at word 24.
        EXPECT_TRUE(std::equal(value.begin(), value.end(), &scratch[8 * kSlot]));
        EXPECT_EQ(run(READDUALSCRATCHREG_I, {}), value);

        // Clears what the first write left, so that the comparisons below can only find values of
        // the write with offsets.
        std::fill(scratch.begin(), scratch.end(), 0);
        run(WRITEDUALSCRATCHREG, {kOffset, kValue});
        // Slot 3 is row 6. The lower vertex adds 2 and goes to row 8, word 32. The upper adds 8
        // and one more row, as its half is the second row of a register, and goes to row 15, word
        // 60.
        EXPECT_TRUE(std::equal(&value[0], &value[4], &scratch[4 * (2 * kSlot + 2)]));
        EXPECT_TRUE(std::equal(&value[4], &value[0] + 8, &scratch[4 * (2 * kSlot + 8 + 1)]));
        EXPECT_EQ(run(READDUALSCRATCHREG, {kOffset}), value);

        if (generation == kGeneration6)
            continue;
        // Here the offsets say all.
        const auto read = run(READDUALINSTANCEINPUTSCRATCHREG, {kOffset});
        // The immediate counts rows here, and no extra row is added for the upper vertex: rows 3 +
        // 2 = 5 and 3 + 8 = 11, words 20 and 44.
        EXPECT_TRUE(std::equal(&read[0], &read[4], &scratch[4 * (kSlot + 2)]));
        EXPECT_TRUE(std::equal(&read[4], &read[0] + 8, &scratch[4 * (kSlot + 8)]));
    }
}

// ---- Four channels: two registers of the compiler in one of the hardware's

TEST(NarrowDataMovement, MovesHalvesOfRegisters) {
    // Numbers here are the compiler's, with four elements to a register. The header, 2, is
    // therefore the lower half of the hardware's register 1, and value 61 is the upper half of its
    // register 30.
    constexpr uint32_t kNarrowHeader = 2, kValue = 60, kTarget = 80;
    constexpr uint32_t kSlot = 7;
    CEmission emission(kGeneration7, 4);
    CMovements movements(emission);
    auto& scratch = emission.memory.surfaces[eu::CDataPort::kScratch];
    scratch.resize(100);
    // Reads a compiler register: the number halved gives the hardware's register, and an odd
    // number means elements 4 to 7.
    const auto get = [&](uint32_t reg) {
        std::vector<uint32_t> elements(4);
        for (uint32_t i = 0; i < 4; ++i)
            elements[i] = emission.machine.GetElement<uint32_t>(eu::R(reg / 2), reg % 2 * 4 + i);
        return elements;
    };
    // From and to registers that begin in either half of the hardware's.
    for (const uint32_t count : {1u, 2u, 3u}) {
        for (const uint32_t from : {kValue, kValue + 1}) {
            for (const uint32_t to : {kTarget, kTarget + 1}) {
                SCOPED_TRACE(testing::Message() << count << " from " << from << " to " << to);
                auto& spill =
                    movements.Make(WRITEBLOCKSCRATCHREG_SPILL_I, {.registerCount = count}, {from});
                auto& fill =
                    movements.Make(READBLOCKSCRATCHREG_FILL_I, {.registerCount = count}, {}, to);
                // The copy's target lies eight registers on, beyond the three at most that the
                // fill writes, so both results can be checked after one run.
                auto& copy = movements.Make(COPYREG, {.registerCount = count}, {from}, to + 8);
                for (auto* movement : {&spill, &fill}) {
                    movement->SetImmediate(0, kSlot);
                    // Replaces the header that Make put in, which is a number for registers of
                    // full width.
                    movement->SourceRegisters(0)[0] = kNarrowHeader;
                }
                // For an odd target, the register before it is the other half of the same hardware
                // register, and it must survive the write.
                const auto before = get(to - 1);
                EXPECT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{&spill, &fill, &copy}));
                for (uint32_t i = 0; i < count; ++i) {
                    EXPECT_EQ(get(to + i), get(from + i));
                    EXPECT_EQ(get(to + 8 + i), get(from + i));
                    // Slots are rows of four words, so register i of the value begins at word 4 *
                    // (7 + i): 28, 32 and 36.
                    EXPECT_EQ(scratch[4 * (kSlot + i)], get(from + i)[0]);
                }
                EXPECT_EQ(get(to - 1), before);
            }
        }
    }
}

// Made without CMovements, which would use the emission's width of 4 where this copy needs 8. From
// register 61 on, the eight elements lie across two hardware registers.
TEST(NarrowDataMovement, CopiesWholeRegistersEightWide) {
    CEmission emission(kGeneration7, 4);
    CLIRPool pool;
    for (const uint32_t from : {60u, 61u}) {
        CVorn4CommonDataMovementInstruction* copy;
        ASSERT_EQ(CVorn4CommonDataMovementInstruction::Create(
                      pool, emission.GetPlatform(), COPYREG, 8, 2, copy),
            kSuccess);
        // The copy moves eight elements although the dispatch has four channels, so it must not
        // depend on the channel mask.
        copy->SetFlags(kNoMask);
        for (uint32_t i = 0; i < 2; ++i) {
            copy->SourceRegisters(0)[i] = from + i;
            copy->DestinationRegisters(0)[i] = 80 + i;
        }
        EXPECT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{copy}));
        for (uint32_t i = 0; i < 8; ++i) {
            // Counts elements from the start of the hardware register. From 61, element 5 of the
            // result is element 4 + 5 = 9, that is element 1 of register 31.
            const uint32_t element = 4 * (from % 2) + i;
            EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(40), i),
                CEmission::GetInitial(from / 2 + element / 8, element % 8));
        }
        copy->Release();
    }
}

// ---- Surfaces by a computed index

TEST(DynamicDataMovement, ReadsTheBufferThatARegisterNames) {
    // The index is 0 throughout, and since a buffer has the same value everywhere, the result
    // tells which buffer was read and nothing else.
    constexpr uint32_t kIndex = 20, kSurface = 22;
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        CEmission emission(generation, 8);
        CMovements movements(emission);
        // Buffer b has 1000 * b everywhere.
        for (uint32_t buffer = 0; buffer < CEmission::kConstantBuffers; ++buffer) {
            emission.memory.surfaces[CEmission::kFirstConstantBuffer + buffer].assign(
                100, 1000 * buffer);
        }
        emission.machine.Fill(eu::R(kIndex), 0u);

        struct SCase {
            ECommonOpcode opcode;
            uint32_t registers; // three take two messages
        };
        for (const SCase test : {SCase{LOADSCATTEREDCONSTANT, 1}, SCase{LOADBLOCKCONSTANT_I, 3},
                 SCase{LOADDUALCONSTANT, 3}, SCase{LOADDUALCONSTANT_SAMPLER, 2}}) {
            // Number 200 is beyond the last buffer and must read the last one instead, as the
            // minimum below expects.
            for (const uint32_t buffer : {0u, 2u, 3u, 200u}) {
                SCOPED_TRACE(testing::Message() << GetOpcodeName(test.opcode) << " " << buffer);
                const SDataMovementOptions options = {
                    .registerCount = test.registers, .hasDynamicSurfaceIndex = true};
                std::vector<uint32_t> sources = {kIndex, kSurface};
                // This opcode has no index, so the surface must become its first source.
                if (test.opcode == LOADBLOCKCONSTANT_I)
                    sources.erase(sources.begin());
                auto& load = movements.Make(test.opcode, options, sources);
                const uint32_t expected = 1000 * std::min(buffer, CEmission::kConstantBuffers - 1);
                emission.machine.SetElement(eu::R(kSurface), 0, buffer);
                EXPECT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{&load}));
                const auto registers = 8 * test.registers;
                EXPECT_THAT(emission.machine.Get<uint32_t>(eu::R(kResult), registers),
                    testing::Each(expected));
                // The run leaves the last message's descriptor in the address register, with the
                // number of registers to answer from bit 20 on. Three registers come as two and
                // one; asking for more in the last message would overwrite what lies behind the
                // result.
                const auto descriptor = emission.machine.GetElement<uint32_t>(eu::kAddress, 0);
                EXPECT_EQ(descriptor >> 20 & 0x1F, 1u) << "the last message answers one register";

                // No buffer holds 1, so values left from the first run cannot pass for those of
                // the second.
                emission.machine.Fill(eu::R(kResult), 1u, registers);
                // The same load again, now with the buffer's number set on the instruction. It
                // must give the same values, with 200 leading to the last buffer here too. The
                // cast holds because the loop covers generations from 7 on.
                static_cast<CVorn7CommonDataMovementInstruction&>(load).SetSurfaceIndex(buffer);
                EXPECT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{&load}));
                EXPECT_THAT(emission.machine.Get<uint32_t>(eu::R(kResult), registers),
                    testing::Each(expected));
            }
        }
    }
}

// ---- Channels and rounding, from generation 7 on

TEST_P(DataMovementEmission, PicksTheValueOfAnActiveChannel) {
    if (generation == kGeneration6)
        return;
    constexpr uint32_t kChannel = 30;
    // Finding the channel must not disturb the flags, so they get a known value that is compared
    // at the end.
    emission.machine.SetElement(eu::kFlag0, 0, 0x12345678u);
    // Channels 4 and 6 are on, and the lower one is expected.
    emission.machine.SetChannels(0x50);
    // The second value lies where an address does not reach it with an offset alone.
    for (const uint32_t value : {4u, 24u}) {
        auto& channel = movements.Make(GET_ACTIVE_CHANNEL, {}, {}, kChannel);
        auto& read = movements.Make(
            GET_VALUE_FROM_ACTIVE_CHANNEL, {.registerCount = count}, {value, kChannel});
        // The lowest two bits are 01, which moves the read from element 4 to element 5 of the
        // value.
        read.Source(0).swizzle = 0xE5; // an element further on
        Run({&channel, &read});
        EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kChannel), 0), 4u);
        EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kResult), 0),
            CEmission::GetInitial(value, 5));
    }
    EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::kFlag0, 0), 0x12345678u);
}

// At width 32 the value comes as two sources of two registers, for channels 0 to 15 and 16 to 31.
// The lowest active channel is 21, which is element 21 - 16 = 5 of the second.
TEST(WideDataMovement, PicksTheValueOfAChannelInEitherHalf) {
    constexpr uint32_t kFirst = 20, kChannel = 30;
    CEmission emission(kGeneration7, 32);
    CMovements movements(emission);
    emission.machine.SetChannels(0x00A00000);
    // First the second half follows directly on registers 20 and 21, then it lies apart at 25,
    // where one address cannot run through both halves.
    for (const uint32_t second : {kFirst + 2, kFirst + 5}) {
        auto& channel = movements.Make(GET_ACTIVE_CHANNEL, {}, {}, kChannel);
        auto& read = movements.Make(
            GET_VALUE_FROM_ACTIVE_CHANNEL, {.registerCount = 2}, {kFirst, second, kChannel});
        for (uint32_t i = 0; i < 4; ++i) // a place to join the halves in
            read.DestinationRegisters(1)[i] = 50 + i;
        EXPECT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{&channel, &read}));
        EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kChannel), 0), 21u);
        EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kResult), 0),
            CEmission::GetInitial(second, 5));
    }
}

TEST_P(DataMovementEmission, SetsTheRoundingMode) {
    if (generation == kGeneration6)
        return;
    constexpr uint32_t kMode = 0x30;
    const std::pair<ECommonOpcode, uint32_t> modes[] = {
        {SET_RTZ, 0x30}, {SET_RTPI, 0x10}, {SET_RTNI, 0x20}, {SET_RTNE, 0}};
    // Taken once before the loop, since no mode may change a bit outside the two of the rounding
    // mode.
    const auto others = emission.machine.GetElement<uint32_t>(eu::kControl, 0) & ~kMode;
    // The first mode sets both bits, so the modes after it pass only if the old bits are cleared
    // and not just combined with the new ones.
    for (const auto& [opcode, mode] : modes) {
        Run({&movements.Make(opcode, {}, {})});
        EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::kControl, 0), others | mode);
    }
}

} // namespace
} // namespace Dovr3D
