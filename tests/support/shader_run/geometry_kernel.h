// Compiles a geometry shader and runs its kernels (see kernel_fixture.h) with a small URB:
//
//     CGeometryKernel kernel("dcl v0, position0 \n dcl o0, position0 \n mov o0, v0{1} \n emit",
//         {.inputPrimitive = kLine, .outputTopology = kPoints, .maxOutputVertexCount = 1});
//     EXPECT_EQ(kernel.Run({{{0, Floats(1)}}, {{0, Floats(2)}}}).at(0).position, Floats(2));
#pragma once

#include "dovr3d/compiler/kernels/programs/geometry/geometry_program.h"
#include "dovr3d/shaders/stream_output.h"
#include "support/shader_run/vertex_kernel.h"

namespace shader_run {

struct SEmittedVertex : SVertex {
    // The last one always does.
    bool endsStrip = false;
    uint32_t stream = 0;
};

class CGeometryKernel : public CKernelFixture {
public:
    using CProgram = Dovr3D::CVorn6GeometryShaderKernelProgram;
    using CPrimitive = std::vector<CRegisters>;
    using CEmitted = std::vector<SEmittedVertex>;

    // Without text there is no shader, only the stream output.
    CGeometryKernel(std::string_view text, const Dovr3D::SGeometryShaderInfo& info,
        const SSetup& setup = {}, Dovr3D::CStreamOutput* streamOutput = nullptr);

    CProgram& GetProgram() const;
    std::span<const uint8_t> GetCode(uint32_t corners = 3) const;
    std::string List() const { return CKernelFixture::List(GetCode()); }

    CEmitted Run(const CPrimitive& primitive) { return RunThread({primitive})[0]; }
    // Side by side in one thread where the kernel takes two, else one after the other. Instances
    // are numbered 0 and 1, and share the first primitive.
    std::vector<CEmitted> RunPair(const CPrimitive& first, const CPrimitive& second);

    // ---- What a run finds
    bool isRasterized = true;
    // The first primitive's; the second's is one more.
    uint32_t primitiveId = 0;
    // How many vertices each buffer of the stream output has room for.
    uint32_t streamLimit = 100;

    // ---- What it leaves
    // By declaration, what was written at each index.
    std::map<uint32_t, std::map<uint32_t, SVector>> streamed;
    uint32_t announcedPrimitives = 0;
    uint32_t streamedPrimitives = 0;
    uint32_t releasedInputs = 0;

private:
    class CUrb;

    std::vector<CEmitted> RunThread(const std::vector<CPrimitive>& primitives);
    void FillPayload(eu::CMachine& machine, const std::vector<CPrimitive>& primitives);
    bool TakeStreamed(const eu::SMessage& message);

    il_text::CShaderPtr<Dovr3D::CGeometryShader> shader_;
    Dovr3D::CStreamOutput* streamOutput_;
    CProgramPtr<CProgram> program_;
};

} // namespace shader_run
