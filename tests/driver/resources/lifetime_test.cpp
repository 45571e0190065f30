#include "driver/resources/resource_test.h"
#include "support/allocation_failures.h"
#include "surface_layout/resource_info.h"

namespace {

using testing::Each;

class Lifetime : public ResourceTest {
protected:
    HRESULT TryToCreate(const sim::SResourceDescription& description) {
        try {
            device->Destroy(device->CreateResource(description));
            return S_OK;
        } catch (const sim::CCallFailed& failure) {
            return failure.result;
        }
    }

    // As the runtime of another process is given it.
    SarqResInfo PrivateDataOf(sim::SResource* resource) {
        const auto& record = kernel.FindAllocation(kernel.AllocationsOf(resource).at(0))->Record();
        return std::bit_cast<SarqResInfo>(record);
    }
    // The opened resource takes the original's place, and answers for the allocation.
    HRESULT Open(sim::SResource* original, const SarqResInfo& data, sim::SResource& opened,
        UINT size = sizeof(SarqResInfo), UINT flags = 0) {
        const D3DDDI_OPENALLOCATIONINFO allocation = {
            kernel.AllocationsOf(original).at(0), &data, size};
        D3DDDIARG_OPENRESOURCE open = {
            1, &allocation, 0, nullptr, 0, &opened, D3DDDI_ROTATION_IDENTITY, {flags}};
        const HRESULT result = device->Call(&Funcs::pfnOpenResource, &open);
        opened.handle = open.hResource;
        return result;
    }
};
ON_EACH_GENERATION(Lifetime);

TEST_P(Lifetime, RefusesWhatTheAdapterDoesNotOffer) {
    const struct {
        sim::SResourceDescription description;
        HRESULT result;
    } cases[] = {
        {{.format = FourCc("DXT1"), .width = 8, .height = 8, .flags = Usage::RenderTarget},
            D3DERR_NOTAVAILABLE},
        {{.format = D3DDDIFMT_A8R8G8B8, .flags = Usage::ZBuffer}, D3DERR_NOTAVAILABLE},
        {{.format = D3DDDIFMT_R8G8B8, .flags = Usage::Texture}, D3DERR_NOTAVAILABLE},
        {{.format = FourCc("RESZ"), .flags = Usage::RenderTarget}, D3DERR_NOTAVAILABLE},
        {{.flags = Usage::RenderTarget, .samples = 16}, D3DERR_NOTAVAILABLE},
        {{.format = D3DDDIFMT_VERTEXDATA,
             .flags = Usage::VertexBuffer,
             .pool = D3DDDIPOOL_LOCALVIDMEM},
            D3DERR_NOTAVAILABLE},
        {{.flags = Usage::DecodeRenderTarget}, E_INVALIDARG},
        {{.flags = Usage::RenderTarget, .rotation = D3DDDI_ROTATION_90}, E_INVALIDARG},
        {{.flags = Usage::RenderTarget, .chainLength = 0}, E_INVALIDARG},
        {{.flags = Usage::Primary | Usage::SharedResource, .chainLength = 2}, E_INVALIDARG},
        {{.levels = 16, .flags = Usage::Texture}, E_INVALIDARG},
        {{.format = FourCc("YV12"), .width = 4, .height = 4, .levels = 2, .flags = Usage::Texture},
            D3DERR_NOTAVAILABLE},
        {{.format = FourCc("NV12"),
             .width = 4,
             .height = 4,
             .flags = Usage::RenderTarget,
             .samples = 4},
            D3DERR_NOTAVAILABLE},
        {{.format = D3DDDIFMT_D16_LOCKABLE, .pool = D3DDDIPOOL_SYSTEMMEM}, S_OK},
        {{.flags = Usage::Primary | Usage::RenderTarget, .display = 1}, S_OK},
        {{.flags = Usage::Primary | Usage::RenderTarget, .samples = 4, .display = 1}, S_OK},
    };
    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(TryToCreate(cases[i].description), cases[i].result) << "case " << i;
}

TEST_P(Lifetime, EachSurfaceOfAChainHasMemoryOfItsOwn) {
    for (const UINT flags : {Usage::Primary | Usage::RenderTarget, UINT{Usage::RenderTarget}}) {
        sim::SResource* chain =
            device->CreateResource({.width = 9, .height = 5, .flags = flags, .chainLength = 3});
        const auto written = FillWithNoise(chain);
        EXPECT_EQ(Contents(chain), written);
    }
}

TEST_P(Lifetime, ADestroyedTextureServesTheNextLikeIt) {
    const auto create = [&](UINT width) { return device->CreateTexture(width, 8); };
    sim::SResource* first = create(8);
    const HANDLE handle = first->handle;
    EXPECT_EQ(CallsOf(ECallback::Deallocate, [&] { device->Destroy(first); }), 0u);
    EXPECT_EQ(CallsOf(ECallback::Allocate, [&] { EXPECT_NE(create(9)->handle, handle); }), 1u);
    EXPECT_EQ(CallsOf(ECallback::Allocate, [&] { EXPECT_EQ(create(8)->handle, handle); }), 0u);

    // The sixteenth pushes the oldest out.
    for (UINT width = 20; width < 35; ++width)
        device->Destroy(create(width));
    EXPECT_EQ(CallsOf(ECallback::Deallocate, [&] { device->Destroy(create(35)); }), 1u);
    EXPECT_EQ(CallsOf(ECallback::Allocate, [&] { create(21); }), 0u);
    EXPECT_EQ(CallsOf(ECallback::Allocate, [&] { create(20); }), 1u);
}

TEST_P(Lifetime, TheCacheIsEmptiedWhenMemoryRunsOut) {
    device->Destroy(device->CreateTexture(8, 8));
    kernel.FailCallback(1, ECallback::Allocate);
    EXPECT_EQ(CallsOf(ECallback::Deallocate, [&] { device->CreateTexture(4, 4); }), 1u);

    kernel.FailCallback(1, ECallback::Allocate, E_OUTOFMEMORY, 2);
    EXPECT_EQ(TryToCreate({.flags = Usage::Texture}), D3DERR_OUTOFVIDEOMEMORY);
}

TEST_P(Lifetime, WhatIsDestroyedWhileBoundAndInUseIsUnboundAndSubmitted) {
    sim::SResource* texture =
        device->CreateTexture(1, 1, 1, D3DDDIFMT_A8R8G8B8, Usage::SharedResource);
    sim::SResource* second = device->CreateResource(
        {.width = kSide, .height = kSide, .flags = Usage::RenderTarget | Usage::SharedResource});
    device->Write(texture, std::array{0xFF00FF00});
    device->SetTexture(0, texture);
    device->SetRenderTarget(1, second);
    DrawQuad(0xFFFFFFFF, 0.5f, {0, 0, 4, 4});
    for (sim::SResource* resource : {texture, second, depthStencil})
        EXPECT_EQ(
            device->Call(&Funcs::pfnDestroyResource, std::exchange(resource->handle, nullptr)),
            S_OK);

    DrawQuad(0xFF0000FF, 2, {4, 0, 8, 4});
    device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_DISABLE);
    DrawQuad(0xFF0000FF, 0.75f, {4, 0, 8, 4});
    EXPECT_THAT(Pixel(1, 1), IsColour(0xFF00FF00));
    EXPECT_THAT(Pixel(5, 1), IsColour(0xFF0000FF));
}

