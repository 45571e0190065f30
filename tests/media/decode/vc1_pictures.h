// VC-1 pictures of 4 x 4 macroblocks, as slices or as parsed macroblocks.
#pragma once

#include "media/decode/mpeg2_pictures.h"

class Vc1Test : public Mpeg2Test {
protected:
    using SExtension = std::array<uint8_t, 12>;
    enum EField : uint8_t { kTop = 1, kBottom };
    static constexpr uint32_t kExtension = 170;
    static constexpr uint32_t kBitplanes = 171;

    void OpenDecoder(const GUID& guid = Media::kSecondPrivateVc1Guid, UINT height = 64) {
        PutKernelTables();
        DecodeTest::OpenDecoder(guid, 64, height);
        for (sim::SResource*& surface : surfaces)
            surface = NewSurface();
    }
    bool IsSix() const { return GetParam() == sim::kGeneration6; }

    // Progressive, of the advanced profile.
    static DXVA_PictureParameters Frame(
        uint16_t index, uint16_t forward = kNone, uint16_t backward = kNone) {
        DXVA_PictureParameters picture = Picture(index, forward, backward);
        picture.bBidirectionalAveragingMode = 8;
        picture.wPicWidthInMBminus1 = picture.wPicHeightInMBminus1 = 63;
        picture.bPicExtrapolation = 1;
        return picture;
    }
    static DXVA_PictureParameters Interlaced(DXVA_PictureParameters picture) {
        picture.bPicExtrapolation = 2;
        return picture;
    }
    static DXVA_PictureParameters Field(
        DXVA_PictureParameters picture, EField field, bool isSecond = false) {
        picture.bPicStructure = field;
        picture.bSecondField = isSecond;
        return Interlaced(picture);
    }
    // A field picture has the top field's values in the high bytes.
    static DXVA_PictureParameters Compensating(
        DXVA_PictureParameters picture, uint16_t scale, uint16_t shift) {
        picture.bBidirectionalAveragingMode |= 16;
        picture.wBitstreamFcodes = scale;
        picture.wBitstreamPCEelements = shift;
        return picture;
    }
    static SBuffers Sliced(const DXVA_PictureParameters& picture, SExtension extension = {}) {
        SBuffers buffers = Bitstream(picture, Slices({0, 2, 2}));
        buffers.emplace_back(kExtension, extension);
        return buffers;
    }
    static SBuffers Parsed(
        const DXVA_PictureParameters& picture, const std::vector<DXVA_MBctrl_P>& records) {
        SBuffers buffers = Macroblocks(picture, records);
        buffers[1].macroblockCount = records.size();
        return buffers;
    }
};
