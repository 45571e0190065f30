// Which messages reach the sampler.
#include "dovr3d/compiler/lir/channel_serial/sample.h"

#include <gmock/gmock.h>

#include <bit>

#include "dovr3d/compiler/lir/channel_serial/message_fixture.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;

constexpr uint32_t kSamplerFunction = 2;

// What an opcode sends: each character stands for a value with a register for every eight channels,
// a digit or letter for that source, a point for 0.
struct SSent {
    // A null pointer also comes from an empty {} in the table, and the test then expects Create to
    // refuse the opcode on that generation.
    const char* values = nullptr; // null where the generation lacks the opcode
    uint32_t type = 0;
};

// One row of expectations: an opcode with the shape of its texture, the layout of its message on
// generation 6 and on later ones, and the widest message that each of them accepts.
struct SOpcode {
    EAluOpcode opcode;
    uint32_t coordinates;
    bool isArray;
    SSent generation6;
    SSent generation7;
    // Wider requests have to fail with kInvalidRequest. The limit applies on generations after 6,
    // which have their own because the layouts differ in length.
    uint32_t most = 16; // channels of one message
    uint32_t mostOnGeneration6 = 16;
};

// SAMPLE_B with two coordinates shows how to read a row: on generation 6 "01..2" is both
// coordinates, two zeros in the places of missing ones, then source 2, while later generations put
// source 2 first, as "201". A wrong digit here means a value in the wrong registers. The longest
// row, "a0451672893", has 11 values, so with a header it takes 12 registers at width 8 and would
// take 23 at width 16, more than the four-bit length can tell.
constexpr SOpcode kOpcodes[] = {
    {LOAD_BUFFER, 1, false, {"0", 7}, {"0", 7}},
    {LOAD, 1, false, {"0..1", 7}, {"01", 7}},
    {LOAD, 2, false, {"01.2", 7}, {"021", 7}},
    {LOAD, 3, true, {"0123", 7}, {"0312", 7}},
    {LOAD2DMS, 2, false, {"01.23", 7}, {"2301", 30}},
    {LOAD2DMS, 3, true, {"01234", 7}, {"34012", 30}},
    {LD_MCS, 3, true, {}, {"012", 29}},
    {RESINFO_UINT32, 1, false, {"0", 10}, {"0", 10}},
    {SAMPLEINFO_UINT, 0, false, {"", 11}, {"", 11}},
    {SAMPLE, 2, false, {"01", 0}, {"01", 0}},
    {SAMPLE, 4, true, {"0123", 0}, {"0123", 0}},
    {SAMPLE_B, 2, false, {"01..2", 1}, {"201", 1}},
    {SAMPLE_L, 3, false, {"012.3", 2}, {"3012", 2}},
    {SAMPLE_C, 2, false, {"01..2", 3}, {"201", 3}},
    {SAMPLE_BC, 2, false, {"01..23", 5}, {"2301", 5}, 16, 8},
    {SAMPLE_LC, 3, true, {"012.34", 6}, {"34012", 6}, 16, 8},
    // Sources: the coordinates, their gradients along x, those along y.
    {SAMPLE_G, 1, false, {"0...12", 4}, {"012", 4}, 8, 8},
    {SAMPLE_G, 2, false, {"01..2435", 4}, {"024135", 4}, 8, 8},
    {SAMPLE_G, 2, true, {"01..23", 4}, {"0231", 4}, 8, 8},
    {SAMPLE_G, 3, false, {"012.364758", 4}, {"036147258", 4}, 8, 8},
    {SAMPLE_G, 3, true, {"012.3546", 4}, {"0351462", 4}, 8, 8},
    {SAMPLE_G, 4, true, {"0123456789", 4}, {"0451672893", 4}, 8, 8},
    {SAMPLE_G_C, 2, true, {}, {"40231", 20}},
    {SAMPLE_G_C, 2, false, {}, {"6024135", 20}},
    {SAMPLE_G_C, 4, true, {}, {"a0451672893", 20}, 8},
    {SAMPLE_KILLPIX, 2, false, {"01", 12}, {"01", 12}, 8, 8},
    {GATHER4, 2, false, {"01", 8}, {"01", 8}},
    {GATHER4_C, 3, true, {}, {"3012", 16}},
    {GATHER4_PO, 2, false, {}, {"0123", 17}},
    {GATHER4_PO, 3, true, {}, {"01342", 17}},
    {GATHER4_PO_C, 2, false, {}, {"40123", 18}},
    {GATHER4_PO_C, 3, true, {}, {"501342", 18}},
    {LOD, 3, false, {"012", 9}, {"012", 9}},
};

