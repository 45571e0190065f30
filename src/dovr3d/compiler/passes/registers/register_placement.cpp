#include "dovr3d/compiler/passes/registers/register_placement.h"

#include <algorithm>
#include <span>
#include <tuple>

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
    mostRegisters_ = registerCount;
    return blocked_.Resize(registerCount) ? kSuccess : kOutOfMemory;
}

template <class Visit>
void CRegisterPlacement::ForEachMeeting(uint32_t head, uint32_t other, Visit visit) const {
    const uint32_t otherStart = assignment_.GetElement(other);
    const uint32_t width = graph_.GetNode(head).width;
    const uint32_t otherWidth = graph_.GetNode(other).width;
    for (uint32_t i = 0; i < width; ++i) {
        for (uint32_t k = 0; k < otherWidth; ++k) {
            const uint32_t start = otherStart + k - i;
            if (start < mostRegisters_ && graph_.IsInterfering(head + i, other + k))
                visit(start);
        }
    }
}

template <class Visit>
void CRegisterPlacement::ForEachMeeting(uint32_t head, Visit visit) const {
    for (uint32_t i = 0; i < graph_.GetNode(head).width; ++i) {
        graph_.ForEachNeighbour(head + i, [&](uint32_t neighbour) {
            // For a neighbour without a place `start` is past the end, too.
            const uint32_t start = assignment_.GetElement(neighbour) - i;
            if (start < mostRegisters_ && graph_.GetNode(neighbour).head != head)
                visit(start);
        });
    }
}

std::optional<uint32_t> CRegisterPlacement::FindRegister(uint32_t head, const SSearch& search) {
    blocked_.Clear();
    ForEachMeeting(head, [&](uint32_t start) { blocked_.SetBit(start); });
    return FindStart(head, search, [&](uint32_t start) { return blocked_.IsSet(start); });
}

template <class IsBlocked>
std::optional<uint32_t> CRegisterPlacement::FindStart(
    uint32_t head, const SSearch& search, IsBlocked isBlocked) const {
    const CVorn4LIRInterferenceGraphNode& node = graph_.GetNode(head);
    uint8_t bank = search.bank;
    const EAlignment alignment = node.GetAlignment();
    const bool isOtherBank = bank != node.kNoBank && alignment != EAlignment::Any &&
                             (alignment == EAlignment::Odd) != (bank % 2 == 1);
    if (isOtherBank && file_ == ERegisterFile::Single) {
        // The value can't begin at any register of this bank, as its registers are all odd or all
        // even. The bank beside it is as far from the others.
        const bool hasOthers = graph_.GetPlatformDescriptor().renderCoreGeneration != kGeneration6;
        bank = hasOthers ? bank ^ 1 : node.kNoBank;
    }
    const auto fits = [&](uint32_t start) {
        return !isBlocked(start) && node.IsAligned(start) &&
               (bank == node.kNoBank ||
                   GetRegisterBank(start, graph_.GetPlatformDescriptor(), file_) == bank);
    };
    const uint32_t limit = std::min(search.limit, mostRegisters_);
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
    CountMove(head, assignment_.GetElement(head), start);
    Assign(head, start);
}

void CRegisterPlacement::RemoveAll() {
    std::ranges::fill(assignment_, kNotPlaced);
    std::ranges::fill(tables_, 0u);
    tableCount_ = 0;
}

void CRegisterPlacement::Assign(uint32_t head, uint32_t start) {
    for (uint32_t i = 0; i < graph_.GetNode(head).width; ++i)
        assignment_.GetElement(head + i) = start == kNotPlaced ? kNotPlaced : start + i;
}

// ---- Room for one more

// Collects the value's neighbours that have a place, in the order of their places.
bool CRegisterPlacement::FindPlacedNeighbours(uint32_t head) {
    neighbourCount_ = 0;
    for (uint32_t i = 0; i < graph_.GetNode(head).width; ++i) {
        uint32_t last = head;
        bool isComplete = true;
        graph_.ForEachNeighbour(head + i, [&](uint32_t reg) {
            const uint32_t neighbour = graph_.GetNode(reg).head;
            if (neighbour == head || neighbour == last || assignment_.GetElement(reg) == kNotPlaced)
                return;
            last = neighbour;
            isComplete &= neighbours_.SetElement(
                neighbourCount_++, {neighbour, assignment_.GetElement(neighbour)});
        });
        if (!isComplete)
            return false;
    }
    const std::span<SNeighbour> all(neighbours_.begin(), neighbourCount_);
    std::ranges::sort(all, {}, [&](const SNeighbour& neighbour) {
        return std::tuple(neighbour.start, ~graph_.GetNode(neighbour.head).width, neighbour.head);
    });
    const auto rest = std::ranges::unique(all, {}, &SNeighbour::head);
    neighbourCount_ -= static_cast<uint32_t>(rest.size());
    return true;
}

