/*
 * Checks what shaders of several stages have in common: their life from creation over cloning to
 * finalizing, their declarations, their hash and their functions. Clones share the program and the
 * declarations with their source, and so also the finalized state, while some settings belong to
 * one shader alone. Revalidate reports broken rules as a result, and Finalize fixes the facts that
 * depend on all declarations. Functions are reference counted and held by the shader.
 */
#include "dovr3d/shaders/shader.h"

#include <gtest/gtest.h>

#include "dovr3d/shaders/compute_shader.h"
#include "dovr3d/shaders/geometry_shader.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "dovr3d/shaders/shader_hash.h"
#include "dovr3d/shaders/vertex_shader.h"
#include "support/allocation_failures.h"
#include "support/il_text/printer.h"
#include "support/il_text/shader.h"

namespace {

using namespace Dovr3D;
using il_text::CShaderPtr;
using il_text::FillShader;
using il_text::MakeShader;

// Has no state; it only gives the typed tests a name to run under for each stage in the list
// below.
template <class Shader>
class ShaderOfEachStage : public testing::Test {};
using CStages = testing::Types<CVertexShader, CGeometryShader, CPixelShader, CComputeShader>;
TYPED_TEST_SUITE(ShaderOfEachStage, CStages);

TYPED_TEST(ShaderOfEachStage, LivesFromCreationToRelease) {
    const CShaderPtr<TypeParam> shader = MakeShader<TypeParam>(R"(
        dcl r0-r1
        dcl c3
        add r0.x, r1, c3
        mov r1, -r0
        end)",
        2);
    // A compute shader without a group size would be refused by Revalidate further down.
    if constexpr (std::is_same_v<TypeParam, CComputeShader>)
        shader->SetThreadGroupSize(32, 32, 1);
    ASSERT_EQ(shader->PrepareDeclarations(), kSuccess);

    // What another shader is given as encoded instructions are the same instructions.
    TypeParam* other = nullptr;
    ASSERT_EQ(TypeParam::Create(2, other), kSuccess);
    ASSERT_EQ(other->AppendTokens(shader->GetData().instructions->GetEncoded()), kSuccess);
    // The index has to be built after tokens are appended and before the instructions are printed.
    ASSERT_EQ(other->GetData().instructions->BuildIndex(), kSuccess);
    EXPECT_EQ(il_text::Print(*other->GetData().instructions),
        "add r0.x, r1.xyzw, c3.xyzw\nmov r1.xyzw, -r0.xyzw\nend\n");
    SafeRelease(other);

    // A clone shares everything, also what is declared later.
    CShaderPtr<TypeParam> clone(shader->Clone());
    ASSERT_NE(clone, nullptr);
    clone->DeclareTemporary(7);
    EXPECT_TRUE(shader->GetData().temporaries.IsDeclared(7));

    EXPECT_EQ(shader->Revalidate(), kSuccess);
    EXPECT_EQ(shader->GetInstructionCount(), 3u);
    EXPECT_EQ(shader->Finalize(), kSuccess);
    // The clone was never finalized itself. It sees the state through the shared data, and after
    // that no further clone is given out.
    EXPECT_TRUE(clone->IsFinalized());
    EXPECT_EQ(shader->Clone(), nullptr);
}

// Create must leave the pointer null exactly when it fails. Clone has no result code and reports a
// failure by returning null, which is turned into one here. The release at the end is also reached
// with a null pointer.
TYPED_TEST(ShaderOfEachStage, ReportsThatMemoryRanOut) {
    WithEachAllocationFailing([] {
        TypeParam* shader = nullptr;
        uint32_t result = TypeParam::Create(3, shader);
        EXPECT_EQ(shader != nullptr, Succeeded(result));
        if (Succeeded(result)) {
            CShaderInstruction instruction(EShaderOpcode::EndProgram);
            result = shader->AppendInstruction(instruction);
        }
        if (Succeeded(result)) {
            if (CShader* clone = shader->Clone())
                SafeRelease(clone);
            else
                result = kOutOfMemory;
        }
        EXPECT_TRUE(result == kSuccess || result == kOutOfMemory);
        SafeRelease(shader);
    });
}

// The trace mode passes to a clone, but the cache entry and the shadow filter setting stay with
// the source.
TEST(Shader, CloneOutlivesItsSource) {
    CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("dcl r3\nmov r3, 1.0\nend");
    int cacheEntry;
    shader->SetCacheEntry(&cacheEntry);
    shader->SetKernelTraceMode(1);
    shader->SetUsesShadowFilter(true);
    CShaderPtr<CPixelShader> clone(shader->Clone());
    EXPECT_EQ(clone->GetCacheEntry(), nullptr);
    EXPECT_EQ(clone->GetKernelTraceMode(), 1u);
    EXPECT_FALSE(clone->UsesShadowFilter());

    CShaderPtr<CPixelShader> cloneOfClone(clone->Clone());
    // Only the clone of the clone is left to hold the program. Its count is 2 for mov and end,
    // since declarations are not instructions.
    shader.reset();
    clone.reset();
    EXPECT_EQ(cloneOfClone->Revalidate(), kSuccess);
    EXPECT_EQ(cloneOfClone->GetInstructionCount(), 2u);
}

