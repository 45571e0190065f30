// A golden ring, a glazed ball and three panes of glass stand on a polished floor in the evening
// haze. Their shadows are drawn into a texture first; the floor lets their mirror image through.
#include "demo/scene.h"

#include <cmath>

#include "demo/geometry.h"
#include "demo/textures.h"
#include "support/shader_text/assemble.h"

namespace demo {
namespace {

using sim::ETransform;
using sim::Float4;
using sim::Multiply;
using sim::SResource;

constexpr SVector kEye = {0.2f, 1.9f, -6.6f};
// DrawShadows divides by y, so the sun has to stand above the floor. Lighting uses the normalised
// vector.
constexpr SVector kTowardsSun = {-0.62f, 0.62f, -0.48f};
// Both the fog and the bands of sky at the horizon have this colour, so the far floor melts into
// the sky without an edge.
constexpr D3DCOLOR kHaze = 0xFFF4C9A4;
// The shadow texture covers x and z from -6 to 6. DrawShadows and DrawFloor must agree on it.
constexpr float kShadowReach = 6; // of the texture, from the origin
// Each pass multiplies what it covers by the texture factor. Red is 0xEA / 255, or 0.918, so ten
// passes leave about 0.42 of it; another number of passes changes how dark the shadows are.
constexpr UINT kShadowPasses = 10;
constexpr UINT kSamples = 4;
constexpr UINT kMeshSteps = 96;
// Reflects in the floor, y = 0. This also turns the winding of triangles round, which DrawObjects
// makes up for.
constexpr Matrix kMirror = {{{1, 0, 0, 0}, {0, -1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

// c0: to the screen; c4: into the world; c8: the eye
constexpr char kVertexShader[] = R"(vs_3_0
    dcl_position v0
    dcl_normal v1
    dcl_tangent v2
    dcl_texcoord v3
    dcl_position o0
    dcl_texcoord0 o1.xy
    dcl_texcoord1 o2.xyz
    dcl_texcoord2 o3.xyz
    dcl_texcoord3 o4.xyz
    m4x4 o0, v0, c0
    mov o1.xy, v3
    m3x3 o2.xyz, v1, c4
    m3x3 o3.xyz, v2, c4
    m4x3 r0.xyz, v0, c4
    add o4.xyz, c8, -r0
)";

// c0: towards the sun; c1: the material; c2: its highlight, and how sharp that is
constexpr char kPixelShader[] = R"(ps_3_0
    def c3, 2, -1, 0.5, 0.75
    def c4, 0.42, 0.46, 0.62, 0 // light from the sky
    def c5, 0.30, 0.20, 0.14, 0 // and from the floor
    def c6, 0.85, 0.76, 0.62, 0.25
    dcl_texcoord0 v0.xy
    dcl_texcoord1 v1.xyz
    dcl_texcoord2 v2.xyz
    dcl_texcoord3 v3.xyz
    dcl_2d s0
    texld r0, v0, s0
    mad r0.xyz, r0, c3.x, c3.y
    mov r1.xyz, v1
    crs r2.xyz, r1, v2
    mul r1.xyz, r1, r0.z
    mad r1.xyz, v2, r0.x, r1
    mad r2.xyz, r2, r0.y, r1
    nrm r1.xyz, r2 // the normal
    nrm r2.xyz, v3
    add r2.xyz, r2, c0
    nrm r3.xyz, r2 // halfway between eye and sun
    dp3_sat r3.w, r1, r3
    pow r4.w, r3.w, c2.w
    dp3_sat r1.w, r1, c0
    mad r2.w, r1.y, c3.z, c3.z
    mov r2.xyz, c4
    lrp r4.xyz, r2.w, r2, c5
    mad r4.xyz, r1.w, c6, r4
    mul r4.xyz, r4, c1
    mad r4.xyz, r4.w, c2, r4
    mul r0.w, r0.w, c3.w // hollows get less of it all
    add r0.w, r0.w, c6.w
    mul oC0.xyz, r4, r0.w
    mov oC0.w, -c3.y
)";

struct SMeshBuffers {
    SResource* vertices;
    SResource* indices;
    UINT vertexCount;
    UINT triangleCount;
};

// The colour goes to c1 of the pixel shader and the highlight to c2, whose fourth number is the
// exponent: a larger one gives a smaller, sharper spot.
struct SObject {
    SMeshBuffers mesh;
    SMeshBuffers outline; // coarser, for the shadow
    Matrix world;
    Float4 colour;
    Float4 highlight;
};

// Goes to the device as it is, so the order of the fields must match the elements of plainFormat_.
struct SPlainVertex {
    SVector position;
    D3DCOLOR colour;
    float u = 0, v = 0;
    float shadowU = 0, shadowV = 0;
};

struct SPane {
    Matrix world;
    // The top byte is zero, because DrawGlass puts the opacity there.
    D3DCOLOR colour;
    D3DCOLOR shadow; // what each pass lets through
};

// Holds what one frame needs and draws it. Render states stay on the device from one step to the
// next, and several steps build on what an earlier one has left, so the order in Draw is part of
// how they work. The members are initialised in the order of their declaration, and the device has
// to come first.
class CScene {
public:
    CScene(sim::CDevice& device, UINT width, UINT height);

    sim::SImage Draw();

private:
    SMeshBuffers Upload(const SMesh& mesh);
    void SetStates(std::initializer_list<std::pair<UINT, UINT>> states);
    void SetStage(UINT stage, std::initializer_list<std::pair<UINT, UINT>> states);
    void UseTexture(UINT stage, SResource* texture, UINT filter, UINT addressing);
    void UseFixedFunctions(HANDLE declaration, const Matrix& world);

    void DrawMesh(const SMeshBuffers& mesh);
    void DrawPane(const Matrix& world, D3DCOLOR bottom, D3DCOLOR top);
    void DrawShadows();
    void DrawSky();
    void DrawObjects(const Matrix& mirror);
    void DrawFloor();
    void DrawGlass(const Matrix& mirror);

    sim::CDevice& device_;
    const UINT width_, height_;
    const Matrix view_, projection_;
    SResource *const stone_, *const weave_, *const shadows_;
    const HANDLE vertexShader_, pixelShader_;
    const HANDLE meshFormat_, plainFormat_;
    std::vector<SObject> objects_;
    std::vector<SPane> panes_; // from back to front
};

CScene::CScene(sim::CDevice& device, UINT width, UINT height)
    : device_(device), width_(width), height_(height), view_(LookAt(kEye, {0.2f, 0.95f, 0})),
      projection_(Perspective(0.66f, float(width) / height, 0.5f, 200)),
      stone_(CreateStoneTexture(device)), weave_(CreateWeaveTexture(device)),
      shadows_(device.CreateTexture(
          width / 2, width / 2, 1, D3DDDIFMT_X8R8G8B8, D3DDDI_RESOURCEFLAGS::RenderTarget)),
      vertexShader_(device.CreateVertexShader(shader_text::Assemble(kVertexShader))),
      pixelShader_(device.CreatePixelShader(shader_text::Assemble(kPixelShader))),
      meshFormat_(device.CreateVertexDeclaration(
          sim::PackElements({{D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION},
              {D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL}, {D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_TANGENT},
              {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD}}))),
      plainFormat_(device.CreateVertexDeclaration(sim::PackElements(
          {{D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION}, {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR},
              {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD},
              {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, 1}}))) {
    // Both shapes touch the floor: the ring is tilted by a quarter turn and reaches 1 + 0.38 from
    // its centre, which is its height, and the ball lies as high as its radius. Half the steps
    // make a quarter of the triangles for the outline, 2304 instead of 9216, which pays because it
    // is drawn in each shadow pass.
    objects_ = {
        {Upload(Ring(1, 0.38f, kMeshSteps)), Upload(Ring(1, 0.38f, kMeshSteps / 2)),
            Placement(1.571f, -0.5f, {0.1f, 1.38f, 0.5f}), {1.1f, 0.76f, 0.26f},
            {1, 0.9f, 0.6f, 24}},
        {Upload(Ball(0.68f, kMeshSteps)), Upload(Ball(0.68f, kMeshSteps / 2)),
            Placement(0.5f, 2.4f, {-1.9f, 0.68f, -0.7f}), {0.1f, 0.62f, 0.66f},
            {0.9f, 0.9f, 0.9f, 60}},
    };
    // The order matters since glass is blended and writes no depth: z falls from 0.1 to -1.3,
    // towards the eye. The mirror leaves x and z alone, so it holds for the reflection too.
    panes_ = {
        {Placement(0, 0.55f, {2.75f, 0, 0.1f}), 0x2F6BFF, 0xFFE6F0FE},
        {Placement(0, 0.55f, {2.15f, 0, -0.6f}), 0x22D070, 0xFFE6FAEE},
        {Placement(0, 0.55f, {1.55f, 0, -1.3f}), 0xF5283C, 0xFFFDE6E8},
    };
}

SMeshBuffers CScene::Upload(const SMesh& mesh) {
    return {device_.CreateVertexBuffer(mesh.vertices), device_.CreateIndexBuffer(mesh.indices),
        UINT(mesh.vertices.size()), UINT(mesh.indices.size() / 3)};
}

void CScene::SetStates(std::initializer_list<std::pair<UINT, UINT>> states) {
    for (const auto& [state, value] : states)
        device_.SetRenderState(state, value);
}

void CScene::SetStage(UINT stage, std::initializer_list<std::pair<UINT, UINT>> states) {
    for (const auto& [state, value] : states)
        device_.SetTextureStageState(stage, state, value);
}

// The filter given is only for shrinking; enlarging and blending between levels are linear. The
// anisotropy of 8 counts only where that filter is anisotropic.
void CScene::UseTexture(UINT stage, SResource* texture, UINT filter, UINT addressing) {
    device_.SetTexture(stage, texture);
    SetStage(stage, {{D3DTSS_MAGFILTER, D3DDDITEXF_LINEAR}, {D3DTSS_MINFILTER, filter},
                        {D3DTSS_MIPFILTER, D3DDDITEXF_LINEAR}, {D3DTSS_MAXANISOTROPY, 8},
                        {D3DTSS_ADDRESSU, addressing}, {D3DTSS_ADDRESSV, addressing}});
}

// They give the colour of the vertices, until somebody says otherwise.
void CScene::UseFixedFunctions(HANDLE declaration, const Matrix& world) {
    device_.SetVertexDeclaration(declaration);
    device_.SetVertexShader(nullptr);
    device_.SetPixelShader(nullptr);
    device_.SetTransform(ETransform::World, world);
    // Resets what DrawShadows and DrawFloor change in stage 0, so callers must make their own
    // changes after this call.
    SetStage(0, {{D3DTSS_COLOROP, D3DTOP_SELECTARG2}, {D3DTSS_COLORARG2, D3DTA_DIFFUSE},
                    {D3DTSS_ALPHAOP, D3DTOP_SELECTARG2}});
    // Ends the chain after stage 0; without it a pane drawn after the floor would still be
    // multiplied by the shadow texture.
    SetStage(1, {{D3DTSS_COLOROP, D3DTOP_DISABLE}});
}

// The caller must have set meshFormat_ and the shaders or fixed functions beforehand.
void CScene::DrawMesh(const SMeshBuffers& mesh) {
    device_.SetStreamSource(0, mesh.vertices, 0, sizeof(SMesh::SVertex));
    device_.SetIndices(mesh.indices);
    device_.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, mesh.vertexCount, 0, mesh.triangleCount);
}

void CScene::DrawPane(const Matrix& world, D3DCOLOR bottom, D3DCOLOR top) {
    // A strip of two triangles, 1.1 wide and 1.5 high, that stands on the origin of its own space.
    // The colours blend from bottom to top.
    const SPlainVertex corners[] = {{{-0.55f, 0, 0}, bottom}, {{-0.55f, 1.5f, 0}, top},
        {{0.55f, 0, 0}, bottom}, {{0.55f, 1.5f, 0}, top}};
    UseFixedFunctions(plainFormat_, world);
    // Panes are seen from both sides, and the mirror reverses their winding. Culling stays off
    // afterwards, for the sky and the floor as well.
    device_.SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    device_.DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners);
}

// Each pass flattens everything along a ray from another point of the sun, and darkens a little.
void CScene::DrawShadows() {
    device_.SetRenderTarget(0, shadows_);
    // White stands for full light, since the passes only multiply.
    device_.Clear(D3DCLEAR_TARGET, 0xFFFFFFFF);
    // The source counts for nothing and the target is multiplied by its colour, so the order in
    // which things are drawn makes no difference. Depth must be off, or one thing could keep
    // another from darkening.
    SetStates({{D3DRS_ZENABLE, D3DZB_FALSE}, {D3DRS_ALPHABLENDENABLE, TRUE},
        {D3DRS_SRCBLEND, D3DBLEND_ZERO}, {D3DRS_DESTBLEND, D3DBLEND_SRCCOLOR},
        {D3DRS_TEXTUREFACTOR, 0xFFEAECF2}});
    constexpr float kScale = 1 / kShadowReach;
    for (UINT pass = 0; pass < kShadowPasses; ++pass) {
        // Points on a disc of radius 0.12. The square root spaces them evenly over its area: the
        // first lies 0.027 from the centre, the last 0.117. An angle of 2.4 radians, close to the
        // golden angle, keeps them from lining up.
        const float spread = 0.12f * std::sqrt((pass + 0.5f) / kShadowPasses), angle = 2.4f * pass;
        // How far a shadow moves for each unit of height. At the centre of the sun this is 0.62 /
        // 0.62 = 1 in x and 0.48 / 0.62 = 0.77 in z, away from the sun.
        const float slantX = spread * std::cos(angle) - kTowardsSun.x / kTowardsSun.y;
        const float slantZ = spread * std::sin(angle) - kTowardsSun.z / kTowardsSun.y;
        // Takes positions in the world to ((x + y * slantX) / 6, (z + y * slantZ) / 6) with a
        // fixed depth of 0.5, so that height can't get anything clipped. It expects no view
        // transformation, which is why Draw sets that one only after the shadows.
        device_.SetTransform(
            ETransform::Projection, {{{kScale, 0, 0, 0}, {kScale * slantX, kScale * slantZ, 0, 0},
                                        {0, kScale, 0, 0}, {0, 0, 0.5f, 1}}});
        for (const SObject& object : objects_) {
            UseFixedFunctions(meshFormat_, object.world);
            // The meshes have no vertex colour, so the factor takes its place.
            SetStage(0, {{D3DTSS_COLORARG2, D3DTA_TFACTOR}});
            // Needed for each object, because the panes of the pass before have turned culling
            // off. If both sides of a closed mesh were drawn, it would darken twice in one pass.
            device_.SetRenderState(D3DRS_CULLMODE, D3DCULL_CCW);
            DrawMesh(object.outline);
        }
        for (const SPane& pane : panes_)
            DrawPane(pane.world, pane.shadow, pane.shadow);
    }
}

// Bands of colour, given in pixels.
void CScene::DrawSky() {
    // Already in pixels, so no transformation applies to it.
    struct SScreenVertex {
        float x, y, z, rhw;
        D3DCOLOR colour;
    };
    // Places are fractions of the height. The horizon lies at about 0.29, inside the haze; below
    // it the colours run backwards, which gives the floor a sky to reflect.
    constexpr std::pair<float, D3DCOLOR> kBands[] = {{-0.01f, 0xFF4A63A6}, {0.09f, 0xFF8385B8},
        {0.17f, 0xFFCFA6B0}, {0.25f, kHaze}, {0.33f, kHaze}, {0.6f, 0xFF8385B8}, {1, 0xFF4A63A6}};
    std::vector<SScreenVertex> strip;
    for (const auto& [place, colour] : kBands) {
        for (const float x : {-1.0f, float(width_)})
            strip.push_back({x, place * height_, 1, 1, colour});
    }
    UseFixedFunctions(device_.CreateVertexDeclaration(
                          sim::PackElements({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT},
                              {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR}})),
        sim::kIdentity);
    // The shadows have left blending on. They have also left the depth test off, so the sky can't
    // hide anything drawn later.
    device_.SetRenderState(D3DRS_ALPHABLENDENABLE, FALSE);
    device_.DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, strip.size() - 2, strip);
}

