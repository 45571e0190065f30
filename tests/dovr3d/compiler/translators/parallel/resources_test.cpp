// What vertex shaders ask the sampler and the data port for, and what they make of the answers.
#include <cmath>

#include "dovr3d/compiler/translators/parallel/vertex_test.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using testing::FloatNear;
using testing::Pointwise;

// These are compared with the type field of the descriptor. That field is read with four bits on
// generation 6, so the values above 15 can be met on later generations only.
enum EMessage : uint32_t {
    kLevel = 2,
    kGradients = 4,
    kCompareLevel = 6,
    kLoad = 7,
    kGather = 8,
    kResourceInfo = 10,
    kSampleInfo = 11,
    kGatherCompareWithOffsets = 18,
    kLoadControl = 29,
    kLoadSample = 30,
};

// As the first vertex that runs sent it.
struct SRequest {
    // The first three come from the descriptor, the fourth from element 2 of the message header.
    // The parameters are kept as raw bits, since some messages carry integers and others floats.
    uint32_t type, surface, sampler, offsetsAndChannel;
    std::vector<uint32_t> parameters;

    // Asking for more parameters than were sent throws from at() and so fails the test.
    std::vector<float> GetFloats(size_t first, size_t count) const {
        std::vector<float> floats;
        for (size_t i = first; i < first + count; ++i)
            floats.push_back(std::bit_cast<float>(parameters.at(i)));
        return floats;
    }
};

class VertexResources : public VertexTranslation {
protected:
    // The sampler gives `answers[type]`, or (1, 2, 3, 4).
    SVector Run(const std::string& text, const SVector& v0 = {}, const SVector& v1 = {}) {
        constexpr uint32_t kSampler = 2;
        const auto kernel = Compile("dcl s0 \n dcl s3 \n" + text);
        // Requests are those of the latest run, while answers stay from one run to the next until
        // a test replaces them.
        requests.clear();
        kernel->onMessage = [&](const eu::SMessage& message) {
            if (message.function != kSampler)
                return false;
            // The surface is in bits 0 to 7, the sampler in bits 8 to 11 and the type from bit 12
            // on.
            const uint32_t word = message.descriptor;
            SRequest& request =
                requests.emplace_back(SRequest{word >> 12 & (isGeneration6 ? 15 : 31), word & 0xFF,
                    word >> 8 & 15, message.Get<uint32_t>(0, 2), {}});
            // Register 0 is the header, so counting starts at 4. From each later register only the
            // first four elements are taken, which belong to the first vertex: a payload of three
            // registers gives eight parameters.
            for (uint32_t i = 4; i < message.payload.size() / eu::kRegisterSize * 4; ++i)
                request.parameters.push_back(message.Get<uint32_t>(i / 4, i % 4));
            // An answer set by the test is left as it is; otherwise the default is stored and
            // serves later requests of this type too.
            const SVector answer =
                answers.try_emplace(request.type, Floats(1, 2, 3, 4)).first->second;
            // Both vertices of the pair receive the same four components.
            for (uint32_t i = 0; i < 8; ++i)
                message.Respond(0, i, answer.bits[i % 4]);
            return true;
        };
        return kernel->Run({{0, v0}, {1, v1}}).outputs[1];
    }
    // The last request is compared, so a message that merely prepares another is passed over.
    // Parameters beyond the expected ones are not looked at, which lets a case list just the
    // leading ones.
    void ExpectSent(uint32_t type, const std::vector<float>& parameters) const {
        ASSERT_FALSE(requests.empty());
        EXPECT_EQ(requests.back().type, type);
        EXPECT_THAT(requests.back().GetFloats(0, parameters.size()),
            Pointwise(FloatNear(1e-5f), parameters));
    }

    std::map<uint32_t, SVector> answers;
    std::vector<SRequest> requests;
};
INSTANTIATE_TEST_SUITE_P(Generations, VertexResources, kAllGenerations);

