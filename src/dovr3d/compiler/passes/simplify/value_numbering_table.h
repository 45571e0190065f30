// The computations that value numbering knows at the place that its walk has reached.
//
// An instruction is told from others by its key (lir/value_numbering_keys.h), of which every byte
// counts. The table keeps the instructions alone and describes them again to compare them, so an
// instruction must not change while it is in here.
#pragma once

#include <cstddef>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "containers/stack.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {

class CVorn4LIRInstruction;

class CValueNumberingKey {
public:
    // Answers false for an instruction that has no key, or one that is too long.
    bool Describe(const CVorn4LIRInstruction& instruction);

    uint64_t GetHash() const;
    bool operator==(const CValueNumberingKey& other) const;

private:
    size_t size_ = 0;
    alignas(SValueNumberingKeyHeader) std::byte bytes_[CValueNumberingKeyTypes::kLongest];
};

class CVorn4LIRValueNumberingHashTable {
public:
    // `instructionCount` is how many instructions there may be at most.
    explicit CVorn4LIRValueNumberingHashTable(uint32_t instructionCount)
        : instructions_(instructionCount) {}

    // Closing a scope forgets what was entered since it was opened.
    bool OpenScope() { return entries_.Push(kScopeStart); }
    void CloseScope();

    // Answers null when no instruction with this key is known.
    CVorn4LIRInstruction* Lookup(const CValueNumberingKey& key) const;
    // Enters an instruction whose key was not found. False when memory ran out.
    bool Insert(const CValueNumberingKey& key, CVorn4LIRInstruction* instruction);
    void Remove(const CVorn4LIRInstruction& instruction);

private:
    struct SEntry {
        uint64_t hash;
        bool isScopeStart;
    };
    static constexpr SEntry kScopeStart = {0, true};

    Ktl::CHashTable<uint64_t, CVorn4LIRInstruction*, CAllocator> instructions_;
    // The hashes entered in all open scopes, the newest first. Some of the instructions may have
    // been removed since.
    Ktl::CStack<SEntry, CAllocator> entries_;
};

} // namespace Dovr3D
