// What a pixel shader asks the sampler, and what it makes of the answers.
#include <cmath>
#include <set>

#include "dovr3d/compiler/translators/serial/sampled_run.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace shader_run;
using enum ESampleParameter;
using Message = ESamplerMessage;
using CValues = std::map<ESampleParameter, float>;

// Those that are not named must be 0.
void ExpectParameters(const SQuestion& question, CValues wanted) {
    // Adds 0 for what was sent but not named, and leaves wanted values alone. With {U, 8} wanted
    // and U and V sent, V must be 0. A wanted parameter that was not sent reads as 0 and fails
    // unless 0 is wanted.
    for (const auto& [parameter, bits] : question.parameters)
        wanted.emplace(parameter, 0);
    for (const auto& [parameter, value] : wanted)
        EXPECT_NEAR(question.Get(parameter), value, 1e-4) << "parameter " << int(parameter);
}
void ExpectNear(const SVector& found, const SVector& wanted) {
    for (uint32_t c = 0; c < 4; ++c)
        EXPECT_NEAR(found[c], wanted[c], 2e-3) << found;
}

using PixelSamples = EachGeneration;
INSTANTIATE_TEST_SUITE_P(Generations, PixelSamples, testing::ValuesIn(kGenerations));

// r0 is (8, -4, 1, 2) and r1 (3, 5, 7, 9), all times one more than the pixel's number.
TEST_P(PixelSamples, SendWhatTheOpcodeAndTheResourceNeed) {
    // The values in growing are multiplied by the pixel's number plus one, while fixed holds
    // constants and quotients from which that factor cancels out.
    struct SCase {
        const char* dimension;
        const char* opcode;
        const char* further; // sources
        Message message;
        CValues growing; // with the pixel's number
        CValues fixed{};
        bool needsGeneration7 = false;
    };
    const CValues plane = {{U, 8}, {V, -4}};
    // r0.xy / r0.w is (8, -4) / 2 for each pixel. Likewise a reference from r1.x becomes 3 / 2 =
    // 1.5 in the rows with _p, while an array's layer is not divided.
    const CValues projected = {{U, 4}, {V, -2}};
    // A cube's direction is divided by its largest magnitude: (8, -4, 1) / 8. Dividing by w first
    // would change nothing, so sample_p wants the same.
    const CValues direction = {{U, 1}, {V, -0.5f}, {R, 0.125f}};
    const SCase cases[] = {
        {"1d", "sample", "", Message::Sample, {{U, 8}}},
        {"2d", "sample", "", Message::Sample, plane},
        {"1darray", "sample", "", Message::Sample, plane},
        {"3d", "sample", "", Message::Sample, {{U, 8}, {V, -4}, {R, 1}}},
        {"cube", "sample", "", Message::Sample, {}, direction},
        {"cubearray", "sample", "", Message::Sample, {{Fourth, 2}}, direction},
        {"2d", "sample_b", "", Message::SampleWithBias, {{U, 8}, {V, -4}, {Level, 2}}},
        {"2darray", "sample_l", "", Message::SampleLevel, {{U, 8}, {V, -4}, {R, 1}, {Level, 2}}},
        {"2d", "sample_p", "", Message::Sample, {}, projected},
        {"2darray", "sample_p", "", Message::Sample, {{R, 1}}, projected},
        {"cube", "sample_p", "", Message::Sample, {}, direction},
        {"2d", "sample_b_p", ", r1.y", Message::SampleWithBias, {{Level, 5}}, projected},
        {"2d", "sample_l_p", ", -r1.z", Message::SampleLevel, {{Level, -7}}, projected},
        {"2d", "sample_c", ", r1.y", Message::Compare, {{U, 8}, {V, -4}, {Reference, 5}}},
        {"2d", "sample_c", ", 0.5", Message::Compare, plane, {{Reference, 0.5f}}},
        {"2d", "sample_c_lz", ", r1.x", Message::CompareLevel, {{U, 8}, {V, -4}, {Reference, 3}}},
        {"1d", "sample_c_b", ", r1.x", Message::CompareWithBias,
            {{U, 8}, {Reference, 3}, {Level, 2}}},
        {"cubearray", "sample_c_l", ", -r1.x", Message::CompareLevel,
            {{Fourth, 2}, {Reference, -3}, {Level, 2}}, direction},
        {"1d", "sample_c_p", ", r1.x", Message::Compare, {}, {{U, 4}, {Reference, 1.5f}}},
        {"1d", "sample_c_b_p", ", r1.w, r1.x", Message::CompareWithBias, {{Level, 9}},
            {{U, 4}, {Reference, 1.5f}}},
        {"1d", "sample_c_l_p", ", r1.w, r1.x", Message::CompareLevel, {{Level, 9}},
            {{U, 4}, {Reference, 1.5f}}},
        {"2d", "sample_g", ", r1, -r1.zw", Message::SampleWithGradients,
            {{U, 8}, {V, -4}, {UAlongX, 3}, {VAlongX, 5}, {UAlongY, -7}, {VAlongY, -9}}},
        {"1darray", "sample_g", ", r1, r1.y", Message::SampleWithGradients,
            {{U, 8}, {V, -4}, {UAlongX, 3}, {UAlongY, 5}}},
        {"3d", "sample_g", ", r1, 1.0", Message::SampleWithGradients,
            {{U, 8}, {V, -4}, {R, 1}, {UAlongX, 3}, {VAlongX, 5}, {RAlongX, 7}},
            {{UAlongY, 1}, {VAlongY, 1}, {RAlongY, 1}}},
        {"2d", "gather4", "", Message::Gather, plane},
        {"2d", "gather4_c", ", r1.x", Message::GatherCompare, {{U, 8}, {V, -4}, {Reference, 3}}, {},
            true},
    };
    for (const SCase& c : cases) {
        CSampledRun run(
            c.dimension, c.opcode + std::string(" r4, r0, t2, s3") + c.further, GetSetup());
        if (c.needsGeneration7 && IsGeneration6()) {
            EXPECT_EQ(run.GetResult(), kInvalidRequest);
            continue;
        }
        // One more than the number, so that pixel 0 too has a w to divide by and a direction that
        // is not zero.
        run.Fill(0,
            [](uint32_t i) { return Floats(8.0f * (i + 1), -4.0f * (i + 1), i + 1, 2 * (i + 1)); });
        run.Fill(1,
            [](uint32_t i) { return Floats(3 * (i + 1), 5 * (i + 1), 7 * (i + 1), 9 * (i + 1)); });
        SCOPED_TRACE(c.dimension);
        run.Check([&](uint32_t i, SVector r4, SVector) {
            ASSERT_EQ(run.questions[i].size(), 1u);
            const SQuestion& question = run.questions[i][0];
            EXPECT_EQ(question.message, c.message);
            // Resources go by their place in the binding table, samplers by the number in the
            // register's name.
            EXPECT_EQ(question.surface, run.GetProgram().GetResourceBindingIndex(2));
            EXPECT_EQ(question.sampler, 3u);
            CValues wanted = c.fixed;
            for (const auto& [parameter, value] : c.growing)
                wanted[parameter] = value * (i + 1);
            ExpectParameters(question, wanted);
            EXPECT_EQ(r4, run.GetUsualTexel(i));
        });
    }
}

