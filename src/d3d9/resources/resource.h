// The object behind the runtime's resource handle.
#pragma once

#include <cstdint>
#include <span>

#include "containers/dynamic_array.h"
#include "d3d9/resources/color_conversion.h"
#include "d3d9/resources/subresource.h"
#include "platform/d3dddi_resources.h"

namespace D3d {

class CQuery;
class LH_D3DDEVICE;

enum class EResourceKind : uint32_t {
    Surface = 2,
    Volume = 3,
    Cube = 4,
    IndexBuffer = 6,
    VertexBuffer = 7,
};

// Owns its allocations' records, its subresources and the resources that stand in for it. A
// resource is made by CreateResourceInternal and ended by DestroyResourceNow (resource_lifetime.h);
// references keep only the object alive beyond that.
class D3DRESOURCE final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kFaceCount = 6;

    // Resources that stand in for this one. They are made on demand and go with it.
    struct SStandIns {
        // A linear copy in video memory: for a tiled surface that is locked, for a surface in
        // system memory that the GPU must read, and for a surface that is copied onto itself.
        D3DRESOURCE* companionCopy = nullptr;
        // The surface that is scanned out for a rotated primary.
        D3DRESOURCE* rotationPartner = nullptr;
        // A copy of a multisampled surface with one sample.
        D3DRESOURCE* multisampleShadow = nullptr;
        // A copy as high as whole macroblocks, for the video engine.
        D3DRESOURCE* wholePicture = nullptr;
        // Set only in a copy that serves as another resource's wholePicture: that other resource.
        D3DRESOURCE* shownPicture = nullptr;
    };

    static D3DRESOURCE* FromHandle(HANDLE handle) { return static_cast<D3DRESOURCE*>(handle); }

    explicit D3DRESOURCE(LH_D3DDEVICE& device) : device_(device) { IncRefCount(); }
    ~D3DRESOURCE() override;
    void AddRef() { IncRefCount(); } // No caller reaches this.
    // Gives one reference back. Ignores null.
    static void Release(D3DRESOURCE* resource);

    LH_D3DDEVICE& GetDevice() const { return device_; }
    // Null for the driver's own resources and for those that may be cached.
    HANDLE GetRuntimeHandle() const { return runtimeHandle_; }
    // The arguments that the resource was made with. For an opened resource, what its allocation
    // tells of them.
    const D3DDDIARG_CREATERESOURCE& GetCreateArgs() const { return arguments_; }

    // ---- What kind of resource it is

    EResourceKind GetKind() const { return kind_; }
    bool IsBuffer() const { return kind_ >= EResourceKind::IndexBuffer; }
    const SFormat& GetFormat() const { return format_; }
    bool IsInSystemMemory() const { return arguments_.Pool == D3DDDIPOOL_SYSTEMMEM; }
    // Whether the resource was made with any of these D3DDDI_RESOURCEFLAGS.
    bool HasFlag(uint32_t flags) const { return arguments_.Flags.Value & flags; }
    bool IsOverlay() const { return HasFlag(D3DDDI_RESOURCEFLAGS::Overlay); }
    bool GeneratesMipmaps() const { return HasFlag(D3DDDI_RESOURCEFLAGS::AutogenMipmap); }
    bool IsShared() const { return isOpened_ || HasFlag(D3DDDI_RESOURCEFLAGS::SharedResource); }
    bool IsOpened() const { return isOpened_; }
    // A render target that stores nothing.
    bool IsNullTarget() const { return arguments_.Format == FourCc("NULL"); }
    bool IsMultisampled() const { return arguments_.MultisampleType > 0; }
    bool IsStereo() const;
    // Whether others may write the resource at any time: the overlay, another device, the media
    // side.
    bool IsWrittenUnseen() const { return isKnownToMedia_ || IsOverlay() || IsShared(); }
    void NoteKnownToMedia() { isKnownToMedia_ = true; }
    D3DDDI_ROTATION GetRotation() const { return rotation_; }
    bool IsRotated() const { return rotation_ != D3DDDI_ROTATION_IDENTITY; }
    void SetRotation(D3DDDI_ROTATION rotation) { rotation_ = rotation; }

    // ---- Its allocations and subresources. There is at least one of each.

