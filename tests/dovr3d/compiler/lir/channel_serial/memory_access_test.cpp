// What loads, stores and atomic operations do to memory, from generation 7 on.
#include "dovr3d/compiler/lir/channel_serial/memory_access.h"

#include <gmock/gmock.h>

#include <random>

#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/compiler/lir/channel_serial/load_vorn7.h"
#include "dovr3d/compiler/lir/channel_serial/message_fixture.h"
#include "dovr3d/compiler/lir/channel_serial/store_vorn7.h"
#include "dovr3d/compiler/lir/channel_serial/surface_memory.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_contents.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;
using EStage = CEmission::EStage;

constexpr uint32_t kWritable = 1; // of the shader's writable resources
// A writable resource takes two entries in a row: its memory, and after it the counter that the
// append and consume tests use.
constexpr uint32_t kWritableEntry = CEmission::kFirstWritableResource + 2 * kWritable;
constexpr uint32_t kGroupMemoryEntry = 254;

// Where an operation finds its memory; in the order of the atomic opcodes.
enum class EPlace : uint32_t { Raw, Structured, GroupMemory, Texel1D, Texel2D, Texel3D };
constexpr EPlace kPlaces[] = {EPlace::Raw, EPlace::Structured, EPlace::GroupMemory, EPlace::Texel1D,
    EPlace::Texel2D, EPlace::Texel3D};

// One comparison is enough because the texel places stand last in EPlace; a new place that is not
// a texel has to go before them.
constexpr bool IsTyped(EPlace place) {
    return place >= EPlace::Texel1D;
}
// The texel places have the values 3, 4 and 5, so subtracting 2 gives 1, 2 and 3 coordinates. A
// structured address has two parts, the element and the byte offset in it. The values of an
// operation follow its address, so this count is also the number of the first value source.
constexpr uint32_t CountAddresses(EPlace place) {
    return IsTyped(place) ? uint32_t(place) - uint32_t(EPlace::Raw) - 2
                          : (place == EPlace::Structured ? 2 : 1);
}
// This relies on the opcodes of an operation following each other in the order of EPlace, and on
// first being the raw one. IMM_ATOMIC_IADD_RAW_UAV with GroupMemory, for example, is two opcodes
// further on.
constexpr EAluOpcode At(EAluOpcode first, EPlace place) {
    return EAluOpcode(uint32_t(first) + uint32_t(place));
}

// In bytes, so an element has five words; the raw addresses step by the same distance.
constexpr uint32_t kStride = 20;

// The parts of a lane's address, and the word that it means.
struct SAddress {
    uint32_t parts[3];
    uint32_t word;
};
// Lanes get different words, so the result of a test does not depend on which lane goes first.
// Lane 3 has raw byte 68, which is word 17, and structured element 3 at offset 4, which is byte 64
// and word 16. Five words from lane to lane also leave room for four components without overlap.
SAddress GetAddress(EPlace place, uint32_t lane) {
    const uint32_t x = lane % 4, y = lane / 4;
    switch (place) {
    case EPlace::Raw:
    case EPlace::GroupMemory:
        return {{20 * lane + 8, 0, 0}, 5 * lane + 2};
    case EPlace::Structured:
        return {{lane, 4, 0}, 5 * lane + 1};
    case EPlace::Texel1D:
        return {{lane, 0, 0}, lane};
    case EPlace::Texel2D:
        return {{x, y, 0}, CSurfaceMemory::GetTexel(x, y, 0)};
    // The second coordinate stays at 2 while the first and third change with the lane, so mixing
    // up two coordinates leads to another texel.
    default:
        return {{x, 2, y}, CSurfaceMemory::GetTexel(x, 2, y)};
    }
}

// One shader's thread with memory, and with a mask of the pixels that are drawn.
class CThread {
public:
    static constexpr uint32_t kPixelMask = 38; // a register

    CThread(uint32_t generation, uint32_t width, EStage stage,
        std::initializer_list<EAdapterFlag> flags = {})
        : emission(generation, width, flags, stage), memory(generation), stage_(stage) {
        // The entry is the seed, so the three surfaces hold different words and an access to the
        // wrong one shows up in the values.
        for (const uint32_t entry : {kWritableEntry, kWritableEntry + 1, kGroupMemoryEntry})
            memory.surfaces[entry].words = MakeWords(entry);
        // The machine gets a reference to memory, not a copy, so the tests can look at the words
        // and the message count afterwards. A CThread must therefore stay where it was
        // constructed, because a copy would still send its messages to the first one's memory.
        emission.machine.SetSendHandler(std::ref(memory));
        SetDrawn(0xFFFF);
    }
    // The same seed gives the same words again, which lets a test rebuild the first content of a
    // surface and compare against it.
    static std::vector<uint32_t> MakeWords(uint32_t seed) {
        std::vector<uint32_t> words(256);
        std::mt19937 random(seed);
        std::generate(words.begin(), words.end(), std::ref(random));
        return words;
    }