// With v0 = (0.5, -2, 1, 4) the projected 3d case divides by 4 and sends (0.125, -0.5, 0.25). A
// cube direction is divided by its largest magnitude, so (1, -2, 0.5) becomes (0.5, -1, 0.25).
// Gradients are interleaved: (6, 5) and (-4, -1) leave as 6, -4, 5, -1.
TEST_P(VertexResources, SamplesSendTheirParameters) {
    // With this flag slice 600 is sent as 511 in a 1d array and as 84 in a cube array: cube 84 has
    // the faces 504 to 509, and the next one would pass 511.
    setup.flags = {EAdapterFlag::ClampArraySlice};
    const struct {
        const char* text;
        uint32_t type;
        std::vector<float> parameters;
    } cases[] = {
        {"dcl t0, 2d \n sample_l o1, -v0.yxzw, t0, s0", kLevel, {2, -0.5, -1, -4, 4}},
        // The coordinates are computed right into the message.
        {"dcl t0, 2d \n add r0, v0, v0 \n sample_l o1, r0, t0, s0", kLevel, {1, -4, 2, 8, 8}},
        {"dcl t0, 2d \n add r0, v0, v0 \n gather4 o1, r0, t0, s0", kGather, {1, -4}},
        {"dcl t0, 2d \n sample_c_lz o1, v0, t0, s0, -v1.y", kCompareLevel, {0.5, -2, 1, 4, -6, 0}},
        {"dcl t0, 2d \n sample_c_l o1, v0, t0, s0, v1.x", kCompareLevel, {0.5, -2, 1, 4, 5, 4}},
        {"dcl t0, 2darray \n sample_l_p o1, -v0.xywz, t0, s0, v1.z", kLevel, {0.5, -2, -4, -1, 7}},
        {"dcl t0, 3d \n sample_c_l_p o1, v0, t0, s0, v1.x, v1.y", kCompareLevel,
            {0.125, -0.5, 0.25, 4, 6, 5}},
        {"dcl t0, cube \n sample_l o1, v0.zyxw, t0, s0", kLevel, {0.5, -1, 0.25, 4, 4}},
        {"dcl t0, cube \n sample_l_p o1, v0.xyzy, t0, s0, v1.x", kLevel, {-0.25, 1, -0.5}},
        {"dcl t0, 1darray \n sample_l o1, v1.xwyz, t0, s0", kLevel, {5, 511, 6, 7, 7}},
        {"dcl t0, cubearray \n sample_c_lz o1, v1.xxxw, t0, s0, v0", kCompareLevel, {1, 1, 1, 84}},
        {"dcl t0, 2d \n sample_g o1, v0, t0, s0, v1.yx, -v0.wz", kGradients,
            {0.5, -2, 1, 4, 6, -4, 5, -1}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.text);
        EXPECT_EQ(Run(test.text, Floats(0.5, -2, 1, 4), Floats(5, 6, 7, 600)), Floats(1, 2, 3, 4));
        ExpectSent(test.type, test.parameters);
    }
}

// With y for v0.y, t0 is loaded at y, y + 16, y + 3, y - 2 and y + 100, and t1 at y + 3 and y - 2.
// The handler ignores the surface, so the two loads of t1 cancel those of t0 at the same
// addresses, and the elements at y, y + 16 and y + 100 remain.
TEST_P(VertexResources, NeighboursInABufferAreLoadedFourAtATime) {
    const auto kernel = Compile(R"(
        dcl t0, buffer
        dcl t1, 1d
        mov r1, v0.yyyy
        iadd r1.z, r1.x, 16
        iadd r2, v0.y, 3
        iadd r3.x, r2.w, -5
        iadd r4.x, v0.y, 100
        ld r5, v0.y, t0
        ld r6, r1.z, t0
        iadd r5, r5, r6.wzyx
        ld r6, r2, t0
        iadd r5, r5, -r6
        ld r6, r3.x, t0
        iadd r5, r5, r6
        ld r6, r4.x, t0
        iadd r5, r5, r6
        ld r6, r2, t1
        iadd r5, r5, r6
        ld r6, r3.x, t1
        iadd o1, r5, -r6)");
    // The square makes different addresses give different values, so a swapped or misplaced
    // address changes the sum: address 7 holds 196 to 199.
    const auto element = [](uint32_t at, uint32_t component) { return at * at * 4 + component; };
    std::vector<bool> isCombined;
    kernel->onMessage = [&](const eu::SMessage& message) {
        if (message.function != 2)
            return false;
        // The two bits read here give the layout of the message, and 1 stands for eight separate
        // channels. They lie one bit higher on later generations.
        isCombined.push_back((message.descriptor >> (isGeneration6 ? 16 : 17) & 3) == 1);
        for (uint32_t i = 0; i < 8; ++i) {
            // In the paired layout each vertex has one address, at element 0 or 4, and its four
            // components come back side by side in one register.
            if (!isCombined.back())
                message.Respond(0, i, element(message.Get<uint32_t>(1, i & 4), i % 4));
            // In the combined layout each of the eight channels has its own address, and each
            // component fills a register of its own.
            for (uint32_t component = 0; isCombined.back() && component < 4; ++component)
                message.Respond(component, i, element(message.Get<uint32_t>(1, i), component));
        }
        return true;
    };
    const auto expect = [&](uint32_t at) {
        SVector sum;
        for (uint32_t i = 0; i < 4; ++i)
            sum.bits[i] = element(at, i) + element(at + 16, 3 - i) + element(at + 100, i);
        return sum;
    };
    auto pair = kernel->RunPair({{0, Ints(1, 7, 2, 3)}}, {{0, Ints(4, 40, 5, 6)}});
    EXPECT_EQ(pair[0].outputs[1], expect(7)) << kernel->List();
    EXPECT_EQ(pair[1].outputs[1], expect(40));
    // Seven loads leave as four messages: one carries four loads of t0, and the load at y + 100
    // and the two of t1 go alone. This is checked before the next run, which appends its own
    // messages to the list.
    EXPECT_THAT(isCombined, testing::UnorderedElementsAre(true, false, false, false))
        << kernel->List();
    // The combined message must also work when a single vertex is run.
    EXPECT_EQ(kernel->Run({{0, Ints(9)}}).outputs[1], expect(9));
}

