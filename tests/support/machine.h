// The fixture that starts each test on a clean machine, with a disk of its own.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "simulator/system/host.h"

class MachineTest : public testing::Test {
protected:
    MachineTest() {
        sim::ResetMachine();
        disk_ = std::filesystem::temp_directory_path() / "tesk64-XXXXXX";
        if (mkdtemp(disk_.data()))
            sim::SetFileRoot(disk_);
        else
            ADD_FAILURE() << "no folder for the machine's disk: " << disk_;
    }

    ~MachineTest() override {
        sim::ResetMachine();
        std::error_code ignored;
        std::filesystem::remove_all(disk_, ignored);
    }

private:
    std::string disk_;
};
