// The fixture that starts each test on a clean machine.
#pragma once

#include <gtest/gtest.h>

#include "platform/host.h"

class MachineTest : public testing::Test {
protected:
    ~MachineTest() override { platform::StopFailingAllocations(); }
};
