#include "dovr3d/runtime/resources/resource_stream_manager.h"

#include "containers/linear_allocator.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"

namespace Dovr3D {

namespace {

uint32_t GetUsageOf(EPrivateBufferKind kind) {
    switch (kind) {
    case EPrivateBufferKind::ReadBack:
        return ResourceUsage::kReadBack;
    case EPrivateBufferKind::Vertices:
        return ResourceUsage::kVertexBuffer;
    case EPrivateBufferKind::Indices:
        return ResourceUsage::kIndexBuffer;
    case EPrivateBufferKind::Constants:
        return ResourceUsage::kConstantBuffer;
    default:
        return 0;
    }
}

} // namespace

uint32_t CResourceStreamManager::Allocate(uint32_t size, uint32_t alignment, SStreamPiece& piece) {
    piece = {};
    if (size > chunkSize_)
        return kInvalidRequest;
    uint64_t offset = uint64_t{used_} + Ktl::GetPadding(used_, alignment);
    if (!chunk_ || !chunk_->IsLocked() || offset + size > chunkSize_) [[unlikely]] {
        const uint32_t result = chunk_ ? Restart() : CreateChunk();
        if (!Succeeded(result))
            return result;
        offset = 0;
    }
    piece = {chunk_, static_cast<uint32_t>(offset), chunk_->GetCpuPointer() + offset};
    used_ = piece.offset + size;
    return kSuccess;
}

uint32_t CResourceStreamManager::CreateChunk() {
    const uint32_t result = CPrivateResource::Create(
        resourceManager_.GetContext().GetOwner(), kind_, chunkSize_, GetUsageOf(kind_), chunk_);
    if (!Succeeded(result))
        return result;
    return chunk_->Lock(LockFlags::kWriteAtOnce) ? kSuccess : kInvalidRequest;
}

uint32_t CResourceStreamManager::Restart() {
    used_ = 0;
    return !chunk_ || chunk_->Lock(LockFlags::kWriteFresh) ? kSuccess : kInvalidRequest;
}

bool CResourceStreamManager::RetireChunk() {
    if (!chunk_)
        return false;
    chunk_->Unlock();
    resourceManager_.AddToRetireList(std::exchange(chunk_, nullptr));
    used_ = 0;
    return true;
}

void CResourceStreamManager::Resize(uint32_t chunkSize) {
    RetireChunk();
    chunkSize_ = chunkSize;
}

} // namespace Dovr3D
