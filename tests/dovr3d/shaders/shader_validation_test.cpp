/*
 * Checks what the shader validator accepts, first against fixed tables and then against random
 * input. In the table tests a short text is assembled into a shader, Revalidate goes through its
 * instructions, and the answer is compared with kSuccess or kInvalidRequest. The random test works
 * below the text: CRandomShader declares registers directly on a shader and encodes instructions,
 * which are then decoded, analyzed, validated and, if accepted, appended. At the end the gathered
 * tokens are validated once more as a whole and the shader is finalized. The random numbers follow
 * from the seed, which is traced, so a failing shader can be made again.
 */
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "dovr3d/shaders/compute_shader.h"
#include "dovr3d/shaders/geometry_shader.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "dovr3d/shaders/vertex_shader.h"
#include "support/il_text/shader.h"

namespace {

using namespace Dovr3D;
using il_text::CShaderPtr;
using il_text::MakeShader;

// Each instruction is tried at levels 0 to 4 and must be accepted from its lowest level up to
// kHighestLevel. usub, for example, is refused at 0 and 1 and accepted at 2, while cmp_ge passes
// at 0 where cmp_gt needs 1.
TEST(ShaderValidation, LevelsDecideOverOpcodes) {
    const struct {
        const char* instruction;
        uint32_t lowestLevel;
    } cases[] = {
        {"mov r0, r1", 0},
        {"cmp_ge r0, r1, r1, r1, r1", 0},
        {"cmp_gt r0, r1, r1, r1, r1", 1},
        {"texkill_lt r0, 0.0", 0},
        {"texkill_le r0, 0.0", 1},
        {"(p0) mov r0, r1", 1},
        {"if_nz r0.x", 1},
        {"mov r0, cb0[1]", 1},
        {"usub r0, r0, r1", 2},
        {"dmov r0, r1", 3},
        {"end", 0},
    };
    for (const auto& [instruction, lowestLevel] : cases) {
        for (uint32_t level = 0; level <= 4; ++level) {
            // r0, r1 and cb0 cover the operands of the whole table, so a refusal comes from the
            // level and not from a register without a declaration.
            const CShaderPtr<CPixelShader> shader =
                MakeShader<CPixelShader>(std::string("dcl r0-r1\ndcl cb0\n") + instruction, level);
            // The upper bound matters even for instructions of level 0: a level above the highest
            // is refused whatever the shader contains.
            const bool isAllowed = level >= lowestLevel && level <= CShader::kHighestLevel;
            EXPECT_EQ(shader->Revalidate(), isAllowed ? kSuccess : kInvalidRequest)
                << instruction << " at level " << level;
        }
    }
}

TEST(ShaderValidation, RefusesOpcodesPastTheLast) {
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("");
    // The numbers between the count and the space can be held by an opcode token but belong to no
    // opcode. They go straight to ValidateInstruction, without tokens being written or decoded.
    for (uint32_t opcode = kShaderOpcodeCount; opcode < kShaderOpcodeSpace; ++opcode) {
        const CShaderInstruction instruction(EShaderOpcode{opcode});
        EXPECT_EQ(shader->ValidateInstruction(instruction), kInvalidRequest) << opcode;
    }
}

template <class Shader>
void ExpectValid(const char* declarations, const char* instruction, bool isValid) {
    // The instruction follows its declarations in one text, so each case starts from a fresh
    // shader and nothing declared by an earlier case can help a later one.
    const CShaderPtr<Shader> shader =
        MakeShader<Shader>(std::string(declarations) + "\n" + instruction);
    // Decided at compile time, so the call isn't compiled for the other stages.
    if constexpr (std::is_same_v<Shader, CComputeShader>)
        shader->DeferThreadGroupSize();
    EXPECT_EQ(shader->Revalidate(), isValid ? kSuccess : kInvalidRequest)
        << declarations << " / " << instruction;
}

// The fixed indices add up to a register that must be declared: v1[3] and v6[-2] both mean v4 and
// pass, v4[1] means v5 and fails. Declaring isn't enough past a limit: c31 is accepted, c32 is
// refused although it is declared just the same. Some operands lean on another declaration, as
// prim does on an input with the primitive's number and rast on an output.
TEST(ShaderValidation, EachRegisterMustBeDeclared) {
    const struct {
        const char* declarations;
        const char* instruction;
        bool isValid;
    } cases[] = {
        {"dcl r3", "mov r3, r3", true},
        {"dcl r3", "mov r3, r2", false},
        {"dcl r3", "mov r4, r3", false},
        // An array isn't a register, nor the other way round.
        {"dcl r3", "mov r3, r3[1]", false},
        {"dcl r3\ndcl r3[8]", "mov r3[r3.x], r3[1]", true},
        {"dcl r3[8]", "mov r3, 1.0", false},
        // A fixed index counts from the register; it may lead back.
        {"dcl r0\ndcl v4.x, texcoord", "mov r0, v1[3]", true},
        {"dcl r0\ndcl v4.x, texcoord", "mov r0, v6[-2]", true},
        {"dcl r0\ndcl v4.x, texcoord", "mov r0, v4[1]", false},
        // An index register needs a range.
        {"dcl r0\ndcl v4.x, texcoord", "mov r0, v4[r0.x]", false},
        {"dcl r0\ndcl v4-v5, texcoord", "mov r0, v4[r0.x]", true},
        {"dcl r0\ndcl o0, color", "mov o0[r0.x], r0", false},
        {"dcl r0\ndcl o0-o1, color", "mov o0[r0.x], r0", true},
        {"dcl r0\ndcl t1, 2d\ndcl s1", "sample r0, r0, t1, s1", true},
        {"dcl r0\ndcl t1, 2d\ndcl s1", "sample r0, r0, t1, s0", false},
        {"dcl r0\ndcl t1, 2d\ndcl s1", "sample r0, r0, t0, s1", false},
        {"dcl r0", "sample(2d) r0, r0, t0[r0.x], s0[r0.x]", true},
        {"dcl r0\ndcl cb1", "mov r0, cb1[r0.x + 3]", true},
        {"dcl r0\ndcl cb1", "mov r0, cb0[3]", false},
        {"dcl r0\ndcl c31", "mov r0, c31", true},
        {"dcl r0\ndcl c32", "mov r0, c32", false},
        {"dcl r0", "mov r0, prim", false},
        {"dcl r0\ndcl v0.x, primitiveid", "mov r0, prim", true},
        {"dcl r0\ndcl u0, buffer, raw", "store_raw u0, r0, r0", true},
        {"dcl r0", "store_raw u0, r0, r0", false},
        {"dcl r0\ndcl o0, color", "samplepos r0, rast, r0", true},
        {"dcl r0", "samplepos r0, rast, r0", false},
        {"dcl r0", "mov r0, gsid", false},
        {"dcl r0", "mov r0, dbg.x", false},
        {"dcl r0", "mov r0, pc0", false},
        {"", "mov pf0, 1.0", false},
        // Memory that the stage doesn't have.
        {"dcl r0", "ld_raw r0, r0, gm0", false},
        {"dcl r0", "ld_raw r0, r0, tm0", false},
        {"dcl r0", "ptr_make ptr0, t0", false},
    };
    for (const auto& [declarations, instruction, isValid] : cases)
        ExpectValid<CPixelShader>(declarations, instruction, isValid);
    // Group and thread memory exist in the compute stage, but they are separate kinds: tm3 being
    // declared doesn't make gm3 valid.
    ExpectValid<CComputeShader>("dcl r0\ndcl gm3[8], raw, 4", "ld_raw r0, r0, gm3", true);
    ExpectValid<CComputeShader>("dcl r0\ndcl tm3[8], raw, 4", "ld_raw r0, r0, tm3", true);
    ExpectValid<CComputeShader>("dcl r0\ndcl tm3[8], raw, 4", "ld_raw r0, r0, gm3", false);
    ExpectValid<CComputeShader>("dcl ptr2\ndcl t0, buffer, raw", "ptr_make ptr2, t0", true);
    ExpectValid<CComputeShader>("dcl ptr2\ndcl t0, buffer, raw", "ptr_make ptr3, t0", false);
}

TEST(ShaderValidation, AnIndexedSamplerDeclaresAll) {
    // Neither t0 nor a sampler is declared by text here. Since the index into the samplers is
    // known only at run time, the first sample has to claim all 16 of them, and this is why s15 in
    // the second is accepted without a declaration of its own.
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>(R"(
        dcl r0
        sample(2d) r0, r0, t0[r0.x], s0[r0.x]
        sample(2d) r0, r0, t0[r0.x], s15)");
    EXPECT_EQ(shader->Revalidate(), kSuccess);
    EXPECT_EQ(shader->GetData().samplers.GetCount(), 16u);
}

TEST(ShaderValidation, StopsAtInstructionsThatDoNotDecode) {
    const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>("end");
    const uint8_t cutShort[] = {0x01, 0x00};
    // AppendTokens takes the two bytes without decoding them, hence the success. The refusal comes
    // when Revalidate gets past the complete `end` and meets an instruction that is cut short.
    ASSERT_EQ(shader->AppendTokens(cutShort), kSuccess);
    EXPECT_EQ(shader->Revalidate(), kInvalidRequest);
}

// Declarations and instructions as they come: mostly such that something is accepted, and some
// beyond every limit.
class CRandomShader {
public:
    explicit CRandomShader(uint32_t seed) : random_(seed) {}

