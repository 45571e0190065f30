/*
 * Runs emitted native code on a simulated EU to see that calls, loops and branches do what the
 * text says. Each test writes a kernel as text, emits all its functions into a CTestKernel,
 * resolves the labels and only then hands the code to an eu::CMachine. The first test calls
 * functions by number and compares every channel with the same computation in C++. The second
 * calls through an address in a register, which it works out from the emitted code.
 */
#include <gtest/gtest.h>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "services/adapter_flag.h"
#include "simulator/eu/machine.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

// The text's registers are the hardware's: no pass has run.
constexpr std::string_view kText = R"(
    f0 = ICMP_gt r20, 3
    if f0
        call 1
    else
        r20 = IADD r20, -100
        r20 = IADD r20, r20
    endif
    r22 = IADD r20, 1
    end

    function 1:
        r20 = IADD r20, 10
        loop
            call 2
            f1 = ICMP_gt r20, 60
            break f1
        endloop
        ret

    function 2:
        r20 = IADD r20, r20
        ret
)";

// Mirrors kText by hand, so the two must change together. The loop tests after doubling, as
// function 1 calls function 2 before its break: 6 becomes 16, 32 and 64 and returns 65, while 3
// takes the other side and returns -193.
int32_t Compute(int32_t value) {
    if (value > 3) {
        value += 10;
        do
            value += value;
        while (value <= 60);
    } else {
        value = 2 * (value - 100);
    }
    return value + 1;
}

TEST(KernelEmission, SeveralFunctionsComputeWhatTheTextSays) {
    for (const uint32_t generation : {kGeneration6, kGeneration7, kGeneration7_5}) {
        for (const uint32_t width : {8, 16}) {
            for (const bool hasEntryCall : {false, true}) {
                SCOPED_TRACE(testing::Message() << "generation " << generation << ", width "
                                                << width << (hasEntryCall ? ", entry call" : ""));
                const lir_text::CKernel text(kText, {.generation = generation, .simdWidth = width});
                CTestKernel kernel(generation, width,
                    hasEntryCall ? std::initializer_list{EAdapterFlag::CallBeforeLastInstruction}
                                 : std::initializer_list<EAdapterFlag>{});
                ASSERT_EQ(text.GetFunctions().EmitCode(*kernel), kSuccess);
                ASSERT_EQ(kernel->ResolveLabels(), kSuccess);

                eu::CMachine machine(generation, width);
                std::vector<int32_t> values(width), expected(width);
                for (uint32_t channel = 0; channel < width; ++channel) {
                    // The channels hold -6, -3, 0, 3, 6 and so on, so one run takes both sides of
                    // the branch. With 16 channels, 6 to 18 double twice but 21 and above only
                    // once, so channels leave the loop at different times.
                    values[channel] = static_cast<int32_t>(channel) * 3 - 6;
                    expected[channel] = Compute(values[channel]);
                }
                machine.Set(eu::R(20), values);
                ASSERT_TRUE(machine.Run(kernel.GetCode()));
                EXPECT_EQ(machine.Get<int32_t>(eu::R(22), width), expected);
            }
        }
    }
}

TEST(KernelEmission, ACallReachesEachBodyBehindItsInterface) {
    constexpr int32_t kAdded[] = {10, 20, 30};
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        const lir_text::CKernel text(R"(
            fcall r30, 5, 6, 7
            r20 = IADD r20, 1
            end
            body 5:
                r20 = IADD r20, 10
                ret
            body 6:
                if f0
                    r20 = IADD r20, 20
                endif
                ret
            body 7:
                r20 = IADD r20, 30
                ret
        )",
            {.generation = generation});
        CTestKernel kernel(generation);
        ASSERT_EQ(text.GetFunctions().EmitCode(*kernel), kSuccess);
        ASSERT_EQ(kernel->ResolveLabels(), kSuccess);

        // The first body begins behind the call, which is the kernel's first instruction, and each
        // of the others behind the return of the one before.
        std::vector<uint32_t> starts = {1};
        // The search ends at three starts, so the return of the last body adds none.
        for (uint32_t i = 1; i < kernel.GetCode().size() && starts.size() < std::size(kAdded);
             ++i) {
            if (kernel.GetCode()[i].Get<EUOpcode>(EUField::kOpcode) == EUOpcode::Brc)
                starts.push_back(i + 1);
        }
        ASSERT_EQ(starts.size(), std::size(kAdded));
        for (size_t body = 0; body < starts.size(); ++body) {
            eu::CMachine machine(generation, 8);
            // Body 6 adds only where f0 is set, and 0xFF sets it for all eight channels.
            machine.SetElement(eu::kFlag0, 0, 0xFF);
            // Generation 7 counts the target in units of 8 bytes and the later one in bytes, with
            // 16 bytes to an instruction: index 3 becomes 6 or 48.
            machine.SetElement(eu::R(30), 0, starts[body] * (generation == kGeneration7 ? 2 : 16));
            ASSERT_TRUE(machine.Run(kernel.GetCode()));
            // Nothing sets r20 before the run, so the sums 11, 21 and 31 count on it beginning at
            // zero.
            EXPECT_EQ(machine.GetElement<int32_t>(eu::R(20), 3), kAdded[body] + 1);
        }
    }
}

} // namespace
} // namespace Dovr3D
