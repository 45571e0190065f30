// What reaches the render targets.
#include "dovr3d/compiler/lir/pixel/render_target_write.h"

#include <gmock/gmock.h>

#include <string_view>

#include "dovr3d/compiler/lir/channel_serial/message_fixture.h"

namespace Dovr3D {
namespace {

using enum EPixelOpcode;
using CWrite = CVorn6PSWriteRTInstruction;

// The tests walk over the numbers from kFirst to kLast, so the write opcodes must stay together in
// the enum, with these two at the ends.
constexpr auto kFirst = static_cast<uint32_t>(WRITERT_SIMD16);
constexpr auto kLast = static_cast<uint32_t>(WRITERT_SIMD8_LO_S0A_SD_OM_NOCOLOR);
constexpr uint32_t kRenderCache = 5;

class RenderTargetWriteTest : public testing::TestWithParam<uint32_t> {
protected:
    const uint32_t generation = GetParam();

    // A refused creation leaves null, which is passed on in the holder; registers are numbered
    // only for an instruction that exists.
    CHolder<CWrite> Make(
        EPixelOpcode opcode, uint32_t width, const SRenderTargetWriteOptions& options = {}) {
        CWrite* instruction;
        EXPECT_EQ(CWrite::Create(pool, PlatformOf(generation), opcode, width, options, instruction),
            kSuccess)
            << GetOpcodeName(opcode);
        if (instruction)
            NumberMessageRegisters(*instruction);
        return CHolder<CWrite>(instruction);
    }
    // Emits the write without running it and counts the native instructions. The tests compare
    // counts before and after a change, so the total itself does not matter.
    static size_t CountNative(CEmission& emission, CWrite& write) {
        std::vector<SEUInstruction> code;
        EXPECT_EQ(emission.Emit(CMessageInstructions{&write}, code), kSuccess);
        return code.size();
    }

    CLIRPool pool;
};

INSTANTIATE_TEST_SUITE_P(Generations, RenderTargetWriteTest, kGenerations);

// ---- Every form, told by its name

struct SName {
    // The expected layout comes from the opcode's name alone, independent of the tables of the
    // code under test. WRITERT_SIMD8_LO_S0A_SD_OM_NOCOLOR has alpha, depth and mask, but no color,
    // and is not wide.
    explicit SName(std::string_view name)
        : alpha(Has(name, "S0A")), mask(Has(name, "_OM")), color(!Has(name, "NOCOLOR")),
          depth(Has(name, "_SD")), isWide(Has(name, "SIMD16")), isReplicated(Has(name, "REPDATA")),
          isFastClear(Has(name, "FASTCLEAR")), isDualLow(Has(name, "DUALSRC_LO")),
          isDualHigh(Has(name, "DUALSRC_HI")) {}
    static bool Has(std::string_view name, std::string_view part) {
        return name.find(part) != name.npos;
    }
    // The order matters: the replicated forms have SIMD16 in their names too and would get 0 if
    // isWide were asked first. What remains at the end is the plain form for 8 pixels.
    uint32_t GetSubtype() const {
        return isReplicated ? 1 : isDualLow ? 2 : isDualHigh ? 3 : isWide ? 0 : 4;
    }

    bool alpha, mask, color, depth, isWide, isReplicated, isFastClear, isDualLow, isDualHigh;
};

// Reads a message as its form says and compares it with the sources, in which each element of each
// register is different.
class CPayloadCheck {
public:
    // Keeps references only, so name, write and message must live as long as the check. A value
    // takes two message registers in a wide form and one in a narrow one.
    CPayloadCheck(const SName& name, const CWrite& write, const eu::SMessage& message)
        : name_(name), write_(write), message_(message), registers_(name.isWide ? 2 : 1) {}