TEST_P(PixelSamples, TheResourcesSwizzlePicksForTheDestinationsMask) {
    for (const char* opcode : {"sample r4.xz, r4+(1, -2, 3), t2.wxyy, s3",
             "sample_g r4.xz, r4+(1, -2, 3), t2.wxyy, s3, r4, r4"}) {
        for (const auto& flags :
            {std::vector<EAdapterFlag>{}, {EAdapterFlag::SampleAllComponents}}) {
            CSampledRun run("2d", opcode, GetSetup(flags));
            run.Fill(4, [](uint32_t) { return Floats(1, 2, 3, 4); });
            run.Check([&](uint32_t i, SVector r4, SVector) {
                // r4 is both address and destination. The mask takes the first and third letters
                // of wxyy, so r4.x gets the texel's w and r4.z its y, while r4.y and r4.w keep 2
                // and 4.
                EXPECT_EQ(r4, Floats(400 + i, 2, 200 + i, 4));
                // Offsets take four bits each: 1 is 1, -2 is E, and the third stays 0, as a 2d
                // resource has no such axis. Answer strips the bits for dropped components, so the
                // flag makes no difference to this value.
                EXPECT_EQ(run.questions[i].at(0).header, 0x1E0u);
            });
        }
    }
    CSampledRun run("2d", "sample r4.y, r0, t2.z, s3\nsample_sat r4.w, -r0, t2, s3", GetSetup());
    // t2.z repeats z, so r4.y is 300 + i. The second sample's w of 400 + i saturates to 1, and x
    // and z keep the 0 of the unfilled r4.
    run.Expect([](uint32_t i) { return Floats(0, 300 + i, 0, 1); });
}

