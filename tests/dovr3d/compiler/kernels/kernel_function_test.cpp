/*
 * Checks which functions a kernel's list holds after it was built from text, and what is known of
 * each. Numbered functions, bodies behind interfaces and the main program are each asked for by a
 * method of their own. The last test goes on to ComputeRegisterSummaries, which fills the register
 * sets of the functions, and follows them through calls and recursion.
 */
#include "dovr3d/compiler/passes/functions/kernel_function.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/kernels/kernel_liveness.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "support/allocation_failures.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

TEST(KernelFunctionList, CompilesWhatTheMainProgramReaches) {
    const lir_text::CKernel kernel(R"(
        call 2
        function 1:
            ret
        function 2:
            call 3
            ret
        function 3:
            ret
    )");
    CVorn4KernelFunctionList& functions = kernel.GetFunctions();
    // Slots go by function number, from 0 to 3. Function 1 is never called and leaves its slot
    // empty, and the others keep their places.
    ASSERT_EQ(functions.GetFunctions().GetSize(), 4u);
    EXPECT_EQ(functions.GetFunctions().GetElement(1), nullptr);
    EXPECT_EQ(functions.GetKernelFunctionById(1), nullptr);
    EXPECT_EQ(functions.GetKernelFunctionById(2), functions.GetFunctions().GetElement(2));
    EXPECT_EQ(functions.GetKernelFunctionById(0), nullptr) << "never the main program";
    EXPECT_TRUE(functions.GetMainFunction()->IsMainProgram());
    EXPECT_FALSE(functions.GetKernelFunctionById(2)->IsMainProgram());
    EXPECT_EQ(functions.GetSubroutine(2), nullptr);
    EXPECT_EQ(&functions.GetKernelFunctionById(3)->GetOwner(), &functions);
}

TEST(KernelFunctionList, CompilesBodiesAfterThoseThatTheyCall) {
    const lir_text::CKernel kernel(R"(
        fcall r20, 5
        body 5:
            fcall r20, 6
            ret
        body 6:
            r21 = COPYREG r1
            ret
    )");
    // Body 5 needs body 6, which the text defines later; the copy in the print shows that 6 was
    // compiled too.
    EXPECT_NE(kernel.Print().find("r21 = COPYREG r1"), std::string::npos);
    EXPECT_NE(kernel.GetFunctions().GetSubroutine(5), nullptr);
    EXPECT_EQ(kernel.GetFunctions().GetKernelFunctionById(5), nullptr);

    // In a cycle, no body can come before its caller, so the request is refused. Numbered
    // functions may form one, as 1 and 2 do in the test below.
    EXPECT_EQ(lir_text::CKernel::TryCreate(R"(
        fcall r20, 5
        body 5:
            fcall r20, 6
            ret
        body 6:
            fcall r20, 5
            ret
    )"),
        kInvalidRequest)
        << "bodies that call each other";
}

std::vector<uint32_t> List(const CVorn4KernelFunction::CRegisterSet& set) {
    std::vector<uint32_t> registers;
    for (const uint32_t reg : set)
        registers.push_back(reg);
    return registers;
}

TEST(KernelFunction, KnowsTheRegistersOfItsCallees) {
    const lir_text::CKernel kernel(R"(
        r20 = COPYREG r2
        fcall r30, 7
        function 1:
            (f31) r21 = FMOV r3
            call 2
            ret
        function 2:
            f32 = COPYFLAG f33
            call 1
            ret
        body 7:
            call 1
            ret
    )");
    CVorn4KernelFunctionList& functions = kernel.GetFunctions();
    CVorn4KernelFunction& main = *functions.GetMainFunction();
    CVorn4KernelFunction* const first = functions.GetKernelFunctionById(1);
    CVorn4KernelFunction* const second = functions.GetKernelFunctionById(2);
    CVorn4KernelFunction::CFunctionArray callees;
    ASSERT_EQ(main.GetCallees(callees), kSuccess);
    // The main program calls only body 7, and function 1 is found through it. The body itself is
    // not listed.
    EXPECT_THAT(std::vector(callees.begin(), callees.end()), ElementsAre(first));
    EXPECT_TRUE(first->IsRecursive());
    EXPECT_FALSE(main.GetCallSiteCount());
    // One call is in function 2, the other in body 7.
    EXPECT_EQ(first->GetCallSiteCount(), 2u);

    ASSERT_EQ(ComputeRegisterSummaries(functions, kernel.GetRegisterCount()), kSuccess);
    // These sets cover a function's own code without its callees. The predicate f31 counts as a
    // flag that is read.
    EXPECT_THAT(List(first->registers.writtenGeneral), ElementsAre(21));
    EXPECT_THAT(List(first->registers.readFlags), ElementsAre(31));
    EXPECT_THAT(List(second->registers.writtenGeneral), ElementsAre());
    EXPECT_THAT(List(second->registers.writtenFlags), ElementsAre(32));
    // The two call each other, so each may write what either writes: general register 21 and flag
    // 32, which share one numbering. The main program adds its own 20 and gets the rest through
    // body 7.
    for (const CVorn4KernelFunction* function : {first, second})
        EXPECT_THAT(List(function->registers.allWritten), ElementsAre(21, 32));
    EXPECT_THAT(List(main.registers.allWritten), ElementsAre(20, 21, 32));
}

} // namespace
} // namespace Dovr3D
