// AVC on the video engine, from slices in the long or the short format.
//
// All slices go into the picture's own batch, each with a direct-mode command of its own. The modes
// for several views are accepted, but only the codec layer decodes them.
#pragma once

#include "media/decode/avc/engine_commands.h"
#include "media/decode/avc/extra_picture.h"
#include "media/decode/engine/engine_decoder.h"

namespace Media {

class CAvcEngineDecoder final : public CEngineDecoder {
public:
    explicit CAvcEngineDecoder(const SDecoderSetup& setup) : CEngineDecoder(setup) {}

private:
    using SSlotAddresses = CAvcCommands::SSlotAddresses;

    HRESULT Initialize() override;
    bool ParsePictureParameters(const CRecordBuffer& buffer) override {
        const auto* parameters = buffer.GetRecord<DXVA_PicParams_H264_Common>();
        return parameters &&
               parser_.Parse(*parameters, GetTargetFor(parameters->wFrameHeightInMbsMinus1 + 1));
    }
    bool ParseMatrices(const CRecordBuffer& buffer) override {
        return scalingLists_.Load(buffer.GetRecord<DXVA_Qmatrix_H264>());
    }
    bool ParseAvcMultiview(const CRecordBuffer& buffer) override {
        return views_.Parse(buffer, parser_.HasSeenFields());
    }
    HRESULT DecodePicture(const SCompressedBuffers& buffers) override;
    void ForgetSurface(const D3d::D3DRESOURCE& resource) override { parser_.Forget(resource); }
    void OnBeginFrame() override { parser_.BeginFrame(); }

    bool Decodes() const { return setup_.type == ECodecType::AvcVld; }
    SAvcConventions GetConventions() const;
    SSlotAddresses GetSlotAddresses(CVideoCommands& commands) const;
    void WritePicture(
        CVideoCommands& commands, const CAvcCommands& avc, const SDataBuffer& data) const;
    void WriteSlices(CVideoCommands& commands, const CAvcCommands& avc);
    void WriteExtraPicture(CVideoCommands& commands);

    CAvcParser parser_{setup_};
    SAvcScalingLists scalingLists_;
    CAvcViews views_{setup_.avcPicIdRemapMode != 0};
    CAvcSlices slices_;
    CAvcExtraPicture extraPicture_;
    COwnedSurface intraRowStore_;
    COwnedSurface mprRowStore_;
    COwnedSurface directVectors_;
    uint32_t slotSize_ = 0;
    V6HDL::AvcSlice lastSlice_;
};

} // namespace Media
