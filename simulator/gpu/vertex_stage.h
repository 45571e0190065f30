// Runs the vertex kernel, on two vertices at a time.
#pragma once

#include <optional>

#include "simulator/gpu/shader_stage.h"

namespace sim {

// Answers a vertex's row. One that nobody has written holds kUndefined.
const Vector4& RowOf(const Vertex& vertex, size_t row);

class CVertexStage {
public:
    explicit CVertexStage(const SDrawContext& context);

    // Runs the vertex kernel on all vertices. Without a kernel they stay as they are.
    void Shade(std::span<Vertex> vertices);

private:
    void ShadePair(std::span<Vertex> pair);
    void Write(const eu::SMessage& message, std::span<Vertex> pair) const;

    const SDrawContext& context_;
    const SDrawContext::Words& words_;
    uint32_t entryRows_ = 0;
    std::optional<CShaderStage> stage_;
    SKernel* kernel_ = nullptr;
    CPayload payload_;
    uint32_t firstInput_ = 0;
};

} // namespace sim
