// Tokens come from the application. Whatever they are, they are refused or compiled, and the device
// works on.
#include <random>

#include "support/driver/driver_test.h"
#include "support/seeds.h"
#include "support/shader_text/assemble.h"

namespace {

constexpr const char* kShaders[] = {
    R"(ps_1_1
        def c1, 0.5, 0.25, 1, 0
        tex t0
        texbeml t1, t0
        texm3x2pad t2, t0_bx2
        texm3x2tex t3, t0_bx2
        mad_x2_sat r0.rgb, t1_bias, 1-v0, c1
        +mov r0.a, t3.a
        cnd r1, r0.a, c0, v1
        lrp r0, t3, r0, r1)",
    R"(ps_1_3
        tex t0
        texm3x3pad t1, t0
        texm3x3pad t2, t0
        texm3x3spec t3, t0, c0
        cmp r0, t3, v0, c2
        dp4 r0, r0, c3)",
    R"(ps_1_4
        texld r0, t0
        texcrd r1.rgb, t1
        bem r1.rg, r1, r0
        mov r5, r0
        phase
        texld r2, r1
        texkill r1
        texdepth r5
        mul_d4 r0, r2_x2, v0.b)",
    R"(ps_2_0
        def c2, 1, 2, 3, 4
        dcl t0
        dcl_centroid t1.xyz
        dcl v0
        dcl_2d s0
        dcl_cube s3
        texldp r0, t0, s0
        texld r1, t1, s3
        m3x3 r2.xyz, r1, c4
        nrm r3.xyz, r2
        pow r0.w, r3.x, c2.y
        dp2add r0.x, r1, v0, r0.z
        texkill r0
        mov oC0, r0
        mov oDepth, r3.z)",
    R"(ps_3_0
        defi i0, 3, 0, 1, 0
        dcl_texcoord0 v0
        dcl_texcoord1 v1.xy
        dcl_color v2
        dcl vPos.xy
        dcl vFace
        dcl_volume s2
        mov r0, c0
        loop aL, i0
            add r0, r0, v0
            cmp r1, vFace, c2, c3
            break_gt r0.x, r1.x
            if_lt r0.y, vPos.x
                call l0
            else
                dsx r0, r0
            endif
        endloop
        texldd r1, r0, s2, v2, c1
        mov oC0, r1
        mov oC1, r0
        ret
        label l0
        texldl r0, r0, s2
        ret)",
    R"(vs_1_1
        dcl_position v0
        dcl_normal v3
        m4x4 oPos, v0, c0
        dp3 r0, v3, c4
        lit r1, r0
        dst r2, r0, r1
        expp r3, r2.x
        logp r4, r2.y
        mad oD0, r1, r3, r4
        mov oT3.xy, v0
        mov oFog, r0.x
        mov oPts, c5.x)",
    R"(vs_2_0
        defb b1, true
        dcl_position v0
        dcl_blendindices v1
        mova a0.xy, v1
        m4x3 r0.xyz, v0, c10[a0.y]
        sincos r1.xy, v0.x, c1, c2
        mov r0.w, r1.x
        rep i0
            callnz l2, b1
        endrep
        mov oPos, r0
        ret
        label l2
        crs r2.xyz, r0, c3
        sgn r0.xyz, r2.xyzz, r1.x, r2.x
        ret)",
    R"(vs_3_0
        dcl_position v0
        dcl_texcoord v1
        dcl_2d s1
        dcl_position o0
        dcl_texcoord0 o1.xy
        dcl_texcoord1 o1.zw
        dcl_color o2
        texldl r0, v1, s1
        setp_ge p0, r0, c0
        loop aL, i1
            breakp p0.x
            mov o1, c3[aL]
        endloop
        if b0
            add r0, r0, c7
        endif
        add o0, v0, r0_abs)",
};

std::vector<UINT> Damage(std::vector<UINT> tokens, uint32_t seed) {
    std::mt19937 random(seed);
    for (uint32_t count = 1 + random() % 3; count > 0 && tokens.size() > 2; --count) {
        const size_t at = 1 + random() % (tokens.size() - 1);
        const UINT other = tokens[random() % tokens.size()];
        switch (random() % 10) {
        case 0:
            tokens.resize(at);
            break;
        case 1:
            tokens.insert(tokens.begin() + at, other);
            break;
        case 2:
            tokens.erase(tokens.begin() + at);
            break;
        case 3:
            tokens[at] = other;
            break;
        case 4: // another opcode or register
            tokens[at] = (tokens[at] & ~0x7Fu) | random() % 100;
            break;
        case 5: // another model
            tokens[0] = (tokens[0] & 0xFFFF0000) | (1 + random() % 3) << 8 | random() % 5;
            break;
        default:
            tokens[at] ^= 1u << random() % 32;
        }
    }
    tokens.shrink_to_fit();
    return tokens;
}

class DamagedTokens : public DeviceTest {
protected:
    // A shader that is refused throws; one that is taken must bear being drawn with.
    void Try(const std::vector<UINT>& tokens, bool isPixelShader) {
        HANDLE shader = nullptr;
        try {
            shader = isPixelShader ? device->CreatePixelShader(tokens)
                                   : device->CreateVertexShader(tokens);
            isPixelShader ? device->SetPixelShader(shader) : device->SetVertexShader(shader);
            isPixelShader ? DrawQuad() : DrawClipSpaceQuad();
        } catch (const sim::CCallFailed&) {
        }
        if (shader)
            isPixelShader ? device->DeletePixelShader(shader) : device->DeleteVertexShader(shader);
    }
};
ON_EACH_GENERATION(DamagedTokens);

TEST_P(DamagedTokens, AreRefusedOrCompiled) {
    // A damaged loop need not end.
    kernel.execution = sim::EExecution::Discarding;
    for (const std::string_view text : kShaders) {
        const std::vector<UINT> tokens = shader_text::Assemble(text);
        for (const uint32_t seed : GetSeeds(60)) {
            SCOPED_TRACE(testing::Message() << text.substr(0, 6) << ", seed " << seed);
            Try(Damage(tokens, seed * 31 + GetParam()), text.starts_with("ps"));
        }
    }
    device->Flush();
    kernel.execution = sim::EExecution::AtOnce;
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF000000, 0.75f);
    DrawQuad(0xFF336699);
    EXPECT_THAT(Pixel(5, 5), IsColour(0xFF336699));
}

TEST_P(DamagedTokens, TheShadersThatTheyComeFromAreWhole) {
    for (const std::string_view text : kShaders) {
        const uint64_t before = kernel.Statistics().draws;
        Try(shader_text::Assemble(text), text.starts_with("ps"));
        device->Flush();
        EXPECT_GT(kernel.Statistics().draws, before) << text;
    }
}

} // namespace
