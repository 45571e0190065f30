#include "media/decode/mpeg2_player.h"

#include <algorithm>

using F = D3DDDI_DEVICEFUNCS;
using sim::CBitReader;

namespace {

constexpr uint32_t kIntra = 1, kPredicted = 2, kBidirectional = 3;
constexpr uint8_t kFrame = 3;
constexpr uint16_t kNoRow = 100;

// In zig-zag order.
constexpr uint8_t kDefaultIntraMatrix[64] = {8, 16, 16, 19, 16, 19, 22, 22, 22, 22, 22, 22, 26, 24,
    26, 27, 27, 27, 26, 26, 26, 26, 27, 27, 27, 29, 29, 29, 34, 34, 34, 29, 29, 29, 27, 27, 29, 29,
    32, 32, 34, 34, 37, 38, 37, 35, 35, 34, 35, 38, 38, 40, 40, 40, 48, 48, 46, 46, 56, 56, 58, 69,
    69, 83};

} // namespace

Mpeg2PlayerTest::CPlayer::CPlayer(
    Mpeg2PlayerTest& test, uint32_t width, uint32_t height, const SPlay& how)
    : test_(test), width_(width), height_(height), how_(how), surfaces_(how.surfaceCount) {
    test.OpenDecoder(how.guid, width, height);
    decoder_ = test.decoder;
    sim::SResource* shared = nullptr;
    for (UINT index = 0; index < surfaces_.size(); ++index) {
        if (how.copiesPictures)
            surfaces_[index].copy = test.NewSurface(width, height);
        if (!how.sharesResource || index == 0) {
            shared = test.device->CreateResource({.format = FourCc("NV12"),
                .width = width,
                .height = height,
                .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget,
                .chainLength = how.sharesResource ? how.surfaceCount : 1});
        }
        surfaces_[index].resource = shared;
        surfaces_[index].subresource = how.sharesResource ? index : 0;
    }
    Jump();
}

void Mpeg2PlayerTest::CPlayer::Jump() {
    reference_ = std::make_unique<sim::CSoftwareDecoder>(sim::ESoftwareCodec::Mpeg2);
    older_ = newer_ = kNone;
    awaitsSecondField_ = false;
}

void Mpeg2PlayerTest::CPlayer::Play(const SMpeg2Unit& unit, const std::set<uint32_t>& lostRows) {
    SPicture picture = Cut(unit.bytes, lostRows);
    DXVA_PictureParameters& parameters = picture.parameters;
    const bool isField = parameters.bPicStructure != kFrame;
    const bool isSecond = isField && std::exchange(awaitsSecondField_, !awaitsSecondField_);
    if (!isField)
        awaitsSecondField_ = false;
    // A group may begin with pictures that refer to the one before.
    if (!isSecond && picture.coding == kBidirectional && older_ == kNone)
        return;
    if (!isSecond)
        ChooseSurface(picture.coding != kBidirectional);
    SSurface& target = surfaces_[current_];
    target.expected = DecodeInSoftware(unit.bytes);
    target.lostRows = lostRows;
    target.number = number_++;

    parameters.wDecodedPictureIndex = parameters.wDeblockedPictureIndex = current_;
    parameters.wForwardRefPictureIndex = parameters.wBackwardRefPictureIndex = kNone;
    if (picture.coding != kIntra)
        parameters.wForwardRefPictureIndex =
            isSecond && picture.coding == kPredicted && how_.namesFirstFieldItself ? current_
                                                                                   : older_;
    if (picture.coding == kBidirectional)
        parameters.wBackwardRefPictureIndex = newer_;
    // Of a frame it means nothing.
    parameters.bSecondField = isField ? isSecond : number_ % 2;

    const D3DDDIARG_SETDECODERENDERTARGET setting{
        decoder_, target.resource->handle, target.subresource};
    EXPECT_EQ(test_.device->Call(&F::pfnSetDecodeRenderTarget, &setting), S_OK);
    D3DDDIARG_DECODEBEGINFRAME beginning{decoder_, nullptr};
    EXPECT_EQ(test_.device->Call(&F::pfnDecodeBeginFrame, &beginning), S_OK);
    test_.decoder = decoder_;
    for (const SBuffers& call : MakeCalls(picture, unit))
        EXPECT_EQ(test_.Execute(call), S_OK) << "picture " << number_;
    EXPECT_EQ(test_.EndFrame(), S_OK);
    if (target.copy && !awaitsSecondField_)
        test_.device->Blt(target.resource, target.copy);
}

