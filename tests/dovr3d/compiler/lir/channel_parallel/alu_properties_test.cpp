// What the passes learn of arithmetic on vectors, how it comes into the world and what becomes of
// it when operands are constant.
#include <gmock/gmock.h>

#include <bit>
#include <initializer_list>
#include <optional>

#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_fixture.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/lir/vector_float.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum EParallelOpcode;
using testing::ElementsAre;

// Builds single vector instructions and checks, without running them, how creation answers, what
// they tell the passes, how value numbering tells them apart and what Simplify makes of them. Make
// gives source i the register 20 + i and the first result register 40. The folding tests enter
// constants under these same numbers, and Simplify finds them there by register and component.
// Simplify also records results in the map it is given, so within one test later calls can see
// what earlier ones entered.
constexpr uint32_t kFirstSource = 20;
constexpr uint32_t kResult = 40;

constexpr uint32_t Bits(float value) {
    return std::bit_cast<uint32_t>(value);
}

class VectorPropertiesTest : public testing::Test {
protected:
    // Four channels and one register each. Only the first result gets a number, temporaries and
    // fixed registers do not, so these instructions can be asked and simplified but are not ready
    // to run.
    CHolder<CVorn4CPALUInstruction> Make(
        EParallelOpcode opcode, bool isPredicated = false, uint32_t generation = kGeneration7) {
        CVorn4CPALUInstruction* instruction;
        EXPECT_EQ(CVorn4CPALUInstruction::Create(
                      pool, PlatformOf(generation), opcode, 4, 1, isPredicated, instruction),
            kSuccess);
        for (uint32_t i = 0; i < instruction->GetSourceCount(); ++i)
            instruction->SourceRegisters(i)[0] = kFirstSource + i;
        instruction->DestinationRegisters(0)[0] = kResult;
        return CHolder<CVorn4CPALUInstruction>(instruction);
    }

    CLIRPool pool;
};

TEST_F(VectorPropertiesTest, AnswersWhyThereIsNoInstruction) {
    // The generations 5.75 and 12 are answered with out of memory, not with an invalid request.
    // UBFE shows that the set of opcodes depends on the generation: 6 refuses it, the last one has
    // it.
    const struct {
        uint32_t generation;
        EParallelOpcode opcode;
        uint32_t result;
    } kCases[] = {
        {kGeneration5_75, FADD, kOutOfMemory},
        {12, FADD, kOutOfMemory},
        {kGeneration6, FADD, kSuccess},
        {kGeneration6, UBFE, kInvalidRequest},
        {kLastCompilerGeneration, UBFE, kSuccess},
        {kGeneration7, FCMP, kInvalidRequest},
        {kGeneration7, SAMPLE_L, kInvalidRequest},
        {kGeneration7, DADD, kInvalidRequest},
        {kGeneration7, EParallelOpcode(138), kInvalidRequest},
    };
    for (const auto& test : kCases) {
        CVorn4CPALUInstruction* instruction;
        EXPECT_EQ(CVorn4CPALUInstruction::Create(
                      pool, PlatformOf(test.generation), test.opcode, 8, 1, false, instruction),
            test.result);
        EXPECT_EQ(instruction != nullptr, test.result == kSuccess);
        SafeReleaseToPool(instruction);
    }
    // The pool is local to the lambda, so each run starts with an empty one and has to allocate
    // anew. Whichever allocation fails, the answer must be out of memory with a null pointer, or
    // success with an instruction.
    const uint32_t allocations = WithEachAllocationFailing([] {
        CLIRPool failing;
        CVorn4CPALUInstruction* instruction;
        const uint32_t result = CVorn4CPALUInstruction::Create(
            failing, PlatformOf(kGeneration7), FACOS, 4, 1, true, instruction);
        EXPECT_EQ(result, instruction ? kSuccess : kOutOfMemory);
        SafeReleaseToPool(instruction);
    });
    EXPECT_GT(allocations, 2u);
}

// Whoever predicates an instruction writes the flag into its first read slot.
TEST_F(VectorPropertiesTest, HasRoomForItsPredicate) {
    for (uint32_t number = 0; number <= uint32_t(FDIV); ++number) {
        const auto opcode = EParallelOpcode(number);
        CVorn4CPALUInstruction* instruction;
        // Not every number up to FDIV is an instruction of this class; for the others Create
        // leaves null and the check is skipped.
        CVorn4CPALUInstruction::Create(
            pool, PlatformOf(kGeneration7), opcode, 8, 1, true, instruction);
        if (instruction) {
            EXPECT_EQ(instruction->GetFixedSourceCount(), 1u) << GetOpcodeName(opcode);
        }
        SafeReleaseToPool(instruction);
    }
    EXPECT_EQ(Make(FSEL)->GetFixedSourceCount(), 1u);
    EXPECT_EQ(Make(FADD)->GetFixedSourceCount(), 0u);
}

