/*
 * Sets up and draws for the tests that run the driver on the simulated kernel mode, and compares
 * colours for them. AdapterTest connects the simulator's faults to test failures and counts what
 * is left at the end. DeviceTest adds an adapter, a device and two bound surfaces, which Reopen
 * makes anew, and helpers that draw quads or bind shaders assembled from text.
 */
#include "support/driver/driver_test.h"

#include <cstdio>

#include "support/driver/own_layout.h"
#include "support/shader_text/assemble.h"

namespace {

std::string Hex(D3DCOLOR colour) {
    char text[16];
    std::snprintf(text, sizeof text, "0x%08X", colour);
    return text;
}

// `is_gtest_matcher` lets this convert to a testing::Matcher without deriving from an interface.
struct SColourMatcher {
    using is_gtest_matcher = void;

    bool MatchAndExplain(D3DCOLOR colour, std::ostream* why) const {
        if (why)
            *why << "which is " << Hex(colour);
        // Compares byte by byte, as signed numbers so that a difference below zero doesn't wrap.
        // With a tolerance of 1, 0xFF4F6171 matches 0xFF506070, but 0xFF526070 doesn't.
        for (int shift = 0; shift < 32; shift += 8) {
            if (std::abs(int(colour >> shift & 0xFF) - int(expected >> shift & 0xFF)) > tolerance)
                return false;
        }
        return true;
    }
    void DescribeTo(std::ostream* out) const { *out << "is near " << Hex(expected); }
    void DescribeNegationTo(std::ostream* out) const { *out << "is far from " << Hex(expected); }

    D3DCOLOR expected;
    int tolerance;
};

} // namespace

AdapterTest::AdapterTest() {
    if (std::getenv("TESK_OWN_LAYOUT"))
        kernel.layOut = LayOutAsTheDriver;
    kernel.onFault = [](const std::string& fault) { ADD_FAILURE() << "simulator: " << fault; };
}

// Runs after the members of derived fixtures are gone, so the device and adapter of a DeviceTest
// have already released their objects when this counts.
AdapterTest::~AdapterTest() {
    if (!mayLeaveObjects && kernel.CountOpenObjects())
        ADD_FAILURE() << kernel.CountOpenObjects()
                      << " allocations, contexts or semaphores were left";
}

void DeviceTest::Reopen() {
    // The device was built on the adapter, so it must go before `emplace` destroys the old
    // adapter. The surfaces belonged to that device and are created again below.
    device.reset();
    adapter.emplace(kernel);
    device.emplace(*adapter);
    target = device->CreateRenderTarget(kSide, kSide);
    depthStencil = device->CreateDepthStencil(kSide, kSide);
    device->SetRenderTarget(0, target);
    device->SetDepthStencil(depthStencil);
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0);
}

void DeviceTest::SetVertexFormat() {
    // The elements follow the order of SVertex's fields, with `rhw` as the fourth component of the
    // position.
    device->SetVertexFormat({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT},
        {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 0},
        {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 1},
        {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD}});
}

// The centres of pixels lie on whole numbers.
void DeviceTest::DrawQuad(D3DCOLOR colour, float z, RECT area) {
    // `u` and `v` are 0 or 1 and choose the edge as well as the coordinate. The default area runs
    // from -0.5 to 15.5, around the centres 0 to 15.
    const auto corner = [&](float u, float v) {
        return SVertex{(u ? area.right : area.left) - 0.5f, (v ? area.bottom : area.top) - 0.5f, z,
            1, colour, 0xFF000000, u, v};
    };
    SetVertexFormat();
    device->DrawPrimitiveUP(
        D3DPT_TRIANGLESTRIP, 2, std::array{corner(0, 0), corner(1, 0), corner(0, 1), corner(1, 1)});
}

void DeviceTest::DrawClipSpaceQuad(float z) {
    // With w at 1 the corners are the limits of clip space. Its y points up, so the coordinate's v
    // is 0 where y is 1.
    const float vertices[][6] = {
        {-1, 1, z, 1, 0, 0}, {1, 1, z, 1, 1, 0}, {-1, -1, z, 1, 0, 1}, {1, -1, z, 1, 1, 1}};
    device->SetVertexFormat(
        {{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITION}, {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD}});
    device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, vertices);
}

HANDLE DeviceTest::UseVertexShader(std::string_view text) {
    const HANDLE shader = device->CreateVertexShader(shader_text::Assemble(text));
    device->SetVertexShader(shader);
    return shader;
}

HANDLE DeviceTest::UsePixelShader(std::string_view text) {
    const HANDLE shader = device->CreatePixelShader(shader_text::Assemble(text));
    device->SetPixelShader(shader);
    return shader;
}

// The names of parameters may hold only letters, digits and underscores, hence no point in 7_5.
// Any value but the first two gets that name.
std::string NameOfGeneration(const testing::TestParamInfo<uint32_t>& info) {
    return info.param == sim::kGeneration6   ? "Generation6"
           : info.param == sim::kGeneration7 ? "Generation7"
                                             : "Generation7_5";
}

testing::Matcher<D3DCOLOR> IsColour(D3DCOLOR expected, int tolerance) {
    return SColourMatcher{expected, tolerance};
}
