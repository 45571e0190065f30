// Which outputs of the geometry stage are written into which buffers, and which stream goes on to
// be drawn. Without a geometry shader it also says what the vertices look like that are passed on.
//
// Its maker fills it; from then on the geometry program and the state processor only read it.
//
// No caller reaches this: Direct3D 9 has no stream output.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "containers/dynamic_array.h"
#include "dovr3d/il/shader_declarations.h"
#include "dovr3d/shaders/geometry_shader.h"

namespace Dovr3D {

struct SStreamOutputDeclaration {
    // Stands for `reg` where the buffer has room that no register fills.
    static constexpr uint32_t kHole = ~0u;

    uint32_t buffer = 0;
    uint32_t reg = 0;
    uint32_t componentMask = 0;
    uint32_t stream = 0;
};

class CStreamOutput final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kBufferCount = 4;
    static constexpr uint32_t kNoStream = ~0u;

    // Strides are in bytes. More than four of them are refused.
    static uint32_t Create(uint32_t declarationCount, std::span<const uint32_t> strides,
        uint32_t rasterizedStream, CStreamOutput*& out) {
        return CreateObject(out, declarationCount, strides, rasterizedStream);
    }
    CStreamOutput(
        uint32_t declarationCount, std::span<const uint32_t> strides, uint32_t rasterizedStream);
    uint32_t Initialize();

    uint32_t SetDeclaration(uint32_t index, const SStreamOutputDeclaration& declaration);
    void AddInputElement(uint32_t reg, EShaderUsage usage, uint32_t mask);
    void AddOutputElement(uint32_t reg, EShaderUsage usage, uint32_t mask);
    void SetRasterizedStream(uint32_t stream) { rasterizedStream_ = stream; }

    std::span<const SStreamOutputDeclaration> GetDeclarations() const {
        return {declarations_.begin(), declarations_.GetSize()};
    }
    // Counts the declarations that are no holes.
    uint32_t GetRegisteredDeclarationCount() const;
    const CShaderInputDecl& GetInputDecl() const { return inputs_; }
    const CShaderOutputDecl& GetOutputDecl() const { return outputs_; }
    // The shader reads the primitive's number, which has no register.
    bool HasSpecialInput() const { return hasSpecialInput_; }
    uint32_t GetRasterizedStream() const { return rasterizedStream_; }
    uint32_t GetBufferStride(uint32_t buffer) const {
        return buffer < kBufferCount ? strides_[buffer] : 0;
    }
    bool IsBufferUsed(uint32_t buffer) const {
        return buffer < kBufferCount && usedBuffers_ >> buffer & 1;
    }
    uint32_t GetUsedBufferCount() const;
    // Whether the elements lie side by side in their buffers, whose strides then count.
    bool IsSingleBuffer(bool allowsStrided) const {
        return usedBuffers_ == 1 || (allowsStrided && strideCount_ > 1);
    }

private:
    const uint32_t declarationCount_;
    const size_t strideCount_;
    uint32_t rasterizedStream_;
    std::array<uint32_t, kBufferCount> strides_{};
    uint32_t usedBuffers_ = 0;
    bool hasSpecialInput_ = false;
    Ktl::CDynamicArray<SStreamOutputDeclaration, CAllocator> declarations_;
    CShaderInputDecl inputs_{204};
    CShaderOutputDecl outputs_{34};
};

inline CStreamOutput* GetStreamOutput(const CGeometryShader& shader) {
    return static_cast<CStreamOutput*>(shader.GetStreamOutput());
}

// A shader without instructions is there only to carry its stream output.
inline bool OnlyStreamsOut(const CGeometryShader& shader) {
    return shader.IsEmpty();
}

} // namespace Dovr3D
