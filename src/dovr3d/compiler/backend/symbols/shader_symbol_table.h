// Where the values of one kernel live: the registers that the thread's payload brings, those that
// the kernel program lays out behind them, and the virtual registers that the translators and the
// passes take.
//
// The kernel program of a stage makes its table, takes registers in the order of the payload and
// sets them where their readers look for them. Register numbers below GetFirstVirtualRegister are
// then fixed; the compiler numbers its own from there on.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "containers/indexed_array.h"
#include "containers/object.h"
#include "dovr3d/compiler/backend/symbols/register_block.h"
#include "services/result.h"

namespace Dovr3D {

// How many registers of each kind a shader declares: one more than the highest index.
struct SDeclaredRegisters {
    uint32_t temporaries = 0;
    uint32_t inputs = 0;
    uint32_t outputs = 0;
    uint32_t indexedArrays = 0;
    uint32_t patchConstants = 0; // those that a hull or domain shader reads
};

class CVorn4ShaderSymbolTable : public Ktl::CObject<CAllocator> {
protected:
    SRegisterNumbering numbering_;

public:
    // ---- Registers

    // The number of the payload's registers, which the kernel program's layout fixes.
    uint32_t GetPayloadRegisterCount() const { return numbering_.payloadCount; }
    // Takes the next register of the payload, or the first of several in a row. This must come
    // before any virtual register is taken: those count from the payload's end.
    uint32_t TakePayloadRegisters(uint32_t count = 1) {
        const uint32_t first = numbering_.payloadCount;
        numbering_.payloadCount += count;
        return first;
    }
    uint32_t GetFirstVirtualRegister() const { return numbering_.payloadCount; }

    uint32_t GetVirtualRegisterCount() const { return numbering_.virtualCount; }
    // Takes a fresh virtual register, or the first of several in a row.
    uint32_t TakeVirtualRegisters(uint32_t count = 1) {
        const uint32_t first = numbering_.GetEnd();
        numbering_.virtualCount += count;
        return first;
    }
    // Takes fresh virtual registers for an instruction, with numbers in a row.
    void TakeVirtualRegisters(std::span<uint32_t> registers) {
        uint32_t next = TakeVirtualRegisters(static_cast<uint32_t>(registers.size()));
        for (uint32_t& reg : registers)
            reg = next++;
    }

    // The next number to give out while SSA names replace the first virtual registers. These
    // numbers count from the same base, so old and new ones overlap until every register is
    // renamed.
    uint32_t GetRenumberingCounter() const { return renumberingCounter_; }
    void SetRenumberingCounter(uint32_t counter) { renumberingCounter_ = counter; }
    uint32_t TakeRenumberedRegister() { return renumberingCounter_++; }

    // No caller reaches this.
    void ResetVirtualRegisterCounters() { numbering_.virtualCount = renumberingCounter_ = 0; }

    uint32_t ValidRegister(uint32_t reg) const { return numbering_.GetValid(reg); }

    // How many hardware registers each component of a value has: 1 or 2.
    uint32_t GetRegistersPerValue() const { return registersPerValue_; }

    // ---- Registers that every stage has

    // The first register of the payload, which most messages take as their header.
    CRegister threadHeader{numbering_};
    // Constants that the payload brings. The GPU puts each two of them into one register before the
    // thread starts.
    static constexpr uint32_t kDirectConstants = 32;
    CRegisterBlock<kDirectConstants> directConstants{numbering_};
    struct SRegisterRange {
        uint32_t first = 0;
        uint32_t count = 0;
    };
    // The registers in which calls keep their return addresses.
    SRegisterRange callStack;
    // The registers in which functions that don't recurse keep their return addresses.
    // No caller reaches this: LookupRegister finds the place of each.
    SRegisterRange returnAddresses;
    // The register with the channel that stands for all when an index must be the same for them.
    // No caller reaches this.
    CRegister activeChannel{numbering_};
    // The register that tells where the thread's scratch memory begins, if kernels must find out by
    // themselves. It is taken while values are spilled, when the counters of virtual registers
    // begin anew.
    uint32_t scratchPointer = 0;
    // The registers that a kernel which writes a trace keeps from its first to its last
    // instruction.
    CRegisterBlock<2> trace{numbering_};

    // Registers kept free for instructions that need one of their own.
    static constexpr uint32_t kSpareRegisters = 32;
    uint32_t GetSpareRegister(uint32_t index) const { return spareRegisters_.Get(index); }
    void TakeSpareRegisters() { spareRegisters_.TakeAll(*this); }

    // The set of function tables that the kernel fills, as in the code generator context.
    uint32_t functionTableSet = 0;

    // ---- Symbols: constants and functions by key, each with a register and one of its eight
    // elements

    struct SLocation {
        uint32_t reg = 0;
        uint32_t element = 0;
    };
    // Answers register 0, element 0 for a key that is not there.
    SLocation LookupRegister(uint32_t key) const;
    uint32_t InsertSymbol(uint32_t key, SLocation location);

    // ---- Scratch memory of a thread, in registers of 32 bytes, in this order

    struct SScratchCounts {
        uint32_t indexedInputs = 0;
        uint32_t indexedOutputs = 0;
        uint32_t extra = 0;
        uint32_t indexedArrays = 0;
        uint32_t spills = 0;

        uint32_t GetTotal() const {
            return indexedInputs + indexedOutputs + extra + indexedArrays + spills;
        }
    };
    SScratchCounts scratch;

    uint32_t TakeSpillSlot() {
        const uint32_t slot = scratch.GetTotal();
        ++scratch.spills;
        return slot;
    }
    void SetIndexedArrayScratchSize(uint32_t array, uint32_t registers);
    uint32_t GetIndexedArrayScratchSize(uint32_t array) const;
    uint32_t GetIndexedArrayScratchOffset(uint32_t array) const;

protected:
    CVorn4ShaderSymbolTable(uint32_t registersPerValue, uint32_t indexedArrayCount);
    uint32_t Initialize();

private:
    uint32_t registersPerValue_;
    uint32_t renumberingCounter_ = 0;
    CRegisterBlock<kSpareRegisters> spareRegisters_{numbering_};

    Ktl::CHashTable<uint32_t, uint32_t, CAllocator> symbols_;
    uint32_t indexedArrayCount_;
    Ktl::CArray<uint32_t, CAllocator> indexedArrayScratchSizes_;
};

} // namespace Dovr3D
