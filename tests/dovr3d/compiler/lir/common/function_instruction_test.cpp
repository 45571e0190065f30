/*
 * Runs calls, returns and jumps into function bodies on the simulator and compares registers with
 * values worked out in the tests. CCallingKernel gathers the code: it creates, fills, emits and
 * releases one instruction at a time, and its raw adds on r20 show which way a channel went. Jumps
 * may name labels that are added later, so ResolveLabels has to follow the last AddLabel and
 * precede the run. The last two tests emit nothing; they check how a return loses its register and
 * how a virtual call keeps its list of functions.
 */
#include "dovr3d/compiler/lir/common/function_instruction.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/backend/codegen/channel_parallel_context.h"
#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::Each;

using CFunction = CVorn6CommonFunctionInstruction;

// Emits control instructions and, between them, arithmetic on r20: a value in each channel.
class CCallingKernel {
public:
    CCallingKernel(uint32_t generation, uint32_t width)
        : generation_(generation), width_(width), kernel_(generation, width),
          encoder_(kernel_->GetAlign1Encoder()) {}

    CTestKernel& GetKernel() { return kernel_; }

    // Answers the instruction before it emits, so that the caller can fill its operands.
    template <class Fill>
    void Emit(ECommonOpcode opcode, std::initializer_list<uint32_t> immediates, Fill fill) {
        CFunction* instruction;
        ASSERT_EQ(CFunction::Create(
                      pool_, PlatformOf(generation_), opcode, width_, width_ / 8, 0, instruction),
            kSuccess);
        SetImmediates(*instruction, immediates);
        // The operands must be complete before EmitCode reads them. fill may not keep the
        // reference, since the instruction is released below.
        fill(*instruction);
        EXPECT_EQ(instruction->EmitCode(*kernel_), kSuccess);
        instruction->Release();
    }
    void EmitFlow(ECommonOpcode opcode, std::initializer_list<uint32_t> immediates) {
        CVorn6CommonFlowControlInstruction* instruction;
        ASSERT_EQ(CVorn6CommonFlowControlInstruction::Create(
                      pool_, PlatformOf(generation_), opcode, width_, width_ / 8, instruction),
            kSuccess);
        SetImmediates(*instruction, immediates);
        EXPECT_EQ(instruction->EmitCode(*kernel_), kSuccess);
        instruction->Release();
    }
    void AddLabel(uint32_t label) { EXPECT_EQ(kernel_->AddLabel(label), kSuccess); }

    void Add(int32_t value) {
        encoder_.Begin(EUOpcode::Add, width_);
        encoder_.SetDestination(EURegisterFile::General, 20, 0, EUType::D);
        encoder_.SetSource(0, EURegisterFile::General, 20, 0, EUType::D);
        encoder_.SetImmediateSource(1, uint32_t(value), EUType::D);
        kernel_.Add();
    }
    // Sets the flag in the channels whose r20 is greater than value; the null register takes the
    // result. An IF_F emitted behind it reads that flag.
    void CompareWith(int32_t value) {
        encoder_.Begin(EUOpcode::Cmp, width_);
        encoder_.SetConditionalModifier(EUCondition::Greater);
        encoder_.SetDestination(EURegisterFile::Architecture, EURegister::kNull, 0, EUType::D);
        encoder_.SetSource(0, EURegisterFile::General, 20, 0, EUType::D);
        encoder_.SetImmediateSource(1, uint32_t(value), EUType::D);
        kernel_.Add();
    }
    void EndThread() {
        constexpr uint32_t kEndOfThread = 0x82000010;
        encoder_.Begin(EUOpcode::Send, 8);
        encoder_.SetMessageSource(16, EUType::UD);
        encoder_.SetImmediateSource(1, kEndOfThread, EUType::UD);
        kernel_.Add();
    }

private:
    static void SetImmediates(
        CVorn4LIRInstruction& instruction, std::initializer_list<uint32_t> immediates) {
        uint32_t index = 0;
        for (uint32_t immediate : immediates)
            instruction.SetImmediate(index++, immediate);
    }

