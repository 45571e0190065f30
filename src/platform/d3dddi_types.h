// Display driver interface: the small types that all its structures are made of.
//
// The runtime fills these structures and reads them back, so their layout is that of 64-bit
// Windows 7; record_layout.cpp holds it for all headers. A flags word is a structure of one value,
// with the bits named in it: `flags.Value |= D3DDDI_RESOURCEFLAGS::Texture`.
#pragma once

#include "platform/types.h"

using D3DKMT_HANDLE = UINT; // Windows' own; handles of runtime and driver are addresses
using D3DDDI_VIDEO_PRESENT_SOURCE_ID = UINT;

// A function of the runtime or the driver. The handle of the adapter or the device is the one that
// the called side has given out.
template <class... Arguments>
using DdiFunction = HRESULT (*)(HANDLE handle, Arguments...);

struct POINT {
    LONG x;
    LONG y;
};

struct SIZE {
    LONG cx;
    LONG cy;
};

struct RECT {
    LONG left;
    LONG top;
    LONG right;
    LONG bottom;

    friend bool operator==(const RECT&, const RECT&) = default;
};

struct D3DDDIRANGE {
    UINT Offset;
    UINT Size;
};

struct D3DDDIBOX {
    UINT Left;
    UINT Top;
    UINT Right;
    UINT Bottom;
    UINT Front;
    UINT Back;
};

struct D3DDDI_RATIONAL {
    UINT Numerator;
    UINT Denominator;

    friend bool operator==(const D3DDDI_RATIONAL&, const D3DDDI_RATIONAL&) = default;
};

enum D3DDDI_POOL : UINT {
    D3DDDIPOOL_SYSTEMMEM = 1,
    D3DDDIPOOL_VIDEOMEMORY = 2,
    D3DDDIPOOL_LOCALVIDMEM = 3,
    D3DDDIPOOL_NONLOCALVIDMEM = 4,
};

enum D3DDDI_ROTATION : UINT {
    D3DDDI_ROTATION_IDENTITY = 1,
    D3DDDI_ROTATION_90 = 2,
    D3DDDI_ROTATION_180 = 3,
    D3DDDI_ROTATION_270 = 4,
};

enum D3DDDITEXTUREFILTERTYPE : UINT {
    D3DDDITEXF_NONE = 0,
    D3DDDITEXF_POINT = 1,
    D3DDDITEXF_LINEAR = 2,
    D3DDDITEXF_ANISOTROPIC = 3,
    D3DDDITEXF_PYRAMIDALQUAD = 6,
    D3DDDITEXF_GAUSSIANQUAD = 7,
};

struct D3DDDI_ESCAPEFLAGS {
    enum : UINT { HardwareAccess = 0x1 };
    UINT Value;
};

// Formats beside these are four characters, see FourCc.
enum D3DDDIFORMAT : UINT {
    D3DDDIFMT_UNKNOWN = 0,
    D3DDDIFMT_R8G8B8 = 20,
    D3DDDIFMT_A8R8G8B8 = 21,
    D3DDDIFMT_X8R8G8B8 = 22,
    D3DDDIFMT_R5G6B5 = 23,
    D3DDDIFMT_X1R5G5B5 = 24,
    D3DDDIFMT_A1R5G5B5 = 25,
    D3DDDIFMT_A4R4G4B4 = 26,
    D3DDDIFMT_R3G3B2 = 27,
    D3DDDIFMT_A8 = 28,
    D3DDDIFMT_A8R3G3B2 = 29,
    D3DDDIFMT_X4R4G4B4 = 30,
    D3DDDIFMT_A2B10G10R10 = 31,
    D3DDDIFMT_A8B8G8R8 = 32,
    D3DDDIFMT_X8B8G8R8 = 33,
    D3DDDIFMT_G16R16 = 34,
    D3DDDIFMT_A2R10G10B10 = 35,
    D3DDDIFMT_A16B16G16R16 = 36,
    D3DDDIFMT_A8P8 = 40,
    D3DDDIFMT_P8 = 41,
    D3DDDIFMT_L8 = 50,
    D3DDDIFMT_A8L8 = 51,
    D3DDDIFMT_A4L4 = 52,
    D3DDDIFMT_V8U8 = 60,
    D3DDDIFMT_L6V5U5 = 61,
    D3DDDIFMT_X8L8V8U8 = 62,
    D3DDDIFMT_Q8W8V8U8 = 63,
    D3DDDIFMT_V16U16 = 64,
    D3DDDIFMT_W11V11U10 = 65,
    D3DDDIFMT_A2W10V10U10 = 67,
    D3DDDIFMT_D16_LOCKABLE = 70,
    D3DDDIFMT_D32 = 71,
    D3DDDIFMT_S1D15 = 72,
    D3DDDIFMT_D15S1 = 73,
    D3DDDIFMT_S8D24 = 74,
    D3DDDIFMT_D24S8 = 75,
    D3DDDIFMT_X8D24 = 76,
    D3DDDIFMT_D24X8 = 77,
    D3DDDIFMT_X4S4D24 = 78,
    D3DDDIFMT_D24X4S4 = 79,
    D3DDDIFMT_D16 = 80,
    D3DDDIFMT_L16 = 81,
    D3DDDIFMT_D32F_LOCKABLE = 82,
    D3DDDIFMT_D24FS8 = 83,
    D3DDDIFMT_D32_LOCKABLE = 84,
    D3DDDIFMT_S8_LOCKABLE = 85,
    D3DDDIFMT_VERTEXDATA = 100,
    D3DDDIFMT_INDEX16 = 101,
    D3DDDIFMT_INDEX32 = 102,
    D3DDDIFMT_Q16W16V16U16 = 110,
    D3DDDIFMT_R16F = 111,
    D3DDDIFMT_G16R16F = 112,
    D3DDDIFMT_A16B16G16R16F = 113,
    D3DDDIFMT_R32F = 114,
    D3DDDIFMT_G32R32F = 115,
    D3DDDIFMT_A32B32G32R32F = 116,

    // What the compressed buffers of a video decoder hold.
    D3DDDIFMT_PICTUREPARAMSDATA = 150,
    D3DDDIFMT_MACROBLOCKDATA = 151,
    D3DDDIFMT_RESIDUALDIFFERENCEDATA = 152,
    D3DDDIFMT_DEBLOCKINGDATA = 153,
    D3DDDIFMT_INVERSEQUANTIZATIONDATA = 154,
    D3DDDIFMT_SLICECONTROLDATA = 155,
    D3DDDIFMT_BITSTREAMDATA = 156,
    D3DDDIFMT_MOTIONVECTORBUFFER = 157,
};

// The format, or the private query type, whose name is these four characters: FourCc("NV12").
constexpr D3DDDIFORMAT FourCc(const char (&name)[5]) {
    UINT code = 0;
    for (int i = 3; i >= 0; --i)
        code = code << 8 | static_cast<BYTE>(name[i]);
    return static_cast<D3DDDIFORMAT>(code);
}