TEST_F(VectorPropertiesTest, KeepsTemporariesWhereHalvesOfRegistersMeet) {
    const auto count = [&](EParallelOpcode opcode, uint32_t generation, uint32_t width) {
        CVorn4CPALUInstruction* instruction;
        EXPECT_EQ(CVorn4CPALUInstruction::Create(
                      pool, PlatformOf(generation), opcode, width, 1, false, instruction),
            kSuccess);
        const CHolder<CVorn4CPALUInstruction> holder(instruction);
        const uint32_t last = instruction->GetDestinationCount() - 1;
        return instruction->IsFixedRegisterWrittenSlot(last) ? instruction->Destination(last).count
                                                             : 0;
    };
    // At four channels generation 6 keeps 2 registers for a reciprocal and 4 for a power; at eight
    // channels, or on generation 7, the reciprocal keeps none. UADDC keeps 2 on generation 7 as
    // well, but again only at four channels.
    EXPECT_EQ(count(FRCP, kGeneration6, 4), 2u);
    EXPECT_EQ(count(FPOW, kGeneration6, 4), 4u);
    EXPECT_EQ(count(FRCP, kGeneration6, 8), 0u);
    EXPECT_EQ(count(FRCP, kGeneration7, 4), 0u);
    EXPECT_EQ(count(IMUL, kGeneration6, 4), 2u);
    EXPECT_EQ(count(UADDC, kGeneration7, 4), 2u);
    EXPECT_EQ(count(UADDC, kGeneration7, 8), 0u);
    EXPECT_EQ(count(FADD, kGeneration6, 4), 0u);
}

TEST_F(VectorPropertiesTest, ExchangesSourcesWithAllThatBelongsToThem) {
    const auto sum = Make(FADD);
    sum->SetSourceNegate(0, true);
    // Two bits for each component, the lowest first: 0x1B is 3, 2, 1, 0, so x reads w and w reads
    // x.
    sum->Source(0).swizzle = 0x1B;
    sum->SetSourceImmediate(1, Bits(2));
    ASSERT_EQ(sum->SwapSources(0, 1), kSuccess);
    EXPECT_TRUE(sum->IsImmediate(0));
    EXPECT_FALSE(sum->IsImmediate(1));
    EXPECT_EQ(sum->GetImmediate(0), Bits(2));
    EXPECT_TRUE(sum->IsSourceNegated(1));
    EXPECT_FALSE(sum->IsSourceNegated(0));
    EXPECT_EQ(sum->Source(1).swizzle, 0x1B);
    EXPECT_THAT(sum->SourceRegisters(1), ElementsAre(kFirstSource));

    // A select still chooses the same value.
    const auto choice = Make(FSEL);
    // Turning flag ? a : b into flag ? b : a changes the result unless the condition is inverted
    // too.
    ASSERT_EQ(choice->SwapSources(0, 1), kSuccess);
    EXPECT_TRUE(choice->IsPredicateInverted());
}

TEST_F(VectorPropertiesTest, TellsThePassesWhatTheyMayDo) {
    EXPECT_TRUE(Make(FADD_I)->IsImmediateForm());
    EXPECT_TRUE(Make(VFSEL_I)->IsImmediateForm());
    EXPECT_FALSE(Make(FADD)->IsImmediateForm());

    // Modifiers of a float mean something else in integers, halves and mathematical functions.
    for (const EParallelOpcode opcode : {FADD, FTOI, FMAD, FSEL, F32TO16, FDP4})
        EXPECT_TRUE(Make(opcode)->IsFoldTargetOpcode()) << GetOpcodeName(opcode);
    for (const EParallelOpcode opcode : {IADD, ITOF, FRCP, F16TO32, USEL})
        EXPECT_FALSE(Make(opcode)->IsFoldTargetOpcode()) << GetOpcodeName(opcode);

    // One component for all can be read by three sources, one vector cannot.
    const auto blend = Make(FMAD);
    EXPECT_FALSE(blend->AcceptsCopyPropagation());
    // 0xAA selects component 2 four times. Changing this one source is enough to turn the answer,
    // so it depends on the present swizzles and not on the opcode alone.
    blend->Source(1).swizzle = 0xAA;
    EXPECT_TRUE(blend->AcceptsCopyPropagation());
    EXPECT_FALSE(Make(FLERP)->AcceptsCopyPropagation());
    EXPECT_FALSE(Make(FRCP)->AcceptsCopyPropagation());
    EXPECT_TRUE(Make(FADD)->AcceptsCopyPropagation());

    EXPECT_FALSE(Make(FDP3)->IsComponentWise());
    EXPECT_TRUE(Make(FMUL)->IsComponentWise());

    // Generation 6 computes functions whole and puts back what the mask leaves out.
    for (const uint32_t of : {kGeneration6, kGeneration7})
        EXPECT_TRUE(Make(FRCP, false, of)->SupportsComponentMask(0, false));

    const auto product = Make(IMUL);
    product->Destination(2).liveMask = 0; // the temporary
    EXPECT_FALSE(product->UsesWriteMask(2, false));
    product->Destination(0).writeMask = 0x3;
    EXPECT_TRUE(product->HasSourceDestinationConflict());
}

