// Makes the decoder that a GUID names, for the adapter at hand.
#pragma once

#include <memory>

#include "media/os/decode_device.h"

namespace Media {

class CMediaDevice;

// DDERR_UNSUPPORTEDMODE for a GUID that names no decoder; E_INVALIDARG for a size, a configuration
// or an adapter that the decoder can't work with.
HRESULT CodecHal_CreateDecoder(CMediaDevice& device, const D3DDDIARG_CREATEDECODEDEVICE& arguments,
    std::unique_ptr<IDecodeDevice>& created);

} // namespace Media
