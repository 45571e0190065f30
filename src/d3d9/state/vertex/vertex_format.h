// A vertex declaration in the hardware layer's terms.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/object.h"
#include "d3d9/shaders/shader_semantic.h"
#include "dovr3d/runtime/state/pipeline_types.h"
#include "platform/d3dddi_state.h"

namespace D3d {

class CD3dVertexShader;

inline constexpr uint32_t kStreamCount = 16;

// References are counted: the declaration's handle holds one, and being in force another.
class CVertexFormat : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kMaxElementCount = 64;

    // Leaves out elements beyond kMaxElementCount, and those of streams or usage indices that don't
    // exist.
    explicit CVertexFormat(std::span<const D3DDDIVERTEXELEMENT> declaration);

    std::span<const Dovr3D::SVertexElement> GetElements() const {
        return {elements_.data(), count_};
    }
    // The element with this semantic; an unused one where the vertices have no such element.
    Dovr3D::SVertexElement Find(const SShaderSemantic& semantic) const;

    // Whether the positions are pixels already.
    bool IsPreTransformed() const { return isPreTransformed_; }
    // One bit for each stream.
    uint32_t GetUsedStreams() const { return usedStreams_; }
    // The bytes up to the end of the last element that is read from the stream.
    uint32_t GetVertexSize(uint32_t stream) const { return vertexSizes_[stream]; }

    // Hands pre-transformed vertices on where the hardware clips them only behind a shader. It
    // belongs to the declaration.
    CD3dVertexShader* passThroughShader = nullptr;

private:
    static constexpr uint32_t kUsageCount = 16; // the usages that a declaration can name
    static constexpr uint32_t kUsageIndexCount = 16;

    std::array<Dovr3D::SVertexElement, kMaxElementCount> elements_;
    uint32_t count_ = 0;
    // For each usage and usage index, one more than the place of the element that has them; 0 if
    // there is none.
    uint8_t places_[kUsageCount][kUsageIndexCount] = {};
    std::array<uint32_t, kStreamCount> vertexSizes_{};
    uint32_t usedStreams_ = 0;
    bool isPreTransformed_ = false;
};

} // namespace D3d
