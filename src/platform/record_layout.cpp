// The layout that the platform's records have on 64-bit Windows 7, where programs, the runtime and
// Windows' kernel read and write them: the size of each and the place of its members.
#include "platform/record_layout.h"

#include "platform/d3dddi.h"
#include "platform/d3dddi_callbacks.h"
#include "platform/d3dddi_caps.h"
#include "platform/d3dddi_resources.h"
#include "platform/d3dddi_state.h"
#include "platform/d3dddi_types.h"
#include "platform/d3dddi_video.h"
#include "platform/d3dddi_video_hd.h"
#include "platform/displays.h"
#include "platform/dxva_decode.h"
#include "platform/event_tracing.h"
#include "platform/kernel_thunks.h"
#include "platform/system.h"
#include "platform/thread_pool.h"
#include "platform/types.h"

// --- The basic types

TESK_LAYOUT(LARGE_INTEGER, 8);
// The parts add up to 4 + 2 + 2 + 8 = 16 without a gap. The widest single number is four bytes, so
// a GUID inside another record needs only a multiple of four, not of eight or sixteen.
TESK_LAYOUT(GUID, 16, (Data1, 0), (Data2, 4), (Data3, 6), (Data4, 8));
TESK_LAYOUT(POINT, 8, (x, 0), (y, 4));
TESK_LAYOUT(SIZE, 8, (cx, 0), (cy, 4));
TESK_LAYOUT(RECT, 16, (left, 0), (top, 4), (right, 8), (bottom, 12));
TESK_LAYOUT(D3DDDIRANGE, 8, (Offset, 0), (Size, 4));
// The first four members stand as in RECT and the two depths follow at the end. The corners are
// therefore not stored as two runs of three, and code that copies a box as x, y, z triples would
// mix up its edges.
TESK_LAYOUT(D3DDDIBOX, 24, (Left, 0), (Top, 4), (Right, 8), (Bottom, 12), (Front, 16), (Back, 20));
TESK_LAYOUT(D3DDDI_RATIONAL, 8, (Numerator, 0), (Denominator, 4));
// Only the size is given. The flags are single bits of one 32-bit word, and C++ has no offsetof
// for a bit-field. The same holds for the other records of flags below.
TESK_LAYOUT(D3DDDI_ESCAPEFLAGS, 4);

// --- Adapter and device

TESK_LAYOUT(D3DDDI_CREATEDEVICEFLAGS, 4);
// A pointer must start at a multiple of 8, so a pointer with its 4-byte size takes 16 bytes: the
// command buffer at 24, its size at 32, a gap of 4, the next pointer at 40. Flags ends at 84, and
// the record is rounded up to 88.
TESK_LAYOUT(D3DDDIARG_CREATEDEVICE, 88, (hDevice, 0), (Interface, 8), (Version, 12),
    (pCallbacks, 16), (pCommandBuffer, 24), (CommandBufferSize, 32), (pAllocationList, 40),
    (AllocationListSize, 48), (pPatchLocationList, 56), (PatchLocationListSize, 64),
    (pDeviceFuncs, 72), (Flags, 80));
// A table of functions is given in slots, not bytes: first how many there are, then the number of
// each, from 0. With 8-byte pointers slot n lies at byte 8n, so pfnCloseAdapter is at 16 and the
// table has 24 bytes.
TESK_TABLE(D3DDDI_ADAPTERFUNCS, 3, (pfnGetCaps, 0), (pfnCreateDevice, 1), (pfnCloseAdapter, 2));
// DriverVersion ends at 36. The four bytes after it are padding that brings the record to a
// multiple of its 8-byte pointers.
TESK_LAYOUT(D3DDDIARG_OPENADAPTER, 40, (hAdapter, 0), (Interface, 8), (Version, 12),
    (pAdapterCallbacks, 16), (pAdapterFuncs, 24), (DriverVersion, 32));
// The caller picks a function by its slot alone, so a member inserted, dropped or moved shifts the
// ones behind it and calls land in the wrong function. The last slot is 105, at byte 840, which
// makes 106 slots and 848 bytes. The order follows no strict grouping: pfnDestroyDevice stands at
// 91, in the middle of resource and overlay functions, and the functions for DXVA-HD start at 99.
TESK_TABLE(D3DDDI_DEVICEFUNCS, 106, (pfnSetRenderState, 0), (pfnUpdateWInfo, 1),
    (pfnValidateDevice, 2), (pfnSetTextureStageState, 3), (pfnSetTexture, 4),
    (pfnSetPixelShader, 5), (pfnSetPixelShaderConst, 6), (pfnSetStreamSourceUm, 7),
    (pfnSetIndices, 8), (pfnSetIndicesUm, 9), (pfnDrawPrimitive, 10), (pfnDrawIndexedPrimitive, 11),
    (pfnDrawRectPatch, 12), (pfnDrawTriPatch, 13), (pfnDrawPrimitive2, 14),
    (pfnDrawIndexedPrimitive2, 15), (pfnVolBlt, 16), (pfnBufBlt, 17), (pfnTexBlt, 18),
    (pfnStateSet, 19), (pfnSetPriority, 20), (pfnClear, 21), (pfnUpdatePalette, 22),
    (pfnSetPalette, 23), (pfnSetVertexShaderConst, 24), (pfnMultiplyTransform, 25),
    (pfnSetTransform, 26), (pfnSetViewport, 27), (pfnSetZRange, 28), (pfnSetMaterial, 29),
    (pfnSetLight, 30), (pfnCreateLight, 31), (pfnDestroyLight, 32), (pfnSetClipPlane, 33),
    (pfnGetInfo, 34), (pfnLock, 35), (pfnUnlock, 36), (pfnCreateResource, 37),
    (pfnDestroyResource, 38), (pfnSetDisplayMode, 39), (pfnPresent, 40), (pfnFlush, 41),
    (pfnCreateVertexShaderFunc, 42), (pfnDeleteVertexShaderFunc, 43), (pfnSetVertexShaderFunc, 44),
    (pfnCreateVertexShaderDecl, 45), (pfnDeleteVertexShaderDecl, 46), (pfnSetVertexShaderDecl, 47),
    (pfnSetVertexShaderConstI, 48), (pfnSetVertexShaderConstB, 49), (pfnSetScissorRect, 50),
    (pfnSetStreamSource, 51), (pfnSetStreamSourceFreq, 52), (pfnSetConvolutionKernelMono, 53),
    (pfnComposeRects, 54), (pfnBlt, 55), (pfnColorFill, 56), (pfnDepthFill, 57),
    (pfnCreateQuery, 58), (pfnDestroyQuery, 59), (pfnIssueQuery, 60), (pfnGetQueryData, 61),
    (pfnSetRenderTarget, 62), (pfnSetDepthStencil, 63), (pfnGenerateMipSubLevels, 64),
    (pfnSetPixelShaderConstI, 65), (pfnSetPixelShaderConstB, 66), (pfnCreatePixelShader, 67),
    (pfnDeletePixelShader, 68), (pfnCreateDecodeDevice, 69), (pfnDestroyDecodeDevice, 70),
    (pfnSetDecodeRenderTarget, 71), (pfnDecodeBeginFrame, 72), (pfnDecodeEndFrame, 73),
    (pfnDecodeExecute, 74), (pfnDecodeExtensionExecute, 75), (pfnCreateVideoProcessDevice, 76),
    (pfnDestroyVideoProcessDevice, 77), (pfnVideoProcessBeginFrame, 78),
    (pfnVideoProcessEndFrame, 79), (pfnSetVideoProcessRenderTarget, 80), (pfnVideoProcessBlt, 81),
    (pfnCreateExtensionDevice, 82), (pfnDestroyExtensionDevice, 83), (pfnExtensionExecute, 84),
    (pfnCreateOverlay, 85), (pfnUpdateOverlay, 86), (pfnFlipOverlay, 87),
    (pfnGetOverlayColorControls, 88), (pfnSetOverlayColorControls, 89), (pfnDestroyOverlay, 90),
    (pfnDestroyDevice, 91), (pfnQueryResourceResidency, 92), (pfnOpenResource, 93),
    (pfnGetCaptureAllocationHandle, 94), (pfnCaptureToSysMem, 95), (pfnLockAsync, 96),
    (pfnUnlockAsync, 97), (pfnRename, 98), (pfnCreateVideoProcessor, 99),
    (pfnSetVideoProcessBltState, 100), (pfnGetVideoProcessBltStatePrivate, 101),
    (pfnSetVideoProcessStreamState, 102), (pfnGetVideoProcessStreamStatePrivate, 103),
    (pfnVideoProcessBltHD, 104), (pfnDestroyVideoProcessor, 105));

// --- What the driver calls in the runtime

TESK_LAYOUT(D3DDDICB_QUERYADAPTERINFO, 16, (pPrivateDriverData, 0), (PrivateDriverDataSize, 8));
TESK_TABLE(
    D3DDDI_ADAPTERCALLBACKS, 2, (pfnQueryAdapterInfoCb, 0), (pfnGetMultisampleMethodListCb, 1));
