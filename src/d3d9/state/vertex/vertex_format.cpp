/*
 * Translates a declaration once, on construction, into the hardware layer's elements, and answers
 * lookups by semantic from a table. The constructor fills elements_ in declaration order and
 * enters each element's place in places_; Find reads that table instead of searching. The used
 * streams and vertex sizes are gathered in the same pass, for the code that binds or copies
 * vertices.
 */
#include "d3d9/state/vertex/vertex_format.h"

#include <algorithm>

#include "d3d9/shaders/declared_usage.h"
#include "dovr3d/runtime/resources/surface_format.h"
#include "platform/d3d_states.h"

namespace D3d {
namespace {

using Format = Dovr3D::ESurfaceFormat;

struct SElementType {
    Format format;
    uint32_t size;
};
// Serves type 14 and the types past the table's end, and counts as 4 bytes in the vertex size.
constexpr SElementType kUnknownType = {Format::R32G32B32A32Float, 4};
// The hardware layer's format and the size of each D3DDECLTYPE.
constexpr SElementType kTypes[] = {{Format::R32Float, 4}, {Format::R32G32Float, 8},
    {Format::R32G32B32Float, 12}, {Format::R32G32B32A32Float, 16}, {Format::B8G8R8A8Unorm, 4},
    {Format::R8G8B8A8Uscaled, 4}, {Format::R16G16Sscaled, 4}, {Format::R16G16B16A16Sscaled, 8},
    {Format::R8G8B8A8Unorm, 4}, {Format::R16G16Snorm, 4}, {Format::R16G16B16A16Snorm, 8},
    {Format::R16G16Unorm, 4}, {Format::R16G16B16A16Unorm, 8}, {Format::R10G10B10X2Uscaled, 4},
    kUnknownType, {Format::R16G16Float, 4}, {Format::R16G16B16A16Float, 8}};

} // namespace

CVertexFormat::CVertexFormat(std::span<const D3DDDIVERTEXELEMENT> declaration) {
    for (const auto& element :
        declaration.first(std::min<size_t>(declaration.size(), kMaxElementCount))) {
        // Comes before the check below, so even an element that is left out marks the format as
        // pre-transformed.
        isPreTransformed_ |= element.Usage == D3DDECLUSAGE_POSITIONT && element.UsageIndex == 0;
        if (element.Stream >= kStreamCount || element.UsageIndex >= kUsageIndexCount)
            continue;
        const Dovr3D::EShaderUsage usage = ConvertDeclaredUsage(element.Usage, element.UsageIndex);
        const auto [format, size] =
            element.Type < std::size(kTypes) ? kTypes[element.Type] : kUnknownType;
        elements_[count_++] = {
            usage, element.UsageIndex, format, element.Stream, element.Offset, true};
        // count_ has already moved on, so it is the place plus one. If two elements share a
        // semantic, both stay in elements_, but Find answers the later one.
        places_[uint32_t(usage)][element.UsageIndex] = count_;
        usedStreams_ |= 1u << element.Stream;
        // Three floats at offset 0 make this 12, and a colour at offset 12 makes it 16. The order
        // of the elements doesn't matter.
        vertexSizes_[element.Stream] =
            std::max(vertexSizes_[element.Stream], element.Offset + size);
    }
}

Dovr3D::SVertexElement CVertexFormat::Find(const SShaderSemantic& semantic) const {
    const auto usage = uint32_t(semantic.usage);
    if (!semantic.isUsed || semantic.usage == Dovr3D::EShaderUsage::Unknown ||
        usage >= kUsageCount || semantic.usageIndex >= kUsageIndexCount)
        return {};
    const uint32_t place = places_[usage][semantic.usageIndex];
    return place ? elements_[place - 1] : Dovr3D::SVertexElement{};
}

} // namespace D3d
