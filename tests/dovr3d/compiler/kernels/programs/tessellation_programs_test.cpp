// What a hull kernel writes into a patch's entry, and what a domain kernel makes of that.
#include <gmock/gmock.h>

#include "services/adapter_flag.h"
#include "support/allocation_failures.h"
#include "support/shader_run/patch_kernels.h"

namespace shader_run {
namespace {

using namespace Dovr3D;
using testing::ElementsAre;

// Expected in slots of an entry that no phase writes, such as the rows that pad a point.
constexpr SVector kNothing = Ints(kUnwritten);

// Each copy has every # replaced by its number and ends in a newline. A # may be part of a longer
// number: `#000` becomes 2000 in copy 2 and zero in copy 0.
std::string Repeat(uint32_t count, std::string_view text) {
    std::string all;
    for (uint32_t i = 0; i < count; ++i) {
        for (const char letter : text)
            all += letter == '#' ? std::to_string(i) : std::string(1, letter);
        all += '\n';
    }
    return all;
}

// Register r of point p.
SVector Input(uint32_t point, uint32_t reg) {
    // Input(7, 2) is (702, 7, 2, 1), so a wrong value in a failed test tells which point and
    // register it came from.
    return Ints(100 * point + reg, point, reg, 1);
}

std::vector<CRegisters> MakePoints(uint32_t count) {
    std::vector<CRegisters> points(count);
    // One flat counter covers all points and registers: the remainder picks the point, the
    // quotient the register. Registers that a shader doesn't declare are filled too.
    for (uint32_t i = 0; i < count * kPatchRegisterCount; ++i)
        points[i % count][i / count] = Input(i % count, i / count);
    return points;
}

// Adds the bits as unsigned integers, component by component and wrapping, to match `iadd` in the
// kernels.
SVector operator+(SVector sum, const SVector& other) {
    for (uint32_t c = 0; c < 4; ++c)
        sum.bits[c] += other.bits[c];
    return sum;
}

struct SMode {
    uint32_t generation;
    // Else a single thread does all.
    bool hasInstances;
    bool pullsInputs;
    bool isOptimised;
};

// All eight combinations of the three flags. The generation follows the parity of the set bits,
// which gives each generation four modes and, among these, every combination of any two flags. For
// example, i = 3 has two bits set, so it is generation 7 with instances and pulled inputs, as
// written.
std::vector<SMode> ListModes() {
    std::vector<SMode> modes;
    for (uint32_t i = 0; i < 8; ++i) {
        const uint32_t generation = std::popcount(i) % 2 ? kGeneration7_5 : kGeneration7;
        modes.push_back({generation, (i & 1) != 0, (i & 2) != 0, (i & 4) != 0});
    }
    return modes;
}

// Runs a shader text in each mode. A test has to start its text with `Begin`, which steers the
// compiler into the mode, and to execute it through `Run`, which checks that this worked.
class HullKernels : public testing::TestWithParam<SMode> {
protected:
    static constexpr uint32_t kInputPoints = 9;

    SSetup Options() const {
        return {.generation = GetParam().generation,
            .flags = {EAdapterFlag::CallBeforeLastInstruction, EAdapterFlag::EvenPushConstants},
            .options = GetParam().isOptimised ? SShaderCompileOptions{} : kAsWritten};
    }

    // Up to the first line of the control-point phase, which has r9 for itself.
    std::string Begin() const {
        // v15 stretches each of the nine points to sixteen registers, too many to be pushed. The
        // 65 moves make the phase too long to be repeated for all points in one thread. They touch
        // r9 alone, so the results are the same in all modes.
        return std::string(GetParam().pullsInputs ? "dcl v15\n" : "") +
               "phase control \n dcl r9\n" + Repeat(GetParam().hasInstances ? 65 : 0, "mov r9, #");
    }

