#include "simulator/runtime/device.h"

#include <algorithm>
#include <utility>

#include "simulator/eu/refusal.h"
#include "simulator/runtime/fixed_vertex_shader.h"

namespace sim {
namespace {

constexpr UINT kPixelSamplers = 16;
constexpr UINT kVertexSamplers = 4;
constexpr UINT kBlendStages = 8;
constexpr UINT kOne = std::bit_cast<UINT>(1.0f);

constexpr D3DDDIARG_RENDERSTATE kDefaultRenderStates[] = {
    {D3DRS_TEXTUREPERSPECTIVE, TRUE},
    {D3DRS_ZENABLE, D3DZB_TRUE},
    {D3DRS_FILLMODE, D3DFILL_SOLID},
    {D3DRS_SHADEMODE, D3DSHADE_GOURAUD},
    {D3DRS_ZWRITEENABLE, TRUE},
    {D3DRS_ALPHATESTENABLE, FALSE},
    {D3DRS_LASTPIXEL, TRUE},
    {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO},
    {D3DRS_CULLMODE, D3DCULL_CCW},
    {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
    {D3DRS_ALPHAREF, 0},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS},
    {D3DRS_DITHERENABLE, FALSE},
    {D3DRS_ALPHABLENDENABLE, FALSE},
    {D3DRS_FOGENABLE, FALSE},
    {D3DRS_SPECULARENABLE, FALSE},
    {D3DRS_FOGCOLOR, 0},
    {D3DRS_FOGTABLEMODE, D3DFOG_NONE},
    {D3DRS_FOGSTART, 0},
    {D3DRS_FOGEND, kOne},
    {D3DRS_FOGDENSITY, kOne},
    {D3DRS_RANGEFOGENABLE, FALSE},
    {D3DRS_STENCILENABLE, FALSE},
    {D3DRS_STENCILFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
    {D3DRS_STENCILREF, 0},
    {D3DRS_STENCILMASK, ~0u},
    {D3DRS_STENCILWRITEMASK, ~0u},
    {D3DRS_TEXTUREFACTOR, ~0u},
    {D3DRS_CLIPPING, TRUE},
    {D3DRS_FOGVERTEXMODE, D3DFOG_NONE},
    {D3DRS_CLIPPLANEENABLE, 0},
    {D3DRS_POINTSIZE_MIN, kOne},
    {D3DRS_POINTSIZE_MAX, std::bit_cast<UINT>(256.0f)},
    {D3DRS_POINTSIZE, kOne},
    {D3DRS_POINTSPRITEENABLE, FALSE},
    {D3DRS_MULTISAMPLEANTIALIAS, TRUE},
    {D3DRS_MULTISAMPLEMASK, ~0u},
    {D3DRS_COLORWRITEENABLE, 0xF},
    {D3DRS_BLENDOP, D3DBLENDOP_ADD},
    {D3DRS_SCISSORTESTENABLE, FALSE},
    {D3DRS_SLOPESCALEDEPTHBIAS, 0},
    {D3DRS_ANTIALIASEDLINEENABLE, FALSE},
    {D3DRS_ADAPTIVETESS_Y, 0},
    {D3DRS_TWOSIDEDSTENCILMODE, FALSE},
    {D3DRS_CCW_STENCILFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_CCW_STENCILZFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_CCW_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_CCW_STENCILFUNC, D3DCMP_ALWAYS},
    {D3DRS_COLORWRITEENABLE1, 0xF},
    {D3DRS_COLORWRITEENABLE2, 0xF},
    {D3DRS_COLORWRITEENABLE3, 0xF},
    {D3DRS_BLENDFACTOR, ~0u},
    {D3DRS_SRGBWRITEENABLE, FALSE},
    {D3DRS_DEPTHBIAS, 0},
    {D3DRS_SEPARATEALPHABLENDENABLE, FALSE},
    {D3DRS_SRCBLENDALPHA, D3DBLEND_ONE},
    {D3DRS_DESTBLENDALPHA, D3DBLEND_ZERO},
    {D3DRS_BLENDOPALPHA, D3DBLENDOP_ADD},
};

constexpr std::pair<UINT, UINT> kDefaultBlendStates[] = {
    {D3DTSS_COLORARG1, D3DTA_TEXTURE},
    {D3DTSS_COLORARG2, D3DTA_CURRENT},
    {D3DTSS_ALPHAARG1, D3DTA_TEXTURE},
    {D3DTSS_ALPHAARG2, D3DTA_CURRENT},
    {D3DTSS_COLORARG0, D3DTA_CURRENT},
    {D3DTSS_ALPHAARG0, D3DTA_CURRENT},
    {D3DTSS_RESULTARG, D3DTA_CURRENT},
    {D3DTSS_TEXTURETRANSFORMFLAGS, 0},
    {D3DTSS_CONSTANT, 0},
};

constexpr std::pair<UINT, UINT> kDefaultSamplerStates[] = {
    {D3DTSS_ADDRESSU, D3DTADDRESS_WRAP},
    {D3DTSS_ADDRESSV, D3DTADDRESS_WRAP},
    {D3DTSS_ADDRESSW, D3DTADDRESS_WRAP},
    {D3DTSS_BORDERCOLOR, 0},
    {D3DTSS_MAGFILTER, D3DDDITEXF_POINT},
    {D3DTSS_MINFILTER, D3DDDITEXF_POINT},
    {D3DTSS_MIPFILTER, D3DDDITEXF_NONE},
    {D3DTSS_MIPMAPLODBIAS, 0},
    {D3DTSS_MAXMIPLEVEL, 0},
    {D3DTSS_MAXANISOTROPY, 1},
    {D3DTSS_SRGBTEXTURE, FALSE},
};

// The highest numbers of states that a version of Direct3D knows. The runtime sends the states up
// to these; the driver never hears of states of later versions.
struct SKnownStates {
    UINT lastRenderState = ~0u;
    UINT lastStageState = ~0u;
    UINT samplerCount = kPixelSamplers + kVertexSamplers;
};

constexpr SKnownStates StatesOf(UINT interface) {
    if (interface < 8)
        return {D3DRS_CLIPPLANEENABLE, D3DTSS_TEXTURETRANSFORMFLAGS, kBlendStages};
    if (interface == 8)
        return {D3DRS_BLENDOP, D3DTSS_RESULTARG, kBlendStages};
    return {};
}

HANDLE HandleOf(const SResource* resource) {
    return resource ? resource->handle : nullptr;
}

template <class Value>
D3DDDI_SHADERCONSTRANGE RangeOf(UINT first, const std::vector<Value>& values) {
    return {first, static_cast<UINT>(values.size())};
}

// Refuses a success without an object: the runtime hands on what the driver says that it has made.
void CheckCreated(HANDLE object) {
    if (!object)
        eu::Refuse("success without an object");
}

} // namespace

std::vector<D3DDDIVERTEXELEMENT> PackElements(const std::vector<SElement>& elements) {
    constexpr WORD kSizes[] = {4, 8, 12, 16, 4, 4, 4, 8, 4, 4, 8, 4, 8, 4, 4, 4, 8};
    std::vector<D3DDDIVERTEXELEMENT> packed;
    WORD offset = 0;
    for (const SElement& element : elements) {
        packed.push_back({0, offset, element.type, 0, element.usage, element.index});
        offset += kSizes[element.type];
    }
    return packed;
}

CDevice::CDevice(CAdapter& adapter) : kernel_(adapter.Kernel()) {
    const D3DCAPS9 caps = adapter.Caps();
    hasVertexShaders_ = (caps.VertexShaderVersion & 0xFFFF) != 0;
    hasVertexTextures_ = caps.VertexTextureFilterCaps != 0;
    targetCount_ = caps.NumSimultaneousRTs;

    D3DDDIARG_CREATEDEVICE arguments = {};
    arguments.hDevice = kernel_.DeviceHandle();
    arguments.Interface = adapter.Runtime().interface;
    arguments.Version = adapter.Runtime().version;
    arguments.pCallbacks = &CKernelMode::DeviceCallbacks();
    arguments.pDeviceFuncs = &functions_;
    CKernelMode::BeginEntry();
    Check(adapter.Functions().pfnCreateDevice(adapter.Handle(), &arguments), "CreateDevice");
    handle_ = arguments.hDevice;
    try {
        SetDefaultState(adapter.Runtime().interface);
    } catch (...) {
        Release();
        throw;
    }
}

CDevice::~CDevice() {
    Release();
}

void CDevice::Release() {
    for (const HANDLE query : queries_)
        Call(&Funcs::pfnDestroyQuery, query);
    for (const auto& [shader, tokens] : pixelShaders_)
        Call(&Funcs::pfnDeletePixelShader, shader);
    for (const HANDLE shader : vertexShaders_)
        Call(&Funcs::pfnDeleteVertexShaderFunc, shader);
    for (const auto& [declaration, content] : declarations_)
        Call(&Funcs::pfnDeleteVertexShaderDecl, declaration);
    for (const auto& resource : resources_ | std::views::reverse)
        Call(&Funcs::pfnDestroyResource, resource->handle);
    Call(&Funcs::pfnDestroyDevice);
}

void CDevice::SetDefaultState(UINT interface) {
    const SKnownStates known = StatesOf(interface);
    for (const D3DDDIARG_RENDERSTATE& state : kDefaultRenderStates) {
        if (state.State <= known.lastRenderState)
            SetRenderState(state.State, state.Value);
    }
    for (UINT stage = 0; stage < kBlendStages; ++stage) {
        SetRenderState(D3DRS_WRAP0 + stage, 0);
        SetTextureStageState(stage, D3DTSS_COLOROP, stage ? D3DTOP_DISABLE : D3DTOP_MODULATE);
        SetTextureStageState(stage, D3DTSS_ALPHAOP, stage ? D3DTOP_DISABLE : D3DTOP_SELECTARG1);
        SetTextureStageState(stage, D3DTSS_TEXCOORDINDEX, stage);
        for (const auto& [state, value] : kDefaultBlendStates) {
            if (state <= known.lastStageState)
                SetTextureStageState(stage, state, value);
        }
    }
    const UINT samplerCount = kPixelSamplers + (hasVertexTextures_ ? kVertexSamplers : 0);
    for (UINT i = 0; i < std::min(samplerCount, known.samplerCount); ++i) {
        const UINT sampler = i < kPixelSamplers ? i : D3DVERTEXTEXTURESAMPLER0 + i - kPixelSamplers;
        for (const auto& [state, value] : kDefaultSamplerStates) {
            if (state <= known.lastStageState)
                SetTextureStageState(sampler, state, value);
        }
    }
    SetTransform(ETransform::Projection, kIdentity);
}

void CDevice::SetRenderState(UINT state, UINT value) {
    Do("SetRenderState", &Funcs::pfnSetRenderState, {state, value});
}

void CDevice::SetTextureStageState(UINT stage, UINT state, UINT value) {
    Do("SetTextureStageState", &Funcs::pfnSetTextureStageState, {stage, state, value});
}

void CDevice::SetTexture(UINT stage, SResource* texture) {
    Check(Call(&Funcs::pfnSetTexture, stage, HandleOf(texture)), "SetTexture");
}

void CDevice::SetRenderTarget(UINT index, SResource* target, UINT subresource) {
    if (index >= targetCount_)
        throw CCallFailed("SetRenderTarget", E_INVALIDARG);
    Do("SetRenderTarget", &Funcs::pfnSetRenderTarget, {index, HandleOf(target), subresource});
    if (index || !target)
        return;
    const D3DDDI_SURFACEINFO& surface = target->subresources.at(subresource);
    SetViewport(0, 0, surface.Width, surface.Height);
    SetScissorRect({0, 0, static_cast<LONG>(surface.Width), static_cast<LONG>(surface.Height)});
}

void CDevice::SetDepthStencil(SResource* surface) {
    Do("SetDepthStencil", &Funcs::pfnSetDepthStencil, {HandleOf(surface)});
}

void CDevice::SetViewport(UINT x, UINT y, UINT width, UINT height, float minZ, float maxZ) {
    Do("SetViewport", &Funcs::pfnSetViewport, {x, y, width, height});
    Do("SetZRange", &Funcs::pfnSetZRange, {minZ, maxZ});
}

void CDevice::SetScissorRect(const RECT& rectangle) {
    Do("SetScissorRect", &Funcs::pfnSetScissorRect, rectangle);
}

void CDevice::SetClipPlane(UINT index, const Float4& plane) {
    Do("SetClipPlane", &Funcs::pfnSetClipPlane, {index, {plane[0], plane[1], plane[2], plane[3]}});
}

// Of a projection the driver learns only the W of its two planes, by which it chooses the kind of
// fog.
void CDevice::SetTransform(ETransform which, const Matrix& m) {
    transforms_[static_cast<size_t>(which)] = m;
    if (which != ETransform::Projection || m[2][2] == 0 || m[2][2] == m[2][3])
        return;
    const float nearW = m[3][3] - m[3][2] / m[2][2] * m[2][3];
    const float farW = m[3][3] + (m[3][3] - m[3][2]) / (m[2][2] - m[2][3]) * m[2][3];
    Do("UpdateWInfo", &Funcs::pfnUpdateWInfo, {nearW, farW});
}

HANDLE CDevice::CreateVertexShader(std::span<const UINT> tokens) {
    D3DDDIARG_CREATEVERTEXSHADERFUNC arguments = {static_cast<UINT>(tokens.size_bytes()), nullptr};
    Check(Call(&Funcs::pfnCreateVertexShaderFunc, &arguments, tokens.data()), "CreateVertexShader");
    CheckCreated(arguments.ShaderHandle);
    return vertexShaders_.emplace_back(arguments.ShaderHandle);
}

HANDLE CDevice::CreatePixelShader(std::span<const UINT> tokens) {
    D3DDDIARG_CREATEPIXELSHADER arguments = {static_cast<UINT>(tokens.size_bytes()), nullptr};
    Check(Call(&Funcs::pfnCreatePixelShader, &arguments, tokens.data()), "CreatePixelShader");
    CheckCreated(arguments.ShaderHandle);
    pixelShaders_.emplace(arguments.ShaderHandle, std::vector(tokens.begin(), tokens.end()));
    return arguments.ShaderHandle;
}

void CDevice::SetVertexShader(HANDLE shader) {
    Check(Call(&Funcs::pfnSetVertexShaderFunc, shader), "SetVertexShader");
    vertexShader_ = driversVertexShader_ = shader;
}

void CDevice::SetPixelShader(HANDLE shader) {
    Check(Call(&Funcs::pfnSetPixelShader, shader), "SetPixelShader");
    pixelShader_ = shader;
}

void CDevice::DeleteVertexShader(HANDLE shader) {
    if (shader == vertexShader_)
        vertexShader_ = driversVertexShader_ = nullptr;
    std::erase(vertexShaders_, shader);
    Check(Call(&Funcs::pfnDeleteVertexShaderFunc, shader), "DeleteVertexShader");
}

void CDevice::DeletePixelShader(HANDLE shader) {
    if (shader == pixelShader_)
        pixelShader_ = nullptr;
    if (const auto found = pixelShaders_.find(shader); found != pixelShaders_.end())
        pixelShaders_.erase(found);
    Check(Call(&Funcs::pfnDeletePixelShader, shader), "DeletePixelShader");
}

void CDevice::SetVertexShaderConstantF(UINT first, const std::vector<Float4>& values) {
    for (UINT i = 0; i < values.size() && first + i < firstConstants_.size(); ++i)
        firstConstants_[first + i] = values[i];
    Do("SetVertexShaderConst", &Funcs::pfnSetVertexShaderConst, RangeOf(first, values),
        values.data());
}

void CDevice::SetVertexShaderConstantI(UINT first, const std::vector<Int4>& values) {
    Do("SetVertexShaderConstI", &Funcs::pfnSetVertexShaderConstI, RangeOf(first, values),
        values.at(0).data());
}

void CDevice::SetVertexShaderConstantB(UINT first, const std::vector<BOOL>& values) {
    Do("SetVertexShaderConstB", &Funcs::pfnSetVertexShaderConstB, RangeOf(first, values),
        values.data());
}

void CDevice::SetPixelShaderConstantF(UINT first, const std::vector<Float4>& values) {
    Do("SetPixelShaderConst", &Funcs::pfnSetPixelShaderConst, RangeOf(first, values),
        values.at(0).data());
}

void CDevice::SetPixelShaderConstantI(UINT first, const std::vector<Int4>& values) {
    Do("SetPixelShaderConstI", &Funcs::pfnSetPixelShaderConstI, RangeOf(first, values),
        values.at(0).data());
}

void CDevice::SetPixelShaderConstantB(UINT first, const std::vector<BOOL>& values) {
    Do("SetPixelShaderConstB", &Funcs::pfnSetPixelShaderConstB, RangeOf(first, values),
        values.data());
}

HANDLE CDevice::CreateVertexDeclaration(const std::vector<D3DDDIVERTEXELEMENT>& elements) {
    D3DDDIARG_CREATEVERTEXSHADERDECL arguments = {static_cast<UINT>(elements.size()), nullptr};
    Check(Call(&Funcs::pfnCreateVertexShaderDecl, &arguments, elements.data()),
        "CreateVertexShaderDecl");
    CheckCreated(arguments.ShaderHandle);
    declarations_[arguments.ShaderHandle].elements = elements;
    return arguments.ShaderHandle;
}

void CDevice::SetVertexDeclaration(HANDLE declaration) {
    Check(Call(&Funcs::pfnSetVertexShaderDecl, declaration), "SetVertexShaderDecl");
    declaration_ = declaration;
}

void CDevice::SetVertexFormat(const std::vector<SElement>& elements) {
    const std::vector<D3DDDIVERTEXELEMENT> packed = PackElements(elements);
    const auto known = std::ranges::find_if(declarations_, [&](const auto& entry) {
        return std::ranges::equal(SBytes(entry.second.elements), SBytes(packed));
    });
    SetVertexDeclaration(
        known != declarations_.end() ? known->first : CreateVertexDeclaration(packed));
}

void CDevice::SetStreamSource(UINT stream, SResource* buffer, UINT offset, UINT stride) {
    Do("SetStreamSource", &Funcs::pfnSetStreamSource, {stream, HandleOf(buffer), offset, stride});
}

void CDevice::SetStreamSourceFreq(UINT stream, UINT frequency) {
    Do("SetStreamSourceFreq", &Funcs::pfnSetStreamSourceFreq, {stream, frequency});
}

void CDevice::SetIndices(SResource* buffer) {
    const bool isWide = buffer && buffer->description.format == D3DDDIFMT_INDEX32;
    Do("SetIndices", &Funcs::pfnSetIndices, {HandleOf(buffer), isWide ? 4u : 2u});
}

void CDevice::Clear(
    UINT flags, D3DCOLOR colour, float depth, UINT stencil, std::vector<RECT> rectangles) {
    Do("Clear", &Funcs::pfnClear, {flags | D3DCLEAR_COMPUTERECTS, colour, depth, stencil},
        rectangles.size(), rectangles.data());
}

bool CDevice::IsPretransformed() const {
    const auto found = declarations_.find(declaration_);
    return found != declarations_.end() &&
           std::ranges::any_of(found->second.elements, [](const D3DDDIVERTEXELEMENT& element) {
               return element.Usage == D3DDECLUSAGE_POSITIONT;
           });
}

// Sets a shader in place of the fixed vertex functions, of which a driver with vertex shaders never
// hears.
void CDevice::PrepareVertexFunctions() {
    const auto found = declarations_.find(declaration_);
    const bool isFixed = !vertexShader_ && found != declarations_.end() && !IsPretransformed();
    if (isFixed && !hasVertexShaders_)
        throw std::logic_error("this driver wants its vertices transformed");
    if (isFixed && !found->second.fixedShader)
        found->second.fixedShader = CreateVertexShader(FixedVertexShader(found->second.elements));

    const HANDLE shader = isFixed ? found->second.fixedShader : vertexShader_;
    if (shader != std::exchange(driversVertexShader_, shader))
        Check(Call(&Funcs::pfnSetVertexShaderFunc, shader), "SetVertexShader");
    if (isFixed || areConstantsDisplaced_) {
        const Matrix constants =
            isFixed ? Transposed(Multiply(Multiply(transforms_[0], transforms_[1]), transforms_[2]))
                    : firstConstants_;
        Do("SetVertexShaderConst", &Funcs::pfnSetVertexShaderConst, {0, 4}, &constants);
    }
    areConstantsDisplaced_ = isFixed;
}

void CDevice::DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT count) {
    PrepareVertexFunctions();
    Do("DrawPrimitive", &Funcs::pfnDrawPrimitive, {type, firstVertex, count}, nullptr);
}

void CDevice::DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT baseVertex, UINT leastIndex,
    UINT vertexCount, UINT firstIndex, UINT count) {
    PrepareVertexFunctions();
    Do("DrawIndexedPrimitive", &Funcs::pfnDrawIndexedPrimitive,
        {type, baseVertex, leastIndex, vertexCount, firstIndex, count});
}

