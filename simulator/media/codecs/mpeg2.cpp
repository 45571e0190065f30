// Decodes MPEG-2, from slices or from macroblocks that somebody else has parsed.

#include <algorithm>
#include <cstring>
#include <utility>

#include "simulator/gpu/bits.h"
#include "simulator/media/codecs/mpeg2_writer.h"
#include "simulator/media/codecs/picture.h"

namespace sim {
namespace {

constexpr uint32_t kSide = 16;
// With this matrix and the scale below, the decoder leaves coefficients as they are.
constexpr uint8_t kNeutralMatrix = 8;
constexpr uint32_t kNeutralScaleCode = 1;
constexpr uint32_t kFinestIntraDc = 3;
constexpr uint32_t kLongestVectors = 9;
constexpr uint32_t kVectorBits = 13; // how many bits a vector has with the largest f_code

struct SSize {
    uint32_t width;
    uint32_t height;
};

// Decodes one picture, from its commands to the pixels in its target.
class CPicture {
public:
    explicit CPicture(const SVideoPicture& picture)
        : picture_(picture), isParsed_(Bit(picture.Need("PipeMode")[1], 16)),
          surface_(picture.Surface()) {
        const SVideoCommand& state = picture.Need("Mpeg2Picture");
        const bool countsFromZero = state.words.size() == 13;
        size_ = {Bits(state[3], 15, 0) + countsFromZero, Bits(state[3], 31, 16) + countsFromZero};
        header_.coding = EMpeg2Coding(Bits(state[2], 10, 9));
        header_.structure = EMpeg2Structure(Bits(state[1], 13, 12));
        if (!size_.width || !size_.height || header_.coding < EMpeg2Coding::Intra ||
            header_.structure < EMpeg2Structure::TopField)
            Refuse("a picture of MPEG-2 without size, type or structure");
        for (uint32_t i = 0; i < header_.fCodes.size(); ++i)
            header_.fCodes[i] = Bits(state[1], 19 + 4 * i, 16 + 4 * i);
        header_.intraDcPrecision = Bits(state[1], 15, 14);
        header_.topFieldFirst = Bit(state[1], 11);
        header_.framePredFrameDct = Bit(state[1], 10);
        header_.concealmentMotionVectors = Bit(state[1], 9);
        header_.qScaleType = Bit(state[1], 8);
        header_.intraVlcFormat = Bit(state[1], 7);
        header_.alternateScan = Bit(state[1], 6);
        isHeld_.resize(size_.width * size_.height);
    }

    void Decode() {
        const auto objects = picture_.FindAll(isParsed_ ? "Macroblock" : "Mpeg2SliceData");
        const uint32_t target = picture_.Target();
        if (objects.empty() || !target)
            return;
        WriteSequence();
        SendReferences();

        CMpeg2Writer writer = Begin();
        if (isParsed_) {
            header_.fCodes.fill(kLongestVectors);
            header_.intraDcPrecision = kFinestIntraDc;
            header_.framePredFrameDct = header_.concealmentMotionVectors = false;
            header_.qScaleType = header_.intraVlcFormat = header_.alternateScan = false;
        }
        writer.WritePicture(header_);
        for (const SVideoCommand* object : objects)
            isParsed_ ? WriteMacroblock(writer, *object) : WriteSlice(writer, *object);
        const SPicturePlanes planes = decoder_.Decode(writer.bits.Bytes());
        const SRegion memory = picture_.memory.From(target, "the target");
        KeepTheRest(memory, planes);
        surface_.Store(memory, planes, GetRows());
    }

private:
    bool IsTopField() const { return header_.structure == EMpeg2Structure::TopField; }
    bool IsSecondField() const {
        return !header_.IsFrame() && IsTopField() != header_.topFieldFirst;
    }
    ERows GetRows() const {
        return header_.IsFrame() ? ERows::All : IsTopField() ? ERows::Top : ERows::Bottom;
    }

    void WriteSequence() {
        CMpeg2Writer::SMatrices matrices;
        for (auto& matrix : matrices)
            matrix.fill(kNeutralMatrix);
        // On a real engine, slices without matrices of their own get whichever it has. Here they
        // get neutral ones, which spoil the picture as well.
        for (const SVideoCommand* command : picture_.FindAll("QuantMatrix")) {
            auto& matrix = matrices[Bit((*command)[1], 0)];
            std::memcpy(matrix.data(), &command->words.at(2), matrix.size());
        }
        sequence_.WriteSequence(size_.width, size_.height, matrices);
    }
    CMpeg2Writer Begin() { return std::exchange(sequence_, {}); }

