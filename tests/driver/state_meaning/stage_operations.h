// What each operation of a texture stage computes.
#pragma once

#include "state_test.h"

struct SStageInputs {
    SColour x, y, z; // the arguments 1, 2 and 0
    // What some operations take an alpha from.
    struct {
        SColour diffuse, current, texel, factor;
    } of;
};

struct SStageOperation {
    const char* name;
    UINT operation;
    SColour (*compute)(const SStageInputs&);
    bool isForColourOnly = false;
};

inline constexpr SStageOperation kStageOperations[] = {
    {"SELECTARG1", D3DTOP_SELECTARG1, [](const SStageInputs& in) { return in.x; }},
    {"SELECTARG2", D3DTOP_SELECTARG2, [](const SStageInputs& in) { return in.y; }},
    {"MODULATE", D3DTOP_MODULATE, [](const SStageInputs& in) { return in.x * in.y; }},
    {"MODULATE2X", D3DTOP_MODULATE2X, [](const SStageInputs& in) { return 2 * in.x * in.y; }},
    {"MODULATE4X", D3DTOP_MODULATE4X, [](const SStageInputs& in) { return 4 * in.x * in.y; }},
    {"ADD", D3DTOP_ADD, [](const SStageInputs& in) { return in.x + in.y; }},
    {"ADDSIGNED", D3DTOP_ADDSIGNED, [](const SStageInputs& in) { return in.x + in.y - 0.5f; }},
    {"ADDSIGNED2X", D3DTOP_ADDSIGNED2X,
        [](const SStageInputs& in) { return 2 * (in.x + in.y - 0.5f); }},
    {"SUBTRACT", D3DTOP_SUBTRACT, [](const SStageInputs& in) { return in.x - in.y; }},
    {"ADDSMOOTH", D3DTOP_ADDSMOOTH,
        [](const SStageInputs& in) { return in.x + in.y - in.x * in.y; }},
    {"BLENDDIFFUSEALPHA", D3DTOP_BLENDDIFFUSEALPHA,
        [](const SStageInputs& in) { return Mix(in.of.diffuse.a, in.x, in.y); }},
    {"BLENDTEXTUREALPHA", D3DTOP_BLENDTEXTUREALPHA,
        [](const SStageInputs& in) { return Mix(in.of.texel.a, in.x, in.y); }},
    {"BLENDFACTORALPHA", D3DTOP_BLENDFACTORALPHA,
        [](const SStageInputs& in) { return Mix(in.of.factor.a, in.x, in.y); }},
    {"BLENDTEXTUREALPHAPM", D3DTOP_BLENDTEXTUREALPHAPM,
        [](const SStageInputs& in) { return in.x + in.y * (1 - in.of.texel.a); }},
    {"BLENDCURRENTALPHA", D3DTOP_BLENDCURRENTALPHA,
        [](const SStageInputs& in) { return Mix(in.of.current.a, in.x, in.y); }},
    {"MODULATEALPHA_ADDCOLOR", D3DTOP_MODULATEALPHA_ADDCOLOR,
        [](const SStageInputs& in) { return in.x + in.x.a * in.y; }, true},
    {"MODULATECOLOR_ADDALPHA", D3DTOP_MODULATECOLOR_ADDALPHA,
        [](const SStageInputs& in) { return in.x * in.y + in.x.a; }, true},
    {"MODULATEINVALPHA_ADDCOLOR", D3DTOP_MODULATEINVALPHA_ADDCOLOR,
        [](const SStageInputs& in) { return in.x + (1 - in.x.a) * in.y; }, true},
    {"MODULATEINVCOLOR_ADDALPHA", D3DTOP_MODULATEINVCOLOR_ADDALPHA,
        [](const SStageInputs& in) { return (1 - in.x) * in.y + in.x.a; }, true},
    {"DOTPRODUCT3", D3DTOP_DOTPRODUCT3,
        [](const SStageInputs& in) {
            const SColour products = 4 * (in.x - 0.5f) * (in.y - 0.5f);
            return SColour(products.r + products.g + products.b);
        }},
    {"MULTIPLYADD", D3DTOP_MULTIPLYADD, [](const SStageInputs& in) { return in.z + in.x * in.y; }},
    {"LERP", D3DTOP_LERP, [](const SStageInputs& in) { return Mix(in.z, in.x, in.y); }},
};
