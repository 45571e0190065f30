#include "dovr3d/shaders/pixel_shader.h"

#include <algorithm>
#include <bit>

namespace Dovr3D {

struct CPixelShader::SData final : SShaderData {
    SData() : SShaderData({.inputs = kInputCount, .outputs = kOutputCount}) {}

    SPixelShaderInfo info;
};

namespace {

// Whether a pixel shader can read the usage: some exist only in other stages or on outputs.
constexpr bool IsReadable(EShaderUsage usage) {
    using enum EShaderUsage;
    return usage != VertexId && usage != InstanceId &&
           (usage < CoverageMask || usage > VertexHeader) &&
           static_cast<uint32_t>(usage) < kShaderUsageCount;
}

constexpr uint32_t kComponentZ = 1 << 2;
constexpr uint32_t kComponentW = 1 << 3;

// The components of the mask whose usage is the given one.
template <class Record>
uint32_t GetComponents(const Record& record, EShaderUsage usage) {
    uint32_t components = 0;
    for (uint32_t component = 0; component < 4; ++component)
        components |= (record.usages[component] == usage) << component;
    return components & record.componentMask;
}

void NoteInterpolation(SPixelShaderInfo& info, EInterpolationMode interpolation) {
    using enum EInterpolationMode;
    info.hasCentroidInputs |= interpolation == LinearCentroid;
    info.hasNoPerspectiveCentroidInputs |= interpolation == LinearNoPerspectiveCentroid;
    info.isPerSample |= interpolation == LinearSample || interpolation == LinearNoPerspectiveSample;
}

void NoteDefaultInterpolation(SPixelShaderInfo& info, EShaderUsage usage, uint32_t mask) {
    switch (usage) {
    case EShaderUsage::PrimaryColor:
    case EShaderUsage::OtherPrimaryColor:
        info.hasDefaultColors = true;
        break;
    case EShaderUsage::SecondaryColor:
    case EShaderUsage::OtherSecondaryColor:
        info.hasDefaultColors |= (mask & (kComponentW - 1)) != 0;
        info.hasDefaultFog |= (mask & kComponentW) != 0;
        break;
    case EShaderUsage::FogFactor:
        info.hasDefaultFog = true;
        break;
    case EShaderUsage::TextureCoordinate:
        info.hasDefaultTextureCoordinates = true;
        break;
    default:
        break;
    }
}

} // namespace

uint32_t CPixelShader::Initialize() {
    return InitializeCommon(new SData);
}

CPixelShader* CPixelShader::Clone() const {
    return CloneShader(*this);
}

CPixelShader* CPixelShader::CloneUnchecked() const {
    return CopyShader(*this);
}

const SPixelShaderInfo& CPixelShader::GetInfo() const {
    return static_cast<const SData&>(GetData()).info;
}

SPixelShaderInfo& CPixelShader::GetInfo() {
    return static_cast<SData&>(GetData()).info;
}

void CPixelShader::DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    DeclareInput(reg, usage, 0, mask, EInterpolationMode::Default);
}

void CPixelShader::DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t usageIndex,
    uint32_t mask, EInterpolationMode interpolation) {
    SPixelShaderInfo& info = GetInfo();
    NoteInterpolation(info, interpolation);
    if (!IsReadable(usage))
        return;
    if (interpolation == EInterpolationMode::Default)
        NoteDefaultInterpolation(info, usage, mask);
    if (usage == EShaderUsage::Position) {
        info.readsPosition = true;
    } else if (usage == EShaderUsage::SampleIndex) {
        info.readsSampleIndex = true;
        info.isPerSample = true;
    } else if (usage == EShaderUsage::PrimitiveId) {
        GetData().readsPrimitiveId = true;
    }

    CShader::DeclareInput(reg, usage, mask);
    GetData().inputs.SetInterpolation(reg, interpolation);
    GetData().inputs.SetUsageIndex(reg, mask, usageIndex);
}

