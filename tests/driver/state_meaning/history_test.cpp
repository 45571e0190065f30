// A picture depends on the state in force, not on the way to it. Each seed leads one device through
// many states, with draws and other work between them, and gives a new device the last state alone.
#include <random>

#include "support/driver/driver_test.h"
#include "support/seeds.h"
#include "support/shader_text/assemble.h"

namespace {

using Flags = D3DDDI_RESOURCEFLAGS;
using Funcs = D3DDDI_DEVICEFUNCS;

constexpr UINT kSide = 8;

constexpr UINT Bits(float value) {
    return std::bit_cast<UINT>(value);
}

constexpr const char* kVertexShaders[] = {
    R"(vs_1_1
        dcl_position v0
        dcl_color v1
        dcl_texcoord v2
        mov oPos, v0
        mul oD0, v1, c4
        mov oT0, v2
        add oT1, v2, c5)",
    R"(vs_2_0
        dcl_position v3
        dcl_color1 v0
        dcl_texcoord1 v1
        mov oPos, v3
        mov oD0, v0
        mov oD1, c5
        mov oT0, v1
        mov oFog, v1.x
        mul oPts, c4.x, c6.x)",
    R"(vs_3_0
        dcl_position v0
        dcl_texcoord v1
        dcl_2d s0
        dcl_texcoord1 o0
        dcl_color o1
        dcl_position o2
        dcl_texcoord o3
        mov o2, v0
        texldl r0, v1.xyzz, s0
        add o1, r0, c5
        mov o0, v1.yxzw
        mov o3, v1)"};

constexpr const char* kPixelShaders[] = {
    R"(ps_1_1
        tex t0
        texbem t1, t0
        mad r0, t1, v0, c0)",
    R"(ps_1_4
        texld r1, t0
        texcrd r2.xyz, t1
        mov r0, v0
        mad r0.xyz, r2, c1, r1)",
    R"(ps_2_0
        dcl t0
        dcl t1
        dcl v0
        dcl_2d s0
        dcl_2d s9
        texld r0, t0, s0
        texld r1, t1, s9
        lrp r2, c1, r0, r1
        mul r2, r2, v0
        mov oC0, r2
        mov oC1, r1)",
    R"(ps_2_0
        dcl t0
        dcl v1
        mad r0, t0, c1, v1
        mov oC0, r0)",
    R"(ps_3_0
        dcl_texcoord1 v0
        dcl_color v1
        dcl_texcoord v2
        dcl_2d s1
        texld r0, v0, s1
        mad r0, r0, v1, c0
        mad oC0, v2, c1, r0)"};

struct SVertex {
    float position[4];
    D3DCOLOR colours[2];
    float coordinates[2][3];
};

// One device, and the objects that the steps choose from. Each is made when it is first wanted.
class CScene {
public:
    explicit CScene(sim::CAdapter& adapter) : kernel(adapter.Kernel()), device(adapter) {
        for (UINT i = 0; i < kSurfaceCount; ++i) {
            const UINT samples = i == kSampled ? 4 : 0, side = i == kSmall ? 5 : kSide;
            targets_[i] = device.CreateRenderTarget(
                side, side, i == kOpaque ? D3DDDIFMT_X8R8G8B8 : D3DDDIFMT_A8R8G8B8, samples);
            depths_[i] = device.CreateDepthStencil(
                side, side, i == kOpaque ? D3DDDIFMT_D16 : D3DDDIFMT_S8D24, samples);
            device.SetDepthStencil(nullptr);
            device.SetRenderTarget(0, targets_[i]);
            device.SetDepthStencil(depths_[i]);
            device.Clear(
                D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0x60305070, 0.6f, 3);
        }
        BindTargets(0);
        device.SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
        device.SetVertexShaderConstantF(4, {{1, 1, 1, 1}, {0, 0, 0, 0}, {3, 0, 0, 0}});
        device.SetPixelShaderConstantF(0, {{0, 0, 0, 0}, {0.5f, 0.5f, 0.5f, 0.5f}});
    }

