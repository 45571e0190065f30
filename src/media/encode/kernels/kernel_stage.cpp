#include "media/encode/kernels/kernel_stage.h"

#include "services/adapter_flag.h"

namespace Media {

namespace {

// The entries of the kernel table, by product class.
constexpr uint32_t kAvcKernels[] = {6, 5, 4, 3, 2};
constexpr uint32_t kMpeg2Kernels[] = {29, 28, 27, 27, 26};

// The neighbours that a thread waits for: left, above, and two to the left.
constexpr uint32_t kMpeg2Neighbours = 0x000EF00F;

} // namespace

HRESULT CKernelStage::Initialize(const CKernelTable& table, uint32_t kernelCount) {
    const uint32_t entry =
        (GetSetup().IsAvc() ? kAvcKernels : kMpeg2Kernels)[uint32_t(GetSetup().productClass)];
    if (const HRESULT result =
            binary.Load(GetDevice(), table.GetKernel(entry), kernelCount, kernelCount);
        result < 0)
        return result;
    return heaps.Create(GetDevice()) ? S_OK : E_OUTOFMEMORY;
}

V6HDL::ConfigureMediaFrontEnd CKernelStage::MakeFrontEnd(const SUrbShares& urb) const {
    const SEncodeSettings& settings = GetSetup().settings;
    V6HDL::ConfigureMediaFrontEnd state;
    state.Set(state.kLastThread, GetCaps().maxThreadsMinusOne);
    state.Set(state.kUrbEntryCount, urb.entryCount);
    state.Set(state.kUrbEntrySize, urb.entrySize);
    state.Set(state.kConstantSpace, urb.constantSpace);
    state.Set(state.kScoreboard,
        settings.usesScoreboard || GetDevice().IsSet(EAdapterFlag::AlwaysUseScoreboard));
    if (GetSetup().IsAvc()) {
        state.Set(state.kScoreboardDoesNotStall, settings.usesNonStallingScoreboard);
    } else {
        state.Set(state.kFirstDeltas, kMpeg2Neighbours);
        state.Set(state.kLastDeltas, 0);
    }
    return state;
}

SGpuPlace CKernelStage::GetProgress() const {
    return {context_.status.GetBuffer(), context_.status.GetKernelProgressOffset()};
}

HRESULT CKernelStage::SubmitKernelBatch(
    EEncodeStage stage, EPictureType type, const SKernelLaunch& launch) {
    CCommandBuffer commands(GetDevice(), context_.GetKernelSlot());
    context_.BeginKernelBatch(commands, stage, type);
    WriteKernelBatch(commands, GetCaps(),
        launch.usesRateControlHeap ? heaps.GetRateControlCopy() : heaps.GetCurrent(),
        binary.GetResource(), launch);
    return commands.Submit() < 0 ? E_OUTOFMEMORY : S_OK;
}

HRESULT CKernelStage::WaitForPacking(const SEncodePicture& picture) {
    return picture.waitsForPacking ? context_.turns.WaitForPacked() : S_OK;
}

} // namespace Media
