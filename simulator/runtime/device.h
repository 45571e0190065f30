// The application's side: a device as a Direct3D 9 program uses it, and what the runtime does
// between that program and the driver. It sets the default state, keeps system-memory resources,
// and stands in for the fixed vertex functions with a shader. Whatever the program leaves is
// destroyed with the device.
//
// A call that the driver fails throws CCallFailed. `Call` reaches any entry of the table as it is.
#pragma once

#include <bit>
#include <cstring>
#include <map>
#include <memory>
#include <ranges>
#include <span>
#include <vector>

#include "platform/d3d_states.h"
#include "platform/d3dddi_state.h"
#include "simulator/runtime/adapter.h"
#include "simulator/runtime/matrix.h"
#include "simulator/runtime/resource.h"

namespace sim {

// The bytes of any array or container of plain values.
struct SBytes : std::span<const BYTE> {
    template <std::ranges::contiguous_range Range>
    SBytes(const Range& values)
        : span(reinterpret_cast<const BYTE*>(std::ranges::data(values)),
              std::ranges::size(values) * sizeof(*std::ranges::data(values))),
          stride(sizeof(*std::ranges::data(values))) {}

    UINT stride;
};

using Float4 = std::array<float, 4>;
using Int4 = std::array<INT, 4>;

struct SLocked {
    BYTE* bytes = nullptr;
    UINT pitch = 0;
    UINT slicePitch = 0;
};

// An element of a declaration. The elements of a vertex follow one another in stream 0.
struct SElement {
    D3DDECLTYPE type;
    D3DDECLUSAGE usage;
    BYTE index = 0;
};
std::vector<D3DDDIVERTEXELEMENT> PackElements(const std::vector<SElement>& elements);

enum class ETransform { World, View, Projection };

class CDevice {
public:
    using Funcs = D3DDDI_DEVICEFUNCS;

    explicit CDevice(CAdapter& adapter);
    CDevice(const CDevice&) = delete;
    ~CDevice();

    HANDLE Handle() const { return handle_; }
    const Funcs& Functions() const { return functions_; }

    // Calls an entry of the table: Call(&D3DDDI_DEVICEFUNCS::pfnBlt, &arguments)
    template <class... Arguments>
    HRESULT Call(
        DdiFunction<Arguments...> Funcs::*entry, std::type_identity_t<Arguments>... arguments) {
        CKernelMode::BeginEntry();
        const HRESULT answer = (functions_.*entry)(handle_, arguments...);
        kernel_.EndEntry(answer);
        return answer;
    }

    // --- Resources. `usage` adds D3DDDI_RESOURCEFLAGS.
    SResource* CreateResource(const SResourceDescription& description);
    SResource* CreateRenderTarget(
        UINT width, UINT height, D3DDDIFORMAT format = D3DDDIFMT_A8R8G8B8, UINT samples = 0);
    SResource* CreateDepthStencil(
        UINT width, UINT height, D3DDDIFORMAT format = D3DDDIFMT_S8D24, UINT samples = 0);
    SResource* CreateTexture(UINT width, UINT height, UINT levels = 1,
        D3DDDIFORMAT format = D3DDDIFMT_A8R8G8B8, UINT usage = 0);
    SResource* CreateCubeTexture(
        UINT side, UINT levels = 1, D3DDDIFORMAT format = D3DDDIFMT_A8R8G8B8, UINT usage = 0);
    SResource* CreateVolumeTexture(UINT width, UINT height, UINT depth, UINT levels = 1,
        D3DDDIFORMAT format = D3DDDIFMT_A8R8G8B8);
    SResource* CreateVertexBuffer(
        SBytes vertices, UINT usage = 0, D3DDDI_POOL pool = D3DDDIPOOL_VIDEOMEMORY);
    SResource* CreateIndexBuffer(
        SBytes indices, UINT usage = 0, D3DDDI_POOL pool = D3DDDIPOOL_VIDEOMEMORY);
    void Destroy(SResource* resource);

    // `flags` are D3DDDI_LOCKFLAGS.
    SLocked Lock(SResource* resource, UINT subresource = 0, UINT flags = 0);
    void Unlock(SResource* resource, UINT subresource = 0);
    // Writes a whole subresource, row after row without padding.
    void Write(SResource* resource, SBytes data, UINT subresource = 0);
    std::vector<BYTE> ReadBytes(SResource* resource, UINT subresource = 0);
    template <class Value>
    std::vector<Value> Read(SResource* resource, UINT subresource = 0) {
        const std::vector<BYTE> bytes = ReadBytes(resource, subresource);
        std::vector<Value> values(bytes.size() / sizeof(Value));
        std::memcpy(values.data(), bytes.data(), values.size() * sizeof(Value));
        return values;
    }
    // Reads formats of up to 32 bits. Several samples are resolved first.
    SImage ReadPixels(SResource* resource, UINT subresource = 0);

    // Copies the whole of one surface onto the whole of the other; `flags` are D3DDDI_BLTFLAGS.
    void Blt(SResource* source, SResource* destination, UINT flags = 0);
    void UpdateTexture(SResource* source, SResource* destination);
    void GenerateMipSubLevels(
        SResource* texture, D3DDDITEXTUREFILTERTYPE filter = D3DDDITEXF_LINEAR);

