// What compute shaders do to memory through pointers.
#include "dovr3d/compiler/lir/compute/pointer_instruction.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_serial/message_fixture.h"
#include "dovr3d/compiler/lir/compute/pointer_memory.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_contents.h"

namespace Dovr3D {
namespace {

using enum EComputeOpcode;
using CPointer = CVorn6ComputeShaderPointerInstruction;

// Entry of the binding table under which SThread stores its bytes. Tests name it either as an
// immediate or through the low byte of element 7 of kHeader.
constexpr uint32_t kSurface = 7;
constexpr uint32_t kHeader = 36; // a register whose element 7 names the surface
// Number of the flag element that holds kPredicate. Make writes it into the instruction and
// SThread fills that element, so both have to use this one constant.
constexpr uint32_t kFlag = 1;
// Channels 0, 3, 6, 9, 12 and 15 are off. Together with SThread::kActive this leaves 2, 4, 5, 7,
// 8, 10 and 13, so both halves of a thread have channels that run and channels that don't.
constexpr uint32_t kPredicate = 0x6DB6;

// Relies on the opcodes of a family being consecutive and in the order of ComputeAtomic's cases:
// two behind the IADD opcode must stand the signed maximum.
constexpr EComputeOpcode Next(EComputeOpcode opcode, uint32_t distance) {
    return EComputeOpcode(uint32_t(opcode) + distance);
}

// Builds one pointer instruction, runs its code on a simulated machine and compares registers and
// memory with values worked out here. Make supplies a numbered instruction, ForEachPart a fresh
// thread for each group of channels, and CPointerMemory answers the messages. The expected side
// never looks at the emitted code, so a wrong descriptor shows as wrong bytes or as a refused
// message.
class PointerTest : public testing::TestWithParam<uint32_t> {
protected:
    const uint32_t generation = GetParam();
    // Also shifts the sources of loads, stores and atomics: here the surface is source 1 and the
    // address source 2, on later generations they are 0 and 1. Block reads use 1 and 2 on both.
    const bool isVorn6 = generation == kGeneration6;

    // Returns an instruction whose registers are numbered, so that SThread can find its sources. A
    // failed creation is reported but doesn't stop the function; callers must ask for valid
    // combinations. Those that are refused are tested in PointerCreation.
    CHolder<CPointer> Make(
        EComputeOpcode opcode, uint32_t width, const SPointerOptions& options = {}) {
        CPointer* instruction;
        EXPECT_EQ(
            CPointer::Create(pool, PlatformOf(generation), opcode, width, options, instruction),
            kSuccess)
            << GetOpcodeName(opcode) << ", width " << width;
        NumberMessageRegisters(*instruction);
        // Being predicated isn't enough to have a flag source: ReadsBlocks expects none on a
        // predicated block read, so the count decides.
        if (instruction->GetFixedSourceCount())
            instruction->FixedSourceRegister(0) = kFlag;
        return CHolder<CPointer>(instruction);
    }

    // Calls test(thread, width, flags, quarter) for the channels that an instruction may have.
    struct SThread {
        // The thread has 16 channels even for an instruction of width 8; otherwise quarter 1 would
        // have no channels to run on.
        explicit SThread(uint32_t generation)
            : emission(generation, 16, {}, CEmission::EStage::Compute), memory(generation) {
            std::vector<uint8_t>& bytes = memory.surfaces[kSurface];
            // The second term keeps the pattern from repeating after 256 bytes: byte 0 holds 0,
            // byte 256 holds 4. An address that is wrong by such a distance therefore still reads
            // a different value.
            for (uint32_t i = 0; i < 1024; ++i)
                bytes.push_back(uint8_t(i * 7 + i / 64));
            // Replaces the data port that CEmission installed. The machine gets a reference to the
            // member, so a thread must stay where it was built.
            emission.machine.SetSendHandler(std::ref(memory));
            emission.machine.SetChannels(kActive);
            // Only the low byte names the surface. The handler takes the control bits from bit 8
            // of the descriptor upwards, so code that let the other bits through would send a
            // different message.
            emission.machine.SetElement(eu::R(kHeader), 7, 0xABCDEF00 | kSurface);
            emission.machine.SetElement(eu::kFlag0, kFlag, uint16_t(kPredicate));
        }
        // A register holds eight elements of 32 bits: lane 13 is element 5 of the source's second
        // register. Works only while the source has registers, so call it before the source
        // becomes an immediate.
        void SetValue(const CPointer& pointer, uint32_t source, uint32_t lane, uint32_t value) {
            emission.machine.SetElement(
                eu::R(pointer.SourceRegisters(source)[lane / 8]), lane % 8, value);
        }
        uint32_t GetValue(const CPointer& pointer, uint32_t source, uint32_t lane) const {
            return emission.machine.GetElement<uint32_t>(
                eu::R(pointer.SourceRegisters(source)[lane / 8]), lane % 8);
        }
        // Channels 1, 6, 11 and 14 don't run, two in each half. They must neither touch memory nor
        // change their part of the answer.
        static constexpr uint32_t kActive = 0xB7BD;

