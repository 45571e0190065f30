// The AVC side of an encoder. It keeps the caller's parameters by their ids and makes one checked
// picture of them, for which it writes the headers; the kernel stage and the writers of commands
// work from that picture.
#pragma once

#include <array>
#include <optional>

#include "media/encode/avc/kernel_stage.h"
#include "media/encode/avc/reference_store.h"
#include "media/encode/avc/slice_commands.h"

namespace Media {

class CAvcCodec final : public IEncodeCodec {
public:
    explicit CAvcCodec(CEncodeContext& context)
        : context_(context), setup_(context.setup), references_(context), sliceCommands_(context) {}

    HRESULT Initialize(const CKernelTable& kernels) override;

    HRESULT SetSequenceParams(SCallerBytes bytes) override;
    HRESULT SetPictureParams(SCallerBytes bytes) override;
    HRESULT SetSliceParams(SCallerBytes bytes) override;
    HRESULT SetQuantMatrices(SCallerBytes bytes) override;
    HRESULT SetVuiParams(SCallerBytes bytes) override;

    SMacroblockLayout QueryBufferInfo() const override;
    HRESULT SetAlternateKernelMode() override { return kernels_->SwitchToCallerControl(); }
    void WriteReport() const override;

    HRESULT PreparePicture(SEncodePicture& common) override;
    HRESULT RunKernels(const SEncodePicture&) override { return kernels_->Run(picture_); }
    void WritePictureState(
        CPackingCommands& commands, const SEncodePicture&, SPackingPass pass) override;
    void WriteSlices(
        CPackingCommands& commands, const SEncodePicture&, SPackingPass pass) override {
        sliceCommands_.Write(commands, picture_, headers_, pass);
    }
    void CommitPicture(const SEncodePicture& common) override;

private:
    struct SSequence {
        std::optional<SAvcSequenceParameters> parameters;
        SAvcMatrices lists{};
        // Whether the stream has this parameter set, and the matrices that the set has told.
        bool isInStream = false;
        SAvcMatrices matrices{};
        uint32_t mostHeldFrames = 0; // as the set in the stream has told
    };

    bool OmitsHeaders() const { return parameters_.control & parameters_.kOmitsHeaders; }
    bool WantsRateControl(const SAvcSequenceParameters& sequence) const;

    bool DescribePicture(SEncodePicture& common);
    bool SettleSlices();
    void PlanKernels(SEncodePicture& common);
    bool WriteHeaders();
    void PlanPacking(SEncodePicture& common);

    CEncodeContext& context_;
    const SEncoderSetup& setup_;
    std::unique_ptr<IAvcKernelStage> kernels_;
    CAvcReferenceStore references_;
    CAvcSliceCommands sliceCommands_;

    // ---- What the caller has sent

    std::array<SSequence, SAvcSequenceParameters::kIdCount> sequences_;
    uint32_t latestSequence_ = 0;
    std::array<SAvcMatrices, SAvcPictureParameters::kIdCount> pictureLists_{};
    SAvcVuiParameters vui_{};
    std::optional<SAvcPictureParameters> sentParameters_;
    CHeapArray<SAvcSliceParameters> slices_;
    uint32_t sliceCount_ = 0;

    // ---- The picture of the request

    SAvcPictureParameters parameters_{};
    SAvcEncodedPicture picture_;
    SAvcMatrices matrices_{};
    SAvcHeaders headers_;
    CHeapArray<SBitRun> sliceHeaders_;
    std::array<uint8_t, SRateControlBuffers::kPassCount * SRateControlBuffers::kImageStateStride>
        imageStates_{};

    // ---- What the pictures so far have left

    SEncodeGeometry searchedSize_;
    uint32_t bPictureCount_ = 0;
    bool isRateResetPending_ = false;
};

} // namespace Media