TEST_P(PixelSamples, OnlyThePixelsInABranchAsk) {
    CSampledRun run("2d", R"(
        and r1.x, r9.x, 1
        if_nz r1.x
            sample_l r4, r0, t2, s3
        else
            sample_g r4.x, r0, t2.y, s3, r0, r0
        endif)",
        GetSetup());
    run.Check([&](uint32_t i, SVector r4, SVector) {
        // A pixel that also asked in the branch it does not take would have two questions. Odd
        // pixels take the first branch; even ones get the texel's y in r4.x and keep 0 elsewhere.
        EXPECT_EQ(run.questions[i].size(), 1u);
        EXPECT_EQ(r4, i % 2 ? run.GetUsualTexel(i) : Floats(200 + i, 0, 0, 0));
    });
}

TEST_P(PixelSamples, GradientsOfACubeAreThoseOnItsFace) {
    // Where a direction meets the cube.
    const auto project = [](std::array<double, 3> d) -> std::array<double, 3> {
        // The axis of largest magnitude picks the face. The result is u, v and the face's number,
        // which is one higher for a negative axis. Pixel 0 has (4, -2, 3): u = -3 / 4, v = 2 / 4,
        // face 0.
        const double x = std::abs(d[0]), y = std::abs(d[1]), z = std::abs(d[2]);
        if (x > y && x > z)
            return {-d[2] / d[0], -d[1] / x, d[0] < 0 ? 1.0 : 0};
        if (y > z)
            return {d[0] / y, d[2] / d[1], d[1] < 0 ? 3.0 : 2};
        return {d[0] / d[2], -d[1] / z, d[2] < 0 ? 5.0 : 4};
    };
    for (const char* dimension : {"cube", "cubearray"}) {
        CSampledRun run(dimension, "sample_g r4, r0, t2, s3, r1, r1.zxy", GetSetup());
        run.Fill(0, [](uint32_t i) {
            SVector direction = Floats(1, -2, 3, 7);
            // Pixels 0 and 1 get their long axis in x, 2 and 3 in y, 4 and 5 in z, so six pixels
            // cover the six faces. Both 4 and -5 exceed the other components in magnitude, which
            // leaves no doubt about the face.
            direction.bits[i % 6 / 2] = std::bit_cast<uint32_t>(i % 2 ? -5.0f : 4.0f);
            return direction;
        });
        run.Fill(1, [](uint32_t) { return Floats(0.1f, 0.3f, -0.7f, 0); });
        run.Check([&](uint32_t i, SVector, SVector) {
            // The wanted gradients are difference quotients. They need doubles, as a float near 4
            // would lose most of a step this small, and the step is too short to leave the face.
            constexpr double kStep = 1e-6;
            const SVector d = run.At(i, 0), g = run.At(i, 1);
            const auto step = [&](uint32_t first) {
                return project({d[0] + kStep * g[first], d[1] + kStep * g[(first + 1) % 3],
                    d[2] + kStep * g[(first + 2) % 3]});
            };
            // step(2) starts at g's z and wraps round, which is the r1.zxy of the second gradient.
            const auto here = project({d[0], d[1], d[2]}), right = step(0), below = step(2);
            const SQuestion& question = run.questions[i].at(0);
            for (const auto& [parameter, value] : {std::pair(U, here[0]), {V, here[1]},
                     {R, here[2]}, {Fourth, std::string_view(dimension) == "cube" ? 0.0 : 7},
                     {UAlongX, (right[0] - here[0]) / kStep},
                     {VAlongX, (right[1] - here[1]) / kStep},
                     {UAlongY, (below[0] - here[0]) / kStep},
                     {VAlongY, (below[1] - here[1]) / kStep}})
                EXPECT_NEAR(question.Get(parameter), value, 1e-4) << int(parameter);
        });
    }
}

