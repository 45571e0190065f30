#include <functional>
#include <random>

#include "media/hw/kernels/kernel_cache.h"
#include "media/hw/renderer/standalone_renderer.h"
#include "media/vp/plugins/known_packages.h"
#include "media/vp/plugins/standalone_requests.h"
#include "services/adapter_flag.h"
#include "support/media/video_test.h"

namespace Media {

static uint32_t knownPackage;
// What another thread of the application does while its package is checked.
static std::function<void()> meanwhile;

std::span<const uint32_t> GetKnownStandalonePackages() {
    if (meanwhile)
        meanwhile();
    return {&knownPackage, 1};
}

namespace {

using Bytes = std::vector<uint8_t>;
using testing::ElementsAre;
using enum DpiType;

// clang-format off
const Bytes kPackage = {
    80, 0, 0, 0,  1, 0, 1, 0,  0, 0,  1,  0, 0, 0, 0,
    // Filter 9: 12 bytes of constants, blocks of 16 by 8, a surface at entry 5, one kernel.
    9, 0, 0, 0,  0,  0, 0,  12,  16, 0, 8, 0,  1, 5,  0,  1,  0, 0, 0, 0,
    0, 0,  8, 0,  33,  8,
    1,  1, 0, 3, 2, 2, 2,
    1,  'N', 'V', '1', '2', 1,
    1,  'N', 'V', '1', '2', 7,
    1,  2, 10, 0xAA, 0xBB,
    5, 0,  0, 0, 0, 0, 0,
    0x33, 0x33, 0x33, 0x33, 0x33, 0x33, 0x33, 0x33};
// clang-format on
constexpr uint32_t kFilterType = 19, kRunOffset = 62;

DpiArg Value(uint32_t name, DpiType type, uint32_t value) {
    DpiArg argument = {name, type, 4, 0, {}};
    argument.value = value;
    return argument;
}
template <class Data>
DpiArg Pointer(uint32_t name, uint32_t index, const Data& data) {
    return {name, Buffer, sizeof data, index, {&data}};
}

class Standalone : public MediaTest {
protected:
    void SetUp() override {
        SetFlag(EAdapterFlag::StandaloneKernels);
        kernel.keepsSubmissions = true;
        OpenAs(Dovr3D::kGeneration5_75);
        Renew();
    }
    void Renew() { ASSERT_EQ(renderer.emplace().Create(GetMediaDevice()), S_OK); }

    // Both answer "status: message".
    std::string SetCfb(const Bytes& package, bool isKnown = true) {
        knownPackage = MediaHw_Fnv1aHash(std::as_bytes(std::span(package))) + !isKnown;
        char message[80] = "";
        SSetCfbRequest request = {
            257, uint32_t(package.size()), package.data(), {{}, sizeof message, message}};
        EXPECT_EQ(VpStandalone_SetCfb({GetMediaDevice(), &*renderer},
                      {reinterpret_cast<uint8_t*>(&request), sizeof request}),
            S_OK);
        return std::to_string(int(request.answer.status)) + ": " + message;
    }
    std::string SetFilter(uint32_t id, const std::vector<DpiArg>& arguments, uint8_t enable = 1) {
        char message[80] = "";
        SFilterRequest filter = {
            id ? SFilterRequest::EKind::Kernels : SFilterRequest::EKind::Scaler, id, enable,
            uint32_t(arguments.size()), arguments.data(), {{}, sizeof message, message}};
        SSetFiltersRequest request = {258, 1, &filter};
        EXPECT_EQ(VpStandalone_SetFilters({GetMediaDevice(), &*renderer, &scaler},
                      {reinterpret_cast<uint8_t*>(&request), sizeof request}),
            S_OK);
        return std::to_string(int(filter.answer.status)) + ": " + message;
    }