    CUrbEntry Run(CHullKernel& hull) const {
        const SHullDispatch& dispatch = hull.GetProgram().GetDispatch();
        // Without these checks a change of the compiler's limits could make two modes test the
        // same path unnoticed.
        EXPECT_EQ(dispatch.instanceCount > 1, GetParam().hasInstances);
        EXPECT_EQ(dispatch.pullsInputs, GetParam().pullsInputs);
        return hull.Run(MakePoints(kInputPoints));
    }
};
// gtest demands unique names. The generation can be left out because the three flags determine it;
// the mode of i = 3 is called InstancesPulledAsWritten.
INSTANTIATE_TEST_SUITE_P(, HullKernels, testing::ValuesIn(ListModes()), [](const auto& info) {
    const SMode& mode = info.param;
    return std::string(mode.hasInstances ? "Instances" : "Single") +
           (mode.pullsInputs ? "Pulled" : "Pushed") + (mode.isOptimised ? "" : "AsWritten");
});

// The second fork reads ocp2, the join reads pc0 to pc2 and ocp0, and the domain kernel reads
// constants and points back from the entry. Per point only o0 and o2 are declared, which leaves a
// gap at register 1.
TEST_P(HullKernels, TheDomainKernelReadsWhatAllPhasesWrote) {
    CHullKernel hull(Begin() + R"(
        dcl v0
        dcl v2
        dcl c1
        dcl r0
        dcl prim0
        dcl o0
        dcl o2
        mov r0, cpid0
        iadd o0, v0{r0.x}, c1
        iadd o2, v2{r0.x + 4}, prim0
        ret

        phase fork 3
        dcl v1
        dcl r0
        dcl o0-o2.x, triedge0
        mov r0, fork0
        mov o0[r0.x].x, v1{r0.x + 1}.x
        ret

        phase fork 2
        dcl ocp2
        dcl r0
        dcl o1-o2.yz
        mov r0, fork0
        mov o1[r0.x].yz, ocp2{r0.x + 3}.xxy
        ret

        phase join
        dcl pc0-pc2
        dcl ocp0
        dcl r0
        dcl c1
        dcl prim0
        dcl o3.w, triinside
        dcl o4
        iadd r0, pc0.x, pc2.x
        iadd o3.w, r0, pc1.z
        iadd r0, prim0, -75
        iadd r0, pc0[r0.x].y, c1
        iadd o4, r0, ocp0{4}
        ret)",
        kInputPoints, 5, Options());
    const SVector constant = hull.constants[1] = Ints(1000, 2000, 3000, 4000);
    const CUrbEntry patch = Run(hull);
    EXPECT_EQ(hull.GetProgram().GetDispatch().instanceCount, GetParam().hasInstances ? 5u : 1u);
    // With several instances, the forks must wait for all control points and the join for all
    // forks. A single thread gets there in order without a barrier.
    EXPECT_EQ(hull.barriers, GetParam().hasInstances ? 2u : 0u);

    // pc0.x and pc2.x are 101 and 301, from input points 1 and 3. pc1.z is ocp2{3}.y, which is the
    // 7 of input point 7 plus the primitive id.
    const uint32_t inside = 101 + 301 + 7 + kPrimitiveId;
    // Two rows of factors, five constants rounded up to six, then five points of three registers
    // rounded up to four.
    ASSERT_EQ(patch.size(), 2u + 6 + 5 * 4);
    EXPECT_EQ(patch[0], kNothing);
    // Edge 0 lies in w, edges 1 and 2 in z and y, and the inside factor in x.
    EXPECT_EQ(patch[1], Ints(inside, 301, 201, 101));
    EXPECT_EQ(patch[2 + 1], Ints(201, 702 + kPrimitiveId, 7 + kPrimitiveId, kUnwritten));

    CDomainKernel domain(R"(
        dcl v0-v2
        dcl pc0-pc4
        dcl r0
        dcl prim0
        dcl o0, position
        dcl o1
        dcl o2
        dcl o4
        dcl o5
        mov r0, sv0
        mov o0, v0{r0.x}
        mov o1, v0[r0.y]{3}
        mov o2, pc0[r0.z]
        iadd o4, pc3.w, prim0
        mov o5, v2{4})",
        5, Options());
    // sv0 supplies the indices. The first vertex reads ocp0{4}, ocp2{3} and pc4; the second reads
    // ocp0{1}, the gap at register 1 and pc1.
    const std::vector<SVertex> vertices = domain.Run(patch, {Ints(4, 2, 4, 0), Ints(1, 1, 1, 0)});
    const SVector primitive = Ints(kPrimitiveId);
    EXPECT_EQ(vertices[0].position, Input(4, 0) + constant);
    // 802 plus the primitive id is pc2.y, which the join reached through the index prim0 - 75.
    EXPECT_EQ(
        vertices[0].outputs, (CRegisters{{0, Input(4, 0) + constant}, {1, Input(7, 2) + primitive},
                                 {2, Ints(802) + primitive + constant + Input(4, 0) + constant},
                                 {4, Ints(inside) + primitive}, {5, Input(8, 2) + primitive}}));
    EXPECT_EQ(vertices[1].position, Input(1, 0) + constant);
    EXPECT_EQ(vertices[1].outputs.at(1), Floats(0, 0, 0, 1)) << "a register between two declared";
    EXPECT_EQ(vertices[1].outputs.at(2), patch[2 + 1]);
}

