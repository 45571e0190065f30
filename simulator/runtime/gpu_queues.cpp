#include "simulator/runtime/gpu_queues.h"

#include <algorithm>
#include <utility>

namespace sim {

uint64_t CGpuQueues::Submit(
    Context context, std::function<void()> run, std::vector<uint64_t> earlier) {
    pending_[++submitted_] = context;
    Add(context, {EKind::Batch, submitted_, std::move(run), std::move(earlier), {}});
    return submitted_;
}

void CGpuQueues::Signal(Context context, Semaphores semaphores) {
    Add(context, {EKind::Signal, submitted_, {}, {}, std::move(semaphores)});
}

void CGpuQueues::Wait(Context context, Semaphores semaphores) {
    // A semaphore that is named several times has to be signalled as often.
    for (std::shared_ptr<SSemaphore>& semaphore : semaphores)
        Add(context, {EKind::Wait, submitted_, {}, {}, {std::move(semaphore)}});
}

void CGpuQueues::Add(Context context, SEntry entry) {
    queues_[context].push_back(std::move(entry));
    newest_ = context;
}

bool CGpuQueues::MustWait(const SEntry& entry) const {
    if (entry.kind == EKind::Wait)
        return std::ranges::any_of(
            entry.semaphores, [](const auto& semaphore) { return semaphore->count == 0; });
    return !std::ranges::all_of(entry.earlier, [this](uint64_t batch) { return HasRun(batch); });
}

void CGpuQueues::RunFirst(Context context) {
    Queue& queue = queues_[context];
    const SEntry entry = std::move(queue.front());
    queue.pop_front();
    if (queue.empty())
        queues_.erase(context);
    for (const auto& semaphore : entry.semaphores) {
        if (entry.kind == EKind::Wait)
            semaphore->count -= semaphore->count > 0;
        else if (semaphore->count < semaphore->most)
            ++semaphore->count;
        else
            Report("a signal behind batch " + std::to_string(entry.batch) +
                   " is more than its semaphore can count");
    }
    if (entry.kind == EKind::Batch) {
        pending_.erase(entry.batch);
        entry.run();
    }
}

// Runs the context that signals the semaphore, up to the first signal that was asked for. A context
// that already waits for others can give none.
bool CGpuQueues::RunSignalFor(const SSemaphore& semaphore) {
    Context giver = nullptr;
    uint64_t first = ~uint64_t{0};
    for (const auto& [context, queue] : queues_) {
        const auto signal = std::ranges::find_if(queue, [&](const SEntry& entry) {
            return entry.kind == EKind::Signal && std::ranges::count(entry.semaphores, &semaphore,
                                                      &std::shared_ptr<SSemaphore>::get);
        });
        if (signal != queue.end() && signal->batch < first && !forced_.contains(context)) {
            giver = context;
            first = signal->batch;
        }
    }
    while (giver && !semaphore.count && queues_.contains(giver))
        ForceFirst(giver);
    return semaphore.count > 0;
}

bool CGpuQueues::RunWhatComesBefore(const SEntry& entry) {
    if (entry.kind == EKind::Wait)
        return std::ranges::all_of(entry.semaphores,
            [this](const auto& semaphore) { return semaphore->count || RunSignalFor(*semaphore); });
    return std::ranges::all_of(entry.earlier, [this](uint64_t batch) {
        const auto found = pending_.find(batch);
        if (found == pending_.end())
            return true;
        if (forced_.contains(found->second))
            return false;
        RunUpTo(batch);
        return true;
    });
}

void CGpuQueues::ForceFirst(Context context) {
    if (MustWait(queues_.at(context).front())) {
        const SEntry entry = queues_.at(context).front();
        forced_.insert(context);
        if (!RunWhatComesBefore(entry))
            Report("a context waits behind batch " + std::to_string(entry.batch) +
                   " for what nobody signals");
        forced_.erase(context);
    }
    RunFirst(context);
}

void CGpuQueues::RunUpTo(uint64_t batch) {
    const auto found = pending_.find(batch);
    if (found == pending_.end())
        return;
    const Context context = found->second;
    while (pending_.contains(batch))
        ForceFirst(context);
}

void CGpuQueues::Finish(Context context) {
    while (!queues_.empty() && (!context || queues_.contains(context)))
        ForceFirst(context ? context : queues_.begin()->first);
}

void CGpuQueues::RunAhead(uint32_t left) {
    while (pending_.size() > left && RunOne()) {
    }
}

// Runs one context up to the end of a batch, or as far as it can go.
bool CGpuQueues::RunOne() {
    std::vector<Context> ready;
    for (const auto& [context, queue] : queues_) {
        if (!MustWait(queue.front()))
            ready.push_back(context);
    }
    if (ready.empty())
        return false;
    Context chosen = ready.front();
    if (seed == 0) {
        chosen = *std::ranges::min_element(
            ready, {}, [this](Context context) { return queues_.at(context).front().batch; });
    } else if (seed == 1) {
        chosen = std::ranges::count(ready, newest_) ? newest_ : chosen;
    } else {
        if (std::exchange(chanceSeed_, seed) != seed)
            chance_.seed(seed);
        chosen = ready[chance_() % ready.size()];
    }
    for (bool isBatch = false; !isBatch && queues_.contains(chosen);) {
        const SEntry& entry = queues_.at(chosen).front();
        if (MustWait(entry))
            break;
        isBatch = entry.kind == EKind::Batch;
        RunFirst(chosen);
    }
    return true;
}

void CGpuQueues::Report(const std::string& fault) const {
    if (onFault)
        onFault(fault + " (order of contexts: " + std::to_string(seed) + ")");
}

} // namespace sim
