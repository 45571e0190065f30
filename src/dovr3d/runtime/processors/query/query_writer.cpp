/*
 * Turns the steps of a query into GPU commands, in two passes over the same calls. Until
 * StartWriting hands over a cursor, a call only adds the size of its command to the total; from
 * then on the same call writes at the cursor and the total stands still. Both passes must
 * therefore make the same calls, or the room will not match the commands. Commands that name
 * memory come in two forms, chosen once from the context: relocated, with an allocation index and
 * an offset, or with a plain GPU address.
 */
#include "dovr3d/runtime/processors/query/query_writer.h"

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"

namespace Dovr3D {

CQueryWriter::CQueryWriter(const CContext& context)
    : context_(context), commands_(*context.GetCommandProcessor()),
      isRelocated_(context.UsesRelocations()) {}

// A cursor that is not null is what ends the measuring. With null the writer would go on adding
// sizes.
void CQueryWriter::StartWriting(uint8_t* cursor, uint32_t allocationIndex, uint64_t blockAddress) {
    cursor_ = cursor;
    allocation_ = allocationIndex;
    block_ = blockAddress;
}

void CQueryWriter::Flush(uint32_t flags) {
    if (!Takes(commands_.GetFlushSize()))
        return;
    if (isRelocated_)
        commands_.WriteFlushDefault(cursor_, flags);
    else
        commands_.WriteFlush(cursor_, flags, EPostSync::None, 0, 0);
}

void CQueryWriter::FlushAndWrite(uint32_t flags, EPostSync value, uint32_t field) {
    if (!Takes(commands_.GetFlushSize()))
        return;
    if (isRelocated_)
        commands_.WriteFlushRelocated(cursor_, flags, value, allocation_, Address(field), 0);
    else
        commands_.WriteFlush(cursor_, flags, value, Address(field), 0);
}

void CQueryWriter::Store(uint32_t field, uint64_t value) {
    if (!Takes(commands_.GetStoreDataSize()))
        return;
    if (isRelocated_)
        commands_.WriteStoreDataRelocated(cursor_, allocation_, Address(field), value);
    else
        commands_.WriteStoreData(cursor_, Address(field), value);
}

void CQueryWriter::SetRegister(uint32_t reg, uint32_t value) {
    if (Takes(CCommandProcessor::kLoadRegisterImmediateSize))
        commands_.WriteLoadRegisterImmediate(cursor_, reg, value);
}

void CQueryWriter::SaveRegisters(uint32_t field, uint32_t firstRegister, uint32_t count) {
    // The room for the whole run is counted once, so the measuring pass never enters the loop.
    if (!Takes(count * commands_.GetRegisterToMemorySize()))
        return;
    // `at` counts bytes, for registers and memory alike: with a count of 3 it is 0, 4 and 8, and
    // the third register lands 8 bytes after `field`.
    for (uint32_t at = 0; at < count * sizeof(uint32_t); at += sizeof(uint32_t)) {
        if (isRelocated_) {
            commands_.WriteRegisterToMemoryRelocated(
                cursor_, allocation_, Address(field + at), firstRegister + at);
        } else {
            commands_.WriteRegisterToMemory(cursor_, Address(field + at), firstRegister + at);
        }
    }
}

void CQueryWriter::SaveCounterReport(uint32_t field) {
    if (!Takes(commands_.GetReportSize()))
        return;
    if (isRelocated_)
        commands_.WriteReportRelocated(cursor_, allocation_, Address(field));
    else
        commands_.WriteReport(cursor_, Address(field));
}

void CQueryWriter::LoadRegisterPair(uint32_t reg, uint32_t field) {
    if (!Takes(2 * commands_.GetMemoryToRegisterSize()))
        return;
    // A 64-bit value is loaded as two 32-bit halves, into `reg` and the register 4 bytes after it.
    for (const uint32_t at : {0u, 4u}) {
        if (isRelocated_) {
            commands_.WriteMemoryToRegisterRelocated(
                cursor_, allocation_, Address(field + at), reg + at);
        } else {
            commands_.WriteMemoryToRegister(cursor_, Address(field + at), reg + at);
        }
    }
}

void CQueryWriter::Compare(uint32_t left, uint32_t right, V6HDL::EPredicateLoad load,
    V6HDL::EPredicateCombination combination, V6HDL::EPredicateComparison comparison) {
    // Both sides must be in their registers before the predicate command compares them.
    LoadRegisterPair(V6HDL::kLeftPredicateRegister, left);
    LoadRegisterPair(V6HDL::kRightPredicateRegister, right);
    if (Takes(commands_.GetPredicateSize()))
        commands_.WritePredicate(cursor_, load, combination, comparison);
}

void CQueryWriter::Stamp() {
    // Only the size of one flush is counted here, so what the resource manager writes has to fit
    // in it.
    if (Takes(commands_.GetFlushSize()))
        context_.GetResourceManager()->WriteSecondarySequence(cursor_, 0);
}

} // namespace Dovr3D
