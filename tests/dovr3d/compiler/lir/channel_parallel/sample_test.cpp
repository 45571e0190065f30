// Which messages of vertex, geometry, hull and domain shaders reach the sampler.
#include "dovr3d/compiler/lir/channel_parallel/sample.h"

#include <gmock/gmock.h>

#include <bit>
#include <string>

#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum EParallelOpcode;

constexpr uint32_t kSamplerFunction = 2;

// The components behind the header, a source and its component for each; "00" is a zero and ".."
// may be anything.
struct SSent {
    const char* values = nullptr; // null where the generation lacks the opcode
    // Expected in the descriptor from bit 12 on.
    uint32_t type = 0;
};

// One case: what Create is asked for, and what each generation should send for it. An opcode can
// have several rows, because the layout may change with the number of coordinates, as it does for
// SAMPLE_G.
struct SOpcode {
    EParallelOpcode opcode;
    uint32_t coordinates;
    bool isArray;
    SSent generation6;
    SSent generation7;
};

// Two characters make one element of a vertex, and eight make one register of the message. In
// 0x0y0z0w1x0w.... the first register is source 0 as it stands; the second has x of source 1, then
// w of source 0, then two elements that are not checked. A row with empty braces expects Create to
// refuse the opcode on that generation.
constexpr SOpcode kOpcodes[] = {
    {LOAD_L, 2, false, {"0x0y0z0w", 7}, {"0x0y0z0w", 7}},
    {LOAD2DMS, 2, false, {"0x0y0z0w1x......", 7}, {"0x0y0z0w1x2x....", 30}},
    {LD_MCS, 2, false, {}, {"0x0y0z0w", 29}},
    {SAMPLE_L, 2, false, {"0x0y0z0w0w......", 2}, {"0x0y0z0w0w......", 2}},
    {SAMPLE_PL, 2, false, {"0x0y0z0w1x......", 2}, {"0x0y0z0w1x......", 2}},
    {SAMPLE_C_LZ, 2, false, {"0x0y0z0w1x00....", 6}, {"0x0y0z0w1x00....", 6}},
    {SAMPLE_LC, 3, true, {"0x0y0z0w1x0w....", 6}, {"0x0y0z0w1x0w....", 6}},
    {SAMPLE_PLC, 2, false, {"0x0y0z0w1x2x....", 6}, {"0x0y0z0w1x2x....", 6}},
    {SAMPLE_G, 1, false, {"0x0y0z0w1x2x0000", 4}, {"0x0y0z0w1x2x0000", 4}},
    {SAMPLE_G, 2, false, {"0x0y0z0w1x2x1y2y", 4}, {"0x0y0z0w1x2x1y2y", 4}},
    {SAMPLE_G, 3, true, {"0x0y0z0w1x2x1y2y", 4}, {"0x0y0z0w1x2x1y2y", 4}},
    {SAMPLE_G, 3, false, {"0x0y0z0w1x2x1y2y1z2z....", 4}, {"0x0y0z0w1x2x1y2y1z2z....", 4}},
    {SAMPLE_G_C, 2, false, {}, {"0x0y0z0w1x2x1y2y00003x..", 20}},
    {GATHER4, 2, false, {"0x0y0z0w", 8}, {"0x0y0z0w", 8}},
    {GATHER4_C, 2, false, {}, {"0x0y0z0w1x......", 16}},
    {GATHER4_PO, 2, false, {}, {"0x0y0z0w1x1y....", 17}},
    {GATHER4_PO_C, 2, false, {}, {"0x0y0z2x1x1y....", 18}},
    {RESINFO_UINT, 1, false, {"0x0y0z0w", 10}, {"0x0y0z0w", 10}},
    {SAMPLEINFO_UINT, 1, false, {"", 11}, {"", 11}},
};

// Makes sampling instructions for the generation and width of the current parameter. Their
// registers are numbered before a test gets them, so a test can look up the registers of a source,
// fill them in the emission, and then change swizzles, signs or kinds of sources before it sends.
class ParallelSampleTest : public VectorTest {
protected:
    const bool isGeneration6 = generation == kGeneration6;