    void SetActive(uint32_t channels) {
        active = channels;
        emission.machine.SetChannels(channels);
    }
    void SetDrawn(uint32_t pixels) {
        // A compute shader has no mask of drawn pixels, so all channels count as drawn. Tests can
        // then use active & drawn for both stages without asking which one they have.
        drawn = stage_ == EStage::Pixel ? pixels : 0xFFFF;
        // The mask is the low half of element 7. The upper half is filled with other bits, so code
        // that takes the whole doubleword for the mask gives wrong channels.
        emission.machine.SetElement(eu::R(kPixelMask), 7, 0xABCD0000 | pixels);
    }
    bool IsPixelShader() const { return stage_ == EStage::Pixel; }
    // The surface of a place.
    std::vector<uint32_t>& GetWords(EPlace place) {
        CSurfaceMemory::SSurface& surface =
            memory.surfaces[place == EPlace::GroupMemory ? kGroupMemoryEntry : kWritableEntry];
        // The stride is set here as well, so this must be called for a structured place before the
        // instruction runs. The reference that comes back is the surface itself and shows what
        // later runs write.
        surface.stride = place == EPlace::Structured ? kStride : 0;
        return surface.words;
    }
    // Fills the sources that make up the address, for each channel or all with the first one's.
    void SetAddresses(const CVorn4LIRInstruction& instruction, EPlace place, bool isSame = false) {
        for (uint32_t lane = 0; lane < instruction.GetSimdWidth(); ++lane) {
            // With isSame all lanes get the address of lane 0, which the tests of a single
            // addition for all channels depend on.
            const SAddress address = GetAddress(place, isSame ? 0 : lane);
            for (uint32_t i = 0; i < CountAddresses(place); ++i)
                SetSource(instruction, i, lane, address.parts[i]);
        }
    }
    void SetSource(
        const CVorn4LIRInstruction& instruction, uint32_t source, uint32_t lane, uint32_t value) {
        // A source holds eight lanes in a register, so lane 9 of an instruction of width 16 is
        // element 1 of the source's second register.
        emission.machine.SetElement(
            eu::R(instruction.SourceRegisters(source)[lane / 8]), lane % 8, value);
    }
    uint32_t GetSource(
        const CVorn4LIRInstruction& instruction, uint32_t source, uint32_t lane) const {
        return emission.machine.GetElement<uint32_t>(
            eu::R(instruction.SourceRegisters(source)[lane / 8]), lane % 8);
    }
    uint32_t GetAnswer(const CVorn4LIRInstruction& instruction, uint32_t lane) const {
        return emission.machine.GetElement<uint32_t>(
            eu::R(instruction.DestinationRegisters(0)[lane / 8]), lane % 8);
    }

    CEmission emission;
    CSurfaceMemory memory;
    uint32_t active = 0xFFFF;
    uint32_t drawn = 0xFFFF;

private:
    const EStage stage_;
};

class MemoryAccessTest : public testing::TestWithParam<uint32_t> {
protected:
    const uint32_t generation = GetParam();

    template <class Instruction>
    CHolder<Instruction> Make(
        const CThread& thread, EAluOpcode opcode, uint32_t width, SMemoryOptions options = {}) {
        // The stage comes from the thread and replaces what the caller put into the options, so
        // instruction and thread cannot disagree about the pixel mask.
        options.isPixelShader = thread.IsPixelShader();
        Instruction* instruction;
        EXPECT_EQ(
            Instruction::Create(pool, PlatformOf(generation), opcode, width, options, instruction),
            kSuccess)
            << GetOpcodeName(opcode);
        NumberMessageRegisters(*instruction);
        // The mask is the last source when there is one. It has to name the register that SetDrawn
        // fills, or the instruction would take some other content for the drawn pixels.
        if (instruction->NeedsPixelMaskSource()) {
            instruction->SourceRegisters(instruction->GetSourceCount() - 1)[0] =
                CThread::kPixelMask;
        }
        // This leads to kWritableEntry, the surface that GetWords returns for the places outside
        // group memory.
        instruction->SetResourceIndex(kWritable);
        return CHolder<Instruction>(instruction);
    }

    // Calls test(thread, width, quarter) for all kinds of threads and the channels of instructions
    // in them.
    template <class Test>
    void ForEachThread(EPlace place, Test test) {
        for (const EStage stage : {EStage::Pixel, EStage::Compute}) {
            // Group memory exists in compute shaders only.
            if (stage == EStage::Pixel && place == EPlace::GroupMemory)
                continue;
            struct SPart {
                uint32_t thread, width, quarter;
            };
            // The instruction covers a whole thread of 8, a whole thread of 16, and then the first
            // and the second half of a thread of 16. The last one finds code that ignores the
            // quarter when it picks its channels.
            for (const SPart part :
                {SPart{8, 8, 0}, SPart{16, 16, 0}, SPart{16, 8, 0}, SPart{16, 8, 1}}) {
                // Typed operations are made for 8 channels only; Create refuses them at width 16.
                if (IsTyped(place) && part.width == 16)
                    continue;
                SCOPED_TRACE(testing::Message() << (stage == EStage::Pixel ? "pixel" : "compute")
                                                << " shader, width " << part.width << " of "
                                                << part.thread << ", quarter " << part.quarter);
                CThread thread(generation, part.thread, stage);
                // The two masks overlap only in part. Of the first eight channels, 0xDB & 0xB7 =
                // 0x93 leaves 0, 1, 4 and 7 to take part in a pixel shader. Others are active but
                // not drawn, or drawn but not active, so leaving out either mask is noticed.
                thread.SetActive(0xB6DB & ((1u << part.thread) - 1));
                thread.SetDrawn(0xDDB7);
                test(thread, part.width, part.quarter);
            }
        }
    }

    CLIRPool pool;
};

INSTANTIATE_TEST_SUITE_P(
    Generations, MemoryAccessTest, testing::Values(kGeneration7, kGeneration7_5));

