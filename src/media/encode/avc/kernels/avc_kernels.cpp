// The order in which an AVC picture's kernels run.
#include "media/encode/avc/kernel_stage.h"
#include "media/encode/avc/kernels/caller_control_stage.h"
#include "media/encode/avc/kernels/kernel_plan.h"
#include "media/encode/avc/kernels/macroblock_stage.h"
#include "media/encode/avc/kernels/motion_stage.h"
#include "media/encode/avc/rate_control/rate_control.h"

namespace Media {

namespace {

class CAvcKernels final : public IAvcKernelStage {
public:
    explicit CAvcKernels(CEncodeContext& context) : stage_(context) {}

    HRESULT Initialize(const CKernelTable& table) {
        if (const HRESULT result = stage_.Initialize(table, AvcKernel::kCount); result < 0)
            return result;
        const bool isCreated = InitAvcKernelStates(stage_) &&
                               sorter_.Create(stage_.GetLargestFrame()) && motion_.Create() &&
                               macroblocks_.Create() &&
                               (stage_.GetSetup().mode != EEncodeMode::Full || rate_.Create());
        return isCreated ? S_OK : E_OUTOFMEMORY;
    }

    HRESULT SwitchToCallerControl() override { return callerControl_.SwitchOn(); }

    HRESULT Check(const SAvcEncodedPicture& picture) override {
        return callerControl_.IsOn() ? callerControl_.Check({stage_, picture}) : S_OK;
    }

    HRESULT Run(const SAvcEncodedPicture& encoded) override {
        const SAvcKernelPicture picture(stage_, encoded);
        HRESULT result;
        if (callerControl_.IsOn())
            result = callerControl_.Run(picture);
        else if (result = Search(picture); result >= 0)
            result = Decide(picture);
        if (result >= 0)
            stage_.heaps.Advance();
        return result;
    }

    SRateControlBuffers GetRateControlBuffers() const override { return rate_.GetSharedBuffers(); }

private:
    // The search seldom needs more than source pictures, and so need not wait for packing.
    HRESULT Search(const SAvcKernelPicture& picture) {
        // With the first field both fields are scaled. The intra pass needs the copy even without a
        // search.
        const bool scales =
            picture.encoded.scalesForHme ? picture.common.isNewFrame : picture.needsIntraPass;
        HRESULT result = scales ? reduced_.ScaleSource(picture) : S_OK;
        if (result >= 0 && picture.usesHme)
            result = reduced_.ScaleUnlikeReferences(picture);
        return result >= 0 && picture.usesHme ? motion_.Run(picture, rate_.GetDistortion())
                                              : result;
    }

    HRESULT Decide(const SAvcKernelPicture& picture) {
        const SMacroblockInputs inputs{reduced_, motion_.GetVectors(), rate_.GetDistortion()};
        const bool controlsRate = picture.encoded.controlsRate;
        if (!macroblocks_.PutConstants(picture) || (controlsRate && !rate_.Prepare(picture)))
            return E_OUTOFMEMORY;
        if (const HRESULT result = stage_.WaitForPacking(picture.common); result < 0)
            return result;
        if (controlsRate && !ControlRate(picture, inputs))
            return E_FAIL;
        const HRESULT result = macroblocks_.Run(picture, inputs);
        if (result >= 0 && controlsRate)
            rate_.Commit();
        return result;
    }

    bool ControlRate(const SAvcKernelPicture& picture, const SMacroblockInputs& inputs) {
        if (rate_.BrcInitReset(picture) < 0)
            return false;
        // The intra pass puts its own constants in the place of the picture's, so those are written
        // once more behind it.
        if (picture.needsIntraPass &&
            (macroblocks_.RunIntraPass(picture, inputs) < 0 || !macroblocks_.PutConstants(picture)))
            return false;
        return rate_.BrcUpdate(picture) >= 0;
    }

    CKernelStage stage_;
    CBlockSorter sorter_;
    CReducedPictures reduced_{stage_};
    CMotionStage motion_{stage_, sorter_, reduced_};
    CMacroblockStage macroblocks_{stage_, sorter_};
    CRateControl rate_{stage_};
    CCallerControlStage callerControl_{stage_, sorter_};
};

} // namespace

HRESULT CreateAvcKernelStage(
    CEncodeContext& context, const CKernelTable& kernels, std::unique_ptr<IAvcKernelStage>& stage) {
    std::unique_ptr<CAvcKernels> created(new CAvcKernels(context));
    const HRESULT result = created ? created->Initialize(kernels) : E_OUTOFMEMORY;
    if (result >= 0)
        stage = std::move(created);
    return result;
}

} // namespace Media
