// Baseline JPEG on the video engine.
//
// A picture's scans may come in several calls. Their commands are collected here until the last
// has come, so that nothing waits in the command buffer that other decoders use too.
#pragma once

#include "media/decode/compressed_buffers.h"
#include "media/decode/jpeg/jpeg_picture.h"
#include "media/decode/jpeg/jpeg_tables.h"
#include "media/hw/common/video_commands.h"
#include "media/os/decode_device.h"

namespace Media {

class JpegDecodeDevice final : public IDecodeDevice, private CResourceObserver {
public:
    explicit JpegDecodeDevice(CMediaDevice& device);

    // To be called once, after `new`.
    HRESULT Open();

    HRESULT SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET& arguments) override;
    HRESULT EndFrame(D3DDDIARG_DECODEENDFRAME& arguments) override;
    HRESULT Execute(const D3DDDIARG_DECODEEXECUTE& arguments) override;

private:
    static constexpr uint32_t kScanCommandBytes = 32768;
    static constexpr uint32_t kMostBitstreams = 16;

    // The scan commands that read one bitstream buffer.
    struct SRun {
        SDataBuffer bitstream;
        uint32_t end = 0;
    };
    // A picture and its surroundings as they were when its first scans came.
    struct SOpenPicture {
        CJpegPicture picture;
        MediaOsSurface target;
        CJpegPicture::SFirstRows firstRows;
        decltype(SJpegTables::quantisation) quantisation;
        std::array<SRun, kMostBitstreams> runs{};
        uint32_t runCount = 0;
    };
    // The pair of Huffman tables that the engine has loaded, for luma and for chroma.
    using SLoadedTables = std::array<std::optional<std::pair<uint8_t, uint8_t>>, 2>;

    void ForgetResource(const D3d::D3DRESOURCE& resource) override;
    void ForgetPicture();
    bool TakeBuffer(
        const DXVADDI_DECODEBUFFERDESC& description, std::span<const SJpegScanRecord>& scans);
    HRESULT AddScans(SOpenPicture& open, std::span<const SJpegScanRecord> scans);
    bool WriteScan(V6HDL::CCommandWriter& writer, const SOpenPicture& open, SJpegScanRecord scan,
        SLoadedTables& loaded);
    HRESULT Submit(const SOpenPicture& open);
    void WritePicture(CVideoCommands& commands, const SOpenPicture& open) const;

    CMediaDevice& device_;
    SVideoDialect dialect_;
    bool hasReportedMode_ = false;

    MediaOsSurface renderTarget_;
    SDataBuffer bitstream_;
    SJpegTables tables_;
    std::optional<CJpegPicture> picture_;

    std::optional<SOpenPicture> open_;
    CHeapArray<uint8_t> scanCommands_;
    uint32_t scansDecoded_ = 0;
    SJpegStatus status_{};
};

} // namespace Media
