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

// In an assignment: the register has no place yet.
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
    // No search goes beyond this many registers.
    uint32_t Initialize(uint32_t registerCount);

    struct SSearch {
        uint32_t limit = 0; // the value ends below it
        uint8_t bank = CVorn4LIRInterferenceGraphNode::kNoBank;
        // Where the search begins; it goes round.
        uint32_t firstStart = 0;
    };
    // Where the value can begin.
    std::optional<uint32_t> FindRegister(uint32_t head, const SSearch& search);
    void Place(uint32_t head, uint32_t start);

    // Places a value that finds no free registers, by moving neighbours elsewhere, but none of the
    // pinned ones. Answers where it begins now. On failure everything is where it was, and so it is
    // when memory runs out.
    std::optional<uint32_t> MakeRoom(
        uint32_t head, uint32_t limit, const CRegisters& pinned, bool usesBanks);

private:
    using CHeads = Ktl::CDynamicArray<uint32_t, CAllocator>;

    bool FindPlacedNeighbours(uint32_t head, CHeads& neighbours);
    bool Collides(uint32_t head, uint32_t neighbour) const;
    void Remove(uint32_t head);

    const CVorn4LIRInterferenceGraph& graph_;
    const ERegisterFile file_;
    CRegisterList& assignment_;
    // Starts at which the value would meet a neighbour.
    CRegisterSet blocked_;
};

} // namespace Dovr3D
