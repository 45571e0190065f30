// A stage of the tests' own whose threads have one vertex in four channels, as those of some
// geometry and hull shaders do. Inputs come in the payload; outputs leave through scratch memory.
#pragma once

#include "dovr3d/shaders/vertex_shader.h"
#include "support/shader_run/kernel_fixture.h"

namespace shader_run {

class CSingleVertexKernel : public CKernelFixture {
public:
    CSingleVertexKernel(std::string_view text, const SSetup& setup);
    ~CSingleVertexKernel();

    // Answers the outputs.
    CRegisters Run(CRegisters inputs);
    std::string List() const;

private:
    class CProgram;

    std::span<const uint8_t> GetCode() const;

    decltype(il_text::MakeShader<Dovr3D::CVertexShader>("")) shader_;
    CProgramPtr<CProgram> program_;
};

} // namespace shader_run
