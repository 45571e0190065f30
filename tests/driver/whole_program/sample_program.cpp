/*
 * Draws a 24 by 16 picture on a simulated Direct3D 9 device, in six tiles that each exercise other
 * parts of a driver. The constructor creates and fills the resources; Draw calls Reset before each
 * part, so that state left by one can't reach the next, and then flushes. Show reads the query
 * that DrawShadow issues, so it needs a Draw before it.
 */
#include "sample_program.h"

#include <iomanip>

#include "support/shader_text/assemble.h"

namespace {

using shader_text::Assemble;
using Usage = D3DDDI_RESOURCEFLAGS;

constexpr UINT kTile = 8, kTilesInRow = 3;
constexpr UINT kWidth = kTilesInRow * kTile, kHeight = 2 * kTile;

// The layout must match screenFormat_: four floats, a colour and two floats, 28 bytes without
// gaps.
struct SScreenVertex {
    float x, y, z, rhw;
    D3DCOLOR colour;
    float u, v;
};
using SQuad = std::array<SScreenVertex, 4>;

// The corners come in strip order. Direct3D 9 has pixel centres at whole coordinates, so the half
// pixel makes a tile cover exactly its own 8 by 8 pixels. The inset narrows the sides but not the
// height: tile 4 with an inset of 2 reaches from 9.5 to 13.5 across and from 7.5 to 15.5 down.
SQuad QuadOf(UINT tile, D3DCOLOR colour, float z, float inset) {
    const auto corner = [&](float u, float v) {
        return SScreenVertex{(tile % kTilesInRow + u) * kTile - 0.5f + (u ? -inset : inset),
            (tile / kTilesInRow + v) * kTile - 0.5f, z, 1, colour, u, v};
    };
    return {corner(0, 0), corner(1, 0), corner(0, 1), corner(1, 1)};
}

// A linear congruential generator: the same seed gives the same texels on each run. The state
// wraps at 32 bits and its upper 24 become the colour, since the low bits of such a generator
// repeat soon. Seed 0 gives 0xFF3C6EF3 first.
std::vector<D3DCOLOR> Texels(UINT count, UINT seed) {
    std::vector<D3DCOLOR> texels(count);
    for (D3DCOLOR& texel : texels)
        texel = 0xFF000000 | (seed = seed * 1664525 + 1013904223) >> 8;
    return texels;
}

// The loop runs with aL from 1 to 3 and adds half of c1, c2 and c3. The address register becomes 0
// at the left corners and 1 at the right ones, which picks c0 or c1. DrawWithModel3 must therefore
// set c0 to c3.
constexpr char kVertexShader[] = R"(vs_3_0
    def c10, 0, 1, 0.5, 3
    defi i0, 3, 1, 1, 0
    dcl_position v0
    dcl_position o0
    dcl_texcoord0 o1
    dcl_texcoord1 o2
    mov o0, v0
    mad o1, v0, c10.z, c10.z
    mov r0, c10.x
    loop aL, i0
        mad r0, c0[aL], c10.z, r0
    endloop
    mad r1, v0, c10.z, c10.z
    mova a0.x, r1.x
    sincos r2.xy, r1.y
    mad r0.xy, r2, c0[a0.x], r0
    mov o2, r0)";

// The vertical coordinate falls by an eighth with each row from the top, so the limit of 0.9 kills
// just the top row of the tile. The left half then blends in the cube sample, and the right half
// scales the volume sample.
constexpr char kBranchingShader[] = R"(ps_3_0
    def c1, 0.5, 0.25, 2.5, 0.9
    dcl_texcoord0 v0
    dcl_texcoord1_centroid v1
    dcl_cube s0
    dcl_volume s1
    add r0, c1.w, -v0.y
    texkill r0
    add r1, v0, -c1.y
    texld r2, r1, s0
    texld r3, v0, s1
    if_lt v0.x, c1.x
        pow r1.x, v0.y, c1.z
        frc r1.y, v1.x
        dp2add r1.z, v0, c0, c1.y
        lrp r0, c1.x, r1, r2
    else
        sincos r0.xy, v0.y
        mul r0.xy, r0, r3
        mov r0.zw, v1
    endif
    mov oC0, r0)";

