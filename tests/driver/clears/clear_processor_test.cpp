// What the clear processor offers beyond the needs of Direct3D 9, on the device's own context.
#include "dovr3d/runtime/processors/clear/clear_processor.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/temporary_view.h"
#include "dovr3d/runtime/resources/private_resource.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "driver/open_adapter.h"
#include "support/driver/driver_test.h"

namespace Dovr3D {
namespace {

using enum ESurfaceFormat;
using testing::Each;
using Words = std::vector<uint32_t>;

class ClearProcessor : public AdapterTest {
protected:
    void SetUp() override {
        context =
            &D3d::LH_D3DDEVICE::FromHandle(device.Handle())->GetContext()->GetHardwareContext();
        clears = context->GetClearProcessor();
    }
    void TearDown() override {
        context->GetCommandTransport()->Flush();
        for (CResource*& resource : resources_)
            SafeRelease(resource);
    }

    CPrivate2DResource& Make(SPrivateSurfaceDescription description) {
        description.bitsPerElement = 32;
        if (!description.usageFlags)
            description.usageFlags = ResourceUsage::kRenderTarget | ResourceUsage::kShaderRead;
        CPrivate2DResource* surface = nullptr;
        CPrivate2DResource::Create(context->GetOwner(), description, surface);
        resources_.push_back(surface);
        return *surface;
    }
    CTemporaryView View(const SSlices& slices, ESurfaceFormat format) {
        return {*context->GetStateProcessor(), slices, format};
    }

    // Through a linear surface; its rows are as long as its pitch.
    Words Read(const SSlices& slice, uint32_t side) {
        CPrivate2DResource& copy = Make({.width = side, .height = side});
        EXPECT_EQ(clears->CopySurface({copy, R8G8B8A8Uint},
                      {slice.resource, R8G8B8A8Uint, slice.level, slice.first}, 1),
            kSuccess);
        context->GetCommandTransport()->Flush();
        const uint8_t* bytes = copy.Lock(LockFlags::kReadOnly);
        Words texels(side * side);
        for (uint32_t row = 0; row < side; ++row)
            std::memcpy(&texels[row * side], bytes + row * copy.pitch, 4 * side);
        copy.Unlock();
        return texels;
    }