TEST_P(Lifetime, EveryFailingAllocationLeavesNothing) {
    kernel.rotation = D3DDDI_ROTATION_90;
    const size_t before = kernel.CountOpenObjects();
    const sim::SResourceDescription descriptions[] = {
        {.width = 8,
            .height = 8,
            .levels = 0,
            .flags = Usage::Texture | Usage::CubeMap | Usage::SharedResource},
        {.format = FourCc("YV12"), .width = 8, .height = 8},
        {.width = 8,
            .height = 4,
            .flags = Usage::Primary,
            .chainLength = 2,
            .rotation = D3DDDI_ROTATION_90}};
    for (const sim::SResourceDescription& description : descriptions) {
        EXPECT_GT(WithEachAllocationFailing([&] {
            EXPECT_THAT(TryToCreate(description), testing::AnyOf(S_OK, E_OUTOFMEMORY));
            EXPECT_EQ(kernel.CountOpenObjects(), before);
        }),
            4u);
    }
}

// A program waits then and makes its device anew. For any other reason it might give up.
TEST_P(Lifetime, EveryCallThatFailsWithoutAGpuSaysWhy) {
    sim::SResource* system = InSystemMemory(target->description);
    DrawQuad();
    kernel.FailCallback(1, ECallback::Any, D3DERR_DEVICEREMOVED, INT_MAX);
    const D3DDDIARG_PRESENT present = {target->handle, 0, nullptr, 0, 0, 0};
    D3DDDIARG_LOCK lock = {};
    lock.hResource = target->handle;
    const HRESULT results[] = {device->Call(&Funcs::pfnFlush), TryToCreate(target->description),
        device->Call(&Funcs::pfnLock, &lock), Blt(target, Whole(target), system, Whole(system)),
        device->Call(&Funcs::pfnPresent, &present)};
    kernel.StopFailingCallbacks();
    EXPECT_THAT(results, Each(D3DERR_DEVICEREMOVED));
}

