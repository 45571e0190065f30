// What each arithmetic opcode means: one table, from which the tests of emission and of folding
// take what they expect.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

struct SAluValue {
    uint32_t bits = 0;
    bool isAbsolute = false;
    bool isNegated = false;
};

// One channel of an instruction.
struct SAluChannel {
    std::span<const SAluValue> sources;
    bool saturates = false;
    // Of a select.
    bool predicate = false;
    bool isGeneration7 = false;
};

struct SAluMeaning {
    enum ETraits : uint32_t {
        kPlain = 0,
        kTakesNoImmediate = 1,
        // Nobody asks for it, and the hardware saturates something else than the result.
        kIsNeverSaturated = 2,
        kIsNotFolded = 4,
        // The shader sets this rounding mode before it.
        kRoundsToZero = 8,
    };

    EAluOpcode opcode;
    EUType type;
    EUType resultType;
    uint32_t sourceCount;
    uint32_t traits;
    // For each destination what it gets.
    std::vector<std::function<uint32_t(const SAluChannel&)>> results;

    bool Has(ETraits trait) const { return traits & trait; }
};

const std::vector<SAluMeaning>& GetAluMeanings();

// The bits that are defined in a value of the type.
constexpr uint32_t GetValueMask(EUType type) {
    return ~0u >> (32 - 8 * ElementOffset(1, type));
}

} // namespace Dovr3D