    CHolder<CVorn4CPSampleInstruction> Make(
        EParallelOpcode opcode, const SParallelSampleOptions& options = {.coordinateCount = 2}) {
        CVorn4CPSampleInstruction* sample;
        EXPECT_EQ(CVorn4CPSampleInstruction::Create(
                      pool, PlatformOf(generation), opcode, width, options, sample),
            kSuccess);
        NumberVectorRegisters(*sample);
        return CHolder<CVorn4CPSampleInstruction>(sample);
    }
};

INSTANTIATE_TEST_SUITE_P(Generations, ParallelSampleTest, kPlatforms);

TEST_P(ParallelSampleTest, SendsEachVectorInItsPlace) {
    constexpr std::string_view kComponentNames = "xyzw";
    for (const SOpcode& test : kOpcodes) {
        SCOPED_TRACE(
            testing::Message() << GetOpcodeName(test.opcode) << " of " << test.coordinates);
        const SSent& sent = isGeneration6 ? test.generation6 : test.generation7;
        // Each offset takes four bits in two's complement: u = -1 gives F, v = 2 gives 2 and r = 0
        // gives 0. Together they are the 0xF20 expected in the header.
        const SParallelSampleOptions options = {.coordinateCount = test.coordinates,
            .isArray = test.isArray,
            .offsets = {.u = -1, .v = 2, .r = 0}};
        if (!sent.values) {
            CVorn4CPSampleInstruction* sample;
            EXPECT_EQ(CVorn4CPSampleInstruction::Create(
                          pool, PlatformOf(generation), test.opcode, width, options, sample),
                kInvalidRequest);
            EXPECT_EQ(sample, nullptr);
            continue;
        }
        CVectorEmission emission(generation, width);
        const auto sample = Make(test.opcode, options);
        sample->SetResourceIndex(2);
        sample->SetResourceIndex(256); // there is none
        sample->SetSamplerIndex(5);
        // Has to be passed over like resource 256: the descriptor below still expects sampler 5
        // and resource 2.
        sample->SetSamplerIndex(16);
        // The answer counts up from 100, so component 3 of the result is 103 once it lands in its
        // register.
        const auto messages = SendVectors(emission, *sample, 100);
        ASSERT_EQ(messages.size(), 1u);
        const SSentVectors& message = messages[0];

        const std::string_view values = sent.values;
        EXPECT_EQ(message.function, kSamplerFunction);
        // The field from bit 25 on counts registers, one for the header and one for each eight
        // characters: sixteen characters give 3.
        EXPECT_EQ(message.descriptor,
            (1 + values.size() / 8) << 25 | 1 << 20 | 1 << 19 | sent.type << 12 | 5 << 8 | 2);
        // The header is the last source, however many the opcode has before it.
        const uint32_t header = sample->SourceRegisters(sample->GetSourceCount() - 1)[0];
        for (uint32_t element = 0; element < 8; ++element) {
            // Element 2 carries the offsets and the others come through unchanged. At width 4 the
            // header takes two registers of four elements, so element 5 is element 1 of the second
            // one.
            EXPECT_EQ(message.Get(0, element),
                element == 2 ? 0xF20
                             : emission.Get(header + (width == 4) * element / 4,
                                   width == 4 ? element % 4 : element));
        }
        // Pair i belongs in register 1 + i / 4, behind the header, at the same place in each
        // vertex's half. For SAMPLE_LC pair 5 is 0w: w of source 0 goes to register 2, at element
        // 1 and, for a second vertex, at element 5.
        for (uint32_t i = 0; i < values.size() / 2; ++i) {
            const auto component = kComponentNames.find(values[2 * i + 1]);
            for (uint32_t vertex = 0; vertex < emission.GetVertexCount(); ++vertex) {
                const uint32_t value = message.Get(1 + i / 4, 4 * vertex + i % 4);
                // Comes before the test for a zero, since a pair such as 0x begins with 0 too. For
                // 00 and .. the search gives npos, which is far above kComponents.
                if (component < kComponents) {
                    const uint32_t reg = sample->SourceRegisters(values[2 * i] - '0')[0];
                    EXPECT_EQ(value, emission.Get(reg, 4 * vertex + component)) << i;
                } else if (values[2 * i] == '0') {
                    EXPECT_EQ(value, 0u) << i;
                }
            }
        }
        EXPECT_EQ(emission.Get(kFirstVectorResult, 3), 103u);
    }
}

