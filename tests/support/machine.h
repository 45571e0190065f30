// The fixture that starts each test on a clean machine.
#pragma once

#include <gtest/gtest.h>

#include "simulator/system/host.h"

class MachineTest : public testing::Test {
protected:
    MachineTest() { sim::ResetMachine(); }
    ~MachineTest() override {
        sim::ResetMachine();
        EXPECT_EQ(sim::CountLostBlocks(), 0u) << "memory or threads of the driver are lost";
    }
};
