// The list used last in, first out.
#pragma once

#include "containers/linked_list.h"

namespace Ktl {

// A stack on top of the linked list, whose first element is the newest. An empty stack pops zero:
// test IsEmpty where zero is a value.
template <class T, class Allocator>
class CStack : public CLinkedList<T, Allocator> {
public:
    [[nodiscard]] bool Push(T element) { return this->AddHead(element); }

    T Pop() {
        const T element = Top();
        if (!this->IsEmpty())
            this->Remove(this->Begin());
        return element;
    }

    T Top() const { return this->IsEmpty() ? T{} : *this->Begin(); }
};

} // namespace Ktl
