// A device for tests of the hardware layer alone. Its memory is plain vectors; of what is submitted
// it carries out only the writes of flushes, and keeps the rest for the test to read.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <vector>

#include "commands/memory_commands.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/context/host_device.h"
#include "platform/d3dddi_callbacks.h"
#include "support/machine.h"
#include "surface_layout/platform_context.h"
#include "surface_layout/resource_info.h"

// Stands in for the host below a context. Commands gather in `buffer_`, and their allocation and
// patch lists in `next_`; submitting turns them into an entry of `batches` and starts a fresh
// buffer. The public fields let a test make calls fail, delay the writes, or look into allocations
// and batches.
class CTestDevice final : public Dovr3D::IHostDevice {
public:
    using EClient = Dovr3D::ECommandBufferClient;

    struct SAllocation {
        SarqResInfo info;
        std::vector<uint8_t> bytes;
        bool isLocked = false;
        uint32_t firstHandle = 0; // discards make others
    };
    struct SBatch {
        std::vector<uint32_t> words;
        std::vector<D3DDDI_ALLOCATIONLIST> allocations;
        std::vector<D3DDDI_PATCHLOCATIONLIST> patches;
    };

    explicit CTestDevice(uint32_t generation) {
        platform.renderCoreGeneration = generation;
        SarqCreateGlobalContext(platform, {}, {}, 2);
    }

    // The block is an array of bytes with the lowest bit first: flag 11 is bit 3 of byte 1.
    void SetFlag(EAdapterFlag flag) {
        const auto position = static_cast<uint32_t>(flag);
        adapterBlock_[position / 8] |= 1 << position % 8;
    }
    // Lets the GPU catch up with what was submitted.
    void Finish() {
        // `finished_` counts the batches already run, so each runs once, in order, however often
        // this is called. It is an index, so tests should not remove entries from `batches`.
        for (; finished_ < batches.size(); ++finished_)
            Run(batches[finished_]);
    }

    Dovr3D::SPlatformDescriptor platform;
    // While set, submitted batches wait for a call of Finish; otherwise they run at once.
    bool lags = false;
    bool refusesBatches = false;
    bool refusesAllocations = false;
    bool refusesLocks = false;
    uint32_t allocationListSize = 256;
    std::map<uint32_t, SAllocation> allocations;
    std::vector<SBatch> batches;

    Dovr3D::CAdapterFlags GetAdapterFlags() const override {
        return Dovr3D::CAdapterFlags(adapterBlock_);
    }
    EClient GetCommandBufferClient() const override { return client_; }
    bool SetCommandBufferClient(EClient client) override {
        // True only if the client changes: setting the same one twice gives false the second time.
        return std::exchange(client_, client) != client;
    }
    uint32_t GetCommandBufferSize(EClient) const override { return buffer_.size(); }
    uint32_t GetAllocationListSize(EClient) const override { return allocationListSize; }
    int32_t GetCommandBufferFreeSpace() const override {
        // Keeps 128 bytes back besides the reserved tail. An empty buffer of 65536 bytes with a
        // tail of 100 has 65308 free. The result is signed and can fall below zero when the buffer
        // is nearly full.
        return client_ == EClient::None ? 0 : int32_t(buffer_.size() - tail_ - used_) - 128;
    }
    uint32_t GetCommandBufferOffset(const uint8_t* address) const override {
        return address - buffer_.data();
    }
    void SetCommandBufferReservedSize(uint32_t size) override { tail_ = size; }
    uint8_t* ReserveCommandBufferSpace(uint32_t size) override {
        // Without a client even a request for 0 bytes is refused. The size is widened so that a
        // huge one stays positive in the comparison with the signed free space.
        if (client_ == EClient::None || int64_t{size} > GetCommandBufferFreeSpace())
            return nullptr;
        return buffer_.data() + std::exchange(used_, used_ + size);
    }
    // Takes back the end of what was reserved, so a caller must not return more than it got.
    void ReturnCommandBufferSpace(uint32_t size) override { used_ -= size; }
    bool SetAllocationListEntry(uint32_t index, uint32_t handle, bool isWritten) override {
        if (index >= allocationListSize)
            return false;
        // Grows the list to reach the index but never shrinks it: entry 5 of an empty list makes
        // six, with the first five zeroed.
        next_.allocations.resize(std::max<size_t>(next_.allocations.size(), index + 1));
        next_.allocations[index] = {handle, isWritten};
        return true;
    }
    bool SetPatchLocationList(std::span<const D3DDDI_PATCHLOCATIONLIST> locations) override {
        next_.patches.assign(locations.begin(), locations.end());
        return true;
    }
    bool SubmitCommandBuffer(uint32_t commandBufferSize, uint32_t) override {
        // `used_` must be a multiple of 4 here, since the copy takes all its bytes into whole
        // words.
        next_.words.resize(used_ / sizeof(uint32_t));
        std::memcpy(next_.words.data(), buffer_.data(), used_);
        // A refused batch is dropped, but the buffer is still replaced and the state reset, as
        // after a success.
        if (!refusesBatches)
            batches.push_back(next_);
        if (!lags)
            Finish();
        // Pointers into the old buffer end here.
        buffer_ = std::vector<uint8_t>(commandBufferSize, kUnwritten);
        tail_ = 0;
        ResetCommandBuffer();
        return !refusesBatches;
    }
    void ResetCommandBuffer() override {
        // Leaves `tail_` alone; only submitting clears that. The client must be set again before
        // space can be reserved.
        used_ = 0;
        next_ = {};
        client_ = EClient::None;
    }

