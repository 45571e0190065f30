// Makes pieces of shaders from the table of meanings.h: one instruction in each of its forms, with
// values to run it on and what must come out.
//
// A runner puts an item's values into r0 … r6, runs the text and hands back r4 and r5:
//
//     for (const STrial& trial : MakeTrials(meaning, itemCount, seed))
//         EXPECT_EQ(trial.FindFault(item, r4, r5), "");
#pragma once

#include <string>
#include <vector>

#include "support/il_meaning/meanings.h"

namespace il_meaning {

// r0 … r3 are sources, r4 and r5 destinations; r6 sets the predicate p0.
inline constexpr uint32_t kRegisterCount = 7;
inline constexpr uint32_t kFirstResult = 4;
inline constexpr uint32_t kResultCount = 2;

struct STrial {
    // What one vertex or pixel begins with, and what it must end with.
    struct SItem {
        std::array<CVector, kRegisterCount> registers{};
        std::array<CVector, kResultCount> results{};
        // The components that the instruction writes; the others must stay to the bit.
        std::array<uint32_t, kResultCount> written{};
    };

    const SMeaning* meaning = nullptr;
    // Instructions, each with its line end. They declare nothing.
    std::string text;
    std::vector<SItem> items;

    // Empty when the results are right.
    std::string FindFault(size_t item, const CVector& first, const CVector& second) const;
};

// Plain; with masks and swizzles; with modifiers and saturation; predicated; with immediates for
// the last source and for all; with a destination that is a source; and all of that at once. Each
// comparison and test of the opcode is tried.
std::vector<STrial> MakeTrials(const SMeaning& meaning, uint32_t itemCount, uint32_t seed);

} // namespace il_meaning
