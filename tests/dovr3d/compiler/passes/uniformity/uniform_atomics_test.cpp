/*
 * Checks the pass that replaces an atomic add by every channel with one add of their sum, when all
 * channels address the same place. The pass relies on the uniform values found by the analysis,
 * which in turn needs dominance, so the checker runs the three in this order. Cases with a single
 * text must stay as they are.
 */
#include "dovr3d/compiler/passes/uniformity/uniform_atomics.h"

#include "dovr3d/compiler/passes/simplify/rewrites.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "dovr3d/compiler/passes/uniformity/uniform_analysis.h"

namespace Dovr3D {
namespace {

// In the first case r32 holds the sum of r3, one atomic adds it, and the POST instruction works
// out each channel's own old value from r32, r34 and r3. The address becomes _nomask along with
// the atomic, so it is there even for channels that the branch has switched off. The others stay
// because the address differs between channels (r1 + 16, or the r3 part), the operation is a
// maximum, or no branch surrounds the atomic.
TEST(UniformAtomics, AddOnceWhatAllChannelsAddToOnePlace) {
    const CRewriteChecker checker({}, [](const lir_text::CKernel& kernel) {
        uint32_t result = CPassOrder(kernel).ComputeDominance();
        if (Succeeded(result))
            result = AnalyzeUniformValues(kernel.GetGraph(), kernel.GetSymbols());
        // A failed step ends the chain, and its result is what the checker sees.
        return Succeeded(result) ? ScalarizeUniformAtomics(kernel.GetGraph(), kernel.GetSymbols())
                                 : result;
    });
    checker.Check({
        {"with the old value", R"(
            f20 = FCMP_lt r1, r2
            if f20
                r21 = MOV_I 16
                r22, r30 = IMM_ATOMIC_IADD_RAW_UAV r21, r3
                USEREG r22
            endif)",
            R"(
            f20 = FCMP_lt r1, r2
            if f20
                r21 = MOV_I_nomask 16
                r32, r33 = SCALAR_ATOMIC_IADD_nomask r3
                r34, r30 = IMM_ATOMIC_IADD_RAW_UAV_nomask r21, r32
                r22 = SCALAR_ATOMIC_IADD_POST r32, r34, r3
                USEREG r22
            endif)"},
        {"a place that is computed", R"(
            f20 = FCMP_lt r1, r2
            if f20
                r21 = IADD r1, 16
                r30 = ATOMIC_IADD_RAW_UAV r21, r3
            endif)"},
        {"one of two parts of the place", R"(
            f20 = FCMP_lt r1, r2
            if f20
                r21 = MOV_I 16
                r30 = ATOMIC_IADD_STRUCTURED_UAV r21, r3, r4
            endif)"},
        {"another operation", R"(
            f20 = FCMP_lt r1, r2
            if f20
                r21 = MOV_I 16
                r30 = ATOMIC_UMAX_RAW_UAV r21, r3
            endif)"},
        {"where all channels run", R"(
            r21 = MOV_I 16
            r30 = ATOMIC_IADD_RAW_UAV r21, r3)"},
    });
}

} // namespace
} // namespace Dovr3D
