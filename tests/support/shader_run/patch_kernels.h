// Compiles a hull or a domain shader and runs its kernel as the hardware would, by what the program
// tells the state processor (see kernel_fixture.h):
//
//     CHullKernel hull("phase control \n ...", 3, 3);
//     CDomainKernel domain("...", 3);
//     const SVertex vertex = domain.Run(hull.Run({first, second, third}), {Floats(1, 0, 0, 0)})[0];
#pragma once

#include "dovr3d/compiler/kernels/programs/domain/domain_program.h"
#include "dovr3d/compiler/kernels/programs/hull/hull_program.h"
#include "dovr3d/shaders/domain_shader.h"
#include "support/shader_run/vertex_kernel.h"

namespace shader_run {

// An entry of the URB, as long as the state processor makes it.
using CUrbEntry = std::vector<SVector>;
// What no kernel has written.
inline constexpr uint32_t kUnwritten = 0xBAD0BAD0;
inline constexpr uint32_t kPrimitiveId = 77;

class CHullKernel : public CKernelFixture {
public:
    using CProgram = Dovr3D::CVorn7HullShaderKernelProgram;

    CHullKernel(std::string_view text, uint32_t inputPoints, uint32_t outputPoints,
        const SSetup& setup = {});

    Dovr3D::CHullShader& GetShader() const { return *shader_; }
    CProgram& GetProgram() const;
    std::string List() const;

    // Answers the patch's entry. The instances take turns, each up to a barrier or its end; the
    // result must be the same whether the first or the last begins.
    CUrbEntry Run(const std::vector<CRegisters>& points);

    // Of the input vertices, before their registers.
    uint32_t headerRows = 1;
    // Of the last run.
    uint32_t barriers = 0;

private:
    class CPatchRun;

    il_text::CShaderPtr<Dovr3D::CHullShader> shader_;
    CProgramPtr<CProgram> program_;
};

class CDomainKernel : public CKernelFixture {
public:
    using CProgram = Dovr3D::CVorn7DomainShaderKernelProgram;

    CDomainKernel(std::string_view text, uint32_t points, const SSetup& setup = {});

    CProgram& GetProgram() const;
    std::string List() const;

    // One thread, for one or two points of the domain.
    std::vector<SVertex> Run(const CUrbEntry& patch, const std::vector<SVector>& points);

private:
    il_text::CShaderPtr<Dovr3D::CDomainShader> shader_;
    CProgramPtr<CProgram> program_;
};

} // namespace shader_run
