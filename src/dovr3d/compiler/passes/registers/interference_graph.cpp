/*
 * Keeps a node for each register and a symmetric matrix of the pairs that must stay apart. Uses
 * are recorded first; LinkValues then joins them into values with a head, and alignments and
 * degrees make sense only after that, since both are looked up through heads. Interference is
 * stored register by register, while a degree is a total kept in the head. AddInterference doesn't
 * update these totals, so ComputeWeightedDegrees has to run after the last change to the edges.
 */
#include "dovr3d/compiler/passes/registers/interference_graph.h"

#include <algorithm>
#include <tuple>

#include "containers/release.h"
#include "services/result.h"

namespace Dovr3D {

uint32_t CVorn4LIRInterferenceGraph::Create(const SPlatformDescriptor& descriptor,
    uint32_t registerCount, CVorn4LIRInterferenceGraph*& out) {
    out = new CVorn4LIRInterferenceGraph(descriptor);
    if (!out)
        return kOutOfMemory;
    out->IncRefCount();
    const uint32_t result = out->Initialize(registerCount);
    if (!Succeeded(result))
        SafeRelease(out);
    return result;
}

uint32_t CVorn4LIRInterferenceGraph::Initialize(uint32_t registerCount) {
    if (registerCount > kMostRegisters)
        return kInvalidRequest;
    if (!registerCount)
        return kSuccess;
    if (!matrix_.Initialize(registerCount) || !nodes_.Resize(registerCount))
        return kOutOfMemory;
    std::fill(nodes_.begin(), nodes_.end(), CNode{});
    return kSuccess;
}

// ---- Values

uint32_t CVorn4LIRInterferenceGraph::RecordUse(
    ERegisterKind kind, uint32_t firstRegister, uint32_t count) {
    // Added in 64 bits, so that a first register near the top of the range can't wrap round to a
    // small sum and pass.
    if (uint64_t{firstRegister} + count > GetRegisterCount())
        return kInvalidRequest;
    for (uint32_t i = 0; i < count; ++i) {
        CNode& node = GetNode(firstRegister + i);
        if (node.kind != ERegisterKind::None && node.kind != kind)
            return kInvalidRequest;
        node.kind = kind;
    }
    if (count)
        GetNode(firstRegister).width = std::max(GetNode(firstRegister).width, count);
    return kSuccess;
}

// Walks each value once and lets its end grow. With uses of 3 registers at 4 and at 6, the end
// starts at 7 and moves to 9 when register 6 is reached, so the value is 4 to 8 with width 5. A
// register without uses has width 0, gets no head and is stepped over.
void CVorn4LIRInterferenceGraph::LinkValues() {
    for (uint32_t head = 0; head < GetRegisterCount();) {
        // A use may begin inside a value and end behind it.
        uint32_t end = head + GetNode(head).width;
        for (uint32_t reg = head; reg < end; ++reg) {
            GetNode(reg).head = head;
            end = std::max(end, reg + GetNode(reg).width);
        }
        GetNode(head).width = end - head;
        head = std::max(end, head + 1);
    }
}

EAlignment CVorn4LIRInterferenceGraph::GetAlignment(uint32_t reg) const {
    const uint32_t head = GetNode(reg).head;
    const EAlignment alignment = GetNode(head).GetAlignment();
    if (alignment == EAlignment::Any || (reg - head) % 2 == 0)
        return alignment;
    return alignment == EAlignment::Odd ? EAlignment::Even : EAlignment::Odd;
}

// ---- Interference

void CVorn4LIRInterferenceGraph::AddInterference(uint32_t a, uint32_t b) {
    if (a == b || a >= GetRegisterCount() || b >= GetRegisterCount())
        return;
    matrix_.SetBit(a, b);
    matrix_.SetBit(b, a);
}

void CVorn4LIRInterferenceGraph::AddInterference(uint32_t reg, const CRegisters& others) {
    if (reg >= GetRegisterCount() || others.GetSize() != GetRegisterCount())
        return;
    const uint32_t* const words = others.GetBits().GetWords();
    for (const uint32_t word : others.GetUsedWords()) {
        // Only new neighbours are left, so the mirrored bits below aren't set again for pairs
        // already known.
        uint32_t added = words[word] & ~matrix_.GetWord(reg, word);
        if (!added)
            continue;
        if (word == Ktl::GetWordIndex(reg))
            added &= ~Ktl::GetBitMask(reg);
        matrix_.SetBits(reg, word, added);
        for (; added; added &= added - 1)
            matrix_.SetBit(word * Ktl::kBitsPerWord + std::countr_zero(added), reg);
    }
}

// Merges single registers, not whole values. The source's bits stay in its neighbours' rows, but
// its cleared node has no head, so ForEachNeighbourValue skips it.
void CVorn4LIRInterferenceGraph::Coalesce(uint32_t target, uint32_t source) {
    ForEachNeighbour(source, [&](uint32_t neighbour) { AddInterference(target, neighbour); });
    GetNode(target).isReadByNeighbours |= GetNode(source).isReadByNeighbours;
    GetNode(source) = {};
}

// ---- Degrees

uint32_t CVorn4LIRInterferenceGraph::CountNeighbours(uint32_t head, uint32_t otherHead) const {
    const uint32_t otherEnd = otherHead + GetNode(otherHead).width;
    uint32_t count = 0;
    for (uint32_t reg = head; reg < head + GetNode(head).width; ++reg) {
        uint32_t other = otherHead;
        while (other < otherEnd && !IsInterfering(reg, other))
            ++other;
        count += other < otherEnd;
    }
    return count;
}

void CVorn4LIRInterferenceGraph::ComputeWeightedDegrees() {
    for (uint32_t head = 0; head < GetRegisterCount(); ++head) {
        if (!IsHead(head))
            continue;
        CNode& node = GetNode(head);
        node.degree = 0;
        ForEachNeighbourValue(head,
            [&](uint32_t, uint32_t count) { node.degree += GetBlockingWeight(node.width, count); });
    }
}

// With degree 6 and width 2 the base is 8. A forced even or odd start makes it 16 for a flag and 9
// for a general register; only without one does a bank add 1 on generation 6.
uint32_t CVorn4LIRInterferenceGraph::GetEffectiveDegree(uint32_t head) const {
    const CNode& node = GetNode(head);
    const uint32_t degree = node.degree + node.width;
    const bool isConstrained =
        node.alignment == EAlignment::Even || node.alignment == EAlignment::Odd;
    if (isConstrained)
        return node.kind == ERegisterKind::Flag ? 2 * degree : degree + 1;
    const bool hasBank = node.bank != CNode::kNoBank;
    return degree + (hasBank && descriptor_.renderCoreGeneration == kGeneration6);
}

void CVorn4LIRInterferenceGraph::SortNodes(
    std::span<uint32_t> heads, const Ktl::CDynamicArray<uint32_t, CAllocator>& keys) const {
    // The complement puts wide values first in an ascending sort, and the number settles ties, so
    // the result doesn't depend on the sort being stable.
    const auto rank = [&](uint32_t head) {
        return std::tuple(keys.GetElement(head), ~GetNode(head).width, head);
    };
    std::ranges::sort(heads, {}, rank);
}

} // namespace Dovr3D