// ---- Atomic operations

using CMeaning = uint32_t (*)(uint32_t old, uint32_t a, uint32_t b);
// Both opcodes name the raw form, and At finds the other places from it. The meaning gives the new
// content of the word from the old one and up to two operands.
struct SAtomic {
    EAluOpcode withAnswer;
    EAluOpcode alone; // MOV_I where there is none
    CMeaning meaning;
};
constexpr SAtomic kAtomics[] = {
    {IMM_ATOMIC_IADD_RAW_UAV, ATOMIC_IADD_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t) { return old + a; }},
    {IMM_ATOMIC_IMAX_RAW_UAV, ATOMIC_IMAX_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t) {
            // The casts make the comparison signed: for an old word of 0xFFFFFFFF and an operand
            // of 1 the signed maximum is 1, while UMAX keeps 0xFFFFFFFF.
            return uint32_t(std::max(int32_t(old), int32_t(a)));
        }},
    {IMM_ATOMIC_IMIN_RAW_UAV, ATOMIC_IMIN_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t) {
            return uint32_t(std::min(int32_t(old), int32_t(a)));
        }},
    {IMM_ATOMIC_UMAX_RAW_UAV, ATOMIC_UMAX_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t) { return std::max(old, a); }},
    {IMM_ATOMIC_UMIN_RAW_UAV, ATOMIC_UMIN_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t) { return std::min(old, a); }},
    {IMM_ATOMIC_EXCH_RAW_UAV, MOV_I, [](uint32_t, uint32_t a, uint32_t) { return a; }},
    {IMM_ATOMIC_AND_RAW_UAV, ATOMIC_AND_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t) { return old & a; }},
    {IMM_ATOMIC_OR_RAW_UAV, ATOMIC_OR_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t) { return old | a; }},
    {IMM_ATOMIC_XOR_RAW_UAV, ATOMIC_XOR_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t) { return old ^ a; }},
    {IMM_ATOMIC_CMP_EXCH_RAW_UAV, ATOMIC_CMP_STORE_RAW_UAV,
        [](uint32_t old, uint32_t a, uint32_t b) { return old == a ? b : old; }},
};

TEST_P(MemoryAccessTest, ChangesWhatTheChannelsPointTo) {
    for (const SAtomic& atomic : kAtomics) {
        for (const EPlace place : kPlaces) {
            const auto run = [&](CThread& thread, CVorn7CSMemoryInstruction& instruction,
                                 uint32_t quarter) {
                // The expected memory and answers are worked out before the run, from the sources
                // and words as they stand then. The run then changes words, which refers to the
                // thread's surface, while expected is a copy.
                instruction.SetQuarter(quarter);
                thread.SetAddresses(instruction, place);
                std::vector<uint32_t>& words = thread.GetWords(place);
                std::vector<uint32_t> expected = words;
                // An instruction with an answer has it as destination 0 and another destination
                // after it. The form without an answer has no second destination, so there is
                // nothing to compare but memory.
                const bool hasAnswer = instruction.GetDestinationCount() > 1;
                std::vector<uint32_t> answers;
                for (uint32_t lane = 0; lane < instruction.GetSimdWidth(); ++lane) {
                    uint32_t& word = expected[GetAddress(place, lane).word];
                    const uint32_t value = CountAddresses(place);
                    // The comparison holds in every other channel.
                    if (atomic.withAnswer == IMM_ATOMIC_CMP_EXCH_RAW_UAV && lane % 2)
                        thread.SetSource(instruction, value, lane, word);
                    // The shift binds tighter than the two ands, so this tests one bit in both
                    // masks. Lanes of quarter 1 start at bit 8.
                    const bool takesPart =
                        thread.active & thread.drawn & 1u << (8 * quarter + lane);
                    if (hasAnswer)
                        answers.push_back(takesPart ? word : thread.GetAnswer(instruction, lane));
                    if (takesPart) {
                        // The answer is recorded before this line, because word refers into
                        // expected and loses its old content here.
                        word = atomic.meaning(word, thread.GetSource(instruction, value, lane),
                            thread.GetSource(instruction, value + 1, lane));
                    }
                }
                ASSERT_TRUE(thread.emission.Run(CMessageInstructions{&instruction}));
                EXPECT_EQ(words, expected);
                for (uint32_t lane = 0; lane < answers.size(); ++lane)
                    EXPECT_EQ(thread.GetAnswer(instruction, lane), answers[lane]) << lane;
            };
            ForEachThread(place, [&](CThread& thread, uint32_t width, uint32_t quarter) {
                const EAluOpcode opcode = At(atomic.withAnswer, place);
                SCOPED_TRACE(GetOpcodeName(opcode));
                run(thread, *Make<CVorn7CSLdInstruction>(thread, opcode, width), quarter);
                // Exchange has no form without an answer. The return ends only this call for one
                // thread; the remaining threads still follow.
                if (atomic.alone == MOV_I)
                    return;
                const EAluOpcode alone = At(atomic.alone, place);
                SCOPED_TRACE(GetOpcodeName(alone));
                // This runs on the memory that the first instruction has left behind, which is
                // fine because run takes a new copy of the words as its starting point.
                run(thread, *Make<CVorn7CSStoreInstruction>(thread, alone, width), quarter);
            });
        }
    }
}

