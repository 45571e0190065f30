// AVC through the codec layer, which also decodes streams of several views.
//
// Unlike the engine decoder, this one tells the direct mode once for a picture, has a buffer for
// each slot of vectors, and always takes the application's lists to name every picture that is
// still needed.
#pragma once

#include "media/decode/avc/extra_picture.h"
#include "media/decode/codec_layer/codec_decoder.h"

namespace Media {

class CodecAvcDecoder final : public CodecDecoder {
public:
    explicit CodecAvcDecoder(const SDecoderSetup& setup) : CodecDecoder(setup) {}

private:
    HRESULT Initialize() override;
    bool ParsePictureParameters(const CRecordBuffer& buffer) override;
    bool ParseMatrices(const CRecordBuffer& buffer) override {
        return scalingLists_.Load(buffer.GetRecord<DXVA_Qmatrix_H264>());
    }
    bool ParseAvcMultiview(const CRecordBuffer& buffer) override {
        return views_.Parse(buffer, false);
    }
    HRESULT DecodePicture(const SCompressedBuffers& buffers) override;
    void ForgetSurface(const D3d::D3DRESOURCE& resource) override { parser_.Forget(resource); }
    void OnBeginFrame() override { parser_.BeginFrame(); }
    void GetDecodeStatus(std::span<uint8_t> entries) override;

    bool Deblocks(const SCompressedBuffers& buffers) const;
    uint32_t FindSameInstant() const;
    void WritePicture(CVideoCommands& commands, const CAvcCommands& avc, SCodecPipe pipe) const;
    void WriteSlice(
        CVideoCommands& commands, const CAvcCommands& avc, const SAvcEngineSlice& slice) const;
    void ConcealPicture(CVideoCommands& commands);

    CAvcParser parser_{setup_};
    SAvcScalingLists scalingLists_;
    CAvcViews views_; // the setting that remaps picture ids has no say here
    CAvcSlices slices_;
    CAvcExtraPicture extraPicture_;
    COwnedSurface intraScratch_;
    COwnedSurface deblockingScratch_;
    COwnedSurface mpcScratch_;
    COwnedSurface mprScratch_;
    std::array<COwnedSurface, kAvcSlotCount> mvBuffers_;
};

} // namespace Media