    // The generator's type may be wider than 32 bits but its values aren't, so the cast loses
    // nothing.
    uint32_t GetBits() { return static_cast<uint32_t>(random_()); }
    // Small, to meet what was declared, but for a few.
    uint32_t GetNumber() {
        // Fifteen times in sixteen the result is 0 to 31: bits 0x35 give 3. Otherwise a fresh word
        // is shifted right by 0 to 31, which spreads the large numbers over all magnitudes: bits
        // 0x1C0 shift by 28 and leave 0 to 15.
        const uint32_t bits = GetBits();
        return bits % 16 ? bits >> 4 & 0x1F : GetBits() >> bits / 16 % 32;
    }

    template <class Shader>
    void Declare(Shader& shader) {
        // The value may have no enumerator. Usage, register and mask are drawn before the kind is
        // chosen, and the mask also serves as the source of dimensions and return kinds below.
        const auto usage = static_cast<EShaderUsage>(GetBits());
        const uint32_t reg = GetNumber();
        const uint32_t mask = GetBits();
        switch (GetBits() % 13) {
        case 0:
            return shader.DeclareInput(reg, usage, mask);
        case 1:
            return shader.DeclareInputRange(reg, GetNumber());
        case 2:
            return shader.DeclareOutputRange(reg, GetNumber());
        case 3:
            return shader.DeclareOutput(reg, usage, mask, mask);
        case 4:
            return shader.DeclareTemporaryCount(reg);
        case 5:
            return shader.DeclareIndexedTemporaryArray(reg, GetNumber());
        case 6:
            return shader.DeclareDirectConstant(reg);
        case 7:
            return shader.DeclareWritableResource(
                reg, EResourceDimension{mask % 16}, EResourceReturnKind{mask % 8}, mask & 1);
        case 8:
            return shader.DeclareResource(
                reg, EResourceDimension{mask % 16}, EResourceReturnKind::Typed);
        case 9:
            return shader.DeclareSampler(reg);
        case 10:
            return shader.DeclareConstantBuffer(reg);
        case 11:
            return shader.DeclareTraceBuffer(reg, GetNumber());
        default:
            return DeclareOfStage(shader, reg);
        }
    }

