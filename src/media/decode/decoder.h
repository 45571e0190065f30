// What every decoder of MPEG-2, VC-1 and AVC does alike between the runtime and its codec.
//
// It keeps the targets, walks and checks the buffers of each call, reports its mode and tells the
// kernel-mode driver that it runs. A subclass parses the parameters and decodes the picture, on the
// video engine (engine/engine_decoder.h), with kernels (kernel_path/kernel_decoder.h) or through
// the codec layer. decoder_creation.cpp chooses it.
#pragma once

#include <optional>

#include "media/decode/compressed_buffers.h"
#include "media/decode/decoder_setup.h"
#include "media/decode/picture.h"
#include "media/os/decode_device.h"
#include "media/os/media_settings.h"

namespace Media {

class CDecoder : public IDecodeDevice, private CResourceObserver {
public:
    ~CDecoder() override;

    // To be called once, after `new`. A decoder that fails is deleted without Close.
    HRESULT Open();

    HRESULT Close() final;
    HRESULT SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET& arguments) final;
    HRESULT BeginFrame(D3DDDIARG_DECODEBEGINFRAME&) final;
    HRESULT EndFrame(D3DDDIARG_DECODEENDFRAME&) final;
    HRESULT Execute(const D3DDDIARG_DECODEEXECUTE& arguments) final;
    HRESULT ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) final;

protected:
    static constexpr uint32_t kFrameCount = 3;

    explicit CDecoder(const SDecoderSetup& setup)
        : CResourceObserver(setup.device), setup_(setup) {}

    // ---- What a subclass does

    // Takes GPU contexts and memory. E_INVALIDARG where it can't decode or a buffer can't be made.
    virtual HRESULT Initialize() = 0;
    // Each of these is false to refuse the call. After refused parameters no data is accepted.
    virtual bool ParsePictureParameters(const CRecordBuffer& buffer) = 0;
    virtual bool ParseMatrices(const CRecordBuffer& buffer) = 0;
    // These two are for the driver's own kinds of buffer. A buffer of another codec is passed over.
    virtual bool ParseVc1Extension(const CRecordBuffer&) { return true; }
    virtual bool ParseAvcMultiview(const CRecordBuffer&) { return true; }
    // Called when a call has data and accepted parameters. E_INVALIDARG for what is refused before
    // a command is written, E_OUTOFMEMORY for all that fails later.
    virtual HRESULT DecodePicture(const SCompressedBuffers& buffers) = 0;
    // Called when the application has destroyed a resource; see ForgetIfSame.
    virtual void ForgetSurface(const D3d::D3DRESOURCE& resource) = 0;
    virtual void OnBeginFrame() {}
    virtual HRESULT OnEndFrame() { return S_OK; }
    // Fills entries of 12 bytes. Called only with status reports on.
    virtual void GetDecodeStatus(std::span<uint8_t>) {}

    // ---- What a subclass may use

    // Makes the GPU context, or answers E_OUTOFMEMORY. The context stays with the device: the
    // targets remember who has written them, and outlive the decoder.
    HRESULT UseGpuContext(uint32_t slot, uint32_t engine);
    // Creates one semaphore, or two with `hasSecond`; none where the adapter has no semaphores for
    // the media side.
    HRESULT CreateSemaphores(bool hasSecond);
    // What is given to `waitingSlot` from now on runs after all that `signallingSlot` has got.
    bool HandOver(uint32_t signallingSlot, uint32_t waitingSlot, uint32_t semaphore = 0);

    // Counts the picture, and lets Direct3D submit what it has written.
    void BeginWorkload(EPictureCoding coding);
    // To be called before further batches of a picture that was begun earlier. The kernel-mode
    // driver reads in a tag what a batch is for, and others may have set it to theirs meanwhile.
    void ResumeWorkload(EPictureCoding coding);
    // Tags a batch of the picture that decodes nothing.
    enum class EExtraWork : uint32_t { Deblocking = 5, SecondOutput, FieldCopy };
    void TagExtraWork(EExtraWork work);
    // To be called before the picture is submitted: lets the GPU wait for whoever still uses its
    // target. False when that fails.
    [[nodiscard]] bool AcquireTarget(const SPicture& picture, uint32_t slot) {
        isTargetWritten_ =
            setup_.device.WaitForResources(slot, picture.target, D3d::EGpuUse::Write);
        return isTargetWritten_;
    }

    // The target for a frame with so many rows of macroblocks. Interlaced video may have one more
    // row than the application's surface; then another surface stands in for that.
    const MediaOsSurface& GetTargetFor(uint32_t rowsOfMacroblocks);

    const SDecoderSetup setup_;
    // The surfaces that the frame is decoded into. The second is for VC-1, and holds until the
    // frame ends.
    MediaOsSurface renderTarget_;
    MediaOsSurface secondRenderTarget_;
    // Which of three sets of buffers this frame uses.
    uint32_t frameIndex_ = 0;

private:
    void ForgetResource(const D3d::D3DRESOURCE& resource) final;
    // To be called after a step of decoding, with its result. If the picture was decoded into a
    // surface that stands in for the application's target, copies it there.
    HRESULT ShowPicture(HRESULT result);
    HRESULT TakeBuffer(const DXVADDI_DECODEBUFFERDESC& description, uint32_t bufferCount);
    HRESULT TakeData(const DXVADDI_DECODEBUFFERDESC& description, uint32_t bufferCount);
    HRESULT NotifyDecodeState(bool isStarted);

    SCompressedBuffers buffers_;
    bool hasParameters_ = false;
    bool hasReportedMode_ = false;
    bool awaitsSecondTarget_ = false;
    bool isTargetWritten_ = false; // and not shown yet
    D3DKMT_HANDLE semaphores_[2] = {};
    std::optional<MediaSettingsWatch> settings_;
};

} // namespace Media
