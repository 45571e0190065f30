// What the driver's tables get from the media side.
#pragma once

#include <optional>

#include "platform/d3dddi.h"
#include "platform/d3dddi_caps.h"

struct SAdapterInfo;

namespace Media {

void InstallDecodeEntries(D3DDDI_DEVICEFUNCS& functions);
// Answers nothing for a request that is not about decoding.
std::optional<HRESULT> GetDecodeCaps(const SAdapterInfo& adapter, const D3DDDIARG_GETCAPS& request);

// Also installs the entries of the extension devices, of which there are none.
void InstallVideoProcessEntries(D3DDDI_DEVICEFUNCS& functions);
void InstallHighDefinitionEntries(D3DDDI_DEVICEFUNCS& functions);
// Both answer nothing for requests that are not theirs: the first is about video processors, the
// second about those of DXVA-HD.
std::optional<HRESULT> GetVideoProcessCaps(
    const SAdapterInfo& adapter, const D3DDDIARG_GETCAPS& request);
std::optional<HRESULT> GetHighDefinitionCaps(
    const SAdapterInfo& adapter, const D3DDDIARG_GETCAPS& request);

} // namespace Media