TEST_P(HullKernels, PatchesOfEverySizeGetAllTheirRegisters) {
    for (const auto& [points, registers] : {std::pair{3u, 1u}, {4u, 15u}, {31u, 3u}, {32u, 32u}}) {
        CHullKernel hull(Begin() + "dcl v1 \n dcl r0 \n iadd r0, v1{8}, cpid0\n" +
                             Repeat(registers, "dcl o# \n iadd o#, r0, #000"),
            kInputPoints, points, Options());
        const CUrbEntry patch = Run(hull);
        // Points have an even stride and start at row 4, even though no constant is declared. With
        // 31 points of 3 registers, register 2 of point 5 is at 4 + 5 * 4 + 2 = 26 and holds
        // Input(8, 1) plus 2005.
        const uint32_t stride = registers + registers % 2;
        ASSERT_EQ(patch.size(), 4 + points * stride);
        for (uint32_t i = 0; i < points * registers; ++i) {
            const uint32_t point = i / registers, reg = i % registers;
            ASSERT_EQ(patch[4 + point * stride + reg], Input(8, 1) + Ints(point + 1000 * reg))
                << points << " points: register " << reg << " of " << point;
        }
    }
}

// Both the register and the point are picked at run time. Control point 1 has r0.y = 1 and writes
// v2{3} to o1. The xor then makes r0.y zero, so v3[-1]{1}, that is v2{1}, goes to o0.
TEST_P(HullKernels, IndicesPickInputsAndOutputPoints) {
    CHullKernel hull(Begin() + R"(
        dcl v0-v3
        dcl r0
        dcl o0-o1
        mov r0, cpid0
        and r0.y, r0, 1
        mov o0[r0.y], v1[r0.y]{r0.x + 2}
        xor r0.y, r0, 1
        mov o0[r0.y], v3[r0.y + -1]{1}

        phase fork 2
        dcl v0-v2
        dcl ocp0-ocp1
        dcl r0
        dcl o0-o3
        mov r0, fork0
        mov o0[r0.x], v1[r0.x]{r0.x + 7}
        mov o2[r0.x], ocp0[r0.x]{r0.x + 2})",
        kInputPoints, 4, Options());
    const CUrbEntry patch = Run(hull);
    // Four constants come first, then two registers for each of the four points. The last two
    // constants are copies of ocp0{2} and ocp1{3}.
    EXPECT_THAT(std::span(patch).subspan(2),
        ElementsAre(Input(7, 1), Input(8, 2), Input(4, 1), Input(5, 2), Input(2, 1), Input(1, 3),
            Input(1, 2), Input(3, 2), Input(4, 1), Input(1, 3), Input(1, 2), Input(5, 2)));
}

// l1 stands in the control-point phase but is called from all three. It adds up v0 of the points
// from r0.x down to 1 and tests the count only after lowering it, so zero must return before the
// loop or the count would wrap.
TEST_P(HullKernels, PhasesBranchLoopAndCall) {
    CHullKernel hull(Begin() + R"(
        dcl v0
        dcl r0-r1
        dcl o0
        mov r0, cpid0
        call l1
        mov o0, r1
        ret

        label l1
        mov r1, 0
        if_z r0.x
          ret
        endif
        loop
          iadd r1, r1, v0{r0.x}
          iadd r0, r0, -1
          if_z r0.x
            break
          endif
        endloop
        ret

        phase fork 3
        dcl v0
        dcl r0-r1
        dcl o0-o2
        iadd r0, fork0, 2
        call l1
        mov r0, fork0
        mov o0[r0.x], r1
        ret

        phase join
        dcl v0
        dcl r0-r1
        dcl pc0
        dcl o3
        mov r0, pc0.y
        call l1
        mov o3, r1)",
        kInputPoints, 3, Options());
    // What l1 returns in r1 for a count of `last`; sum(0) is zero.
    const auto sum = [](uint32_t last) {
        SVector all;
        for (uint32_t point = 1; point <= last; ++point)
            all = all + Input(point, 0);
        return all;
    };
    const CUrbEntry patch = Run(hull);
    // The join takes its count from pc0.y, the y of sum(2), which is 1 + 2 = 3. Each point has one
    // register, so every second row of the points is padding.
    EXPECT_THAT(std::span(patch).subspan(2), ElementsAre(sum(2), sum(3), sum(4), sum(3), sum(0),
                                                 kNothing, sum(1), kNothing, sum(2), kNothing));
}