TEST_P(MemoryAccessTest, CountsUpAndDown) {
    ForEachThread(EPlace::Raw, [&](CThread& thread, uint32_t width, uint32_t quarter) {
        // The counter is word 0 of the entry after the resource, and all lanes address it with 0.
        // This is a reference, so it follows what the instructions do.
        uint32_t& counter = thread.memory.surfaces[kWritableEntry + 1].words[0];
        counter = 100;
        const uint32_t members = thread.active & thread.drawn;
        for (const bool isUp : {true, false}) {
            const auto instruction = Make<CVorn7CSLdInstruction>(
                thread, isUp ? IMM_ATOMIC_ALLOC_UAV : IMM_ATOMIC_CONSUME_UAV, width);
            instruction->SetQuarter(quarter);
            if (isUp)
                instruction->SetSourceImmediate(1, 1);
            for (uint32_t lane = 0; lane < width; ++lane)
                thread.SetSource(*instruction, 0, lane, 0);
            // A copy is needed because the run changes counter itself.
            uint32_t value = counter;
            ASSERT_TRUE(thread.emission.Run(CMessageInstructions{instruction.get()}));
            for (uint32_t lane = 0; lane < width; ++lane) {
                if (members >> (8 * quarter + lane) & 1) {
                    // Counting up answers with the value before the step and counting down with
                    // the value after it, in the order of the lanes. With lanes 0, 1, 4 and 7
                    // taking part, the first round answers 100 to 103 and leaves 104, and the
                    // second answers 103 down to 100.
                    EXPECT_EQ(thread.GetAnswer(*instruction, lane), isUp ? value++ : --value);
                }
            }
            EXPECT_EQ(counter, value);
        }
        EXPECT_EQ(counter, 100u);
    });
}

// ---- One addition for all channels

TEST_P(MemoryAccessTest, AddsForAllChannelsAtOnce) {
    enum class EValue { Registers, Immediate, Scalar };
    constexpr uint32_t kImmediate = 3, kScalarRegister = 36;

    // The instruction runs once as it is, and the memory and answers it leaves become the expected
    // state. It is then expanded, run again from the same memory, changed back and run a third
    // time. With an immediate of 3 and four lanes taking part, a word w must become w + 12, with
    // answers of w, w + 3, w + 6 and w + 9.
    const auto run = [&](CThread& thread, CVorn7CSMemoryInstruction& instruction, uint32_t quarter,
                         EPlace place, EValue kind) {
        CVorn4PixelShaderSymbolTable* symbols;
        ASSERT_EQ(CVorn4PixelShaderSymbolTable::Create(1, 2, {}, symbols), kSuccess);
        symbols->TakePayloadRegisters(100);
        instruction.SetQuarter(quarter);
        // One addition can stand for all channels only if they share an address, so all lanes get
        // the first one's.
        thread.SetAddresses(instruction, place, true);
        const uint32_t value = CountAddresses(place);
        if (kind == EValue::Immediate)
            instruction.SetSourceImmediate(value, kImmediate);
        else if (kind == EValue::Scalar)
            instruction.SetScalarSource(value, kScalarRegister, 2);

        // What one addition for each channel makes of the memory and of the answers.
        const auto getState = [&] {
            // The answers are read from the fixed registers at kAnswer, not through the
            // destination of the instruction. Whichever instruction writes them, the expanded form
            // has to leave them in the same place as the plain one. For an operation without an
            // answer the state is the memory alone.
            std::vector<uint32_t> state = thread.GetWords(place);
            if (instruction.GetDestinationCount() > 1) {
                for (uint32_t lane = 0; lane < instruction.GetSimdWidth(); ++lane)
                    state.push_back(thread.emission.machine.GetElement<uint32_t>(
                        eu::R(kAnswer + lane / 8), lane % 8));
            }
            return state;
        };
        // Each run adds to the memory, so this copy is put back before the second and the third
        // run.
        const std::vector<uint32_t> before = thread.GetWords(place);
        ASSERT_TRUE(thread.emission.Run(CMessageInstructions{&instruction}));
        const std::vector<uint32_t> expected = getState();
        const uint32_t registers = instruction.ReadRegisters().size();

        SScalarAtomicParts parts;
        ASSERT_EQ(
            instruction.ExpandToScalarAtomic(PlatformOf(generation), *symbols, parts), kSuccess);
        ASSERT_TRUE(parts.sum);
        CMessageInstructions instructions;
        // The order matters: the sum needs the channel numbers, the message sends the sum, and the
        // old values of the channels come from its answer. Parts that this form does not need are
        // null and are left out.
        for (CVorn4LIRInstruction* one : {parts.channelNumbers, parts.sum,
                 static_cast<CVorn4LIRInstruction*>(&instruction), parts.oldValues}) {
            if (one)
                instructions.push_back(one);
        }
        thread.GetWords(place) = before;
        thread.memory.messages = 0;
        uint32_t channels = 0;
        thread.emission.machine.SetSendHandler([&](const eu::SMessage& message) {
            channels = message.channels;
            thread.memory(message);
        });
        ASSERT_TRUE(thread.emission.Run(instructions));
        EXPECT_EQ(getState(), expected);
        // One channel sends the sum for all of them; more than one would add it several times.
        EXPECT_EQ(std::popcount(channels), 1);

        // After the undo the instruction must read as many registers as at first, and the run that
        // follows shows that it works for each channel again.
        EXPECT_EQ(instruction.UndoScalarAtomic(parts), kSuccess);
        EXPECT_EQ(instruction.ReadRegisters().size(), registers);
        thread.GetWords(place) = before;
        ASSERT_TRUE(thread.emission.Run(CMessageInstructions{&instruction}));
        EXPECT_EQ(getState(), expected);
        SafeReleaseToPool(parts.channelNumbers);
        SafeReleaseToPool(parts.sum);
        SafeReleaseToPool(parts.oldValues);
        SafeRelease(symbols);
    };
    for (const EPlace place : kPlaces) {
        for (const EValue kind : {EValue::Registers, EValue::Immediate, EValue::Scalar}) {
            ForEachThread(place, [&](CThread& thread, uint32_t width, uint32_t quarter) {
                const EAluOpcode opcode = At(IMM_ATOMIC_IADD_RAW_UAV, place);
                SCOPED_TRACE(GetOpcodeName(opcode));
                run(thread, *Make<CVorn7CSLdInstruction>(thread, opcode, width), quarter, place,
                    kind);
                const EAluOpcode alone = At(ATOMIC_IADD_RAW_UAV, place);
                run(thread, *Make<CVorn7CSStoreInstruction>(thread, alone, width), quarter, place,
                    kind);
            });
        }
    }
}

