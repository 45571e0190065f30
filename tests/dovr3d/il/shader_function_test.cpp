/*
 * Tests CShaderFunctionsMap, which holds the functions of a shader by position and by number, and
 * the call graph that CShaderFunction computes. The map tests add functions and look them up, also
 * when memory runs out. The graph tests describe calls as pairs of letters, which Build turns into
 * references between functions before it starts ComputeCallDepths at the main program. The heights
 * and flags left in each function are then compared.
 */
#include "dovr3d/il/shader_function.h"

#include <map>
#include <string>

#include <gtest/gtest.h>

#include "dovr3d/il/shader_functions_map.h"
#include "support/allocation_failures.h"

namespace {

using namespace Dovr3D;

TEST(ShaderFunctionsMap, FindsFunctionsByPositionAndAllButTheMainProgramByNumber) {
    CShaderFunctionsMap* map = nullptr;
    ASSERT_EQ(CShaderFunctionsMap::Create(map), kSuccess);
    const struct {
        EFunctionKind kind;
        uint32_t number;
    } functions[] = {
        {EFunctionKind::Main, 0}, {EFunctionKind::Subroutine, 7}, {EFunctionKind::CompilerMade, 9}};
    for (const auto& [kind, number] : functions) {
        CShaderFunction* function = nullptr;
        ASSERT_EQ(CShaderFunction::Create(kind, number, function), kSuccess);
        ASSERT_EQ(map->AddFunction(function), kSuccess);
        // The map keeps it alive.
        SafeRelease(function);
    }
    // Positions follow the order of adding, so number 9 is at position 2, and position 3 is past
    // the end and gives null.
    EXPECT_EQ(map->GetFunctionCount(), 3u);
    EXPECT_TRUE(map->GetFunction(0)->IsMainFunction());
    EXPECT_EQ(map->GetFunction(3), nullptr);
    // The main program has number 0 but is not found by it, so the number cannot be confused with
    // that of a subroutine.
    EXPECT_EQ(map->FindFunction(0), nullptr);
    ASSERT_NE(map->FindFunction(9), nullptr);
    EXPECT_EQ(map->FindFunction(9)->GetPosition(), 2u);
    SafeRelease(map);
}

TEST(ShaderFunctionsMap, StaysAsItWasWhenMemoryRunsOut) {
    WithEachAllocationFailing([] {
        CShaderFunctionsMap* map = nullptr;
        CShaderFunction* function = nullptr;
        uint32_t result = CShaderFunctionsMap::Create(map);
        if (Succeeded(result))
            result = CShaderFunction::Create(EFunctionKind::Subroutine, 3, function);
        if (Succeeded(result)) {
            result = map->AddFunction(function);
            // A failed AddFunction must leave both ways of access untouched: the count stays 0 and
            // the number 3 is not found.
            EXPECT_EQ(map->GetFunctionCount(), Succeeded(result) ? 1u : 0u);
            EXPECT_EQ(map->FindFunction(3), Succeeded(result) ? function : nullptr);
        }
        EXPECT_TRUE(result == kSuccess || result == kOutOfMemory);
        SafeRelease(function);
        SafeRelease(map);
    });
}

// Functions with one-letter names; m is the main program, capitals are interface bodies.
class CallGraphTest : public testing::Test {
protected:
    ~CallGraphTest() override {
        // Drops the reference that Find got from Create for each function.
        for (auto& [name, function] : functions_)
            SafeRelease(function);
    }

    // "ab" is a call of b by a.
    void Build(std::initializer_list<const char*> calls) {
        for (const char* call : calls) {
            CShaderFunction* caller = Find(call[0]);
            CShaderFunction* callee = Find(call[1]);
            ASSERT_EQ(
                CShaderFunction::AddFunctionReference(callee, caller->GetCallees()), kSuccess);
        }
        // Starts at m alone, so a function that m does not reach, such as x in the first test, is
        // not marked as reachable.
        Find('m')->ComputeCallDepths();
    }