// The lookup gets 0.5 as its third coordinate, between the depths 0.25 and 0.75 that DrawShadow
// puts in the map, so a comparing lookup gives both answers.
constexpr char kShadowShader[] = R"(ps_2_0
    def c0, 0, 0, 0.5, 1
    dcl t0
    dcl v0
    dcl_2d s0
    mov r0, c0
    mov r0.xy, t0
    texld r0, r0, s0
    mul r0, r0.x, v0
    mov oC0, r0)";

constexpr char kOldShader[] = R"(ps_1_1
    tex t0
    lrp r0, c0.a, t0, v0)";

} // namespace

// GoogleTest finds this by its name when it prints a frame. The count goes out before std::hex,
// which sticks to the stream.
void PrintTo(const SFrame& frame, std::ostream* out) {
    *out << frame.visiblePixels << " visible";
    for (size_t i = 0; i < frame.picture.pixels.size(); ++i)
        *out << (i % kWidth ? " " : "\n") << std::hex << std::setw(8) << frame.picture.pixels[i];
}

CSampleProgram::CSampleProgram(sim::CDevice& device)
    : device_(device), backBuffer_(device.CreateRenderTarget(kWidth, kHeight, D3DDDIFMT_X8R8G8B8)),
      depth_(device.CreateDepthStencil(kWidth, kHeight)),
      samples_(device.CreateRenderTarget(kTile, kTile, D3DDDIFMT_A8R8G8B8, 4)),
      sampleDepth_(device.CreateDepthStencil(kTile, kTile, D3DDDIFMT_D16, 4)),
      resolved_(device.CreateTexture(
          kTile, kTile, 2, D3DDDIFMT_A8R8G8B8, Usage::RenderTarget | Usage::AutogenMipmap)),
      shadowMap_(device.CreateTexture(kWidth, kHeight, 1, D3DDDIFMT_X8D24, Usage::ZBuffer)),
      levels_(device.CreateTexture(12, 10, 3)), cube_(device.CreateCubeTexture(2)),
      volume_(device.CreateVolumeTexture(2, 2, 2)),
      changing_(device.CreateTexture(4, 4, 1, D3DDDIFMT_A8R8G8B8, Usage::Dynamic)),
      ring_(device.CreateVertexBuffer(SQuad{}, Usage::Dynamic)),
      corners_(device.CreateVertexBuffer(std::array<sim::Float4, 4>{
          {{-1, 1, 0.5f, 1}, {1, 1, 0.5f, 1}, {-1, -1, 0.5f, 1}, {1, -1, 0.5f, 1}}})),
      indices_(device.CreateIndexBuffer(std::array<WORD, 6>{0, 1, 2, 2, 1, 3})),
      screenFormat_(device.CreateVertexDeclaration(sim::PackElements(
          {{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT}, {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR},
              {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD}}))),
      clipFormat_(device.CreateVertexDeclaration(
          sim::PackElements({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITION}}))),
      vertexShader_(device.CreateVertexShader(Assemble(kVertexShader))),
      branchingShader_(device.CreatePixelShader(Assemble(kBranchingShader))),
      shadowShader_(device.CreatePixelShader(Assemble(kShadowShader))),
      oldShader_(device.CreatePixelShader(Assemble(kOldShader))),
      query_(device.CreateQuery(D3DDDIQUERYTYPE_OCCLUSION)) {
    // UpdateTexture copies from system memory to a texture of the same shape, so this one repeats
    // the size and levels of levels_.
    sim::SResource* staging = device.CreateResource({.width = 12,
        .height = 10,
        .levels = 3,
        .flags = Usage::Texture,
        .pool = D3DDDIPOOL_SYSTEMMEM});
    for (UINT level = 0; level < 3; ++level)
        device.Write(staging, Texels((12 >> level) * (10 >> level), level), level);
    device.UpdateTexture(staging, levels_);
    for (UINT face = 0; face < 6; ++face)
        device.Write(cube_, Texels(4, 10 + face), face);
    device.Write(volume_, Texels(8, 20));
}

