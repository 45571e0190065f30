// Display driver interface: arguments of the device functions for state, shaders, streams, draws
// and queries. Register data, shader code and index data are passed beside them.
#pragma once

#include "platform/d3dddi_types.h"

// --- State

struct D3DDDIARG_RENDERSTATE {
    UINT State;
    // Some states are floats passed as their bit pattern: 1.0 arrives as 0x3F800000 and must be
    // reinterpreted, not converted.
    UINT Value;
};

struct D3DDDIARG_TEXTURESTAGESTATE {
    // The gap means that Stage cannot index a compact table directly; subtracting 241 from a
    // vertex sampler puts 257 to 260 at 16 to 19.
    UINT Stage; // pixel samplers 0 to 15, vertex samplers 257 to 260
    UINT State;
    UINT Value;
};

struct D3DDDIARG_VALIDATETEXTURESTAGESTATE {
    UINT NumPasses; // answered
};

struct D3DDDIARG_WINFO {
    float WNear;
    float WFar;
};

struct D3DDDIARG_VIEWPORTINFO {
    UINT X;
    UINT Y;
    UINT Width;
    UINT Height;
};

struct D3DDDIARG_ZRANGE {
    float MinZ;
    float MaxZ;
};

// Keeps points whose dot product with Plane is not negative: (0, 1, 0, -2) keeps y from 2 upwards
// when w is 1.
struct D3DDDIARG_SETCLIPPLANE {
    UINT Index;
    float Plane[4];
};

struct D3DDDIARG_SETRENDERTARGET {
    UINT RenderTargetIndex;
    HANDLE hRenderTarget;
    UINT SubResourceIndex;
};

struct D3DDDIARG_SETDEPTHSTENCIL {
    HANDLE hZBuffer;
};

// BEGIN and END bracket the recording of a state set, which EXECUTE applies and CAPTURE refreshes
// from the current state. CREATE makes one from a D3DSTATEBLOCKTYPE instead, without recording.
enum D3DHAL_STATESETOP : UINT {
    D3DHAL_STATESETBEGIN = 0,
    D3DHAL_STATESETEND = 1,
    D3DHAL_STATESETDELETE = 2,
    D3DHAL_STATESETEXECUTE = 3,
    D3DHAL_STATESETCAPTURE = 4,
    D3DHAL_STATESETCREATE = 5,
};

enum D3DSTATEBLOCKTYPE : UINT {
    D3DSBT_ALL = 1,
    D3DSBT_PIXELSTATE = 2,
    D3DSBT_VERTEXSTATE = 3,
};

struct D3DDDIARG_STATESET {
    D3DHAL_STATESETOP Operation;
    D3DSTATEBLOCKTYPE StateBlockType;
    HANDLE hStateSet;
};

// --- Clear

inline constexpr UINT D3DCLEAR_TARGET = 0x1;
inline constexpr UINT D3DCLEAR_ZBUFFER = 0x2;
inline constexpr UINT D3DCLEAR_STENCIL = 0x4;
inline constexpr UINT D3DCLEAR_COMPUTERECTS = 0x8;

struct D3DDDIARG_CLEAR {
    // Selects which fill values count: 0x6 clears depth and stencil and leaves FillColor unused.
    UINT Flags;
    UINT FillColor;
    float FillDepth;
    UINT FillStencil;
};

// --- Shaders

struct D3DDDIARG_CREATEPIXELSHADER {
    UINT CodeSize;       // in bytes
    HANDLE ShaderHandle; // answered
};

struct D3DDDIARG_CREATEVERTEXSHADERFUNC {
    UINT Size;           // in bytes
    HANDLE ShaderHandle; // answered
};

// Eight bytes without padding. Offset is in bytes within the stream's vertex, so a float2 that
// follows a float3 at 0 has Offset 12.
struct D3DDDIVERTEXELEMENT {
    WORD Stream;
    WORD Offset;
    BYTE Type;
    BYTE Method;
    BYTE Usage;
    BYTE UsageIndex;
};

struct D3DDDIARG_CREATEVERTEXSHADERDECL {
    UINT NumVertexElements;
    HANDLE ShaderHandle; // answered
};