    // The driver that is linked into this program, whose insides the tests call.
    sim::CAdapter adapter{kernel, {}, OpenAdapter};
    sim::CDevice device{adapter};
    CContext* context = nullptr;
    CPublicClearProcessor* clears = nullptr;

private:
    std::vector<CResource*> resources_;
};
ON_EACH_GENERATION(ClearProcessor);

TEST_P(ClearProcessor, ClearsOneLevelOfOneSliceInItsFormat) {
    CResource& surface =
        Make({.width = 16, .height = 16, .arraySize = 2, .mipLevels = 2, .tileMode = ETileMode::Y});
    const SSlices first{surface}, small{surface, 1}, second{surface, 0, 1}, last{surface, 1, 1};
    EXPECT_EQ(clears->ClearView(*View(first, B8G8R8A8Srgb), {0.5f, 0, 2, 0.5f}), kSuccess);
    EXPECT_EQ(clears->ClearView(*View(small, R16G16Sint), {-2.7f, 300, 0, 0}), kSuccess);
    EXPECT_EQ(clears->ClearView(*View(second, R32Uint), {1e20f, 0, 0, 0}), kSuccess);
    EXPECT_EQ(clears->ClearView(*View(last, R8G8B8A8Unorm), {0.2f, 0.2f, 0.2f, 0.2f}), kSuccess);
    EXPECT_EQ(clears->ClearRenderTarget(*View(last, R8G8B8A8Unorm), {-5, 1e9f, -5, 1e9f},
                  {1, 1, 1, 1}, {.red = false, .alpha = false}),
        kSuccess);
    EXPECT_THAT(Read(first, 16), Each(0x80BC00FFu));
    EXPECT_THAT(Read(small, 8), Each(0x012CFFFEu));
    EXPECT_THAT(Read(second, 16), Each(0xFFFFFFFFu));
    EXPECT_THAT(Read(last, 8), Each(0x33FFFF33u));
}

// Generation 7 takes ten slices in one draw.
TEST_P(ClearProcessor, ClearsAndCopiesManySlicesThroughTheGeometryStage) {
    const SPrivateSurfaceDescription description{
        .width = 8, .height = 8, .arraySize = 14, .tileMode = ETileMode::Y};
    CResource &source = Make(description), &copy = Make(description);
    EXPECT_EQ(clears->ClearView(*View({source, 0, 0, 13}, R32Uint), {1, 0, 0, 0}), kSuccess);
    EXPECT_EQ(clears->ClearView(*View({source, 0, 2, 12}, R32Uint), {2, 0, 0, 0}), kSuccess);
    EXPECT_EQ(clears->ClearView(*View({copy, 0, 0, 13}, R32Uint), {3, 0, 0, 0}), kSuccess);
    EXPECT_EQ(
        clears->CopySurface({copy, R8G8B8A8Uint}, {source, R8G8B8A8Uint, 0, 1}, 13), kSuccess);
    for (uint32_t slice = 0; slice < 14; ++slice) {
        EXPECT_THAT(Read({source, 0, slice}, 8), Each(slice < 2 || slice == 13 ? 1u : 2u)) << slice;
        EXPECT_THAT(Read({copy, 0, slice}, 8), Each(slice == 13  ? 3u
                                                    : slice % 12 ? 2u
                                                                 : 1u))
            << slice;
    }
}

TEST_P(ClearProcessor, CopiesTheDepthAndStencilOfEachLevel) {
    const SPrivateSurfaceDescription description{.width = 64,
        .height = 64,
        .mipLevels = 3,
        .usageFlags = ResourceUsage::kDepthBuffer | ResourceUsage::kShaderRead,
        .tileMode = ETileMode::Y};
    CResource &source = Make(description), &middle = Make(description), &last = Make(description);
    for (uint32_t level = 0; level < description.mipLevels; ++level) {
        // Only while it has a view does a buffer keep its stencil apart.
        const CTemporaryView view = View({source, level}, D24S8),
                             other = View({middle, level}, D24S8);
        clears->ClearDepthStencilView(*view, {true, 1, true, 0x11});
        clears->ClearDepthStencil(*view, {3, 12, 2, 9}, {true, 0, true, 0xA5});
        EXPECT_EQ(clears->CopyDepthStencilSubresource(middle, level, 32, source), kSuccess);
        EXPECT_EQ(clears->CopyDepthStencilSubresource(last, level, 32, middle), kSuccess);
        const uint32_t side = description.width >> level;
        Words expected(side * side, 0x11FFFFFF);
        for (uint32_t row = 2; row < 9; ++row)
            std::fill_n(&expected[row * side + 3], 9, 0xA5000000);
        EXPECT_EQ(Read({last, level}, side), expected) << level;

        // And back, from between the depths.
        clears->ClearDepthStencilView(*view, {true, 0.5f, true, 7});
        EXPECT_EQ(clears->CopyDepthStencilSubresource(source, level, 32, last), kSuccess);
        EXPECT_EQ(clears->ResolveDepthResource(source, EDepthOperation::ResolveDepthAndStencil),
            kSuccess);
        EXPECT_EQ(Read({source, level}, side), expected) << level;
    }
}

TEST_P(ClearProcessor, RefusesWhatLiesOutside) {
    CResource &large = Make({.width = 16, .height = 16}), &small = Make({.width = 8, .height = 8});
    const SCopySurface to{small, R8G8B8A8Unorm}, from{large, R8G8B8A8Unorm};
    EXPECT_EQ(
        clears->StretchCopyRectangle(to, {0, 0, 9, 8}, from, {0, 0, 16, 16}), kInvalidRequest);
    EXPECT_EQ(
        clears->StretchCopyRectangle(to, {0, 0, 8, 8}, from, {0, 0, 16, 17}), kInvalidRequest);
    EXPECT_EQ(clears->ResolveRectangle(to, {0, 0, 8, 8}, from, {0, 0, 8, 8}), kInvalidRequest);
    EXPECT_EQ(clears->CopyMipLevel(to, {large, R8G8B8A8Unorm, 1}), kInvalidRequest);
    EXPECT_EQ(clears->CopySurface(to, from, 2), kInvalidRequest);
    EXPECT_EQ(clears->CopySurface(to, from, 0), kInvalidRequest);
    EXPECT_EQ(clears->CopyDepthStencilSubresource(small, 0, 32, large), kInvalidRequest);
}

TEST_P(ClearProcessor, FromGeneration7ItWritesBitsAsTheyAre) {
    CResource& surface = Make({.width = 8, .height = 8, .tileMode = ETileMode::Y});
    clears->ClearView(*View({surface}, R32Uint), {});
    const bool has = GetParam() != sim::kGeneration6;
    EXPECT_EQ(
        clears->ClearViewPackedValues(*View({surface}, R8G8B8A8Snorm), {0x101, 0x82, 3, 0xFFFF}),
        kSuccess);
    EXPECT_THAT(Read({surface}, 8), Each(has ? 0xFF038201 : 0));
    EXPECT_EQ(clears->ClearViewRawValues(*View({surface}, R32Float), {0x7F800001}), kSuccess);
    EXPECT_THAT(Read({surface}, 8), Each(has ? 0x7F800001u : 0));
}

} // namespace
} // namespace Dovr3D
