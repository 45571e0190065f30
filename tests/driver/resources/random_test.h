// What the tests have in common that use resources by chance, beside a plain model of their
// contents. Each seed is one device, whose GPU lags more or less.
#pragma once

#include "driver/resources/resource_test.h"
#include "services/adapter_flag.h"
#include "simulator/system/host.h"
#include "support/seeds.h"

class RandomResourceTest : public ResourceTest {
protected:
    void SetUp() override {}

    template <class Use>
    void ForEachSeed(uint32_t usualCount, Use use) {
        for (const uint32_t seed : GetSeeds(usualCount)) {
            chance_.seed(seed * 3 + GetParam());
            history.clear();
            Configure();
            Reopen();
            stamp_ = device->CreateQuery(D3DDDIQUERYTYPE_TIMESTAMP);
            // Draws answer no failure, but making their format might.
            SetVertexFormat();
            try {
                use();
            } catch (const sim::CCallFailed& failure) {
                ADD_FAILURE() << failure.what();
            }
            kernel.Finish();
            ASSERT_FALSE(HasFailure()) << "seed " << seed << "\n" << history;
        }
    }

    UINT Pick(UINT count) { return chance_() % count; }
    template <class Value>
    Value PickOf(const std::vector<Value>& values) {
        return values[Pick(values.size())];
    }
    // Never empty.
    RECT PickArea(LONG width, LONG height) {
        if (!Pick(3))
            return {0, 0, width, height};
        const LONG areaHeight = 1 + Pick(height);
        return PickPlace(1 + Pick(width), areaHeight, width, height);
    }
    RECT PickPlace(LONG width, LONG height, LONG right, LONG bottom) {
        const LONG left = Pick(right - width + 1), top = Pick(bottom - height + 1);
        return {left, top, left + width, top + height};
    }

    // Now and then over an edge, or beyond it.
    RECT PickShifted(RECT area) {
        if (Pick(4))
            return area;
        const LONG width = area.right - area.left, height = area.bottom - area.top;
        const LONG x = LONG(Pick(2 * width + 1)) - width, y = LONG(Pick(2 * height + 1)) - height;
        return {area.left + x, area.top + y, area.right + x, area.bottom + y};
    }

    // A call during which the machine may refuse something, once or for as long as it lasts. What
    // is answered with success must be there. After a failure anything may be in what the call was
    // to write, and nothing else has changed.
    template <class Call>
    bool Try(Call call) {
        enum ERefused { kNothing, kMemory, kAllocation, kLock, kBatch };
        const ERefused refused =
            meetsRefusals
                ? PickOf<ERefused>({kNothing, kMemory, kAllocation, kLock, kBatch, kBatch})
                : kNothing;
        // Most of a call's batches are taken when one of them is refused, and most often that is
        // the one which it found half full.
        const UINT number = 1 + (refused == kMemory ? Pick(30) : Pick(3) ? 0 : Pick(3));
        const UINT count = Pick(4) ? 1 : INT_MAX;
        if (refused) {
            device->Flush();
            if (refused == kBatch || !Pick(3))
                FillBatch();
        }
        if (refused == kMemory)
            sim::FailAllocation(number);
        else if (refused)
            kernel.FailCallback(number,
                refused == kAllocation ? ECallback::Allocate
                : refused == kLock     ? ECallback::Lock
                                       : ECallback::Render,
                E_OUTOFMEMORY, count);
        HRESULT result = S_OK;
        try {
            if constexpr (std::is_void_v<decltype(call())>)
                call();
            else
                result = call();
        } catch (const sim::CCallFailed& failure) {
            result = failure.result;
        }
        hasMetRefusal =
            refused == kMemory ? sim::StopFailingAllocations() : kernel.StopFailingCallbacks();
        if (hasMetRefusal)
            Note("  refused", refused, number, count, "answer", result);
        EXPECT_TRUE(result == S_OK || hasMetRefusal) << std::hex << result;
        return result == S_OK;
    }
    // The next call finds little room, or none, and goes on in another batch.
    void FillBatch() {
        const auto count = [&] { return kernel.Calls(ECallback::Render); };
        if (!stampsInBatch_) {
            for (const UINT before = count(); count() == before; ++stampsInBatch_)
                device->EndQuery(stamp_);
            device->Flush();
        }
        for (UINT room = Pick(std::min(stampsInBatch_, 60u)); room < stampsInBatch_; ++room)
            device->EndQuery(stamp_);
    }

    // Of what goes into a batch that the runtime refuses nothing remains. The work may draw and
    // clear, but nothing that submits by itself.
    template <class Work>
    void LoseBatch(Work work) {
        device->Flush();
        const bool metRefusals = std::exchange(meetsRefusals, false);
        work();
        meetsRefusals = metRefusals;
        Note("lose that");
        kernel.FailCallback(1, ECallback::Render, E_FAIL);
        const HRESULT result = device->Call(&Funcs::pfnFlush);
        EXPECT_EQ(result, kernel.StopFailingCallbacks() ? E_FAIL : S_OK);
    }

    template <class... Values>
    void Note(const Values&... values) {
        ((history += Print(values) + " "), ...);
        history += "\n";
    }

    std::string history;
    bool meetsRefusals = false;
    bool hasMetRefusal = false; // in the last call that was tried

private:
    void Configure() {
        using enum EAdapterFlag;
        stampsInBatch_ = 0;
        meetsRefusals = Pick(2);
        kernel.largestCommandBufferSize = PickOf<UINT>({0x8000, 0x10000, UINT_MAX});
        kernel.execution = Pick(4) ? sim::EExecution::Lagging : sim::EExecution::AtOnce;
        kernel.lag = 1 + Pick(12);
        for (const EAdapterFlag flag :
            {CubeFacesOnAllTextures, AlwaysBindDepthView, NoFastDepthClears, NoHierarchicalDepth,
                NoHierarchicalDepthWithDiscards, StallAfterFastDepthClear, NoFastMultisampleClears,
                NoWideBufferElements, ResetSamplesAtBatchEnd}) {
            const auto position = static_cast<uint32_t>(flag);
            const bool isSet = !Pick(4);
            kernel.adapterBlock.SetBit(position / 32, position % 32, isSet);
            if (isSet)
                Note("flag", position / 32, position % 32);
        }
    }

    static std::string Print(const char* text) { return text; }
    static std::string Print(const std::string& text) { return text; }
    static std::string Print(int64_t number) { return std::to_string(number); }
    static std::string Print(const RECT& r) {
        return testing::PrintToString(std::tuple{r.left, r.top, r.right, r.bottom});
    }
    static std::string Print(const sim::SResource* resource) {
        const sim::SResourceDescription& d = resource->description;
        return "[" + NameOf(d.format) +
               testing::PrintToString(
                   std::tuple{d.width, d.height, d.levels, d.flags, d.samples, int(d.pool)}) +
               "]";
    }

    std::mt19937 chance_;
    HANDLE stamp_ = nullptr;
    UINT stampsInBatch_ = 0;
};
