// One kernel file serves a hardware context and the renderers that have none. So what a kernel is
// told must not depend on who runs it. Generation 7.5 has a file for each.
#include "support/media/context_test.h"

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
            enhancements_[renderer == Own] = enhancementWords;
        }
        return runs;
    }

    std::vector<int> components_[2];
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

TEST_P(KernelRoads, TellADenoisingOrDeinterlacingKernelTheSame) {
    constexpr uint32_t kEnhancementWord = 12;
    Set("SkinTone", 3);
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
