// What must hold for a blt of each interface that is composed, by a context or without one.
#include <filesystem>

#include "media/hw/kernels/rule_tables.h"
#include "media/os/dxva_registry.h"
#include "platform/timers.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"
#include "support/media/kernel_file.h"
#include "support/media/video_test.h"

namespace Media {
namespace {

using enum EInterface;
using enum ERenderer;
using testing::Contains;
using testing::ElementsAre;

constexpr int kCompose = Component::kSetUp;
constexpr uint32_t kTargetEntry = 24;

class VideoBlt : public VideoTest {
protected:
    using Road = std::tuple<EInterface, ERenderer, const char*>;
    static constexpr Road kRoads[] = {{VideoProcess, Context, "video process, context"},
        {HighDefinition, Context, "DXVA-HD, context"}, {HighDefinition, Own, "DXVA-HD"},
        {SubDevice, Context, "sub-device, context"}, {SubDevice, Own, "sub-device"},
        // This one doesn't compose.
        {VideoProcess, Own, "video process"}};

    template <class Check>
    void OnEachRoad(Check check, bool withPasses = false) {
        for (const auto& [interface, renderer, name] :
            std::span(kRoads).first(std::size(kRoads) - !withPasses)) {
            SCOPED_TRACE(name);
            scene = {};
            ASSERT_EQ(OpenProcessor(interface, renderer), S_OK);
            check(interface, renderer);
        }
    }

    // The masks of the last kernel say that the layer has these pixels, each once.
    void ExpectCoverage(uint32_t layer, const RECT& rect) {
        int covered = 0;
        for (const std::vector<uint32_t>& object : dispatches.back().objects) {
            const uint32_t mask = object[layer < 3 ? 1 + layer : 5 + layer];
            for (int pixel = 0; pixel < 256; ++pixel) {
                const int x = (object[0] & 0xFFFF) + pixel % 16, y = (object[0] >> 16) + pixel / 16;
                if (!(mask >> pixel % 16 & mask >> (16 + pixel / 16) & 1))
                    continue;
                ASSERT_TRUE(x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom)
                    << "layer " << layer << " at " << x << ", " << y;
                ++covered;
            }
        }
        EXPECT_EQ(covered, (rect.right - rect.left) * (rect.bottom - rect.top));
    }

