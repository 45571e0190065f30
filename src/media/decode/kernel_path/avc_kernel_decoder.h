// AVC by kernels: from residuals, from coefficients, or from what the bitstream engine has parsed.
// Deblocking follows as a pass in a batch of its own.
#pragma once

#include "media/decode/kernel_path/avc_objects.h"
#include "media/decode/kernel_path/kernel_decoder.h"

namespace Media {

class CAvcKernelDecoder final : public CKernelDecoder {
public:
    explicit CAvcKernelDecoder(const SDecoderSetup& setup) : CKernelDecoder(setup) {}

private:
    // What the bitstream engine writes for the kernels of one frame.
    struct SParsedFrame {
        COwnedSurface residuals;
        COwnedSurface deblockingData;
    };

    HRESULT Initialize() override;
    bool ParsePictureParameters(const CRecordBuffer& buffer) override;
    bool ParseMatrices(const CRecordBuffer& buffer) override;
    HRESULT DecodePicture(const SCompressedBuffers& buffers) override;
    void ForgetSurface(const D3d::D3DRESOURCE& resource) override { parser_.Forget(resource); }
    void OnBeginFrame() override { parser_.BeginFrame(); }

    bool WriteLastingState(const MediaOsResource& buffer) const;
    bool WriteState(std::optional<int8_t> weight128) const;
    SPictureStart DescribeSurfaces(CSurfaceTable& surfaces, const MediaOsResource& data) const;
    void WriteDependencyPass(CVideoCommands& commands, const SPictureStart& start) const;
    void WriteJumpToMacroblocks(CVideoCommands& commands) const;
    bool WriteMacroblocks(CAvcObjects& objects);
    bool Deblock(CVideoCommands& commands, const CSurfaceTable& surfaces) const;

    // The functions from here on are defined in avc_bitstream.cpp.
    bool RunBitstream(const SDataBuffer& bitstream, bool deblocks);
    V6HDL::Vorn5::AvcPicture DescribePicture(bool deblocks) const;
    V6HDL::Vorn5::AvcBuffers DescribeBuffers(CVideoCommands& commands) const;
    void WriteLists(CVideoCommands& commands, const DXVA_Slice_H264_Long& slice,
        V6HDL::Vorn5::AvcBuffers buffers) const;
    V6HDL::Vorn5::AvcSlice DescribeSlice(
        const DXVA_Slice_H264_Long& slice, uint32_t start, uint32_t size) const;
    uint32_t GetVectorSlotSize() const { return (setup_.heightInMbs + 3) / 4 * 4 * 8192; }

    CAvcParser parser_{setup_};
    const SAvcPicture& picture_ = parser_.GetPicture();
    SAvcScalingLists lists_;
    CAvcSlices slices_;
    CHeapArray<uint16_t> order_;

    std::array<SParsedFrame, kFrameCount> parsed_;
    COwnedSurface rowStore_;
    COwnedSurface directVectors_;
};

} // namespace Media