// The swizzle turns the answer into (4, 0.5, -1, 3) and saturation into (1, 0.5, 0, 1). The
// predicate is off for z and the mask leaves out w, so these two keep 9.
TEST_P(VertexResources, ASampleNamesItsBindingsAndDeliversLikeAnyResult) {
    const char* text = R"(
        dcl t0, 2d
        dcl t1, 2d
        mov o1, 9.0
        isetp_ne p0, v1, 0
        (p0) sample_l_sat o1.xyz, v0+(1, -2, 3), t1.wxyz, s3)";
    answers[kLevel] = Floats(0.5, -1, 3, 4);
    EXPECT_EQ(Run(text, {}, Ints(1, 1, 0, 1)), Floats(1, 0.5, 9, 9));
    // A copy is needed, because the next run clears the list.
    const SRequest first = requests.at(0);
    EXPECT_EQ(first.sampler, 3u);
    // Each offset takes four bits with x highest: 1 is 0x100 and -2 is 0xE0. The third offset is
    // dropped, as the texture has two dimensions.
    EXPECT_EQ(first.offsetsAndChannel, 0x1E0u);
    Run("dcl t0, 2d \n dcl t1, 2d \n sample_l o1, v0, t0, s0");
    // Comparing two runs avoids assuming where the textures begin in the binding table.
    EXPECT_EQ(first.surface, requests.at(0).surface + 1);
}

// The gradients on each face are those of the quotient, found here by a small step.
TEST_P(VertexResources, GradientsOfACubeAreThoseOnItsFace) {
    using CDirection = std::array<double, 3>;
    // Faces go +x, -x, +y, -y, +z, -z, so face / 2 is the axis that divides. On face 0 the point
    // (2, -1, 1.5) gives (-0.75, 0.5).
    const auto project = [](uint32_t face, const CDirection& p) {
        const double s[] = {-p[2], p[2], p[0], p[0], p[0], -p[0]};
        const double t[] = {-p[1], -p[1], p[2], -p[2], -p[1], -p[1]};
        return std::array{s[face] / std::abs(p[face / 2]), t[face] / std::abs(p[face / 2])};
    };
    // In doubles this step leaves an error far below the tolerance of 1e-5 in ExpectSent.
    constexpr double kStep = 1e-7;
    for (uint32_t face = 0; face < 6; ++face) {
        CDirection p = {0.5, -1, 1.5};
        // A magnitude of 2 exceeds the other components, at most 1.5, so the direction falls on
        // the wanted face.
        p[face / 2] = face % 2 ? -2 : 2;
        Run("dcl t0, cube \n sample_g o1, v0, t0, s0, v1, v1.zxy", Floats(p[0], p[1], p[2], 0),
            Floats(1, 2, 3, 0));
        const auto at = project(face, p);
        // The steps follow v1 = (1, 2, 3) here and v1.zxy = (3, 1, 2) below, the two gradients
        // that the shader passes.
        const auto x = project(face, {p[0] + kStep, p[1] + 2 * kStep, p[2] + 3 * kStep});
        const auto y = project(face, {p[0] + 3 * kStep, p[1] + kStep, p[2] + 2 * kStep});
        const auto slope = [&](const auto& to, int i) { return float((to[i] - at[i]) / kStep); };
        ExpectSent(kGradients, {float(at[0]), float(at[1]), float(face), 0, slope(x, 0),
                                   slope(y, 0), slope(x, 1), slope(y, 1)});
    }
}