    // --- State. Sampler states are texture-stage states here.
    void SetRenderState(UINT state, UINT value);
    void SetRenderStateF(UINT state, float value) {
        SetRenderState(state, std::bit_cast<UINT>(value));
    }
    void SetTextureStageState(UINT stage, UINT state, UINT value);
    void SetTexture(UINT stage, SResource* texture);
    // Setting target 0 also sets a viewport and a scissor rectangle of its size.
    void SetRenderTarget(UINT index, SResource* target, UINT subresource = 0);
    void SetDepthStencil(SResource* surface);
    void SetViewport(UINT x, UINT y, UINT width, UINT height, float minZ = 0, float maxZ = 1);
    void SetScissorRect(const RECT& rectangle);
    void SetClipPlane(UINT index, const Float4& plane);
    // Transformations count for draws without a vertex shader. Nothing is lit; colours and
    // coordinates pass through.
    void SetTransform(ETransform which, const Matrix& matrix);

    // --- Shaders. A null handle stands for the fixed functions.
    HANDLE CreateVertexShader(std::span<const UINT> tokens);
    HANDLE CreatePixelShader(std::span<const UINT> tokens);
    void SetVertexShader(HANDLE shader);
    void SetPixelShader(HANDLE shader);
    void DeleteVertexShader(HANDLE shader);
    void DeletePixelShader(HANDLE shader);
    void SetVertexShaderConstantF(UINT first, const std::vector<Float4>& values);
    void SetVertexShaderConstantI(UINT first, const std::vector<Int4>& values);
    void SetVertexShaderConstantB(UINT first, const std::vector<BOOL>& values);
    void SetPixelShaderConstantF(UINT first, const std::vector<Float4>& values);
    void SetPixelShaderConstantI(UINT first, const std::vector<Int4>& values);
    void SetPixelShaderConstantB(UINT first, const std::vector<BOOL>& values);

    // --- Vertices
    HANDLE CreateVertexDeclaration(const std::vector<D3DDDIVERTEXELEMENT>& elements);
    void SetVertexDeclaration(HANDLE declaration);
    // Creates and sets a declaration: SetVertexFormat({{D3DDECLTYPE_FLOAT4,
    // D3DDECLUSAGE_POSITIONT}, ...})
    void SetVertexFormat(const std::vector<SElement>& elements);
    void SetStreamSource(UINT stream, SResource* buffer, UINT offset, UINT stride);
    void SetStreamSourceFreq(UINT stream, UINT frequency);
    void SetIndices(SResource* buffer);

    // --- Drawing. Clear without rectangles clears the viewport.
    void Clear(UINT flags, D3DCOLOR colour, float depth = 1, UINT stencil = 0,
        std::vector<RECT> rectangles = {});
    void DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT count);
    void DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT baseVertex, UINT leastIndex,
        UINT vertexCount, UINT firstIndex, UINT count);
    // These functions draw vertices that lie in the program's own memory, one element of the array
    // for each.
    void DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT count, SBytes vertices);
    void DrawIndexedPrimitiveUP(D3DPRIMITIVETYPE type, UINT count, SBytes indices, SBytes vertices);
    void Flush();
    // Shows the source and answers what is on the screen then.
    const SImage& Present(SResource* source);

    // --- Queries
    HANDLE CreateQuery(D3DDDIQUERYTYPE type);
    void BeginQuery(HANDLE query);
    void EndQuery(HANDLE query);
    // Submits what was drawn, waits for the query's answer and returns it.
    template <class Value>
    Value QueryResult(HANDLE query) {
        Value value = {};
        WaitForQuery(query, &value);
        return value;
    }

private:
    struct SDeclaration {
        std::vector<D3DDDIVERTEXELEMENT> elements;
        HANDLE fixedShader = nullptr;
    };

    template <class Argument, class... More>
    void Do(const char* name, DdiFunction<const Argument*, More...> Funcs::*entry,
        const Argument& argument, std::type_identity_t<More>... more) {
        Check(Call(entry, &argument, more...), name);
    }

    void SetDefaultState(UINT interface);
    void Release();
    SResource* CreateBuffer(SBytes data, D3DDDIFORMAT format, UINT flags, D3DDDI_POOL pool);
    bool IsPretransformed() const;
    void PrepareVertexFunctions();
    void WaitForQuery(HANDLE query, void* value);

    CKernelMode& kernel_;
    HANDLE handle_ = nullptr;
    Funcs functions_ = {};
    bool hasVertexShaders_ = false;
    bool hasVertexTextures_ = false;
    UINT targetCount_ = 1;

    std::vector<std::unique_ptr<SResource>> resources_;
    std::vector<HANDLE> vertexShaders_;
    std::multimap<HANDLE, std::vector<UINT>> pixelShaders_;
    std::map<HANDLE, SDeclaration> declarations_;
    std::vector<HANDLE> queries_;

    HANDLE declaration_ = nullptr;
    HANDLE vertexShader_ = nullptr; // the program's shader
    // The shader set in the driver: the same, or one that stands for the fixed functions.
    HANDLE driversVertexShader_ = nullptr;
    HANDLE pixelShader_ = nullptr;
    std::array<Matrix, 3> transforms_ = {kIdentity, kIdentity, kIdentity};
    // The program's first shader constants, while a transformation takes their place.
    Matrix firstConstants_ = {};
    bool areConstantsDisplaced_ = false;
};

} // namespace sim
