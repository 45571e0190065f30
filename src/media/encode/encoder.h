// An open encoder, of either standard. It answers the application's questions and leads each
// request through its stages: the codec's checks and headers, the kernels on the render engine,
// packing on the video engine, and the tag that tells that the request is done.
//
// Whatever can be refused is refused before the first batch. A request that fails later leaves no
// status and changes no reference, so it can be repeated.
#pragma once

#include <memory>

#include "media/encode/caller_buffers.h"
#include "media/encode/packing/packer.h"
#include "media/os/decode_device.h"

namespace Media {

class CEncoder final : public IDecodeDevice {
public:
    CEncoder(CMediaDevice& device, const SEncoderSetup& setup)
        : context_(device, setup), buffers_(context_), packer_(context_) {}
    ~CEncoder() override;

    HRESULT Initialize();

    HRESULT SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET& arguments) override {
        return buffers_.SetCurrent(arguments.hRenderTarget, arguments.SubResourceIndex);
    }
    HRESULT BeginFrame(D3DDDIARG_DECODEBEGINFRAME& arguments) override {
        return buffers_.BindCurrent(arguments.pPVPSetKey);
    }
    HRESULT ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) override;

private:
    HRESULT SetControl(std::span<const uint8_t> input);
    HRESULT QueryStatus(std::span<uint8_t> output);

    bool CanDo(EEncodeFunction function) const;
    HRESULT Do(EEncodeFunction function, std::span<const uint8_t> input);
    HRESULT Encode(SEncodePicture& picture);
    // Lets each engine that reads the source wait for those who write it, and the kernels for all
    // that they search.
    bool WaitForSurfaces(const SEncodePicture& picture);
    // Whether the caller's surface must get a copy of the reconstructed picture: another surface
    // stands in for it, and a caller that searches by itself looks for the next pictures in its
    // own.
    bool OwesReconstructed(const SEncodePicture& picture) const;
    HRESULT Search(const SEncodePicture& picture);
    HRESULT Pack(const SEncodePicture& picture);
    HRESULT SubmitKernelTag(const SEncodePicture& picture);

    CEncodeContext context_;
    CCallerBuffers buffers_;
    CPacker packer_;
    std::unique_ptr<IEncodeCodec> codec_;
    bool hasReported_ = false;
    bool isCounted_ = false; // among the device's encoders
};

} // namespace Media
