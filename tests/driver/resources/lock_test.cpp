#include <atomic>
#include <thread>

#include "driver/resources/resource_test.h"
#include "services/adapter_flag.h"

namespace {

using testing::Each;

class Locks : public ResourceTest {
protected:
    HRESULT TryToLock(
        sim::SResource* resource, UINT flags, D3DDDIBOX box = {}, UINT subresource = 0) {
        lock = {};
        lock.hResource = resource->handle;
        lock.SubResourceIndex = subresource;
        lock.Box = box;
        lock.Flags.Value = flags;
        return device->Call(&Funcs::pfnLock, &lock);
    }
    BYTE* Locked(UINT row = 0, UINT slice = 0) const {
        return static_cast<BYTE*>(lock.pSurfData) + row * lock.Pitch + slice * lock.SlicePitch;
    }

    D3DDDIARG_LOCK lock;
};
ON_EACH_GENERATION(Locks);

TEST_P(Locks, EveryLevelOfEveryFormatKeepsWhatWasWritten) {
    const struct {
        UINT operation, flags, width, height, depth;
    } kinds[] = {{FORMATOP_TEXTURE, 0, 38, 21, 1},
        {FORMATOP_CUBETEXTURE, Usage::CubeMap, 12, 12, 1},
        {FORMATOP_VOLUMETEXTURE, Usage::Volume, 10, 6, 5}};
    for (const auto& kind : kinds) {
        for (const D3DDDIFORMAT format : FormatsFor(kind.operation)) {
            sim::SResource* texture = device->CreateResource(
                {format, kind.width, kind.height, kind.depth, 0, Usage::Texture | kind.flags});
            const auto written = FillWithNoise(texture);
            EXPECT_EQ(Contents(texture), written) << NameOf(format) << ", kind " << kind.operation;
            device->Destroy(texture);
        }
    }
}

TEST_P(Locks, RefusesWhatContradictsItselfOrLiesOutside) {
    sim::SResource* texture = device->CreateTexture(8, 8, 2);
    sim::SResource* volume = device->CreateVolumeTexture(4, 4, 4);
    sim::SResource* buffer = device->CreateVertexBuffer(Bytes(100));
    const uint32_t calls = CallsOf(ECallback::Lock, [&] {
        EXPECT_EQ(TryToLock(texture, LockFlags::ReadOnly | LockFlags::Discard), E_INVALIDARG);
        EXPECT_EQ(TryToLock(texture, LockFlags::RangeValid | LockFlags::BoxValid), E_INVALIDARG);
        EXPECT_EQ(TryToLock(texture, 0, {}, 2), E_INVALIDARG);
        EXPECT_EQ(TryToLock(texture, LockFlags::AreaValid, {0, 0, 5, 4, 0, 0}, 1), E_INVALIDARG);
        EXPECT_EQ(TryToLock(texture, LockFlags::AreaValid, {~0u, 0, 4, 4, 0, 0}), E_INVALIDARG);
        EXPECT_EQ(TryToLock(volume, LockFlags::BoxValid, {0, 0, 4, 4, 3, 5}), E_INVALIDARG);
        EXPECT_EQ(TryToLock(buffer, LockFlags::RangeValid, {~0u, 2, 0, 0, 0, 0}), E_INVALIDARG);
        EXPECT_EQ(TryToLock(InSystemMemory(texture->description), 0), E_INVALIDARG);
        EXPECT_EQ(
            TryToLock(device->CreateTexture(8, 8, 1, D3DDDIFMT_A8R8G8B8, Usage::NotLockable), 0),
            E_INVALIDARG);
    });
    EXPECT_EQ(calls, 0u);
}

TEST_P(Locks, AnAreaBeginsAtItsCornerAndLeavesTheRest) {
    // Format, and the byte and row at which texel (4, 8) lies.
    const std::tuple<D3DDDIFORMAT, UINT, UINT> cases[] = {
        {D3DDDIFMT_A8R8G8B8, 16, 8}, {FourCc("DXT1"), 8, 2}, {FourCc("ATI2"), 16, 2}};
    for (const auto& [format, byte, row] : cases) {
        sim::SResource* texture = device->CreateTexture(16, 16, 1, format);
        Bytes expected = FillWithNoise(texture)[0];
        ASSERT_EQ(TryToLock(texture, LockFlags::AreaValid, {4, 8, 8, 12, 0, 0}), S_OK);
        expected[row * texture->ExtentOf(0).rowBytes + byte] = ++*Locked();
        device->Unlock(texture);
        EXPECT_EQ(device->ReadBytes(texture), expected) << NameOf(format);
    }
}

TEST_P(Locks, OnlyTheLockedBoxesOfAVolumeAreWrittenBack) {
    sim::SResource* volume = device->CreateVolumeTexture(10, 10, 4, 1, FourCc("DXT1"));
    sim::SResource* source = InSystemMemory(volume->description);
    Bytes expected = FillWithNoise(source)[0];
    device->UpdateTexture(source, volume);

    ASSERT_EQ(TryToLock(volume, LockFlags::BoxValid, {4, 4, 8, 8, 1, 3}), S_OK);
    EXPECT_EQ(lock.Pitch, 24u);
    EXPECT_EQ(lock.SlicePitch, 72u);
    expected[2 * 72 + 24 + 8] = ++*Locked(0, 1);
    // A second box while the first is open.
    ASSERT_EQ(TryToLock(volume, LockFlags::BoxValid, {0, 0, 4, 4, 0, 1}), S_OK);
    expected[0] = ++*Locked();
    device->Unlock(volume);
    device->Unlock(volume);

    ASSERT_EQ(TryToLock(volume, LockFlags::ReadOnly), S_OK);
    ++*Locked();
    device->Unlock(volume);
    EXPECT_EQ(device->ReadBytes(volume), expected);
}

TEST_P(Locks, LevelsShareOneMappingUntilTheLastIsUnlocked) {
    sim::SResource* texture = device->CreateTexture(8, 8, 2);
    const auto openMappings = [&] {
        return kernel.Calls(ECallback::Lock) - kernel.Calls(ECallback::Unlock);
    };
    const uint32_t before = openMappings();
    device->Lock(texture, 0), device->Lock(texture, 1);
    EXPECT_EQ(openMappings(), before + 1);
    device->Unlock(texture, 0);
    EXPECT_EQ(openMappings(), before + 1);
    device->Unlock(texture, 1), device->Unlock(texture, 1);
    EXPECT_EQ(openMappings(), before);
}

TEST_P(Locks, NoneFailsBehindAnOpenOne) {
    sim::SResource* texture = device->CreateTexture(4, 4, 2);
    device->Lock(texture, 0);
    device->SetTexture(0, texture);
    kernel.execution = sim::EExecution::Lagging;
    DrawQuad(), device->Flush();
    kernel.FailCallback(1, ECallback::Lock);
    std::atomic<bool> hasGoneOn = false;
    std::thread gpu([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        hasGoneOn = true;
        kernel.Finish();
    });
    EXPECT_EQ(TryToLock(texture, 0, {}, 1), S_OK);
    EXPECT_TRUE(hasGoneOn) << "the GPU still reads it";
    gpu.join();
    EXPECT_TRUE(kernel.StopFailingCallbacks());
}

TEST_P(Locks, SubmitsOnlyWhatItMustWaitFor) {
    sim::SResource* texture = device->CreateTexture(1, 1);
    const auto submissions = [&](sim::SResource* resource, UINT flags) {
        DrawQuad();
        return CallsOf(
            ECallback::Render, [&] { device->Lock(resource, 0, flags), device->Unlock(resource); });
    };
    EXPECT_EQ(submissions(texture, 0), 0u);
    device->SetTexture(0, texture);
    EXPECT_EQ(submissions(texture, LockFlags::ReadOnly), 0u);
    EXPECT_EQ(submissions(texture, LockFlags::Discard), 0u);
    EXPECT_EQ(submissions(texture, 0), 1u);
    EXPECT_EQ(submissions(target, LockFlags::ReadOnly), 1u);
    // Only the batch before has used it.
    DrawQuad(), device->Flush();
    device->SetTexture(0, device->CreateTexture(1, 1));
    EXPECT_EQ(submissions(texture, 0), 0u);

    kernel.execution = sim::EExecution::Lagging;
    DrawQuad();
    EXPECT_EQ(TryToLock(target, LockFlags::DoNotWait), D3DERR_WASSTILLDRAWING);
    // Its aperture can only be waited for.
    EXPECT_EQ(TryToLock(target, LockFlags::NoOverwrite), S_OK);
}

TEST_P(Locks, ARefusedBatchIsTheLossOfWhatItHasDrawn) {
    sim::SResource* texture = device->CreateTexture(1, 1);
    const auto lock = [&](sim::SResource* resource) {
        device->SetTexture(0, texture);
        DrawQuad();
        kernel.FailCallback(1, ECallback::Render, E_OUTOFMEMORY);
        const HRESULT result = TryToLock(resource, 0);
        EXPECT_TRUE(kernel.StopFailingCallbacks());
        return result;
    };
    EXPECT_EQ(lock(target), E_OUTOFMEMORY);
    EXPECT_EQ(lock(texture), S_OK);
}

TEST_P(Locks, NobodyWaitsForALevelBesideADiscardedOne) {
    kernel.execution = sim::EExecution::Lagging;
    sim::SResource* texture = device->CreateTexture(4, 4, 2, D3DDDIFMT_A8R8G8B8, Usage::Dynamic);
    device->SetTexture(0, texture);
    DrawQuad();
    // Of another surface: the one that is shown would be waited for.
    device->Present(device->CreateRenderTarget(1, 1));
    device->Flush();
    EXPECT_EQ(TryToLock(texture, LockFlags::Discard), S_OK);
    EXPECT_EQ(TryToLock(texture, LockFlags::DoNotWait, {}, 1), S_OK);
}

TEST_P(Locks, EachDrawSeesTheTextureAsItWasBeforeTheNextDiscard) {
    kernel.execution = sim::EExecution::Lagging;
    for (LONG levels = 1; levels <= 3; ++levels) {
        sim::SResource* texture =
            device->CreateTexture(4, 4, levels, D3DDDIFMT_A8R8G8B8, Usage::Dynamic);
        device->SetTexture(0, texture);
        for (LONG x = 0; x < 4; ++x) {
            // The first discard gives up all levels, so nobody waits for the others either.
            const std::vector<D3DCOLOR> texels(4, 0xFF000010 + 0x20 * x);
            for (LONG level = 0; level < levels; ++level) {
                const UINT flags = LockFlags::Discard | LockFlags::DoNotWait;
                const sim::SLocked locked = device->Lock(texture, level, flags);
                for (LONG y = 0; y < 4 >> level; ++y)
                    std::memcpy(locked.bytes + y * locked.pitch, texels.data(), 16 >> level);
                device->Unlock(texture, level);
            }
            DrawQuad(0xFFFFFFFF, 0.5f, {x, levels, x + 1, levels + 1});
        }
    }
    for (UINT x = 0; x < 4; ++x) {
        for (UINT y = 1; y <= 3; ++y)
            EXPECT_THAT(Pixel(x, y), IsColour(0xFF000010 + 0x20 * x));
    }
}

TEST_P(Locks, ATiledSurfaceWithoutApertureIsLockedThroughACopy) {
    const size_t allocations = kernel.CountAllocations();
    sim::SResource* texture = device->CreateTexture(8, 8, 2);
    auto expected = FillWithNoise(texture);
    device->Blt(texture, target);
    device->Flush();

    kernel.FailCallback(1, ECallback::Lock, E_FAIL);
    expected[1][0] = ++*device->Lock(texture, 1).bytes;
    const size_t withCopy = kernel.CountAllocations();
    device->Unlock(texture, 1);
    EXPECT_EQ(kernel.CountAllocations(), withCopy - 1);
    EXPECT_GT(withCopy, allocations + 1);
    EXPECT_EQ(Contents(texture), expected);

    kernel.FailCallback(1, ECallback::Lock, D3DERR_NOTAVAILABLE);
    EXPECT_EQ(TryToLock(texture, 0), D3DERR_WASSTILLDRAWING);
}

TEST_P(Locks, AnOverlaySurfaceIsLockedOnlyWhileItIsNotShown) {
    const auto overlay = static_cast<uint32_t>(EAdapterFlag::Overlay);
    kernel.adapterBlock.SetBit(overlay / 32, overlay % 32);
    Reopen();
    sim::SResource* chain = device->CreateResource({.format = FourCc("YUY2"),
        .width = 8,
        .height = 2,
        .flags = Usage::Overlay,
        .chainLength = 2});
    constexpr size_t kSubresourceAt = 40;
    kernel.answerEscape = [](std::span<uint8_t> data) {
        return data[kSubresourceAt] == 1 ? E_FAIL : S_OK;
    };
    EXPECT_EQ(TryToLock(chain, 0, {}, 1), D3DERR_WASSTILLDRAWING);
    const Bytes bytes = Noise(32);
    device->Write(chain, bytes);
    EXPECT_EQ(device->ReadBytes(chain), bytes);
}

TEST_P(Locks, AClearAfterAWriteIsNotLeftOut) {
    sim::SResource* other = TargetWith(1, {0xFF123456});
    sim::SResource* system = InSystemMemory(target->description);
    const std::function<void()> writes[] = {[&] { FillWithNoise(target); },
        [&] { device->Blt(other, target); },
        [&] {
            Fill(target, {1, 1, 2, 2}, 0xFF123456);
        },
        [&] { FillWithNoise(system), device->Blt(system, target); }};
    for (const auto& write : writes) {
        device->Clear(D3DCLEAR_TARGET, 0xFFFFFFFF);
        write();
        device->Clear(D3DCLEAR_TARGET, 0xFFFFFFFF);
        EXPECT_THAT(Pixels().pixels, Each(0xFFFFFFFF));
    }
}

class DynamicBuffers : public ResourceTest {
protected:
    void SetUp() override {
        ResourceTest::SetUp();
        kernel.execution = sim::EExecution::Lagging;
        buffer = device->CreateVertexBuffer(Bytes(1000), Usage::Dynamic | Usage::WriteOnly);
        SetVertexFormat();
        device->SetStreamSource(0, buffer, 0, sizeof(SVertex));
    }

