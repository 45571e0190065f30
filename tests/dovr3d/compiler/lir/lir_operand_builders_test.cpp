// Operands that are filled from what a translator knows of a shader's registers.
#include <gmock/gmock.h>

#include <optional>
#include <vector>

#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/channel_serial/comparison.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/holder.h"
#include "dovr3d/compiler/lir/registers/translation.h"
#include "dovr3d/compiler/lir/translated_operand.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Expected registers are given relative to the first one that temporaries can get, in the order in
// which they are allocated.
constexpr uint32_t kPool = CTranslation::kFirstPoolRegister;
constexpr SPlatformDescriptor kPlatform = {.renderCoreGeneration = kGeneration7};

// One row of sixteen channels: each component has two registers.
class OperandBuilders : public testing::Test {
protected:
    // Create returns the instruction through its last argument, and the holder takes over that
    // reference.
    template <class Instruction, class... Arguments>
    CHolder<Instruction> Make(const Arguments&... arguments) {
        Instruction* made = nullptr;
        EXPECT_EQ(Instruction::Create(pool, kPlatform, arguments..., made), kSuccess);
        return CHolder<Instruction>(made);
    }
    // Two registers for each operand hold one component in sixteen channels.
    CHolder<CVorn4CSALUInstruction> MakeAlu(EAluOpcode opcode, bool isPredicated = false) {
        return Make<CVorn4CSALUInstruction>(opcode, 16u, 2u, isPredicated);
    }

    CLIRPool pool;
    CTranslation translation{1, 2};
    // A reference into translation, which must therefore be declared before it.
    CChannelSerialRegisterScope& scope = translation.GetScope();
};

TEST_F(OperandBuilders, ASourceIsTheComponentThatItsSwizzleSelects) {
    // Two bits for each component with x in the lowest pair: x selects 2, which is z, and y
    // selects 1.
    constexpr uint8_t kZyxx = 0b00'00'01'10;
    CTemporaryRegister value(scope), constant(scope), unassigned(scope);
    CTemporaryRegister element(scope, CTemporaryRegister::SScalarOneHalf{});
    // The order of allocation decides the expected numbers: value takes eight registers from kPool
    // on, so the single one of element is kPool + 8. The constant and the unassigned temporary
    // take none.
    value.Allocate();
    constant.SetConstant({1, 2, 3, 4});
    element.Allocate();
    element.SetElementOffset(5);
    EXPECT_EQ(element.GetColumns() * element.GetHalves(), 1u);
    EXPECT_TRUE(element.IsNeverSplit());

    const struct {
        const char* what;
        STranslatedSource operand;
        std::vector<uint32_t> registers;
        // What an integer and a float addition should hold as their immediate; empty means that
        // the source is none. Negating the constant 1 gives ~0u as an integer, but as a float only
        // the sign bit is set, 0x80000001. A constant where only registers are allowed leaves
        // neither an immediate nor a register.
        std::optional<uint32_t> integer{}, floating{};
    } kCases[] = {
        {"a register", {.registerMap = &value}, {kPool, kPool + 1}},
        {"its z", {.registerMap = &value, .swizzle = kZyxx}, {kPool + 4, kPool + 5}},
        {"one element", {.registerMap = &element}, {kPool + 8}},
        {"an immediate", {.immediate = 7}, {}, 7, 7},
        {"a constant", {.registerMap = &constant, .swizzle = kZyxx}, {}, 3, 3},
        {"its opposite", {.registerMap = &constant, .negate = true}, {}, ~0u, 0x80000001},
        {"a magnitude", {.immediate = 0x80000004, .absolute = true}, {}, 0x7FFFFFFC, 4},
        {"nothing", {.registerMap = &constant, .isRegisterOnly = true}, {}},
        {"no register yet", {.registerMap = &unassigned}, {}},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.what);
        for (const EAluOpcode opcode : {EAluOpcode::IADD, EAluOpcode::FADD}) {
            const auto add = MakeAlu(opcode);
            // The addition is made with two registers for each source, but a single element has
            // one, so the second is taken out first.
            if (test.operand.registerMap == &element)
                add->RemoveReadRegister(1);
            add->SetSourceOperand(0, test.operand, false, 0);
            EXPECT_THAT(add->SourceRegisters(0), ElementsAreArray(test.registers));
            const auto immediate = opcode == EAluOpcode::FADD ? test.floating : test.integer;
            EXPECT_EQ(add->IsImmediate(0), immediate.has_value());
            // The immediate is asked for only when there is one; otherwise both sides are 0.
            EXPECT_EQ(add->IsImmediate(0) ? add->GetImmediate(0) : 0, immediate.value_or(0));
            EXPECT_EQ(add->Source(0).isScalar, test.operand.registerMap == &element);
            EXPECT_EQ(add->Source(0).subRegister, test.operand.registerMap == &element ? 5u : 0u);
        }
    }

    const auto add = MakeAlu(EAluOpcode::FADD);
    // The mask selects column 1 alone, so the body runs once, for y, whose registers are kPool + 2
    // and kPool + 3.
    for (scope.BeginColumns(0b0010); scope.IsColumnValid(); scope.NextColumn())
        add->SetSourceOperand(
            1, {.registerMap = &value, .negate = true, .absolute = true}, true, 0);
    EXPECT_THAT(add->SourceRegisters(1), ElementsAre(kPool + 2, kPool + 3))
        << "the component itself";
    EXPECT_TRUE(add->IsSourceNegated(1) && add->IsSourceAbsolute(1));

    const auto other = MakeAlu(EAluOpcode::FADD);
    // Copies the second register of source 1 into the first place of source 0. The other place
    // keeps its 0.
    EXPECT_EQ(other->CopySourceRegister(*add, 1, 1, 0, 0), kSuccess);
    EXPECT_THAT(other->SourceRegisters(0), ElementsAre(kPool + 3, 0));
    // Index 2 lies behind the two registers of the source.
    EXPECT_EQ(other->CopySourceRegister(*add, 1, 2, 0, 0), kInvalidRequest);
    add->SetScalarSource(1, 9, 4);
    // A scalar source is copied as a whole: the target shrinks to the one register 9 and takes
    // over subregister 4, although place 1 was named.
    EXPECT_EQ(other->CopySourceRegister(*add, 1, 0, 0, 1), kSuccess);
    EXPECT_THAT(other->SourceRegisters(0), ElementsAre(9));
    EXPECT_EQ(other->Source(0).subRegister, 4u);
}

