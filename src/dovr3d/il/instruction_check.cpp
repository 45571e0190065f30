// The rules that every instruction keeps: which register files may stand where, with which
// modifiers and indices. Nothing behind the check looks at them again.

#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

namespace {

// Register files that may stand only in certain slots of certain opcodes have such a table: for
// each opcode one bit a slot.
using SlotTable = std::array<uint8_t, kShaderOpcodeSpace>;

enum ESlots : uint8_t {
    kSlot0 = 0x1,
    kSlot1 = 0x2,
    kSlot2 = 0x4,
    kSlot3 = 0x8,
    kAnySlot = 0xFF,
};

struct SSlotRule {
    EShaderOpcode first;
    EShaderOpcode last;
    uint8_t slots;

    constexpr SSlotRule(EShaderOpcode only, uint8_t allowed)
        : first(only), last(only), slots(allowed) {}
    constexpr SSlotRule(EShaderOpcode from, EShaderOpcode to, uint8_t allowed)
        : first(from), last(to), slots(allowed) {}
};

consteval SlotTable MakeSlotTable(std::initializer_list<SSlotRule> rules) {
    SlotTable table{};
    for (const SSlotRule& rule : rules) {
        for (uint32_t i = static_cast<uint32_t>(rule.first); i <= static_cast<uint32_t>(rule.last);
             ++i)
            table[i] = rule.slots;
    }
    return table;
}

using enum EShaderOpcode;

constexpr SlotTable kResourceSources = MakeSlotTable({
    {Load, ResourceInfoReciprocal, kSlot1},
    {SampleCount, SamplePosition, kSlot0},
    {LoadMultisampled, LodQuery, kSlot1},
    {BufferInfo, kSlot0},
    {SampleCompareGradient, kSlot1},
    {LoadRaw, kSlot1},
    {LoadStructured, kSlot2},
    {GatherCompare, kSlot1},
    {GatherOffset, GatherOffsetCompare, kSlot2},
    {MakePointer, kSlot0},
});
constexpr SlotTable kSamplerSources = MakeSlotTable({
    {Sample, SampleKill, kSlot2},
    {Gather, LodQuery, kSlot2},
    {SampleCompareGradient, kSlot2},
    {GatherCompare, kSlot2},
    {GatherOffset, GatherOffsetCompare, kSlot3},
});
// Where writable resources and the memory of thread groups and threads may stand.
constexpr SlotTable kMemorySources = MakeSlotTable({
    {Load, kSlot1},
    {ResourceInfo, ResourceInfoReciprocal, kSlot1},
    {LoadMultisampled, kSlot1},
    {BufferInfo, kSlot0},
    {LoadTyped, kSlot1},
    {LoadRaw, kSlot1},
    {LoadStructured, kSlot2},
    {MakePointer, kSlot0},
});
constexpr SlotTable kMemoryDestinations = MakeSlotTable({
    {LoadTyped, AtomicUnsignedMinimum, kSlot0},
    {CounterIncrement, FetchUnsignedMinimum, kSlot0 | kSlot1},
    {Append, kSlot0 | kSlot1},
});
constexpr SlotTable kPredicateSources = MakeSlotTable({
    {If, kSlot0},
    {ContinueIf, kSlot0},
    {BreakIf, kSlot0},
    {CallIf, kSlot0},
    {ReturnIf, kSlot0},
    {While, kSlot0},
    {EndDoIf, kSlot0},
    {FunctionReturnIf, kSlot0},
    {DiscardIf, kSlot0},
});
constexpr SlotTable kRasterizerSources = MakeSlotTable({{SampleCount, SamplePosition, kSlot0}});
constexpr SlotTable kPointerSources = MakeSlotTable({
    {Move, kAnySlot},
    {ConditionalSelect, kAnySlot & ~kSlot0},
    {PointerDifference, PointerCompare, kAnySlot},
    {PointerStore, PointerLoad, kAnySlot},
});
constexpr SlotTable kPointerDestinations = MakeSlotTable({
    {Move, kSlot0},
    {ConditionalSelect, kSlot0},
    {MakePointer, PointerAdd, kSlot0},
    {PointerStoreByte, PointerStore, kSlot0},
    {PointerLoad, kSlot0},
    {PointerFetchAdd, PointerFetchExclusiveOr, kSlot1},
});

constexpr bool MayStandIn(const SlotTable& table, EShaderOpcode opcode, uint32_t slot) {
    return slot < 8 && (table[static_cast<uint32_t>(opcode)] >> slot & 1);
}

// Whether the token is a register that can serve as an index: it reads one component.
template <class... Types>
constexpr bool IsIndexRegister(SSourceToken token, Types... allowedTypes) {
    constexpr uint32_t kForbidden = SSourceToken::kNegate | SSourceToken::kAbsolute |
                                    SSourceToken::kTexelOffsets | SSourceToken::kRelativeIndex;
    return ((token.GetType() == allowedTypes) || ...) && token.IsReplicating() &&
           !(token.bits & kForbidden);
}

constexpr bool IsSourceIndexRegister(SSourceToken token) {
    return IsIndexRegister(token, ERegisterType::Temporary, ERegisterType::Input,
        ERegisterType::ConstantBuffer, ERegisterType::DirectConstant);
}

constexpr uint32_t kModifiers = SSourceToken::kNegate | SSourceToken::kAbsolute;
constexpr uint32_t kFirstIndexAndOffsets =
    SSourceToken::kTexelOffsets | SSourceToken::kRelativeIndex | SSourceToken::kIndexOffset;

constexpr bool HasSign(ESourceDataType type) {
    using enum ESourceDataType;
    return type == Float || type == Signed || type == SignedShort || type == SignedByte ||
           type == Double;
}

bool IsDestinationAllowed(const CShaderInstruction& instruction, uint32_t slot) {
    const SDestinationToken token = instruction.GetDestinationOperand(slot);
    const EShaderOpcode opcode = instruction.GetOpcode();
    switch (token.GetType()) {
    case ERegisterType::Temporary:
    case ERegisterType::Output:
        return !token.HasRelativeIndex() ||
               IsIndexRegister(instruction.GetDestinationRelativeIndex(slot),
                   ERegisterType::Temporary, ERegisterType::Input);
    case ERegisterType::Predicate:
    case ERegisterType::Null:
    case ERegisterType::PatchFactor:
        return true;
    case ERegisterType::WritableResource:
    case ERegisterType::GroupMemory:
        return MayStandIn(kMemoryDestinations, opcode, slot);
    case ERegisterType::Pointer:
        return MayStandIn(kPointerDestinations, opcode, slot);
    default:
        return false;
    }
}

bool IsPredicateAllowed(SSourceToken token) {
    return token.GetType() == ERegisterType::Predicate &&
           !(token.bits & (SSourceToken::kAbsolute | kFirstIndexAndOffsets));
}

// Checks registers that hold values, in files that an index may reach into.
bool IsIndexableSourceAllowed(const CShaderInstruction& instruction, uint32_t slot) {
    const SSourceToken token = instruction.GetSourceOperand(slot);
    if ((token.bits & kModifiers) && !HasSign(instruction.GetSourceDataType(slot)))
        return false;
    if (token.HasSecondRelativeIndex() &&
        !IsSourceIndexRegister(instruction.GetSourceSecondRelativeIndex(slot)))
        return false;
    if (token.HasRelativeIndex() &&
        !IsSourceIndexRegister(instruction.GetSourceRelativeIndex(slot)))
        return false;
    if (token.GetType() != ERegisterType::ConstantBuffer)
        return true;
    // The second index picks the buffer; without one the register number does.
    return token.HasSecondRelativeIndex() ? token.number == 0 : !token.HasSecondIndexOffset();
}

// Checks samplers and resources: an index picks one of all of them, or there is no index.
bool IsBindingAllowed(const CShaderInstruction& instruction, uint32_t slot) {
    const SSourceToken token = instruction.GetSourceOperand(slot);
    constexpr uint32_t kForbidden = kModifiers | SSourceToken::kTexelOffsets |
                                    SSourceToken::kSecondRelativeIndex |
                                    SSourceToken::kSecondIndexOffset;
    if (token.bits & kForbidden)
        return false;
    if (!token.HasRelativeIndex())
        return !token.HasIndexOffset();
    return token.number == 0 && IsSourceIndexRegister(instruction.GetSourceRelativeIndex(slot));
}

bool IsImmediateAllowed(SSourceToken token) {
    return (token.number == 1 || token.number == 4) &&
           !(token.bits & (kModifiers | kFirstIndexAndOffsets)) &&
           (token.GetSwizzle() == SSourceToken::kIdentitySwizzle || token.IsReplicating());
}

bool IsSourceAllowed(const CShaderInstruction& instruction, uint32_t slot) {
    const SSourceToken token = instruction.GetSourceOperand(slot);
    // Most sources are plain registers: from one of the first three files, without index or
    // modifier.
    constexpr uint32_t kPlainBits = SSourceToken::kSwizzleMask | SOperandToken::kTypeMask;
    if (token.GetType() != ERegisterType::None && token.GetType() <= ERegisterType::Output &&
        !(token.bits & ~kPlainBits)) [[likely]]
        return true;
    const EShaderOpcode opcode = instruction.GetOpcode();
    switch (token.GetType()) {
    case ERegisterType::Temporary:
    case ERegisterType::Input:
    case ERegisterType::Output:
    case ERegisterType::ConstantBuffer:
    case ERegisterType::PatchConstant:
    case ERegisterType::OutputControlPoint:
    case ERegisterType::PatchFactor:
        return IsIndexableSourceAllowed(instruction, slot);
    case ERegisterType::Sampler:
        return MayStandIn(kSamplerSources, opcode, slot) && IsBindingAllowed(instruction, slot);
    case ERegisterType::Resource:
        // An index picks the resource when the shader runs; its dimension must be known before.
        return MayStandIn(kResourceSources, opcode, slot) && IsBindingAllowed(instruction, slot) &&
               (!token.HasRelativeIndex() || instruction.HasResourceDimension());
    case ERegisterType::DirectConstant: {
        const ESourceDataType type = instruction.GetSourceDataType(slot);
        const bool takesModifiers = type == ESourceDataType::Float ||
                                    type == ESourceDataType::Signed ||
                                    type == ESourceDataType::Double;
        return !(token.bits & kFirstIndexAndOffsets) &&
               (takesModifiers || !(token.bits & kModifiers));
    }
    case ERegisterType::Predicate:
        return MayStandIn(kPredicateSources, opcode, slot) && token.IsReplicating();
    case ERegisterType::Immediate:
        return IsImmediateAllowed(token);
    case ERegisterType::PrimitiveId:
    case ERegisterType::ControlPointId:
    case ERegisterType::ForkInstance:
    case ERegisterType::JoinInstance:
    case ERegisterType::SystemValue:
    case ERegisterType::GeometryInstance:
    case ERegisterType::PixelPair:
        return !(token.bits & kFirstIndexAndOffsets);
    case ERegisterType::Rasterizer:
        return MayStandIn(kRasterizerSources, opcode, slot) &&
               !(token.bits & (kModifiers | kFirstIndexAndOffsets));
    case ERegisterType::WritableResource:
    case ERegisterType::GroupMemory:
    case ERegisterType::ThreadMemory:
        return MayStandIn(kMemorySources, opcode, slot);
    case ERegisterType::ThreadId:
    case ERegisterType::ThreadGroupId:
    case ERegisterType::ThreadIdInGroup:
    case ERegisterType::ThreadIndexInGroup:
    case ERegisterType::Unused32:
        return true;
    case ERegisterType::Pointer:
        return MayStandIn(kPointerSources, opcode, slot);
    case ERegisterType::DebugValue:
        // A debug value has two components.
        return !(token.bits & (kModifiers | kFirstIndexAndOffsets)) && token.GetSelector(0) < 2 &&
               token.GetSelector(1) < 2;
    default:
        return false;
    }
}

} // namespace

