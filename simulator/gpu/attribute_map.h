// Which row of a vertex feeds which input of the pixel kernel, and how it is interpolated.
#pragma once

#include "simulator/gpu/fragments.h"
#include "simulator/gpu/topology.h"

namespace sim {

class CAttributeMap {
public:
    explicit CAttributeMap(const SDrawContext& context);

    // Sets up the attributes of a primitive. On the sprite of a point, u and v are the coordinates.
    std::vector<SAttribute> SetUp(const SPrimitive& primitive, const Vertex& provoking) const;

private:
    Vector4 Value(uint32_t attribute, const Vertex& vertex) const;

    uint32_t control_;
    const uint32_t* entries_; // behind them stand the masks of sprites, flat values and wrapping
};

} // namespace sim
