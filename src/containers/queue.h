// The list used first in, first out.
#pragma once

#include "containers/linked_list.h"

namespace Ktl {

// A queue on top of the linked list, whose first element is the newest. An empty queue pops zero:
// test IsEmpty where zero is a value.
template <class T, class Allocator>
class CQueue : public CLinkedList<T, Allocator> {
public:
    [[nodiscard]] bool Push(T element) { return this->AddHead(element); }

    T Pop() {
        if (this->IsEmpty())
            return T{};
        auto oldest = --this->End();
        const T element = *oldest;
        this->Remove(oldest);
        return element;
    }
};

} // namespace Ktl