    // Each pixel of the target gets a colour that tells its number.
    static SVertex PointAt(UINT pixel) {
        return {float(pixel % kSide), float(pixel / kSide), 0.5f, 1, 0xFF000000 + pixel, 0, 0, 0};
    }
    void Draw(UINT pixel, UINT flags, UINT vertex = 0) {
        const SVertex point = PointAt(pixel);
        std::memcpy(
            device->Lock(buffer, 0, flags).bytes + vertex * sizeof point, &point, sizeof point);
        device->Unlock(buffer);
        device->DrawPrimitive(D3DPT_POINTLIST, vertex, 1);
    }
    void ExpectPixels(UINT count) {
        const sim::SImage image = Pixels();
        for (UINT pixel = 0; pixel < count; ++pixel)
            ASSERT_EQ(image.pixels[pixel], 0xFF000000 + pixel);
    }

    // Answers the rename that makes the draws see it.
    D3DDDIARG_RENAME DiscardAsynchronously(UINT pixel) {
        D3DDDIARG_LOCKASYNC lock = {};
        lock.hResource = buffer->handle;
        lock.Flags.Value = D3DDDI_LOCKASYNCFLAGS::Discard;
        EXPECT_EQ(device->Call(&Funcs::pfnLockAsync, &lock), S_OK);
        *static_cast<SVertex*>(lock.pSurfData) = PointAt(pixel);
        D3DDDIARG_UNLOCKASYNC unlock = {};
        unlock.hResource = buffer->handle;
        EXPECT_EQ(device->Call(&Funcs::pfnUnlockAsync, &unlock), S_OK);
        return {buffer->handle, 0, lock.hCookie};
    }

