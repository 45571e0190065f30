// Reading the indices of a batch that lie in the processor's memory.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>

namespace D3d {

struct SIndexRange {
    uint64_t GetCount() const { return uint64_t{greatest} - least + 1; }

    uint32_t least;
    uint32_t greatest;
};

// At any address. The first stands apart: a fan's later batches begin with its centre.
struct SIndexRun {
    template <class Visit>
    void ForEach(Visit visit) const {
        if (indexSize == sizeof(uint16_t))
            ForEachOf<uint16_t>(visit);
        else
            ForEachOf<uint32_t>(visit);
    }

    SIndexRange FindRange() const {
        return indexSize == sizeof(uint16_t) ? FindRangeOf<uint16_t>() : FindRangeOf<uint32_t>();
    }

    const uint8_t* first;
    const uint8_t* others;
    uint32_t count; // with the first
    uint32_t indexSize;

private:
    // In numbers of the indices' own size, of which the processor compares as many as it can.
    template <class Index>
    SIndexRange FindRangeOf() const {
        Index least = std::numeric_limits<Index>::max(), greatest = 0;
        ForEachOf<Index>([&](Index index) {
            least = std::min(least, index);
            greatest = std::max(greatest, index);
        });
        return {least, greatest};
    }

    template <class Index, class Visit>
    void ForEachOf(Visit visit) const {
        Index index;
        std::memcpy(&index, first, sizeof index);
        visit(index);
        for (size_t i = 0; i < count - 1; ++i) {
            std::memcpy(&index, others + i * sizeof index, sizeof index);
            visit(index);
        }
    }
};

} // namespace D3d
