// Which primitives go on from the clipper, and whether any pixel could come of them.
#include <bit>

#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/number_conversions.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "dovr3d/shaders/hull_shader.h"
#include "dovr3d/shaders/stream_output.h"

namespace Dovr3D {
namespace {

using Clipper = V6HDL::ConfigureClipper;
using V6HDL::EClipMode;

// The clipper cuts points, lines and triangles, and nothing else.
bool CanBeClipped(EPrimitiveTopology topology) {
    // Relies on the order of the enumeration: what stands before QuadList can be cut, and Polygon,
    // which stands apart, is named on its own.
    return topology < EPrimitiveTopology::QuadList || topology == EPrimitiveTopology::Polygon;
}

// Clip and cull distances share the eight places of a vertex, in their order.
class CDistanceMasks {
public:
    // The distances come from the last shader that puts out vertices or, when there is none,
    // straight from the vertex elements. A shader that declares no distances leaves both masks at
    // zero.
    explicit CDistanceMasks(const SStateRecord& record) {
        if (const CShader* shader = record.GetLastVertexShader()) {
            if (shader->GetData().writesClipOrCullDistances)
                AddOutputs(shader->GetData().outputs);
        } else {
            // Visits the used elements from the lowest up, as `rest &= rest - 1` clears the lowest
            // set bit. For 0b1010 these are elements 1 and 3.
            for (uint64_t rest = record.usedVertexElements; rest; rest &= rest - 1)
                Add(record.vertexElements[std::countr_zero(rest)].usage);
        }
    }

    uint32_t clip = 0;
    uint32_t cull = 0;

private:
    void AddOutputs(const CShaderOutputDecl& outputs) {
        // The order of registers and of the usages within them decides which bit a distance gets,
        // so it must stay the declared one.
        for (const uint32_t reg : outputs.GetDeclaredIndices())
            for (const EShaderUsage usage : outputs.GetRecord(reg).usages)
                Add(usage);
    }
    void Add(EShaderUsage usage) {
        // Both kinds draw from the same run of bits. Clip, clip, cull gives clip 0b011 and cull
        // 0b100; other usages take no bit.
        if (usage == EShaderUsage::ClipDistance || usage == EShaderUsage::CullDistance) {
            (usage == EShaderUsage::ClipDistance ? clip : cull) |= next_;
            next_ <<= 1;
        }
    }

