// One element of a forest of groups, such as the registers that are to share one register. Its
// owner keeps the elements in one array, which no operation here leaves or enlarges.
#pragma once

#include <cstddef>

namespace Ktl {

template <class T, class Allocator>
class CDisjointSet {
public:
    // A new element is a group of its own, whose value the owner sets next.
    CDisjointSet() = default;
    CDisjointSet(const CDisjointSet&) = delete;
    CDisjointSet& operator=(const CDisjointSet&) = delete;

    // Answers null when memory runs out.
    static void* operator new[](size_t size) noexcept { return Allocator::AllocateObject(size); }
    static void operator delete[](void* elements) noexcept { Allocator::FreeObject(elements); }

    // The element that stands for the group. The search shortens the way there for the next one.
    CDisjointSet* Find() {
        CDisjointSet* element = this;
        while (element->parent_ != element) {
            element->parent_ = element->parent_->parent_;
            element = element->parent_;
        }
        return element;
    }

    // Puts this element's group into the other's, whose value holds for both from now on.
    void Union(CDisjointSet& other) { Find()->parent_ = other.Find(); }

    // The value of the whole group.
    T& GetValue() { return Find()->value_; }
    void SetValue(const T& value) { Find()->value_ = value; }

private:
    CDisjointSet* parent_ = this;
    T value_{};
};

} // namespace Ktl
