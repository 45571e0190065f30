// Turns the lines of one function into low-level instructions.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "support/lir_text/instruction_factory.h"
#include "support/lir_text/statement.h"

namespace lir_text {

// Labels from here on belong to the text's ifs, loops and calls; the text names smaller ones
// itself.
inline constexpr uint32_t kFirstOwnLabel = 1000;
inline constexpr uint32_t kFirstFunctionLabel = 20000;

// What the compiler's registers are where the text leaves them out.
inline constexpr uint32_t kThreadHeader = 0;
inline constexpr uint32_t kReturnAddresses = 1; // four functions keep theirs in it
inline constexpr uint32_t kReturnDistance = 2;

class CTranslator {
public:
    // Call targets must outlive the instructions; the caller keeps them.
    using CCallTargets = std::deque<std::vector<uint32_t>>;

    CTranslator(const STarget& target, Dovr3D::CVorn4LIRInstructionList& list,
        CCallTargets& callTargets, uint32_t& nextLabel)
        : target_(target), list_(list), callTargets_(callTargets), nextLabel_(nextLabel) {}

    // Answers a result word, and throws CSyntaxError for text that means nothing.
    uint32_t Translate(const SFunction& function);

private:
    // An if or a loop that is open.
    struct SRegion {
        bool isLoop = false;
        // Where channels wait that leave the region's code, and the if that names the place.
        uint32_t join = 0;
        Dovr3D::CVorn4LIRInstruction* condition = nullptr;
        uint32_t start = 0;
        uint32_t next = 0;
        uint32_t end = 0;
    };

    uint32_t Add(const SStatement& statement);
    uint32_t AddOpcode(const SStatement& statement);
    uint32_t AddPhi(const SStatement& statement);
    uint32_t AddInit(const SStatement& statement);
    uint32_t AddFlow(Dovr3D::ECommonOpcode opcode, const SStatement* statement,
        std::initializer_list<uint32_t> labels);
    uint32_t AddLabel(uint32_t label);
    uint32_t BeginElse();
    uint32_t CloseIf();
    uint32_t OpenLoop(const SStatement* condition);
    uint32_t CloseLoop(const SStatement& statement);
    uint32_t AddExit(const SStatement& statement);
    uint32_t AddFunction(
        Dovr3D::ECommonOpcode opcode, uint32_t number, std::initializer_list<uint32_t> immediates);
    uint32_t AddCall(const SStatement& statement);
    uint32_t AddReturn();
    uint32_t AddInterfaceCall(const SStatement& statement);

    void FillOperands(const SStatement& statement, Dovr3D::CVorn4LIRInstruction& instruction);
    uint32_t TakeLabel() { return nextLabel_++; }

    const STarget& target_;
    Dovr3D::CVorn4LIRInstructionList& list_;
    CCallTargets& callTargets_;
    uint32_t& nextLabel_;
    const SFunction* function_ = nullptr;
    std::vector<SRegion> regions_;
};

} // namespace lir_text
