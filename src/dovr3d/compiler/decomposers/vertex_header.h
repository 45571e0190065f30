// A vertex as it leaves a kernel. It begins with a header with the point size, the position, and
// the distances to clip and cull planes. All are taken from outputs of the shader, which follow.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"
#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/shaders/shader_data.h"

namespace Dovr3D {

// The outputs from which the header is made. Of several for one purpose the last counts.
struct SVertexHeaderOutputs {
    struct SComponent {
        uint32_t reg;
        uint32_t component;
    };
    static constexpr uint32_t kMostDistances = 8;

    explicit SVertexHeaderOutputs(const CShaderOutputDecl& outputs);

    std::optional<uint32_t> position;
    std::optional<SComponent> pointSize;
    // Only geometry shaders pass slice and viewport on.
    std::optional<SComponent> slice;
    std::optional<SComponent> viewport;
    // The distances in the order of their declarations; those beyond the room are left out.
    std::array<SComponent, kMostDistances> distances{};
    uint32_t distanceCount = 0;
};

// What a kernel writes of a vertex: the header and the declared outputs, without gaps.
class CVertexVectors {
public:
    static constexpr uint32_t kMostOutputs = CVorn4ChannelParallelShaderSymbolTable::kSources;

    void Add(const SLirOperand& vector) { vectors_[count_++] = vector; }
    std::span<const SLirOperand> Get() const { return {vectors_.data(), count_}; }

private:
    std::array<SLirOperand, 4 + kMostOutputs> vectors_;
    uint32_t count_ = 0;
};

// The header, the position and the two vectors of distances, as far as the vertex has them.
using CVertexHeaderRegisters = std::span<const uint32_t>;

// `readOutput(reg)` answers an operand with that output, which holds until it is called again.
template <class ReadOutput>
void BuildVertexHeader(const CLirBuilder& b, const SVertexHeaderOutputs& outputs,
    CVertexHeaderRegisters registers, ReadOutput readOutput) {
    enum { kHeader, kPosition, kDistances };
    constexpr uint32_t kPointSizeMask = 0b1000;
    for (const uint32_t reg : registers)
        b.Alu(EParallelOpcode::MOV_I, Reg(reg), Int(0));
    if (outputs.position)
        b.Copy(Reg(registers[kPosition]), readOutput(*outputs.position));
    if (outputs.pointSize) {
        b.Alu(EParallelOpcode::FMOV, Reg(registers[kHeader]).Masked(kPointSizeMask),
            readOutput(outputs.pointSize->reg).Component(outputs.pointSize->component));
    }

    // Neighbouring distances from one output that go into one vector take one move.
    const uint32_t count = registers.size() > kDistances ? outputs.distanceCount : 0;
    for (uint32_t next = 0; next < count;) {
        const uint32_t first = next;
        std::array<uint32_t, 4> selectors = {0, 1, 2, 3};
        uint32_t mask = 0;
        do {
            selectors[next % 4] = outputs.distances[next].component;
            mask |= 1 << next++ % 4;
        } while (next < count && next % 4 &&
                 outputs.distances[next].reg == outputs.distances[first].reg);
        b.Alu(EParallelOpcode::FMOV, Reg(registers[kDistances + first / 4]).Masked(mask),
            readOutput(outputs.distances[first].reg)
                .Swizzled(MakeSwizzle(selectors[0], selectors[1], selectors[2], selectors[3])));
    }
}

// Serves stages whose symbol table has registers for the header. Each answer of `readOutput` holds
// until the vertex is written.
template <class Symbols, class ReadOutput>
CVertexVectors BuildVertex(const CLirBuilder& b, const SShaderData& shader, const Symbols& symbols,
    ReadOutput readOutput) {
    const std::array all = {symbols.vertexHeader.Get(), symbols.position.Get(),
        symbols.distances.Get(0), symbols.distances.Get(1)};
    const auto header = std::span(all).first(shader.writesClipOrCullDistances ? 4 : 2);
    BuildVertexHeader(b, SVertexHeaderOutputs(shader.outputs), header, readOutput);
    CVertexVectors vertex;
    for (const uint32_t reg : header)
        vertex.Add(Reg(reg));
    for (const uint32_t reg : shader.outputs.GetDeclaredIndices())
        vertex.Add(readOutput(reg));
    return vertex;
}

} // namespace Dovr3D