    // Also those that do not fit together.
    static constexpr UINT kTargetKinds = 13;
    void BindTargets(UINT kind) {
        constexpr struct {
            ESurface first, second, depth;
        } kKinds[kTargetKinds] = {{kUsual, kNone, kUsual}, {kOpaque, kNone, kOpaque},
            {kUsual, kOther, kUsual}, {kSampled, kNone, kSampled}, {kUsual, kNone, kNone},
            {kUsual, kSmall, kUsual}, {kSmall, kUsual, kUsual}, {kSmall, kNone, kUsual},
            {kUsual, kSampled, kUsual}, {kSampled, kOther, kSampled}, {kSampled, kNone, kUsual},
            {kUsual, kNone, kSampled}, {kSmall, kSampled, kSmall}};
        const auto& [first, second, depth] = kKinds[kind];
        device.SetRenderTarget(0, targets_[first]);
        SetViewport(viewport_);
        device.SetScissorRect({1, 2, 7, 6});
        device.SetRenderTarget(1, targets_[second]);
        device.SetDepthStencil(depths_[depth]);
    }
    void SetViewport(UINT kind) {
        viewport_ = kind;
        device.SetViewport(kind % 2, 0, kSide - kind % 2 * 2, kSide, kind / 2 * 0.25f, 1);
    }

    void BindTexture(UINT stage, UINT kind) {
        boundTextures_[stage] = kind;
        if (kind && !textures_[kind])
            textures_[kind] = MakeTexture(kind);
        device.SetTexture(stage, textures_[kind]);
    }
    void RenewTexture(UINT kind) {
        if (textures_[kind])
            device.Destroy(std::exchange(textures_[kind], nullptr));
        for (const auto& [stage, bound] : boundTextures_) {
            if (bound == kind)
                BindTexture(stage, kind);
        }
    }

    // The first two kinds are none, with vertices that are transformed and with others.
    void BindVertexShader(UINT kind) {
        vertexShader_ = kind;
        if (kind >= 2 && !vertexShaders_[kind]) {
            vertexShaders_[kind] =
                device.CreateVertexShader(shader_text::Assemble(kVertexShaders[kind - 2]));
        }
        device.SetVertexShader(vertexShaders_[kind]);
    }
    void BindPixelShader(UINT kind) {
        pixelShader_ = kind;
        if (kind && !pixelShaders_[kind]) {
            pixelShaders_[kind] =
                device.CreatePixelShader(shader_text::Assemble(kPixelShaders[kind - 1]));
        }
        device.SetPixelShader(pixelShaders_[kind]);
    }
    void RenewShaders() {
        if (vertexShader_ >= 2)
            device.DeleteVertexShader(std::exchange(vertexShaders_[vertexShader_], nullptr));
        if (pixelShader_)
            device.DeletePixelShader(std::exchange(pixelShaders_[pixelShader_], nullptr));
        BindVertexShader(vertexShader_);
        BindPixelShader(pixelShader_);
    }

