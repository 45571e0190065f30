// HRESULTs as the runtime and the driver exchange them; negative is a failure.
#pragma once

#include "platform/types.h"

// Keeps the 32 bits and lets the top one become the sign, so codes from 0x80000000 up turn
// negative: 0x80004005 becomes -2147467259.
constexpr HRESULT HResult(DWORD code) {
    return static_cast<HRESULT>(code);
}

inline constexpr HRESULT S_OK = 0;
// Positive, so a test for negative values lets it pass as success; only a comparison with S_OK
// tells the two apart.
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_NOTIMPL = HResult(0x80004001);
inline constexpr HRESULT E_FAIL = HResult(0x80004005);
inline constexpr HRESULT E_OUTOFMEMORY = HResult(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = HResult(0x80070057);

// The top bit is clear here, unlike in the 0x8876 codes below, so both count as successes and must
// be compared by value.
inline constexpr HRESULT S_NOT_RESIDENT = HResult(0x08760875);
inline constexpr HRESULT S_RESIDENT_IN_SHARED_MEMORY = HResult(0x08760876);

inline constexpr HRESULT D3DERR_OUTOFVIDEOMEMORY = HResult(0x8876017C);
inline constexpr HRESULT D3DERR_WASSTILLDRAWING = HResult(0x8876021C);
inline constexpr HRESULT DDERR_UNSUPPORTEDMODE = HResult(0x8876024E);
inline constexpr HRESULT D3DERR_UNSUPPORTEDCOLORARG = HResult(0x8876081A);
inline constexpr HRESULT D3DERR_CONFLICTINGTEXTUREPALETTE = HResult(0x88760826);
inline constexpr HRESULT D3DERR_NOTAVAILABLE = HResult(0x8876086A);
inline constexpr HRESULT D3DERR_DEVICEREMOVED = HResult(0x88760870);
inline constexpr HRESULT D3DERR_UNSUPPORTEDOVERLAY = HResult(0x8876087B);
inline constexpr HRESULT D3DERR_UNSUPPORTEDOVERLAYFORMAT = HResult(0x8876087C);
