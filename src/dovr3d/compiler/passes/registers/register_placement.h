// Puts values into registers of the hardware, one after the other.
//
// The assignment says where the registers of the values placed so far are. It belongs to the
// caller, and so does the choice which value comes next. No register is ever given to two values
// that interfere there.
#pragma once

#include <cstdint>
#include <optional>

#include "containers/sparse_set.h"
#include "dovr3d/compiler/passes/registers/interference_graph.h"
#include "dovr3d/compiler/passes/ssa/register_renumbering.h"

namespace Dovr3D {

// What an assignment says of a register that has no place yet.
inline constexpr uint32_t kNotPlaced = 0xFFFFFFFF;

// A kernel may use a file of twice the size, whose banks are twice as wide.
enum class ERegisterFile : uint8_t { Single, Double };
uint8_t GetRegisterBank(
    uint32_t hardwareRegister, const SPlatformDescriptor& descriptor, ERegisterFile file);

class CRegisterPlacement {
public:
    using CRegisters = Ktl::CSparseSet<CAllocator>;

    CRegisterPlacement(
        const CVorn4LIRInterferenceGraph& graph, ERegisterFile file, CRegisterList& assignment)
        : graph_(graph), file_(file), assignment_(assignment) {}
    // `registerCount` is the largest number of registers that any search may use.
    uint32_t Initialize(uint32_t registerCount);

    struct SSearch {
        uint32_t limit = 0; // the value ends below it
        uint8_t bank = CVorn4LIRInterferenceGraphNode::kNoBank;
        // Where the search begins. At the end it goes on from the first register.
        uint32_t firstStart = 0;
    };
    // Answers where the value can begin.
    std::optional<uint32_t> FindRegister(uint32_t head, const SSearch& search);
    void Place(uint32_t head, uint32_t start);
    void RemoveAll();

    // Places a value that finds no free registers, by moving neighbours elsewhere, but none of the
    // pinned ones. Answers where it begins now. On failure everything is where it was.
    std::optional<uint32_t> MakeRoom(
        uint32_t head, uint32_t limit, const CRegisters& pinned, bool usesBanks);
    // Whether memory ran out while room was made: there might have been some.
    bool HasFailed() const { return hasFailed_; }

private:
    struct SNeighbour {
        uint32_t head;
        uint32_t start;
    };
    struct SMove {
        uint32_t head;
        uint32_t oldStart;
    };

    // The next two functions call visit(start) for each start at which a register of the value
    // would meet one of another value that interferes with it, as often as there are such pairs.
    template <class Visit>
    void ForEachMeeting(uint32_t head, Visit visit) const;
    template <class Visit>
    void ForEachMeeting(uint32_t head, uint32_t other, Visit visit) const;
    template <class IsBlocked>
    std::optional<uint32_t> FindStart(
        uint32_t head, const SSearch& search, IsBlocked isBlocked) const;
    void Assign(uint32_t head, uint32_t start);

    bool FindPlacedNeighbours(uint32_t head);
    bool Collides(uint32_t head, uint32_t neighbour) const;
    bool MoveAway(uint32_t neighbour, uint32_t head, const SSearch& search);

    bool AddTable(uint32_t head);
    uint32_t* GetMeetings(uint32_t head) {
        return meetings_.begin() + size_t{tables_.GetElement(head) - 1} * mostRegisters_;
    }
    void CountMove(uint32_t head, uint32_t oldStart, uint32_t newStart);

    const CVorn4LIRInterferenceGraph& graph_;
    const ERegisterFile file_;
    CRegisterList& assignment_;
    uint32_t mostRegisters_ = 0;
    // Starts at which the value would meet a neighbour.
    CRegisterSet blocked_;

    // What MakeRoom works on: the placed neighbours of the value, and which of them have moved.
    Ktl::CDynamicArray<SNeighbour, CAllocator> neighbours_;
    uint32_t neighbourCount_ = 0;
    Ktl::CDynamicArray<SMove, CAllocator> moves_;
    uint32_t moveCount_ = 0;
    // A neighbour that is asked to move is asked again and again, and walking over all that lives
    // beside it takes long. So it gets a table with how many registers it would meet at each start,
    // which is kept up to date from then on. `tables_` has for each head the number of its table,
    // counted from 1.
    CRegisterList tables_;
    CRegisterList meetings_;
    uint32_t tableCount_ = 0;
    bool hasFailed_ = false;
};

} // namespace Dovr3D
