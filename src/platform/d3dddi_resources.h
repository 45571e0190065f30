// Display driver interface: arguments of the device functions for resources, locks, blits, present
// and overlays.
#pragma once

#include "platform/d3dddi_types.h"

// --- Creating and opening

struct D3DDDI_RESOURCEFLAGS {
    // All 32 bits are taken, and the last does not fit a signed int, hence the explicit UINT. Bits
    // combine: a dynamic, write-only vertex buffer is 0x80000 | 0x4 | 0x40 = 0x80044.
    enum : UINT {
        RenderTarget = 0x1,
        ZBuffer = 0x2,
        Dynamic = 0x4,
        HintStatic = 0x8,
        AutogenMipmap = 0x10,
        DMap = 0x20,
        WriteOnly = 0x40,
        NotLockable = 0x80,
        Points = 0x100,
        RtPatches = 0x200,
        NPatches = 0x400,
        SharedResource = 0x800,
        DiscardRenderTarget = 0x1000,
        Video = 0x2000,
        CaptureBuffer = 0x4000,
        Primary = 0x8000,
        Texture = 0x10000,
        CubeMap = 0x20000,
        Volume = 0x40000,
        VertexBuffer = 0x80000,
        IndexBuffer = 0x100000,
        DecodeRenderTarget = 0x200000,
        DecodeCompressedBuffer = 0x400000,
        VideoProcessRenderTarget = 0x800000,
        CpuOptimized = 0x1000000,
        MightDrawFromLocked = 0x2000000,
        Overlay = 0x4000000,
        MatchGdiPrimary = 0x8000000,
        InterlacedRefresh = 0x10000000,
        TextApi = 0x20000000,
        RestrictedContent = 0x40000000,
        RestrictSharedAccess = 0x80000000,
    };
    UINT Value;
};

// Describes one surface, so a mipmapped texture needs an entry for each level: a full chain from
// 256x256 down to 1x1 has nine. Where pSysMem is given, the pitches tell how to step through it by
// row and by slice.
struct D3DDDI_SURFACEINFO {
    UINT Width;
    UINT Height;
    UINT Depth;
    const void* pSysMem;
    UINT SysMemPitch;
    UINT SysMemSlicePitch;
};

struct D3DDDIARG_CREATERESOURCE {
    D3DDDIFORMAT Format;
    D3DDDI_POOL Pool;
    UINT MultisampleType; // 0 none, 1 non-maskable, else the number of samples
    UINT MultisampleQuality;
    const D3DDDI_SURFACEINFO* pSurfList;
    UINT SurfCount;
    UINT MipLevels;
    UINT Fvf;
    D3DDDI_VIDEO_PRESENT_SOURCE_ID VidPnSourceId;
    D3DDDI_RATIONAL RefreshRate;
    // One field serves both directions, so the runtime's handle must be saved before the driver's
    // is written over it; callbacks to the runtime need the former.
    HANDLE hResource; // the runtime's handle; answered with the driver's
    D3DDDI_RESOURCEFLAGS Flags;
    D3DDDI_ROTATION Rotation;
};

struct D3DDDI_OPENALLOCATIONINFO {
    // A 32-bit handle of the kernel, not an address like the HANDLE fields; the two kinds must not
    // be mixed or cast into one another.
    D3DKMT_HANDLE hAllocation;
    const void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
};

struct D3DDDI_OPENRESOURCEFLAGS {
    enum : UINT { Fullscreen = 0x1, AlphaOverride = 0x2 };
    UINT Value;
};

// Private data comes at two levels, one block for the resource and one for each entry of
// pOpenAllocationInfo, which has NumAllocations entries.
struct D3DDDIARG_OPENRESOURCE {
    UINT NumAllocations;
    const D3DDDI_OPENALLOCATIONINFO* pOpenAllocationInfo;
    D3DKMT_HANDLE hKMResource;
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    HANDLE hResource; // the runtime's handle; answered with the driver's
    D3DDDI_ROTATION Rotation;
    D3DDDI_OPENRESOURCEFLAGS Flags;
};

struct D3DDDIARG_SETPRIORITY {
    HANDLE hResource;
    UINT Priority;
};

struct D3DDDIARG_QUERYRESOURCERESIDENCY {
    const HANDLE* pHandleList;
    UINT NumResources;
};

// --- Locking

