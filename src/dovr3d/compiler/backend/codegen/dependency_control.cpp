// Tells the GPU where a write need not wait for the one before it, and brings atomic sends
// together.
#include <algorithm>
#include <span>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

using CLabels = Ktl::CHashTable<uint32_t, uint32_t, CAllocator>;

constexpr uint32_t kRegisterSize = 32;

struct SRegisterSpan {
    EURegisterFile file;
    uint32_t first;
    uint32_t last; // the last register that belongs to the span

    bool operator==(const SRegisterSpan&) const = default;
    bool Overlaps(const SRegisterSpan& other) const {
        return file == other.file && first <= other.last && other.first <= last;
    }
};

// ---- The operands of an instruction with at most two sources, unless they are addressed
// indirectly

uint32_t GetChannels(const SEUInstruction& instruction) {
    return 1u << instruction.Get(EUField::kExecutionSize);
}

SRegisterSpan MakeSpan(const SEUInstruction& instruction, EURegisterFile file, uint32_t reg,
    uint32_t offset, uint32_t elements, EUType type) {
    // In Align16 instructions the lower bits of the offset are a mask or a swizzle.
    if (instruction.Get(EUField::kAccessMode))
        offset &= kRegisterSize / 2;
    const uint32_t size = elements * (type == EUType::DF ? 8 : ElementOffset(1, type));
    return {file, reg, reg + (offset + size - 1) / kRegisterSize};
}

SRegisterSpan GetDestination(const SEUInstruction& instruction) {
    const uint32_t stride =
        instruction.Get(EUField::kAccessMode)
            ? 1
            : DecodeStride(instruction.Get(EUField::kDestinationHorizontalStride));
    return MakeSpan(instruction, instruction.Get<EURegisterFile>(EUField::kDestinationRegisterFile),
        instruction.Get(EUField::kDestinationRegister),
        instruction.Get(EUField::kDestinationSubRegister),
        (GetChannels(instruction) - 1) * stride + 1,
        instruction.Get<EUType>(EUField::kDestinationType));
}

SRegisterSpan GetSource(const SEUInstruction& instruction, uint32_t source) {
    const uint32_t channels = GetChannels(instruction);
    uint32_t elements = channels;
    if (!instruction.Get(EUField::kAccessMode)) {
        const uint32_t width =
            std::min(1u << instruction.Get(EUField::kSourceWidth[source]), channels);
        elements =
            (channels / width - 1) *
                DecodeStride(instruction.Get(EUField::kSourceVerticalStride[source])) +
            (width - 1) * DecodeStride(instruction.Get(EUField::kSourceHorizontalStride[source])) +
            1;
    }
    return MakeSpan(instruction,
        instruction.Get<EURegisterFile>(EUField::kSourceRegisterFile[source]),
        instruction.Get(EUField::kSourceRegister[source]),
        instruction.Get(EUField::kSourceSubRegister[source]), elements,
        instruction.Get<EUType>(EUField::kSourceType[source]));
}

bool MayRead(const SEUInstruction& instruction, const SRegisterSpan& registers) {
    for (const uint32_t source : {0u, 1u}) {
        const auto file = instruction.Get<EURegisterFile>(EUField::kSourceRegisterFile[source]);
        if (file == registers.file && (instruction.Get(EUField::kSourceIndirect[source]) ||
                                          GetSource(instruction, source).Overlaps(registers)))
            return true;
    }
    return false;
}

// ---- Pairs of writes

// Whether an instruction writes a known general register in all channels that run, and takes as
// long as any other such instruction.
bool IsPlainWrite(const SEUInstruction& instruction) {
    const auto opcode = instruction.Get<EUOpcode>(EUField::kOpcode);
    return !IsSend(opcode) && opcode != EUOpcode::Math && !IsThreeSource(opcode) &&
           !instruction.Get(EUField::kPredicate) &&
           !instruction.Get(EUField::kDestinationIndirect) &&
           instruction.Get<EURegisterFile>(EUField::kDestinationRegisterFile) ==
               EURegisterFile::General;
}

// Whether the second instruction may write while the first one's result is still on its way.
bool AreIndependentWrites(const SEUInstruction& first, const SEUInstruction& second) {
    constexpr SEUField kEqualFields[] = {EUField::kDestinationRegister, EUField::kNoMask,
        EUField::kCompressionControl, EUField::kExecutionSize, EUField::kNibbleControl};
    for (const SEUField field : kEqualFields) {
        if (first.Get(field) != second.Get(field))
            return false;
    }
    if (!IsPlainWrite(first) || !IsPlainWrite(second))
        return false;
    // The GPU frees the registers for both writes after the second, so that one must write the same
    // registers, and must not read them.
    const SRegisterSpan written = GetDestination(first);
    return GetDestination(second) == written && !MayRead(second, written);
}

