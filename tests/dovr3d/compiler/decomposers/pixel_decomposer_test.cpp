/*
 * Compiles small pixel shaders from text, runs their kernels on a simulated machine and compares
 * each pixel's results with a formula in the pixel's number. A test creates a CPixelKernel from
 * text, setup and sometimes a key, then fills in inputs, constants, depths and a message handler,
 * and only then runs it. ForEachPixel repeats the run for each width that the kernel was compiled
 * for, so the formulas must hold for all of them. Most tests run for every generation in
 * kGenerations; those for one generation are suites of their own.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <string>

#include "services/adapter_flag.h"
#include "support/shader_run/pixel_kernel.h"

namespace shader_run {
namespace {

using namespace Dovr3D;
using SKey = CPixelKernel::CProgram::SKey;

// v0 is the pixel's number.
constexpr SPlane kNumbers = {.perX = Floats(1)};

// Enough to make a kernel wait for the sampler, which earns it 32 pixels on generation 6.
constexpr const char* kWaiting = R"(
    dcl t0, 2d
    dcl s0
    dcl r9
    sample r9, v0, t0, s0
    sample r9, r9, t0, s0
    sample r9, r9, t0, s0
)";

// Answers every sample with zeros.
bool SampleZeros(const eu::SMessage& message) {
    // Messages to other functions are not touched, and false tells the caller that they are still
    // to be handled.
    constexpr uint32_t kSampler = 2;
    if (message.function == kSampler)
        std::ranges::fill(message.response, 0);
    return message.function == kSampler;
}

// check(pixel, its number) for each pixel of each kernel.
template <class Check>
void ForEachPixel(CPixelKernel& kernel, Check check) {
    // The checks get the pixel and its number but not the width, so a failure would not tell which
    // kernel it came from without the trace below.
    for (const uint32_t width : kernel.GetWidths()) {
        std::vector<SPixel> pixels = kernel.Run(width);
        for (uint32_t i = 0; i < width; ++i) {
            SCOPED_TRACE(testing::Message() << "pixel " << i << " of " << width);
            check(pixels[i], i);
        }
    }
}

class PixelDecomposer : public testing::TestWithParam<uint32_t> {
protected:
    // The generation comes from the test's parameter, so a test only names the flags that it
    // needs.
    SSetup Setup(std::vector<EAdapterFlag> flags = {}) const { return {GetParam(), flags}; }
};
INSTANTIATE_TEST_SUITE_P(Generations, PixelDecomposer, testing::ValuesIn(kGenerations));

// ---- Inputs

TEST_P(PixelDecomposer, InterpolatesEachInputInItsOwnMode) {
    // Inputs declared with the default mode take theirs from the key, by what they are used for;
    // v0 names its own mode and ignores the key.
    SKey key;
    key.colorInterpolation = EInterpolationMode::Constant;
    key.fogInterpolation = EInterpolationMode::LinearNoPerspective;
    key.textureInterpolation = EInterpolationMode::LinearCentroid;
    CPixelKernel kernel(std::string(R"(
        dcl v0, texcoord0, linear
        dcl v1.yw, texcoord1, default
        dcl v3, specular0, default
        dcl o0-o2, color0)") +
                            kWaiting + R"(
        add o0, v0, r9
        mov o1.xy, v1.yw
        mov o2, v3)",
        Setup(), key);
    kernel.onMessage = SampleZeros;
    // Hands the mode on as the second coordinate. The plane grows by 100 along it, so the hundreds
    // of a result tell which mode was used: 301 + i is 1 + i + 3 * 100.
    kernel.coordinates = [](uint32_t pixel, EInterpolationMode mode) {
        return std::array{float(pixel), float(mode)};
    };
    const SPlane plane = {Floats(1, 2, 3, 4), Floats(1), Floats(100)};
    kernel.inputs = {{0, plane}, {1, plane}, {3, plane}};
    ForEachPixel(kernel, [](SPixel& pixel, uint32_t number) {
        const auto i = float(number);
        EXPECT_EQ(pixel.colors[0], Floats(301 + i, 302 + i, 303 + i, 304 + i));
        // Components that the shader doesn't write come out as 0, and alpha as 1.
        EXPECT_EQ(pixel.colors[1], Floats(402 + i, 404 + i, 0, 1));
        // The specular colour is constant and shows only the plane's base, while its fourth
        // component follows the mode for fog.
        EXPECT_EQ(pixel.colors[2], Floats(1, 2, 3, 504 + i));
        EXPECT_EQ(pixel.firstAlpha, 304 + i);
    });
}

TEST(PixelDecomposerOfGeneration6, ServesThirtyTwoPixelsWhoseCoordinatesBeginAtAnOddRegister) {
    CPixelKernel kernel(
        std::string(
            "dcl v0, texcoord0, linear \n dcl v1, position0, noperspective \n dcl o0, color0") +
            kWaiting + "add r9, v0, r9 \n add o0, r9, v1 \n discardc_eq v0.x, 21.0",
        {.generation = kGeneration6, .wantsWidest = true});
    // All three widths have to be there, or the loop below would quietly leave out the widest.
    // Pixel 21, which the shader discards, exists only in that one.
    ASSERT_THAT(kernel.GetWidths(), testing::ElementsAre(8, 16, 32));
    kernel.onMessage = SampleZeros;
    kernel.inputs[0] = kNumbers;
    for (uint32_t i = 0; i < 32; ++i)
        kernel.depths.push_back(1000.0f * float(i));
    ForEachPixel(kernel, [](SPixel& pixel, uint32_t i) {
        ASSERT_EQ(pixel.isAlive, i != 21);
        if (pixel.isAlive) {
            // Pixels come in squares of two by two, and the squares lie side by side: pixel 6 is
            // in the second square and has x = 6 / 4 * 2 + 6 % 2 = 2. The samples add nothing, so
            // the result is this position plus the pixel's number.
            EXPECT_EQ(pixel.colors[0][0], i + CPixelKernel::kLeft + i / 4 * 2 + i % 2);
            // The pixel's number plus its depth, which is 1000 times the number.
            EXPECT_EQ(pixel.colors[0][2], 1001 * i);
        }
    });
}

TEST_P(PixelDecomposer, TellsPositionAndFace) {
    CPixelKernel kernel(R"(
        dcl v2, position0, default
        dcl v4.x, face0, constant
        dcl o0-o1, color0
        mov o0, v2
        mov o1, v4.x)",
        Setup());
    // Each pixel gets a depth and a w of its own, so an answer taken from a neighbour shows.
    for (uint32_t i = 0; i < 32; ++i) {
        kernel.depths.push_back(float(i) / 64);
        kernel.ws.push_back(float(i) + 7);
    }
    for (const bool isBackFacing : {false, true}) {
        kernel.isBackFacing = isBackFacing;
        ForEachPixel(kernel, [&](SPixel& pixel, uint32_t i) {
            // Pixel 7 is the lower right one of the second square: x is 2 + 1 and y is 7 / 2 % 2 =
            // 1, counted from the left and top of the kernel's area.
            EXPECT_EQ(pixel.colors[0],
                Floats(float(CPixelKernel::kLeft + i / 4 * 2 + i % 2),
                    float(CPixelKernel::kTop + i / 2 % 2), float(i) / 64, float(i) + 7));
            EXPECT_EQ(pixel.colors[1], Floats(isBackFacing ? -1 : 1));
        });
    }
}

TEST_P(PixelDecomposer, NumbersTheSamples) {
    CPixelKernel kernel(
        "dcl v0.x, sampleindex0, constant \n dcl o0, color0 \n utof o0, v0.x", Setup());
    // The program has to tell that it runs per sample, since the numbers below make sense only
    // then.
    EXPECT_TRUE(kernel.GetProgram().GetInputs().isPerSample);
    // Each square of four pixels serves one sample: pixels 4 to 7 have sample 1, and in a wide
    // kernel sample 0 comes again at pixel 16.
    ForEachPixel(
        kernel, [](SPixel& pixel, uint32_t i) { EXPECT_EQ(pixel.colors[0][0], i / 4 % 4); });
}

// A derivative also reads the neighbour that isn't covered, whose centroid means nothing. The flag
// makes such a pixel use its centre instead.
TEST_P(PixelDecomposer, GivesUncoveredPixelsTheirCentreForACentroid) {
    CPixelKernel kernel(R"(
        dcl v0, texcoord0, centroid
        dcl o0, color0
        dsx o0, v0)",
        Setup({EAdapterFlag::PatchUnlitCentroids}));
    kernel.covered = 0x55555555; // the left columns
    kernel.inputs[0] = kNumbers;
    kernel.coordinates = [](uint32_t pixel, EInterpolationMode mode) {
        // Covered pixels get a centroid a quarter off their centre, uncovered ones a huge value
        // that would spoil each difference it entered.
        const float centroid = pixel % 2 ? 1e9f : float(pixel) + 0.25f;
        return std::array{mode == EInterpolationMode::Linear ? float(pixel) : centroid, 0.0f};
    };
    ForEachPixel(kernel, [](SPixel& pixel, uint32_t i) {
        // For pixels 2 and 3 the difference is 3 - 2.25 = 0.75: the centre of the uncovered pixel
        // less the centroid of the covered one.
        if (i % 2 == 0) {
            EXPECT_EQ(pixel.colors[0], Floats(0.75f));
        }
    });
}

TEST_P(PixelDecomposer, LetsAnIndexPickInputsInRegistersAndInMemory) {
    for (const std::string range : {"v1-v3", "v17-v19"}) {
        // The conversion stops at the dash, so "v17-v19" gives 17.
        const uint32_t first = std::stoi(range.substr(1));
        CPixelKernel kernel("dcl v0, texcoord0, linear \n dcl " + range + R"(, texcoord1, linear
            dcl o0, color0
            dcl r0-r1
            ftou r0, v0
            udiv r1, r0, r0, 3
            mov o0, v)" + std::to_string(first) +
                                "[r0.x]",
            Setup());
        // The inputs from v17 on have to be indexed in scratch memory, those from v1 on in their
        // registers without any.
        EXPECT_EQ(kernel.GetProgram().GetScratchSpaceSize() != 0, first > 1);
        kernel.inputs[0] = kNumbers;
        for (uint32_t k = 0; k < 3; ++k)
            kernel.inputs[first + k] = {Floats(100.0f * float(k)), Floats(1, 2, 3, 4)};
        ForEachPixel(kernel, [](SPixel& pixel, uint32_t i) {
            // The division leaves the remainder by 3 in r0, which picks the input. Pixel 5 reads
            // the third one: 100 * 2 + 2 * 5 = 210.
            EXPECT_EQ(pixel.colors[0][1], 100 * (i % 3) + 2 * i);
        });
    }
}

// ---- Outputs

TEST_P(PixelDecomposer, EndsTheThreadOfAShaderWithoutColours) {
    // Even a shader that writes nothing has to send a last message, as that is what ends the
    // thread; it needs the one binding table entry checked below.
    CPixelKernel nothing("dcl r0 \n mov r0, 1.0", Setup());
    ForEachPixel(nothing, [](SPixel& pixel, uint32_t) { EXPECT_TRUE(pixel.isAlive); });
    EXPECT_EQ(nothing.GetProgram().GetBindingTableEntryCount(), 1u);

    // Neither the register nor the component of the declaration matters: depth is found by its
    // semantic.
    CPixelKernel depth("dcl v0, texcoord0, linear \n dcl o8.z, depth0 \n mov o8.z, v0.x", Setup());
    depth.inputs[0] = kNumbers;
    ForEachPixel(depth, [](SPixel& pixel, uint32_t i) { EXPECT_EQ(pixel.depth, i); });
}

TEST_P(PixelDecomposer, SendsAlphaCoverageColourAndDepthTogether) {
    CPixelKernel kernel(R"(
        dcl v0, texcoord0, linear
        dcl o0-o1, color0
        dcl o2.x, depth0
        dcl o3.y, coverage0
        mov o0, v0
        mov o1, -v0
        add o2.x, v0.x, 0.5
        ftou o3.y, v0.x)",
        Setup({EAdapterFlag::AlphaWithEveryTarget, EAdapterFlag::KeepThreadHeader}));
    // The value is the pixel's number plus one, so no result is zero by chance. Pixel 2 gives
    // colours 3 and -3, depth 3.5, coverage 3 and the first target's alpha 3.
    kernel.inputs[0] = {Floats(1), Floats(1)};
    ForEachPixel(kernel, [](SPixel& pixel, uint32_t i) {
        const float value = float(i) + 1;
        EXPECT_EQ(pixel,
            (SPixel{true, {{0, Floats(value)}, {1, Floats(-value)}}, value + 0.5f, i + 1, value}));
    });
}

TEST_P(PixelDecomposer, HoldsAShaderToTheDirectionOfItsDepth) {
    CPixelKernel kernel(
        "dcl v0, texcoord0, linear \n dcl o0.x, depthge0 \n mov o0.x, v0.x", Setup());
    kernel.inputs[0] = kNumbers;
    // The depth of the surface, below which the shader declares not to go. Pixel 3 asks for 3 and
    // gets 5.5, pixel 6 keeps its 6.
    kernel.depths.assign(32, 5.5f);
    ForEachPixel(kernel,
        [](SPixel& pixel, uint32_t i) { EXPECT_EQ(pixel.depth, std::max(float(i), 5.5f)); });
}

TEST_P(PixelDecomposer, DoesNotSaturateWhatIsWrittenBehindASaturatingMove) {
    CPixelKernel kernel("dcl o0, color0 \n dcl c0 \n mov_sat o0, c0 \n add o0.x, c0, c0", Setup());
    kernel.constants[0] = Floats(3);
    // The move saturates 3 to 1, and x is then replaced by 3 + 3. If saturation were put off to
    // the output, x would be 1 as well.
    EXPECT_EQ(kernel.Run(8)[0].colors[0], Floats(6, 1, 1, 1));
}

TEST_P(PixelDecomposer, ReadsBackOutputsThatAnIndexPicked) {
    CPixelKernel kernel(R"(
        dcl v0, texcoord0, linear
        dcl o0-o1, color0
        dcl r0
        ftou r0, v0
        and r0, r0, 1
        mov o0, 0.0
        mov o1, 0.0
        mov o0[r0.x], v0)",
        Setup());
    kernel.inputs[0] = kNumbers;
    ForEachPixel(kernel, [](SPixel& pixel, uint32_t i) {
        // The lowest bit of the number picks the target, and the other one must keep the 0 written
        // before: pixel 5 leaves 5 in o1 and 0 in o0.
        EXPECT_EQ(pixel.colors, (CRegisters{{i % 2, Floats(float(i))}, {1 - i % 2, Floats(0)}}));
    });
}

TEST_P(PixelDecomposer, ClearsWithOneColourForSixteenPixels) {
    SSetup setup = Setup();
    // The kind isn't part of the text, so it is set on the shader object before compilation.
    setup.prepare = [](CShader& shader) {
        static_cast<CPixelShader&>(shader).GetInfo().kind = EPixelShaderKind::ReplicatedColor;
    };
    CPixelKernel kernel("dcl v0, color0, constant \n dcl o0, color0 \n mov o0, v0", setup);
    // This kind of kernel is made for one width only, so the test runs that one itself and looks
    // at a pixel in the second half.
    EXPECT_THAT(kernel.GetWidths(), testing::ElementsAre(16));
    kernel.inputs[0] = {Floats(0.25f, 0.5f, 2, -1)};
    EXPECT_EQ(kernel.Run(16)[11].colors[0], Floats(0.25f, 0.5f, 2, -1));
}

// ---- Fog

TEST_P(PixelDecomposer, BlendsFogFromEverySource) {
    using enum EFogTableMode;
    // The expected factor is 1 where the fog leaves the colour alone and 0 where it covers it.
    // Without a table mode the factor is the input itself, limited to 1; with one it is computed
    // from depth, w or the input.
    const struct {
        EFogTableMode mode;
        EFogSource source;
        uint32_t reg;
        float (*factor)(float i);
    } kCases[] = {
        {None, {}, 0, [](float i) { return std::min(i / 8, 1.0f); }},
        {None, {}, 5, [](float i) { return 1 - i / 32; }},
        {Linear, EFogSource::Depth, 0,
            [](float i) { return std::clamp(1.25f - i / 16, 0.0f, 1.0f); }},
        {Exponential, EFogSource::W, 0, [](float i) { return std::exp2(-2 * i / 4); }},
        {ExponentialSquared, EFogSource::Input, 5,
            [](float i) { return std::exp2(-std::pow(3 * (1 - i / 32), 2.0f)); }},
    };
    for (const auto& fog : kCases) {
        SKey key = CPixelKernel::MakeKey();
        key.hasFog = true;
        key.fogTableMode = fog.mode;
        key.fogSource = fog.source;
        key.fogRegister = fog.reg;
        key.fogComponent = 3;
        CPixelKernel kernel(std::string("dcl v0, specular0, default \n dcl o0, color0 \n dcl c1") +
                                kWaiting + "add o0, c1, r9",
            Setup(), key);
        kernel.onMessage = SampleZeros;
        kernel.constants[1] = Floats(8);
        // The fourth component carries the fog: i / 8 in v0, which the shader declares, and 1 - i
        // / 32 in v5, which it doesn't, so the fog must fetch that by itself.
        kernel.inputs = {
            {0, {.perX = Floats(0, 0, 0, 0.125f)}}, {5, {Floats(1), Floats(-1.0f / 32)}}};
        // First the colour of the fog, then the end and scale of the linear mode and the densities
        // of the two exponential ones. Pixel 12 has depth 0.75 and gets the linear factor 1.25 -
        // 0.75 = 0.5.
        kernel.fogParameters = {1, 2, 3, 0, 1.25f, 1, 0.25f, 3};
        for (uint32_t i = 0; i < 32; ++i) {
            kernel.depths.push_back(float(i) / 16);
            kernel.ws.push_back(2 * float(i));
        }
        ForEachPixel(kernel, [&](SPixel& pixel, uint32_t i) {
            // Goes from the fog's colour at factor 0 to the shader's 8 at factor 1: at 0.5 red is
            // (1 + 8) / 2 = 4.5. The exponential modes are not exact, hence the tolerance.
            for (uint32_t c = 0; c < 3; ++c)
                EXPECT_NEAR(
                    pixel.colors[0][c], std::lerp(float(c) + 1, 8.0f, fog.factor(float(i))), 1e-4);
            // Fog changes the three colours and leaves alpha as the shader wrote it.
            EXPECT_EQ(pixel.colors[0][3], 8);
        });
    }
}

// The shader has no colour to blend, and its depth must not be taken for one.
TEST_P(PixelDecomposer, LeavesADepthAloneInFog) {
    SKey key = CPixelKernel::MakeKey();
    key.hasFog = true;
    CPixelKernel kernel("dcl o0.x, depth0 \n mov o0.x, 0.25", Setup(), key);
    kernel.fogParameters = {9, 9, 9};
    EXPECT_EQ(kernel.Run(8)[0].depth, 0.25f);
}

// ---- Samples

// The other branch runs first or second and has many values of its own.
TEST_P(PixelDecomposer, SamplesInABranchWithTheCoordinatesOfAllNeighbours) {
    // The sampler compares the coordinates of neighbours to choose a level of detail, so it needs
    // those of the odd pixels too, although only the even ones take this branch.
    const std::string sample = "sample r1, -r0.yxxx, t0, s0 \n sample r2, r0.xxxx, t0, s0";
    // Overwrites r0 to r2 for the odd pixels. Where this branch comes first, their coordinates for
    // the samples would be lost unless they are kept elsewhere.
    const std::string other = "mad r1, r1, r1, v0 \n mad r2, r1.wzyx, r1, 3.0 \n add r0, r2, r1";
    // Both arrangements send the even pixels to the samples and the odd ones to the other branch;
    // only the order of the code differs.
    for (const std::string& branches : {"if_nz r3.x \n" + other + "\n else \n" + sample,
             "if_z r3.x \n" + sample + "\n else \n" + other}) {
        CPixelKernel kernel(R"(
            dcl v0, texcoord0, linear
            dcl o0, color0
            dcl t0, 2d
            dcl s0
            dcl r0-r3
            mul r0, v0, (2.0, 3.0, 0.0, 0.0)
            add r1, v0, 1.0
            ftou r3, v0
            and r3, r3, 1
            )" + branches + "\n endif \n mad o0, r1, r2, r0",
            Setup());
        kernel.inputs[0] = kNumbers;
        for (const uint32_t width : kernel.GetWidths()) {
            std::vector<std::vector<float>> asked;
            kernel.onMessage = [&](const eu::SMessage& message) {
                if (!SampleZeros(message))
                    return false;
                // A header takes up a register of its own in front of the coordinates, which then
                // begin one register later.
                const uint32_t header = message.descriptor >> 19 & 1;
                asked.emplace_back();
                for (uint32_t i = 0; i < 2 * width; ++i)
                    asked.back().push_back(message.Get<float>(header + i / 8, i % 8));
                return true;
            };
            kernel.Run(width);
            const auto ramps = [&](float u, float v) {
                std::vector<float> values;
                // A message holds u for all pixels and then v for all pixels. Pixel 5 of 8 has u
                // at place 5 and v at place 13; for the first sample these are -15 and -10.
                for (uint32_t i = 0; i < 2 * width; ++i)
                    values.push_back((i < width ? u : v) * float(i % width));
                return values;
            };
            // Each coordinate must be right for each pixel, whichever branch it takes. The two
            // samples may be sent in either order.
            EXPECT_THAT(asked, testing::UnorderedElementsAre(ramps(-3, -2), ramps(2, 2)))
                << kernel.List(width);
        }
    }
}

// ---- Discards

TEST_P(PixelDecomposer, DiscardsThePixelsThatItIsAskedTo) {
    // r0 is the pixel's number as an integer, p0 holds in x for odd ones and in y below 4.
    const struct {
        // One matching component is enough for texkill, and a predicate holds for each component
        // separately: with (p0.xxyy), 5 dies by x as it is odd and 2 by z as it is below 4, while
        // 6 and 12 fail their predicates. The loop counts from 0 up to the pixel's number less
        // one, so it meets 5 only for pixels above 5.
        const char* text;
        bool (*dies)(uint32_t i);
    } kCases[] = {
        {"discardc_gt v0.x, 5.0", [](uint32_t i) { return i > 5; }},
        {"discardc_lt -v0.x, -9.0", [](uint32_t i) { return i > 9; }},
        {"idiscardc_le r0.x, 2", [](uint32_t i) { return i <= 2; }},
        {"udiscardc_ne r0.x, 3", [](uint32_t i) { return i != 3; }},
        {"discard_z r0.x", [](uint32_t i) { return i == 0; }},
        {"discard_nz r1.x", [](uint32_t i) { return i % 2 == 1; }},
        {"discard_nz p0.yyyy", [](uint32_t i) { return i < 4; }},
        {"discard_z p0.xxxx", [](uint32_t i) { return i % 2 == 0; }},
        {"texkill_eq v0, (1.0, 4.0, 6.0, 13.0)",
            [](uint32_t i) { return i == 1 || i == 4 || i == 6 || i == 13; }},
        {"(p0.x) discardc_gt v0.x, 2.0", [](uint32_t i) { return i > 2 && i % 2; }},
        {"(!p0.x) discard_nz r0.x", [](uint32_t i) { return i && i % 2 == 0; }},
        {"(p0.xxyy) texkill_eq v0, (5.0, 6.0, 2.0, 12.0)",
            [](uint32_t i) { return i == 5 || i == 2; }},
        {"iifc_gt r0.x, 4 \n discard_nz r1.x \n endif", [](uint32_t i) { return i > 4 && i % 2; }},
        {"iifc_gt r0.x, 4 \n (p0.x) texkill_ge v0, 0.0 \n else \n discard_z r0.x \n endif",
            [](uint32_t i) { return (i > 4 && i % 2) || i == 0; }},
        {"iifc_gt r0.x, 4 \n discard_nz r1.x \n else \n discard_z r0.x \n endif",
            [](uint32_t i) { return (i > 4 && i % 2) || i == 0; }},
        {"rep r1.y, 0, r0.x, 1 \n idiscardc_eq r1.y, 5 \n endrep",
            [](uint32_t i) { return i > 5; }},
    };
    for (const auto& [text, dies] : kCases) {
        SCOPED_TRACE(text);
        CPixelKernel kernel(std::string(R"(
            dcl v0, texcoord0, linear
            dcl o0, color0
            dcl r0-r1
            ftoi r0, v0
            and r1, r0, 1
            isetp_ne p0.x, r1, 0
            isetp_lt p0.y, r0, 4
            )") + text + "\n mov o0, v0",
            Setup());
        kernel.inputs[0] = kNumbers;
        // Pixel 7 is dead from the start, and no discard may bring it back, not even one whose
        // condition doesn't hold for it.
        kernel.covered = ~(1u << 7);
        ForEachPixel(kernel, [&](SPixel& pixel, uint32_t i) {
            EXPECT_EQ(pixel.isAlive, !dies(i) && i != 7);
            // A pixel that is not alive must not have written its colour either.
            EXPECT_EQ(pixel.colors[0], Floats(pixel.isAlive ? float(i) : 0));
        });
    }
}

TEST_P(PixelDecomposer, DiscardsInAFunctionThatBothBranchesCall) {
    // Runs with the usual setup and with kAsWritten, since both have to handle a function with two
    // callers. Pixels above 4 compare with 6 and the others with 1, so a discard that mixed up the
    // callers' pixels would hit the wrong ones.
    for (const SSetup& setup : {Setup(), SSetup{GetParam(), {}, shader_run::kAsWritten}}) {
        CPixelKernel kernel(R"(
            dcl v0, texcoord0, linear
            dcl o0, color0
            dcl r0
            ifc_gt v0.x, 4.0
                mov r0, 6.0
                call l1
            else
                mov r0, 1.0
                call l1
            endif
            mov o0, v0
            ret
            label l1
            discardc_eq v0.x, r0.x
            ret)",
            setup);
        kernel.inputs[0] = kNumbers;
        ForEachPixel(
            kernel, [](SPixel& pixel, uint32_t i) { EXPECT_EQ(pixel.isAlive, i != 1 && i != 6); });
    }
}

TEST_P(PixelDecomposer, EndsEarlyOnceAllPixelsAreDead) {
    // The discard stands once in the open and once inside a branch, where the pixels outside the
    // branch must be counted as well before the thread may end.
    for (const char* discard :
        {"texkill_lt v0, c0", "ifc_lt v0.x, c0.x \n discard_nz 1 \n endif"}) {
        std::string text =
            std::string("dcl v0, texcoord0, linear \n dcl c0 \n dcl o0-o1, color0 \n") + discard +
            kWaiting;
        // Eight additions of the pixel's number follow the samples, so a pixel that survives shows
        // 8 times its number.
        for (uint32_t i = 0; i < 8; ++i)
            text += "add r9, r9, v0 \n";
        CPixelKernel kernel(text + "mov o0, r9 \n mov o1, v0", Setup());
        kernel.inputs[0] = kNumbers;
        for (const uint32_t width : {8u, 16u}) {
            // With a limit of width - 1 just the last pixel survives and the samples must be sent;
            // with a limit of width nobody is left and none may be.
            for (const uint32_t dead : {width - 1, width}) {
                uint32_t samples = 0;
                kernel.onMessage = [&](const eu::SMessage& message) {
                    return SampleZeros(message) && ++samples;
                };
                kernel.constants[0] = Floats(float(dead));
                SPixel last = kernel.Run(width).back();
                EXPECT_EQ(samples != 0, dead < width) << discard;
                EXPECT_EQ(last.isAlive, dead < width);
                // The survivor's number is width - 1, which equals the limit in that case.
                EXPECT_EQ(last.colors[0], Floats(last.isAlive ? 8 * float(dead) : 0));
            }
        }
    }
}

// ---- From generation 7 on

TEST_P(PixelDecomposer, EvaluatesAnInputWhereTheInterpolatorSays) {
    constexpr uint32_t kInterpolator = 11;
    const struct {
        const char* text;
        uint32_t messageType;
    } kCases[] = {{"eval_offset r0.xz, v0.yyzw, (3, -2, 0, 0)", 0},
        {"eval_sample r0.xz, v0.yyzw, 2", 1}, {"eval_centroid r0.xz, v0.yyzw", 2},
        {"eval_offset r0.xz, v0.yyzw, c0.wy", 3}};
    // The type in the message tells the kinds of evaluation apart. An offset written as a constant
    // in the text and one read from a register are different types, 0 and 3.
    for (const auto& [text, messageType] : kCases) {
        CPixelKernel kernel(std::string("dcl v0, texcoord0, linear \n dcl c0 \n dcl r0 \n dcl o0, "
                                        "color0 \n mov r0, 9.0 \n") +
                                text + "\n mov o0, r0",
            Setup());
        // Generation 6 has to refuse the shader as a whole; there is no kernel to run then.
        if (GetParam() == kGeneration6) {
            EXPECT_EQ(kernel.GetResult(), kInvalidRequest);
            continue;
        }
        kernel.constants[0] = Ints(0, 5, 0, 6);
        kernel.inputs[0] = {Floats(0), Floats(1, 2, 3, 4), Floats(1000)};
        kernel.onMessage = [&](const eu::SMessage& message) {
            if (message.function != kInterpolator)
                return false;
            // The answer has two registers for each eight pixels, so four registers mean two
            // halves.
            const uint32_t halves = uint32_t(message.response.size()) / (2 * eu::kRegisterSize);
            EXPECT_EQ(message.descriptor >> 12 & 3, messageType);
            for (uint32_t i = 0; i < 8 * halves; ++i) {
                // Each half answers with its first coordinates and then its second ones: pixel 9
                // is at place 1 of registers 2 and 3.
                message.Respond(i / 8 * 2, i % 8, float(i));
                message.Respond(i / 8 * 2 + 1, i % 8, 1.0f);
                if (messageType == 3) {
                    // Offsets are laid out otherwise than the answer: the first ones of all
                    // pixels, then the second ones. The swizzle wy of (0, 5, 0, 6) makes them 6
                    // and 5.
                    EXPECT_EQ(message.Get<int32_t>(0, i), 6);
                    EXPECT_EQ(message.Get<int32_t>(halves, i), 5);
                }
            }
            return true;
        };
        ForEachPixel(kernel, [](SPixel& pixel, uint32_t i) {
            // The second coordinate is 1 throughout and adds 1000. The swizzle puts y into x and
            // keeps z, so the slopes are 2 and 3; the components outside the mask keep their 9.
            EXPECT_EQ(pixel.colors[0], Floats(1000 + 2 * float(i), 9, 1000 + 3 * float(i), 9));
        });
    }
}

TEST(PixelDecomposerOfGeneration7, FencesTheCachesThatItsResourcesAreWrittenThrough) {
    constexpr uint32_t kRenderCache = 5, kDataCache = 10, kFence = 7;
    // The texture is written through the render cache and the raw buffer through the data cache. A
    // shader without either must send no fence at all.
    const std::pair<const char*, std::vector<uint32_t>> kCases[] = {{"", {}},
        {"dcl u0, 2d", {kRenderCache}}, {"dcl u1, buffer, raw", {kDataCache}},
        {"dcl u0, 2d \n dcl u1, buffer, raw", {kRenderCache, kDataCache}}};
    for (const auto& [declarations, expected] : kCases) {
        CPixelKernel kernel(std::string(declarations) + "\n sync_sub8");
        std::vector<uint32_t> fenced;
        kernel.onMessage = [&](const eu::SMessage& message) {
            // The type is in bits 14 to 17 of the descriptor, while the function tells which cache
            // is meant, so the latter is what gets recorded.
            const bool isFence = (message.descriptor >> 14 & 0xF) == kFence;
            if (isFence)
                fenced.push_back(message.function);
            return isFence;
        };
        kernel.Run(8);
        // Each cache has to be fenced exactly once, in either order.
        EXPECT_THAT(fenced, testing::UnorderedElementsAreArray(expected)) << declarations;
    }
}

} // namespace
} // namespace shader_run
