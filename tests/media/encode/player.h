// Plays a stream that the encoders have made: with libavcodec, which is asked to forgive nothing.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CPlayer {
public:
    struct SPicture {
        int width;
        int height;
        // The luma of each row of macroblocks, first of its even lines, then of the odd ones; -1
        // where it isn't flat.
        std::vector<int> rows;
        AVPictureType type;
        bool isInterlaced;
        bool isTopFieldFirst;
    };

    explicit CPlayer(AVCodecID codec);

    // Each with all that stands in front of it. Answers them in the order of display.
    std::vector<SPicture> Play(const std::vector<std::vector<uint8_t>>& pictures);
    // What the stream says of itself.
    const AVCodecContext& GetContext() const { return *context_; }
    // What the decoder has found fault with, by picture.
    const std::string& GetComplaints() const { return complaints_; }

private:
    struct SFree {
        void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    };

    void Send(const AVPacket* packet, std::vector<SPicture>& shown);

    std::unique_ptr<AVCodecContext, SFree> context_;
    std::string complaints_;
};