    sim::SResource* buffer = nullptr;
};
ON_EACH_GENERATION(DynamicBuffers);

TEST_P(DynamicBuffers, AppendingAsksTheRuntimeOnce) {
    Draw(0, LockFlags::NoOverwrite);
    EXPECT_EQ(CallsOf(ECallback::Lock,
                  [&] { Draw(1, LockFlags::NoOverwrite, 1), Draw(2, LockFlags::NoOverwrite, 2); }),
        0u);
    Draw(3, LockFlags::Discard);
    Draw(4, LockFlags::NoOverwrite, 1);
    Draw(5, 0);
    ExpectPixels(6);
}

TEST_P(DynamicBuffers, TheRingGrowsWithTheDiscardsOfAFrame) {
    constexpr UINT kFrames = 24, kDiscardsInAFrame = 8;
    UINT pixel = 0, locksInLastFrame = 0;
    for (UINT frame = 0; frame < kFrames; ++frame) {
        locksInLastFrame = CallsOf(ECallback::Lock, [&] {
            for (UINT i = 0; i < kDiscardsInAFrame; ++i)
                Draw(pixel++, LockFlags::Discard);
        });
        if (frame == 1) {
            EXPECT_EQ(locksInLastFrame, kDiscardsInAFrame);
        }
        device->Present(target);
    }
    EXPECT_LE(locksInLastFrame, 2u);

    // Other locks find the current copy, after a failure too.
    Draw(pixel++, LockFlags::NoOverwrite, 1);
    kernel.FailCallback(1, ECallback::Lock);
    EXPECT_THROW(device->Lock(buffer), sim::CCallFailed);
    Draw(pixel++, LockFlags::NoOverwrite, 2);
    Draw(pixel++, 0);
    ExpectPixels(pixel);
}

TEST_P(DynamicBuffers, ADiscardMayGoWithoutARename) {
    // Enough for the ring to grow.
    UINT pixel = 0;
    for (; pixel < 18 * 8; ++pixel) {
        if (pixel % 8 == 0)
            device->Present(target);
        Draw(pixel, LockFlags::Discard);
    }
    for (UINT i = 0; i < 3; ++i) {
        DiscardAsynchronously(0);
        const D3DDDIARG_RENAME rename = DiscardAsynchronously(pixel++);
        EXPECT_EQ(device->Call(&Funcs::pfnRename, &rename), S_OK);
        device->DrawPrimitive(D3DPT_POINTLIST, 0, 1);
    }
    ExpectPixels(pixel);

    // Beyond the last copy.
    D3DDDIARG_RENAME rename = DiscardAsynchronously(0);
    rename.hCookie = static_cast<BYTE*>(rename.hCookie) + (uint64_t{100} << 32);
    EXPECT_EQ(device->Call(&Funcs::pfnRename, &rename), E_INVALIDARG);

    // LockAsync answers for buffers alone.
    rename = DiscardAsynchronously(0);
    rename.hResource = target->handle;
    EXPECT_EQ(device->Call(&Funcs::pfnRename, &rename), E_INVALIDARG);
}

TEST_P(DynamicBuffers, DrawsPastTheEndFindNoOtherCopy) {
    constexpr UINT kCopySize = 1024, kBackground = 0xFF123456;
    for (UINT pixel = 0; pixel < 18 * 8; ++pixel) {
        if (pixel % 8 == 0)
            device->Present(target);
        Draw(pixel, LockFlags::Discard);
    }
    device->Clear(D3DCLEAR_TARGET, kBackground);
    for (UINT i = 0; i < 3; ++i) {
        const D3DDDIARG_RENAME rename = DiscardAsynchronously(1);
        device->DrawPrimitive(D3DPT_POINTLIST, kCopySize / sizeof(SVertex), 1);
        EXPECT_EQ(device->Call(&Funcs::pfnRename, &rename), S_OK);
    }
    EXPECT_EQ(Pixels().pixels[1], kBackground);
}

TEST_P(DynamicBuffers, ADrawAtTheVeryEndHidesNothingOfTheNextCopy) {
    constexpr UINT kSize = 1024, kCount = 18 * 8; // the copies lie without gaps
    buffer = device->CreateVertexBuffer(Bytes(kSize), Usage::Dynamic | Usage::WriteOnly);
    for (UINT pixel = 1; pixel < kCount; ++pixel) {
        if (pixel % 8 == 0)
            device->Present(target);
        device->SetStreamSource(0, buffer, kSize, sizeof(SVertex));
        device->DrawPrimitive(D3DPT_POINTLIST, 0, 1);
        device->SetStreamSource(0, buffer, 0, sizeof(SVertex));
        Draw(pixel, LockFlags::Discard);
    }
    const sim::SImage image = Pixels();
    for (UINT pixel = 1; pixel < kCount; ++pixel)
        ASSERT_EQ(image.pixels[pixel], 0xFF000000 + pixel);
}

TEST_P(DynamicBuffers, ADiscardThatTheRuntimeRefusesIsTriedAgainAfterASubmission) {
    for (UINT pixel = 0; pixel < 100; ++pixel)
        Draw(pixel, LockFlags::Discard);
    ExpectPixels(100);
}

TEST_P(DynamicBuffers, TheGpuFollowsAnAsynchronousDiscardAtItsRename) {
    for (const D3DDDIARG_RENAME& rename :
        {DiscardAsynchronously(0), DiscardAsynchronously(1), DiscardAsynchronously(2)}) {
        EXPECT_EQ(device->Call(&Funcs::pfnRename, &rename), S_OK);
        device->DrawPrimitive(D3DPT_POINTLIST, 0, 1);
    }
    ExpectPixels(3);

    D3DDDIARG_LOCKASYNC lock = {};
    lock.hResource = buffer->handle;
    EXPECT_EQ(device->Call(&Funcs::pfnLockAsync, &lock), E_NOTIMPL);
    lock.Flags.Value = D3DDDI_LOCKASYNCFLAGS::Discard;
    kernel.FailCallback(1, ECallback::Lock);
    EXPECT_EQ(device->Call(&Funcs::pfnLockAsync, &lock), D3DERR_WASSTILLDRAWING);
    lock.hResource = target->handle;
    EXPECT_EQ(device->Call(&Funcs::pfnLockAsync, &lock), E_NOTIMPL);
}

} // namespace
