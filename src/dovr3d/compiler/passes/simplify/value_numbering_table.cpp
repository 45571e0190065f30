/*
 * Turns an instruction into a string of bytes, hashes it, and keeps instructions in a table under
 * that hash. Insert also notes the hash on a stack, so that CloseScope can take out what came
 * after the latest scope marker. Lookup and Remove describe the stored instruction anew, because
 * the table holds no keys.
 */
#include "dovr3d/compiler/passes/simplify/value_numbering_table.h"

#include <cstring>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "services/result.h"

namespace Dovr3D {

bool CValueNumberingKey::Describe(const CVorn4LIRInstruction& instruction) {
    size_ = CValueNumberingKeyTypes::GetSize(instruction.GetKind());
    if (!size_)
        return false;
    // Hash and comparison read the whole size, so bytes that the instruction leaves unset must be
    // equal, too.
    std::memset(bytes_, 0, size_);
    auto& header = *reinterpret_cast<SValueNumberingKeyHeader*>(bytes_);
    header.kind = instruction.GetKind();
    return Succeeded(instruction.GetValueNumberingHashKey(header));
}

uint64_t CValueNumberingKey::GetHash() const {
    constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
    uint64_t hash = size_;
    for (size_t i = 0; i < size_; i += sizeof(uint32_t)) {
        uint32_t word;
        std::memcpy(&word, bytes_ + i, sizeof word);
        hash = (hash ^ word) * kFactor;
        hash ^= hash >> 32;
    }
    return hash;
}

bool CValueNumberingKey::operator==(const CValueNumberingKey& other) const {
    return size_ == other.size_ && std::memcmp(bytes_, other.bytes_, size_) == 0;
}

void CVorn4LIRValueNumberingHashTable::CloseScope() {
    while (!entries_.IsEmpty()) {
        // The hash may be gone from the table already, as Remove leaves its entry on the stack.
        const SEntry entry = entries_.Pop();
        if (entry.isScopeStart)
            return;
        CVorn4LIRInstruction* forgotten;
        instructions_.Remove(entry.hash, forgotten);
    }
}

CVorn4LIRInstruction* CVorn4LIRValueNumberingHashTable::Lookup(
    const CValueNumberingKey& key) const {
    CVorn4LIRInstruction* known;
    CValueNumberingKey knownKey;
    const bool isFound =
        instructions_.Get(key.GetHash(), known) && knownKey.Describe(*known) && knownKey == key;
    return isFound ? known : nullptr;
}

bool CVorn4LIRValueNumberingHashTable::Insert(
    const CValueNumberingKey& key, CVorn4LIRInstruction* instruction) {
    const uint64_t hash = key.GetHash();
    // Pushed first: if memory runs out here, the table holds no hash that CloseScope would miss.
    return entries_.Push({hash, false}) && instructions_.Add(hash, instruction);
}

void CVorn4LIRValueNumberingHashTable::Remove(const CVorn4LIRInstruction& instruction) {
    CValueNumberingKey key;
    CVorn4LIRInstruction* known;
    // An equal instruction that is known in place of this one must stay.
    if (key.Describe(instruction) && Lookup(key) == &instruction)
        instructions_.Remove(key.GetHash(), known);
}

} // namespace Dovr3D