    std::optional<CStandaloneRenderer> renderer;
    SClientAvsState scaler;
};
INSTANTIATE_TEST_SUITE_P(, Standalone, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(Standalone, RunsAFilterOnceItIsComplete) {
    EXPECT_EQ(SetFilter(9, {}), "1: CFB is not Set");
    Bytes package = kPackage;
    meanwhile = [&] { std::fill_n(package.end() - 8, 8, 0x66); };
    ASSERT_EQ(SetCfb(package), "0: ");
    meanwhile = nullptr;
    EXPECT_EQ(SetCfb({1}), "1: CFB already added");
    COwnedSurface video;
    ASSERT_EQ(video.Create(GetMediaDevice(), EMediaFormat::NV12, 32, 16, 0x802000), S_OK);
    VpSurface sample = video, output;
    sample.flags = VpSurface::kPlanarAlpha;

    const uint8_t constants[4] = {1, 2, 3, 4};
    const uint32_t texels[4] = {0x5A};
    const DpiSurfaceDesc surface = {2, 2, 1, DpiSurfaceFormat::A8R8G8B8, sizeof texels, 0, texels};
    EXPECT_EQ(
        SetFilter(9, {Pointer(kStandaloneConstants, 4, constants)}), "5: NumThreads are not set");
    EXPECT_EQ(SetFilter(9, {Value(kStandaloneThreads, Pair, 0x20002)}),
        "5: Surface not set for index '0'");
    EXPECT_EQ(renderer->Execute(sample, 0, output), E_FAIL);
    EXPECT_EQ(SetFilter(9, {Pointer(kStandaloneSurface, 0, surface)}), "0: ");

    ASSERT_EQ(renderer->Execute(sample, 0, output), S_OK);
    const sim::SMediaDispatch& run = kernel.mediaBatches.back().dispatches.at(0);
    EXPECT_EQ(run.kernel[7], 0x33);
    EXPECT_THAT(std::span(run.constants).first(12),
        ElementsAre(32, 0, 16, 0, 1, 2, 3, 4, 0, 0, 0xAA, 0xBB));
    EXPECT_THAT(run.objects.at(3), ElementsAre(8 << 16 | 16));
    EXPECT_EQ(run.surfaces.at(5).memory[0], 0x5A);
    EXPECT_EQ(run.surfaces.at(1).width, 32u);
    EXPECT_TRUE(run.surfaces.at(7).isWritten);
    EXPECT_EQ(run.samplers[4] >> 17 & 7, 6u);
    EXPECT_EQ(SetFilter(9, {}, 0), "0: ");
    EXPECT_EQ(renderer->Execute(sample, 0, output), E_FAIL);

    DpiSurfaceDesc huge = surface;
    huge.width = huge.height = 0x10000;
    EXPECT_EQ(SetFilter(8, {}), "3: Invalid Filter UniqueId '8'");
    EXPECT_EQ(SetFilter(9, {Pointer(kStandaloneConstants, 2, constants)}),
        "4: Invalid Offset '2' for CURBE data. Must be greater than '4'");
    EXPECT_EQ(SetFilter(9, {Pointer(kStandaloneConstants, -2, constants)}),
        "4: Invalid Size '-2' for CURBE data. Must be less than '2'");
    EXPECT_EQ(SetFilter(9, {Pointer(kStandaloneSurface, 1, surface)}),
        "4: Invalid Surface Index '1'. Must be less than '1'");
    EXPECT_EQ(SetFilter(9, {Pointer(kStandaloneSurface, 0, huge)}),
        "4: Invalid iInitSize '16'. Expected '0'");
}

TEST_P(Standalone, RefusesPackagesThatAreUnknownOrBroken) {
    const auto changed = [](uint32_t offset, uint8_t value) {
        Bytes package = kPackage;
        package[offset] = value;
        return package;
    };
    EXPECT_EQ(SetCfb(kPackage, false), "4: Kernel Binary is not supported");
    EXPECT_EQ(SetCfb({}), "2: Invalid CFB Size '0'");
    EXPECT_EQ(SetCfb(changed(0, 81)), "2: Invalid CFB size '80', Expected '81'");
    EXPECT_EQ(SetCfb(changed(4, 2)), "3: Version Mismatch '65538'. CFB Version must be '1'");
    EXPECT_EQ(
        SetCfb(changed(6, 2)), "3: Standalone Kernel version ('2') Mismatch. Driver supports '1'");
    EXPECT_EQ(SetCfb(changed(kFilterType, 1)), "3: Invalid Filter type '1'");
    EXPECT_EQ(SetCfb(changed(kRunOffset, 11)), "2: Invalid CFB size '80'");
    for (uint8_t size = 1; size < kPackage.size(); ++size) {
        Bytes cut = changed(0, size);
        cut.resize(size);
        EXPECT_EQ(SetCfb(cut), "2: Invalid CFB size '" + std::to_string(size) + "'");
    }
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        const auto value = random();
        if (SetCfb(changed(10 + random() % 60, value))[0] == '0')
            Renew();
    }
}

TEST_P(Standalone, SetsTheScaler) {
    std::array<int32_t, 136> chroma{};
    chroma[68] = 9;
    EXPECT_EQ(SetFilter(0, {Pointer(kDpiChromaCoefficients, 0, chroma),
                               Value(kDpiSharpness, Unsigned, 255)}),
        "0: ");
    EXPECT_TRUE(scaler.hasChroma && !scaler.hasLuma);
    EXPECT_EQ(scaler.vertical.chroma[0], 9);
    EXPECT_EQ(SetFilter(0, {Value(kDpiSharpness, Unsigned, 256)}),
        "4: Invalid AVS SharpFactor Sharpness value '256'. Expected Range [0-'255']");
    EXPECT_EQ(scaler.sharpness, 255);
    EXPECT_EQ(SetFilter(0, {Pointer(kDpiLumaCoefficients, 0, chroma)}),
        "4: Invalid AVS Y Coeff Argument Size '544'. Expected '1088'");
    EXPECT_EQ(SetFilter(0, {}, 0), "0: ");
    EXPECT_FALSE(scaler.hasChroma || scaler.sharpness);
}

class StandaloneQueries : public VideoTest {};
ON_EACH_GENERATION(StandaloneQueries);

TEST_P(StandaloneQueries, SharpenTheNextBlt) {
    SetFlag(EAdapterFlag::StandaloneKernels);
    ASSERT_EQ(OpenProcessor(EInterface::SubDevice, ERenderer::Own), S_OK);
    const DpiArg sharpness = Value(kDpiSharpness, Unsigned, 123);
    SFilterRequest filter = {SFilterRequest::EKind::Scaler, 0, 1, 1, &sharpness,
        {EStandaloneStatus::Incomplete, 0, nullptr}};
    union {
        SSetFiltersRequest request;
        VpQueryRecord whole;
    } query = {{uint32_t(EVpQuery::StandaloneFilters), 1, &filter}};
    ASSERT_EQ(CallExtension(processor, UINT(EVpFunction::Query), {}, BytesOf(query)), S_OK);
    EXPECT_EQ(filter.answer.status, EStandaloneStatus::Success);

    scene.video.source = {0, 0, kWidth / 2, kHeight / 2};
    ASSERT_EQ(Blt(), S_OK);
    const sim::SMediaDispatch& run = dispatches.back();
    AvsState table;
    std::memcpy(&table, &run.heap[run.samplers[4 * 4 + 1] & ~31u], sizeof table);
    EXPECT_EQ(table.adaptiveValue, 123);
}

} // namespace
} // namespace Media
