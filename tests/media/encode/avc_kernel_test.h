// The fixture of the tests of the AVC encoder's kernels.
#pragma once

#include "avc_pictures.h"
#include "kernel_runs.h"
#include "media/os/dxva_registry.h"

class AvcKernelTest : public AvcEncodeTest {
protected:
    AvcKernelTest() {
        kernel.onMediaBatch = [before = kernel.onMediaBatch](const sim::SMediaBatch& batch) {
            before(batch);
            CopyHeapAsRateControlWould(batch);
        };
    }

    bool IsVorn6() const { return GetParam() == sim::kGeneration6; }
    bool IsVorn7_5() const { return GetParam() == sim::kGeneration7_5; }
    static void SwitchOff(const char* setting) {
        platform::SetRegistryValue(HKEY_CURRENT_USER, Media::kUserKeyPath, setting, 0);
    }

    static SAvcRequest Field(SAvcRequest request, bool isBottom) {
        request.picture.coding = 1;
        request.picture.source.flag = request.picture.reconstructed.flag = isBottom;
        request.picture.isIdr &= !isBottom;
        return request;
    }

    // The numbers of the kernels that search it, by the first of its requests.
    SWords Search(const SAvcRequest& request, uint16_t functions = kSearchOnly) {
        EXPECT_EQ(
            Encode(functions == kFull ? EEncodeFunction::SearchAndPack : EEncodeFunction::Search,
                request.picture.source.index, GetBuffers(request)),
            S_OK);
        return GetKernelNumbers(kernel.mediaBatches);
    }
    SKernelRun Run(uint32_t number, size_t skipped = 0) const {
        for (const SKernelRun& run : GetKernelRuns(kernel.mediaBatches)) {
            if (run.Number() == number && skipped-- == 0)
                return run;
        }
        throw std::out_of_range("kernel " + std::to_string(number) + " has not run");
    }

private:
    // The macroblock kernel runs with the copy, so without this it would be no kernel at all.
    static void CopyHeapAsRateControlWould(const sim::SMediaBatch& batch) {
        constexpr uint32_t kCopyKernel = 33;
        for (const sim::SMediaDispatch& dispatch : batch.dispatches) {
            if (WordsOf(dispatch.kernel)[1] == kCopyKernel) {
                std::ranges::copy(dispatch.surfaces.at(0).memory.first(11712),
                    dispatch.surfaces.at(1).memory.begin());
            }
        }
    }
};