void Mpeg2PlayerTest::CPlayer::ChooseSurface(bool isReference) {
    // The one that was shown first, unless others may still refer to it.
    do
        current_ = uint16_t(current_ + 1) % surfaces_.size();
    while (current_ == newer_ || (!isReference && current_ == older_));
    Check(surfaces_[current_]);
    if (isReference)
        older_ = std::exchange(newer_, current_);
}

// As NV12 without padding.
std::vector<uint8_t> Mpeg2PlayerTest::CPlayer::DecodeInSoftware(std::span<const uint8_t> bytes) {
    const sim::SPicturePlanes expected = reference_->Decode(bytes);
    EXPECT_FALSE(reference_->HasFailed()) << "picture " << number_;
    std::vector<uint8_t> pixels;
    for (uint32_t y = 0; y < height_; ++y)
        pixels.insert(
            pixels.end(), expected.planes.at(0).Row(y), expected.planes[0].Row(y) + width_);
    for (uint32_t y = 0; y < height_ / 2; ++y) {
        for (uint32_t x = 0; x < width_; ++x)
            pixels.push_back(expected.planes.at(1 + x % 2).Row(y)[x / 2]);
    }
    return pixels;
}

void Mpeg2PlayerTest::CPlayer::Check() {
    for (SSurface& surface : surfaces_)
        Check(surface);
}

void Mpeg2PlayerTest::CPlayer::Check(SSurface& surface) {
    if (surface.expected.empty())
        return;
    const std::vector<uint8_t> pixels =
        surface.copy ? test_.device->ReadBytes(surface.copy)
                     : test_.device->ReadBytes(surface.resource, surface.subresource);
    ASSERT_EQ(pixels.size(), surface.expected.size());
    size_t wrong = 0;
    std::string first;
    for (size_t at = 0; at < surface.expected.size(); ++at) {
        const uint32_t plane = at < width_ * height_ ? 0 : 1;
        const uint32_t rest = at - plane * width_ * height_;
        const uint32_t x = rest % width_, y = rest / width_;
        if (surface.lostRows.contains(y / (plane ? 8 : 16)))
            continue;
        if (pixels[at] != surface.expected[at] && !wrong++)
            first = " first at " + std::to_string(x) + ", " + std::to_string(y) + " of plane " +
                    std::to_string(plane);
    }
    EXPECT_EQ(wrong, 0u) << "picture " << surface.number << first;
    for (const uint32_t row : surface.lostRows)
        CheckLostRow(pixels, surface, row);
    surface.expected.clear();
}

void Mpeg2PlayerTest::CPlayer::CheckLostRow(
    std::span<const uint8_t> pixels, const SSurface& surface, uint32_t row) {
    // The last one before it, or else the first one behind it.
    uint32_t source = row;
    while (source && surface.lostRows.contains(source))
        --source;
    while (surface.lostRows.contains(source))
        ++source;
    const uint8_t grey = pixels[16 * row * width_];
    uint32_t notRepeated = 0, notGrey = 0;
    for (uint32_t y = 0; y < 16; ++y) {
        for (uint32_t x = 0; x < width_; ++x) {
            const uint8_t pixel = pixels[(16 * row + y) * width_ + x];
            notRepeated += pixel != surface.expected[(16 * source + y) * width_ + x % 16];
            notGrey += pixel != grey;
        }
    }
    EXPECT_TRUE(!notRepeated || !notGrey)
        << "row " << row << " of picture " << surface.number << " is filled in with rubbish";
}