TEST_P(Lifetime, AnOpenedResourceShowsWhatItsMakerWrote) {
    for (const UINT kind : {0u, UINT{Usage::CubeMap}}) {
        sim::SResource* shared = device->CreateResource({.width = 8,
            .height = 8,
            .levels = 3,
            .flags = Usage::Texture | Usage::SharedResource | kind});
        const auto written = FillWithNoise(shared);
        sim::SResource opened(shared->description);
        ASSERT_EQ(Open(shared, PrivateDataOf(shared), opened), S_OK);
        EXPECT_EQ(Contents(&opened), written);
        EXPECT_EQ(device->Call(&Funcs::pfnDestroyResource, opened.handle), S_OK);
    }
}

TEST_P(Lifetime, WhateverIsOfferedCanBeSharedAndOpened) {
    const auto share = [&](D3DDDIFORMAT format, UINT flags, UINT samples = 0) {
        SCOPED_TRACE(NameOf(format) + ", samples: " + std::to_string(samples));
        sim::SResource* shared =
            device->CreateResource({format, 8, 8, 1, 1, flags | Usage::SharedResource, samples});
        sim::SResource opened(shared->description);
        EXPECT_EQ(Open(shared, PrivateDataOf(shared), opened), S_OK);
        EXPECT_EQ(device->Call(&Funcs::pfnDestroyResource, opened.handle), S_OK);
    };
    for (const D3DDDIFORMAT format : FormatsFor(FORMATOP_OFFSCREENPLAIN))
        share(format, 0);
    for (const D3DDDIFORMAT format : FormatsFor(FORMATOP_OFFSCREEN_RENDERTARGET)) {
        const std::vector<FORMATOP> entries = adapter->Formats();
        const UINT offered = std::ranges::find(entries, format, &FORMATOP::Format)->BltMsTypes;
        for (const UINT samples : {0, 2, 4, 8}) {
            if (!samples || offered >> (samples - 1) & 1)
                share(format, Usage::RenderTarget, samples);
        }
    }
}

TEST_P(Lifetime, OpeningMayTakeTheAlphaAway) {
    sim::SResource* shared =
        device->CreateResource({.flags = Usage::RenderTarget | Usage::SharedResource});
    device->Write(shared, std::array{0x10203040});
    sim::SResource opened(shared->description);
    ASSERT_EQ(Open(shared, PrivateDataOf(shared), opened, sizeof(SarqResInfo),
                  D3DDDI_OPENRESOURCEFLAGS::AlphaOverride),
        S_OK);
    device->Blt(&opened, target);
    EXPECT_THAT(Pixels().pixels, Each(0xFF203040));
    device->Call(&Funcs::pfnDestroyResource, opened.handle);
}

