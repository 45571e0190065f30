// Display driver interface: video decoding and the DXVA2 video-process device.
#pragma once

#include "platform/d3dddi_types.h"

// --- Describing video

struct DXVADDI_FREQUENCY {
    // A rate is kept as a fraction so that one like 29.97 Hz stays exact: 30000 over 1001. Compare
    // two rates by cross-multiplying, since 50/2 and 25/1 are equal.
    UINT Numerator;
    UINT Denominator;
};

// Sample format in bits 0 to 7, transfer matrix in bits 15 to 17.
struct DXVADDI_EXTENDEDFORMAT {
    // Value & 0xFF reads the sample format and Value >> 15 & 7 the matrix: 0x10003 holds format 3
    // and matrix 2.
    UINT Value;
};

struct DXVADDI_VIDEODESC {
    UINT SampleWidth;
    UINT SampleHeight;
    DXVADDI_EXTENDEDFORMAT SampleFormat;
    D3DDDIFORMAT Format;
    DXVADDI_FREQUENCY InputSampleFreq;
    DXVADDI_FREQUENCY OutputFrameFreq;
    UINT UABProtectionLevel;
    UINT Reserved;
};

// A number with 16 fractional bits.
struct DXVADDI_FIXED32 {
    // 1.0 is stored as 0x10000, 1.5 as 0x18000 and -0.5 as -0x8000. A product of two such numbers
    // needs 64 bits before it is shifted back by 16.
    LONG ll;
};

// The step has 16 fractional bits as well, so a step of 0.01 is stored as 655, slightly less than
// asked for.
struct DXVADDI_VALUERANGE {
    DXVADDI_FIXED32 MinValue;
    DXVADDI_FIXED32 MaxValue;
    DXVADDI_FIXED32 DefaultValue;
    DXVADDI_FIXED32 StepSize;
};

// Untyped data whose layout only the application and the driver agree on; DataSize is in bytes.
struct DXVADDI_PRIVATEDATA {
    void* pData;
    UINT DataSize;
};

struct DXVADDI_PRIVATEBUFFER {
    HANDLE hResource;
    UINT SubResourceIndex;
    UINT DataOffset;
    UINT DataSize;
};

// --- Decoding

struct DXVADDI_CONFIGPICTUREDECODE {
    // Each of the three kinds of data can be encrypted in its own way, so one GUID doesn't speak
    // for the others.
    GUID guidConfigBitstreamEncryption;
    GUID guidConfigMBcontrolEncryption;
    GUID guidConfigResidDiffEncryption;
    // 0 means that the host parses the bitstream and sends macroblock records; otherwise it sends
    // raw slices. For H.264, 1 goes with the long slice record and 2 with the short one, so this
    // value decides how the slice buffer has to be read.
    UINT ConfigBitstreamRaw;
    UINT ConfigMBcontrolRasterOrder;
    UINT ConfigResidDiffHost;
    UINT ConfigSpatialResid8;
    UINT ConfigResid8Subtraction;
    UINT ConfigSpatialHost8or9Clipping;
    UINT ConfigSpatialResidInterleaved;
    UINT ConfigIntraResidUnsigned;
    UINT ConfigResidDiffAccelerator;
    UINT ConfigHostInverseScan;
    UINT ConfigSpecificIDCT;
    UINT Config4GroupedCoefs;
    USHORT ConfigMinRenderTargetBuffCount;
    USHORT ConfigDecoderSpecific;
};

struct DXVADDI_DECODEINPUT {
    const GUID* pGuid;
    DXVADDI_VIDEODESC VideoDesc;
};

struct DXVADDI_DECODEBUFFERINFO {
    D3DDDIFORMAT CompressedBufferType;
    UINT CreationWidth;
    UINT CreationHeight;
    D3DDDI_POOL CreationPool;
};

struct DXVADDI_DECODEBUFFERDESC {
    HANDLE hBuffer;
    D3DDDIFORMAT CompressedBufferType;
    UINT BufferIndex;
    // Offset and size are in bytes and select the part of the buffer that holds valid data; the
    // buffer itself may be larger.
    UINT DataOffset;
    UINT DataSize;
    UINT FirstMBaddress;
    UINT NumMBsInBuffer;
    UINT Width;
    UINT Height;
    UINT Stride;
    UINT ReservedBits;
    void* pCipherCounter;
};

// The GUID, the description and the configuration go in, and hDecode comes back. The other decode
// records carry that handle to name the decoder.
struct D3DDDIARG_CREATEDECODEDEVICE {
    const GUID* pGuid;
    DXVADDI_VIDEODESC VideoDesc;
    const DXVADDI_CONFIGPICTUREDECODE* pConfig;
    HANDLE hDecode; // answered
};

struct D3DDDIARG_SETDECODERENDERTARGET {
    HANDLE hDecode;
    HANDLE hRenderTarget;
    UINT SubResourceIndex;
};

// A picture is decoded in a fixed order: begin the frame, execute one or more times, end the
// frame.
struct D3DDDIARG_DECODEBEGINFRAME {
    HANDLE hDecode;
    const void* pPVPSetKey;
};

struct D3DDDIARG_DECODEENDFRAME {
    HANDLE hDecode;
    HANDLE* pHandleComplete;
};

// One call can carry several buffers that belong together, such as picture parameters, slices and
// bitstream; CompressedBufferType in each description tells them apart.
struct D3DDDIARG_DECODEEXECUTE {
    HANDLE hDecode;
    UINT NumCompBuffers;
    DXVADDI_DECODEBUFFERDESC* pCompressedBuffers;
};

