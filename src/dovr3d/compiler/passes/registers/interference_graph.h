// Which registers of a kernel may not share one of the hardware's, and what the allocator must know
// of each value.
//
// The graph's registers are the values of the register classes: when classes are merged, one of
// their numbers stays and the other falls out of use. A value takes one register or several in a
// row; its first one, the head, speaks for it. Registers interfere one by one, since the parts of a
// value come to life and die at different times: the payload of a message grows with its sources.
//
// The graph records and counts. CInterferenceBuilder finds out what interferes, CRegisterPlacement
// and AllocateRegisters decide who gets which register.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <utility>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/dynamic_array.h"
#include "containers/object.h"
#include "containers/scattered_bit_set.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/registers/channel_placement.h"
#include "dovr3d/compiler/passes/registers/register_matrix.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

enum class ERegisterKind : uint8_t { None, General, Flag };

// Where a value may begin.
enum class EAlignment : uint8_t {
    ByWidth, // values of an even width begin even
    Any,
    Even,
    Odd,
};

struct CVorn4LIRInterferenceGraphNode {
    static constexpr uint8_t kNoBank = 255;
    static constexpr uint32_t kNoHead = 0xFFFFFFFF;

    ERegisterKind kind = ERegisterKind::None;
    EChannelPlacement placement = EChannelPlacement::None;
    // Instructions read the register even for channels that do not run: these cannot keep another
    // value in it meanwhile.
    bool isReadByNeighbours = false;
    uint8_t bank = kNoBank;
    uint32_t head = kNoHead;
    // The members from here on hold for the whole value, and mean something only in its head.
    EAlignment alignment = EAlignment::ByWidth;
    uint32_t width = 0;
    // How many registers the value's neighbours can take away from it.
    uint32_t degree = 0;

    EAlignment GetAlignment() const {
        if (alignment != EAlignment::ByWidth)
            return alignment;
        return width % 2 ? EAlignment::Any : EAlignment::Even;
    }
    // Whether the value may begin at this register of the hardware.
    bool IsAligned(uint32_t start) const {
        const EAlignment needed = GetAlignment();
        return needed == EAlignment::Any || (needed == EAlignment::Odd) == (start % 2 == 1);
    }
};

// How many places in the file a value can lose to a neighbour that may lie anywhere.
constexpr uint32_t GetBlockingWeight(uint32_t width, uint32_t neighbourWidth) {
    if (width == 1)
        return neighbourWidth;
    if (width == 2)
        return neighbourWidth + neighbourWidth % 2;
    const bool areEven = width % 2 == 0 && neighbourWidth % 2 == 0;
    return width + neighbourWidth - (areEven ? 2 : 1);
}

class CVorn4LIRInterferenceGraph : public Ktl::CObject<CAllocator> {
public:
    using CNode = CVorn4LIRInterferenceGraphNode;
    using CRegisters = Ktl::CScatteredBitSet<CAllocator>;

    // The most registers that a graph can have. Hardly a shader needs half as many, unless
    // thousands of its values must be kept in memory: each access to them gets its own.
    static constexpr uint32_t kMostRegisters = 1 << 18;

    // Answers 2 for more than kMostRegisters.
    static uint32_t Create(const SPlatformDescriptor& descriptor, uint32_t registerCount,
        CVorn4LIRInterferenceGraph*& out);

    uint32_t GetRegisterCount() const { return nodes_.GetSize(); }
    const SPlatformDescriptor& GetPlatformDescriptor() const { return descriptor_; }

    // ---- Values

    // Past the end there is a node without a kind.
    CNode& GetNode(uint32_t reg) { return nodes_.GetElement(reg); }
    const CNode& GetNode(uint32_t reg) const { return nodes_.GetElement(reg); }
    bool IsHead(uint32_t reg) const {
        return GetNode(reg).kind != ERegisterKind::None && GetNode(reg).head == reg;
    }

    // Where a register of a value will lie: even, odd, or any of both.
    EAlignment GetAlignment(uint32_t reg) const;