    // The bit for the next distance of either kind.
    uint32_t next_ = 1;
};

bool InterpolatesWithoutPerspective(const CVorn6PixelShaderKernelProgram* program) {
    if (!program)
        return false;
    // The binding names all six modes in their declared order, so a change to that order would
    // silently change which ones are tested. Without a pixel program the answer is false.
    const auto& [center, centroid, sample, plainCenter, plainCentroid, plainSample] =
        program->GetInputs().barycentricModes;
    return plainCenter || plainCentroid || plainSample;
}

} // namespace

// The order of the tests matters. A stream output that rasterizes no stream settles the question,
// even if a pixel shader is bound. After that a pixel shader or depth operation is enough, then a
// depth or stencil test. Rectangles count by themselves on generations other than 6.
bool CVorn6PrivateStateProcessor::IsRasterizationNeeded() const {
    const SStateRecord& record = *record_;
    const CStreamOutput* streamOutput = record.streamOutput.declaration;
    if (streamOutput && streamOutput->GetRasterizedStream() == CStreamOutput::kNoStream)
        return false;
    if (record.GetPixelShader() || record.pixelStage.HasDepthOperation())
        return true;
    const V6HDL::DepthStencilState& tests = record.GetDepthStencil();
    const bool drawsRectangles = record.topology == EPrimitiveTopology::RectangleList ||
                                 record.topology == EPrimitiveTopology::TiledRectangleList;
    return tests.Get(tests.kDepthTest) || tests.Get(tests.kStencilTest) ||
           (drawsRectangles && !isVorn6_);
}

// The last stage that makes primitives decides: the geometry shader, then the tessellator, then
// the topology of the draw.
EPrimitiveTopology CVorn6PrivateStateProcessor::GetEffectiveTopology() const {
    using enum EPrimitiveTopology;
    const SStateRecord& record = *record_;
    if (const CGeometryShader* shader = record.GetGeometryShader())
        return static_cast<EPrimitiveTopology>(shader->GetInfo().outputTopology);
    if (const CShader* hull = record.Stage(EShaderStage::Hull).shader) {
        // Indexed by the hull shader's declared output. Values 2 and 3 both give triangle strips,
        // and a value past the table falls back to the draw's topology.
        constexpr EPrimitiveTopology kTessellated[] = {
            PointList, LineStrip, TriangleStrip, TriangleStrip};
        const uint32_t declared =
            static_cast<const CHullShader*>(hull)->GetInfo().tessellator.outputTopology;
        return declared < std::size(kTessellated) ? kTessellated[declared] : record.topology;
    }
    // Without stream output the switch is given PointList, which leads to the default, so a
    // topology with adjacency is returned unchanged. With it, the adjacent vertices are dropped
    // from the topology.
    switch (record.streamOutput.declaration ? record.topology : PointList) {
    case LineListWithAdjacency:
        return LineList;
    case LineStripWithAdjacency:
        return LineStrip;
    case TriangleListWithAdjacency:
        return TriangleList;
    case TriangleStripWithAdjacency:
        return TriangleStrip;
    default:
        return record.topology;
    }
}

EClipMode CVorn6PrivateStateProcessor::GetClipMode(bool& isEnabled) const {
    const SStateRecord& record = *record_;
    const Clipper& clipper = record.image.clipper;
    // Nothing is to reach the rasterizer, yet the clipper is reported as enabled, because
    // RejectAll is a mode of the clipper itself.
    if (!record.needsRasterization) {
        isEnabled = true;
        return EClipMode::RejectAll;
    }
    const bool canBeClipped = CanBeClipped(GetEffectiveTopology());
    // The test in X and Y turns the clipper on by itself. The guard band and Z tests do so only
    // for primitives that can be cut and that come from a vertex shader.
    isEnabled = clipper.Get(Clipper::kXYTest) ||
                (canBeClipped && record.GetVertexShader() &&
                    (clipper.Get(Clipper::kGuardBandTest) || clipper.Get(Clipper::kZTest)));
    // Positions that are already transformed are let through as they are.
    if (isEnabled && clipper.Get(Clipper::kPretransformed))
        return EClipMode::AcceptAll;
    return isEnabled && !canBeClipped ? EClipMode::RejectAll : EClipMode::Clip;
}

void CVorn6PrivateStateProcessor::BuildClipper() {
    SStateRecord& record = *record_;
    // Works on a copy and compares it at the end, so the block is opened for editing only if a
    // field really differs. `needsRasterization` must be settled before this runs.
    Clipper clipper = record.image.clipper;
    bool isEnabled = false;
    clipper.Set(Clipper::kMode, GetClipMode(isEnabled));
    clipper.Set(Clipper::kEnable, isEnabled);
    clipper.Set(Clipper::kStatistics,
        record.needsRasterization &&
            record.image.rasterizer.Get(V6HDL::ConfigureRasterizer::kStatistics));

    constexpr uint32_t kFractionBits = V6HDL::ConfigureRasterizer::kPointWidthFractionBits;
    // Both limits go in as fixed-point numbers with the rasterizer's count of fraction bits.
    clipper.Set(Clipper::kLeastPointWidth, FloatToFixed(record.pointSize.least, kFractionBits));
    clipper.Set(
        Clipper::kGreatestPointWidth, FloatToFixed(record.pointSize.greatest, kFractionBits));

    // A geometry shader decides by what it writes. Without one, the slice and viewport can come
    // only from the header of the vertex input.
    const CGeometryShader* geometry = record.GetGeometryShader();
    const bool hasHeader = record.vertexInput.hasViewport;
    const bool picksSlice = geometry ? geometry->GetData().writesRenderTargetSlice : hasHeader;
    const bool picksViewport = geometry ? geometry->GetData().writesViewport : hasHeader;
    clipper.Set(Clipper::kFirstSliceOnly, !picksSlice);
    // The field holds an index and not a count: with 4 viewports it is 3. If nothing picks a
    // viewport, it is 0.
    clipper.Set(Clipper::kLastViewport, picksViewport ? record.viewportCount - 1 : 0);

    const CDistanceMasks distances(record);
    clipper.Set(Clipper::kClipDistances, distances.clip);
    clipper.Set(Clipper::kCullDistances, distances.cull);
    clipper.Set(
        Clipper::kNonPerspectiveSets, InterpolatesWithoutPerspective(cache_->GetPixelProgram()));
    if (clipper != record.image.clipper)
        record.Edit(EBlock::Clipper, record.image.clipper) = clipper;
}

} // namespace Dovr3D