TEST_P(ParallelSampleTest, ReadsItsSourcesAsTheySay) {
    CVectorEmission emission(generation, width);
    for (uint32_t i = 0; i < 4; ++i) {
        emission.Set(kFirstVectorSource, i, -1.0f - i);
        emission.Set(kFirstVectorSource + 2, i, 10.0f + i);
    }
    const auto sample = Make(SAMPLE_LC);
    sample->Source(0).swizzle = 0b11'00'01'10; // z, y, x, w
    // Only x of this source is sent, and its lowest pair of bits selects y, which holds 11.
    sample->Source(1).swizzle = 0b00'00'00'01;
    sample->SetSourceNegate(0, true);
    sample->SetSourceNegate(1, true);
    const auto get = [&](uint32_t reg, uint32_t element) {
        return std::bit_cast<float>(SendVectors(emission, *sample).at(0).Get(reg, element));
    };
    // The first coordinate takes z, which holds -3, and is then negated.
    EXPECT_EQ(get(1, 0), 3.0f);
    EXPECT_EQ(get(1, 2), 1.0f);
    EXPECT_EQ(get(2, 0), -11.0f);
    // The level comes with the coordinates, but not under their sign.
    EXPECT_EQ(get(2, 1), -4.0f);

    // Loads have integers.
    for (uint32_t i = 0; i < 4; ++i)
        emission.Set(kFirstVectorSource, i, -10 - int32_t(i));
    const auto load = Make(LOAD_L);
    load->SetSourceAbsolute(0, true);
    const auto message = SendVectors(emission, *load).at(0);
    // This must be the absolute value of an integer: clearing only the top bit, as for a float,
    // would not turn -11 into 11. The level in w stays -13, since the modifier passes it by as the
    // sign did above.
    EXPECT_EQ(message.Get(1, 1), 11u);
    EXPECT_EQ(int32_t(message.Get(1, 3)), -13);

    // One vector for both vertices, and one element for all.
    const auto gather = Make(GATHER4);
    gather->SetReplicatedVectorSource(0, kFirstVectorSource, 0);
    // Element width - 3 is y of the last vertex. At width 8 that is element 5, which has to repeat
    // element 1 of the register, -11.
    EXPECT_EQ(int32_t(SendVectors(emission, *gather).at(0).Get(1, width - 3)), -11);
    // Taken back before the scalar is set, so that the source is read in one way at a time.
    gather->Source(0).isReplicatedVector = false;
    gather->SetScalarSource(0, kFirstVectorSource, 2);
    // Element 2, which holds -12, now fills every place, including w of the last vertex.
    EXPECT_EQ(int32_t(SendVectors(emission, *gather).at(0).Get(1, width - 1)), -12);
}

TEST_P(ParallelSampleTest, TellsTheHeaderOnlyWhatIsSpecial) {
    CVectorEmission emission(generation, width);
    const auto plain = Make(GATHER4);
    const uint32_t header = plain->SourceRegisters(1)[0];
    // With neither offsets nor a gather channel, element 2 goes out as the header's register holds
    // it.
    EXPECT_EQ(SendVectors(emission, *plain).at(0).Get(0, 2), emission.Get(header, 2));
    const SParallelSampleOptions third = {.gatherChannel = 3};
    if (!isGeneration6) {
        // The channel stands from bit 16 on: 3 << 16 is 0x30000.
        EXPECT_EQ(SendVectors(emission, *Make(GATHER4, third)).at(0).Get(0, 2), 0x30000u);
    }
}

