// What the tests have in common that use resources by chance, beside a plain model of their
// contents. Each seed is one device, whose GPU lags more or less.
#pragma once

#include "driver/resources/resource_test.h"
#include "services/adapter_flag.h"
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
        return PickPlace(1 + Pick(width), 1 + Pick(height), width, height);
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

    // Of what goes into a batch that the runtime refuses nothing remains. The work may draw and
    // clear, but nothing that submits by itself.
    template <class Work>
    void LoseBatch(Work work) {
        device->Flush();
        work();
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

private:
    void Configure() {
        using enum EAdapterFlag;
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
};