TESK_LAYOUT(D3DDDI_ALLOCATIONINFOFLAGS, 4);
// The kernel's allocation handle has only 4 bytes, so a gap follows it before the first pointer.
// Flags ends at 36 and padding fills up to 40. These records come as an array, NumAllocations
// long, in which entry 2 starts at byte 80.
TESK_LAYOUT(D3DDDI_ALLOCATIONINFO, 40, (hAllocation, 0), (pSystemMem, 8), (pPrivateDriverData, 16),
    (PrivateDriverDataSize, 24), (VidPnSourceId, 28), (Flags, 32));
// Two kinds of handle meet here. The runtime's hResource is as wide as a pointer, 16 to 24, while
// the kernel's hKMResource takes 4 bytes. NumAllocations fills the other half of that eight, so
// the pointer at 32 needs no gap before it.
TESK_LAYOUT(D3DDDICB_ALLOCATE, 40, (pPrivateDriverData, 0), (PrivateDriverDataSize, 8),
    (hResource, 16), (hKMResource, 24), (NumAllocations, 28), (pAllocationInfo, 32));
// The count at 8 is followed by 4 bytes of padding. The next two records begin with the same three
// members in the same places and add one more pointer at 24.
TESK_LAYOUT(D3DDDICB_DEALLOCATE, 24, (hResource, 0), (NumAllocations, 8), (HandleList, 16));
TESK_LAYOUT(D3DDDICB_SETPRIORITY, 32, (hResource, 0), (NumAllocations, 8), (HandleList, 16),
    (pPriorities, 24));
TESK_LAYOUT(D3DDDICB_QUERYRESIDENCY, 32, (hResource, 0), (NumAllocations, 8), (HandleList, 16),
    (pResidencyStatus, 24));
TESK_LAYOUT(D3DDDICB_LOCKFLAGS, 4);
// There are two gaps: after NumPages, from 12 to 16, and after Flags, from 36 to 40. The second
// exists because GpuVirtualAddress is a 64-bit number and needs the alignment of a pointer, though
// it isn't one.
TESK_LAYOUT(D3DDDICB_LOCK, 48, (hAllocation, 0), (PrivateDriverData, 4), (NumPages, 8),
    (pPages, 16), (pData, 24), (Flags, 32), (GpuVirtualAddress, 40));
// Here the count comes first and the array at 8, with no resource handle before them as in
// D3DDDICB_DEALLOCATE. The two records can't stand in for one another.
TESK_LAYOUT(D3DDDICB_UNLOCK, 16, (NumAllocations, 0), (phAllocations, 8));
// Entries of the allocation list lie back to back, so the size is also the step from one to the
// next: entry 3 starts at byte 24.
TESK_LAYOUT(D3DDDI_ALLOCATIONLIST, 8, (hAllocation, 0), (Value, 4));
// Six 4-byte numbers and no padding, 6 x 4 = 24. Without a pointer in it, an entry needs an
// alignment of only four.
TESK_LAYOUT(D3DDDI_PATCHLOCATIONLIST, 24, (AllocationIndex, 0), (SlotId, 4), (DriverId, 8),
    (AllocationOffset, 12), (PatchOffset, 16), (SplitOffset, 20));
TESK_LAYOUT(D3DDDI_CREATECONTEXTFLAGS, 4);
// The three pairs of pointer and size keep the order they have in D3DDDIARG_CREATEDEVICE, but lie
// 16 bytes further on: the command buffer is at 40 here and at 24 there. CommandBuffer at 88 is a
// separate 64-bit member, not the pointer pCommandBuffer.
TESK_LAYOUT(D3DDDICB_CREATECONTEXT, 96, (NodeOrdinal, 0), (EngineAffinity, 4), (Flags, 8),
    (pPrivateDriverData, 16), (PrivateDriverDataSize, 24), (hContext, 32), (pCommandBuffer, 40),
    (CommandBufferSize, 48), (pAllocationList, 56), (AllocationListSize, 64),
    (pPatchLocationList, 72), (PatchLocationListSize, 80), (CommandBuffer, 88));
// One 8-byte handle is the whole record. The first member of such a plain record is at 0 by the
// rules of the language, so the size says enough.
TESK_LAYOUT(D3DDDICB_DESTROYCONTEXT, 8);
TESK_LAYOUT(D3DDDICB_RENDERFLAGS, 4);
// BroadcastContext runs from 80 to 592, which is 512 bytes or 64 handles of 8 bytes. A different
// length of that array would move the four members behind it. Flags at 60 uses the half word left
// by NewPatchLocationListSize, whereas QueuedBufferCount at 592 leaves a gap up to 600.
TESK_LAYOUT(D3DDDICB_RENDER, 624, (CommandLength, 0), (CommandOffset, 4), (NumAllocations, 8),
    (NumPatchLocations, 12), (pNewCommandBuffer, 16), (NewCommandBufferSize, 24),
    (pNewAllocationList, 32), (NewAllocationListSize, 40), (pNewPatchLocationList, 48),
    (NewPatchLocationListSize, 56), (Flags, 60), (hContext, 64), (BroadcastContextCount, 72),
    (BroadcastContext, 80), (QueuedBufferCount, 592), (NewCommandBuffer, 600),
    (pPrivateDriverData, 608), (PrivateDriverDataSize, 616));
// The array of 64 context handles is the last member here, so its length shows in the size alone:
// 24 + 64 x 8 = 536.
TESK_LAYOUT(D3DDDICB_PRESENT, 536, (hSrcAllocation, 0), (hDstAllocation, 4), (hContext, 8),
    (BroadcastContextCount, 16), (BroadcastContext, 24));
TESK_LAYOUT(D3DDDICB_SETDISPLAYMODE, 8, (hPrimaryAllocation, 0), (PrivateDriverFormatAttribute, 4));
// hDevice and hContext are handles of pointer width, which leaves gaps after Flags and after
// PrivateDriverDataSize. D3DKMT_ESCAPE below carries similar data with 4-byte handles in other
// places, so neither record can be cast to the other.
TESK_LAYOUT(D3DDDICB_ESCAPE, 40, (hDevice, 0), (Flags, 8), (pPrivateDriverData, 16),
    (PrivateDriverDataSize, 24), (hContext, 32));
// The rectangles need an alignment of four and follow the 4-byte handle at once: 4 + 16 = 20 and
// 20 + 16 = 36. The pointer then skips to 40.
TESK_LAYOUT(D3DDDI_KERNELOVERLAYINFO, 56, (hAllocation, 0), (DstRect, 4), (SrcRect, 20),
    (pPrivateDriverData, 40), (PrivateDriverDataSize, 48));
// OverlayInfo holds a pointer, so the whole inner record is aligned to 8 and can't start at 4. It
// ends at 8 + 56 = 64, where the new handle goes, and 68 is rounded up to 72.
TESK_LAYOUT(D3DDDICB_CREATEOVERLAY, 72, (VidPnSourceId, 0), (OverlayInfo, 8), (hKernelOverlay, 64));
TESK_LAYOUT(D3DDDICB_UPDATEOVERLAY, 64, (hKernelOverlay, 0), (OverlayInfo, 8));
// Both handles have 4 bytes and share the first eight. In D3DDDIARG_FLIPOVERLAY, which the driver
// receives, they have 8 bytes apiece.
TESK_LAYOUT(D3DDDICB_FLIPOVERLAY, 24, (hKernelOverlay, 0), (hSource, 4), (pPrivateDriverData, 8),
    (PrivateDriverDataSize, 16));
TESK_LAYOUT(D3DDDICB_DESTROYOVERLAY, 4);
// Semaphore and Reserved start at the same byte because they are alternatives in a union. Reserved
// sets its size: 64 bytes after the 4 of Type make 68. A member of 8 bytes in that union would
// raise the alignment and break this size.
TESK_LAYOUT(D3DDDI_SYNCHRONIZATIONOBJECTINFO, 68, (Type, 0), (Semaphore, 4), (Reserved, 4));
// The inner record has 68 bytes and an alignment of four, so the handle follows it directly and
// the total is 72.
TESK_LAYOUT(D3DDDICB_CREATESYNCHRONIZATIONOBJECT, 72, (Info, 0), (hSyncObject, 68));
TESK_LAYOUT(D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT, 4);
// The size alone doesn't settle how long the array is: 32 handles end at 140 and are padded to
// 144, while 33 would fill it exactly. The record for signalling below, where Flags follows the
// same array at 140, shows 32.
TESK_LAYOUT(D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT, 144, (hContext, 0), (ObjectCount, 8),
    (ObjectHandleArray, 12));
