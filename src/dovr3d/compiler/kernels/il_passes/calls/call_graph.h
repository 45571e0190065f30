#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;
class CShaderFunction;
class CShaderInstruction;
struct SShaderInterfaceDeclType;

// Finds anew who calls whom, what the main program reaches, how deep calls go and how often each
// subroutine is called. Answers 2 for a call of a function that the shader doesn't have.
uint32_t BuildCallGraph(CShader& shader);

// Which of an interface's functions an interface call asks for.
uint32_t GetCallSite(const CShaderInstruction& call);
// The body that the interface's function table of that position has for the call site. Null when
// something on the way is not declared.
CShaderFunction* FindInterfaceBody(const CShader& shader, const SShaderInterfaceDeclType& interface,
    uint32_t table, uint32_t callSite);

} // namespace Dovr3D