// The parameter is the generation. Tests pick the expected place of a value by isGeneration6,
// since the order of the values and the use of a header differ there.
class SampleTest : public testing::TestWithParam<uint32_t> {
protected:
    const uint32_t generation = GetParam();
    const bool isGeneration6 = generation == kGeneration6;

    // Makes an instruction that can be emitted at once: after NumberMessageRegisters source i
    // starts at kFirstSource + 2 * i at either width, and the answer starts at kAnswer. It is for
    // requests that must succeed; tests of refusals call Create themselves.
    CHolder<CVorn6CSSampleInstruction> Make(
        EAluOpcode opcode, uint32_t width, const SSampleOptions& options) {
        CVorn6CSSampleInstruction* sample;
        EXPECT_EQ(CVorn6CSSampleInstruction::Create(
                      pool, PlatformOf(generation), opcode, width, options, sample),
            kSuccess);
        NumberMessageRegisters(*sample);
        return CHolder<CVorn6CSSampleInstruction>(sample);
    }

    // Builds the descriptor that a message should have, without surface and sampler, which callers
    // add in the low 12 bits. Types above 15, such as 30 for LOAD2DMS, need bits 12 to 16, so
    // later generations have the width one bit higher than generation 6. Lengths are in registers
    // and include the header.
    uint32_t GetDescriptor(const SSent& sent, uint32_t channels, bool hasHeader, uint32_t length,
        uint32_t answerLength) const {
        return sent.type << 12 | (channels / 8) << (isGeneration6 ? 16 : 17) | hasHeader << 19 |
               answerLength << 20 | length << 25;
    }

    // As a member of the fixture it outlives the instructions that a test body holds.
    CLIRPool pool;
};

INSTANTIATE_TEST_SUITE_P(Generations, SampleTest, kGenerations);

// Goes through the table at both widths, and compares descriptor, header and each channel of each
// value with what the row says. Then it answers, to see that the answer arrives in the destination
// registers.
TEST_P(SampleTest, SendsEachValueInItsPlace) {
    for (const SOpcode& test : kOpcodes) {
        const SSent& sent = isGeneration6 ? test.generation6 : test.generation7;
        for (const uint32_t width : {8u, 16u}) {
            SCOPED_TRACE(testing::Message() << GetOpcodeName(test.opcode) << " of "
                                            << test.coordinates << " at width " << width);
            // Offsets other than 0 make a header necessary on each generation, so the payload
            // below can be expected to start at register 1 throughout.
            const SSampleOptions options = {.registerCount = width / 8,
                .coordinateCount = test.coordinates,
                .isArray = test.isArray,
                .offsets = {.u = 3, .v = -1, .r = -8}};
            // SAMPLE_BC at width 16, for example, must fail on generation 6, where its limit is 8,
            // and succeed on later ones. The pointer has no value before the call, so Create
            // itself must set it to null when it refuses.
            if (!sent.values || width > (isGeneration6 ? test.mostOnGeneration6 : test.most)) {
                CVorn6CSSampleInstruction* sample;
                EXPECT_EQ(CVorn6CSSampleInstruction::Create(
                              pool, PlatformOf(generation), test.opcode, width, options, sample),
                    kInvalidRequest);
                EXPECT_EQ(sample, nullptr);
                continue;
            }
            CEmission emission(generation, width);
            const auto sample = Make(test.opcode, width, options);
            sample->SetResourceIndex(2);
            sample->SetSamplerIndex(5);

            const std::string values = sent.values;
            // SAMPLE_KILLPIX answers with a fifth value: 5 registers at width 8, where the others
            // have 4.
            const uint32_t answerLength = (test.opcode == SAMPLE_KILLPIX ? 5 : 4) * width / 8;
            // The last source is the one that the header is copied from; sources are two registers
            // apart, whatever the width.
            const uint32_t headerRegister = kFirstSource + 2 * (sample->GetSourceCount() - 1);
            // Counted because the checks in the handler prove nothing if it isn't called.
            uint32_t messages = 0;
            emission.machine.SetSendHandler([&](const eu::SMessage& message) {
                ++messages;
                EXPECT_EQ(message.function, kSamplerFunction);
                // The length is the header and a register for every eight channels of each value:
                // "01" at width 16 gives 1 + 2 * 2 = 5. The sampler index goes to bit 8 and above,
                // the resource index to the lowest bits.
                EXPECT_EQ(message.descriptor,
                    GetDescriptor(sent, width, true, 1 + values.size() * width / 8, answerLength) |
                        5 << 8 | 2);
                // Element 2 has the offsets as four-bit two's complement, u highest: 3, -1 and -8
                // become 3, F and 8, together 0x3F8. The other elements must come through from the
                // header's source unchanged.
                for (uint32_t element = 0; element < 8; ++element) {
                    EXPECT_EQ(message.Get<uint32_t>(0, element),
                        element == 2 ? 0x3F8 : CEmission::GetInitial(headerRegister, element));
                }
                for (uint32_t i = 0; i < values.size(); ++i) {
                    // The letter a is source 10, which a single digit can't name.
                    const uint32_t source = values[i] == 'a' ? 10 : values[i] - '0';
                    for (uint32_t channel = 0; channel < width; ++channel) {
                        // Channels 8 to 15 run on into the next register on both sides. At width
                        // 16, channel 9 of the value at i = 2 is element 1 of message register 6,
                        // and comes from element 1 of its source's second register.
                        EXPECT_EQ(message.Get<uint32_t>(1 + i * width / 8, channel),
                            values[i] == '.'
                                ? 0
                                : CEmission::GetInitial(
                                      kFirstSource + 2 * source + channel / 8, channel % 8));
                    }
                }
                // A different number for each register shows an answer that lands in the wrong
                // one.
                for (uint32_t reg = 0; reg < answerLength; ++reg)
                    message.Respond(reg, 0, 100 + reg);
            });
            ASSERT_TRUE(emission.Run(CMessageInstructions{sample.get()}));
            EXPECT_EQ(messages, 1u);
            for (uint32_t reg = 0; reg < answerLength; ++reg)
                EXPECT_EQ(
                    emission.machine.GetElement<uint32_t>(eu::R(kAnswer + reg), 0), 100 + reg);
        }
    }
}

