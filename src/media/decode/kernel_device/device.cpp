/*
 * Brings a kernel device up and tells a client its limits. Create refuses too much scratch memory
 * and hands the device over once Initialize has succeeded. Initialize sizes the heaps from the
 * fixed limits, then starts the parts in the order in which they build on each other.
 */
#include "media/decode/kernel_device/device.h"

#include "media/decode/kernel_device/argument_binder.h"

namespace Media {

HRESULT MediaKernelDevice::Create(CMediaDevice& device, const SKernelDeviceParams& params,
    std::unique_ptr<MediaKernelDevice>& created) {
    if (params.scratchBytes > kKernelLimits.scratchBytes)
        return E_FAIL;
    std::unique_ptr<MediaKernelDevice> made(new MediaKernelDevice(device));
    const HRESULT result = made ? made->Initialize(params.scratchBytes) : E_FAIL;
    // On failure `created` stays as it was, and the device goes with `made`.
    if (result >= 0)
        created = std::move(made);
    return result;
}

HRESULT MediaKernelDevice::Initialize(uint32_t scratchBytes) {
    constexpr uint32_t kScratchUnit = 1024;
    // A task that is done keeps its state and its kernels until the next has begun.
    constexpr uint32_t kStates = kKernelLimits.tasks + 1;
    // With 4 tasks of 4 kernels this is 5 * 4 = 20 blocks of code.
    constexpr uint32_t kKernels = kStates * kKernelLimits.kernelsPerTask;
    // Scratch memory is rounded up to whole units: 1500 bytes become 2048, and 0 stays 0.
    const SMediaHwSettings settings = {
        .heap = {.mediaStateCount = kStates,
            .descriptorCount = kKernelLimits.kernelsPerTask,
            .constantBytes = kKernelConstantBytes,
            .kernelCount = kKernels,
            .kernelBytes = kKernels * kKernelLimits.codeBytes,
            .kernelBlockBytes = kKernelLimits.codeBytes,
            .scratchBytesPerThread =
                (scratchBytes + kScratchUnit - 1) / kScratchUnit * kScratchUnit},
        .surfaces = {kKernelLimits.kernelsPerTask, CArgumentBinder::kEntryCount,
            CArgumentBinder::kEntryCount}};
    HRESULT result = os_.Initialize();
    if (result >= 0)
        result = hw_.Initialize(settings);
    return result >= 0 ? tasks_.Initialize() : result;
}

SKernelDeviceCaps MediaKernelDevice::GetCaps() const {
    const SMediaLimits& limits = hw_.GetLimits();
    // Members that aren't named here keep the defaults that kKernelLimits has too.
    return {.threadBytes = limits.payloadBytes,
        .bindingTableEntries = limits.bindingTableEntries,
        .samplersPerKernel = limits.samplers,
        .hardwareThreads = limits.threads};
}

} // namespace Media
