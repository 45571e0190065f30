#include "media/decode/engine/mpeg2_extra_picture.h"

#include "support/media/decode_test.h"

namespace {

using namespace Media;
using testing::ElementsAre;

class Mpeg2ExtraPicture : public DecodeTest {};
ON_EACH_GENERATION(Mpeg2ExtraPicture);

TEST_P(Mpeg2ExtraPicture, IsAWholePictureOnGeneration6) {
    SetFlag(EAdapterFlag::Mpeg2PictureAfterVc1);
    OpenDecoder(DXVA2_ModeMPEG2_VLD, 16, 16); // makes the context
    CMediaDevice& media = GetMediaDevice();
    D3DDDIARG_CREATEDECODEDEVICE arguments{};
    arguments.pGuid = &DXVA2_ModeVC1_D;
    const SDecoderSetup setup(media, arguments, *FindDecodeMode(DXVA2_ModeVC1_D));
    ASSERT_EQ(CMpeg2ExtraPicture::IsWanted(setup), GetParam() == sim::kGeneration6);
    if (GetParam() != sim::kGeneration6)
        return;

    CMpeg2ExtraPicture picture;
    COwnedSurface rowStore;
    ASSERT_TRUE(picture.Allocate(media));
    ASSERT_EQ(rowStore.CreateCodecBuffer(media, 4096), S_OK);
    const SVideoDialect dialect(media, setup.caps);
    CVideoCommands commands(media, dialect);
    commands.WriteHeader();
    const uint32_t start = commands.GetOffset();
    picture.Write(commands, rowStore, rowStore);
    EXPECT_EQ(commands.GetOffset() - start, picture.kCommandBytes);
    ASSERT_EQ(commands.Submit(), S_OK);
    EXPECT_THAT(
        Commands("Mpeg2Picture").at(0).words, ElementsAre(0x73000002, 0xFFFF3880, 0x200, 0x10002));
    const auto slice = Commands("Mpeg2SliceData").at(0);
    EXPECT_THAT(slice.words, ElementsAre(0x73280003, 0x1D4, 4, 0x23E, 0x01000000));
    EXPECT_EQ(slice.data.at(0), 0x0B);
}

} // namespace