    // An encoded instruction with, now and then, some bits turned.
    std::vector<uint8_t> MakeInstruction() {
        // The opcode token is random, and how many operands are filled in below follows from it.
        CShaderInstruction instruction{SOpcodeToken{GetBits()}};
        for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
            SDestinationToken token(GetRegisterType(), GetNumber());
            // One operand in eight gets each kind of index. The index values are set in any case,
            // whether or not the token announces them.
            token.SetHasRelativeIndex(GetBits() % 8 == 0);
            token.SetHasIndexOffset(GetBits() % 8 == 0);
            instruction.SetDestinationOperand(slot, token);
            instruction.SetDestinationRelativeIndex(slot, GetIndexRegister());
            instruction.SetDestinationIndexOffset(slot, GetNumber());
        }
        for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
            SSourceToken token(GetRegisterType(), GetNumber());
            token.SetHasRelativeIndex(GetBits() % 8 == 0);
            token.SetHasIndexOffset(GetBits() % 8 == 0);
            token.SetHasSecondRelativeIndex(GetBits() % 8 == 0);
            instruction.SetSourceOperand(slot, token);
            instruction.SetSourceRelativeIndex(slot, GetIndexRegister());
            instruction.SetSourceSecondRelativeIndex(slot, GetIndexRegister());
            instruction.SetSourceIndexOffset(slot, GetNumber());
        }
        // Random types would seldom put a resource and a sampler where a sample needs them, so
        // nearly every sample would be refused early. These two slots are therefore overwritten
        // with the right types, though still with random numbers.
        if (IsSampleOpcode(instruction.GetOpcode())) {
            instruction.SetSourceOperand(
                GetResourceSlot(instruction.GetOpcode()), {ERegisterType::Resource, GetNumber()});
            instruction.SetSourceOperand(
                GetSamplerSlot(instruction.GetOpcode()), {ERegisterType::Sampler, GetNumber()});
        }
        instruction.Check();
        std::vector<uint8_t> encoded(instruction.GetEncodedSize());
        instruction.Encode(encoded.data());
        // Three instructions in four stay as encoded. The others get one turned bit, and with a
        // chance of one in four each time another, anywhere in the instruction.
        while (GetBits() % 4 == 0)
            encoded[GetBits() % encoded.size()] ^= 1 << GetBits() % 8;
        return encoded;
    }

