// The growable array whose owner lets it choose the slots.
#pragma once

#include <algorithm>
#include <cstdint>

#include "containers/dynamic_array.h"

namespace Ktl {

// GetFreeIndex hands out an index, SetElement fills the slot. Indices queued by CreateIndexQueue
// come first. No index is ever given back, so the queue is always a run of consecutive numbers,
// kept as its two ends. No caller reaches this: the driver uses the class as a plain array.
template <class T, class Allocator>
class CArray : public CDynamicArray<T, Allocator> {
    using Base = CDynamicArray<T, Allocator>;

public:
    explicit CArray(uint32_t size = 0) : Base(size) {}

    [[nodiscard]] bool Resize(uint32_t size) override {
        CreateIndexQueue(0);
        return Base::Resize(size);
    }
    [[nodiscard]] bool ResizeExact(uint32_t size) {
        if (!Base::ResizeExact(size))
            return false;
        DeleteIndexQueue();
        return true;
    }
    void Delete() {
        Base::Delete();
        DeleteIndexQueue();
        nextIndex_ = 0;
    }

    [[nodiscard]] bool SetElement(uint32_t index, const T& element) {
        if (!Base::SetElement(index, element))
            return false;
        nextIndex_ = std::max(nextIndex_, index + 1);
        return true;
    }
    [[nodiscard]] bool Append(const T& element) { return SetElement(this->GetSize(), element); }

    // Queues the indices below the count, unless the array has a queue already, be it an empty one:
    // a new array has one, and so has every array after a Resize.
    void CreateIndexQueue(uint32_t count) {
        if (hasIndexQueue_)
            return;
        hasIndexQueue_ = true;
        queueBegin_ = 0;
        queueEnd_ = count;
    }
    void DeleteIndexQueue() {
        hasIndexQueue_ = false;
        queueBegin_ = queueEnd_ = 0;
    }

    uint32_t GetFreeIndex() {
        if (queueBegin_ < queueEnd_)
            return queueBegin_++;
        return nextIndex_++;
    }
    // One past the highest index that was set or handed out.
    uint32_t GetNextIndex() const { return nextIndex_; }

private:
    uint32_t nextIndex_ = 0;
    uint32_t queueBegin_ = 0;
    uint32_t queueEnd_ = 0;
    bool hasIndexQueue_ = true;
};

} // namespace Ktl
