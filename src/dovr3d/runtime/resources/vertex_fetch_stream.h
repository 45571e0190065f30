// Copies the vertices and indices of one draw into graphics memory and binds them at the state
// processor.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/resources/resource_stream_manager.h"

namespace Dovr3D {

class CContext;

class CPrivateVertexFetchStream final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kStreamCount = CPrivateResourceManager::kVertexBufferCount;
    static constexpr uint32_t kLargestUpload = 8 << 20;

    static uint32_t Create(CContext& context, CPrivateVertexFetchStream*& out) {
        return CreateObject(out, context);
    }
    explicit CPrivateVertexFetchStream(CContext& context) : context_(context) {}
    ~CPrivateVertexFetchStream() override;
    uint32_t Initialize() { return kSuccess; }

    // Without `data` the caller fills the place that `copy` then points to. An upload of no bytes,
    // or of more than the largest size, unbinds the stream; `copy` is null then. SetVertexStream
    // and SetIndexData may flush the command buffer.
    uint32_t SetVertexStream(
        uint32_t stream, const void* data, uint32_t stride, uint32_t count, void** copy = nullptr);
    // No caller reaches this.
    uint32_t SetIndexData(
        const void* data, ESurfaceFormat format, uint32_t count, void** copy = nullptr);

    // Gives up the chunks of streams that are not bound. True when there was one.
    bool RetireUnusedChunks();

private:
    struct SStream {
        // Made on first use.
        CResourceStreamManager* manager = nullptr;
        bool isInUse = false;
    };

    uint32_t Upload(SStream& stream, EPrivateBufferKind kind, const void* data, uint64_t byteCount,
        SStreamPiece& piece);

    CContext& context_;
    SStream vertices_[kStreamCount];
    SStream indices_;
};

} // namespace Dovr3D