struct D3DDDIARG_DECODEEXTENSIONEXECUTE {
    HANDLE hDecode;
    UINT Function;
    DXVADDI_PRIVATEDATA* pPrivateInput;
    DXVADDI_PRIVATEDATA* pPrivateOutput;
    UINT NumBuffers;
    DXVADDI_PRIVATEBUFFER* pBuffers;
};

// --- Processing

struct DXVADDI_VIDEOPROCESSORINPUT {
    const GUID* pVideoProcGuid;
    DXVADDI_VIDEODESC VideoDesc;
    D3DDDIFORMAT RenderTargetFormat;
};

struct DXVADDI_QUERYPROCAMPINPUT {
    const GUID* pVideoProcGuid;
    DXVADDI_VIDEODESC VideoDesc;
    D3DDDIFORMAT RenderTargetFormat;
    UINT ProcAmpCap;
};

struct DXVADDI_QUERYFILTERPROPERTYRANGEINPUT {
    const GUID* pVideoProcGuid;
    DXVADDI_VIDEODESC VideoDesc;
    D3DDDIFORMAT RenderTargetFormat;
    UINT FilterSetting;
};

struct DXVADDI_VIDEOPROCESSORCAPS {
    D3DDDI_POOL InputPool;
    UINT NumForwardRefSamples;
    UINT NumBackwardRefSamples;
    D3DDDIFORMAT OutputFormat;
    UINT DeinterlaceTechnology;
    UINT ProcAmpControlCaps;
    UINT VideoProcessorOperations;
    UINT NoiseFilterTechnology;
    UINT DetailFilterTechnology;
};

// The order in memory is Cr first. Read as a little-endian 32-bit number, alpha is on top: opaque
// black with Y 0x10 and both chroma values 0x80 is 0xFF108080.
struct DXVADDI_AYUVSAMPLE8 {
    BYTE Cr;
    BYTE Cb;
    BYTE Y;
    BYTE Alpha;
};

struct DXVADDI_AYUVSAMPLE16 {
    USHORT Cr;
    USHORT Cb;
    USHORT Y;
    USHORT Alpha;
};

struct DXVADDI_PROCAMPVALUES {
    DXVADDI_FIXED32 Brightness;
    DXVADDI_FIXED32 Contrast;
    DXVADDI_FIXED32 Hue;
    DXVADDI_FIXED32 Saturation;
};

struct DXVADDI_FILTERVALUES {
    DXVADDI_FIXED32 Level;
    DXVADDI_FIXED32 Threshold;
    DXVADDI_FIXED32 Radius;
};

struct DXVADDI_VIDEOSAMPLE {
    // Times are in units of 100 ns, so a frame of 25 Hz video lasts 400000. TargetFrame of the
    // blit is on the same scale.
    LONGLONG Start;
    LONGLONG End;
    DXVADDI_EXTENDEDFORMAT SampleFormat;
    UINT SampleFlags;
    HANDLE SrcResource;
    UINT SrcSubResourceIndex;
    RECT SrcRect;
    RECT DstRect;
    DXVADDI_AYUVSAMPLE8 Pal[16];
    // Opaque is 0x10000, as in the blit's own Alpha.
    DXVADDI_FIXED32 PlanarAlpha;
};

struct D3DDDIARG_CREATEVIDEOPROCESSDEVICE {
    const GUID* pVideoProcGuid;
    DXVADDI_VIDEODESC VideoDesc;
    D3DDDIFORMAT RenderTargetFormat;
    UINT MaxSubStreams;
    HANDLE hVideoProcess; // answered
};

struct D3DDDIARG_SETVIDEOPROCESSRENDERTARGET {
    HANDLE hVideoProcess;
    HANDLE hRenderTarget;
    UINT SubResourceIndex;
};

struct D3DDDIARG_VIDEOPROCESSENDFRAME {
    HANDLE hVideoProcess;
    HANDLE* pHandleComplete;
};

struct D3DDDIARG_VIDEOPROCESSBLT {
    LONGLONG TargetFrame;
    HANDLE hVideoProcess;
    RECT TargetRect;
    SIZE ConstrictionSize;
    UINT StreamingFlags;
    DXVADDI_AYUVSAMPLE16 BackgroundColor;
    DXVADDI_EXTENDEDFORMAT DestFormat;
    UINT DestFlags;
    DXVADDI_PROCAMPVALUES ProcAmpValues;
    DXVADDI_FIXED32 Alpha;
    DXVADDI_FILTERVALUES NoiseFilterLuma;
    DXVADDI_FILTERVALUES NoiseFilterChroma;
    DXVADDI_FILTERVALUES DetailFilterLuma;
    DXVADDI_FILTERVALUES DetailFilterChroma;
    // The array holds the main stream's reference samples and the substreams along with the
    // current picture, so NumSrcSurfaces can exceed 1 even for a single video.
    DXVADDI_VIDEOSAMPLE* pSrcSurfaces;
    UINT NumSrcSurfaces;
};

// --- Extension devices

struct D3DDDIARG_CREATEEXTENSIONDEVICE {
    const GUID* pGuid;
    DXVADDI_PRIVATEDATA* pPrivate;
    HANDLE hExtension; // answered
};

struct D3DDDIARG_EXTENSIONEXECUTE {
    HANDLE hExtension;
    // The number has a meaning only for the extension that hExtension was created for, and so do
    // the private data and buffers.
    UINT Function;
    DXVADDI_PRIVATEDATA* pPrivateInput;
    DXVADDI_PRIVATEDATA* pPrivateOutput;
    UINT NumBuffers;
    DXVADDI_PRIVATEBUFFER* pBuffers;
};
