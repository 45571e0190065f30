// A clear takes one of many ways, by its colour, its edges and what the surface still owes. All
// must leave what a plain model does.
#include <random>

#include "services/adapter_flag.h"
#include "simulator/system/host.h"
#include "support/driver/driver_test.h"
#include "support/seeds.h"

namespace {

// No whole number of any kind of block.
constexpr LONG kWidth = 44, kHeight = 18;
constexpr RECT kWhole{0, 0, kWidth, kHeight};

// Every test that uses the model changes the surface through the device and `model` by plain
// loops, then compares the two pixel by pixel. The model has one word for each pixel, row after
// row without padding, and stands for a colour or for a pair of depth and stencil steps.
class ClearPaths : public DeviceTest {
protected:
    // Target and depth buffer get the same size and number of samples, as they are bound together.
    void Use(D3DDDIFORMAT format, D3DDDIFORMAT depthFormat, UINT samples) {
        device->SetRenderTarget(
            0, target = device->CreateRenderTarget(kWidth, kHeight, format, samples));
        device->SetDepthStencil(
            depthStencil = device->CreateDepthStencil(kWidth, kHeight, depthFormat, samples));
    }

    // The count must not be 0.
    UINT Pick(UINT count) { return random() % count; }

    // The area is never empty and stays inside the surface. Its left and right edges are multiples
    // of 1, 2 or 4 pixels, its rows are free; a step of 8 stands for the whole surface. With step
    // 4 there are 11 columns: left 10 leaves 11 as the one choice for right, which gives pixels 40
    // to 44.
    RECT PickArea() {
        const LONG step = 1 << Pick(4);
        if (step == 8)
            return kWhole;
        const LONG left = Pick(kWidth / step), top = Pick(kHeight);
        const LONG right = left + 1 + Pick(kWidth / step - left);
        return {left * step, top, right * step, top + 1 + LONG(Pick(kHeight - top))};
    }

    template <class Change>
    void ChangeModel(const RECT& area, Change change) {
        // Right and bottom are exclusive, as in a RECT. `change` gets a reference to the old
        // value, so it can replace just a part of it.
        for (LONG y = area.top; y < area.bottom; ++y)
            std::for_each_n(&model[y * kWidth + area.left], area.right - area.left, change);
    }

    void ExpectModel(const std::string& history) {
        const sim::SImage image = Pixels();
        // The position of the first difference gives its pixel: 100 is column 12 of row 2. A
        // failed assertion leaves this function alone, so the loops of the callers look at
        // HasFailure themselves.
        const auto [expected, found] = std::ranges::mismatch(model, image.pixels);
        const auto at = expected - model.begin();
        ASSERT_EQ(expected, model.end()) << history << "at " << at % kWidth << "," << at / kWidth
                                         << std::hex << ": " << *found << " for " << *expected;
    }

    void TryColours(UINT samples) {
        // Those of fast clears, and what a packed clear must not compute with: NaNs and denormals.
        constexpr D3DCOLOR kColours[] = {
            0, 0xFFFF0000, 0x00FF00FF, 0xFF800001, 0x7FC01234, 0x00000007, 0x80000000, 0x12345678};
        Use(D3DDDIFMT_A8R8G8B8, D3DDDIFMT_S8D24, samples);
        // Without the depth test a quad replaces what is beneath it as a clear does, and the model
        // can treat both alike.
        device->SetRenderState(D3DRS_ZENABLE, FALSE);
        std::string history = std::to_string(samples) + " samples\n";
        for (int round = 0; round < 40 && !HasFailure(); ++round) {
            // The first round covers everything, since the surface is new and the model may still
            // hold the result of an earlier call.
            const RECT area = round ? PickArea() : kWhole;
            const D3DCOLOR colour = kColours[Pick(std::size(kColours))];
            // One change in four is a draw, so that clears also come before and after ordinary
            // rendering.
            const bool draws = Pick(4) == 0;
            history += testing::PrintToString(std::tuple{
                           draws, colour, area.left, area.top, area.right, area.bottom}) +
                       "\n";
            draws ? DrawQuad(colour, 0.5f, area)
                  : device->Clear(D3DCLEAR_TARGET, colour, 1, 0, {area});
            ChangeModel(area, [&](uint32_t& value) { value = colour; });
            // Reading back may settle what a clear has left open. Comparing after every second
            // round lets two changes meet before that happens.
            if (round % 2)
                ExpectModel(history);
        }
    }