// More values than there are registers, while the payload must last for the next phase.
TEST_P(HullKernels, ValuesGoToMemory) {
    // The first group of instructions makes the values and the second uses them all, so they have
    // to be kept until then. The xor reads a constant buffer, which keeps the values from being
    // worked out at compile time.
    const auto sum = [](uint32_t values) {
        return "dcl v0 \n dcl r0-r399 \n dcl o0 \n dcl cb0 \n mov r399, v0{1}\n" +
               Repeat(values, "xor r399, r399, cb0[1] \n iadd r#, r399, # \n iadd r399, r399, r#") +
               Repeat(values, "shl r399, r399, 1 \n xor r399, r399, r#") + "iadd o0, r399, v0{8}\n";
    };
    const auto expect = [](uint32_t values) {
        SVector result = Input(1, 0);
        // Does the shader's steps for one component. Starting from 100, 100 ^ 0x55 is 49, so 49 is
        // kept and the running value becomes 98.
        for (uint32_t& bits : result.bits) {
            std::vector<uint32_t> kept;
            for (uint32_t i = 0; i < values; ++i) {
                kept.push_back((bits ^= 0x55) + i);
                bits += kept.back();
            }
            for (const uint32_t value : kept)
                bits = bits << 1 ^ value;
        }
        return result + Input(8, 0);
    };
    // Without instances the phase is repeated for each point in the one thread, so it has to stay
    // short for the mode to hold. The fork runs once and can have 260 values in each mode.
    const uint32_t ofPoints = GetParam().hasInstances ? 130 : 3;
    CHullKernel hull(Begin() + sum(ofPoints) + "phase fork\n" + sum(260) +
                         "phase join \n dcl v0 \n dcl o1 \n iadd o1, v0{1}, v0{5}",
        kInputPoints, 3, Options());
    hull.constantBuffers[0] = {Ints(0), Ints(0x55)};
    const CUrbEntry patch = Run(hull);
    EXPECT_NE(hull.GetProgram().GetScratchSpaceSize(), 0u);
    EXPECT_EQ(patch[2], expect(260));
    EXPECT_EQ(patch[3], Input(1, 0) + Input(5, 0));
    // Row 8 is the only register of point 2, behind two factor rows, two constants and two points
    // of two rows.
    EXPECT_EQ(patch[4 + 2 * 2], expect(ofPoints));
}

// Each instance writes one edge, then instance 0 returns. The predicate lets instance 1 write
// o4.x, 2 write o4.y and 3 write o5.z. Components that an instance skipped must not be sent, or
// they would overwrite those of another.
TEST(HullKernel, AnInstanceHandsOnOnlyWhatItWrote) {
    CHullKernel hull(R"(
        dcl v0
        phase fork 4
        dcl r0
        dcl o0-o3.x, quadedge0
        dcl o4.xy
        dcl o5.z, quadinside1
        mov r0, fork0
        iadd o0[r0.x].x, r0, 10
        retc_z r0.x
        isetp_eq p0, r0, (1, 2, 3, 0)
        (p0) iadd o4.xy, r0, 20
        (p0.z) iadd o5.z, r0, 30
        ret)",
        1, 1);
    const CUrbEntry patch = hull.Run(MakePoints(1));
    EXPECT_EQ(hull.GetProgram().GetDispatch().instanceCount, 4u) << "it cannot be unrolled";
    EXPECT_EQ(patch[0], Ints(kUnwritten, kUnwritten, 33, kUnwritten));
    // Edge 1 is in y and edge 2 in z, the other way round than for the triangle above.
    EXPECT_EQ(patch[1], Ints(13, 11, 12, 10));
    EXPECT_EQ(patch[2 + 4], Ints(21, 22, kUnwritten, kUnwritten));
}