    // One that is not to be seen lies beside the target.
    void Draw(bool isSeen, bool lacksMemory = false) {
        const bool isTransformed = vertexShader_ == 0;
        std::vector<SVertex> vertices;
        for (UINT i = 0; i < 6; ++i) {
            const float x = (i & 1 ? 0.9f : -0.8f) + (isSeen ? 0 : 20), y = 0.9f - i / 2 * 0.85f;
            const float z = 0.3f + 0.08f * i, w = 1 + 0.1f * i;
            SVertex vertex = {{x * w, y * w, z * w, w}, {0xC0FFA080 - i * 0x101028, 0x20104020 * i},
                {{0.1f + 0.7f * (i & 1), 0.35f * i, 0.8f}, {1.2f - 0.3f * i, 0.9f * (i & 1), 2}}};
            if (isTransformed)
                std::ranges::copy(std::array{4 + 4 * x, 4 - 4 * y, z, 1 / w}, vertex.position);
            vertices.push_back(vertex);
        }
        Declare(isTransformed);

        const auto type = D3DPRIMITIVETYPE(D3DPT_TRIANGLEFAN - primitive);
        const UINT count = type == D3DPT_TRIANGLELIST || type == D3DPT_LINELIST ? 2 : 4;
        const auto pool = source & 1 ? D3DDDIPOOL_SYSTEMMEM : D3DDDIPOOL_VIDEOMEMORY;
        if (!buffers_[source & 1])
            buffers_[source & 1] = device.CreateVertexBuffer(vertices, Flags::Dynamic, pool);
        sim::SResource* buffer = buffers_[source & 1];
        if (source & 1) {
            device.Write(buffer, vertices);
        } else {
            std::ranges::copy(
                sim::SBytes(vertices), device.Lock(buffer, 0, D3DDDI_LOCKFLAGS::Discard).bytes);
            device.Unlock(buffer);
        }
        device.SetStreamSource(0, buffer, 0, sizeof(SVertex));
        device.SetStreamSource(1, buffer, 0, sizeof(SVertex));
        if (source >= 2 && !indices_[source / 2]) {
            indices_[source / 2] = device.CreateIndexBuffer(std::array<WORD, 6>{1, 0, 3, 2, 5, 4},
                0, source < 4 ? D3DDDIPOOL_VIDEOMEMORY : D3DDDIPOOL_SYSTEMMEM);
        }
        device.SetIndices(indices_[source / 2]);

        if (lacksMemory)
            kernel.FailCallback(1, sim::ECallback::Allocate, E_OUTOFMEMORY, 100);
        if (source < 2)
            device.DrawPrimitive(type, 0, count);
        else
            device.DrawIndexedPrimitive(type, 0, 0, 6, 0, count);
        kernel.StopFailingCallbacks();
    }

    void Blit() {
        if (!textures_[1])
            textures_[1] = MakeTexture(1);
        device.Blt(textures_[1], device.CreateRenderTarget(3, 3));
    }

    // Draws with other states, and has a block put them back.
    void Digress() {
        D3DDDIARG_STATESET request = {D3DHAL_STATESETCREATE, D3DSBT_ALL, this};
        device.Call(&Funcs::pfnStateSet, &request);
        for (const UINT state : {D3DRS_FOGENABLE, D3DRS_SRCBLEND, D3DRS_CLIPPLANEENABLE,
                 D3DRS_SCISSORTESTENABLE, D3DRS_WRAP0, D3DRS_SRGBWRITEENABLE})
            device.SetRenderState(state, 1);
        for (const UINT state : {D3DTSS_COLOROP, D3DTSS_TEXCOORDINDEX, D3DTSS_MAGFILTER})
            device.SetTextureStageState(0, state, 2);
        device.SetClipPlane(0, {0, 1, 0, 0});
        device.SetViewport(2, 2, 3, 3, 0.5f, 0.6f);
        device.SetScissorRect({0, 0, 1, 1});
        device.SetPixelShaderConstantF(1, {{1, 0, 0, 1}});
        device.SetVertexShaderConstantF(4, {{1, 0, 0, 1}});
        Draw(false);
        request.Operation = D3DHAL_STATESETEXECUTE;
        device.Call(&Funcs::pfnStateSet, &request);
    }

    std::vector<sim::SImage> GetPictures() {
        std::vector<sim::SImage> pictures;
        for (UINT i = 0; i < kSurfaceCount; ++i) {
            pictures.push_back(device.ReadPixels(targets_[i]));
            if (i != kSampled)
                pictures.push_back(device.ReadPixels(depths_[i]));
        }
        return pictures;
    }

    sim::CKernelMode& kernel;
    sim::CDevice device;
    UINT primitive = 0;
    UINT source = 0; // bit 0: vertices in system memory; above: no indices, or in either memory
    UINT layout = 0;

private:
    // What each of the targets and depth buffers is like; the last stands for none.
    enum ESurface : UINT { kUsual, kOpaque, kOther, kSampled, kSmall, kNone };
    static constexpr UINT kSurfaceCount = kNone;

