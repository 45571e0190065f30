// What the compiler knows about one loop before it unrolls it: where it begins and ends, how often
// it runs, and its induction variables, the components of temporaries that change by a constant
// step each time or follow from one that does.
//
// The compiler creates one object for each loop, walks over the instructions once, front to back,
// and fills in what it sees; this class recognises the steps and computes the trip count. It owns
// its variables, which stay where they are until FinishInductionVariables.
#pragma once

#include <cstdint>
#include <optional>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/linked_list.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/il/instruction_list.h"

namespace Dovr3D {

// A value that an instruction names: an immediate, a constant, an element of a constant buffer, or
// nothing that is known.
struct SLoopValue {
    SSourceToken token{};
    uint32_t value = 0;       // when the token is an immediate
    uint32_t indexOffset = 0; // when it is an element of a constant buffer

    static SLoopValue FromImmediate(uint32_t value) {
        return {{ERegisterType::Immediate, 1}, value};
    }
    bool IsImmediate() const { return token.GetType() == ERegisterType::Immediate; }
};

struct SShaderLoopInductionVar {
    uint32_t reg = UINT32_MAX;
    uint32_t component = 0;
    bool isValid = true;
    // How many instructions define the variable in each pass, and which one does if it is the only
    // one.
    uint32_t definitionCount = 0;
    uint32_t definitionIndex = UINT32_MAX;
    // One of Float, Signed and Unsigned.
    ESourceDataType dataType = ESourceDataType::None;
    SLoopValue start{};
    // For the counter, what the loop's test compares it with; for the others their value after the
    // last pass.
    SLoopValue bound{};
    // What is added in each pass. For a variable that follows from another, the constant in its
    // definition.
    uint32_t step = 0;
    // Set for the counter alone: the comparison that leaves the loop, and which outcome does.
    EComparison comparison = EComparison::None;
    ETestSelector testSelector = ETestSelector::None;
    // For a variable that follows from another: `base` is that one, and `opcode` says how. Move
    // makes a copy, the others add the step or divide by it.
    const SShaderLoopInductionVar* base = nullptr;
    EShaderOpcode opcode = EShaderOpcode::None;
};

// Where a loop has its parts, as numbers of instructions (UINT32_MAX while there is none), and what
// its body holds.
struct SLoopFacts {
    uint32_t startIndex = UINT32_MAX;
    uint32_t stepIndex = UINT32_MAX; // the loop's end, if that steps the counter itself
    uint32_t endIndex = UINT32_MAX;
    uint32_t exitIndex = UINT32_MAX; // where the loop is left
    uint32_t testIndex = UINT32_MAX; // the comparison that the exit depends on

    bool isRepeat = false;
    bool hasExitTest = false; // it ends when its counter says so and not before
    bool hasTopLevelBreak = false;
    bool hasNestedLoop = false;
    bool hasControlFlow = false;
    bool hasBreak = false;
    bool hasContinue = false;
    bool hasCall = false;
    bool hasInterfaceCall = false;
    bool runsOnce = false; // or not at all
    bool readsCounter = false;
    bool indexesWithInductionVar = false;
    // What the compiler has decided to do with the loop.
    bool isToBeUnrolled = false;
    bool isToBeUnrolledPartially = false;
};

class CShaderLoopInformation : public Ktl::CObject<CAllocator> {
public:
    using CInductionVars = Ktl::CLinkedList<SShaderLoopInductionVar, CAllocator>;

    // `temporaryCount` is that of the shader.
    static uint32_t Create(uint32_t temporaryCount, CShaderLoopInformation*& out) {
        return CreateObject(out, temporaryCount);
    }
    explicit CShaderLoopInformation(uint32_t temporaryCount) : temporaryCount_(temporaryCount) {
        counter_.isValid = false;
    }
    uint32_t Initialize();

    SLoopFacts& GetFacts() { return facts_; }
    const SLoopFacts& GetFacts() const { return facts_; }

    // Describes the variable that the exit test reads. Invalid until the compiler has found it.
    SShaderLoopInductionVar& GetCounter() { return counter_; }
    const SShaderLoopInductionVar& GetCounter() const { return counter_; }
    // All induction variables but the counter.
    const CInductionVars& GetInductionVars() const { return inductionVars_; }
    // Finds the counter or another induction variable; null when the component is none.
    SShaderLoopInductionVar* FindInductionVar(uint32_t reg, uint32_t component);
    void InvalidateInductionVars();

    // The components that the body has written so far, four bits for each temporary. A component
    // that is in here can't become an induction variable any more.
    Ktl::CBitSet<CAllocator>& GetWrittenComponents() { return writtenComponents_; }

    // The components that an instruction made or kept induction variables.
    struct SStep {
        uint32_t reg = UINT32_MAX;
        uint32_t mask = 0;
    };
    // Called for each instruction that runs in every pass, once the counter is valid.
    uint32_t RecognizeInductionStep(
        const CShaderInstruction& instruction, uint32_t index, SStep& step);

    // Called at the end of the loop, in this order.
    void ComputeTripCount();
    uint32_t FinishInductionVariables(const CShaderInstructionList& instructions);
    // How often the body runs, if that is known.
    std::optional<uint32_t> GetTripCount() const { return tripCount_; }

private:
    bool IsFreeComponent(uint32_t reg, uint32_t component) const {
        return !writtenComponents_.IsSet(reg * 4 + component);
    }
    uint32_t AddInductionVar(const SShaderLoopInductionVar& variable, SStep& step);
    // Adds a variable for each component of the destination that can be one. `constantSlot` is the
    // source that holds the constant; a copy has none.
    uint32_t AddDependentVars(const CShaderInstruction& instruction, uint32_t index,
        const SShaderLoopInductionVar& base, uint32_t constantSlot, SStep& step);
    void StepCounter(uint32_t constant, uint32_t index, SStep& step);
    uint32_t RecognizeMove(const CShaderInstruction& instruction, uint32_t index, SStep& step);
    uint32_t RecognizeAdd(const CShaderInstruction& instruction, uint32_t index, SStep& step);
    uint32_t RecognizeDivide(const CShaderInstruction& instruction, uint32_t index, SStep& step);
    uint32_t FindInitialValue(
        const CShaderInstructionList& instructions, SShaderLoopInductionVar& variable) const;

    uint32_t temporaryCount_;
    SLoopFacts facts_;
    SShaderLoopInductionVar counter_;
    CInductionVars inductionVars_;
    Ktl::CBitSet<CAllocator> writtenComponents_;
    std::optional<uint32_t> tripCount_;
};

} // namespace Dovr3D
