/*
 * Compiles small geometry shaders from text, runs them on one primitive or a pair and compares the
 * vertices that come out. A test states the primitive, topology and vertex limit through Info, and
 * CGeometryKernel takes them with the text and a setup for the generation and its options.
 * Constants, rasterization and the stream limit are set on the kernel before a run, and a kernel
 * can run again with other inputs. Strips turns the emitted vertices into a short text to compare.
 * The last fixture adds a stream output object, and its tests take the streamed values out of the
 * kernel after a run.
 */
#include <gmock/gmock.h>

#include "services/adapter_flag.h"
#include "support/shader_run/geometry_kernel.h"

namespace shader_run {
namespace {

using namespace Dovr3D;
using testing::ElementsAre;
using testing::Pair;

// Patches are numbered by their points: with 26 for 20 points, n points have 26 - 20 + n, so 12
// points have 18.
enum : uint32_t { kPoint = 0, kLine = 1, kTriangle = 2, kPatchOf20 = 26 };
enum : uint32_t { kPoints = 0, kLineStrip = 4, kTriangleStrip = 12 };

SGeometryShaderInfo Info(uint32_t input, uint32_t output, uint32_t most) {
    return {.inputPrimitive = input, .outputTopology = output, .maxOutputVertexCount = most};
}

// The x of each position, and a bar where a strip ends.
std::string Strips(const CGeometryKernel::CEmitted& emitted) {
    std::string text;
    // Strips of 1 2 and 3 4 5 read "1 2|3 4 5|", and no vertices give an empty text.
    for (const SEmittedVertex& vertex : emitted)
        text += std::to_string(int(vertex.position[0])) + (vertex.endsStrip ? "|" : " ");
    return text;
}

// One vertex whose register 0 holds the value as an integer and not as a float, which is why
// kCounting compares it with uifc_ge.
CGeometryKernel::CPrimitive Point(int value) {
    return {{{0, Ints(value)}}};
}

constexpr const char* kHead = "dcl v0, position0 \n dcl o0, position0 \n dcl r0-r1 \n";

std::string Emit(int x) {
    return "mov o0, " + std::to_string(x) + ".0 \n emit \n";
}

// As many vertices as the input says, numbered from 0, with a cut behind every fourth.
const std::string kCounting = std::string(kHead) + R"(
    mov r0, 0
    loop
        uifc_ge r0.x, v0{0}.x
            break
        endif
        utof o0, r0.x
        emit
        iadd r0.x, r0.x, 1
        and r1.x, r0.x, 3
        if_z r1.x
            cut
        endif
    endloop)";

// Generation 7 also has a form for one primitive, which an adapter may ask for.
struct SForm {
    uint32_t generation;
    bool isSingle = false;
};

class GeometryKernel : public testing::TestWithParam<SForm> {
protected:
    // The form for one primitive is asked for by the adapter flag together with a shader that
    // reads the primitive id. The texts here don't read it, so prepare sets the mark by hand.
    SSetup Setup() const {
        if (!GetParam().isSingle)
            return {.generation = GetParam().generation};
        return {.generation = GetParam().generation,
            .flags = {EAdapterFlag::PrimitiveIdOfOnePrimitive},
            .prepare = [](CShader& shader) { shader.GetData().readsPrimitiveId = true; }};
    }
};
INSTANTIATE_TEST_SUITE_P(, GeometryKernel,
    testing::Values(
        SForm{kGeneration6}, SForm{kGeneration7}, SForm{kGeneration7, true}, SForm{kGeneration7_5}),
    [](const auto& info) {
        // Generation 7 is listed twice and test names must differ, hence the suffix.
        return "Code" + std::to_string(info.param.generation) +
               (info.param.isSingle ? "Single" : "");
    });

TEST_P(GeometryKernel, EmitsAndCutsAsWrittenUpToItsMaximum) {
    // The cut in front of the first vertex and the second of two cuts in a row have nothing to
    // end, and no empty strip may come of them.
    const std::string text =
        kHead + ("cut \n" + Emit(1) + Emit(2) + "cut \n cut \n" + Emit(3) + Emit(4) + Emit(5));
    // A limit of 4 drops vertex 5 and still ends the strip behind 4. Points each end a strip of
    // their own. Two vertices make no triangle, so the triangle strip limited to 2 gives nothing.
    const struct {
        uint32_t topology, most;
        const char* strips;
    } kCases[] = {{kLineStrip, 9, "1 2|3 4 5|"}, {kLineStrip, 5, "1 2|3 4 5|"},
        {kLineStrip, 4, "1 2|3 4|"}, {kPoints, 3, "1|2|3|"}, {kTriangleStrip, 2, ""},
        {kLineStrip, 0, ""}};
    for (const auto& [topology, most, strips] : kCases) {
        CGeometryKernel kernel(text, Info(kPoint, topology, most), Setup());
        EXPECT_EQ(Strips(kernel.Run(Point(0))), strips) << most;
    }
}

TEST_P(GeometryKernel, CountsAsItRunsWhereEmitsDependOnTheInput) {
    CGeometryKernel kernel(kCounting, Info(kPoint, kTriangleStrip, 10), Setup());
    // The two primitives of a pair stop at different counts: 7 ends within its second strip, and
    // 100 is held to the limit of 10. The last strip, 8 9, arrives although it has no triangle.
    const auto emitted = kernel.RunPair(Point(7), Point(100));
    EXPECT_EQ(Strips(emitted[0]), "0 1 2 3|4 5 6|");
    EXPECT_EQ(Strips(emitted[1]), "0 1 2 3|4 5 6 7|8 9|");
    if (GetParam().generation == kGeneration6) {
        // The second primitive's strips of 4, 4 and 2 vertices hold 2 + 2 + 0 = 4 triangles; the
        // first one's hold 2 + 1 = 3.
        EXPECT_EQ(kernel.announcedPrimitives, 4u);
    }
    EXPECT_EQ(Strips(kernel.Run(Point(0))), "");
    // The cut behind the fourth vertex is also the end of the shader, and no further strip may
    // follow.
    EXPECT_EQ(Strips(kernel.Run(Point(4))), "0 1 2 3|");
}

TEST_P(GeometryKernel, CutsOfTheMostVerticesAllArrive) {
    CGeometryKernel kernel(kCounting, Info(kPoint, kTriangleStrip, 1024), Setup());
    // 2000 is held to the limit of 1024, while 301 ends by itself.
    const auto emitted = kernel.RunPair(Point(2000), Point(301));
    ASSERT_EQ(emitted[0].size(), 1024u);
    ASSERT_EQ(emitted[1].size(), 301u);
    for (const auto& vertices : emitted) {
        // Leaves out the last vertex, whose strip ends with the shader whatever its number is: 300
        // % 4 is 0, not 3.
        for (uint32_t i = 0; i + 1 < vertices.size(); ++i)
            ASSERT_EQ(vertices[i].endsStrip, i % 4 == 3) << i;
    }
}

TEST_P(GeometryKernel, EmitsInASubroutineCountToo) {
    SSetup setup = Setup();
    // Without the compiler's passes the calls stay calls, and the limit has to hold across them:
    // of the vertices 1, 2 and 3 the third is dropped.
    setup.options = kAsWritten;
    CGeometryKernel kernel(kHead + std::string(R"(
        mov o0, 1.0
        call l1
        call l1
        call l1
        ret
        label l1
        emit
        add o0, o0, 1.0
        ret)"),
        Info(kPoint, kLineStrip, 2), setup);
    EXPECT_EQ(Strips(kernel.Run(Point(0))), "1 2|") << kernel.List();
}

// The switch's other bodies spill and fill, too, but not in the registers of a vertex that has
// left.
TEST(GeometryKernelOfOneVertex, KeepsWhatASwitchHasChosenWhereRegistersAreFew) {
    // So many vectors stay in use across the switch: r2 to r151, each r0 plus its own number.
    constexpr int kAlive = 150;
    std::string text = "dcl v0, position0 \n dcl o0, position0 \n dcl r0-r" +
                       std::to_string(kAlive + 2) + "\n mov r0, v0{0} \n";
    for (int i = 2; i < kAlive + 2; ++i)
        text += "iadd r" + std::to_string(i) + ", r0, " + std::to_string(i) + "\n";
    text += R"(switch r0.x
        case 2
            mov r1, 7
            break
        case 5
            mov r1, 6
            break
        default
            iadd r1, r0, 9
            break
        endswitch
        )";
    for (int i = 2; i < kAlive + 2; ++i)
        text += "iadd r0, r0, r" + std::to_string(i) + "\n";
    // Only x takes the switch's result. The other components still carry the sum, so all the
    // vectors are needed behind the switch.
    text += "mov r0.x, r1.x \n mov o0, r0 \n emit";
    CGeometryKernel kernel(text, Info(kPoint, kPoints, 1),
        {.generation = kGeneration6, .options = {.passFlags = 0, .predicationLimit = 0}});
    // 2 and 5 meet their cases, and 1 goes to default, where 1 + 9 = 10. The shader computes in
    // integers, so the bits are compared.
    for (const auto& [input, chosen] : {std::pair{2u, 7u}, {5u, 6u}, {1u, 10u}})
        EXPECT_EQ(kernel.Run(Point(input)).at(0).outputs.at(0).bits[0], chosen) << input;
}

