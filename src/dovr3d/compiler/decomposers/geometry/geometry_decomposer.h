// What the decomposers of geometry shaders share: the instructions that emit and cut, the header of
// a vertex, and the few kinds of code in which a kernel keeps its own books.
//
// When every emit and cut runs exactly once, the vertices are counted while the kernel is written:
// it is static. Otherwise it is dynamic, and counts them as it runs. Either way, those beyond the
// declared maximum are dropped.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "dovr3d/compiler/decomposers/vector_stage_decomposer.h"
#include "dovr3d/compiler/decomposers/vertex_header.h"

namespace Dovr3D {

class CGeometryShader;

inline constexpr uint32_t kMostGeometryVertices = 1024;
inline constexpr uint32_t kFirstPatchPrimitive = 7;

struct SOutputTopology {
    uint32_t declared; // the topology's code in the shader
    uint32_t hardware;
    uint32_t corners;
};

// Answers null for a topology that a geometry shader cannot write.
const SOutputTopology* FindOutputTopology(uint32_t declared);

// How many vertices a primitive has that the shader reads, or one that it writes; 0 for an unknown
// code.
uint32_t CountInputVertices(const CGeometryShader& shader);
uint32_t CountOutputCorners(const CGeometryShader& shader);
// Where the inputs begin in a vertex of the stage before, in rows of two vectors.
uint32_t GetInputVertexOffset(const CGeometryShader& shader);

// What the emits and cuts of a shader have in common.
struct SEmitPattern {
    // The shader is finalised. Answers 2 for a shader that no kernel can be made of.
    uint32_t Analyze(const CGeometryShader& shader);

    bool isDynamic = false;
    bool hasCuts = false;
    // One bit for each stream that an instruction names.
    uint32_t streams = 0;
    // How many vertices may be emitted: none at all where the declared maximum completes no
    // primitive.
    uint32_t vertexLimit = 0;

    // ---- Static kernels only

    uint32_t vertexCount = 0;
    uint32_t primitiveCount = 0;
    // One bit for each vertex that a cut follows.
    std::array<uint32_t, kMostGeometryVertices / 32> cuts{};
    bool IsCut(uint32_t vertex) const { return cuts[vertex / 32] >> vertex % 32 & 1; }

private:
    void AddEmit(uint32_t corners);
    void AddCut();

    uint32_t stripLength_ = 0;
};

class CGeometryShaderDecomposer : public CVectorStageDecomposer {
public:
    uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) override;

    uint32_t GetInputVertexCount() const override;

protected:
    // The pattern outlives the decomposer. Vertices that are not drawn have no header.
    CGeometryShaderDecomposer(const SDecomposerSetup& setup, CGeometryShader& shader,
        const SEmitPattern& pattern, bool isRasterized, bool pullsInputs = false);

    // EmitVertex and CutPrimitive are not called for a vertex that a static kernel drops.
    virtual void EmitVertex(CVectorTranslation& t, uint32_t stream) = 0;
    virtual void CutPrimitive(CVectorTranslation& t) = 0;

    // The header of a vertex and the present values of the outputs.
    CVertexVectors GatherVertex(CVectorTranslation& t) const;
    uint32_t CountHeaderVectors() const;

    // A component of a vector, to be read and written.
    static SLirOperand Part(uint32_t reg, uint32_t component) {
        return Reg(reg).Component(component).Masked(1 << component);
    }
    static void Set(const CLirBuilder& b, Operand place, uint32_t value) {
        b.Alu(EParallelOpcode::MOV_I, place, Int(value));
    }
    static void Increment(const CLirBuilder& b, Operand place, uint32_t step = 1) {
        b.Alu(EParallelOpcode::UADD_I, place, place, Int(step));
    }
    static SLirOperand Plus(CVectorTranslation& t, Operand value, int32_t step) {
        return t.Value(EParallelOpcode::IADD_I, value, Int(step)).Component(kX);
    }
    // Compares unsigned numbers. Answers the flag.
    static SLirOperand Test(
        CVectorTranslation& t, Operand first, EComparison comparison, Operand second) {
        return t.Test(EParallelOpcode::UCMP, comparison, first, second).Component(kX);
    }
    static void If(CVectorTranslation& t, Operand first, EComparison comparison, Operand second);

    CGeometryShader& shader_;
    const SEmitPattern& pattern_;
    const bool isRasterized_;
    // In a static kernel: how many vertices were emitted before the present one.
    uint32_t emittedCount_ = 0;
    // Whether the last message has been sent: nothing is translated any more.
    bool hasEnded_ = false;

private:
    void AddVertexHeader(CVectorTranslation& t, CVertexVectors& vertex) const;
};

} // namespace Dovr3D
