// The applications' own shaders are not ours to ship, so the layers are given the signatures of
// others. For that the driver is linked into this test.
#include "d3d9/device/device.h"
#include "dovr3d/shaders/shader_hash.h"
#include "driver/layers/application_layer.h"
#include "driver/layers/autocad_layer.h"
#include "driver/layers/fifa11_layer.h"
#include "driver/layers/forwarding_layer.h"
#include "driver/layers/microstation_layer.h"
#include "driver/open_adapter.h"
#include "simulator/system/host.h"
#include "support/driver/driver_test.h"
#include "support/shader_text/assemble.h"

namespace D3d {
namespace {

// A signature is the length in bytes, four for each token, with the hash that the driver's own
// code makes of the tokens. So a small shader written here can stand in as one that a layer knows.
SShaderSignature SignatureOf(std::string_view text) {
    const std::vector<UINT> tokens = shader_text::Assemble(text);
    return {UINT(4 * tokens.size()), Dovr3D::ComputeShaderHash(tokens.data(), tokens.size())};
}

class Layers : public DeviceTest {
protected:
    // Opens nothing, because a test must first settle the executable, the setting and the adapter,
    // or bring a layer of its own. Each test calls Open before it draws.
    void SetUp() override {}
    // The device goes first, since emplace destroys the adapter it was made from. A layer given
    // here is attached whatever the executable is, and before the target is made.
    void Open(DeviceLayer9* layer = nullptr) {
        device.reset();
        adapter.emplace(kernel, sim::SRuntimeVersion{}, OpenAdapter);
        device.emplace(*adapter);
        if (layer)
            layer->Attach(device->Handle(), const_cast<D3DDDI_DEVICEFUNCS&>(device->Functions()));
        target = device->CreateRenderTarget(kSide, kSide);
        device->SetRenderTarget(0, target);
    }
    void RunAs(const std::string& file, const std::string& setting, DWORD value = 1) {
        sim::SetExecutable(R"(C:\Games\)" + file);
        sim::SetRegistryValue(HKEY_LOCAL_MACHINE, sim::CAdapterBlock::kRegistryKey, setting, value);
    }
    DeviceLayer9* GetLayer() { return LH_D3DDEVICE::FromHandle(device->Handle())->GetLayer(); }
    D3DCOLOR Draw() {
        DrawQuad(0xFF336699);
        return Pixel(5, 5);
    }
    D3DCOLOR DrawWithVertexShader() {
        DrawClipSpaceQuad();
        return Pixel(5, 5);
    }
};
INSTANTIATE_TEST_SUITE_P(, Layers, testing::Values(sim::kGeneration7), NameOfGeneration);

// All three conditions must hold: the first two cases differ only in the value, the two of
// acad.com only in the workstation bit. The names need not be spelled alike, as acad.com is
// switched by @acad.exe.
TEST_P(Layers, OneIsChosenByTheExecutableItsSwitchAndTheAdapter) {
    const struct {
        const char* file;
        const char* setting;
        DWORD value;
        bool isWorkstation;
        bool hasLayer;
    } kCases[] = {
        {"FIFA.EXE", "@FIFA.exe", 1, false, true},
        {"FIFA.EXE", "@FIFA.exe", 0, false, false},
        {"fifa11.exe", "@fifa11.exe", 1, false, false},
        {"mnc.exe", "@other.exe", 1, false, false},
        {"acad.com", "@acad.exe", 1, false, false},
        {"acad.com", "@acad.exe", 1, true, true},
        {"MstnBenchmark.exe", "@MstnBenchmark.exe", 1, true, true},
    };
    for (const auto& [file, setting, value, isWorkstation, hasLayer] : kCases) {
        RunAs(file, setting, value);
        // Written in each turn, also when false, so that no case inherits the bit of the one
        // before. It must be set before Open makes the new adapter.
        kernel.adapterBlock.SetBit(16, 16, isWorkstation);
        Open();
        EXPECT_EQ(GetLayer() != nullptr, hasLayer) << file << " " << value;
        EXPECT_THAT(Draw(), IsColour(0xFF336699));
    }
}

// The shader itself writes red. Green is found only in the second texel of the volume at stage 1,
// so a green pixel shows that the replacement ran and sampled it.
TEST_P(Layers, TheGradingShaderIsReplacedWhileItsWeightIsZero) {
    const char* grading = "ps_3_0 \n def c5, 1, 0, 0, 1 \n mov oC0, c5";
    Open(new Fifa11Layer9(SignatureOf(grading)));
    sim::SResource* picture = device->CreateTexture(1, 1);
    sim::SResource* first = device->CreateVolumeTexture(1, 1, 1);
    sim::SResource* second = device->CreateVolumeTexture(1, 2, 1);
    device->Write(first, std::array{0x00200000u});
    device->Write(second, std::array{0x000000FFu, 0x0000FF00u});
    device->SetTexture(0, picture);
    device->SetTexture(3, first);
    device->SetTexture(1, second);

    const HANDLE shader = UsePixelShader(grading);
    EXPECT_THAT(Draw(), IsColour(0xFF00FF00));
    device->SetPixelShaderConstantF(0, {{0.5f, 0, 0, 0}});
    device->SetPixelShaderConstantF(4, {{0, 0, 0, 0}});
    EXPECT_THAT(Draw(), IsColour(0xFFFF0000));
    // Minus zero has other bits than zero but must count as a weight of zero too.
    device->SetPixelShaderConstantF(0, {{-0.f, 0, 0, 0}});
    EXPECT_THAT(Draw(), IsColour(0xFF00FF00));

    device->DeletePixelShader(shader);
    device->SetTexture(0, nullptr);
    EXPECT_THAT(Draw(), IsColour(0xFF336699));
    // The weight is still zero here, yet a shader with another signature must run as it is and
    // give magenta.
    UsePixelShader("ps_3_0 \n def c5, 1, 0, 1, 1 \n mov oC0, c5");
    EXPECT_THAT(Draw(), IsColour(0xFFFF00FF));
}

TEST_P(Layers, OneGameTakesRootsOfNegativeNumbers) {
    RunAs("mnc.exe", "@mnc.exe");
    Open();
    UseVertexShader(R"(vs_3_0
        dcl_position v0
        dcl_position o0
        dcl_color o1
        mov o0, v0
        rsq o1, c0.x)");
    UsePixelShader("ps_3_0 \n dcl_color v0 \n mov oC0, v0");
    // rsq writes one result to all four components: 1 / sqrt(25) is 0.2, and 0.2 * 255 is 51, or
    // 0x33, in every channel.
    device->SetVertexShaderConstantF(0, {{-25, 0, 0, 0}});
    EXPECT_THAT(DrawWithVertexShader(), IsColour(0x33333333));
}

// Red would be the known shader itself and green is its replacement. The blue one is not in the
// table and must come through unchanged.
TEST_P(Layers, AKnownShaderIsCreatedFromItsReplacement) {
    const char* known = "ps_3_0 \n def c0, 1, 0, 0, 1 \n mov oC0, c0";
    const auto replacement = shader_text::Assemble("ps_3_0 \n def c0, 0, 1, 0, 1 \n mov oC0, c0");
    const SShaderSubstitution table[] = {{SignatureOf(known), replacement}};
    Open(new AutoCadLayer9(table));
    UsePixelShader(known);
    EXPECT_THAT(Draw(), IsColour(0xFF00FF00));
    UsePixelShader("ps_3_0 \n def c0, 0, 0, 1, 1 \n mov oC0, c0");
    EXPECT_THAT(Draw(), IsColour(0xFF0000FF));
}

TEST_P(Layers, TheShaderForTwoLightsDrawsWhatTheApplicationsWould) {
    const char* lighting = R"(vs_2_0
        dcl_position v0
        mov oPos, v0
        mov r0, c0
        loop aL, i0
            add r0, r0, c1[aL]
        endloop
        mov oD0, r0)";
    Open(new MicroStationLayer9({SignatureOf(lighting), {}}));
    // The loop adds c1, c2 and c3, which are red, green and blue, to black. With i0 as count,
    // start and step, {2, 0, 1} gives c1 + c2, yellow, and {2, 1, 1} gives c2 + c3, cyan.
    device->SetVertexShaderConstantF(0, {{0, 0, 0, 1}, {1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}});
    const HANDLE shader = UseVertexShader(lighting);
    const struct {
        sim::Int4 loop;
        D3DCOLOR colour;
        bool isNewKernel;
    } kSteps[] = {{{3, 0, 1, 0}, 0xFFFFFFFF, true}, {{2, 0, 1, 0}, 0xFFFFFF00, true},
        {{1, 0, 1, 0}, 0xFFFF0000, false}, {{2, 1, 1, 0}, 0xFF00FFFF, false},
        {{2, 0, 1, 0}, 0xFFFFFF00, false}};
    for (const auto& [loop, colour, isNewKernel] : kSteps) {
        // Read before the constant is set, so that a kernel made by either the setting or the draw
        // is noticed. Two rounds from zero bring a second kernel once; the later steps find theirs
        // already made.
        const uint64_t kernels = kernel.Statistics().kernels;
        device->SetVertexShaderConstantI(0, {loop});
        EXPECT_THAT(DrawWithVertexShader(), IsColour(colour));
        EXPECT_EQ(kernel.Statistics().kernels > kernels, isNewKernel);
    }