    // Depths and stencil values come in three steps each. The model has the first in its green and
    // the second in its blue, and this paints the target likewise.
    static constexpr UINT kSteps = 3;
    // The steps 0, 1 and 2 are depths 0.25, 0.5 and 0.75.
    static float DepthOf(UINT step) { return 0.25f + 0.25f * step; }
    // Each quad lies 0.1 before its step and passes where the stored depth is at least that step.
    // A stored 0.5 lets the quads at 0.15 and 0.4 through but not the one at 0.65, so the last
    // colour to arrive is that of step 1. The depths must go upwards for this. Depth writes are
    // off and the stencil is kept, so painting leaves the buffer as it was. White, which no model
    // value equals, remains where no quad passes.
    void PaintDepthAndStencil(bool hasStencil) {
        device->Clear(D3DCLEAR_TARGET, 0xFFFFFFFF);
        device->SetRenderState(D3DRS_ZWRITEENABLE, FALSE);
        device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_EQUAL);
        device->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_KEEP);
        device->SetRenderState(D3DRS_ZFUNC, D3DCMP_LESS);
        for (UINT stencil = 0; stencil < (hasStencil ? kSteps : 1); ++stencil) {
            device->SetRenderState(D3DRS_STENCILREF, stencil);
            for (UINT depth = 0; depth < kSteps; ++depth)
                DrawQuad(depth << 8 | stencil, DepthOf(depth) - 0.1f, kWhole);
        }
    }

    void TryDepthAndStencil(D3DDDIFORMAT format, UINT samples) {
        const bool hasStencil = format == D3DDDIFMT_S8D24;
        Use(D3DDDIFMT_A8R8G8B8, format, samples);
        // The second buffer receives the copies and then changes places with the first, so later
        // rounds go on with copied contents.
        sim::SResource* other = device->CreateDepthStencil(kWidth, kHeight, format, samples);
        device->SetRenderState(D3DRS_ZENABLE, TRUE);
        device->SetRenderState(D3DRS_STENCILENABLE, hasStencil);
        std::string history =
            "format " + std::to_string(format) + ", " + std::to_string(samples) + " samples\n";
        for (int round = 0; round < 20 && !HasFailure(); ++round) {
            enum { kBoth, kDepth, kStencil, kDraw, kCopy, kKinds };
            const UINT kind = round ? Pick(kKinds) : UINT{kBoth};
            const RECT area = round ? PickArea() : kWhole;
            const UINT depth = Pick(kSteps), stencil = hasStencil ? Pick(kSteps) : 0;
            history += testing::PrintToString(std::tuple{
                           kind, depth, stencil, area.left, area.top, area.right, area.bottom}) +
                       "\n";
            // A copy sets neither part and leaves the model alone. A stencil round on a format
            // without stencil also sets neither; its clear then has no flags.
            const bool setsDepth = kind != kStencil && kind != kCopy;
            const bool setsStencil = kind != kDepth && kind != kCopy && hasStencil;
            if (kind == kCopy) {
                // The copy covers the whole buffer, so it doesn't matter what `other` held from
                // earlier rounds.
                device->Blt(depthStencil, other);
                std::swap(depthStencil, other);
                device->SetDepthStencil(depthStencil);
            } else if (kind == kDraw) {
                // All of these are set again for each draw because painting leaves other values
                // behind. With both comparisons at ALWAYS the quad stores its depth and stencil
                // wherever it lies, as a clear of both would.
                device->SetRenderState(D3DRS_ZWRITEENABLE, TRUE);
                device->SetRenderState(D3DRS_ZFUNC, D3DCMP_ALWAYS);
                device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_ALWAYS);
                device->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_REPLACE);
                device->SetRenderState(D3DRS_STENCILREF, stencil);
                DrawQuad(0, DepthOf(depth), area);
            } else {
                device->Clear(setsDepth * D3DCLEAR_ZBUFFER | setsStencil * D3DCLEAR_STENCIL, 0,
                    DepthOf(depth), stencil, {area});
            }
            ChangeModel(area, [&](uint32_t& value) {
                // Leftovers of an earlier call have to go: the run with D16 sets no stencil and
                // would otherwise keep the blue of the run with S8D24 before it.
                if (!round)
                    value = 0;
                // The part that isn't set keeps its old value: 0x0201 with depth step 1 alone
                // becomes 0x0101.
                value = (setsDepth ? depth << 8 : value & 0xFF00) |
                        (setsStencil ? stencil : value & 0xFF);
            });
            // Painting after rounds 3, 7, 11, 15 and 19 lets four changes pile up before the
            // buffer is looked at.
            if (round % 4 == 3) {
                PaintDepthAndStencil(hasStencil);
                ExpectModel(history);
            }
        }
    }

    std::mt19937 random{GetParam()};
    std::vector<uint32_t> model = std::vector<uint32_t>(kWidth * kHeight);
};
ON_EACH_GENERATION(ClearPaths);