TEST_P(Lifetime, AnOpenedPrimaryOfATurnedDisplayIsDrawnUprightAndShownTurned) {
    sim::SResource* shared = device->CreateResource({.width = 2,
        .height = 3,
        .flags = Usage::Primary | Usage::RenderTarget | Usage::SharedResource});
    kernel.rotation = D3DDDI_ROTATION_90;
    sim::SResource opened({.width = 3, .height = 2});
    ASSERT_EQ(Open(shared, PrivateDataOf(shared), opened, sizeof(SarqResInfo),
                  D3DDDI_OPENRESOURCEFLAGS::Fullscreen),
        S_OK);
    device->Write(&opened, std::array{1, 2, 3, 4, 5, 6});
    EXPECT_THAT(PixelsOf(shared), testing::ElementsAre(3, 6, 2, 5, 1, 4));
    EXPECT_EQ(device->Call(&Funcs::pfnDestroyResource, opened.handle), S_OK);
}

TEST_P(Lifetime, PrivateDataThatLiesIsRefused) {
    sim::SResource* shared =
        device->CreateTexture(32, 32, 3, D3DDDIFMT_A8R8G8B8, Usage::SharedResource);
    void (*const lies[])(SarqResInfo&) = {
        [](SarqResInfo& info) { ++info.buildNumber; },
        [](SarqResInfo& info) { info.tex.format = 96; },
        [](SarqResInfo& info) { info.tex.maxLod = 15; },
        [](SarqResInfo& info) { info.tex.type = SarqType{99}; },
        [](SarqResInfo& info) { info.tex.baseHeight = 4000; },
        [](SarqResInfo& info) { info.tex.baseWidth = 0; },
        [](SarqResInfo& info) { info.tex.lockPitch = 4; },
        [](SarqResInfo& info) { info.tex.lockSize = 64; },
        [](SarqResInfo& info) { info.tex.bitsPerPixel = 8; },
        [](SarqResInfo& info) { info.tex.runtimeFormat = D3DDDIFMT_A32B32G32R32F; },
        [](SarqResInfo& info) { info.tex.runtimeFormat = 12345; },
        [](SarqResInfo& info) { info.runtimeFlags |= Usage::CubeMap; },
        [](SarqResInfo& info) { info.runtimeFlags |= Usage::AutogenMipmap; },
    };
    sim::SResource opened(shared->description);
    for (size_t i = 0; i < std::size(lies); ++i) {
        SarqResInfo data = PrivateDataOf(shared);
        lies[i](data);
        EXPECT_EQ(Open(shared, data, opened), E_INVALIDARG) << "lie " << i;
        EXPECT_EQ(opened.handle, nullptr);
    }
    EXPECT_EQ(Open(shared, PrivateDataOf(shared), opened, sizeof(SarqResInfo) - 1), E_INVALIDARG);

    // Memory of the other process is not ours to free.
    SarqResInfo data = PrivateDataOf(shared);
    data.ownsSystemMemory = true;
    data.systemMemoryBlock = &data;
    ASSERT_EQ(Open(shared, data, opened), S_OK);
    device->Call(&Funcs::pfnDestroyResource, opened.handle);
}

// Such as the desktop's primary. Nothing says which of its own fields that driver fills in.
TEST_P(Lifetime, WhatTheKernelHasMadeOpensHoweverItIsDescribed) {
    sim::SResource* shared = device->CreateResource({.width = 24,
        .height = 9,
        .flags = Usage::Primary | Usage::RenderTarget | Usage::SharedResource});
    const auto pixels = PixelsOf(TargetWith(24, std::vector<D3DCOLOR>(24 * 9, 0xFF123456)));
    void (*const omissions[])(SarqResInfo&) = {
        [](SarqResInfo&) {},
        [](SarqResInfo& info) { info.buildNumber = 0; },
        [](SarqResInfo& info) { info.tex.bitsPerPixel = 0; },
        [](SarqResInfo& info) { info.tex.flags.usage &= ~SarqUsage::kFlipChain; },
        [](SarqResInfo& info) { info.tex.depth = info.tex.arraySize = info.tex.samples = 0; },
        [](SarqResInfo& info) { info.tex.lockSize = 0; },
        [](SarqResInfo& info) { info.tex.lockPitch = 0; },
        [](SarqResInfo& info) { info.tex.allocationSize = info.tex.allocationPitch = 0; },
    };
    for (size_t i = 0; i < std::size(omissions); ++i) {
        SCOPED_TRACE(i);
        SarqResInfo data = PrivateDataOf(shared);
        data.tex.type = SarqType::Primary;
        data.runtimeFlags = 0;
        omissions[i](data);
        sim::SResource opened(shared->description);
        ASSERT_EQ(Open(shared, data, opened), S_OK);
        // By the GPU and by the processor, there and back.
        EXPECT_EQ(Fill(&opened, Whole(&opened), 0xFF000000 + i), S_OK);
        EXPECT_THAT(PixelsOf(&opened), Each(0xFF000000 + i));
        device->Write(&opened, pixels);
        device->Flush();
        EXPECT_EQ(PixelsOf(shared), pixels);
        EXPECT_EQ(device->Call(&Funcs::pfnDestroyResource, opened.handle), S_OK);
    }
}

