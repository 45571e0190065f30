// MPEG-2 by kernels: from residuals, from coefficients or from the bitstream.
#pragma once

#include "media/decode/kernel_path/kernel_decoder.h"
#include "media/decode/mpeg2/matrices.h"
#include "media/decode/mpeg2/slices.h"

namespace Media {

// Keeps what the parse methods read until DecodePicture turns it into state, commands and objects,
// so a picture's parameters must be parsed before it is decoded. One class serves three levels,
// and setup_.level chooses among them.
class CMpeg2KernelDecoder final : public CKernelDecoder {
public:
    explicit CMpeg2KernelDecoder(const SDecoderSetup& setup) : CKernelDecoder(setup) {}

private:
    HRESULT Initialize() override;
    bool ParsePictureParameters(const CRecordBuffer& buffer) override;
    bool ParseMatrices(const CRecordBuffer& buffer) override;
    HRESULT DecodePicture(const SCompressedBuffers& buffers) override;
    void ForgetSurface(const D3d::D3DRESOURCE& resource) override;

    SDescriptors MakeDescriptors() const;
    bool WriteState() const;
    void WriteSlices(CBatchWriter& batch, uint32_t dataAllocation) const;
    template <class Object>
    void WriteMacroblocks(
        CBatchWriter& batch, const SCompressedBuffers& buffers, uint32_t dataAllocation) const;

    CPictureParser parser_{setup_};
    SMpegPicture picture_;
    SMpeg2Matrices matrices_;
    // Gets its memory in Initialize at the bitstream level only; the other levels read macroblock
    // records.
    CMpeg2Slices slices_;
};

} // namespace Media