TEST_P(ClearPaths, ColoursArriveBitForBit) {
    for (const uint32_t seed : GetSeeds(1)) {
        random.seed(16 * seed + GetParam());
        // Eight samples are left out on generation 6.
        for (const UINT samples : {0, 4, 8})
            if (samples < 8 || GetParam() != sim::kGeneration6)
                TryColours(samples);
        ASSERT_FALSE(HasFailure()) << "seed " << seed;
    }
}

TEST_P(ClearPaths, DepthAndStencilOutlastPartialClearsAndCopies) {
    for (const uint32_t seed : GetSeeds(1)) {
        random.seed(16 * seed + GetParam());
        TryDepthAndStencil(D3DDDIFMT_S8D24, 0);
        TryDepthAndStencil(D3DDDIFMT_D16, 0);
        TryDepthAndStencil(D3DDDIFMT_S8D24, 4);
        ASSERT_FALSE(HasFailure()) << "seed " << seed;
    }
    // Without these a driver that took the slow way everywhere would pass too.
    EXPECT_GT(kernel.Statistics().fastClears, 0u);
    EXPECT_GT(kernel.Statistics().resolves, 0u);
}

TEST_P(ClearPaths, SoTheyDoOnAdaptersThatCannotDoEverything) {
    using enum EAdapterFlag;
    for (const EAdapterFlag flag :
        {NoFastDepthClears, NoHierarchicalDepth, StallAfterFastDepthClear}) {
        const auto position = static_cast<uint32_t>(flag);
        SCOPED_TRACE(position);
        // The flags lie in words of 32 bits: flag 37 would be bit 5 of word 1. The device is
        // opened again afterwards so that it starts with the flag, and the bit is cleared at the
        // end so that each flag is tried alone.
        kernel.adapterBlock.SetBit(position / 32, position % 32);
        Reopen();
        TryDepthAndStencil(D3DDDIFMT_S8D24, 0);
        kernel.adapterBlock.SetBit(position / 32, position % 32, false);
    }
}

TEST_P(ClearPaths, AResolveAveragesTheSamplesOfAnEdge) {
    Use(D3DDDIFMT_A8R8G8B8, D3DDDIFMT_S8D24, 4);
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF0000FF);
    // Its left edge runs through the middle of column 4.
    const SVertex corners[] = {{4, -100, 0.5f, 1, 0xFFFF0000, 0, 0, 0},
        {200, 0, 0.5f, 1, 0xFFFF0000, 0, 0, 0}, {4, 100, 0.5f, 1, 0xFFFF0000, 0, 0, 0}};
    SetVertexFormat();
    device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners);
    // The copy has four samples as well, and reading it must give the same average at the edge as
    // reading the original.
    sim::SResource* copy = device->CreateRenderTarget(kWidth, kHeight, D3DDDIFMT_A8R8G8B8, 4);
    device->Blt(target, copy);
    for (sim::SResource* surface : {target, copy}) {
        const sim::SImage image = device->ReadPixels(surface);
        EXPECT_EQ(image.At(3, 7), 0xFF0000FF);
        EXPECT_THAT(image.At(4, 7), IsColour(0xFF800080));
        EXPECT_EQ(image.At(5, 7), 0xFFFF0000);
    }
}

