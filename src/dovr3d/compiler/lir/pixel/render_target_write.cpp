#include "dovr3d/compiler/lir/pixel/render_target_write.h"

#include "dovr3d/compiler/lir/pixel/render_target_write_vorn7.h"

namespace Dovr3D {

uint32_t CVorn6PSWriteRTInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EPixelOpcode opcode, uint32_t simdWidth,
    const SRenderTargetWriteOptions& options, CVorn6PSWriteRTInstruction*& out) {
    out = nullptr;
    const uint32_t generation = descriptor.renderCoreGeneration;
    if (!IsCompilerGeneration(generation))
        return kOutOfMemory;
    const auto form = GetRenderTargetWriteForm(opcode);
    if (!form || (form->isFastClear && generation == kGeneration6))
        return kInvalidRequest;
    return CreateInstructionFor<CVorn6PSWriteRTInstruction, CVorn7PSWriteRTInstruction>(
        descriptor, out, pool, opcode, *form, simdWidth, options);
}

CVorn6PSWriteRTInstruction::CVorn6PSWriteRTInstruction(CMultiPoolAllocator& pool,
    EPixelOpcode opcode, const SRenderTargetWriteForm& form, uint32_t simdWidth,
    const SRenderTargetWriteOptions& options)
    : CVorn4LIRInstruction(
          pool, EInstructionKind::RenderTargetWrite, static_cast<uint32_t>(opcode), simdWidth),
      form_(form), options_(options) {
    // This message is for the upper eight of sixteen pixels; the lower ones may have stopped
    // running.
    if (form.message == ERenderTargetMessage::DualSourceHigh)
        SetQuarter(1);
}

// ---- Operands

uint32_t CVorn6PSWriteRTInstruction::GetSourceLength(EPart part) const {
    if (part != EPart::Color || !form_.IsReplicatedData())
        return GetRegisterCount();
    return form_.isFastClear ? 1 : 2;
}

uint32_t CVorn6PSWriteRTInstruction::GetPayloadLength(EPart part) const {
    const bool isPacked = part == EPart::Mask || (part == EPart::Color && form_.IsReplicatedData());
    return isPacked ? 1 : GetRegisterCount();
}

bool CVorn6PSWriteRTInstruction::IsCopied(EPart part) const {
    return part != EPart::Mask && !(part == EPart::Color && form_.IsReplicatedData());
}

uint32_t CVorn6PSWriteRTInstruction::ListValues() {
    uint32_t length = 0;
    const auto add = [&](EPart part, bool isPresent = true) {
        if (isPresent)
            values_[valueCount_++] = {part, static_cast<uint8_t>(length)};
        length += GetPayloadLength(part);
    };
    if (form_.hasSourceZeroAlpha)
        add(EPart::Alpha);
    if (form_.hasOutputMask)
        add(EPart::Mask);
    const uint32_t colors = form_.IsReplicatedData() ? 1 : form_.IsDualSource() ? 8 : 4;
    for (uint32_t i = 0; i < colors; ++i)
        add(EPart::Color, form_.hasColor);
    if (form_.hasSourceDepth)
        add(EPart::Depth);
    return length;
}

uint32_t CVorn6PSWriteRTInstruction::SetUpOperands() {
    constexpr uint32_t kLongestMessage = 15;
    const bool isForSixteen = form_.message == ERenderTargetMessage::SixteenPixels;
    const bool hasWidth = GetSimdWidth() == (isForSixteen ? 16 : 8) ||
                          (GetSimdWidth() == 16 && form_.IsReplicatedData());
    if (!hasWidth)
        return kInvalidRequest;

    const uint32_t header = HasMessageHeader() ? kHeaderLength : 0;
    const uint32_t length = ListValues() + header;
    if (length > kLongestMessage)
        return kInvalidRequest;
    const bool hasPayloadDestination = GetPayloadDestination() != kNoDestination;
    const uint32_t result = AllocateOperandTables({.sources = valueCount_ + header,
        .destinations = hasPayloadDestination,
        .immediates = valueCount_});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < GetSourceCount(); ++i)
        SetSourceRegisterCount(i, i < valueCount_ ? GetSourceLength(values_[i].part) : 1);
    if (hasPayloadDestination)
        SetDestinationRegisterCount(GetPayloadDestination(), length);
    passState.payloadLength = length;
    return AllocateRegisterArrays();
}

// ---- What the passes ask

bool CVorn6PSWriteRTInstruction::IsSourceSaturated(uint32_t source) const {
    if (source >= valueCount_)
        return false;
    const EPart part = values_[source].part;
    return (part == EPart::Color && options_.saturatesColor) ||
           (part == EPart::Depth && options_.saturatesDepth);
}

CVorn4LIRInstruction::SPayloadElement CVorn6PSWriteRTInstruction::LocateInPayload(
    uint32_t position) const {
    const uint32_t header = HasMessageHeader() ? kHeaderLength : 0;
    for (uint32_t i = 0; i < valueCount_; ++i) {
        const uint32_t index = position - header - values_[i].position;
        if (index < GetPayloadLength(values_[i].part) && IsCopied(values_[i].part))
            return {.isFound = true,
                .readSlot = GetFixedSourceCount() + i,
                .index = index,
                .isSaturated = IsSourceSaturated(i)};
    }
    return {};
}

} // namespace Dovr3D
