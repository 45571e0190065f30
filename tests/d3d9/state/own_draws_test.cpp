// What the front end can do although no call of the runtime, or no adapter with a device, asks for
// it.
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/draw/draw_validation.h"
#include "d3d9/state/vertex/vertex_processor.h"
#include "support/driver/driver_test.h"

namespace D3d {
namespace {

using testing::ElementsAre;

class OwnDraws : public DeviceTest {
protected:
    CVorn4VertexProcessor& Processor() {
        return LH_D3DDEVICE::FromHandle(device->Handle())->GetContext()->GetVertexProcessor();
    }
    static SVertex At(float x, float y, D3DCOLOR colour) {
        return {x, y, 0.5f, 1, colour, 0, 0, 0};
    }
};
ON_EACH_GENERATION(OwnDraws);

TEST_P(OwnDraws, AnImmediateFanLeavesTheStreamsAsTheyWere) {
    SetVertexFormat();
    device->SetStreamSource(
        0, device->CreateVertexBuffer(std::array{At(14, 14, 9)}), 0, sizeof(SVertex));
    const SVertex fan[] = {At(2, 2, 1), At(12, 2, 1), At(2, 12, 1)};
    // Two triangles in a fan need four vertices. With three, this draws nothing: (4, 4) stays 0
    // below although wireframe isn't set yet.
    Processor().DrawImmTriangleFan(fan, 3, 2, 0);
    device->SetRenderState(D3DRS_FILLMODE, D3DFILL_WIREFRAME);
    // Bits 0 and 2 choose the edges from the first to the second corner and from the third back to
    // the first; the diagonal through (7, 7) is left out.
    Processor().DrawImmTriangleFan(fan, 3, 1, 0b101);
    EXPECT_THAT(
        (std::array{Pixel(7, 2), Pixel(2, 7), Pixel(7, 7), Pixel(4, 4)}), ElementsAre(1, 1, 0, 0));

    device->SetRenderState(D3DRS_FILLMODE, D3DFILL_SOLID);
    // With solid filling the interior is drawn even with no edge chosen. The point after it comes
    // from the stream set at the start, so it lands on (14, 14).
    Processor().DrawImmTriangleFan(fan, 3, 1, 0);
    device->DrawPrimitive(D3DPT_POINTLIST, 0, 1);
    EXPECT_THAT((std::array{Pixel(4, 4), Pixel(14, 14)}), ElementsAre(1, 9));
}

TEST_P(OwnDraws, RectanglesTakeTheirElementsAsTheyAreDeclared) {
    // The third element, where the pixel shader looks for the first colour, is the second one.
    SetVertexFormat();
    // Three corners span the rectangle from (2, 2) to (8, 8). (7, 3) lies in it but outside the
    // triangle of the same corners, so it keeps the rectangle's colour 2, while (3, 7) is painted
    // over with 1.
    std::array corners = {At(8, 8, 1), At(2, 8, 1), At(2, 2, 1)};
    for (SVertex& corner : corners)
        corner.specular = 2;
    device->SetStreamSource(0, device->CreateVertexBuffer(corners), 0, sizeof(SVertex));
    Processor().DrawRectangles(
        {.type = D3DPT_TRIANGLELIST, .primitiveCount = 1, .shape = &kRectangles});
    device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1);
    EXPECT_THAT((std::array{Pixel(7, 3), Pixel(3, 7), Pixel(9, 9)}), ElementsAre(2, 1, 0));
}

TEST_P(OwnDraws, ACompressedCubeMayEndAtItsLastWholeBlock) {
    const auto last = [&](sim::SResource* texture, bool hasSmallLevels) {
        return GetLastSampledLevel(*D3DRESOURCE::FromHandle(texture->handle), hasSmallLevels);
    };
    const D3DDDIFORMAT blocks = FourCc("DXT1");
    // The levels are 16, 8, 4, 2 and 1 texels wide and a DXT1 block is 4 wide, so level 2 is the
    // last with a whole block. A compressed cube of 2 has no such level and still gives 0.
    EXPECT_EQ(last(device->CreateCubeTexture(16, 5, blocks), true), 4u);
    EXPECT_EQ(last(device->CreateCubeTexture(16, 5, blocks), false), 2u);
    EXPECT_EQ(last(device->CreateCubeTexture(2, 2, blocks), false), 0u);
    EXPECT_EQ(last(device->CreateCubeTexture(16, 5), false), 4u);
    EXPECT_EQ(last(device->CreateTexture(16, 16, 5, blocks), false), 4u);
}

} // namespace
} // namespace D3d
