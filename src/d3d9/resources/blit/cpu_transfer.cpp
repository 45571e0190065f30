#include "d3d9/resources/blit/cpu_transfer.h"

#include <bit>
#include <cstring>

#include "d3d9/resources/locking/resource_lock.h"
#include "d3d9/resources/resource.h"
#include "platform/results.h"

namespace D3d {

namespace {

template <class Work>
HRESULT WithBothLocked(const SCopiedPart& source, const SCopiedPart& destination, Work work) {
    CScopedLock from(source.subresource, D3DDDICB_LOCKFLAGS::ReadOnly);
    if (!from)
        return E_FAIL;
    CScopedLock to(destination.subresource, 0);
    if (!to)
        return E_FAIL;
    work();
    return to.Unlock() && from.Unlock() ? S_OK : E_FAIL;
}

constexpr uint32_t kDepthBits = 0x00FFFFFF;

// The depth as a fraction of 32 bits.
uint32_t FromFloat(uint32_t bits) {
    const float depth = std::bit_cast<float>(bits);
    return depth >= 1 ? UINT32_MAX : depth > 0 ? static_cast<uint32_t>(depth * 0x1p32) : 0;
}

uint32_t ToFloat(uint32_t fraction) {
    return std::bit_cast<uint32_t>(static_cast<float>(fraction * 0x1p-32));
}

struct SDepthConversion {
    D3DDDIFORMAT to;
    D3DDDIFORMAT from;
    uint32_t (*convert)(uint32_t value);
    // The bits of the destination that the conversion leaves alone.
    uint32_t keptBits = 0;
};

// X8D24 is converted as S8D24 is.
constexpr SDepthConversion kDepthConversions[] = {
    {D3DDDIFMT_D16_LOCKABLE, D3DDDIFMT_S8D24, [](uint32_t v) { return v >> 8; }},
    {D3DDDIFMT_D16_LOCKABLE, D3DDDIFMT_D16, [](uint32_t v) { return v; }},
    {D3DDDIFMT_D32F_LOCKABLE, D3DDDIFMT_S8D24, [](uint32_t v) { return ToFloat(v << 8); }},
    {D3DDDIFMT_D32F_LOCKABLE, D3DDDIFMT_D16, [](uint32_t v) { return ToFloat(v | v << 16); }},
    {D3DDDIFMT_D32_LOCKABLE, D3DDDIFMT_S8D24, [](uint32_t v) { return (v >> 8 & 0xFF) | v << 8; }},
    {D3DDDIFMT_D32_LOCKABLE, D3DDDIFMT_D16, [](uint32_t v) { return v | v << 16; }},
    {D3DDDIFMT_S8_LOCKABLE, D3DDDIFMT_S8D24, [](uint32_t v) { return v >> 24; }},
    {D3DDDIFMT_S8D24, D3DDDIFMT_D16_LOCKABLE, [](uint32_t v) { return v >> 8 | v << 8; },
        ~kDepthBits},
    {D3DDDIFMT_S8D24, D3DDDIFMT_D32F_LOCKABLE, [](uint32_t v) { return FromFloat(v) >> 8; },
        ~kDepthBits},
    {D3DDDIFMT_S8D24, D3DDDIFMT_D32_LOCKABLE, [](uint32_t v) { return v >> 8; }, ~kDepthBits},
    {D3DDDIFMT_S8D24, D3DDDIFMT_S8_LOCKABLE, [](uint32_t v) { return v << 24; }, kDepthBits},
    {D3DDDIFMT_D16, D3DDDIFMT_D16_LOCKABLE, [](uint32_t v) { return v; }},
    {D3DDDIFMT_D16, D3DDDIFMT_D32F_LOCKABLE, [](uint32_t v) { return FromFloat(v) >> 16; }},
    {D3DDDIFMT_D16, D3DDDIFMT_D32_LOCKABLE, [](uint32_t v) { return v >> 16; }},
};

const SDepthConversion* FindDepthConversion(D3DDDIFORMAT from, D3DDDIFORMAT to) {
    const bool isOfStencil = from == D3DDDIFMT_S8_LOCKABLE || to == D3DDDIFMT_S8_LOCKABLE;
    const auto matches = [&](D3DDDIFORMAT format, D3DDDIFORMAT listed) {
        return format == listed ||
               (format == D3DDDIFMT_X8D24 && listed == D3DDDIFMT_S8D24 && !isOfStencil);
    };
    for (const SDepthConversion& conversion : kDepthConversions) {
        if (matches(from, conversion.from) && matches(to, conversion.to))
            return &conversion;
    }
    return nullptr;
}

SRows GetRowsOf(const SCopiedPart& part) {
    const SByteRectangle bytes = GetBytesOf(part.subresource.GetFormat(), part.rectangle);
    return part.subresource.GetRows(part.slice).From(bytes.x, bytes.y);
}

} // namespace

HRESULT CopyRectCpu(const SCopiedPart& source, const SCopiedPart& destination) {
    return WithBothLocked(source, destination, [&] {
        const SFormat& format = source.subresource.GetFormat();
        for (uint32_t plane = 0; plane < format.GetPlaneCount(); ++plane) {
            const auto [from, to] = SCopiedBytes(source, destination, plane);
            CopyRows(format,
                destination.subresource.GetRows(destination.slice, plane).From(to.x, to.y),
                source.subresource.GetRows(source.slice, plane).From(from.x, from.y), from.width,
                from.height);
        }
    });
}

HRESULT ConvertLockableDepth(const SCopiedPart& source, const SCopiedPart& destination) {
    const SFormat& fromFormat = source.subresource.GetFormat();
    const SFormat& toFormat = destination.subresource.GetFormat();
    const SDepthConversion* conversion = FindDepthConversion(fromFormat.format, toFormat.format);
    if (!conversion)
        return E_NOTIMPL;
    return WithBothLocked(source, destination, [&] {
        const SRows from = GetRowsOf(source), to = GetRowsOf(destination);
        const uint32_t fromSize = fromFormat.GetUnitSize(), toSize = toFormat.GetUnitSize();
        for (LONG y = 0; y < GetHeight(source.rectangle); ++y) {
            for (LONG x = 0; x < GetWidth(source.rectangle); ++x) {
                uint32_t value = 0, old = 0;
                uint8_t* texel = to.From(x * toSize, y).address;
                std::memcpy(&value, from.From(x * fromSize, y).address, fromSize);
                std::memcpy(&old, texel, toSize);
                value = conversion->convert(value) | (old & conversion->keptBits);
                std::memcpy(texel, &value, toSize);
            }
        }
    });
}

} // namespace D3d
