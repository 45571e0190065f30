#include "media/vp/passes/object_walk.h"

#include <gmock/gmock.h>

#include <vector>

namespace Media {
namespace {

struct SObjects final : IObjectSink, std::vector<SBlockObject> {
    void Add(const VpInlineData& data) override { push_back(data.Get(SPlace<SBlockObject>{0})); }
};

TEST(ObjectWalk, CoversEachPixelOnceInBandsOfObjectsOfSeveralBlocks) {
    const VpKernelEntry kernel = {
        .blocksAcross = 2, .blocksDown = 3, .bandWidth = 2, .bandHeight = 2};
    VpPassParams pass = {.request = {.flags = RenderFlag::kBilinear}};
    pass.target.format = pass.source.format = EMediaFormat::NV12;
    pass.source.rect = {0, 0, 400, 300};
    const RECT rect = pass.target.rect = {3, 5, 203, 130};
    SObjects objects;
    CObjectWalk(pass, kernel, VpComputeSampling(pass, kernel, true), true).Emit(objects);
    EXPECT_EQ(objects.at(0).columns, 0xFFF8);
    EXPECT_EQ(objects.at(1).blockCount, 6);

    int counts[140][220] = {};
    for (const SBlockObject& object : objects) {
        EXPECT_NEAR(object.sourceX, (object.x + 0.5 - rect.left) / 200, 1e-4);
        EXPECT_NEAR(object.sourceY, (object.y + 0.5 - rect.top) / 125, 1e-4);
        for (int y = 0; y < 8 * object.blockCount / object.blocksAcross; ++y) {
            for (int x = 0; x < 16 * object.blocksAcross; ++x)
                counts[object.y + y][object.x + x] +=
                    object.columns >> x % 16 & object.rows >> y % 8 & 1;
        }
    }
    for (int y = 0; y < 140; ++y) {
        for (int x = 0; x < 220; ++x)
            ASSERT_EQ(
                counts[y][x], x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom)
                << x << ", " << y;
    }
}

} // namespace
} // namespace Media
