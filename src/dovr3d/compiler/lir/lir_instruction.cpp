/*
 * Lays out an instruction's operand storage in two pool blocks, one for slots and one for
 * registers, immediates and flags. AllocateOperandTables fixes the number of operands, the
 * register counts are then set in the slots, and AllocateRegisterArrays turns those counts into
 * offsets. The destructor gives both blocks back.
 */
#include "dovr3d/compiler/lir/lir_instruction.h"

#include <algorithm>
#include <memory>

namespace Dovr3D {

CVorn4LIRInstruction::CVorn4LIRInstruction(
    CMultiPoolAllocator& pool, EInstructionKind kind, uint32_t opcode, uint32_t simdWidth)
    : CObjectLocalAlloc(pool), kind_(kind), opcode_(opcode), simdWidth_(simdWidth) {}

CVorn4LIRInstruction::~CVorn4LIRInstruction() {
    // The other pointers point into these two blocks, so they must not be freed themselves.
    GetPool().FreeBlock(readSlots_);
    GetPool().FreeBlock(readRegisters_);
}

uint32_t CVorn4LIRInstruction::SetUpOperands() {
    return AllocateOperandTables({});
}

uint32_t CVorn4LIRInstruction::AllocateOperandTables(const SOperandCounts& counts) {
    const uint32_t writtenSlots = counts.fixedDestinations + counts.destinations;
    // Each destination may get an added source.
    const uint32_t readSlots = counts.fixedSources + counts.sources + writtenSlots;
    // Written slots are counted in readSlots, so zero here means that there are none of either
    // kind.
    if (readSlots) {
        void* block = GetPool().AllocateBlock(uint64_t{readSlots} * sizeof(SReadSlot) +
                                              uint64_t{writtenSlots} * sizeof(SWrittenSlot));
        if (!block)
            return kOutOfMemory;
        readSlots_ = static_cast<SReadSlot*>(block);
        writtenSlots_ = reinterpret_cast<SWrittenSlot*>(readSlots_ + readSlots);
        // Runs the member initializers, which set the identity swizzle and full masks.
        std::uninitialized_default_construct_n(readSlots_, readSlots);
        std::uninitialized_default_construct_n(writtenSlots_, writtenSlots);
    }

    fixedSourceCount_ = counts.fixedSources;
    sourceCount_ = counts.sources;
    fixedDestinationCount_ = counts.fixedDestinations;
    destinationCount_ = counts.destinations;
    immediateCount_ = counts.immediates;
    for (uint32_t i = 0; i < fixedSourceCount_; ++i)
        readSlots_[i].count = 1;
    for (uint32_t i = 0; i < fixedDestinationCount_; ++i)
        writtenSlots_[i].count = 1;
    return kSuccess;
}

uint32_t CVorn4LIRInstruction::AllocateRegisterArrays() {
    // Offsets are running sums: slots of 1, 2 and 2 registers begin at 0, 1 and 3.
    uint32_t readRegisters = 0;
    for (SReadSlot& slot : ReadSlots()) {
        slot.offset = readRegisters;
        readRegisters += slot.count;
    }
    uint32_t writtenRegisters = 0;
    for (SWrittenSlot& slot : WrittenSlots()) {
        slot.offset = writtenRegisters;
        writtenRegisters += slot.count;
    }

    // Leaves room to read back each written register's old value. With 5 read, 2 written and 1
    // immediate, capacity is 7, words 10 and size 42 bytes.
    const uint32_t capacity = readRegisters + writtenRegisters;
    const uint32_t words = capacity + writtenRegisters + immediateCount_;
    if (!words)
        return kSuccess;
    const uint64_t size = uint64_t{words} * sizeof(uint32_t) + writtenRegisters;
    void* block = GetPool().AllocateBlock(size);
    if (!block)
        return kOutOfMemory;
    std::fill_n(static_cast<uint8_t*>(block), size, uint8_t{0});
    readRegisters_ = static_cast<uint32_t*>(block);
    writtenRegisters_ = readRegisters_ + capacity;
    immediates_ = writtenRegisters_ + writtenRegisters;
    // The byte flags come last, which keeps the words before them aligned.
    writtenRegisterFlags_ = reinterpret_cast<uint8_t*>(immediates_ + immediateCount_);
    readRegisterCount_ = readRegisters;
    readRegisterCapacity_ = capacity;
    writtenRegisterCount_ = writtenRegisters;
    return kSuccess;
}

} // namespace Dovr3D