TEST_P(ParallelSampleTest, FindsItsTextureAndSamplerWhileItRuns) {
    const SParallelSampleOptions options = {.hasResourceIndex = true, .hasSamplerIndex = true};
    if (isGeneration6) {
        CVorn4CPSampleInstruction* sample;
        EXPECT_EQ(CVorn4CPSampleInstruction::Create(
                      pool, PlatformOf(generation), SAMPLE_L, width, options, sample),
            kInvalidRequest);
        return;
    }
    // SAMPLE_L has only its coordinates, source 0, ahead of these, so the two indices follow at 1
    // and 2.
    constexpr uint32_t kResource = 1, kSampler = 2; // sources
    CVectorEmission emission(generation, width);
    for (const bool areImmediates : {false, true}) {
        for (const uint32_t resource : {1u, 300u}) {
            const auto sample = Make(SAMPLE_L, options);
            sample->SetSamplerIndex(4);
            emission.Set(sample->SourceRegisters(kResource)[0], 1, resource);
            // This source is already shifted to the sampler's place in the descriptor: 0x700 is 7
            // from bit 8 on. With the fixed index 4 added it makes the 11 expected below.
            emission.Set(sample->SourceRegisters(kSampler)[0], 3, 0x700);
            // The resource index was put into element 1, so every component has to select y.
            sample->Source(kResource).swizzle = 0x55;
            sample->SetScalarSource(kSampler, sample->SourceRegisters(kSampler)[0], 3);
            // Replaces both register sources by the same values, which must lead to the same
            // descriptor.
            if (areImmediates) {
                sample->SetSourceImmediate(kSampler, 0x700);
                sample->SetSourceImmediate(kResource, resource);
            }
            const uint32_t descriptor = SendVectors(emission, *sample).at(0).descriptor;
            // 300 has to stop at the last slot below kFirstConstantBuffer. Merely cut to eight
            // bits it would turn into 44.
            EXPECT_EQ(descriptor & 0xFF, std::min(resource, CEmission::kFirstConstantBuffer - 1));
            EXPECT_EQ(descriptor >> 8 & 0xF, 11u);
        }
    }
}

// The register allocator can give the coordinates their place in the message.
TEST_P(ParallelSampleTest, CopiesNothingThatStandsInPlace) {
    if (isGeneration6)
        return;
    // How many of the instruction's registers make one register of the message: two of four
    // elements at width 4, one at width 8. Destination 1 is where the message is put together, so
    // its register at this position is the first one behind the header.
    const uint32_t whole = width == 4 ? 2 : 1;
    CVectorEmission emission(generation, width);
    const auto count = [&](CVorn4CPSampleInstruction& sample) {
        sample.SourceRegisters(0)[0] = sample.DestinationRegisters(1)[whole];
        std::vector<SEUInstruction> code;
        EXPECT_EQ(emission.Emit(std::array{&sample}, code), kSuccess);
        return code.size();
    };
    const auto sample = Make(SAMPLE_L);
    EXPECT_EQ(count(*sample), 3u); // the level, the header and the send
    // Noted before the run and then looked for in the message: the coordinates must still be there
    // after the level and the header have been written around them.
    const uint32_t value = emission.Get(sample->SourceRegisters(0)[0], 1);
    EXPECT_EQ(SendVectors(emission, *sample).at(0).Get(1, 1), value);

    // What is changed on the way needs its copy.
    sample->SetSourceNegate(0, true);
    EXPECT_EQ(count(*sample), 4u);
    // Taken back so that the swizzle alone calls for the copy.
    sample->SetSourceNegate(0, false);
    sample->Source(0).swizzle = 0;
    EXPECT_EQ(count(*sample), 4u);
    EXPECT_EQ(count(*Make(GATHER4_PO_C)), 5u); // the reference is among the coordinates
}