struct D3DDDI_LOCKFLAGS {
    enum : UINT {
        ReadOnly = 0x1,
        WriteOnly = 0x2,
        NoOverwrite = 0x4,
        Discard = 0x8,
        // This bit and the next two choose the member of the union in D3DDDIARG_LOCK. With none of
        // them set, the lock covers the whole subresource and the union holds nothing to read.
        RangeValid = 0x10,
        AreaValid = 0x20,
        BoxValid = 0x40,
        NotifyOnly = 0x80,
        DoNotWait = 0x200,
    };
    UINT Value;
};

struct D3DDDIARG_LOCK {
    HANDLE hResource;
    UINT SubResourceIndex;
    // The members overlap, so reading the wrong one gives plausible but false numbers. The union
    // is as large as its largest member, the 24-byte box, whichever is used.
    union { // the flags tell which of them holds
        D3DDDIRANGE Range;
        RECT Area;
        D3DDDIBOX Box;
    };
    void* pSurfData; // the driver fills in the address and the pitches
    UINT Pitch;
    UINT SlicePitch;
    D3DDDI_LOCKFLAGS Flags;
};

struct D3DDDI_UNLOCKFLAGS {
    enum : UINT { NotifyOnly = 0x1 };
    UINT Value;
};

struct D3DDDIARG_UNLOCK {
    HANDLE hResource;
    UINT SubResourceIndex;
    D3DDDI_UNLOCKFLAGS Flags;
};

// Bits here differ from those of D3DDDI_LOCKFLAGS, so translate them by name and do not copy the
// word: Discard is 0x2 here but 0x8 there, where 0x2 means WriteOnly.
struct D3DDDI_LOCKASYNCFLAGS {
    enum : UINT {
        NoOverwrite = 0x1,
        Discard = 0x2,
        RangeValid = 0x4,
        AreaValid = 0x8,
        BoxValid = 0x10,
        NoExistingReferences = 0x20,
        NotifyOnly = 0x40,
    };
    UINT Value;
};

// As large as D3DDDIARG_LOCK, 64 bytes, yet Flags comes before the union here, so one cannot be
// cast to the other.
struct D3DDDIARG_LOCKASYNC {
    HANDLE hResource;
    UINT SubResourceIndex;
    D3DDDI_LOCKASYNCFLAGS Flags;
    union { // the flags tell which of them holds
        D3DDDIRANGE Range;
        RECT Area;
        D3DDDIBOX Box;
    };
    HANDLE hCookie; // the driver fills in this field and those below
    void* pSurfData;
    UINT Pitch;
    UINT SlicePitch;
};

struct D3DDDI_UNLOCKASYNCFLAGS {
    enum : UINT { NotifyOnly = 0x1 };
    UINT Value;
};

struct D3DDDIARG_UNLOCKASYNC {
    HANDLE hResource;
    UINT SubResourceIndex;
    D3DDDI_UNLOCKASYNCFLAGS Flags;
};

// Comes after a LockAsync on the same subresource, because the cookie names the memory which that
// call handed out and which the resource now takes on.
struct D3DDDIARG_RENAME {
    HANDLE hResource;
    UINT SubResourceIndex;
    HANDLE hCookie; // as LockAsync has answered it
};

// --- Blits and fills

struct D3DDDI_BLTFLAGS {
    enum : UINT {
        Point = 0x1,
        Linear = 0x2,
        SrcColorKey = 0x4,
        DstColorKey = 0x8,
        MirrorLeftRight = 0x10,
        MirrorUpDown = 0x20,
        Rotate = 0x80,
        BeginPresentToDwm = 0x100,
        EndPresentToDwm = 0x400,
    };
    UINT Value;
};

// Source comes first here and in D3DDDIARG_PRESENT, but the three copies below put the destination
// first. All handles have the same type, so swapping them in an initialiser still compiles.
struct D3DDDIARG_BLT {
    HANDLE hSrcResource;
    UINT SrcSubResourceIndex;
    RECT SrcRect;
    HANDLE hDstResource;
    UINT DstSubResourceIndex;
    RECT DstRect;
    UINT ColorKey;
    D3DDDI_BLTFLAGS Flags;
};

// SrcRange.Size also sets the length written: offset 256 and size 64 copied to DstOffset 1024 fill
// bytes 1024 to 1087.
struct D3DDDIARG_BUFFERBLT {
    HANDLE hDstResource;
    HANDLE hSrcResource;
    UINT DstOffset;
    D3DDDIRANGE SrcRange;
};