// The counter that a shader appends with goes up once for all channels.
TEST_P(MemoryAccessTest, CountsForAllChannelsAtOnce) {
    // The counter is a harder case to see in the code, since its amount is the immediate 1: the
    // sum is then simply the number of channels that take part, and a channel's answer is 100 plus
    // the number of such channels before it.
    ForEachThread(EPlace::Raw, [&](CThread& thread, uint32_t width, uint32_t quarter) {
        uint32_t& counter = thread.memory.surfaces[kWritableEntry + 1].words[0];
        counter = 100;
        const auto instruction = Make<CVorn7CSLdInstruction>(thread, IMM_ATOMIC_ALLOC_UAV, width);
        instruction->SetQuarter(quarter);
        instruction->SetSourceImmediate(1, 1);
        for (uint32_t lane = 0; lane < width; ++lane)
            thread.SetSource(*instruction, 0, lane, 0);
        CVorn4PixelShaderSymbolTable* symbols;
        ASSERT_EQ(CVorn4PixelShaderSymbolTable::Create(1, 2, {}, symbols), kSuccess);
        symbols->TakePayloadRegisters(100);
        SScalarAtomicParts parts;
        ASSERT_EQ(
            instruction->ExpandToScalarAtomic(PlatformOf(generation), *symbols, parts), kSuccess);
        // The old values go in unchecked because this operation has an answer, while the channel
        // numbers may be null and must come first if they exist.
        CMessageInstructions instructions = {parts.sum, instruction.get(), parts.oldValues};
        if (parts.channelNumbers)
            instructions.insert(instructions.begin(), parts.channelNumbers);
        ASSERT_TRUE(thread.emission.Run(instructions));
        uint32_t value = 100;
        for (uint32_t lane = 0; lane < width; ++lane) {
            if ((thread.active & thread.drawn) >> (8 * quarter + lane) & 1) {
                EXPECT_EQ(thread.GetAnswer(*parts.oldValues, lane), value++);
            }
        }
        EXPECT_EQ(counter, value);
        // The plain form could pass the checks above as well; the message count belongs to the
        // whole sequence and shows that its parts send nothing themselves.
        EXPECT_EQ(thread.memory.messages, 1u);
        SafeReleaseToPool(parts.channelNumbers);
        SafeReleaseToPool(parts.sum);
        SafeReleaseToPool(parts.oldValues);
        SafeRelease(symbols);
    });
}

TEST_P(MemoryAccessTest, StaysAsItWasWhenItCannotAddForAll) {
    const CThread thread(generation, 8, EStage::Pixel);
    const auto maximum = Make<CVorn7CSLdInstruction>(thread, IMM_ATOMIC_UMAX_RAW_UAV, 8);
    const auto addition = Make<CVorn7CSLdInstruction>(thread, IMM_ATOMIC_IADD_RAW_UAV, 8);
    CVorn4PixelShaderSymbolTable* symbols;
    ASSERT_EQ(CVorn4PixelShaderSymbolTable::Create(1, 2, {}, symbols), kSuccess);
    SScalarAtomicParts parts;
    // A maximum cannot be replaced by a sum. That is no error: the result is still kSuccess, and a
    // null sum is what tells the caller that nothing was expanded.
    EXPECT_EQ(maximum->ExpandToScalarAtomic(PlatformOf(generation), *symbols, parts), kSuccess);
    EXPECT_EQ(parts.sum, nullptr);

    const std::vector<uint32_t> registers(
        addition->ReadRegisters().begin(), addition->ReadRegisters().end());
    WithEachAllocationFailing([&] {
        // The pool is made inside the body, so that its own allocations can fail too and no memory
        // is left over from an earlier round.
        CLIRPool ownPool;
        CVorn7CSLdInstruction* instruction;
        if (!Succeeded(CVorn7CSLdInstruction::Create(ownPool, PlatformOf(generation),
                IMM_ATOMIC_IADD_RAW_UAV, 8, {.isPixelShader = true}, instruction)))
            return;
        NumberMessageRegisters(*instruction);
        const uint32_t result =
            instruction->ExpandToScalarAtomic(PlatformOf(generation), *symbols, parts);
        // A result of kSuccess must come with a sum and kOutOfMemory with none. The instruction
        // runs without a mask only if the expansion went through, so a failure must leave it in
        // its plain form.
        EXPECT_EQ(result, parts.sum ? kSuccess : kOutOfMemory);
        EXPECT_EQ(instruction->IsNoMask(), parts.sum != nullptr);
        SafeReleaseToPool(parts.channelNumbers);
        SafeReleaseToPool(parts.sum);
        SafeReleaseToPool(parts.oldValues);
        // This instruction is in no holder and has to be released by hand before its pool goes
        // away at the end of the body.
        instruction->Release();
    });
    SafeRelease(symbols);
}

