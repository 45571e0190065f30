#include "simulator/system/windows/owned_blocks.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <mutex>
#include <span>
#include <unordered_map>
#include <utility>

#include "platform/heap.h"
#include "simulator/system/host.h"
#include "simulator/system/process_end.h"
#include "simulator/system/windows/system_functions.h"

namespace sim {

namespace {

// The addresses are kept inverted: this list must not be what points to a block.
struct SOwnedBlocks {
    std::mutex mutex;
    std::unordered_map<uintptr_t, size_t> sizes;
    DWORD process = 0;
};

SOwnedBlocks& OwnedBlocks() {
    static auto& blocks = *new SOwnedBlocks;
    return blocks;
}

struct SBlock {
    uintptr_t begin;
    uintptr_t end;
    bool isOwned;
    bool isFound;
};

// Finds the blocks that a pointer leads to: from what the process has of variables and on this
// thread's stack, through any block of its heap.
class CBlockSearch {
public:
    explicit CBlockSearch(const std::unordered_map<uintptr_t, size_t>& owned) {
        size_t count = owned.size();
        ForEachHeapBlock([&](const SBlock&) { ++count; });
        count += count / 8; // room for what other threads allocate meanwhile
        // The memory for the search comes straight from the system: it must not lie in a heap that
        // is being walked, nor anywhere that is searched for pointers.
        memory_ = static_cast<SBlock*>(VirtualAlloc(
            nullptr, count * (sizeof(SBlock) + sizeof(SBlock*)), MEM_COMMIT, PAGE_READWRITE));
        toSearch_ = reinterpret_cast<SBlock**>(memory_ + count);
        SBlock* last = memory_;
        for (const auto& [inverted, size] : owned)
            *last++ = {~inverted, ~inverted + std::max<size_t>(size, 1), true, false};
        std::sort(memory_, last, IsBefore);
        const std::span known(memory_, last);
        ForEachHeapBlock([&](const SBlock& block) {
            if (last != memory_ + count &&
                !std::binary_search(known.begin(), known.end(), block, IsBefore))
                *last++ = block;
        });
        std::sort(memory_, last, IsBefore);
        blocks_ = {memory_, last};
    }
    ~CBlockSearch() { VirtualFree(memory_, 0, MEM_RELEASE); }

    // Calls `use` with the address of each of the driver's blocks to which no pointer leads.
    template <class Use>
    void ForEachLost(Use use) {
        SearchVariables();
        const char here = 0;
        Search(reinterpret_cast<uintptr_t>(&here) & ~uintptr_t{7}, EndOfStack());
        while (waiting_) {
            const SBlock* block = toSearch_[--waiting_];
            Search(block->begin, block->end);
        }
        for (const SBlock& block : blocks_)
            if (block.isOwned && !block.isFound)
                use(block.begin);
    }

private:
    static bool IsBefore(const SBlock& a, const SBlock& b) { return a.begin < b.begin; }

    // Calls `use` with each block of every heap of the process. There may be several: the C runtime
    // can have one of its own.
    template <class Use>
    static void ForEachHeapBlock(Use use) {
        HANDLE heaps[64];
        const DWORD count = GetProcessHeaps(std::size(heaps), heaps);
        for (const HANDLE heap : std::span(heaps, std::min<size_t>(count, std::size(heaps)))) {
            HeapLock(heap);
            PROCESS_HEAP_ENTRY entry{};
            while (HeapWalk(heap, &entry)) {
                const auto begin = reinterpret_cast<uintptr_t>(entry.lpData);
                if (entry.wFlags & PROCESS_HEAP_ENTRY_BUSY)
                    use(SBlock{begin, begin + entry.cbData, false, false});
            }
            HeapUnlock(heap);
        }
    }

    static uintptr_t EndOfStack() {
        uintptr_t end;
        asm("movq %%gs:8, %0" : "=r"(end));
        return end;
    }

    // Searches the variables of the program and of all loaded libraries for pointers.
    void SearchVariables() {
        MEMORY_BASIC_INFORMATION region;
        for (uintptr_t at = 0; VirtualQuery(reinterpret_cast<void*>(at), &region, sizeof region);
             at = region.BaseAddress + region.RegionSize)
            if (region.Type == MEM_IMAGE && region.State == MEM_COMMIT &&
                region.Protect & (PAGE_READWRITE | PAGE_WRITECOPY))
                Search(region.BaseAddress, region.BaseAddress + region.RegionSize);
    }

    void Search(uintptr_t begin, uintptr_t end) {
        for (; begin + sizeof(uintptr_t) <= end; begin += sizeof(uintptr_t)) {
            const SBlock target{*reinterpret_cast<const uintptr_t*>(begin), 0, false, false};
            auto block = std::ranges::upper_bound(blocks_, target, IsBefore);
            if (block == blocks_.begin() || (--block)->end <= target.begin || block->isFound)
                continue;
            block->isFound = true;
            toSearch_[waiting_++] = &*block;
        }
    }

    SBlock* memory_;
    std::span<SBlock> blocks_;
    SBlock** toSearch_;
    size_t waiting_ = 0;
};

} // namespace

void RememberBlock(const void* block, size_t size) {
    SOwnedBlocks& blocks = OwnedBlocks();
    std::lock_guard lock(blocks.mutex);
    blocks.sizes[~reinterpret_cast<uintptr_t>(block)] = size;
}

void ForgetBlock(const void* block) {
    SOwnedBlocks& blocks = OwnedBlocks();
    std::lock_guard lock(blocks.mutex);
    blocks.sizes.erase(~reinterpret_cast<uintptr_t>(block));
}

size_t CountLostBlocks() {
    static size_t countBefore = 0;
    SOwnedBlocks& blocks = OwnedBlocks();
    std::lock_guard lock(blocks.mutex);
    // Blocks that a process leaves when it ends are not lost: the system frees them.
    if (std::exchange(blocks.process, ProcessNumber()) != ProcessNumber())
        blocks.sizes.clear();
    size_t lost = 0;
    // A search takes some milliseconds, so it is only made if there are more blocks than before.
    // Most tests leave none.
    if (blocks.sizes.size() > countBefore)
        CBlockSearch(blocks.sizes).ForEachLost([&](uintptr_t block) {
            lost += blocks.sizes.erase(~block);
        });
    countBefore = blocks.sizes.size();
    return lost;
}

} // namespace sim
