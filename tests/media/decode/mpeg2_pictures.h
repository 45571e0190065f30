// Small MPEG-2 pictures by hand: four macroblocks wide, a slice for each row.
#pragma once

#include <numeric>

#include "support/media/decode_test.h"

class Mpeg2Test : public DecodeTest {
protected:
    static constexpr uint16_t kColumns = 4;
    static constexpr uint16_t kRows = 4;
    static constexpr uint16_t kNone = 0xFFFF;
    static constexpr uint32_t kSliceBytes = 20;

    void OpenDecoder(const GUID& guid = Media::DXVA2_ModeMPEG2_VLD) {
        DecodeTest::OpenDecoder(guid, 16 * kColumns, 16 * kRows);
        for (sim::SResource*& surface : surfaces)
            surface = NewSurface();
    }

    static DXVA_PictureParameters Picture(
        uint16_t index, uint16_t forward = kNone, uint16_t backward = kNone) {
        DXVA_PictureParameters picture{};
        picture.wDecodedPictureIndex = picture.wDeblockedPictureIndex = index;
        picture.wForwardRefPictureIndex = forward;
        picture.wBackwardRefPictureIndex = backward;
        picture.wPicWidthInMBminus1 = kColumns - 1;
        picture.wPicHeightInMBminus1 = kRows - 1;
        picture.bMacroblockWidthMinus1 = picture.bMacroblockHeightMinus1 = 15;
        picture.bPicStructure = 3;
        picture.bPicIntra = forward == kNone;
        picture.bPicBackwardPrediction = backward != kNone;
        return picture;
    }

    static std::vector<DXVA_SliceInfo> Slices(std::vector<uint16_t> rows = {0, 1, 2, 3}) {
        std::vector<DXVA_SliceInfo> slices;
        for (const uint16_t row : rows)
            slices.push_back(
                {0, row, 8 * kSliceBytes, row * kSliceBytes, 0, 0, 38, kColumns, 7, 0});
        return slices;
    }

    // Each byte is its own offset.
    static std::vector<uint8_t> Data(size_t size = kRows * kSliceBytes) {
        std::vector<uint8_t> bytes(size);
        std::iota(bytes.begin(), bytes.end(), 0);
        return bytes;
    }

    static SBuffers Bitstream(const DXVA_PictureParameters& picture,
        const std::vector<DXVA_SliceInfo>& slices = Slices(),
        const std::vector<uint8_t>& data = Data()) {
        return {{D3DDDIFMT_PICTUREPARAMSDATA, picture}, {D3DDDIFMT_SLICECONTROLDATA, slices},
            {D3DDDIFMT_BITSTREAMDATA, data}};
    }

    template <class Record>
    static SBuffers Macroblocks(
        const DXVA_PictureParameters& picture, const std::vector<Record>& records) {
        return {{D3DDDIFMT_PICTUREPARAMSDATA, picture}, {D3DDDIFMT_MACROBLOCKDATA, records},
            {D3DDDIFMT_RESIDUALDIFFERENCEDATA, Data(1024)}};
    }

    sim::SResource* surfaces[3] = {};
};
