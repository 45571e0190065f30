#include "media/decode/mpeg2_streams.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include "simulator/media/codecs/zigzag.h"

using sim::EMpeg2Coding;
using sim::EMpeg2Structure;
using sim::SMpeg2Macroblock;
using sim::SMpeg2Vector;

SMpeg2Stream EncodeMpeg2(const SMpeg2Encoding& encoding) {
    const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_MPEG2VIDEO);
    AVCodecContext* context = avcodec_alloc_context3(codec);
    context->width = encoding.width;
    context->height = encoding.height;
    context->time_base = {1, 25};
    context->pix_fmt = AV_PIX_FMT_YUV420P;
    context->gop_size = encoding.framesInGroup;
    context->max_b_frames = encoding.bidirectional;
    context->bit_rate = 400000;
    context->thread_count = 1;
    if (encoding.isInterlaced)
        context->flags |= AV_CODEC_FLAG_INTERLACED_DCT | AV_CODEC_FLAG_INTERLACED_ME;
    if (encoding.hasAlternateTools) {
        context->qmax = 28;
        for (const char* tool : {"alternate_scan", "non_linear_quant", "intra_vlc"})
            av_opt_set_int(context->priv_data, tool, 1, 0);
    }
    avcodec_open2(context, codec, nullptr);

    SMpeg2Stream stream;
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    const auto takePackets = [&] {
        while (avcodec_receive_packet(context, packet) >= 0) {
            stream.push_back({{packet->data, packet->data + packet->size}, {}});
            av_packet_unref(packet);
        }
    };
    for (uint32_t number = 0; number < encoding.frames; ++number) {
        frame->format = context->pix_fmt;
        frame->width = context->width;
        frame->height = context->height;
        frame->pts = number;
        frame->interlaced_frame = encoding.isInterlaced;
        frame->top_field_first = encoding.isInterlaced;
        av_frame_get_buffer(frame, 0);
        for (int plane = 0; plane < 3; ++plane) {
            const int shift = plane > 0;
            for (int y = 0; y < frame->height >> shift; ++y) {
                // Lines move by fields, and something new comes in.
                const int time = 2 * number + (encoding.isInterlaced && y % 2);
                for (int x = 0; x < frame->width >> shift; ++x) {
                    const int u = (x << shift) + 2 * time, v = (y << shift) - time;
                    frame->data[plane][y * frame->linesize[plane] + x] =
                        128 + (u * u / 40 + v * (3 + plane)) % 90 - (u / 8 + v / 8) % 2 * 30;
                }
            }
        }
        avcodec_send_frame(context, frame);
        av_frame_unref(frame);
        takePackets();
    }
    avcodec_send_frame(context, nullptr);
    takePackets();
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&context);
    return stream;
}

namespace {

constexpr std::array<uint8_t, 64> kScans[2] = {sim::kZigZag,
    {0, 8, 16, 24, 1, 9, 2, 10, 17, 25, 32, 40, 48, 56, 57, 49, 41, 33, 26, 18, 3, 11, 4, 12, 19,
        27, 34, 42, 50, 58, 35, 43, 51, 59, 20, 28, 5, 13, 6, 14, 21, 29, 36, 44, 52, 60, 37, 45,
        53, 61, 22, 30, 7, 15, 23, 31, 38, 46, 54, 62, 39, 47, 55, 63}};
constexpr uint8_t kScales[32] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 12, 14, 16, 18, 20, 22, 24, 28, 32,
    36, 40, 44, 48, 52, 56, 64, 72, 80, 88, 96, 104, 112};

class CChance {
public:
    CChance(uint32_t seed, uint32_t width, uint32_t height)
        : random_(seed), width_(width), frameHeight_(height) {}