    const uint32_t generation_;
    const uint32_t width_;
    CLIRPool pool_;
    CTestKernel kernel_;
    // Refers into kernel_, so it must be declared after it: members are initialised in the order
    // of their declaration.
    CVorn6EUInstructionEncoder_Align1& encoder_;
};

constexpr struct {
    uint32_t generation;
    uint32_t width;
} kKernels[] = {{kGeneration6, 8}, {kGeneration6, 16}, {kGeneration7, 8}, {kGeneration7, 16},
    {kGeneration7_5, 8}, {kGeneration7_5, 16}};

// Some channels call, some of those return early, and the others call on.
TEST(FunctionInstructions, TakeEachChannelToTheFunctionAndBack) {
    constexpr uint32_t kOuter = 100, kInner = 101;
    constexpr uint32_t kStack = 40, kStackPointer = 42;
    constexpr uint32_t kSoftwareStack = CFunction::kSoftwareStack;
    // The same way in plain C++. 1 passes through both functions as 2, 12 and 112 and ends as
    // 1112. 6 becomes 7, returns early and ends as 1007. 0 does not call and ends as 1000.
    const auto compute = [](int32_t value) {
        if (value > 0) {
            value += 1;
            if (value <= 5)
                value = value + 10 + 100;
        }
        return value + 1000;
    };

    for (const auto& [generation, width] : kKernels) {
        for (const bool hasStack : {true, false}) {
            SCOPED_TRACE(testing::Message() << "generation " << generation << ", width " << width
                                            << (hasStack ? ", stack" : ", registers"));
            CCallingKernel kernel(generation, width);
            // Each function has its own place for the return address when there is no stack.
            const auto emitCall = [&](uint32_t function) {
                // The immediates are the function's label and the place for the return address.
                // Without a stack that place is 0 for kOuter and 2 for kInner; they must differ,
                // because kOuter's address is still needed after kInner returns. The source
                // register is then r40 itself instead of the pointer in r42.
                kernel.Emit(CALL, {function, hasStack ? kSoftwareStack : 2 * (function - kOuter)},
                    [&](CFunction& call) {
                        call.SourceRegisters(0)[0] = hasStack ? kStackPointer : kStack;
                    });
            };
            const auto emitReturn = [&](uint32_t function) {
                kernel.Emit(RET, {hasStack ? kSoftwareStack : 2 * (function - kOuter)},
                    [&](CFunction& call) {
                        call.SourceRegisters(0)[0] = hasStack ? kStackPointer : kStack;
                    });
            };
            // Points r42 at a stack that begins at r40, which has to happen before the first call
            // uses it.
            if (hasStack) {
                kernel.Emit(SETIPSTACK, {kStack},
                    [&](CFunction& start) { start.SourceRegisters(0)[0] = kStackPointer; });
            }
            kernel.CompareWith(0);
            kernel.EmitFlow(IF_F, {1, 1});
            emitCall(kOuter);
            kernel.AddLabel(1);
            kernel.EmitFlow(ENDIF, {2});
            kernel.AddLabel(2);
            kernel.Add(1000);
            // Without this the thread would run on into the body of kOuter.
            kernel.EndThread();

            kernel.AddLabel(kOuter);
            kernel.Emit(FUNC, {}, [](CFunction&) {});
            kernel.Add(1);
            kernel.CompareWith(5);
            // Channels above 5 return here while the others go on to kInner. Those that have left
            // must stay untouched by the adds below until the rest are back.
            kernel.EmitFlow(IF_F, {3, 3});
            emitReturn(kOuter);
            kernel.AddLabel(3);
            kernel.EmitFlow(ENDIF, {4});
            kernel.AddLabel(4);
            emitCall(kInner);
            kernel.Add(100);
            emitReturn(kOuter);

            kernel.AddLabel(kInner);
            kernel.Emit(FUNC, {}, [](CFunction&) {});
            kernel.Add(10);
            emitReturn(kInner);
            ASSERT_EQ(kernel.GetKernel()->ResolveLabels(), kSuccess);

            eu::CMachine machine(generation, width);
            std::vector<int32_t> values(width), expected(width);
            for (uint32_t channel = 0; channel < width; ++channel) {
                // 5 and 16 have no common factor, so 16 channels get each value from -4 to 11
                // once. Eight channels get -4, 1, 6, 11, 0, 5, 10 and -1, which still covers all
                // three ways.
                values[channel] = int32_t(channel * 5 % 16) - 4;
                expected[channel] = compute(values[channel]);
            }
            machine.Set(eu::R(20), values);
            // Channel 0 is off: the stack must not depend on it.
            machine.SetChannels((1u << width) - 2);
            // A channel that is off does not get the final 1000 either, so it has to keep its -4.
            expected[0] = values[0];
            ASSERT_TRUE(machine.Run(kernel.GetKernel().GetCode()));
            EXPECT_EQ(machine.Get<int32_t>(eu::R(20), width), expected);
        }
    }
}