    CShaderFunction* Find(char name) {
        // A new name gets a null pointer from the map, which tells that the function has yet to be
        // made. Later calls return the same function.
        CShaderFunction*& function = functions_[name];
        if (!function) {
            // Capital letters come before 'a' in ASCII, so the comparison picks them out as
            // interface bodies.
            const EFunctionKind kind = name == 'm'  ? EFunctionKind::Main
                                       : name < 'a' ? EFunctionKind::InterfaceBody
                                                    : EFunctionKind::Subroutine;
            EXPECT_EQ(CShaderFunction::Create(kind, name, function), kSuccess);
        }
        return function;
    }

    std::string NamesOf(bool CShaderFunction::SCallGraph::*flag) {
        std::string names;
        // The map is sorted by character, so the names come out with capitals first, as in
        // "Aabcm", whatever the order of the calls.
        for (auto& [name, function] : functions_) {
            if (function->GetCallGraph().*flag)
                names += name;
        }
        return names;
    }

private:
    std::map<char, CShaderFunction*> functions_;
};

using SCallGraph = CShaderFunction::SCallGraph;

TEST_F(CallGraphTest, MeasuresTheDeepestCalls) {
    Build({"ma", "ab", "bc", "mc", "mA", "Ac", "xa", "ma"});
    // The call of a by m is given twice but kept once, so the callees are a, c and A.
    EXPECT_EQ(Find('m')->GetCallees().GetSize(), 3u);
    // The longest path is m, a, b, c with three calls. The direct call of c and the way through A
    // are shorter and must not lower it.
    EXPECT_EQ(Find('m')->GetCallGraph().callHeight, 3u);
    EXPECT_EQ(Find('a')->GetCallGraph().callHeight, 2u);
    EXPECT_EQ(Find('A')->GetCallGraph().callHeight, 1u);
    EXPECT_EQ(Find('c')->GetCallGraph().callHeight, 0u);
    EXPECT_EQ(NamesOf(&SCallGraph::isReachable), "Aabcm");
    EXPECT_EQ(NamesOf(&SCallGraph::isRecursive), "");
}

TEST_F(CallGraphTest, CallsOfInterfaceBodiesCountApart) {
    Build({"mA", "AB", "Ba"});
    EXPECT_EQ(Find('m')->GetCallGraph().callHeight, 3u);
    // Of the three calls on the path, just the one from A to B leads from one interface body to
    // another.
    EXPECT_EQ(Find('m')->GetCallGraph().bodyCallHeight, 1u);
}

TEST_F(CallGraphTest, TellsCyclesFromWhatLeadsToThem) {
    Build({"ma", "ab", "ba", "mc", "cb", "md"});
    EXPECT_EQ(Find('a')->GetCallGraph().cycleDistance, 1u);
    EXPECT_EQ(Find('b')->GetCallGraph().cycleDistance, 2u);
    EXPECT_EQ(NamesOf(&SCallGraph::isInCycle), "ab");
    // c and m call into the cycle without being part of it, so they are recursive but not in a
    // cycle. d is neither.
    EXPECT_EQ(NamesOf(&SCallGraph::isRecursive), "abcm");
}

TEST_F(CallGraphTest, FindsCyclesThroughFunctionsAlreadySeen) {
    // d joins the cycle of a, b and c behind a detour that is longer than the cycle.
    Build({"ma", "ab", "bc", "ca", "bd", "de", "ef", "fg", "gc"});
    EXPECT_EQ(NamesOf(&SCallGraph::isInCycle), "abcdefg");
}

TEST_F(CallGraphTest, StartsAgainAfterAReset) {
    Build({"ma", "aa"});
    EXPECT_EQ(NamesOf(&SCallGraph::isInCycle), "a");
    // A reset has to drop the callees as well as the results. Otherwise the call of a by itself
    // would survive into the next Build, which uses the same functions again.
    Find('a')->ResetCallGraph();
    Find('m')->ResetCallGraph();
    Build({"ma"});
    EXPECT_EQ(NamesOf(&SCallGraph::isInCycle), "");
    EXPECT_EQ(Find('m')->GetCallGraph().callHeight, 1u);
}

} // namespace
