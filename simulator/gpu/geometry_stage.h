// Runs the geometry kernel, on one primitive at a time.
#pragma once

#include "simulator/gpu/shader_stage.h"
#include "simulator/gpu/topology.h"

namespace sim {

class CGeometryStage {
public:
    static bool IsEnabled(const SDrawContext& context);

    explicit CGeometryStage(const SDrawContext& context);

    // The primitives that Shade answers are valid until the next call.
    std::vector<SPrimitive> Shade(const SPrimitive& primitive);

private:
    struct SEmitted {
        Vertex vertex;
        uint32_t topology = 0;
        bool endsStrip = false;
    };

    void WriteVertex(const eu::SMessage& message);
    void WriteEntry(const eu::SMessage& message);
    void CutEntry(uint32_t vertexCount);
    void StoreRow(uint32_t row, const Vector4& value);

    const SDrawContext& context_;
    const SDrawContext::Words& words_;
    CShaderStage stage_;
    SKernel& kernel_;
    Vertex entry_;
    std::vector<SEmitted> emitted_;
};

} // namespace sim
