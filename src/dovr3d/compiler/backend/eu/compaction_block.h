// Compaction of a whole kernel: the code gets shorter, and its jumps and recorded positions follow.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "containers/hash_table.h"
#include "dovr3d/compiler/backend/eu/instruction_compaction.h"

namespace Dovr3D {

// Works in place on the native instructions of one kernel; their buffer and the position tables
// belong to the caller. Positions and distances are in units of 8 bytes, the size of a compact
// instruction.
class CVorn6InstCompactBlock {
public:
    // Where the calls through interfaces stand and where the functions' bodies begin.
    using CCallSites = Ktl::CHashTable<uint64_t, uint32_t, CAllocator>;
    using CFunctionBodies = Ktl::CHashTable<uint32_t, uint32_t, CAllocator>;

    CVorn6InstCompactBlock(uint32_t generation, uint8_t* code, uint32_t size);

    // Tables to keep right. Without them a kernel that calls through interfaces stays native.
    void AttachPositionTables(CCallSites& callSites, CFunctionBodies& functionBodies);

    // Afterwards native and compact instructions stand side by side, and zeros fill the rest of the
    // buffer. A kernel with a jump whose target cannot be known stays as it is; that is no failure.
    uint32_t Compact();

private:
    // Where a jump keeps its distances.
    enum class EJumpForm : uint8_t {
        None,
        JumpCount,          // the 16 bits that generation 6 has in place of the destination
        JumpTarget,         // JIP alone
        JumpAndUpdate,      // JIP and UIP
        Immediate,          // the whole last word
        FromNext,           // the same, but counted from the instruction after the jump
        InstructionPointer, // the same, but in bytes
        Unknown,            // a register
    };
    struct SDistances {
        int32_t target = 0;
        int32_t update = 0;
    };
    // Its instructions by index.
    struct SJump {
        EJumpForm form;
        uint32_t source;
        uint32_t target;
        uint32_t update;
    };

    EJumpForm GetJumpForm(uint32_t index, const SEUInstruction& instruction) const;
    bool IsCallSite(uint32_t index) const;
    static SDistances ReadDistances(EJumpForm form, const SEUInstruction& instruction);
    static void WriteDistances(EJumpForm form, SDistances distances, SEUInstruction& instruction);

    // Answers whether all targets are known.
    bool CollectJumps(uint32_t& result);
    void CompactAll();
    void FixJump(const SJump& jump);
    template <class Table>
    void FixPositions(Table* table);

    int32_t GetDistance(uint32_t from, uint32_t to) const {
        return static_cast<int32_t>(positions_.GetElement(to) - positions_.GetElement(from));
    }

    const uint32_t generation_;
    uint8_t* const code_;
    const uint32_t size_;
    const uint32_t instructionCount_;
    CCallSites* callSites_ = nullptr;
    CFunctionBodies* functionBodies_ = nullptr;

    Ktl::CDynamicArray<SJump, CAllocator> jumps_;
    // Of each instruction after compaction, and of the end.
    Ktl::CDynamicArray<uint32_t, CAllocator> positions_;
};

} // namespace Dovr3D