    // The conversion into the target has its coefficients there.
    std::array<int16_t, 128> KernelCode() const {
        std::array<int16_t, 128> code;
        const sim::SMediaDispatch& last = dispatches.back();
        std::memcpy(&code, &last.heap[last.descriptor[0] & ~63u], sizeof code);
        return code;
    }
    // Generation 7.5's context filters on the enhancement engine, which runs no kernel.
    bool WasFiltered() const { return kernel.mediaBatches.size() > 1; }
    uint32_t SourceAddress() const { return dispatches.back().surfaces.at(0).address; }
};
ON_EACH_GENERATION(VideoBlt);

TEST_P(VideoBlt, TheNextClearOfItsTargetIsNotLeftOut) {
    OnEachRoad([&](EInterface, ERenderer) {
        scene.target = device->CreateRenderTarget(kWidth, kHeight, D3DDDIFMT_X8R8G8B8);
        device->SetRenderTarget(0, scene.target);
        device->Clear(D3DCLEAR_TARGET, 0x123456);
        ASSERT_EQ(Blt(), S_OK);
        const uint32_t submissions = kernel.Calls(sim::ECallback::Render);
        device->Clear(D3DCLEAR_TARGET, 0x123456);
        device->Flush();
        EXPECT_GT(kernel.Calls(sim::ECallback::Render), submissions);
    });
}

TEST_P(VideoBlt, ComposesLayersThatCoverTheirRectanglesExactly) {
    OnEachRoad([&](auto...) {
        scene.video.destination = {3, 5, 100, 60};
        scene.subStreams = {{Surface(FourCc("AI44")), {20, 17, 29, 19}},
            {Surface(FourCc("AYUV")), {120, -8, 140, 9}}};
        ASSERT_EQ(Blt(), S_OK);
        ASSERT_THAT(Kernels(), ElementsAre(kCompose));
        EXPECT_EQ(dispatches[0].objects.size(), 8u * 4);
        ExpectCoverage(0, {3, 5, 100, 60});
        ExpectCoverage(1, {20, 17, 29, 19});
        ExpectCoverage(2, {120, 0, 128, 9});
        for (const uint32_t entry : {0u, 3u, 6u, kTargetEntry})
            EXPECT_EQ(dispatches[0].surfaces.at(entry).isWritten, entry == kTargetEntry);
        EXPECT_EQ(kernel.mediaBatches[0].Find("LoadPalette0").size(), 1u);
    });
}

TEST_P(VideoBlt, SamplesTheSourceRectangleOverTheDestination) {
    OnEachRoad([&](auto...) {
        scene.video.source = {32, 16, 128, 64};
        scene.video.destination = {-24, 8, 24, 32};
        ASSERT_EQ(Blt(), S_OK);
        const MediaCompositorConstants constants = Constants();
        const float step = std::bit_cast<float>(dispatches[0].objects[0][4]);
        const auto sourceX = [&](int x) {
            return (constants.horizontalOrigins[0] + x * step * constants.horizontalSteps[0]) *
                   kWidth;
        };
        const auto sourceY = [&](int y) {
            return (constants.verticalOrigins[0] + y * step * constants.verticalSteps[0]) * kHeight;
        };
        EXPECT_NEAR(sourceX(0), 80, 0.02);
        EXPECT_NEAR(sourceX(24), 128, 0.02);
        EXPECT_NEAR(sourceY(8), 16, 0.02);
        EXPECT_NEAR(sourceY(32), 64, 0.02);
        EXPECT_TRUE(dispatches[0].surfaces.at(0).isMediaForm);
        EXPECT_EQ(Reported("Post-Processing Scaling Mode"), 1u);
    });
}

// A level or face may begin amid a tile, and the kernels are told where.
TEST_P(VideoBlt, DrawsFromAndIntoTheLevelOrFaceThatItIsGiven) {
    constexpr UINT kRenderTarget = D3DDDI_RESOURCEFLAGS::RenderTarget;
    constexpr RECT kPart = {0, 0, 32, 32};
    const auto color = [](UINT kind, UINT subresource) { return 0xFF000000 | kind | subresource; };
    const auto paint = [&](sim::SResource* texture, UINT kind) {
        for (UINT subresource = 0; subresource < texture->subresources.size(); ++subresource) {
            const size_t size = texture->ExtentOf(subresource).Size() / 4;
            device->Write(
                texture, std::vector<uint32_t>(size, color(kind, subresource)), subresource);
        }
        return texture;
    };
    OnEachRoad(
        [&](auto...) {
            sim::SResource* const textures[] = {
                device->CreateTexture(256, 128, 3, D3DDDIFMT_X8R8G8B8, kRenderTarget),
                device->CreateCubeTexture(64, 2, D3DDDIFMT_X8R8G8B8, kRenderTarget)};
            paint(textures[0], 0x100);
            paint(textures[1], 0x200);
            scene.rect = scene.video.source = scene.video.destination = kPart;
            for (UINT from = 0; from < 2; ++from) {
                const UINT count = textures[from]->subresources.size();
                for (UINT subresource = 0; subresource < count; ++subresource) {
                    const UINT other = (subresource * 5 + 1) % textures[!from]->subresources.size();
                    scene.video.surface = textures[from];
                    scene.video.subresource = subresource;
                    scene.target = textures[!from];
                    scene.targetSubresource = other;
                    ASSERT_EQ(Blt(), S_OK) << from << " " << subresource << " " << other;
                    ASSERT_EQ(dispatches.size(), 1u);
                    for (const auto& [entry, surface] : dispatches[0].surfaces) {
                        const uint32_t expected = surface.isWritten
                                                      ? color(0x200 >> from, other)
                                                      : color(0x100 << from, subresource);
                        for (const uint32_t corner : {0, 31})
                            EXPECT_EQ(surface.ReadPixel(corner, corner), expected) << entry;
                    }
                }
            }
        },
        true);
}

TEST_P(VideoBlt, FollowsEachChangeAndRewritesNothingWithoutOne) {
    OnEachRoad([&](auto...) {
        scene.video.destination = {16, 0, 100, 64};
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_THAT(Constants().background, ElementsAre(0, 0, 0, 255));
        EXPECT_THAT(KernelCode(), Contains(204)); // red from Cr

        const uint32_t locks = kernel.Calls(sim::ECallback::Lock);
        const uint32_t allocations = kernel.Calls(sim::ECallback::Allocate);
        for (int repeat = 0; repeat < 12; ++repeat)
            ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(kernel.Calls(sim::ECallback::Lock), locks);
        EXPECT_EQ(kernel.Calls(sim::ECallback::Allocate), allocations);

        scene.background.Y = 0xF000;
        scene.matrix = ETransferMatrix::Bt709;
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_THAT(Constants().background, ElementsAre(255, 255, 255, 255));
        EXPECT_THAT(KernelCode(), Contains(229));
        // More places than batches are kept, and all of one size.
        for (LONG left = 0; left < 40; ++left) {
            scene.video.destination = {left % 36, 0, left % 36 + 84, 64};
            ASSERT_EQ(Blt(), S_OK);
            ExpectCoverage(0, scene.video.destination);
        }
    });
}

TEST_P(VideoBlt, TakesTheControlPanelsFiltersAtTheNextBlt) {
    OnEachRoad([&](EInterface interface, ERenderer renderer) {
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_FALSE(WasFiltered());
        const sim::SMediaDispatch plain = dispatches.back();

        SetFloat("ProcAmpSaturation", 0);
        SetFloat("SharpnessFactor", 30);
        for (const char* name : {"ProcAmpApplyAlways", "SharpnessEnabledAlways"})
            Set(name, 1);
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(Constants().coefficients,
            (CscCoefficients{149, 0, 0, -9, 149, 0, 0, -9, 149, 0, 0, -9}));
        const auto scaler = [](const sim::SMediaDispatch& dispatch) {
            return dispatch.samplers[18] + dispatch.samplers[19];
        };
        EXPECT_NE(scaler(dispatches.back()), scaler(plain));
        for (const char* name : {"ProcAmpApplyAlways", "SharpnessEnabledAlways"})
            Set(name, 0);

        for (const char* name : {"NoiseReductionEnabledAlways", "EnableSTE"}) {
            Set(name, 1);
            ++scene.frame;
            ASSERT_EQ(Blt(), S_OK);
            // Without a context DXVA-HD enhances nothing.
            const bool isOffered =
                name[0] == 'N' || interface != HighDefinition || renderer == Context;
            EXPECT_EQ(WasFiltered(), isOffered) << name;
            EXPECT_EQ(SourceAddress() != plain.surfaces.at(0).address, isOffered) << name;
            Set(name, 0);
        }
    });
}

TEST_P(VideoBlt, DeinterlacesOnceForBothFieldsOfAFrame) {
    OnEachRoad([&](auto...) {
        scene.format = ESampleFormat::EvenFieldFirst;
        scene.previous = Surface(FourCc("NV12"));
        // The sub-device first has to learn that both fields are shown.
        for (; scene.frame < 8; ++scene.frame) {
            std::swap(scene.previous, scene.video.surface);
            scene.isSecondField = false;
            ASSERT_EQ(Blt(), S_OK);
            EXPECT_TRUE(WasFiltered());
            const uint32_t first = SourceAddress();
            scene.isSecondField = true;
            ASSERT_EQ(Blt(), S_OK);
            if (scene.frame >= 6) {
                EXPECT_THAT(Kernels(), ElementsAre(kCompose));
                EXPECT_FALSE(WasFiltered());
                EXPECT_NE(SourceAddress(), first);
            }
        }
        EXPECT_EQ(Reported("Post-Processing Deinterlace Mode"), 2u);
    });
}

TEST_P(VideoBlt, StretchesTheRightFieldWhereOnlyThatIsAllowed) {
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "Post-Processing Deinterlace Mode", 1);
    OnEachRoad([&](auto...) {
        for (const ESampleFormat order :
            {ESampleFormat::EvenFieldFirst, ESampleFormat::OddFieldFirst}) {
            for (const bool isSecond : {false, true}) {
                scene.format = order;
                scene.isSecondField = isSecond;
                ASSERT_EQ(Blt(), S_OK);
                EXPECT_FALSE(WasFiltered());
                EXPECT_EQ(dispatches[0].surfaces.at(0).height, kHeight / 2u);
                const bool isBottom = isSecond == (order == ESampleFormat::EvenFieldFirst);
                EXPECT_NEAR(Constants().verticalOrigins[0] * kHeight / 2, isBottom ? 0 : 0.5, 0.02);
            }
        }
    });
}

TEST_P(VideoBlt, LeavesFieldsTogetherOnADeviceForProgressiveVideo) {
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(VideoProcess, renderer, DXVA2_VideoProcProgressiveDevice), S_OK);
        scene.format = ESampleFormat::EvenFieldFirst;
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(dispatches[0].surfaces.at(renderer == Own).height, uint32_t(kHeight));
    }
}

