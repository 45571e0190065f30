// Turns the label numbers that the emitters left in jumps into distances.
#include <initializer_list>
#include <span>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

class CLabelResolver {
public:
    CLabelResolver(const CVorn4CodeGeneratorContext& context, std::span<SEUInstruction> code)
        : context_(context), code_(code),
          generation_(context.GetPlatformDescriptor().renderCoreGeneration) {}

    uint32_t Resolve(uint32_t index) {
        using enum EUOpcode;
        const auto opcode = code_[index].Get<EUOpcode>(EUField::kOpcode);
        const bool isVorn6 = generation_ == kGeneration6;
        const SEUField nearField = isVorn6 ? EUField::kJumpCount : EUField::kJumpTarget;
        switch (opcode) {
        case Jmpi:
            return ResolveSkip(index);
        case Else:
        case Case:
        case While:
        case Fork:
            return ResolveField(index, nearField);
        case Endif:
            return ResolveField(index, nearField, {Else});
        case If:
            return isVorn6 ? ResolveField(index, nearField) : ResolveBoth(index, {}, {});
        case Break:
            return isVorn6 ? ResolveBoth(index, {While, Else, Endif}, {})
                           : ResolveBoth(index, {While, Else, Endif}, {While});
        case Cont:
            return ResolveBoth(index, {While, Else, Endif}, {});
        case Call:
            return ResolveField(index, EUField::kJumpTarget);
        case Brc:
            return ResolveBranch(index);
        default:
            return kSuccess;
        }
    }

private:
    // The opcodes at which a jump's channels meet. A label stands behind the instruction that ends
    // a block; if that is one of these, the jump goes to the instruction rather than past it.
    using CMeetingPoints = std::initializer_list<EUOpcode>;

    uint32_t FindDistance(
        uint32_t index, uint32_t label, CMeetingPoints meetingPoints, int32_t& distance) const {
        const uint32_t result = context_.GetLabelDistance(label, index, distance);
        if (!Succeeded(result))
            return result;
        const uint32_t last = index + distance / kNativeInstructionUnits - 1;
        if (last < code_.size()) {
            for (EUOpcode opcode : meetingPoints) {
                if (code_[last].Get<EUOpcode>(EUField::kOpcode) == opcode)
                    distance -= kNativeInstructionUnits;
            }
        }
        return context_.IsJumpInRange(distance) ? kSuccess : kInvalidRequest;
    }

    uint32_t ResolveField(uint32_t index, SEUField field, CMeetingPoints meetingPoints = {}) {
        int32_t distance;
        const uint32_t result =
            FindDistance(index, code_[index].Get(field), meetingPoints, distance);
        if (Succeeded(result))
            code_[index].Set(field, static_cast<uint16_t>(distance));
        return result;
    }

    uint32_t ResolveBoth(uint32_t index, CMeetingPoints nearPoints, CMeetingPoints farPoints) {
        const uint32_t result = ResolveField(index, EUField::kJumpTarget, nearPoints);
        return Succeeded(result) ? ResolveField(index, EUField::kUpdateTarget, farPoints) : result;
    }

    // Resolves a "jmpi", whose distance counts from the instruction behind it. One without a label
    // has its distance already. No caller reaches this: generation 7.5 may count bytes.
    uint32_t ResolveSkip(uint32_t index) {
        // This bit asks for the instruction after the one at the label.
        constexpr SEUField kSkipsOne = {3, 31, 31};
        SEUInstruction& jump = code_[index];
        int32_t distance;
        if (!Succeeded(
                context_.GetLabelDistance(jump.Get(EUField::kJumpTarget), index + 1, distance)))
            return kSuccess;
        if (jump.Get(kSkipsOne))
            distance += kNativeInstructionUnits;
        if (!context_.IsJumpInRange(distance))
            return kInvalidRequest;
        jump.Set(EUField::kJumpTarget, static_cast<uint16_t>(distance));
        jump.Set(kSkipsOne, 0);
        return kSuccess;
    }

    // Resolves a "brc", which has its distances in itself or in a register. When they are in a
    // register, a "mov" before it loads the label, which is replaced there.
    uint32_t ResolveBranch(uint32_t index) {
        const auto file = code_[index].Get<EURegisterFile>(EUField::kSourceRegisterFile[0]);
        if (file == EURegisterFile::Immediate)
            return ResolveBoth(index, {}, {});
        SEUInstruction* load = file == EURegisterFile::General ? FindLoad(index) : nullptr;
        if (!load)
            return kInvalidRequest;
        int32_t distance;
        const uint32_t result = FindDistance(index, load->Get(EUField::kImmediate), {}, distance);
        if (!Succeeded(result))
            return result;
        if (generation_ == kGeneration7) {
            load->Set(EUField::kJumpTarget, static_cast<uint16_t>(distance));
            load->Set(EUField::kUpdateTarget, static_cast<uint16_t>(distance));
        } else {
            load->Set(EUField::kImmediate, distance * int32_t{kCompactInstructionSize});
        }
        return kSuccess;
    }

    // Finds the last instruction before the branch that writes its source. Answers null unless that
    // is a "mov" of an immediate.
    SEUInstruction* FindLoad(uint32_t branch) const {
        const uint32_t reg = code_[branch].Get(EUField::kSourceRegister[0]);
        const uint32_t subRegister = code_[branch].Get(EUField::kSourceSubRegister[0]);
        for (uint32_t index = branch; index-- > 0;) {
            SEUInstruction& load = code_[index];
            if (IsThreeSource(load.Get<EUOpcode>(EUField::kOpcode)) ||
                load.Get<EURegisterFile>(EUField::kDestinationRegisterFile) !=
                    EURegisterFile::General ||
                load.Get(EUField::kDestinationRegister) != reg ||
                load.Get(EUField::kDestinationSubRegister) != subRegister)
                continue;
            const bool isLoad = load.Get<EUOpcode>(EUField::kOpcode) == EUOpcode::Mov &&
                                load.Get<EUType>(EUField::kDestinationType) == EUType::UD &&
                                load.Get<EUType>(EUField::kSourceType[0]) == EUType::UD &&
                                load.Get<EURegisterFile>(EUField::kSourceRegisterFile[0]) ==
                                    EURegisterFile::Immediate;
            return isLoad ? &load : nullptr;
        }
        return nullptr;
    }

    const CVorn4CodeGeneratorContext& context_;
    const std::span<SEUInstruction> code_;
    const uint32_t generation_;
};

} // namespace

uint32_t CVorn4CodeGeneratorContext::GetLabelDistance(
    uint32_t label, uint32_t index, int32_t& distance) const {
    uint32_t target = index;
    const bool isKnown = labels_.Get(label, target);
    distance = static_cast<int32_t>(target - index) * kNativeInstructionUnits;
    return isKnown ? kSuccess : kInvalidRequest;
}

uint32_t CVorn4CodeGeneratorContext::ResolveLabels() {
    const std::span<SEUInstruction> code = GetInstructions();
    CLabelResolver resolver(*this, code);
    if (code.empty())
        return GetInstructionCount() ? kOutOfMemory : kInvalidRequest;
    uint32_t result = kSuccess;
    for (uint32_t index = 0; index < code.size() && Succeeded(result); ++index)
        result = resolver.Resolve(index);
    return result;
}

} // namespace Dovr3D
