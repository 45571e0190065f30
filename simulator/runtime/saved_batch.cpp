#include "simulator/runtime/saved_batch.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "simulator/gpu/bits.h"
#include "simulator/media/media_engine.h"
#include "simulator/media/video_reader.h"

namespace sim {
namespace {

using Words = std::span<const uint32_t>;

constexpr size_t kHeaderWords = 4;
constexpr uint32_t kOverlayHeader = 0x00000AEB;

struct SEngine {
    const char* name;
    uint32_t header;
    SNamedWords (*nameNext)(Words words, uint32_t generation);
};

// A media batch doesn't tell its engine. Nearly always no other can read its commands.
constexpr SEngine kEngines[] = {
    {"the 3D pipeline", kBatchHeader, NameCommand},
    {"the video engine", kMediaHeader,
        [](Words words, uint32_t) { return NameVideoCommand(words); }},
    {"the media pipeline", kMediaHeader,
        [](Words words, uint32_t generation) { return NameMediaCommand(words, 0, generation); }},
    {"the enhancement engine", kMediaHeader,
        [](Words words, uint32_t generation) {
            return NameMediaCommand(words, kEnhancementNode, generation);
        }},
    {"the overlay", kOverlayHeader,
        [](Words, uint32_t) -> SNamedWords { Refuse("an overlay gets a header alone"); }},
};

// Staged tables and surfaces stand for themselves. All other records belong to the next command.
bool AwaitsCommand(uint32_t word) {
    constexpr uint32_t kStaged = 0xF8FE0000;
    return Bit(word, 31) && Above(word, 17) != kStaged;
}

struct SReading {
    const char* engine;
    SSavedBatch batch;
    size_t end = kHeaderWords; // in words
};

SReading Read(Words words, const SEngine& engine, uint32_t generation) {
    SReading reading = {engine.name, {List(0, "Header", words.first(kHeaderWords)), ""}};
    size_t& at = reading.end;
    size_t last = 0;
    try {
        while (at < words.size()) {
            const Words rest = words.subspan(at);
            if (!rest[0]) {
                ++at;
                continue;
            }
            const auto [name, count] = engine.nameNext(rest, generation);
            if (count > rest.size())
                Refuse(name, " has ", count, " words, and only ", rest.size(), " are left");
            reading.batch.listing += List(4 * at, name, rest.first(count));
            last = at;
            at += count;
        }
        if (AwaitsCommand(words[last])) {
            at = last;
            Refuse("the file ends behind this record, without its command");
        }
    } catch (const eu::CRefusal& refusal) {
        std::ostringstream fault;
        fault << "byte " << 4 * at << ", word " << std::hex << words[at] << ": " << refusal.what();
        reading.batch.fault = fault.str();
    }
    return reading;
}

} // namespace

SSavedBatch ListSavedBatch(std::span<const uint8_t> file, uint32_t generation) {
    std::vector<uint32_t> words(file.size() / 4);
    if (words.size() < kHeaderWords)
        return {"", "byte " + std::to_string(file.size()) + ": the file ends within the header"};
    std::memcpy(words.data(), file.data(), 4 * words.size());

    std::vector<SReading> readings;
    for (const SEngine& engine : kEngines) {
        if (engine.header == (words[0] & ~kRepeatsTail))
            readings.push_back(Read(words, engine, generation));
    }
    if (readings.empty())
        return {"", "byte 0: this is no header of a command buffer"};
    const SReading& farthest = *std::ranges::max_element(readings, {}, &SReading::end);
    const bool isClear = std::ranges::count(readings, farthest.end, &SReading::end) == 1;
    SSavedBatch batch = farthest.batch;
    batch.listing = "batch of " + std::to_string(4 * words.size()) + " bytes for " +
                    (isClear ? farthest.engine : "a media engine") + ":\n" + batch.listing;
    if (batch.fault.empty() && file.size() % 4)
        batch.fault = "byte " + std::to_string(file.size()) + ": the file ends within a word";
    return batch;
}

} // namespace sim
