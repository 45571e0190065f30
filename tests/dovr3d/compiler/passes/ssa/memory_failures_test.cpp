// Every pass notices when memory runs out, wherever that happens.
#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "simulator/system/host.h"

namespace Dovr3D {
namespace {

TEST(SSAForm, ReportsALackOfMemory) {
    // Each run gets one allocation further.
    bool hasFailed = true;
    // Ends with the first run that gets through before the chosen allocation is reached. The
    // passes change the kernel, so each run needs a new one.
    for (uint32_t number = 1; hasFailed; ++number) {
        const lir_text::CKernel kernel(R"(
            f30 = UCMP_lt r1, r2
            r20 = IADD r1, 1
            loop
                if f30
                    r20 = IADD r20, r21
                    continue
                endif
                call 1
                (f30) r21 = IADD r20, 1 | r21
                f30 = UCMP_lt r20, r21
            endloop f30
            USEREG r20
            end
        function 1:
            r21 = IADD r20, 1
            ret
        )");
        const CPassOrder passes(kernel);
        // Set only after the kernel is built, so that the count covers allocations of the passes
        // and not those of reading the text.
        sim::FailAllocation(number);
        uint32_t result = kSuccess;
        for (auto pass : {&CPassOrder::Prepare, &CPassOrder::EnterSSA, &CPassOrder::Isolate,
                 &CPassOrder::LeaveSSA}) {
            if (Succeeded(result))
                result = (passes.*pass)();
        }
        hasFailed = sim::StopFailingAllocations();
        // Holds in both directions: a pass mustn't swallow a failed allocation, nor report an
        // error when none has failed.
        ASSERT_EQ(Succeeded(result), !hasFailed) << "allocation " << number;
    }
}

} // namespace
} // namespace Dovr3D
