/*
 * Writes a vertex shader of model 3.0, token by token, that moves each element of a vertex format
 * from its input register to the output register of the same number, and undoes the position's
 * division by W. CreatePassThroughShader declares the registers, adds the instructions, and hands
 * the finished tokens to the shader state, which makes the shader.
 */
#include "d3d9/state/vertex/pass_through_shader.h"

#include <initializer_list>

#include "d3d9/shaders/declared_usage.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/shaders/vertex/vertex_shader.h"
#include "d3d9/state/vertex/vertex_format.h"
#include "platform/shader_tokens.h"

namespace D3d {
namespace {

// Write masks of destinations, and swizzles of sources.
constexpr uint32_t kWritesAll = 0xF, kWritesXyz = 0x7, kWritesW = 0x8;
constexpr uint32_t kReadsAll = 0xE4, kReadsXyzz = 0xA4, kReadsW = 0xFF;

constexpr uint32_t kParameter = 0x80000000;

// The type must be below 8 to fit under the top bit. Output register 2, written whole, gives
// 0x80000000 | 6 << 28 | 0xF << 16 | 2 = 0xE00F0002.
constexpr uint32_t Register(uint32_t type, uint32_t number, uint32_t components) {
    return kParameter | type << 28 | components << 16 | number;
}

class CProgram {
public:
    void Add(uint32_t opcode, std::initializer_list<uint32_t> parameters) {
        tokens_[count_++] = opcode | parameters.size() << 24;
        for (const uint32_t parameter : parameters)
            tokens_[count_++] = parameter;
    }
    std::span<const uint32_t> Get() const { return {tokens_, count_}; }

private:
    // Two declarations and at most three instructions for each element.
    uint32_t tokens_[2 + CVertexFormat::kMaxElementCount * 16] = {D3DVS_VERSION(3, 0)};
    // Starts behind the version token. A position takes all 16 tokens of its element: 3 + 3 for
    // the declarations and 3 + 4 + 3 for the instructions. The end token takes the last place.
    uint32_t count_ = 1;
};

// D3DDECLUSAGE_SAMPLE for an element that means nothing to the hardware layer.
uint32_t FindDeclaredUsage(const Dovr3D::SVertexElement& element) {
    uint32_t usage = 0;
    while (usage < D3DDECLUSAGE_SAMPLE &&
           ConvertDeclaredUsage(usage, element.usageIndex) != element.usage)
        ++usage;
    return usage;
}

// The clipper wants the position before its division by W.
void PassPosition(CProgram& program, uint32_t n) {
    // With X = 100 and W = 0.25 the reciprocal is 4 and X becomes 400, which the later division by
    // 4 turns back into 100.
    program.Add(
        D3DSIO_RCP, {Register(D3DSPR_TEMP, n, kWritesW), Register(D3DSPR_INPUT, n, kReadsW)});
    program.Add(
        D3DSIO_MUL, {Register(D3DSPR_TEMP, n, kWritesXyz), Register(D3DSPR_INPUT, n, kReadsXyzz),
                        Register(D3DSPR_TEMP, n, kReadsW)});
    program.Add(
        D3DSIO_MOV, {Register(D3DSPR_OUTPUT, n, kWritesAll), Register(D3DSPR_TEMP, n, kReadsAll)});
}

} // namespace

CD3dVertexShader* CreatePassThroughShader(const CVertexFormat& format, CShaderState& shaders) {
    const auto elements = format.GetElements();
    CProgram program;
    for (uint32_t n = 0; n < elements.size(); ++n) {
        const uint32_t usage = FindDeclaredUsage(elements[n]);
        if (usage == D3DDECLUSAGE_SAMPLE)
            return nullptr;
        const uint32_t semantic = kParameter | elements[n].usageIndex << 16 | usage;
        program.Add(D3DSIO_DCL, {semantic, Register(D3DSPR_INPUT, n, kWritesAll)});
        program.Add(D3DSIO_DCL, {semantic, Register(D3DSPR_OUTPUT, n, kWritesAll)});
    }
    // A loop of its own, because model 3.0 wants the declarations before the first instruction.
    for (uint32_t n = 0; n < elements.size(); ++n) {
        if (elements[n].usage == Dovr3D::EShaderUsage::Position && elements[n].usageIndex == 0)
            PassPosition(program, n);
        else
            program.Add(D3DSIO_MOV,
                {Register(D3DSPR_OUTPUT, n, kWritesAll), Register(D3DSPR_INPUT, n, kReadsAll)});
    }
    program.Add(D3DSIO_END, {});

    CD3dVertexShader* shader =
        shaders.CreateVertexShader(program.Get().size_bytes(), program.Get().data(), 0);
    if (!shader)
        return nullptr;
    // Whether the shader is usable is asked only after this wait.
    shaders.WaitForVertexShader(*shader);
    if (shader->IsUsable())
        return shader;
    shaders.DeleteVertexShader(shader);
    return nullptr;
}

} // namespace D3d
