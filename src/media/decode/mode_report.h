// Tells the report key which way of decoding an application has chosen.
#pragma once

namespace Media {

struct SDecoderSetup;

void ReportDecodeMode(const SDecoderSetup& setup);

} // namespace Media