// What nobody calls any more says nothing about the shader, whose emits are then known in advance.
TEST_P(GeometryKernel, AnInlinedSubroutineLeavesItStatic) {
    const auto compile = [&](const char* text) {
        return CGeometryKernel(kHead + std::string(text), Info(kPoint, kLineStrip, 2), Setup());
    };
    CGeometryKernel plain = compile("mov o0, 1.0 \n emit \n mov o0, 2.0 \n emit");
    CGeometryKernel inlined = compile(
        "mov o0, 1.0 \n call l1 \n mov o0, 2.0 \n call l1 \n ret \n label l1 \n emit \n ret");
    EXPECT_EQ(Strips(inlined.Run(Point(0))), "1 2|");
    // A listing as long as the plain one leaves no room for code that counts vertices at run time.
    EXPECT_EQ(inlined.List().size(), plain.List().size());
}

// Their return addresses stand beside the header that the emits need.
TEST_P(GeometryKernel, SubroutinesThatStayCallOneAnother) {
    SSetup setup = Setup();
    setup.options = kAsWritten;
    // l1 raises r0 to 2, and l3, called by l2, emits it. Then l2 adds 3, and l3 emits 5 once for
    // l1 and once for main. So l3 has to find its way back to three different callers.
    CGeometryKernel kernel(kHead + std::string(R"(mov r0, 1.0
        call l1
        call l3
        ret
        label l1
        add r0, r0, 1.0
        call l2
        call l3
        ret
        label l2
        call l3
        add r0, r0, 3.0
        ret
        label l3
        mov o0, r0
        emit
        ret)"),
        Info(kPoint, kLineStrip, 4), setup);
    EXPECT_EQ(Strips(kernel.Run(Point(0))), "2 5 5|");
}

