/*
 * Places components of constants into the four places of a slot and checks the run lengths, which
 * tell how many places from there on continue the same stretch of the source. Requests that do not
 * fit must be refused and leave the slot unused.
 */
#include "dovr3d/il/constant_buffer_map.h"

#include <gtest/gtest.h>

namespace {

using namespace Dovr3D;

std::array<uint32_t, 4> GetRunLengths(const CShaderConstantBufferMap& map, uint32_t slot) {
    std::array<uint32_t, 4> lengths;
    for (uint32_t component = 0; component < 4; ++component)
        lengths[component] = map.GetEntry(slot, component).runLength;
    return lengths;
}

TEST(ConstantBufferMap, JoinsNeighboursThatBelongTogether) {
    CShaderConstantBufferMap map;
    const SConstantComponent z{.buffer = 1, .element = 9, .component = 2};
    // Two components from z on fill x and y of slot 4 with z and w, so the run lengths are 2 and
    // 1, and 0 where nothing was placed.
    ASSERT_EQ(map.AddEntries(z, 4, 0, 2), kSuccess);
    EXPECT_EQ(GetRunLengths(map, 4), (std::array<uint32_t, 4>{2, 1, 0, 0}));
    EXPECT_EQ(map.GetEntry(4, 1).value.component, 3u);

    // One by one, as the compiler places them; the last is another value.
    const SConstantComponent x{.buffer = 1, .element = 9};
    const SConstantComponent y{.buffer = 1, .element = 9, .component = 1};
    const SConstantComponent reciprocal{
        .buffer = 1, .element = 9, .component = 3, .operation = EShaderOpcode::Reciprocal};
    ASSERT_EQ(map.AddEntries(z, 5, 2, 1), kSuccess);
    ASSERT_EQ(map.AddEntries(reciprocal, 5, 3, 1), kSuccess);
    ASSERT_EQ(map.AddEntries(x, 5, 0, 1), kSuccess);
    ASSERT_EQ(map.AddEntries(y, 5, 1, 1), kSuccess);
    // Adding y last closes the gap between x and z, giving 3, 2, 1. The reciprocal of w stands
    // next to z but is another operation, so it is a run by itself.
    EXPECT_EQ(GetRunLengths(map, 5), (std::array<uint32_t, 4>{3, 2, 1, 1}));
    EXPECT_TRUE(map.IsSlotUsed(5));
    EXPECT_FALSE(map.IsSlotUsed(6));
}

TEST(ConstantBufferMap, RefusesWhatDoesNotFit) {
    CShaderConstantBufferMap map;
    EXPECT_EQ(map.AddEntries({}, 0, 2, 3), kInvalidRequest);
    // 2 + UINT32_MAX wraps to 1, so a check of the sum alone would let this through.
    EXPECT_EQ(map.AddEntries({}, 0, 2, UINT32_MAX), kInvalidRequest);
    EXPECT_EQ(map.AddEntries({}, 32, 0, 1), kInvalidRequest);
    EXPECT_FALSE(map.IsSlotUsed(0));
}

} // namespace
