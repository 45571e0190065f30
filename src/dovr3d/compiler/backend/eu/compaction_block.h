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

    // Names the position tables to keep right. Without them a kernel that calls through interfaces
    // stays native.
    void AttachPositionTables(CCallSites& callSites, CFunctionBodies& functionBodies);

    // Compacts the instructions that have a compact form. Native and compact ones then stand side
    // by side, and zeros fill the rest of the buffer. A kernel with a jump whose target cannot be
    // known stays as it is; that is no failure.
    uint32_t Compact();

private:
    // Where a jump keeps its distances.
    enum class EJumpForm : uint8_t {
        None,
        JumpCount,          // in the 16 bits that generation 6 has in place of the destination
        JumpTarget,         // in JIP alone
        JumpAndUpdate,      // in JIP and UIP
        Immediate,          // in the whole last word
        FromNext,           // in the last word, counted from the instruction after the jump
        InstructionPointer, // in the last word, in bytes
        Unknown,            // in a register
    };
    struct SDistances {
        int32_t target = 0;
        int32_t update = 0;
    };
    // A jump and its targets, as indices of instructions.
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

    // Lists the kernel's jumps and answers whether all targets are known.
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
    // The place after compaction of each instruction, and of the kernel's end.
    Ktl::CDynamicArray<uint32_t, CAllocator> positions_;
};

} // namespace Dovr3D