void CPixelShader::DeclareOutput(
    uint32_t reg, EShaderUsage usage, uint32_t usageIndex, uint32_t mask) {
    SPixelShaderInfo& info = GetInfo();
    switch (usage) {
    case EShaderUsage::Depth:
        info.writesDepth = true;
        break;
    case EShaderUsage::CoverageMask:
        info.writesCoverage = true;
        break;
    case EShaderUsage::DepthGreaterEqual:
    case EShaderUsage::DepthLessEqual:
        info.writesDepth = true;
        info.depthComparison = usage == EShaderUsage::DepthGreaterEqual ? EComparison::GreaterEqual
                                                                        : EComparison::LessEqual;
        RequirePositionZ();
        break;
    default:
        break;
    }
    CShader::DeclareOutput(reg, usage, usageIndex, mask);
}

void CPixelShader::RequirePositionZ() {
    SPixelShaderInfo& info = GetInfo();
    CShaderInputDecl& inputs = GetData().inputs;
    uint32_t reg;
    if (info.readsPosition) {
        for (reg = 0; reg < inputs.GetCapacity(); ++reg) {
            const SShaderInputDeclType& record = inputs.GetRecord(reg);
            if (inputs.IsDeclared(reg) && GetComponents(record, EShaderUsage::Position) &&
                !(record.componentMask & kComponentZ)) {
                CShader::DeclareInput(reg, EShaderUsage::Position, kComponentZ);
                return;
            }
        }
    } else if (inputs.FindFreeIndex(inputs.GetCount(), reg)) {
        CShader::DeclareInput(reg, EShaderUsage::Position, kComponentZ);
        inputs.SetInterpolation(reg, EInterpolationMode::LinearNoPerspectiveCentroid);
        info.readsPosition = true;
    }
}

void CPixelShader::AnalyzeInstruction(const CShaderInstruction& instruction) {
    using enum EShaderOpcode;
    SPixelShaderInfo& info = GetInfo();
    const EShaderOpcode opcode = instruction.GetOpcode();
    switch (opcode) {
    case Move: {
        const SDestinationToken destination = instruction.GetDestinationOperand(0);
        if (destination.GetType() == ERegisterType::Output && destination.number < kOutputCount)
            info.isOutputSaturated[destination.number] =
                destination.GetWriteMask() == SDestinationToken::kAllComponents &&
                destination.IsSaturated();
        break;
    }
    case SampleCompare:
    case SampleCompareProjected:
        NoteShadowSample(instruction);
        break;
    case SampleCompareLodZero:
    case GatherCompare:
        NoteShadowSample(instruction);
        [[fallthrough]];
    case Gather:
        if (instruction.GetTexelOffsetU() || instruction.GetTexelOffsetV() ||
            instruction.GetTexelOffsetW())
            CountTexelOffsets(instruction);
        break;
    case GatherOffset:
    case GatherOffsetCompare:
        CountTexelOffsets(instruction);
        break;
    case DiscardCompare:
    case DiscardSignedCompare:
    case DiscardUnsignedCompare:
    case DiscardIf:
    case DiscardVectorCompare:
        info.usesDiscard = true;
        break;
    case DerivativeX:
    case DerivativeY:
    case DerivativeXCoarse:
    case DerivativeXFine:
    case DerivativeYCoarse:
    case DerivativeYFine:
        info.usesDerivatives = true;
        break;
    case CounterIncrement:
    case CounterDecrement:
        info.usesCounters = true;
        info.writesMemory = true;
        break;
    default:
        info.writesMemory |=
            opcode == StoreTyped || (opcode >= StoreRaw && opcode <= FetchUnsignedMinimum);
        break;
    }
    CShader::AnalyzeInstruction(instruction);
}

