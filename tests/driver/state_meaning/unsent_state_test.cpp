// What a program has drawn must not depend on the order in which the runtime hands its states on,
// nor on those that the runtime thinks the driver knows already.
#include "state_test.h"

namespace {

using Funcs = D3DDDI_DEVICEFUNCS;

class UnsentState : public StateTest {
protected:
    // A device without targets.
    void Begin(UINT interface = 9) {
        device.reset();
        adapter.emplace(kernel, sim::SRuntimeVersion{.interface = interface});
        device.emplace(*adapter);
        target = device->CreateRenderTarget(kSide, kSide);
        depthStencil = device->CreateDepthStencil(kSide, kSide);
    }
    // No viewport and no scissor rectangle come with it.
    void BindAlone(const sim::SResource* surface) {
        const D3DDDIARG_SETRENDERTARGET first = {0, surface->handle, 0};
        EXPECT_EQ(device->Call(&Funcs::pfnSetRenderTarget, &first), S_OK);
    }
    UINT CountDrawn() { return std::ranges::count(Pixels().pixels, kWhite); }
};
ON_EACH_GENERATION(UnsentState);

TEST_P(UnsentState, OfLaterInterfacesChangesNothingForAnOlderOne) {
    std::vector<D3DCOLOR> expected;
    for (const UINT interface : {9, 8, 7}) {
        Begin(interface);
        device->SetRenderTarget(0, target);
        device->SetDepthStencil(depthStencil);
        device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF102030);
        device->SetTexture(0, Texture(2, 2, {0xFF800000, 0xFF008000, 0x80000080, 0x40808080}));
        DrawQuad(0xFFC0C0C0, 0.5f, {2, 2, 12, 12});
        Set({{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
            {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}});
        DrawQuad(0xFFFFFFFF, 0.25f, {4, 0, 10, 16});
        device->SetTexture(0, nullptr);
        const auto at = [](float x, float y, D3DCOLOR colour) {
            return SVertex{x, y, 0, 1, colour, 0, 0, 0};
        };
        Draw(D3DPT_POINTLIST, 2, {at(1, 1, 0xFFFF0000), at(14, 14, 0x80FF0000)});
        Draw(D3DPT_LINELIST, 1, {at(1, 15, 0xFF00FF00), at(9, 15, 0xFF0000FF)});

        const std::vector<D3DCOLOR> drawn = Pixels().pixels;
        if (expected.empty())
            expected = drawn;
        EXPECT_EQ(drawn, expected) << interface;
    }
}

TEST_P(UnsentState, OfTheScissorRectangleCutsNothingOff) {
    Begin();
    BindAlone(target);
    device->SetViewport(0, 0, kSide, kSide);
    Set({{D3DRS_SCISSORTESTENABLE, TRUE}});
    device->Clear(D3DCLEAR_TARGET, 0);
    DrawQuad();
    EXPECT_EQ(CountDrawn(), kSide * kSide);
}

TEST_P(UnsentState, OfTheViewportLeavesItAsItWasForTheNextTarget) {
    for (const D3DDDIFORMAT format : {D3DDDIFMT_A8R8G8B8, D3DDDIFORMAT(FourCc("NULL"))}) {
        device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0);
        BindAlone(device->CreateRenderTarget(kSide, kSide, format));
        DrawQuad(0, 0.25f, {0, 0, kSide, kSide / 2});
        BindAlone(target);
        DrawQuad();
        EXPECT_EQ(CountDrawn(), kSide * kSide / 2) << "the nearer half hides the rest";
    }
}

TEST_P(UnsentState, OfTheTargetsKeepsNoDepthBufferFromBeingBound) {
    Begin();
    device->SetDepthStencil(depthStencil);
    device->SetRenderTarget(0, target);
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0, 0.25f);
    DrawQuad();
    EXPECT_EQ(CountDrawn(), 0u);
}

} // namespace
