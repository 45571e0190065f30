// Gives a pixel shader's output to a render target; the last one ends the thread.
//
// Sources, in this order; the name of the opcode tells which there are:
//
//     alpha          of render target 0's colour, for operations that go by it
//     mask           which samples are written
//     colour         four components, or eight for two colours. Of replicated data one operand, two
//                    registers with an element for each component; of a fast clear one register
//     depth
//     header         two operands of one register, the thread's own; only where HasMessageHeader
//
// Each value has a register for every eight pixels. The message has them in the same order behind
// its header, and room for a colour even where there is none.
//
// This class serves generation 6; render_target_write_vorn7.h derives that of the later ones.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/pixel/render_target_write_form.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CNativeEmitter;
class CPayloadWriter;

struct SRenderTargetWriteOptions {
    uint32_t renderTarget = 0;
    // Needed by shaders that drop pixels: only the message's header says which are left.
    bool needsHeader = false;
    // Whether this is the last write for its pixels, and the last of the thread.
    bool isLastRenderTarget = false;
    bool endsThread = false;
    // The write is for the second half of a thread's 32 pixels.
    bool isForUpperSlots = false;
    // The message gets these values cut to 0 … 1.
    bool saturatesColor = false;
    bool saturatesDepth = false;
};

class CVorn6PSWriteRTInstruction : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EPixelOpcode opcode, uint32_t simdWidth, const SRenderTargetWriteOptions& options,
        CVorn6PSWriteRTInstruction*& out);
    CVorn6PSWriteRTInstruction(CMultiPoolAllocator& pool, EPixelOpcode opcode,
        const SRenderTargetWriteForm& form, uint32_t simdWidth,
        const SRenderTargetWriteOptions& options);

    const SRenderTargetWriteForm& GetForm() const { return form_; }

    // Whether the message wants the source cut to 0 … 1. Whoever writes its value right into the
    // payload must do that.
    bool IsSourceSaturated(uint32_t source) const;

    bool HasSideEffects() const override { return true; }
    bool IsEndOfThread() const override { return options_.endsThread; }
    bool HasMessageHeader() const override {
        return form_.hasSourceZeroAlpha || options_.renderTarget || options_.needsHeader;
    }
    // Replicated data is gathered from several elements of its registers: one element can't stand
    // in for these.
    bool AcceptsCopyPropagation() const override { return !form_.IsReplicatedData(); }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    static constexpr uint32_t kHeaderLength = 2;

    uint32_t SetUpOperands() override;
    SPayloadElement LocateInPayload(uint32_t position) const override;

private:
    enum class EPart : uint8_t { Alpha, Mask, Color, Depth };
    // Two colours of four components, mask and depth.
    static constexpr uint32_t kMostValues = 10;

    // How many registers a value has: one for every eight pixels.
    uint32_t GetRegisterCount() const { return GetSimdWidth() / 8; }
    uint32_t GetSourceLength(EPart part) const;
    uint32_t GetPayloadLength(EPart part) const;
    bool IsCopied(EPart part) const;
    // Fills values_, and answers how many registers they take in the payload.
    uint32_t ListValues();

    void WriteMask(CNativeEmitter& emitter, uint32_t source, const CPayloadWriter& payload) const;
    void WriteReplicatedColor(
        CNativeEmitter& emitter, uint32_t source, const CPayloadWriter& payload) const;
    void WriteHeader(CNativeEmitter& emitter, uint32_t firstRegister) const;
    uint32_t GetControl() const;

    const SRenderTargetWriteForm form_;
    const SRenderTargetWriteOptions options_;
    // What the first sources are, in their order, and where each stands in the payload.
    struct SValue {
        EPart part;
        uint8_t position;
    };
    SValue values_[kMostValues] = {};
    uint32_t valueCount_ = 0;
};

} // namespace Dovr3D
