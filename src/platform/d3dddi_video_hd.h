// Display driver interface: the DXVA-HD video processor.
#pragma once

#include "platform/d3dddi_types.h"

// --- Capabilities

struct D3DDDI_DXVAHD_VPDEVCAPS {
    UINT DeviceType;
    UINT DeviceCaps;
    UINT FeatureCaps;
    // Bit n stands for the filter whose stream state is 100 + n: bit 3 is saturation, state 103.
    UINT FilterCaps;
    UINT InputFormatCaps;
    D3DDDI_POOL InputPool;
    UINT OutputFormatCount;
    UINT InputFormatCount;
    UINT VideoProcessorCount;
    // This limits the streams enabled in one blit, while MaxStreamStates limits the streams whose
    // state is kept. The second can be larger, so a valid stream number isn't bounded by the
    // first.
    UINT MaxInputStreams;
    UINT MaxStreamStates;
};

struct D3DDDI_DXVAHD_VPCAPS {
    GUID VPGuid;
    UINT PastFrames;
    UINT FutureFrames;
    UINT ProcessorCaps;
    UINT ITelecineCaps;
    // The number of D3DDDI_DXVAHD_CUSTOM_RATE_DATA records that can be asked for this processor.
    UINT CustomRateCount;
};

// The rate is output over input. Turning 30 interlaced frames a second into 24 film frames has a
// CustomRate of 4/5: 4 OutputFrames from 10 InputFramesOrFields, which are fields because
// InputInterlaced is set.
struct D3DDDI_DXVAHD_CUSTOM_RATE_DATA {
    D3DDDI_RATIONAL CustomRate;
    UINT OutputFrames;
    BOOL InputInterlaced;
    UINT InputFramesOrFields;
};

// Levels are integers, and Multiplier turns them into the filter's real value: with 0.01, a
// Default of 100 means 1.0.
struct D3DDDI_DXVAHD_FILTER_RANGE_DATA {
    INT Minimum;
    INT Maximum;
    INT Default;
    float Multiplier;
};

// --- The state of a processor, each kind with its data

enum DXVAHD_BLT_STATE : UINT {
    // The value of the state decides which of the data structs below pData points to, so a new
    // state needs its own struct and a matching case wherever states are read.
    DXVAHD_BLT_STATE_TARGET_RECT = 0,
    DXVAHD_BLT_STATE_BACKGROUND_COLOR = 1,
    DXVAHD_BLT_STATE_OUTPUT_COLOR_SPACE = 2,
    DXVAHD_BLT_STATE_ALPHA_FILL = 3,
    DXVAHD_BLT_STATE_CONSTRICTION = 4,
    DXVAHD_BLT_STATE_PRIVATE = 1000,
};

struct DXVAHD_BLT_STATE_TARGET_RECT_DATA {
    BOOL Enable;
    RECT TargetRect;
};

// Red, green, blue and alpha, or Y, Cb, Cr and alpha.
struct DXVAHD_COLOR {
    float Components[4];
};

struct DXVAHD_BLT_STATE_BACKGROUND_COLOR_DATA {
    // Decides how the four components are read: as Y, Cb, Cr and alpha when set, else as red,
    // green, blue and alpha.
    BOOL YCbCr;
    DXVAHD_COLOR BackgroundColor;
};

// The colour space of the output, or of an input stream.
struct DXVAHD_COLOR_SPACE {
    // Masks for Value, not alternatives: 0xC has both bits set. Without Matrix709 the YCbCr matrix
    // is that of BT.601.
    enum : UINT { Matrix709 = 0x4, XvYcc = 0x8 };
    UINT Value;
};
using DXVAHD_BLT_STATE_OUTPUT_COLOR_SPACE_DATA = DXVAHD_COLOR_SPACE;
using DXVAHD_STREAM_STATE_INPUT_COLOR_SPACE_DATA = DXVAHD_COLOR_SPACE;

struct DXVAHD_BLT_STATE_ALPHA_FILL_DATA {
    UINT Mode;
    // Counts only in the mode that takes alpha from an input stream.
    UINT StreamNumber;
};

struct DXVAHD_BLT_STATE_CONSTRICTION_DATA {
    BOOL Enable;
    SIZE Size;
};

struct DXVAHD_PRIVATE_STATE {
    GUID Guid;
    UINT DataSize;
    void* pData;
};
using DXVAHD_BLT_STATE_PRIVATE_DATA = DXVAHD_PRIVATE_STATE;
using DXVAHD_STREAM_STATE_PRIVATE_DATA = DXVAHD_PRIVATE_STATE;

// --- The state of an input stream, each kind with its data