TEST_P(VideoBlt, MovesAFieldThatStandsAloneAndGuessesNoRows) {
    OnEachRoad([&](EInterface interface, ERenderer) {
        if (interface == HighDefinition)
            return; // it knows no such fields
        for (const bool isOdd : {false, true}) {
            scene.format = isOdd ? ESampleFormat::SingleOddField : ESampleFormat::SingleEvenField;
            ASSERT_EQ(Blt(), S_OK);
            EXPECT_FALSE(WasFiltered());
            EXPECT_EQ(dispatches[0].surfaces.at(0).height, uint32_t(kHeight));
            EXPECT_NEAR(Constants().verticalOrigins[0] * kHeight, isOdd ? 0.25 : 0.75, 0.02);
        }
    });
}

TEST_P(VideoBlt, LeavesOutAnEmptyTargetAndAnEmptyLayer) {
    OnEachRoad([&](EInterface interface, ERenderer) {
        scene.rect = {8, 8, 8, 20};
        EXPECT_EQ(Blt(), interface == VideoProcess ? S_OK : E_INVALIDARG);
        EXPECT_TRUE(kernel.mediaBatches.empty());

        scene.rect = {0, 0, kWidth, kHeight};
        scene.subStreams = {{Surface(FourCc("AYUV")), {0, 0, 8, 8}, {5, 5, 5, 5}},
            {Surface(FourCc("AYUV")), {INT32_MIN, 1, INT32_MAX, 2}}};
        ASSERT_EQ(Blt(), S_OK);
        ExpectCoverage(0, scene.rect);
        ExpectCoverage(1, {0, 1, kWidth, 2});
    });
}