// ---- Loads and stores

constexpr struct {
    EPlace place;
    EAluOpcode load;
    EAluOpcode store;
} kTransfers[] = {
    {EPlace::Raw, LD_RAW_UAV, STORE_RAW_UAV},
    {EPlace::Structured, LD_STRUCTURED_UAV, STORE_STRUCTURED_UAV},
    {EPlace::GroupMemory, LD_RAW_TGSM, STORE_RAW_TGSM},
    {EPlace::Texel1D, LD_TYPED_UAV_1D, STORE_TYPED_UAV_1D},
    {EPlace::Texel2D, LD_TYPED_UAV_2D, STORE_TYPED_UAV_2D},
    {EPlace::Texel3D, LD_TYPED_UAV_3D, STORE_TYPED_UAV_3D},
};

// Components of a texel lie 64 words apart, and elsewhere they follow each other. Component 2 of
// lane 5 is word 5 + 128 = 133 for Texel1D and word 27 + 2 = 29 for Raw. Four components of 64
// words just fill the 256 words of a surface.
uint32_t GetWord(EPlace place, uint32_t lane, uint32_t component) {
    return GetAddress(place, lane).word + (IsTyped(place) ? 64 : 1) * component;
}

TEST_P(MemoryAccessTest, StoresTheComponentsThatItHas) {
    for (const auto& transfer : kTransfers) {
        for (const uint32_t components : {1u, 3u, 4u}) {
            ForEachThread(transfer.place, [&](CThread& thread, uint32_t width, uint32_t quarter) {
                SCOPED_TRACE(GetOpcodeName(transfer.store));
                const auto store = Make<CVorn7CSStoreInstruction>(
                    thread, transfer.store, width, {.valueCount = components});
                store->SetQuarter(quarter);
                thread.SetAddresses(*store, transfer.place);
                std::vector<uint32_t>& words = thread.GetWords(transfer.place);
                // Expected starts as a copy of the whole surface, so a store that touches a
                // component it does not have, or a lane that takes no part, fails the comparison
                // as well.
                std::vector<uint32_t> expected = words;
                for (uint32_t lane = 0; lane < width; ++lane) {
                    if (!((thread.active & thread.drawn) >> (8 * quarter + lane) & 1))
                        continue;
                    for (uint32_t component = 0; component < components; ++component) {
                        // The values follow the address sources, one source for a component. A
                        // structured store thus has its first value in source 2.
                        expected[GetWord(transfer.place, lane, component)] = thread.GetSource(
                            *store, CountAddresses(transfer.place) + component, lane);
                    }
                }
                ASSERT_TRUE(thread.emission.Run(CMessageInstructions{store.get()}));
                EXPECT_EQ(words, expected);
            });
        }
    }
}

TEST_P(MemoryAccessTest, LoadsTheComponentsThatAreRead) {
    CVorn4SSAMappingTable table(0);
    const CRegisterSet noFlags;
    for (const auto& transfer : kTransfers) {
        // The second mask keeps components 0 and 2 and leaves a gap between them, which shows
        // whether the kept ones move together.
        for (const uint32_t mask : {0b1111u, 0b0101u}) {
            ForEachThread(transfer.place, [&](CThread& thread, uint32_t width, uint32_t quarter) {
                SCOPED_TRACE(GetOpcodeName(transfer.load));
                const uint32_t count = width / 8;
                const auto load = Make<CVorn7CSLdInstruction>(thread, transfer.load, width);
                load->SetQuarter(quarter);
                CRegisterSet live(100);
                for (uint32_t component = 0; component < 4; ++component) {
                    if (mask >> component & 1)
                        live.SetBit(kAnswer + component * count);
                }
                ASSERT_EQ(load->DropUnneededPartialWriteSources(live, noFlags, table), kSuccess);
                // For mask 0101 at width 16 this is two components of two registers, so four.
                EXPECT_EQ(load->DestinationRegisters(0).size(), std::popcount(mask) * count);
                // The answer takes a row of registers.
                NumberMessageRegisters(*load);
                if (load->NeedsPixelMaskSource())
                    load->SetSourceImmediate(load->GetSourceCount() - 1, 0xFFFF);

                thread.SetAddresses(*load, transfer.place);
                const std::vector<uint32_t>& words = thread.GetWords(transfer.place);
                ASSERT_TRUE(thread.emission.Run(CMessageInstructions{load.get()}));
                // In compute shaders texels have one component.
                const uint32_t answered =
                    IsTyped(transfer.place) && !thread.IsPixelShader() ? 1 : mask;
                for (uint32_t lane = 0; lane < width; ++lane) {
                    if (!(thread.active >> (8 * quarter + lane) & 1))
                        continue;
                    // The kept components stand without gaps, so the register moves on only for
                    // those that were answered. With mask 0101 at width 16, component 2 begins at
                    // kAnswer + 2, and its lane 9 is in kAnswer + 3.
                    uint32_t reg = kAnswer + lane / 8;
                    for (uint32_t component = 0; component < 4; ++component) {
                        if (!(answered >> component & 1))
                            continue;
                        EXPECT_EQ(
                            thread.emission.machine.GetElement<uint32_t>(eu::R(reg), lane % 8),
                            words[GetWord(transfer.place, lane, component)]);
                        reg += count;
                    }
                }
            });
        }
    }
}

