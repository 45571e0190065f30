/*
 * Fills, for one hardware thread after another, the planes of thread numbers that a compute kernel
 * reads. The constructor settles the list of planes and the width of their numbers; GetSize and
 * Write both follow that list, so a buffer sized with the one fits what the other fills. Write
 * remembers the first number of the next call, so it must be called once for each hardware thread,
 * in their order.
 */
#include "dovr3d/runtime/state/streams/compute_payload.h"

#include <algorithm>
#include <cstring>

namespace Dovr3D {
namespace {

constexpr uint32_t kLinearIndex = 3;
constexpr uint32_t kChannelsOfHalfRegister = 8;

} // namespace

CChannelIdentifiers::CChannelIdentifiers(const SLayout& layout) : layout_(layout) {
    // GetIdentifier divides by these sizes, so an extent of 0 counts as 1.
    for (uint32_t& size : layout_.groupSize)
        size = std::max(size, 1u);

    const uint32_t stride = layout.isSixteenBits ? sizeof(uint16_t) : sizeof(uint32_t);
    if (layout.hasLinearIndex)
        planes_[planeCount_++] = {kLinearIndex, stride};
    for (uint32_t component = 0; component < 3; ++component) {
        if (layout.componentMask >> component & 1)
            planes_[planeCount_++] = {component, stride};
    }

    // Two planes of eight 16-bit numbers share a register. Where a plane has no partner to share
    // with, each of its numbers takes 32 bits.
    if (!layout.isSixteenBits || layout.channelCount != kChannelsOfHalfRegister)
        return;
    // Three planes take 32, 16 and 16 bytes: the first is widened and the others share a register.
    // The linear index shares with no single component, so both of those are widened.
    if (planeCount_ % 2 == 1)
        planes_[0].stride = sizeof(uint32_t);
    else if (planeCount_ == 2 && layout.hasLinearIndex)
        planes_[0].stride = planes_[1].stride = sizeof(uint32_t);
}

uint32_t CChannelIdentifiers::GetSize() const {
    uint32_t size = 0;
    for (uint32_t plane = 0; plane < planeCount_; ++plane)
        size += planes_[plane].stride * layout_.channelCount;
    return size;
}

void CChannelIdentifiers::Write(uint8_t* destination) {
    for (uint32_t index = 0; index < planeCount_; ++index) {
        const SPlane& plane = planes_[index];
        for (uint32_t channel = 0; channel < layout_.channelCount; ++channel) {
            uint32_t identifier = GetIdentifier(firstThread_ + channel, plane.component);
            // A widened plane thus holds the same 16-bit values as a narrow one.
            if (layout_.isSixteenBits)
                identifier &= UINT16_MAX;
            std::memcpy(destination, &identifier, plane.stride);
            destination += plane.stride;
        }
    }
    firstThread_ += layout_.channelCount;
}

// The channels behind the group's last thread begin again with its first.
uint32_t CChannelIdentifiers::GetIdentifier(uint32_t thread, uint32_t component) const {
    const auto [width, height, depth] = layout_.groupSize;
    const uint32_t x = thread % width;
    const uint32_t y = thread / width % height;
    const uint32_t z = thread / width / height % depth;
    // In a group of 4 by 2 by 1, thread 5 gets x 1, y 1, z 0 and the linear index (0 * 2 + 1) * 4
    // + 1 = 5; thread 8 gets zeros again.
    const uint32_t identifiers[] = {x, y, z, (z * height + y) * width + x};
    return identifiers[component];
}

} // namespace Dovr3D
