#include "media/encode/mpeg2/search_constants.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;
using V6HDL::Word;
using enum EPictureType;

uint32_t GetQuantiserScale(bool isNonLinear, uint32_t code) {
    constexpr uint8_t kNonLinear[] = {1, 1, 2, 3, 4, 5, 6, 7, 8, 10, 12, 14, 16, 18, 20, 22, 24, 28,
        32, 36, 40, 44, 48, 52, 56, 64, 72, 80, 88, 96, 104, 112};
    return isNonLinear ? kNonLinear[code] : 2 * code;
}

// The constants that all generations have at the same place.
struct SharedConstants : SMpeg2SearchConstants {
    static constexpr Field<> kMostVectors{1, 5, 0};
    static constexpr Field<> kBiWeight{1, 21, 16};
    static constexpr Word<> kPathLengths{2};
    static constexpr Field<> kRowsMinusOne = ByteAt(17);
    static constexpr Field<> kColumns = ByteAt(18);
    static constexpr Flag kIsField{4, 28};
    static constexpr Field<> kType{4, 30, 29};
    static constexpr Field<> kCostScale{7, 18, 16};
    static constexpr Word<> kSearchModes{9};
    static constexpr Word<> kWindow{10};
    static constexpr Field<> kQuantiserScale = ByteAt(44);
    static constexpr Field<> kPosition = HalfAt(50);
    static constexpr Field<> SearchRange(uint32_t which) { return HalfAt(56 + 2 * which); }

    // How the search goes: in half samples, by whole macroblocks, and in the windows of one
    // reference or of two.
    static constexpr uint32_t kSearchOfP = 0x7EA01000;
    static constexpr uint32_t kSearchOfB = 0x7EA01700;

    static uint32_t GetQuantiserCode(const SMpeg2SearchedPicture& picture) {
        return picture.slices[0].parameters.quantiserScaleCode;
    }

    void Describe(const SMpeg2SearchedPicture& picture, uint32_t position) {
        const SEncodePicture& common = picture.common;
        const bool isP = common.type == P;
        Set(kRowsMinusOne, common.GetRows() - 1);
        Set(kColumns, common.size.widthInMbs);
        Set(kIsField, common.IsField());
        Set(kType, uint32_t(common.type) - 1);
        Set(kCostScale, 5);
        Set(kQuantiserScale,
            GetQuantiserScale(picture.parameters.quantiserScaleType, GetQuantiserCode(picture)));
        Set(kPosition, position);
        for (uint32_t which = 0; which < 4; ++which)
            Set(SearchRange(which), 4 << picture.parameters.GetFCode(which));
        if (common.type == I)
            return;
        Set(kBiWeight, 32);
        Set(kPathLengths, 16 << 8 | (isP ? 9 : 5));
        Set(kSearchModes, isP ? kSearchOfP : kSearchOfB);
        Set(kWindow, (isP ? 40 << 8 | 48 : 32 << 8 | 32) << 16);
    }
};

// The constants of generations 6 and 7.
struct Vorn6Constants : SharedConstants {
    static constexpr Field<> kExcludedBiShapes{1, 27, 25};
    static constexpr Flag kMixesDirections{1, 28};
    static constexpr Flag kIsBottomField{4, 27};
    static constexpr Flag kFollowsIntra{4, 31};
    static constexpr Field<> kReadsFields{9, 7, 6};
    static constexpr Flag kHasFieldVectors{9, 15};
    static constexpr Flag kIsInterlacedFrame{9, 18};
    static constexpr Flag kTopFieldFirst{9, 19};
    static constexpr Flag kMeasuresIntra{9, 22};
    static constexpr Flag kExcludesHalves{9, 25};
    static constexpr Field<> kQuantiserCode = ByteAt(47);

