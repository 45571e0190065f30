// The frame of the codec layer, a second way to the video engine that the user's setting "CodecHal
// Disable" = 0 opens. It makes room for each picture, submits it and reports on it; a subclass
// writes its commands.
#pragma once

#include "media/decode/codec_layer/hw_interface.h"
#include "media/decode/codec_layer/status_reports.h"
#include "media/decode/decoder.h"

namespace Media {

class CodecDecoder : public CDecoder {
protected:
    explicit CodecDecoder(const SDecoderSetup& setup) : CDecoder(setup) {}

    // A subclass calls this before it makes its own buffers.
    HRESULT Initialize() override;

    // Makes room for a picture, and writes the header, a flush and the mark that the picture has
    // begun.
    bool BeginPicture(
        CVideoCommands& commands, uint32_t pictureBytes, uint32_t sliceBytes, uint32_t sliceCount);
    // Ends the report and submits. E_FAIL where that fails.
    HRESULT FinishPicture(
        CVideoCommands& commands, const SPicture& picture, uint32_t index, uint32_t statusId);
    // Answers at most `count` reports, the newest first.
    std::span<const SCodecReport> QueryStatus(size_t count);

    CodecHwInterface hw_{setup_};

private:
    CCodecStatusReports status_;
    CHeapArray<SCodecReport> reports_;
};

} // namespace Media