TEST(FunctionInstructions, KeepTheStackPointerInItsHalfOfARegister) {
    const CTestAdapter adapter;
    CVorn7ChannelParallelCodeGeneratorContext* context;
    ASSERT_EQ(CVorn7ChannelParallelCodeGeneratorContext::Create(
                  {adapter.GetFlags(), PlatformOf(kGeneration7), MakeTestCaps(), {}}, context),
        kSuccess);
    CTestKernel kernel(context, EKernelKind::Geometry, 4);
    CLIRPool pool;
    CFunction* start;
    ASSERT_EQ(
        CFunction::Create(pool, PlatformOf(kGeneration7), SETIPSTACK, 4, 1, 0, start), kSuccess);
    // The numbers count half registers of 16 bytes here: 81 is the upper half of r40, at byte 40 *
    // 32 + 16, and 85 the upper half of r42. The pointer therefore lands in element 4, and the
    // lower half of r42 must stay zero.
    start->SetImmediate(0, 81);
    start->SourceRegisters(0)[0] = 85;
    EXPECT_EQ(start->EmitCode(*kernel), kSuccess);
    start->Release();

    eu::CMachine machine(kGeneration7, 8);
    ASSERT_TRUE(machine.RunFragment(kernel.GetCode()));
    EXPECT_THAT(machine.Get<uint32_t>(eu::R(42)),
        testing::ElementsAre(0, 0, 0, 0, 40 * 32 + 16 + 8, 0, 0, 0));
}

// ---- Functions behind an interface

TEST(FunctionInstructions, ReachOneOfSeveralBodies) {
    constexpr uint32_t kBodies = 3, kBehind = 9, kDistance = 30, kReturn = 31;
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        for (const bool usesRegister : {true, false}) {
            CCallingKernel kernel(generation, 8);
            std::vector<int32_t> distances;
            kernel.Emit(VFUNC_CALL, {3, 5},
                [&](CFunction& call) { call.SourceRegisters(0)[0] = kDistance; });
            for (uint32_t body = 0; body < kBodies; ++body) {
                const auto instructions = int32_t(kernel.GetKernel().GetCode().size());
                // The size counts what stands before this body, so it has to be read before
                // VFUNC_BODY is emitted. Generation 7 counts 2 for an instruction and 7.5 counts
                // 16: three instructions before a body would make 6 or 48.
                distances.push_back(instructions * (generation == kGeneration7 ? 2 : 16));
                kernel.Emit(VFUNC_BODY, {}, [](CFunction&) {});
                kernel.Add(10 << body);
                // The last body needs no return, as kBehind follows it directly.
                if (body == kBodies - 1)
                    break;
                // The return must reach kBehind both with a register of its own and with its
                // written slot removed.
                kernel.Emit(VFUNC_RET, {kBehind}, [&](CFunction& back) {
                    if (usesRegister)
                        back.DestinationRegisters(0)[0] = kReturn;
                    else
                        EXPECT_EQ(back.RemoveWrittenSlot(0), kSuccess);
                });
            }
            kernel.AddLabel(kBehind);
            kernel.Add(1);
            ASSERT_EQ(kernel.GetKernel()->ResolveLabels(), kSuccess);
            // One kernel serves all bodies, and only the distance in r30 changes between runs. r20
            // starts at zero, so the results are 11, 21 and 41; running on from the first body
            // into the second would give 31.
            for (uint32_t body = 0; body < kBodies; ++body) {
                eu::CMachine machine(generation, 8);
                machine.SetElement(eu::R(kDistance), 0, distances[body]);
                ASSERT_TRUE(machine.RunFragment(kernel.GetKernel().GetCode()));
                EXPECT_THAT(machine.Get<int32_t>(eu::R(20)), Each((10 << body) + 1));
            }
        }
    }
}