// What one instruction sends.
struct SSentMessage {
    // Keeps the descriptor with a copy of the payload, so that a test can look at them after the
    // run. The getters take apart the same bits that GetDescriptor puts together.
    uint32_t descriptor = 0;
    std::vector<uint32_t> payload;

    uint32_t GetLength() const { return descriptor >> 25 & 0xF; }
    uint32_t GetAnswerLength() const { return descriptor >> 20 & 0x1F; }
    bool HasHeader() const { return descriptor >> 19 & 1; }
    // Registers count from the start of the message, a header included, and have eight elements of
    // 32 bits: Get(1) is payload[8].
    uint32_t Get(uint32_t reg, uint32_t element = 0) const { return payload[8 * reg + element]; }
};

// Runs one instruction and returns its message; it gives no answer, so the destinations mean
// nothing afterwards. The handler refers to the local result, so a later run on the same emission
// needs a handler of its own, which the next Send sets.
SSentMessage Send(CEmission& emission, CVorn6CSSampleInstruction& sample) {
    SSentMessage sent;
    emission.machine.SetSendHandler([&](const eu::SMessage& message) {
        sent.descriptor = message.descriptor;
        // The payload's size is in bytes, the vector's in elements of four bytes.
        sent.payload.resize(message.payload.size() / 4);
        std::memcpy(sent.payload.data(), message.payload.data(), message.payload.size());
    });
    EXPECT_TRUE(emission.Run(CMessageInstructions{&sample}));
    return sent;
}

// Values at the end of a message may be left out if they are 0, so the same zeros save different
// amounts depending on the order of the values in each generation.
TEST_P(SampleTest, LeavesOutZerosAtTheEnd) {
    for (const uint32_t width : {8u, 16u}) {
        const uint32_t count = width / 8;
        CEmission emission(generation, width);
        // Sources 0 and 1 are the coordinates and source 2 is the level. The listed ones become
        // the constant 0 instead of a register.
        const auto make = [&](std::initializer_list<uint32_t> zeros) {
            auto sample = Make(SAMPLE_L, width, {.registerCount = count, .coordinateCount = 2});
            for (const uint32_t source : zeros)
                sample->SetSourceImmediate(source, 0);
            return sample;
        };
        // With no offsets generation 6 sends no header, while later ones have one here. It serves
        // both to take the header off the length and to find the first value.
        const uint32_t header = !isGeneration6;
        const auto getLength = [&](std::initializer_list<uint32_t> zeros) {
            // Turns registers into values, so that the expectations hold for both widths.
            return (Send(emission, *make(zeros)).GetLength() - header) / count;
        };
        // Generation 6 has the level last, behind two coordinates that the texture lacks.
        EXPECT_EQ(getLength({}), isGeneration6 ? 5u : 3u);
        // On generation 6 the order is "01..2": without the level the two filler zeros are at the
        // end too, and 5 values shrink to 2. Later generations send "201", where a zero level
        // stands in front and has to stay.
        EXPECT_EQ(getLength({2}), isGeneration6 ? 2u : 3u);
        // Now the last coordinate is 0 as well, which is the end of the message on later
        // generations: 3 values become 2.
        EXPECT_EQ(getLength({1, 2}), isGeneration6 ? 1u : 2u);
        // If all the sources are 0, three values still go out on each generation, rather than an
        // empty message.
        EXPECT_EQ(getLength({0, 1, 2}), 3u);
        const auto sample = make({2});
        // A constant other than 0 has to be sent: fifth on generation 6, directly behind the
        // header on later ones.
        sample->SetImmediate(2, 0x40000000);
        EXPECT_EQ(
            Send(emission, *sample).Get(header + (isGeneration6 ? 4 * count : 0)), 0x40000000u);
    }
}

