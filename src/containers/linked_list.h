// The doubly linked list, and under it the queue and the stack.
//
// It owns its nodes, never what an element points to. Nodes that leave the list are kept for the
// next insertions, up to 33 of them: work lists that fill and drain all the time then run without
// the allocator.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <type_traits>
#include <utility>

#include "containers/object.h"

namespace Ktl {

template <class T, class Allocator>
class CLinkedList : public CObject<Allocator> {
    static_assert(std::is_trivially_copyable_v<T>, "elements are plain values");

public:
    // One element and its place in a ring. A node outside any ring is a ring of its own.
    class CNode {
    public:
        CNode() = default;
        explicit CNode(const T& element) : element_(element) {}
        CNode(const CNode&) = delete;
        CNode& operator=(const CNode&) = delete;

        static void* operator new(size_t size) noexcept { return Allocator::AllocateObject(size); }
        static void operator delete(void* node) noexcept { Allocator::FreeObject(node); }

        T& GetElement() { return element_; }
        const T& GetElement() const { return element_; }
        void SetElement(const T& element) { element_ = element; }
        CNode* GetNext() const { return next_; }
        CNode* GetPrevious() const { return previous_; }

    private:
        friend CLinkedList;

        // Puts this node in front of the position.
        void Insert(CNode* position) {
            next_ = position;
            previous_ = position->previous_;
            previous_->next_ = this;
            position->previous_ = this;
        }
        void Remove() {
            previous_->next_ = next_;
            next_->previous_ = previous_;
            next_ = previous_ = this;
        }

        T element_{};
        CNode* next_ = this;
        CNode* previous_ = this;
    };

    // A position in a list. Behind the last element comes the end position, and behind that the
    // first element again.
    template <class Node>
    class CPosition {
    public:
        using iterator_category = std::bidirectional_iterator_tag;
        using difference_type = ptrdiff_t;
        using value_type = T;
        using reference = decltype(std::declval<Node&>().GetElement());
        using pointer = std::remove_reference_t<reference>*;

        CPosition() = default;
        explicit CPosition(Node* node) : node_(node) {}
        operator CPosition<const CNode>() const { return CPosition<const CNode>(node_); }

        reference operator*() const { return node_->GetElement(); }
        CPosition& operator++() {
            node_ = node_->GetNext();
            return *this;
        }
        CPosition& operator--() {
            node_ = node_->GetPrevious();
            return *this;
        }
        CPosition operator++(int) {
            CPosition before = *this;
            ++*this;
            return before;
        }
        CPosition operator--(int) {
            CPosition before = *this;
            --*this;
            return before;
        }
        bool operator==(const CPosition&) const = default;

    private:
        friend CLinkedList;
        Node* node_ = nullptr;
    };
    using CIterator = CPosition<CNode>;
    using CConstIterator = CPosition<const CNode>;

    CLinkedList() = default;
    ~CLinkedList() override {
        for (CNode* node = sentinel_.next_; node != &sentinel_;)
            delete std::exchange(node, node->next_);
        DeleteFreeNodes();
    }
    CLinkedList(const CLinkedList&) = delete;
    CLinkedList& operator=(const CLinkedList&) = delete;

    bool IsEmpty() const { return count_ == 0; }
    uint32_t GetCount() const { return count_; }

    CIterator Begin() { return CIterator(sentinel_.next_); }
    CIterator End() { return CIterator(&sentinel_); }
    CConstIterator Begin() const { return CConstIterator(sentinel_.next_); }
    CConstIterator End() const { return CConstIterator(&sentinel_); }
    auto begin() { return Begin(); }
    auto end() { return End(); }
    auto begin() const { return Begin(); }
    auto end() const { return End(); }

    // The element at a place counted from 0, or the end position.
    CIterator GetIterator(uint32_t place);
    // The first element that equals the value, or the end position.
    CIterator Find(const T& value);

    void Set(const CIterator& position, const T& value) {
        if (position.node_)
            position.node_->SetElement(value);
    }

