// What both encoders need to run kernels on the render engine: the binary, the state heaps, and the
// submission of one kernel. Which kernels run, and with what, is the codec's business.
#pragma once

#include "media/encode/encode_context.h"
#include "media/encode/kernels/kernel_batch.h"
#include "media/encode/kernels/kernel_binary.h"
#include "media/encode/kernels/state_heaps.h"

namespace Media {

class CKernelTable;

// How the URB is shared out; the sizes are in registers.
struct SUrbShares {
    uint32_t entryCount;
    uint32_t entrySize;
    uint32_t constantSpace;
};

class CKernelStage {
public:
    explicit CKernelStage(CEncodeContext& context) : context_(context) {}

    // Loads the codec's `kernelCount` kernels, and leaves the heaps empty.
    HRESULT Initialize(const CKernelTable& table, uint32_t kernelCount);

    CEncodeContext& GetContext() const { return context_; }
    CMediaDevice& GetDevice() const { return context_.device; }
    const SEncoderSetup& GetSetup() const { return context_.setup; }
    const MediaHwCaps& GetCaps() const { return context_.setup.caps; }
    // The largest frame: no picture has more macroblocks across or down.
    SBlockGrid GetLargestFrame() const { return {GetSetup().widthInMbs, GetSetup().GetEvenRows()}; }

    CSurfaceRecords NewSurfaces(const SBindingTablePlace& place) const {
        return {GetCaps().generation, place};
    }
    // The scoreboard is on where the adapter or the settings want it.
    V6HDL::ConfigureMediaFrontEnd MakeFrontEnd(const SUrbShares& urb) const;
    // The kernels' progress word in the status record of the request.
    SGpuPlace GetProgress() const;

    // Runs one kernel in a batch of its own, with the current heap. E_OUTOFMEMORY when that can't
    // be submitted.
    HRESULT SubmitKernelBatch(EEncodeStage stage, EPictureType type, const SKernelLaunch& launch);
    // To be called before the first kernel that reads what packing has made.
    HRESULT WaitForPacking(const SEncodePicture& picture);

    CKernelBinary binary;
    CEncodeHeaps heaps;

private:
    CEncodeContext& context_;
};

inline SBlockGrid GetFrameGrid(const SEncodePicture& picture) {
    return {picture.size.widthInMbs, picture.size.heightInMbs};
}
// The grid of the field, where the picture is one.
inline SBlockGrid GetPictureGrid(const SEncodePicture& picture) {
    return {picture.size.widthInMbs, picture.GetRows()};
}
constexpr EChromaSiting GetFieldStructure(bool isBottom) {
    return isBottom ? EChromaSiting::BottomField : EChromaSiting::TopField;
}
inline SPictureView GetPictureView(const SEncodePicture& picture, bool isCached = false) {
    return {picture.size.GetWidth(), picture.size.GetHeight(),
        picture.IsField() ? GetFieldStructure(picture.IsBottomField()) : EChromaSiting::Frame,
        isCached};
}

} // namespace Media
