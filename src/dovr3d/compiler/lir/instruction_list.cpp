/*
 * Keeps the instruction pointers of a function in an array, with one reference for each.
 * Reordering moves only the pointers, so the reference counts stay as they are.
 */
#include "dovr3d/compiler/lir/instruction_list.h"

#include <algorithm>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

uint32_t CVorn4LIRInstructionList::Create(
    CMultiPoolAllocator& pool, CVorn4LIRInstructionList*& out) {
    out = new CVorn4LIRInstructionList(pool);
    if (!out)
        return kOutOfMemory;
    // This reference belongs to the caller.
    out->IncRefCount();
    return kSuccess;
}

CVorn4LIRInstructionList::~CVorn4LIRInstructionList() {
    for (CVorn4LIRInstruction* instruction : instructions_)
        instruction->Release();
}

uint32_t CVorn4LIRInstructionList::Append(CVorn4LIRInstruction* instruction) {
    if (instructions_.Append(instruction))
        return kSuccess;
    instruction->Release();
    return kOutOfMemory;
}

uint32_t CVorn4LIRInstructionList::MoveRangeToEnd(uint32_t first, uint32_t last) {
    // An empty range has last = first - 1. For first = 0 that is the largest number, and the sum
    // wraps to 0 as needed.
    const uint32_t end = last + 1;
    if (first > end || end > GetSize())
        return kInvalidRequest;
    // With A B C D E, first = 1 and last = 2 give A D E B C.
    std::rotate(instructions_.begin() + first, instructions_.begin() + end, instructions_.end());
    return kSuccess;
}

} // namespace Dovr3D