void CPixelShader::NoteShadowSample(const CShaderInstruction& instruction) {
    const EShaderOpcode opcode = instruction.GetOpcode();
    const uint32_t resource = instruction.GetSourceOperand(GetResourceSlot(opcode)).number;
    const uint32_t sampler = instruction.GetSourceOperand(GetSamplerSlot(opcode)).number;
    SPixelShaderInfo& info = GetInfo();
    if (GetSampledDimension(instruction) != EResourceDimension::Texture2D ||
        resource >= info.isShadowResource.size())
        return;
    if (!HasShadowSamples()) {
        info.shadowOpcode = opcode;
        info.shadowSampler = sampler;
    } else if (opcode != info.shadowOpcode || sampler != info.shadowSampler) {
        return;
    }
    info.isShadowResource[resource] = true;
    info.highestShadowResource = std::max(info.highestShadowResource, resource);
}

void CPixelShader::CountTexelOffsets(const CShaderInstruction& instruction) {
    SPixelShaderInfo& info = GetInfo();
    const uint32_t resource =
        instruction.GetSourceOperand(GetResourceSlot(instruction.GetOpcode())).number;
    if (resource >= info.texelOffsetCounts.size())
        return;
    info.usesTexelOffsets = true;
    ++info.texelOffsetCounts[resource];
}

uint32_t CPixelShader::Finalize() {
    const uint32_t result = CShader::Finalize();
    if (!Succeeded(result))
        return result;
    SPixelShaderInfo& info = GetInfo();
    FindRenderTargets();
    // With flow control, a saturating move may not run, and then the output isn't saturated.
    if (GetData().hasFlowControl)
        info.isOutputSaturated = {};
    CountAttributes();
    if (GetData().writableResources.GetCount())
        info.earlyDepthMode = EEarlyDepthMode::AlwaysExecutes;
    return result;
}

void CPixelShader::FindRenderTargets() {
    constexpr uint32_t kRenderTargetLimit = 8;
    SPixelShaderInfo& info = GetInfo();
    const CShaderOutputDecl& outputs = GetData().outputs;
    info.renderTargetCount = 0;
    for (uint32_t reg : outputs.GetDeclaredIndices()) {
        const SShaderOutputDeclType& record = outputs.GetRecord(reg);
        const uint32_t components = GetComponents(record, EShaderUsage::RenderTarget);
        if (!components)
            continue;
        const uint32_t target = record.usageIndices[std::bit_width(components) - 1];
        if (target < kRenderTargetLimit)
            info.renderTargets[info.renderTargetCount++] = {target, reg};
    }
}

void CPixelShader::CountAttributes() {
    SPixelShaderInfo& info = GetInfo();
    const CShaderInputDecl& inputs = GetData().inputs;
    uint32_t position = 0;
    bool followsPrimitiveId = false;
    info.attributeCount = 0;
    info.constantAttributes = 0;
    for (uint32_t reg : inputs.GetDeclaredIndices()) {
        const SShaderInputDeclType& record = inputs.GetRecord(reg);
        if (record.usages[0] == EShaderUsage::SampleIndex)
            continue;
        followsPrimitiveId |= std::ranges::count(record.usages, EShaderUsage::PrimitiveId) != 0;
        // Behind a primitive id, the face takes an attribute's place too.
        info.attributeCount += followsPrimitiveId || record.usages[0] != EShaderUsage::Face;
        info.constantAttributes |= (record.interpolation == EInterpolationMode::Constant)
                                   << position++;
    }
}

uint32_t CPixelShader::ValidateDeclarations() {
    return GetLevel() <= kHighestLevel ? kSuccess : kInvalidRequest;
}

bool CPixelShader::GetMostOffsetSampledResource(uint32_t& reg) const {
    constexpr uint32_t kWorthwhileCount = 3;
    const auto& counts = GetInfo().texelOffsetCounts;
    const auto most = std::ranges::max_element(counts);
    reg = static_cast<uint32_t>(most - counts.begin());
    return *most >= kWorthwhileCount;
}

} // namespace Dovr3D
