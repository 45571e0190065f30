/*
 * Rebuilds two random numbers from their joint signed digits, then checks how often both digits of
 * a place are zero. One pass over the pairs serves both checks.
 */
#include "crypto/joint_digits.h"

#include <gtest/gtest.h>

#include "support/signing/reference.h"

namespace crypto {
namespace {

using reference::Number;

TEST(JointDigits, AddUpToBothNumbersWithZerosInHalfOfAllPlaces) {
    reference::Random random(120);
    int places = 0;
    int occupiedPlaces = 0;
    for (int i = 0; i < 300; ++i) {
        BigNumHolder<8> a, b;
        random.Fill(a, 8);
        random.Fill(b, 8);
        a.isNegative = b.isNegative = false;
        const SJointDigits digits(a, b);
        Number first, second;
        // From the highest place down, each step doubles the sum and adds a digit: 1, 0, -1 gives
        // 1, 2, 3.
        for (int place = digits.count - 1; place >= 0; --place) {
            const auto [firstDigit, secondDigit] = digits.pairs[place];
            BN_lshift1(first, first);
            BN_lshift1(second, second);
            firstDigit < 0 ? BN_sub_word(first, 1) : BN_add_word(first, firstDigit);
            secondDigit < 0 ? BN_sub_word(second, 1) : BN_add_word(second, secondDigit);
            occupiedPlaces += firstDigit != 0 || secondDigit != 0;
        }
        places += digits.count;
        EXPECT_EQ(first, Number(a));
        EXPECT_EQ(second, Number(b));
    }
    // The count is random, so the bound lies a little above one half.
    EXPECT_LE(occupiedPlaces, places * 0.52);
}

} // namespace
} // namespace crypto
