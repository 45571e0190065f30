#include "services/float_environment.h"

#include <gtest/gtest.h>

#include <cfenv>

namespace {

// With `long double` the compiler calculates as the C runtime of Windows does with floats.
long double Divide(long double dividend, long double divisor) {
    const volatile long double operands[] = {dividend, divisor};
    const volatile long double quotient = operands[0] / operands[1];
    return quotient;
}

WORD GetX87Control() {
    WORD control;
    asm volatile("fnstcw %0" : "=m"(control));
    return control;
}

void SetX87Control(WORD control) {
    asm volatile("fldcw %0" : : "m"(control));
}

class FloatEnvironment : public testing::Test {
protected:
    FloatEnvironment() { SetX87Control(kThreadX87Control); }
    ~FloatEnvironment() override {
        std::feclearexcept(FE_ALL_EXCEPT);
        SetX87Control(control_);
    }

    const WORD control_ = GetX87Control();
};

TEST_F(FloatEnvironment, NeitherPrecisionNorRoundingOfTheCallerReachesTheDriver) {
    const long double third = Divide(1, 3);
    const long double minusThird = Divide(-1, 3);
    for (const WORD control : {0x7F, 0x27F, 0x77F, 0xB7F, 0xF7F}) {
        SetX87Control(control);
        {
            const CDefaultFloatEnvironment environment;
            EXPECT_EQ(Divide(1, 3), third) << control;
            EXPECT_EQ(Divide(-1, 3), minusThird) << control;
        }
        EXPECT_EQ(GetX87Control(), control);
    }
}

TEST_F(FloatEnvironment, WhatTheCallerTrapsIsRaisedNeitherInTheDriverNorAfterIt) {
    constexpr WORD kNothingMasked = 0x340;
    SetX87Control(kNothingMasked);
    {
        const CDefaultFloatEnvironment environment;
        EXPECT_GT(Divide(1, 0), 1e300L);
    }
    EXPECT_EQ(GetX87Control(), kNothingMasked);
    EXPECT_EQ(Divide(1, 2), 0.5L);
}

// The caller's last instruction may have failed, and the next that notices it is the driver's.
TEST_F(FloatEnvironment, AnExceptionThatWaitsDoesNotEndTheDriver) {
    (void)Divide(1, 0);
    // Loading a control word would raise it at once, a whole environment doesn't.
    WORD environment[14];
    asm volatile("fnstenv %0" : "=m"(environment));
    environment[0] = 0x37B; // traps divisions by 0
    asm volatile("fldenv %0" : : "m"(environment));
    {
        const CDefaultFloatEnvironment floats;
        EXPECT_EQ(Divide(1, 2), 0.5L);
    }
    EXPECT_EQ(Divide(1, 2), 0.5L);
}

} // namespace