private:
    ERegisterType GetRegisterType() {
        const uint32_t bits = GetBits();
        // Three times in four one of the types 1 to 3, otherwise any number from 0 to 63, whether
        // or not a type has it. Bits 7 give type 2, bits 40 give type 10.
        return bits % 4 ? ERegisterType{1 + bits / 4 % 3} : ERegisterType{bits / 4 % 64};
    }
    SSourceToken GetIndexRegister() {
        return {ERegisterType::Temporary, GetNumber(), SSourceToken::ReplicatingSwizzle(1)};
    }

    // Taken by the stages without an overload of their own. It works because Declare is a template
    // and passes the concrete type, for which the exact overload wins over the conversion to
    // CShader.
    void DeclareOfStage(CShader&, uint32_t) {}
    void DeclareOfStage(CPixelShader& shader, uint32_t reg) {
        shader.DeclareInput(reg, static_cast<EShaderUsage>(GetNumber()), GetNumber(), GetBits(),
            EInterpolationMode{GetBits() % 10});
    }
    void DeclareOfStage(CComputeShader& shader, uint32_t reg) {
        // The same register number is used for group memory, raw or structured, and for thread
        // memory, so that both kinds meet under one number.
        if (GetBits() % 2)
            shader.DeclareRawGroupMemory(reg, GetNumber(), GetNumber());
        else
            shader.DeclareStructuredGroupMemory(reg, GetNumber(), GetNumber());
        shader.DeclareThreadMemory(reg, GetNumber(), GetNumber());
        shader.DeferThreadGroupSize();
    }

    std::mt19937 random_;
};

template <class Shader>
class ShaderValidationOfEachStage : public testing::Test {};
using CStages = testing::Types<CVertexShader, CGeometryShader, CPixelShader, CComputeShader>;
TYPED_TEST_SUITE(ShaderValidationOfEachStage, CStages);

// Whatever comes is refused or accepted; the sanitizers see what is read and written meanwhile.
TYPED_TEST(ShaderValidationOfEachStage, TakesAnyInstructionAndDeclaration) {
    constexpr uint32_t kShaders = 500;
    constexpr uint32_t kInstructions = 500;
    // Of the 250,000 instructions more than 5,000 and fewer than 125,000 have to be accepted.
    // Outside these bounds the generator would exercise mostly one of the two answers.
    uint32_t acceptedCount = 0;
    CShaderInstruction instruction;
    for (uint32_t seed = 0; seed < kShaders; ++seed) {
        SCOPED_TRACE(seed);
        CRandomShader random(seed);
        // The levels go round from 1 to 3; seed 4 gets level 2. The text is empty, so everything
        // declared comes from the 60 calls below, four or five of each kind on average.
        const CShaderPtr<TypeParam> shader = MakeShader<TypeParam>("", 1 + seed % 3);
        for (uint32_t count = 0; count < 60; ++count)
            random.Declare(*shader);
        for (uint32_t count = 0; count < kInstructions; ++count) {
            const std::vector<uint8_t> encoded = random.MakeInstruction();
            if (!Succeeded(instruction.Decode(encoded)))
                continue;
            // Analysis comes before validation here and also sees instructions that are refused
            // afterwards, so it must cope with operands nobody has checked.
            shader->AnalyzeInstruction(instruction);
            if (!Succeeded(shader->ValidateInstruction(instruction)))
                continue;
            ++acceptedCount;
            // A turned bit can make the decoded instruction shorter than what was encoded.
            // Appending just its own size keeps the next instruction starting where this one ends.
            ASSERT_EQ(
                shader->AppendTokens({encoded.data(), instruction.GetEncodedSize()}), kSuccess);
        }
        // Both answers are fine: instructions that passed one by one needn't pass together.
        // Finalizing must succeed in either case.
        const uint32_t result = shader->Revalidate();
        ASSERT_TRUE(result == kSuccess || result == kInvalidRequest);
        ASSERT_EQ(shader->Finalize(), kSuccess);
    }
    // Both must have been met often.
    EXPECT_GT(acceptedCount, kShaders * kInstructions / 50);
    EXPECT_LT(acceptedCount, kShaders * kInstructions / 2);
}

} // namespace
