// The resources that stand in for another where that one cannot be used. Each is made when it is
// first needed and stays with its resource.
#pragma once

#include "platform/d3dddi_types.h"

namespace D3d {

class D3DRESOURCE;
class D3DSUBRESOURCE;

// Each answers the stand-in's subresource of the same index, with whatever it holds; null when the
// stand-in cannot be made.
D3DSUBRESOURCE* GetCompanionCopy(const D3DSUBRESOURCE& subresource);
D3DSUBRESOURCE* GetMultisampleShadow(const D3DSUBRESOURCE& subresource);
// As high as the macroblocks of a picture that fills it: the subresource itself, if it is.
D3DSUBRESOURCE* GetWholePicture(D3DSUBRESOURCE& subresource, bool isInterlaced = false);
// Before such a one is used: copies what others have written where it will be shown.
[[nodiscard]] HRESULT RefreshWholePicture(D3DSUBRESOURCE& whole);
// Once it was written. Both do nothing for any other surface.
[[nodiscard]] HRESULT ShowWholePicture(D3DSUBRESOURCE& whole);
// The first two, filled from the subresource; null too when that fails.
D3DSUBRESOURCE* RefreshCompanionCopy(D3DSUBRESOURCE& subresource);
D3DSUBRESOURCE* ResolveToShadow(D3DSUBRESOURCE& subresource);
// Unless it is locked.
void DestroyCompanionCopy(D3DRESOURCE& resource);

// What is scanned out for a subresource of a primary: itself or a stand-in's, or null.
D3DSUBRESOURCE* GetScannedOut(D3DSUBRESOURCE& subresource);
// Brings that up to date.
[[nodiscard]] HRESULT UpdateScannedOut(D3DSUBRESOURCE& subresource);

// A resource like the original with one sample, and with width and height exchanged if the rotation
// is a quarter turn.
[[nodiscard]] HRESULT CreateTurned(const D3DRESOURCE& original, D3DDDI_ROTATION rotation,
    HANDLE runtimeHandle, bool isScannedOut, D3DRESOURCE*& out);

} // namespace D3d