    // Walks over message and sources side by side: alpha, mask, color, depth. The header opens the
    // message, but its sources come last, so it is checked at the end, when source_ has reached
    // them. A wide write with a header and color alone ends at register 2 + 4 * 2 = 10.
    void Check(uint32_t header, uint32_t renderTarget) {
        position_ = header;
        if (name_.alpha)
            CheckValue();
        if (name_.mask)
            CheckMask();
        if (name_.isReplicated) {
            CheckReplicatedColor();
        } else {
            // The forms with two colors carry eight components, the others four. Without color the
            // room stays in the message, so position_ moves on, but there is no source to go with
            // it and source_ stays.
            for (uint32_t i = 0; i < (name_.isDualLow || name_.isDualHigh ? 8u : 4u); ++i) {
                if (name_.color)
                    CheckValue();
                else
                    position_ += registers_;
            }
        }
        if (name_.depth)
            CheckValue();
        EXPECT_EQ(message_.payload.size() / eu::kRegisterSize, position_);
        if (header)
            CheckHeader(renderTarget);
    }

private:
    // Gives what the emission put into the source's register before the run, which is what a plain
    // copy has to deliver.
    uint32_t GetSource(uint32_t index, uint32_t element) const {
        return CEmission::GetInitial(write_.SourceRegisters(source_)[index], element);
    }
    void CheckValue() {
        for (uint32_t i = 0; i < registers_; ++i, ++position_) {
            for (uint32_t element = 0; element < 8; ++element) {
                EXPECT_EQ(message_.Get<uint32_t>(position_, element), GetSource(i, element))
                    << "register " << position_;
            }
        }
        ++source_;
    }
    // The sources hold one element of 32 bits for each pixel, the message one word, so even 16
    // pixels fit into a single register. Pixel 11 comes from element 3 of the source's second
    // register and lands in word 11. The high half of a dual source write uses words 8 to 15.
    void CheckMask() {
        for (uint32_t pixel = 0; pixel < 8 * registers_; ++pixel) {
            EXPECT_EQ(message_.Get<uint16_t>(position_, pixel + (name_.isDualHigh ? 8 : 0)),
                uint16_t(GetSource(pixel / 8, pixel % 8)));
        }
        ++position_;
        ++source_;
    }
    // One color serves all pixels and takes a single message register, which stays in the message
    // even without color. For a fast clear its components are the first four elements of one
    // register. Otherwise they lie four elements apart over two registers: elements 3 and 7 of the
    // first, then 3 and 7 of the second.
    void CheckReplicatedColor() {
        if (name_.color) {
            for (uint32_t i = 0; i < 4; ++i) {
                EXPECT_EQ(message_.Get<uint32_t>(position_, i),
                    name_.isFastClear ? GetSource(0, i) : GetSource(i / 2, i % 2 * 4 + 3));
            }
            ++source_;
        }
        ++position_;
    }
    // The header is a copy of its two sources with at most two changes: alpha sets bit 11 of
    // element 0, and a target other than 0 replaces element 2 of the first register. Replicated
    // and dual source forms keep element 2 as it was.
    void CheckHeader(uint32_t renderTarget) {
        for (uint32_t reg = 0; reg < 2; ++reg, ++source_) {
            for (uint32_t element = 0; element < 8; ++element) {
                uint32_t expected = GetSource(0, element);
                if (reg == 0 && element == 0 && name_.alpha)
                    expected |= 0x800;
                const bool namesTarget =
                    !name_.isReplicated && !name_.isDualLow && !name_.isDualHigh;
                if (reg == 0 && element == 2 && renderTarget && namesTarget)
                    expected = renderTarget;
                EXPECT_EQ(message_.Get<uint32_t>(reg, element), expected) << reg << '.' << element;
            }
        }
    }