    SMpeg2Stream Make(uint32_t frames) {
        SMpeg2Stream stream;
        for (auto& matrix : matrices_) {
            for (uint8_t& value : matrix)
                value = 8 + Below(40);
        }
        matrices_[0][0] = 8;
        for (uint32_t frame = 0; frame < frames; ++frame) {
            const uint32_t coding = frame == 0   ? 1
                                    : frame == 1 ? 1 + Below(2)
                                                 : 1 + Below(8) * 3 / 8;
            picture_ = {.coding = EMpeg2Coding(coding)};
            picture_.topFieldFirst = Below(2);
            if (Below(2)) {
                stream.push_back(MakePicture(frame == 0));
                continue;
            }
            const bool isBottomFirst = Below(2);
            for (const bool isSecond : {false, true}) {
                picture_.structure = isBottomFirst != isSecond ? EMpeg2Structure::BottomField
                                                               : EMpeg2Structure::TopField;
                if (isSecond && picture_.coding == EMpeg2Coding::Intra && frame > 0 && Below(2))
                    picture_.coding = EMpeg2Coding::Predicted;
                stream.push_back(MakePicture(frame == 0 && !isSecond));
            }
        }
        return stream;
    }

private:
    uint32_t Below(uint32_t limit) { return random_() % limit; }
    int32_t Between(int32_t least, int32_t most) {
        return least >= most ? least : least + int32_t(Below(most - least + 1));
    }
    bool IsPredicted() const { return picture_.coding == EMpeg2Coding::Predicted; }
    uint32_t GetHeight() const { return frameHeight_ / (picture_.IsFrame() ? 1 : 2); }

    SMpeg2Unit MakePicture(bool hasSequence) {
        for (uint32_t& fCode : picture_.fCodes)
            fCode = 1 + Below(5);
        picture_.intraDcPrecision = Below(4);
        picture_.framePredFrameDct = picture_.IsFrame() && Below(3) == 0;
        picture_.concealmentMotionVectors = Below(4) == 0;
        picture_.qScaleType = Below(2);
        picture_.intraVlcFormat = Below(2);
        picture_.alternateScan = Below(2);

        sim::CMpeg2Writer writer;
        if (hasSequence)
            writer.WriteSequence(width_, frameHeight_, matrices_);
        writer.WritePicture(picture_);
        SMpeg2Unit unit;
        for (uint32_t row = 0; row < GetHeight(); ++row)
            MakeRow(writer, row, unit.macroblocks);
        unit.bytes = writer.bits.Bytes();
        return unit;
    }

    void MakeRow(sim::CMpeg2Writer& writer, uint32_t row,
        std::vector<SMpeg2Unit::SMacroblock>& macroblocks) {
        uint32_t skipped = 0;
        for (uint32_t column = 0; column < width_; ++column) {
            const bool isFirst = column == 0 || (!skipped && Below(8) == 0);
            if (!isFirst && column + 1 < width_ && Below(3) == 0 &&
                CanBeSkippedBehind(macroblocks.back().as, column, row)) {
                macroblocks.push_back(
                    {row * width_ + column, true, Skip(macroblocks.back().as), {}});
                ++skipped;
                continue;
            }
            if (isFirst) {
                quantiser_ = 1 + Below(10);
                writer.BeginSlice(row, quantiser_);
            }
            SMpeg2Unit::SMacroblock& macroblock = macroblocks.emplace_back();
            macroblock.address = row * width_ + column;
            Fill(macroblock, column, row);
            writer.WriteMacroblock(
                macroblock.as, isFirst ? column + 1 : std::exchange(skipped, 0) + 1);
        }
    }

    uint32_t GetPlainMotion() const {
        return picture_.IsFrame() ? SMpeg2Macroblock::kWholeMotion : SMpeg2Macroblock::kFieldMotion;
    }
    bool IsBottomField() const { return picture_.structure == EMpeg2Structure::BottomField; }

