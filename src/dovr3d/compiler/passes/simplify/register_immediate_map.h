// What is known of registers that hold a constant: the whole register, or single components of one
// that is used as a vector. Immediate propagation fills it as it walks the code; the newest entry
// holds.
#pragma once

#include <cstdint>
#include <optional>

#include "containers/allocator.h"
#include "containers/hash_table.h"

namespace Dovr3D {

class CVorn4RegImmedMap {
public:
    static constexpr uint32_t kComponents = 4;

    std::optional<uint32_t> Lookup(uint32_t reg) const { return Find(registers_, reg); }
    // Nothing is known of a fifth component.
    std::optional<uint32_t> LookupComponent(uint32_t reg, uint32_t component) const {
        return component < kComponents ? Find(components_[component], reg) : std::nullopt;
    }

    // Both answer a result word.
    uint32_t Insert(uint32_t reg, uint32_t value);
    uint32_t InsertComponent(uint32_t reg, uint32_t component, uint32_t value);

private:
    using CValues = Ktl::CHashTable<uint32_t, uint32_t, CAllocator>;
    static constexpr uint32_t kBuckets = 53;

    static std::optional<uint32_t> Find(const CValues& values, uint32_t reg) {
        uint32_t value;
        return values.Get(reg, value) ? std::optional(value) : std::nullopt;
    }

    CValues registers_{kBuckets};
    CValues components_[kComponents] = {
        CValues{kBuckets}, CValues{kBuckets}, CValues{kBuckets}, CValues{kBuckets}};
};

} // namespace Dovr3D
