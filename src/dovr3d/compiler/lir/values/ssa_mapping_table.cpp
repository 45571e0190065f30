/*
 * Keeps, by register number, the instruction that writes a register and the list of those that
 * read it. The table owns the reader lists but not the instructions. A list is made at a
 * register's first use and, even when emptied, stays for later ones until ResetUses or the
 * destructor deletes it.
 */
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"

#include <algorithm>

#include "services/result.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kCannotGrow = kOutOfMemory | kInvalidRequest;

} // namespace

CVorn4SSAMappingTable::CVorn4SSAMappingTable(uint32_t registerCount)
    : writers_(registerCount), readers_(registerCount) {}

CVorn4SSAMappingTable::~CVorn4SSAMappingTable() {
    for (CReaderList* readers : readers_)
        delete readers;
}

CVorn4LIRInstruction* CVorn4SSAMappingTable::GetInstruction(uint32_t reg) const {
    return writers_.GetElement(reg);
}

uint32_t CVorn4SSAMappingTable::SetInstruction(uint32_t reg, CVorn4LIRInstruction* writer) {
    return writers_.SetElement(reg, writer) ? kSuccess : kCannotGrow;
}

uint32_t CVorn4SSAMappingTable::AddUse(uint32_t reg, CVorn4LIRInstruction* reader) {
    CReaderList* readers = readers_.GetElement(reg);
    if (!readers) {
        readers = new CReaderList;
        if (!readers || !readers_.SetElement(reg, readers)) {
            // The table did not take the list, so nothing else would free it.
            delete readers;
            return kOutOfMemory;
        }
    }
    // A reader that is not recorded would let its writer die as dead code.
    return readers->Add(reader) ? kSuccess : kOutOfMemory;
}

// A reader is listed once however many of its operands read the register, so one call takes it out
// for all of them. Only a register without a list is an invalid request; a reader that is not in
// the list still gets kSuccess.
uint32_t CVorn4SSAMappingTable::RemoveUse(uint32_t reg, CVorn4LIRInstruction* reader) {
    CReaderList* readers = readers_.GetElement(reg);
    if (!readers)
        return kInvalidRequest;
    readers->Remove(reader);
    return kSuccess;
}

bool CVorn4SSAMappingTable::IsUse(uint32_t reg, const CVorn4LIRInstruction* reader) const {
    const CReaderList* readers = readers_.GetElement(reg);
    return readers && readers->Contains(reader);
}

uint32_t CVorn4SSAMappingTable::GetUseCount(uint32_t reg) const {
    const CReaderList* readers = readers_.GetElement(reg);
    return readers ? readers->GetCount() : 0;
}

// Index 0 is the newest reader, so the places shift when readers are added or removed during a
// walk.
CVorn4LIRInstruction* CVorn4SSAMappingTable::GetUse(uint32_t reg, uint32_t index) const {
    CReaderList* readers = readers_.GetElement(reg);
    return readers ? readers->Get(index) : nullptr;
}

void CVorn4SSAMappingTable::Clear() {
    ClearUses();
    ClearWriters();
}

void CVorn4SSAMappingTable::ClearUses() {
    for (CReaderList* readers : readers_) {
        if (readers)
            readers->Clear();
    }
}

void CVorn4SSAMappingTable::ClearWriters() {
    std::fill(writers_.begin(), writers_.end(), nullptr);
}

// If the writers cannot be resized, the readers stay as they were.
uint32_t CVorn4SSAMappingTable::Reset(uint32_t registerCount) {
    const uint32_t result = ResetWriters(registerCount);
    return Succeeded(result) ? ResetUses(registerCount) : result;
}

uint32_t CVorn4SSAMappingTable::ResetWriters(uint32_t registerCount) {
    writers_.Delete();
    // One more than asked for, so that the number registerCount itself has a place.
    return writers_.Resize(registerCount + 1) ? kSuccess : kCannotGrow;
}

uint32_t CVorn4SSAMappingTable::ResetUses(uint32_t registerCount) {
    for (CReaderList* readers : readers_)
        delete readers;
    readers_.Delete();
    return readers_.Resize(registerCount + 1) ? kSuccess : kCannotGrow;
}

} // namespace Dovr3D
