// The window holds the outputs of the last vertices, the oldest first. Each primitive that they
// make is written whole or, when any buffer lacks room for it, not at all.
#include <bit>

#include "containers/dynamic_array.h"
#include "dovr3d/compiler/backend/symbols/geometry_symbol_table.h"
#include "dovr3d/compiler/decomposers/geometry/vorn6_geometry_decomposer.h"
#include "dovr3d/compiler/lir/geometry/stream_output_index_write.h"
#include "dovr3d/compiler/lir/geometry/stream_output_write.h"
#include "dovr3d/shaders/stream_output.h"

namespace Dovr3D {

using enum EParallelOpcode;
using enum EComparison;

namespace {

// The count of streamed primitives stands in the upper 16 bits of the control word, so adding this
// counts one primitive and leaves the strip bits and the topology below it as they are.
constexpr uint32_t kOnePrimitive = 0x10000;

// What the first message of a vertex tells the data port: a shader that only passes vertices on has
// it keep count, once for each primitive; any other writes at its own indices.
constexpr uint32_t kCountsPrimitive = 0b011;
constexpr uint32_t kHasOwnIndices = 0b100;

// The swizzles that bring each component to the front.
constexpr uint8_t kToFront[] = {MakeSwizzle(0, 1, 2, 3), MakeSwizzle(1, 2, 3, 3),
    MakeSwizzle(2, 3, 2, 3), MakeSwizzle(3, 1, 2, 3)};

// Visits the used buffers in ascending order. EmitSvbIndexWrite numbers them in this order.
template <class Visit>
void ForEachBuffer(const CStreamOutput& streamOutput, Visit visit) {
    for (uint32_t buffer = 0; buffer < CStreamOutput::kBufferCount; ++buffer) {
        if (streamOutput.IsBufferUsed(buffer))
            visit(buffer);
    }
}

} // namespace

// Clears the window as well, because the first calls of ShiftWindow copy corners that no vertex
// has filled yet: with three corners, the first vertex moves corners 1 and 2 down before it takes
// corner 2 itself.
void CVorn6_0GeometryShaderDecomposer::EmitStreamOutputSetup(CVectorTranslation& t) const {
    t.Copy(Reg(symbols_.streamOutputLimit.Get()), Reg(symbols_.streamOutputPayload.Get() + 1));
    for (uint32_t corner = 0; corner < corners_; ++corner) {
        for (uint32_t position = 0; position < GetOutputCount(); ++position)
            Set(t, Reg(symbols_.vertexWindow.Get(corner, position)), 0);
    }
    ForEachBuffer(*streamOutput_,
        [&](uint32_t buffer) { Set(t, Reg(symbols_.streamOutputIndices.Get(buffer)), 0); });
}

// The answer of FF_SYNC has, behind the handle, the index at which each buffer goes on.
void CVorn6_0GeometryShaderDecomposer::TakeStreamOutputIndices(
    CVectorTranslation& t, Operand first, Operand second) const {
    // The first register has the handle in X, so buffers 0 to 2 are found in Y, Z and W, and
    // buffer 3 is in X of the second register.
    ForEachBuffer(*streamOutput_, [&](uint32_t buffer) {
        const uint32_t index = symbols_.streamOutputIndices.Get(buffer);
        t.Alu(IMOV, Part(index, kY),
            buffer < kW ? first.Component(buffer + 1) : second.Component(kX));
        // X comes from the thread's payload and stays the same from here on; only Y moves on as
        // vertices are written.
        t.Alu(IMOV, Part(index, kX), Reg(symbols_.threadHeader.Get() + 1).Component(kX));
    });
}

void CVorn6_0GeometryShaderDecomposer::ShiftWindow(
    CVectorTranslation& t, const CVertexVectors& vertex) const {
    // The header vectors are skipped, so that a position in the window is the number of declared
    // outputs below that register. EmitSvbWrite finds its values by the same count.
    const auto outputs = vertex.Get().subspan(CountHeaderVectors());
    for (uint32_t position = 0; position < outputs.size(); ++position) {
        // The corners must go upwards: each one is read by the corner below it before it is
        // overwritten. The new vertex comes in as the last corner.
        for (uint32_t corner = 0; corner < corners_; ++corner) {
            t.Copy(Reg(symbols_.vertexWindow.Get(corner, position)),
                corner + 1 < corners_ ? Reg(symbols_.vertexWindow.Get(corner + 1, position))
                                      : outputs[position]);
        }
    }
}

void CVorn6_0GeometryShaderDecomposer::EmitStreamOutputPrimitive(
    CVectorTranslation& t, Operand place, bool isLast) const {
    const SLirOperand isFull = t.Temporary().Component(kX);
    Set(t, isFull, 0);
    // All buffers are tested before the first write, since a primitive must not reach some of them
    // only. With 3 corners and an index of 6, a limit of 9 still has room (9 is not greater than
    // 9), while a limit of 8 has not.
    ForEachBuffer(*streamOutput_, [&](uint32_t buffer) {
        const SLirOperand end =
            Plus(t, Part(symbols_.streamOutputIndices.Get(buffer), kY), corners_);
        // The move is conditional, so a buffer with room can't take back what a full one has set.
        t.If(Test(t, end, Greater, Part(symbols_.streamOutputLimit.Get(), buffer)))
            .Alu(MOV_I, isFull, Int(1));
    });
    If(t, isFull, Equal, Int(0));
    // Stands within the condition, so a primitive that found no room is not counted either.
    Increment(t, StreamedCount(), kOnePrimitive);

    // Every other triangle of a strip is turned, so that all keep their winding.
    if (corners_ < 3 || place.IsImmediate()) {
        // A place known in advance needs no branch in the kernel. Places count from 1, so the even
        // ones are turned: the second triangle of a strip is. Points and lines are never turned,
        // and their place, which may be in a register, isn't looked at.
        EmitStreamOutputVertices(t, corners_ == 3 && place.GetImmediate(false) % 2 == 0, isLast);
    } else {
        const SLirOperand isOdd = t.Temporary().Component(kX);
        t.Alu(UAND_I, isOdd, place, Int(1));
        // An even place is a turned triangle, as in the branch above.
        If(t, isOdd, Equal, Int(0));
        EmitStreamOutputVertices(t, true, isLast);
        t.GetBlocks().Else(t);
        EmitStreamOutputVertices(t, false, isLast);
        t.GetBlocks().EndIf(t);
    }
    t.GetBlocks().EndIf(t);
}

void CVorn6_0GeometryShaderDecomposer::EmitStreamOutputVertices(
    CVectorTranslation& t, bool isTurned, bool isLast) const {
    for (uint32_t i = 0; i < corners_; ++i) {
        // Turning keeps the first corner and swaps the other two: the order is 0, 2, 1. A window
        // of vertices 1, 2, 3 is thus written as 1, 3, 2.
        EmitSvbWrite(t, isTurned && i ? corners_ - i : i, i == 0);
        if (streamOutput_->GetRegisteredDeclarationCount()) {
            // Every used buffer moves on by one vertex, whether an element went to it or not.
            // After a whole primitive that makes corners_, the same amount that the test for room
            // has added.
            ForEachBuffer(*streamOutput_, [&](uint32_t buffer) {
                Increment(t, Part(symbols_.streamOutputIndices.Get(buffer), kY));
            });
        }
        // The thread asks for an answer once only, with the last corner of the last primitive.
        EmitSvbIndexWrite(t, isLast && i + 1 == corners_);
    }
}

// Writes one corner to all buffers with a single message. The sources are pairs, the index
// register of a buffer and then the value, which is why half their number is passed as the count
// of elements.
void CVorn6_0GeometryShaderDecomposer::EmitSvbWrite(
    CVectorTranslation& t, uint32_t corner, bool isFirst) const {
    const CShaderOutputDecl& outputs = GetShaderData().outputs;
    Ktl::CDynamicArray<SLirOperand, CAllocator> sources;
    for (const SStreamOutputDeclaration& element : streamOutput_->GetDeclarations()) {
        if (element.reg == SStreamOutputDeclaration::kHole)
            continue;
        // An undeclared register would lead to the place of another output in the window, and an
        // empty mask would give a shift beyond the end of kToFront. Either one ends the method
        // before the message is added.
        if (!t.Report(outputs.IsDeclared(element.reg) && element.componentMask % 16
                          ? kSuccess
                          : kInvalidRequest))
            return;
        const SLirOperand value =
            Reg(symbols_.vertexWindow.Get(corner, outputs.CountDeclaredBelow(element.reg)));
        // The lowest component of the mask selects the swizzle: a mask of 0b0110 has one trailing
        // zero, so the value is read as YZWW and Y comes first.
        if (!sources.Append(Reg(symbols_.streamOutputIndices.Get(element.buffer))) ||
            !sources.Append(value.Swizzled(kToFront[std::countr_zero(element.componentMask)])))
            t.Report(kOutOfMemory);
    }
    const uint32_t control = !shader_.GetInfo().isGenerated ? kHasOwnIndices
                             : isFirst                      ? kCountsPrimitive
                                                            : 0;
    t.Add<CVorn4GSSvbWriteInstruction>({}, {sources.begin(), sources.GetSize()},
        EUrbWriteOpcode::STREAMED_VERTEX_BUFFER_WRITE_WITH_BTP, sources.GetSize() / 2, control);
}

void CVorn6_0GeometryShaderDecomposer::EmitSvbIndexWrite(CVectorTranslation& t, bool waits) const {
    // Counts the used buffers, which need not be their own numbers: if only buffers 0 and 2 are
    // used, they are 0 and 1 here.
    uint32_t ordinal = 0;
    ForEachBuffer(*streamOutput_, [&](uint32_t buffer) {
        const SLirOperand index = JoinHeader(t, Reg(symbols_.streamOutputIndices.Get(buffer)));
        const SLirOperand answer = t.WholeRegister();
        // Without waiting, the list of destinations has a length of 0, and the register taken for
        // the answer stays out of the instruction.
        t.Add<CVorn4GSIndexWriteInstruction>({&answer, waits}, {t.Header(), index.Element(kY)},
            SStreamOutputIndexOptions{
                .buffer = ordinal++, .hasPlaceInPayload = true, .hasAnswer = waits});
    });
}

} // namespace Dovr3D
