/*
 * Puts short shaders, written as text with instructions split by bars, through the passes that
 * deal with calls: lowering conditional calls, limiting call depth, inlining and resolving
 * interface calls. ExpectRewrites compares the text before and after a pass. CPassTrial is used
 * where the status, the call graph or a flag in the shader data matters instead. Interface calls
 * also need function tables, which DeclareInterface puts into the shader data through a callback.
 */
#include <array>

#include "dovr3d/compiler/kernels/il_passes/calls/call_depth_limit.h"
#include "dovr3d/compiler/kernels/il_passes/calls/conditional_calls.h"
#include "dovr3d/compiler/kernels/il_passes/calls/inlining.h"
#include "dovr3d/compiler/kernels/il_passes/calls/interface_calls.h"
#include "pass_test.h"

namespace Dovr3D {
namespace {

using std::to_string;

CPass Inline(EInlineMode mode) {
    // The mode is captured by value because the returned pass runs after this function's parameter
    // is gone.
    return [=](CShader& shader) { return InlineFunctions(shader, {.mode = mode}); };
}

// Each of so many subroutines calls the next so many times.
std::string MakeChain(uint32_t length, uint32_t calls = 1) {
    std::string text;
    for (uint32_t label = 1; label <= length; ++label) {
        for (uint32_t i = 0; i < calls; ++i)
            text += "call l" + to_string(label) + " | ";
        // Ends the current body and opens the next, so the text after the loop becomes the body of
        // the last label. A length of 2 gives: call l1, ret, label l1, call l2, ret, label l2,
        // iadd, ret.
        text += "ret | label l" + to_string(label) + " | ";
    }
    return text + "iadd r0, r0, 1 | ret";
}

TEST(CallGraph, CountsTheCallsThatCanBeReached) {
    CPassTrial trial(
        "call l1 | callnz_nz l1, r0.x | ret | label l1 | ret | label l2 | call l1 | ret");
    const CShaderFunctionsMap& functions = trial->GetData().functions;
    // The plain and the conditional call in the main function count. The third call to l1 sits in
    // l2, which nothing calls, so it is left out.
    EXPECT_EQ(functions.FindFunction(1)->GetCallGraph().callSiteCount, 2u);
    EXPECT_FALSE(functions.FindFunction(2)->GetCallGraph().isReachable);
}

TEST(ConditionalCalls, BecomeIfs) {
    ExpectRewrites(
        LowerConditionalCalls, {{"callnz_z l1, r0.y | ret | label l1 | ret",
                                   "if_z r0.y | call l1 | endif | ret | label l1 | ret"}});
}

TEST(CallDepthLimit, CountsWhereCallsRecurseOrNestThirtyTwoDeep) {
    // The counter goes up before the comparison and down after the endif, so it balances even when
    // the call is skipped. The first call sees 1, the 32nd sees 32 and still runs, and the 33rd is
    // skipped. A chain of 31 calls cannot get that deep and stays as it is.
    ExpectRewrites(LimitCallDepth,
        {{MakeChain(31).c_str()}, {"call l1 | ret | label l1 | call l1 | ret",
                                      "mov r10.x, 0 | iadd r10.x, r10.x, 1 | iifc_le r10.x, 32 | "
                                      "call l1 | endif | iadd r10.x, r10.x, -1 | ret"
                                      " | label l1 | iadd r10.x, r10.x, 1 | iifc_le r10.x, 32 | "
                                      "call l1 | endif | iadd r10.x, r10.x, -1 | ret"}});
    CPassTrial deep(MakeChain(32));
    ASSERT_EQ(deep.Run(LimitCallDepth), kSuccess);
    EXPECT_TRUE(deep->GetData().isCallDepthGuarded);
}

TEST(Inlining, TakesAllCallsOrRefusesTheShader) {
    // The first mov to r2 comes from l2 inside l1, the second from the main function's own call.
    // The inner returns and labels vanish with the calls.
    ExpectRewrites(Inline(EInlineMode::Always), {{"call l1 | call l2 | ret | label l1 | mov r1, v0 "
                                                  "| call l2 | ret | label l2 | mov r2, v0 | ret",
                                                    "mov r1, v0 | mov r2, v0 | mov r2, v0 | ret"}});
    ExpectRewrites(Inline(EInlineMode::Never), {{"call l1 | ret | label l1 | ret"}});
    // A subroutine that calls itself can never be fully expanded, so the request is refused.
    EXPECT_EQ(
        CPassTrial("call l1 | ret | label l1 | call l1 | ret").Run(Inline(EInlineMode::Always)),
        kInvalidRequest);
    // Four calls at each of 30 levels would need 4^30 copies of the last body, over 10^18,
    // although the text itself is short.
    EXPECT_EQ(CPassTrial(MakeChain(30, 4)).Run(Inline(EInlineMode::Always)), kInvalidRequest);
}

TEST(Inlining, WithinABudgetKeepsTheReturnsOfThoseThatStay) {
    const auto make = [](uint32_t size) {
        std::string text = "call l1 | call l1 | call l1 | ret | label l1 | call l2 | ";
        for (uint32_t i = 0; i < size; ++i)
            text += "iadd r0, r0, 1 | ";
        return text + "ret | label l2 | mov r1, v0 | ret";
    };
    CPassTrial small(make(100));
    ASSERT_EQ(small.Run(Inline(EInlineMode::WithinBudget)), kSuccess);
    EXPECT_EQ(small->GetMainFunction()->GetCallees().GetSize(), 0u);

    // With 300 instructions l1 stays a subroutine with its three call sites, while the small l2 is
    // merged into it and becomes unreachable. The body of l1 must still end in its own ret to get
    // back to the caller.
    CPassTrial large(make(300));
    ASSERT_EQ(large.Run(Inline(EInlineMode::WithinBudget)), kSuccess);
    EXPECT_EQ(large->GetData().functions.FindFunction(1)->GetCallGraph().callSiteCount, 3u);
    EXPECT_FALSE(large->GetData().functions.FindFunction(2)->GetCallGraph().isReachable);
    EXPECT_THAT(large.Print(), testing::EndsWith("ret\n"));
}

// Interface 0 has two call sites: bodies 0 or 1, and 2 or 3.
void DeclareInterface(CShader& shader) {
    SShaderData& data = shader.GetData();
    for (uint32_t table = 0; table < 2; ++table) {
        data.functionBodies.Declare(table);
        data.functionBodies.Declare(2 + table);
        data.functionTables.Declare(table);
        // Table 0 holds bodies 0 and 2, table 1 holds bodies 1 and 3. The table chosen at run time
        // gives the row, the call site gives the entry in it.
        data.functionTables.SetFunctionTable(table, std::array{table, 2 + table});
    }
    data.interfaces.Declare(0);
    data.interfaces.SetInterface(0, 1, 2, std::array{0u, 1u}, 0);
}

TEST(InterfaceCalls, ShareASubroutineAndTakeOverCommonTails) {
    // In the first case two equal interface calls end up in one new subroutine, so the bodies are
    // needed at just one place. In the second, both bodies end with the same call to site 1, which
    // moves behind the outer call and leaves only the differing code inside.
    ExpectRewrites(ResolveInterfaceCalls,
        {{"fcall l0, cb0[r0.x], 0 | fcall l0, cb0[r0.x], 0 | ret | fbody l0 | fret | fbody l1 | "
          "fret",
             "call l1 | call l1 | ret | label l1 | fcall l0, cb0[r0.x], 0 | ret | fbody l0 | fret "
             "| fbody l1 | fret"},
            {"fcall l0, cb0[r0.x], 0 | ret | fbody l0 | mov r1, v0 | fcall l0, cb0[r0.x], 1 | fret"
             " | fbody l1 | fcall l0, cb0[r0.x], 1 | fret | fbody l2 | fret | fbody l3 | fret",
                "fcall l0, cb0[r0.x], 0 | fcall l0, cb0[r0.x], 1 | ret | fbody l0 | mov r1, v0 | "
                "fret"
                " | fbody l1 | fret | fbody l2 | fret | fbody l3 | fret"}},
        DeclareInterface);
    // The interface has sites 0 and 1, so site 2 is out of range.
    EXPECT_EQ(CPassTrial("fcall l0, cb0[0], 2 | ret", DeclareInterface).Run(), kInvalidRequest);
}

TEST(InterfaceCalls, BecomeTheBodyThatIsBound) {
    const auto bind = [](CShader& shader) {
        DeclareInterface(shader);
        shader.DeclareConstantBuffer(14);
        SShaderData& data = shader.GetData();
        data.interfaceInstanceCount = 4;
        // Each word holds its own index, which makes the source of a constant visible in the
        // result: cb14[1] turns into 5 to 8 and cb14[3] into 13 to 16, so register n starts at
        // word 4n + 1.
        for (uint32_t word = 0; word < 1013; ++word)
            EXPECT_TRUE(data.interfaceInstances.Append(word));
        EXPECT_TRUE(data.interfaceInstances.Append(1));
    };
    // Body 1 replaces the call and body 0 disappears. The swizzle yxzw is already applied in the
    // literal, giving 14, 13, 15, 16, while the negated operand is first loaded into r10.
    ExpectRewrites(ResolveInterfaceCalls,
        {{"fcall l0, cb14[4], 0 | ret | fbody l0 | mov r1, v0 | fret | fbody l1 | mov r0, "
          "cb14[3].yxzw | add r0, r1, -cb14[1].w | fret",
            "mov r0, (14, 13, 15, 16) | mov r10, (5, 6, 7, 8) | add r0, r1, -r10.w | ret"}},
        bind);
}

} // namespace
} // namespace Dovr3D