TEST_F(VectorPropertiesTest, HasTheSameKeyAsItsTwins) {
    // Applies one change to a fresh FADD and returns its key as raw bytes. The key starts from
    // zero because bytes that GetValueNumberingHashKey leaves alone take part in the comparison
    // too.
    const auto getKey = [&](auto change) {
        const auto instruction = Make(FADD);
        change(*instruction);
        SVorn4CPALUValueNumberingHashKey key{};
        EXPECT_EQ(instruction->GetValueNumberingHashKey(key), kSuccess);
        return std::string(reinterpret_cast<const char*>(&key), sizeof(key));
    };
    const std::string plain = getKey([](auto&) {});
    EXPECT_EQ(plain, getKey([](auto& twin) { twin.DestinationRegisters(0)[0] = 99; }));
    EXPECT_NE(plain, getKey([](auto& other) { other.SourceRegisters(1)[0] = 99; }));
    EXPECT_NE(plain, getKey([](auto& other) { other.Source(1).swizzle = 0; }));
    EXPECT_NE(plain, getKey([](auto& other) { other.SetSourceAbsolute(1, true); }));
    EXPECT_NE(plain, getKey([](auto& other) { other.SetDestinationSaturate(0, true); }));
    EXPECT_NE(plain, getKey([](auto& other) { other.Destination(0).liveMask = 7; }));
    EXPECT_NE(plain, getKey([](auto& other) { other.SetSourceImmediate(1, 0); }));
    EXPECT_NE(getKey([](auto& one) { one.SetSourceImmediate(1, 1); }),
        getKey([](auto& other) { other.SetSourceImmediate(1, 2); }));

    // The largest instruction that can be numbered.
    const auto insertion = Make(BFI, true);
    // Adds sources for the old value of what is not written. Together with the flag and the
    // operands of BFI they still have to fit into the key.
    insertion->AddPartialWriteSources();
    SVorn4CPALUValueNumberingHashKey key{};
    EXPECT_EQ(insertion->GetValueNumberingHashKey(key), kSuccess);
}

// ---- Constants

using CVector = std::array<float, 4>;

class VectorFoldingTest : public VectorPropertiesTest {
protected:
    void Know(uint32_t source, const CVector& values) {
        for (uint32_t i = 0; i < values.size(); ++i)
            known.InsertComponent(kFirstSource + source, i, Bits(values[i]));
    }
    // Null when the instruction stays.
    CHolder<CVorn4LIRInstruction> Simplify(CVorn4CPALUInstruction& instruction) {
        CVorn4LIRInstruction* replacement;
        // A null result does not mean that nothing happened: the instruction may have been changed
        // in place, and constants it produces are added to the map. A replacement must not refer
        // to the old instruction, since callers often pass a temporary that is gone when the
        // statement ends.
        EXPECT_EQ(instruction.Simplify(replacement, table, known), kSuccess);
        return CHolder<CVorn4LIRInstruction>(replacement);
    }
    // Opcode numbers belong to a kind of instruction, so the kind is checked before the number is
    // read as an EParallelOpcode. Empty means either no replacement or one of another kind, such
    // as a plain copy.
    static std::optional<EParallelOpcode> GetOpcode(const CHolder<CVorn4LIRInstruction>& made) {
        if (!made || made->GetKind() != EInstructionKind::ChannelParallelAlu)
            return std::nullopt;
        return EParallelOpcode(made->GetOpcode());
    }

    CVorn4RegImmedMap known;
    CVorn4SSAMappingTable table{100};
};

