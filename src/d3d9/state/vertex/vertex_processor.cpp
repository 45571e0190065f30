/*
 * Takes a draw from the application's state to the hardware. Draw drops what IsDrawable refuses,
 * trims the count to the indices there are, and has PrepareState settle shader and render state;
 * ProcessPrimitives then either lets the GPU read the buffers in place or hands over to
 * CCopiedDraw. The application's streams live in streams_ and the hardware's bindings in fetch_.
 * The busy marks in uploads_ tell OptimizeBuffers which upload buffers the present draw still
 * needs.
 */
#include "d3d9/state/vertex/vertex_processor.h"

#include <algorithm>
#include <bit>

#include "d3d9/device/context/device_context.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/state/draw/draw_validation.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/viewport.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "services/each_bit.h"
#include "services/graphics_memory_copy.h"

namespace D3d {
namespace {

constexpr LONG kLargestPointRadius = 128;
// The largest stride that the hardware's field holds.
constexpr uint32_t kLargestStride = 2048;

bool HasAllIndices(const SDraw& draw) {
    return !draw.indices ||
           draw.indices->Holds(draw.indexByteOffset, draw.IndexCount() * draw.indices->stride);
}

// Gives how many primitives fit between the first index and the end of the buffer. With 2-byte
// indices, 20 bytes read from byte 4 hold 8 indices; an overlap of 2 and a step of 1 make 6
// primitives. Both subtractions are capped, so a start past the end or too few indices give 0
// instead of wrapping round.
uint32_t CountWholePrimitives(const SDraw& draw) {
    const uint64_t size = draw.indices->size;
    const uint64_t start = draw.indices->offset + draw.indexByteOffset;
    const uint64_t indexCount = (size - std::min(start, size)) / draw.indices->stride;
    return (indexCount - std::min<uint64_t>(indexCount, draw.shape->overlap)) / draw.shape->step;
}

} // namespace

// CVertexFetch takes the state processor from the context at once, so the context must have one
// before this object is made.
CVorn4VertexProcessor::CVorn4VertexProcessor(LH_D3DCONTEXT& context)
    : context_(context), shaders_(context),
      streams_(context.GetFeatures().pixelShaders, context.GetFeatures().vertexShader30),
      fetch_(context) {}

// With the busy marks cleared, OptimizeBuffers frees every upload buffer.
void CVorn4VertexProcessor::ReleaseBuffers() {
    uploads_.busyStreams = 0;
    uploads_.areIndicesBusy = false;
    OptimizeBuffers();
}

// An upload that runs out of memory calls this in the middle of a draw. The busy marks then
// protect what the same draw has already copied.
void CVorn4VertexProcessor::OptimizeBuffers() {
    for (uint32_t stream = 0; stream < kStreamCount; ++stream) {
        if (!(uploads_.busyStreams >> stream & 1))
            uploads_.vertices[stream].FreeResource();
    }
    if (!uploads_.areIndicesBusy)
        uploads_.indices.FreeResource();
}

void CVorn4VertexProcessor::UnbindResource(const D3DRESOURCE& resource) {
    streams_.UnbindResource(resource);
    fetch_.UnbindResource(resource);
}

// Later steps rely on these checks: there is a format, the index count fits the packet's 32 bits,
// and the index size is 2 or 4, so it can be divided by. Streams that the declaration names but
// that have no source don't prevent a draw, as long as one of them has.
bool CVorn4VertexProcessor::IsDrawable(const SDraw& draw) const {
    const CVertexFormat* format = shaders_.GetFormat();
    if (!format || !draw.shape || draw.primitiveCount == 0 || draw.IndexCount() > UINT32_MAX ||
        !context_.GetTargets().AreRenderTargetsCompatible())
        return false;
    const uint32_t read = format->GetUsedStreams() & streams_.GetBoundStreams();
    for (const uint32_t stream : CEachBit(read)) {
        if (streams_.GetStream(stream).stride > kLargestStride)
            return false;
    }
    if (!draw.indices)
        return read != 0;
    const uint32_t indexSize = draw.indices->stride;
    return read != 0 && (indexSize == 2 || indexSize == 4);
}

// Needs the format that IsDrawable has checked for. The shader is chosen before
// SetActiveVertexShader, which puts that choice in force or reports that it cannot be used.
inline bool CVorn4VertexProcessor::PrepareState(const SDraw& draw) {
    context_.GetTargets().FindMissingViews();
    shaders_.SelectClipVariant(draw.type);
    if (!ValidateDrawState(context_) || !shaders_.SetActiveVertexShader())
        return false;
    context_.GetRenderState().ProcessStates();
    return true;
}

void CVorn4VertexProcessor::Draw(const SDraw& draw) {
    if (!IsDrawable(draw))
        return;
    // Some programs ask for more primitives than their index buffer holds. They get those that are
    // whole.
    if (!HasAllIndices(draw)) [[unlikely]] {
        SDraw whole = draw;
        // If nothing whole remains, the count is 0 and the second call drops the draw in
        // IsDrawable.
        whole.primitiveCount = CountWholePrimitives(draw);
        return Draw(whole);
    }
    if (!PrepareState(draw))
        return;
    if (draw.type == D3DPT_POINTLIST && context_.GetFeatures().hwVertexPipe &&
        !shaders_.IsPreTransformed() && context_.GetRenderState().Get(D3DRS_CLIPPING))
        DrawWidePoints(draw);
    else
        ProcessPrimitives(draw);
}

// A point whose centre lies outside the viewport may still reach into it.
void CVorn4VertexProcessor::DrawWidePoints(const SDraw& draw) {
    Dovr3D::CPublicStateProcessor& processor = context_.GetStateProcessor();
    const Dovr3D::SPixelRectangle band = GetGuardBand(context_.GetFeatures());
    const RECT viewport = context_.GetViewport().GetRectangle();
    const Dovr3D::SPixelRectangle seen =
        band.Intersect({viewport.left, viewport.top, viewport.right, viewport.bottom});
    processor.SetViewportXYClipTest(false);
    // For a viewport from (0, 0) to (640, 480) inside the band, points are kept from (-128, -128)
    // to (768, 608). The usual band is set again after the draw, because this one fits the present
    // viewport alone.
    processor.SetGuardBand({seen.left - kLargestPointRadius, seen.top - kLargestPointRadius,
        seen.right + kLargestPointRadius, seen.bottom + kLargestPointRadius});
    ProcessPrimitives(draw);
    processor.SetGuardBand(band);
}

void CVorn4VertexProcessor::ProcessPrimitives(const SDraw& draw) {
    const CVertexFormat& format = *shaders_.GetFormat();
    const uint32_t read = format.GetUsedStreams() & streams_.GetBoundStreams();
    // Bindings that an earlier draw left behind are dropped, as this draw doesn't read them.
    fetch_.KeepOnly(read, draw.indices);
    // One stream in the processor's own memory is enough to send the whole draw through
    // CCopiedDraw. So is a failure to place all indices at once.
    if (read & streams_.GetSoftwareStreams() || !DrawFromBuffers(draw, read))
        CCopiedDraw(context_, draw, format, streams_, fetch_, uploads_).Run();
}

// All indices or none: wanted and least are both the full count. False leaves the draw to
// CCopiedDraw.
bool CVorn4VertexProcessor::CopyAndBindIndices(const SDraw& draw) {
    const uint32_t indexSize = draw.indices->stride;
    const auto count = uint32_t(draw.IndexCount());
    // The marks are set before MakeRoom, which may call OptimizeBuffers: this draw copies no
    // vertices, so those upload buffers may be given up.
    uploads_.busyStreams = 0;
    uploads_.areIndicesBusy = true;
    // The division keeps count * indexSize from overflowing 32 bits below.
    if (count > uploads_.kIndexLimit / indexSize ||
        !uploads_.indices.MakeRoom(context_, {indexSize, count, count, uploads_.kIndexLimit}))
        return false;
    const auto [data, offset] = uploads_.indices.Append(count * indexSize, 0);
    CopyToGraphicsMemory(data, draw.indices->memory + draw.indexByteOffset, count * indexSize);
    fetch_.BindIndexStream(*uploads_.indices.GetResource(), offset, indexSize);
    return true;
}

// The GPU reads the vertices where they are, so which of them the indices name is its own business.
inline bool CVorn4VertexProcessor::DrawFromBuffers(const SDraw& draw, uint32_t streams) {
    if (draw.indices && draw.indices->IsHardware())
        fetch_.BindIndexStream(*draw.indices->resource, draw.indexByteOffset, draw.indices->stride);
    else if (draw.indices && !CopyAndBindIndices(draw))
        return false;

    // No buffer can be bound before its start: a negative offset becomes whole vertices, by which
    // all streams move on and the base vertex moves back.
    const int64_t firstStride = streams_.GetStream(0).stride;
    const int64_t backwards = -int64_t{draw.vertexByteOffset};
    // An offset of -40 with a stride of 16 gives a shift of 3. Stream 0 is then bound 48 - 40 = 8
    // bytes in, a stream with a stride of 12 moves on by 36, and the base vertex drops by 3, so
    // each vertex is read from where it was. A stride of 0 gives no shift, as it can't be divided
    // by.
    const int64_t shift =
        backwards > 0 && firstStride ? (backwards + firstStride - 1) / firstStride : 0;

    const uint32_t stepping = streams_.FindInstanceStreams(*shaders_.GetFormat(), draw.indices);
    for (const uint32_t stream : CEachBit(streams)) {
        const SStreamSource& source = streams_.GetStream(stream);
        const bool isPerInstance = stepping >> stream & 1;
        // Instance data is not addressed by the base vertex, so the shift must not move it. The
        // byte offset of the draw concerns stream 0 alone.
        const int64_t distance =
            (isPerInstance ? 0 : shift * source.stride) + (stream == 0 ? draw.vertexByteOffset : 0);
        // A stream that would start outside its buffer ends the draw. True means that the draw is
        // dealt with, so the caller doesn't try it again by copying.
        if (!source.Holds(distance, 0))
            return true;
        fetch_.BindVertexStream(stream, *source.resource, source.offset + distance, source.stride,
            isPerInstance ? streams_.GetDivider(stream) : fetch_.kPerVertex);
    }
    // Without indices the base is the first vertex itself and can't be negative; with indices a
    // negative base is still added to each of them.
    if (!draw.indices && draw.baseVertex < shift)
        return true;
    fetch_.IssueBatch({draw.shape->topology, uint32_t(draw.IndexCount()),
        stepping ? streams_.GetInstanceCount() : 1, draw.indices != nullptr,
        draw.baseVertex - shift});
    return true;
}

void CVorn4VertexProcessor::DrawRectangles(const SDraw& draw) {
    if (!IsDrawable(draw) || !PrepareState(draw))
        return;
    // Must follow PrepareState, since this replaces the element order that goes with the shader.
    shaders_.SendElementsAsDeclared();
    ProcessPrimitives(draw);
}

void CVorn4VertexProcessor::DrawImmTriangleFan(
    const void* vertices, uint32_t vertexCount, uint32_t primitiveCount, uint32_t edgeFlags) {
    const CVertexFormat* format = shaders_.GetFormat();
    // The sum is made in 64 bits, so a huge primitiveCount can't wrap round and pass.
    if (!format || vertexCount < uint64_t{primitiveCount} + 2)
        return;
    // The fan is drawn from a temporary set of streams with the caller's vertices as stream 0. The
    // application's set comes back at the end, so there must be no return in between.
    const CVertexStreams applications = std::exchange(streams_, {false, false});
    streams_.SetStreamSourceUM(0, vertices, format->GetVertexSize(0));
    DrawClippedTriangleFan(
        {.type = D3DPT_TRIANGLEFAN, .primitiveCount = primitiveCount}, edgeFlags);
    streams_ = applications;
}

// A wireframe is drawn as separate lines around the fan's outline, since the edges between its
// triangles must not show. Each set bit n stands for the edge from vertex n to the next.
void CVorn4VertexProcessor::DrawClippedTriangleFan(const SDraw& fan, uint32_t edgeFlags) {
    if (context_.GetRenderState().Get(D3DRS_FILLMODE) != D3DFILL_WIREFRAME)
        return Draw(fan);
    // Without this check a fan of no triangles would still give lines.
    if (fan.primitiveCount == 0 || fan.IndexCount() > UINT32_MAX)
        return;

    // The edge flags repeat after 32 edges, so that is how many are drawn at a time.
    constexpr uint32_t kFlagCount = 32;
    const auto vertexCount = uint32_t(fan.IndexCount());
    uint32_t lines[kFlagCount][2] = {};
    const SStreamSource indices = SStreamSource::OfUserMemory(lines, sizeof(uint32_t));
    // The counter has 64 bits, so the last step can't wrap round when vertexCount is near
    // UINT32_MAX.
    for (uint64_t first = 0; first < vertexCount; first += kFlagCount) {
        uint32_t count = 0;
        for (const uint32_t bit : CEachBit(edgeFlags)) {
            if (first + bit >= vertexCount)
                break;
            lines[count][0] = first + bit;
            lines[count++][1] = (first + bit + 1) % vertexCount;
        }
        // If no flag applies to this batch, count is 0 and Draw drops it.
        Draw({.type = D3DPT_LINELIST,
            .primitiveCount = count,
            .baseVertex = fan.baseVertex,
            .indices = &indices,
            .vertexCount = vertexCount});
    }
}

} // namespace D3d
