// How a hull shader shares out what it is given, and what splitting makes of its phases.
#include "dovr3d/shaders/hull_shader.h"

#include <gmock/gmock.h>

#include "support/il_text/printer.h"
#include "support/il_text/shader.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Both patch sizes have to be known before Split, which decides by them whether a control point
// phase and handles are needed. A failed split is reported but the shader is still returned, so
// the checks of the caller run as well.
il_text::CShaderPtr<CHullShader> Split(const std::string& text, uint32_t points = 3) {
    auto shader = il_text::MakeShader<CHullShader>(text);
    shader->SetInputPatchSize(points);
    shader->SetOutputPatchSize(points);
    EXPECT_EQ(shader->Split(), kSuccess);
    return shader;
}

std::vector<std::string> List(const CShader& phase) {
    // The index is built before the instructions are counted and fetched by number.
    phase.GetData().instructions->BuildIndex();
    std::vector<std::string> lines;
    CShaderInstruction instruction;
    for (uint32_t i = 0; i < phase.GetInstructionCount(); ++i) {
        phase.GetInstruction(i, instruction);
        lines.push_back(il_text::Print(instruction));
    }
    return lines;
}

// Brings an expected line into the printer's spelling, which writes out swizzles, so that the
// expectations can use the short form.
std::string AsPrinted(std::string_view line) {
    return il_text::Print(il_text::ParseInstruction(line));
}

// So many instructions, of which the last returns.
std::string Phase(std::string_view kind, uint32_t length, uint32_t output = 0) {
    std::string text = "phase " + std::string(kind) + "\ndcl o" + std::to_string(output) + '\n';
    // The decrement comes before the test, so a length of 4 gives three moves and the ret. The
    // length must be at least 1, because 0 would wrap to the largest uint32_t.
    while (--length)
        text += "mov o" + std::to_string(output) + ", 1\n";
    return text + "ret\n";
}

// The ret inside the if does not end the subroutine; the one after endif does. What follows it,
// mov r0, 2, is main code again and moves in front of the label. The join phase calls nothing and
// gets no copy of l1, and the mov ahead of the first phase reaches neither list.
TEST(HullShader, SubroutinesGoToThePhasesThatCall) {
    const auto shader = Split(R"(
        mov r0, 1
        phase fork
        call l1
        retc_z r0.x
        label l1
        if_z r0.x
        ret
        endif
        ret
        mov r0, 2
        end
        phase join
        mov r0, 3)");
    EXPECT_THAT(List(*shader->GetInfo().forkPhases.GetElement(0)),
        ElementsAre("call l1", AsPrinted("retc_z r0.x"), AsPrinted("mov r0, 2"), "label l1",
            AsPrinted("if_z r0.x"), "ret", "endif", "ret", "end"));
    EXPECT_THAT(List(*shader->GetInfo().joinPhases.GetElement(0)),
        ElementsAre(AsPrinted("mov r0, 3"), "end"));
    // A shader can be split just once.
    EXPECT_EQ(shader->Split(), kInvalidRequest);
}

// A control point phase may have 64 instructions and no sync. Length does not hold back a fork
// phase, as 100 instructions in 4 instances pass. A conditional return is a problem only with
// several instances, where it would also leave out the instances after it, and so is a subroutine
// that reads the instance number.
TEST(HullShader, OneThreadDoesAllUnlessThatIsLongOrImpossible) {
    const std::pair<std::string, bool> kCases[] = {{"", true}, {Phase("control", 64), true},
        {Phase("control", 65), false}, {"phase control \n sync", false},
        {Phase("fork 4", 100), true}, {"phase join 2 \n retc_z join0.x", false},
        {"phase join \n retc_z join0.x", true},
        {"phase fork 2 \n call l0 \n label l0 \n mov r0, fork0 \n ret", false}};
    for (const auto& [text, isSingle] : kCases)
        EXPECT_EQ(Split(text)->IsSingleInstance(), isSingle) << text;
}

// Exactly 128 vectors still do without handles, as 32 registers * 4 points or 4 * 32. Register v4
// with 22 points is only 5 * 22 = 110 and needs them all the same, so the plain product is not the
// measure. Inputs declared in a fork phase count too.
TEST(HullShader, HandlesAreNeededBeyond128Vectors) {
    EXPECT_FALSE(Split("dcl v31", 4)->NeedsControlPointHandles());
    EXPECT_FALSE(Split("dcl v3", 32)->NeedsControlPointHandles());
    EXPECT_TRUE(Split("dcl v4", 22)->NeedsControlPointHandles());
    EXPECT_TRUE(Split("phase fork \n dcl v4", 22)->NeedsControlPointHandles());
}

