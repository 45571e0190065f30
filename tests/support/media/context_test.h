// The fixture for blts from outside through a hardware context, with a stand-in for what the GPU
// measures: after each run of the denoiser and deinterlacer it reports `measured`.
#pragma once

#include <array>

#include "media/hw/interface/hw_interface.h"
#include "media/os/dxva_registry.h"
#include "services/adapter_flag.h"
#include "support/media/video_test.h"

class ContextTest : public VideoTest {
protected:
    static constexpr int kCompose = Media::Component::kSetUp;
    static constexpr uint32_t kTargetEntry = 24;

    struct SMeasurements {
        std::array<uint32_t, 11> fields{};
        uint32_t noiseSum = 0;
        uint32_t noiseCount = 0;
        // A hundred pixels in each bin from the one luma to the other.
        uint32_t darkest = 0;
        uint32_t brightest = 0;
    };

    ContextTest() {
        kernel.onMediaBatch = [this](const sim::SMediaBatch& batch) { Report(batch); };
    }
    ~ContextTest() override {
        CloseProcessor();
        kernel.onMediaBatch = nullptr;
    }

    void Open(EInterface interface) {
        ASSERT_EQ(OpenProcessor(interface, ERenderer::Context), S_OK);
    }
    static void SetSwitch(const char* name, DWORD value) {
        sim::SetRegistryValue(HKEY_CURRENT_USER, Media::kUserKeyPath, name, value);
    }
    bool HasEngine() const { return GetParam() == sim::kGeneration7_5; }

    HRESULT BltNextFrame() {
        ++scene.frame;
        scene.isSecondField = false;
        if (scene.previous)
            std::swap(scene.previous, scene.video.surface);
        return Blt();
    }
    uint32_t ShownAddress() const { return dispatches.back().surfaces.at(0).address; }
    std::optional<SMeasurements> measured = SMeasurements{};
    // Of the last run, in the order of the sampler's words.
    std::array<uint32_t, 9> dndiWords{};
    std::array<uint32_t, 64> enhancementWords{};
    std::array<uint32_t, 2> fieldOutputs{};
    uint32_t runCount = 0;

private:
    template <class Words>
    static void Load(Words& words, std::span<const uint8_t> memory) {
        std::memcpy(&words, memory.data(), sizeof words);
    }

    void Report(const sim::SMediaBatch& batch) {
        constexpr uint32_t kHistoryEntry = 5, kNewHistoryEntry = 33;
        if (!batch.Find("RunVebox").empty())
            return ReportFromEngine(batch);
        for (const sim::SMediaDispatch& run : batch.dispatches) {
            if (run.surfaces.contains(kHistoryEntry) && run.surfaces.contains(kNewHistoryEntry) &&
                run.surfaces.at(kHistoryEntry).isMediaForm)
                ReportFromKernel(run);
        }
        for (const sim::SMediaCommand& store : batch.Find("SaveRegister")) {
            const uint32_t value = measured ? GetRegister(store.words[1] & 0xFFFF) : 0;
            std::memcpy(batch.MemoryAt(store.words[2]).data(), &value, sizeof value);
        }
    }

    void ReportFromKernel(const sim::SMediaDispatch& run) {
        ++runCount;
        std::copy_n(run.samplers.begin(), dndiWords.size(), dndiWords.begin());
        uint32_t enhancement;
        Load(enhancement, std::span(run.constants).subspan(48));
        Load(enhancementWords, run.heap.subspan(enhancement & ~31u));
        if (run.surfaces.contains(30))
            fieldOutputs = {run.surfaces.at(27).address, run.surfaces.at(30).address};
    }

    uint32_t GetRegister(uint32_t reg) const {
        constexpr uint32_t kFields = 0x5000, kNoiseSum = 0x502C, kNoiseCount = 0x5030,
                           kHistogram = 0x5080;
        if (reg >= kHistogram) {
            const uint32_t luma = reg - kHistogram;
            return luma >= measured->darkest && luma < measured->brightest ? 100 << 16 | 100 : 0;
        }
        return reg == kNoiseSum     ? measured->noiseSum
               : reg == kNoiseCount ? measured->noiseCount
                                    : measured->fields.at((reg - kFields) / 4);
    }

    // Each field has a block, and brings half of each number.
    void ReportFromEngine(const sim::SMediaBatch& batch) {
        ++runCount;
        const std::vector<uint32_t> tables = batch.Find("BindVeboxTables").at(0).words;
        const std::vector<uint32_t> run = batch.Find("RunVebox").at(0).words;
        Load(dndiWords, batch.MemoryAt(tables[2]).subspan(4));
        Load(enhancementWords, batch.MemoryAt(tables[3]));
        fieldOutputs = {run[5], run[4]};
        const bool deinterlaces = tables[1] & 0x10, denoises = tables[1] & 0x08;
        // All that it knows of the frame.
        const uint32_t lastPixel = batch.Find("DescribeVeboxSurface").at(0).words[2];
        const uint32_t width = (lastPixel >> 4 & 0x3FFF) + 1, height = (lastPixel >> 18) + 1;
        EXPECT_LT(run[1] & 0xFFFF, width);
        // Should it count the padding, too, it must not write into other memory.
        const auto& surface = scene.video.surface->description;
        EXPECT_GE(batch.MemoryAt(run[9]).size(),
            (surface.width + 63) / 64 * 64 * ((surface.height + 3) / 4) + 4 * 1152);
        const uint32_t start =
            deinterlaces || denoises ? (width + 63) / 64 * 64 * ((height + 3) / 4) : 0;
        for (uint32_t field = 0; measured && field < 2; ++field) {
            const auto half = [field](uint32_t value) { return value / 2 + (value & field); };
            std::array<uint32_t, 275> block{};
            std::fill(&block[measured->darkest], &block[measured->brightest], 50);
            std::ranges::transform(measured->fields, &block[256], half);
            std::fill_n(&block[267], 3, half(measured->noiseSum));
            std::fill_n(&block[270], 3, half(measured->noiseCount));
            const uint32_t offset = start + 1152 * (deinterlaces ? 2 * field + 1 : field);
            std::memcpy(&batch.MemoryAt(run[9])[offset], &block, sizeof block);
        }
    }
};