// Registers that constants go to; four values for each register, but one for a Boolean.
struct D3DDDI_SHADERCONSTRANGE {
    // Count is in registers, not values: a Count of 2 goes with eight floats or integers, but with
    // two Booleans.
    UINT Register;
    UINT Count;
};
using D3DDDIARG_SETPIXELSHADERCONST = D3DDDI_SHADERCONSTRANGE;
using D3DDDIARG_SETPIXELSHADERCONSTI = D3DDDI_SHADERCONSTRANGE;
using D3DDDIARG_SETPIXELSHADERCONSTB = D3DDDI_SHADERCONSTRANGE;
using D3DDDIARG_SETVERTEXSHADERCONST = D3DDDI_SHADERCONSTRANGE;
using D3DDDIARG_SETVERTEXSHADERCONSTI = D3DDDI_SHADERCONSTRANGE;
using D3DDDIARG_SETVERTEXSHADERCONSTB = D3DDDI_SHADERCONSTRANGE;

// --- Streams

struct D3DDDIARG_SETSTREAMSOURCE {
    // Vertex n starts at Offset + n * Stride, in bytes: with 64 and 32, vertex 3 is at 160.
    UINT Stream;
    HANDLE hVertexBuffer;
    UINT Offset;
    UINT Stride;
};

struct D3DDDIARG_SETSTREAMSOURCEUM {
    UINT Stream;
    UINT Stride;
};

struct D3DDDIARG_SETSTREAMSOURCEFREQ {
    UINT Stream;
    // The top two bits are flags, as in SetStreamSourceFreq: 0x40000000 | 3 draws the indexed data
    // three times.
    UINT Divider;
};

struct D3DDDIARG_SETINDICES {
    HANDLE hIndexBuffer;
    UINT Stride; // size of an index
};

// --- Draws

enum D3DPRIMITIVETYPE : UINT {
    D3DPT_POINTLIST = 1,
    D3DPT_LINELIST = 2,
    D3DPT_LINESTRIP = 3,
    D3DPT_TRIANGLELIST = 4,
    D3DPT_TRIANGLESTRIP = 5,
    D3DPT_TRIANGLEFAN = 6,
};

// Counts primitives, not vertices: four triangles read 12 vertices as a list but 6 as a strip or
// fan.
struct D3DDDIARG_DRAWPRIMITIVE {
    D3DPRIMITIVETYPE PrimitiveType;
    UINT VStart;
    UINT PrimitiveCount;
};

struct D3DDDIARG_DRAWINDEXEDPRIMITIVE {
    D3DPRIMITIVETYPE PrimitiveType;
    // Signed, and added to each index after it is read: index 5 with base 100 fetches vertex 105.
    // MinIndex and NumVertices describe the indices before this addition.
    INT BaseVertexIndex;
    UINT MinIndex;
    UINT NumVertices;
    UINT StartIndex;
    UINT PrimitiveCount;
};

struct D3DDDIARG_DRAWPRIMITIVE2 {
    D3DPRIMITIVETYPE PrimitiveType;
    UINT FirstVertexOffset; // in bytes, like the other offsets
    UINT PrimitiveCount;
};

struct D3DDDIARG_DRAWINDEXEDPRIMITIVE2 {
    D3DPRIMITIVETYPE PrimitiveType;
    INT BaseVertexOffset;
    UINT MinIndex;
    UINT NumVertices;
    // In bytes, so 12 means the seventh index when indices are 16 bits wide.
    UINT StartIndexOffset;
    UINT PrimitiveCount;
};

// --- Queries

// Private query types are four characters, see FourCc.
enum D3DDDIQUERYTYPE : UINT {
    // Same number as D3DDEVINFOID_VCACHE; the answer is a D3DDEVINFO_VCACHE.
    D3DDDIQUERYTYPE_VCACHE = 4,
    D3DDDIQUERYTYPE_EVENT = 8,
    D3DDDIQUERYTYPE_OCCLUSION = 9,
    D3DDDIQUERYTYPE_TIMESTAMP = 10,
    D3DDDIQUERYTYPE_TIMESTAMPDISJOINT = 11,
    D3DDDIQUERYTYPE_TIMESTAMPFREQ = 12,
};

struct D3DDDIARG_CREATEQUERY {
    D3DDDIQUERYTYPE QueryType;
    HANDLE hQuery; // answered
};

struct D3DDDI_ISSUEQUERYFLAGS {
    enum : UINT { Begin = 0x1, End = 0x2 };
    UINT Value;
};

struct D3DDDIARG_ISSUEQUERY {
    HANDLE hQuery;
    D3DDDI_ISSUEQUERYFLAGS Flags;
};

struct D3DDDIARG_GETQUERYDATA {
    HANDLE hQuery;
    // Comes without a size, so the query's type, remembered since its creation, must determine how
    // much is written.
    void* pData;
};
