/*
 * Keeps one copy of a subresource in step with its allocation while locks overlap. The first Open
 * allocates the copy, and later ones reuse it until the destructor frees it. Open and Close move
 * region_ between copy and allocation through Transfer, one slice at a time.
 */
#include "d3d9/resources/locking/cpu_copy.h"

#include <algorithm>

#include "containers/linear_allocator.h"
#include "d3d9/resources/resource.h"

namespace D3d {

namespace {

SByteRectangle GetBytesOf(const SFormat& format, const D3DDDIBOX& box) {
    return GetBytesOf(
        format, RECT{LONG(box.Left), LONG(box.Top), LONG(box.Right), LONG(box.Bottom)});
}

// The result may hold texels of neither box: columns 0 to 4 and 8 to 12 unite to 0 to 12.
D3DDDIBOX Unite(const D3DDDIBOX& a, const D3DDDIBOX& b) {
    return {std::min(a.Left, b.Left), std::min(a.Top, b.Top), std::max(a.Right, b.Right),
        std::max(a.Bottom, b.Bottom), std::min(a.Front, b.Front), std::max(a.Back, b.Back)};
}

} // namespace

CCpuCopy::~CCpuCopy() {
    FreeAlignedMemory(data_);
}

CCpuCopy::SMapping CCpuCopy::Open(
    const D3DSUBRESOURCE& subresource, const D3DDDIBOX& box, bool isRead, bool isWritten) {
    const SFormat& format = subresource.GetFormat();
    if (!data_) {
        constexpr uint32_t kAlignment = 16;
        const SByteRectangle whole = GetBytesOf(format, subresource.GetRectangle());
        // Pads rows to whole 32-bit words: 10 bytes become 12.
        pitch_ = Ktl::Align(whole.width, sizeof(uint32_t));
        slicePitch_ = pitch_ * whole.height;
        data_ = static_cast<uint8_t*>(AllocateAlignedMemory(
            kAllocateZeroFilled, uint64_t{slicePitch_} * subresource.GetDepth(), kAlignment));
        if (!data_)
            return {};
    }

    // A further lock widens the region, which is then read anew. So what the program has written
    // under the open locks goes back first.
    if (openCount_ && isWritten_)
        Transfer(subresource, EDirection::ToAllocation);
    region_ = openCount_ ? Unite(region_, box) : box;
    // With other locks open, even a lock that doesn't read must fill the united region, or Close
    // would write stale bytes over texels that nobody locked. A sole lock without a read leaves
    // old bytes in the copy, and if it is for writing, its whole box goes back.
    if (isRead || openCount_)
        Transfer(subresource, EDirection::ToCopy);
    isWritten_ |= isWritten;
    ++openCount_;

    const SByteRectangle bytes = GetBytesOf(format, box);
    return {GetSlice(box.Front).From(bytes.x, bytes.y).address, pitch_, slicePitch_};
}

void CCpuCopy::Close(const D3DSUBRESOURCE& subresource) {
    if (!openCount_)
        return;
    if (isWritten_)
        Transfer(subresource, EDirection::ToAllocation);
    // Nothing records which lock was the writing one, so the flag holds until the last lock
    // closes.
    isWritten_ &= --openCount_ > 0;
}

void CCpuCopy::Transfer(const D3DSUBRESOURCE& subresource, EDirection direction) const {
    const SByteRectangle bytes = GetBytesOf(subresource.GetFormat(), region_);
    for (uint32_t slice = region_.Front; slice < region_.Back; ++slice) {
        // Set up for writing back; the other direction swaps the two.
        SRows to = subresource.GetRows(slice).From(bytes.x, bytes.y);
        SRows from = GetSlice(slice).From(bytes.x, bytes.y);
        if (direction == EDirection::ToCopy)
            std::swap(to, from);
        CopyRows(subresource.GetFormat(), to, from, bytes.width, bytes.height);
    }
}

} // namespace D3d