TEST_P(GeometryKernel, ReadsConstantsAndTheInputsOfAnyVertex) {
    CGeometryKernel kernel(R"(
        dcl v0, position0
        dcl v2, texcoord0
        dcl v3, texcoord1
        dcl c3
        dcl r0
        dcl o0, position0
        dcl o1, texcoord0
        mov r0, v3{0}
        add o0, v0{2}, c3
        mov o1, v2{r0.x}
        emit)",
        Info(kTriangle, kPoints, 1), Setup());
    kernel.constants[3] = Floats(0.5f);
    // Vertex i has first + i in register 0 and ten times that in register 2. Register 3 names the
    // vertex whose v2 the shader reads.
    const auto triangle = [](float first, int picked) {
        CGeometryKernel::CPrimitive vertices;
        for (int i = 0; i < 3; ++i)
            vertices.push_back(
                {{0, Floats(first + i)}, {2, Floats(10 * (first + i))}, {3, Ints(picked)}});
        return vertices;
    };
    const auto emitted = kernel.RunPair(triangle(1, 1), triangle(5, 2));
    // 1 + 2 + 0.5 = 3.5 and 10 * (1 + 1) = 20. The other primitive has 5 + 2 + 0.5 = 7.5 and 10 *
    // (5 + 2) = 70, so each thread used its own index.
    EXPECT_THAT(emitted[0].at(0).outputs, ElementsAre(Pair(0, Floats(3.5f)), Pair(1, Floats(20))));
    EXPECT_THAT(emitted[1].at(0).outputs, ElementsAre(Pair(0, Floats(7.5f)), Pair(1, Floats(70))));
}

