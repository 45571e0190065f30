// Puts values into hardware registers, one after the other.
//
// The assignment says where the registers of the values placed so far are; it belongs to the
// caller, like the decision which value comes next. Nothing is ever placed on a register that an
// interfering value holds.
#pragma once

#include <cstdint>
#include <optional>

#include "containers/sparse_set.h"
#include "dovr3d/compiler/passes/registers/interference_graph.h"
#include "dovr3d/compiler/passes/ssa/register_renumbering.h"

namespace Dovr3D {

// In an assignment: the register has no place yet.
inline constexpr uint32_t kNotPlaced = 0xFFFFFFFF;

// Two register files are twice as large as the others, and their banks too.
enum class ERegisterFile : uint8_t { Single, Double };
uint8_t GetRegisterBank(
    uint32_t hardwareRegister, const SPlatformDescriptor& descriptor, ERegisterFile file);

class CRegisterPlacement {
public:
    using CRegisters = Ktl::CSparseSet<CAllocator>;

    CRegisterPlacement(
        const CVorn4LIRInterferenceGraph& graph, ERegisterFile file, CRegisterList& assignment)
        : graph_(graph), file_(file), assignment_(assignment) {}

    struct SSearch {
        uint32_t limit = 0; // the value ends below it
        uint8_t bank = CVorn4LIRInterferenceGraphNode::kNoBank;
        // Where the search begins; it goes round.
        uint32_t firstStart = 0;
    };
    // Where the value can begin. It isn't placed yet.
    std::optional<uint32_t> FindRegister(uint32_t head, const SSearch& search);
    void Place(uint32_t head, uint32_t start);

    // For a value that finds no place: moves neighbours elsewhere, but none of those pinned, and
    // answers where it can begin now. When that is impossible everything stays where it is.
    std::optional<uint32_t> MakeRoom(
        uint32_t head, uint32_t limit, const CRegisters& pinned, bool usesBanks);

private:
    const CVorn4LIRInterferenceGraph& graph_;
    ERegisterFile file_;
    CRegisterList& assignment_;
    // Starts at which the value would meet a neighbour.
    CRegisterSet blocked_;
};

} // namespace Dovr3D
