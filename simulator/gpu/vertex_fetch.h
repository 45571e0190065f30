// Reads indices and vertices from their buffers.
#pragma once

#include "simulator/gpu/draw_context.h"
#include "simulator/gpu/format.h"

namespace sim {

// What the primitive command says of a draw.
struct SDraw {
    static SDraw Decode(const std::vector<uint32_t>& words, uint32_t generation);

    uint32_t topology = 0;
    bool isIndexed = false;
    uint32_t vertexCount = 0, first = 0;
    uint32_t instanceCount = 0, firstInstance = 0;
    uint32_t baseVertex = 0;
};

class CVertexFetch {
public:
    CVertexFetch(const SDrawContext& context, const SDraw& draw);

    // Answers the number of each vertex of the draw.
    std::vector<uint32_t> Indices() const;
    // Reads a vertex, a row for each element. What lies behind a buffer's last byte is 0.
    Vertex Fetch(uint32_t index, uint32_t instance) const;

private:
    struct SElement {
        const SFormat* format = nullptr; // the format of the element; null if it reads no buffer
        SRegion buffer;
        uint32_t offset = 0, stride = 0;
        bool isPerInstance = false;
        uint32_t stepRate = 0;
        uint32_t components = 0;
    };

    SElement DecodeElement(uint32_t source, uint32_t components) const;
    SRegion Range(uint32_t first, uint32_t last, const char* name) const;

    const SDrawContext& context_;
    const SDraw& draw_;
    std::vector<SElement> elements_;
};

} // namespace sim