    // All elements, the later ones from a second stream, or only some.
    void Declare(bool isTransformed) {
        HANDLE& declaration = declarations_[layout * 2 + isTransformed];
        if (!declaration) {
            const WORD other = layout == 1;
            const BYTE position = isTransformed ? D3DDECLUSAGE_POSITIONT : D3DDECLUSAGE_POSITION;
            std::vector<D3DDDIVERTEXELEMENT> elements = {{0, 0, D3DDECLTYPE_FLOAT4, 0, position, 0},
                {0, 24, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_TEXCOORD, 0},
                {other, 16, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0},
                {other, 20, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 1},
                {other, 36, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_TEXCOORD, 1}};
            elements.resize(layout == 2 ? 2 : elements.size());
            declaration = device.CreateVertexDeclaration(elements);
        }
        device.SetVertexDeclaration(declaration);
    }

    // With levels, without alpha, a cube, a volume, a shadow map, with a colour key.
    sim::SResource* MakeTexture(UINT kind) {
        constexpr sim::SResourceDescription kKinds[] = {
            {.width = 16, .height = 16, .levels = 3, .flags = Flags::Texture},
            {.format = D3DDDIFMT_X8R8G8B8, .width = 2, .height = 4, .flags = Flags::Texture},
            {.width = 2, .height = 2, .flags = Flags::CubeMap},
            {.width = 2, .height = 2, .depth = 2, .flags = Flags::Volume},
            {.format = D3DDDIFMT_D16,
                .width = 4,
                .height = 4,
                .flags = Flags::Texture | Flags::ZBuffer},
            {.width = 2, .height = 2, .levels = 2, .flags = Flags::Texture}};
        sim::SResource* texture = device.CreateResource(kKinds[kind - 1]);
        std::mt19937 random(kind);
        for (UINT i = 0; i < texture->subresources.size(); ++i) {
            std::vector<D3DCOLOR> texels(texture->ExtentOf(i).Size() / 4);
            std::ranges::generate(texels, [&] { return random() | 0x40000000; });
            texels[0] = 0xFF808080;
            device.Write(texture, texels, i);
        }
        if (kind == 6) {
            device.SetTexture(15, texture);
            device.SetTextureStageState(15, D3DTSS_TEXTURECOLORKEYVAL, 0xFF808080);
        }
        return texture;
    }

    std::array<sim::SResource*, kSurfaceCount + 1> targets_{}, depths_{};
    std::map<UINT, sim::SResource*> textures_, buffers_, indices_;
    std::map<UINT, HANDLE> vertexShaders_, pixelShaders_, declarations_;
    std::map<UINT, UINT> boundTextures_;
    UINT viewport_ = 0, vertexShader_ = 0, pixelShader_ = 0;
};

// Something that a step can do in several ways. A state begins as way 0 leaves it.
struct SChoice {
    std::string name;
    UINT wayCount;
    std::function<void(CScene&, UINT)> take;
    UINT weight = 1;
    bool isState = true;
};

