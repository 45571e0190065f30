// Scenes by chance, through each interface, with a hardware context and without. Whatever the
// sizes, each pixel of the target shows the part of the video or subtitle that belongs there.
#include <cmath>
#include <random>

#include "media/devices/picture_map.h"
#include "support/media/context_test.h"
#include "support/seeds.h"

namespace Media {
namespace {

using enum EInterface;
using enum ERenderer;
using SPoint = CPictureMap::SPoint;

// One direction of a layer.
struct SStretch {
    double GetScale() const { return double(sourceEnd - sourceBegin) / (end - begin); }
    double Find(double pixel) const {
        return sourceBegin + (pixel + 0.5 - begin) * GetScale() - 0.5;
    }

    LONG begin, end, sourceBegin, sourceEnd;
};

class RandomPlaces : public ContextTest {
protected:
    static constexpr LONG kTargetWidth = 256, kTargetHeight = 192;

    RandomPlaces() {
        SetFlag(EAdapterFlag::NonLinearStretch);
        SetFloat("NLASVerticalCrop", 0);
        SetFloat("NLASHLinearRegion", 0.5f);
        SetFloat("NLASNonLinearCrop", 0);
    }

    void MakeScene(uint32_t seed, EInterface interface, ERenderer renderer) {
        std::mt19937 random(seed);
        const auto below = [&](LONG end) { return LONG(random() % end); };
        const auto pick = [&](const auto& list) { return list[below(std::size(list))]; };
        constexpr D3DDDIFORMAT kVideos[] = {FourCc("NV12"), FourCc("YUY2"), D3DDDIFMT_X8R8G8B8};
        // Only the passes have a way of their own for each.
        constexpr D3DDDIFORMAT kMoreVideos[] = {
            FourCc("YV12"), FourCc("IMC3"), FourCc("NV11"), FourCc("P208"), FourCc("UYVY")};
        constexpr D3DDDIFORMAT kTargets[] = {
            D3DDDIFMT_X8R8G8B8, D3DDDIFMT_A8R8G8B8, FourCc("YUY2")};
        const bool isInPasses = interface == VideoProcess && renderer == Own;
        const D3DDDIFORMAT format = below(2) && isInPasses ? pick(kMoreVideos) : pick(kVideos);
        // Without a context nothing turns RGB into YUV.
        const D3DDDIFORMAT target = kTargets[below(format == D3DDDIFMT_X8R8G8B8 ? 2 : 3)];
        scene.target = Surface(target, kTargetWidth, kTargetHeight);
        scene.rect = {0, 0, kTargetWidth, kTargetHeight};
        const LONG videoWidth = 320 - below(4), videoHeight = 240 - below(4);
        scene.video.surface = Surface(format, videoWidth, videoHeight);
        if (below(2))
            scene.previous = Surface(format, videoWidth, videoHeight);
        const LONG left = below(80), top = below(80);
        scene.video.source = {left, top, left + 32 + below(160), top + 32 + below(120)};
        const LONG x = below(160) - 40, y = below(100) - 20;
        scene.video.destination = {x, y, x + 64 + below(160), y + 48 + below(120)};
        isStretched = below(4) == 0;
        Set("EnableNLAS", isStretched);
        if (isStretched) {
            // Its ends and its middle stay where they are.
            const LONG width = 128 + 16 * below(5), height = width * 9 / 16;
            const LONG column = below(kTargetWidth - width), row = below(kTargetHeight - height);
            scene.video.source = {left, top, left + 128, top + 96};
            scene.video.destination = {column, row, column + width, row + height};
        }
        if (format != D3DDDIFMT_X8R8G8B8 && below(3) == 0) {
            constexpr ESampleFormat kFormats[] = {ESampleFormat::EvenFieldFirst,
                ESampleFormat::OddFieldFirst, ESampleFormat::SingleEvenField};
            scene.format = pick(kFormats);
            scene.isSecondField = scene.format != ESampleFormat::SingleEvenField && below(2);
        }
        const LONG subtitleX = below(kTargetWidth - 1), subtitleY = below(kTargetHeight - 1);
        scene.subStreams = {{Surface(FourCc(interface == HighDefinition ? "AYUV" : "AI44")),
            {subtitleX, subtitleY, std::min(subtitleX + 1 + below(100), kTargetWidth),
                std::min(subtitleY + 1 + below(60), kTargetHeight)},
            {below(10), below(10), 20 + below(100), 20 + below(44)}}};
        // Where the video is stretched most.
        if (const RECT& video = scene.video.destination; isStretched && below(2))
            scene.subStreams[0].destination = {
                video.left + 4, video.top + 4, video.left + 64, video.top + 20};
    }

