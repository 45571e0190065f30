#include "player.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <span>

namespace {

std::string* complaints;

void Listen(void*, int level, const char* format, va_list arguments) {
    if (level > AV_LOG_WARNING || !complaints)
        return;
    char line[512];
    std::vsnprintf(line, sizeof line, format, arguments);
    *complaints += line;
}

CPlayer::SPicture Describe(const AVFrame& frame, int codedWidth, int codedHeight) {
    CPlayer::SPicture picture{frame.width, frame.height, {}, frame.pict_type,
        frame.interlaced_frame != 0, frame.top_field_first != 0};
    for (int y = 0; y < codedHeight; ++y) {
        const std::span line(frame.data[0] + y * frame.linesize[0], codedWidth);
        if (y % 16 < 2)
            picture.rows.push_back(line[0]);
        int& value = picture.rows[y / 16 * 2 + y % 2];
        if (std::ranges::count(line, value) != codedWidth)
            value = -1;
    }
    return picture;
}

} // namespace

CPlayer::CPlayer(AVCodecID codec) {
    const AVCodec* decoder = avcodec_find_decoder(codec);
    context_.reset(avcodec_alloc_context3(decoder));
    context_->thread_count = 1;
    context_->err_recognition = AV_EF_CRCCHECK | AV_EF_BUFFER | AV_EF_EXPLODE | AV_EF_CAREFUL;
    context_->strict_std_compliance = FF_COMPLIANCE_STRICT;
    context_->error_concealment = 0;
    context_->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    avcodec_open2(context_.get(), decoder, nullptr);
}

void CPlayer::Send(const AVPacket* packet, std::vector<SPicture>& shown) {
    if (avcodec_send_packet(context_.get(), packet) < 0)
        complaints_ += "refused\n";
    AVFrame* frame = av_frame_alloc();
    while (avcodec_receive_frame(context_.get(), frame) >= 0)
        shown.push_back(Describe(*frame, context_->coded_width, context_->coded_height));
    av_frame_free(&frame);
}

std::vector<CPlayer::SPicture> CPlayer::Play(const std::vector<std::vector<uint8_t>>& pictures) {
    std::vector<SPicture> shown;
    av_log_set_callback(Listen);
    complaints = &complaints_;
    for (size_t i = 0; i < pictures.size(); ++i) {
        const size_t before = complaints_.size();
        AVPacket* packet = av_packet_alloc();
        av_new_packet(packet, static_cast<int>(pictures[i].size()));
        std::ranges::copy(pictures[i], packet->data);
        Send(packet, shown);
        av_packet_free(&packet);
        if (complaints_.size() > before)
            complaints_.insert(before, "picture " + std::to_string(i) + ": ");
    }
    Send(nullptr, shown);
    complaints = nullptr;
    av_log_set_callback(av_log_default_callback);
    return shown;
}