TEST_P(SampleTest, ChangesTheSignsOfWhatTheAddressBrings) {
    constexpr float kValues[] = {1.5f, -2.5f, 4.0f, -8.0f};
    CEmission emission(generation, 8);
    for (uint32_t i = 0; i < 4; ++i)
        emission.machine.Fill(eu::R(kFirstSource + 2 * i), kValues[i]);
    // The offset is there for its header, which puts generation 6's first coordinate at register
    // 1. Later generations have the reference between header and coordinates, so theirs starts at
    // 2.
    const auto compare = Make(SAMPLE_C, 8, {.coordinateCount = 3, .offsets = {.u = 1}});
    compare->SetCoordinateNegate(true);
    compare->SetReferenceAbsolute(true);
    SSentMessage sent = Send(emission, *compare);
    const uint32_t first = isGeneration6 ? 1 : 2;
    // Generation 6 sends four coordinates, the missing one as 0, before the reference: 1 + 4 = 5.
    const uint32_t reference = isGeneration6 ? 5 : 1;
    EXPECT_EQ(std::bit_cast<float>(sent.Get(first)), -1.5f);
    EXPECT_EQ(std::bit_cast<float>(sent.Get(first + 1)), 2.5f);
    EXPECT_EQ(std::bit_cast<float>(sent.Get(reference)), 8.0f);
    // The absolute value is taken first and negated after: -8 becomes 8, then -8 again. The other
    // order would give 8.
    compare->SetReferenceNegate(true);
    EXPECT_EQ(std::bit_cast<float>(Send(emission, *compare).Get(reference)), -8.0f);

    // Loads have integers.
    emission.machine.Fill(eu::R(kFirstSource), -7);
    emission.machine.Fill(eu::R(kFirstSource + 2), -3);
    const auto load = Make(LOAD, 8, {.coordinateCount = 1, .offsets = {.u = 1}});
    // The modifier for coordinates also covers the level of a load, source 1, so -3 must arrive as
    // 3. As integers they need a negation, not just a cleared sign bit.
    load->SetCoordinateAbsolute(true);
    sent = Send(emission, *load);
    EXPECT_EQ(sent.Get(1), 7u);
    EXPECT_EQ(sent.Get(isGeneration6 ? 4 : 2), 3u);
}

TEST_P(SampleTest, TakesKnownConstantsInsteadOfRegisters) {
    CVorn4RegImmedMap known;
    CVorn4SSAMappingTable table(0);
    const auto sample = Make(SAMPLE_C, 8, {.coordinateCount = 2});
    sample->SetCoordinateNegate(true);
    // Sources 0 and 2, a coordinate of 1.0 and the reference of 2.0, get known values; source 1
    // stays a register, hence the mask 0b101.
    ASSERT_EQ(known.Insert(kFirstSource, 0x3F800000), kSuccess);
    ASSERT_EQ(known.Insert(kFirstSource + 4, 0x40000000), kSuccess);
    CVorn4LIRInstruction* replacement;
    ASSERT_EQ(sample->Simplify(replacement, table, known), kSuccess);
    // The instruction is changed in place, so there is nothing to replace it with.
    EXPECT_EQ(replacement, nullptr);
    EXPECT_EQ(sample->GetImmediateMask(), 0b101u);
    // The negation is folded into the constant, 1.0 to -1.0, but only for the coordinate; the
    // reference keeps its sign.
    EXPECT_EQ(sample->GetImmediate(0), 0xBF800000u);
    EXPECT_EQ(sample->GetImmediate(2), 0x40000000u);
    CEmission emission(generation, 8);
    // What is sent is still -1.0: the modifier must not act a second time on the folded constant.
    EXPECT_EQ(Send(emission, *sample).Get(isGeneration6 ? 0 : 2), 0xBF800000u);
}

