#include "d3d9/resources/resource.h"

#include <algorithm>

#include "containers/release.h"
#include "d3d9/device/device.h"
#include "surface_layout/resource_info.h"

namespace D3d {

D3DRESOURCE::~D3DRESOURCE() {
    delete[] subresources_;
    delete[] allocations_;
}

void D3DRESOURCE::Release(D3DRESOURCE* resource) {
    Dovr3D::SafeRelease(resource);
}

bool D3DRESOURCE::IsStereo() const {
    return allocations_->info && (allocations_->info->tex.flags.usage & SarqUsage::kStereo);
}

D3DSUBRESOURCE* D3DRESOURCE::FindCubeSubresource(uint32_t face, uint32_t mipLevel) const {
    if (kind_ != EResourceKind::Cube)
        face = 0;
    return face < kFaceCount && mipLevel < mipCount_ ? GetSubresource(face * mipCount_ + mipLevel)
                                                     : nullptr;
}

void D3DRESOURCE::MarkUsed(EGpuUse use) const {
    const uint32_t batch = device_.GetSubmissionCount();
    for (D3DALLOCATION& allocation : GetAllocations())
        allocation.MarkUsed(use, batch);
}

bool D3DRESOURCE::IsAnySubresourceBusy(EGpuUse use) const {
    const uint32_t batch = device_.GetSubmissionCount();
    return std::ranges::any_of(GetAllocations(),
        [&](const D3DALLOCATION& allocation) { return allocation.IsBusy(use, batch); });
}

void D3DRESOURCE::SetColorKey(uint32_t key) {
    colorKey_ = key;
    colorKeyRange_ = ColorKeyToArgb(key, format_.surfaceFormat);
    hasColorKey_ = true;
}

void D3DRESOURCE::SetOverlayColorControls(const D3DDDI_OVERLAYCOLORCONTROLS& controls) {
    using Controls = D3DDDI_OVERLAYCOLORCONTROLS;
    // The colour controls in the order of their flags.
    constexpr INT Controls::*kValues[] = {&Controls::Brightness, &Controls::Contrast,
        &Controls::Hue, &Controls::Saturation, &Controls::Sharpness, &Controls::Gamma,
        &Controls::ColorEnable};
    for (uint32_t i = 0; i < std::size(kValues); ++i) {
        if (controls.Flags.Value & 1u << i) {
            colorControls_.*kValues[i] = controls.*kValues[i];
            colorControls_.Flags.Value |= 1u << i;
        }
    }
}

} // namespace D3d