TESK_LAYOUT(D3DDDICB_SIGNALFLAGS, 4);
// Flags takes the 4 bytes that are padding in the record for waiting, since 12 + 32 x 4 = 140. The
// sizes are thus equal, and a mix-up of the two would not show in them.
TESK_LAYOUT(D3DDDICB_SIGNALSYNCHRONIZATIONOBJECT, 144, (hContext, 0), (ObjectCount, 8),
    (ObjectHandleArray, 12), (Flags, 140));
// The driver calls the runtime through these slots, so here the driver is the one that would reach
// a wrong function if the order changed. The last of the 22 slots is at byte 21 x 8 = 168.
TESK_TABLE(D3DDDI_DEVICECALLBACKS, 22, (pfnAllocateCb, 0), (pfnDeallocateCb, 1),
    (pfnSetPriorityCb, 2), (pfnQueryResidencyCb, 3), (pfnSetDisplayModeCb, 4), (pfnPresentCb, 5),
    (pfnRenderCb, 6), (pfnLockCb, 7), (pfnUnlockCb, 8), (pfnEscapeCb, 9), (pfnCreateOverlayCb, 10),
    (pfnUpdateOverlayCb, 11), (pfnFlipOverlayCb, 12), (pfnDestroyOverlayCb, 13),
    (pfnCreateContextCb, 14), (pfnDestroyContextCb, 15), (pfnCreateSynchronizationObjectCb, 16),
    (pfnDestroySynchronizationObjectCb, 17), (pfnWaitForSynchronizationObjectCb, 18),
    (pfnSignalSynchronizationObjectCb, 19), (pfnSetAsyncCallbacksCb, 20),
    (pfnSetDisplayPrivateDriverFormatCb, 21));

// --- What an adapter tells about itself

TESK_LAYOUT(D3DDDIARG_GETCAPS, 32, (Type, 0), (pInfo, 8), (pData, 16), (DataSize, 24));
TESK_LAYOUT(
    DDRAW_CAPS, 20, (Caps, 0), (Caps2, 4), (CKeyCaps, 8), (FxCaps, 12), (MaxVideoPorts, 16));
// Head moves the capability words 4 bytes on: Caps is at 0 in DDRAW_CAPS and at 4 here. There is
// also no second word of Caps2 between Caps and CKeyCaps.
TESK_LAYOUT(DDRAW_MODE_SPECIFIC_CAPS, 28, (Head, 0), (Caps, 4), (CKeyCaps, 8), (FxCaps, 12),
    (MaxVisibleOverlays, 16), (MinOverlayStretch, 20), (MaxOverlayStretch, 24));
// Five 4-byte members give a step of 20 when formats are listed in an array, which is not a
// multiple of 8. An added pointer would change the step as well as the offsets.
TESK_LAYOUT(FORMATOP, 20, (Format, 0), (Operations, 4), (FlipMsTypes, 8), (BltMsTypes, 12),
    (PrivateFormatBitCount, 16));
// dwBitMasks is an array of three words: from 16 to 28, where the mask for alpha follows on its
// own.
TESK_LAYOUT(DDPIXELFORMAT, 32, (dwSize, 0), (dwFlags, 4), (dwFourCC, 8), (dwBitCount, 12),
    (dwBitMasks, 16), (dwAlphaBitMask, 28));
// The pixel format has 32 bytes, so 80 + 32 = 112 is where Caps must start. The first 80 bytes
// belong to Surface, and the record ends at a multiple of 8.
TESK_LAYOUT(DDSURFACEDESC, 120, (Surface, 0), (ddpfPixelFormat, 80), (Caps, 112));
TESK_LAYOUT(
    DDIMULTISAMPLEQUALITYLEVELSDATA, 16, (Format, 0), (Flip, 4), (MsType, 8), (QualityLevels, 12));
TESK_LAYOUT(DDICHECKOVERLAYSUPPORTINPUT, 36, (OverlayWidth, 0), (OverlayHeight, 4),
    (OverlayFormat, 8), (DisplayWidth, 12), (DisplayHeight, 16), (DisplayRefreshRate, 20),
    (DisplayFormat, 24), (DisplayScanLineOrdering, 28), (DisplayRotation, 32));
TESK_LAYOUT(
    D3DOVERLAYCAPS, 12, (Caps, 0), (MaxOverlayDisplayWidth, 4), (MaxOverlayDisplayHeight, 8));
TESK_LAYOUT(D3DDEVINFO_VCACHE, 16, (Pattern, 0), (OptMethod, 4), (CacheSize, 8), (MagicNumber, 12));
// Fourteen words make 56 bytes. D3DDEVICEDESC_V1 contains this record twice, so a change of its
// size counts double there.
TESK_LAYOUT(D3DPRIMCAPS, 56, (dwSize, 0), (dwMiscCaps, 4), (dwRasterCaps, 8), (dwZCmpCaps, 12),
    (dwSrcBlendCaps, 16), (dwDestBlendCaps, 20), (dwAlphaCmpCaps, 24), (dwShadeCaps, 28),
    (dwTextureCaps, 32), (dwTextureFilterCaps, 36), (dwTextureBlendCaps, 40),
    (dwTextureAddressCaps, 44), (dwStippleWidth, 48), (dwStippleHeight, 52));
TESK_LAYOUT(D3DTRANSFORMCAPS, 8, (dwSize, 0), (dwCaps, 4));
TESK_LAYOUT(D3DLIGHTINGCAPS, 16, (dwSize, 0), (dwCaps, 4), (dwLightingModel, 8), (dwNumLights, 12));
TESK_LAYOUT(D3DDEVICEDESC_V1, 172, (dwSize, 0), (dwFlags, 4), (dcmColorModel, 8), (dwDevCaps, 12),
    (dtcTransformCaps, 16), (bClipping, 24), (dlcLightingCaps, 28), (dpcLineCaps, 44),
    (dpcTriCaps, 100), (dwDeviceRenderBitDepth, 156), (dwDeviceZBufferBitDepth, 160),
    (dwMaxBufferSize, 164), (dwMaxVertexCount, 168));
// hwCaps is the whole record above, not a pointer to it: 4 + 172 = 176. After dwNumTextureFormats,
// which ends at 188, the real pointer to the formats skips to 192.
TESK_LAYOUT(D3DHAL_GLOBALDRIVERDATA, 200, (dwSize, 0), (hwCaps, 4), (dwNumVertices, 176),
    (dwNumClipVertices, 180), (dwNumTextureFormats, 184), (lpTextureFormats, 192));
// Most members are 4 bytes wide, but four are 16-bit numbers that stand in pairs, at 80 and 82 and
// at 92 and 94. Widening one of them would push everything behind it on by 4 bytes or more.
TESK_LAYOUT(D3DHAL_D3DEXTENDEDCAPS, 116, (dwSize, 0), (dwMinTextureWidth, 4),
    (dwMaxTextureWidth, 8), (dwMinTextureHeight, 12), (dwMaxTextureHeight, 16),
    (dwMinStippleWidth, 20), (dwMaxStippleWidth, 24), (dwMinStippleHeight, 28),
    (dwMaxStippleHeight, 32), (dwMaxTextureRepeat, 36), (dwMaxTextureAspectRatio, 40),
    (dwMaxAnisotropy, 44), (dvGuardBandLeft, 48), (dvGuardBandTop, 52), (dvGuardBandRight, 56),
    (dvGuardBandBottom, 60), (dvExtentsAdjust, 64), (dwStencilCaps, 68), (dwFVFCaps, 72),
    (dwTextureOpCaps, 76), (wMaxTextureBlendStages, 80), (wMaxSimultaneousTextures, 82),
    (dwMaxActiveLights, 84), (dvMaxVertexW, 88), (wMaxUserClipPlanes, 92),
    (wMaxVertexBlendMatrices, 94), (dwVertexProcessingCaps, 96), (dwReserved1, 100),
    (dwReserved2, 104), (dwReserved3, 108), (dwReserved4, 112));
TESK_LAYOUT(D3DVSHADERCAPS2_0, 16, (Caps, 0), (DynamicFlowControlDepth, 4), (NumTemps, 8),
    (StaticFlowControlDepth, 12));
TESK_LAYOUT(D3DPSHADERCAPS2_0, 20, (Caps, 0), (DynamicFlowControlDepth, 4), (NumTemps, 8),
    (StaticFlowControlDepth, 12), (NumInstructionSlots, 16));