    static std::vector<SPoint> GetPoints(const RECT& rect) {
        const double right = rect.right - 1, bottom = rect.bottom - 1;
        return {{double(rect.left), double(rect.top)}, {right, bottom},
            {double((rect.left + rect.right) / 2), double((rect.top + rect.bottom) / 2)}};
    }

    // What is cut off at the target's edges begins with a whole pixel of its source, and what
    // shares its chroma with a neighbour may be moved by one. An uneven stretch goes in steps.
    void ExpectPlace(
        const std::optional<SPoint>& found, const SLayer& layer, const SPoint& pixel) const {
        const RECT &from = layer.source, &to = layer.destination;
        const SStretch across = {to.left, to.right, from.left, from.right};
        const SStretch down = {to.top, to.bottom, from.top, from.bottom};
        const bool isCut =
            to.left < 0 || to.top < 0 || to.right > kTargetWidth || to.bottom > kTargetHeight;
        const bool isField = scene.format != ESampleFormat::Progressive;
        const double least = isStretched ? 3.6 : isCut || isField ? 2.6 : 1.6;
        ASSERT_TRUE(found) << "nothing at " << pixel.x << ", " << pixel.y;
        // And a pixel of the target.
        EXPECT_NEAR(found->x, across.Find(pixel.x), least + across.GetScale())
            << "at " << pixel.x << ", " << pixel.y;
        if (!std::isnan(found->y)) {
            EXPECT_NEAR(found->y, down.Find(pixel.y), least + down.GetScale())
                << "at " << pixel.x << ", " << pixel.y;
        }
    }

    bool isStretched = false;
};
ON_EACH_GENERATION(RandomPlaces);

TEST_P(RandomPlaces, ShowWhatBelongsThere) {
    for (const uint32_t seed : GetSeeds(24)) {
        for (const EInterface interface : {VideoProcess, HighDefinition, SubDevice}) {
            for (const ERenderer renderer : {Context, Own}) {
                SCOPED_TRACE(testing::Message()
                             << "seed " << seed << ", interface " << int(interface) << ", renderer "
                             << int(renderer));
                scene = {};
                SetSwitch("Post-Processing IECP Mode", seed % 3 == 0);
                ASSERT_EQ(OpenProcessor(interface, renderer), S_OK);
                MakeScene(seed, interface, renderer);
                ASSERT_EQ(Blt(), S_OK);
                const CPictureMap map(dispatches);
                const RECT target = scene.rect;
                RECT shown = scene.video.destination;
                shown = {std::max(shown.left, target.left), std::max(shown.top, target.top),
                    std::min(shown.right, target.right), std::min(shown.bottom, target.bottom)};
                for (const SPoint& pixel : GetPoints(shown))
                    ExpectPlace(map.FindVideo(pixel), scene.video, pixel);

                const SLayer& subtitle = scene.subStreams[0];
                for (const SPoint& pixel : GetPoints(subtitle.destination))
                    ExpectPlace(map.FindSubtitle(pixel), subtitle, pixel);
                const RECT& covered = subtitle.destination;
                for (const auto& [x, y] :
                    {std::pair(covered.left - 1, covered.top), {covered.left, covered.top - 1},
                        {covered.right, covered.top}, {covered.left, covered.bottom}})
                    EXPECT_FALSE(map.FindSubtitle({double(x), double(y)})) << x << ", " << y;
                if (HasFailure())
                    return;
            }
        }
    }
}

} // namespace
} // namespace Media
