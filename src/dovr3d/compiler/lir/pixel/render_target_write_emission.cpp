// Emits the message of a render-target write: its values, its header, then the send.

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/messages/payload_writer.h"
#include "dovr3d/compiler/lir/pixel/render_target_write.h"

namespace Dovr3D {

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

} // namespace

// Each pixel has a word in the message, whose register is for sixteen of them.
void CVorn6PSWriteRTInstruction::WriteMask(
    CNativeEmitter& emitter, uint32_t source, const CPayloadWriter& payload) const {
    constexpr SEURegion kLowWords = {16, 8, 2};
    SNativeOperand mask = emitter.GetSource(source).As(EUType::UW);
    if (mask.IsImmediate())
        mask.element &= 0xFFFF;
    else if (!Source(source).isScalar)
        mask = mask.In(kLowWords);
    const bool isForUpperHalf = form_.message == ERenderTargetMessage::DualSourceHigh;
    emitter.Move({.channels = GetSimdWidth(), .mask = EMask::All},
        payload.GetNext(EUType::UW).Skip(isForUpperHalf ? 8 : 0), mask);
}

// The colour comes as the constants of two inputs; each constant is the last of four elements.
void CVorn6PSWriteRTInstruction::WriteReplicatedColor(
    CNativeEmitter& emitter, uint32_t source, const CPayloadWriter& payload) const {
    if (form_.isFastClear)
        return emitter.Move(kWholeRegister, payload.GetNext(), emitter.GetSource(source));
    constexpr SEURegion kLastOfFour = {8, 2, 4};
    const EUType type = options_.saturatesColor ? EUType::F : EUType::UD;
    emitter.Move({.channels = 4, .mask = EMask::All, .saturates = options_.saturatesColor},
        payload.GetNext(type), emitter.GetSource(source).As(type).Skip(3).In(kLastOfFour));
}

void CVorn6PSWriteRTInstruction::WriteHeader(
    CNativeEmitter& emitter, uint32_t firstRegister) const {
    constexpr uint32_t kHasSourceZeroAlpha = 0x800;
    constexpr uint32_t kRenderTargetElement = 2;
    const SNativeOperand place = emitter.GetPayload(firstRegister);
    const SNativeOperand header = emitter.GetSource(valueCount_);
    emitter.Move(
        kWholeRegister, emitter.GetPayload(firstRegister + 1), emitter.GetSource(valueCount_ + 1));
    emitter.Move(kWholeRegister, place, header);
    // The source is read, not the copy in the message, which cannot be read again.
    if (form_.hasSourceZeroAlpha) {
        emitter.Emit(
            EUOpcode::Or, kOnce, place, header.ForAllChannels(), Immediate(kHasSourceZeroAlpha));
    }
    // Messages of replicated data and of two colours only ever reach the first target.
    if (options_.renderTarget && !form_.IsReplicatedData() && !form_.IsDualSource())
        emitter.Move(kOnce, place.Skip(kRenderTargetElement), Immediate(options_.renderTarget));
}

uint32_t CVorn6PSWriteRTInstruction::GetControl() const {
    constexpr uint32_t kUpperSlots = 8;
    constexpr uint32_t kLastRenderTarget = 16;
    const bool hasSlots = form_.message != ERenderTargetMessage::EightPixels;
    return static_cast<uint32_t>(form_.message) |
           (options_.isForUpperSlots && hasSlots ? kUpperSlots : 0) |
           (options_.isLastRenderTarget ? kLastRenderTarget : 0);
}

uint32_t CVorn6PSWriteRTInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CNativeEmitter emitter(context, *this);
    CPayloadWriter payload(context, emitter, *this);
    const SExecution execution = {.channels = GetSimdWidth(), .isSecondPart = IsUpperHalf()};

    const uint32_t header = HasMessageHeader() ? kHeaderLength : 0;
    for (uint32_t i = 0; i < valueCount_; ++i) {
        payload.Skip(header + values_[i].position - payload.GetLength());
        if (IsCopied(values_[i].part)) {
            SExecution copy = execution;
            copy.saturates = IsSourceSaturated(i);
            payload.AddSource(copy, i, EUType::F);
        } else if (values_[i].part == EPart::Mask) {
            WriteMask(emitter, i, payload);
        } else {
            WriteReplicatedColor(emitter, i, payload);
        }
    }
    if (header)
        WriteHeader(emitter, payload.GetFirstRegister());

    // Pixels whose channels are switched off are not written, even if other instructions run for
    // all.
    SExecution active = execution;
    active.mask = EMask::Active;
    emitter.Send(active, EUSharedFunction::RenderCache,
        {.payload = payload.GetFirstRegister(),
            .response = NullRegister(CNativeEmitter::GetMessageType(execution)),
            .descriptor = Immediate(context.GetMessageDescriptors().BuildDataPortWriteDescriptor({
                .messageLength = passState.payloadLength,
                .header = HasMessageHeader(),
                .endOfThread = options_.endsThread,
                .kind = EUDataPortWrite::RenderTarget,
                .control = GetControl(),
                .bindingTableIndex =
                    context.GetRenderTargetBindingTableIndex(options_.renderTarget),
            })),
            .isUninterrupted = IsUninterrupted(),
            .isInDrawingOrder = true});
    return emitter.GetResult();
}

} // namespace Dovr3D