void MarkPair(SEUInstruction& first, SEUInstruction& second, bool isPair) {
    constexpr SEUField kNoDDClr = {0, 10, 10};
    constexpr SEUField kNoDDChk = {0, 11, 11};
    first.Set(kNoDDClr, isPair);
    second.Set(kNoDDChk, isPair);
}

// ---- Atomic sends

// Whether a send may run after the instruction that follows it.
bool CanPass(const SEUInstruction& send, const SEUInstruction& next) {
    const auto opcode = next.Get<EUOpcode>(EUField::kOpcode);
    const bool isPlain = (opcode < EUOpcode::Jmpi || opcode > EUOpcode::Sendc) &&
                         !IsThreeSource(opcode) && !next.Get(EUField::kDestinationIndirect);
    const bool dependsOnPayloadAlone =
        !send.Get(EUField::kPredicate) &&
        send.Get<EURegisterFile>(EUField::kSourceRegisterFile[1]) == EURegisterFile::Immediate;
    if (!isPlain || !dependsOnPayloadAlone)
        return false;

    const SRegisterSpan written = GetDestination(next);
    if (written.file == EURegisterFile::Architecture &&
        written.first == EURegister::kInstructionPointer)
        return false;
    const uint32_t payload = send.Get(EUField::kSourceRegister[0]);
    if (written.Overlaps({send.Get<EURegisterFile>(EUField::kSourceRegisterFile[0]), payload,
            payload + send.Get(EUField::kMessageLength) - 1}))
        return false;
    const uint32_t responseLength = send.Get(EUField::kResponseLength);
    if (responseLength == 0)
        return true;
    const uint32_t response = send.Get(EUField::kDestinationRegister);
    const SRegisterSpan answered = {
        EURegisterFile::General, response, response + responseLength - 1};
    return !written.Overlaps(answered) && !MayRead(next, answered);
}

bool HasLabelWithin(const CLabels& labels, uint32_t first, uint32_t last) {
    for (const auto& label : labels) {
        if (label.GetValue() >= first && label.GetValue() <= last)
            return true;
    }
    return false;
}

// Moves the atomic sends between `begin` and the ordinary send at `end` right before that one, in
// their order. An atomic send that cannot go there stays, and so do those before it.
void GatherAtomicSends(
    std::span<SEUInstruction> code, const CLabels& labels, uint32_t begin, uint32_t end) {
    for (uint32_t index = end; index-- > begin;) {
        const SEUInstruction send = code[index];
        if (!IsAtomicSend(send))
            continue;
        const std::span<SEUInstruction> passed = code.subspan(index + 1, end - index - 1);
        const bool canMove =
            passed.empty() ||
            (!HasLabelWithin(labels, index + 1, end - 1) &&
                std::all_of(passed.begin(), passed.end(),
                    [&](const SEUInstruction& next) { return CanPass(send, next); }));
        if (!canMove)
            return;
        std::copy(passed.begin(), passed.end(), &code[index]);
        code[--end] = send;
    }
}

} // namespace

uint32_t CVorn4CodeGeneratorContext::SetDependencyControl() {
    const std::span<SEUInstruction> code = GetInstructions();
    if (code.empty())
        return stream_ ? kOutOfMemory : kInvalidRequest;

    uint32_t firstAfterSend = 0;
    bool hasAtomicSend = false;
    for (uint32_t index = 0; index < code.size(); ++index) {
        if (!IsSend(code[index].Get<EUOpcode>(EUField::kOpcode)))
            continue;
        if (IsAtomicSend(code[index])) {
            hasAtomicSend = true;
            continue;
        }
        if (hasAtomicSend)
            GatherAtomicSends(code, labels_, firstAfterSend, index);
        hasAtomicSend = false;
        firstAfterSend = index + 1;
    }

    for (uint32_t index = 1; index < code.size(); ++index)
        MarkPair(code[index - 1], code[index], AreIndependentWrites(code[index - 1], code[index]));
    // A thread that jumps to the second write has not done the first, so the two are no pair.
    for (const auto& label : labels_) {
        if (label.GetValue() > 0 && label.GetValue() < code.size())
            MarkPair(code[label.GetValue() - 1], code[label.GetValue()], false);
    }
    return kSuccess;
}

} // namespace Dovr3D
