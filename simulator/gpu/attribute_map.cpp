/*
 * Turns the vertices of a primitive into a base value and two differences for each input of the
 * pixel kernel. The constructor finds the mapping words for the generation; SetUp asks Value for
 * an attribute at each vertex that counts. entries_ points into the words of a command, so the map
 * must not outlive them.
 */
#include "simulator/gpu/attribute_map.h"

#include "simulator/gpu/vertex_stage.h"

namespace sim {
namespace {

constexpr uint32_t kMappedAttributes = 16;
constexpr uint32_t kSpriteMask = 8, kFlatMask = 9, kWrapMasks = 10;
constexpr Vector4 kConstants[] = {{0, 0, 0, 0}, {0, 0, 0, 1}, {1, 1, 1, 1}, {0, 0, 0, 0}};

// Answers the difference between two texture coordinates the shorter way round, as on a cylinder.
float Wrapped(float difference) {
    // From 0.9 to 0.1 the difference is −0.8, which becomes 0.2: the step goes across the seam.
    return difference > 0.5f ? difference - 1 : difference < -0.5f ? difference + 1 : difference;
}

} // namespace

CAttributeMap::CAttributeMap(const SDrawContext& context) {
    const SDrawContext::Words& w =
        context.Get(context.IsSixth() ? ECommand::ConfigureRasterizer : ECommand::MapPixelInputs);
    control_ = w[1];
    entries_ = &w[context.IsSixth() ? 8 : 2];
    if (Bits(control_, 27, 22) > 32)
        Refuse(Bits(control_, 27, 22), " attributes");
}

Vector4 CAttributeMap::Value(uint32_t attribute, const Vertex& vertex) const {
    // An unmapped attribute is its own entry: its number, below 32, leaves the constant bits clear
    // and selects the source of the same number.
    const bool isMapped = Bit(control_, 21) && attribute < kMappedAttributes;
    const uint32_t entry = isMapped ? entries_[attribute / 2] >> 16 * (attribute % 2) : attribute;
    const uint32_t source = Bits(entry, 4, 0);
    // Offset and length count pairs of rows. With offset 1 and length 2, sources 0 to 3 are rows 2
    // to 5.
    const bool isRead = source < 2 * Bits(control_, 15, 11);
    Vector4 value = RowOf(vertex, isRead ? 2 * Bits(control_, 9, 4) + source : vertex.size());
    for (uint32_t channel = 0; channel < 4; ++channel) {
        if (Bit(entry, 12 + channel))
            value[channel] = kConstants[Bits(entry, 10, 9)][channel];
    }
    return value;
}

std::vector<SAttribute> CAttributeMap::SetUp(
    const SPrimitive& primitive, const Vertex& provoking) const {
    const bool isPoint = primitive.shape == EShape::Point;
    std::vector<SAttribute> attributes(Bits(control_, 27, 22));
    for (uint32_t i = 0; i < attributes.size(); ++i) {
        SAttribute& attribute = attributes[i];
        if (isPoint && Bit(entries_[kSpriteMask], i)) {
            attribute = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 0, 1}};
            continue;
        }
        const bool isFlat = Bit(entries_[kFlatMask], i);
        attribute.base = Value(i, isFlat ? provoking : *primitive.vertices[0]);
        if (isFlat || isPoint)
            continue;
        // Lines come here too, so their third vertex pointer must be valid as well.
        const Vector4 second = Value(i, *primitive.vertices[1]),
                      third = Value(i, *primitive.vertices[2]);
        for (uint32_t channel = 0; channel < 4; ++channel) {
            // An attribute has four bits here, one for each channel. Channel 2 of attribute 9 is
            // bit 6 of the second mask word.
            const bool wraps =
                i < kMappedAttributes && Bit(entries_[kWrapMasks + i / 8], 4 * (i % 8) + channel);
            const auto step = [&](const Vector4& to) {
                const float difference = to[channel] - attribute.base[channel];
                return wraps ? Wrapped(difference) : difference;
            };
            attribute.alongU[channel] = step(second);
            attribute.alongV[channel] = step(third);
        }
    }
    return attributes;
}

} // namespace sim