// What is mirrored is lit where it really stands, and seen by a mirrored eye.
void CScene::DrawObjects(const Matrix& mirror) {
    // The shader multiplies by taking the dot product with one constant after another, so each
    // constant has to be a column of the matrix.
    const auto constants = [](const Matrix& matrix) {
        const Matrix columns = sim::Transposed(matrix);
        return std::vector<Float4>(columns.begin(), columns.end());
    };
    // 1 for the identity and -1 for the mirror.
    const float up = mirror[1][1];
    const SVector sun = kTowardsSun.Normalised();
    SetStates({{D3DRS_ALPHABLENDENABLE, FALSE}, {D3DRS_ZWRITEENABLE, TRUE},
        {D3DRS_CULLMODE, up > 0 ? D3DCULL_CCW : D3DCULL_CW}});
    device_.SetVertexDeclaration(meshFormat_);
    device_.SetVertexShader(vertexShader_);
    device_.SetPixelShader(pixelShader_);
    UseTexture(0, weave_, D3DDDITEXF_LINEAR, D3DTADDRESS_WRAP);
    device_.SetVertexShaderConstantF(8, {{kEye.x, up * kEye.y, kEye.z, 1}});
    // The mirror is only in the way to the screen. The shader gets the plain world matrix in c4,
    // so normals, sun and eye meet in the real space.
    const Matrix toScreen = Multiply(mirror, Multiply(view_, projection_));
    for (const SObject& object : objects_) {
        device_.SetVertexShaderConstantF(0, constants(Multiply(object.world, toScreen)));
        device_.SetVertexShaderConstantF(4, constants(object.world));
        device_.SetPixelShaderConstantF(
            0, {{sun.x, sun.y, sun.z, 0}, object.colour, object.highlight});
        DrawMesh(object.mesh);
    }
}