// No member is a pointer, so the record is a plain run of 4-byte values, 76 of them in 304 bytes.
// The two nested records fit without gaps: VS20Caps ends at 248 + 16 = 264 and PS20Caps at 264 +
// 20 = 284.
TESK_LAYOUT(D3DCAPS9, 304, (DeviceType, 0), (AdapterOrdinal, 4), (Caps, 8), (Caps2, 12),
    (Caps3, 16), (PresentationIntervals, 20), (CursorCaps, 24), (DevCaps, 28),
    (PrimitiveMiscCaps, 32), (RasterCaps, 36), (ZCmpCaps, 40), (SrcBlendCaps, 44),
    (DestBlendCaps, 48), (AlphaCmpCaps, 52), (ShadeCaps, 56), (TextureCaps, 60),
    (TextureFilterCaps, 64), (CubeTextureFilterCaps, 68), (VolumeTextureFilterCaps, 72),
    (TextureAddressCaps, 76), (VolumeTextureAddressCaps, 80), (LineCaps, 84), (MaxTextureWidth, 88),
    (MaxTextureHeight, 92), (MaxVolumeExtent, 96), (MaxTextureRepeat, 100),
    (MaxTextureAspectRatio, 104), (MaxAnisotropy, 108), (MaxVertexW, 112), (GuardBandLeft, 116),
    (GuardBandTop, 120), (GuardBandRight, 124), (GuardBandBottom, 128), (ExtentsAdjust, 132),
    (StencilCaps, 136), (FVFCaps, 140), (TextureOpCaps, 144), (MaxTextureBlendStages, 148),
    (MaxSimultaneousTextures, 152), (VertexProcessingCaps, 156), (MaxActiveLights, 160),
    (MaxUserClipPlanes, 164), (MaxVertexBlendMatrices, 168), (MaxVertexBlendMatrixIndex, 172),
    (MaxPointSize, 176), (MaxPrimitiveCount, 180), (MaxVertexIndex, 184), (MaxStreams, 188),
    (MaxStreamStride, 192), (VertexShaderVersion, 196), (MaxVertexShaderConst, 200),
    (PixelShaderVersion, 204), (PixelShader1xMaxValue, 208), (DevCaps2, 212),
    (MaxNpatchTessellationLevel, 216), (Reserved5, 220), (MasterAdapterOrdinal, 224),
    (AdapterOrdinalInGroup, 228), (NumberOfAdaptersInGroup, 232), (DeclTypes, 236),
    (NumSimultaneousRTs, 240), (StretchRectFilterCaps, 244), (VS20Caps, 248), (PS20Caps, 264),
    (VertexTextureFilterCaps, 284), (MaxVShaderInstructionsExecuted, 288),
    (MaxPShaderInstructionsExecuted, 292), (MaxVertexShader30InstructionSlots, 296),
    (MaxPixelShader30InstructionSlots, 300));

// --- Resources, locks, blits, present and overlays

TESK_LAYOUT(D3DDDI_RESOURCEFLAGS, 4);
// Three dimensions end at 12 and the pointer waits until 16. The two pitches then fill the last
// eight bytes, so entries of a surface list are 32 bytes apart.
TESK_LAYOUT(D3DDDI_SURFACEINFO, 32, (Width, 0), (Height, 4), (Depth, 8), (pSysMem, 16),
    (SysMemPitch, 24), (SysMemSlicePitch, 28));
// This record has no padding at all. RefreshRate is a fraction of two words, from 40 to 48, so
// that hResource falls on a multiple of 8 by itself.
TESK_LAYOUT(D3DDDIARG_CREATERESOURCE, 64, (Format, 0), (Pool, 4), (MultisampleType, 8),
    (MultisampleQuality, 12), (pSurfList, 16), (SurfCount, 24), (MipLevels, 28), (Fvf, 32),
    (VidPnSourceId, 36), (RefreshRate, 40), (hResource, 48), (Flags, 56), (Rotation, 60));
TESK_LAYOUT(D3DDDI_OPENALLOCATIONINFO, 24, (hAllocation, 0), (pPrivateDriverData, 8),
    (PrivateDriverDataSize, 16));
TESK_LAYOUT(D3DDDI_OPENRESOURCEFLAGS, 4);
// Rotation comes before Flags, while in D3DDDIARG_CREATERESOURCE Flags comes before Rotation. Both
// are 4 bytes wide, so an exchange would leave the size unchanged and show only in the offsets.
TESK_LAYOUT(D3DDDIARG_OPENRESOURCE, 56, (NumAllocations, 0), (pOpenAllocationInfo, 8),
    (hKMResource, 16), (pPrivateDriverData, 24), (PrivateDriverDataSize, 32), (hResource, 40),
    (Rotation, 48), (Flags, 52));
TESK_LAYOUT(D3DDDIARG_SETPRIORITY, 16, (hResource, 0), (Priority, 8));
TESK_LAYOUT(D3DDDIARG_QUERYRESOURCERESIDENCY, 16, (pHandleList, 0), (NumResources, 8));
TESK_LAYOUT(D3DDDI_LOCKFLAGS, 4);
// Range, Area and Box share their bytes, and which of them counts depends on the kind of lock. Box
// is the largest and decides the room: 12 + 24 = 36, then a gap up to the pointer at 40.
TESK_LAYOUT(D3DDDIARG_LOCK, 64, (hResource, 0), (SubResourceIndex, 8), (Range, 12), (Area, 12),
    (Box, 12), (pSurfData, 40), (Pitch, 48), (SlicePitch, 52), (Flags, 56));
TESK_LAYOUT(D3DDDI_UNLOCKFLAGS, 4);
TESK_LAYOUT(D3DDDIARG_UNLOCK, 16, (hResource, 0), (SubResourceIndex, 8), (Flags, 12));
TESK_LAYOUT(D3DDDI_LOCKASYNCFLAGS, 4);
// Unlike D3DDDIARG_LOCK, Flags stands before the union and so pushes it to 16. The box then ends
// at 40 exactly and no gap is needed. Both records have 64 bytes, yet pSurfData is at 48 here and
// at 40 there.
TESK_LAYOUT(D3DDDIARG_LOCKASYNC, 64, (hResource, 0), (SubResourceIndex, 8), (Flags, 12),
    (Range, 16), (Area, 16), (Box, 16), (hCookie, 40), (pSurfData, 48), (Pitch, 56),
    (SlicePitch, 60));
TESK_LAYOUT(D3DDDI_UNLOCKASYNCFLAGS, 4);
TESK_LAYOUT(D3DDDIARG_UNLOCKASYNC, 16, (hResource, 0), (SubResourceIndex, 8), (Flags, 12));
TESK_LAYOUT(D3DDDIARG_RENAME, 24, (hResource, 0), (SubResourceIndex, 8), (hCookie, 16));
TESK_LAYOUT(D3DDDI_BLTFLAGS, 4);
// The source half ends at 28 and is padded to 32 for the destination's handle. The destination
// half has no such gap, because ColorKey at 60 is only 4 bytes wide. Flags ends at 68, rounded up
// to 72.
TESK_LAYOUT(D3DDDIARG_BLT, 72, (hSrcResource, 0), (SrcSubResourceIndex, 8), (SrcRect, 12),
    (hDstResource, 32), (DstSubResourceIndex, 40), (DstRect, 44), (ColorKey, 60), (Flags, 64));
// The destination handle comes first, the reverse of D3DDDIARG_BLT. The next two records do the
// same. As both handles have one width, only the offsets by name tell the order.
TESK_LAYOUT(
    D3DDDIARG_BUFFERBLT, 32, (hDstResource, 0), (hSrcResource, 8), (DstOffset, 16), (SrcRange, 20));
// The point has 8 bytes and the rectangle 16, both with an alignment of four: 20 + 8 = 28 and 28 +
// 16 = 44, padded to 48.
TESK_LAYOUT(D3DDDIARG_TEXBLT, 48, (hDstResource, 0), (hSrcResource, 8), (CubeMapFace, 16),
    (DstPoint, 20), (SrcRect, 28));
// SrcBox starts right after three separate coordinates, at 28, and with its 24 bytes ends at 52.
// Four bytes of padding follow.
TESK_LAYOUT(D3DDDIARG_VOLUMEBLT, 56, (hDstResource, 0), (hSrcResource, 8), (DstX, 16), (DstY, 20),
    (DstZ, 24), (SrcBox, 28));
TESK_LAYOUT(D3DDDIARG_GENERATEMIPSUBLEVELS, 16, (hResource, 0), (Filter, 8));
// Flags ends at 36, so the record has 4 bytes of padding. The fill of a depth buffer below stops
// after its value at 28 and comes out at 32 with none.
TESK_LAYOUT(D3DDDIARG_COLORFILL, 40, (hResource, 0), (SubResourceIndex, 8), (DstRect, 12),
    (Color, 28), (Flags, 32));
TESK_LAYOUT(
    D3DDDIARG_DEPTHFILL, 32, (hResource, 0), (SubResourceIndex, 8), (DstRect, 12), (Depth, 28));
TESK_LAYOUT(D3DDDIARG_SETDISPLAYMODE, 16, (hResource, 0), (SubResourceIndex, 8));
// Source and destination have a handle and an index apiece, 12 bytes each. The gap after the first
// index is needed for the second handle, while Flags directly uses the one after the second.
TESK_LAYOUT(D3DDDIARG_PRESENT, 40, (hSrcResource, 0), (SrcSubResourceIndex, 8), (hDstResource, 16),
    (DstSubResourceIndex, 24), (Flags, 28), (FlipInterval, 32));
