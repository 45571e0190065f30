#include "simulator/gpu/vertex_fetch.h"

namespace sim {
namespace {

enum EComponent : uint32_t {
    kNothing,
    kSource,
    kZero,
    kOne,
    kIntegerOne,
    kVertexIndex,
    kInstanceIndex
};

constexpr uint32_t kMostVertices = 1 << 24;

uint32_t ComponentOf(uint32_t components, uint32_t channel) {
    return Bits(components, 30 - 4 * channel, 28 - 4 * channel);
}

} // namespace

SDraw SDraw::Decode(const std::vector<uint32_t>& w, uint32_t generation) {
    const bool isSixth = generation == kGeneration6;
    if (isSixth ? Bit(w[0], 9) : Bit(w[0], 10) || Bit(w[0], 8) || Bit(w[1], 9))
        Refuse("a draw that depends on registers");
    const uint32_t* numbers = &w[isSixth ? 1 : 2];
    if (uint64_t{numbers[0]} * numbers[2] > kMostVertices)
        Refuse("a draw of ", numbers[0], " vertices in ", numbers[2], " instances");
    return {isSixth ? Bits(w[0], 14, 10) : Bits(w[1], 5, 0), isSixth ? Bit(w[0], 15) : Bit(w[1], 8),
        numbers[0], numbers[1], numbers[2], numbers[3], numbers[4]};
}

CVertexFetch::CVertexFetch(const SDrawContext& context, const SDraw& draw)
    : context_(context), draw_(draw) {
    const SDrawContext::Words& layout = context.Get(ECommand::SetVertexLayout);
    for (size_t i = 1; i + 1 < layout.size(); i += 2) {
        const bool isEdgeFlag = Bit(layout[i], 15);
        if (Bit(layout[i], 25) && !isEdgeFlag)
            elements_.push_back(DecodeElement(layout[i], layout[i + 1]));
    }
}

SRegion CVertexFetch::Range(uint32_t first, uint32_t last, const char* name) const {
    const uint32_t size = last + 1 - first;
    if (!first || !size)
        return {};
    return context_.memory.From(first, name, ECache::Vertices).First(size);
}

CVertexFetch::SElement CVertexFetch::DecodeElement(uint32_t source, uint32_t components) const {
    bool reads = false;
    for (uint32_t channel = 0; channel < 4; ++channel)
        reads |= ComponentOf(components, channel) == kSource;
    if (!reads)
        return {.buffer = {}, .components = components};
    const SDrawContext::Words& buffer =
        context_.Get(ECommand::BindVertexBuffers, Bits(source, 31, 26));
    const bool isNull = Bit(buffer[0], 13);
    if (!isNull && !context_.IsSixth() && !Bit(buffer[0], 14))
        Refuse("vertex buffer ", Bits(source, 31, 26), " does not say that its address is given");
    return {&FormatOf(Bits(source, 24, 16)),
        Range(isNull ? 0 : buffer[1], buffer[2], "a vertex buffer"), Bits(source, 10, 0),
        Bits(buffer[0], 11, 0), Bit(buffer[0], 20), buffer[3], components};
}

std::vector<uint32_t> CVertexFetch::Indices() const {
    std::vector<uint32_t> indices(draw_.vertexCount);
    if (!draw_.isIndexed) {
        for (uint32_t i = 0; i < indices.size(); ++i)
            indices[i] = draw_.first + i;
        return indices;
    }
    const SDrawContext::Words& w = context_.Get(ECommand::BindIndexBuffer);
    const uint32_t size = 1 << Bits(w[0], 9, 8);
    if (!w[1] || w[1] % size || size > 4)
        Refuse("indices of ", size, " bytes at address ", std::hex, w[1]);
    const SRegion buffer = Range(w[1], w[2], "the index buffer");
    for (uint32_t i = 0; i < indices.size(); ++i) {
        const uint64_t offset = (uint64_t{draw_.first} + i) * size;
        if (offset + size <= buffer.bytes.size())
            std::memcpy(&indices[i], buffer.Read(offset, size), size);
        indices[i] += draw_.baseVertex;
    }
    return indices;
}

Vertex CVertexFetch::Fetch(uint32_t index, uint32_t instance) const {
    Vertex vertex;
    vertex.reserve(elements_.size());
    for (const SElement& element : elements_) {
        const uint32_t number =
            !element.isPerInstance
                ? index
                : draw_.firstInstance + (element.stepRate ? instance / element.stepRate : 0);
        const uint64_t offset = uint64_t{number} * element.stride + element.offset;
        Vector4 source = {}, row;
        if (element.format && offset + element.format->bytes <= element.buffer.bytes.size())
            source = element.format->Decode(element.buffer.Read(offset, element.format->bytes));
        for (uint32_t channel = 0; channel < 4; ++channel) {
            switch (ComponentOf(element.components, channel)) {
            case kSource:
                row[channel] = source[channel];
                break;
            case kZero:
                row[channel] = 0;
                break;
            case kOne:
                row[channel] = 1;
                break;
            case kIntegerOne:
                row[channel] = AsFloat(1);
                break;
            case kVertexIndex:
                row[channel] = AsFloat(index - (draw_.isIndexed ? draw_.baseVertex : draw_.first));
                break;
            case kInstanceIndex:
                row[channel] = AsFloat(instance);
                break;
            default:
                row[channel] = AsFloat(kUndefined);
            }
        }
        vertex.push_back(row);
    }
    return vertex;
}

} // namespace sim
