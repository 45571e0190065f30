// Reads a texture for each channel at its own coordinates, or asks what the sampler knows of it.
//
// Sources, in this order:
//
//     coordinates      those of the texture, the layer of an array last
//     gradients        SAMPLE_G…: of each coordinate but the layer, along x, then along y; those of
//                      a cube array's come in pairs
//     values           offsets, reference, level or bias, sample; GetSourceParameter names them
//     resource index   one element, added to SetResourceIndex; only where the options say so
//     sampler index    the same, shifted to its place in the message's descriptor
//     header           a register that becomes the message's header; only where HasMessageHeader.
//                      Left alone it is the thread's own
//
// Destination 0 is the answer: four components, each with the registers of a value. SAMPLE_KILLPIX
// answers, too, which pixels are left; SCALAR_RESINFO_UINT one vector for all channels.
//
// This class serves generation 6; sample_vorn7.h derives that of the later ones.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/messages/sampler_instruction.h"
#include "dovr3d/compiler/lir/messages/sampler_message.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CNativeEmitter;
struct SNativeOperand;
struct SSampleOperation;

struct SSampleOptions {
    // The size of one value: 1 register for 8 channels, 2 for 16.
    uint32_t registerCount = 1;
    // The number of coordinates, with the layer of an array.
    uint32_t coordinateCount = 1;
    bool isArray = false;
    // hasResourceIndex and hasSamplerIndex each give the instruction one more source, which tells
    // the resource or the sampler. From generation 7 on.
    bool hasResourceIndex = false;
    bool hasSamplerIndex = false;
    STexelOffsets offsets{};
    // The components of the answer that the shader asks for.
    uint8_t writeMask = kAllChannels;
    // The component that the GATHER4… opcodes collect, where it is not the first. From generation 7
    // on.
    std::optional<uint32_t> gatherChannel{};
};

class CVorn6CSSampleInstruction : public CSamplerInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, const SSampleOptions& options,
        CVorn6CSSampleInstruction*& out);
    CVorn6CSSampleInstruction(CMultiPoolAllocator& pool, const SSampleOperation& operation,
        uint32_t simdWidth, const SSampleOptions& options);

    const SSampleOptions& GetOptions() const { return options_; }

    // Tells that the resource is one of those that the shader may write.
    void SetWritableResource(bool isWritable) { isWritableResource_ = isWritable; }

    // The functions SetCoordinate… set modifiers for everything that the shader's address operand
    // brings, level and bias included, and for the reference. Each source has modifiers of its own
    // besides. No caller reaches this.
    void SetCoordinateNegate(bool negate);
    void SetCoordinateAbsolute(bool absolute);
    void SetReferenceNegate(bool negate);
    void SetReferenceAbsolute(bool absolute);

    // Answers ESampleParameter::None for the indices and the header.
    ESampleParameter GetSourceParameter(uint32_t source) const {
        return source < GetParameterCount() ? sourceParameters_[source] : ESampleParameter::None;
    }
    // Whether the message cannot do without a header.
    bool NeedsMessageHeader() const;
    // A bit for each component that is answered. Components that were dropped keep their place when
    // a value has one register.
    uint32_t GetChannelMask() const { return channelMask_; }

    bool IsChannelSerialSample() const override { return true; }
    bool DependsOnNeighbours() const override;
    bool HasMessageHeader() const override { return hasHeader_; }
    bool HasDynamicSurfaceIndex() const override {
        return options_.hasResourceIndex || options_.hasSamplerIndex;
    }
    bool IsFullValueNumberingCandidate() const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    bool WritesAllChannels(uint32_t destination) const override;
    uint32_t DropUnneededPartialWriteSources(const CRegisterSet& live,
        const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table) override;
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
    SPayloadElement LocateInPayload(uint32_t position) const override;
    // From generation 7 on the message is built in general registers.
    bool HasPayloadDestination() const { return GetPayloadDestination() != kNoDestination; }
    // GetMessagePlace and its counterpart translate the number of a source into its place among the
    // message's parameters, and back again.
    uint32_t GetMessagePlace(uint32_t source) const;
    uint32_t FindSource(uint32_t place) const;
    uint32_t DropHeader(CVorn4SSAMappingTable& table);

private:
    bool ListSourceParameters();
    const CSampleParameters& GetMessageParameters() const;
    EUType GetSourceType(uint32_t source) const;
    template <class Set>
    void ForEachCoordinate(Set set);

    uint32_t CountSentParameters() const;
    uint32_t GetSurface(const CVorn4CodeGeneratorContext& context) const;
    void WriteHeader(CNativeEmitter& emitter, const SNativeOperand& header) const;
    uint32_t EmitScalarQuery(CVorn4CodeGeneratorContext& context) const;

    const SSampleOperation& operation_;
    SSampleOptions options_;
    // What each of the first sources brings; the others bring indices and the header.
    CSampleParameters sourceParameters_{};
    uint32_t channelMask_ = kAllChannels;
    bool isWritableResource_ = false;
    bool hasHeader_ = false;
};

} // namespace Dovr3D