// The two forks have 19 instances in all. A thread can run several of them in turn because none
// returns early; a fork of 17 that does so is refused in `WhatCannotRunIsRefused`.
TEST(HullKernel, InstancesThatOutnumberTheThreadsShareThem) {
    const std::string text = "phase control \n dcl r9\n" + Repeat(65, "mov r9, #") + R"(
        phase fork 17
        dcl r0
        dcl o0-o16
        mov r0, fork0
        iadd o0[r0.x], r0, 100

        phase fork 2
        dcl r0
        dcl o17-o18
        mov r0, fork0
        iadd o17[r0.x], r0, 117)";
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        CHullKernel hull(text, 1, 1, {.generation = generation});
        const CUrbEntry patch = hull.Run(MakePoints(1));
        // 117 is 100 + 17, so the second fork carries on the count of the first and one formula
        // covers both.
        for (uint32_t i = 0; i < 19; ++i)
            EXPECT_EQ(patch.at(2 + i), Ints(100 + i));
    }
}

// Neighbouring registers can share a message when their masks agree, so o0, with only x declared,
// stays apart from the y and w of o1. The moves write all components, and the declared masks
// decide which of them arrive.
TEST(HullKernel, NeighbouringConstantsLeaveTogether) {
    CHullKernel hull("dcl v0 \n phase fork\n" + Repeat(32, "mov o#, #") +
                         "dcl o0.x \n dcl o1-o30.yw \n dcl o31.yw \n ret",
        1, 0);
    uint32_t writes = 0;
    // False leaves the message to the usual handling, so the entry still gets written.
    hull.onMessage = [&](const eu::SMessage& message) {
        writes += !message.endsThread;
        return false;
    };
    const CUrbEntry patch = hull.Run(MakePoints(1));
    EXPECT_EQ(writes, 2 * 4u) << "two single ones, 28 and 2, in both runs";
    EXPECT_EQ(patch[2], Ints(0, kUnwritten, kUnwritten, kUnwritten));
    for (uint32_t reg = 1; reg < 32; ++reg)
        EXPECT_EQ(patch[2 + reg], Ints(kUnwritten, reg, kUnwritten, reg));
}

// After `sync` each point reads o0 of point 2 - cpid0, which need not have been written before.
// Point 0 thus gets Input(2, 0) in o1, point 1 its own value and point 2 Input(0, 0).
TEST(HullKernel, BehindABarrierPointsReadEachOther) {
    CHullKernel hull(R"(
        phase control
        dcl v0
        dcl r0
        dcl o0
        dcl o1
        mov r0, cpid0
        mov o0, v0{r0.x}
        sync
        iadd r0, -r0, 2
        mov o1, o0{r0.x}
        phase fork 4
        dcl r0
        dcl ocp1
        dcl o0-o3
        mov r0, fork0
        mov o0[r0.x], ocp1{0})",
        3, 3);
    const CUrbEntry patch = hull.Run(MakePoints(3));
    // The last of four copies of ocp1{0}; the points follow from row 6.
    EXPECT_EQ(patch[2 + 3], Input(2, 0));
    EXPECT_THAT(std::span(patch).subspan(6),
        ElementsAre(Input(0, 0), Input(2, 0), Input(1, 0), Input(1, 0), Input(2, 0), Input(0, 0)));
}

// Input points are copied with all their registers. With fewer outputs than inputs, as in the case
// of 4 and 2, the first ones are taken.
TEST(HullKernel, WithoutAControlPointPhaseThePointsPassThrough) {
    const struct {
        uint32_t inputs, outputs, registers;
        std::string_view more = "";
        // Goes into the layout of the input points; the cases with a clip or cull distance have a
        // second row.
        uint32_t headerRows = 1;
    } kCases[] = {{3, 3, 3}, {4, 2, 1}, {32, 32, 4}, {5, 5, 25}, {25, 25, 6},
        {3, 3, 2, "dcl v0.x, clip0", 2}, {9, 9, 20, "dcl v0.x, cull0", 2},
        {3, 3, 2, "phase fork 2 \n dcl o0 \n retc_z fork0.x \n ret"}};
    for (const auto& [inputs, outputs, registers, more, headerRows] : kCases) {
        SCOPED_TRACE(testing::Message() << inputs << " points of " << registers << ' ' << more);
        CHullKernel hull(Repeat(registers, "dcl v#") + std::string(more), inputs, outputs);
        hull.headerRows = headerRows;
        const CUrbEntry patch = hull.Run(MakePoints(inputs));
        for (uint32_t i = 0; i < outputs * registers; ++i) {
            const uint32_t point = i / registers, reg = i % registers;
            // Row 4 suits all cases, since none has more than two patch constants.
            ASSERT_EQ(patch.at(4 + point * (registers + registers % 2) + reg), Input(point, reg));
        }
    }
}

