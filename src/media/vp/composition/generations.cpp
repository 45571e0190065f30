#include "media/vp/composition/generations.h"

#include "media/hw/common/compositing_kernel.h"
#include "media/os/media_device.h"

namespace Media {

namespace {

using namespace Dovr3D;
using enum EKernelLibraryMode;

constexpr VpRenderTable kVorn5 = {kGeneration5, "fenra500m.bin", SeveralProcAmps, 4, 8, 50};
constexpr VpRenderTable kVorn5_75Older = {
    kGeneration5_75, "fenra575m.bin", SeveralProcAmps, 1, 3, 72};
constexpr VpRenderTable kVorn5_75 = {kGeneration5_75, "fenra575m.bin", OneProcAmp, 1, 3, 48};
constexpr VpRenderTable kVorn6 = {kGeneration6, "fenra600m.bin", OneProcAmp, 512, 2, 60};
constexpr VpRenderTable kVorn7 = {kGeneration7, "fenra700m.bin", OneProcAmp, 512, 2, 128};

} // namespace

const VpRenderTable* VpFindRenderTable(const CMediaDevice& device) {
    switch (device.GetGeneration()) {
    case kGeneration5:
        return &kVorn5;
    case kGeneration5_75:
        return device.rendererKernelMode == 1 ? &kVorn5_75Older : &kVorn5_75;
    case kGeneration6:
        return &kVorn6;
    case kGeneration7:
    case kGeneration7_5:
        return &kVorn7;
    default:
        return nullptr;
    }
}

SKernelParameters GetKernelParameters(const VpRenderTable& table) {
    SKernelParameters parameters =
        GetCompositingParameters(table.generation, table.HasOlderKernels());
    parameters.threadLimit = table.threadCount;
    return parameters;
}

} // namespace Media
