#include "dovr3d/runtime/resources/vertex_fetch_stream.h"

#include "containers/linear_allocator.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "services/block_copy.h"

namespace Dovr3D {

namespace {

// Chunks grow, in these steps, to the largest upload that they have seen.
constexpr uint32_t kChunkStep = 4096;
constexpr uint32_t kPieceAlignment = 64;

} // namespace

CPrivateVertexFetchStream::~CPrivateVertexFetchStream() {
    for (SStream& stream : vertices_)
        SafeRelease(stream.manager);
    SafeRelease(indices_.manager);
}

// `piece` stays empty for a size that unbinds.
uint32_t CPrivateVertexFetchStream::Upload(SStream& stream, EPrivateBufferKind kind,
    const void* data, uint64_t byteCount, SStreamPiece& piece) {
    if (!byteCount || byteCount > kLargestUpload) {
        stream.isInUse = false;
        return kSuccess;
    }
    const auto size = static_cast<uint32_t>(byteCount);
    if (!stream.manager) {
        const uint32_t result = CResourceStreamManager::Create(
            kind, kChunkStep, *context_.GetResourceManager(), stream.manager);
        if (!Succeeded(result))
            return result;
    }
    if (size > stream.manager->GetChunkSize())
        stream.manager->Resize(Ktl::Align(size, kChunkStep));

    const uint32_t result = stream.manager->Allocate(size, kPieceAlignment, piece);
    if (!Succeeded(result))
        return result;
    if (data)
        FastMemCopy(piece.data, data, size);
    stream.isInUse = true;
    return kSuccess;
}

uint32_t CPrivateVertexFetchStream::SetVertexStream(
    uint32_t stream, const void* data, uint32_t stride, uint32_t count, void** copy) {
    if (stream >= kStreamCount)
        return kInvalidRequest;
    SStreamPiece piece;
    const uint32_t result = Upload(
        vertices_[stream], EPrivateBufferKind::Vertices, data, uint64_t{stride} * count, piece);
    if (copy)
        *copy = piece.data;
    if (!Succeeded(result))
        return result;

    context_.GetResourceManager()->SetVertexBufferBinding(stream, piece.chunk);
    CPublicStateProcessor& state = *context_.GetStateProcessor();
    state.SetVertexBufferResource(stream, piece.chunk);
    state.SetVertexBufferOffset(stream, piece.offset);
    state.SetVertexBufferStride(stream, piece.chunk ? stride : 0);
    return kSuccess;
}

uint32_t CPrivateVertexFetchStream::SetIndexData(
    const void* data, ESurfaceFormat format, uint32_t count, void** copy) {
    SStreamPiece piece;
    const uint32_t result = Upload(indices_, EPrivateBufferKind::Indices, data,
        uint64_t{GetBitsPerElement(format) / 8} * count, piece);
    if (copy)
        *copy = piece.data;
    if (!Succeeded(result))
        return result;

    context_.GetResourceManager()->SetIndexBufferBinding(piece.chunk);
    CPublicStateProcessor& state = *context_.GetStateProcessor();
    state.SetIndexBuffer(piece.chunk);
    state.SetIndexBufferOffset(piece.offset);
    if (piece.chunk)
        state.SetIndexFormat(format);
    return kSuccess;
}

bool CPrivateVertexFetchStream::RetireUnusedChunks() {
    const auto retire = [](const SStream& stream) {
        return stream.manager && !stream.isInUse && stream.manager->RetireChunk();
    };
    bool hasRetired = false;
    for (const SStream& stream : vertices_)
        hasRetired |= retire(stream);
    return retire(indices_) || hasRetired;
}

} // namespace Dovr3D
