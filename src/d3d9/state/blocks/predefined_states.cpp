#include "d3d9/state/blocks/predefined_states.h"

#include <bitset>
#include <span>

#include "d3d9/device/context/device_context.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/blocks/state_block.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/textures/texture_stages.h"
#include "d3d9/state/vertex/vertex_processor.h"

namespace D3d {
namespace {

// The states from one number to another, or a single one.
struct SStates {
    constexpr SStates(uint32_t from, uint32_t to) : first(from), last(to) {}
    constexpr SStates(D3DRENDERSTATETYPE state) : SStates(state, state) {}

    uint32_t first;
    uint32_t last;
};

constexpr SStates kVertexRenderStates[] = {D3DRS_SHADEMODE, D3DRS_CULLMODE, D3DRS_FOGENABLE,
    D3DRS_SPECULARENABLE, {D3DRS_FOGCOLOR, D3DRS_FOGDENSITY}, D3DRS_RANGEFOGENABLE, D3DRS_CLIPPING,
    D3DRS_LIGHTING, {D3DRS_AMBIENT, D3DRS_NORMALIZENORMALS},
    {D3DRS_DIFFUSEMATERIALSOURCE, D3DRS_EMISSIVEMATERIALSOURCE}, D3DRS_VERTEXBLEND,
    D3DRS_CLIPPLANEENABLE, {D3DRS_POINTSIZE, D3DRS_PATCHSEGMENTS}, D3DRS_POINTSIZE_MAX,
    D3DRS_INDEXEDVERTEXBLENDENABLE, D3DRS_TWEENFACTOR};

constexpr SStates kPixelRenderStates[] = {{D3DRS_ZENABLE, D3DRS_LINEPATTERN},
    {D3DRS_ZWRITEENABLE, D3DRS_LASTPIXEL}, D3DRS_SRCBLEND, D3DRS_DESTBLEND,
    {D3DRS_ZFUNC, D3DRS_ALPHABLENDENABLE}, D3DRS_STIPPLEDALPHA, {D3DRS_FOGSTART, D3DRS_FOGDENSITY},
    D3DRS_EDGEANTIALIAS, {D3DRS_STENCILENABLE, D3DRS_TEXTUREFACTOR}, {D3DRS_WRAP0, D3DRS_WRAP7},
    D3DRS_COLORWRITEENABLE, D3DRS_BLENDOP, {D3DRS_SCISSORTESTENABLE, D3DRS_ANTIALIASEDLINEENABLE},
    {D3DRS_TWOSIDEDSTENCILMODE, D3DRS_DEPTHBIAS}, {D3DRS_WRAP8, D3DRS_BLENDOPALPHA}};

constexpr SStates kVertexStageStates[] = {{D3DTSS_TEXCOORDINDEX, D3DTSS_TEXCOORDINDEX},
    {D3DTSS_TEXTURETRANSFORMFLAGS, D3DTSS_TEXTURETRANSFORMFLAGS}};
// The states of pixel processing, among them all of kVertexStageStates.
constexpr SStates kPixelStageStates[] = {
    {D3DTSS_COLOROP, D3DTSS_TEXCOORDINDEX}, {D3DTSS_ADDRESSU, D3DTSS_ELEMENTINDEX}};

template <class Visit>
void ForEach(std::span<const SStates> list, Visit visit) {
    for (const auto [first, last] : list) {
        for (uint32_t state = first; state <= last; ++state)
            visit(state);
    }
}

void AddConstants(CConstantArray& constants, CStateBlock& block) {
    block.RecordShaderConstants(constants, 0, constants.GetIntegerBase() + kIntegerCount);
}

} // namespace

void AddPredefinedStates(LH_D3DCONTEXT& context, D3DSTATEBLOCKTYPE type, CStateBlock& block) {
    const bool hasVertexStates = type != D3DSBT_PIXELSTATE;
    const bool hasPixelStates = type != D3DSBT_VERTEXSTATE;
    // Only Direct3D 8 leaves the shaders of a state block to the driver; the runtime of Direct3D 9
    // keeps them itself.
    const bool hasShaders = context.GetInterface() == 8;
    CShaderState& shaders = context.GetShaders();

    std::bitset<CRenderState::kCount> isAdded;
    const auto addRenderState = [&](uint32_t state) {
        if (!isAdded[state])
            block.RecordRenderState(state, 0);
        isAdded[state] = true;
    };
    if (hasVertexStates) {
        ForEach(kVertexRenderStates, addRenderState);
        AddConstants(shaders.GetVertexConstants(), block);
        if (hasShaders)
            block.RecordVertexShader(nullptr);
    }
    if (hasPixelStates) {
        ForEach(kPixelRenderStates, addRenderState);
        AddConstants(shaders.GetPixelConstants(), block);
        if (hasShaders)
            block.RecordPixelShader(nullptr);
    }
    for (uint32_t sampler = 0; sampler < context.GetTextureStages().GetSamplerCount(); ++sampler) {
        ForEach(hasPixelStates ? kPixelStageStates : kVertexStageStates,
            [&](uint32_t state) { block.RecordTextureStageState(sampler, state, 0); });
    }

    if (type == D3DSBT_ALL) {
        block.RecordViewport({});
        block.RecordZRange({});
        block.RecordScissorRect({});
        block.RecordShaderConstants(shaders.GetVertexConstants(), kFirstClipPlane, kClipPlaneCount);
    } else if (type == D3DSBT_VERTEXSTATE) {
        for (uint32_t stream = 0; stream < kStreamCount; ++stream)
            block.RecordStreamSourceFreq(stream, 1);
    }
}

} // namespace D3d