TEST_P(PixelSamples, AComparisonWithGradientsFindsItsOwnLevel) {
    CSampledRun run("2d", "sample_c_g r4, r0, t2, s3, r1, r1.zw, r0.z", GetSetup());
    run.Fill(0, [](uint32_t) { return Floats(1, 2, 3, 4); });
    // In texels (3, 4) times the pixel's number, and (16, 0).
    run.Fill(1, [](uint32_t i) { return Floats(3 * i / 64.0f, 4 * i / 16.0f, 0.25f, 0); });
    run.answer = [](uint32_t, const SQuestion&) { return Ints(64, 16, 0, 7); };
    run.Check([&](uint32_t i, SVector, SVector) {
        // Question 0 asks for the size, which is answered with 64 by 16. The level is log2 of the
        // longer gradient in texels: pixel 3 has 15 and 16, so 4; pixel 4 has 20 and 16, so about
        // 4.32.
        ExpectParameters(run.questions[i].at(1),
            {{U, 1}, {V, 2}, {Reference, 3}, {Level, std::log2(std::max(5.0f * i, 16.0f))}});
    });
}

TEST_P(PixelSamples, GathersTakeAComponentAndOffsetsOfEachPixel) {
    CSampledRun run("2darray", "gather4_po_c r4, r0, r1, t2, s3.z, r0.w", GetSetup());
    if (IsGeneration6()) {
        EXPECT_EQ(run.GetResult(), kInvalidRequest);
        return;
    }
    run.Fill(0, [](uint32_t) { return Floats(1, 2, 3, 4); });
    run.Fill(1, [](uint32_t i) { return Ints(i, -int(i), 0, 0); });
    run.Check([&](uint32_t i, SVector r4, SVector) {
        const SQuestion& question = run.questions[i].at(0);
        EXPECT_EQ(question.message, Message::GatherCompareWithOffsets);
        // s3.z picks component 2. The header holds no offsets, as those go with each pixel as
        // integer parameters.
        EXPECT_EQ(question.header, PackSampleHeader({}, 2));
        EXPECT_EQ(
            Floats(question.Get(U), question.Get(V), question.Get(R), question.Get(Reference)),
            run.At(i, 0));
        EXPECT_EQ(Ints(question.GetBits(OffsetU), question.GetBits(OffsetV), 0, 0), run.At(i, 1));
        EXPECT_EQ(r4, run.GetUsualTexel(i));
    });
}

TEST_P(PixelSamples, SomeAdaptersNeedTheLayerClamped) {
    CSampledRun run("2darray", "sample r4, r0, t2, s3", GetSetup({EAdapterFlag::ClampArraySlice}));
    run.Fill(0, [](uint32_t i) { return Floats(600, 600, 100 * i, 0); });
    run.Check([&](uint32_t i, SVector, SVector) {
        // Pixel 5 keeps layer 500, while pixel 6 gets 511 for its 600. U and V are also 600 and
        // must pass unclamped.
        ExpectParameters(
            run.questions[i].at(0), {{U, 600}, {V, 600}, {R, std::min(100 * i, 511u)}});
    });
}

