/*
 * Takes the runtime's calls for vertex streams, indices, draws and clears and carries them to the
 * context. The stream entries hand their sources to the vertex processor's streams for later
 * draws, while DrawIndexedPrimitive2 brings its own indices along. The draw entries translate
 * their arguments into one SDraw, whose positions count vertices or bytes depending on the entry.
 * Except for Clear, the entries run inside RunEntry, which traces the call, checks for context and
 * arguments and turns the work's outcome into an HRESULT.
 */
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/entries/device_entries.h"
#include "d3d9/device/entries/entry_guard.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/vertex/vertex_processor.h"

namespace D3d {
namespace {

using Event = ETraceEvent;

CVertexStreams& GetStreams(LH_D3DCONTEXT& context) {
    return context.GetVertexProcessor().GetStreams();
}

HRESULT SetStreamSource(HANDLE device, const D3DDDIARG_SETSTREAMSOURCE* source) {
    return RunEntry(Event::SetStreamSource, kFailed, device, source, [&](LH_D3DCONTEXT& context) {
        GetStreams(context).SetStreamSource(source->Stream,
            D3DRESOURCE::FromHandle(source->hVertexBuffer), source->Offset, source->Stride);
    });
}

HRESULT SetStreamSourceUm(
    HANDLE device, const D3DDDIARG_SETSTREAMSOURCEUM* source, const void* vertices) {
    return RunEntry(
        Event::SetStreamSourceUm, kDeclined, device, source, [&](LH_D3DCONTEXT& context) {
            GetStreams(context).SetStreamSourceUM(source->Stream, vertices, source->Stride);
        });
}

HRESULT SetStreamSourceFreq(HANDLE device, const D3DDDIARG_SETSTREAMSOURCEFREQ* frequency) {
    return RunEntry(
        Event::SetStreamSourceFreq, kDeclined, device, frequency, [&](LH_D3DCONTEXT& context) {
            GetStreams(context).SetStreamSourceFrequency(frequency->Stream, frequency->Divider);
        });
}

HRESULT SetIndices(HANDLE device, const D3DDDIARG_SETINDICES* indices) {
    return RunEntry(Event::SetIndices, kDeclined, device, indices, [&](LH_D3DCONTEXT& context) {
        GetStreams(context).SetIndices(
            D3DRESOURCE::FromHandle(indices->hIndexBuffer), indices->Stride);
    });
}

HRESULT SetIndicesUm(HANDLE device, UINT indexSize, const void* indices) {
    // There is no argument structure to check, so RunEntry is told that the arguments are there. A
    // null `indices` goes on to the streams as it is.
    return RunEntry(Event::SetIndicesUm, kDeclined, device, true,
        [&](LH_D3DCONTEXT& context) { GetStreams(context).SetIndicesUM(indices, indexSize); });
}

HRESULT DrawPrimitive(HANDLE device, const D3DDDIARG_DRAWPRIMITIVE* call, const UINT* edgeFlags) {
    return RunEntry(Event::DrawPrimitive, kFailed, device, call, [&](LH_D3DCONTEXT& context) {
        const SDraw draw = {.type = call->PrimitiveType,
            .primitiveCount = call->PrimitiveCount,
            .baseVertex = call->VStart};
        // Edge flags matter for a triangle fan alone, and just their first word is read. Other
        // primitive types drop them and are drawn the ordinary way, as is a fan that comes without
        // flags.
        if (edgeFlags && draw.type == D3DPT_TRIANGLEFAN)
            context.GetVertexProcessor().DrawClippedTriangleFan(draw, *edgeFlags);
        else
            context.GetVertexProcessor().Draw(draw);
    });
}

HRESULT DrawPrimitive2(HANDLE device, const D3DDDIARG_DRAWPRIMITIVE2* call) {
    return RunEntry(Event::DrawPrimitive2, kFailed, device, call, [&](LH_D3DCONTEXT& context) {
        // FirstVertexOffset is in bytes, where VStart of DrawPrimitive counts vertices, so it
        // fills vertexByteOffset and leaves baseVertex at its default.
        context.GetVertexProcessor().Draw({.type = call->PrimitiveType,
            .primitiveCount = call->PrimitiveCount,
            .vertexByteOffset = int32_t(call->FirstVertexOffset)});
    });
}

HRESULT DrawIndexedPrimitive(HANDLE device, const D3DDDIARG_DRAWINDEXEDPRIMITIVE* call) {
    return RunEntry(
        Event::DrawIndexedPrimitive, kFailed, device, call, [&](LH_D3DCONTEXT& context) {
            CVorn4VertexProcessor& processor = context.GetVertexProcessor();
            const SStreamSource& indices = processor.GetStreams().GetIndices();
            // Without bound indices nothing is drawn. The work returns nothing, so the runtime
            // still gets S_OK.
            if (!indices.IsBound())
                return;
            // StartIndex counts indices, and the stride turns it into bytes: start 300 with 2-byte
            // indices gives 600. The product is taken in 64 bits because start 0x40000000 with
            // 4-byte indices gives 0x100000000, which 32 bits would wrap to 0.
            processor.Draw({.type = call->PrimitiveType,
                .primitiveCount = call->PrimitiveCount,
                .baseVertex = call->BaseVertexIndex,
                .indices = &indices,
                .indexByteOffset = uint64_t{indices.stride} * call->StartIndex,
                .minIndex = call->MinIndex,
                .vertexCount = call->NumVertices});
        });
}

HRESULT DrawIndexedPrimitive2(HANDLE device, const D3DDDIARG_DRAWINDEXEDPRIMITIVE2* call,
    UINT indexSize, const void* indexData, const UINT* /*edgeFlags*/) {
    return RunEntry(Event::DrawIndexedPrimitive2, kFailed, device, call && indexData,
        [&](LH_D3DCONTEXT& context) {
            // Two-byte indices pass on every device, four-byte ones only where the features
            // include large indices. Another size, such as 1, ends here before a source is made
            // from it.
            if (indexSize != 2 && (indexSize != 4 || !context.GetFeatures().largeIndices))
                return E_INVALIDARG;
            // This source lives on the stack and is not bound to the streams, so the pointer in
            // the draw is good only until this work returns. Both offsets below are in bytes
            // already and are not multiplied by the index size.
            const SStreamSource indices = SStreamSource::OfUserMemory(indexData, indexSize);
            context.GetVertexProcessor().Draw({.type = call->PrimitiveType,
                .primitiveCount = call->PrimitiveCount,
                .vertexByteOffset = call->BaseVertexOffset,
                .indices = &indices,
                .indexByteOffset = call->StartIndexOffset,
                .minIndex = call->MinIndex,
                .vertexCount = call->NumVertices});
            return S_OK;
        });
}

// Does by hand what RunEntry does elsewhere, because no SRefusal fits: missing arguments answer
// S_OK and keep the end event, while a failed clear suppresses it. SRefusal has a single flag for
// both cases.
HRESULT Clear(HANDLE device, const D3DDDIARG_CLEAR* clear, UINT count, const RECT* rectangles) {
    CTraceScope trace(Event::Clear);
    LH_D3DCONTEXT* context = FindContext(device);
    // A count of 0 may come with null rectangles and hands D3dClear an empty list; a higher count
    // needs the array.
    if (!context || !clear || (count && !rectangles))
        return S_OK;
    const CDefaultFloatEnvironment floats;
    return context->D3dClear(*clear, {rectangles, count})
               ? S_OK
               : trace.WithoutEnd(ExplainFailure(device, E_FAIL));
}

} // namespace

void FillDrawEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnSetStreamSource = SetStreamSource;
    functions.pfnSetStreamSourceUm = SetStreamSourceUm;
    functions.pfnSetStreamSourceFreq = SetStreamSourceFreq;
    functions.pfnSetIndices = SetIndices;
    functions.pfnSetIndicesUm = SetIndicesUm;
    functions.pfnDrawPrimitive = DrawPrimitive;
    functions.pfnDrawPrimitive2 = DrawPrimitive2;
    functions.pfnDrawIndexedPrimitive = DrawIndexedPrimitive;
    functions.pfnDrawIndexedPrimitive2 = DrawIndexedPrimitive2;
    functions.pfnClear = Clear;
}

} // namespace D3d