TEST_P(MemoryAccessTest, FindsItsResourceWhileItRuns) {
    for (const uint32_t width : {8u, 16u}) {
        CThread thread(generation, width, EStage::Pixel);
        // Each surface gets words of its own seed, so the loaded word tells which resource was
        // really read.
        for (uint32_t resource = 0; resource < CEmission::kFirstConstantBuffer; ++resource)
            thread.memory.surfaces[resource].words = CThread::MakeWords(resource);
        for (const bool isImmediate : {false, true}) {
            for (const uint32_t index : {0u, 1u, 300u}) {
                const auto load = Make<CVorn7CSLdInstruction>(
                    thread, LD_RAW_SRV, width, {.hasResourceIndex = true});
                // Make has set the index to kWritable, and the index from the source would count
                // from there; with 0 it counts from the first resource.
                load->SetResourceIndex(0);
                thread.SetAddresses(*load, EPlace::Raw);
                if (isImmediate) {
                    load->SetSourceImmediate(1, index);
                } else {
                    load->SetScalarSource(1, 30, 5);
                    thread.emission.machine.SetElement(eu::R(30), 5, index);
                }
                ASSERT_TRUE(thread.emission.Run(CMessageInstructions{load.get()}));
                // An index beyond the table must lead to the last entry before the constant
                // buffers: 300 ends at kFirstConstantBuffer - 1 and not in a buffer.
                const uint32_t entry = std::min(index, CEmission::kFirstConstantBuffer - 1);
                EXPECT_EQ(thread.GetAnswer(*load, width - 1),
                    thread.memory.surfaces[entry].words[GetWord(EPlace::Raw, width - 1, 0)]);
            }
        }
    }
}

TEST_P(MemoryAccessTest, IsOneMessageWhenItsPayloadStandsInPlace) {
    CThread thread(generation, 16, EStage::Compute);
    const auto load = Make<CVorn7CSLdInstruction>(thread, LD_STRUCTURED_UAV, 16);
    thread.SetAddresses(*load, EPlace::Structured);
    const auto payload = load->DestinationRegisters(1);
    // The payload registers become the same as the ones that are read, in the same order. Nothing
    // is left to move together, so the message alone remains.
    std::copy(load->ReadRegisters().begin(), load->ReadRegisters().end(), payload.begin());
    std::vector<SEUInstruction> code;
    ASSERT_EQ(thread.emission.Emit(CMessageInstructions{load.get()}, code), kSuccess);
    EXPECT_EQ(code.size(), 1u);
    const auto& words = thread.GetWords(EPlace::Structured);
    ASSERT_TRUE(thread.emission.Run(CMessageInstructions{load.get()}));
    // Lane 9 lies in the second register of its sources and answer, and reads word 5 * 9 + 1 = 46.
    EXPECT_EQ(thread.GetAnswer(*load, 9), words[GetWord(EPlace::Structured, 9, 0)]);
}

// Some adapters take texels only one by one.
TEST_P(MemoryAccessTest, WritesTexelsOneByOneWhereItMust) {
    for (const EStage stage : {EStage::Pixel, EStage::Compute}) {
        for (const EAluOpcode opcode : {STORE_TYPED_UAV_1D, ATOMIC_XOR_TYPED_UAV_1D}) {
            std::vector<uint32_t> words[2];
            for (const bool isByChannel : {false, true}) {
                // Both branches construct the thread directly in place. That is needed because the
                // machine holds a reference to the thread's memory.
                CThread thread = isByChannel ? CThread(generation, 16, stage,
                                                   {EAdapterFlag::TypedWritesByChannel})
                                             : CThread(generation, 16, stage);
                // Quarter 1 looks at the upper bytes. In a pixel shader 0x6D & 0xBA = 0x28 leaves
                // lanes 3 and 5, in a compute shader 0x6D leaves 0, 2, 3, 5 and 6. The lower bytes
                // are all ones, so using the wrong quarter would write all eight texels.
                thread.SetActive(0x6DFF);
                thread.SetDrawn(0xBAFF);
                const auto write = Make<CVorn7CSStoreInstruction>(
                    thread, opcode, 8, {.valueCount = opcode == STORE_TYPED_UAV_1D ? 4u : 0u});
                write->SetQuarter(1);
                thread.SetAddresses(*write, EPlace::Texel1D);
                ASSERT_TRUE(thread.emission.Run(CMessageInstructions{write.get()}));
                // The adapters with the flag get a message for each of the eight channels,
                // including those that take no part.
                EXPECT_EQ(thread.memory.messages, isByChannel ? 8u : 1u);
                words[isByChannel] = thread.GetWords(EPlace::Texel1D);
            }
            EXPECT_EQ(words[0], words[1]);
            // Without this check, two writes that both did nothing would count as equal.
            EXPECT_NE(words[0], CThread::MakeWords(kWritableEntry));
        }
    }
}

// ---- What the passes ask