Mpeg2PlayerTest::CPlayer::SPicture Mpeg2PlayerTest::CPlayer::Cut(
    std::span<const uint8_t> bytes, const std::set<uint32_t>& lostRows) const {
    constexpr uint8_t kPrefix[] = {0, 0, 1};
    constexpr uint8_t kSequence = 0xB3, kExtension = 0xB5, kPicture = 0, kLastSlice = 0xAF;
    constexpr uint32_t kPictureCoding = 8;
    SPicture picture;
    DXVA_PictureParameters& parameters = picture.parameters;
    for (auto begin = bytes.begin(), end = begin; begin != bytes.end(); begin = end) {
        end = std::search(begin + 3, bytes.end(), kPrefix, kPrefix + 3);
        CBitReader unit({begin, end}, 24);
        const uint32_t code = unit.Get(8);
        if (code == kSequence) {
            unit.Skip(62);
            for (const int kind : {0, 1}) {
                picture.matrices.bNewQmatrix[kind] = 1;
                const bool isSent = unit.Get(1);
                for (int i = 0; i < 64; ++i)
                    picture.matrices.Qmatrix[kind][i] = isSent ? unit.Get(8)
                                                        : kind ? 16
                                                               : kDefaultIntraMatrix[i];
            }
        } else if (code == kPicture) {
            unit.Skip(10);
            picture.coding = unit.Get(3);
        } else if (code == kExtension && unit.Get(4) == kPictureCoding) {
            parameters.wBitstreamFcodes = unit.Get(16);
            parameters.wBitstreamPCEelements = unit.Get(14) << 2;
            parameters.bPicStructure = parameters.wBitstreamPCEelements >> 12 & 3;
        } else if (code > kPicture && code <= kLastSlice &&
                   (how_.damagesLostSlices || !lostRows.contains(code - 1))) {
            DXVA_SliceInfo& slice = picture.slices.emplace_back();
            slice.dwSliceBitsInBuffer = 8 * (end - begin);
            slice.dwSliceDataLocation = picture.data.size();
            slice.wQuantizerScaleCode = unit.Get(5);
            while (unit.Get(1))
                unit.Skip(8);
            slice.wMBbitOffset = unit.At();
            slice.wHorizontalPosition = sim::CMpeg2Writer::ReadIncrement(unit) - 1;
            slice.wVerticalPosition = code - 1;
            picture.data.insert(picture.data.end(), begin, end);
        }
    }
    const uint32_t columns = (width_ + 15) / 16;
    const uint32_t frameRows =
        how_.codesPairsOfRows ? (height_ + 31) / 32 * 2 : (height_ + 15) / 16;
    const uint32_t rows = frameRows / (parameters.bPicStructure == kFrame ? 1 : 2);
    // A slice ends where the next begins.
    for (uint32_t end = columns * rows;
         DXVA_SliceInfo & slice : std::views::reverse(picture.slices)) {
        const uint32_t address = slice.wVerticalPosition * columns + slice.wHorizontalPosition;
        slice.wNumberMBsInSlice = end - address;
        end = address;
        if (lostRows.contains(slice.wVerticalPosition))
            slice.wVerticalPosition = kNoRow;
    }
    parameters.wPicWidthInMBminus1 = columns - 1;
    parameters.wPicHeightInMBminus1 = rows - 1;
    parameters.bMacroblockWidthMinus1 = parameters.bMacroblockHeightMinus1 = 15;
    parameters.bBlockWidthMinus1 = parameters.bBlockHeightMinus1 = 7;
    parameters.bBPPminus1 = 7;
    parameters.bChromaFormat = 1;
    parameters.bPicIntra = picture.coding == kIntra;
    parameters.bPicBackwardPrediction = picture.coding == kBidirectional;
    parameters.bPicScanFixed = 1;
    return picture;
}

