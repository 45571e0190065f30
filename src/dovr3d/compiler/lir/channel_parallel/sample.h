// Reads a texture for a vertex, or for each of two, or asks what the sampler knows of it: the
// sample instruction of vertex, geometry, hull and domain shaders.
//
// Sources, in this order:
//
//     vectors          the coordinates, with the layer of an array behind them; then what else the
//                      opcode wants, as the table in sample_operations.cpp lists it
//     resource index   added to SetResourceIndex; only where the options say so
//     sampler index    the same, shifted to its place in the message's descriptor
//     header           a whole register that becomes the message's header
//
// Destination 0 is the answer, a whole register: with four channels the vector is in its first
// half.
//
// A level that comes with the coordinates does not share their modifiers. This class serves
// generation 6; sample_vorn7.h derives that of the later ones.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/messages/sampler_instruction.h"
#include "dovr3d/compiler/lir/messages/sampler_message.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVectorEmitter;
struct SNativeOperand;
struct SParallelSampleOperation;

struct SParallelSampleOptions {
    // The number of coordinates, with the layer of an array. It matters for gradients alone.
    uint32_t coordinateCount = 1;
    bool isArray = false;
    // hasResourceIndex and hasSamplerIndex each give the instruction one more source, which tells
    // the resource or the sampler. From generation 7 on.
    bool hasResourceIndex = false;
    bool hasSamplerIndex = false;
    STexelOffsets offsets{};
    // The component that the GATHER4… opcodes collect. From generation 7 on.
    std::optional<uint32_t> gatherChannel{};
    bool isBuffer = false;
};

class CVorn4CPSampleInstruction : public CSamplerInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, const SParallelSampleOptions& options,
        CVorn4CPSampleInstruction*& out);
    CVorn4CPSampleInstruction(CMultiPoolAllocator& pool, const SParallelSampleOperation& operation,
        uint32_t simdWidth, const SParallelSampleOptions& options);

    bool ReadsBuffer() const { return options_.isBuffer; }

    bool IsBufferLoad() const override { return Is(EParallelOpcode::LOAD_L); }
    bool HasMessageHeader() const override { return true; }
    bool HasDynamicSurfaceIndex() const override {
        return options_.hasResourceIndex || options_.hasSamplerIndex;
    }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
    SPayloadElement LocateInPayload(uint32_t position) const override;

private:
    // What stands in one component of the message. Components are numbered from the end of the
    // header on, across registers.
    struct SOrigin {
        enum class EKind : uint8_t { Nothing, Zero, Source };
        EKind kind = EKind::Nothing;
        uint8_t source = 0;
        uint8_t component = 0;
        bool hasModifiers = false;

        bool IsBesides(const SOrigin& other) const {
            return kind == other.kind && source == other.source &&
                   hasModifiers == other.hasModifiers;
        }
    };
    ESampleParameter GetParameter(uint32_t place) const;
    SOrigin FindOrigin(uint32_t place) const;
    SNativeOperand GetValue(const CVectorEmitter& emitter, uint32_t place) const;
    void WriteParameters(CVectorEmitter& emitter, const SNativeOperand& reg, uint32_t first) const;

    const SParallelSampleOperation& operation_;
    const SParallelSampleOptions options_;
    // How many registers the message has behind its header.
    uint32_t parameterRegisterCount_ = 0;
};

} // namespace Dovr3D