TEST_P(PixelSamples, IndicesPickResourceAndSamplerFromGeneration7On) {
    CSampledRun run("2d", R"(
        dcl t3-t5, 2d
        dcl s4-s5
        iifc_ge r9.x, 5
            sample_l(2d) r4, r0, t0[r1.x + 3], s0[r1.y + 3]
        endif)",
        GetSetup());
    if (IsGeneration6()) {
        EXPECT_EQ(run.GetResult(), kInvalidRequest);
        return;
    }
    // Indices 1 and 2 lead to t4 and s5. Pixels outside the branch hold 99, far beyond the
    // declared registers, and that must not become the index of the message.
    run.Fill(1, [](uint32_t i) { return i >= 5 ? Ints(1, 2, 0, 0) : Ints(99); });
    run.Check([&](uint32_t i, SVector, SVector) {
        ASSERT_EQ(run.questions[i].size(), i >= 5);
        for (const SQuestion& question : run.questions[i]) {
            EXPECT_EQ(question.surface, run.GetProgram().GetResourceBindingIndex(4));
            EXPECT_EQ(question.sampler, 5u);
        }
    });
}

// ---- The sampler's state in the kernel

TEST_P(PixelSamples, ABiasIsDroppedForASamplerWithoutLevels) {
    auto key = CPixelKernel::MakeKey();
    // One bit a sampler, so this is s3. With it set the message must be the plain one, although
    // the opcode has a bias.
    key.samplersWithoutMips = 1 << 3;
    CSampledRun run("2d", "sample_b r4, r0, t2, s3", GetSetup(), key);
    run.Check([&](uint32_t i, SVector, SVector) {
        EXPECT_EQ(run.questions[i].at(0).message, Message::Sample);
    });
}

TEST_P(PixelSamples, AChromaKeyKillsWhatMatchesOrAllElse) {
    constexpr uint32_t kKept = 0x5A3CF0A7;
    for (const uint32_t isInverted : {0, 1}) {
        auto key = CPixelKernel::MakeKey();
        key.chromaKeySamplers = 1 << 3;
        // Two bits a sampler: those of s3 start at bit 6, and 1 there turns the key round.
        key.chromaKeyIndices = isInverted << 2 * 3;
        CSampledRun run("2d", "sample r4, r0, t2, s3", GetSetup(), key);
        run.keptPixels = kKept;
        run.Expect([&](uint32_t i) {
            // The mask's lowest digit is 7, so pixel 0 is kept and pixel 3 is not. Inverted, pixel
            // 3 shows its texel and pixel 0 stays zero.
            return (kKept >> i & 1) != isInverted ? run.GetUsualTexel(i) : SVector{};
        });
    }
}

TEST_P(PixelSamples, VideoComesOutAsRedGreenAndBlue) {
    // Cr, Y, Cb of black, white and the two standards' red.
    for (const auto& [isHighDefinition, red] :
        {std::pair(0, Floats(0.9412f, 0.3196f, 0.3523f, 0.5f)),
            {1, Floats(0.9412f, 0.2456f, 0.3993f, 0.5f)}}) {
        auto key = CPixelKernel::MakeKey();
        key.yuvSamplers = 1 << 3;
        // Set for BT.709 and clear for BT.601. They weigh red differently, so its Y is 0.2456 in
        // the first and 0.3196 in the second.
        key.bt709Samplers = isHighDefinition << 3;
        CSampledRun run("2d", "sample r4, r0, t2, s3", GetSetup(), key);
        // Video white is 235 / 255, about 0.92, so 0.95 lies above it and has to be cut off at 1.
        // The fourth component is alpha and passes through unchanged.
        const SVector texels[] = {
            Floats(0.5f, 0.0625f, 0.5f, 1), Floats(0.5f, 0.95f, 0.5f, 0), red};
        const SVector colors[] = {Floats(0, 0, 0, 1), Floats(1, 1, 1, 0), Floats(1, 0, 0, 0.5f)};
        run.answer = [&](uint32_t i, const SQuestion&) { return texels[i % 3]; };
        run.Check([&](uint32_t i, SVector r4, SVector) { ExpectNear(r4, colors[i % 3]); });
    }
}

