// Reading the indices of a batch that lie in the processor's memory.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>

namespace D3d {

struct SIndexRange {
    uint64_t GetCount() const { return uint64_t{greatest} - least + 1; }
    bool Has(uint32_t index) const { return index >= least && index <= greatest; }
    bool Has(const SIndexRange& other) const { return Has(other.least) && Has(other.greatest); }

    uint32_t least;
    uint32_t greatest;
};

// A run of indices, at any address. The first index is kept apart: a fan's later batches begin with
// its centre.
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

    // The place of the first index outside `range`; `count` if there is none.
    uint32_t FindStray(const SIndexRange& range) const {
        return indexSize == sizeof(uint16_t) ? FindStrayOf<uint16_t>(range)
                                             : FindStrayOf<uint32_t>(range);
    }

    const uint8_t* first;
    const uint8_t* others;
    uint32_t count; // includes the first
    uint32_t indexSize;

private:
    template <class Index>
    static Index Read(const uint8_t* from) {
        Index index;
        std::memcpy(&index, from, sizeof index);
        return index;
    }

    // Works in numbers of the indices' own size, of which the processor compares as many at a time
    // as it can.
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
        visit(Read<Index>(first));
        for (size_t i = 0; i < count - 1; ++i)
            visit(Read<Index>(others + i * sizeof(Index)));
    }
    template <class Index>
    uint32_t FindStrayOf(const SIndexRange& range) const {
        if (!range.Has(Read<Index>(first)))
            return 0;
        uint32_t place = 1;
        while (place < count && range.Has(Read<Index>(others + (place - 1) * sizeof(Index))))
            ++place;
        return place;
    }
};

} // namespace D3d