    uint32_t CreateAllocation(SarqResInfo* info) override {
        // 0 stands for failure and is never a handle, as the first one is 101. The layout must
        // come first because it gives the size of the memory.
        if (refusesAllocations || !SarqResEnsureLayout(info))
            return 0;
        ++lastHandle_;
        allocations[lastHandle_] = {
            *info, std::vector<uint8_t>(info->tex.allocationSize, kUnwritten), false, lastHandle_};
        return lastHandle_;
    }
    void ReleaseAllocation(uint32_t handle) override {
        const uint32_t first = allocations.at(handle).firstHandle;
        // Removes the allocation with all that discards made of it. If 101 was discarded into 102,
        // both have 101 as `firstHandle`, and releasing either removes both.
        std::erase_if(allocations, [&](auto& entry) { return entry.second.firstHandle == first; });
    }
    void* LockAllocation(uint32_t handle, uint32_t) override {
        if (refusesLocks)
            return nullptr;
        // Locking twice without unlocking fails the test. The pointer stays good until the
        // release, since a map doesn't move its elements.
        EXPECT_FALSE(std::exchange(allocations.at(handle).isLocked, true));
        return allocations.at(handle).bytes.data();
    }
    void* LockAllocationDiscard(uint32_t& handle) override {
        if (refusesLocks)
            return nullptr;
        // The old allocation keeps its bytes, so batches that still lag write there and not into
        // the new memory. The copy takes `isLocked` along, so the old one must be unlocked or the
        // lock below fails the test.
        SAllocation fresh = allocations.at(handle);
        std::ranges::fill(fresh.bytes, kUnwritten);
        handle = ++lastHandle_;
        allocations[handle] = std::move(fresh);
        return LockAllocation(handle, 0);
    }
    bool UnlockAllocation(uint32_t handle) override {
        return std::exchange(allocations.at(handle).isLocked, false);
    }

private:
    // Fills new memory and buffers, so that a test can tell bytes nobody wrote from zeros.
    static constexpr uint8_t kUnwritten = 0xCD;

    // Doesn't parse the commands: it tries each word as the start of an address record followed
    // directly by a flush, and passes over whatever doesn't match.
    void Run(const SBatch& batch) {
        using namespace V6HDL;
        struct SFlush {
            AddressRecord record;
            FlushAndWrite command;
        } flush;
        for (size_t at = 0; at + sizeof flush / 4 <= batch.words.size(); ++at) {
            std::memcpy(static_cast<void*>(&flush), &batch.words[at], sizeof flush);
            if (flush.record.words[0] != AddressRecord::MarkerOf(FlushAndWrite::kHeader) ||
                flush.command.Get(FlushAndWrite::kPostSync) != EPostSync::Data)
                continue;
            // The record names an entry of the batch's list, which names the allocation. `at`
            // throws if either is missing, so an allocation must not be released while a lagging
            // batch writes to it.
            const auto& entry = batch.allocations.at(flush.record.Get(AddressRecord::kAllocation));
            uint8_t* memory = allocations.at(entry.hAllocation).bytes.data();
            // Copies 8 bytes, the low word of the data and the word after it.
            std::memcpy(memory + flush.record.Get(AddressRecord::kOffset),
                &flush.command.words[FlushAndWrite::kLow.word], sizeof(uint64_t));
        }
    }

    uint8_t adapterBlock_[Dovr3D::CAdapterFlags::kBlockSize] = {};
    EClient client_ = EClient::None;
    std::vector<uint8_t> buffer_ = std::vector<uint8_t>(0x10000, kUnwritten);
    uint32_t used_ = 0;
    uint32_t tail_ = 0;
    SBatch next_;
    size_t finished_ = 0;
    uint32_t lastHandle_ = 100;
};

// A context on such a device; the parameter is the generation. A test that sets flags of the
// adapter, or wants other options, calls Open again.
class ContextTest : public MachineTest, public testing::WithParamInterface<uint32_t> {
protected:
    void SetUp() override { Open(); }
    ~ContextTest() override {
        // The context must go while the device still exists, and only then can the check tell
        // whether it released its allocations.
        Dovr3D::CContext::SafeRelease(context);
        EXPECT_TRUE(device.allocations.empty());
    }

    void Open(const Dovr3D::SContextOptions& options = {}) {
        // Releases the context of an earlier call first, so that two never share the device. In
        // the first call the pointer is still null.
        Dovr3D::CContext::SafeRelease(context);
        ASSERT_EQ(
            Dovr3D::CContext::Create(device, device.platform, options, context), Dovr3D::kSuccess);
    }

    CTestDevice device{GetParam()};
    Dovr3D::CContext* context = nullptr;
};

#define ON_EACH_CONTEXT_GENERATION(Fixture) \
    INSTANTIATE_TEST_SUITE_P(, Fixture,     \
        testing::Values(Dovr3D::kGeneration6, Dovr3D::kGeneration7, Dovr3D::kGeneration7_5))
