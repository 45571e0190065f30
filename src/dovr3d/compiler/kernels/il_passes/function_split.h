#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Cuts the shader's instructions into its main program, subroutines and interface bodies, each of
// which ends where the next label stands or the program ends. What follows a return outside all
// blocks is left out. Answers 2 for a shader that never ends, or whose blocks are not nested.
uint32_t BuildFunctions(CShader& shader);

} // namespace Dovr3D
