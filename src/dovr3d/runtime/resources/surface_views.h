// A view says how the hardware is to see a resource: as what, in which format, which levels, slices
// and faces of it. Each view holds a reference to its resource. The state processors encode the
// views, and keep what they encoded in them.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/resources/resource.h"

namespace Dovr3D {

namespace ViewFlags {
inline constexpr uint32_t kReadOnlyDepth = 1;
inline constexpr uint32_t kReadOnlyStencil = 2;
} // namespace ViewFlags

// What a view of a surface is made from. Each class of view reads the fields that it has itself.
struct SViewDescription {
    ESurfaceFormat format = ESurfaceFormat::Unknown;
    // Where the surface begins, in bytes from the start of the allocation.
    uint32_t offset = 0;
    // The size of level 0.
    uint32_t width = 1;
    uint32_t height = 1;
    // The ranges of levels and slices include their last member.
    uint32_t firstMip = 0;
    uint32_t lastMip = 0;
    uint32_t firstSlice = 0;
    uint32_t lastSlice = 0;
    // The face of a cube that is drawn into. Whoever reads a cube sees all faces.
    uint32_t face = 0;
    uint32_t lineStride = 0;
    uint32_t lineStrideOffset = 0;
    uint32_t xOffset = 0;
    uint32_t yOffset = 0;
    uint32_t viewFlags = 0;
};

class CSurfaceState : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kEncodingCount = 7;

    ~CSurfaceState() override;
    CSurfaceState& operator=(const CSurfaceState&) = delete;
    uint32_t Initialize() { return kSuccess; }

    // Makes a view like `source` of another resource, or of the same. It keeps the source alive.
    // No caller reaches this.
    template <class View>
    static uint32_t CreateDerived(View& source, CResource* viewed, View*& out) {
        const uint32_t result = CreateObject(out, source);
        if (out)
            out->DeriveFrom(source, viewed);
        return result;
    }

    bool IsBuffer() const { return type >= EResourceType::ConstantBuffer; }
    // Whether the view is a CSurface2DState, as the views of volumes and cubes are too.
    bool HasRows() const { return type >= EResourceType::Surface2D && type <= EResourceType::Cube; }

    const EResourceType type;
    ESurfaceFormat format;
    uint32_t bitsPerElement;
    uint32_t viewFlags;
    // The view itself, or the one that it was derived from.
    CSurfaceState* parent = this;
    // May be null. Change it with SetReference.
    CResource* resource = nullptr;
    // Whoever changes a view sets `changed`; the state processor clears it when it takes the view.
    bool changed = true;
    bool isBound = false;
    uint32_t offset;
    // Blocks of AllocateMemory that the state processors fill and the view frees.
    void* encodedState[kEncodingCount] = {};
    // Where the state stream last wrote the view, and as what.
    struct SWrittenSurface {
        uint64_t stamp = 0;
        uint32_t offset = 0;
        uint32_t words[12] = {};
    } written;

protected:
    CSurfaceState(EResourceType viewType, ESurfaceFormat viewFormat, uint32_t viewOffset,
        uint32_t flags, CResource* viewed);
    // Copies only the description, not what was encoded.
    CSurfaceState(const CSurfaceState& source);

private:
    void DeriveFrom(CSurfaceState& source, CResource* viewed);
};

class CSurface1DState : public CSurfaceState {
public:
    static uint32_t Create(
        const SViewDescription& description, CResource* viewed, CSurface1DState*& out) {
        return CreateObject(out, description, viewed);
    }
    CSurface1DState(const SViewDescription& description, CResource* viewed,
        EResourceType viewType = EResourceType::Surface1D);

    virtual SViewDescription Describe() const;

    uint32_t width;
    uint32_t firstMip;
    uint32_t lastMip;
    uint32_t firstSlice;
    uint32_t lastSlice;
};

class CSurface2DState : public CSurface1DState {
public:
    static uint32_t Create(
        const SViewDescription& description, CResource* viewed, CSurface2DState*& out) {
        return CreateObject(out, description, viewed);
    }
    CSurface2DState(const SViewDescription& description, CResource* viewed,
        EResourceType viewType = EResourceType::Surface2D);

    SViewDescription Describe() const override;

    uint32_t height;
    // lineStride is 1 when the view sees every second row; lineStrideOffset says which one of each
    // pair.
    uint32_t lineStride;
    uint32_t lineStrideOffset;
    // Where the view begins inside a tile, in elements and rows.
    uint32_t xOffset;
    uint32_t yOffset;
};

class CSurface3DState final : public CSurface2DState {
public:
    static uint32_t Create(
        const SViewDescription& description, CResource* viewed, CSurface3DState*& out) {
        return CreateObject(out, description, viewed);
    }
    CSurface3DState(const SViewDescription& description, CResource* viewed)
        : CSurface2DState(description, viewed, EResourceType::Surface3D) {}
};

class CSurfaceCubeState final : public CSurface2DState {
public:
    static uint32_t Create(
        const SViewDescription& description, CResource* viewed, CSurfaceCubeState*& out) {
        return CreateObject(out, description, viewed);
    }
    CSurfaceCubeState(const SViewDescription& description, CResource* viewed)
        : CSurface2DState(description, viewed, EResourceType::Cube), face(description.face) {}

    SViewDescription Describe() const override;

    uint32_t face;
};

// Makes a view of the class that `type` names, which is one of the four types of surfaces.
uint32_t CreateSurfaceView(EResourceType type, const SViewDescription& description,
    CResource* viewed, CSurface1DState*& out);

} // namespace Dovr3D