    // Notes that an instruction reads or writes these registers as one value. Answers 2 when the
    // graph doesn't have them all, or knows one of them as a register of another kind.
    uint32_t RecordUse(ERegisterKind kind, uint32_t firstRegister, uint32_t count);
    // Gives each register its head, once all uses are known. Values that overlap become one.
    void LinkValues();

    // ---- Interference

    // A register interferes with itself.
    bool IsInterfering(uint32_t a, uint32_t b) const {
        return a == b || (a < GetRegisterCount() && b < GetRegisterCount() && matrix_.IsSet(a, b));
    }
    void AddInterference(uint32_t a, uint32_t b);
    // Makes the register interfere with all of the set, which has a bit for each register of the
    // graph.
    void AddInterference(uint32_t reg, const CRegisters& others);
    // Forgets all interference but keeps the values.
    void ResetEdges() { matrix_.Clear(); }
    // False when memory ran out and some interference is missing: nothing may be placed then.
    bool IsComplete() const { return !matrix_.HasFailed(); }

    // Visits the registers that interfere with this one, in ascending order.
    template <class Visit>
    void ForEachNeighbour(uint32_t reg, Visit visit) const {
        matrix_.ForEachWord(reg, 1, [&](uint32_t word, uint32_t neighbours) {
            for (; neighbours; neighbours &= neighbours - 1)
                visit(word * Ktl::kBitsPerWord + std::countr_zero(neighbours));
        });
    }

    // How long it takes to visit the register's neighbours: they stand in so many words of its row.
    uint32_t CountUsedWords(uint32_t reg) const { return matrix_.CountUsedWords(reg); }
    // The target now interferes with whatever the source did; the source falls out of use.
    void Coalesce(uint32_t target, uint32_t source);

    // ---- Degrees

    void ComputeWeightedDegrees();
    // The number of registers with which the value is sure to find a place.
    uint32_t GetEffectiveDegree(uint32_t head) const;
    // Takes the value out of its neighbours' degrees. Calls visit(head) for each neighbour, whose
    // degree has sunk.
    template <class Visit>
    void DecrementNeighbourDegrees(uint32_t head, Visit visit) {
        ForEachNeighbourValue(head, [&](uint32_t neighbour, uint32_t) {
            CNode& node = GetNode(neighbour);
            node.degree -= GetBlockingWeight(node.width, CountNeighbours(head, neighbour));
            visit(neighbour);
        });
    }

    // Sorts the values by key, then by width, the wider values first, then by number. `keys` is
    // indexed by register. No caller reaches this.
    void SortNodes(
        std::span<uint32_t> heads, const Ktl::CDynamicArray<uint32_t, CAllocator>& keys) const;

private:
    explicit CVorn4LIRInterferenceGraph(const SPlatformDescriptor& descriptor)
        : descriptor_(descriptor) {}
    uint32_t Initialize(uint32_t registerCount);

    // Calls visit(head, how many of its registers interfere with the value) for each other value.
    template <class Visit>
    void ForEachNeighbourValue(uint32_t head, Visit visit) const;
    // How many registers of the value interfere with the other one.
    uint32_t CountNeighbours(uint32_t head, uint32_t otherHead) const;

    SPlatformDescriptor descriptor_;
    Ktl::CDynamicArray<CNode, CAllocator> nodes_;
    CRegisterMatrix matrix_;
};

template <class Visit>
void CVorn4LIRInterferenceGraph::ForEachNeighbourValue(uint32_t head, Visit visit) const {
    uint32_t current = CNode::kNoHead;
    uint32_t count = 0;
    matrix_.ForEachWord(head, GetNode(head).width, [&](uint32_t word, uint32_t neighbours) {
        for (; neighbours; neighbours &= neighbours - 1) {
            // The registers of the other value follow each other and are counted in a row.
            const uint32_t reg = word * Ktl::kBitsPerWord + std::countr_zero(neighbours);
            const uint32_t other = GetNode(reg).head;
            if (other == head || other == CNode::kNoHead)
                continue;
            if (other != current && count)
                visit(current, std::exchange(count, 0));
            current = other;
            ++count;
        }
    });
    if (count)
        visit(current, count);
}

} // namespace Dovr3D
