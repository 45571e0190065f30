// Reads indices and vertices from their buffers.
#pragma once

#include "simulator/gpu/draw_context.h"
#include "simulator/gpu/format.h"

namespace sim {

// The primitive command.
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

    // The number of each vertex of the draw.
    std::vector<uint32_t> Indices() const;
    // A row for each element. What lies behind a buffer's last byte is 0.
    Vertex Fetch(uint32_t index, uint32_t instance) const;

private:
    struct SElement {
        const SFormat* format = nullptr; // null when it reads nothing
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
