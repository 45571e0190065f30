// Several GPU contexts read and write the same surfaces by chance, while the GPU lags, its contexts
// go ahead of each other as far as they are let, and the runtime refuses now and then. Each must
// find what was there when it was asked.
#include <random>

#include "media/os/command_buffer.h"
#include "services/adapter_flag.h"
#include "support/media/media_test.h"
#include "support/seeds.h"

namespace Media {
namespace {

using F = D3DDDI_DEVICEFUNCS;
using sim::ECallback;

class SharedSurfaces : public MediaTest {
protected:
    static constexpr UINT kSide = 16;
    static constexpr uint32_t kSlotCount = 4; // the first is Direct3D's
    static constexpr uint32_t kRenderEngine = 0;

    struct SShared {
        sim::SResource* surface = nullptr;
        uint32_t colour = 0;
    };

    ~SharedSurfaces() override { kernel.Finish(); }

    void OpenSlots(bool hasSemaphores) {
        for (const EAdapterFlag flag :
            {EAdapterFlag::MediaSemaphores, EAdapterFlag::BlitsWaitForOtherContexts})
            SetFlag(flag, hasSemaphores);
        Open();
        for (uint32_t slot = 1; slot < kSlotCount; ++slot)
            ASSERT_EQ(GetMediaDevice().CreateGpuContext(slot, kRenderEngine), S_OK);
        works_.clear();
        kernel.onMediaBatch = [this](const sim::SMediaBatch& batch) {
            if (const auto work = works_.find(batch.header[3]); work != works_.end())
                work->second();
        };
    }

    // What the batch would do with the surface, it does when it runs.
    bool Use(uint32_t slot, SShared& shared, std::optional<uint32_t> written) {
        CMediaDevice& media = GetMediaDevice();
        const MediaOsResource resource =
            MediaOsResource::FromHandle(media, shared.surface->handle, 0);
        if (!media.WaitForResources(
                slot, resource, written ? D3d::EGpuUse::Write : D3d::EGpuUse::Read))
            return false;
        const uint32_t number = works_.size();
        media.workloadTag = {uint16_t(0x6000 | (number & 0xFFF)), uint8_t(number >> 12), 0};
        const uint32_t tag = std::bit_cast<uint32_t>(media.workloadTag);
        CCommandBuffer commands(media, slot);
        commands.WriteHeader();
        commands.AddResource(resource, written.has_value());
        const std::span<uint8_t> bytes =
            kernel.FindAllocation(resource.GetAllocationHandle())->Bytes();
        const std::span pixels(reinterpret_cast<uint32_t*>(bytes.data()), bytes.size() / 4);
        works_[tag] = [=, expected = shared.colour] {
            if (written)
                std::ranges::fill(pixels, *written);
            else
                EXPECT_EQ(pixels[0], expected) << "read by slot " << slot;
        };
        if (commands.Submit() >= 0)
            return true;
        works_[tag] = [] {};
        return false;
    }

    bool Fill(const SShared& shared, uint32_t colour) {
        const D3DDDIARG_COLORFILL fill = {
            shared.surface->handle, 0, {0, 0, kSide, kSide}, colour, 0};
        return device->Call(&F::pfnColorFill, &fill) >= 0;
    }

    // Other processes may open them, so the program gets no memory but that of a copy.
    void Create(SShared& shared) {
        shared.surface = device->CreateResource({.width = kSide,
            .height = kSide,
            .flags = D3DDDI_RESOURCEFLAGS::RenderTarget | D3DDDI_RESOURCEFLAGS::SharedResource});
    }

    bool Lock(const SShared& shared, std::optional<uint32_t> written) {
        D3DDDIARG_LOCK lock{};
        lock.hResource = shared.surface->handle;
        lock.Flags.Value = written ? 0u : D3DDDI_LOCKFLAGS::ReadOnly;
        if (device->Call(&F::pfnLock, &lock) < 0)
            return false;
        auto* pixels = static_cast<uint32_t*>(lock.pSurfData);
        EXPECT_EQ(pixels[0], shared.colour) << "read by the program";
        for (UINT row = 0; written && row < kSide; ++row)
            std::fill_n(pixels + row * lock.Pitch / 4, kSide, *written);
        const D3DDDIARG_UNLOCK unlock{lock.hResource, 0, {}};
        return device->Call(&F::pfnUnlock, &unlock) >= 0;
    }

