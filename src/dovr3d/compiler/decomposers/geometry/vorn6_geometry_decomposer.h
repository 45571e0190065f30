// Turns a geometry shader into low-level instructions on generation 6, where each vertex has an
// entry of its own in the URB and the kernel does the stream output itself.
//
// A thread must wait its turn with FF_SYNC, and tell then how many primitives it makes. A static
// kernel does so first, and writes each vertex as it is emitted. A dynamic one that only draws
// writes them at once too, and waits last; it completes an entry when it knows whether a cut
// follows. One that streams out needs the turn before it writes, so it keeps its vertices in
// scratch memory and replays them in the end.
#pragma once

#include "dovr3d/compiler/decomposers/geometry/geometry_decomposer.h"

namespace Dovr3D {

class CStreamOutput;
class CVorn4GeometryShaderSymbolTable;

// What a write to the URB says about its entry.
struct SUrbWrite {
    bool completes = false;
    bool isUsed = false;
    // Whether the message asks for the next entry, whose handle is the answer.
    bool allocates = false;
    bool endsThread = false;
};

class CVorn6_0GeometryShaderDecomposer final : public CGeometryShaderDecomposer {
public:
    static constexpr uint32_t kSimdWidth = 4;

    // The setup's symbol table is one of this stage and generation. The stream output may be null.
    CVorn6_0GeometryShaderDecomposer(const SDecomposerSetup& setup, CGeometryShader& shader,
        const SEmitPattern& pattern, bool isRasterized, const CStreamOutput* streamOutput);
    uint32_t Initialize();

private:
    // Bits of a vertex's control word; the topology and the count of streamed primitives stand
    // above them.
    static constexpr uint32_t kEndsStrip = 0x1;
    static constexpr uint32_t kStartsStrip = 0x2;

    void BeginKernel(CVectorTranslation& t) override;
    void EndKernel(CVectorTranslation& t) override;
    void EmitVertex(CVectorTranslation& t, uint32_t stream) override;
    void CutPrimitive(CVectorTranslation& t) override;

    bool IsBuffered() const { return pattern_.isDynamic && streamOutput_; }
    bool IsDirect() const { return pattern_.isDynamic && !streamOutput_ && isRasterized_; }

    // ---- What a dynamic kernel counts

    SLirOperand Control() const;
    SLirOperand VertexCount() const;
    SLirOperand StripLength() const;
    SLirOperand PrimitiveCount() const;
    // Whether the last vertex's entry is not complete yet.
    SLirOperand IsPending() const;
    // The number of streamed primitives times 0x10000, as the control word has it. Static kernels
    // count these too.
    SLirOperand StreamedCount() const;

    // ---- The URB

    uint32_t MakeControl(uint32_t stripBits) const;
    void SetControl(CVectorTranslation& t, Operand control) const;
    void WriteUrb(
        CVectorTranslation& t, std::span<const SLirOperand> vectors, const SUrbWrite& write) const;
    SLirOperand JoinHeader(CVectorTranslation& t, Operand first) const;
    void TakeHandle(CVectorTranslation& t, Operand answer) const;
    void EmitFfSync(CVectorTranslation& t) const;
    void EndThread(CVectorTranslation& t, std::span<const SLirOperand> vectors, SUrbWrite write);

    // ---- The three ways to write vertices: static, dynamic and at once, dynamic and buffered

    void StoreIndexedInputs(CVectorTranslation& t) const;
    void EmitStaticVertex(CVectorTranslation& t);
    void CountVertex(CVectorTranslation& t) const;
    void CompletePendingVertex(CVectorTranslation& t, bool endsStrip, const SUrbWrite& write) const;
    void EndDirectOutput(CVectorTranslation& t) const;
    uint32_t CountBufferedVectors() const;
    SLirOperand LocateBufferedVertex(CVectorTranslation& t, Operand number) const;
    void EmitBufferedVertexWrite(CVectorTranslation& t);
    CVertexVectors ReadBufferedVertex(CVectorTranslation& t, Operand number) const;
    void ReplayVertices(CVectorTranslation& t) const;

    // ---- Stream output (vorn6_stream_output.cpp)

    void EmitStreamOutputSetup(CVectorTranslation& t) const;
    void TakeStreamOutputIndices(CVectorTranslation& t, Operand first, Operand second) const;
    void ShiftWindow(CVectorTranslation& t, const CVertexVectors& vertex) const;
    // Writes the primitive that the window holds; its place in its strip counts from 1.
    void EmitStreamOutputPrimitive(CVectorTranslation& t, Operand place, bool isLast) const;
    void EmitStreamOutputVertices(CVectorTranslation& t, bool isTurned, bool isLast) const;
    void EmitSvbWrite(CVectorTranslation& t, uint32_t corner, bool isFirst) const;
    void EmitSvbIndexWrite(CVectorTranslation& t, bool waits) const;

    CVorn4GeometryShaderSymbolTable& symbols_;
    const CStreamOutput* const streamOutput_;
    const uint32_t corners_;
    // In a static kernel: the length of the strip, with the vertex that is being emitted.
    uint32_t stripLength_ = 0;
};

} // namespace Dovr3D