// Two rectangles and five words follow the first 12 bytes: 12 + 32 + 20 = 64. The record is
// therefore full, and the next two can place it at 8 and continue at 72.
TESK_LAYOUT(D3DDDI_OVERLAYINFO, 64, (hResource, 0), (SubResourceIndex, 8), (DstRect, 12),
    (SrcRect, 28), (DstColorKeyLow, 44), (DstColorKeyHigh, 48), (SrcColorKeyLow, 52),
    (SrcColorKeyHigh, 56), (Flags, 60));
TESK_LAYOUT(D3DDDIARG_CREATEOVERLAY, 80, (VidPnSourceId, 0), (OverlayInfo, 8), (hOverlay, 72));
TESK_LAYOUT(D3DDDIARG_UPDATEOVERLAY, 72, (hOverlay, 0), (OverlayInfo, 8));
TESK_LAYOUT(D3DDDI_FLIPOVERLAYFLAGS, 4);
// Flags fills the half word beside SourceIndex, which would be padding otherwise: 16 + 4 + 4 = 24.
TESK_LAYOUT(D3DDDIARG_FLIPOVERLAY, 24, (hOverlay, 0), (hSource, 8), (SourceIndex, 16), (Flags, 20));
TESK_LAYOUT(D3DDDIARG_DESTROYOVERLAY, 8);
TESK_LAYOUT(D3DDDI_OVERLAYCOLORCONTROLSFLAGS, 4);
TESK_LAYOUT(D3DDDI_OVERLAYCOLORCONTROLS, 32, (Brightness, 0), (Contrast, 4), (Hue, 8),
    (Saturation, 12), (Sharpness, 16), (Gamma, 20), (ColorEnable, 24), (Flags, 28));
// ColorControls lies inside the record, 16 + 32 = 48, for reading as well as for setting. The
// answer goes into the caller's own record and not through a pointer.
TESK_LAYOUT(
    D3DDDIARG_GETOVERLAYCOLORCONTROLS, 48, (hOverlay, 0), (hResource, 8), (ColorControls, 16));
TESK_LAYOUT(
    D3DDDIARG_SETOVERLAYCOLORCONTROLS, 48, (hOverlay, 0), (hResource, 8), (ColorControls, 16));

// --- State, shaders, streams, draws and queries

TESK_LAYOUT(D3DDDIARG_RENDERSTATE, 8, (State, 0), (Value, 4));
TESK_LAYOUT(D3DDDIARG_TEXTURESTAGESTATE, 12, (Stage, 0), (State, 4), (Value, 8));
TESK_LAYOUT(D3DDDIARG_VALIDATETEXTURESTAGESTATE, 4);
TESK_LAYOUT(D3DDDIARG_WINFO, 8, (WNear, 0), (WFar, 4));
TESK_LAYOUT(D3DDDIARG_VIEWPORTINFO, 16, (X, 0), (Y, 4), (Width, 8), (Height, 12));
TESK_LAYOUT(D3DDDIARG_ZRANGE, 8, (MinZ, 0), (MaxZ, 4));
// Plane is an array of four coefficients, 4 + 4 x 4 = 20.
TESK_LAYOUT(D3DDDIARG_SETCLIPPLANE, 20, (Index, 0), (Plane, 4));
// The index comes before the handle and costs a gap of 4 bytes. With another 4 at the end, 16
// bytes of content take up 24.
TESK_LAYOUT(D3DDDIARG_SETRENDERTARGET, 24, (RenderTargetIndex, 0), (hRenderTarget, 8),
    (SubResourceIndex, 16));
TESK_LAYOUT(D3DDDIARG_SETDEPTHSTENCIL, 8);
TESK_LAYOUT(D3DDDIARG_STATESET, 16, (Operation, 0), (StateBlockType, 4), (hStateSet, 8));
TESK_LAYOUT(D3DDDIARG_CLEAR, 16, (Flags, 0), (FillColor, 4), (FillDepth, 8), (FillStencil, 12));
// There is room for a size and a handle only, so a pointer to the shader's code can't be part of
// the record. The two records for vertex shaders below are built the same way.
TESK_LAYOUT(D3DDDIARG_CREATEPIXELSHADER, 16, (CodeSize, 0), (ShaderHandle, 8));
TESK_LAYOUT(D3DDDIARG_CREATEVERTEXSHADERFUNC, 16, (Size, 0), (ShaderHandle, 8));
// Two 16-bit numbers and four single bytes, 2 x 2 + 4 = 8. The types in the record must stay this
// narrow, since an enum of the usual 4 bytes would double it or more.
TESK_LAYOUT(D3DDDIVERTEXELEMENT, 8, (Stream, 0), (Offset, 2), (Type, 4), (Method, 5), (Usage, 6),
    (UsageIndex, 7));
TESK_LAYOUT(D3DDDIARG_CREATEVERTEXSHADERDECL, 16, (NumVertexElements, 0), (ShaderHandle, 8));
TESK_LAYOUT(D3DDDI_SHADERCONSTRANGE, 8, (Register, 0), (Count, 4));
TESK_LAYOUT(
    D3DDDIARG_SETSTREAMSOURCE, 24, (Stream, 0), (hVertexBuffer, 8), (Offset, 16), (Stride, 20));
TESK_LAYOUT(D3DDDIARG_SETSTREAMSOURCEUM, 8, (Stream, 0), (Stride, 4));
TESK_LAYOUT(D3DDDIARG_SETSTREAMSOURCEFREQ, 8, (Stream, 0), (Divider, 4));
TESK_LAYOUT(D3DDDIARG_SETINDICES, 16, (hIndexBuffer, 0), (Stride, 8));
TESK_LAYOUT(D3DDDIARG_DRAWPRIMITIVE, 12, (PrimitiveType, 0), (VStart, 4), (PrimitiveCount, 8));
// D3DDDIARG_DRAWINDEXEDPRIMITIVE2 has the same size and the same offsets, but its start values are
// offsets where these are indices. A record passed to the wrong draw would look valid and draw
// from the wrong place.
TESK_LAYOUT(D3DDDIARG_DRAWINDEXEDPRIMITIVE, 24, (PrimitiveType, 0), (BaseVertexIndex, 4),
    (MinIndex, 8), (NumVertices, 12), (StartIndex, 16), (PrimitiveCount, 20));
TESK_LAYOUT(
    D3DDDIARG_DRAWPRIMITIVE2, 12, (PrimitiveType, 0), (FirstVertexOffset, 4), (PrimitiveCount, 8));
TESK_LAYOUT(D3DDDIARG_DRAWINDEXEDPRIMITIVE2, 24, (PrimitiveType, 0), (BaseVertexOffset, 4),
    (MinIndex, 8), (NumVertices, 12), (StartIndexOffset, 16), (PrimitiveCount, 20));
TESK_LAYOUT(D3DDDIARG_CREATEQUERY, 16, (QueryType, 0), (hQuery, 8));
TESK_LAYOUT(D3DDDI_ISSUEQUERYFLAGS, 4);
TESK_LAYOUT(D3DDDIARG_ISSUEQUERY, 16, (hQuery, 0), (Flags, 8));
TESK_LAYOUT(D3DDDIARG_GETQUERYDATA, 16, (hQuery, 0), (pData, 8));

// --- Video decoding and processing

TESK_LAYOUT(DXVADDI_FREQUENCY, 8, (Numerator, 0), (Denominator, 4));
TESK_LAYOUT(DXVADDI_EXTENDEDFORMAT, 4);
// The two frequencies are nested fractions of 8 bytes, at 16 and 24. With nothing wider than 4
// bytes inside, the record could stand at any multiple of four; the records below put it at 8
// because a pointer precedes it.
TESK_LAYOUT(DXVADDI_VIDEODESC, 40, (SampleWidth, 0), (SampleHeight, 4), (SampleFormat, 8),
    (Format, 12), (InputSampleFreq, 16), (OutputFrameFreq, 24), (UABProtectionLevel, 32),
    (Reserved, 36));
TESK_LAYOUT(DXVADDI_FIXED32, 4);
TESK_LAYOUT(
    DXVADDI_VALUERANGE, 16, (MinValue, 0), (MaxValue, 4), (DefaultValue, 8), (StepSize, 12));
TESK_LAYOUT(DXVADDI_PRIVATEDATA, 16, (pData, 0), (DataSize, 8));
TESK_LAYOUT(DXVADDI_PRIVATEBUFFER, 24, (hResource, 0), (SubResourceIndex, 8), (DataOffset, 12),
    (DataSize, 16));
