// Where the values of one kernel live: the registers that the thread's payload brings, those that
// the kernel program lays out behind them, and the virtual registers that the translators and the
// passes take.
//
// Register numbers below GetFirstVirtualRegister are fixed; the compiler numbers its own from there
// on. A register outside that range, an entry that was never filled and an index past a list read
// as register 0.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "containers/indexed_array.h"
#include "containers/object.h"

namespace Dovr3D {

class CVorn4ShaderSymbolTable : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kNoRegister = 0xFEFEFEFE;

    // ---- Registers

    // The payload's registers, fixed by the kernel program's layout.
    uint32_t GetPayloadRegisterCount() const { return payloadRegisterCount_; }
    void SetPayloadRegisterCount(uint32_t count) { payloadRegisterCount_ = count; }
    uint32_t GetFirstVirtualRegister() const { return payloadRegisterCount_; }

    uint32_t GetVirtualRegisterCount() const { return virtualRegisterCount_; }
    // A fresh virtual register, or the first of several in a row.
    uint32_t TakeVirtualRegisters(uint32_t count = 1) {
        const uint32_t first = payloadRegisterCount_ + virtualRegisterCount_;
        virtualRegisterCount_ += count;
        return first;
    }

    // Numbers given out while SSA names replace the first ones. They count from the same base, so
    // old and new numbers overlap until every register is renamed.
    uint32_t GetRenumberingCounter() const { return renumberingCounter_; }
    void SetRenumberingCounter(uint32_t counter) { renumberingCounter_ = counter; }
    uint32_t TakeRenumberedRegister() { return renumberingCounter_++; }

    void ResetVirtualRegisterCounters() { virtualRegisterCount_ = renumberingCounter_ = 0; }

    bool IsRegister(uint32_t reg) const {
        return reg < payloadRegisterCount_ + virtualRegisterCount_;
    }
    uint32_t ValidRegister(uint32_t reg) const { return IsRegister(reg) ? reg : 0; }

    // Registers kept free for instructions that need one of their own.
    static constexpr uint32_t kSpareRegisters = 32;
    uint32_t GetSpareRegister(uint32_t index) const {
        return index < kSpareRegisters ? ValidRegister(spareRegisters_[index]) : 0;
    }
    void SetSpareRegister(uint32_t index, uint32_t reg) {
        if (index < kSpareRegisters)
            spareRegisters_[index] = reg;
    }

    // Which of the two pixel-mask registers serves a half of the dispatch.
    virtual uint32_t MapPayloadGroup(uint32_t half) const { return half; }

    // ---- Symbols: constants and functions by key, each with a register and one of its eight
    // elements

    struct SLocation {
        uint32_t reg = 0;
        uint32_t element = 0;
    };
    // Register 0, element 0 for a key that is not there.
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
    uint32_t GetIndexedArrayCount() const { return indexedArrayCount_; }
    void SetIndexedArrayScratchSize(uint32_t array, uint32_t registers);
    uint32_t GetIndexedArrayScratchSize(uint32_t array) const;
    uint32_t GetIndexedArrayScratchOffset(uint32_t array) const;

protected:
    // `registersPerValue`: 1 or 2 hardware registers for each component of a value.
    CVorn4ShaderSymbolTable(uint32_t registersPerValue, uint32_t indexedArrayCount);
    virtual uint32_t Initialize();

public:
    uint32_t GetRegistersPerValue() const { return registersPerValue_; }

private:
    uint32_t registersPerValue_;
    uint32_t payloadRegisterCount_ = 0;
    uint32_t virtualRegisterCount_ = 0;
    uint32_t renumberingCounter_ = 0;
    uint32_t spareRegisters_[kSpareRegisters];

    Ktl::CHashTable<uint32_t, uint32_t, CAllocator> symbols_;
    uint32_t indexedArrayCount_;
    Ktl::CArray<uint32_t, CAllocator> indexedArrayScratchSizes_;
};

} // namespace Dovr3D
