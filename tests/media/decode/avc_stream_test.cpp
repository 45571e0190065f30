// Streams are played as a player does it, and every picture must be what a plain decoder makes of
// the same stream.
#include "media/decode/avc_streams.h"
#include "media/os/dxva_registry.h"
#include "support/media/decode_test.h"
#include "support/seeds.h"

namespace {

class AvcStream : public DecodeTest {
protected:
    static constexpr uint32_t kSurfaces = 20;

    void OpenAvc(const SAvcImage& size, bool usesCodecLayer = false, bool isShort = false) {
        platform::SetRegistryValue(
            HKEY_CURRENT_USER, Media::kUserKeyPath, "CodecHal Disable", !usesCodecLayer);
        OpenDecoder(Media::DXVA2_ModeH264_E, size.width, size.height, isShort ? 2 : 1);
        isShort_ = isShort;
        surfaces_.clear();
        while (surfaces_.size() < kSurfaces)
            surfaces_.push_back(NewSurface());
    }

    void Play(const SAvcUnits& units, const SAvcImage& expected) {
        const SAvcPlayedPicture picture = player_.Play(units);
        SBuffers buffers{{D3DDDIFMT_PICTUREPARAMSDATA, picture.parameters},
            {D3DDDIFMT_INVERSEQUANTIZATIONDATA, picture.matrices}};
        if (isShort_)
            buffers.emplace_back(D3DDDIFMT_SLICECONTROLDATA, picture.ShortSlices());
        else
            buffers.emplace_back(D3DDDIFMT_SLICECONTROLDATA, picture.slices);
        buffers.emplace_back(D3DDDIFMT_BITSTREAMDATA, picture.bitstream);
        sim::SResource* surface = surfaces_.at(picture.surface);
        ASSERT_EQ(Decode(surface, buffers), S_OK);
        Compare(device->ReadBytes(surface), expected, picture.parameters);
    }

    static void Compare(const std::vector<uint8_t>& pixels, const SAvcImage& expected,
        const DXVA_PicParams_H264& parameters) {
        ASSERT_EQ(pixels.size(), expected.pixels.size());
        const uint32_t step = parameters.field_pic_flag() ? 2 : 1;
        for (uint32_t y = parameters.CurrPic.GetFlag(); y < expected.height * 3 / 2; y += step) {
            for (uint32_t x = 0; x < expected.width; ++x) {
                const size_t at = y * expected.width + x;
                ASSERT_EQ(+pixels[at], +expected.pixels[at]) << "column " << x << ", row " << y;
            }
        }
    }

    CAvcPlayer player_{kSurfaces};
    std::vector<sim::SResource*> surfaces_;
    bool isShort_ = false;
};
ON_EACH_GENERATION(AvcStream);

TEST_P(AvcStream, DecodesWhatAnEncoderMakes) {
    const SAvcStream stream = EncodeAvc(64, 48, 10);
    const std::vector<SAvcImage> expected = DecodePlainly(stream);
    OpenAvc(expected[0]);
    for (size_t i = 0; i < stream.size(); ++i) {
        SCOPED_TRACE(i);
        ASSERT_NO_FATAL_FAILURE(Play(stream[i], expected[i]));
    }
}

} // namespace