    // Sends the decoder a picture of any content. Then the pixels of a reference are put in its
    // place.
    SPicturePlanes SendStandIn(EMpeg2Structure structure) {
        SMpeg2Macroblock grey;
        grey.isIntra = true;
        for (auto& block : grey.blocks)
            block = {{0, 128}};
        CMpeg2Writer writer = Begin();
        const SMpeg2Picture header{.structure = structure};
        writer.WritePicture(header);
        for (uint32_t row = 0; row < size_.height / (header.IsFrame() ? 1 : 2); ++row) {
            writer.BeginSlice(row, 1);
            for (uint32_t column = 0; column < size_.width; ++column)
                writer.WriteMacroblock(grey, 1);
        }
        return decoder_.Decode(writer.bits.Bytes());
    }

    // Loads the pixels of a reference. Its address stands among the picture's references: first the
    // forward and the backward one for top fields, then both for bottom fields.
    void Load(const SPicturePlanes& planes, uint32_t direction, ERows rows) const {
        for (const bool isBottom : {false, true}) {
            const ERows field = isBottom ? ERows::Bottom : ERows::Top;
            const uint32_t address = picture_.Reference(2 * isBottom + direction);
            if (rows == ERows::All || rows == field)
                surface_.Load(picture_.memory.From(address, "a reference"), planes, field);
        }
    }

    void SendReferences() {
        const uint32_t count = uint32_t(header_.coding) - 1;
        for (uint32_t direction = 0; direction < count; ++direction)
            Load(SendStandIn(EMpeg2Structure::Frame), direction, ERows::All);
        if (header_.coding == EMpeg2Coding::Predicted && IsSecondField()) {
            const bool isTop = !IsTopField();
            Load(SendStandIn(isTop ? EMpeg2Structure::TopField : EMpeg2Structure::BottomField), 0,
                isTop ? ERows::Top : ERows::Bottom);
        }
    }

    void Hold(uint32_t column, uint32_t row, uint32_t count) {
        const size_t first = row * size_.width + column;
        std::fill_n(isHeld_.begin() + first, std::min<size_t>(count, isHeld_.size() - first), true);
    }

    // Writes a slice. Its command says where it begins, so the stream's own distance from the edge
    // is passed over.
    void WriteSlice(CMpeg2Writer& writer, const SVideoCommand& slice) {
        const uint32_t column = Bits(slice[3], 30, 24), row = Bits(slice[3], 22, 16);
        if (slice.data.empty())
            Refuse("a slice of MPEG-2 without data");
        Hold(column, row, Bits(slice[3], 14, 8));
        CBitReader bits(slice.data, Bits(slice[3], 2, 0));
        writer.BeginSlice(row, Bits(slice[4], 28, 24));
        if (CMpeg2Writer::ReadIncrement(bits))
            writer.WriteIncrement(column + 1);
        writer.bits.Append(bits, bits.CountLeft());
    }

    // Writes a macroblock as a slice of its own, so that nothing depends on the one before.
    void WriteMacroblock(CMpeg2Writer& writer, const SVideoCommand& object) {
        const uint32_t flags = object[7];
        const uint32_t column = Bits(object[8], 7, 0), row = Bits(object[8], 15, 8);
        SMpeg2Macroblock macroblock;
        macroblock.isIntra = Bit(flags, 16);
        macroblock.isForward = !macroblock.isIntra && Bit(flags, 17);
        macroblock.isBackward = !macroblock.isIntra && Bit(flags, 18);
        if (!macroblock.isIntra && !macroblock.isForward && !macroblock.isBackward)
            Refuse("a macroblock of MPEG-2 that is predicted from nowhere");
        if (macroblock.isBackward && header_.coding != EMpeg2Coding::Bidirectional)
            return;
        macroblock.motionType = Bits(flags, 25, 24);
        macroblock.hasFieldTransform = Bit(flags, 21);
        for (uint32_t i = 0; i < 4; ++i) {
            macroblock.vectors[i / 2][i % 2] = {SignExtend(object[9 + i], kVectorBits),
                SignExtend(object[9 + i] >> 16, kVectorBits)};
            macroblock.takesBottomField[i / 2][i % 2] = Bit(flags, 28 + i);
        }
        if (!macroblock.isIntra && macroblock.motionType == macroblock.kDualPrime)
            macroblock.dualPrimeDelta = FindDualPrimeDelta(macroblock);
        ReadCoefficients(object, Bits(flags, 11, 6), macroblock);
        Hold(column, row, 1);
        writer.BeginSlice(row, kNeutralScaleCode);
        writer.WriteMacroblock(macroblock, column + 1);
    }

