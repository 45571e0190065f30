// Executes Direct3D 9 tokens, vs_1_1 to vs_3_0 and ps_1_1 to ps_3_0, by the public meaning of each
// instruction. It is a second opinion, written apart from the front end and the compiler: where it
// and the driver disagree, find out which is wrong.
#pragma once

#include <map>
#include <vector>

#include "support/shader_model/program.h"
#include "support/shader_model/texture.h"

namespace shader_model {

using Float4 = std::array<float, 4>;

// What the program has set.
struct SState {
    std::vector<Float4> floats;
    std::vector<std::array<int32_t, 4>> integers;
    std::vector<int32_t> booleans;
    std::array<STexture, 16> textures;
    // Of each texture stage.
    std::array<Float4, 8> bumpMatrices; // 00, 01, 10, 11
    std::array<float, 8> luminanceScales, luminanceOffsets;
    bool areStagesProjected = false;
};

// A vertex or a pixel.
struct SLane {
    std::map<SRegister, Vector> registers;
    uint32_t undefinedResults = 0;
    bool isKilled = false;
    bool isLost = false; // the precision did not decide which way it goes
};

// Takes the lanes with their inputs, and leaves all their registers. Four pixels that follow one
// another are a block of two by two, row by row. The old pixel shaders' colour is clamped into oC0.
void Interpret(const SProgram& program, const SState& state, std::span<SLane> lanes);

} // namespace shader_model