// Three whole GUIDs fill the first 48 bytes. Twelve 4-byte settings follow up to 96, and then two
// 16-bit ones, which makes exactly 100. Taking the last two for 4-byte numbers would make it 104.
TESK_LAYOUT(DXVADDI_CONFIGPICTUREDECODE, 100, (guidConfigBitstreamEncryption, 0),
    (guidConfigMBcontrolEncryption, 16), (guidConfigResidDiffEncryption, 32),
    (ConfigBitstreamRaw, 48), (ConfigMBcontrolRasterOrder, 52), (ConfigResidDiffHost, 56),
    (ConfigSpatialResid8, 60), (ConfigResid8Subtraction, 64), (ConfigSpatialHost8or9Clipping, 68),
    (ConfigSpatialResidInterleaved, 72), (ConfigIntraResidUnsigned, 76),
    (ConfigResidDiffAccelerator, 80), (ConfigHostInverseScan, 84), (ConfigSpecificIDCT, 88),
    (Config4GroupedCoefs, 92), (ConfigMinRenderTargetBuffCount, 96), (ConfigDecoderSpecific, 98));
TESK_LAYOUT(DXVADDI_DECODEINPUT, 48, (pGuid, 0), (VideoDesc, 8));
TESK_LAYOUT(DXVADDI_DECODEBUFFERINFO, 16, (CompressedBufferType, 0), (CreationWidth, 4),
    (CreationHeight, 8), (CreationPool, 12));
// Ten 4-byte numbers stand between the handle and the pointer: 8 + 40 = 48. ReservedBits is one of
// them and must stay, or the pointer would be preceded by a hidden gap instead.
TESK_LAYOUT(DXVADDI_DECODEBUFFERDESC, 56, (hBuffer, 0), (CompressedBufferType, 8),
    (BufferIndex, 12), (DataOffset, 16), (DataSize, 20), (FirstMBaddress, 24), (NumMBsInBuffer, 28),
    (Width, 32), (Height, 36), (Stride, 40), (ReservedBits, 44), (pCipherCounter, 48));
// The description is stored in place, 8 + 40 = 48, but the configuration only by pointer. Its 100
// bytes therefore don't count toward this record.
TESK_LAYOUT(
    D3DDDIARG_CREATEDECODEDEVICE, 64, (pGuid, 0), (VideoDesc, 8), (pConfig, 48), (hDecode, 56));
TESK_LAYOUT(
    D3DDDIARG_SETDECODERENDERTARGET, 24, (hDecode, 0), (hRenderTarget, 8), (SubResourceIndex, 16));
TESK_LAYOUT(D3DDDIARG_DECODEBEGINFRAME, 16, (hDecode, 0), (pPVPSetKey, 8));
TESK_LAYOUT(D3DDDIARG_DECODEENDFRAME, 16, (hDecode, 0), (pHandleComplete, 8));
TESK_LAYOUT(
    D3DDDIARG_DECODEEXECUTE, 24, (hDecode, 0), (NumCompBuffers, 8), (pCompressedBuffers, 16));
// Function is a 4-byte number and leaves a gap before the pointers, as NumBuffers does before
// pBuffers. D3DDDIARG_EXTENSIONEXECUTE has the same places for its members.
TESK_LAYOUT(D3DDDIARG_DECODEEXTENSIONEXECUTE, 48, (hDecode, 0), (Function, 8), (pPrivateInput, 16),
    (pPrivateOutput, 24), (NumBuffers, 32), (pBuffers, 40));
// RenderTargetFormat ends at 52 and padding brings the record to 56. The two queries below put a
// fourth member into those bytes, so all three have one size and a wrong size can't give away a
// mix-up.
TESK_LAYOUT(
    DXVADDI_VIDEOPROCESSORINPUT, 56, (pVideoProcGuid, 0), (VideoDesc, 8), (RenderTargetFormat, 48));
TESK_LAYOUT(DXVADDI_QUERYPROCAMPINPUT, 56, (pVideoProcGuid, 0), (VideoDesc, 8),
    (RenderTargetFormat, 48), (ProcAmpCap, 52));
TESK_LAYOUT(DXVADDI_QUERYFILTERPROPERTYRANGEINPUT, 56, (pVideoProcGuid, 0), (VideoDesc, 8),
    (RenderTargetFormat, 48), (FilterSetting, 52));
TESK_LAYOUT(DXVADDI_VIDEOPROCESSORCAPS, 36, (InputPool, 0), (NumForwardRefSamples, 4),
    (NumBackwardRefSamples, 8), (OutputFormat, 12), (DeinterlaceTechnology, 16),
    (ProcAmpControlCaps, 20), (VideoProcessorOperations, 24), (NoiseFilterTechnology, 28),
    (DetailFilterTechnology, 32));
// The order in memory is Cr, Cb, Y, Alpha. Read as one little-endian 32-bit number, Alpha is
// therefore in the top bits, 24 to 31, and Cr in the lowest eight.
TESK_LAYOUT(DXVADDI_AYUVSAMPLE8, 4, (Cr, 0), (Cb, 1), (Y, 2), (Alpha, 3));
TESK_LAYOUT(DXVADDI_AYUVSAMPLE16, 8, (Cr, 0), (Cb, 2), (Y, 4), (Alpha, 6));
TESK_LAYOUT(DXVADDI_PROCAMPVALUES, 16, (Brightness, 0), (Contrast, 4), (Hue, 8), (Saturation, 12));
TESK_LAYOUT(DXVADDI_FILTERVALUES, 12, (Level, 0), (Threshold, 4), (Radius, 8));
// Pal is an array in place, not a pointer: from 68 to 132 are 64 bytes, which is 16 colors of 4
// bytes. PlanarAlpha takes the last word, so samples in an array are 136 bytes apart.
TESK_LAYOUT(DXVADDI_VIDEOSAMPLE, 136, (Start, 0), (End, 8), (SampleFormat, 16), (SampleFlags, 20),
    (SrcResource, 24), (SrcSubResourceIndex, 32), (SrcRect, 36), (DstRect, 52), (Pal, 68),
    (PlanarAlpha, 132));
TESK_LAYOUT(D3DDDIARG_CREATEVIDEOPROCESSDEVICE, 64, (pVideoProcGuid, 0), (VideoDesc, 8),
    (RenderTargetFormat, 48), (MaxSubStreams, 52), (hVideoProcess, 56));
TESK_LAYOUT(D3DDDIARG_SETVIDEOPROCESSRENDERTARGET, 24, (hVideoProcess, 0), (hRenderTarget, 8),
    (SubResourceIndex, 16));
TESK_LAYOUT(D3DDDIARG_VIDEOPROCESSENDFRAME, 16, (hVideoProcess, 0), (pHandleComplete, 8));
// The time of the frame comes first, so hVideoProcess is at 8 and not at 0 as in the other calls
// on a video processor. The nested values follow without gaps: 60 + 16 = 76, then four filters of
// 12 bytes from 80 to 128. Only the count at the end is padded, from 140 to 144.
TESK_LAYOUT(D3DDDIARG_VIDEOPROCESSBLT, 144, (TargetFrame, 0), (hVideoProcess, 8), (TargetRect, 16),
    (ConstrictionSize, 32), (StreamingFlags, 40), (BackgroundColor, 44), (DestFormat, 52),
    (DestFlags, 56), (ProcAmpValues, 60), (Alpha, 76), (NoiseFilterLuma, 80),
    (NoiseFilterChroma, 92), (DetailFilterLuma, 104), (DetailFilterChroma, 116),
    (pSrcSurfaces, 128), (NumSrcSurfaces, 136));
TESK_LAYOUT(D3DDDIARG_CREATEEXTENSIONDEVICE, 24, (pGuid, 0), (pPrivate, 8), (hExtension, 16));
TESK_LAYOUT(D3DDDIARG_EXTENSIONEXECUTE, 48, (hExtension, 0), (Function, 8), (pPrivateInput, 16),
    (pPrivateOutput, 24), (NumBuffers, 32), (pBuffers, 40));

// --- DXVA-HD

TESK_LAYOUT(D3DDDI_DXVAHD_VPDEVCAPS, 44, (DeviceType, 0), (DeviceCaps, 4), (FeatureCaps, 8),
    (FilterCaps, 12), (InputFormatCaps, 16), (InputPool, 20), (OutputFormatCount, 24),
    (InputFormatCount, 28), (VideoProcessorCount, 32), (MaxInputStreams, 36),
    (MaxStreamStates, 40));
// VPGuid is stored in place and takes the first 16 bytes. The creation of a processor below names
// it by pointer instead.
TESK_LAYOUT(D3DDDI_DXVAHD_VPCAPS, 36, (VPGuid, 0), (PastFrames, 16), (FutureFrames, 20),
    (ProcessorCaps, 24), (ITelecineCaps, 28), (CustomRateCount, 32));
TESK_LAYOUT(D3DDDI_DXVAHD_CUSTOM_RATE_DATA, 20, (CustomRate, 0), (OutputFrames, 8),
    (InputInterlaced, 12), (InputFramesOrFields, 16));
TESK_LAYOUT(D3DDDI_DXVAHD_FILTER_RANGE_DATA, 16, (Minimum, 0), (Maximum, 4), (Default, 8),
    (Multiplier, 12));
