// The search tree for what is reclaimed in the order of its keys. No caller reaches this.
#pragma once

#include <cstddef>
#include <cstdint>

#include "containers/object.h"

namespace Ktl {

// Maps unique keys to values; only the smallest key can be taken out. The tree owns its nodes,
// never what a value points to: take the values out before the tree goes. It is not balanced, so
// keys that arrive in order make a chain, whose smallest key is found and removed at once.
template <class K, class V, class Allocator>
class CBinaryTree : public CObject<Allocator> {
public:
    CBinaryTree() = default;
    ~CBinaryTree() override { Clear(); }
    CBinaryTree(const CBinaryTree&) = delete;
    CBinaryTree& operator=(const CBinaryTree&) = delete;

    bool IsEmpty() const { return !root_; }
    uint32_t GetCount() const { return count_; }

    bool Find(const K& key, V& value) const {
        const SNode* node = root_;
        while (node && !(node->key == key))
            node = key < node->key ? node->smaller : node->greater;
        if (!node)
            return false;
        value = node->value;
        return true;
    }

    // A key that is present keeps its value, and the answer is whether that equals the new one.
    // Also false when memory ran out.
    [[nodiscard]] bool Insert(const K& key, const V& value) {
        SNode** link = &root_;
        while (SNode* node = *link) {
            if (node->key == key)
                return node->value == value;
            link = key < node->key ? &node->smaller : &node->greater;
        }
        *link = new SNode{key, value};
        if (!*link)
            return false;
        ++count_;
        return true;
    }

    // GetMinimum and RemoveMinimum answer the smallest key with its value, or false when the tree
    // is empty.
    bool GetMinimum(K& key, V& value) const {
        const SNode* node = root_;
        if (!node)
            return false;
        while (node->smaller)
            node = node->smaller;
        key = node->key;
        value = node->value;
        return true;
    }
    bool RemoveMinimum(K& key, V& value) {
        SNode* node = DetachMinimum();
        if (!node)
            return false;
        key = node->key;
        value = node->value;
        delete node;
        return true;
    }

    void Clear() {
        while (SNode* node = DetachMinimum())
            delete node;
    }

private:
    struct SNode {
        K key;
        V value;
        SNode* greater = nullptr;
        SNode* smaller = nullptr;

        static void* operator new(size_t size) noexcept { return Allocator::AllocateObject(size); }
        static void operator delete(void* node) noexcept { Allocator::FreeObject(node); }
    };

    // The keys above the smallest one take its place.
    SNode* DetachMinimum() {
        if (!root_)
            return nullptr;
        SNode** link = &root_;
        while ((*link)->smaller)
            link = &(*link)->smaller;
        SNode* node = *link;
        *link = node->greater;
        --count_;
        return node;
    }

    SNode* root_ = nullptr;
    uint32_t count_ = 0;
};

} // namespace Ktl