TEST_F(OperandBuilders, ADestinationTakesOneComponentOrAll) {
    CTemporaryRegister value(scope), predicate(scope, CTemporaryRegister::SFlags{});
    predicate.SetRegister(0, 2, 0, 3);
    predicate.SetInverted(true);
    const auto copy = Make<CVorn4CommonDataMovementInstruction>(ECommonOpcode::COPYREG, 16u, 8u);
    // A map of flags leaves the destination as it was.
    copy->SetDestinationOperand(0, {.registerMap = &predicate});
    EXPECT_EQ(copy->DestinationRegisters(0)[0], 0u) << "a flag is no such result";
    // The temporary has no registers yet and gets them by being written. Eight registers take all
    // four components.
    copy->SetDestinationOperand(0, {.registerMap = &value});
    EXPECT_THAT(copy->DestinationRegisters(0), ElementsAre(kPool, kPool + 1, kPool + 2, kPool + 3,
                                                   kPool + 4, kPool + 5, kPool + 6, kPool + 7));

    const auto add = MakeAlu(EAluOpcode::FADD, true), plain = MakeAlu(EAluOpcode::FADD, true);
    // Only column 2 is visited, so the result goes to z in kPool + 4 and kPool + 5.
    for (scope.BeginColumns(0b0100); scope.IsColumnValid(); scope.NextColumn()) {
        add->SetScalarDestinationOperand(
            0, {.registerMap = &value, .saturate = true, .predicate = &predicate});
        plain->SetFirstSourceRegisterFromOperand({.registerMap = &value});
    }
    EXPECT_THAT(add->DestinationRegisters(0), ElementsAre(kPool + 4, kPool + 5));
    EXPECT_TRUE(add->IsDestinationSaturated(0) && add->IsPredicateInverted());
    // The fixed source of a predicated addition is its predicate, here flag register 3 from the
    // operand.
    EXPECT_EQ(add->FixedSourceRegister(0), 3u);
    EXPECT_EQ(plain->FixedSourceRegister(0), kPool + 5) << "the last of the component";

    CTemporaryRegister flag(scope, CTemporaryRegister::SScalar{});
    const auto compare = Make<CVorn6CSComparisonInstruction>(EAluOpcode::FCMP, 16u, 2u, false);
    compare->SetFixedWrittenRegister(0, flag);
    // The scalar is given its register when it is written, the next one after the eight of value.
    EXPECT_EQ(compare->FixedDestinationRegister(0), kPool + 8);
}

TEST_F(OperandBuilders, AMovementTakesBothHalvesOfATemporary) {
    CTemporaryRegister from(scope), to(scope);
    from.Allocate();
    const auto copy = Make<CVorn4CommonDataMovementInstruction>(ECommonOpcode::COPYREG, 16u, 2u);
    // 4 + 3 names component 3, whose registers are kPool + 2 * 3 and the one after it. The 4
    // shifts nothing, since a movement of two registers takes both halves.
    copy->SetSourceFromTemporary(0, from, 4 + 3);
    // The target was never allocated by hand. It receives the first registers behind the eight of
    // the source.
    copy->SetDestinationFromTemporary(0, to);
    EXPECT_THAT(copy->SourceRegisters(0), ElementsAre(kPool + 6, kPool + 7));
    EXPECT_THAT(copy->DestinationRegisters(0), ElementsAre(kPool + 8, kPool + 9));
}

} // namespace
} // namespace Dovr3D
