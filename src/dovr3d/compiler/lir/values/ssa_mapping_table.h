// For each register of a kernel in SSA form: the instruction that writes it and those that read it.
//
// One table serves all functions of a kernel. It holds no references. While it is active,
// instructions enter themselves and take themselves out as they are changed; otherwise it is
// rebuilt when a pass needs it.
#pragma once

#include <algorithm>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/indexed_array.h"
#include "containers/object.h"
#include "dovr3d/compiler/lir/values/reader_list.h"

namespace Dovr3D {

class CVorn4LIRInstruction;

class CVorn4SSAMappingTable : public Ktl::CObject<CAllocator> {
public:
    explicit CVorn4SSAMappingTable(uint32_t registerCount);
    ~CVorn4SSAMappingTable() override;

    bool IsActive() const { return isActive_; }
    void SetActive(bool isActive) { isActive_ = isActive; }

    // Answers null for a register without a writer, and past the end.
    CVorn4LIRInstruction* GetInstruction(uint32_t reg) const;
    uint32_t SetInstruction(uint32_t reg, CVorn4LIRInstruction* writer);

    // The list has each reader once, the newest first. It changes while a pass rewrites readers.
    uint32_t AddUse(uint32_t reg, CVorn4LIRInstruction* reader);
    uint32_t RemoveUse(uint32_t reg, CVorn4LIRInstruction* reader);
    bool IsUse(uint32_t reg, const CVorn4LIRInstruction* reader) const;
    uint32_t GetUseCount(uint32_t reg) const;
    CVorn4LIRInstruction* GetUse(uint32_t reg, uint32_t index) const;
    // Answers whether the test holds for each reader. The test must not change the list.
    template <class Test>
    bool AllUses(uint32_t reg, Test test) const {
        const CReaderList* readers = readers_.GetElement(reg);
        return !readers || std::all_of(readers->begin(), readers->end(), test);
    }

    void Clear();
    void ClearUses();
    void ClearWriters();

    // ---- Empty the table and make room for this many registers. No caller reaches this.

    uint32_t Reset(uint32_t registerCount);
    uint32_t ResetWriters(uint32_t registerCount);
    uint32_t ResetUses(uint32_t registerCount);

private:
    Ktl::CArray<CVorn4LIRInstruction*, CAllocator> writers_;
    Ktl::CArray<CReaderList*, CAllocator> readers_;
    bool isActive_ = false;
};

} // namespace Dovr3D