TEST(FunctionInstructions, ReturnWithoutARegisterWhenTheWayIsShort) {
    // The two sides of the limit: at 1365 Simplify drops the return register, at 1366 it keeps it.
    for (const uint32_t span : {1365u, 1366u}) {
        CLIRPool pool;
        CFunction* created;
        ASSERT_EQ(CFunction::Create(pool, PlatformOf(kGeneration7_5), VFUNC_RET, 8, 1, 0, created),
            kSuccess);
        // The cast relies on Create choosing this class for generation 7.5.
        auto& back = static_cast<CVorn7CommonFunctionInstruction&>(*created);
        back.DestinationRegisters(0)[0] = 50;
        EXPECT_TRUE(back.IsFixedRegisterWrittenSlot(0));
        back.SetReturnSpan(span);
        CVorn4SSAMappingTable table(100);
        table.SetActive(true);
        // The table must know r50 before Simplify runs. When the written slot goes, the entry has
        // to go with it, or the table would name an instruction that no longer writes r50.
        ASSERT_EQ(back.AddToSSAMappingTable(table), kSuccess);

        CVorn4LIRInstruction* replacement;
        CVorn4RegImmedMap known;
        EXPECT_EQ(back.Simplify(replacement, table, known), kSuccess);
        const bool isShort = span == 1365;
        EXPECT_EQ(back.GetDestinationCount(), isShort ? 0 : 1);
        EXPECT_EQ(back.IsFixedRegisterWrittenSlot(0), !isShort);
        EXPECT_EQ(table.GetInstruction(50), isShort ? nullptr : &back);
        back.Release();
    }
}

TEST(FunctionInstructions, KnowWhichFunctionsACallMayReach) {
    constexpr uint32_t kFunctions[] = {4, 5};
    for (const ECommonOpcode opcode : {VFUNC_CALL, VFUNC_CALL_2, VFUNC_BODY, CALL}) {
        CLIRPool pool;
        CFunction* call;
        ASSERT_EQ(
            CFunction::Create(pool, PlatformOf(kGeneration7), opcode, 8, 1, 0, call), kSuccess);
        const uint32_t expected = call->IsVirtualCall() ? kSuccess : kInvalidRequest;
        // IsVirtualCall decides whether a list is accepted. A null list is refused for each opcode
        // and leaves the earlier list in place. GetCallTarget answers the very pointer that was
        // passed in, so the array is not copied and has to outlive the instruction.
        EXPECT_EQ(call->SetCallTarget({2, kFunctions}), expected);
        EXPECT_EQ(call->SetCallTarget({2, nullptr}), kInvalidRequest);
        CVorn4LIRInstruction::SCallTargets targets;
        EXPECT_EQ(call->GetCallTarget(targets), expected);
        EXPECT_EQ(targets.functions, call->IsVirtualCall() ? kFunctions : nullptr);
        call->Release();
    }
    CLIRPool pool;
    CFunction* call;
    // On generation 6 the refusal comes at creation.
    EXPECT_EQ(CFunction::Create(pool, PlatformOf(kGeneration6), VFUNC_CALL, 8, 1, 0, call),
        kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
