// The sample program on a plain adapter is what the tests of this folder compare with.
#pragma once

#include "sample_program.h"
#include "support/driver/driver_test.h"

class SampleTest : public AdapterTest {
protected:
    static SFrame Live(sim::CKernelMode& machine) {
        sim::CAdapter adapter(machine);
        sim::CDevice device(adapter);
        CSampleProgram program(device);
        program.Draw(0);
        return program.Show();
    }

    const SFrame expected = Live(kernel);
};