// No second rectangle, so no scaling: a source from 16 to 48 placed at x 100 ends at 132.
struct D3DDDIARG_TEXBLT {
    HANDLE hDstResource;
    HANDLE hSrcResource;
    UINT CubeMapFace;
    POINT DstPoint;
    RECT SrcRect;
};

struct D3DDDIARG_VOLUMEBLT {
    HANDLE hDstResource;
    HANDLE hSrcResource;
    UINT DstX;
    UINT DstY;
    UINT DstZ;
    D3DDDIBOX SrcBox;
};

struct D3DDDIARG_GENERATEMIPSUBLEVELS {
    HANDLE hResource;
    D3DDDITEXTUREFILTERTYPE Filter;
};

struct D3DDDIARG_COLORFILL {
    HANDLE hResource;
    UINT SubResourceIndex;
    RECT DstRect;
    UINT Color;
    UINT Flags;
};

// Depth is an integer here, unlike the float FillDepth of D3DDDIARG_CLEAR, so the two values
// cannot be exchanged without conversion.
struct D3DDDIARG_DEPTHFILL {
    HANDLE hResource;
    UINT SubResourceIndex;
    RECT DstRect;
    UINT Depth;
};

// --- Showing

struct D3DDDIARG_SETDISPLAYMODE {
    HANDLE hResource;
    UINT SubResourceIndex;
};

struct D3DDDIARG_PRESENT {
    HANDLE hSrcResource;
    UINT SrcSubResourceIndex;
    HANDLE hDstResource;
    UINT DstSubResourceIndex;
    UINT Flags;
    UINT FlipInterval;
};

// --- Overlays

struct D3DDDI_OVERLAYINFO {
    HANDLE hResource;
    UINT SubResourceIndex;
    RECT DstRect;
    RECT SrcRect;
    // Each colour key is a range from low to high; equal ends select a single colour.
    UINT DstColorKeyLow;
    UINT DstColorKeyHigh;
    UINT SrcColorKeyLow;
    UINT SrcColorKeyHigh;
    UINT Flags;
};

// hOverlay starts the overlay's life: the update, flip and colour control calls below pass it back
// until D3DDDIARG_DESTROYOVERLAY ends it.
struct D3DDDIARG_CREATEOVERLAY {
    D3DDDI_VIDEO_PRESENT_SOURCE_ID VidPnSourceId;
    D3DDDI_OVERLAYINFO OverlayInfo;
    HANDLE hOverlay; // answered
};

struct D3DDDIARG_UPDATEOVERLAY {
    HANDLE hOverlay;
    D3DDDI_OVERLAYINFO OverlayInfo;
};

// Names no bits, but still takes up its four bytes in D3DDDIARG_FLIPOVERLAY.
struct D3DDDI_FLIPOVERLAYFLAGS {
    UINT Value;
};

struct D3DDDIARG_FLIPOVERLAY {
    HANDLE hOverlay;
    HANDLE hSource;
    UINT SourceIndex;
    D3DDDI_FLIPOVERLAYFLAGS Flags;
};

struct D3DDDIARG_DESTROYOVERLAY {
    HANDLE hOverlay;
};

// The flags tell which of the values are given.
struct D3DDDI_OVERLAYCOLORCONTROLSFLAGS {
    enum : UINT {
        Brightness = 0x1,
        Contrast = 0x2,
        Hue = 0x4,
        Saturation = 0x8,
        Sharpness = 0x10,
        Gamma = 0x20,
        ColorEnable = 0x40,
    };
    UINT Value;
};

// With Flags at 0x5, Brightness and Hue hold values and the other five are to be ignored. The bits
// need a structure of their own, since they bear the same names as these fields.
struct D3DDDI_OVERLAYCOLORCONTROLS {
    INT Brightness;
    INT Contrast;
    INT Hue;
    INT Saturation;
    INT Sharpness;
    INT Gamma;
    INT ColorEnable;
    D3DDDI_OVERLAYCOLORCONTROLSFLAGS Flags;
};

struct D3DDDIARG_GETOVERLAYCOLORCONTROLS {
    HANDLE hOverlay;
    HANDLE hResource;
    D3DDDI_OVERLAYCOLORCONTROLS ColorControls; // answered
};

struct D3DDDIARG_SETOVERLAYCOLORCONTROLS {
    HANDLE hOverlay;
    HANDLE hResource;
    D3DDDI_OVERLAYCOLORCONTROLS ColorControls;
};
