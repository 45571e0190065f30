// The codec layer's writers that none of its decoders calls.
#include "media/decode/codec_layer/kernel_commands.h"
#include "media/decode/codec_layer/vc1_commands.h"
#include "media/hw/common/pipeline_commands.h"
#include "support/media/decode_test.h"

namespace {

using namespace Media;
using testing::ElementsAre;

TEST(CodecLayer, WalksTheBlocksOfBothPlanes) {
    std::array<uint32_t, 2 * 8 * 14 + 1> words{};
    const std::span bytes(reinterpret_cast<uint8_t*>(words.data()), sizeof words);
    V6HDL::CCommandWriter batch(bytes);
    ASSERT_TRUE(WriteMediaObjects(batch, 9, 2, 5));
    EXPECT_THAT(std::span(words).subspan(9 * 14, 9),
        ElementsAre(0x7100000C, 9, 0, 0, 0, 0, 0x400010, 0, 0x300));
    EXPECT_THAT(std::span(words).subspan(15 * 14 + 6, 3), ElementsAre(0x200010, 0x10, 0x401));
    EXPECT_EQ(words.back(), 0x05000000u);
    V6HDL::CCommandWriter tooShort(bytes.first(bytes.size() - 4));
    EXPECT_FALSE(WriteMediaObjects(tooShort, 9, 2, 5));
}

TEST(CodecLayer, TellsOfAnOutputLink) {
    const std::pair<V6HDL::SOutputLink, uint32_t> cases[] = {
        {{}, 0x20000000}, {{4, 4}, 0x10000000}, {{2, 16}, 0x29000000}, {{3, 8}, 0x20000000}};
    for (const auto& [link, word] : cases) {
        V6HDL::PipeMode mode;
        mode.SetOutputLink(link);
        EXPECT_EQ(mode.words[1], word);
    }
}

TEST(CodecLayer, DescribesVc1Pictures) {
    SCodecVc1Picture picture;
    picture.width = 720;
    picture.height = 480;
    picture.layer.quantiser = 5;
    picture.layer.alternateQuantiser = 7;
    picture.layer.lumaAcTable = 2;
    EXPECT_THAT(DescribeVc1PictureState(picture, ECodecMode::Vc1Vld).words,
        ElementsAre(0x72000004, 0x001E002D, 0x20050000, 0x007F0000, 0x880, 0));
    picture.structure = EPictureStructure::BottomField;
    picture.layer.pictureType = 3;
    picture.layer.hasBitplanes = true;
    EXPECT_THAT(DescribeVc1PictureState(picture, ECodecMode::Vc1Vld).words,
        ElementsAre(0x72000004, 0x000F002D, 0x2705000C, 0x00800020, 0x800, 22));
    EXPECT_EQ(DescribeVc1PictureState(picture, ECodecMode::Vc1Idct).words[2], 0x20200112u);
    EXPECT_THAT(DescribeVc1BitstreamObject({80, 0, 11, 2, 3}, true).words,
        ElementsAre(0x72280002, 0, 0, 0x02030003));
}

TEST(CodecLayer, CarriesIntensityCompensationToLaterPictures) {
    SVc1History current, forward, backward;
    SCodecVc1Picture picture;
    const auto describe = [&](uint8_t type, uint16_t scale, uint16_t shift) {
        picture.layer.pictureType = type;
        picture.lumaScale = scale;
        picture.lumaShift = shift;
        const auto state = DescribeVc1PredictionPipeState(picture, {current, forward, backward});
        return std::array{state.words[1], state.words[2], state.words[3], state.words[6]};
    };
    picture.compensatesIntensity = true;
    picture.structure = EPictureStructure::TopField;
    EXPECT_THAT(describe(3, 0x1020, 0x0200), ElementsAre(0x504, 0x00020010, 0, 0x04));
    picture.structure = EPictureStructure::Frame;
    EXPECT_THAT(describe(1, 7, 9), ElementsAre(0x504, 0x09090707, 0x00020010, 0x4C));
    EXPECT_THAT(describe(2, 0, 0), ElementsAre(0xF04, 0x09090707, 0x00020010, 0x4C));
    // The top field of its own frame is the other reference of a second bidirectional field.
    picture.structure = EPictureStructure::BottomField;
    picture.isSecondField = true;
    forward.compensationValues[3] = 5;
    EXPECT_THAT(describe(4, 0, 0), ElementsAre(0xF04, 0x00000500, 0, 0x08));
}

class CodecLayerBatch : public DecodeTest {};
ON_EACH_GENERATION(CodecLayerBatch);

TEST_P(CodecLayerBatch, RunsASecondLevelBatch) {
    Open();
    D3DDDIARG_CREATEDECODEDEVICE arguments{};
    arguments.pGuid = &DXVA2_ModeH264_E;
    const SDecoderSetup setup(GetMediaDevice(), arguments, *FindDecodeMode(DXVA2_ModeH264_E));
    CodecHwInterface hw(setup);
    ASSERT_EQ(hw.Initialize(), S_OK);
    CBatchBuffer batch;
    ASSERT_EQ(batch.Allocate(GetMediaDevice(), 64), S_OK);
    ASSERT_EQ(batch.Lock(), S_OK);
    ASSERT_TRUE(WriteMediaObjects(batch, 0, 0, 0));
    ASSERT_EQ(batch.Unlock(), S_OK);

    CVideoCommands commands = hw.GetCommandBuffer();
    hw.WriteCommandBufferHeader(commands);
    hw.WriteCommandBufferHeader(commands);
    WriteFlush(commands, &batch.GetResource(), 77, true);
    WriteVc1DirectModeState(commands, batch.GetResource(), batch.GetResource());
    ASSERT_EQ(SubmitCommandBuffer(commands, &batch), S_OK);
    ASSERT_THAT(CommandNames(), ElementsAre("VideoFlush", "Vc1DirectMode", "JumpToBatch"));
    EXPECT_THAT(Commands()[0].words, ElementsAre(0x13000082, Commands()[2][1] | 4, 77, 0));
}

TEST_P(CodecLayerBatch, FlushesTheRenderPipeWithAndWithoutAValue) {
    if (GetParam() != sim::kGeneration6)
        return;
    kernel.execution = sim::EExecution::Discarding;
    Open();
    D3DDDIARG_CREATEDECODEDEVICE arguments{};
    arguments.pGuid = &DXVA2_ModeH264_E;
    const SDecoderSetup setup(GetMediaDevice(), arguments, *FindDecodeMode(DXVA2_ModeH264_E));
    CodecHwInterface hw(setup);
    ASSERT_EQ(hw.Initialize(), S_OK);
    COwnedSurface buffer;
    ASSERT_EQ(buffer.CreateBuffer(GetMediaDevice(), 64), S_OK);

    CVideoCommands commands = hw.GetCommandBuffer();
    hw.WriteCommandBufferHeader(commands);
    WritePipeControl(commands, nullptr, 1);
    WritePipeControl(commands, &buffer, 0x500000006);
    ASSERT_EQ(commands.Submit(), S_OK);
    const std::span words(kernel.Submissions().back().words);
    EXPECT_THAT(words.first(3), ElementsAre(0x00010AEB, 0, 0x8000));
    EXPECT_THAT(
        words.subspan(4, 8), ElementsAre(0xFA000001, 0, 0, 0x7A000003, 0x0010181C, 4, 0, 0));
    EXPECT_THAT(words.subspan(12, 8),
        ElementsAre(0xFA000001, 0x80000001, 0, 0x7A000003, 0x0010581C, 4, 6, 5));
}

TEST_P(CodecLayerBatch, OnlyGeneration7_5NamesPurposesForTheGlobalTable) {
    Open();
    const CodecOsInterface os(GetMediaDevice());
    EXPECT_EQ(os.UsesGlobalGtt(0, 1), GetParam() == sim::kGeneration7_5);
    EXPECT_FALSE(os.UsesGlobalGtt(0, 2));
}

TEST_P(CodecLayerBatch, DescribesTheFrontEndForItsThreads) {
    SetFlag(EAdapterFlag::HalfConfiguration);
    Open();
    D3DDDIARG_CREATEDECODEDEVICE arguments{};
    arguments.pGuid = &DXVA2_ModeH264_E;
    const SDecoderSetup setup(GetMediaDevice(), arguments, *FindDecodeMode(DXVA2_ModeH264_E));
    const uint32_t threads = GetParam() == sim::kGeneration6 ? 24 : 36;
    EXPECT_THAT(DescribeMediaFrontEndState(CodecHwInterface(setup), 5, 6, 7).words,
        ElementsAre(
            0x70000006, 0, threads << 16 | 0x500, 0, 0x60007, 0xFF, 0xFFF1F00F, 0xEFE1E01F));
}

} // namespace
