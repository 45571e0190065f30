/*
 * Checks a doubly linked list that keeps some removed nodes in a pool for later insertions. Most
 * tests compare the whole list with the expected numbers through Read, which also checks the links
 * and the count. The pool can't be seen from outside, so CountPooledNodes makes allocation fail
 * and counts the insertions that still succeed. A long random run against std::list and a run with
 * failing allocations cover the rest.
 */
#include "containers/linked_list.h"

#include <list>
#include <random>
#include <vector>

#include "containers/allocator.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

using CNumbers = Ktl::CLinkedList<uint32_t, Dovr3D::CAllocator>;

class LinkedList : public MachineTest {};

// Reads the list both ways, so that a wrong link in either direction shows.
std::vector<uint32_t> Read(const CNumbers& list) {
    std::vector<uint32_t> elements(list.begin(), list.end());
    std::vector<uint32_t> backwards;
    // The end has no element to read, so the walk steps back before it reads.
    for (auto position = list.End(); position != list.Begin();)
        backwards.push_back(*--position);
    EXPECT_EQ(elements, std::vector(backwards.rbegin(), backwards.rend()));
    EXPECT_EQ(elements.size(), list.GetCount());
    EXPECT_EQ(elements.empty(), list.IsEmpty());
    return elements;
}

CNumbers& Fill(CNumbers& list, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i)
        EXPECT_TRUE(list.AddTail(i));
    return list;
}

// How many elements the list takes before it asks for memory.
uint32_t CountPooledNodes(CNumbers& list) {
    // From here on only pooled nodes can satisfy AddTail. The nodes counted stay in the list as
    // zeros, so the pool is empty afterwards.
    sim::FailAllocation(1);
    uint32_t taken = 0;
    while (list.AddTail(0))
        ++taken;
    EXPECT_TRUE(sim::StopFailingAllocations());
    return taken;
}

TEST_F(LinkedList, EmptyListHasOnlyItsEnd) {
    CNumbers list;
    EXPECT_EQ(list.Begin(), list.End());
    // Stepping past the end leads to the first element, and in an empty list that is the end
    // again.
    EXPECT_EQ(++list.End(), list.End());
    EXPECT_EQ(list.Find(0), list.End());
    EXPECT_EQ(list.GetIterator(0), list.End());
    EXPECT_FALSE(list.Remove(0));
    EXPECT_FALSE(list.Remove(list.End()));
    EXPECT_FALSE(list.Remove(CNumbers::CIterator()));
    // An iterator that belongs to no list must be ignored here, as it is by Remove above.
    list.Set(CNumbers::CIterator(), 1);
    list.Clear();
    EXPECT_EQ(Read(list), std::vector<uint32_t>());
}

TEST_F(LinkedList, FindsAndRemovesTheFirstEqualElement) {
    CNumbers list;
    for (uint32_t value : {5u, 7u, 6u, 7u})
        ASSERT_TRUE(list.AddTail(value));
    EXPECT_EQ(list.Find(7), list.GetIterator(1));
    EXPECT_EQ(list.Find(8), list.End());
    EXPECT_TRUE(list.Remove(7));
    EXPECT_FALSE(list.Remove(8));
    EXPECT_EQ(Read(list), (std::vector<uint32_t>{5, 6, 7}));
    list.Set(list.GetIterator(1), 9);
    EXPECT_EQ(*list.GetIterator(1), 9u);
}

TEST_F(LinkedList, CountsPlacesFromEitherEnd) {
    CNumbers list;
    Fill(list, 5);
    for (uint32_t place = 0; place < 5; ++place)
        EXPECT_EQ(*list.GetIterator(place), place);
    EXPECT_EQ(list.GetIterator(5), list.End());
    EXPECT_EQ(++list.End(), list.Begin());
}

TEST_F(LinkedList, KeepsAtMost33Nodes) {
    // Below the limit each removed node is kept, 32 of 32. From 33 on the pool is full, so
    // removing 34 or 100 elements still leaves 33 for reuse.
    const struct { uint32_t removed, kept; } cases[] = {{32, 32}, {33, 33}, {34, 33}, {100, 33}};
    for (const auto& [removed, kept] : cases) {
        CNumbers oneByOne;
        Fill(oneByOne, 100);
        for (uint32_t i = 0; i < removed; ++i)
            EXPECT_TRUE(oneByOne.Remove(i));
        EXPECT_EQ(CountPooledNodes(oneByOne), kept) << removed;

        CNumbers cleared;
        Fill(cleared, removed).Clear();
        EXPECT_TRUE(cleared.IsEmpty());
        EXPECT_EQ(CountPooledNodes(cleared), kept) << removed;
        // The count above moved the pooled nodes into the list. Clear gives them back to the pool
        // first, so that DeleteFreeNodes has something to delete.
        cleared.Clear();
        cleared.DeleteFreeNodes();
        EXPECT_EQ(CountPooledNodes(cleared), 0u);
    }
}