    uint32_t GetMipCount() const { return mipCount_; }
    std::span<D3DALLOCATION> GetAllocations() const { return {allocations_, allocationCount_}; }
    // The subresources, face after face, each face with all its levels.
    std::span<D3DSUBRESOURCE> GetSubresources() const { return {subresources_, subresourceCount_}; }
    D3DSUBRESOURCE& GetFirstSubresource() const { return *subresources_; }
    // GetSubresource, FindSubresource and FindCubeSubresource answer null for a subresource that
    // doesn't exist.
    D3DSUBRESOURCE* GetSubresource(uint32_t index) const {
        return index < subresourceCount_ ? subresources_ + index : nullptr;
    }
    // The index is the runtime's, which knows only the first level of generated mipmaps.
    D3DSUBRESOURCE* FindSubresource(uint32_t runtimeIndex) const {
        return GetSubresource(MapCubeFaceIndex(runtimeIndex));
    }
    // A resource that is no cube ignores the face.
    D3DSUBRESOURCE* FindCubeSubresource(uint32_t face, uint32_t mipLevel) const;
    uint32_t MapCubeFaceIndex(uint32_t runtimeIndex) const {
        const bool isFace =
            kind_ == EResourceKind::Cube && GeneratesMipmaps() && runtimeIndex < kFaceCount;
        return isFace ? runtimeIndex * mipCount_ : runtimeIndex;
    }
    uint32_t GetIndexOf(const D3DSUBRESOURCE& subresource) const {
        return &subresource - subresources_;
    }
    SStandIns& GetStandIns() { return standIns_; }
    const SStandIns& GetStandIns() const { return standIns_; }

    // ---- Use by the batch that is being written, of all subresources

    void MarkUsed(EGpuUse use) const;
    bool IsAnySubresourceBusy(EGpuUse use) const;

    // ---- What others keep with the resource

    // Sets the colour key and enables it.
    void SetColorKey(uint32_t key);
    void EnableColorKey(bool isEnabled) { hasColorKey_ = isEnabled; }
    bool HasColorKey() const { return hasColorKey_; }
    uint32_t GetColorKey() const { return colorKey_; } // No caller reaches this.
    SColorKeyRange GetColorKeyRange() const { return colorKeyRange_; }

    // The structure of the decoded picture that the resource holds; copies carry it along.
    uint32_t GetContentTag() const { return contentTag_; }
    void SetContentTag(uint32_t tag) { contentTag_ = tag & 0xF; }

    // A resource in the format of a tool's query stands for that query; see query_resource.h.
    struct SQueryState {
        CQuery* query = nullptr;
        bool isBegun = false;
    };
    SQueryState& GetQueryState() { return queryState_; }

    // Takes the values whose flags are set in `controls`.
    void SetOverlayColorControls(const D3DDDI_OVERLAYCOLORCONTROLS& controls);
    const D3DDDI_OVERLAYCOLORCONTROLS& GetOverlayColorControls() const { return colorControls_; }

private:
    friend class CResourceBuilder;

    LH_D3DDEVICE& device_;
    HANDLE runtimeHandle_ = nullptr;
    D3DDDIARG_CREATERESOURCE arguments_ = {};
    Ktl::CDynamicArray<D3DDDI_SURFACEINFO, CAllocator> surfaces_;

    EResourceKind kind_ = EResourceKind::Surface;
    SFormat format_;
    bool isOpened_ = false;
    bool isKnownToMedia_ = false;
    D3DDDI_ROTATION rotation_ = D3DDDI_ROTATION_IDENTITY;

    uint32_t mipCount_ = 1;
    D3DALLOCATION* allocations_ = nullptr;
    uint32_t allocationCount_ = 0;
    D3DSUBRESOURCE* subresources_ = nullptr;
    uint32_t subresourceCount_ = 0;
    SStandIns standIns_;

    bool hasColorKey_ = false;
    uint32_t colorKey_ = 0;
    SColorKeyRange colorKeyRange_;
    uint32_t contentTag_ = 0;
    SQueryState queryState_;
    D3DDDI_OVERLAYCOLORCONTROLS colorControls_ = {};
};

inline const SFormat& D3DSUBRESOURCE::GetFormat() const {
    return resource_->GetFormat();
}

} // namespace D3d
