// A view of the hardware layer that the state processor has encoded, for as long as a CView holds
// it.
#pragma once

#include <cstdint>
#include <utility>

namespace Dovr3D {
class CPublicStateProcessor;
class CResource;
class CSurfaceState;
enum class EResourceType : uint32_t;
struct SViewDescription;
} // namespace Dovr3D

namespace D3d {

class CView {
public:
    CView() = default;
    // Takes over the caller's reference to the view, which may be null.
    CView(Dovr3D::CPublicStateProcessor& processor, Dovr3D::CSurfaceState* view);
    CView(Dovr3D::CPublicStateProcessor& processor, Dovr3D::EResourceType type,
        const Dovr3D::SViewDescription& description, Dovr3D::CResource& resource);
    CView(CView&& other) noexcept { *this = std::move(other); }
    CView& operator=(CView&& other) noexcept {
        std::swap(processor_, other.processor_);
        std::swap(view_, other.view_);
        return *this;
    }
    ~CView();

    // Null when the view could not be made.
    Dovr3D::CSurfaceState* Get() const { return view_; }
    explicit operator bool() const { return view_; }

private:
    Dovr3D::CPublicStateProcessor* processor_ = nullptr;
    Dovr3D::CSurfaceState* view_ = nullptr;
};

} // namespace D3d