// A register declared on its own is not indexable. The range 2 to 5 gives four; 4 to 6 adds only
// register 6, and 2 to 3 adds nothing. The reference follows these changes because it points into
// the shader.
TEST(Shader, CountsIndexableRangesOnce) {
    const CShaderPtr<CVertexShader> shader = MakeShader<CVertexShader>("dcl v3, texcoord0");
    const SIndexableRange& inputs = shader->GetData().inputs.GetIndexableRange();
    EXPECT_FALSE(shader->GetData().inputs.HasIndexable());
    shader->DeclareInputRange(2, 5);
    EXPECT_EQ(inputs.count, 4u);
    shader->DeclareInputRange(4, 6);
    shader->DeclareInputRange(2, 3);
    EXPECT_EQ(inputs.count, 5u);
    EXPECT_EQ(inputs.lowest, 2u);
    EXPECT_EQ(inputs.highest, 6u);

    // The range of the outputs has no holes.
    shader->DeclareOutputRange(1, 2);
    shader->DeclareOutputRange(7, 8);
    // From 1 to 8 makes 8 registers, with 3 to 6 included although no call named them.
    EXPECT_EQ(shader->GetData().outputs.GetIndexableRange().count, 8u);
    EXPECT_EQ(shader->Revalidate(), kSuccess);
}

// The highest register is 17 at level 1 and 33 at level 2, for inputs and outputs alike. A range
// is judged by its upper end. Each check starts with a new shader, so that the result has a single
// declaration behind it.
TEST(Shader, RefusesRegistersThatTheStageDoesNotHave) {
    const struct {
        uint32_t level;
        uint32_t reg;
        uint32_t result;
    } cases[] = {
        {1, 17, kSuccess}, {1, 18, kInvalidRequest}, {2, 33, kSuccess}, {2, 34, kInvalidRequest}};
    for (const auto& [level, reg, result] : cases) {
        CShaderPtr<CVertexShader> shader = MakeShader<CVertexShader>("end", level);
        shader->DeclareInput(reg, EShaderUsage::TextureCoordinate, 0xF);
        EXPECT_EQ(shader->Revalidate(), result) << "input " << reg;
        shader = MakeShader<CVertexShader>("end", level);
        shader->DeclareOutput(reg, EShaderUsage::TextureCoordinate, 0, 0xF);
        EXPECT_EQ(shader->Revalidate(), result) << "output " << reg;
        shader = MakeShader<CVertexShader>("end", level);
        shader->DeclareOutputRange(0, reg);
        EXPECT_EQ(shader->Revalidate(), result) << "range to " << reg;
    }
}

// Strides of 6 and 0 are turned down without leaving a record. The first valid one stays, and the
// later 32 does not replace it.
TEST(Shader, DeclaresOneTraceBuffer) {
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("end");
    const CShaderResourceDecl& buffer = shader->GetData().traceBuffer;
    shader->DeclareTraceBuffer(0, 6);
    shader->DeclareTraceBuffer(0, 0);
    EXPECT_EQ(buffer.GetCount(), 0u);
    shader->DeclareTraceBuffer(0, 16);
    shader->DeclareTraceBuffer(0, 32);
    EXPECT_EQ(buffer.GetRecord(0).stride, 16u);
}

// One component with a clip or cull usage is enough. In the last row the same components are
// declared again as texcoord, which takes the place of cull, so the answer must come from the
// final declarations.
TEST(Shader, KnowsWhetherItWritesDistancesOnceFinalised) {
    const struct {
        const char* text;
        bool writesDistances;
    } cases[] = {
        {"end", false},
        {"dcl o0, position\nend", false},
        {"dcl o0, position\ndcl o2.w, clip\nend", true},
        {"dcl o1.xy, cull\nend", true},
        {"dcl o1.xy, cull\ndcl o1.xy, texcoord\nend", false},
    };
    for (const auto& [text, writesDistances] : cases) {
        const CShaderPtr<CVertexShader> shader = MakeShader<CVertexShader>(text);
        ASSERT_EQ(shader->Finalize(), kSuccess);
        EXPECT_EQ(shader->GetData().writesClipOrCullDistances, writesDistances) << text;
    }
}

