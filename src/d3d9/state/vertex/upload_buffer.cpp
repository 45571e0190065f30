/*
 * Hands out pieces of one mapped resource from front to back. MakeRoom sees to it that enough is
 * free, by a discard or by a new resource; Append then takes a piece and moves used_ on, without a
 * check of its own. So MakeRoom goes first, and its answer bounds what may be appended. data_,
 * size_ and used_ describe the same resource and change together: without one they are null and 0.
 */
#include "d3d9/state/vertex/upload_buffer.h"

#include <algorithm>

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/context/own_resources.h"
#include "d3d9/resources/locking/resource_lock.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_lifetime.h"
#include "d3d9/state/vertex/vertex_processor.h"
#include "platform/results.h"

namespace D3d {
namespace {

constexpr uint32_t kSmallestBuffer = 0x20000;
constexpr uint64_t kLargestBuffer = 0x40000000;
// The alignment of every piece: indices of either size and all vertex elements may begin there.
constexpr uint64_t kAlignment = 4;

} // namespace

// Past the first check `least` is at least 1, so size is not 0, and a size that fits within size_
// means that Discard finds a resource.
uint32_t CUploadBuffer::MakeRoom(LH_D3DCONTEXT& context, const SRequest& request) {
    const auto countRoom = [&] {
        return std::min((size_ - used_) / request.elementSize, request.wanted);
    };
    if (countRoom() >= request.least) [[likely]]
        return countRoom();

    const uint64_t leastSize = uint64_t{request.elementSize} * request.least;
    // For 16-byte elements with 10000 wanted, 100 at least and a limit of 65536, leastSize is 1600
    // and size becomes 65536. The products need 64 bits.
    const uint64_t size = std::max(leastSize,
        std::min<uint64_t>(uint64_t{request.elementSize} * request.wanted, request.sizeLimit));
    if (size > kLargestBuffer)
        return 0;
    const bool hasRoom = (size <= size_ && Discard()) || AllocateAtMost(context, size, leastSize);
    return hasRoom ? countRoom() : 0;
}

CUploadBuffer::SPlace CUploadBuffer::Append(uint32_t size, uint32_t gap) {
    const SPlace place = {data_ + used_, used_};
    // A piece of 6 bytes at 0 without a gap moves used_ to 8. Rounding and the gap may pass the
    // end; used_ then stops at size_, where no room is left.
    const uint64_t end = (uint64_t{used_} + size + gap + kAlignment - 1) / kAlignment * kAlignment;
    used_ = std::min<uint64_t>(end, size_);
    return place;
}

// A discard may move the memory, so data_ is read anew. After a failure MakeRoom goes on to
// replace the resource.
bool CUploadBuffer::Discard() {
    D3DSUBRESOURCE& bytes = resource_->GetFirstSubresource();
    if (UnlockSubresource(bytes) < 0 || LockSubresource(bytes, D3DDDICB_LOCKFLAGS::Discard) < 0)
        return false;
    data_ = bytes.GetAddress();
    used_ = 0;
    return true;
}

// Idle buffers and submitted work may hold the memory that is missing; failing that, a smaller
// buffer will do.
bool CUploadBuffer::AllocateAtMost(LH_D3DCONTEXT& context, uint32_t size, uint32_t leastSize) {
    if (Allocate(context, std::max(size, kSmallestBuffer)))
        return true;
    context.GetVertexProcessor().OptimizeBuffers();
    (void)context.FlushWork(); // a refused batch holds no memory either
    // From 0x100000 with a leastSize of 0x30000 this tries 0x100000, 0x80000 and 0x40000; the last
    // line then tries 0x30000 itself.
    for (; size >= std::max(leastSize, kSmallestBuffer); size /= 2) {
        if (Allocate(context, size))
            return true;
    }
    return Allocate(context, std::max(leastSize, kSmallestBuffer));
}

// The old resource goes first, which also sets used_ to 0. A failure therefore leaves an empty
// buffer, not the old one.
bool CUploadBuffer::Allocate(LH_D3DCONTEXT& context, uint32_t size) {
    using Flags = D3DDDI_RESOURCEFLAGS;
    FreeResource();
    const uint32_t kind =
        format_ == D3DDDIFMT_VERTEXDATA ? Flags::VertexBuffer : Flags::IndexBuffer;
    resource_ = CreateOwnResource(
        context.GetDevice(), {.format = format_, .width = size, .flags = kind | Flags::WriteOnly});
    if (!resource_)
        return false;

    D3DSUBRESOURCE& bytes = resource_->GetFirstSubresource();
    HRESULT result =
        LockSubresource(bytes, D3DDDICB_LOCKFLAGS::DonotWait | D3DDDICB_LOCKFLAGS::IgnoreSync);
    if (result == D3DERR_WASSTILLDRAWING)
        result = LockSubresource(bytes, 0);
    if (result < 0) {
        FreeResource();
        return false;
    }
    data_ = bytes.GetAddress();
    size_ = size;
    return true;
}

void CUploadBuffer::FreeResource() {
    DestroyResourceNow(std::exchange(resource_, nullptr));
    data_ = nullptr;
    size_ = used_ = 0;
}

} // namespace D3d