    // In a bidirectional picture it moves like the last one, but as a whole, and in a field always
    // from those of its own parity; the plain decoder takes the last one's.
    bool CanBeSkippedBehind(const SMpeg2Macroblock& last, uint32_t column, uint32_t row) const {
        if (picture_.coding != EMpeg2Coding::Bidirectional)
            return IsPredicted();
        const SRoom room = GetRoom(column, row, false, 0);
        const SMpeg2Macroblock skipped = Skip(last);
        const auto isFine = [&](uint32_t direction) {
            return room.Holds(skipped.vectors[0][direction]) &&
                   (picture_.IsFrame() || last.takesBottomField[0][direction] == IsBottomField());
        };
        return !last.isIntra && (!last.isForward || isFine(0)) && (!last.isBackward || isFine(1));
    }
    SMpeg2Macroblock Skip(const SMpeg2Macroblock& last) const {
        SMpeg2Macroblock skipped = Still();
        if (IsPredicted())
            return skipped;
        skipped.isForward = last.isForward;
        skipped.isBackward = last.isBackward;
        const bool isFieldInFrame = picture_.IsFrame() && last.motionType != last.kWholeMotion;
        for (const uint32_t direction : {0, 1}) {
            const SMpeg2Vector vector = last.vectors[0][direction];
            skipped.vectors[0][direction] = {vector.x, vector.y * (1 << isFieldInFrame)};
            skipped.takesBottomField[0][direction] = IsBottomField();
        }
        return skipped;
    }
    SMpeg2Macroblock Still() const {
        SMpeg2Macroblock still;
        still.isForward = true;
        still.motionType = GetPlainMotion();
        still.takesBottomField[0][0] = IsBottomField();
        return still;
    }

    void Fill(SMpeg2Unit::SMacroblock& macroblock, uint32_t column, uint32_t row) {
        SMpeg2Macroblock& as = macroblock.as;
        as.isIntra = picture_.coding == EMpeg2Coding::Intra || Below(5) == 0;
        const uint32_t directions = IsPredicted() ? 1 : 1 + Below(3);
        as.isForward = !as.isIntra && directions & 1;
        as.isBackward = !as.isIntra && directions & 2;
        as.hasFieldTransform = picture_.IsFrame() && !picture_.framePredFrameDct && Below(2);
        if (as.isIntra)
            as.vectors[0][0] = {Between(-8, 8), Between(-8, 8)}; // for concealment
        else
            ChooseMotion(as, column, row);
        const uint32_t pattern = as.isIntra ? 63 : Below(2) * Below(64);
        if (pattern && Below(4) == 0)
            as.quantiserScaleCode = quantiser_ = 1 + Below(10);
        for (uint32_t block = 0; block < 6; ++block) {
            if (pattern >> block & 1)
                FillBlock(macroblock, block);
        }
        // The stream has a type for it, a parser tells of a vector of 0.
        if (IsPredicted() && pattern && !as.isIntra && Below(4) == 0) {
            as.isForward = false;
            as.motionType = GetPlainMotion();
            as.vectors[0][0] = {};
            as.takesBottomField[0][0] = IsBottomField();
        }
    }

    void ChooseMotion(SMpeg2Macroblock& as, uint32_t column, uint32_t row) {
        const bool isFrame = picture_.IsFrame();
        as.motionType =
            picture_.framePredFrameDct ? as.kWholeMotion : 1 + Below(IsPredicted() ? 3 : 2);
        if (as.motionType == as.kDualPrime && !ChooseDualPrime(as, column, row))
            as.motionType = as.kFieldMotion;
        if (as.motionType == as.kDualPrime)
            return;
        const bool hasTwo = (as.motionType == as.kFieldMotion) == isFrame;
        for (uint32_t which = 0; which <= hasTwo; ++which) {
            for (const uint32_t direction : {0, 1}) {
                if (!(direction ? as.isBackward : as.isForward))
                    continue;
                as.takesBottomField[which][direction] = Below(2);
                const SRoom room = GetRoom(column, row, hasTwo, which);
                const int32_t x = 8 << picture_.fCodes[2 * direction];
                // Into the fields of a frame only half as far.
                const int32_t y = 8 << picture_.fCodes[2 * direction + 1] >> (hasTwo && isFrame);
                as.vectors[which][direction] = {
                    Between(std::max(-room.left, -x), std::min(room.right, x - 1)),
                    Between(std::max(-room.up, -y), std::min(room.down, y - 1))};
            }
        }
    }