// Enable is a 4-byte BOOL, not a C++ bool. With a bool the rectangle would still start at 4, but
// three of the bytes before it would be padding with no set value.
TESK_LAYOUT(DXVAHD_BLT_STATE_TARGET_RECT_DATA, 20, (Enable, 0), (TargetRect, 4));
// Only the size matters to the records that contain it. Four 4-byte components make 16, so the
// background color at 4 ends at 20.
TESK_LAYOUT(DXVAHD_COLOR, 16);
TESK_LAYOUT(DXVAHD_BLT_STATE_BACKGROUND_COLOR_DATA, 20, (YCbCr, 0), (BackgroundColor, 4));
TESK_LAYOUT(DXVAHD_COLOR_SPACE, 4);
TESK_LAYOUT(DXVAHD_BLT_STATE_ALPHA_FILL_DATA, 8, (Mode, 0), (StreamNumber, 4));
TESK_LAYOUT(DXVAHD_BLT_STATE_CONSTRICTION_DATA, 12, (Enable, 0), (Size, 4));
// The GUID is in place, the data behind a pointer. DataSize ends at 20, so the pointer moves to
// 24.
TESK_LAYOUT(DXVAHD_PRIVATE_STATE, 32, (Guid, 0), (DataSize, 16), (pData, 24));
// The custom rate is a fraction of two words in place, 8 + 8 = 16, and no pointer.
TESK_LAYOUT(
    DXVAHD_STREAM_STATE_OUTPUT_RATE_DATA, 16, (RepeatFrame, 0), (OutputRate, 4), (CustomRate, 8));
TESK_LAYOUT(DXVAHD_STREAM_STATE_SOURCE_RECT_DATA, 20, (Enable, 0), (SourceRect, 4));
TESK_LAYOUT(DXVAHD_STREAM_STATE_DESTINATION_RECT_DATA, 20, (Enable, 0), (DestinationRect, 4));
TESK_LAYOUT(DXVAHD_STREAM_STATE_ALPHA_DATA, 8, (Enable, 0), (Alpha, 4));
TESK_LAYOUT(DXVAHD_STREAM_STATE_PALETTE_DATA, 16, (Count, 0), (pEntries, 8));
TESK_LAYOUT(DXVAHD_STREAM_STATE_LUMA_KEY_DATA, 12, (Enable, 0), (Lower, 4), (Upper, 8));
// The two ratios are fractions of 8 bytes: 4 + 8 = 12 and 12 + 8 = 20.
TESK_LAYOUT(DXVAHD_STREAM_STATE_ASPECT_RATIO_DATA, 20, (Enable, 0), (SourceAspectRatio, 4),
    (DestinationAspectRatio, 12));
TESK_LAYOUT(DXVAHD_STREAM_STATE_FILTER_DATA, 8, (Enable, 0), (Level, 4));
TESK_LAYOUT(D3DDDIARG_CREATEVIDEOPROCESSOR, 16, (pVPGuid, 0), (hVideoProcessor, 8));
// State and DataSize share the eight bytes before the pointer. The setting of a stream's state
// below has StreamNumber in front of them, which moves DataSize to 16 and the pointer to 24, past
// a gap.
TESK_LAYOUT(D3DDDIARG_SETVIDEOPROCESSBLTSTATE, 24, (hVideoProcessor, 0), (State, 8), (DataSize, 12),
    (pData, 16));
TESK_LAYOUT(D3DDDIARG_GETVIDEOPROCESSBLTSTATEPRIVATE, 16, (hVideoProcessor, 0), (pData, 8));
TESK_LAYOUT(D3DDDIARG_SETVIDEOPROCESSSTREAMSTATE, 32, (hVideoProcessor, 0), (StreamNumber, 8),
    (State, 12), (DataSize, 16), (pData, 24));
TESK_LAYOUT(D3DDDIARG_GETVIDEOPROCESSSTREAMSTATEPRIVATE, 24, (hVideoProcessor, 0),
    (StreamNumber, 8), (pData, 16));
TESK_LAYOUT(DXVAHDDDI_SURFACE, 16, (hResource, 0), (SubResourceIndex, 8));
// The current surface is stored in place, 32 to 48, while the past and future ones are reached by
// pointers on either side of it. Five words end at 20, and a gap precedes the first pointer.
TESK_LAYOUT(DXVAHDDDI_STREAM_DATA, 56, (Enable, 0), (OutputIndex, 4), (InputFrameOrField, 8),
    (PastFrames, 12), (FutureFrames, 16), (pPastSurfaces, 24), (InputSurface, 32),
    (pFutureSurfaces, 48));
// OutputSurface is in place as well, 8 + 16 = 24. The streams behind pStreams are 56 bytes apart.
TESK_LAYOUT(D3DDDIARG_VIDEOPROCESSBLTHD, 40, (hVideoProcessor, 0), (OutputSurface, 8),
    (OutputFrame, 24), (StreamCount, 28), (pStreams, 32));

// The records of AVC picture parameters derive from the one with their common fields. The compiler
// warns of offsetof on such records, but answers it correctly.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

// --- The compressed buffers of a decoder

TESK_LAYOUT(DXVA_PictureParameters, 44, (wDecodedPictureIndex, 0), (wDeblockedPictureIndex, 2),
    (wForwardRefPictureIndex, 4), (wBackwardRefPictureIndex, 6), (wPicWidthInMBminus1, 8),
    (wPicHeightInMBminus1, 10), (bMacroblockWidthMinus1, 12), (bMacroblockHeightMinus1, 13),
    (bBlockWidthMinus1, 14), (bBlockHeightMinus1, 15), (bBPPminus1, 16), (bPicStructure, 17),
    (bSecondField, 18), (bPicIntra, 19), (bPicBackwardPrediction, 20),
    (bBidirectionalAveragingMode, 21), (bMVprecisionAndChromaRelation, 22), (bChromaFormat, 23),
    (bPicScanFixed, 24), (bPicScanMethod, 25), (bPicReadbackRequests, 26), (bRcontrol, 27),
    (bPicSpatialResid8, 28), (bPicOverflowBlocks, 29), (bPicExtrapolation, 30), (bPicDeblocked, 31),
    (bPicDeblockConfined, 32), (bPic4MVallowed, 33), (bPicOBMC, 34), (bPicBinPB, 35), (bMV_RPS, 36),
    (bReservedBits, 37), (wBitstreamFcodes, 38), (wBitstreamPCEelements, 40),
    (bBitstreamConcealmentNeed, 42), (bBitstreamConcealmentMethod, 43));
// The flags take four bytes and the matrices 512, which is 4 x 64 coefficients of 2 bytes.
TESK_LAYOUT(DXVA_QmatrixData, 516, (bNewQmatrix, 0), (Qmatrix, 4));
// The size isn't a multiple of four though the record has 4-byte members, so it must be packed:
// usual alignment would give 24. Slices lie back to back, and the second one's dwSliceBitsInBuffer
// is at 22 + 4 = 26. Code that reads it must not count on an aligned address.
TESK_LAYOUT(DXVA_SliceInfo, 22, (wHorizontalPosition, 0), (wVerticalPosition, 2),
    (dwSliceBitsInBuffer, 4), (dwSliceDataLocation, 8), (bStartCodeBitOffset, 12),
    (bReservedBits, 13), (wMBbitOffset, 14), (wNumberMBsInSlice, 16), (wQuantizerScaleCode, 18),
    (wBadSliceChopping, 20));
// bNumCoef has the last six bytes, from 10 to 16, one for each block of a macroblock.
TESK_LAYOUT(DXVA_MBctrl_I, 16, (wMBaddress, 0), (wMBtype, 2), (dwMB_SNL, 4), (wPatternCode, 8),
    (bNumCoef, 10));
TESK_LAYOUT(DXVA_MVvalue, 4, (horz, 0), (vert, 2));
// Only the vectors are listed. They fill the second half of the record: 16 + 4 x 4 = 32.
TESK_LAYOUT(DXVA_MBctrl_P, 32, (MVector, 16));
// The feedback number has 2 bytes here and 4 in DXVA_Status_H264, and the picture index 2 bytes
// against 1. Both reports have 12 bytes and agree from bBufType at 7 on.
TESK_LAYOUT(DXVA_Status_VC1, 12, (StatusReportFeedbackNumber, 0), (wDecodedPictureIndex, 2),
    (wDeblockedPictureIndex, 4), (bPicStructure, 6), (bBufType, 7), (bStatus, 8),
    (bReserved8Bits, 9), (wNumMbsAffected, 10));