enum DXVAHD_STREAM_STATE : UINT {
    DXVAHD_STREAM_STATE_D3DFORMAT = 0,
    DXVAHD_STREAM_STATE_FRAME_FORMAT = 1,
    DXVAHD_STREAM_STATE_INPUT_COLOR_SPACE = 2,
    DXVAHD_STREAM_STATE_OUTPUT_RATE = 3,
    DXVAHD_STREAM_STATE_SOURCE_RECT = 4,
    DXVAHD_STREAM_STATE_DESTINATION_RECT = 5,
    DXVAHD_STREAM_STATE_ALPHA = 6,
    DXVAHD_STREAM_STATE_PALETTE = 7,
    DXVAHD_STREAM_STATE_LUMA_KEY = 8,
    DXVAHD_STREAM_STATE_ASPECT_RATIO = 9,
    // The seven filters from 100 to 106 share DXVAHD_STREAM_STATE_FILTER_DATA, so State - 100 can
    // serve as the filter's index.
    DXVAHD_STREAM_STATE_FILTER_BRIGHTNESS = 100,
    DXVAHD_STREAM_STATE_FILTER_CONTRAST = 101,
    DXVAHD_STREAM_STATE_FILTER_HUE = 102,
    DXVAHD_STREAM_STATE_FILTER_SATURATION = 103,
    DXVAHD_STREAM_STATE_FILTER_NOISE_REDUCTION = 104,
    DXVAHD_STREAM_STATE_FILTER_EDGE_ENHANCEMENT = 105,
    DXVAHD_STREAM_STATE_FILTER_ANAMORPHIC_SCALING = 106,
    DXVAHD_STREAM_STATE_PRIVATE = 1000,
};

struct DXVAHD_STREAM_STATE_OUTPUT_RATE_DATA {
    BOOL RepeatFrame;
    UINT OutputRate;
    // Counts only when OutputRate asks for a custom rate.
    D3DDDI_RATIONAL CustomRate;
};

struct DXVAHD_STREAM_STATE_SOURCE_RECT_DATA {
    BOOL Enable;
    RECT SourceRect;
};

struct DXVAHD_STREAM_STATE_DESTINATION_RECT_DATA {
    BOOL Enable;
    RECT DestinationRect;
};

struct DXVAHD_STREAM_STATE_ALPHA_DATA {
    BOOL Enable;
    float Alpha;
};

struct DXVAHD_STREAM_STATE_PALETTE_DATA {
    UINT Count;
    const UINT* pEntries;
};

struct DXVAHD_STREAM_STATE_LUMA_KEY_DATA {
    // Pixels whose luma lies between Lower and Upper become transparent. Both are fractions of the
    // full range: an Upper of 0.1 reaches code 25 in 8-bit video.
    BOOL Enable;
    float Lower;
    float Upper;
};

struct DXVAHD_STREAM_STATE_ASPECT_RATIO_DATA {
    BOOL Enable;
    D3DDDI_RATIONAL SourceAspectRatio;
    D3DDDI_RATIONAL DestinationAspectRatio;
};

struct DXVAHD_STREAM_STATE_FILTER_DATA {
    BOOL Enable;
    INT Level;
};

// --- Arguments of the device functions

struct D3DDDIARG_CREATEVIDEOPROCESSOR {
    const GUID* pVPGuid;
    HANDLE hVideoProcessor; // answered
};

struct D3DDDIARG_SETVIDEOPROCESSBLTSTATE {
    HANDLE hVideoProcessor;
    DXVAHD_BLT_STATE State;
    // Has to fit the struct that State calls for, since pData carries no type of its own.
    UINT DataSize;
    const void* pData;
};

struct D3DDDIARG_GETVIDEOPROCESSBLTSTATEPRIVATE {
    HANDLE hVideoProcessor;
    DXVAHD_BLT_STATE_PRIVATE_DATA* pData;
};

struct D3DDDIARG_SETVIDEOPROCESSSTREAMSTATE {
    HANDLE hVideoProcessor;
    UINT StreamNumber;
    DXVAHD_STREAM_STATE State;
    UINT DataSize;
    const void* pData;
};

struct D3DDDIARG_GETVIDEOPROCESSSTREAMSTATEPRIVATE {
    HANDLE hVideoProcessor;
    UINT StreamNumber;
    DXVAHD_STREAM_STATE_PRIVATE_DATA* pData;
};

struct DXVAHDDDI_SURFACE {
    HANDLE hResource;
    UINT SubResourceIndex;
};

struct DXVAHDDDI_STREAM_DATA {
    BOOL Enable;
    // The position within the cycle of the output rate. With 4 frames made from 10 fields it runs
    // 0, 1, 2, 3 and starts again, while InputFrameOrField stays at 0 for the first four and then
    // goes to 10.
    UINT OutputIndex;
    UINT InputFrameOrField;
    // PastFrames and FutureFrames count the entries of pPastSurfaces and pFutureSurfaces; near the
    // start or end of a video there can be fewer than the processor would like.
    UINT PastFrames;
    UINT FutureFrames;
    const DXVAHDDDI_SURFACE* pPastSurfaces;
    DXVAHDDDI_SURFACE InputSurface;
    const DXVAHDDDI_SURFACE* pFutureSurfaces;
};

struct D3DDDIARG_VIDEOPROCESSBLTHD {
    HANDLE hVideoProcessor;
    DXVAHDDDI_SURFACE OutputSurface;
    UINT OutputFrame;
    UINT StreamCount;
    // The position in this array is the stream number that the stream states were set with.
    const DXVAHDDDI_STREAM_DATA* pStreams;
};
