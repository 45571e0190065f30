// Turns a geometry shader into low-level instructions from generation 7 on, where a thread has one
// entry of the URB for each object that it works on: control data, then the vertices one after the
// other. Its last message tells how many they are.
//
// The control data have a bit for each vertex that a cut follows, or two that name its stream.
#pragma once

#include "dovr3d/compiler/backend/symbols/geometry_symbol_table.h"
#include "dovr3d/compiler/decomposers/geometry/geometry_decomposer.h"
#include "dovr3d/compiler/decomposers/urb_messages.h"

namespace Dovr3D {

enum class EControlDataFormat : uint32_t { None, Cuts, Streams };

// What is decided once for both kernels of a shader.
struct SVorn7GeometryPlan {
    SVorn7GeometryPlan() = default;
    SVorn7GeometryPlan(
        const CGeometryShader& shader, const SEmitPattern& pattern, CAdapterFlags adapter);

    uint32_t GetSimdWidth() const { return dispatch == EGeometryDispatch::Primitive ? 4 : 8; }

    EGeometryDispatch dispatch = EGeometryDispatch::Primitive;
    // Whether the inputs are too many for the payload: the kernel then reads each when it needs it.
    bool pullsInputs = false;
    EControlDataFormat controlFormat = EControlDataFormat::None;
    uint32_t controlDataSize = 0; // in rows of two vectors
    // Where the outputs of the stage before begin in an input vertex, in rows.
    uint32_t inputOffset = 0;
};

// The size of a vertex in vectors, with what pads it in the entry.
uint32_t GetVorn7VertexSize(const CGeometryShader& shader, bool isRasterized);

class CVorn7_0GeometryShaderDecomposer final : public CGeometryShaderDecomposer {
public:
    // The setup's symbol table is one of this stage and generation.
    CVorn7_0GeometryShaderDecomposer(const SDecomposerSetup& setup, CGeometryShader& shader,
        const SEmitPattern& pattern, bool isRasterized, const SVorn7GeometryPlan& plan,
        bool writesTrace);

    EInputAccessKind GetInputAccessKind() const override {
        return static_cast<EInputAccessKind>(plan_.dispatch);
    }

private:
    void BeginKernel(CVectorTranslation& t) override;
    void EndKernel(CVectorTranslation& t) override;
    void EmitVertex(CVectorTranslation& t, uint32_t stream) override;
    void CutPrimitive(CVectorTranslation& t) override;

    // What a dynamic kernel counts.
    SLirOperand VertexCount() const { return Part(symbols_.vertexCount.Get(), kX); }
    SLirOperand UrbOffset() const { return Part(symbols_.vertexCount.Get(), kW); }

    // ---- Headers

    SLirOperand MakeHeader(CVectorTranslation& t) const;
    SLirOperand MakeLastHeader(CVectorTranslation& t) const;

    // ---- The entry

    // Whether a vertex has one vector only. It is then written by itself, and its offset counts
    // vectors; else offsets count rows.
    bool HasSingleVector() const { return GetVorn7VertexSize(shader_, isRasterized_) == 1; }
    uint32_t GetFirstVertexOffset() const;
    uint32_t GetVertexStep() const;
    void WriteRows(CVectorTranslation& t, Operand header, std::span<const SLirOperand> vectors,
        const SUrbAccessOptions& options) const;
    bool HasComputedControlData() const;
    uint32_t CountControlVectors() const { return 2 * plan_.controlDataSize; }
    uint32_t GetStaticControlWord(uint32_t word) const;
    void ChangeControlData(CVectorTranslation& t, Operand vertex, uint32_t stream) const;
    void WriteControlData(CVectorTranslation& t);

    // ---- Pulled inputs

    SLirOperand PullInput(CVectorTranslation& t, const SRegisterAddress& address) override;
    // Reads a vector of an input vertex into a whole register. Either index may be none.
    SLirOperand ReadInputVertex(CVectorTranslation& t, uint32_t vertex, Operand vertexIndex,
        uint32_t vector, Operand vectorIndex, bool releases) const;
    void BuildInstanceCounter(CVectorTranslation& t) const;
    void FinishInputReads(CVectorTranslation& t) const;

    CVorn7GeometryShaderSymbolTable& symbols_;
    const SVorn7GeometryPlan plan_;
    const bool writesTrace_;
    // The streams of a static kernel's vertices, two bits for each.
    std::array<uint32_t, kMostGeometryVertices / 16> streams_{};
};

} // namespace Dovr3D
