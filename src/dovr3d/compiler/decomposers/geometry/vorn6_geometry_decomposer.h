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
    // The answer is the handle of the next entry.
    bool allocates = false;
    bool endsThread = false;
};

class CVorn6_0GeometryShaderDecomposer final : public CGeometryShaderDecomposer {
public:
    static constexpr uint32_t kSimdWidth = 4;

    // The setup's table is one of this stage and generation. The stream output may be null.
    CVorn6_0GeometryShaderDecomposer(const SDecomposerSetup& setup, CGeometryShader& shader,
        const SEmitPattern& pattern, bool isRasterized, const CStreamOutput* streamOutput);
    uint32_t Initialize();

private:
    // Of a vertex's control word; the topology and the count of streamed primitives stand above.
    static constexpr uint32_t kEndsStrip = 0x1;
    static constexpr uint32_t kStartsStrip = 0x2;

    void EmitPrologue(Builder b) override;
    void EmitEpilogue(Builder b) override;
    void EmitVertex(Builder b, uint32_t stream) override;
    void CutPrimitive(Builder b) override;

    bool IsBuffered() const { return pattern_.isDynamic && streamOutput_; }
    bool IsDirect() const { return pattern_.isDynamic && !streamOutput_ && isRasterized_; }

    // ---- What a dynamic kernel counts

    SLirOperand Control() const;
    SLirOperand VertexCount() const;
    SLirOperand StripLength() const;
    SLirOperand PrimitiveCount() const;
    // The last vertex's entry is not complete yet.
    SLirOperand IsPending() const;
    // Times 0x10000, as the control word has it. Static kernels count these too.
    SLirOperand StreamedCount() const;

    // ---- The URB

    uint32_t MakeControl(uint32_t stripBits) const;
    void SetControl(Builder b, Operand control) const;
    void WriteUrb(Builder b, std::span<const SLirOperand> vectors, const SUrbWrite& write) const;
    SLirOperand JoinHeader(Builder b, Operand first) const;
    void TakeHandle(Builder b, Operand answer) const;
    void EmitFfSync(Builder b) const;
    void EndThread(Builder b, std::span<const SLirOperand> vectors, SUrbWrite write);

    // ---- The three ways

    void StoreIndexedInputs(Builder b) const;
    void StoreDefaultOutputs(Builder b);
    void EmitStaticVertex(Builder b);
    void CountVertex(Builder b) const;
    void CompletePendingVertex(Builder b, bool endsStrip, const SUrbWrite& write) const;
    void EndDirectOutput(Builder b) const;
    uint32_t CountBufferedVectors() const;
    SLirOperand LocateBufferedVertex(Builder b, Operand number) const;
    void EmitBufferedVertexWrite(Builder b);
    CVertex ReadBufferedVertex(Builder b, Operand number) const;
    void ReplayVertices(Builder b) const;

    // ---- Stream output (vorn6_stream_output.cpp)

    void EmitStreamOutputSetup(Builder b) const;
    void TakeStreamOutputIndices(Builder b, Operand first, Operand second) const;
    void ShiftWindow(Builder b, const CVertex& vertex) const;
    // The window holds a whole primitive, whose place in its strip counts from 1.
    void EmitStreamOutputPrimitive(Builder b, Operand place, bool isLast) const;
    void EmitStreamOutputVertices(Builder b, bool isTurned, bool isLast) const;
    void EmitSvbWrite(Builder b, uint32_t corner, bool isFirst) const;
    void EmitSvbIndexWrite(Builder b, bool waits) const;

    CVorn4GeometryShaderSymbolTable& symbols_;
    const CStreamOutput* const streamOutput_;
    const uint32_t corners_;
    // Of a static kernel, with the vertex that is being emitted.
    uint32_t stripLength_ = 0;
};

} // namespace Dovr3D