bool CShaderInstruction::CheckRules() {
    const EShaderOpcode opcode = GetOpcode();
    bool isAllowed = true;
    if (HasComparisonFunction(opcode))
        isAllowed &= opcodeToken_.GetComparison() != EComparison::None;
    if (HasTestSelector(opcode))
        isAllowed &= opcodeToken_.GetTestSelector() != ETestSelector::None;

    const uint32_t destinationCount = GetDestinationOperandCount();
    for (uint32_t slot = 0; slot < destinationCount; ++slot)
        isAllowed &= IsDestinationAllowed(*this, slot);
    if (opcodeToken_.IsPredicated())
        isAllowed &= IsPredicateAllowed(predicate_);

    const bool hasParameters = HasSourceCount(opcode);
    const uint32_t sourceCount = GetSourceOperandCount();
    for (uint32_t slot = 0; slot < sourceCount; ++slot) {
        isAllowed &= IsSourceAllowed(*this, slot);
        if (hasParameters)
            isAllowed &= GetSourceParameter(slot) != 0;
        // Whoever reads an immediate ignores its swizzle.
        if (GetSourceOperand(slot).GetType() == ERegisterType::Immediate)
            sources_[slot].token.SetSwizzle(SSourceToken::kIdentitySwizzle);
    }
    return isAllowed;
}

} // namespace Dovr3D