    // How far a vector may reach, in half samples.
    struct SRoom {
        bool Holds(SMpeg2Vector vector) const {
            return vector.x >= -left && vector.x <= right && vector.y >= -up && vector.y <= down;
        }
        int32_t left, right, up, down;
    };
    SRoom GetRoom(uint32_t column, uint32_t row, bool isHalf, uint32_t which) const {
        // A half is one of a frame's fields, or lies above or below the other one in a field.
        const uint32_t height = isHalf ? 8 : 16;
        const uint32_t rows = isHalf && picture_.IsFrame() ? 8 * GetHeight() : 16 * GetHeight();
        const uint32_t y =
            isHalf && picture_.IsFrame() ? 8 * row : 16 * row + (isHalf ? 8 * which : 0);
        return {int32_t(32 * column), int32_t(32 * (width_ - 1 - column)), int32_t(2 * y),
            int32_t(2 * (rows - height - y))};
    }

    bool ChooseDualPrime(SMpeg2Macroblock& as, uint32_t column, uint32_t row) {
        const SRoom room = GetRoom(column, row, picture_.IsFrame(), 0);
        for (uint32_t attempt = 0; attempt < 20; ++attempt) {
            const SMpeg2Vector first{Between(-12, 12), Between(-8, 7)};
            as.dualPrimeDelta = {Between(-1, 1), Between(-1, 1)};
            // ISO/IEC 13818-2, 7.6.3.6: half a frame away, or one and a half.
            const auto derive = [&](int32_t distance, int32_t shift) {
                const auto scale = [&](int32_t value) {
                    const int32_t whole = value * distance;
                    return (whole + (whole > 0 ? 1 : -1) * (whole % 2 != 0)) / 2;
                };
                return SMpeg2Vector{scale(first.x) + as.dualPrimeDelta.x,
                    scale(first.y) + as.dualPrimeDelta.y + shift};
            };
            const int32_t toTop = picture_.topFieldFirst ? 1 : 3;
            const SMpeg2Vector other =
                picture_.IsFrame() ? derive(toTop, -1) : derive(1, IsBottomField() ? 1 : -1);
            const SMpeg2Vector toBottom =
                picture_.IsFrame() ? derive(4 - toTop, 1) : SMpeg2Vector();
            if (!room.Holds(first) || !room.Holds(other) || !room.Holds(toBottom))
                continue;
            as.vectors[0][0] = as.vectors[1][0] = first;
            as.vectors[0][1] = other;
            as.vectors[1][1] = toBottom;
            return true;
        }
        return false;
    }

    void FillBlock(SMpeg2Unit::SMacroblock& macroblock, uint32_t block) {
        const bool isIntra = macroblock.as.isIntra;
        auto& levels = macroblock.as.blocks[block];
        auto& values = macroblock.coefficients[block];
        int32_t sum = 0;
        if (isIntra) {
            const int32_t mean = Below(256 << picture_.intraDcPrecision);
            levels.push_back({0, mean});
            sum = values[0] = mean << (3 - picture_.intraDcPrecision);
        }
        const int32_t scale = picture_.qScaleType ? kScales[quantiser_] : 2 * quantiser_;
        for (uint32_t place = isIntra + Below(8); place < 64; place += 1 + Below(30)) {
            const uint32_t position = kScans[picture_.alternateScan][place];
            const int32_t factor = scale * matrices_[!isIntra][position];
            const int32_t most = std::clamp(2000 * 16 / factor, 1, Below(4) ? 3 : 40);
            const int32_t level = Between(1, most) * (Below(2) ? 1 : -1);
            levels.push_back({place, level});
            values[position] =
                isIntra ? level * factor / 16 : (2 * level + (level > 0 ? 1 : -1)) * factor / 32;
            sum += values[position];
        }
        // Mismatch control.
        if (sum % 2 == 0)
            values[63] ^= 1;
    }

    std::mt19937 random_;
    const uint32_t width_;
    const uint32_t frameHeight_;
    sim::CMpeg2Writer::SMatrices matrices_;
    sim::SMpeg2Picture picture_;
    uint32_t quantiser_ = 1;
};

} // namespace

SMpeg2Stream MakeMpeg2ByChance(uint32_t seed, uint32_t width, uint32_t height, uint32_t frames) {
    return CChance(seed, width, height).Make(frames);
}
