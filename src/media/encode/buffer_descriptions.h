// Tells an application which buffers to make for an encoder.
#pragma once

#include <span>

#include "media/encode/encoder_setup.h"

namespace Media {

// Both functions write their answer into the application's output block.
HRESULT GetEncodeBufferCount(const SEncoderSetup& setup, std::span<uint8_t> output);
HRESULT GetEncodeBufferDescriptions(const SEncoderSetup& setup, std::span<uint8_t> output);

} // namespace Media