void AddRenderStates(std::vector<SChoice>& choices) {
    const std::pair<UINT, std::vector<UINT>> states[] = {{D3DRS_ZENABLE, {TRUE, FALSE}},
        {D3DRS_ZWRITEENABLE, {TRUE, FALSE}}, {D3DRS_ZFUNC, {D3DCMP_LESSEQUAL, D3DCMP_ALWAYS}},
        {D3DRS_FILLMODE, {D3DFILL_SOLID, D3DFILL_SOLID, D3DFILL_WIREFRAME, D3DFILL_POINT}},
        {D3DRS_SHADEMODE, {D3DSHADE_GOURAUD, D3DSHADE_FLAT}},
        {D3DRS_CULLMODE, {D3DCULL_NONE, D3DCULL_CCW}}, {D3DRS_LASTPIXEL, {TRUE, FALSE}},
        {D3DRS_TEXTUREPERSPECTIVE, {TRUE, FALSE}}, {D3DRS_ALPHATESTENABLE, {FALSE, TRUE}},
        {D3DRS_ALPHAFUNC, {D3DCMP_ALWAYS, D3DCMP_GREATER}}, {D3DRS_ALPHAREF, {0, 0x50}},
        {D3DRS_ALPHABLENDENABLE, {FALSE, TRUE}},
        {D3DRS_SRCBLEND, {D3DBLEND_ONE, D3DBLEND_DESTALPHA, D3DBLEND_BOTHSRCALPHA}},
        {D3DRS_DESTBLEND, {D3DBLEND_ZERO, D3DBLEND_BLENDFACTOR, D3DBLEND_INVDESTALPHA}},
        {D3DRS_BLENDOP, {D3DBLENDOP_ADD, D3DBLENDOP_MAX}}, {D3DRS_BLENDFACTOR, {~0u, 0x40608020}},
        {D3DRS_SEPARATEALPHABLENDENABLE, {FALSE, TRUE}}, {D3DRS_COLORWRITEENABLE, {15, 7, 13, 0}},
        {D3DRS_COLORWRITEENABLE1, {15, 0}}, {D3DRS_SRGBWRITEENABLE, {FALSE, TRUE}},
        {D3DRS_FOGENABLE, {FALSE, TRUE}}, {D3DRS_FOGCOLOR, {0, 0x2080FF}},
        {D3DRS_FOGTABLEMODE, {D3DFOG_NONE, D3DFOG_EXP, D3DFOG_LINEAR}},
        {D3DRS_FOGEND, {Bits(1), Bits(3)}}, {D3DRS_FOGDENSITY, {Bits(1), Bits(0.3f)}},
        {D3DRS_SPECULARENABLE, {FALSE, TRUE}}, {D3DRS_TEXTUREFACTOR, {~0u, 0x80C06040}},
        {D3DRS_COLORKEYENABLE, {FALSE, TRUE}}, {D3DRS_COLORKEYBLENDENABLE, {FALSE, TRUE}},
        {D3DRS_STENCILENABLE, {FALSE, TRUE}}, {D3DRS_STENCILREF, {0, 9}},
        {D3DRS_STENCILPASS, {D3DSTENCILOP_KEEP, D3DSTENCILOP_REPLACE}},
        {D3DRS_TWOSIDEDSTENCILMODE, {FALSE, TRUE}}, {D3DRS_DEPTHBIAS, {0, Bits(0.05f)}},
        {D3DRS_WRAP0, {0, D3DWRAP_U}}, {D3DRS_WRAP0 + 1, {0, D3DWRAP_V}},
        {D3DRS_CLIPPING, {TRUE, FALSE}}, {D3DRS_CLIPPLANEENABLE, {0, 1, 0x21}},
        {D3DRS_SCISSORTESTENABLE, {FALSE, TRUE}}, {D3DRS_POINTSIZE, {Bits(1), Bits(4)}},
        {D3DRS_POINTSIZE_MAX, {Bits(256), Bits(2)}}, {D3DRS_POINTSPRITEENABLE, {FALSE, TRUE}},
        {D3DRS_MULTISAMPLEANTIALIAS, {TRUE, FALSE}}, {D3DRS_MULTISAMPLEMASK, {~0u, 5}},
        {D3DRS_ADAPTIVETESS_Y, {0, FourCc("ATOC")}}};
    for (const auto& entry : states) {
        choices.push_back({"render state " + std::to_string(entry.first), UINT(entry.second.size()),
            [entry](CScene& scene, UINT way) {
                scene.device.SetRenderState(entry.first, entry.second[way]);
            }});
    }
}

