// What the GPU has yet to do: a queue for each context. The work of one context runs in order;
// between contexts only semaphores order it. When there is a choice, `seed` makes it, so that a
// missing wait shows.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

namespace sim {

struct SSemaphore {
    uint32_t count = 0;
    uint32_t most = 0;
};

class CGpuQueues {
public:
    using Context = const void*;
    using Semaphores = std::vector<std::shared_ptr<SSemaphore>>;

    // Chooses the order of contexts: 0 runs batches as they were submitted, 1 the newest context's
    // first and the others as late as the semaphores allow. Any other number makes each choice by
    // chance.
    uint32_t seed = 1;
    std::function<void(const std::string&)> onFault;

    // Queues a batch and answers its number, from 1 on. It runs only behind the batches in
    // `earlier`.
    uint64_t Submit(Context context, std::function<void()> run, std::vector<uint64_t> earlier = {});
    void Signal(Context context, Semaphores semaphores);
    void Wait(Context context, Semaphores semaphores);

    uint64_t SubmittedCount() const { return submitted_; }
    bool HasRun(uint64_t batch) const { return batch <= submitted_ && !pending_.contains(batch); }
    // Runs everything that need not wait, until no more than `left` batches are left.
    void RunAhead(uint32_t left);
    // Runs the batch with this number, and of all others only what it waits for. Work that waits
    // for a signal which nobody will give is a fault, and goes on all the same.
    void RunUpTo(uint64_t batch);
    // Runs everything that the context was given; without a context, everything.
    void Finish(Context context = nullptr);

private:
    enum class EKind { Batch, Signal, Wait };
    struct SEntry {
        EKind kind;
        // The batch's number; for a signal or wait, that of the last batch before it.
        uint64_t batch = 0;
        std::function<void()> run;
        std::vector<uint64_t> earlier;
        Semaphores semaphores;
    };
    using Queue = std::deque<SEntry>;

    bool MustWait(const SEntry& entry) const;
    void Add(Context context, SEntry entry);
    void RunFirst(Context context);
    // Runs the context's first entry, after the work of others that it waits for.
    void ForceFirst(Context context);
    // These functions run the work of other contexts for which an entry waits. They answer false
    // when that work can't be reached.
    bool RunWhatComesBefore(const SEntry& entry);
    bool RunSignalFor(const SSemaphore& semaphore);
    bool RunOne();
    void Report(const std::string& fault) const;

    std::map<Context, Queue> queues_;
    std::map<uint64_t, Context> pending_;
    std::set<Context> forced_; // contexts that others wait for just now
    Context newest_ = nullptr;
    uint64_t submitted_ = 0;
    std::minstd_rand chance_;
    uint32_t chanceSeed_ = 0;
};

} // namespace sim