void CDevice::DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT count, SBytes vertices) {
    Do("SetStreamSourceUm", &Funcs::pfnSetStreamSourceUm, {0, vertices.stride}, vertices.data());
    if (IsPretransformed()) {
        PrepareVertexFunctions();
        Do("DrawPrimitive2", &Funcs::pfnDrawPrimitive2, {type, 0, count});
    } else {
        DrawPrimitive(type, 0, count);
    }
    SetStreamSource(0, nullptr, 0, 0);
}

void CDevice::DrawIndexedPrimitiveUP(
    D3DPRIMITIVETYPE type, UINT count, SBytes indices, SBytes vertices) {
    const UINT vertexCount = vertices.size() / vertices.stride;
    Do("SetStreamSourceUm", &Funcs::pfnSetStreamSourceUm, {0, vertices.stride}, vertices.data());
    if (IsPretransformed()) {
        PrepareVertexFunctions();
        Do("DrawIndexedPrimitive2", &Funcs::pfnDrawIndexedPrimitive2,
            {type, 0, 0, vertexCount, 0, count}, indices.stride, indices.data(), nullptr);
    } else {
        Check(Call(&Funcs::pfnSetIndicesUm, indices.stride, indices.data()), "SetIndicesUm");
        DrawIndexedPrimitive(type, 0, 0, vertexCount, 0, count);
    }
    SetStreamSource(0, nullptr, 0, 0);
    SetIndices(nullptr);
}

