// The AVC encoder's work on the render engine, as its codec sees it: scaling, search, rate control
// and the macroblocks' decisions.
#pragma once

#include <memory>

#include "media/encode/avc/encoded_picture.h"
#include "media/os/media_heap.h"

namespace Media {

class CEncodeContext;
class CKernelTable;

// What packing shares with rate control.
struct SRateControlBuffers {
    static constexpr uint32_t kPassCount = 4;
    static constexpr uint32_t kImageStateStride = 128;

    // The rate kernel leaves a batch for each pass in this buffer.
    MediaOsResource imageStates;
    MediaOsResource statistics;
    uint32_t passCountOffset = 0; // in the statistics
};

class IAvcKernelStage : public CMediaObject {
public:
    virtual ~IAvcKernelStage() = default;

    virtual HRESULT SwitchToCallerControl() = 0;
    // Checks what the kernels can refuse before anything is submitted, such as the caller's control
    // buffers.
    virtual HRESULT Check(const SAvcEncodedPicture& picture) = 0;
    // Works as IEncodeCodec::RunKernels does.
    virtual HRESULT Run(const SAvcEncodedPicture& picture) = 0;
    // The buffers are live in the full mode.
    virtual SRateControlBuffers GetRateControlBuffers() const = 0;
};

// To be called for an encoder that searches.
HRESULT CreateAvcKernelStage(
    CEncodeContext& context, const CKernelTable& kernels, std::unique_ptr<IAvcKernelStage>& stage);

} // namespace Media