void AddStage(std::vector<SChoice>& choices, UINT stage) {
    std::vector<std::pair<UINT, std::vector<UINT>>> states = {
        {D3DTSS_ADDRESSU, {D3DTADDRESS_WRAP, D3DTADDRESS_BORDER}},
        {D3DTSS_MAGFILTER, {D3DDDITEXF_POINT, D3DDDITEXF_LINEAR}},
        {D3DTSS_MIPFILTER, {D3DDDITEXF_NONE, D3DDDITEXF_LINEAR}}, {D3DTSS_MAXMIPLEVEL, {0, 2}}};
    if (stage < 2) {
        states.insert(states.end(),
            {{D3DTSS_COLOROP, {stage ? UINT{D3DTOP_DISABLE} : UINT{D3DTOP_MODULATE},
                                  D3DTOP_ADDSIGNED, stage ? D3DTOP_MODULATE2X : D3DTOP_BUMPENVMAP}},
                {D3DTSS_COLORARG2, {D3DTA_CURRENT, D3DTA_TFACTOR, D3DTA_CONSTANT}},
                {D3DTSS_CONSTANT, {0, 0x8040C080}}, {D3DTSS_TEXCOORDINDEX, {stage, 1 - stage}},
                {D3DTSS_TEXTURETRANSFORMFLAGS, {0, D3DTTFF_PROJECTED | 3}},
                {D3DTSS_BUMPENVMAT00, {0, Bits(0.5f)}}, {D3DTSS_BORDERCOLOR, {0, 0xFF20F040}},
                {D3DTSS_MIPMAPLODBIAS, {0, Bits(1)}}, {D3DTSS_SRGBTEXTURE, {FALSE, TRUE}}});
    }
    const std::string name = "stage " + std::to_string(stage);
    for (const auto& entry : states) {
        choices.push_back({name + " state " + std::to_string(entry.first),
            UINT(entry.second.size()), [stage, entry](CScene& scene, UINT way) {
                scene.device.SetTextureStageState(stage, entry.first, entry.second[way]);
            }});
    }
    choices.push_back({name + " texture", stage < 16 ? 7u : 3u,
        [stage](CScene& scene, UINT way) { scene.BindTexture(stage, way); }, 4});
}

std::vector<SChoice> MakeChoices() {
    std::vector<SChoice> choices = {{"targets", CScene::kTargetKinds, &CScene::BindTargets, 4},
        {"viewport", 4, &CScene::SetViewport}, {"vertex shader", 5, &CScene::BindVertexShader, 6},
        {"pixel shader", 6, &CScene::BindPixelShader, 8},
        {"primitive", 6, [](CScene& scene, UINT way) { scene.primitive = way; }, 2},
        {"source", 6, [](CScene& scene, UINT way) { scene.source = way; }, 2},
        {"layout", 3, [](CScene& scene, UINT way) { scene.layout = way; }, 3},
        {"vertex constant", 2,
            [](CScene& scene, UINT way) {
                scene.device.SetVertexShaderConstantF(5, {{way * 0.2f, way * 0.1f, 0, 0}});
            }},
        {"pixel constant", 2,
            [](CScene& scene, UINT way) {
                scene.device.SetPixelShaderConstantF(0, {{0, way * 0.2f, way * 0.1f, 0}});
            }},
        {"clip plane", 2,
            [](CScene& scene, UINT way) {
                scene.device.SetClipPlane(0, {way * 1.0f, 0, 0, way * 0.4f});
            }},
        {"W range", 2,
            [](CScene& scene, UINT way) {
                const D3DDDIARG_WINFO range = {1, 1.0f + 9 * way};
                scene.device.Call(&Funcs::pfnUpdateWInfo, &range);
            }},

        {"draw", 1, [](CScene& scene, UINT) { scene.Draw(false); }, 70, false},
        {"draw without memory", 1, [](CScene& scene, UINT) { scene.Draw(false, true); }, 2, false},
        {"flush", 1, [](CScene& scene, UINT) { scene.device.Flush(); }, 2, false},
        {"digress", 1, [](CScene& scene, UINT) { scene.Digress(); }, 3, false},
        {"blit", 1, [](CScene& scene, UINT) { scene.Blit(); }, 1, false},
        {"renew texture", 6, [](CScene& scene, UINT way) { scene.RenewTexture(way + 1); }, 3,
            false},
        {"renew shaders", 1, [](CScene& scene, UINT) { scene.RenewShaders(); }, 2, false}};
    AddRenderStates(choices);
    for (const UINT stage : {0u, 1u, 9u, UINT{D3DVERTEXTEXTURESAMPLER0}})
        AddStage(choices, stage);
    return choices;
}