    // AddHead, AddTail and Insert answer false, and change nothing, when memory ran out.
    [[nodiscard]] bool AddHead(const T& value) { return Insert(Begin(), value); }
    [[nodiscard]] bool AddTail(const T& value) { return Insert(End(), value); }
    // Puts the value in front of the position.
    [[nodiscard]] bool Insert(const CIterator& position, const T& value) {
        CNode* node = CreateNode(value);
        if (!node)
            return false;
        node->Insert(position.node_);
        ++count_;
        return true;
    }

    // Takes the elements from `first` up to `last` out of their list and puts them in front of the
    // position. The list may be this one; the position must not lie among them.
    void Splice(
        const CIterator& position, CLinkedList& source, CIterator first, const CIterator& last);

    // The end position and an empty iterator are refused. After the removal the iterator designates
    // no element of the list: step past it first, or remove `iterator++`.
    bool Remove(CIterator& position) {
        if (!position.node_ || position.node_ == &sentinel_)
            return false;
        position.node_->Remove();
        --count_;
        DeleteNode(position.node_);
        return true;
    }
    bool Remove(const CIterator& position) {
        CIterator copy = position;
        return Remove(copy);
    }
    // The first element that equals the value; false when there is none.
    bool Remove(const T& value) { return Remove(Find(value)); }

    void Clear() {
        while (!IsEmpty())
            Remove(Begin());
    }

    // A node outside the list, the one freed last if there is one; null when memory ran out.
    CNode* CreateNode(const T& value) {
        CNode* node = freeNodes_;
        if (!node)
            return new CNode(value);
        freeNodes_ = node->next_;
        --freeCount_;
        node->next_ = node;
        node->element_ = value;
        return node;
    }
    // Takes back a node that is outside the list. The pointer becomes null when the node is not
    // kept for later.
    void DeleteNode(CNode*& node) {
        if (freeCount_ == kMaxFreeNodes || !node) {
            delete node;
            node = nullptr;
            return;
        }
        node->element_ = T{};
        node->next_ = freeNodes_;
        freeNodes_ = node;
        ++freeCount_;
    }
    void DeleteFreeNodes() {
        while (CNode* node = freeNodes_) {
            freeNodes_ = node->next_;
            delete node;
        }
        freeCount_ = 0;
    }

private:
    static constexpr uint32_t kMaxFreeNodes = 33;

    // The end position. It closes the ring: its next node is the first element's, its previous one
    // the last element's.
    CNode sentinel_;
    // The nodes kept for later, chained through their next links.
    CNode* freeNodes_ = nullptr;
    uint32_t count_ = 0;
    uint32_t freeCount_ = 0;
};

template <class T, class Allocator>
auto CLinkedList<T, Allocator>::GetIterator(uint32_t place) -> CIterator {
    if (place >= count_)
        return End();
    CIterator position;
    if (place > count_ / 2) {
        position = End();
        for (uint32_t steps = count_ - place; steps; --steps)
            --position;
    } else {
        position = Begin();
        for (uint32_t steps = place; steps; --steps)
            ++position;
    }
    return position;
}

template <class T, class Allocator>
auto CLinkedList<T, Allocator>::Find(const T& value) -> CIterator {
    CIterator position = Begin();
    while (position != End() && !(*position == value))
        ++position;
    return position;
}

template <class T, class Allocator>
void CLinkedList<T, Allocator>::Splice(
    const CIterator& position, CLinkedList& source, CIterator first, const CIterator& last) {
    if (first == last)
        return;
    uint32_t moved = 0;
    for (CIterator element = first; element != last; ++element)
        ++moved;
    CNode* const front = first.node_;
    CNode* const back = last.node_->previous_;
    CNode* const behind = position.node_;

    front->previous_->next_ = last.node_;
    last.node_->previous_ = front->previous_;
    front->previous_ = behind->previous_;
    behind->previous_->next_ = front;
    back->next_ = behind;
    behind->previous_ = back;
    source.count_ -= moved;
    count_ += moved;
}

} // namespace Ktl
