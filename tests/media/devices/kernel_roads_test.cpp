// One kernel file serves a hardware context and the renderers that have none. So what a kernel is
// told must not depend on who runs it. Generation 7.5 has a file for each.
#include <random>

#include "support/media/context_test.h"
#include "support/seeds.h"

namespace Media {
namespace {

using enum EInterface;
using enum ERenderer;

struct SSeenSurface {
    bool operator==(const SSeenSurface&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const SSeenSurface& surface) {
        return out << "format " << surface.format << ", " << surface.width << " x "
                   << surface.height << ", pitch " << surface.pitch;
    }

    uint32_t format, width, height, pitch;
    bool isMediaForm, isWritten;
};

class KernelRoads : public ContextTest {
protected:
    using Surfaces = std::map<uint32_t, SSeenSurface>;
    using Words = std::vector<uint32_t>;

    static Surfaces SurfacesOf(const sim::SMediaDispatch& run) {
        Surfaces surfaces;
        for (const auto& [entry, bound] : run.surfaces) {
            surfaces[entry] = {bound.format, bound.width, bound.height, bound.pitch,
                bound.isMediaForm, bound.isWritten};
        }
        return surfaces;
    }
    static std::vector<uint32_t> ConstantsOf(const sim::SMediaDispatch& run) {
        std::vector<uint32_t> words(run.constants.size() / 4);
        std::memcpy(words.data(), run.constants.data(), run.constants.size());
        return words;
    }

    // Draws the scene on both roads. `describe` makes it anew for each.
    template <class Describe>
    std::array<sim::SMediaDispatch, 2> Run(EInterface interface, Describe describe, bool isLast) {
        std::array<sim::SMediaDispatch, 2> runs;
        for (const ERenderer renderer : {Context, Own}) {
            scene = {};
            EXPECT_EQ(OpenProcessor(interface, renderer), S_OK);
            describe();
            EXPECT_EQ(Blt(), S_OK);
            if (dispatches.empty())
                return runs;
            runs[renderer == Own] = isLast ? dispatches.back() : dispatches[0];
            components_[renderer == Own] = Components();
            palettes_[renderer == Own] = Palettes();
            enhancements_[renderer == Own] = enhancementWords;
        }
        return runs;
    }

    template <class Describe>
    std::array<std::vector<sim::SMediaDispatch>, 2> RunAll(
        EInterface interface, Describe describe) {
        std::array<std::vector<sim::SMediaDispatch>, 2> runs;
        for (const ERenderer renderer : {Context, Own}) {
            scene = {};
            EXPECT_EQ(OpenProcessor(interface, renderer), S_OK);
            describe();
            EXPECT_EQ(Blt(), S_OK);
            runs[renderer == Own] = dispatches;
            components_[renderer == Own] = dispatches.empty() ? std::vector<int>() : Components();
            palettes_[renderer == Own] = Palettes();
            std::vector<uint8_t>& history = histories_[renderer == Own];
            history.clear();
            if (Filters(dispatches[0])) {
                const std::span memory = dispatches[0].surfaces.at(kHistoryEntry).memory;
                history.assign(memory.begin(), memory.end());
            }
        }
        return runs;
    }

    std::vector<Words> Palettes() const {
        std::vector<Words> palettes;
        for (const sim::SMediaBatch& batch : kernel.mediaBatches) {
            for (const char* name : {"LoadPalette0", "LoadPalette1"}) {
                for (const sim::SMediaCommand& load : batch.Find(name))
                    palettes.emplace_back(load.words.begin(), load.words.end());
            }
        }
        return palettes;
    }

    // A context's objects end with its last layer, and there may be some behind the target.
    static void ExpectSameBlocks(const std::vector<Words>& context, const std::vector<Words>& own) {
        std::map<uint32_t, Words> blocks;
        for (const Words& block : context)
            blocks[block[0]] = block;
        for (const Words& block : own) {
            const Words& told = blocks[block[0]];
            EXPECT_EQ(told, Words(block.begin(), block.begin() + told.size())) << block[0];
            EXPECT_FALSE(told.empty()) << block[0];
        }
    }

