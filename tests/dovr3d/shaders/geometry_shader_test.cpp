/*
 * Checks what a geometry shader learns about its emits, outputs and inputs, and how it holds its
 * stream output object. Facts about emits and outputs are read after Finalize, which works them
 * out from the functions, declarations and topology set before it. Relative indexing is noted at
 * once, as an instruction is analyzed. The stream output is reference counted, and a clone has a
 * slot of its own for it.
 */
#include "dovr3d/shaders/geometry_shader.h"

#include <string>

#include <gtest/gtest.h>

#include "support/il_text/shader.h"

namespace {

using namespace Dovr3D;
using il_text::CShaderPtr;
using il_text::MakeShader;

// The shader takes its own reference to the function, so the one from Create is given back here. A
// failed ASSERT leaves only this helper and not the test that called it.
void AddFunction(CGeometryShader& shader, EFunctionKind kind, std::string_view text) {
    CShaderFunction* function = nullptr;
    ASSERT_EQ(CShaderFunction::Create(kind, 1, function), kSuccess);
    il_text::AppendText(*function->GetInstructions(), text);
    ASSERT_EQ(shader.AddFunction(function), kSuccess);
    SafeRelease(function);
}

// A cut inside a plain if counts as flow control but keeps the emits simple; inside a loop it does
// not. The conditional count is kept for emits in an if without more around it: the two there give
// 2, while an emit under else followed by one outside gives 0. Switches are treated like loops,
// and calls or labels alone are enough to make the emits not simple.
TEST(GeometryShader, FindsOutHowItEmits) {
    const struct {
        const char* text;
        bool isInFlow;
        bool isSimple;
        uint32_t conditionalCount;
        bool isInLoop;
    } cases[] = {
        {"emit\nemit\ncut", false, true, 0, false},
        {"if_nz r0.x\nendif\nemit", false, true, 0, false},
        {"if_nz r0.x\ncut\nendif", true, true, 0, false},
        {"if_nz r0.x\nemit\nemitcut\nendif", true, false, 2, false},
        {"if_nz r0.x\nelse\nemit\nendif\nemit", true, false, 0, false},
        {"loop\ncut\nendloop", true, false, 0, false},
        {"loop\nemit\nendloop", true, false, 0, true},
        {"switch r0.x\nemit_stream m1\nendswitch", true, false, 0, true},
        {"call l1\nemit", true, false, 0, false},
        {"label l1\ncut\nret\nemit", true, false, 0, false},
    };
    for (const auto& [text, isInFlow, isSimple, conditionalCount, isInLoop] : cases) {
        const CShaderPtr<CGeometryShader> shader = MakeShader<CGeometryShader>("");
        AddFunction(*shader, EFunctionKind::Main, text);
        // Nobody calls it.
        AddFunction(*shader, EFunctionKind::InterfaceBody, "loop\nemit\nendloop");
        // The interface body emits in a loop, so the rows that expect no emits in loops would fail
        // if Finalize looked into it.
        ASSERT_EQ(shader->Finalize(), kSuccess);
        const SGeometryShaderInfo& info = shader->GetInfo();
        EXPECT_EQ(info.emitsInFlowControl, isInFlow) << text;
        EXPECT_EQ(info.hasSimpleEmits, isSimple) << text;
        EXPECT_EQ(info.conditionalEmitCount, conditionalCount) << text;
        EXPECT_EQ(info.emitsInLoopsOrSwitches, isInLoop) << text;
    }
}

TEST(GeometryShader, KnowsWhatItWrites) {
    constexpr uint32_t kTriangleList = 10;
    constexpr uint32_t kTriangleStrip = 12;
    const struct {
        const char* outputs;
        uint32_t topology;
        bool writesPosition;
        bool writesViewportOfStrips;
    } cases[] = {
        {"dcl o0, texcoord\ndcl o3, position", kTriangleStrip, true, false},
        {"dcl o0.x, slice\ndcl o0.y, viewport", kTriangleStrip, false, true},
        {"dcl o0.x, slice\ndcl o0.y, viewport", kTriangleList, false, false},
    };
    for (const auto& [outputs, topology, writesPosition, writesViewportOfStrips] : cases) {
        const CShaderPtr<CGeometryShader> shader = MakeShader<CGeometryShader>(outputs);
        // The topology is set after the outputs are declared, so the flag for viewports of strips
        // can only be settled in Finalize. The same outputs give true for the strip and false for
        // the list.
        shader->GetInfo().outputTopology = topology;
        ASSERT_EQ(shader->Finalize(), kSuccess);
        EXPECT_EQ(shader->GetInfo().writesPosition, writesPosition) << outputs;
        EXPECT_EQ(shader->GetInfo().writesViewportOfStrips, writesViewportOfStrips) << outputs;
    }
}

// Square brackets pick the register and braces pick the vertex. A relative register with the fixed
// vertex 2 therefore leaves the flag alone, and only v0{r1.x} sets it.
TEST(GeometryShader, NotesThatAnIndexPicksTheVertex) {
    const CShaderPtr<CGeometryShader> shader = MakeShader<CGeometryShader>("");
    shader->AnalyzeInstruction(il_text::ParseInstruction("mov r0, v0[r1.x]{2}"));
    EXPECT_FALSE(shader->HasRelativeInputIndexing());
    shader->AnalyzeInstruction(il_text::ParseInstruction("add r0, r1, v0{r1.x}"));
    EXPECT_TRUE(shader->HasRelativeInputIndexing());
    shader->SetRelativeInputIndexing(false);
    EXPECT_FALSE(shader->HasRelativeInputIndexing());
}

TEST(GeometryShader, HoldsItsStreamOutput) {
    class CStreamOutput : public Ktl::CObject<CAllocator> {};
    auto* first = new CStreamOutput;
    auto* second = new CStreamOutput;
    // New objects start with a count of 0, so these calls take the references that the test itself
    // owns until the end.
    first->IncRefCount();
    second->IncRefCount();
    CShaderPtr<CGeometryShader> shader = MakeShader<CGeometryShader>("");
    shader->SetStreamOutput(first);
    shader->SetStreamOutput(first);
    // One reference is the test's and one the shader's. Setting the same object again must not add
    // a third.
    EXPECT_EQ(first->GetRefCount(), 2u);
    shader->SetStreamOutput(second);
    EXPECT_EQ(first->GetRefCount(), 1u);
    // The clone is a temporary that dies at the end of this statement and gives back what it held.
    // Its new object must not show up in the source shader.
    CShaderPtr<CGeometryShader>(static_cast<CGeometryShader*>(shader->Clone()))
        ->SetStreamOutput(first);
    EXPECT_EQ(shader->GetStreamOutput(), second);
    shader.reset();
    EXPECT_EQ(second->GetRefCount(), 1u);
    SafeRelease(first);
    SafeRelease(second);
}

} // namespace