TEST(HullKernel, TheDefaultShaderHasConstantFactors) {
    constexpr float kFactors[] = {1, 2, 3, 4, 5, 6};
    // The unwritten pattern as a float, so that `Floats` can mix it with factors.
    constexpr float kNo = std::bit_cast<float>(kUnwritten);
    // A quad uses all six factors. A triangle uses four, with the inside one in x, and an isoline
    // two, in z and w.
    const struct {
        ETessellationDomain domain;
        uint32_t points;
        SVector low, high;
    } kCases[] = {{ETessellationDomain::Quad, 4, Floats(kNo, kNo, 6, 5), Floats(4, 3, 2, 1)},
        {ETessellationDomain::Triangle, 3, kNothing, Floats(4, 3, 2, 1)},
        {ETessellationDomain::Isoline, 31, kNothing, Floats(kNo, kNo, 1, 2)}};
    for (const auto& [domain, points, low, high] : kCases) {
        CHullKernel hull("dcl v0-v5", points, points, {.prepare = [&](CShader& shader) {
            static_cast<CHullShader&>(shader).BuildDefaultHullShader(domain, kFactors);
        }});
        const CUrbEntry patch = hull.Run(MakePoints(points));
        EXPECT_EQ(patch[0], low);
        EXPECT_EQ(patch[1], high);
        // The second factor can also be read as a patch constant, in pc1.x.
        EXPECT_EQ(patch[2 + 1][0], 2);
        // Six registers need no padding, so the last row is v5 of the last point.
        EXPECT_EQ(patch.back(), Input(points - 1, 5));
    }
}

// Inputs must number 1 to 32 and outputs at most 32. A phase may use only the ids and registers of
// its kind. The last two cases index one point past the end, once with few registers per point and
// once with v31.
TEST(HullKernel, WhatCannotRunIsRefused) {
    const struct {
        std::string_view text;
        uint32_t inputs = 3, outputs = 3;
    } kCases[] = {{"dcl v0", 0}, {"dcl v0", 33}, {"dcl v0", 3, 33},
        {"phase fork 17 \n dcl o0 \n retc_z fork0.x \n ret"},
        {"phase fork \n dcl o0 \n dcl pc0 \n mov o0, pc0"}, {"phase join \n dcl o0 \n dcl pc32"},
        {"phase fork \n dcl o0 \n mov o0, cpid0"}, {"phase control \n dcl o0 \n mov o0, fork0"},
        {"phase control \n mov pf0, 1.0"}, {"phase control \n dcl v0 \n dcl o0 \n mov o0, v0{3}"},
        {"phase control \n dcl v31 \n dcl o0 \n mov o0, v31{5}", 5}};
    for (const auto& [text, inputs, outputs] : kCases)
        EXPECT_EQ(CHullKernel(text, inputs, outputs).GetResult(), kInvalidRequest) << text;
    // An old generation is told apart from a bad shader by its own result.
    EXPECT_EQ(CHullKernel("dcl v0", 3, 3, {.generation = kGeneration6}).GetResult(),
        kUnsupportedGeneration);
}

// Interface 0 is served by table 0 or 1, whose bodies return 10 and 20. One compiled kernel must
// follow whichever table the constants name, in both of its phases.
TEST(HullKernel, EachPhaseCallsThroughTablesOfItsOwn) {
    constexpr std::string_view kPhase =
        "dcl r0 \n dcl o# \n fcall l0, cb14[2], 0 \n iadd o#, r0, #";
    constexpr std::string_view kBodies = R"(
        dcl cb14
        fbody l0
        mov r0, 10
        fret
        fbody l1
        mov r0, 20
        fret
    )";
    const auto declare = [](CShader& shader) {
        SShaderData& data = shader.GetData();
        data.interfaces.Declare(0);
        data.interfaces.SetInterface(0, 1, 1, std::array{0u, 1u}, 0);
        for (const uint32_t i : {0, 1}) {
            data.functionBodies.Declare(i);
            data.functionTables.Declare(i);
            data.functionTables.SetFunctionTable(i, {&i, 1});
        }
    };
    const auto write = [&](uint32_t phases) {
        // The bodies stand before the first phase. In the phase text # is the phase's number, so
        // phase 1 writes r0 + 1 to o1.
        return std::string(kBodies) + Repeat(phases, "phase fork\n" + std::string(kPhase));
    };
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        CHullKernel hull(write(2), 1, 0, {.generation = generation, .prepare = declare});
        for (const uint32_t table : {0, 1}) {
            const uint32_t* distances =
                hull.GetShader().GetData().functionTables.GetRecord(table).bodyWords;
            // The calls read `cb14[2]`, the third row, so the buffer needs at least three; all get
            // the words of the chosen table.
            hull.constantBuffers[14].assign(3, Ints(distances[0], distances[1], 0, 0));
            const CUrbEntry patch = hull.Run(MakePoints(1));
            EXPECT_THAT(std::span(patch).subspan(2),
                ElementsAre(Ints(10 * table + 10), Ints(10 * table + 11)));
        }
    }
    // Two phases with such calls compile, four are refused.
    EXPECT_EQ(CHullKernel(write(4), 1, 0, {.prepare = declare}).GetResult(), kInvalidRequest);
}