    static bool Filters(const sim::SMediaDispatch& run) {
        const auto history = run.surfaces.find(kHistoryEntry);
        return history != run.surfaces.end() && history->second.isMediaForm;
    }

    // But for places in the heap.
    static void ExpectSame(const sim::SMediaDispatch& context, const sim::SMediaDispatch& own) {
        constexpr uint32_t kEnhancementWord = 12;
        const bool filters = Filters(context);
        EXPECT_EQ(SurfacesOf(context), SurfacesOf(own));
        std::vector<uint32_t> told = ConstantsOf(context), toldByOwn = ConstantsOf(own);
        if (filters && std::min(told.size(), toldByOwn.size()) > kEnhancementWord) {
            for (std::vector<uint32_t>* words : {&told, &toldByOwn})
                (*words)[kEnhancementWord] &= 31;
        }
        ASSERT_EQ(told.size(), toldByOwn.size());
        for (size_t word = 0; word < told.size(); ++word) {
            EXPECT_EQ(told[word], toldByOwn[word])
                << (filters ? "filter" : "composition") << " word " << word << ": "
                << std::bit_cast<float>(told[word]) << " or "
                << std::bit_cast<float>(toldByOwn[word]);
        }
        if (filters)
            EXPECT_EQ(context.objects, own.objects);
        else if (own.surfaces.size() > 1) // what a fill alone covers only one of them tells
            ExpectSameBlocks(context.objects, own.objects);
        // A context may share the blocks between the halves of the chip, and tells the sampler.
        const uint32_t shares = filters ? 7 << 12 : 0;
        for (uint32_t word = 0; word < (filters ? 7 : own.samplers.size()); ++word) {
            if (word < 16 || word % 16 != 1) {
                EXPECT_EQ(context.samplers[word] & ~(word ? 0 : shares),
                    own.samplers[word] & ~(word ? 0 : shares))
                    << "sampler word " << word;
            }
        }
    }

