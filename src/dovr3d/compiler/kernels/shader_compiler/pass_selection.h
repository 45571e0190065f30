// Which passes have anything to do in a shader.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;
struct SShaderCompileOptions;

// Each member is set when the options allow the pass and the shader has what the pass works on.
struct SPassSelection {
    bool lowersConditionalCalls = false;
    bool unrollsLoops = false;
    bool propagatesIndices = false;
    bool simplifiesConditionals = false;
    bool lowersSingleCaseSwitches = false;
    bool predicatesBranches = false;
    bool structuresReturns = false;
    bool lowersSwitches = false;
    bool hasCalls = false;
    bool inlinesFunctions = false;
    // How many discards have so much behind them that a thread without pixels gains by ending
    // there.
    uint32_t earlyDiscardCount = 0;
};

uint32_t SelectPasses(
    const CShader& shader, const SShaderCompileOptions& options, SPassSelection& out);

} // namespace Dovr3D