TEST_P(GeometryKernel, ALongVertexHasItsHeaderAndEveryOutput) {
    std::string text = std::string(kHead) + R"(
        dcl o1.x, clip0
        dcl o2.y, slice0
        dcl o3.x, viewport0
        mov o1.x, 0.25
        mov o2.y, v0{0}.x
        mov o3.x, 3
    )";
    for (int reg = 4; reg < 31; ++reg) {
        const std::string name = "o" + std::to_string(reg);
        // The declaration goes in front of the text and the move behind it, so that all
        // declarations stay ahead of the code.
        text = "dcl " + name + ", texcoord0 \n" + text + "mov " + name + ", " +
               std::to_string(reg) + "\n";
    }
    CGeometryKernel kernel(text + "emit \n emit", Info(kPoint, kPoints, 2), Setup());
    for (const auto& [slice, clamped] : {std::pair{-5, 0}, {7, 7}, {5000, 2047}}) {
        // The second vertex is checked, since nothing is written between the two emits and the
        // outputs have to survive the first. Its slice is held to the range from 0 to 2047.
        const SEmittedVertex vertex = kernel.Run(Point(slice)).at(1);
        EXPECT_EQ(vertex.header, Ints(0, clamped, 3, 0));
        EXPECT_EQ(vertex.distances[0][0], 0.25f);
        for (int reg = 4; reg < 31; ++reg)
            EXPECT_EQ(vertex.outputs.at(reg), Ints(reg));
    }
}

TEST_P(GeometryKernel, WhatCannotBeIsRefused) {
    // By the numbering above 39 would be a patch of 33 points, 3 is none of the topologies, and
    // 1025 is one vertex more than the 1024 that another test gets.
    for (const SGeometryShaderInfo& info :
        {Info(39, kPoints, 1), Info(kPoint, 3, 1), Info(kPoint, kPoints, 1025)})
        EXPECT_EQ(CGeometryKernel(kHead + Emit(1), info, Setup()).GetResult(), kInvalidRequest);
}

// ---- From generation 7 on

TEST(GeometryKernel7, PointsNameTheirStreams) {
    // Behind the if the number of emits depends on the input. The input 0 takes the branch, so
    // both texts have to give the same vertices.
    for (const char* condition : {"", "if_z v0{0}.x \n"}) {
        CGeometryKernel kernel(
            kHead + std::string(condition) +
                "emit_stream m2 \n cut_stream m1 \n emit_stream m0 \n emit_stream m3 \n" +
                (*condition ? "endif" : ""),
            Info(kPoint, kPoints, 4));
        kernel.isRasterized = false;
        const auto emitted = kernel.Run(Point(0));
        ASSERT_EQ(emitted.size(), 3u);
        EXPECT_THAT((std::array{emitted[0].stream, emitted[1].stream, emitted[2].stream}),
            ElementsAre(2, 0, 3));
        // The shader never writes o0, which then arrives as (0, 0, 0, 1).
        EXPECT_EQ(emitted[2].outputs.at(0), Floats(0, 0, 0, 1));
    }
}

