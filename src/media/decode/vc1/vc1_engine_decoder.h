// VC-1 on the video engine, from slices or from macroblocks that the application has parsed. A
// second output is made by a kernel on the render engine, once the picture is done.
#pragma once

#include "commands/video_vc1.h"
#include "media/decode/batch_ring.h"
#include "media/decode/engine/engine_decoder.h"
#include "media/decode/engine/mpeg2_extra_picture.h"
#include "media/decode/vc1/field_surfaces.h"
#include "media/decode/vc1/picture_layer.h"
#include "media/decode/vc1/second_output.h"
#include "media/decode/vc1/vc1_slices.h"

namespace Media {

class CVc1EngineDecoder final : public CEngineDecoder {
public:
    explicit CVc1EngineDecoder(const SDecoderSetup& setup) : CEngineDecoder(setup) {}

private:
    // The surfaces that the engine writes and reads: the application's, or taller ones in their
    // place (CVc1FieldSurfaces).
    struct SSurfaces {
        const MediaOsSurface* target;
        const MediaOsSurface* forward;
        const MediaOsSurface* backward;
    };

    HRESULT Initialize() override;
    bool ParsePictureParameters(const CRecordBuffer& buffer) override;
    bool ParseMatrices(const CRecordBuffer&) override { return true; }
    bool ParseVc1Extension(const CRecordBuffer& buffer) override;
    HRESULT DecodePicture(const SCompressedBuffers& buffers) override;
    void ForgetSurface(const D3d::D3DRESOURCE& resource) override;
    void OnBeginFrame() override { BeginNewPicture(); }

    bool IsBitstream() const { return setup_.level == EDecodeLevel::Bitstream; }
    bool UsesFieldSurfaces() const;
    bool HasSecondOutputKernel() const;

    void BeginNewPicture();
    HRESULT ReadSlices(const SCompressedBuffers& buffers);
    HRESULT WriteMacroblocks(const SCompressedBuffers& buffers);
    bool PrepareFieldSurfaces(CVideoCommands& commands, SSurfaces& surfaces);
    void WritePicture(
        CVideoCommands& commands, const SCompressedBuffers& buffers, const SSurfaces& surfaces);
    void WriteDirectMode(CVideoCommands& commands) const;
    void WriteObjects(CVideoCommands& commands);
    bool Finish(CVideoCommands& commands, const MediaOsSurface& decoded);
    bool RunSecondOutput(CVideoCommands& commands, const MediaOsSurface& decoded);

    CPictureParser parser_{setup_};
    SMpegPicture picture_;
    SVc1PictureLayer layer_;
    // The command that tells how references are read. Empty until the picture's first call has made
    // it; later calls for the same picture send it again.
    std::optional<V6HDL::Vorn6Vc1Prediction> prediction_;

    CVc1Slices slices_;
    // Whether the picture is a mere copy of its forward reference.
    bool isSkipped_ = false;
    // Motion vectors that pictures leave for the direct mode of later ones: for frames and top
    // fields, and for bottom fields. A skipped reference has left none, so zeros take their place.
    std::array<COwnedSurface, 2> directVectors_;
    COwnedSurface zeroVectors_;
    CBatchRing batches_;
    // The first macroblock that earlier calls for this picture have not brought.
    uint32_t nextAddress_ = 0;

    CVc1FieldSurfaces fieldSurfaces_;
    CVc1SecondOutput secondOutput_{setup_};
    bool canMakeSecondOutput_ = false;
    CMpeg2ExtraPicture extraPicture_;
};

} // namespace Media
