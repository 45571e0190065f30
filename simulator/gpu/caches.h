// What each of the GPU's caches may hold. It keeps no data, only the times of reads and writes, and
// refuses an access that could meet old data on a real machine: what another cache has not written
// back yet, or what was written after this cache took its copy.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>

namespace sim {

enum class ECache : uint8_t { None, Targets, Depth, Textures, Vertices };

class CCaches {
public:
    // Begins a new time. Accesses within one command are not checked against each other: they come
    // in any order.
    void BeginCommand() { ++now_; }
    // Writes back what the cache has taken from writes, and keeps nothing.
    void Empty(ECache cache) { emptied_[Index(cache)] = now_; }

    void Read(ECache cache, uint64_t address, uint32_t size) {
        Access(cache, address, size, false);
    }
    void Write(ECache cache, uint64_t address, uint32_t size) {
        Access(cache, address, size, true);
    }

private:
    using Times = std::array<uint32_t, 5>; // indexed by cache
    static constexpr uint32_t kPageBytes = 4096;
    static constexpr uint32_t kLineBytes = 64;
    static constexpr uint32_t kUnitBytes = 4;

    // A page of memory: who wrote each doubleword last, and when each cache took each line. Caches
    // take whole lines, but write back only what was written.
    struct SPage {
        struct SUnit {
            uint32_t written = 0;
            ECache writer = ECache::None;
        };
        std::array<SUnit, kPageBytes / kUnitBytes> units;
        std::array<Times, kPageBytes / kLineBytes> taken;
    };

    static size_t Index(ECache cache) { return static_cast<size_t>(cache); }
    SPage& PageOf(uint64_t address);
    void Access(ECache cache, uint64_t address, uint32_t size, bool isWrite);

    uint32_t now_ = 1;
    Times emptied_ = {};
    std::unordered_map<uint64_t, std::unique_ptr<SPage>> pages_;
    uint64_t lastNumber_ = ~0ull;
    SPage* lastPage_ = nullptr;
};

} // namespace sim
