/*
 * Compares times to find accesses that would meet old data. Access splits a range into
 * doublewords, gets their records through PageOf, and notes a write only after its checks.
 */
#include "simulator/gpu/caches.h"

#include "simulator/eu/refusal.h"

namespace sim {
namespace {

const char* NameOf(ECache cache) {
    return cache == ECache::Targets    ? "the cache of targets"
           : cache == ECache::Depth    ? "the depth cache"
           : cache == ECache::Textures ? "the cache of textures"
                                       : "the cache of vertices";
}

} // namespace

CCaches::SPage& CCaches::PageOf(uint64_t address) {
    const uint64_t number = address / kPageBytes;
    if (number != lastNumber_) {
        // Pages lie behind unique_ptr, so lastPage_ stays valid when the map rehashes.
        std::unique_ptr<SPage>& page = pages_[number];
        if (!page)
            page = std::make_unique<SPage>();
        lastNumber_ = number;
        lastPage_ = page.get();
    }
    return *lastPage_;
}

void CCaches::Access(ECache cache, uint64_t address, uint32_t size, bool isWrite) {
    for (uint64_t at = address - address % kUnitBytes; at < address + size; at += kUnitBytes) {
        SPage& page = PageOf(at);
        SPage::SUnit& unit = page.units[at % kPageBytes / kUnitBytes];
        uint32_t& taken = page.taken[at % kPageBytes / kLineBytes][Index(cache)];
        // A line taken no later than the last emptying is gone, so it is taken anew now.
        if (taken <= emptied_[Index(cache)])
            taken = now_;
        if (unit.writer != cache && unit.written && unit.written < now_) {
            if (unit.written > emptied_[Index(unit.writer)])
                eu::Refuse(NameOf(cache), " needs what still lies in ", NameOf(unit.writer));
            // Say this cache took the line at 3, and another wrote at 5 and was emptied at 6. A
            // read at 7 is refused, unless this cache was emptied in between.
            if (unit.written >= taken)
                eu::Refuse(NameOf(cache), " holds what stood there before ", NameOf(unit.writer),
                    " wrote");
        }
        if (isWrite)
            unit = {now_, cache};
    }
}

} // namespace sim