void CDevice::Flush() {
    Check(Call(&Funcs::pfnFlush), "Flush");
}

const SImage& CDevice::Present(SResource* source) {
    Do("Present", &Funcs::pfnPresent, {HandleOf(source), 0, nullptr, 0, 0, 0});
    return kernel_.Screen();
}

HANDLE CDevice::CreateQuery(D3DDDIQUERYTYPE type) {
    D3DDDIARG_CREATEQUERY arguments = {type, nullptr};
    Check(Call(&Funcs::pfnCreateQuery, &arguments), "CreateQuery");
    return queries_.emplace_back(arguments.hQuery);
}

void CDevice::BeginQuery(HANDLE query) {
    Do("IssueQuery", &Funcs::pfnIssueQuery, {query, {D3DDDI_ISSUEQUERYFLAGS::Begin}});
}

void CDevice::EndQuery(HANDLE query) {
    Do("IssueQuery", &Funcs::pfnIssueQuery, {query, {D3DDDI_ISSUEQUERYFLAGS::End}});
}

void CDevice::WaitForQuery(HANDLE query, void* value) {
    Flush();
    kernel_.Finish();
    const D3DDDIARG_GETQUERYDATA arguments = {query, value};
    if (const HRESULT result = Call(&Funcs::pfnGetQueryData, &arguments); result != S_OK)
        throw CCallFailed("GetQueryData", result);
}

} // namespace sim