    static constexpr uint32_t kHistoryEntry = 5;
    std::vector<int> components_[2];
    std::vector<Words> palettes_[2];
    std::vector<uint8_t> histories_[2];
    std::array<uint32_t, 64> enhancements_[2];
};
INSTANTIATE_TEST_SUITE_P(
    , KernelRoads, testing::Values(sim::kGeneration6, sim::kGeneration7), NameOfGeneration);

TEST_P(KernelRoads, TellACompositingKernelTheSame) {
    constexpr RECT kPart = {16, 0, 112, 64};
    const struct {
        const char* name;
        EInterface interface;
        std::function<void()> describe;
    } kScenes[] = {
        {"a red background", SubDevice,
            [&] {
                scene.background = {0xF000, 0x5A00, 0x5100, 0xFF00};
            }},
        {"the same in YUV, behind BT.709", SubDevice,
            [&] {
                scene.target = Surface(FourCc("YUY2"));
                scene.background = {0xF000, 0x6600, 0x3F00, 0xFF00};
                scene.matrix = ETransferMatrix::Bt709;
            }},
        {"black beside small video that names no matrix", SubDevice,
            [&] {
                scene.target = Surface(FourCc("YUY2"));
                scene.matrix = ETransferMatrix::Unknown;
            }},
        {"three planes", HighDefinition,
            [&] {
                scene.video.surface = Surface(FourCc("IMC3"));
                SetSwitch("Post-Processing Scaling Mode", 0);
            }},
        {"a target with alpha", HighDefinition,
            [&] { scene.target = Surface(D3DDDIFMT_A8R8G8B8); }},
        {"subtitles with alpha in their pixels", SubDevice,
            [&] {
                scene.subStreams = {
                    {Surface(FourCc("AI44")), {0, 32, 128, 64}}, {Surface(FourCc("IA44")), kPart}};
            }},
        {"a menu with colours in BT.601", SubDevice,
            [&] {
                scene.subStreams = {{Surface(D3DDDIFMT_P8), kPart}};
                scene.subStreams[0].paletteEntry = 0xFF5A80F0;
            }},
        {"a second picture in RGB with a luma key", SubDevice,
            [&] {
                scene.subStreams = {{Surface(D3DDDIFMT_A8R8G8B8), kPart}};
                scene.subStreams[0].kind = EStreamKind::SecondVideo;
                scene.subStreams[0].lumaKey.emplace(16, 40);
            }},
        {"a field of a frame", SubDevice,
            [&] {
                scene.format = ESampleFormat::OddFieldFirst;
                scene.isSecondField = true;
            }},
        {"a field alone", SubDevice, [&] { scene.format = ESampleFormat::SingleOddField; }},
        {"video that is sharpened", SubDevice, [&] { SetFloat("SharpnessFactor", 50); }},
    };
    SetSwitch("Post-Processing Deinterlace Mode", 1);
    for (const bool isMapped : {false, true}) {
        CloseProcessor();
        SetFlag(EAdapterFlag::MappedSharpness, isMapped);
        MediaTest::Open();
        for (const auto& [name, interface, describe] : kScenes) {
            SCOPED_TRACE(name);
            SetSwitch("Post-Processing Scaling Mode", 0x10001);
            SetFloat("SharpnessFactor", 0);
            Set("SharpnessEnabledAlways", 1);
            const auto [context, own] = Run(
                interface,
                [&] {
                    scene.video.destination = kPart;
                    describe();
                },
                true);
            EXPECT_EQ(components_[0], components_[1]);
            EXPECT_EQ(palettes_[0], palettes_[1]);
            EXPECT_EQ(ConstantsOf(context), ConstantsOf(own));
            EXPECT_EQ(SurfacesOf(context), SurfacesOf(own));
            // The scaler's table lies elsewhere.
            for (uint32_t word = 0; word < context.samplers.size(); ++word) {
                if (word < 16 || word % 16 != 1) {
                    EXPECT_EQ(context.samplers[word], own.samplers[word])
                        << "sampler word " << word;
                }
            }
        }
    }
}

// Nothing but the scene, and where each road keeps its own surfaces, may make a difference.
TEST_P(KernelRoads, TellAllKernelsTheSameOfAnyScene) {
    constexpr D3DDDIFORMAT kTargets[] = {D3DDDIFMT_X8R8G8B8, D3DDDIFMT_A8R8G8B8, FourCc("YUY2")};
    constexpr D3DDDIFORMAT kVideos[] = {FourCc("NV12"), FourCc("YUY2"), D3DDDIFMT_X8R8G8B8};
    constexpr D3DDDIFORMAT kSubStreams[] = {FourCc("AI44"), FourCc("IA44"), FourCc("AYUV"),
        D3DDDIFMT_P8, D3DDDIFMT_A8R8G8B8, D3DDDIFMT_X8R8G8B8};
    Set("NoiseReductionAutoDetectEnabledAlways", 1);
    for (const uint32_t seed : GetSeeds(60)) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        const EInterface interface = seed % 2 ? SubDevice : HighDefinition;
        std::mt19937 settings(seed);
        const bool denoises = settings() % 2;
        Set("NoiseReductionEnabledAlways", denoises);
        for (const char* name : {"ProcAmpApplyAlways", "SharpnessEnabledAlways", "EnableFMD"})
            Set(name, settings() % 3 == 0);
        SetFloat("SharpnessFactor", settings() % 64);
        SetFloat("ProcAmpBrightness", settings() % 50);
        SetSwitch("Post-Processing Scaling Mode", settings() % 2 ? 0x10001 : 0);
        const bool onlyBobs = settings() % 2;
        SetSwitch("Post-Processing Deinterlace Mode", onlyBobs ? 1 : 3);
        const auto describe = [&] {
            std::mt19937 random(seed + 1);
            const auto pick = [&](const auto& list) { return list[random() % std::size(list)]; };
            const auto rect = [&](LONG around) {
                const auto [left, right] =
                    std::minmax({LONG(random() % (kWidth + 2 * around)), LONG(random() % kWidth)});
                const auto [top, bottom] = std::minmax(
                    {LONG(random() % (kHeight + 2 * around)), LONG(random() % kHeight)});
                return RECT{left - around, top - around, right + 8, bottom + 8};
            };
            scene.target = Surface(pick(kTargets));
            if (random() % 2)
                scene.rect = {LONG(random() % 50), LONG(random() % 20), kWidth, kHeight};
            scene.background = {USHORT(random()), USHORT(random()), USHORT(random()), 0xFF00};
            scene.matrix = random() % 2 ? ETransferMatrix::Bt601 : ETransferMatrix::Bt709;
            const D3DDDIFORMAT video = pick(kVideos);
            scene.video.surface = Surface(video);
            if (random() % 2) {
                scene.video.source = rect(0);
                // A context's filters leave out what may be padding.
                LONG& right = scene.video.source.right;
                LONG& bottom = scene.video.source.bottom;
                right = right > kWidth - 16 ? kWidth : right;
                bottom = bottom > kHeight - 16 ? kHeight : bottom;
            }
            scene.video.destination = rect(10);
            scene.video.destination.right = std::min(scene.video.destination.right, kWidth - 1);
            // Nothing is drawn behind video that covers the target. In its own size a context may
            // take it pixel by pixel.
            if (random() % 4 == 0) {
                scene.video.destination = scene.rect;
                scene.video.source = {0, 0, 96, 40};
            }
            scene.isSecondField = random() % 2;
            // Without a context only a deinterlacer's pass denoises interlaced video.
            if (random() % 3 == 0 && !(onlyBobs && denoises)) {
                scene.format =
                    random() % 2 ? ESampleFormat::EvenFieldFirst : ESampleFormat::OddFieldFirst;
            } else {
                scene.isSecondField = false;
            }
            if (random() % 2)
                scene.previous = Surface(video);
            // Of these kinds there is one stream each.
            constexpr EStreamKind kKinds[] = {
                EStreamKind::SecondVideo, EStreamKind::SubStream, EStreamKind::Graphics};
            const bool isMixed = interface == SubDevice && random() % 2;
            if (interface == SubDevice && random() % 3 == 0)
                scene.behind = Surface(D3DDDIFMT_X8R8G8B8, kWidth / 2);
            for (uint32_t count = random() % (isMixed ? 4 : 3); count > 0; --count) {
                const EStreamKind kind = isMixed ? kKinds[count - 1] : EStreamKind::SubStream;
                const bool isVideo = kind == EStreamKind::SecondVideo;
                SLayer& layer = scene.subStreams.emplace_back();
                layer = {Surface(isVideo ? pick(kVideos) : pick(kSubStreams)), rect(10)};
                layer.kind = kind;
                layer.paletteEntry = random();
                if (random() % 3 == 0)
                    layer.alpha = random() % 256 / 255.0f;
                if (random() % 3 == 0) {
                    const auto highest = 100 + random() % 100;
                    layer.lumaKey.emplace(random() % 100, highest);
                }
            }
            if (random() % 4 == 0)
                scene.video.alpha = random() % 256 / 255.0f;
        };
        const auto [context, own] = RunAll(interface, describe);
        ASSERT_EQ(context.size(), own.size());
        // What takes several compositions goes through surfaces of each road's own.
        if (std::ranges::count(context, false, Filters) > 1)
            continue;
        for (size_t run = 0; run < context.size(); ++run)
            ExpectSame(context[run], own[run]);
        // A context fills also what a layer covers.
        if (scene.behind || scene.video.destination == scene.rect)
            std::erase(components_[0], Component::kFill);
        EXPECT_EQ(components_[0], components_[1]);
        EXPECT_EQ(palettes_[0], palettes_[1]);
        EXPECT_EQ(histories_[0], histories_[1]);
        if (HasFailure())
            return;
    }
}

// Pixels share their colours in video, and less or not at all in its target.
TEST_P(KernelRoads, WidenTheChromaOfVideoInItsOwnSize) {
    const auto yuy2 = FourCc("YUY2");
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(SubDevice, renderer), S_OK);
        for (const D3DDDIFORMAT format : {FourCc("NV12"), yuy2}) {
            for (const D3DDDIFORMAT target : {D3DDDIFMT_X8R8G8B8, yuy2}) {
                scene.video.surface = Surface(format);
                scene.target = Surface(target);
                ASSERT_EQ(Blt(), S_OK);
                const bool passesByScaler = dispatches.back().samplers[16] >> 31;
                EXPECT_EQ(passesByScaler,
                    GetParam() == sim::kGeneration6 && format == yuy2 && target == yuy2)
                    << "renderer " << int(renderer) << ", " << format << " into " << target;
            }
        }
    }
}