// Only true extents are inverted: x alone for a 1d array, whose 4 stays, and x, y and z for a 3d
// texture. The fourth component stays 5 in both.
TEST_P(VertexResources, SizesAreConvertedAsAsked) {
    answers[kResourceInfo] = Ints(8, 4, 2, 5);
    EXPECT_EQ(Run("dcl t0, 2d \n resinfo_u o1, v0.y, t0.wzyx", Ints(0, 3, 0, 0)), Ints(5, 2, 4, 8));
    EXPECT_EQ(requests.at(0).parameters.at(0), 3u);
    EXPECT_EQ(Run("dcl t0, 2d \n resinfo o1, 0, t0"), Floats(8, 4, 2, 5));
    EXPECT_EQ(Run("dcl t0, 1darray \n resinfo_rcp o1, 0, t0"), Floats(0.125, 4, 2, 5));
    EXPECT_EQ(Run("dcl t0, 3d \n resinfo_rcp o1, 0, t0"), Floats(0.125, 0.25, 0.5, 5));
    setup.flags = {EAdapterFlag::ClearUnusedResourceSize};
    // For a cube the flag clears the third size, except on generation 6, where the 2 comes
    // through.
    EXPECT_EQ(Run("dcl t0, cube \n resinfo_u o1, 0, t0"), Ints(8, 4, isGeneration6 ? 2 : 0, 5));
}

// The count fills x and the other components become 0, so the 7s of the answer must not show. The
// position of sample 2 of 4 is (-0.375, 0.125), which the swizzle xyxz and the mask yzw deliver as
// y, x and 0.
TEST_P(VertexResources, SamplesAreCountedAndPlaced) {
    const char* kCount = "dcl t0, 2d \n samplecount o1, t0.yxzw";
    const char* kPosition = "dcl t0, 2d \n mov o1, 9.0 \n samplepos o1.yzw, t0.xyxz, v0.x";
    answers[kSampleInfo] = Ints(4, 7, 7, 1);
    EXPECT_EQ(Run(kCount), Floats(0, 4, 0, 0));
    EXPECT_EQ(Run(kPosition, Ints(2)), Floats(9, 0.125, -0.375, 0));
    // With four samples the last index is 3, so index 4 gives zeros.
    EXPECT_EQ(Run(kPosition, Ints(4)), Floats(9, 0, 0, 0));
    if (!isGeneration6) {
        answers[kSampleInfo] = Ints(8, 7, 7, 1);
        EXPECT_EQ(Run(kPosition, Ints(7)), Floats(9, -0.4375, 0.4375, 0));
    }
    // This answer, with 1 in x and 3 in w, counts as two samples, but as none once both flags
    // below are set.
    answers[kSampleInfo] = Ints(1, 7, 7, 3);
    EXPECT_EQ(Run(kCount), Floats(0, 2, 0, 0));
    EXPECT_EQ(Run(kPosition, Ints(1)), Floats(9, -0.25, -0.25, 0));
    setup.flags = {EAdapterFlag::SampleCodesFromOne, EAdapterFlag::UnusedSampleCodeMeansNone};
    EXPECT_EQ(Run(kCount), Floats(0));
}

TEST_P(VertexResources, LoadsSendTheirAddresses) {
    Run("dcl t0, 2d \n ld o1, v0.yxzw, t0", Ints(1, 2, 3, 4));
    EXPECT_EQ(requests.at(0).type, kLoad);
    // The match is exact, so a fifth parameter would fail.
    EXPECT_THAT(requests[0].parameters, testing::ElementsAre(2, 1, 3, 4));

    // Later generations first ask for this value and then pass it on after the sample index, so
    // the 77 must turn up in the second message, which is the last request.
    answers[kLoadControl] = Ints(77);
    Run("dcl t0, 2d \n ld_ms o1, v0, t0, v1.y", Ints(1, 2, 3, 0), Ints(0, 5, 0, 0));
    EXPECT_EQ(requests.back().type, isGeneration6 ? kLoad : kLoadSample);
    EXPECT_EQ(requests.back().parameters.at(4), 5u);
    if (!isGeneration6) {
        EXPECT_EQ(requests.back().parameters.at(5), 77u);
    }
}

