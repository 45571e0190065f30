/*
 * Feeds shader text to the simplifier one instruction at a time and compares what it keeps with
 * what should be left. What is known about a register starts at a condition or a `case` with a
 * constant and is lost at a write, a call or the end of the block. The tests therefore set up a
 * known value, put something after it and ask a second condition about it. The last two cover
 * blocks that do not match and allocations that fail.
 */
#include "dovr3d/il/conditional_simplifier.h"

#include <random>
#include <string>

#include <gtest/gtest.h>

#include "support/allocation_failures.h"
#include "support/il_text/parser.h"
#include "support/il_text/printer.h"

namespace {

using namespace Dovr3D;

// One simplifier sees the whole text, because what it knows carries over from one instruction to
// the next. It stops at the first failure, with the lines kept so far in front of `refused`.
std::string Simplify(std::string_view text) {
    CShaderConditionalExpressionSimplifier simplifier;
    std::string kept;
    for (const CShaderInstruction& instruction : il_text::ParseProgram(text).instructions) {
        bool drop = false;
        if (!Succeeded(simplifier.ProcessInstruction(instruction, drop)))
            return kept + "refused";
        if (!drop)
            kept += il_text::Print(instruction) + "\n";
    }
    return kept;
}

struct SCase {
    const char* what;
    const char* text;
    const char* kept;
};

// Only the expected text goes through Normalize, since what Simplify returns was printed already.
// Indentation in the tables therefore does not matter.
void ExpectSimplified(std::span<const SCase> cases) {
    for (const SCase& simplified : cases)
        EXPECT_EQ(Simplify(simplified.text), il_text::Normalize(simplified.kept))
            << simplified.what;
}

TEST(ConditionalSimplifier, DropsBranchesThatCannotRun) {
    // Where r0.x is known to be 3, `iifc_eq r0.x, 3` holds, so the `if`, the `else` with its body
    // and the `endif` go and `mov r1, 1` stays. A branch that cannot run goes with all that is
    // nested in it, here a loop with its own `if`. Knowing that r0.x is not 0 settles `if_z`, but
    // not whether it is 1. An outer `if` stays even when its body becomes empty.
    static constexpr SCase kCases[] = {
        {"the same condition again", R"(
            iifc_eq r0.x, 3
              iifc_eq r0.x, 3
                mov r1, 1
              else
                mov r1, 2
              endif
            endif)",
            R"(
            iifc_eq r0.x, 3
              mov r1, 1
            endif)"},
        {"its opposite", R"(
            iifc_eq r0.x, 3
              iifc_ne r0.x, 3
                mov r1, 1
              else
                mov r1, 2
              endif
            endif)",
            R"(
            iifc_eq r0.x, 3
              mov r1, 2
            endif)"},
        {"another constant", R"(
            uifc_eq r0.x, 3
              if_z r0.x
                loop
                  if_nz r2.x
                    break
                  endif
                endloop
              endif
            endif)",
            R"(
            uifc_eq r0.x, 3
            endif)"},
        {"a difference decides only about its own constant", R"(
            if_nz r0.x
              if_z r0.x
                mov r1, 1
              endif
              iifc_eq r0.x, 1
                mov r1, 2
              endif
            endif)",
            R"(
            if_nz r0.x
              iifc_eq r0.x, 1
                mov r1, 2
              endif
            endif)"},
        {"constant conditions", R"(
            if_nz 0
              mov r0, 1
            else
              mov r0, 2
            endif
            if_z 0
              mov r0, 3
            endif)",
            R"(
            mov r0, 2
            mov r0, 3)"},
    };
    ExpectSimplified(kCases);
}

