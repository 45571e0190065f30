// What is known of registers that hold a constant: the whole register, or single components of one
// that is used as a vector. Immediate propagation fills it as it walks the code; what was told last
// holds.
#pragma once

#include <cstdint>
#include <optional>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"

namespace Dovr3D {

class CVorn4RegImmedMap {
public:
    static constexpr uint32_t kComponents = 4;

    std::optional<uint32_t> Lookup(uint32_t reg) const { return Find(reg, kWhole); }
    // Answers nothing for a fifth component.
    std::optional<uint32_t> LookupComponent(uint32_t reg, uint32_t component) const {
        return component < kComponents ? Find(reg, component) : std::nullopt;
    }

    // Insert and InsertComponent answer a result word.
    uint32_t Insert(uint32_t reg, uint32_t value);
    uint32_t InsertComponent(uint32_t reg, uint32_t component, uint32_t value);

private:
    static constexpr uint32_t kWhole = kComponents;

    struct SRegister {
        uint32_t knownParts; // a bit for each value that is known
        uint32_t values[kComponents + 1];
    };

    std::optional<uint32_t> Find(uint32_t reg, uint32_t part) const {
        const SRegister& known = registers_.GetElement(reg);
        return known.knownParts >> part & 1 ? std::optional(known.values[part]) : std::nullopt;
    }
    uint32_t Set(uint32_t reg, uint32_t part, uint32_t value);

    Ktl::CDynamicArray<SRegister, CAllocator> registers_;
};

} // namespace Dovr3D