// The clear would show any of these states: the write mask lets through just red, and blending
// would add instead of replace. Quads pass where the clear put depth 0.25, in the first eight
// columns. There the second quad adds 0.2, which is 0x33, to the red 0x10 and gives 0x43, which
// also shows that blending, mask and shader are back after the clear. Pixel 8 lies outside the
// clear and stays 0.
TEST_P(ClearPaths, TheApplicationsStateNeitherReachesAClearNorSuffersFromIt) {
    UsePixelShader("ps_2_0\n mov oC0, c0");
    device->SetPixelShaderConstantF(0, {{0.2f, 0.2f, 0.2f, 0.2f}});
    device->SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
    device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ONE);
    device->SetRenderState(D3DRS_COLORWRITEENABLE, 1);
    device->SetRenderState(D3DRS_ZFUNC, D3DCMP_GREATER);
    device->SetRenderState(D3DRS_ZWRITEENABLE, FALSE);
    DrawQuad();
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0x10101010, 0.25f, 0, {{0, 0, 8, kSide}});
    DrawQuad();
    EXPECT_EQ(Pixel(7, 3), 0x10431010u);
    EXPECT_EQ(Pixel(8, 3), 0u);
}

TEST_P(ClearPaths, AnOcclusionQueryCountsNoClear) {
    const HANDLE query = device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION);
    device->BeginQuery(query);
    DrawQuad(0xFFFFFFFF, 0.5f, {0, 0, 3, 2});
    // The quads count 3 * 2 and 5 * 1 pixels, 11 together. The clear between them covers 14 * 14
    // pixels, and any of them counted would be seen in the sum.
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0x12345678, 0.75f, 0, {{1, 1, 15, 15}});
    DrawQuad(0xFFFFFFFF, 0.25f, {0, 0, 5, 1});
    device->EndQuery(query);
    EXPECT_EQ(device->QueryResult<UINT>(query), 11u);
}

// Also where memory was short before, when the surface was bound.
TEST_P(ClearPaths, AClearThatFindsNoMemorySaysSo) {
    // Returns false if the driver reported a failure during the call. Failing is switched off
    // again either way, so that creating and reading surfaces outside the call isn't disturbed.
    const auto isDoneWithout = [](uint32_t allocation, auto call) {
        sim::FailAllocation(allocation);
        bool isDone = true;
        try {
            call();
        } catch (const sim::CCallFailed&) {
            isDone = false;
        }
        sim::StopFailingAllocations();
        return isDone;
    };
    uint32_t failures = 0;
    for (uint32_t allocation = 1; allocation < 8; ++allocation) {
        sim::SResource* surface = device->CreateRenderTarget(kSide, kSide);
        device->Write(surface, std::vector<D3DCOLOR>(kSide * kSide, 1));
        // Whether the binding succeeds doesn't matter here; it may leave the device with something
        // missing that the clear then has to notice.
        isDoneWithout(allocation, [&] { device->SetRenderTarget(0, surface); });
        const bool isCleared =
            isDoneWithout(allocation, [&] { device->Clear(D3DCLEAR_TARGET, 2); });
        failures += !isCleared;
        // A clear that reports success must have written its colour. One that reports failure may
        // have left anything.
        EXPECT_TRUE(!isCleared || device->ReadPixels(surface).At(3, 3) == 2) << allocation;
    }
    // At least one failure has to be met, otherwise the loop has tried nothing but clears with
    // enough memory.
    EXPECT_GT(failures, 0u);
}

} // namespace
