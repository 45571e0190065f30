// The MPEG-2 encoder's parameters as a simple application fills them, and the fixture that sends
// them.
#pragma once

#include "media/encode/mpeg2/parameter_records.h"
#include "support/media/encode_test.h"

inline Media::SMpeg2SequenceParameters Mpeg2Sequence(uint16_t width, uint16_t height) {
    Media::SMpeg2SequenceParameters sequence{};
    sequence.width = width;
    sequence.height = height;
    sequence.profile = 0x40;
    sequence.level = 8;
    sequence.chromaFormat = sequence.aspectRatio = 1;
    sequence.frameRateCode = 3;
    sequence.bitRate = 4'000'000;
    sequence.bufferSize = 112;
    sequence.isProgressive = true;
    return sequence;
}

// Its source and its reconstructed picture have one index. `shown` counts from the beginning of the
// group, which 0 makes this picture. The ranges are those of a width below 200.
inline Media::SMpeg2PictureParameters Mpeg2Picture(Media::EPictureType type, uint8_t surface,
    uint16_t shown, uint8_t forward = 127, uint8_t backward = 127) {
    Media::SMpeg2PictureParameters picture{};
    picture.source.index = picture.reconstructed.index = surface;
    picture.type = type;
    picture.isBottomFieldFirst = true;
    picture.references[0].index = forward;
    picture.references[1].index = backward;
    picture.feedbackNumber = 100 + shown;
    picture.fCodes = 0x3333;
    picture.beginsGop = picture.isClosedGop = shown == 0;
    picture.temporalReference = shown;
    picture.bufferDelay = 0xFFFF;
    return picture;
}

class Mpeg2EncodeTest : public EncodeTest {
protected:
    using SPicture = Media::SMpeg2PictureParameters;
    using SSlices = std::vector<Media::SMpeg2SliceParameters>;

    void OpenMpeg2(uint16_t functions) {
        OpenEncoder(Media::kMpeg2EncoderGuid, functions, sequence.width, sequence.height);
        functions_ = functions;
    }

    // One for each row.
    SSlices RowSlices(uint8_t quantiser = 8) const {
        const uint16_t rows =
            sequence.isProgressive ? (sequence.height + 15) / 16 : (sequence.height + 31) / 32 * 2;
        SSlices slices;
        for (uint16_t row = 0; row < rows; ++row)
            slices.push_back({uint16_t((sequence.width + 15) / 16), 0, row, 0, quantiser, 0});
        return slices;
    }

    // With the sequence in front of a group.
    SBuffers GetBuffers(const SPicture& picture, const SSlices& slices = {}) const {
        SBuffers buffers;
        if (picture.beginsGop)
            buffers.emplace_back(EEncodeBuffer::Sequence, sequence);
        buffers.emplace_back(EEncodeBuffer::Picture, picture);
        buffers.emplace_back(EEncodeBuffer::Slices, slices.empty() ? RowSlices() : slices);
        return buffers;
    }

    // By the requests that the encoder's mode takes; the first failure.
    HRESULT EncodeBuffers(UINT source, const SBuffers& buffers) {
        using enum EEncodeFunction;
        if (functions_ == kFull)
            return Encode(SearchAndPack, source, buffers);
        const HRESULT result = functions_ & kSearchOnly ? Encode(Search, source, buffers) : S_OK;
        return result >= 0 && functions_ & kPackOnly ? Encode(Pack, source, buffers) : result;
    }
    HRESULT EncodeMpeg2(
        const SPicture& picture, const SSlices& slices = {}, SBuffers further = {}) {
        for (const SBuffer& buffer : GetBuffers(picture, slices))
            further.push_back(buffer);
        return EncodeBuffers(picture.source.index, further);
    }

    Media::SMpeg2SequenceParameters sequence = Mpeg2Sequence(64, 48);

private:
    uint16_t functions_ = 0;
};

// Generation 6 only searches.
#define ON_GENERATIONS_THAT_PACK_MPEG2(Fixture) \
    INSTANTIATE_TEST_SUITE_P(                   \
        , Fixture, testing::Values(sim::kGeneration7, sim::kGeneration7_5), NameOfGeneration)
