#include "dovr3d/compiler/translators/parallel/bound_resource.h"

#include <algorithm>

namespace Dovr3D {

using enum EResourceDimension;

CBoundResource::CBoundResource(CVectorTranslation& t, uint32_t resourceSource) : t_(t) {
    constexpr uint32_t kResources = 256;
    constexpr uint32_t kSamplers = 16;
    const CShaderInstruction& instruction = t.GetInstruction();
    const SSourceToken token = instruction.GetSourceOperand(resourceSource);
    // These stages bind no writable resources.
    t.Require(token.GetType() == ERegisterType::Resource);
    resource_ = Bind(resourceSource, kResources);
    if (IsSampleOpcode(t.GetOpcode()))
        sampler_ = Bind(GetSamplerSlot(t.GetOpcode()), kSamplers);
    dimension_ = token.HasRelativeIndex()
                     ? instruction.GetResourceDimension()
                     : t.GetStage().GetResourceDimension(token.number, token.GetType());
    swizzle_ = token.GetSwizzle();
}

CBoundResource::SBinding CBoundResource::Bind(uint32_t source, uint32_t tableSize) {
    const auto address = SRegisterAddress::OfSource(t_.GetInstruction(), source);
    t_.Require(address.number < tableSize);
    return {address.number, address.first.isRelative ? t_.Read(address) : kNoOperand};
}

uint32_t CBoundResource::GetCoordinateCount() const {
    switch (dimension_) {
    case Buffer:
    case Texture1D:
    case Texture1DArray:
        return 1;
    case Texture2D:
    case Texture2DArray:
        return 2;
    case Texture3D:
    case TextureCube:
    case TextureCubeArray:
        return 3;
    default:
        return 0;
    }
}

bool CBoundResource::IsArray() const {
    return dimension_ == Texture1DArray || dimension_ == Texture2DArray ||
           dimension_ == TextureCubeArray;
}

SParallelSampleOptions CBoundResource::DescribeAddress() const {
    const CShaderInstruction& instruction = t_.GetInstruction();
    const uint32_t count = GetCoordinateCount();
    t_.Require(count != 0);
    SParallelSampleOptions options = {.coordinateCount = count + IsArray(),
        .isArray = IsArray(),
        .isBuffer = dimension_ == Buffer};
    if (instruction.GetSourceOperand(0).HasTexelOffsets() && dimension_ != Buffer && !IsCube()) {
        options.offsets = {instruction.GetTexelOffsetU(),
            count > 1 ? instruction.GetTexelOffsetV() : 0,
            count > 2 ? instruction.GetTexelOffsetW() : 0};
    }
    return options;
}

SLirOperand CBoundResource::Ask(
    EParallelOpcode opcode, CLirOperands values, SParallelSampleOptions options) const {
    constexpr uint32_t kMostValues = 4;
    // Sizes and loads need no sampler, whatever else the instruction asks for.
    const SBinding sampler = opcode == EParallelOpcode::RESINFO_UINT ? SBinding{} : sampler_;
    options.hasResourceIndex = !resource_.index.IsNone();
    options.hasSamplerIndex = !sampler.index.IsNone();

    std::array<SLirOperand, kMostValues + 3> sources;
    auto end = std::ranges::copy(values, sources.begin()).out;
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
