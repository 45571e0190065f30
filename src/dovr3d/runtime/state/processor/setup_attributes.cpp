// Which row of a vertex feeds which attribute of the pixel kernel. The kernel has one attribute for
// each of its inputs that is interpolated, in their order, and then one for fog if it declares
// none.
#include <algorithm>
#include <bit>
#include <optional>

#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {
namespace {

using V6HDL::EAttributeConstant;
using V6HDL::MapPixelInputs;
using Rasterizer = V6HDL::ConfigureRasterizer;

// The rows of a vertex behind its header, position and distances: the outputs of the last vertex
// stage in their order, or else the elements of the declaration.
class CVertexRows {
public:
    explicit CVertexRows(const SStateRecord& record) {
        if (const CShader* shader = record.GetLastVertexShader()) {
            const CShaderOutputDecl& outputs = shader->GetData().outputs;
            for (const uint32_t reg : outputs.GetDeclaredIndices())
                Add(reg, outputs.GetRecord(reg));
            hasDistances = shader->GetData().writesClipOrCullDistances;
            return;
        }
        for (uint64_t rest = record.usedVertexElements; rest; rest &= rest - 1) {
            const auto index = static_cast<uint32_t>(std::countr_zero(rest));
            const SVertexElement& element = record.vertexElements[index];
            hasDistances |= element.usage == EShaderUsage::ClipDistance ||
                            element.usage == EShaderUsage::CullDistance;
            if (element.usage != EShaderUsage::VertexHeader &&
                element.usage != EShaderUsage::EdgeFlag)
                Add(index, {.usages = {element.usage},
                               .usageIndices = {static_cast<uint8_t>(element.usageIndex)}});
        }
    }

    std::optional<uint32_t> FindRegister(uint32_t reg) const {
        if (reg >= 64 || !(registers_ >> reg & 1))
            return {};
        return std::popcount(registers_ & ((uint64_t{1} << reg) - 1));
    }
    std::optional<uint32_t> FindUsage(
        EShaderUsage usage, std::optional<uint32_t> index = {}) const {
        for (uint32_t row = 0; row < count_; ++row)
            for (uint32_t component = 0; component < 4; ++component)
                if (rows_[row].usages[component] == usage &&
                    (!index || rows_[row].usageIndices[component] == *index))
                    return row;
        return {};
    }

    bool hasDistances = false;

private:
    void Add(uint32_t reg, const SShaderOutputDeclType& row) {
        if (count_ < rows_.size() && reg < 64) {
            rows_[count_++] = row;
            registers_ |= uint64_t{1} << reg;
        }
    }

    std::array<SShaderOutputDeclType, kVertexElementCount> rows_;
    uint32_t count_ = 0;
    uint64_t registers_ = 0;
};

struct SInput {
    uint32_t reg;
    EShaderUsage usage;
    uint32_t usageIndex;
    EInterpolationMode interpolation;
};

// Describes one input of the pixel kernel. Nothing for an input that the payload brings by itself.
std::optional<SInput> DescribeInput(uint32_t reg, const SShaderInputDeclType& input) {
    for (uint32_t component = 0; component < 4; ++component) {
        const EShaderUsage usage = input.usages[component];
        if (input.componentMask >> component & 1 && usage != EShaderUsage::Position &&
            usage != EShaderUsage::Face && usage != EShaderUsage::SampleIndex)
            return SInput{reg, usage, input.usageIndices[component], input.interpolation};
    }
    return {};
}

class CAttributeMap {
public:
    CAttributeMap(const SAttributeState& state, const CVertexRows& rows, bool drawsPoints)
        : state_(state), rows_(rows), drawsPoints_(drawsPoints) {
        if (state.remapsCoordinates)
            for (uint32_t coordinate = 0; coordinate < kTextureCoordinateCount; ++coordinate)
                remapsCoordinates_ |= state.coordinateSources[coordinate] != coordinate;
    }

    void AddInput(const SInput& input) {
        if (IsFlat(input))
            Mark(MapPixelInputs::kFlat);
        const uint32_t output = state_.remapsInputs && input.reg < kPixelInputCount
                                    ? state_.inputSources[input.reg]
                                    : input.reg;
        std::optional<uint32_t> row = rows_.FindRegister(output);

        if (IsColor(input))
            return AddColor(state_.colors[input.usage == EShaderUsage::SecondaryColor], row);
        if (input.usage == EShaderUsage::TextureCoordinate &&
            input.usageIndex < kTextureCoordinateCount)
            return AddCoordinate(input.usageIndex, row);
        // Where no vertex brings the primitives' numbers, the set-up unit counts them.
        if (input.usage == EShaderUsage::PrimitiveId)
            return Add(rows_.FindUsage(input.usage), EAttributeConstant::PrimitiveId);
        Add(row, EAttributeConstant::Unfed);
    }

    // Vertices may bring the fog factor in the alpha of their second colour.
    void AddFog(EFogTableMode mode) {
        std::optional<uint32_t> row = rows_.FindUsage(
            mode == EFogTableMode::None ? EShaderUsage::FogFactor : EShaderUsage::FogCoordinate);
        if (!row && mode == EFogTableMode::None)
            row = rows_.FindUsage(EShaderUsage::SecondaryColor);
        Add(row, EAttributeConstant::Zeros);
    }

    MapPixelInputs command;
    uint32_t count = 0;
    uint32_t lastRow = 0;

private:
    static bool IsColor(const SInput& input) {
        return input.usage == EShaderUsage::PrimaryColor ||
               input.usage == EShaderUsage::SecondaryColor;
    }

