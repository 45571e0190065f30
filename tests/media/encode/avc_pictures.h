// The AVC encoder's parameters as a simple application fills them, and the fixture that sends them.
#pragma once

#include "media/encode/avc/parameter_records.h"
#include "rate_kernels.h"
#include "support/media/encode_test.h"

inline Media::SAvcSequenceParameters AvcSequence(
    uint16_t width, uint16_t height, uint8_t profile = Media::kAvcMain) {
    Media::SAvcSequenceParameters sequence{};
    sequence.width = width;
    sequence.height = height;
    sequence.profile = profile;
    sequence.level = 40;
    sequence.gopLength = 15;
    sequence.referenceDistance = 3;
    sequence.targetUsage = 4;
    sequence.rateMethod = Media::ERateMethod::FixedQp;
    sequence.referenceCount = 2;
    sequence.chromaFormat = 1;
    sequence.log2MaxOrderCountLsbMinus4 = 4;
    sequence.frameMacroblocksOnly = sequence.direct8x8Inference = true;
    return sequence;
}

inline void AddRateControl(Media::SAvcSequenceParameters& sequence) {
    sequence.rateMethod = Media::ERateMethod::Variable;
    sequence.targetKbps = 4000;
    sequence.maxKbps = 6000;
    sequence.framesPer100Seconds = 3000;
    sequence.initialFullness = 4'000'000;
    sequence.bufferSize = 8'000'000;
}

// Its source and its reconstructed picture have one index.
struct SAvcRequest {
    // `shown` counts frames from the last IDR picture, which 0 makes this one. The lists name
    // surfaces; the picture's references are those, and the `others` behind them.
    SAvcRequest(Media::EPictureType type, uint8_t surface, uint16_t frameNum, uint16_t shown,
        std::vector<uint8_t> list0 = {}, std::vector<uint8_t> list1 = {},
        std::vector<uint8_t> others = {}) {
        using enum Media::EPictureType;
        picture.source.index = picture.reconstructed.index = surface;
        picture.type = type;
        picture.sliceCount = 1;
        picture.qp = 30;
        picture.frameNum = frameNum;
        picture.orderCounts[0] = picture.orderCounts[1] = 2 * shown;
        picture.feedbackNumber = 100 + shown;
        picture.isIdr = type == I && shown == 0;
        picture.isReference = type != B;
        std::ranges::fill(picture.references, Media::SAvcPictureEntry{127, 0});
        slice.type = type == I ? 2 : type == P ? 0 : 1;
        slice.orderCountLsb = 2 * shown;
        slice.spatialDirect = true;
        for (uint32_t list = 0; const auto& surfaces : {list0, list1}) {
            for (uint32_t i = 0; i < surfaces.size(); ++i)
                slice.lists[list][i].index = Name(surfaces[i]);
            slice.countsMinusOne[list++] = std::max<size_t>(surfaces.size(), 1) - 1;
        }
        for (const uint8_t other : others)
            Name(other);
    }

    // Alike, and so many rows each.
    std::vector<Media::SAvcSliceParameters> GetSlices(uint32_t columns, uint32_t rows) const {
        const uint32_t sliceRows = std::bit_ceil((rows - 1) / picture.sliceCount + 1);
        std::vector<Media::SAvcSliceParameters> slices;
        for (uint32_t row = 0; row < rows; row += sliceRows) {
            slices.push_back(slice);
            slices.back().firstMacroblock = row * columns;
            slices.back().macroblockCount = std::min(sliceRows, rows - row) * columns;
        }
        return slices;
    }

    Media::SAvcPictureParameters picture{};
    Media::SAvcSliceParameters slice{};

private:
    uint8_t Name(uint8_t surface) {
        uint8_t position = 0;
        while (picture.references[position].index != surface &&
               picture.references[position].index != 127)
            ++position;
        picture.references[position].index = surface;
        return position;
    }
};

class AvcEncodeTest : public EncodeTest {
protected:
    AvcEncodeTest() { kernel.onMediaBatch = RunRateKernels; }

    // For the sequence's size.
    void OpenAvc(uint16_t functions) {
        OpenEncoder(Media::kAvcEncoderGuid, functions, sequence.width, sequence.height);
        functions_ = functions;
    }

    // With the sequence in front of an IDR picture, unless it is a second field.
    SBuffers GetBuffers(const SAvcRequest& request) const {
        const uint32_t frameRows = (sequence.height + 15) / 16;
        const uint32_t fieldRows = (frameRows + 1) / 2;
        const uint32_t rows = request.picture.coding & 1      ? fieldRows
                              : sequence.frameMacroblocksOnly ? frameRows
                                                              : 2 * fieldRows;
        SBuffers buffers;
        if (request.picture.isIdr)
            buffers.emplace_back(EEncodeBuffer::Sequence, sequence);
        buffers.emplace_back(EEncodeBuffer::Picture, request.picture);
        buffers.emplace_back(
            EEncodeBuffer::Slices, request.GetSlices((sequence.width + 15) / 16, rows));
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
    HRESULT EncodeAvc(const SAvcRequest& request, const SBuffers& further = {}) {
        SBuffers buffers = GetBuffers(request);
        buffers.insert(buffers.end(), further.begin(), further.end());
        return EncodeBuffers(request.picture.source.index, buffers);
    }

    Media::SAvcSequenceParameters sequence = AvcSequence(64, 48);

private:
    uint16_t functions_ = 0;
};
