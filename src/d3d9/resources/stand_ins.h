// The resources that stand in for another where that one cannot be used. Each is made when it is
// first needed and stays with its resource.
#pragma once

#include "platform/d3dddi_types.h"

namespace D3d {

class D3DRESOURCE;
class D3DSUBRESOURCE;

// GetCompanionCopy, GetMultisampleShadow and GetWholePicture answer the stand-in's subresource of
// the same index, with whatever it holds; null when the stand-in cannot be made.
D3DSUBRESOURCE* GetCompanionCopy(const D3DSUBRESOURCE& subresource);
D3DSUBRESOURCE* GetMultisampleShadow(const D3DSUBRESOURCE& subresource);
// The stand-in is as high as whole macroblocks. A subresource that already is so is answered
// itself.
D3DSUBRESOURCE* GetWholePicture(D3DSUBRESOURCE& subresource, bool isInterlaced = false);
// Called before a whole picture is used: copies into it what others have written into the surface
// that it stands in for. Does nothing for any other surface.
[[nodiscard]] HRESULT RefreshWholePicture(D3DSUBRESOURCE& whole);
// Called once a whole picture was written: copies it into the surface that it stands in for. Does
// nothing for any other surface.
[[nodiscard]] HRESULT ShowWholePicture(D3DSUBRESOURCE& whole);
// Answer the companion copy and the multisample shadow, filled from the subresource; null also when
// that fails.
D3DSUBRESOURCE* RefreshCompanionCopy(D3DSUBRESOURCE& subresource);
D3DSUBRESOURCE* ResolveToShadow(D3DSUBRESOURCE& subresource);
// Does nothing while the copy is locked.
void DestroyCompanionCopy(D3DRESOURCE& resource);

// The subresource that is scanned out for a subresource of a primary: itself or a stand-in's, or
// null.
D3DSUBRESOURCE* GetScannedOut(D3DSUBRESOURCE& subresource);
// Brings the scanned-out subresource up to date.
[[nodiscard]] HRESULT UpdateScannedOut(D3DSUBRESOURCE& subresource);

// Makes a resource like the original but with one sample, and with width and height exchanged if
// the rotation is a quarter turn.
[[nodiscard]] HRESULT CreateTurned(const D3DRESOURCE& original, D3DDDI_ROTATION rotation,
    HANDLE runtimeHandle, bool isScannedOut, D3DRESOURCE*& out);

} // namespace D3d