TEST_F(LinkedList, UsesTheNodeFreedLastFirst) {
    CNumbers list;
    Fill(list, 35);
    // Only the address is compared later, to recognise the node; the element itself is gone by
    // then.
    const uint32_t* freedLast = &*list.Find(20);
    list.Remove(10);
    auto position = list.Find(20);
    EXPECT_TRUE(list.Remove(position));
    // The iterator can still be read after the removal and then gives 0 instead of the old 20.
    EXPECT_EQ(*position, 0u);
    CNumbers::CNode* node = list.CreateNode(99);
    ASSERT_NE(node, nullptr);
    EXPECT_EQ(&node->GetElement(), freedLast);
    EXPECT_EQ(node->GetElement(), 99u);
    // Two of the 35 elements were removed. The node from CreateNode isn't linked into the list, so
    // it doesn't count.
    EXPECT_EQ(list.GetCount(), 33u);
    // DeleteNode clears the caller's pointer only if it really deletes the node. Here the pool has
    // room and keeps it, so the pointer stays.
    list.DeleteNode(node);
    EXPECT_NE(node, nullptr);

    // The 33 elements and the two pooled nodes are more than the pool may hold, so it is full and
    // the next node must be deleted.
    list.Clear();
    node = new CNumbers::CNode(1);
    list.DeleteNode(node);
    EXPECT_EQ(node, nullptr) << "the pool is full";
}

TEST_F(LinkedList, MovesElementsBetweenLists) {
    CNumbers source, target;
    Fill(source, 6);
    Fill(target, 2);
    // Moves the elements 1, 2 and 3 before place 1 of the target; the last iterator is exclusive,
    // so 4 stays. Read also checks that both counts follow.
    target.Splice(target.GetIterator(1), source, source.GetIterator(1), source.GetIterator(4));
    EXPECT_EQ(Read(target), (std::vector<uint32_t>{0, 1, 2, 3, 1}));
    EXPECT_EQ(Read(source), (std::vector<uint32_t>{0, 4, 5}));
    // Source and target may be the same list: 0, 4, 5 becomes 5, 0, 4 and the count must not
    // change.
    source.Splice(source.Begin(), source, source.GetIterator(2), source.End());
    EXPECT_EQ(Read(source), (std::vector<uint32_t>{5, 0, 4}));
    // An empty range moves nothing, even from a list that has elements.
    target.Splice(target.End(), source, source.Begin(), source.Begin());
    target.Splice(target.End(), source, source.Begin(), source.End());
    EXPECT_EQ(Read(target), (std::vector<uint32_t>{0, 1, 2, 3, 1, 5, 0, 4}));
    EXPECT_EQ(Read(source), std::vector<uint32_t>());
}

TEST_F(LinkedList, BehavesAsTheStandardListWhateverHappens) {
    // The fixed seed repeats the same steps on each run, so a reported step can be reached again.
    std::mt19937 random(104);
    CNumbers list;
    std::list<uint32_t> expected;
    for (uint32_t step = 0; step < 20000; ++step) {
        const uint32_t value = random() % 50;
        // One place more than there are elements, so that the end is tried too: Insert appends
        // there and Remove must refuse.
        const uint32_t place = random() % (uint32_t(expected.size()) + 1);
        const auto expectedPosition = std::next(expected.begin(), place);
        switch (random() % 5) {
        case 0:
            ASSERT_TRUE(list.AddHead(value));
            expected.push_front(value);
            break;
        case 1:
            ASSERT_TRUE(list.Insert(list.GetIterator(place), value));
            expected.insert(expectedPosition, value);
            break;
        case 2:
            ASSERT_EQ(list.Remove(list.GetIterator(place)), place < expected.size());
            if (place < expected.size())
                expected.erase(expectedPosition);
            break;
        case 3: {
            const auto found = std::find(expected.begin(), expected.end(), value);
            ASSERT_EQ(list.Remove(value), found != expected.end());
            if (found != expected.end())
                expected.erase(found);
            break;
        }
        case 4:
            // Clearing on one value in 50 only lets the list grow long enough between two
            // clearings.
            if (value == 0) {
                list.Clear();
                expected.clear();
            }
            break;
        }
        ASSERT_EQ(Read(list), std::vector(expected.begin(), expected.end())) << "step " << step;
    }
}

TEST_F(LinkedList, StaysAsItWasWhenMemoryRunsOut) {
    // Each of the 40 insertions needs one allocation, since a new list has no pooled nodes. After
    // a failed one the list must read as before, and the later insertions must still work.
    EXPECT_EQ(WithEachAllocationFailing([] {
        CNumbers list;
        std::vector<uint32_t> expected;
        for (uint32_t i = 0; i < 20; ++i) {
            if (list.AddTail(i))
                expected.push_back(i);
            if (list.Insert(list.Begin(), i))
                expected.insert(expected.begin(), i);
            ASSERT_EQ(Read(list), expected);
        }
    }),
        40u);
}

} // namespace