TEST_P(SampleTest, FindsItsTextureAndSamplerWhileItRuns) {
    const SSampleOptions options = {
        .coordinateCount = 2, .hasResourceIndex = true, .hasSamplerIndex = true};
    if (isGeneration6) {
        CVorn6CSSampleInstruction* sample;
        EXPECT_EQ(CVorn6CSSampleInstruction::Create(
                      pool, PlatformOf(generation), SAMPLE, 8, options, sample),
            kInvalidRequest);
        return;
    }
    // They follow the two coordinates. Each is tried as a register and as a constant, in all four
    // combinations, because both ways must lead to the same descriptor.
    constexpr uint32_t kResource = 2, kSampler = 3; // sources
    CEmission emission(generation, 8);
    for (const bool hasResourceRegister : {false, true}) {
        for (const bool hasSamplerRegister : {false, true}) {
            for (const uint32_t resource : {1u, 300u}) {
                const auto sample = Make(SAMPLE, 8, options);
                // A fixed index that the one found at run time is added to. That one comes already
                // shifted to the sampler's bits, so 0x700 stands for 7, and 4 + 7 gives the 11
                // expected below.
                sample->SetSamplerIndex(4);
                if (hasResourceRegister) {
                    sample->SetScalarSource(kResource, 20, 3);
                    emission.machine.SetElement(eu::R(20), 3, resource);
                } else {
                    sample->SetSourceImmediate(kResource, resource);
                }
                if (hasSamplerRegister) {
                    sample->SetScalarSource(kSampler, 21, 0);
                    emission.machine.SetElement(eu::R(21), 0, 0x700);
                } else {
                    sample->SetSourceImmediate(kSampler, 0x700);
                }
                const SSentMessage sent = Send(emission, *sample);
                // An index beyond the textures must stop at the last surface before the constant
                // buffers: 300 is cut to this, 1 stays as it is.
                const uint32_t last = CEmission::kFirstConstantBuffer - 1;
                EXPECT_EQ(sent.descriptor & 0xFF, std::min(resource, last));
                EXPECT_EQ(sent.descriptor >> 8 & 0xF, 11u);
                // Header and two coordinates: the indices go into the descriptor and take no room
                // in the payload.
                EXPECT_EQ(sent.GetLength(), 3u);
            }
        }
    }
}

TEST_P(SampleTest, NamesTheSurfaceThatItIsAbout) {
    CEmission emission(generation, 8);
    const auto size = Make(RESINFO_UINT32, 8, {});
    size->SetResourceIndex(1);
    EXPECT_EQ(Send(emission, *size).descriptor & 0xFF, 1u);
    size->SetWritableResource(true);
    // Pixel shaders of generation 6 have none.
    EXPECT_EQ(Send(emission, *size).descriptor & 0xFF,
        isGeneration6 ? 0 : CEmission::kFirstWritableResource + 2);
    const auto samples = Make(SAMPLEINFO_RAST_UINT, 8, {});
    // On later generations the render target comes behind two blocks of kWritableResources
    // surfaces; on generation 6 it has the first surface of that range.
    const uint32_t renderTarget =
        CEmission::kFirstWritableResource + (isGeneration6 ? 0 : 2 * CEmission::kWritableResources);
    EXPECT_EQ(Send(emission, *samples).descriptor & 0xFF, renderTarget);
}

TEST_P(SampleTest, CollectsTheChannelThatItIsTold) {
    if (isGeneration6)
        return;
    CEmission emission(generation, 8);
    const auto gather = Make(GATHER4, 8, {.coordinateCount = 2, .gatherChannel = 3});
    EXPECT_TRUE(gather->NeedsMessageHeader());
    // The channel goes into bits 16 and up of header element 2, so 3 gives 0x30000, and the header
    // is needed even without offsets.
    EXPECT_EQ(Send(emission, *gather).Get(0, 2), 0x30000u);
}

// Samples of one instruction of the shader go out together.
TEST_P(SampleTest, KeepsTheThreadRunningBetweenNeighbours) {
    CEmission emission(generation, 8);
    for (const bool isInRun : {false, true}) {
        const auto sample = Make(SAMPLE, 8, {.coordinateCount = 2});
        sample->SetMessageGroup(5);
        sample->SetUninterrupted(isInRun);
        // Generation 6 ignores the group and reports 0, and accordingly never gets the atomic
        // thread control below.
        EXPECT_EQ(sample->GetMessageGroup(), isGeneration6 ? 0u : 5u);
        std::vector<SEUInstruction> code;
        ASSERT_EQ(emission.Emit(CMessageInstructions{sample.get()}, code), kSuccess);
        // The message is the last instruction of the code, and it is the one that must carry the
        // thread control.
        EXPECT_EQ(code.back().Get<EUThreadControl>(EUField::kThreadControl),
            isInRun && !isGeneration6 ? EUThreadControl::Atomic : EUThreadControl::Normal);
    }
}

