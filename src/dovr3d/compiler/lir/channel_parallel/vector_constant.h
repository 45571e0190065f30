// What is known of a vector whose components are constant. Components outside its mask do not
// matter and are 0.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D {

class CVorn4LIRInstruction;
class CVorn4RegImmedMap;

class CVectorConstant {
public:
    static constexpr uint32_t kComponents = 4;

    // Gives all components the same value.
    explicit CVectorConstant(uint32_t mask, uint32_t value = 0) : mask_(mask) {
        ForEachComponent([&](uint32_t component) { values_[component] = value; });
    }
    // Reads a source of the instruction through its swizzle and with its modifiers. Answers nothing
    // when a component in the mask is not known.
    static std::optional<CVectorConstant> FromSource(const CVorn4LIRInstruction& instruction,
        uint32_t source, EUType type, uint32_t mask, const CVorn4RegImmedMap& known);
    // Unpacks an immediate that has a float for each component.
    static CVectorConstant Unpack(uint32_t packed, uint32_t mask);

    uint32_t operator[](uint32_t component) const { return values_[component]; }
    uint32_t& operator[](uint32_t component) { return values_[component]; }

    // Answers the value of all components, if they have the same.
    std::optional<uint32_t> GetUniform() const;
    std::optional<uint32_t> Pack() const;

    template <class Action>
    void ForEachComponent(Action action) const {
        for (uint32_t component = 0; component < kComponents; ++component) {
            if (mask_ >> component & 1)
                action(component);
        }
    }

private:
    uint32_t mask_;
    std::array<uint32_t, kComponents> values_{};
};

} // namespace Dovr3D