TEST(GeometryKernel7, InstancesShareTheirInputs) {
    SGeometryShaderInfo info = Info(kLine, kPoints, 1);
    info.instanceCount = 2;
    CGeometryKernel kernel(R"(
        dcl v0, position0
        dcl v5, texcoord0
        dcl r0
        dcl o0, position0
        dcl o1, texcoord0
        mov r0, gsid0
        mov o0, v5{1}
        mov o1, v0{r0.x}
        emit)",
        info, {.prepare = [](CShader& shader) {
            // prepare is handed the base class, so the cast holds only while the kernel compiles a
            // CGeometryShader.
            static_cast<CGeometryShader&>(shader).AllowInstanceId();
        }});
    const CGeometryKernel::CPrimitive line = {
        {{0, Floats(1)}, {5, Floats(2)}}, {{0, Floats(3)}, {5, Floats(4)}}};
    // Both threads get the same line and differ only in gsid0: v0{0} is 1 and v0{1} is 3, while
    // v5{1} is 4 for both.
    const auto emitted = kernel.RunPair(line, line);
    EXPECT_THAT(emitted[0].at(0).outputs, ElementsAre(Pair(0, Floats(4)), Pair(1, Floats(1))));
    EXPECT_THAT(emitted[1].at(0).outputs, ElementsAre(Pair(0, Floats(4)), Pair(1, Floats(3))));
}

TEST(GeometryKernel7, ALargePatchIsReadFromTheUrbAndGivenBack) {
    for (const uint32_t points : {12, 20}) {
        CGeometryKernel kernel(R"(
            dcl v0-v3, texcoord0
            dcl r0
            dcl o0, position0
            dcl o1, texcoord0
            mov r0, v0{0}
            mov o0, v3{11}
            mov o1, v1[r0.y]{r0.x}
            emit)",
            Info(kPatchOf20 - 20 + points, kPoints, 1));
        ASSERT_TRUE(kernel.GetProgram().GetDispatch().pullsInputs);
        const auto patch = [&](int first, const SVector& picks) {
            CGeometryKernel::CPrimitive vertices(points);
            // Register i % 4 of vertex i / 4 holds first + i, except for v0{0}, which holds the
            // indices the shader picks with.
            for (uint32_t i = 0; i < 4 * points; ++i)
                vertices[i / 4][i % 4] = i ? Ints(first + i) : picks;
            return vertices;
        };
        const auto emitted =
            kernel.RunPair(patch(100, Ints(9, 1, 0, 0)), patch(200, Ints(2, 0, 0, 0)));
        // v3{11} is value 4 * 11 + 3 = 47, so 147. The picks (9, 1) read register 2 of vertex 9,
        // value 4 * 9 + 2 = 38, so 138; the picks (2, 0) read register 1 of vertex 2, value 9, so
        // 209.
        EXPECT_THAT(emitted[0].at(0).outputs, ElementsAre(Pair(0, Ints(147)), Pair(1, Ints(138))));
        EXPECT_THAT(emitted[1].at(0).outputs, ElementsAre(Pair(0, Ints(247)), Pair(1, Ints(209))));
        // Both primitives have to give back all of their vertices.
        EXPECT_EQ(kernel.releasedInputs, 2 * points);
    }
}

// Registers that are not declared have no room in the entry of a vertex.
TEST(GeometryKernelOfPatches, CountsInputsAcrossAGap) {
    constexpr uint32_t kPoints20 = 20;
    CGeometryKernel kernel(R"(
        dcl v0, position0
        dcl v2-v4, texcoord0
        dcl o0, position0
        dcl o1, texcoord0
        dcl r0
        mov r0, v0{0}
        mov o0, v0[r0.x]{1}
        mov o1, v2[r0.y]{r0.z}
        emit)",
        Info(kPatchOf20, kPoints, 1));
    ASSERT_TRUE(kernel.GetProgram().GetDispatch().pullsInputs);
    const auto run = [&](const SVector& picks) {
        CGeometryKernel::CPrimitive vertices(kPoints20);
        for (uint32_t i = 0; i < kPoints20; ++i) {
            // A value spells its place as 10 * vertex + register, so 54 is register 4 of vertex 5.
            // v1 is not declared and gets none.
            for (const uint32_t reg : {0, 2, 3, 4})
                vertices[i][reg] = i || reg ? Ints(10 * i + reg) : picks;
        }
        return kernel.Run(vertices).at(0).outputs;
    };
    EXPECT_THAT(run(Ints(3, 2, 5, 0)), ElementsAre(Pair(0, Ints(13)), Pair(1, Ints(54))));
    // Indices that are too large stop at the last register, 4, or the last vertex, 19, which gives
    // 14 and 194. -7 also ends at register 4, as it counts as a huge unsigned number.
    EXPECT_THAT(run(Ints(1000, -7, 99, 0)), ElementsAre(Pair(0, Ints(14)), Pair(1, Ints(194))));
}