        CEmission emission;
        CPointerMemory memory;
    };
    // Covers the lower eight channels, the upper eight and all sixteen. A return in the test
    // leaves only the current part.
    template <class Test>
    void ForEachPart(Test test) {
        struct SPart {
            uint32_t width, quarter;
        };
        for (const SPart part : {SPart{8, 0}, SPart{8, 1}, SPart{16, 0}}) {
            SCOPED_TRACE(
                testing::Message() << "width " << part.width << ", quarter " << part.quarter);
            // Built anew for each part, because stores and atomics change the surface and answers
            // stay in the registers.
            SThread thread(generation);
            test(thread, part.width, part.quarter);
        }
    }

    CLIRPool pool;
};

INSTANTIATE_TEST_SUITE_P(Generations, PointerTest, kGenerations);

TEST_P(PointerTest, ChangesMemory) {
    for (uint32_t operation = 0; operation < kAtomicOperations; ++operation) {
        for (const bool isPredicated : {false, true}) {
            ForEachPart([&](SThread& thread, uint32_t width, uint32_t quarter) {
                // Creation refuses atomics of width 16 on generation 6, as PointerCreation
                // expects.
                if (isVorn6 && width == 16)
                    return;
                const EComputeOpcode opcode =
                    Next(isVorn6 ? POINTER_ATOMIC_IADD : POINTER_ATOMIC_IADD_VORN7, operation);
                SCOPED_TRACE(GetOpcodeName(opcode));
                const auto pointer = Make(opcode, width, {.isPredicated = isPredicated});
                pointer->SetQuarter(quarter);
                // The surface stands directly before the address and the operands directly behind
                // it.
                const uint32_t address = isVorn6 ? 2 : 1, first = address + 1;
                const bool isComparing = operation + 1 == kAtomicOperations;
                // A compare-exchange has two operands, and their order differs: value then
                // compared on generation 6, compared then value later on. With other operations
                // both names mean the same source, and ComputeAtomic ignores what is compared.
                const uint32_t value = first + (isComparing && !isVorn6);
                const uint32_t compared = first + (isComparing && isVorn6);
                pointer->SetScalarSource(address - 1, kHeader, 7);
                std::vector<uint8_t> expected = thread.memory.surfaces[kSurface];
                std::vector<uint32_t> answers;
                for (uint32_t lane = 0; lane < width; ++lane) {
                    // Lanes are 20 bytes apart, so no two share a dword and their order can't
                    // matter. Lane 15 ends at byte 312, well inside the 1024.
                    const uint32_t place = 20 * lane + 8;
                    thread.SetValue(*pointer, address, lane, place);
                    const uint32_t old = thread.memory.Read(kSurface, place);
                    // Odd lanes find what they compare with and exchange; even lanes keep the
                    // initial contents of their register, so that the other outcome is tried as
                    // well.
                    if (isComparing && lane % 2)
                        thread.SetValue(*pointer, compared, lane, old);
                    const uint32_t runs = SThread::kActive & (isPredicated ? kPredicate : ~0u);
                    // Lane 1 of quarter 1 is channel 9: it is active but off in the predicate, so
                    // it takes part only in the unpredicated run.
                    const bool takesPart = runs >> (8 * quarter + lane) & 1;
                    // A lane that takes no part must keep what CEmission put into the answer's
                    // register at the start.
                    answers.push_back(
                        takesPart ? old : CEmission::GetInitial(kAnswer + lane / 8, lane % 8));
                    const uint32_t result =
                        ComputeAtomic(operation, old, thread.GetValue(*pointer, value, lane),
                            thread.GetValue(*pointer, compared, lane));
                    if (takesPart)
                        std::memcpy(&expected[place], &result, sizeof result);
                }
                ASSERT_TRUE(thread.emission.Run(CMessageInstructions{pointer.get()}));
                // Compares the whole surface, which also catches a write to a place that belongs
                // to no lane.
                EXPECT_EQ(thread.memory.surfaces[kSurface], expected);
                EXPECT_EQ(thread.emission.machine.Get<uint32_t>(eu::R(kAnswer), width), answers);
            });
        }
    }
}

TEST_P(PointerTest, LoadsAndStores) {
    // One message to try: the bytes moved per component, and a bit for each component that takes
    // part.
    struct SForm {
        EComputeOpcode opcode;
        uint32_t elementSize;
        uint32_t mask;
    };
    const std::vector<SForm> vorn6 = {
        {POINTER_SCATTERED_READ, 4, 1}, {POINTER_SCATTERED_WRITE, 4, 1}};
    // Sizes 1 and 2 occur only with the scattered messages of these generations. The masks 0b0101
    // and 0b0010 leave gaps, which tells the position of a component in memory from its position
    // among the registers.
    const std::vector<SForm> later = {{POINTER_ALIGNED_DWORD_SCATTERED_READ, 4, 1},
        {POINTER_SCATTERED_READ_VORN7, 1, 1}, {POINTER_SCATTERED_READ_VORN7, 2, 1},
        {POINTER_SCATTERED_READ_VORN7, 4, 1}, {POINTER_ALIGNED_UNTYPED_READ, 4, 0b1111},
        {POINTER_ALIGNED_UNTYPED_READ, 4, 0b0101}, {POINTER_ALIGNED_DWORD_SCATTERED_WRITE, 4, 1},
        {POINTER_SCATTERED_WRITE_VORN7, 1, 1}, {POINTER_SCATTERED_WRITE_VORN7, 2, 1},
        {POINTER_SCATTERED_WRITE_VORN7, 4, 1}, {POINTER_ALIGNED_UNTYPED_WRITE, 4, 0b0111},
        {POINTER_ALIGNED_UNTYPED_WRITE, 4, 0b0010}};
    for (const SForm& form : isVorn6 ? vorn6 : later) {
        for (const bool hasImmediates : {false, true}) {
            ForEachPart([&](SThread& thread, uint32_t width, uint32_t quarter) {
                SCOPED_TRACE(testing::Message()
                             << GetOpcodeName(form.opcode) << ", size " << form.elementSize
                             << ", mask " << form.mask << (hasImmediates ? ", immediates" : ""));
                const auto pointer = Make(form.opcode, width, {.componentMask = form.mask});
                pointer->SetQuarter(quarter);
                pointer->SetElementSize(form.elementSize);
                const uint32_t surface = isVorn6, address = surface + 1;
                // From the last to the first: registers move up.
                constexpr uint32_t kSamePlace = 100;
                if (hasImmediates) {
                    // All lanes now use byte 100. For a store the last active lane wins, both in
                    // the handler and in the expected bytes below, because both go through the
                    // lanes upwards.
                    pointer->SetSourceImmediate(address, kSamePlace);
                    pointer->SetSourceImmediate(surface, kSurface);
                } else {
                    pointer->SetScalarSource(surface, kHeader, 7);
                }
                // Lanes are 24 bytes apart, more than the 16 that four components take. Sizes 1
                // and 2 start at byte 3 of a dword, so lane 1 with size 2 covers bytes 27 and 28
                // and crosses a dword boundary.
                const auto getPlace = [&](uint32_t lane) {
                    return hasImmediates ? kSamePlace : 24 * lane + (form.elementSize == 4 ? 4 : 3);
                };
                for (uint32_t lane = 0; lane < width && !hasImmediates; ++lane)
                    thread.SetValue(*pointer, address, lane, getPlace(lane));
                std::vector<uint8_t> expected = thread.memory.surfaces[kSurface];
                const std::vector<uint8_t> before = expected;
                ASSERT_TRUE(thread.emission.Run(CMessageInstructions{pointer.get()}));
                // Both widths and all masks of a form must fit into a single message.
                EXPECT_EQ(thread.memory.messages, 1u);

                for (uint32_t lane = 0; lane < width; ++lane) {
                    if (!(SThread::kActive >> (8 * quarter + lane) & 1))
                        continue;
                    // The component gives the place in memory, the index the place among the
                    // registers; the index counts only components in the mask. With mask 0b0101,
                    // component 2 lies 8 bytes behind the address but has index 1.
                    for (uint32_t component = 0, index = 0; component < 4; ++component) {
                        if (!(form.mask >> component & 1))
                            continue;
                        const uint32_t place = getPlace(lane) + 4 * component;
                        if (pointer->HasSideEffects()) {
                            const uint32_t value =
                                thread.GetValue(*pointer, address + 1 + index, lane);
                            std::memcpy(&expected[place], &value, form.elementSize);
                        } else {
                            // Starts from zero because a load of one or two bytes must clear the
                            // rest of its element.
                            uint32_t value = 0;
                            std::memcpy(&value, &before[place], form.elementSize);
                            // With width 16 a component fills two registers, so index 1 begins at
                            // kAnswer + 2.
                            const uint32_t reg = kAnswer + index * width / 8 + lane / 8;
                            EXPECT_EQ(
                                thread.emission.machine.GetElement<uint32_t>(eu::R(reg), lane % 8),
                                value);
                        }
                        ++index;
                    }
                }
                // For loads nothing was added to the expected bytes, so this also proves that they
                // leave memory alone.
                EXPECT_EQ(thread.memory.surfaces[kSurface], expected);
            });
        }
    }
}

TEST_P(PointerTest, ReadsBlocks) {
    for (const uint32_t width : {4, 8, 16}) {
        // 48 is a multiple of 16 and can be sent in either unit that the handler knows, as 3 or as
        // 48. 20 can only be sent in bytes.
        for (const uint32_t offset : {48, 20}) {
            for (const bool isImmediate : {false, true}) {
                SThread thread(generation);
                const auto pointer = Make(isVorn6 ? POINTER_BLOCKREAD : POINTER_BLOCKREAD_VORN7,
                    width, {.isPredicated = true});
                EXPECT_EQ(pointer->GetFixedSourceCount(), 0u);
                // Has to come before the source may turn into an immediate. The surface follows
                // last, since replacing a source moves the registers of those behind it.
                thread.SetValue(*pointer, 2, 0, offset);
                if (isImmediate)
                    pointer->SetSourceImmediate(2, offset);
                pointer->SetSourceImmediate(1, kSurface);
                std::vector<SEUInstruction> code;
                // A block is read as a whole and not per channel, so emission refuses it while the
                // channel mask applies. The same instruction passes once kNoMask is set.
                EXPECT_EQ(thread.emission.Emit(CMessageInstructions{pointer.get()}, code),
                    kInvalidRequest);
                pointer->SetFlags(kNoMask);
                ASSERT_TRUE(thread.emission.Run(CMessageInstructions{pointer.get()}));
                // Elements of stopped channels count too: channel 1 doesn't run, yet element 1
                // must be loaded.
                for (uint32_t i = 0; i < width; ++i) {
                    EXPECT_EQ(thread.emission.machine.GetElement<uint32_t>(eu::R(kAnswer), i),
                        thread.memory.Read(kSurface, offset + 4 * i));
                }
            }
        }
    }
}

TEST_P(PointerTest, EmitsNothingThatItsMessageCannotDo) {
    const EComputeOpcode load = isVorn6 ? POINTER_SCATTERED_READ : POINTER_SCATTERED_READ_VORN7;
    CEmission emission(generation, 16, {}, CEmission::EStage::Compute);
    // A refusal must come before the first instruction is emitted, or half a message would remain
    // in the code.
    const auto expectRefusal = [&](CPointer& pointer) {
        std::vector<SEUInstruction> code;
        EXPECT_EQ(emission.Emit(CMessageInstructions{&pointer}, code), kInvalidRequest);
        EXPECT_TRUE(code.empty());
    };
    // The scattered read moves one component. The temporary holder lives until the call is over,
    // so the reference stays valid.
    expectRefusal(*Make(load, 8, {.componentMask = 3}));
    const auto odd = Make(load, 8);
    odd->SetElementSize(3);
    expectRefusal(*odd);
    // Macros have no code of their own, whatever the generation. The loop needs them to be
    // consecutive in the enumeration, from the raw load to the last atomic.
    for (uint32_t opcode = uint32_t(LOAD_RAW_POINTER_MACRO);
         opcode <= uint32_t(ATOMIC_POINTER_MACRO_CMPXCHG); ++opcode) {
        const auto macro = Make(EComputeOpcode(opcode), 8);
        EXPECT_FALSE(macro->IsAligned());
        expectRefusal(*macro);
    }
    // The handler knows no scattered read of generation 6 that counts in bytes: its addresses are
    // in dwords, so an address such as 27 can't be expressed.
    if (isVorn6) {
        const auto unaligned = Make(load, 8);
        unaligned->SetAligned(false);
        expectRefusal(*unaligned);
    }
}

TEST_P(PointerTest, StaysBehindWhatWritesMemory) {
    const auto load = Make(LOAD_RAW_POINTER_MACRO, 8);
    // Scratch memory and the rounding mode can't change what a raw pointer reads. Each of the
    // three cases below can, and one of them is enough to hold the load back.
    EXPECT_TRUE(load->CanMoveAcrossBarrier({.writesScratch = true, .changesRounding = true}));
    EXPECT_FALSE(load->CanMoveAcrossBarrier({.writesUnorderedAccess = true}));
    EXPECT_FALSE(load->CanMoveAcrossBarrier({.writesSharedMemory = true}));
    EXPECT_FALSE(load->CanMoveAcrossBarrier({.hasPointerSideEffects = true}));
    EXPECT_FALSE(load->HasSideEffects());
    // Two loads from the same address may differ when a write stands between them, so one can't
    // simply replace the other.
    EXPECT_FALSE(load->IsValueNumberingCandidate());
    EXPECT_TRUE(load->IsLoadPointerMacro());
    const auto store = Make(STORE_RAW_POINTER_MACRO, 8);
    EXPECT_TRUE(store->IsStorePointerMacro());
    EXPECT_TRUE(store->HasSideEffects());
}

// ---- From generation 7 on

class PointerVorn7Test : public PointerTest {};
// A suite of its own, so that these tests skip generation 6, where creation refuses
// POINTER_ALIGNED_UNTYPED_READ. The tests of PointerTest aren't repeated by it.
INSTANTIATE_TEST_SUITE_P(
    Generation7, PointerVorn7Test, testing::Values(kGeneration7, kGeneration7_5));

TEST_P(PointerVorn7Test, DropsComponentsThatNobodyReads) {
    for (const EComputeOpcode opcode : {LOAD_RAW_POINTER_MACRO, POINTER_ALIGNED_UNTYPED_READ}) {
        // Components 0, 2 and 3 at width 16 take two registers each: kAnswer and + 1, + 2 and + 3,
        // + 4 and + 5.
        const auto load = Make(opcode, 16, {.componentMask = 0b1101});
        uint32_t reg = kAnswer;
        for (uint32_t& written : load->WrittenRegisters().first(6))
            written = reg++;
        CVorn4SSAMappingTable table(128);
        ASSERT_EQ(load->AddToSSAMappingTable(table), kSuccess);
        CRegisterSet live(128);
        EXPECT_EQ(load->DropUnneededPartialWriteSources(live, live, table), kSuccess);
        EXPECT_EQ(load->GetComponentMask(), 0b1101u) << "it would load nothing";
        // One half of the second of three.
        live.SetBit(kAnswer + 3);
        EXPECT_EQ(load->DropUnneededPartialWriteSources(live, live, table), kSuccess);
        EXPECT_EQ(load->GetComponentMask(), 0b0100u);
        // Counts up to the highest component that remains, not the bits of the mask: 0b0100 gives
        // 3.
        EXPECT_EQ(load->GetComponentCount(), 3u);
        // Component 2 keeps both of its registers although only the second is live, and they move
        // to the front of the list.
        EXPECT_EQ(load->WrittenRegisters()[0], kAnswer + 2);
        EXPECT_EQ(load->WrittenRegisters()[1], kAnswer + 3);
        if (opcode == LOAD_RAW_POINTER_MACRO) {
            EXPECT_EQ(load->Destination(1).count, 2u);
            EXPECT_EQ(load->WrittenRegisters().size(), 2u);
        }
    }
}

TEST_P(PointerVorn7Test, CopiesNothingThatTheAllocatorPutInPlace) {
    const auto store = Make(POINTER_ALIGNED_UNTYPED_WRITE, 16, {.componentMask = 3});
    // With an immediate surface the send needs no further code, so what count returns is one for
    // the send plus the copies.
    store->SetSourceImmediate(0, kSurface);
    const auto payload = store->DestinationRegisters(0);
    // Sources 1 to 3 are the address and two components, two registers each. They get the numbers
    // of payload registers 0 and 1, 2 and 3, 4 and 5, just where the message wants them.
    for (uint32_t i = 1; i <= 3; ++i) {
        const auto place = payload.subspan(2 * (i - 1), 2);
        std::copy(place.begin(), place.end(), store->SourceRegisters(i).begin());
    }
    // Emits into a new context each time, so that the two counts don't depend on each other.
    const auto count = [&] {
        CEmission emission(generation, 16, {}, CEmission::EStage::Compute);
        std::vector<SEUInstruction> code;
        EXPECT_EQ(emission.Emit(CMessageInstructions{store.get()}, code), kSuccess);
        return code.size();
    };
    EXPECT_EQ(count(), 1u);
    store->SourceRegisters(1)[0] = kFirstSource;
    EXPECT_EQ(count(), 2u) << "one register of the address stands elsewhere";
}

TEST(PointerCreation, RefusesWhatDoesNotExist) {
    CLIRPool pool;
    // Each case is wrong in one respect: the generation, an opcode of another generation, a width,
    // a predicate or mask that the macro can't have, or an opcode that is no pointer instruction.
    // Masks must name at least one of four components, so both 0 and 16 fail.
    const struct {
        uint32_t generation;
        EComputeOpcode opcode;
        uint32_t width;
        SPointerOptions options;
        uint32_t result;
    } kCases[] = {
        {kGeneration6 - 1, POINTER_SCATTERED_READ, 8, {}, kUnsupportedGeneration},
        {kGeneration6, POINTER_ALIGNED_UNTYPED_READ, 8, {}, kInvalidRequest},
        {kGeneration7, POINTER_SCATTERED_READ, 8, {}, kInvalidRequest},
        {kGeneration6, POINTER_ATOMIC_IADD, 16, {}, kInvalidRequest},
        {kGeneration7, ATOMIC_POINTER_MACRO_IADD, 8, {.isPredicated = true}, kInvalidRequest},
        {kGeneration7, ATOMIC_POINTER_MACRO_IADD, 8, {.componentMask = 3}, kInvalidRequest},
        {kGeneration7, LOAD_RAW_POINTER_MACRO, 8, {.componentMask = 0}, kInvalidRequest},
        {kGeneration7, LOAD_RAW_POINTER_MACRO, 8, {.componentMask = 16}, kInvalidRequest},
        {kGeneration7, THREAD_ID, 8, {}, kInvalidRequest},
    };
    for (const auto& test : kCases) {
        CPointer* pointer;
        EXPECT_EQ(CPointer::Create(pool, PlatformOf(test.generation), test.opcode, test.width,
                      test.options, pointer),
            test.result)
            << GetOpcodeName(test.opcode);
        // The variable starts without a value, so this shows that a failed Create itself writes
        // null.
        EXPECT_EQ(pointer, nullptr);
    }
}

} // namespace
} // namespace Dovr3D
