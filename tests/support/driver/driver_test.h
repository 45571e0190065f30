// Fixtures for tests that use the driver from outside, as a program does, on each generation:
//
//   class Blending : public DeviceTest {};
//   ON_EACH_GENERATION(Blending);
//
//   TEST_P(Blending, AddsToTheTarget) {
//       device->Clear(D3DCLEAR_TARGET, 0xFF102030);
//       ...
//       DrawQuad(0xFF404040);
//       EXPECT_THAT(Pixel(3, 3), IsColour(0xFF506070));
//   }
//
// Whatever the simulator refuses fails the test, and so does what the driver leaves behind.
// TESK_LISTING=1 in the environment prints every batch and kernel.
#pragma once

#include <gmock/gmock.h>

#include <optional>
#include <string_view>

#include "simulator/runtime/device.h"
#include "support/machine.h"

// The kernel-mode driver alone; the test opens the adapter itself.
class AdapterTest : public MachineTest, public testing::WithParamInterface<uint32_t> {
protected:
    AdapterTest();
    ~AdapterTest() override;

    sim::CKernelMode kernel{GetParam()};
    bool mayLeaveObjects = false; // for a test that lets their destruction fail
};

// A device in its default state, with a target and a depth-stencil surface bound and cleared: black
// without alpha, depth 1, stencil 0. What must hold before the adapter is opened, such as bits of
// `kernel.adapterBlock`, is set in a derived fixture's constructor, or before `Reopen`.
class DeviceTest : public AdapterTest {
protected:
    static constexpr UINT kSide = 16;

    // What DrawQuad draws: pre-transformed, with two colours and one coordinate.
    struct SVertex {
        float x, y, z, rhw;
        D3DCOLOR diffuse, specular;
        float u, v;
    };

    void SetUp() override { Reopen(); }
    void Reopen();

    void SetVertexFormat(); // of SVertex
    // Covers these pixels exactly, with coordinates from 0 to 1.
    void DrawQuad(D3DCOLOR colour = 0xFFFFFFFF, float z = 0.5f, RECT area = {0, 0, kSide, kSide});
    // Covers the viewport through the vertex shader: a position and a coordinate from 0 to 1.
    void DrawClipSpaceQuad(float z = 0.5f);

    // Assemble, create and set.
    HANDLE UseVertexShader(std::string_view text);
    HANDLE UsePixelShader(std::string_view text);

    sim::SImage Pixels() { return device->ReadPixels(target); }
    D3DCOLOR Pixel(UINT x, UINT y) { return Pixels().At(x, y); }

    std::optional<sim::CAdapter> adapter;
    std::optional<sim::CDevice> device;
    sim::SResource* target = nullptr;
    sim::SResource* depthStencil = nullptr;
};

std::string NameOfGeneration(const testing::TestParamInfo<uint32_t>& info);

#define ON_EACH_GENERATION(Fixture)                                                 \
    INSTANTIATE_TEST_SUITE_P(, Fixture,                                             \
        testing::Values(sim::kGeneration6, sim::kGeneration7, sim::kGeneration7_5), \
        NameOfGeneration)

// No byte differs by more than `tolerance`.
testing::Matcher<D3DCOLOR> IsColour(D3DCOLOR expected, int tolerance = 1);