TEST_P(ParallelSampleTest, IsTheSameOnlyWithTheSameOperands) {
    using CSample = CVorn4CPSampleInstruction;
    // Compares the keys of a plain instruction and of one that differs by its options and by
    // whatever change does to it. Source 2 is the immediate 1 in both, which gives a change
    // something to alter there without turning the source into another kind.
    const auto isTwin = [&](const SParallelSampleOptions& options, auto change) {
        const auto first = Make(SAMPLE_G);
        const auto second = Make(SAMPLE_G, options);
        first->SetSourceImmediate(2, 1);
        second->SetSourceImmediate(2, 1);
        change(*second);
        SVorn4CPSampleValueNumberingHashKey keys[2] = {};
        EXPECT_EQ(first->GetValueNumberingHashKey(keys[0]), kSuccess);
        EXPECT_EQ(second->GetValueNumberingHashKey(keys[1]), kSuccess);
        return std::memcmp(&keys[0], &keys[1], sizeof keys[0]) == 0;
    };
    const SParallelSampleOptions same = {.coordinateCount = 2};
    // The destination must stay out of the key, as equal values may be written to different
    // registers.
    EXPECT_TRUE(isTwin(same, [](CSample& sample) { sample.DestinationRegisters(0)[0] = 5; }));
    EXPECT_FALSE(isTwin(same, [](CSample& sample) { sample.SetImmediate(2, 2); }));
    EXPECT_FALSE(isTwin(same, [](CSample& sample) { sample.SetResourceIndex(1); }));
    EXPECT_FALSE(isTwin(same, [](CSample& sample) { sample.SetSamplerIndex(1); }));
    EXPECT_FALSE(isTwin(same, [](CSample& sample) { sample.SetSourceNegate(1, true); }));
    EXPECT_FALSE(isTwin(same, [](CSample& sample) { sample.Source(1).swizzle = 0; }));
    // Here only the options differ, and they have to count as much as the operands do.
    EXPECT_FALSE(isTwin({.coordinateCount = 3}, [](CSample&) {}));
    EXPECT_FALSE(isTwin({.coordinateCount = 2, .offsets = {.v = 1}}, [](CSample&) {}));
}

TEST_P(ParallelSampleTest, TellsWhenItCannotBeMade) {
    const auto create = [&](uint32_t forGeneration, EParallelOpcode opcode, uint32_t forWidth,
                            const SParallelSampleOptions& options) {
        // Starts as an address that is not null, so a null after a failure can only come from
        // Create.
        auto* sample = reinterpret_cast<CVorn4CPSampleInstruction*>(&pool);
        const uint32_t result = CVorn4CPSampleInstruction::Create(
            pool, PlatformOf(forGeneration), opcode, forWidth, options, sample);
        EXPECT_EQ(sample != nullptr, result == kSuccess);
        SafeReleaseToPool(sample);
        return result;
    };
    EXPECT_EQ(create(generation, FADD, width, {}), kInvalidRequest);
    EXPECT_EQ(create(generation, SAMPLE_L, 16, {}), kInvalidRequest);
    EXPECT_EQ(create(generation, SAMPLE_G, width, {.coordinateCount = 4}), kInvalidRequest);
    EXPECT_EQ(create(generation, SAMPLE_G, width, {.isArray = true}), kInvalidRequest);
    // This generation is answered with kOutOfMemory, unlike the requests above.
    EXPECT_EQ(create(kGeneration5_75, SAMPLE_L, width, {}), kOutOfMemory);
    WithEachAllocationFailing([&] {
        // Each run has its own pool, so that memory kept from an earlier run cannot spare it the
        // allocation that is meant to fail. Create may report success only along with an
        // instruction, and has to say kOutOfMemory when it leaves null.
        CLIRPool ownPool;
        auto* sample = reinterpret_cast<CVorn4CPSampleInstruction*>(&ownPool);
        const uint32_t result = CVorn4CPSampleInstruction::Create(
            ownPool, PlatformOf(generation), SAMPLE_L, width, {}, sample);
        EXPECT_EQ(result, sample ? kSuccess : kOutOfMemory);
        SafeReleaseToPool(sample);
    });
}

} // namespace
} // namespace Dovr3D