// The size of a texture, for all channels at once.
TEST_P(SampleTest, AsksOnceForASize) {
    CEmission emission(generation, 8);
    const auto size = Make(SCALAR_RESINFO_UINT, 1, {});
    size->SetResourceIndex(2);
    // Only channel 4 runs. The message must go out for all eight nevertheless, since its answer is
    // shared by the channels.
    emission.machine.SetChannels(0x10);
    uint32_t channels = 0;
    emission.machine.SetSendHandler([&](const eu::SMessage& message) {
        channels = message.channels;
        // One register sent (0x2000000), one answered (0x100000), type 10 (0xA000) and surface 2,
        // with no header and no width bits.
        EXPECT_EQ(message.descriptor, 0x210A002u);
        for (uint32_t element = 0; element < 8; ++element)
            EXPECT_EQ(message.Get<uint32_t>(0, element), 0u);
        message.Respond(0, 2, 64);
    });
    ASSERT_TRUE(emission.Run(CMessageInstructions{size.get()}));
    EXPECT_EQ(channels, 0xFFu);
    EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kAnswer), 2), 64u);
}

// ---- What the passes do

TEST_P(SampleTest, AnswersOnlyWhatIsRead) {
    CVorn4SSAMappingTable table(0);
    const CRegisterSet noFlags;
    for (const uint32_t width : {8u, 16u}) {
        const uint32_t count = width / 8;
        CEmission emission(generation, width);
        // Makes a sample whose shader writes writeMask, marks the given components of the answer
        // as read afterwards, and lets the passes narrow it. One register per component is enough
        // to mark it: at width 16, z is kAnswer + 4.
        const auto narrow = [&](uint32_t components, uint8_t writeMask) {
            auto sample = Make(SAMPLE, width,
                {.registerCount = count, .coordinateCount = 2, .writeMask = writeMask});
            CRegisterSet live(100);
            for (uint32_t component = 0; component < 4; ++component) {
                if (components >> component & 1)
                    live.SetBit(kAnswer + component * count);
            }
            sample->RecordLiveWrittenRegisters(live);
            EXPECT_EQ(sample->DropUnneededPartialWriteSources(live, noFlags, table), kSuccess);
            return sample;
        };
        // x and z.
        auto sample = narrow(0b0101, 0b0101);
        SSentMessage sent = Send(emission, *sample);
        ASSERT_TRUE(sent.HasHeader());
        EXPECT_EQ(sent.GetAnswerLength(), 4u);
        // Set bits from 12 up name the channels to leave out: y and w are bits 13 and 15, 0xA000.
        // At width 8 later generations leave the element 0 and take the full answer of 4
        // registers.
        const bool isToldToSampler = isGeneration6 || width == 16;
        EXPECT_EQ(sent.Get(0, 2), isToldToSampler ? 0xA000u : 0u);
        if (width == 16) {
            // The registers of y and w are gone from the destination, and those of x and z keep
            // their numbers, so instructions that read them need no change.
            EXPECT_THAT(sample->DestinationRegisters(0),
                testing::ElementsAre(kAnswer, kAnswer + 1, kAnswer + 4, kAnswer + 5));
        }
        // Nobody reads it: it stays whole.
        EXPECT_EQ(narrow(0, 0b0101)->GetChannelMask(), kAllChannels);

        // Without an order for the sampler the header goes, if it doesn't shorten the answer.
        sent = Send(emission, *narrow(0b1101, kAllChannels));
        EXPECT_FALSE(sent.HasHeader());
        // With w still read the answer can't be cut short, so the message consists of just the two
        // coordinates and starts with the first.
        EXPECT_EQ(sent.GetLength(), 2 * count);
        EXPECT_EQ(sent.GetAnswerLength(), 4 * count);
        EXPECT_EQ(sent.Get(0), CEmission::GetInitial(kFirstSource, 0));
        sent = Send(emission, *narrow(0b0011, kAllChannels));
        // Reading x and y only lets later generations halve the answer at width 16, from 8
        // registers to 4, and that keeps the header. Generation 6 still gets everything, as the
        // write mask names all channels.
        EXPECT_EQ(sent.HasHeader(), !isGeneration6 && width == 16);
        EXPECT_EQ(sent.GetAnswerLength(), isGeneration6 ? 4 * count : 4u);
    }
}

