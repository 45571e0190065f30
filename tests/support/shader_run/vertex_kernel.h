// Compiles a vertex shader and runs its kernel (see kernel_fixture.h):
//
//     CVertexKernel kernel("dcl v0, position0 \n dcl c3 \n dcl o0, position0 \n add o0, v0, c3",
//         {.generation = 8});
//     kernel.constants[3] = Floats(1);
//     EXPECT_EQ(kernel.Run({{0, Floats(1, 2, 3, 4)}}).outputs[0], Floats(2, 3, 4, 5));
#pragma once

#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/shaders/vertex_shader.h"
#include "support/shader_run/kernel_fixture.h"

namespace shader_run {

// As it stands in the URB.
struct SVertex {
    SVector header;
    SVector position;
    std::array<SVector, 2> distances{};
    CRegisters outputs;

    bool operator==(const SVertex&) const = default;
};

SVertex ReadVertex(const std::vector<SVector>& entry, const Dovr3D::SShaderData& shader);

class CVertexKernel : public CKernelFixture {
public:
    using CProgram = Dovr3D::CVorn6VertexShaderKernelProgram;

    // The key's shader is filled in.
    explicit CVertexKernel(
        std::string_view text, const SSetup& setup = {}, CProgram::SKey key = {});

    Dovr3D::CVertexShader& GetShader() const { return *shader_; }
    CProgram& GetProgram() const;
    std::span<const uint8_t> GetCode() const;
    std::string List() const { return CKernelFixture::List(GetCode()); }

    // A thread with one vertex, or with two side by side. Inputs that are not given are 0.
    SVertex Run(const CRegisters& inputs = {}) { return RunThread({inputs})[0]; }
    std::vector<SVertex> RunPair(const CRegisters& first, const CRegisters& second) {
        return RunThread({first, second});
    }

private:
    std::vector<SVertex> RunThread(std::vector<CRegisters> inputs);

    il_text::CShaderPtr<Dovr3D::CVertexShader> shader_;
    CProgramPtr<CProgram> program_;
};

} // namespace shader_run
