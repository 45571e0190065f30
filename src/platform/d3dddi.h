// Display driver interface: the tables through which the runtime and the driver call each other.
// The arguments have headers of their own:
//
//   d3dddi_types.h      formats, rectangles and the like
//   d3dddi_callbacks.h  what the driver calls in the runtime
//   d3dddi_caps.h       what an adapter tells about itself
//   d3dddi_resources.h  resources, locks, blits, present, overlays
//   d3dddi_state.h      state, shaders, streams, draws, queries
//   d3dddi_video.h      video decoding and processing; d3dddi_video_hd.h DXVA-HD
#pragma once

#include "platform/d3dddi_types.h"

// --- Adapter

struct D3DDDI_ADAPTERCALLBACKS;
// Pointers to these records are all that this header needs, so code that fills or reads one must
// include the header that defines it.
struct D3DDDI_DEVICECALLBACKS;
// Declared ahead of its definition below, because D3DDDIARG_CREATEDEVICE points to it.
struct D3DDDI_DEVICEFUNCS;
struct D3DDDI_ALLOCATIONLIST;
struct D3DDDI_PATCHLOCATIONLIST;

// One word without named bits; a flag is tested by a mask on Value.
struct D3DDDI_CREATEDEVICEFLAGS {
    UINT Value;
};

// The runtime lays this record out, so the order and widths of the fields are fixed. In a 64-bit
// build pCallbacks is at offset 16, pDeviceFuncs at 72 and Flags at 80; a field put in between
// would move those behind it.
struct D3DDDIARG_CREATEDEVICE {
    HANDLE hDevice; // the runtime's handle; answered with the driver's
    UINT Interface;
    UINT Version;
    // Const, because the table is the runtime's: the driver calls through it and writes nothing
    // there.
    const D3DDDI_DEVICECALLBACKS* pCallbacks;
    // The first command buffer and its two lists. Later ones come back in D3DDDICB_RENDER. This
    // size is in bytes, while those of the lists count elements.
    void* pCommandBuffer;
    UINT CommandBufferSize;
    D3DDDI_ALLOCATIONLIST* pAllocationList;
    UINT AllocationListSize;
    D3DDDI_PATCHLOCATIONLIST* pPatchLocationList;
    UINT PatchLocationListSize;
    D3DDDI_DEVICEFUNCS* pDeviceFuncs; // the driver fills the table behind it
    D3DDDI_CREATEDEVICEFLAGS Flags;
};

// The runtime finds a function by its place in the table, not by its name, so entries must keep
// their order.
struct D3DDDI_ADAPTERFUNCS {
    // The record is const, but the buffer to which it points is not: the answer goes there.
    DdiFunction<const struct D3DDDIARG_GETCAPS*> pfnGetCaps;
    // Not const, since the driver puts its own handle over the runtime's in hDevice. Later calls
    // for the device bring that handle back.
    DdiFunction<struct D3DDDIARG_CREATEDEVICE*> pfnCreateDevice;
    // The empty list means that nothing follows the handle with which each entry is called.
    DdiFunction<> pfnCloseAdapter;
};

// The first exchange between the two sides. Each gives the other a handle and a table, so both
// must be kept for the calls that follow.
struct D3DDDIARG_OPENADAPTER {
    HANDLE hAdapter; // the runtime's handle; answered with the driver's
    UINT Interface;
    UINT Version;
    const D3DDDI_ADAPTERCALLBACKS* pAdapterCallbacks;
    D3DDDI_ADAPTERFUNCS* pAdapterFuncs; // the driver fills the table behind it
    UINT DriverVersion;                 // answered
};

// --- Device. The driver leaves an entry that it doesn't offer as the runtime gave it: null. What
// an argument record can't hold is passed in arguments behind it: shader code and registers,
// vertices, edge flags, the number of rectangles and the rectangles, the size of an index and the
// indices.

