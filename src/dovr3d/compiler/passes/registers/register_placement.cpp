#include "dovr3d/compiler/passes/registers/register_placement.h"

#include <algorithm>

namespace Dovr3D {

uint8_t GetRegisterBank(
    uint32_t hardwareRegister, const SPlatformDescriptor& descriptor, ERegisterFile file) {
    if (file == ERegisterFile::Double)
        hardwareRegister /= 2;
    // Generation 6 has two banks, the later ones have four.
    const bool hasFour = descriptor.renderCoreGeneration != kGeneration6;
    const uint32_t upper = hasFour ? hardwareRegister >> 6 & 1 : 0;
    return static_cast<uint8_t>((hardwareRegister & 1) | upper << 1);
}

uint32_t CRegisterPlacement::Initialize(uint32_t registerCount) {
    return blocked_.Resize(registerCount) ? kSuccess : kOutOfMemory;
}

std::optional<uint32_t> CRegisterPlacement::FindRegister(uint32_t head, const SSearch& search) {
    const CVorn4LIRInterferenceGraphNode& node = graph_.GetNode(head);
    blocked_.Clear();
    for (uint32_t i = 0; i < node.width; ++i) {
        graph_.ForEachNeighbour(head + i, [&](uint32_t neighbour) {
            const uint32_t place = assignment_.GetElement(neighbour);
            if (place != kNotPlaced && place >= i && place - i < blocked_.GetSize() &&
                graph_.GetNode(neighbour).head != head)
                blocked_.SetBit(place - i);
        });
    }

    uint8_t bank = search.bank;
    const EAlignment alignment = node.GetAlignment();
    const bool isOtherBank = bank != node.kNoBank && alignment != EAlignment::Any &&
                             (alignment == EAlignment::Odd) != (bank % 2 == 1);
    if (isOtherBank && file_ == ERegisterFile::Single) {
        // No aligned start lies in this bank. The one beside it is as far from the others.
        const bool hasOthers = graph_.GetPlatformDescriptor().renderCoreGeneration != kGeneration6;
        bank = hasOthers ? bank ^ 1 : node.kNoBank;
    }
    const auto fits = [&](uint32_t start) {
        return !blocked_.IsSet(start) && node.IsAligned(start) &&
               (bank == node.kNoBank ||
                   GetRegisterBank(start, graph_.GetPlatformDescriptor(), file_) == bank);
    };
    const uint32_t limit = std::min(search.limit, blocked_.GetSize());
    if (node.width > limit)
        return {};
    const uint32_t end = limit - node.width + 1;
    for (uint32_t start = search.firstStart; start < end; ++start) {
        if (fits(start))
            return start;
    }
    for (uint32_t start = 0; start < std::min(search.firstStart, end); ++start) {
        if (fits(start))
            return start;
    }
    return {};
}

void CRegisterPlacement::Place(uint32_t head, uint32_t start) {
    for (uint32_t i = 0; i < graph_.GetNode(head).width; ++i)
        assignment_.GetElement(head + i) = start + i;
}

void CRegisterPlacement::Remove(uint32_t head) {
    for (uint32_t i = 0; i < graph_.GetNode(head).width; ++i)
        assignment_.GetElement(head + i) = kNotPlaced;
}

// In the order of their places.
bool CRegisterPlacement::FindPlacedNeighbours(uint32_t head, CHeads& neighbours) {
    bool isComplete = true;
    for (uint32_t i = 0; i < graph_.GetNode(head).width; ++i) {
        graph_.ForEachNeighbour(head + i, [&](uint32_t reg) {
            const uint32_t neighbour = graph_.GetNode(reg).head;
            if (neighbour != head && assignment_.GetElement(reg) != kNotPlaced)
                isComplete &= neighbours.Append(neighbour);
        });
    }
    graph_.SortNodes({neighbours.begin(), neighbours.end()}, assignment_);
    const auto end = std::unique(neighbours.begin(), neighbours.end());
    if (end != neighbours.begin())
        neighbours.Resize(static_cast<uint32_t>(end - neighbours.begin()));
    return isComplete;
}

// Whether registers of both that interfere have the same place.
bool CRegisterPlacement::Collides(uint32_t head, uint32_t neighbour) const {
    const uint32_t start = assignment_.GetElement(head);
    const uint32_t neighbourStart = assignment_.GetElement(neighbour);
    const uint32_t first = std::max(start, neighbourStart);
    const uint32_t end = std::min(
        start + graph_.GetNode(head).width, neighbourStart + graph_.GetNode(neighbour).width);
    for (uint32_t place = first; place < end; ++place) {
        if (graph_.IsInterfering(head + place - start, neighbour + place - neighbourStart))
            return true;
    }
    return false;
}

std::optional<uint32_t> CRegisterPlacement::MakeRoom(
    uint32_t head, uint32_t limit, const CRegisters& pinned, bool usesBanks) {
    struct SMove {
        uint32_t head;
        uint32_t oldStart;
    };
    CHeads neighbours;
    Ktl::CDynamicArray<SMove, CAllocator> moves;
    if (!FindPlacedNeighbours(head, neighbours) || !moves.Resize(neighbours.GetSize()))
        return {};

    const CVorn4LIRInterferenceGraphNode& node = graph_.GetNode(head);
    for (uint32_t start = 0; start + node.width <= limit; ++start) {
        if (!node.IsAligned(start))
            continue;
        // Once the value has its place, those who collide with it look for another one.
        Place(head, start);
        uint32_t moveCount = 0;
        bool hasRoom = true;
        for (uint32_t neighbour : neighbours) {
            if (!hasRoom || !Collides(head, neighbour))
                continue;
            const uint8_t bank = usesBanks ? graph_.GetNode(neighbour).bank : node.kNoBank;
            const auto place = pinned.IsMember(neighbour)
                                   ? std::nullopt
                                   : FindRegister(neighbour, {limit, bank, start + node.width});
            hasRoom = place.has_value();
            if (hasRoom) {
                moves.GetElement(moveCount++) = {neighbour, assignment_.GetElement(neighbour)};
                Place(neighbour, *place);
            }
        }
        if (hasRoom)
            return start;
        while (moveCount) {
            const SMove& move = moves.GetElement(--moveCount);
            Place(move.head, move.oldStart);
        }
    }
    Remove(head);
    return {};
}

} // namespace Dovr3D