TEST_P(SampleTest, CopiesNothingThatStandsInPlace) {
    for (const uint32_t width : {8u, 16u}) {
        const uint32_t count = width / 8;
        CEmission emission(generation, width);
        const auto sample = Make(SAMPLE_L, width, {.registerCount = count, .coordinateCount = 2});
        if (isGeneration6) {
            // The level is the last read, and the fifth in the message.
            for (uint32_t half = 0; half < count; ++half) {
                // The bits of preloadedPayload count registers in the order of the sources, not of
                // the message: at width 16 the level has bits 4 and 5, but message registers 8 and
                // 9.
                sample->passState.preloadedPayload |= 1 << (2 * count + half);
                emission.machine.Fill(eu::M(kMessageRegister + 4 * count + half), 7 + half);
            }
            sample->DropPreloadedRegisters();
            // Only the coordinates are read now; the level's registers no longer need to stay
            // alive up to here.
            EXPECT_EQ(sample->ReadRegisters().size(), 2 * count);
        } else {
            // Destination 1 is the payload with the header in its first register, so the level
            // belongs in the ones from index 1. If it has the same registers, no copy is needed.
            const auto payload = sample->DestinationRegisters(1);
            const auto level = sample->SourceRegisters(2);
            std::copy(level.begin(), level.end(), payload.begin() + 1);
            EXPECT_FALSE(sample->NeedsPayloadCopy(1, count));
            // Behind them, as the allocator gives the payload registers in a row.
            for (uint32_t i = 0; i < payload.size(); ++i)
                payload[i] = level[0] - 1 + i;
            for (uint32_t half = 0; half < count; ++half)
                emission.machine.Fill(eu::R(level[half]), 7 + half);
        }
        // On generation 6 the five are two coordinates, two zeros and the message itself. A
        // needless copy of the level would make it six.
        std::vector<SEUInstruction> code;
        ASSERT_EQ(emission.Emit(CMessageInstructions{sample.get()}, code), kSuccess);
        // Generation 6 writes two coordinates that the texture lacks, later ones the header.
        EXPECT_EQ(code.size(), 5u);
        const SSentMessage sent = Send(emission, *sample);
        for (uint32_t half = 0; half < count; ++half)
            EXPECT_EQ(sent.Get((isGeneration6 ? 4 * count : 1) + half), 7 + half);
        if (isGeneration6)
            continue;
        // Its sign changes on the way.
        sample->SetSourceNegate(2, true);
        // A value in place can't be used as it is if its sign has to change, so the copy comes
        // back and flips the top bit of 7.
        EXPECT_EQ(Send(emission, *sample).Get(1), 0x80000007u);
    }
}

// Of a value whose halves come from two instructions one alone may go into the message directly.
TEST(Vorn6Sample, CopiesTheHalfThatIsMissing) {
    for (const uint32_t preloaded : {0u, 1u}) {
        CLIRPool pool;
        CEmission emission(kGeneration6, 16);
        CVorn6CSSampleInstruction* created;
        ASSERT_EQ(CVorn6CSSampleInstruction::Create(pool, PlatformOf(kGeneration6), SAMPLE, 16,
                      {.registerCount = 2, .coordinateCount = 2}, created),
            kSuccess);
        const CHolder<CVorn6CSSampleInstruction> sample(created);
        NumberMessageRegisters(*sample);
        // Each half of a value has its own bit; those of the second coordinate are 2 and 3.
        sample->passState.preloadedPayload = 1 << (2 + preloaded); // of the second coordinate
        sample->DropPreloadedRegisters();
        emission.machine.Fill(eu::M(kMessageRegister + 2 + preloaded), 7);
        const SSentMessage sent = Send(emission, *sample);
        EXPECT_EQ(sent.Get(2 + preloaded), 7u);
        // The other half must be copied alone: a copy of both would overwrite the 7 that already
        // stands in the message.
        EXPECT_EQ(
            sent.Get(2 + !preloaded), CEmission::GetInitial(kFirstSource + 2 + !preloaded, 0));
    }
}

// Sources and message have the gradients in different orders.
TEST(Vorn6Sample, CopiesTheOtherGradients) {
    CLIRPool pool;
    CEmission emission(kGeneration6, 8);
    CVorn6CSSampleInstruction* created;
    ASSERT_EQ(CVorn6CSSampleInstruction::Create(
                  pool, PlatformOf(kGeneration6), SAMPLE_G, 8, {.coordinateCount = 2}, created),
        kSuccess);
    const CHolder<CVorn6CSSampleInstruction> sample(created);
    NumberMessageRegisters(*sample);
    constexpr uint32_t kVAlongX = 3; // source
    // The place in the message for each source, from the row "01..2435": source 3 goes to place 6
    // and source 4 to place 5, while 2 and 3 hold zeros.
    constexpr uint32_t kPlaces[] = {0, 1, 4, 6, 5, 7};
    // The bit follows the source's number, 3, and the message register its place, 6. Mixing them
    // up would drop the copy of another gradient.
    sample->passState.preloadedPayload = 1 << kVAlongX;
    sample->DropPreloadedRegisters();
    emission.machine.Fill(eu::M(kMessageRegister + kPlaces[kVAlongX]), 7);
    const SSentMessage sent = Send(emission, *sample);
    for (uint32_t source = 0; source < std::size(kPlaces); ++source) {
        EXPECT_EQ(sent.Get(kPlaces[source]),
            source == kVAlongX ? 7 : CEmission::GetInitial(kFirstSource + 2 * source, 0));
    }
}