// Whether some register of one value has the same place as one of the other value with which it
// interferes.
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

// Brings the tables of the value's neighbours up to date when it goes from one place to another.
void CRegisterPlacement::CountMove(uint32_t head, uint32_t oldStart, uint32_t newStart) {
    for (uint32_t i = 0; tableCount_ && i < graph_.GetNode(head).width; ++i) {
        graph_.ForEachNeighbour(head + i, [&](uint32_t reg) {
            const uint32_t neighbour = graph_.GetNode(reg).head;
            if (neighbour == head || !tables_.GetElement(neighbour))
                return;
            uint32_t* const meetings = GetMeetings(neighbour);
            const uint32_t distance = i - (reg - neighbour);
            if (oldStart != kNotPlaced && oldStart + distance < mostRegisters_)
                --meetings[oldStart + distance];
            if (newStart + distance < mostRegisters_)
                ++meetings[newStart + distance];
        });
    }
}

bool CRegisterPlacement::AddTable(uint32_t head) {
    if (!meetings_.Resize((tableCount_ + 1) * mostRegisters_)) {
        hasFailed_ = true;
        return false;
    }
    tables_.GetElement(head) = ++tableCount_;
    uint32_t* const meetings = GetMeetings(head);
    std::fill_n(meetings, mostRegisters_, 0u);
    ForEachMeeting(head, [&](uint32_t start) { ++meetings[start]; });
    return true;
}

// Finds the neighbour another place, now that the value has its own. Most attempts fail at the
// first neighbour, so the tables learn of the value's place only when it is final. That of this
// neighbour has it for as long as the search takes.
bool CRegisterPlacement::MoveAway(uint32_t neighbour, uint32_t head, const SSearch& search) {
    const bool isNew = !tables_.GetElement(neighbour);
    if (isNew && !AddTable(neighbour))
        return false;
    uint32_t* const meetings = GetMeetings(neighbour);
    const auto countValue = [&](int32_t change) {
        ForEachMeeting(neighbour, head, [&](uint32_t start) { meetings[start] += change; });
    };
    if (!isNew)
        countValue(1);
    const auto place =
        FindStart(neighbour, search, [&](uint32_t start) { return meetings[start] != 0; });
    countValue(-1);
    if (place) {
        moves_.GetElement(moveCount_++) = {neighbour, assignment_.GetElement(neighbour)};
        Place(neighbour, *place);
    }
    return place.has_value();
}

std::optional<uint32_t> CRegisterPlacement::MakeRoom(
    uint32_t head, uint32_t limit, const CRegisters& pinned, bool usesBanks) {
    if (!FindPlacedNeighbours(head) || !moves_.Resize(neighbourCount_) ||
        !tables_.Resize(graph_.GetRegisterCount())) {
        hasFailed_ = true;
        return {};
    }
    uint32_t widest = 0;
    for (uint32_t i = 0; i < neighbourCount_; ++i)
        widest = std::max(widest, graph_.GetNode(neighbours_.GetElement(i).head).width);

    const CVorn4LIRInterferenceGraphNode& node = graph_.GetNode(head);
    uint32_t first = 0;
    for (uint32_t start = 0; start + node.width <= limit; ++start) {
        if (!node.IsAligned(start))
            continue;
        // The value gets its place first; then the neighbours that collide with it look for another
        // one.
        Assign(head, start);
        moveCount_ = 0;
        bool hasRoom = true;
        while (first < neighbourCount_ && neighbours_.GetElement(first).start + widest <= start)
            ++first;
        for (uint32_t i = first; hasRoom && i < neighbourCount_; ++i) {
            const SNeighbour& neighbour = neighbours_.GetElement(i);
            if (neighbour.start >= start + node.width)
                break;
            if (!Collides(head, neighbour.head))
                continue;
            const uint8_t bank = usesBanks ? graph_.GetNode(neighbour.head).bank : node.kNoBank;
            hasRoom = !pinned.IsMember(neighbour.head) &&
                      MoveAway(neighbour.head, head, {limit, bank, start + node.width});
        }
        if (hasRoom) {
            CountMove(head, kNotPlaced, start);
            return start;
        }
        while (moveCount_) {
            const SMove& move = moves_.GetElement(--moveCount_);
            Place(move.head, move.oldStart);
        }
    }
    Assign(head, kNotPlaced);
    return {};
}

} // namespace Dovr3D