    bool IsFlat(const SInput& input) const {
        EInterpolationMode mode = input.interpolation;
        // Shaders of model 3 declare their colours as interpolated from the centroid. The shade
        // mode is for these colours as well.
        if (IsColor(input) && mode == EInterpolationMode::LinearCentroid)
            mode = EInterpolationMode::Default;
        if (mode == EInterpolationMode::Default) {
            if (input.usage == EShaderUsage::TextureCoordinate)
                mode = state_.textureInterpolation;
            else if (IsColor(input))
                mode = state_.colorInterpolation;
            else if (input.usage == EShaderUsage::FogCoordinate ||
                     input.usage == EShaderUsage::FogFactor)
                mode = state_.fogInterpolation;
        }
        return mode == EInterpolationMode::Constant;
    }

    void AddColor(const SColorInput& color, std::optional<uint32_t> row) {
        EAttributeConstant constant = EAttributeConstant::Unfed;
        if (color.value == SFloat4{0, 0, 0, 0})
            constant = EAttributeConstant::Zeros;
        else if (color.value == SFloat4{1, 1, 1, 1})
            constant = EAttributeConstant::Ones;
        Add(color.isForced ? std::nullopt : row, constant);
    }

    void AddCoordinate(uint32_t coordinate, std::optional<uint32_t> row) {
        // Wrapping is a property of the vertices' set of coordinates, whichever input that feeds.
        const uint32_t set = remapsCoordinates_ ? state_.coordinateSources[coordinate] : coordinate;
        if (remapsCoordinates_)
            row = rows_.FindUsage(EShaderUsage::TextureCoordinate, set);
        if (drawsPoints_ && state_.spriteCoordinates >> coordinate & 1) {
            Mark(MapPixelInputs::kSpriteCoordinates);
            row = row.value_or(count);
        }
        if (count < MapPixelInputs::kMappedAttributes)
            command.Set(MapPixelInputs::Wraps(count), state_.coordinateWraps[set]);
        Add(row, EAttributeConstant::Unfed);
    }

    void Mark(V6HDL::Word<> attributes) {
        if (count < 32)
            command.Set(attributes, command.Get(attributes) | 1u << count);
    }

    void Add(std::optional<uint32_t> row, EAttributeConstant otherwise) {
        const uint32_t attribute = count++;
        const bool isMapped = attribute < MapPixelInputs::kMappedAttributes;
        const uint32_t source = isMapped ? row.value_or(attribute) : attribute;
        lastRow = std::max(lastRow, source);
        if (!isMapped)
            return;
        command.Set(MapPixelInputs::Source(attribute), source);
        if (!row) {
            command.Set(MapPixelInputs::Overrides(attribute), MapPixelInputs::kAllComponents);
            command.Set(MapPixelInputs::Constant(attribute), otherwise);
        }
    }

    const SAttributeState& state_;
    const CVertexRows& rows_;
    const bool drawsPoints_;
    bool remapsCoordinates_ = false;
};

bool DrawsPoints(const SStateRecord& record) {
    constexpr auto kPoint = static_cast<uint32_t>(EFillMode::Point);
    const Rasterizer& rasterizer = record.image.rasterizer;
    return record.topology <= EPrimitiveTopology::BackFacePointList ||
           rasterizer.Get(Rasterizer::kFrontFill) == kPoint ||
           rasterizer.Get(Rasterizer::kBackFill) == kPoint;
}

} // namespace

void CVorn6PrivateStateProcessor::BuildSetupAttributes() {
    SStateRecord& record = *record_;
    const CVertexRows rows(record);
    const bool drawsPoints = DrawsPoints(record);
    CAttributeMap map(record.attributes, rows, drawsPoints);

    const CPixelShader* shader = record.GetPixelShader();
    if (const CVorn6PixelShaderKernelProgram* program = cache_->GetPixelProgram();
        program && shader) {
        const CShaderInputDecl& inputs = shader->GetData().inputs;
        for (const uint32_t reg : inputs.GetDeclaredIndices())
            if (const std::optional<SInput> input = DescribeInput(reg, inputs.GetRecord(reg)))
                map.AddInput(*input);
        const auto& key = program->GetKey();
        if (key.ReadsFogInput() && !inputs.IsDeclared(key.fogRegister))
            map.AddFog(key.fogTableMode);
    }

    MapPixelInputs& command = record.Edit(EBlock::PixelInputs, record.image.pixelInputs);
    map.command.Set(MapPixelInputs::kSpriteOrigin, command.Get(MapPixelInputs::kSpriteOrigin));
    map.command.Set(MapPixelInputs::kAttributeCount, command.Get(MapPixelInputs::kAttributeCount));
    map.command.Set(MapPixelInputs::kRemap, shader || !isVorn6_);
    map.command.Set(MapPixelInputs::kUrbReadOffset, rows.hasDistances ? 2 : 1);
    map.command.Set(MapPixelInputs::kUrbReadLength, map.lastRow / 2 + 1);
    command = map.command;
    SetAttributeCount(map.count);

    const bool hasPointSize = record.GetLastVertexShader()
                                  ? rows.FindUsage(EShaderUsage::PointSize).has_value()
                                  : record.vertexInput.hasPointSize;
    record.Update(EBlock::Rasterizer, record.image.rasterizer, Rasterizer::kPointWidthFromState,
        !drawsPoints || !hasPointSize);
}

void CVorn6PrivateStateProcessor::SetAttributeCount(uint32_t count) {
    SStateRecord& record = *record_;
    count = std::min(count, limits_.attributeCount);
    record.Update(
        EBlock::PixelInputs, record.image.pixelInputs, MapPixelInputs::kAttributeCount, count);
    if (record.pixelStage.attributeCount != count)
        record.EditPixelStage().attributeCount = count;
}

} // namespace Dovr3D