TEST_P(SampleTest, IsTheSameOnlyWithTheSameOperands) {
    using CKey = SVorn4CSSampleValueNumberingHashKey;
    const SSampleOptions options = {.coordinateCount = 2};
    // Makes two equal instructions, changes the second and tells whether their keys still match. A
    // match where the result differs would let value numbering replace one by the other wrongly.
    const auto isTwin = [&](auto change) {
        const auto first = Make(SAMPLE_L, 8, options);
        const auto second = Make(SAMPLE_L, 8, options);
        // A constant source, so that a change of just its value can be tried too.
        first->SetSourceImmediate(2, 1);
        second->SetSourceImmediate(2, 1);
        change(*second);
        return HaveEqualKeys<CKey>(*first, *second);
    };
    using CSample = CVorn6CSSampleInstruction;
    // Where the result goes doesn't matter for its value, so the key must leave the destination
    // out.
    EXPECT_TRUE(isTwin([](CSample& sample) { sample.DestinationRegisters(0)[0] = 5; }));
    EXPECT_FALSE(isTwin([](CSample& sample) { sample.SetImmediate(2, 2); }));
    EXPECT_FALSE(isTwin([](CSample& sample) { sample.SetResourceIndex(1); }));
    EXPECT_FALSE(isTwin([](CSample& sample) { sample.SetSamplerIndex(1); }));
    EXPECT_FALSE(isTwin([](CSample& sample) { sample.SetWritableResource(true); }));
    EXPECT_FALSE(isTwin([](CSample& sample) { sample.SetCoordinateNegate(true); }));
    EXPECT_FALSE(isTwin([](CSample& sample) { sample.SourceRegisters(1)[0] = 5; }));
    EXPECT_TRUE(Make(SAMPLE_L, 8, options)->IsFullValueNumberingCandidate());
}

TEST_P(SampleTest, TellsWhenItCannotBeMade) {
    const auto create = [&](uint32_t forGeneration, EAluOpcode opcode, uint32_t width,
                            const SSampleOptions& options) {
        // Starts as a pointer that is not null, to show that Create overwrites it with null when
        // it fails.
        auto* sample = reinterpret_cast<CVorn6CSSampleInstruction*>(&pool);
        const uint32_t result = CVorn6CSSampleInstruction::Create(
            pool, PlatformOf(forGeneration), opcode, width, options, sample);
        EXPECT_EQ(sample != nullptr, result == kSuccess);
        SafeReleaseToPool(sample);
        return result;
    };
    EXPECT_EQ(create(generation, SAMPLEPOS, 8, {}), kInvalidRequest);
    EXPECT_EQ(create(generation, LOAD, 8, {.coordinateCount = 4}), kInvalidRequest);
    EXPECT_EQ(create(generation, GATHER4, 8, {.coordinateCount = 1}), kInvalidRequest);
    // 32 channels are more than a sampler message takes, even if registerCount agrees with the
    // width.
    EXPECT_EQ(create(generation, SAMPLE, 32, {.registerCount = 4}), kInvalidRequest);
    // More registers than a message may have.
    EXPECT_EQ(create(generation, SAMPLE_G_C, 16, {.registerCount = 2, .coordinateCount = 3}),
        kInvalidRequest);
    EXPECT_EQ(create(kLastCompilerGeneration, SAMPLE, 8, {}), kOutOfMemory);
    // Whichever allocation fails, Create must report kOutOfMemory and hand back no half-made
    // instruction. The pool is made anew inside, so memory that the fixture's pool already has
    // can't hide a failure.
    WithEachAllocationFailing([&] {
        CLIRPool ownPool;
        auto* sample = reinterpret_cast<CVorn6CSSampleInstruction*>(&ownPool);
        const uint32_t result = CVorn6CSSampleInstruction::Create(
            ownPool, PlatformOf(generation), SAMPLE, 8, {}, sample);
        EXPECT_EQ(result, sample ? kSuccess : kOutOfMemory);
        SafeReleaseToPool(sample);
    });
}

} // namespace
} // namespace Dovr3D
