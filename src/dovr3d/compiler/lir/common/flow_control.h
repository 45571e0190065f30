// Ifs, loops, breaks and continues.
//
// An instruction names labels, never distances, and keeps them among its immediates:
//
//     IF_F, IF_FCMP, IF_ICMP, IF_UCMP   0: where the channels go that do not enter
//     IF_F from generation 7 on         1, too: where the whole if ends
//     ELSE                              0: where the whole if ends
//     ENDIF                             0: where the if or loop around it ends, or what follows
//     WHILE_F, FOR_ICMP                 0: behind the loop
//     ENDLOOP, ENDLOOP_F, ENDLOOP_UCMP  0: the loop's start
//     BREAK, BREAK_F                    0: where the innermost if or loop ends; 1: behind the loop
//     CONTINUE, CONTINUE_F              0: the same; 1: the loop's last instruction
//     forms ..._I, CASE                 0: what source 0 is compared with; 1: the label
//
// The forms ..._F are decided by a flag, which is fixed source 0. Immediates do not stand for
// sources here: a source that is compared keeps its register.
//
// This class serves generation 6; from generation 7 on a branch compares nothing, so only the forms
// with a flag exist.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/comparison_condition.h"
#include "dovr3d/compiler/lir/control_bases.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/modifier_bases.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn6CommonFlowControlInstruction
    : public CWithSourceModifiers<CVorn4LIRFlowControlInstruction, 2> {
public:
    struct SForm {
        // The size of each source that is compared.
        uint32_t registerCount = 1;
        bool isAlign16 = false;
    };

    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        ECommonOpcode opcode, uint32_t simdWidth, uint32_t registerCount,
        CVorn6CommonFlowControlInstruction*& out) {
        return Create(
            pool, descriptor, opcode, simdWidth, SForm{.registerCount = registerCount}, out);
    }
    // Makes branches for stages whose registers hold whole vectors: their sources and flag have a
    // swizzle.
    static uint32_t CreateAlign16(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        ECommonOpcode opcode, uint32_t simdWidth, CVorn6CommonFlowControlInstruction*& out) {
        return Create(pool, descriptor, opcode, simdWidth, SForm{.isAlign16 = true}, out);
    }
    CVorn6CommonFlowControlInstruction(
        CMultiPoolAllocator& pool, ECommonOpcode opcode, uint32_t simdWidth, const SForm& form)
        : CWithSourceModifiers(
              pool, EInstructionKind::FlowControl, static_cast<uint32_t>(opcode), simdWidth),
          form_(form) {}

    ECommonOpcode GetCommonOpcode() const { return static_cast<ECommonOpcode>(GetOpcode()); }
    bool IsAlign16() const { return form_.isAlign16; }

    // Sets what the branch tests; EComparison::None changes nothing.
    void SetConditionalModifier(EComparison comparison) {
        if (comparison != EComparison::None)
            comparison_ = comparison;
    }
    EComparison GetConditionalModifier() const { return comparison_; }
    // Makes the branch go one way for all channels: it is taken when the flag is set in each of
    // them.
    void SetAllChannels(bool isSet) { needsAllChannels_ = isSet; }
    bool IsAllChannels() const { return needsAllChannels_; }
    // For loop starts: not 0 marks a loop that the compiler put in, which the loop passes leave
    // alone.
    void SetLoopFlag(uint8_t flag) { loopFlag_ = flag; }
    uint8_t GetLoopFlag() const { return loopFlag_; }
    // Takes the flag from the component that the operand's swizzle picks first. Does nothing when
    // the operand's map has no registers.
    void SetFlagOperand(const STranslatedSource& operand); // No caller reaches this.

    bool IsIf() const override;
    bool IsElse() const override { return Is(ECommonOpcode::ELSE); }
    bool IsEndIf() const override { return Is(ECommonOpcode::ENDIF) || Is(ECommonOpcode::ENDFORK); }
    bool IsLoopStart() const override {
        return Is(ECommonOpcode::LOOP) || IsConditionalLoopStart();
    }
    bool IsLoopEnd() const override;
    bool IsBreak() const override { return Is(ECommonOpcode::BREAK) || Is(ECommonOpcode::BREAK_F); }
    bool IsContinue() const override {
        return Is(ECommonOpcode::CONTINUE) || Is(ECommonOpcode::CONTINUE_F);
    }
    bool IsJump() const override { return Is(ECommonOpcode::JMPI); }
    bool IsConditionalLoopStart() const override;
    bool IsCase() const override { return Is(ECommonOpcode::CASE); }
    bool CanFallThrough() const override;
    // ENDIFs have no jump target: they name a label, but no edge of the graph begins there.
    uint32_t GetJumpTargetCount() const override;
    uint32_t GetJumpTarget() const override;

    void SetPredicateInverse(bool isInverted) override { isPredicateInverted_ = isInverted; }
    bool IsPredicateInverted() const override { return isPredicateInverted_; }

    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
    virtual uint32_t GetFlagRegisterCount() const { return 1; }

    // Answers an encoder that already holds the opcode, the width and the channels of the
    // instruction.
    CVorn6EUInstructionEncoder& BeginInstruction(
        CVorn4CodeGeneratorContext& context, EUOpcode opcode) const;
    // Encodes the flag that decides the branch. Answers 2 when all channels must agree and the
    // hardware cannot test that.
    uint32_t SetBranchPredicate(CVorn6EUInstructionEncoder& encoder) const;

private:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        ECommonOpcode opcode, uint32_t simdWidth, const SForm& form,
        CVorn6CommonFlowControlInstruction*& out);

    void SetPredicate(CVorn6EUInstructionEncoder& encoder, EUPredicate ofVector) const;
    void SetComparedSource(const CVorn4CodeGeneratorContext& context,
        CVorn6EUInstructionEncoder& encoder, uint32_t source, EUType type) const;
    uint32_t EmitExit(CVorn4CodeGeneratorContext& context, EUOpcode opcode, bool hasFlag) const;
    uint32_t EmitFork(CVorn4CodeGeneratorContext& context) const;

    SForm form_;
    EComparison comparison_ = EComparison::None;
    bool isPredicateInverted_ = false;
    bool needsAllChannels_ = false;
    uint8_t loopFlag_ = 0;
};

class CVorn7CommonFlowControlInstruction final : public CVorn6CommonFlowControlInstruction {
public:
    using CVorn6CommonFlowControlInstruction::CVorn6CommonFlowControlInstruction;

    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
    uint32_t GetFlagRegisterCount() const override;
};

} // namespace Dovr3D