struct SStep {
    size_t choice;
    UINT way;
};
using CSteps = std::vector<SStep>;

class History : public AdapterTest {
protected:
    // All states get a value first, so that the draws that follow have much to depend on; most get
    // their usual one, without which half of all pictures would be blank.
    CSteps MakeSteps(std::mt19937& random) const {
        CSteps steps;
        std::vector<UINT> weights;
        for (size_t i = 0; i < choices_.size(); ++i) {
            weights.push_back(choices_[i].weight);
            if (choices_[i].isState)
                steps.push_back({i, random() % 3 ? 0 : UINT(random() % choices_[i].wayCount)});
        }
        std::discrete_distribution<size_t> pick(weights.begin(), weights.end());
        for (UINT count = 10 + random() % 60; count--;) {
            const size_t i = pick(random);
            steps.push_back({i, UINT(random() % choices_[i].wayCount)});
        }
        return steps;
    }

    std::vector<sim::SImage> Draw(const CSteps& steps) {
        sim::CAdapter adapter(kernel);
        CScene scene(adapter);
        std::map<size_t, UINT> states;
        const auto repeatStates = [&] {
            for (const auto& [choice, way] : states)
                choices_[choice].take(scene, way);
        };
        for (const auto [choice, way] : steps) {
            if (choices_[choice].isState && repeatsStates_)
                states[choice] = way;
            else
                repeatStates();
            choices_[choice].take(scene, way);
        }
        repeatStates();
        scene.Draw(true);
        return scene.GetPictures();
    }

    bool Matters(const CSteps& steps) {
        std::map<size_t, UINT> last;
        for (const auto [choice, way] : steps)
            last[choice] = way;
        CSteps shortcut;
        for (const auto& [choice, way] : last) {
            if (way && choices_[choice].isState)
                shortcut.push_back({choice, way});
        }
        return Draw(steps) != Draw(shortcut);
    }

    std::string ShrinkAndDescribe(CSteps steps) {
        for (size_t size = 32; size; size /= 2) {
            for (size_t first = 0; first < steps.size();) {
                CSteps fewer = steps;
                fewer.erase(
                    fewer.begin() + first, fewer.begin() + std::min(first + size, fewer.size()));
                if (Matters(fewer))
                    steps = fewer;
                else
                    first += size;
            }
        }
        std::string text;
        for (const auto [choice, way] : steps)
            text += "\n  " + choices_[choice].name + ": " + std::to_string(way);
        return text;
    }

    // As a program that sets everything before each draw.
    bool repeatsStates_ = false;

private:
    const std::vector<SChoice> choices_ = MakeChoices();
};
ON_EACH_GENERATION(History);

TEST_P(History, LeavesNoTraceInThePicture) {
    for (const uint32_t seed : GetSeeds(8)) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::mt19937 random(seed * 16 + GetParam());
        kernel.execution = seed % 2 ? sim::EExecution::Lagging : sim::EExecution::AtOnce;
        repeatsStates_ = seed % 3 == 0;
        // Centroids, constants in buffers, clipping by shader, comparisons in the kernel, kernels
        // for samplers without levels, a depth view at all times, rectangles of whole pairs of
        // pixels, no writes to channels that the format lacks.
        for (const auto [word, bit] : {std::array{34, 16}, {42, 22}, {42, 23}, {34, 8}, {34, 31},
                 {42, 10}, {31, 8}, {34, 13}, {44, 25}})
            kernel.adapterBlock.SetBit(word, bit, random() % 4 == 0);
        const CSteps steps = MakeSteps(random);
        EXPECT_FALSE(Matters(steps)) << ShrinkAndDescribe(steps);
    }
}

} // namespace