    const SName& name_;
    const CWrite& write_;
    const eu::SMessage& message_;
    const uint32_t registers_;
    // The next message register to compare, and below it the next source; the checks move both on,
    // so they must run in the order of the message.
    uint32_t position_ = 0;
    uint32_t source_ = 0;
};

TEST_P(RenderTargetWriteTest, SendsWhatItsNameSays) {
    // The resources for writing start later in the table from generation 7 on, by twice
    // kWritableResources.
    const uint32_t firstTarget = generation == kGeneration6 ? CEmission::kFirstWritableResource
                                                            : CEmission::kFirstWritableResource +
                                                                  2 * CEmission::kWritableResources;
    for (uint32_t opcode = kFirst; opcode <= kLast; ++opcode) {
        const SName name(GetOpcodeName(EPixelOpcode(opcode)));
        if (name.isFastClear && generation == kGeneration6)
            continue;
        // The first is a plain write, the second asks for a header itself, and the third needs one
        // because its target is not 0.
        const SRenderTargetWriteOptions kOptions[] = {{},
            {.needsHeader = true, .isLastRenderTarget = true, .endsThread = true},
            {.renderTarget = 3, .isForUpperSlots = true}};
        for (const SRenderTargetWriteOptions& options : kOptions) {
            SCOPED_TRACE(testing::Message() << GetOpcodeName(EPixelOpcode(opcode)) << ", target "
                                            << options.renderTarget);
            const auto write = Make(EPixelOpcode(opcode), name.isWide ? 16 : 8, options);
            // The thread has 16 channels even for writes of 8 pixels, so that the channels of the
            // high half can be told from those of the low one.
            CEmission emission(generation, 16);
            uint32_t messages = 0;
            emission.machine.SetSendHandler([&](const eu::SMessage& message) {
                ++messages;
                // Alpha and a target other than 0 are announced in the header, so they bring one
                // along even if nobody asked for it.
                const bool hasHeader = name.alpha || options.needsHeader || options.renderTarget;
                const uint32_t type = generation == kGeneration6 ? 12 << 13 : 12 << 14;
                // The plain form for 8 pixels does not take the bit for the upper slots, so the
                // option must leave its descriptor unchanged.
                const bool hasSlots = name.GetSubtype() != 4;
                const uint32_t control = name.GetSubtype() |
                                         (options.isForUpperSlots && hasSlots ? 8 : 0) |
                                         (options.isLastRenderTarget ? 16 : 0);
                EXPECT_EQ(message.function, kRenderCache);
                // From the bottom up: resource, control from bit 8, message type, header in bit
                // 19, length in registers from bit 25, end of thread in bit 31.
                EXPECT_EQ(message.descriptor,
                    (firstTarget + options.renderTarget) | control << 8 | type | hasHeader << 19 |
                        uint32_t(message.payload.size() / eu::kRegisterSize) << 25 |
                        uint32_t(options.endsThread) << 31);
                EXPECT_EQ(message.channels, name.isWide       ? 0xFFFFu
                                            : name.isDualHigh ? 0xFF00
                                                              : 0xFF);
                CPayloadCheck(name, *write, message).Check(2 * hasHeader, options.renderTarget);
            });
            ASSERT_TRUE(emission.Run(CMessageInstructions{write.get()}));
            // The comparisons above run only inside the handler, so without this count a write
            // that sends nothing would pass.
            EXPECT_EQ(messages, 1u);
        }
    }
}

// The messages of shaders that draw without anything special.
TEST_P(RenderTargetWriteTest, HasTheDescriptorsThatTheHardwareKnows) {
    const SRenderTargetWriteOptions last = {.isLastRenderTarget = true, .endsThread = true};
    SRenderTargetWriteOptions withHeader = last;
    withHeader.needsHeader = true;
    // Fixed numbers, to check the layout without computing it as the test above does. With a
    // header on generation 6: end of thread 0x80000000, ten registers 0x14000000, header 0x80000,
    // type 0x18000 and last target 0x1000 give 0x94099000.
    const struct {
        EPixelOpcode opcode;
        uint32_t width;
        SRenderTargetWriteOptions options;
        uint32_t generation6, generation7;
    } kCases[] = {
        {WRITERT_SIMD16, 16, last, 0x90019000, 0x90031000},
        {WRITERT_SIMD16, 16, withHeader, 0x94099000, 0x940B1000},
        {WRITERT_SIMD8_LO, 8, last, 0x88019400, 0x88031400},
        {WRITERT_SIMD16_REPDATA, 16, last, 0x82019100, 0x82031100},
        {WRITERT_SIMD8_DUALSRC_LO, 8, last, 0x90019200, 0x90031200},
        {WRITERT_SIMD8_DUALSRC_HI, 8, last, 0x90019300, 0x90031300},
    };
    for (const auto& test : kCases) {
        CTestKernel kernel(generation, 16);
        ASSERT_EQ(Make(test.opcode, test.width, test.options)->EmitCode(*kernel), kSuccess);
        // The moves into the message come first, so the send is the last instruction.
        const SEUInstruction& send = kernel.GetCode().back();
        EXPECT_EQ(send.Get<EUOpcode>(EUField::kOpcode), EUOpcode::Sendc);
        EXPECT_EQ(send.Get(EUField::kImmediate),
            generation == kGeneration6 ? test.generation6 : test.generation7)
            << GetOpcodeName(test.opcode);
    }
}

TEST_P(RenderTargetWriteTest, SaturatesColorAndDepthEachByItself) {
    for (const bool saturatesColor : {false, true}) {
        // Just one of the two options is set in each round, so a color that follows the depth's
        // option, or the reverse, is noticed.
        const auto write = Make(WRITERT_SIMD16_S0A_SD, 16,
            {.saturatesColor = saturatesColor, .saturatesDepth = !saturatesColor});
        CEmission emission(generation, 16);
        for (uint32_t i = 0; i < write->GetSourceCount(); ++i)
            emission.machine.Fill(eu::R(write->SourceRegisters(i)[0]), 2.5f, 16);
        // The first color component becomes an immediate below zero. It shows the lower bound, and
        // that constants are saturated like registers.
        write->SetSourceImmediate(1, std::bit_cast<uint32_t>(-3.0f));
        emission.machine.SetSendHandler([&](const eu::SMessage& message) {
            // In the order of the message: alpha, four components, depth. Alpha keeps 2.5 in both
            // rounds.
            const float expected[] = {2.5f, saturatesColor ? 0.0f : -3.0f,
                saturatesColor ? 1.0f : 2.5f, saturatesColor ? 1.0f : 2.5f,
                saturatesColor ? 1.0f : 2.5f, saturatesColor ? 2.5f : 1.0f};
            for (uint32_t i = 0; i < std::size(expected); ++i) {
                // Alpha brings a header of two registers, so value i begins at register 2 + 2 * i.
                // The first and the last pixel are compared.
                EXPECT_EQ(message.Get<float>(2 + 2 * i, 0), expected[i]) << i;
                EXPECT_EQ(message.Get<float>(3 + 2 * i, 7), expected[i]) << i;
            }
        });
        ASSERT_TRUE(emission.Run(CMessageInstructions{write.get()}));
        EXPECT_EQ(write->IsSourceSaturated(2), saturatesColor);
        EXPECT_EQ(write->IsSourceSaturated(5), !saturatesColor);
        EXPECT_FALSE(write->IsSourceSaturated(0));
    }
}

// ---- Values that stand in the message already

TEST_P(RenderTargetWriteTest, LeavesOutWhatOthersHaveWritten) {
    const auto write = Make(WRITERT_SIMD16_S0A_SD, 16);
    CEmission emission(generation, 16);
    const size_t before = CountNative(emission, *write);
    // The alpha, half of the second colour component and the depth.
    for (const uint32_t source : {0, 2, 5})
        write->passState.preloadedPayload |= uint64_t{1} << write->Source(source).offset;
    // The second registers of alpha and depth as well, so these two are there in full, while color
    // component 1 lacks its second half.
    for (const uint32_t source : {0, 5})
        write->passState.preloadedPayload |= uint64_t{2} << write->Source(source).offset;
    write->DropPreloadedRegisters();
    // A value of 16 pixels costs one move. Alpha and depth save theirs, but the half component
    // still needs a move for its remaining register.
    EXPECT_EQ(CountNative(emission, *write), before - 2);

    emission.machine.SetSendHandler([&](const eu::SMessage& message) {
        // Behind the header and the alpha: the first component, then half of the second.
        for (uint32_t element = 0; element < 8; ++element) {
            // Header and alpha take registers 0 to 3, so the first component starts at 4 and the
            // second at 6. Register 7 is the half still missing, fed from the second register of
            // source 2, which is kFirstSource + 5.
            EXPECT_EQ(message.Get<uint32_t>(4, element),
                CEmission::GetInitial(kFirstSource + 2, element));
            EXPECT_EQ(message.Get<uint32_t>(7, element),
                CEmission::GetInitial(kFirstSource + 5, element));
        }
    });
    ASSERT_TRUE(emission.Run(CMessageInstructions{write.get()}));
}

// A suite of its own, so that its tests run for these two generations only; those of the base
// fixture are not repeated for it.
class RenderTargetWriteVorn7Test : public RenderTargetWriteTest {};
INSTANTIATE_TEST_SUITE_P(
    Generation7, RenderTargetWriteVorn7Test, testing::Values(kGeneration7, kGeneration7_5));

TEST_P(RenderTargetWriteVorn7Test, CopiesNothingThatTheAllocatorPutInPlace) {
    const auto write = Make(WRITERT_SIMD16_OM, 16, {.needsHeader = true});
    CEmission emission(generation, 16);
    const size_t before = CountNative(emission, *write);
    // Source 0 is the mask, so the components are sources 1 to 4. In the message two header
    // registers and one for the mask precede them, which puts component i at 3 + 2 * i. Once a
    // source has the registers of its place, its move falls away, four in all.
    for (uint32_t i = 0; i < 4; ++i) {
        const auto source = write->SourceRegisters(1 + i);
        const auto place = write->DestinationRegisters(0).subspan(3 + 2 * i, 2);
        std::copy(place.begin(), place.end(), source.begin());
    }
    EXPECT_EQ(CountNative(emission, *write), before - 4);
    // The mask is packed on its way.
    EXPECT_FALSE(write->LocatePayloadElement(0, 2).isFound);
    EXPECT_EQ(write->GetWrittenSlotPartition(0), kHalfPlacement + kTwoHeaderRegisters);
    // With this flag the registers still agree, but the moves are expected back: the count returns
    // to what it was before.
    write->SetFlags(kNoMask);
    EXPECT_EQ(write->GetWrittenSlotPartition(0), kWholePlacement);
    EXPECT_EQ(CountNative(emission, *write), before);
}

TEST(RenderTargetWriteCreation, RefusesWhatDoesNotExist) {
    CLIRPool pool;
    // A write must have the width its form names, so WRITERT_SIMD16 fails at 8 and
    // WRITERT_SIMD8_LO at 16. Pixel opcodes that write no target are refused as well.
    const struct {
        uint32_t generation;
        EPixelOpcode opcode;
        uint32_t width;
        uint32_t result;
    } kCases[] = {
        {kGeneration6 - 1, WRITERT_SIMD16, 16, kOutOfMemory},
        {kGeneration6, WRITERT_SIMD16_REPDATA_FASTCLEAR, 16, kInvalidRequest},
        {kGeneration7, SAMPLEMASK, 16, kInvalidRequest},
        {kGeneration7, SIMD_VORN6_SAMPLEINDEX, 16, kInvalidRequest},
        {kGeneration7, WRITERT_SIMD16, 8, kInvalidRequest},
        {kGeneration7, WRITERT_SIMD8_LO, 16, kInvalidRequest},
    };
    for (const auto& test : kCases) {
        // Has no value yet, so the check for null holds only if Create stores it on failure.
        CWrite* write;
        EXPECT_EQ(
            CWrite::Create(pool, PlatformOf(test.generation), test.opcode, test.width, {}, write),
            test.result);
        EXPECT_EQ(write, nullptr);
    }
}

} // namespace
} // namespace Dovr3D