    // The same shader made again is the one that is replaced from then on.
    device->SetVertexShaderConstantI(0, {{3, 0, 1, 0}});
    UseVertexShader(lighting);
    EXPECT_THAT(DrawWithVertexShader(), IsColour(0xFFFFFFFF));
    device->SetVertexShaderConstantI(0, {{2, 1, 1, 0}});
    const uint64_t kernels = kernel.Statistics().kernels;
    EXPECT_THAT(DrawWithVertexShader(), IsColour(0xFF00FFFF));
    EXPECT_GT(kernel.Statistics().kernels, kernels);
    device->DeleteVertexShader(shader);
}

TEST_P(Layers, ForwardingChangesEveryEntryAndNoResult) {
    Open();
    using CTable = std::array<void*, sizeof(D3DDDI_DEVICEFUNCS) / sizeof(void*)>;
    // A copy, because the next Open replaces the device whose table this is.
    const auto plain = std::bit_cast<CTable>(device->Functions());
    Open(new DDIHookUlt9);
    const auto hooked = std::bit_cast<CTable>(device->Functions());
    // Equal entries are allowed only where the plain one is null: a hook must neither leave out a
    // function nor invent one that the driver does not offer.
    for (size_t entry = 0; entry < plain.size(); ++entry)
        EXPECT_EQ(hooked[entry] == plain[entry], !plain[entry]) << entry;
    EXPECT_EQ(device->Functions().pfnFlush(nullptr), E_INVALIDARG);
    EXPECT_THAT(Draw(), IsColour(0xFF336699));
}

} // namespace
} // namespace D3d