// Both kernels use one handler and so one counter, which lets the records be numbered across them.
// Hull instances that have no control points to write leave no record.
TEST(PatchKernels, EachThreadWithVerticesOrControlPointsLeavesATrace) {
    constexpr uint32_t kDataCache = 10, kRecordLength = 3;
    const SSetup traced = {.prepare = [](CShader& shader) {
        shader.DeclareTraceBuffer(0, 4);
        shader.SetKernelTraceMode(1);
    }};
    std::vector<uint32_t> records;
    uint32_t counter = 0;
    const auto trace = [&](const eu::SMessage& message) {
        if (message.function != kDataCache)
            return false;
        // A payload of three registers is a finished record; a shorter or longer one asks for the
        // next count and gets it here. The first word of a record is eight times the count its
        // thread drew, so 24 stands for record 3.
        if (message.payload.size() == kRecordLength * eu::kRegisterSize)
            records.push_back(message.Get<uint32_t>(0, 0) / 8);
        else
            message.Respond(0, 0, counter++);
        return true;
    };
    CHullKernel hull(
        "dcl v0 \n phase fork 4 \n dcl o0 \n retc_nz fork0.x \n mov o0, 5", 3, 3, traced);
    CDomainKernel domain("dcl v0 \n dcl o0 \n mov o0, v0{2}", 3, traced);
    hull.onMessage = domain.onMessage = trace;
    EXPECT_EQ(domain.Run(hull.Run(MakePoints(3)), {Ints(0)})[0].outputs.at(0), Input(2, 0));
    EXPECT_THAT(records, ElementsAre(0, 1, 2, 3, 4)) << "two of four instances twice, and one";
}

TEST(PatchKernels, EveryAllocationMayFail) {
    // The kernel is built inside the callback, so that its own allocations are among those that
    // fail. It may then succeed, report a result or throw, but must not crash.
    const auto compile = [](auto make) {
        WithEachAllocationFailing([&] {
            try {
                EXPECT_THAT(make().GetResult(), testing::AnyOf(kSuccess, kOutOfMemory, 10u));
            } catch (const std::exception&) {
                // The text has found no room in the shader.
            }
        });
    };
    compile([] {
        return CHullKernel("dcl v0 \n phase fork 2 \n dcl o0 \n mov o0, fork0 \n ret \n"
                           "phase fork \n dcl o1 \n ret",
            1, 1);
    });
    compile([] { return CDomainKernel("dcl v0 \n dcl o0 \n mov o0, v0{0}", 1); });
}

// ---- Domain kernels

// Each vector holds its own place.
CUrbEntry MakePatch() {
    CUrbEntry patch;
    // Room for two rows of factors, 32 constants and 32 points of 32 registers, the largest patch
    // used here.
    for (uint32_t place = 0; place < 2 + 33 * 32; ++place)
        patch.push_back(Ints(place));
    return patch;
}