TEST_P(KernelRoads, KeepKeyedVideoFromAScalerThatCannotKey) {
    SetFlag(EAdapterFlag::NoScalerWithLumaKey);
    MediaTest::Open();
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(HighDefinition, renderer), S_OK);
        scene.video.lumaKey.reset();
        for (const bool isKeyed : {false, true}) {
            if (isKeyed)
                scene.video.lumaKey.emplace(0, 40);
            ASSERT_EQ(Blt(), S_OK);
            EXPECT_NE(dispatches.back().surfaces.at(0).isMediaForm, isKeyed) << int(renderer);
        }
    }
}

TEST_P(KernelRoads, TellADenoisingOrDeinterlacingKernelTheSame) {
    constexpr uint32_t kEnhancementWord = 12;
    Set("SkinTone", 7);
    Set("NoiseReductionAutoDetectEnabledAlways", 0);
    SetFloat("NoiseReductionFactor", 56);
    for (const char* format : {"NV12", "YUY2"}) {
        for (uint32_t work = 1; work < 8; ++work) {
            SCOPED_TRACE(testing::Message() << format << ", work " << work);
            Set("NoiseReductionEnabledAlways", work & 1);
            Set("EnableSTE", work >> 1 & 1);
            Set("EnableTCC", work >> 1 & 1);
            const auto describe = [&] {
                const auto surface = [&] {
                    return Surface(D3DDDIFORMAT(
                        format[0] | format[1] << 8 | format[2] << 16 | format[3] << 24));
                };
                scene.video.surface = surface();
                scene.previous = surface();
                if (work & 4)
                    scene.format = ESampleFormat::EvenFieldFirst;
            };
            const auto [context, own] = Run(SubDevice, describe, false);
            EXPECT_EQ(context.kernel, own.kernel);
            EXPECT_EQ(context.objects, own.objects);
            EXPECT_EQ(SurfacesOf(context), SurfacesOf(own));
            EXPECT_EQ(enhancements_[0], enhancements_[1]);
            std::vector<uint32_t> told = ConstantsOf(context), toldByOwn = ConstantsOf(own);
            ASSERT_GT(std::min(told.size(), toldByOwn.size()), kEnhancementWord);
            for (std::vector<uint32_t>* words : {&told, &toldByOwn})
                (*words)[kEnhancementWord] &= 31;
            EXPECT_EQ(told, toldByOwn);
            // A context may share the blocks between the halves of the chip, and tells the sampler.
            constexpr uint32_t kShares = 7 << 12;
            EXPECT_EQ(context.samplers[0] & ~kShares, own.samplers[0] & ~kShares);
            for (uint32_t word = 1; word < 7; ++word)
                EXPECT_EQ(context.samplers[word], own.samplers[word]) << "sampler word " << word;
        }
    }
}

TEST_P(KernelRoads, RunNoMoreThreadsThanASmallModelHas) {
    SetFlag(EAdapterFlag::HalfConfiguration);
    for (const EInterface interface : {VideoProcess, HighDefinition, SubDevice}) {
        for (const ERenderer renderer : {Context, Own}) {
            ASSERT_EQ(OpenProcessor(interface, renderer), S_OK);
            ASSERT_EQ(Blt(), S_OK);
            const auto frontEnd = kernel.mediaBatches.at(0).Find("ConfigureComputeFrontEnd");
            EXPECT_EQ(frontEnd.at(0).words[2] >> 16, GetParam() == sim::kGeneration6 ? 23u : 35u);
        }
    }
}

} // namespace
} // namespace Media
