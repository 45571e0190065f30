/*
 * Packs each symbol's register and element into one number for a hash table, and adds up the
 * scratch sizes of indexed arrays to find where each begins. Initialize makes room for those
 * sizes, so it must succeed before any is set. An offset is computed anew at each call and shifts
 * when an earlier size or count changes.
 */
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"

#include <algorithm>

#include "services/result.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kSymbolBuckets = 53;
constexpr uint32_t kElementsPerRegister = 8;
// No caller asks for the offsets of arrays beyond this.
constexpr uint32_t kMostIndexedArrays = 4096;

} // namespace

CVorn4ShaderSymbolTable::CVorn4ShaderSymbolTable(
    uint32_t registersPerValue, uint32_t indexedArrayCount)
    : registersPerValue_(std::min(registersPerValue, 2u)), symbols_(kSymbolBuckets),
      indexedArrayCount_(indexedArrayCount) {}

uint32_t CVorn4ShaderSymbolTable::Initialize() {
    return indexedArrayScratchSizes_.Resize(indexedArrayCount_) ? kSuccess : kOutOfMemory;
}

auto CVorn4ShaderSymbolTable::LookupRegister(uint32_t key) const -> SLocation {
    uint32_t packed = 0;
    symbols_.Get(key, packed);
    return {packed / kElementsPerRegister, packed % kElementsPerRegister};
}

uint32_t CVorn4ShaderSymbolTable::InsertSymbol(uint32_t key, SLocation location) {
    // Register 5, element 3 becomes 5 * 8 + 3 = 43, which LookupRegister splits into 43 / 8 = 5
    // and 43 % 8 = 3.
    const uint32_t packed =
        location.reg * kElementsPerRegister + location.element % kElementsPerRegister;
    return symbols_.Add(key, packed) ? kSuccess : kOutOfMemory;
}

void CVorn4ShaderSymbolTable::SetIndexedArrayScratchSize(uint32_t array, uint32_t registers) {
    if (array < indexedArrayCount_)
        indexedArrayScratchSizes_.GetElement(array) = registers;
}

uint32_t CVorn4ShaderSymbolTable::GetIndexedArrayScratchSize(uint32_t array) const {
    return array < indexedArrayCount_ ? indexedArrayScratchSizes_.GetElement(array) : 0;
}

uint32_t CVorn4ShaderSymbolTable::GetIndexedArrayScratchOffset(uint32_t array) const {
    uint32_t offset = scratch.indexedInputs + scratch.indexedOutputs + scratch.extra;
    if (array < kMostIndexedArrays) {
        // With 6 registers before the arrays and sizes 4 and 2, array 2 begins at 12.
        for (uint32_t i = 0; i < std::min(array, indexedArrayCount_); ++i)
            offset += GetIndexedArrayScratchSize(i);
    }
    return offset;
}

} // namespace Dovr3D
