/*
 * Answers what compiler passes ask about arithmetic of this generation: whether it may be split,
 * numbered or given copies, and which registers it needs. Most answers follow from the form that
 * GetAluOperation gives for the opcode; several fall back on the older generation. Products and
 * multiply-adds share one more concern, a temporary as last destination: GetTemporaryRegisterCount
 * says how large it is, IsFixedRegisterWrittenSlot finds its slot, and
 * DropUnneededPartialWriteSources gives it up.
 */
#include "dovr3d/compiler/lir/channel_serial/alu_vorn7.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

// "mul" reads only 16 bits of one factor when it multiplies doublewords. Factors up to this one
// fit.
constexpr uint32_t kLargestShortFactor = 0xFFFF;

bool IsChannelSum(EAluForm form) {
    return form == EAluForm::ChannelSum || form == EAluForm::ChannelSumRest;
}

} // namespace

// Only immediates count, compared as unsigned: 0xFFFF is short, 0x10000 is not, and neither is -1,
// which reads as 0xFFFFFFFF.
bool CVorn7CSALUInstruction::HasShortFactor() const {
    return (IsImmediate(0) && GetImmediate(0) <= kLargestShortFactor) ||
           (IsImmediate(1) && GetImmediate(1) <= kLargestShortFactor);
}

// The form alone decides. The base class, which refuses extended math, is deliberately not asked.
bool CVorn7CSALUInstruction::AcceptsCopyPropagation() const {
    switch (GetAluOperation(GetAluOpcode()).form) {
    case EAluForm::VerticalGradient:
    case EAluForm::ReplaceElement:
    case EAluForm::UnpackWords:
    case EAluForm::RecalculateScratch:
    case EAluForm::PullInterpolation:
        return false;
    default:
        return true;
    }
}

bool CVorn7CSALUInstruction::IsUnsplittable() const {
    const EAluForm form = GetAluOperation(GetAluOpcode()).form;
    return form == EAluForm::UnpackWords || IsChannelSum(form);
}

bool CVorn7CSALUInstruction::IsPlainComputation() const {
    return CVorn6CSALUInstruction::IsPlainComputation() &&
           !IsChannelSum(GetAluOperation(GetAluOpcode()).form);
}

bool CVorn7CSALUInstruction::IsFullValueNumberingCandidate() const {
    return !IsChannelSum(GetAluOperation(GetAluOpcode()).form) &&
           CVorn6CSALUInstruction::IsFullValueNumberingCandidate();
}

bool CVorn7CSALUInstruction::WritesAllChannels(uint32_t destination) const {
    switch (GetAluOperation(GetAluOpcode()).form) {
    case EAluForm::ReplaceElement:
    case EAluForm::UnpackWords:
    case EAluForm::RecalculateScratch:
    case EAluForm::PullInterpolation:
        return true;
    default:
        return CVorn6CSALUInstruction::WritesAllChannels(destination);
    }
}

bool CVorn7CSALUInstruction::HasSourceDestinationConflict() const {
    switch (GetAluOperation(GetAluOpcode()).form) {
    // Instructions of these forms read sources after they have begun to write.
    case EAluForm::MultiplyAdd:
    case EAluForm::MixedMultiplyAdd:
    case EAluForm::BitFieldInsert:
    case EAluForm::UnpackWords:
    case EAluForm::RecalculateScratch:
    case EAluForm::ChannelSum:
    case EAluForm::ChannelSumRest:
        return true;
    default:
        return CVorn6CSALUInstruction::HasSourceDestinationConflict();
    }
}

// ---- Temporaries

uint32_t CVorn7CSALUInstruction::GetTemporaryRegisterCount() const {
    // A product needs a temporary as wide as its result, a multiply-add a single register.
    if (Is(IMUL) || Is(UMUL))
        return GetRegisterCount();
    return Is(IMAD) || Is(UMAD) ? 1 : 0;
}

bool CVorn7CSALUInstruction::IsFixedRegisterWrittenSlot(uint32_t destination) const {
    if (GetTemporaryRegisterCount())
        return destination + 1 == GetDestinationCount();
    return destination == 1 && IsChannelSum(GetAluOperation(GetAluOpcode()).form);
}

uint32_t CVorn7CSALUInstruction::DropUnneededPartialWriteSources(
    const CRegisterSet& live, const CRegisterSet&, CVorn4SSAMappingTable& table) {
    if (!GetTemporaryRegisterCount())
        return kSuccess;
    const uint32_t temporary = GetDestinationCount() - 1;
    const bool isProduct = temporary == 2;
    // A slot without registers has nothing left to drop. The temporary goes only with a short
    // factor, and for a product only if destination 0 is dead as well. Halves of a product go when
    // they are dead; the result of a multiply-add is never dropped here.
    const auto isDroppable = [&](uint32_t destination) {
        if (!Destination(destination).count)
            return false;
        if (destination == temporary)
            return HasShortFactor() && (!isProduct || !IsDestinationIn(0, live));
        return isProduct && !IsDestinationIn(destination, live);
    };

    bool isRecorded = true;
    for (uint32_t i = 0; i <= temporary; ++i) {
        if (!isDroppable(i))
            continue;
        // The mapping table must forget the registers while the instruction still names them.
        if (isRecorded)
            RemoveFromSSAMappingTable(table);
        isRecorded = false;
        DropRegisters(Destination(i));
        // Added sources stand last, one for each of the first destinations: with 6 sources, 2 of
        // them added, destination 1 has its old value in source 6 - 2 + 1 = 5.
        if (i >= GetAddedSourceCount())
            continue;
        // A result that is not written has no old value to keep.
        const uint32_t previous = GetSourceCount() - GetAddedSourceCount() + i;
        DropRegisters(Source(previous));
    }
    // Entered again only if it was removed above, now with the registers that remain.
    return isRecorded ? kSuccess : AddToSSAMappingTable(table);
}

} // namespace Dovr3D