std::vector<DecodeTest::SBuffers> Mpeg2PlayerTest::CPlayer::MakeCalls(
    const SPicture& picture, const SMpeg2Unit& unit) const {
    std::vector<SBuffers> calls;
    const bool isParsed = how_.guid != Media::DXVA2_ModeMPEG2_VLD;
    const size_t count = isParsed ? unit.macroblocks.size() : picture.slices.size();
    for (size_t call = 0, start = 0; call < how_.callsPerPicture; ++call) {
        const size_t end = count * (call + 1) / how_.callsPerPicture;
        if (end == start)
            continue;
        SBuffers& buffers = calls.emplace_back();
        buffers.push_back({D3DDDIFMT_PICTUREPARAMSDATA, picture.parameters});
        if (isParsed) {
            AddMacroblocks(
                buffers, picture, std::span(unit.macroblocks).subspan(start, end - start));
        } else {
            // Each call has its own slices' data alone.
            std::vector<DXVA_SliceInfo> slices(
                picture.slices.begin() + start, picture.slices.begin() + end);
            const size_t first = slices[0].dwSliceDataLocation;
            const size_t last =
                slices.back().dwSliceDataLocation + slices.back().dwSliceBitsInBuffer / 8;
            for (DXVA_SliceInfo& slice : slices)
                slice.dwSliceDataLocation -= first;
            if (picture.matrices.bNewQmatrix[0]) {
                buffers.push_back({D3DDDIFMT_INVERSEQUANTIZATIONDATA, picture.matrices});
                // Those that aren't new don't count.
                buffers.back().statedSize = offsetof(DXVA_QmatrixData, Qmatrix[2]);
            }
            buffers.push_back({D3DDDIFMT_SLICECONTROLDATA, slices});
            buffers.push_back(
                {D3DDDIFMT_BITSTREAMDATA, std::span(picture.data).subspan(first, last - first)});
        }
        start = end;
    }
    return calls;
}

void Mpeg2PlayerTest::CPlayer::AddMacroblocks(SBuffers& buffers, const SPicture& picture,
    std::span<const SMpeg2Unit::SMacroblock> macroblocks) const {
    struct SCoefficient {
        uint16_t placeAndEnd;
        int16_t value;
    };
    const bool isFrame = picture.parameters.bPicStructure == kFrame;
    std::vector<DXVA_MBctrl_P> records;
    std::vector<SCoefficient> data;
    bool isRun = false;
    for (const SMpeg2Unit::SMacroblock& macroblock : macroblocks) {
        const sim::SMpeg2Macroblock& as = macroblock.as;
        if (macroblock.isSkipped && how_.leavesOutSkipped)
            continue;
        if (std::exchange(isRun, macroblock.isSkipped) && isRun && how_.countsSkipped) {
            records.back().dwMB_SNL += 1 << 24;
            continue;
        }
        DXVA_MBctrl_P& record = records.emplace_back();
        record.wMBaddress = macroblock.address;
        const bool isStill = !as.isIntra && !as.isForward && !as.isBackward;
        const bool tellsMotion = !as.isIntra && !(isStill && how_.tellsNoZeroVectors);
        const bool isForward = as.isForward || (isStill && tellsMotion);
        record.wMBtype = as.isIntra * record.kIntra | isForward * record.kForward |
                         as.isBackward * record.kBackward |
                         as.hasFieldTransform * record.kFieldResidual;
        if (tellsMotion)
            record.wMBtype |= as.motionType << 8;
        record.dwMB_SNL = data.size();
        for (uint32_t block = 0; block < 6; ++block) {
            if (as.blocks[block].empty())
                continue;
            const size_t start = data.size();
            for (uint16_t place = 0; place < 64; ++place) {
                if (const int32_t value = macroblock.coefficients[block][place])
                    data.push_back({uint16_t(place << 1), int16_t(value)});
            }
            if (data.size() == start)
                data.push_back({0, 0});
            data.back().placeAndEnd |= 1;
            record.wPatternCode |= 1 << (11 - block);
            record.bNumCoef[block] = data.size() - start;
        }
        // Those of a frame's fields count the frame's rows.
        const bool isFieldInFrame = isFrame && as.motionType != as.kWholeMotion;
        for (uint32_t i = 0; i < 4 && tellsMotion; ++i) {
            const sim::SMpeg2Vector vector = as.vectors[i / 2][i % 2];
            record.MVector[i] = {int16_t(vector.x), int16_t(vector.y * (1 << isFieldInFrame))};
            record.wMBtype |= as.takesBottomField[i / 2][i % 2] << (12 + i);
        }
    }
    if (picture.coding == kIntra)
        buffers.push_back(
            {D3DDDIFMT_MACROBLOCKDATA, std::vector<DXVA_MBctrl_I>(records.begin(), records.end())});
    else
        buffers.push_back({D3DDDIFMT_MACROBLOCKDATA, records});
    buffers.push_back({D3DDDIFMT_RESIDUALDIFFERENCEDATA, data});
}