// A picture entry is a single byte, which lets lists of them be counted in bytes: 16 entries in
// RefFrameList below run from 16 to 32.
TESK_LAYOUT(DXVA_PicEntry_H264, 1);
// The lists are made for 16 reference frames: RefFrameList 16 bytes, FieldOrderCntList 16 x 2 x 4
// = 128 and FrameNumList 16 x 2 = 32. UsedForReferenceFlags has two bits for a frame and
// NonExistingFrameFlags one. The end at 230 isn't a multiple of four despite the 4-byte members,
// so this record is packed too.
TESK_LAYOUT(DXVA_PicParams_H264_Common, 230, (wFrameWidthInMbsMinus1, 0),
    (wFrameHeightInMbsMinus1, 2), (CurrPic, 4), (num_ref_frames, 5), (wBitFields, 6),
    (bit_depth_luma_minus8, 8), (bit_depth_chroma_minus8, 9), (Reserved16Bits, 10),
    (StatusReportFeedbackNumber, 12), (RefFrameList, 16), (CurrFieldOrderCnt, 32),
    (FieldOrderCntList, 40), (pic_init_qs_minus26, 168), (chroma_qp_index_offset, 169),
    (second_chroma_qp_index_offset, 170), (ContinuationFlag, 171), (pic_init_qp_minus26, 172),
    (num_ref_idx_l0_active_minus1, 173), (num_ref_idx_l1_active_minus1, 174), (Reserved8BitsA, 175),
    (FrameNumList, 176), (UsedForReferenceFlags, 208), (NonExistingFrameFlags, 212),
    (frame_num, 214), (log2_max_frame_num_minus4, 216), (pic_order_cnt_type, 217),
    (log2_max_pic_order_cnt_lsb_minus4, 218), (delta_pic_order_always_zero_flag, 219),
    (direct_8x8_inference_flag, 220), (entropy_coding_mode_flag, 221),
    (pic_order_present_flag, 222), (num_slice_groups_minus1, 223), (slice_group_map_type, 224),
    (deblocking_filter_control_present_flag, 225), (redundant_pic_cnt_present_flag, 226),
    (Reserved8BitsB, 227), (slice_group_change_rate_minus1, 228));
// The map follows the common fields at once, at 230. It has 1040 - 230 = 810 bytes. Any padding
// after the common part would shift it and make the record too long.
TESK_LAYOUT(DXVA_PicParams_H264, 1040, (SliceGroupMap, 230));
// Padding is an explicit byte here, which brings view_id to an even place. Four groups follow,
// each with 16 counts of one byte and 16 x 16 view numbers of 2 bytes, so 16 + 512 = 528 bytes a
// group: 264, 792, 1320, 1848, and 2376 for what comes after them. ViewIDList has 16 numbers of 2
// bytes at the end.
TESK_LAYOUT(DXVA_PicParams_H264_MVC, 2412, (num_views_minus1, 230), (padding, 231), (view_id, 232),
    (num_anchor_refs_l0, 264), (anchor_ref_l0, 280), (num_anchor_refs_l1, 792),
    (anchor_ref_l1, 808), (num_non_anchor_refs_l0, 1320), (non_anchor_ref_l0, 1336),
    (num_non_anchor_refs_l1, 1848), (non_anchor_ref_l1, 1864), (curr_view_id, 2376),
    (anchor_pic_flag, 2378), (inter_view_flag, 2379), (ViewIDList, 2380));
// Six lists of 16 bytes make 96, and two of 64 bytes make the other 128.
TESK_LAYOUT(DXVA_Qmatrix_H264, 224, (bScalingLists4x4, 0), (bScalingLists8x8, 96));
// Packed to 10 bytes, where usual alignment would give 12. In an array the second slice begins at
// 10, and its 4-byte members are then off a multiple of four.
TESK_LAYOUT(DXVA_Slice_H264_Short, 10, (BSNALunitDataLocation, 0), (SliceBytesInBuffer, 4),
    (wBadSliceChopping, 8));
// The first three members match the short form, but the step from slice to slice is 864 instead of
// 10. RefPicList has 2 x 32 entries of one byte. Weights has 2 lists x 32 pictures x 3 planes x 2
// values x 2 bytes = 768, from 88 to 856.
TESK_LAYOUT(DXVA_Slice_H264_Long, 864, (BSNALunitDataLocation, 0), (SliceBytesInBuffer, 4),
    (wBadSliceChopping, 8), (first_mb_in_slice, 10), (NumMbsForSlice, 12),
    (BitOffsetToSliceData, 14), (slice_type, 16), (luma_log2_weight_denom, 17),
    (chroma_log2_weight_denom, 18), (num_ref_idx_l0_active_minus1, 19),
    (num_ref_idx_l1_active_minus1, 20), (slice_alpha_c0_offset_div2, 21),
    (slice_beta_offset_div2, 22), (Reserved8Bits, 23), (RefPicList, 24), (Weights, 88),
    (slice_qs_delta, 856), (slice_qp_delta, 857), (redundant_pic_cnt, 858),
    (direct_spatial_mv_pred_flag, 859), (cabac_init_idc, 860), (disable_deblocking_filter_idc, 861),
    (slice_id, 862));
// The members intra and inter share the last 12 bytes, and the type of the macroblock decides
// which one holds. Three 16-bit patterns lie between 6 and 12 and three quantizer bytes between 12
// and 15.
TESK_LAYOUT(DXVA_MBctrl_H264, 32, (dwMBtype, 0), (CurrMbAddr, 4), (wPatternCode, 6), (bQpPrime, 12),
    (bMBresidDataQuantity, 15), (dwMBdataLocation, 16), (intra, 20), (inter, 20));
TESK_LAYOUT(DXVA_Status_H264, 12, (StatusReportFeedbackNumber, 0), (CurrPic, 4),
    (field_pic_flag, 5), (bDXVA_Func, 6), (bBufType, 7), (bStatus, 8), (bReserved8Bits, 9),
    (wNumMbsAffected, 10));

// --- Windows' kernel, past the runtime

TESK_LAYOUT(LUID, 8, (LowPart, 0), (HighPart, 4));
// The LUID is two 4-byte halves, so it can start at 12. Declared as one 64-bit number it would
// move to 16 and the record would grow to 32.
TESK_LAYOUT(
    D3DKMT_OPENADAPTERFROMHDC, 24, (hDc, 0), (hAdapter, 8), (AdapterLuid, 12), (VidPnSourceId, 20));
// The kernel's handles have 4 bytes, so the first four members fill 16 bytes evenly and hContext
// fits beside the size at 28. Nothing is padded.
TESK_LAYOUT(D3DKMT_ESCAPE, 32, (hAdapter, 0), (hDevice, 4), (Type, 8), (Flags, 12),
    (pPrivateDriverData, 16), (PrivateDriverDataSize, 24), (hContext, 28));
TESK_LAYOUT(D3DKMT_CLOSEADAPTER, 4);

// --- The system

TESK_LAYOUT(TRACE_GUID_REGISTRATION, 16, (Guid, 0), (RegHandle, 8));
// Here the GUID is in place, 24 to 40. The record's first two members are 16-bit numbers that
// share one word.
TESK_LAYOUT(EVENT_TRACE_HEADER, 48, (Size, 0), (FieldTypeFlags, 2), (Class, 4), (ThreadId, 8),
    (ProcessId, 12), (TimeStamp, 16), (Guid, 24), (ClientContext, 40), (Flags, 44));
// The texts are arrays in place with one byte a character: 32 for DeviceName, 128 for each of the
// other three. So 4 + 32 = 36, 36 + 128 = 164, and after StateFlags 168 + 2 x 128 = 424. With wide
// characters the offsets would differ.
TESK_LAYOUT(DISPLAY_DEVICEA, 424, (cb, 0), (DeviceName, 4), (DeviceString, 36), (StateFlags, 164),
    (DeviceID, 168), (DeviceKey, 296));
// Version is followed by a gap and Flags by padding, so the six pointers in between lie evenly
// from 8 to 56.
TESK_LAYOUT(TP_CALLBACK_ENVIRON, 64, (Version, 0), (Pool, 8), (CleanupGroup, 16),
    (CleanupGroupCancelCallback, 24), (RaceDll, 32), (ActivationContext, 40),
    (FinalizationCallback, 48), (Flags, 56));
// dwActiveProcessorMask is as wide as a pointer, 24 to 32, in spite of its prefix. With 4 bytes
// the members behind it would move forward.
TESK_LAYOUT(SYSTEM_INFO, 48, (wProcessorArchitecture, 0), (wReserved, 2), (dwPageSize, 4),
    (lpMinimumApplicationAddress, 8), (lpMaximumApplicationAddress, 16),
    (dwActiveProcessorMask, 24), (dwNumberOfProcessors, 32), (dwProcessorType, 36),
    (dwAllocationGranularity, 40), (wProcessorLevel, 44), (wProcessorRevision, 46));
// Five 4-byte numbers and 128 one-byte characters, 20 + 128 = 148.
TESK_LAYOUT(OSVERSIONINFOA, 148, (dwOSVersionInfoSize, 0), (dwMajorVersion, 4), (dwMinorVersion, 8),
    (dwBuildNumber, 12), (dwPlatformId, 16), (szCSDVersion, 20));
