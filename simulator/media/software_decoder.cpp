#include "simulator/media/software_decoder.h"

#include <algorithm>
#include <cstdarg>
#include <exception>
#include <utility>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/pixdesc.h>
}

#include "simulator/eu/refusal.h"

namespace sim {
namespace {

// The decoder reports damaged macroblocks only in its log.
thread_local bool hasLoggedError = false;

void NoteError(void*, int level, const char*, va_list) {
    hasLoggedError |= level <= AV_LOG_ERROR;
}

AVCodecID IdOf(ESoftwareCodec codec) {
    switch (codec) {
    case ESoftwareCodec::Mpeg2:
        return AV_CODEC_ID_MPEG2VIDEO;
    case ESoftwareCodec::Vc1:
        return AV_CODEC_ID_VC1;
    case ESoftwareCodec::Wmv3:
        return AV_CODEC_ID_WMV3;
    case ESoftwareCodec::Avc:
        return AV_CODEC_ID_H264;
    default:
        return AV_CODEC_ID_MJPEG;
    }
}

SPicturePlanes PlanesOf(const AVCodecContext& context, const AVFrame& frame) {
    const AVPixFmtDescriptor& format =
        *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
    const uint32_t width = context.coded_width, height = context.coded_height;
    SPicturePlanes picture;
    for (int i = 0; i < format.nb_components; ++i) {
        const uint32_t right = i ? format.log2_chroma_w : 0, down = i ? format.log2_chroma_h : 0;
        picture.planes.push_back({frame.data[i], frame.linesize[i],
            (width + (1 << right) - 1) >> right, (height + (1 << down) - 1) >> down});
    }
    return picture;
}

} // namespace

struct CSoftwareDecoder::SImplementation {
    // The decoder asks for memory when a frame begins, and for more if references are missing.
    static int GetBuffer(AVCodecContext* context, AVFrame* frame, int flags) {
        const int result = avcodec_default_get_buffer2(context, frame, flags);
        auto& self = *static_cast<SImplementation*>(context->opaque);
        if (result >= 0 && !std::exchange(self.hasFrame, true)) {
            self.newest = PlanesOf(*context, *frame);
            try {
                if (self.prepare)
                    self.prepare(self.newest);
            } catch (...) {
                self.refusal = std::current_exception();
            }
        }
        return result;
    }

    AVCodecContext* context = nullptr;
    AVPacket* packet = av_packet_alloc();
    AVFrame* shown = av_frame_alloc();
    SPicturePlanes newest;
    bool hasFrame = false; // whether the last packet has begun a frame
    Prepare prepare;
    std::exception_ptr refusal; // what `prepare` threw: nothing may be thrown through the decoder
};

CSoftwareDecoder::CSoftwareDecoder(
    ESoftwareCodec codec, std::span<const uint8_t> header, uint32_t width, uint32_t height)
    : implementation_(std::make_unique<SImplementation>()) {
    av_log_set_callback(NoteError);
    const AVCodec* decoder = avcodec_find_decoder(IdOf(codec));
    AVCodecContext* context = implementation_->context = avcodec_alloc_context3(decoder);
    context->thread_count = 1;
    context->width = context->coded_width = width;
    context->height = context->coded_height = height;
    context->flags |= AV_CODEC_FLAG_LOW_DELAY | AV_CODEC_FLAG_OUTPUT_CORRUPT;
    context->flags2 |= AV_CODEC_FLAG2_SHOW_ALL;
    context->idct_algo = 0;
    context->error_concealment = 0;
    context->opaque = implementation_.get();
    context->get_buffer2 = SImplementation::GetBuffer;
    if (!header.empty()) {
        context->extradata =
            static_cast<uint8_t*>(av_mallocz(header.size() + AV_INPUT_BUFFER_PADDING_SIZE));
        std::ranges::copy(header, context->extradata);
        context->extradata_size = static_cast<int>(header.size());
    }
    if (avcodec_open2(context, decoder, nullptr) < 0)
        eu::Refuse("the software decoder takes no such sequence");
}

CSoftwareDecoder::~CSoftwareDecoder() {
    av_frame_free(&implementation_->shown);
    av_packet_free(&implementation_->packet);
    avcodec_free_context(&implementation_->context);
}

SPicturePlanes CSoftwareDecoder::Decode(std::span<const uint8_t> data, const Prepare& prepare) {
    SImplementation& self = *implementation_;
    self.hasFrame = false;
    self.prepare = prepare;
    hasLoggedError = false;
    av_new_packet(self.packet, static_cast<int>(data.size()));
    std::ranges::copy(data, self.packet->data);
    hasFailed_ = avcodec_send_packet(self.context, self.packet) < 0;
    av_packet_unref(self.packet);
    // Nobody needs the frames that the decoder wants to show, but they have to be taken from it.
    while (true) {
        const int result = avcodec_receive_frame(self.context, self.shown);
        if (result < 0) {
            hasFailed_ |= result != AVERROR(EAGAIN);
            break;
        }
        hasFailed_ |= self.shown->decode_error_flags != 0;
        av_frame_unref(self.shown);
    }
    hasFoundDamage_ |= hasFailed_ || hasLoggedError;
    if (self.refusal)
        std::rethrow_exception(std::exchange(self.refusal, nullptr));
    return self.newest;
}

void CSoftwareDecoder::Restart() {
    avcodec_flush_buffers(implementation_->context);
    implementation_->newest = {};
}

} // namespace sim