    Vorn6Constants(
        bool isVorn6, const SMpeg2SearchedPicture& picture, const SMpeg2SearchHistory& history) {
        constexpr uint32_t kStart[] = {
            0x473, 0, 0, 0x00AF0000, 0x01000000, 0, 0, 0x66, 0, 0, 0, 0, 0, 0xFFFF0000};
        const SEncodePicture& common = picture.common;
        SetWords(0, kStart);
        Describe(picture, history.position);
        Set(kMostVectors, picture.parameters.allowsFourVectors ? 4 : 1);
        Set(kExcludedBiShapes, common.type == I ? 0 : 7);
        Set(kMixesDirections, common.type != B);
        Set(kIsBottomField, common.IsBottomField());
        Set(kFollowsIntra, isVorn6 && common.type != I && history.followsIntra);
        Set(kIsInterlacedFrame, picture.IsInterlacedFrame());
        Set(kTopFieldFirst, picture.parameters.IsTopFieldFirst() &&
                                (isVorn6 ? picture.IsInterlacedFrame() : !common.IsField()));
        Set(kMeasuresIntra, common.type == I);
        Set(kQuantiserCode, GetQuantiserCode(picture));
        if (isVorn6 && common.IsField()) {
            Set(kReadsFields, 3);
            Set(kHasFieldVectors, true);
            Set(kExcludesHalves, common.type == B);
        }
    }
};

// The constants of generation 7.5, which have the costs and two search paths among them.
struct Vorn7_5Constants : SharedConstants {
    static constexpr Flag kIsInterlacedFrame{0, 3};
    static constexpr Flag kTopFieldFirst{0, 4};
    static constexpr uint32_t kVectorCostsWord = 5;
    static constexpr Word<> kModeCosts{8};
    static constexpr Flag kOnlyForward{9, 18};
    static constexpr uint32_t kPathWord = 16;
    static constexpr Word<> kSecondSearch{30};
    static constexpr Word<> kSecondModeCosts{31};
    static constexpr uint32_t kSecondPathWord = 32;
    static constexpr uint32_t kSecondVectorCostsWord = 46;

    Vorn7_5Constants(const SMpeg2SearchedPicture& picture, const SMpeg2SearchHistory& history) {
        constexpr uint32_t kStart[] = {0x21, 0x00200020, 0, 0xFE0C0000, 0x01000000, 0, 0,
            0xFF050066, 0, kSearchOfP, 0, 0x5A325300, 0, 0xFFFF0000};
        SetWords(0, kStart);
        Describe(picture, history.position);
        Set(kIsInterlacedFrame, picture.IsInterlacedFrame());
        Set(kTopFieldFirst, picture.parameters.IsTopFieldFirst());
        Set(kOnlyForward, picture.common.type != B);
        if (picture.common.type != I)
            SetPaths(picture.common.type == P);
    }

    void SetPaths(bool isP) {
        constexpr uint32_t kCostsOfP[] = {0x34262410, 0x46454436};
        constexpr uint32_t kCostsOfB[] = {0x44363410, 0x56555446};
        constexpr uint32_t kSecondPathOfP[] = {
            0x1F11F10F, 0x2E22E2FE, 0x20E220DF, 0xF1FB06FC, 0x0000D33F};
        constexpr uint32_t kSecondPathOfB[] = {0x120FF10F, 0x20E20F1F, 0x0000E2FD};
        SetWords(kVectorCostsWord, isP ? kCostsOfP : kCostsOfB);
        SetWords(kPathWord, GetMpeg2SearchPath(isP));
        SetWords(kSecondPathWord, isP ? std::span<const uint32_t>(kSecondPathOfP) : kSecondPathOfB);
        SetWords(kSecondVectorCostsWord, kCostsOfP);
        Set(kModeCosts, 0x41);
        Set(kSecondSearch, 131);
        Set(kSecondModeCosts, 0x41);
    }
};

} // namespace

std::span<const uint32_t> GetMpeg2SearchPath(bool isP) {
    static constexpr uint32_t kOfP[] = {0x1F11F10F, 0x2E22E2FE, 0x20E220DF, 0x2EDD06FC, 0x11D33FF1,
        0xEB1FF33D, 0x02F1F1F1, 0x1F201111, 0xF1EFFF0C, 0xF01104F1, 0x10FF0A50, 0x000FF1C0};
    static constexpr uint32_t kOfB[] = {0x120FF10F, 0x20E20F1F, 0x201EE2FD, 0x000D02D1};
    return isP ? std::span<const uint32_t>(kOfP) : kOfB;
}

SMpeg2SearchConstants CodecHal_Mpeg2EncSetCurbe(const MediaHwCaps& caps,
    const SMpeg2SearchedPicture& picture, const SMpeg2SearchHistory& history) {
    if (caps.IsVorn7_5())
        return Vorn7_5Constants(picture, history);
    return Vorn6Constants(caps.IsVorn6(), picture, history);
}

} // namespace Media
