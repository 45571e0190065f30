// The views of buffers: a range of bytes, and what it is read as.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/resources/surface_views.h"

namespace Dovr3D {

// The base of the buffer views, and itself the view of a plain typed buffer. The derived classes
// differ in the resource type they pass down, which fixes the unit of `extent`, and in the few
// fields they add.
class CBufferState : public CSurfaceState {
public:
    static uint32_t Create(ESurfaceFormat format, uint32_t offset, uint32_t extent,
        CResource* viewed, CBufferState*& out) {
        return CreateObject(out, EResourceType::Buffer, format, offset, extent, viewed);
    }
    CBufferState(EResourceType viewType, ESurfaceFormat viewFormat, uint32_t viewOffset,
        uint32_t viewExtent, CResource* viewed)
        : CSurfaceState(viewType, viewFormat, viewOffset, 0, viewed), extent(viewExtent) {}

    // The size of the range: in bytes, in constants for a constant buffer, in elements for a
    // structured buffer.
    uint32_t extent;
};

class CIndexBufferState final : public CBufferState {
public:
    // The inherited constructor takes the resource type as its first argument, so this method has
    // to name IndexBuffer itself.
    static uint32_t Create(ESurfaceFormat format, uint32_t offset, uint32_t extent,
        CResource* viewed, CIndexBufferState*& out) {
        return CreateObject(out, EResourceType::IndexBuffer, format, offset, extent, viewed);
    }
    using CBufferState::CBufferState;
};

// No caller reaches this.
class CRawBufferState final : public CBufferState {
public:
    static uint32_t Create(ESurfaceFormat format, uint32_t offset, uint32_t extent,
        CResource* viewed, CRawBufferState*& out) {
        return CreateObject(out, EResourceType::RawBuffer, format, offset, extent, viewed);
    }
    using CBufferState::CBufferState;
};

class CVertexBufferState final : public CBufferState {
public:
    // There is no format to give: the view passes Unknown down and carries the stride instead.
    static uint32_t Create(uint32_t stride, uint32_t offset, uint32_t extent, CResource* viewed,
        CVertexBufferState*& out) {
        return CreateObject(out, stride, offset, extent, viewed);
    }
    CVertexBufferState(
        uint32_t vertexStride, uint32_t viewOffset, uint32_t viewExtent, CResource* viewed)
        : CBufferState(
              EResourceType::VertexBuffer, ESurfaceFormat::Unknown, viewOffset, viewExtent, viewed),
          stride(vertexStride) {}

    uint32_t stride;
};

// `extent` counts constants of 16 bytes here, so a view of 256 constants covers 4096 bytes.
class CConstantBufferState final : public CBufferState {
public:
    static constexpr uint32_t kConstantSize = 16;
    static constexpr uint32_t kStageCount = 6;

    static uint32_t Create(
        uint32_t offset, uint32_t constantCount, CResource* viewed, CConstantBufferState*& out) {
        return CreateObject(out, offset, constantCount, viewed);
    }
    CConstantBufferState(uint32_t viewOffset, uint32_t constantCount, CResource* viewed)
        : CBufferState(EResourceType::ConstantBuffer, ESurfaceFormat::R32G32B32A32Float, viewOffset,
              constantCount, viewed) {
        // Each stage starts out seeing the whole range. With 64 constants, all six sizes become 64
        // beside offsets of 0. The array has no initializer of its own, so without this loop the
        // sizes would be undefined.
        for (uint32_t& size : stageSize)
            size = constantCount;
    }

    // The constants that each stage sees, by EShaderStage.
    uint32_t stageOffset[kStageCount] = {};
    // Counted in constants, like `extent`, but not tied to it: code that changes `extent` later
    // must also set the size of the stages that use the view, as CPrivateConstantBufferStream
    // does.
    uint32_t stageSize[kStageCount];
};

// `extent` counts elements here, not bytes. The counter is reached through a second view, which
// hangs on this one.
class CStructuredBufferState final : public CBufferState {
public:
    static uint32_t Create(ESurfaceFormat format, uint32_t offset, uint32_t elementCount,
        bool hasCounter, CResource* viewed, CStructuredBufferState*& out) {
        return CreateObject(out, format, offset, elementCount, hasCounter, viewed);
    }
    CStructuredBufferState(ESurfaceFormat viewFormat, uint32_t viewOffset, uint32_t elementCount,
        bool withCounter, CResource* viewed)
        : CBufferState(
              EResourceType::StructuredBuffer, viewFormat, viewOffset, elementCount, viewed),
          hasCounter(withCounter) {}
    // Leaves `counter` null on purpose. The counter's view belongs to the source and is destroyed
    // with it; a copied pointer would have two owners. The copy gets its own on first use. A field
    // added to this class must be copied here by hand.
    CStructuredBufferState(const CStructuredBufferState& source)
        : CBufferState(source), hasCounter(source.hasCounter) {}

    // Says only that a counter is wanted; `counter` may still be null while this is true.
    bool hasCounter;
    // The view of the counter. The state processor makes it on first use, and destroys it.
    CSurfaceState* counter = nullptr;
};

} // namespace Dovr3D