TEST_P(PixelSamples, TheKernelComparesAndBlendsForASamplerThatCannot) {
    if (IsGeneration6())
        return;
    constexpr uint32_t kLessEqual = 4;
    for (const uint32_t isLinear : {0, 1}) {
        auto key = CPixelKernel::MakeKey();
        key.specialization = {
            .isValid = 1, .sampler = 3, .comparison = kLessEqual, .filter = isLinear};
        const SSetup setup = GetSetup({EAdapterFlag::EmulateSamplerComparison});
        CSampledRun run("2d", "sample_c_lz r4.x, r0, t2, s3, r1.x", setup, key);
        // A quarter of the way to the right, three quarters down.
        run.Fill(0, [](uint32_t) { return Floats(2.75f / 8, 1.25f / 4, 0, 0); });
        // The reference exceeds 1 from pixel 5 on and must be clamped: unclamped, pixel 6 would
        // reach the texel of 1.5.
        run.Fill(1, [](uint32_t i) { return Floats(i / 4.0f); });
        run.answer = [](uint32_t, const SQuestion& question) {
            // The size of 8 by 4 makes the address (2.75, 1.25) in texels, which is 0.25 and 0.75
            // past the centre of the upper left one.
            return question.message == Message::ResourceInfo ? Ints(8, 4, 0, 1)
                                                             : Floats(0.25f, 0.5f, 0.75f, 1.5f);
        };
        // Where the comparison holds between texel and reference, which ends at 1, it is dark.
        run.Check([&](uint32_t i, SVector r4, SVector) {
            // A gather answers from the lower left texel round to the upper left, so the weights
            // are 9, 3, 1 and 3 sixteenths. Pixel 2 has the reference 0.5: texels 0.25 and 0.5 are
            // dark, which leaves (1 + 3) / 16 = 0.25. Without blending the first texel decides
            // alone.
            const float blended = (9 * (i < 1) + 3 * (i < 2) + (i < 3) + 3) / 16.0f;
            EXPECT_FLOAT_EQ(r4[0], isLinear ? blended : i < 1);
        });
    }
}

TEST_P(PixelSamples, SomeAdaptersNeedOffsetsAddedToTheAddress) {
    CSampledRun run("2d", R"(
        gather4 r4.x, r0+(1, -2, 0), t2, s3
        dcl s4
        gather4 r4.y, r0+(0, 3, 0), t2, s4
        sample_c_lz r4.z, r0+(-4, 0, 0), t2, s3, 0.0)",
        GetSetup({EAdapterFlag::KernelAddsTexelOffsets}));
    run.Fill(0, [](uint32_t i) { return Floats(i, 1, 0, 0); });
    run.answer = [](uint32_t, const SQuestion&) { return Ints(8, 4, 1, 1); };
    run.Check([&](uint32_t i, SVector, SVector) {
        std::set<std::pair<float, float>> places;
        for (const SQuestion& question : run.questions[i]) {
            // The offsets must be gone from the header, or they would count twice.
            EXPECT_EQ(question.header, 0u);
            places.emplace(question.Get(U) - i, question.Get(V));
        }
        // An offset is divided by the size, 8 by 4: (1, -2) gives 1 / 8 and 1 - 2 / 4 = 0.5, (0,
        // 3) gives 0 and 1.75, (-4, 0) gives -0.5 and 1. In a set the order of the three does not
        // matter.
        EXPECT_EQ(places, (decltype(places){{0.125f, 0.5f}, {0, 1.75f}, {-0.5f, 1}}));
    });
}

// ---- Loads and questions

TEST_P(PixelSamples, LoadsSendIntegers) {
    struct SCase {
        const char* dimension;
        std::map<ESampleParameter, uint32_t> wanted;
    };
    for (const SCase& c : {SCase{"buffer", {{U, 1}}}, {"1d", {{U, 1}, {Level, 4}}},
             {"2darray", {{U, 1}, {V, 2}, {R, 3}, {Level, 4}}}}) {
        CSampledRun run(c.dimension, "ld r4, r0, t2.wzyx", GetSetup());
        // A level comes from w, hence the factor 4 in the table. A buffer takes x alone.
        run.Fill(0, [](uint32_t i) { return Ints(i, 2 * i, 3 * i, 4 * i); });
        run.Check([&](uint32_t i, SVector r4, SVector) {
            const SQuestion& question = run.questions[i].at(0);
            EXPECT_EQ(question.message, Message::Load);
            for (const ESampleParameter parameter : {U, V, R, Level})
                EXPECT_EQ(question.GetBits(parameter),
                    c.wanted.contains(parameter) ? c.wanted.at(parameter) * i : 0);
            EXPECT_EQ(r4, Floats(400 + i, 300 + i, 200 + i, 100 + i));
        });
    }
}

