/*
 * Translates the sampling, gathering and texel loading instructions of a shader into messages to
 * the sampler. CCoordinates takes source 0 and copies it into a register of its own once something
 * has to change, so the shader's register stays intact. TranslateSample prepares the coordinates,
 * appends the further sources in the order of GetValues and asks the resource. The two gradient
 * handlers differ in who finds the level: one hands the gradients to the sampler, the other
 * computes the level from them and sends it along. The handlers end by applying the resource's
 * swizzle and delivering the texel.
 */
#include <algorithm>

#include "dovr3d/compiler/translators/parallel/bound_resource.h"
#include "dovr3d/compiler/translators/parallel/cube_coordinates.h"
#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "services/adapter_flag.h"

namespace Dovr3D::VectorHandlers {

using enum EParallelOpcode;

namespace {

// The sources that bring what an operation wants besides the coordinates, in its order.
struct SSampleValues {
    uint32_t count = 0;
    std::array<uint32_t, 2> sources{};
};

// The order is that of the message, not of the shader: SAMPLE_PLC takes source 4, the reference,
// before source 3, the level. Together with the coordinates and the LD_MCS answer of a
// multisampled load there are never more than three values, which is what TranslateSample has room
// for.
constexpr SSampleValues GetValues(EParallelOpcode operation) {
    switch (operation) {
    case LOAD2DMS:
        return {1, {2}};
    case SAMPLE_PL:
    case SAMPLE_C_LZ:
    case SAMPLE_LC:
    case GATHER4_C:
        return {1, {3}};
    case SAMPLE_PLC:
        return {2, {4, 3}};
    case GATHER4_PO:
        return {1, {1}};
    case GATHER4_PO_C:
        return {2, {1, 4}};
    // SAMPLE_L ends here too, as its level travels in w of the coordinates.
    default:
        return {};
    }
}

// Leans on the order of the enumeration: an opcode inserted between GATHER4_C and GATHER4_PO_C
// would count as a gather.
bool IsGather(EParallelOpcode operation) {
    return operation == GATHER4 || IsBetween(operation, GATHER4_C, GATHER4_PO_C);
}

// The coordinates in source 0, as the sampler must get them.
class CCoordinates {
public:
    // A level in w does not share the modifiers of the coordinates.
    CCoordinates(CVectorTranslation& t, const CBoundResource& resource, bool hasLevel = false)
        : t_(t), resource_(resource), hasLevel_(hasLevel), value_(t.Source(0)) {}

    // Read this after the changes, not before: the first change replaces the source operand by the
    // private copy.
    const SLirOperand& Get() const { return value_; }

    void Normalize(bool isProjective) {
        if (resource_.IsCube())
            return NormalizeCubeCoordinates(t_, Own(), isProjective);
        if (!isProjective || !t_.Require(resource_.GetDimension() != EResourceDimension::Buffer))
            return;
        // Own() makes the copy here, so value_ in the next statement is already the private
        // register. With two coordinates, (2, 4) and w = 2 become (1, 2); the layer of an array
        // stands behind the coordinates and is not divided.
        const SLirOperand scale = t_.Value(FRCP, Own()).Component(kW);
        t_.Alu(FMUL, value_.Masked(MaskOfFirst(resource_.GetCoordinateCount())), value_, scale);
    }

    void ClampArraySliceCoordinate() {
        if (!resource_.IsArray() || !t_.Has(EAdapterFlag::ClampArraySlice))
            return;
        // A surface has at most 512 layers, or as many whole cubes as they make.
        const SLirOperand last = Float(resource_.IsCube() ? 84 : 511);
        // The limits are the last numbers, not the counts: 512 - 1 = 511, and 512 / 6 gives 85
        // whole cubes, the last being 84. The test covers all components, but the mask below lets
        // only the layer change.
        const SLirOperand isWithin = t_.Test(FCMP, EComparison::Less, Own(), last);
        t_.Select(
            FSEL_I, value_.Masked(MaskOf(resource_.GetCoordinateCount())), isWithin, value_, last);
    }

    void ClearW() { t_.Alu(MOV_I, Own().Masked(MaskOf(kW)), Float(0)); }

private:
    // The coordinates in a register of their own, which may be changed. Swizzle and modifiers are
    // applied.
    const SLirOperand& Own() {
        // The first call finds false, leaves true and goes on to copy; later calls get the same
        // register, so changes add up.
        if (std::exchange(isOwn_, true))
            return value_;
        const SLirOperand source = value_;
        value_ = t_.Value(FMOV, source);
        // The copy above applied the modifiers to w as well. For a negated source with level 2 it
        // holds -2, and this move puts 2 back, keeping the swizzle.
        if (hasLevel_ && source.HasModifiers())
            t_.Alu(FMOV, value_.Masked(MaskOf(kW)), source.Plain().Swizzled(source.swizzle));
        return value_;
    }

