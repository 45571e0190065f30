// The instructions of one kernel function, in program order, as the translators write them. The
// control-flow graph is built from here.
//
// The list takes over the first reference of whatever is appended and gives it back when it ends.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/indexed_array.h"
#include "containers/object.h"

namespace Dovr3D {

class CMultiPoolAllocator;
class CVorn4LIRInstruction;

class CVorn4LIRInstructionList : public Ktl::CObject<CAllocator> {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, CVorn4LIRInstructionList*& out);
    ~CVorn4LIRInstructionList() override;

    // The pool in which the list's instructions are made.
    CMultiPoolAllocator& GetPool() const { return pool_; }

    uint32_t GetSize() const { return instructions_.GetSize(); }
    // Answers null past the end.
    CVorn4LIRInstruction* GetInstruction(uint32_t index) const {
        return instructions_.GetElement(index);
    }
    CVorn4LIRInstruction* GetLastInstruction() const { return GetInstruction(GetSize() - 1); }
    CVorn4LIRInstruction* const* begin() const { return instructions_.begin(); }
    CVorn4LIRInstruction* const* end() const { return instructions_.end(); }

    // Releases the instruction when there is no room for it.
    uint32_t Append(CVorn4LIRInstruction* instruction);
    // Puts the instructions first...last behind all others, in their order. A range that ends
    // before it begins is empty.
    uint32_t MoveRangeToEnd(uint32_t first, uint32_t last);

private:
    explicit CVorn4LIRInstructionList(CMultiPoolAllocator& pool) : pool_(pool) {}

    CMultiPoolAllocator& pool_;
    Ktl::CArray<CVorn4LIRInstruction*, CAllocator> instructions_;
};

} // namespace Dovr3D