TEST(DomainKernel, FindsItsRegistersInPatchesOfAllSizes) {
    const struct {
        uint32_t points, registers, constants;
        // Counted in pairs of rows, without the factors. Three constants take 2 and four points of
        // five registers take 4 * 6 / 2 = 12. With 31 points and five constants the sum would be 3
        // + 62 = 65, more than the 64 that can be pushed, so only the constants are.
        uint32_t readLength;
    } kCases[] = {
        {3, 2, 2, 1 + 3}, {4, 5, 3, 2 + 12}, {31, 3, 4, 2 + 62}, {31, 3, 5, 3}, {32, 32, 32, 16}};
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        for (const auto& [points, registers, constants, readLength] : kCases) {
            SCOPED_TRACE(testing::Message() << points << " points of " << registers);
            const auto describe = [&](CShader& shader) {
                auto& domain = static_cast<CDomainShader&>(shader);
                // Declaring the highest register sets the size of the layout; the text names just
                // two of each kind.
                domain.DeclareControlPointInput(registers - 1, EShaderUsage::Unknown, 1);
                domain.DeclarePatchConstantInput(constants - 1, EShaderUsage::Unknown, 1);
            };
            CDomainKernel domain(R"(
                dcl v0-v1
                dcl pc0-pc1
                dcl r0
                dcl c0
                dcl o0-o5
                mov r0, sv0
                mov o0, v1{2}
                mov o1, v1{r0.x + 1}
                mov o2, v0[r0.y]{2}
                mov o3, v1[r0.y + -1]{r0.x}
                iadd o4, pc1, c0
                mov o5, pc0[r0.y])",
                points, {.generation = generation, .prepare = describe});
            domain.constants[0] = Ints(50);
            EXPECT_EQ(domain.GetProgram().GetInputReadLength(), readLength);
            // With three constants and points of five registers, register 1 of point 2 is at 2 + 4
            // + 2 * 6 + 1 = 19.
            const auto at = [&](uint32_t point, uint32_t reg) {
                return Ints(
                    2 + constants + constants % 2 + point * (registers + registers % 2) + reg);
            };
            // x and y are those of the vertex's sv0. 53 is pc1, in row 3, plus the 50 from c0.
            const auto expect = [&](uint32_t x, uint32_t y) {
                return CRegisters{{0, at(2, 1)}, {1, at(x + 1, 1)}, {2, at(2, y)}, {3, at(x, y)},
                    {4, Ints(53)}, {5, Ints(2 + y)}};
            };
            // Two vertices with different indices show that each uses its own. With x = points -
            // 2, o1 reads the very last point.
            const auto pair =
                domain.Run(MakePatch(), {Ints(0, 1, 0, 0), Ints(points - 2, 0, 0, 0)});
            EXPECT_EQ(pair[0].outputs, expect(0, 1));
            EXPECT_EQ(pair[1].outputs, expect(points - 2, 0));
            EXPECT_EQ(domain.Run(MakePatch(), {Ints(1, 1, 0, 0)})[0].outputs, expect(1, 1));
        }
    }
}

// 32 points of four rows make exactly 64 pairs, which are still pushed. A declared constant brings
// them to 65, so the points are pulled, and nothing is left to push.
TEST(DomainKernel, ConstantsThatNobodyReadsAreSkipped) {
    CDomainKernel domain("dcl v2 \n dcl o0 \n mov o0, v2{31}", 32, {.prepare = [](CShader& shader) {
        static_cast<CDomainShader&>(shader).DeclarePatchConstantInput(0, EShaderUsage::Unknown, 1);
    }});
    CDomainKernel pushing("dcl v2 \n dcl o0 \n mov o0, v2{31}", 32);
    EXPECT_EQ(domain.GetProgram().GetInputReadLength(), 0u);
    EXPECT_EQ(pushing.GetProgram().GetInputReadLength(), 64u);
    // Points start at row 4 with one constant as with none, so both kernels find 4 + 31 * 4 + 2 =
    // 130.
    for (CDomainKernel* kernel : {&domain, &pushing})
        EXPECT_EQ(kernel->Run(MakePatch(), {Ints(0)})[0].outputs.at(0), Ints(4 + 31 * 4 + 2));
}

TEST(DomainKernel, WritesHeaderDistancesAndAllOutputs) {
    CDomainKernel domain(Repeat(32, "dcl o# \n iadd o#, sv0.xyzz, #") + R"(
        dcl o1, position
        dcl o2.xy, clip0
        dcl o3.z, cull0
        dcl o4, clip1
        dcl o5, clip2)",
        1);
    const SVertex vertex = domain.Run(MakePatch(), {Ints(0), Ints(100, 200, 300, 0)})[1];
    EXPECT_EQ(vertex.header, Ints(0));
    EXPECT_EQ(vertex.position, Ints(101, 201, 301, 301));
    // Distances are packed in order: two from o2, one from o3, four from o4 and one from o5, which
    // fills the eight places. The rest of o5 appears only among the outputs.
    EXPECT_THAT(vertex.distances, ElementsAre(Ints(102, 202, 303, 104), Ints(204, 304, 304, 105)));
    for (uint32_t reg = 0; reg < 32; ++reg)
        EXPECT_EQ(vertex.outputs.at(reg), Ints(100, 200, 300, 300) + Ints(reg));
}

} // namespace
} // namespace shader_run
