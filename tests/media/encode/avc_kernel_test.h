// The fixture of the tests of the AVC encoder's kernels.
#pragma once

#include "avc_pictures.h"
#include "media/encode/avc/kernels/kernel_plan.h"
#include "media/os/dxva_registry.h"

// The macroblock kernels of the normal search mode; AvcKernel has names for all others.
enum EMacroblockKernel : uint32_t {
    kIFrame,
    kPFrame,
    kBFrame,
    kTemporalBFrame,
    kIField,
    kPField,
    kBField,
};
// Where the same kernels of the other two modes begin.
inline constexpr uint32_t kFast = Media::AvcKernel::kOfEachMode;
inline constexpr uint32_t kThorough = 2 * Media::AvcKernel::kOfEachMode;

class AvcKernelTest : public AvcEncodeTest {
protected:
    bool IsVorn6() const { return GetParam() == sim::kGeneration6; }
    bool IsVorn7_5() const { return GetParam() == sim::kGeneration7_5; }
    static void SwitchOff(const char* setting) {
        sim::SetRegistryValue(HKEY_CURRENT_USER, Media::kUserKeyPath, setting, 0);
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
};
