// VC-1 by kernels: from residuals, from coefficients, or from what the bitstream engine has parsed.
// Deblocking and the second output follow as passes, each in a batch of its own.
#pragma once

#include "media/decode/kernel_path/kernel_decoder.h"
#include "media/decode/kernel_path/vc1_constants.h"
#include "media/decode/vc1/picture_layer.h"
#include "media/decode/vc1/vc1_macroblocks.h"
#include "media/decode/vc1/vc1_slices.h"

namespace Media {

class CVc1KernelDecoder final : public CKernelDecoder {
public:
    explicit CVc1KernelDecoder(const SDecoderSetup& setup) : CKernelDecoder(setup) {}

private:
    static constexpr uint32_t kDeblockingKernels = 9;
    static constexpr uint32_t kDeblockingTable = 3;
    static constexpr uint32_t kSecondOutputTable = 5;
    // Numbers of the surfaces beside target and references.
    static constexpr uint32_t kCoefficients = 0;
    static constexpr uint32_t kSecondOutputSource = 22;
    static constexpr uint32_t kSecondOutput = 25;
    static constexpr uint32_t kDeblockingData = 41;

    // What the bitstream engine writes for the kernels of one frame.
    struct SParsedFrame {
        COwnedSurface residuals;
        COwnedSurface deblockingData;
    };

    HRESULT Initialize() override;
    bool ParsePictureParameters(const CRecordBuffer& buffer) override;
    bool ParseMatrices(const CRecordBuffer&) override { return true; }
    bool ParseVc1Extension(const CRecordBuffer& buffer) override;
    HRESULT DecodePicture(const SCompressedBuffers& buffers) override;
    void ForgetSurface(const D3d::D3DRESOURCE& resource) override;

    bool WriteState();
    void WriteStart(CVideoCommands& commands, const SPictureStart& start) const;
    V6HDL::Vorn5::ScoreboardObject MakeScoreboard(uint32_t macroblocks) const;
    bool RunMacroblocks(
        CVideoCommands& commands, const CVc1Macroblocks& macroblocks, const SDataBuffer& data);
    template <class Object>
    void WriteMacroblocks(CBatchWriter& batch, const CVc1Macroblocks& macroblocks,
        const SDataBuffer& data, uint32_t dataAllocation) const;

    // The next functions are defined in vc1_bitstream.cpp.
    bool RunBitstream(CVideoCommands& kernelCommands, const SCompressedBuffers& buffers);
    bool CopySkippedPicture(CVideoCommands& commands);
    V6HDL::Vorn5::Vc1Picture DescribePicture() const;
    V6HDL::Vorn5::Vc1Buffers DescribeBuffers(
        CVideoCommands& commands, const SDataBuffer& bitplanes) const;

    // The next functions are for the passes behind the picture, in vc1_passes.cpp.
    bool ReadsDeblockingData() const {
        return picture_.IsPredicted() || picture_.IsAdvancedProfile();
    }
    bool BeginPass(CVideoCommands& commands, EExtraWork work, const SPictureStart& start);
    void WritePassState(CVideoCommands& commands, uint32_t constantSize) const;
    bool Deblock(CVideoCommands& commands, const SPictureStart& start);
    bool WriteSecondOutput(CVideoCommands& commands, const SPictureStart& start);
    bool PrepareSecondOutputObjects();

    CPictureParser parser_{setup_};
    SMpegPicture picture_;
    SVc1PictureLayer layer_;
    SVc1Constants constants_;
    CVc1Slices slices_;
    // The number of the first descriptor for deblocking. The descriptors before it are for
    // macroblocks, and the last of those is the scoreboard's.
    uint32_t firstDeblockingDescriptor_ = 0;

    COwnedSurface coefficients_;
    std::array<SParsedFrame, kFrameCount> parsed_;
    COwnedSurface rowStore_;
    std::array<COwnedSurface, 2> directVectors_; // by field
    COwnedSurface secondOutputObjects_;
    std::array<uint32_t, 3> secondOutputShape_{}; // the shape that those objects were written for
};

} // namespace Media