struct D3DDDI_DEVICEFUNCS {
    // The place of each entry is part of the interface. One inserted or removed here would make
    // the runtime call the wrong function for all that follow. A record without const is one that
    // the driver may write its answer into.
    DdiFunction<const struct D3DDDIARG_RENDERSTATE*> pfnSetRenderState;
    DdiFunction<const struct D3DDDIARG_WINFO*> pfnUpdateWInfo;
    DdiFunction<struct D3DDDIARG_VALIDATETEXTURESTAGESTATE*> pfnValidateDevice;
    DdiFunction<const struct D3DDDIARG_TEXTURESTAGESTATE*> pfnSetTextureStageState;
    DdiFunction<UINT, HANDLE> pfnSetTexture; // stage, texture
    DdiFunction<HANDLE> pfnSetPixelShader;
    // The range counts registers, not floats. A register has four, so a range of 3 reads 12
    // floats.
    DdiFunction<const struct D3DDDI_SHADERCONSTRANGE*, const float*> pfnSetPixelShaderConst;
    // The vertices come as an address and not as a resource; pfnSetStreamSource is the entry for
    // those in a resource.
    DdiFunction<const struct D3DDDIARG_SETSTREAMSOURCEUM*, const void*> pfnSetStreamSourceUm;
    DdiFunction<const struct D3DDDIARG_SETINDICES*> pfnSetIndices;
    DdiFunction<UINT, const void*> pfnSetIndicesUm; // size of an index, indices
    DdiFunction<const struct D3DDDIARG_DRAWPRIMITIVE*, const UINT*> pfnDrawPrimitive;
    DdiFunction<const struct D3DDDIARG_DRAWINDEXEDPRIMITIVE*> pfnDrawIndexedPrimitive;
    // The floats are the numbers of segments, one for each edge: four for a rectangular patch,
    // three for the triangular one below.
    DdiFunction<const struct D3DDDIARG_DRAWRECTPATCH*, const struct D3DDDIRECTPATCH_INFO*,
        const float*>
        pfnDrawRectPatch;
    DdiFunction<const struct D3DDDIARG_DRAWTRIPATCH*, const struct D3DDDITRIPATCH_INFO*,
        const float*>
        pfnDrawTriPatch;
    DdiFunction<const struct D3DDDIARG_DRAWPRIMITIVE2*> pfnDrawPrimitive2;
    // The indices have no type of their own, so the size before them, 2 or 4 bytes, is needed to
    // step through them. The last array is the edge flags.
    DdiFunction<const struct D3DDDIARG_DRAWINDEXEDPRIMITIVE2*, UINT, const void*, const UINT*>
        pfnDrawIndexedPrimitive2;
    DdiFunction<const struct D3DDDIARG_VOLUMEBLT*> pfnVolBlt;
    DdiFunction<const struct D3DDDIARG_BUFFERBLT*> pfnBufBlt;
    DdiFunction<const struct D3DDDIARG_TEXBLT*> pfnTexBlt;
    // Not const, as creating a state block answers its handle in the record.
    DdiFunction<struct D3DDDIARG_STATESET*> pfnStateSet;
    DdiFunction<const struct D3DDDIARG_SETPRIORITY*> pfnSetPriority;
    // The UINT is the number of rectangles in the array behind it.
    DdiFunction<const struct D3DDDIARG_CLEAR*, UINT, const RECT*> pfnClear;
    DdiFunction<const struct D3DDDIARG_UPDATEPALETTE*, const struct PALETTEENTRY*> pfnUpdatePalette;
    DdiFunction<const struct D3DDDIARG_SETPALETTE*> pfnSetPalette;
    // Also four floats to a register, but passed as an untyped pointer, unlike those of the pixel
    // shader, so it needs a cast before it is read.
    DdiFunction<const struct D3DDDI_SHADERCONSTRANGE*, const void*> pfnSetVertexShaderConst;
    DdiFunction<const struct D3DDDIARG_MULTIPLYTRANSFORM*> pfnMultiplyTransform;
    DdiFunction<const struct D3DDDIARG_SETTRANSFORM*> pfnSetTransform;
    DdiFunction<const struct D3DDDIARG_VIEWPORTINFO*> pfnSetViewport;
    DdiFunction<const struct D3DDDIARG_ZRANGE*> pfnSetZRange;
    DdiFunction<const struct D3DDDIARG_SETMATERIAL*> pfnSetMaterial;
    DdiFunction<const struct D3DDDIARG_SETLIGHT*, const struct D3DDDI_LIGHT*> pfnSetLight;
    DdiFunction<const struct D3DDDIARG_CREATELIGHT*> pfnCreateLight;
    DdiFunction<const struct D3DDDIARG_DESTROYLIGHT*> pfnDestroyLight;
    DdiFunction<const struct D3DDDIARG_SETCLIPPLANE*> pfnSetClipPlane;
    DdiFunction<UINT, void*, UINT> pfnGetInfo; // kind, buffer, its size
    // The record is written back with the address and pitch of the locked data.
    DdiFunction<struct D3DDDIARG_LOCK*> pfnLock;
    DdiFunction<const struct D3DDDIARG_UNLOCK*> pfnUnlock;
    // Exchanges handles as device creation does. pfnDestroyResource later gets the driver's
    // handle.
    DdiFunction<struct D3DDDIARG_CREATERESOURCE*> pfnCreateResource;
    DdiFunction<HANDLE> pfnDestroyResource;
    DdiFunction<const struct D3DDDIARG_SETDISPLAYMODE*> pfnSetDisplayMode;
    DdiFunction<const struct D3DDDIARG_PRESENT*> pfnPresent;
    DdiFunction<> pfnFlush;
    // The code lies outside the record, which holds its size and takes the handle of the new
    // shader.
    DdiFunction<struct D3DDDIARG_CREATEVERTEXSHADERFUNC*, const UINT*> pfnCreateVertexShaderFunc;
    DdiFunction<HANDLE> pfnDeleteVertexShaderFunc;
    DdiFunction<HANDLE> pfnSetVertexShaderFunc;
    DdiFunction<struct D3DDDIARG_CREATEVERTEXSHADERDECL*, const struct D3DDDIVERTEXELEMENT*>
        pfnCreateVertexShaderDecl;
    DdiFunction<HANDLE> pfnDeleteVertexShaderDecl;
    DdiFunction<HANDLE> pfnSetVertexShaderDecl;
    DdiFunction<const struct D3DDDI_SHADERCONSTRANGE*, const INT*> pfnSetVertexShaderConstI;
    // A boolean register is a single BOOL, where an integer register in the entry above is four
    // INTs.
    DdiFunction<const struct D3DDDI_SHADERCONSTRANGE*, const BOOL*> pfnSetVertexShaderConstB;
    DdiFunction<const RECT*> pfnSetScissorRect;
    DdiFunction<const struct D3DDDIARG_SETSTREAMSOURCE*> pfnSetStreamSource;
    DdiFunction<const struct D3DDDIARG_SETSTREAMSOURCEFREQ*> pfnSetStreamSourceFreq;
    DdiFunction<const struct D3DDDIARG_SETCONVOLUTIONKERNELMONO*> pfnSetConvolutionKernelMono;
    DdiFunction<const struct D3DDDIARG_COMPOSERECTS*> pfnComposeRects;
    DdiFunction<const struct D3DDDIARG_BLT*> pfnBlt;
    DdiFunction<const struct D3DDDIARG_COLORFILL*> pfnColorFill;
    DdiFunction<const struct D3DDDIARG_DEPTHFILL*> pfnDepthFill;
    DdiFunction<struct D3DDDIARG_CREATEQUERY*> pfnCreateQuery;
    DdiFunction<HANDLE> pfnDestroyQuery;
    DdiFunction<const struct D3DDDIARG_ISSUEQUERY*> pfnIssueQuery;
    // Const, although it answers data: the record points to the buffer. A query that isn't
    // finished is told by the result.
    DdiFunction<const struct D3DDDIARG_GETQUERYDATA*> pfnGetQueryData;
    DdiFunction<const struct D3DDDIARG_SETRENDERTARGET*> pfnSetRenderTarget;
    DdiFunction<const struct D3DDDIARG_SETDEPTHSTENCIL*> pfnSetDepthStencil;
    DdiFunction<const struct D3DDDIARG_GENERATEMIPSUBLEVELS*> pfnGenerateMipSubLevels;
    DdiFunction<const struct D3DDDI_SHADERCONSTRANGE*, const INT*> pfnSetPixelShaderConstI;
    DdiFunction<const struct D3DDDI_SHADERCONSTRANGE*, const BOOL*> pfnSetPixelShaderConstB;
    DdiFunction<struct D3DDDIARG_CREATEPIXELSHADER*, const UINT*> pfnCreatePixelShader;
    DdiFunction<HANDLE> pfnDeletePixelShader;
    // A decoder is created, given a target, and then gets its frames, each as begin, one or more
    // executes, and end.
    DdiFunction<struct D3DDDIARG_CREATEDECODEDEVICE*> pfnCreateDecodeDevice;
    DdiFunction<HANDLE> pfnDestroyDecodeDevice;
    DdiFunction<const struct D3DDDIARG_SETDECODERENDERTARGET*> pfnSetDecodeRenderTarget;
    DdiFunction<struct D3DDDIARG_DECODEBEGINFRAME*> pfnDecodeBeginFrame;
    DdiFunction<struct D3DDDIARG_DECODEENDFRAME*> pfnDecodeEndFrame;
    DdiFunction<const struct D3DDDIARG_DECODEEXECUTE*> pfnDecodeExecute;
    DdiFunction<const struct D3DDDIARG_DECODEEXTENSIONEXECUTE*> pfnDecodeExtensionExecute;
    // The handle answered here comes back in the entries up to pfnVideoProcessBlt. In this driver
    // it is an IVideoProcessor, which must have a target from pfnSetVideoProcessRenderTarget
    // before it can blt.
    DdiFunction<struct D3DDDIARG_CREATEVIDEOPROCESSDEVICE*> pfnCreateVideoProcessDevice;
    DdiFunction<HANDLE> pfnDestroyVideoProcessDevice;
    DdiFunction<HANDLE> pfnVideoProcessBeginFrame;
    DdiFunction<struct D3DDDIARG_VIDEOPROCESSENDFRAME*> pfnVideoProcessEndFrame;
    DdiFunction<const struct D3DDDIARG_SETVIDEOPROCESSRENDERTARGET*> pfnSetVideoProcessRenderTarget;
    // Const protects the record alone. A registration blt carries an address in its target time,
    // and the driver writes to the table and requests behind it.
    DdiFunction<const struct D3DDDIARG_VIDEOPROCESSBLT*> pfnVideoProcessBlt;
    DdiFunction<struct D3DDDIARG_CREATEEXTENSIONDEVICE*> pfnCreateExtensionDevice;
    DdiFunction<HANDLE> pfnDestroyExtensionDevice;
    DdiFunction<const struct D3DDDIARG_EXTENSIONEXECUTE*> pfnExtensionExecute;
    // Answers the overlay's handle, which the entries for update, flip, colour controls and
    // destruction then name.
    DdiFunction<struct D3DDDIARG_CREATEOVERLAY*> pfnCreateOverlay;
    DdiFunction<const struct D3DDDIARG_UPDATEOVERLAY*> pfnUpdateOverlay;
    DdiFunction<const struct D3DDDIARG_FLIPOVERLAY*> pfnFlipOverlay;
    DdiFunction<struct D3DDDIARG_GETOVERLAYCOLORCONTROLS*> pfnGetOverlayColorControls;
    DdiFunction<const struct D3DDDIARG_SETOVERLAYCOLORCONTROLS*> pfnSetOverlayColorControls;
    DdiFunction<const struct D3DDDIARG_DESTROYOVERLAY*> pfnDestroyOverlay;
    DdiFunction<> pfnDestroyDevice;
    // Answers by its result alone, so the record can be const; the runtime's pfnQueryResidencyCb
    // answers in an array instead.
    DdiFunction<const struct D3DDDIARG_QUERYRESOURCERESIDENCY*> pfnQueryResourceResidency;
    DdiFunction<struct D3DDDIARG_OPENRESOURCE*> pfnOpenResource;
    DdiFunction<struct D3DDDIARG_GETCAPTUREALLOCATIONHANDLE*> pfnGetCaptureAllocationHandle;
    DdiFunction<const struct D3DDDIARG_CAPTURETOSYSMEM*> pfnCaptureToSysMem;
    DdiFunction<struct D3DDDIARG_LOCKASYNC*> pfnLockAsync;
    DdiFunction<const struct D3DDDIARG_UNLOCKASYNC*> pfnUnlockAsync;
    DdiFunction<const struct D3DDDIARG_RENAME*> pfnRename;
    // Begins the DXVA-HD entries. Their processor keeps its blt and stream states from call to
    // call, where a DXVA2 blt brings its settings along. Its handle is of another kind than that
    // of pfnCreateVideoProcessDevice, and has its own destroy entry.
    DdiFunction<struct D3DDDIARG_CREATEVIDEOPROCESSOR*> pfnCreateVideoProcessor;
    DdiFunction<const struct D3DDDIARG_SETVIDEOPROCESSBLTSTATE*> pfnSetVideoProcessBltState;
    DdiFunction<struct D3DDDIARG_GETVIDEOPROCESSBLTSTATEPRIVATE*> pfnGetVideoProcessBltStatePrivate;
    DdiFunction<const struct D3DDDIARG_SETVIDEOPROCESSSTREAMSTATE*> pfnSetVideoProcessStreamState;
    DdiFunction<struct D3DDDIARG_GETVIDEOPROCESSSTREAMSTATEPRIVATE*>
        pfnGetVideoProcessStreamStatePrivate;
    DdiFunction<const struct D3DDDIARG_VIDEOPROCESSBLTHD*> pfnVideoProcessBltHD;
    DdiFunction<HANDLE> pfnDestroyVideoProcessor;
};