TEST_F(VectorFoldingTest, PacksVectorsOfSmallFloats) {
    Know(0, {1, 2, 3, 4});
    Know(1, {0.5f, 0.5f, 0.5f, 0.5f});
    // The sums 1.5, 2.5, 3.5 and 4.5 differ, so one immediate for all components cannot hold them,
    // but four packed bytes can.
    const auto sum = Simplify(*Make(FADD));
    ASSERT_EQ(GetOpcode(sum), VFMOV_I);
    const uint32_t packed = sum->GetImmediate(0);
    EXPECT_EQ(packed, PackVectorFloatImmediate({Bits(1.5f), Bits(2.5f), Bits(3.5f), Bits(4.5f)}));
    EXPECT_EQ(known.LookupComponent(kResult, 2), Bits(3.5f));

    // A hundred is too large.
    Know(0, {100, 0, 0, 0});
    EXPECT_EQ(Simplify(*Make(FADD)), nullptr);

    // The range of a byte ends at 15.5, and its steps are too coarse for 0.1. There is none for
    // 0.125, although 0.125 * 17 / 16 = 0.1328125 has one.
    const struct {
        float value;
        bool hasByte;
    } kCases[] = {{0.125f, false}, {0.1328125f, true}, {15.5f, true}, {16, false}, {-0.0f, true},
        {0.1f, false}, {-1, true}};
    for (const auto& test : kCases) {
        const auto word = PackVectorFloatImmediate({Bits(test.value), 0, 0, 0});
        EXPECT_EQ(word.has_value(), test.hasByte) << test.value;
        if (word) {
            EXPECT_EQ(UnpackVectorFloatImmediate(*word, 0), Bits(test.value));
        }
    }
}

TEST_F(VectorFoldingTest, DropsWhatDoesNothing) {
    // Negative zero is the neutral element of addition: x + -0 is x for both zeros, whereas -0 +
    // +0 is +0 and would lose the sign.
    Know(1, {-0.0f, -0.0f, -0.0f, -0.0f});
    const auto copy = Simplify(*Make(FADD));
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(copy->GetKind(), EInstructionKind::DataMovement);
    EXPECT_THAT(copy->ReadRegisters(), ElementsAre(kFirstSource));

    const auto swizzled = Make(FADD);
    swizzled->Source(0).swizzle = 0x1B;
    const auto move = Simplify(*swizzled);
    ASSERT_EQ(GetOpcode(move), FMOV);
    EXPECT_EQ(move->Source(0).swizzle, 0x1B);

    // A copy would also write where the predicate does not hold.
    const auto predicated = Make(FADD, true);
    predicated->FixedSourceRegister(0) = 1;
    const auto predicatedMove = Simplify(*predicated);
    ASSERT_EQ(GetOpcode(predicatedMove), FMOV);
    EXPECT_EQ(predicatedMove->FixedSourceRegister(0), 1u);

    Know(1, {-1, -1, -1, -1});
    const auto negation = Simplify(*Make(FMUL));
    ASSERT_EQ(GetOpcode(negation), FMOV);
    EXPECT_TRUE(negation->IsSourceNegated(0));
}

TEST_F(VectorFoldingTest, BringsImmediatesToTheEnd) {
    Know(0, {5, 5, 5, 5});
    const auto choice = Make(ISEL);
    // No replacement is made; the instruction itself is changed. The known source 0 becomes an
    // immediate in place 1, and the condition is inverted to make up for the exchange.
    EXPECT_EQ(Simplify(*choice), nullptr);
    EXPECT_TRUE(choice->IsImmediate(1));
    EXPECT_EQ(choice->GetImmediate(1), Bits(5));
    EXPECT_TRUE(choice->IsPredicateInverted());

    // Source 0 is known here too, but a << b is not b << a, so it stays a register.
    const auto shift = Make(SHL);
    EXPECT_EQ(Simplify(*shift), nullptr);
    EXPECT_EQ(shift->GetImmediateMask(), 0u) << "its sources have their places";
}