    bool Copy(const SShared& shared, sim::SResource* copy) {
        constexpr RECT kWhole = {0, 0, kSide, kSide};
        const D3DDDIARG_BLT blt = {
            shared.surface->handle, 0, kWhole, copy->handle, 0, kWhole, 0, {}};
        return device->Call(&F::pfnBlt, &blt) >= 0;
    }

private:
    std::map<uint32_t, std::function<void()>> works_;
};
ON_EACH_GENERATION(SharedSurfaces);

TEST_P(SharedSurfaces, HoldWhatWasThereWhenTheirReaderWasAsked) {
    kernel.execution = sim::EExecution::Lagging;
    uint32_t refusals = 0;
    for (const uint32_t seed : GetSeeds(8)) {
        std::mt19937 random(seed);
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        kernel.queues.seed = seed;
        kernel.lag = 1 + random() % 12;
        ASSERT_NO_FATAL_FAILURE(OpenSlots(seed % 4));
        SShared surfaces[3];
        for (SShared& shared : surfaces) {
            Create(shared);
            ASSERT_TRUE(Fill(shared, 0));
        }
        std::vector<std::pair<sim::SResource*, uint32_t>> copies;
        for (int step = 0; step < 60; ++step) {
            SShared& shared = surfaces[random() % std::size(surfaces)];
            const uint32_t slot = random() % kSlotCount;
            const uint32_t colour = random();
            const bool isWritten = random() % 2;
            const auto written = isWritten ? std::optional(colour) : std::nullopt;
            if (random() % 8 == 0) {
                const ECallback callback =
                    random() % 2 ? ECallback::SignalSemaphores : ECallback::WaitForSemaphores;
                kernel.FailCallback(1 + random() % 2, callback);
            }
            if (slot != D3d::kMainSlot && random() % 16 == 0) {
                ASSERT_EQ(GetMediaDevice().DestroyGpuContext(slot), S_OK);
                ASSERT_EQ(GetMediaDevice().CreateGpuContext(slot, kRenderEngine), S_OK);
            }
            bool isDone = false;
            if (slot != D3d::kMainSlot) {
                isDone = Use(slot, shared, written);
            } else if (random() % 4 == 0) {
                isDone = Lock(shared, written);
            } else if (isWritten) {
                isDone = Fill(shared, colour);
            } else {
                sim::SResource* copy = device->CreateRenderTarget(kSide, kSide);
                isDone = Copy(shared, copy);
                if (isDone)
                    copies.emplace_back(copy, shared.colour);
            }
            const bool wasRefused = kernel.StopFailingCallbacks();
            EXPECT_TRUE(isDone || wasRefused);
            refusals += !isDone;
            if (isDone && isWritten)
                shared.colour = colour;
        }
        for (const auto& [copy, expected] : copies)
            EXPECT_EQ(device->ReadPixels(copy).At(0, 0), expected);
        kernel.Finish();
    }
    EXPECT_GT(refusals, 0u);
}

// Players decode ahead: who shows a picture must not wait for those behind it.
TEST_P(SharedSurfaces, AreReadAsSoonAsTheirOwnPictureIsThere) {
    kernel.execution = sim::EExecution::Lagging;
    kernel.lag = 100;
    kernel.queues.seed = 1;
    ASSERT_NO_FATAL_FAILURE(OpenSlots(true));
    SShared surfaces[6];
    for (SShared& shared : surfaces)
        shared.surface = device->CreateRenderTarget(kSide, kSide);
    kernel.Finish();
    constexpr uint32_t kAhead = 4;
    std::vector<uint64_t> batches;
    for (uint32_t picture = 0; picture < 40; ++picture) {
        SShared& next = surfaces[picture % std::size(surfaces)];
        ASSERT_TRUE(Use(1, next, next.colour = picture + 1));
        batches.push_back(kernel.queues.SubmittedCount());
        if (picture < kAhead)
            continue;
        const SShared& shown = surfaces[(picture - kAhead) % std::size(surfaces)];
        sim::SResource* copy = device->CreateRenderTarget(kSide, kSide);
        ASSERT_TRUE(Copy(shown, copy));
        EXPECT_EQ(device->ReadPixels(copy).At(0, 0), shown.colour);
        for (const uint64_t behind : std::span(batches).last(kAhead))
            EXPECT_FALSE(kernel.queues.HasRun(behind)) << picture;
    }
}

TEST_P(SharedSurfaces, AreUsedAllTheSameWhereTheRuntimeHasNoSemaphores) {
    kernel.FailCallback(1, ECallback::CreateSemaphore, E_OUTOFMEMORY, ~0u);
    ASSERT_NO_FATAL_FAILURE(OpenSlots(true));
    SShared shared;
    Create(shared);
    for (const uint32_t colour : {5, 6}) {
        EXPECT_TRUE(Use(1, shared, shared.colour = colour));
        EXPECT_TRUE(Use(2, shared, std::nullopt));
        EXPECT_TRUE(Lock(shared, std::nullopt));
    }
    EXPECT_TRUE(kernel.StopFailingCallbacks());
}

} // namespace
} // namespace Media
