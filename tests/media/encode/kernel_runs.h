// What the encoders' tests ask of the kernels that a request has started.
#pragma once

#include <cstring>
#include <vector>

#include "simulator/media/media_engine.h"

using SWords = std::vector<uint32_t>;
using SBlocks = std::vector<std::pair<uint32_t, uint32_t>>;

inline SWords WordsOf(std::span<const uint8_t> bytes) {
    SWords words(bytes.size() / 4);
    std::memcpy(words.data(), bytes.data(), 4 * words.size());
    return words;
}

struct SKernelRun : sim::SMediaDispatch {
    // As encoder_kernels.h has marked them.
    uint32_t Binary() const { return WordsOf(kernel)[0]; }
    uint32_t Number() const { return WordsOf(kernel)[1]; }

    SWords Constants(size_t first = 0, size_t count = std::dynamic_extent) const {
        return WordsOf(std::span(constants).subspan(
            4 * first, count == std::dynamic_extent ? count : 4 * count));
    }
    SWords Entries() const {
        SWords entries;
        for (const auto& [entry, surface] : surfaces)
            entries.push_back(entry);
        return entries;
    }
    uint32_t Address(uint32_t entry) const { return surfaces.at(entry).address; }
    // Column and row of each object, as the scoreboard has them.
    SBlocks Blocks() const {
        SBlocks blocks;
        for (const SWords& head : objectHeads)
            blocks.emplace_back(head[4] & 0xFFFF, head[4] >> 16);
        return blocks;
    }
    // The first of that name in its batch.
    SWords Command(std::string_view name) const { return batch->Find(name).at(0).words; }

    const sim::SMediaBatch* batch;
};

// They last until the next request.
inline std::vector<SKernelRun> GetKernelRuns(const std::vector<sim::SMediaBatch>& batches) {
    std::vector<SKernelRun> runs;
    for (const sim::SMediaBatch& batch : batches) {
        for (const sim::SMediaDispatch& dispatch : batch.dispatches)
            runs.push_back({dispatch, &batch});
    }
    return runs;
}

inline SWords GetKernelNumbers(const std::vector<sim::SMediaBatch>& batches) {
    SWords numbers;
    for (const SKernelRun& run : GetKernelRuns(batches))
        numbers.push_back(run.Number());
    return numbers;
}