TEST_F(VectorFoldingTest, MakesLessOfAMultiplicationWithAddition) {
    // Each row gives the known operands of a * b + c. Multiplying by 1 leaves an addition, adding
    // 0 leaves a product, and with a and b known 0.5 * 4 leaves the addition of 2. All three known
    // give 2 * 4 + 1 = 9. An addend of 2.5 alone changes nothing. An immediate of 0 means that it
    // is not compared.
    const struct {
        std::optional<CVector> a, b, c;
        std::optional<EParallelOpcode> becomes;
        uint32_t immediate;
    } kCases[] = {
        {{}, CVector{1, 1, 1, 1}, {}, FADD, 0},
        {{}, {}, CVector{0, 0, 0, 0}, FMUL, 0},
        {{}, {}, CVector{2.5f, 2.5f, 2.5f, 2.5f}, {}, 0},
        {CVector{0.5f, 0.5f, 0.5f, 0.5f}, CVector{4, 4, 4, 4}, {}, FADD_I, Bits(2)},
        {{}, CVector{3, 3, 3, 3}, CVector{0, 0, 0, 0}, FMUL_I, Bits(3)},
        {CVector{2, 2, 2, 2}, CVector{4, 4, 4, 4}, CVector{1, 1, 1, 1}, MOV_I, Bits(9)},
    };
    for (const auto& test : kCases) {
        CVorn4RegImmedMap constants;
        const std::optional<CVector> operands[] = {test.a, test.b, test.c};
        for (uint32_t source = 0; source < 3; ++source) {
            for (uint32_t i = 0; operands[source] && i < 4; ++i)
                constants.InsertComponent(kFirstSource + source, i, Bits((*operands[source])[i]));
        }
        CVorn4LIRInstruction* replacement;
        ASSERT_EQ(Make(FMAD)->Simplify(replacement, table, constants), kSuccess);
        const CHolder<CVorn4LIRInstruction> made(replacement);
        ASSERT_EQ(GetOpcode(made), test.becomes);
        if (test.immediate) {
            EXPECT_EQ(made->GetImmediate(0), test.immediate);
        }
    }
}

TEST_F(VectorFoldingTest, DividesAsTheHardwareDoes) {
    // Division by zero is undefined in C++, so folding must set these results itself: the signed
    // ones go to the limit on the side of the dividend, the unsigned remainder has all bits set.
    // 0x80000000 / -1 would be 2147483648, which no signed 32-bit number holds, and is not folded.
    const struct {
        EParallelOpcode opcode;
        uint32_t dividend, divisor;
        std::optional<uint32_t> result;
    } kCases[] = {
        {IDIV_Q, 7, 2, 3},
        {IDIV_R, 7, 2, 1},
        {IDIV_Q, uint32_t(-7), 0, 0x80000000},
        {IDIV_R, 7, 0, 0x7FFFFFFF},
        {UDIV_R, 7, 0, 0xFFFFFFFF},
        // Left to the hardware.
        {IDIV_Q, 0x80000000, uint32_t(-1), {}},
    };
    for (const auto& test : kCases) {
        for (uint32_t i = 0; i < 4; ++i) {
            known.InsertComponent(kFirstSource, i, test.dividend);
            known.InsertComponent(kFirstSource + 1, i, test.divisor);
        }
        const auto made = Simplify(*Make(test.opcode));
        EXPECT_EQ(made ? std::optional(made->GetImmediate(0)) : std::nullopt, test.result)
            << GetOpcodeName(test.opcode);
    }
}

TEST_F(VectorFoldingTest, RecordsOnlyWhatHolds) {
    const auto move = Make(MOV_I);
    move->SetImmediate(0, 7);
    move->Destination(0).writeMask = 0x2;
    Simplify(*move);
    EXPECT_EQ(known.LookupComponent(kResult, 1), 7u);
    EXPECT_EQ(known.LookupComponent(kResult, 0), std::nullopt);

    const auto saturated = Make(MOV_I);
    saturated->DestinationRegisters(0)[0] = 41;
    saturated->SetDestinationSaturate(0, true);
    Simplify(*saturated);
    // Where the predicate fails the old value stays, so the immediate is not certain.
    const auto predicated = Make(MOV_I, true);
    predicated->DestinationRegisters(0)[0] = 41;
    Simplify(*predicated);
    EXPECT_EQ(known.LookupComponent(41, 0), std::nullopt);
}

// The high half of a product cannot be folded with the low one.
TEST_F(VectorFoldingTest, LeavesProductsWhoseHighHalfIsRead) {
    Know(0, {1, 1, 1, 1});
    Know(1, {1, 1, 1, 1});
    const auto product = Make(IMUL);
    // The use of register 40, the first result, is what marks the high half as read. Without it 1
    // * 1 could be folded.
    table.AddUse(kResult, product.get());
    EXPECT_EQ(Simplify(*product), nullptr);
    EXPECT_EQ(product->GetImmediateMask(), 0u);
}

} // namespace
} // namespace Dovr3D
