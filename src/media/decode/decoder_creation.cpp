#include "media/decode/decoder_creation.h"

#include "media/decode/avc/avc_engine_decoder.h"
#include "media/decode/caps/decode_modes.h"
#include "media/decode/codec_layer/avc_decoder.h"
#include "media/decode/kernel_path/avc_kernel_decoder.h"
#include "media/decode/kernel_path/mpeg2_kernel_decoder.h"
#include "media/decode/kernel_path/vc1_kernel_decoder.h"
#include "media/decode/mpeg2/mpeg2_engine_decoder.h"
#include "media/decode/vc1/vc1_engine_decoder.h"

namespace Media {

namespace {

// These functions answer null when memory ran out.
CDecoder* NewAvcDecoder(SDecoderSetup setup) {
    if (setup.usesCodecLayer) {
        CDecoder* decoder = new CodecAvcDecoder(setup);
        // For several views there is no other decoder: the engine decoder would take them and
        // decode nothing.
        if (decoder || setup.HasSeveralViews())
            return decoder;
        setup.usesCodecLayer = false;
    }
    return new CAvcEngineDecoder(setup);
}

CDecoder* NewEngineDecoder(const SDecoderSetup& setup) {
    switch (setup.standard) {
    case ECodecStandard::Mpeg2:
        return new CMpeg2EngineDecoder(setup);
    case ECodecStandard::Avc:
        return NewAvcDecoder(setup);
    default:
        return new CVc1EngineDecoder(setup);
    }
}

CDecoder* NewKernelDecoder(const SDecoderSetup& setup) {
    if (setup.standard == ECodecStandard::Mpeg2)
        return new CMpeg2KernelDecoder(setup);
    if (setup.standard == ECodecStandard::Vc1)
        return new CVc1KernelDecoder(setup);
    return new CAvcKernelDecoder(setup);
}

} // namespace

HRESULT CodecHal_CreateDecoder(CMediaDevice& device, const D3DDDIARG_CREATEDECODEDEVICE& arguments,
    std::unique_ptr<IDecodeDevice>& created) {
    const SDecodeMode* mode = FindDecodeMode(*arguments.pGuid);
    if (!mode)
        return DDERR_UNSUPPORTEDMODE;
    const DXVADDI_VIDEODESC& video = arguments.VideoDesc;
    const SPictureSize largest = GetLargestPicture(device.GetGeneration(), mode->standard);
    if (!video.SampleWidth || video.SampleWidth > largest.width || !video.SampleHeight ||
        video.SampleHeight > largest.height)
        return E_INVALIDARG;

    const SDecoderSetup setup(device, arguments, *mode);
    // Only generation 7 and later parse headers by themselves.
    const bool parsesHeaders = setup.caps.IsVorn7() || setup.caps.IsVorn7_5();
    if (setup.usesMfx != setup.caps.IsAtLeastVorn6() || (setup.usesShortSlices && !parsesHeaders))
        return E_INVALIDARG;

    std::unique_ptr<CDecoder> decoder(
        setup.usesMfx ? NewEngineDecoder(setup) : NewKernelDecoder(setup));
    const HRESULT result = decoder ? decoder->Open() : E_OUTOFMEMORY;
    if (result >= 0)
        created = std::move(decoder);
    return result;
}

} // namespace Media