// The encoding has 24 + 5 = 29 bytes, and the hash covers the 7 whole words in its first 28. The
// last byte is left out. Comparing with 6 words shows that the word with the start of the loop
// instruction does count.
TEST(Shader, HashesWholeWordsOfItsInstructions) {
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("");
    shader->ComputeHash();
    // With no instructions there are no words to hash, and the result is this fixed value.
    EXPECT_EQ(shader->GetHash(), 0x71374491B5C0FBCF);
    // 24 bytes and 5.
    FillShader(*shader, "mov r0, 1.0\nloop");
    shader->ComputeHash();
    const uint32_t words[] = {0x1, 0x0, 0x3C1, 0x1, 0x3909, 0x3F800000, 0xC9};
    EXPECT_EQ(shader->GetHash(), ComputeShaderHash(words, 7));
    EXPECT_NE(shader->GetHash(), ComputeShaderHash(words, 6));
}

// Gives each test a new pixel shader to which functions can be added.
class ShaderFunctionsTest : public testing::Test {
protected:
    // Returns a borrowed pointer. The reference from Create is released here, so the function
    // lives only as long as shader_ holds it, and callers must not release it.
    CShaderFunction* Add(EFunctionKind kind, uint32_t number) {
        CShaderFunction* function = nullptr;
        EXPECT_EQ(CShaderFunction::Create(kind, number, function), kSuccess);
        EXPECT_EQ(shader_->AddFunction(function), kSuccess);
        CShaderFunction* const added = function;
        SafeRelease(function);
        return added;
    }

    CShaderPtr<CPixelShader> shader_ = MakeShader<CPixelShader>("end");
};

// Subroutines and interface bodies are kept in separate tables, so both can have the number 4
// without one hiding the other. A null function is refused and not stored.
TEST_F(ShaderFunctionsTest, KeepsInterfaceBodiesApart) {
    EXPECT_EQ(shader_->GetMainFunction(), nullptr);
    EXPECT_EQ(shader_->AddFunction(nullptr), kInvalidRequest);
    CShaderFunction* const main = Add(EFunctionKind::Main, 0);
    CShaderFunction* const label = Add(EFunctionKind::Subroutine, 4);
    CShaderFunction* const body = Add(EFunctionKind::InterfaceBody, 4);
    EXPECT_EQ(shader_->GetMainFunction(), main);
    EXPECT_EQ(shader_->GetData().functions.FindFunction(4), label);
    EXPECT_EQ(shader_->GetData().interfaceBodies.FindFunction(4), body);
}

// Body 3 has the copies 8 and 10; copy 9 belongs to body 5 and must not appear. The body comes
// first, followed by its copies in the order they were noted, and a copy names the body it came
// from as its origin.
TEST_F(ShaderFunctionsTest, CollectsABodyAndItsCopies) {
    for (const SShaderData::SBodyCopy& copy : {SShaderData::SBodyCopy{3, 8}, {5, 9}, {3, 10}})
        ASSERT_TRUE(shader_->GetData().bodyCopies.Append(copy));
    CShaderFunction* functions[3];
    uint32_t count;
    // Three functions do not fit into two places. The call then hands out none and sets the count
    // to 0, so nothing has to be released.
    EXPECT_EQ(shader_->CollectBodyFunctions(3, std::span(functions, 2), count), kInvalidRequest);
    EXPECT_EQ(count, 0u);
    ASSERT_EQ(shader_->CollectBodyFunctions(3, functions, count), kSuccess);
    ASSERT_EQ(count, 3u);
    EXPECT_EQ(functions[0]->GetNumber(), 3u);
    EXPECT_EQ(functions[2]->GetNumber(), 10u);
    EXPECT_EQ(functions[2]->GetOrigin(), 3u);
    // The caller owns a reference to each collected function.
    for (CShaderFunction* function : functions)
        SafeRelease(function);
}

// Slots start behind the 100 instances, and the interface has an offset of 10. It covers the three
// numbers 2 to 4, so a call site takes three slots: interface 4 at call site 1 gets 100 + 10 + 1 *
// 3 + 2 = 115.
TEST_F(ShaderFunctionsTest, NumbersTheCallSitesOfInterfaces) {
    SShaderData& data = shader_->GetData();
    const uint32_t tables[] = {0};
    data.interfaceInstanceCount = 100;
    data.interfaces.Declare(2);
    ASSERT_TRUE(data.interfaces.SetInterface(2, 3, 2, tables, 10));
    const struct {
        uint32_t interfaceNumber;
        uint32_t callSite;
        uint32_t slot;
    } cases[] = {{2, 0, 110}, {2, 1, 113}, {4, 1, 115}};
    for (const auto& [interfaceNumber, callSite, expected] : cases) {
        uint32_t slot = 0;
        EXPECT_TRUE(shader_->GetCallSiteSlot(interfaceNumber, callSite, slot));
        EXPECT_EQ(slot, expected);
    }
    uint32_t slot;
    // There are two call sites, 0 and 1, and number 5 lies just behind the last interface, so
    // neither has a slot.
    EXPECT_FALSE(shader_->GetCallSiteSlot(2, 2, slot));
    EXPECT_FALSE(shader_->GetCallSiteSlot(5, 0, slot));
}

} // namespace