// Undoes what one part leaves behind and would disturb the next. DrawWithModel3 also narrows the
// viewport; in Direct3D 9 setting target 0 makes it the whole surface again.
void CSampleProgram::Reset() {
    device_.SetRenderTarget(0, backBuffer_);
    device_.SetDepthStencil(depth_);
    device_.SetVertexDeclaration(screenFormat_);
    device_.SetVertexShader(nullptr);
    device_.SetPixelShader(nullptr);
    device_.SetTexture(0, nullptr);
    device_.SetTexture(1, nullptr);
    device_.SetRenderState(D3DRS_ZENABLE, D3DZB_TRUE);
    for (const UINT state : {D3DRS_ALPHABLENDENABLE, D3DRS_STENCILENABLE, D3DRS_FOGENABLE})
        device_.SetRenderState(state, FALSE);
    device_.SetTextureStageState(0, D3DTSS_MIPFILTER, D3DDDITEXF_POINT);
}

void CSampleProgram::DrawTile(UINT tile, D3DCOLOR colour, float z, float inset) {
    device_.DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, QuadOf(tile, colour, z, inset));
}

// Twice from the same buffer and texture, which are discarded in between.
void CSampleProgram::DrawStreamed(UINT frame) {
    device_.SetPixelShader(oldShader_);
    device_.SetTexture(0, changing_);
    device_.SetStreamSource(0, ring_, 0, sizeof(SScreenVertex));
    for (UINT pass = 0; pass < 2; ++pass) {
        const SQuad quad = QuadOf(0, Texels(1, frame + pass)[0], 0.5f, 2.0f * pass);
        // The GPU may not have drawn the first pass yet. Discarding gives fresh memory, where a
        // plain rewrite would change the vertices of that draw.
        std::memcpy(device_.Lock(ring_, 0, D3DDDI_LOCKFLAGS::Discard).bytes, &quad, sizeof quad);
        device_.Unlock(ring_);
        const sim::SLocked locked = device_.Lock(changing_, 0, D3DDDI_LOCKFLAGS::Discard);
        for (UINT row = 0; row < 4; ++row)
            std::memcpy(
                locked.bytes + row * locked.pitch, Texels(4, frame + pass + row).data(), 16);
        device_.Unlock(changing_);
        // Gives 0.25, 0.5 or 0.75, so texture and vertex colour both show: frame 1 uses 0.5 and
        // then 0.75.
        device_.SetPixelShaderConstantF(0, {{0, 0, 0, (1 + (frame + pass) % 3) / 4.0f}});
        device_.DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2);
    }
}

void CSampleProgram::DrawWithModel3(UINT frame) {
    const float shift = frame % 8 / 32.0f;
    // The corners span all of clip space, so the viewport alone confines them to tile 1.
    device_.SetViewport(kTile, 0, kTile, kTile);
    device_.SetVertexDeclaration(clipFormat_);
    device_.SetVertexShader(vertexShader_);
    device_.SetPixelShader(branchingShader_);
    device_.SetVertexShaderConstantF(0,
        {{0.1f, 0.2f, 0, 0}, {shift, 0.1f, 0.3f, 0.5f}, {0.2f, 0, shift, 0.25f}, {0, 0.3f, 0, 1}});
    device_.SetPixelShaderConstantF(0, {{shift, 0.3f, 0, 0}});
    device_.SetTexture(0, cube_);
    device_.SetTexture(1, volume_);
    device_.SetStreamSource(0, corners_, 0, sizeof(sim::Float4));
    device_.SetIndices(indices_);
    device_.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 0, 2);
}