TEST_P(VideoBlt, ComposesLargeWindowsWithoutAContext) {
    ASSERT_EQ(OpenProcessor(HighDefinition, Own), S_OK);
    scene.target = Surface(D3DDDIFMT_X8R8G8B8, 2048, 1200);
    scene.rect = scene.video.destination = {0, 0, 2048, 1200};
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(dispatches.at(0).objects.size(), 128u * 75);
}

TEST_P(VideoBlt, FailsWhenItsBatchIsRefusedAndGoesOnAfterwards) {
    OnEachRoad([&](auto...) {
        ASSERT_EQ(Blt(), S_OK);
        kernel.FailCallback(1, sim::ECallback::Render);
        EXPECT_LT(Blt(), 0);
        EXPECT_TRUE(kernel.StopFailingCallbacks());
        ASSERT_EQ(Blt(), S_OK);
        ASSERT_THAT(Kernels(), ElementsAre(kCompose));
        ExpectCoverage(0, scene.rect);
    });
}

TEST_P(VideoBlt, NoRoadTakesAKernelFileThatIsMissingCutForgedOrUnsigned) {
    const auto expectRefusal = [this] {
        for (const EInterface interface : {VideoProcess, Variant})
            EXPECT_EQ(OpenProcessor(interface, Context), E_FAIL);
        for (const EInterface interface : {HighDefinition, SubDevice}) {
            for (const ERenderer renderer : {Context, Own})
                EXPECT_EQ(OpenProcessor(interface, renderer), E_OUTOFMEMORY);
        }
    };
    const bool isSigned = GetParam() != sim::kGeneration6;
    const std::vector<uint8_t> plain = MakeKernelFile();
    std::vector files(1, isSigned ? Sign(plain) : plain);
    if (isSigned) {
        files.insert(files.end(), {files[0], plain});
        files[1].back() ^= 1;
    }
    files[0].pop_back();
    for (const std::vector<uint8_t>& file : files) {
        for (uint32_t generation = 8; generation <= 10; ++generation)
            PutSystemFile(GetKernelFileName(generation), file);
        expectRefusal();
    }
    std::filesystem::remove_all(sim::HostPath(R"(C:\Windows\system32)"));
    PutKernelTables();
    expectRefusal();
}

class VideoBltOnce : public VideoBlt {};
INSTANTIATE_TEST_SUITE_P(, VideoBltOnce, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(VideoBltOnce, SurvivesEachAllocationFailing) {
    Set("NoiseReductionEnabledAlways", 1);
    OnEachRoad([&](EInterface interface, ERenderer renderer) {
        WithEachAllocationFailing([&] {
            if (OpenProcessor(interface, renderer) >= 0 && Blt() >= 0) {
                EXPECT_EQ(Kernels().back(), kCompose);
            }
        });
        ASSERT_EQ(Blt(), S_OK);
    });
}

TEST_P(VideoBltOnce, WaitsForTheGpuButNotForEver) {
    OnEachRoad([&](auto...) {
        ASSERT_EQ(Blt(), S_OK);
        kernel.execution = sim::EExecution::Lagging;
        kernel.lag = 1000;
        isGpuStuck = true;
        sim::StopClock(0);
        HRESULT result = S_OK;
        for (int count = 0; count < 30 && result >= 0; ++count)
            result = Blt();
        EXPECT_EQ(result, E_FAIL);
        LARGE_INTEGER time;
        QueryPerformanceCounter(&time);
        EXPECT_NEAR(time.QuadPart * 1.0 / sim::kClockFrequency, 1, 0.1);
        sim::RunClock();
        isGpuStuck = false;
        EXPECT_EQ(Blt(), S_OK);
        kernel.execution = sim::EExecution::AtOnce;
    });
}

} // namespace
} // namespace Media