// The inner condition repeats the outer one and may go only if r0.x surely still has its value. It
// is lost through a second destination, as in `imul`, through code that a call runs, through a
// write anywhere in a loop and through a predicated move that may or may not write. After `else`
// the inner condition is expected to stay too.
TEST(ConditionalSimplifier, KeepsWhatIsNotKnown) {
    // Each between the outer and the inner `if`.
    const char* forgetting[] = {
        "mov r0.x, 1",
        "imul r5, r0.xy, r1, r2",
        "call l1",
        "callnz_nz l1, r1.x",
        "m4x3 r7, r1, r2, r3, r4",
        "loop\nmov r0.x, 1\nendloop",
        "loop\nloop\nendloop\nmov r0.x, 1\nendloop",
        "(p0) mov r0, r1",
        "else",
    };
    // These leave r0.x alone: they write another component or only read it, and r0[3].x counts as
    // another register.
    const char* harmless[] = {
        "mov r0.y, 1",
        "mov r1.x, r0.x",
        "mov r0[3].x, 1",
        "loop\nmov r0.y, 1\nendloop",
    };
    // Answers whether the inner `if` was dropped. If it stays, its `endif` stands directly before
    // the outer one; if it goes, only one `endif` is left.
    const auto simplify = [](const std::string& between) {
        const std::string text =
            Simplify("iifc_eq r0.x, 3\n" + between + "\niifc_eq r0.x, 3\nmov r9, 1\nendif\nendif");
        return text.find("endif\nendif") == text.npos;
    };
    for (const char* between : forgetting)
        EXPECT_FALSE(simplify(between)) << between;
    for (const char* between : harmless)
        EXPECT_TRUE(simplify(between)) << between;
}

// A later instruction of the body may change the value for the next round.
TEST(ConditionalSimplifier, LoopsKnowNothingFromOutside) {
    // In the first round r0.x is 3 and becomes 4, so in the second the inner condition fails.
    // After the loop the value is just as uncertain, which is why the last `if` stays as well and
    // the whole text comes back unchanged.
    const char* text = R"(
        iifc_eq r0.x, 3
          loop
            iifc_eq r0.x, 3
              mov r0.x, 4
            endif
          endloop
          iifc_eq r0.x, 3
          endif
        endif)";
    EXPECT_EQ(Simplify(text), il_text::Normalize(text));
}

// Whether the second condition follows from the first.
TEST(ConditionalSimplifier, ComparesValuesAsTheShaderDoes) {
    // A float comparison fixes the bits only for ordinary values: 1.0 is 0x3F800000 and nothing
    // else equals it. Zero has two patterns, 0 and 0x80000000, a denormal such as 1e-40 may be
    // compared as zero, and a NaN differs even from itself. A sign or absolute value on the
    // operand, a second register or a predicate also leaves the question open.
    const struct {
        const char* known;
        const char* asked;
        bool isDecided;
    } cases[] = {
        {"ifc_eq r0.x, 1.0", "ifc_eq r0.x, 1.0", true},
        {"ifc_eq r0.x, 1.0", "iifc_eq r0.x, 0x3F800000", true},
        {"ifc_eq r0.x, 0.0", "if_z r0.x", false}, // -0.0 is zero too
        {"if_z r0.x", "ifc_eq r0.x, -0.0", false},
        {"ifc_eq r0.x, 1e-40", "iifc_eq r0.x, 0", false},
        {"ifc_ne r0.x, 0x7FC00000", "ifc_ne r0.x, 0x7FC00000", false},
        {"iifc_eq r0.x, 3", "iifc_eq -r0.x, 3", false},
        {"ifc_eq |r0.x|, 1.0", "ifc_eq r0.x, 1.0", false},
        {"iifc_eq r0.x, 3", "iifc_eq r0.y, 3", false},
        {"iifc_eq r0.x, 3", "iifc_eq r1.x, 3", false},
        {"iifc_eq r0.x, 3", "iifc_eq r0[1].x, 3", false},
        {"iifc_eq r0.x, 3", "iifc_gt r0.x, 3", false},
        {"iifc_eq r0.x, r1.x", "iifc_eq r0.x, 0", false},
        {"iifc_eq r0.x, 3", "(p0) iifc_eq r0.x, 3", false},
    };
    for (const auto& [known, asked, isDecided] : cases) {
        const std::string text = std::string(known) + "\n" + asked + "\nendif\nendif\n";
        // Both bodies are empty, so the text can only change by losing the second condition and
        // its `endif`.
        EXPECT_EQ(Simplify(text) != il_text::Normalize(text), isDecided) << text;
    }
}

