/*
 * Writes a small shader in the intermediate language that copies the declared outputs of each
 * corner from its inputs and emits them, then runs it through the shader compiler. The stream
 * output's declarations supply registers, usages and masks, so what comes out matches what is
 * recorded.
 */
#include "dovr3d/compiler/kernels/programs/geometry/pass_through_shader.h"

#include <bit>
#include <ranges>

#include "dovr3d/compiler/kernels/programs/kernel_program.h"
#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"
#include "dovr3d/il/il_builder.h"
#include "dovr3d/shaders/stream_output.h"

namespace Dovr3D {

namespace {

EShaderUsage GetFirstUsage(const SShaderOutputDeclType& record) {
    // The lowest bit of the mask picks the usage: mask 1100 gives usages[2]. An empty mask gives
    // usages[0], as its count is the mask's width, a multiple of 4.
    return record.usages[std::countr_zero(record.componentMask) % 4];
}

} // namespace

uint32_t GeneratePassThroughShader(const SProgramTarget& target, const CStreamOutput& streamOutput,
    uint32_t corners, CGeometryShader*& out) {
    // The codes of lists of points, lines and triangles.
    constexpr uint32_t kTopologies[] = {0, 2, 10};
    out = nullptr;
    // Zero corners wrap around to a huge number and are refused like four.
    uint32_t result = corners - 1 < std::size(kTopologies)
                          ? CGeometryShader::Create(CShader::kHighestLevel, out)
                          : kInvalidRequest;
    if (!Succeeded(result))
        return result;
    SGeometryShaderInfo& info = out->GetInfo();
    info.isGenerated = true;
    info.inputPrimitive = corners - 1;
    info.outputTopology = kTopologies[corners - 1];
    info.maxOutputVertexCount = corners;

    const CShaderOutputDecl& outputs = streamOutput.GetOutputDecl();
    // Used for the declarations and again for each vertex. It cannot be const, because a filter
    // view caches its beginning.
    auto registers = std::views::iota(0u, outputs.GetHighestIndex() + 1) |
                     std::views::filter([&](uint32_t reg) { return outputs.IsDeclared(reg); });
    for (const uint32_t reg : registers) {
        const SShaderOutputDeclType& output = outputs.GetRecord(reg);
        // The input takes the output's mask, so each component moved is declared on both sides.
        out->DeclareInput(
            reg, GetFirstUsage(streamOutput.GetInputDecl().GetRecord(reg)), output.componentMask);
        out->DeclareOutput(reg, GetFirstUsage(output), 0, output.componentMask);
    }

    CILBuilder il(*out);
    for (uint32_t vertex = 0; vertex < corners; ++vertex) {
        for (const uint32_t reg : registers) {
            il.Emit(EShaderOpcode::Move,
                IL::Output(reg).Write(outputs.GetRecord(reg).componentMask),
                IL::Input(reg).OfVertex(vertex));
        }
        il.Emit(EShaderOpcode::Emit);
    }
    // One cut after the last corner ends the primitive.
    il.Emit(EShaderOpcode::Cut);
    result = il.Finish();
    return Succeeded(result)
               ? CShaderCompiler(target.descriptor.renderCoreGeneration, target.caps).Compile(*out)
               : result;
}

} // namespace Dovr3D