// The tile is first drawn with the shadow map as depth buffer. Reset then unbinds the map before
// it is read as a texture.
void CSampleProgram::DrawShadow() {
    device_.SetDepthStencil(shadowMap_);
    device_.Clear(D3DCLEAR_ZBUFFER, 0, 0.75f);
    DrawTile(2, 0xFF804020, 0.25f);
    Reset();
    // Covers two of the eight columns in front of the last tile. It is drawn before the query
    // begins, so it isn't counted, and leaves 48 of 64 pixels visible.
    DrawTile(2, 0xFF204080, 0.25f, 3);
    device_.SetPixelShader(shadowShader_);
    device_.SetTexture(0, shadowMap_);
    device_.BeginQuery(query_);
    DrawTile(2, 0xFFC0E0A0);
    device_.EndQuery(query_);
}

// The first tile raises the stencil in its four middle columns. The reference stays at Direct3D's
// default of 0, so LESS lets the second tile through just where the stencil is greater.
void CSampleProgram::DrawStencilled() {
    device_.SetRenderState(D3DRS_STENCILENABLE, TRUE);
    device_.SetRenderState(D3DRS_STENCILFUNC, D3DCMP_ALWAYS);
    device_.SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_INCR);
    DrawTile(3, 0xFF00A0A0, 0.5f, 2);
    device_.SetRenderState(D3DRS_STENCILFUNC, D3DCMP_LESS);
    device_.SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
    device_.SetRenderState(D3DRS_SRCBLEND, D3DBLEND_BOTHSRCALPHA);
    device_.SetRenderState(D3DRS_FOGENABLE, TRUE);
    device_.SetRenderState(D3DRS_FOGTABLEMODE, D3DFOG_LINEAR);
    // By default the first stage takes alpha from the texture, which is 0xFF here; the product
    // lets the 0xC0 of the vertices count.
    device_.SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_MODULATE);
    device_.SetTexture(0, levels_);
    DrawTile(3, 0xC0FFFFFF, 0.25f);
}

// A slanted edge, resolved, and read from a generated level.
void CSampleProgram::DrawSamples() {
    device_.SetRenderTarget(0, samples_);
    device_.SetDepthStencil(sampleDepth_);
    device_.Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF0000FF);
    device_.DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, QuadOf(0, 0xFFFFFF00, 0.5f, 0.75f));
    device_.Blt(samples_, resolved_);
    device_.GenerateMipSubLevels(resolved_);
    Reset();
    device_.SetTexture(0, resolved_);
    DrawTile(4, 0xFFFFFFFF);
    // Four pixels for eight texels: this quad reads the generated level, while the wider one
    // before it reads the full one.
    DrawTile(4, 0xFFFFFFFF, 0.25f, 2);
}

void CSampleProgram::DrawPointsAndLines() {
    // QuadOf insets just the sides, so the loop does the same for top and bottom. The corners land
    // on pixel centres, at 17 and 22 across and 9 and 14 down.
    SQuad quad = QuadOf(5, 0xFF40FF40, 0.5f, 1.5f);
    for (SScreenVertex& vertex : quad)
        vertex.y += vertex.v ? -1.5f : 1.5f;
    device_.DrawPrimitiveUP(D3DPT_LINESTRIP, 3, quad);
    device_.SetRenderStateF(D3DRS_POINTSIZE, 2);
    device_.DrawIndexedPrimitiveUP(D3DPT_TRIANGLELIST, 1, std::array<WORD, 3>{0, 3, 2}, quad);
    device_.DrawPrimitiveUP(D3DPT_POINTLIST, 4, quad);
}

void CSampleProgram::Draw(UINT frame) {
    Reset();
    device_.Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0xFF101010);
    DrawStreamed(frame);
    Reset();
    DrawWithModel3(frame);
    for (const auto part : {&CSampleProgram::DrawShadow, &CSampleProgram::DrawStencilled,
             &CSampleProgram::DrawSamples, &CSampleProgram::DrawPointsAndLines}) {
        Reset();
        (this->*part)();
    }
    device_.Flush();
}

SFrame CSampleProgram::Show() {
    const UINT visiblePixels = device_.QueryResult<UINT>(query_);
    SFrame frame = {device_.Present(backBuffer_), visiblePixels};
    // The byte beside the colours may be anything.
    for (D3DCOLOR& pixel : frame.picture.pixels)
        pixel |= 0xFF000000;
    return frame;
}