TEST(ConditionalSimplifier, FollowsSwitches) {
    // With the selector known to be 2, `case 1` goes with its body, while `default` stays although
    // nothing leads there. Inside `case 1` the selector is 1, and what follows its `break` is
    // dropped up to the next label. Without that `break`, `case 2` can be entered with 1 or 2, so
    // nothing is known there. A `break` under a condition or predicate, or one that leaves an
    // inner loop, does not end the case.
    static constexpr SCase kCases[] = {
        {"a known selector", R"(
            iifc_eq r1.z, 2
              switch r1.z
              case 1
                mov r0, 1
                break
              case 2
                mov r0, 2
                break
              default
                mov r0, 3
              endswitch
            endif)",
            R"(
            iifc_eq r1.z, 2
              switch r1.z
              case 2
                mov r0, 2
                break
              default
                mov r0, 3
              endswitch
            endif)"},
        {"a case knows the selector", R"(
            switch r1.z
            case 1
              iifc_eq r1.z, 1
                mov r0, 1
              endif
              break
              mov r0, 5
            case 2
              if_z r1.z
                mov r0, 2
              endif
            endswitch
            iifc_eq r1.z, 1
            endif)",
            R"(
            switch r1.z
            case 1
              mov r0, 1
              break
            case 2
            endswitch
            iifc_eq r1.z, 1
            endif)"},
        {"a case that another one runs into knows nothing", R"(
            switch r1.z
            case 1
              mov r0, 1
            case 2
              iifc_eq r1.z, 2
              endif
            default
              iifc_eq r1.z, 2
              endif
            endswitch)",
            R"(
            switch r1.z
            case 1
              mov r0, 1
            case 2
              iifc_eq r1.z, 2
              endif
            default
              iifc_eq r1.z, 2
              endif
            endswitch)"},
        {"a case that is no constant may be the right one", R"(
            switch r1.z
            case r2.x
              mov r0, 1
            endswitch)",
            R"(
            switch r1.z
            case r2.x
              mov r0, 1
            endswitch)"},
        {"a break that may not run ends no case", R"(
            switch r1.z
            case 1
              if_nz r2.x
                break
              endif
              (p0) break
              mov r0, 1
              loop
                break
                mov r0, 2
              endloop
            endswitch)",
            R"(
            switch r1.z
            case 1
              if_nz r2.x
                break
              endif
              (p0) break
              mov r0, 1
              loop
                break
                mov r0, 2
              endloop
            endswitch)"},
    };
    ExpectSimplified(kCases);
}

TEST(ConditionalSimplifier, RefusesEndsWithoutABeginning) {
    // An instruction that ends or divides a block must suit the innermost open one. In the last
    // text the `switch` is open, but the `if` inside it has to be closed first.
    for (const char* text : {"endif", "else", "loop\nendif", "if_nz r0.x\nendloop",
             "if_nz r0.x\ncase 1", "switch r0.x\ncase 1\nif_nz r1.x\nendswitch"}) {
        const std::string simplified = Simplify(text);
        EXPECT_TRUE(simplified.ends_with("refused")) << text;
    }
}

TEST(ConditionalSimplifier, ReportsThatMemoryRanOut) {
    // Parsed outside the function that is repeated, so that only the simplifier's own allocations
    // are made to fail.
    const il_text::SProgram program = il_text::ParseProgram("iifc_eq r0.x, 3\nloop\nendloop");
    const uint32_t count = WithEachAllocationFailing([&program] {
        CShaderConditionalExpressionSimplifier simplifier;
        uint32_t result = kSuccess;
        for (const CShaderInstruction& instruction : program.instructions) {
            bool drop;
            // After a failure the simplifier gets no further instructions, and the first error is
            // what the run reports.
            if (Succeeded(result))
                result = simplifier.ProcessInstruction(instruction, drop);
        }
        EXPECT_TRUE(result == kSuccess || result == kOutOfMemory);
    });
    // The number is exact, so a change in how often the simplifier allocates for these three
    // instructions shows here.
    EXPECT_EQ(count, 2u);
}

} // namespace