// Both forms read from byte 24 * n + 4, which is word 6 * n + 1. For n = 3 the words 19 to 22 are
// loaded, and the swizzle yzwx yields 20, 21, 22, 19.
TEST_P(VertexResources, BuffersAreReadWordByWord) {
    constexpr uint32_t kStride = 24;
    for (const bool isStructured : {false, true}) {
        setup.prepare = [=](CShader& shader) {
            // The stride is set here because the declaration in the text has none. The record is a
            // copy and has to be put back to take effect.
            auto record = shader.GetData().resources.GetRecord(0);
            record.stride = kStride;
            shader.GetData().resources.SetRecord(0, record);
        };
        const auto kernel = Compile(
            isStructured ? "dcl t0, buffer, structured \n ld_structured o1, v0.x, 4, t0.yzwx"
                         : "dcl t0, buffer, raw \n imad r0, v0, 24, 4 \n ld_raw o1, r0.y, t0.yzwx");
        // Each word of the buffer holds its number.
        kernel->onMessage = [&](const eu::SMessage& message) {
            for (uint32_t i = 0; i < message.response.size() / sizeof(uint32_t); ++i) {
                const auto get = [&](uint32_t c) {
                    return message.Get<uint32_t>(0, i / 4 * 4 + c);
                };
                // On generation 6 the message holds a word number for each channel. Later a vertex
                // sends either an index and a byte offset or a byte address alone, and its four
                // channels read consecutive words.
                const uint32_t word = isGeneration6  ? message.Get<uint32_t>(1, i)
                                      : isStructured ? (get(0) * kStride + get(1)) / 4 + i % 4
                                                     : get(0) / 4 + i % 4;
                message.Respond(0, i, word);
            }
            // Messages that expect no response are left unhandled.
            return !message.response.empty();
        };
        ExpectForEachPair(*kernel, {0, 3},
            [](int n) { return Ints(6 * n + 2, 6 * n + 3, 6 * n + 4, 6 * n + 1); });
    }
}

TEST_P(VertexResources, LaterGenerationsHaveMoreWaysToSample) {
    const char* kGather = "dcl t0, 2d \n gather4_po_c o1, v0, v1.yx, t0, s3.zzzz, v0.w";
    const char* kCompare = "dcl t0, 2d \n sample_c_g o1, v0, t0, s0, v1.yx, v1.zw, v0.w";
    const char* kSize = "dcl t0, buffer \n bufinfo o1, t0";
    const char* kPicked = "dcl t0, 2d \n dcl t1, 2d \n dcl t2, 2d \n dcl t3, 2d \n mov r0, v1 \n"
                          "sample_l(2d) o1, v0, t0[r0.y + 1], s0[r0.z + 2]";
    // Generation 6 has to refuse all four, and nothing is run there.
    if (isGeneration6) {
        for (const char* text : {kGather, kCompare, kSize, kPicked})
            EXPECT_EQ(
                Compile(std::string("dcl s0 \n dcl s3 \n") + text)->GetResult(), kInvalidRequest);
        return;
    }
    Run(kGather, Floats(1, 2, 3, 4), Ints(5, 6, 0, 0));
    ExpectSent(kGatherCompareWithOffsets, {1, 2, 3, 4});
    // The offsets are integers and go with the parameters: v1.yx puts 6 first. The channel z
    // travels in the header as 2, from bit 16 on.
    EXPECT_EQ(requests[0].parameters.at(4), 6u);
    EXPECT_EQ(requests[0].offsetsAndChannel, 2u << 16);
    const uint32_t firstSurface = requests[0].surface;

    // The longer gradient is (3, 4) / 5 × 8 texels.
    answers[kResourceInfo] = Ints(16, 32, 99, 5);
    // The gradients (0.3, 0.2) and (0.1, 0.1) are scaled by the size 16 by 32. The first becomes
    // (4.8, 6.4), of length 8, hence level 3, so the comparison leaves with a level in place of
    // gradients.
    Run(kCompare, Floats(1, 2, 3, 4), Floats(0.2, 0.3, 0.1, 0.1));
    ExpectSent(kCompareLevel, {1, 2, 3, 4, 4, 3});
    EXPECT_EQ(Run(kSize), Ints(16));

    // The indices resolve to t[2 + 1] and s[1 + 2]. The surface is counted from that of t0, noted
    // above.
    Run(kPicked, {}, Ints(0, 2, 1, 0));
    EXPECT_EQ(requests.at(0).surface, firstSurface + 3);
    EXPECT_EQ(requests[0].sampler, 3u);
}

// The sampler is declared in front of each text so that its absence can't be the ground for
// refusal.
TEST_P(VertexResources, WhatNeedsNeighboursOrAnotherDimensionIsRefused) {
    for (const char* text : {"dcl t0, 2d \n sample o1, v0, t0, s0", "dsx o1, v0",
             "dcl t0, buffer \n sample_g o1, v0, t0, s0, v1, v1",
             "dcl t0, buffer \n sample_l_p o1, v0, t0, s0, v1",
             "dcl t0, buffer \n resinfo_rcp o1, 0, t0"})
        EXPECT_EQ(Compile(std::string("dcl s0 \n") + text)->GetResult(), kInvalidRequest) << text;
}

} // namespace
} // namespace Dovr3D
