// What the codec layer must know of the adapter to write its batches: the form of the commands, the
// flags of a batch and the room that a picture needs. Writes the five commands with which each
// picture begins.
#pragma once

#include "media/decode/compressed_buffers.h"
#include "media/decode/decoder_setup.h"
#include "media/hw/common/video_commands.h"
#include "media/os/codec_os_interface.h"

namespace Media {

enum class ECodecMode : uint32_t { Mpeg2Idct, Mpeg2Vld, Vc1Idct, Vc1Vld, AvcVld };

struct SCodecPipe {
    ECodecMode mode;
    bool deblocks = false;
    bool hasShortSlices = false;
    const MediaOsSurface& target;
    // The bitstream, or the coefficients.
    SDataBuffer data;
    V6HDL::SOutputLink outputLink = {};
    // Each of these buffers may be null.
    const MediaOsResource* streamOut = nullptr;
    const MediaOsResource* intraRowStore = nullptr;
    const MediaOsResource* deblockingRowStore = nullptr;
    const MediaOsResource* mpcRowStore = nullptr;
    const MediaOsResource* mprRowStore = nullptr;
    const MediaOsResource* bitplanes = nullptr;
};

class CodecHwInterface {
public:
    explicit CodecHwInterface(const SDecoderSetup& setup);

    HRESULT Initialize() { return os_.Initialize(); }

    const SDecoderSetup& GetSetup() const { return setup_; }
    const SVideoDialect& GetDialect() const { return dialect_; }
    SBatchFlags GetBatchFlags() const { return batchFlags_; }
    CVideoCommands GetCommandBuffer() const { return {os_.GetDevice(), dialect_}; }

    // The bytes that the commands of a picture take, and those of each slice. Where the size of a
    // picture is 0, the room of one more slice is enough for it.
    uint32_t GetPictureCommandSize(ECodecMode mode) const;
    uint32_t GetSliceCommandSize(ECodecMode mode) const;
    uint32_t GetMaxThreads() const;

    // Writes nothing into a batch that has begun.
    bool WriteCommandBufferHeader(CVideoCommands& commands) const;
    // `buffers` comes from the dialect, with the codec's references in it.
    bool WritePipe(CVideoCommands& commands, const SCodecPipe& pipe,
        V6HDL::WithAddresses<V6HDL::PipeBuffers> buffers) const;

private:
    V6HDL::PipeMode DescribeMode(const SCodecPipe& pipe) const;

    const SDecoderSetup& setup_;
    CodecOsInterface os_;
    SVideoDialect dialect_;
    SBatchFlags batchFlags_;
};

} // namespace Media
