// MPEG-2 on the video engine, from the bitstream or from parsed macroblocks.
//
// Each call writes its objects into a second-level batch. Most adapters get every call as a picture
// of its own. Others must get a picture whole: for them the calls are collected, and the batch that
// runs them all is written when the last macroblock has come or the frame ends.
#pragma once

#include "media/decode/batch_ring.h"
#include "media/decode/engine/engine_decoder.h"
#include "media/decode/mpeg2/assembled_data.h"
#include "media/decode/mpeg2/matrices.h"
#include "media/decode/picture_parameters.h"

namespace Media {

class CMpeg2EngineDecoder final : public CEngineDecoder {
public:
    explicit CMpeg2EngineDecoder(const SDecoderSetup& setup) : CEngineDecoder(setup) {}

private:
    HRESULT Initialize() override;
    bool ParsePictureParameters(const CRecordBuffer& buffer) override;
    bool ParseMatrices(const CRecordBuffer& buffer) override;
    HRESULT DecodePicture(const SCompressedBuffers& buffers) override;
    void ForgetSurface(const D3d::D3DRESOURCE& resource) override;
    void OnBeginFrame() override;
    HRESULT OnEndFrame() override;

    bool IsBitstream() const { return setup_.level == EDecodeLevel::Bitstream; }
    bool NeedsWholePictures() const;
    bool ContinuesOpenPicture() const;
    bool BringsWholePicture(const SCompressedBuffers& buffers) const;
    HRESULT AddCall(const SCompressedBuffers& buffers);
    bool PrepareFiller();
    bool EndBatch(CBatchWriter& batch);
    HRESULT FinishOpenPicture();
    HRESULT Submit(const SDataBuffer& data);
    void WritePictureState(CVideoCommands& commands) const;

    CPictureParser parser_{setup_};
    SMpegPicture parsed_;
    SMpeg2Matrices matrices_;
    CMpeg2Slices slices_;
    CBatchRing batches_;
    CAssembledData assembled_{setup_, dialect_};

    // The picture whose objects are being written, and how many batches hold them so far.
    SMpegPicture picture_;
    SMpeg2Matrices pictureMatrices_; // as they were at the picture's first call
    SDecodeStatus status_{};         // of the picture's last call
    CMpeg2Objects objects_;
    uint32_t openBatches_ = 0;
    bool isAssembled_ = false;
};

} // namespace Media
