/*
 * Makes the same random insertions, weight changes and removals in the candidates and in a plain
 * map, and demands that both agree on membership, emptiness and the first entry, which has the
 * lowest weight and, among equals, the lowest value number.
 */
#include "dovr3d/compiler/kernels/spill_candidates.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <utility>

namespace Dovr3D {
namespace {

TEST(SpillCandidates, GoInTheOrderOfTheirWeights) {
    constexpr uint32_t kValues = 60;
    std::mt19937 random(2);
    CSpillCandidates candidates;
    for (uint32_t round = 0; round < 50; ++round) {
        ASSERT_TRUE(candidates.Initialize(kValues));
        std::map<uint32_t, uint64_t> weights;
        for (uint32_t i = 0; i < 300; ++i) {
            const uint32_t value = random() % kValues;
            const auto known = weights.find(value);
            ASSERT_EQ(candidates.IsMember(value), known != weights.end());
            if (known == weights.end()) {
                // Weights are 0 to 39, with or without 2^32 added, so ties are frequent and
                // comparing only the low 32 bits would fail.
                weights[value] = (uint64_t{random() % 2} << 32) + random() % 40;
                candidates.SetWeight(value, weights[value]);
            } else if (random() % 3) {
                // At most 4 and never more than the weight itself is taken off, so it cannot wrap
                // below zero.
                known->second -= random() % (known->second + 1) % 5;
                candidates.SetWeight(value, known->second);
            } else {
                weights.erase(known);
                candidates.Remove(value);
            }
            ASSERT_EQ(candidates.IsEmpty(), weights.empty());
            if (weights.empty())
                continue;
            const auto first = std::ranges::min_element(weights, {},
                [](const auto& entry) { return std::pair(entry.second, entry.first); });
            ASSERT_EQ(candidates.GetFirst(), first->first) << "round " << round << ", step " << i;
        }
    }
}

} // namespace
} // namespace Dovr3D