// Stone times shadow, through two texture stages and the fog. It is nearly opaque, and wholly so
// far away.
void CScene::DrawFloor() {
    std::vector<SPlainVertex> strip;
    // The opacity is 0xC4 / 255, or 0.77, up to z = 0, and rises to 1 at z = 20, so the reflection
    // fades with distance.
    for (const float z : {-10.0f, 0.0f, 20.0f, 150.0f}) {
        for (const float x : {150.0f, -150.0f}) {
            // Adding and subtracting z turns the tiles by 45 degrees. The shadow coordinates undo
            // the projection of DrawShadows: x = -6 gives 0 and 6 gives 1, while z = 6 gives 0,
            // because the top of the texture is farthest away.
            strip.push_back({{x, 0, z}, z > 0 ? 0xFFFFFFFF : 0xC4FFFFFF, (x + z) * 0.27f,
                (x - z) * 0.27f, 0.5f + x / kShadowReach / 2, 0.5f - z / kShadowReach / 2});
        }
    }
    UseFixedFunctions(plainFormat_, sim::kIdentity);
    UseTexture(0, stone_, D3DDDITEXF_ANISOTROPIC, D3DTADDRESS_WRAP);
    // Clamping repeats the border beyond the reach of the texture. The border has to stay white,
    // or a shadow that touched it would be drawn out to the horizon.
    UseTexture(1, shadows_, D3DDDITEXF_LINEAR, D3DTADDRESS_CLAMP);
    // These have to follow UseFixedFunctions, which has just chosen the vertex colour and switched
    // stage 1 off.
    SetStage(0, {{D3DTSS_COLOROP, D3DTOP_SELECTARG1}});
    SetStage(1, {{D3DTSS_COLOROP, D3DTOP_MODULATE}, {D3DTSS_ALPHAOP, D3DTOP_SELECTARG2}});
    // Blending is still set up as DrawGlass left it, and that is what lets the reflection through.
    // The writing of depth, which DrawGlass turned off, has to come back.
    SetStates({{D3DRS_FOGENABLE, TRUE}, {D3DRS_FOGTABLEMODE, D3DFOG_EXP2}, {D3DRS_FOGCOLOR, kHaze},
        {D3DRS_ZWRITEENABLE, TRUE}});
    // The fog leaves exp(-(0.045 * d)^2) of the colour: about 0.44 at a distance of 20, and
    // practically nothing at 150.
    device_.SetRenderStateF(D3DRS_FOGDENSITY, 0.045f);
    device_.DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, strip.size() - 2, strip);
    device_.SetRenderState(D3DRS_FOGENABLE, FALSE);
}

