// Gives a pixel shader's output to a render target; the last one ends the thread.
//
// Sources, in this order; the name of the opcode tells which there are:
//
//     alpha          of render target 0, for what blends by it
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
#include <optional>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/pixel/render_target_write_form.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CNativeEmitter;
class CPayloadWriter;

struct SRenderTargetWriteOptions {
    uint32_t renderTarget = 0;
    // Of a shader that drops pixels: only a header says which are left.
    bool needsHeader = false;
    // The last one, for these pixels and for the thread.
    bool isLastRenderTarget = false;
    bool endsThread = false;
    // Of 32 pixels the second half.
    bool isForUpperSlots = false;
    // Cut to 0 … 1.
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
    const SRenderTargetWriteOptions& GetOptions() const { return options_; }

    // Where the source's first register stands in the payload, behind the header. None for what is
    // put together there: the mask, replicated data and the header itself.
    std::optional<uint32_t> GetPayloadPosition(uint32_t source) const;
    // Who writes such a value into the payload must saturate it.
    bool IsSourceSaturated(uint32_t source) const;

    bool HasSideEffects() const override { return true; }
    bool IsEndOfThread() const override { return options_.endsThread; }
    bool HasMessageHeader() const override {
        return form_.hasSourceZeroAlpha || options_.renderTarget || options_.needsHeader;
    }
    // Replicated data is gathered from several elements.
    bool AcceptsCopyPropagation() const override { return !form_.IsReplicatedData(); }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    static constexpr uint32_t kHeaderLength = 2;

    uint32_t SetUpOperands() override;
    SPayloadElement LocateInPayload(uint32_t position) const override;

private:
    enum class EPart : uint8_t { Alpha, Mask, Color, Depth };
    // Two colours, mask and depth.
    static constexpr uint32_t kMostValues = 10;

    // Registers of one value.
    uint32_t GetRegisterCount() const { return GetSimdWidth() / 8; }
    uint32_t GetSourceLength(EPart part) const;
    uint32_t GetPayloadLength(EPart part) const;
    bool IsCopied(EPart part) const;
    // Answers the length of the payload.
    uint32_t ListValues();

    void WriteMask(CNativeEmitter& emitter, uint32_t source, const CPayloadWriter& payload) const;
    void WriteReplicatedColor(
        CNativeEmitter& emitter, uint32_t source, const CPayloadWriter& payload) const;
    void WriteHeader(CNativeEmitter& emitter, uint32_t firstRegister) const;
    uint32_t GetControl() const;

    const SRenderTargetWriteForm form_;
    const SRenderTargetWriteOptions options_;
    // The first sources, and where they stand in the payload.
    struct SValue {
        EPart part;
        uint8_t position;
    };
    SValue values_[kMostValues] = {};
    uint32_t valueCount_ = 0;
};

} // namespace Dovr3D