TEST_P(MemoryAccessTest, IsReadAgainWhereOthersMayWrite) {
    using CKey = SVorn7CSLdValueNumberingHashKey;
    const CThread thread(generation, 8, EStage::Compute);
    const auto make = [&](EAluOpcode opcode) {
        return Make<CVorn7CSLdInstruction>(thread, opcode, 8);
    };
    // Nothing in the shader writes to these resources, so two equal loads give the same value and
    // one may replace the other. The opcodes below read memory that can change between two loads.
    for (const EAluOpcode opcode : {LD_RAW_SRV, LD_STRUCTURED_SRV})
        EXPECT_TRUE(make(opcode)->IsFullValueNumberingCandidate());
    for (const EAluOpcode opcode : {LD_RAW_UAV, LD_RAW_TGSM, LD_STRUCTURED_UAV, LD_TYPED_UAV_1D,
             LD_TYPED_UAV_3D, IMM_ATOMIC_OR_RAW_UAV})
        EXPECT_FALSE(make(opcode)->IsValueNumberingCandidate()) << GetOpcodeName(opcode);

    // Starts from two loads that are alike, changes the second one and tells whether their keys
    // are still equal. The destination must not count, since it says only where the value goes;
    // offset, resource and address register must.
    const auto isTwin = [&](auto change) {
        const auto first = make(LD_STRUCTURED_SRV);
        const auto second = make(LD_STRUCTURED_SRV);
        first->SetSourceImmediate(1, 16);
        second->SetSourceImmediate(1, 16);
        change(*second);
        return HaveEqualKeys<CKey>(*first, *second);
    };
    using CLoad = CVorn7CSLdInstruction;
    EXPECT_TRUE(isTwin([](CLoad& load) { load.DestinationRegisters(0)[0] = 5; }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.SetImmediate(1, 20); }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.SetResourceIndex(0); }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.SourceRegisters(0)[0] = 5; }));

    struct SCase {
        EAluOpcode opcode;
        SBlockContents contents;
        bool canCross;
    };
    // A load may not pass a block that writes the kind of memory it reads. A load from a writable
    // resource is held back by unordered access writes but not by group memory writes, and
    // LD_RAW_TGSM the other way round. A read-only resource is held back by neither kind of write
    // that is tried here.
    for (const SCase& test : {SCase{LD_RAW_SRV, {.writesUnorderedAccess = true}, true},
             SCase{LD_RAW_UAV, {.writesUnorderedAccess = true}, false},
             SCase{LD_RAW_UAV, {.writesSharedMemory = true}, true},
             SCase{LD_TYPED_UAV_2D, {.hasPointerSideEffects = true}, false},
             SCase{LD_RAW_TGSM, {.writesSharedMemory = true}, false},
             SCase{LD_RAW_TGSM, {.writesUnorderedAccess = true}, true}})
        EXPECT_EQ(make(test.opcode)->CanMoveAcrossBarrier(test.contents), test.canCross);
}

TEST_P(MemoryAccessTest, TellsWhenItCannotBeMade) {
    const auto create = [&](uint32_t forGeneration, EAluOpcode opcode, uint32_t width,
                            const SMemoryOptions& options) {
        // Both pointers start out as something other than null. A call touches only one of them,
        // so the check after it holds only if the refused Create has set its pointer to null.
        auto* load = reinterpret_cast<CVorn7CSLdInstruction*>(&pool);
        auto* store = reinterpret_cast<CVorn7CSStoreInstruction*>(&pool);
        // The load opcodes stand before STORE_RAW_UAV, so the comparison sends an opcode to the
        // class that it belongs to.
        const uint32_t result = opcode < STORE_RAW_UAV
                                    ? CVorn7CSLdInstruction::Create(pool, PlatformOf(forGeneration),
                                          opcode, width, options, load)
                                    : CVorn7CSStoreInstruction::Create(pool,
                                          PlatformOf(forGeneration), opcode, width, options, store);
        EXPECT_TRUE(!load || !store);
        return result;
    };
    // A generation outside the supported range has its own result; an opcode, width or option that
    // does not fit gives kInvalidRequest instead.
    EXPECT_EQ(create(kGeneration6, LD_RAW_SRV, 8, {}), kUnsupportedGeneration);
    EXPECT_EQ(create(kLastCompilerGeneration, LD_RAW_SRV, 8, {}), kUnsupportedGeneration);
    EXPECT_EQ(create(kGeneration6, STORE_RAW_UAV, 8, {}), kUnsupportedGeneration);
    EXPECT_EQ(create(generation, LD_RAW_SRV_VORN6, 8, {}), kInvalidRequest);
    EXPECT_EQ(create(generation, DMOV, 8, {}), kInvalidRequest);
    EXPECT_EQ(create(generation, LD_RAW_UAV, 32, {}), kInvalidRequest);
    // An index that is found while the shader runs is accepted for LD_RAW_SRV but not for a
    // writable resource.
    EXPECT_EQ(create(generation, LD_RAW_UAV, 8, {.hasResourceIndex = true}), kInvalidRequest);
    EXPECT_EQ(create(generation, LD_TYPED_UAV_1D, 16, {}), kInvalidRequest);
    EXPECT_EQ(create(generation, STORE_RAW_UAV, 8, {.valueCount = 5}), kInvalidRequest);
    // A store that is given no count of values is refused just like one with five.
    EXPECT_EQ(create(generation, STORE_RAW_UAV, 8, {}), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
