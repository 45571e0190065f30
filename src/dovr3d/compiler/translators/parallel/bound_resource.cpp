/*
 * Gathers what a sampling instruction needs to know of its resource and sampler, and issues the
 * operations that query them. The constructor resolves the bindings and the dimension,
 * DescribeAddress derives options from that dimension, and Ask adds the operands and emits the
 * instruction.
 */
#include "dovr3d/compiler/translators/parallel/bound_resource.h"

#include <algorithm>

namespace Dovr3D {

CBoundResource::CBoundResource(CVectorTranslation& t, uint32_t resourceSource) : t_(t) {
    constexpr uint32_t kResources = 256;
    constexpr uint32_t kSamplers = 16;
    const CShaderInstruction& instruction = t.GetInstruction();
    const SSourceToken token = instruction.GetSourceOperand(resourceSource);
    // The stages of the vertex side bind no writable resources.
    t.Require(token.GetType() == ERegisterType::Resource);
    resource_ = Bind(resourceSource, kResources);
    if (IsSampleOpcode(t.GetOpcode()))
        sampler_ = Bind(GetSamplerSlot(t.GetOpcode()), kSamplers);
    // With a relative index the number is not the whole slot, so the dimension comes from the
    // instruction and not from the slot's declaration.
    dimension_ = token.HasRelativeIndex()
                     ? instruction.GetResourceDimension()
                     : t.GetStage().GetResourceDimension(token.number, token.GetType());
    swizzle_ = token.GetSwizzle();
}

CBoundResource::SBinding CBoundResource::Bind(uint32_t source, uint32_t tableSize) {
    const auto address = SRegisterAddress::OfSource(t_.GetInstruction(), source);
    t_.Require(address.number < tableSize);
    // The constant part stays a number; a register is read only for a relative index, and
    // kNoOperand marks its absence.
    return {address.number, address.first.isRelative ? t_.Read(address) : kNoOperand};
}

SParallelSampleOptions CBoundResource::DescribeAddress() const {
    const SResourceShape shape = GetResourceShape(dimension_);
    t_.Require(shape.coordinateCount != 0);
    // The array's layer counts as one more coordinate: two coordinates and a layer make 3.
    return {.coordinateCount = shape.coordinateCount + shape.isArray,
        .isArray = shape.isArray,
        .offsets = GetTexelOffsets(t_.GetInstruction(), shape),
        .isBuffer = dimension_ == EResourceDimension::Buffer};
}

SLirOperand CBoundResource::Ask(
    EParallelOpcode opcode, CLirOperands values, SParallelSampleOptions options) const {
    constexpr uint32_t kMostValues = 4;
    // Sizes and loads need no sampler, whatever else the instruction asks for.
    const SBinding sampler = opcode == EParallelOpcode::RESINFO_UINT ? SBinding{} : sampler_;
    // These flags tell which indices follow the values, so they must agree with the sources
    // gathered below. The options are a copy, and the caller's stay as they were.
    options.hasResourceIndex = !resource_.index.IsNone();
    options.hasSamplerIndex = !sampler.index.IsNone();

    std::array<SLirOperand, kMostValues + 3> sources;
    auto end = std::ranges::copy(values, sources.begin()).out;
    // The order is fixed: values, resource index, sampler index, header. Absent ones leave no gap.
    for (const SLirOperand& source : {resource_.index, sampler.index, t_.Header()}) {
        if (!source.IsNone())
            *end++ = source;
    }
    const SLirOperand answer = t_.WholeRegister();
    if (auto* sample = t_.Add<CVorn4CPSampleInstruction>(
            {answer}, {sources.begin(), end}, opcode, t_.GetForm().width, options)) {
        sample->SetResourceIndex(resource_.number);
        sample->SetSamplerIndex(sampler.number);
    }
    return t_.VectorOf(answer);
}

} // namespace Dovr3D