TEST_P(PixelSamples, ASampleOfATexelIsFoundThroughItsControlWordFromGeneration7On) {
    CSampledRun run("2d", "ld_ms r4, r0, t2, r0.z", GetSetup());
    run.Fill(0, [](uint32_t i) { return Ints(i, 2 * i, i % 4, 0); });
    run.Check([&](uint32_t i, SVector r4, SVector) {
        // From generation 7 on, the first question fetches the control word. It gets the usual
        // answer, whose first value, 100 + i, must come back as a parameter of the load.
        ASSERT_EQ(run.questions[i].size(), IsGeneration6() ? 1u : 2u);
        const SQuestion& last = run.questions[i].back();
        EXPECT_EQ(
            Ints(last.GetBits(U), last.GetBits(V), last.GetBits(SampleIndex), 0), run.At(i, 0));
        EXPECT_EQ(last.Get(Control), IsGeneration6() ? 0 : 100 + i);
        EXPECT_EQ(r4, run.GetUsualTexel(i));
    });
}

TEST_P(PixelSamples, QuestionsAboutAResourceAreAnsweredInTheOpcodesForm) {
    struct SCase {
        const char* dimension;
        const char* piece;
        SVector answer;
        SVector wanted;
    };
    // Width, height, depth or layers, and levels. resinfo_rcp inverts width, height and the depth
    // of a 3d resource, but not an array's layers or the levels, so the 2darray gives 0.125, 0.25,
    // 2, 3.
    const SVector size = Ints(8, 4, 2, 3);
    for (const SCase& c : {SCase{"2darray", "resinfo r4, r9.x, t2.yxzw", size, Floats(4, 8, 2, 3)},
             {"2darray", "resinfo_u r4, r9.x, t2", size, size},
             {"2darray", "resinfo_rcp r4, r9.x, t2", size, Floats(0.125f, 0.25f, 2, 3)},
             {"3d", "resinfo_rcp r4, r9.x, t2.wzyx", size, Floats(3, 0.5f, 0.25f, 0.125f)},
             {"2d", "lod r4, r0, t2, s3", Floats(1, 2, 3, 4), Floats(1, 2, 0, 0)},
             {"2d", "samplecount r4, t2", Ints(4, 9, 9, 1), Floats(4, 0, 0, 0)},
             {"2d", "samplecount r4, t2", Ints(8, 9, 9, 1), Floats(8, 0, 0, 0)},
             {"2d", "samplecount_u r4, rast0.yxxy", Ints(1, 9, 9, 3), Ints(0, 2, 2, 0)},
             {"2d", "samplepos r4, t2, 1", Ints(4, 0, 0, 1), Floats(0.375f, -0.125f, 0, 0)},
             {"2d", "samplepos r4, t2, 1", Ints(2, 0, 0, 3), Floats(-0.25f, -0.25f, 0, 0)},
             {"2d", "samplepos r4, t2, 4", Ints(4, 0, 0, 1), Floats(0)},
             {"buffer", "bufinfo r4, t2", size, Ints(8)}}) {
        if (IsGeneration6() && c.dimension == std::string("buffer"))
            continue;
        CSampledRun run(c.dimension, c.piece, GetSetup());
        run.answer = [&](uint32_t, const SQuestion&) { return c.answer; };
        run.Check([&](uint32_t i, SVector r4, SVector) {
            // For samplepos the answer's first value is the number of samples: sample 1 lies
            // elsewhere among 4 than among 2, and index 4 of 4 is out of range and gives 0.
            EXPECT_EQ(r4, c.wanted);
            if (std::string_view(c.piece).starts_with("resinfo")) {
                // The level is r9.x, sent as an integer. Other pieces are left out, as Answer
                // keeps no record of a question asked for all pixels at once.
                EXPECT_EQ(run.questions[i].at(0).GetBits(Level), i);
            }
        });
    }
}

} // namespace
} // namespace Dovr3D
