// Writes the commands of a query, which name fields of its result block by their offset.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "dovr3d/runtime/context/command_processor.h"

namespace Dovr3D {

// A query goes through its commands twice: the writer first only adds up their sizes, and writes
// them once it has been given the room.
class CQueryWriter {
public:
    explicit CQueryWriter(const CContext& context);

    uint32_t GetSize() const { return size_; }
    void StartWriting(uint8_t* cursor, uint32_t allocationIndex, uint64_t blockAddress);
    uint8_t* GetCursor() const { return cursor_; }

    // `flags` are FlushFlags.
    void Flush(uint32_t flags = FlushFlags::kEverything);
    void FlushAndWrite(uint32_t flags, EPostSync value, uint32_t field);
    void Store(uint32_t field, uint64_t value);
    void SetRegister(uint32_t reg, uint32_t value);
    // Saves consecutive registers in consecutive words.
    void SaveRegisters(uint32_t field, uint32_t firstRegister, uint32_t count);
    void SaveCounterReport(uint32_t field);
    // Sets the predicate by comparing the 64-bit values in two fields.
    void Compare(uint32_t left, uint32_t right, V6HDL::EPredicateLoad load,
        V6HDL::EPredicateCombination combination, V6HDL::EPredicateComparison comparison);
    // Ends the commands that a query writes at its end, with a flush.
    void Stamp();

private:
    bool Takes(uint32_t size) {
        size_ += cursor_ ? 0 : size;
        return cursor_;
    }
    // Where commands are relocated, the block's address is its offset in the allocation.
    uint64_t Address(uint32_t field) const { return block_ + field; }
    void LoadRegisterPair(uint32_t reg, uint32_t field);

    const CContext& context_;
    CCommandProcessor& commands_;
    const bool isRelocated_;
    uint32_t size_ = 0;
    uint8_t* cursor_ = nullptr;
    uint32_t allocation_ = 0;
    uint64_t block_ = 0;
};

} // namespace Dovr3D