    // The commands have the vectors into the other field whole. The stream has their difference
    // from the first vector, scaled by the fields' distance (7.6.3.6).
    SMpeg2Vector FindDualPrimeDelta(const SMpeg2Macroblock& macroblock) const {
        const auto& vectors = macroblock.vectors;
        const SMpeg2Vector first = vectors[0][0];
        const auto derive = [&](uint32_t distance, int32_t shift, SMpeg2Vector delta) {
            const auto scale = [&](int32_t value) {
                return (value * int32_t(distance) + (value > 0)) >> 1;
            };
            return SMpeg2Vector{scale(first.x) + delta.x, scale(first.y) + delta.y + shift};
        };
        const uint32_t toTop = header_.topFieldFirst ? 1 : 3;
        for (const int32_t x : {0, -1, 1}) {
            for (const int32_t y : {0, -1, 1}) {
                const SMpeg2Vector delta{x, y};
                if (header_.IsFrame() ? derive(toTop, -1, delta) == vectors[0][1] &&
                                            derive(4 - toTop, 1, delta) == vectors[1][1]
                                      : derive(1, IsTopField() ? -1 : 1, delta) == vectors[0][1])
                    return delta;
            }
        }
        return {};
    }

    // Reads the coefficients of all blocks. Each says its place in raster order, and whether it is
    // its block's last.
    static void ReadCoefficients(
        const SVideoCommand& object, uint32_t pattern, SMpeg2Macroblock& macroblock) {
        struct SCoefficient {
            uint16_t placeAndEnd;
            int16_t value;
        };
        size_t at = 0;
        for (uint32_t block = 0; block < macroblock.blocks.size(); ++block) {
            std::array<int32_t, 64> values{};
            for (bool isLast = !Bit(pattern, 5 - block); !isLast;) {
                SCoefficient coefficient{1, 0};
                if (at + sizeof coefficient <= object.data.size())
                    std::memcpy(&coefficient, &object.data[at], sizeof coefficient);
                at += sizeof coefficient;
                values[coefficient.placeAndEnd >> 1 & 63] = coefficient.value;
                isLast = coefficient.placeAndEnd & 1;
            }
            macroblock.SetCoefficients(block, values);
        }
    }

    // Puts the old pixels back where no slice holds a macroblock.
    void KeepTheRest(const SRegion& memory, const SPicturePlanes& planes) const {
        if (std::ranges::count(isHeld_, true) ==
            std::ptrdiff_t(isHeld_.size()) / (header_.IsFrame() ? 1 : 2))
            return;
        SPicturePlanes before = planes;
        std::vector<std::vector<uint8_t>> pixels;
        for (SPicturePlanes::SPlane& plane : before.planes) {
            plane.pitch = plane.width;
            plane.pixels = pixels.emplace_back(plane.width * plane.height).data();
        }
        surface_.Load(memory, before);
        for (uint32_t i = 0; i < planes.planes.size(); ++i) {
            const SPicturePlanes::SPlane& plane = planes.planes[i];
            const uint32_t side = i ? kSide / 2 : kSide;
            for (uint32_t y = 0; y < plane.height; ++y) {
                const uint32_t row = (header_.IsFrame() ? y : y / 2) / side;
                for (uint32_t x = 0; x < plane.width; ++x) {
                    if (!isHeld_[row * size_.width + x / side])
                        plane.Row(y)[x] = before.planes[i].Row(y)[x];
                }
            }
        }
    }

    const SVideoPicture& picture_;
    const bool isParsed_;
    const CPictureSurface surface_;
    SSize size_; // the size of the frame, in macroblocks
    SMpeg2Picture header_;
    std::vector<bool> isHeld_; // for each macroblock, whether a slice holds it
    // The headers of the sequence, which go into the stream before the first picture.
    CMpeg2Writer sequence_;
    CSoftwareDecoder decoder_{ESoftwareCodec::Mpeg2};
};

} // namespace

void DecodeMpeg2Picture(const SVideoPicture& picture, CLeftData&) {
    CPicture(picture).Decode();
}

} // namespace sim