TEST(HullShader, AControlPointPhaseIsProvidedWhereThereArePoints) {
    EXPECT_TRUE(Split("")->GetInfo().controlPointPhase);
    EXPECT_FALSE(Split("dcl v0", 0)->GetInfo().controlPointPhase);
    EXPECT_FALSE(Split("phase control")->GetInfo().controlPointPhase);
    const auto shader = Split("dcl v1.x, psize \n dcl v1.y, clip0 \n phase control");
    const CShaderOutputDecl& outputs = shader->GetInfo().controlPointPhase->GetData().outputs;
    // Register 1 alone is declared, so the count of 2 reaches up to the highest register. The
    // usages are kept by component, and z and w, which have none, stay Unknown.
    EXPECT_EQ(outputs.GetCount(), 2u);
    EXPECT_THAT(outputs.GetRecord(1).usages,
        ElementsAre(EShaderUsage::PointSize, EShaderUsage::ClipDistance, EShaderUsage::Unknown,
            EShaderUsage::Unknown));
}

// The control phase of 65 instructions keeps the shader from running as a single instance, which
// leaves the unrolling to the phase itself. Each copy of the body has fork0 replaced by its
// number, 0 and then 1 with the sign applied, and the copies share one ret. What is left is one
// instance.
TEST(HullShader, UnrolledInstancesKnowTheirNumbers) {
    const auto shader =
        Split(Phase("control", 65) + "phase fork 2 unroll \n iadd r0, fork0, -fork0 \n ret");
    const CPatchConstantShader& phase = *shader->GetInfo().forkPhases.GetElement(0);
    EXPECT_THAT(
        List(phase), ElementsAre(AsPrinted("iadd r0, (0, 0, 0, 0), (0, 0, 0, 0)"),
                         AsPrinted("iadd r0, (1, 1, 1, 1), (-1, -1, -1, -1)"), "ret", "end"));
    EXPECT_EQ(phase.GetInfo().instanceCount, 1u);
}

// Merging drops the ret of each phase but the last, so 10 and 12 instructions become 21. Twenty
// phases have to shrink to sixteen, which takes four pairs of 20 + 20 - 1 = 39. In a single
// instance all twenty become one of 20 * 19 + 1. Phases with different instance counts stay apart,
// and so does one with a conditional return.
TEST(HullShader, PhasesAreMergedWhereThatIsFreeOrNecessary) {
    const std::string several = Phase("control", 65);
    std::string twenty;
    for (uint32_t i = 0; i < 20; ++i)
        twenty += Phase("fork", 20, i);
    std::vector<uint32_t> sixteen(16, 20);
    std::fill_n(sixteen.begin(), 4, 39);
    const std::pair<std::string, std::vector<uint32_t>> kCases[] = {
        {several + Phase("fork", 10, 0) + Phase("fork", 12, 1) + Phase("fork", 40, 2), {21, 40}},
        {several + twenty, sixteen}, {twenty, {20 * 19 + 1}},
        // Those that share an output go first.
        {several + Phase("fork", 20, 2) + Phase("fork", 17, 1) + Phase("fork", 22, 2) +
                Phase("fork", 43, 3),
            {41, 17, 43}},
        {several + Phase("fork", 20, 2) + Phase("fork", 20, 2), {20, 20}},
        {several + Phase("fork", 2) + Phase("fork 2", 2), {2, 2}},
        {Phase("fork", 2) + "phase fork \n retc_z r0.x \n ret", {2, 2}}};
    for (const auto& [text, expected] : kCases) {
        const auto shader = Split(text);
        // The program length includes the closing end, which the expected numbers leave out.
        std::vector<uint32_t> lengths;
        for (const CPatchConstantShader* phase : shader->GetInfo().forkPhases)
            lengths.push_back(phase->GetProgram().length - 1);
        EXPECT_THAT(lengths, ElementsAreArray(expected));
    }
}

// Samplers declared before the first phase are visible in the shared data of the fork phase, even
// after the source shader is gone. FinalizeFromPhases follows Split, and from then on Clone
// returns null.
TEST(HullShader, ACloneKeepsThePhasesAlive) {
    auto shader = il_text::MakeShader<CHullShader>("dcl s3 \n" + Phase("fork", 2));
    const il_text::CShaderPtr<CHullShader> clone(shader->Clone());
    shader.reset();
    EXPECT_TRUE(clone->GetInfo().forkPhases.GetElement(0)->GetSharedData().samplers.IsDeclared(3));
    ASSERT_EQ(clone->Split(), kSuccess);
    ASSERT_EQ(clone->FinalizeFromPhases(), kSuccess);
    EXPECT_FALSE(clone->Clone());
}

} // namespace
} // namespace Dovr3D
