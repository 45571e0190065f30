// How many native instructions come of a kernel's own, without optional passes and with all of
// them: a change to a pass shows here what it is worth. The times are those of the compiler.
#include <benchmark/benchmark.h>

#include <string>
#include <utility>

#include "compiled_kernel.h"

namespace Dovr3D {
namespace {

// What begins in r4 to r7 is different in each channel.
constexpr const char* kArithmetic = R"(
    r20 = FMUL r4, r5
    r21 = FADD r20, r6
    r22 = COPYREG r21
    r23 = FMUL r4, r5
    r24 = FADD r23, r7
    r25 = FMUL r22, r24
    r26 = FADD r25, -|r21|
    r27 = FMOV_sat r26
    r28 = FMUL r27, 1.0
    r29 = FADD r28, r24
    USEREG r29
    end
)";

// Most of this can be worked out in advance: r22 is 8, r25 is r4 + 11, and adding r27 changes
// nothing. What remains is ((r4 + 11) AND 5) + 3, three operations in place of ten.
constexpr const char* kConstants = R"(
    r20 = MOV_I 3
    r21 = MOV_I 5
    r22 = IADD r20, r21
    r23 = IADD r4, r22
    r24 = MOV_I 3
    r25 = IADD r23, r24
    r26 = AND r25, r21
    r27 = MOV_I 0
    r28 = IADD r26, r27
    r29 = IADD r28, r20
    USEREG r29
    end
)";

// r21 is used only when the outer condition holds and r22 only when it does not, yet both are
// computed ahead of the branch. r20 is written on either side, so its values must meet in one
// register at the end.
constexpr const char* kBranches = R"(
    r20 = COPYREG r4
    r21 = IADD r5, 7
    r22 = IADD r6, r5
    f30 = ICMP_lt r4, r5
    if f30
        r20 = IADD r20, r21
        f31 = ICMP_gt r20, 9
        if f31
            r20 = IADD r20, 1
        endif
    else
        r20 = XOR r20, r22
    endif
    USEREG r20
    end
)";

// The outer loop makes 8 rounds and the inner one 4 in each, so the inner addition runs 32 times.
// r22 and r23 depend only on r5 and r6, which do not change, so they could be computed once before
// the loops.
constexpr const char* kLoops = R"(
    r20 = COPYREG r4
    r21 = MOV_I 8
    loop
        f30 = ICMP_eq r21, 0
        break f30
        r21 = IADD r21, -1
        r22 = AND r5, 7
        r23 = IADD r22, r6
        r24 = COPYREG r20
        r25 = MOV_I 4
        loop
            f31 = ICMP_eq r25, 0
            break f31
            r25 = IADD r25, -1
            r24 = IADD r24, r23
        endloop
        r20 = XOR r24, r22
    endloop
    USEREG r20
    end
)";

// r20 and r22 are the same address, 0 to 60, and r23 lies 64 above it: r4 = 70 gives 4 and 68. The
// store to r20 therefore cannot touch what r23 reads, and the last load repeats the second.
constexpr const char* kMemoryAccess = R"(
    r20 = AND r4, 60
    r21, r30 = LD_RAW_UAV res1, r20
    r22 = AND r4, 60
    r23 = IADD r22, 64
    r24, r31 = LD_RAW_UAV res1, r23
    r25 = IADD r21, r24
    r26 = COPYREG r25
    r32 = STORE_RAW_UAV res1, r20, r26
    r27, r33 = LD_RAW_UAV res1, r23
    r28 = IADD r27, r26
    USEREG r28
    end
)";

// The time reported is the one the kernel took of its own compile call, so reading the text is
// left out. The counters come from one more kernel after the loop, since counting native
// instructions also emits the code.
void Compile(benchmark::State& state, const char* text, const SKernelCompileFlags& flags) {
    for ([[maybe_unused]] auto _ : state)
        state.SetIterationTime(CCompiledKernel(text, flags).GetSeconds());
    const CCompiledKernel kernel(text, flags);
    state.counters["in"] = kernel.GetInstructionsIn();
    state.counters["native"] = kernel.CountNativeInstructions();
    state.counters["registers"] = kernel.GetRegistersUsed();
}

struct SKernel {
    const char* name;
    const char* text;
};

constexpr SKernel kKernels[] = {{"arithmetic", kArithmetic}, {"constants", kConstants},
    {"branches", kBranches}, {"loops", kLoops}, {"memory access", kMemoryAccess}};

const bool kIsRegistered = [] {
    for (const SKernel& kernel : kKernels) {
        const std::string name = kernel.name;
        // Both pairs deduce to the same type, with the text as a plain pointer, which lets them
        // share one braced list.
        for (const auto& [passes, flags] : {std::pair{", no passes", SKernelCompileFlags{}},
                 std::pair{", all passes", kAllPasses}})
            benchmark::RegisterBenchmark((name + passes).c_str(), Compile, kernel.text, flags)
                ->UseManualTime();
    }
    return true;
}();

} // namespace
} // namespace Dovr3D
