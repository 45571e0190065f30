// Every instruction and modifier of every model against its meaning.
#include "driver/shader_meaning/meaning_test.h"
#include "support/shader_model/assembler.h"
#include "support/shader_text/assemble.h"

namespace {

using shader_model::ETexture;
using shader_model::Split;

// Each body is tried in each of the models. From model 2 on and in vertex shaders, it finds inputs
// in r1 to r3 and another in r0, where it leaves its result; c20 is (0, 1, -1, 0.5).
struct SCases {
    // Names separated by blanks. ShadersOf splits them, and Frame reads the kind and the version
    // from fixed places in each name.
    const char* models;
    // Instructions are separated by semicolons, and a bar sets functions apart from the main part.
    // Literals that touch without a comma are one body, so a comma lost or added while wrapping
    // lines changes the cases.
    std::vector<const char*> bodies;
};

// ps_1 models can't join such a list, because Frame gives them neither the inputs nor the
// constants that these bodies read.
constexpr const char* kAll = "vs_1_1 vs_2_0 vs_3_0 ps_2_0 ps_3_0";
constexpr const char* kFromSecond = "vs_2_0 vs_3_0 ps_2_0 ps_3_0";
// Pixel shaders need ps_2_x here, as ps_2_0 has no flow control, while vs_2_0 already branches on
// constants.
constexpr const char* kStatic = "vs_2_0 vs_3_0 ps_2_x ps_3_0";
// Comparisons at run time and predicates need the extended model 2 in vertex shaders too.
constexpr const char* kDynamic = "vs_2_x vs_3_0 ps_2_x ps_3_0";

// Write masks, swizzles and negated sources are mixed into the cases, so that one body tries
// several things at once. Where a body needs an awkward value it makes it from c20: multiplying by
// c20.x gives zeros, and c20.z is -1. A function's infinite result is then clamped by min or max
// before it reaches r0, as with rsq and log of zero.
const std::vector<SCases> kArithmetic = {
    {kAll, {"nop; mov r0.yw, -r1.wzyx", "add r0, r1, -r2", "sub r0.xyz, r1, c3", "mul r0, r1, r2.y",
               "mad r0, r0.yzxw, r2, -r3", "min r0.xy, r1, r2; max r0.zw, r1, r2",
               "dp3 r0.xz, r1, r2; dp4 r0.y, r0, c2", "frc r0.xy, r1",
               "rcp r0.x, r1.y; rsq r0.y, r1.z; exp r0.z, r2.x; log r0.w, r2.w", "rcp r0, r1.x",
               "m4x4 r0, r1, c4", "m4x3 r0.xyz, r1, c4", "m3x4 r0, -r1, c4",
               "m3x3 r0.xyz, r1.wzyx, c4", "m3x2 r0.xy, r1, r2",
               // What zero makes of the functions.
               "mul r1, r1, c20.x; rsq r2.x, r1.x; log r2.y, r1.x; rcp r2.z, r1.x; min r0.x, r2.x, "
               "c20.y;"
               "max r0.y, r2.y, c20.z; mul r0.z, r2.z, r1.x; mul r0.w, r2.x, r1.y"}},
    {kFromSecond,
        {"abs r0, -r1", "frc r0, -r1", "lrp r0, r1, r2, r3", "crs r0.xyz, r1, r2",
            "crs r0.y, r1, -r2", "nrm r0, r1", "nrm r0.xyz, r1.wzyx", "pow r0, r1.x, r2.y",
            "mul r1, r1, c20.x; nrm r0, r1", "pow r0, -c23.y, c20.w",
            "mul r1, r1, c20.x; pow r0.x, r1.x, c20.w; pow r0.y, r2.x, r1.x; pow r0.z, r1.x, "
            "r1.y"}},
    {"vs_1_1 vs_2_0 vs_3_0",
        {"slt r0.xy, r1, r2; sge r0.zw, r1, r2", "slt r0.xy, r1, r1; sge r0.zw, r1, r1",
            "dst r0, r1, r2", "dst r1, r1.wzyx, r1.yzwx; mov r0, r1", "lit r0, r1",
            "lit r0.yz, r0.wzyx", "mul r1.w, r1, c20.x; lit r0, r1", "expp r0, r1.y",
            "expp r0.yz, r0.y", "logp r0, r1.z"}},
    {"vs_1_1", {"rcp r0.x, r1; rsq r0.y, r1; exp r0.z, r1; log r0.w, r1"}},
    {"vs_2_0 vs_3_0", {"sgn r0, r1, r2, r3", "mul r1, r1, c20; sgn r0.xyz, -r1, r2, r3"}},
    {"vs_2_0 ps_2_0", {"sincos r0.xy, r1.x, c21, c22; mov r0.z, c20"}},
    {"vs_3_0 ps_3_0", {"sincos r0.xy, r1.z", "sincos r0.x, -r1.y", "sincos r0.y, r1.w",
                          "add r0, r1_abs, -r2_abs.yyxz", "mad_sat r0, r1, r2, c3_abs",
                          "dp3_sat r0.x, r1, r2; rcp_sat r0.y, r1.x; max_sat r0.z, r1, r2; lrp_sat "
                          "r0.w, r1, r2, r3"}},
    {"ps_2_0 ps_3_0",
        {"cmp r0, r1, r2, r3", "cmp r0, -r0.yzxw, r0.wzyx, c1", "cmp_sat r0, c20, r1, r2",
            "dp2add r0, r1, r2, r3.z", "dp2add_sat r0.y, r1.wzyx, c1, -r0.x", "mul_pp r0, r1, r2",
            "nrm_sat_pp r0.xyz, r1", "mov_sat r0, -r1", "mov oC1, r1; mov oC2, r2; mov oC3, r3",
            "mov oDepth, r1.y"}},
    {"ps_2_x ps_3_0",
        {"dsx r0.xy, r1; dsy r0.zw, -r1.yxyx", "mul r1, r1, r1; mul r1, r1, c22.x; mad r1, r2, "
                                               "c23.y, r1; dsx r0.xy, r1; dsy r0.zw, r1"}},
    {"ps_3_0",
        {"dcl vPos.xy; dcl vFace; cmp r0, vFace, vPos.xyxy, r1",
            "dcl vPos.xy; dsx r0.xy, vPos; dsy r0.zw, vPos.xyxy",
            "dcl_color v8; dcl_color1 v5; add r0, v8, v5",
            "dcl_normal v4.xyz; dcl_fog v9.x; mul r0.xyz, v4, r1; mov r0.w, v9.x",
            // The driver links whole registers, by their last usage: both stages must pack alike.
            "dcl_texcoord5 v4.xy; dcl_tangent v4.zw; mov r0, v4",
            "dcl_texcoord9_centroid v6; mov r0, v6"}},
    {"ps_2_0", {"dcl v0; dcl v1; sub r0, v0, v1",
                   "dcl_centroid t7.xy; dcl_pp t4; mov r0, t4; mov r0.xy, t7"}},
    {"vs_1_1 vs_2_0",
        {"mov oD0, r1; add oD1, r2, r3; mov oT7, r3", "mov oT1.xy, r1; mov oT1.zw, r2"}},
    {"vs_3_0", {"dcl_color o5; dcl_binormal2 o11; mov o5, r1; mov_sat o11, r2",
                   "dcl_texcoord3 o2.xy; mov o2.xy, r1"}},
};

// Indices come from inputs, scaled by constants of Frame, or from a loop's counter. The multiplier
// c23.y is 4 and the addend c23.z is 0.125, so an input of 0.5 becomes 2.125 and mova makes it 2.
// In the loop over i7 = (5, 200, -40), aL runs through 200, 160, 120, 80 and 40, and c3[aL] reads
// c203 down to c43.
const std::vector<SCases> kAddressing = {
    {"vs_1_1", {"mul r1, r1, c0; mov a0.x, r1.y; mov r0, c10[a0.x]",
                   "mov a0.x, r1.x; m4x4 r0, r2, c18[a0.x]"}},
    {"vs_2_0 vs_3_0",
        {"mul r1, r1, c21.z; mad r1, r1, c23.y, r2; mova a0, r1; mov r0, c10[a0.w]; add r0, r0, "
         "-c19[a0.y].wzyx",
            "mad r1, r1, c23.y, c23.z; mova a0.z, r1.x; m3x3 r0.xyz, r2, c20[a0.z]",
            // Beyond either end there are zeros.
            "mad r1, r1, c23.y, c23.z; mova a0.xy, r1; mov r0, c0[a0.x]; add r0, r0, c255[a0.y]",
            "loop aL, i0; mad r0, r0, c20.w, c19[aL]; endloop",
            "defi i7, 5, 200, -40, 0; loop aL, i7; add r0, r0, c3[aL]; endloop",
            "loop aL, i1; call l0; endloop | label l0; add r0, r0, c5[aL]; ret"}},
    {"vs_3_0",
        {"loop aL, i0; mad r0, r0, c20.w, v1[aL]; endloop",
            "dcl_texcoord1 o2; dcl_texcoord2 o3; dcl_texcoord3 o4; loop aL, i0; add o2[aL], r1, "
            "c0[aL]; endloop",
            "dcl_texcoord1 o2; dcl_texcoord2 o3; dcl_texcoord3 o4; mov o3, c1; loop aL, i3; mov "
            "o1[aL].y, r1; endloop; mov o2, c2; mov o4, c3",
            "loop aL, i0; loop aL, i1; add r0, r0, c1[aL]; endloop; mul r0, r0, c7[aL]; endloop",
            "loop aL, i0; rep i1; add r0, r0, c1[aL]; endrep; endloop"}},
    {"ps_3_0",
        {
            "loop aL, i0; mad r0, r0, c20.w, v0[aL]; endloop",
            "loop aL, i1; add r0, r0, -v0_abs[aL].yzwx; endloop",
            // Inputs that don't exist may hold anything, but disturb nobody.
            "defi i7, 4, 200, -90, 0; loop aL, i7; add r0.x, r0, v0[aL]; endloop",
            "loop aL, i3; call l0; endloop | label l0; add r0, r0, v0[aL]; ret",
        }},
};

// The first group branches on boolean and integer constants, which are the same for a whole draw,
// and some bodies define their own with defb or defi. The second compares registers, so
// neighbouring vertices or pixels may part ways. Its bodies update r0 a little in each arm or
// turn, which makes a wrong path or a wrong number of turns show in the result. In the nested rep,
// break leaves the inner loop only.
const std::vector<SCases> kFlowControl = {
    {kStatic,
        {"if b0; mov r0.x, r1; else; mov r0.y, r1; endif; if b15; mov r0.z, r1; else; mov r0.w, "
         "r1; endif",
            "defb b0, false; defb b1, true; if b0; mov r0.x, r1; endif; if b1; mov r0.y, r1; endif",
            "rep i0; add r0, r0, r1; endrep; rep i2; add r0, r0, r2; endrep",
            "defi i15, 255, 0, 0, 0; rep i15; add r0, r0, r1; endrep",
            "call l7; callnz l7, b0; callnz l7, b1; callnz l2, !b1 | label l2; mul r0, r0, r2; "
            "ret; label l7; add r0, r0, r1; ret"}},
    {kDynamic,
        {"if_gt r1.x, r2.y; mov r0.x, r3; endif; if_le r1.y, r2.x; mov r0.y, r3; else; mov r0.z, "
         "r3; endif",
            "if_lt r1.x, -r2.y; mov r0.x, r3; endif; if_ge r1.z, c20.x; mov r0.y, r3; endif",
            "frc r1, r1; if_eq r1.x, c20.w; mov r0.x, r3; endif; if_ne r1.y, c20.x; mov r0.y, r3; "
            "endif",
            "setp_gt p0.x, r1, r2; setp_eq p0.y, r1, r1; setp_ge p0.z, r1, c20.x; setp_lt p0.w, "
            "r1, r2; (p0) mov r0, r3",
            "setp_ne p0.xy, r1, c20.x; setp_le p0.zw, r1, r2; (!p0) add r0, r0.wzyx, r3",
            "setp_lt p0, r1, r2; (p0.y) dp3 r0.xy, r1, r2; (!p0.w) rsq r0.z, r1.x; (p0) m4x4 r3, "
            "r1, c0; add r0, r0, r3",
            "setp_lt p0, r1, r2; (p0) lrp r0, r1, r2, r3; (!p0) nrm r0.xyz, r1",
            "setp_lt p0, r1, r2; if p0.z; mov r0.x, r3; endif; if !p0.y; mov r0.y, r3; else; mov "
            "r0.z, r3; endif",
            "setp_lt p0, r1, r2; callnz l0, p0.x; callnz l0, !p0.w | label l0; add r0, r0, r3; ret",
            "rep i0; add r0, r0, r1; break_gt r0.x, r2.x; add r0, r0, r3; endrep",
            "rep i0; add r0, r0, r1; setp_lt p0, r0, r2; breakp p0.y; add r0, r0, r3; breakp "
            "!p0.x; endrep",
            "rep i0; rep i0; add r0, r0, r1; if_lt r0.x, r2.x; break; endif; endrep; add r0, r0, "
            "r3; endrep",
            "if_lt r1.x, r2.x; call l0; else; call l1; endif | label l0; add r0, r0, r3; call l1; "
            "ret;"
            "label l1; if_lt r0.y, r2.y; mul r0, r0, r1; endif; ret"}},
};

// What is written for all pixels in one arm must spare what the other holds.
const std::vector<SCases> kBothArms = {
    {"ps_3_0", {"setp_lt p0, r1, r2; if_lt r3.x, r2.y; add r3, r3, c20.y; texkill r3; else; (p0) "
                "mov r0, r1; endif"}},
    {"vs_3_0", {"setp_lt p0, r1, r2; if_lt r3.x, r2.y; setp_gt p0, r1, r3; else; setp_gt p0.x, r2, "
                "r3; endif; (p0) mov r0, r1"}},
};

// Sampler numbers are tied to kinds: s0, s1 and s13 are flat, s2 is a cube, and s3 and s15 are
// volumes. A new case must keep to that, as its dcl has to fit the texture which the test binds.
// The kill cases add 0.5 first, so a pixel goes where a component was below -0.5, and a plain zero
// kills nothing.
const std::vector<SCases> kTextures = {
    {"ps_2_0 ps_3_0", {"dcl_2d s0; texld r0, r1, s0", "dcl_2d s13; texld r0, r0, s13",
                          "dcl_cube s2; texld r0, r1, s2", "dcl_volume s15; texld_pp r0, r2, s15",
                          "dcl_2d s1; add r1.w, r1, c23.y; texldp r0, r1, s1",
                          "dcl_volume s3; add r1.w, r1, c23.y; texldp r0, r1, s3",
                          "dcl_cube s2; mov r1.w, c20.z; texldp r0, r1, s2",
                          "dcl_2d s1; texldb r0, r1, s1", "dcl_volume s3; texldb r0, r2, s3",
                          "dcl_cube s2; add r1.z, r1, c20.y; texldb r0, r1, s2",
                          "add r1, r1, c20.w; texkill r1", "mov r1.xyz, c20.x; texkill r1",
                          "dcl_2d s1; add r2, r2, c20.w; texkill r2; texld r0, r1, s1"}},
    {"ps_2_0", {"texkill t1", "dcl_2d s1; texld r0, t2, s1"}},
    {"ps_2_x ps_3_0",
        {"dcl_2d s1; texldd r0, r1, s1, r2, r3", "dcl_volume s3; texldd r0, r1, s3, r2, r3",
            "dcl_cube s2; mul r2, r2, c23.w; mul r3, r3, c23.w; texldd r0, r1, s2, r2, r3",
            "dcl_2d s0; setp_lt p0, r1, r2; (p0) texld r0, r3, s0",
            "if_lt r1.x, r2.y; texkill r3; endif"}},
    {"vs_3_0 ps_3_0",
        {"dcl_2d s1; add r1.w, r1, r1; texldl r0, r1, s1", "dcl_cube s2; texldl r0, r1.wzyx, s2",
            "dcl_volume s3; texldl r0.xz, r0, s3.wzyx", "dcl_2d s0; texldl r0, c1, s0"}},
    {"ps_3_0",
        {"dcl_2d s1; texld r0.yw, v1.zwxy, s1.xxyz", "texkill r1.xz",
            "dcl_2d s1; if_lt r1.x, r2.y; texld r0, v2, s1; else; texldb r0, v3, s1; endif",
            "dcl_2d s1; rep i0; break_lt r0.x, r2.y; texld r1, v2, s1; sub r0, r0, r1; endrep",
            // The level comes from neighbours that take the other way.
            "dcl_2d s1; add r3.w, r3, c23.y; if_lt r1.x, r2.y; texldp r0, r3, s1; endif",
            "dcl_cube s2; if_lt r3.x, r1.y; texld r0, v1, s2; else; texld r0, v2, s2; endif",
            "dcl_2d s1; mul r3, r3, c23.y; if_lt r1.x, r2.y; texld r0, r3, s1; else; add r3, r3, "
            "r1; endif; mov oC1, r3",
            "if_lt r1.x, r2.y; dsx r0, v2; else; dsy r0, v3; endif",
            // So do constants, whatever the neighbours' registers held before.
            "dcl_2d s1; if_lt r1.x, r2.y; texld r0, c1, s1; endif",
            "dcl_2d s1; mul r4, r1, r2; if_lt r1.x, r2.y; texld r3, c1, s1; add r0, r3, r4; endif",
            "dcl_2d s1; if_lt r1.x, r2.y; add r3, r3, c1; texldb r0, c1, s1; add r0, r0, r3; endif",
            "dcl_2d s1; if_lt r1.x, r2.y; texldp r0, c2, s1; endif",
            "dcl_cube s2; rep i0; break_lt r0.x, r2.y; texld r1, c1, s2; sub r0, r0, r1; endrep",
            "dcl_2d s1; mov r3, -r1; if_lt r1.x, r2.y; texld r0, c20.yzww, s1; endif",
            "if_lt r1.x, r2.y; dsx r0, c1; dsy r3, c20; add r0, r0, r3; endif",
            "dcl_2d s1; loop aL, i0; if_lt r1.x, r2.y; texld r3, v0[aL], s1; add r0, r0, r3; "
            "endif; endloop"}},
};

// These stand as they are.
const std::vector<SCases> kOldArithmetic = {
    {"ps_1_1 ps_1_3",
        {"tex t0; add r0, t0, -v0", "tex t0; sub r0, 1-t0, v1_bias",
            "tex t0; mul_x2 r0, t0_bx2, -v0_bias", "tex t0; mad_x4_sat r0, -t0_bx2, v0, c1",
            "tex t0; lrp_d2 r0, t0.a, v0, v1", "tex t0; dp3 r0, t0_bx2, v0_bx2",
            "tex t0; dp3_sat r0.rgb, t0, v0; +mov r0.a, t0.b",
            "tex t0; mov r0, t0; cnd r0, r0.a, v0, c2",
            "def c3, 2, -3, 0.5, 1; nop; mul r0, c3, v0",
            "tex t0; mov r0, v0; mul r0.rgb, r0.a, t0; +add r0.a, r0.b, t0",
            "tex t0; mov r0, v0; mov r1, v1; mul r1.a, r0, t0; +add r0.rgb, r1.a, t0",
            "tex t0; add t0, t0, v0; mov t1, v1; mul r0, t0, t1"}},
    {"ps_1_2 ps_1_3", {"tex t0; dp4 r0, t0, v0", "tex t0; cmp r0, t0_bias, v0, v1"}},
    {"ps_1_4", {"texld r1, t0; mad_x8 r0, r1_x2, v0.g, -r1_x2.r",
                   "texld r1, t0; add_d8 r0, 1-r1, v0; sub_d4 r0.rb, r0, c1.b",
                   "texld r1, t0; cnd r0, r1, v0, v1", "texld r5, t0; cmp r0, r5_bx2, v0, c7",
                   "texld r1, t0; dp4 r0, r1, v0; dp3 r0.g, r1, v1",
                   "texld r1, t0; mov r0, v0; lrp r0.rgb, r0.a, r1, v1; +mul_sat r0.a, r0.r, r1.g",
                   "texld r1, t0; texcrd r2.rgb, t1; bem r3.rg, r2, r1; phase; mov r0, r3.r; mov "
                   "r0.g, r3"}},
};

// In ps_1_1 to ps_1_3 the number of the t register chooses both the coordinates and the stage. In
// ps_1_4 the destination's number chooses the stage: texld r2, t0 samples stage 2 with the
// coordinates of t0. The texcoord and texcrd cases use coordinates as plain values, to feed the
// dependent reads and the depth instructions with numbers that come from no texture.
const std::vector<SCases> kOldTextures = {
    {"ps_1_1 ps_1_3",
        {"tex t1; mov r0, t1", "tex t2; tex t3; add r0, t2, t3", "texcoord t1; mov r0, t1",
            "texkill t1; mov r0, v0", "tex t0; texbem t1, t0; mov r0, t1",
            "tex t0; texbeml t1, t0; mov r0, t1", "texcoord t0; texreg2ar t1, t0; mov r0, t1",
            "texcoord t0; texreg2gb t1, t0; mov r0, t1",
            "tex t0; texm3x3pad t1, t0_bx2; texm3x3pad t2, t0_bx2; texm3x3tex t3, t0_bx2; mov r0, "
            "t3"}},
    {"ps_1_2 ps_1_3",
        {"texcoord t0; texreg2rgb t3, t0; mov r0, t3", "tex t0; texdp3 t1, t0_bx2; mov r0, t1",
            "texcoord t0; texdp3tex t1, t0; mov r0, t1",
            "tex t0; texm3x3pad t1, t0; texm3x3pad t2, t0; texm3x3 t3, t0; mov r0, t3"}},
    {"ps_1_3", {"tex t0; texm3x2pad t1, t0; texm3x2depth t2, t0; mov r0, t0"}},
    {"ps_1_4",
        {"texld r0, t5", "texld r2, t0; texld r3, t1.xyw; add r0, r2, r3", "texld r0, t1_dw.xyw",
            "texcrd r0.rgb, t4; mov r0.a, v0", "texcrd r0.rgb, t4.xyw; mov r0.a, v0",
            "texcrd r0.rg, t2_dw.xyw; mov r0.ba, v0", "texcrd r1.rgb, t1; phase; texld r0, r1_dz",
            "texcrd r1.rgb, t1; add r1.rgb, r1, c0; phase; texld r3, r1; mov r0, r3",
            "texkill t3; mov r0, v0", "texcrd r1.rgb, t1; phase; texkill r1; mov r0, v0",
            "texcrd r5.rgb, t2; phase; texdepth r5; mov r0, v0",
            "def c7, 0, 0, 0, 0; texcrd r5.rgb, t2; phase; mul r5.g, r5, c7; texdepth r5; mov r0, "
            "v0"}},
};

// With a cube in the last stage.
const std::vector<SCases> kOldTransforms = {
    {"ps_1_1",
        {"tex t0; texm3x3pad t1, t0; texm3x3pad t2, t0; texm3x3tex t3, t0; mov r0, t3",
            "tex t0; texm3x3pad t1, t0_bx2; texm3x3pad t2, t0_bx2; texm3x3spec t3, t0_bx2, c1; mov "
            "r0, t3",
            "tex t0; texm3x3pad t1, t0; texm3x3pad t2, t0; texm3x3vspec t3, t0; mov r0, t3"}},
};

// Makes a whole shader of a body. Declarations and instructions are gathered in two strings,
// because a body may bring declarations of its own and these must all stand before the first
// instruction. The code then runs in a fixed order: position for vertex shaders, inputs into r0 to
// r3, the body, and r0 into the output that the next stage or the target takes.
std::string Frame(const std::string& model, const std::string& body) {
    // These models get only their version in front, so such a body names its inputs itself and
    // must leave its result in r0.
    if (model.starts_with("ps_1"))
        return model + "; " + body;
    // The fourth character is the major version: '3' in vs_3_0, but '2' in ps_2_x, which is
    // therefore framed like ps_2_0.
    const bool isPixel = model[0] == 'p', isThird = model[3] == '3';
    // The tables lean on single components of these constants, so a changed number changes the
    // cases that use it. c21 and c22 are also the two extra operands which sincos takes in model
    // 2.
    std::string declarations =
        model + "; def c20, 0, 1, -1, 0.5;"
                "def c21, -0.0000015500992, -0.000021701389, 0.0026041667, 0.00026041668;"
                "def c22, -0.020833334, -0.125, 1, 0.5; def c23, 0, 4, 0.125, 0.25;";
    std::string code;
    if (!isPixel) {
        // Only model 3 declares its outputs. o0 and o1 are taken here, so a body that declares
        // more must begin at o2.
        declarations +=
            isThird ? "dcl_position v0; dcl_position o0; dcl_texcoord o1;" : "dcl_position v0;";
        // A vertex shader has to write a position whatever its body does, so this comes before the
        // body.
        code = isThird ? "mov o0, v0;" : "mov oPos, v0;";
    }
    for (int i = 0; i < 4; ++i) {
        // The position holds v0 in a vertex shader, which moves its other inputs up by one. For i
        // = 2 this gives v3 in each vertex model, t2 in model 2 pixel shaders and v2 in ps_3_0.
        const std::string input =
            (isPixel && !isThird ? " t" : " v") + std::to_string(i + !isPixel);
        // Pixel shaders of model 2 declare a t register without a usage, since its number says
        // which coordinates it holds. The others link by the usage's index.
        declarations +=
            (isPixel && !isThird ? "dcl" : "dcl_texcoord" + std::to_string(i)) + input + ";";
        code += "mov r" + std::to_string(i) + "," + input + ";";
    }
    // Functions follow a bar.
    const std::vector<std::string> parts = Split(body, "|");
    // The test for def catches defb and defi as well. Only the main part is sorted this way: what
    // follows a bar is appended as it is, so a function can't bring declarations.
    for (const std::string& line : Split(parts[0], ";"))
        (line.starts_with("dcl") || line.starts_with("def") ? declarations : code) += line + ";";
    // Stands after the body and copies all of r0, so even a body that writes other outputs also
    // shows what r0 held.
    code += isPixel ? "mov oC0, r0" : isThird ? "mov o1, r0" : "mov oT0, r0";
    // With functions, the main part needs its own ret, or it would run on into the first label.
    // Without them none is added. Only one bar is taken into account: all functions share the text
    // behind it.
    return declarations + code + (parts.size() > 1 ? "; ret;" + parts[1] : "");
}

// Pairs each model of an entry with each of its bodies, model by model. The entry for sgn, with
// two models and two bodies, yields four shaders.
std::vector<std::string> ShadersOf(const std::vector<SCases>& table) {
    std::vector<std::string> shaders;
    for (const SCases& cases : table) {
        for (const std::string& model : Split(cases.models, " ")) {
            for (const char* body : cases.bodies)
                shaders.push_back(Frame(model, body));
        }
    }
    return shaders;
}

// Turns the tables into checks: each shader that Frame composes goes through the base's
// ExpectMeaning. The state that the base holds for textures applies to all shaders of a table, so
// a test changes it between tables.
class Instructions : public MeaningTest {
protected:
    void ExpectMeanings(const std::vector<SCases>& table) {
        for (const std::string& shader : ShadersOf(table))
            ExpectMeaning(shader);
    }
};
ON_EACH_GENERATION(Instructions);

TEST_P(Instructions, Compute) {
    ExpectMeanings(kArithmetic);
}

TEST_P(Instructions, IndexRegisters) {
    ExpectMeanings(kAddressing);
}

TEST_P(Instructions, IndexInputsAmongSpilledValues) {
    // Three stretches of text that grow together: the first fills r4 to r31, the second changes
    // them in the loop, and the third sums them into r0. With r0 to r3 all 32 temporaries of
    // ps_3_0 are then in use.
    std::string before, inside, after;
    for (int i = 4; i < 32; ++i) {
        const std::string r = " r" + std::to_string(i);
        // For i = 5 this writes "mul r5, r1, c5;", so each register starts with a value of its
        // own.
        before += "mul" + r + ", r" + std::to_string(i % 4) + ", c" + std::to_string(i) + ";";
        // Each register takes in the next, so all stay needed from one turn to the next. The min
        // stops at r31, which adds itself, because there is no r32.
        inside += "add" + r + "," + r + ", r" + std::to_string(std::min(i + 1, 31)) + ";";
        // Without this sum the values would be dead after the loop and need not be kept at all.
        after += "add r0, r0," + r + ";";
    }
    // The indexed input is read last in each turn, inside a branch, while all the other values are
    // still held.
    inside += "if_lt r1.x, r2.y; add r0, r0, v0[aL]; endif;";
    ExpectMeaning(Frame("ps_3_0", before + "loop aL, i0;" + inside + "endloop;" + after));
}

// A value in memory makes room at one place, and the next place lacks a register all the same.
TEST_P(Instructions, LackARegisterAtManyPlaces) {
    // The shader itself uses just r0 to r7, and the lambda below wraps each number into that
    // range.
    constexpr int kTemporaries = 8;
    std::string body;
    const auto r = [](int i) { return " r" + std::to_string(i % kTemporaries); };
    // Frame fills r0 to r3 only. The other four get the same inputs with their components rotated,
    // so that no two registers start alike.
    for (int i = 4; i < kTemporaries; ++i)
        body += "mov" + r(i) + "," + r(i - 4) + ".yzwx;";
    // Step 10 is "cmp r2, r3, r5, c34;". Each step overwrites one register and reads two others,
    // which keeps all eight in use throughout. The constants run from c24 to c223: above those
    // that Frame defines, and up to the last one ps_3_0 has.
    for (int i = 0; i < 500; ++i)
        body += "cmp" + r(i) + "," + r(i + 1) + "," + r(i + 3) + ", c" +
                std::to_string(24 + i % 200) + ";";
    // Gathers r1 to r7 into r0, so that none of the last results can be dropped.
    for (int i = 1; i < kTemporaries; ++i)
        body += "add r0, r0," + r(i) + ";";
    ExpectMeaning(Frame("ps_3_0", body));
}

TEST_P(Instructions, BranchLoopAndCall) {
    ExpectMeanings(kFlowControl);
}

TEST_P(Instructions, InOneArmSpareWhatTheOtherHolds) {
    ExpectMeanings(kBothArms);
    // So many values that the second arm is offered the first one's registers.
    const std::pair<std::string, int> kCases[] = {{"dcl vPos.xy; add r3, r3, vPos.xyxy;", 24},
        {"loop aL, i0; add r3, r3, v0[aL]; endloop;", 16}};
    // Taken by value, since the loop appends to its copy of the text.
    for (auto [second, count] : kCases) {
        std::string first, after;
        for (int i = 4; i < 4 + count; ++i) {
            const std::string number = std::to_string(i);
            // Both arms write the same registers from different sources: r4 becomes r1 * c4 in the
            // first and r3 * c4 in the second. A pixel whose values were overwritten by the other
            // arm therefore ends with a wrong sum.
            first += "mul r" + number + ", r1, c" + number + ";";
            second += "mul r" + number + ", r3, c" + number + ";";
            after += "add r0, r0, r" + number + ";";
        }
        // The sum stands behind endif, so the values of either arm must survive until the two
        // meet.
        ExpectMeaning(
            Frame("ps_3_0", "if_lt r1.x, r2.y;" + first + "else;" + second + "endif;" + after));
    }
}

TEST_P(Instructions, ReadTexturesAndKill) {
    ExpectMeanings(kTextures);
    // The flag stays set until the test ends, so the run without keys has to come first.
    hasColourKeys = true;
    ExpectMeanings(kTextures);
}

TEST_P(Instructions, MayLeaveOutColoursInModel3) {
    // In turn: depth alone, one component with depth, three components, a part of another target,
    // and no output at all, only a kill.
    for (const std::string writes : {"mov oDepth, v0.x", "mov oC0.w, v0; mov oDepth, v0.y",
             "mov oC0.xyz, v0", "mov oC1.y, v0", "texkill v0"}) {
        // Frame would end the shader with a full write to oC0, which is just what must be missing
        // here, so the text is built by hand.
        const SOutcome outcome = Try("ps_3_0; dcl_texcoord v0;" + writes);
        // Joined, the two texts are empty only if the shader was accepted and its result agrees,
        // and a failure prints whichever says something.
        EXPECT_EQ(outcome.refusal + outcome.difference, "") << writes;
    }
}

TEST_P(Instructions, OfTheOldPixelShadersCompute) {
    ExpectMeanings(kOldArithmetic);
}

TEST_P(Instructions, OfTheOldPixelShadersReadTextures) {
    // Has to run before the next line, while the textures still have their levels.
    ExpectMeaning("ps_1_1; tex t1; tex t3; lrp r0, v0, t1, t3");
    UseTexturesWithoutLevels();
    ExpectMeanings(kOldTextures);
    // Stage 3 turns into a cube only after kOldTextures, whose cases sample it in its former kind.
    // The transforms need it: the three rows of the matrix make a direction, which spec and vspec
    // first reflect.
    state.textures[3].kind = ETexture::Cube;
    ExpectMeanings(kOldTransforms);
    // Two rows give just two coordinates, so the stage that texm3x2tex reads must be flat.
    state.textures[2].kind = ETexture::Flat;
    ExpectMeaning("ps_1_1; tex t0; texm3x2pad t1, t0_bx2; texm3x2tex t2, t0_bx2; mov r0, t2");

    // From here on the stages divide their coordinates. It is set last because it would change the
    // meaning of all the cases above, and it is tried with a plain read, a bumped read and the
    // read of ps_1_4.
    state.areStagesProjected = true;
    ExpectMeaning("ps_1_1; tex t0; mov r0, t0");
    ExpectMeaning("ps_1_3; tex t0; texbem t2, t0; mov r0, t2");
    ExpectMeaning("ps_1_4; texld r0, t0");
}

// The samples become one, whose answer each reader takes apart for itself.
TEST_P(Instructions, MayAskForTheSameTexelAgain) {
    // The one texld stands in a function that is called from five places, some of them under
    // conditions. Its coordinates, t2, are never written, so each call asks for the same texel.
    // Between the calls r1 is overwritten, and its components are read in different orders and
    // parts, so a shared sample must still reach each reader whole. The text defines its own
    // constants and skips Frame.
    ExpectMeaning("ps_2_x; def c30, 2, 2, -0.375, 0; def c31, 0.5, 8, 0, 0.25; defi i4, 4, 0, 1, 0;"
                  "dcl t0; dcl t1; dcl t2; dcl t3; dcl_volume s15;"
                  "mov r1, c8.x; add r2, t0.zywx, c17; mul r3, t2, c21; add r4, t3.xxyz, c4;"
                  "setp_le p0, r4, c2;"
                  "if_ne r1.x, r2.y; callnz l0, !p0.x; (!p0.y) max r4.zw, t2, -r4.xzzw; endif;"
                  "if p0.z; rep i4; break_eq r2.w, r4.w; endrep; endif; call l0;"
                  "if !p0.w; mov r1, c30.w; endif; abs r5, r1; dp2add r4, c14, -r2, r5.x; call l0;"
                  "if !b1; call l0; sub r1.zw, r4.x, r3.wyxx; endif;"
                  "add r0, r1, c31.x; nrm r2.xyz, r0; call l0; max r3, r2, -r1;"
                  "cmp r4.yw, r3, c30, -t1; mad r0.x, r4.y, r4.y, c31.x; mov oC0, r0; ret;"
                  "label l0; texld r1, t2, s15; ret");
}

// No jump of the GPU reaches over all of them, but only a branch needs one.
TEST_P(Instructions, MayBeMoreThanABranchHolds) {
    // The three counts say how many instructions stand before, inside and behind the one branch,
    // so the same total can be laid out differently.
    const auto write = [](uint32_t first, uint32_t inBranch, uint32_t last) {
        std::string text = "ps_3_0; dcl_texcoord0 v1; dcl_texcoord1 v2;"
                           "def c0, 0.5, 0.5, 0.25, 0.25; mov r0, v1; mov r1, v2;";
        // Each step reads the result of the one before, so none can be left out. The values stay
        // bounded: with a factor of 0.5, x draws near twice r1.x, and with 0.25, z draws near 4/3
        // of r1.z.
        const auto add = [&](uint32_t count) {
            while (count--)
                text += "mad r0, r0, c0, r1;";
        };
        add(first);
        text += "if_lt r0.x, r1.y;";
        add(inBranch);
        text += "endif;";
        add(last);
        return text + "mov oC0, r0";
    };
    // 4400 steps in all, but the branch has to jump over just 2000 of them.
    ExpectMeaning(write(1200, 2000, 1200));
    // The same 4400 steps, now all inside the branch. Try is used because ExpectMeaning would fail
    // on the difference that is wanted here.
    const SOutcome outcome = Try(write(0, 4400, 0));
    EXPECT_EQ(outcome.refusal, "") << "the draw is left out, and no call fails";
    // A draw that is left out can't give the expected picture, so an empty difference would mean
    // that the shader did run and the limit was not reached.
    EXPECT_NE(outcome.difference, "");
    // A small shader afterwards shows that the draw left out does not spoil those that follow.
    ExpectMeaning(write(0, 10, 0));
}

#ifndef _WIN32 // where there is no other assembler
// It was not written from our reading of the format.
TEST(InstructionTokens, AreThoseOfAnotherAssembler) {
    // Counts the shaders that both assemblers have translated, since several kinds are skipped
    // below.
    int compared = 0;
    for (const auto* table :
        {&kArithmetic, &kFlowControl, &kTextures, &kOldArithmetic, &kOldTextures}) {
        // A copy, because the text is cut and altered before it is assembled.
        for (std::string text : ShadersOf(*table)) {
            // It crashes on predicates, and reads long fractions inexactly.
            if (text.find('(') != text.npos)
                continue;
            // Cuts out c21 and c22, which hold the long fractions, and leaves c23 in place. Old
            // pixel shaders have no such lines and pass unchanged. Both assemblers get the
            // shortened text, so the cut causes no difference.
            if (const size_t place = text.find("def c21"); place != text.npos)
                text.erase(place, text.find("def c23") - place);
            // In the usual syntax a semicolon starts a comment, which would hide everything behind
            // the version.
            std::ranges::replace(text, ';', '\n');
            std::vector<uint32_t> theirs;
            try {
                theirs = shader_text::Assemble(text);
            } catch (const std::runtime_error&) {
                // A text that the other assembler refuses gives nothing to compare with and is
                // passed over.
                continue;
            }
            // The second word is a comment token with its length in the upper half. A length of 3
            // removes four words, the token and the three behind it, and the version in front
            // stays. This counts on the comment being there in each result.
            theirs.erase(theirs.begin() + 1, theirs.begin() + 2 + (theirs[1] >> 16)); // its comment
            EXPECT_EQ(shader_model::Assemble(text), theirs) << text;
            ++compared;
        }
    }
    // Without this floor the test would pass even if nearly all the texts were skipped or refused.
    EXPECT_GT(compared, 250);
}
#endif

} // namespace