// ---- Generation 6 streams out by itself

class GeometryKernel6 : public testing::Test {
protected:
    GeometryKernel6() {
        // Buffer 0 takes the whole position, 16 bytes for each vertex. Buffer 1 skips 4 bytes and
        // takes w behind them, which fills its 8.
        CStreamOutput::Create(3, std::array{16u, 8u}, 0, output);
        output->SetDeclaration(0, {.buffer = 0, .reg = 0, .componentMask = 0xF});
        output->SetDeclaration(
            1, {.buffer = 1, .reg = SStreamOutputDeclaration::kHole, .componentMask = 1});
        output->SetDeclaration(2, {.buffer = 1, .reg = 0, .componentMask = 0x8});
        output->AddInputElement(0, EShaderUsage::Position, 0xF);
        output->AddOutputElement(0, EShaderUsage::Position, 0xF);
    }
    ~GeometryKernel6() override { SafeRelease(output); }

    // Takes the values out and leaves the list empty, so that the next run starts afresh. The
    // indices have to count up from 0 without a gap.
    static std::vector<int> Streamed(CGeometryKernel& kernel, uint32_t declaration = 0) {
        std::vector<int> values;
        for (const auto& [index, vector] : std::exchange(kernel.streamed[declaration], {})) {
            EXPECT_EQ(index, values.size());
            values.push_back(vector[0]);
        }
        return values;
    }

    CStreamOutput* output = nullptr;
};

TEST_F(GeometryKernel6, StreamsOutWholeTrianglesThatKeepTheirWinding) {
    const std::string written =
        kHead + (Emit(0) + Emit(1) + Emit(2) + Emit(3) + "cut \n" + Emit(4) + Emit(5) + Emit(6));
    // kCounting stops at the limit of 7 and cuts behind 3, so it gives the same strips as the
    // written text, but with a count known only at run time.
    for (const std::string& text : {written, kCounting}) {
        CGeometryKernel kernel(text, Info(kPoint, kTriangleStrip, 7), {kGeneration6}, output);
        for (const bool isRasterized : {true, false}) {
            kernel.isRasterized = isRasterized;
            kernel.streamLimit = 100;
            EXPECT_EQ(Strips(kernel.Run(Point(9))), isRasterized ? "0 1 2 3|4 5 6|" : "");
            // The strip 0 1 2 3 becomes the triangles 0 1 2 and 1 3 2. The second one swaps its
            // last two vertices, or it would face the other way.
            EXPECT_THAT(Streamed(kernel), ElementsAre(0, 1, 2, 1, 3, 2, 4, 5, 6));
            EXPECT_EQ(kernel.streamedPrimitives, 3u);

            // Room for 8 vertices takes two triangles. The third would need a ninth vertex and is
            // left out whole.
            kernel.streamLimit = 8;
            kernel.Run(Point(9));
            EXPECT_THAT(Streamed(kernel), ElementsAre(0, 1, 2, 1, 3, 2));
            EXPECT_EQ(kernel.streamedPrimitives, 2u);
        }
    }
}

TEST_F(GeometryKernel6, WithoutAShaderEachKindOfPrimitiveIsPassedOn) {
    CGeometryKernel kernel("", {}, {kGeneration6}, output);
    CGeometryKernel::CPrimitive primitive;
    // The primitive grows by a vertex each round, from a point through a line to a triangle.
    for (const char* strips : {"1|", "1 2|", "1 2 3|"}) {
        const float x = primitive.size() + 1;
        primitive.push_back({{0, Floats(x, 0, 0, 10 * x)}});
        EXPECT_EQ(Strips(kernel.Run(primitive)), strips);
        EXPECT_EQ(Streamed(kernel).size(), primitive.size());
        EXPECT_EQ(Streamed(kernel, 1).back(), 10 * x);
    }
}

} // namespace
} // namespace shader_run