    // Both references must outlive this object.
    CVectorTranslation& t_;
    const CBoundResource& resource_;
    const bool hasLevel_;
    SLirOperand value_;
    bool isOwn_ = false;
};

void Prepare(CVectorTranslation& t, const CBoundResource& resource, EParallelOpcode operation,
    CCoordinates& coordinates) {
    if (operation == LOAD_L || operation == LOAD2DMS)
        return;
    // A cube array has its layer in w, so clearing w would lose it; the test spares all arrays
    // with more than one coordinate.
    const bool gathersPlainly = operation == GATHER4 || operation == GATHER4_C;
    if (gathersPlainly && !t.IsGeneration6() &&
        !(resource.IsArray() && resource.GetCoordinateCount() > 1))
        coordinates.ClearW();
    // The operations that divide by w are not gathers, so ClearW cannot have zeroed their divisor.
    coordinates.Normalize(operation == SAMPLE_PL || operation == SAMPLE_PLC);
    coordinates.ClampArraySliceCoordinate();
}

// Half the binary logarithm of the longer gradient's square, in texels.
SLirOperand ComputeLevel(CVectorTranslation& t, const SLirOperand& size, uint32_t coordinateCount,
    const SLirOperand& alongX, const SLirOperand& alongY) {
    const auto square = [&](const SLirOperand& gradient) {
        const SLirOperand texels = t.Value(FMUL, gradient, size);
        const SLirOperand x = texels.Component(kX);
        SLirOperand sum = t.Value(FMUL, x, x);
        for (uint32_t i = kY; i < coordinateCount; ++i)
            sum = t.Value(FMAD, texels.Component(i), texels.Component(i), sum);
        return sum;
    };
    const SLirOperand first = square(alongX), second = square(alongY);
    // Halving the logarithm replaces a square root. A gradient of 1/64 on a size of 256 spans 4
    // texels; the square is 16, its logarithm 4 and the level 2.
    return t.Value(FMUL_I, t.Value(FLOG2, t.Value(FMAX, first, second)), Float(0.5f));
}

} // namespace

void TranslateSample(CVectorTranslation& t, EParallelOpcode operation) {
    const EShaderOpcode opcode = t.GetOpcode();
    // Opcodes outside the sample group, such as the loads, have their resource in source 1.
    const CBoundResource resource(t, IsSampleOpcode(opcode) ? GetResourceSlot(opcode) : 1);
    SParallelSampleOptions options = resource.DescribeAddress();
    if (IsGather(operation) && !t.IsGeneration6()) {
        options.gatherChannel =
            t.GetInstruction().GetSourceOperand(GetSamplerSlot(opcode)).GetSelector(kX);
    } else if (operation == LOAD2DMS && t.Has(EAdapterFlag::NoMultisampledOffsets)) {
        options.offsets = {};
    }

    CCoordinates coordinates(t, resource, operation == SAMPLE_L || operation == SAMPLE_LC);
    Prepare(t, resource, operation, coordinates);
    // Taken only after Prepare, which may have moved the coordinates to another register.
    std::array<SLirOperand, 3> values = {coordinates.Get()};
    uint32_t count = 1;
    const SSampleValues others = GetValues(operation);
    for (uint32_t i = 0; i < others.count; ++i)
        values[count++] = t.Source(others.sources[i]);
    // The extra answer is fetched with the same coordinates and options as the load itself and
    // goes last, behind the value from source 2.
    if (operation == LOAD2DMS && !t.IsGeneration6())
        values[count++] = resource.Ask(LD_MCS, {coordinates.Get()}, options);
    const SLirOperand texel = resource.Ask(operation, {values.data(), count}, options);
    t.Deliver(texel.Swizzled(resource.GetSwizzle()));
}

void TranslateGradientSample(CVectorTranslation& t, EParallelOpcode) {
    const CBoundResource resource(t, GetResourceSlot(t.GetOpcode()));
    t.Require(resource.GetDimension() != EResourceDimension::Buffer);
    CCoordinates coordinates(t, resource);
    coordinates.ClampArraySliceCoordinate();
    // The structure serves as a plain bundle of three for other textures; for a cube the
    // projection below replaces all of them together.
    SOnCubeFace values = {coordinates.Get(), t.Source(3), t.Source(4)};
    if (resource.IsCube())
        values = ProjectOntoCubeFace(t, values.place, values.alongX, values.alongY);
    const SLirOperand texel = resource.Ask(
        SAMPLE_G, {values.place, values.alongX, values.alongY}, resource.DescribeAddress());
    t.Deliver(texel.Swizzled(resource.GetSwizzle()));
}

// The sampler compares at a level that the kernel computes.
void TranslateGradientCompareSample(CVectorTranslation& t, EParallelOpcode) {
    const CBoundResource resource(t, GetResourceSlot(t.GetOpcode()));
    t.Require(resource.GetDimension() != EResourceDimension::Buffer);
    CCoordinates coordinates(t, resource);
    const SLirOperand alongX = t.Source(3), alongY = t.Source(4), reference = t.Source(5);
    // The size is that of level 0, so the level computed from it counts from the largest one.
    const SLirOperand size = t.Value(UTOF, resource.Ask(RESINFO_UINT, {t.Value(MOV_I, Int(0))}));
    SLirOperand level;
    if (resource.IsCube()) {
        const SOnCubeFace face = ProjectOntoCubeFace(t, coordinates.Get(), alongX, alongY);
        // The halved size treats a face as two units across: at 256 texels, one unit is 128. Only
        // two coordinates remain on a face.
        level = ComputeLevel(t, t.Value(FMUL_I, size, Float(0.5f)), 2, face.alongX, face.alongY);
    } else {
        level = ComputeLevel(t, size, resource.GetCoordinateCount(), alongX, alongY);
    }
    // Comes after the level, because the gradients belong to the direction as the shader gave it;
    // rescaling a cube's direction first would make them disagree. For other textures this changes
    // nothing.
    coordinates.Normalize(false);
    const SLirOperand texel =
        resource.Ask(SAMPLE_PLC, {coordinates.Get(), reference, level}, resource.DescribeAddress());
    t.Deliver(texel.Swizzled(resource.GetSwizzle()));
}

} // namespace Dovr3D::VectorHandlers