void CScene::DrawGlass(const Matrix& mirror) {
    // Panes are still tested against the depth of solid things but leave none themselves, so that
    // one pane doesn't cut out another behind it.
    SetStates({{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
        {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}, {D3DRS_ZWRITEENABLE, FALSE}});
    for (const SPane& pane : panes_)
        DrawPane(Multiply(pane.world, mirror), 0xB0000000 | pane.colour, 0x58000000 | pane.colour);
}

sim::SImage CScene::Draw() {
    DrawShadows();

    // With four samples a pixel; the Blt at the end brings them down to the single one of the back
    // buffer.
    SResource* samples = device_.CreateRenderTarget(width_, height_, D3DDDIFMT_X8R8G8B8, kSamples);
    device_.SetRenderTarget(0, samples);
    device_.SetDepthStencil(device_.CreateDepthStencil(width_, height_, D3DDDIFMT_S8D24, kSamples));
    device_.Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0);
    device_.SetTransform(ETransform::View, view_);
    device_.SetTransform(ETransform::Projection, projection_);
    DrawSky();
    device_.SetRenderState(D3DRS_ZENABLE, D3DZB_TRUE);
    // The reflection comes before the floor, which is blended over it. Mirrored things lie below
    // the floor, so seen from above it passes the depth test in front of them. The real things
    // follow, and their glass then has the finished floor behind it.
    DrawObjects(kMirror);
    DrawGlass(kMirror);
    DrawFloor();
    DrawObjects(sim::kIdentity);
    DrawGlass(sim::kIdentity);

    SResource* backBuffer = device_.CreateRenderTarget(width_, height_, D3DDDIFMT_X8R8G8B8);
    device_.Blt(samples, backBuffer);
    return device_.Present(backBuffer);
}

} // namespace

sim::SImage DrawScene(sim::CDevice& device, UINT width, UINT height) {
    return CScene(device, width, height).Draw();
}

} // namespace demo