// Another process may say that the kernel has made what it shares.
TEST_P(Lifetime, WhatOthersMakeUpForTheKernelHarmsNobody) {
    sim::SResource* shared = device->CreateResource(
        {.width = 24, .height = 9, .flags = Usage::RenderTarget | Usage::SharedResource});
    kernel.execution = sim::EExecution::Discarding;
    // The kernel refuses some of what then follows.
    kernel.onFault = [](const std::string&) {};
    std::minstd_rand random(GetParam());
    for (int i = 0; i < 2000; ++i) {
        SarqResInfo data = PrivateDataOf(shared);
        data.runtimeFlags = 0;
        for (int lies = 1 + random() % 3; lies; --lies) {
            constexpr uint32_t kValues[] = {0, 1, 2, 3, 5, 8, 14, 20, 32, 64, 100, 4096, 0x10020,
                0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
            auto* words = reinterpret_cast<uint32_t*>(&data.tex);
            const bool isInHead = random() % 4;
            words[random() % (isInHead ? 26 : sizeof data.tex / 4)] =
                kValues[random() % std::size(kValues)];
        }
        sim::SResource opened(shared->description);
        if (Open(shared, data, opened) != S_OK)
            continue;
        D3DDDIARG_LOCK lock = {};
        lock.hResource = opened.handle;
        if (device->Call(&Funcs::pfnLock, &lock) == S_OK) {
            static_cast<volatile BYTE*>(lock.pSurfData)[0] = 1;
            const D3DDDIARG_UNLOCK unlock = {opened.handle, 0, {}};
            device->Call(&Funcs::pfnUnlock, &unlock);
        }
        Blt(&opened, {0, 0, 4, 4}, target, {0, 0, 4, 4});
        Blt(target, {0, 0, 4, 4}, &opened, {0, 0, 8, 8});
        device->Call(&Funcs::pfnDestroyResource, opened.handle);
    }
}

TEST_P(Lifetime, TellsWhereResourcesAreAndPassesPrioritiesOn) {
    sim::SResource* chain = device->CreateResource({.flags = Usage::Primary, .chainLength = 3});
    const HANDLE handles[] = {target->handle, chain->handle};
    const D3DDDIARG_QUERYRESOURCERESIDENCY query = {handles, 2};
    const std::pair<UINT, HRESULT> answers[] = {
        {1, S_OK}, {2, S_RESIDENT_IN_SHARED_MEMORY}, {3, S_NOT_RESIDENT}, {4, E_OUTOFMEMORY}};
    for (const auto& [status, result] : answers) {
        kernel.residency = D3DDDI_RESIDENCYSTATUS(status);
        EXPECT_EQ(device->Call(&Funcs::pfnQueryResourceResidency, &query), result);
    }
    const D3DDDIARG_QUERYRESOURCERESIDENCY none = {handles, 0};
    EXPECT_EQ(device->Call(&Funcs::pfnQueryResourceResidency, &none), E_INVALIDARG);

    const D3DDDIARG_SETPRIORITY priority = {chain->handle, 77};
    EXPECT_EQ(device->Call(&Funcs::pfnSetPriority, &priority), S_OK);
    ASSERT_EQ(kernel.AllocationsOf(chain).size(), 3u);
    for (const D3DKMT_HANDLE allocation : kernel.AllocationsOf(chain))
        EXPECT_EQ(kernel.FindAllocation(allocation)->priority, 77u);
}

} // namespace
