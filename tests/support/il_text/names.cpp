/*
 * Pairs words of the text form with enum values in one private table for each enum and publishes
 * the tables as read-only spans. FindValue goes from word to value and FindText from value to
 * word; both take the first match, so a repeated key would hide the later entry. The parser cuts
 * some words at digits or underscores before the lookup, which limits their spelling. The header's
 * extern declarations must come first, or the const spans would be private to this file.
 */
#include "support/il_text/names.h"

namespace il_text {

using namespace Dovr3D;

namespace {

// ReadRegister ends the word at the first digit, so an entry can't contain one. Whole words are
// compared, which keeps `c` and `cb` apart: `cb3` is ConstantBuffer 3, `c3` is DirectConstant 3.
constexpr SName<ERegisterType> kRegisterTypeNames[] = {
    {"none", ERegisterType::None},
    {"r", ERegisterType::Temporary},
    {"v", ERegisterType::Input},
    {"o", ERegisterType::Output},
    {"s", ERegisterType::Sampler},
    {"t", ERegisterType::Resource},
    {"cb", ERegisterType::ConstantBuffer},
    {"c", ERegisterType::DirectConstant},
    {"p", ERegisterType::Predicate},
    {"prim", ERegisterType::PrimitiveId},
    {"null", ERegisterType::Null},
    {"rast", ERegisterType::Rasterizer},
    {"pc", ERegisterType::PatchConstant},
    {"ocp", ERegisterType::OutputControlPoint},
    {"cpid", ERegisterType::ControlPointId},
    {"fork", ERegisterType::ForkInstance},
    {"join", ERegisterType::JoinInstance},
    {"sv", ERegisterType::SystemValue},
    {"u", ERegisterType::WritableResource},
    {"gm", ERegisterType::GroupMemory},
    {"tm", ERegisterType::ThreadMemory},
    {"tid", ERegisterType::ThreadId},
    {"tgid", ERegisterType::ThreadGroupId},
    {"tidg", ERegisterType::ThreadIdInGroup},
    {"tidx", ERegisterType::ThreadIndexInGroup},
    {"ptr", ERegisterType::Pointer},
    {"gsid", ERegisterType::GeometryInstance},
    {"dbg", ERegisterType::DebugValue},
    {"pf", ERegisterType::PatchFactor},
    {"pair", ERegisterType::PixelPair},
};

// Matched against one suffix of an opcode, cut out between underscores, so an entry can't contain
// an underscore. ApplySuffix asks here first; an entry named `z` would hide the test selector.
constexpr SName<EComparison> kComparisonNames[] = {
    {"gt", EComparison::Greater},
    {"eq", EComparison::Equal},
    {"ge", EComparison::GreaterEqual},
    {"lt", EComparison::Less},
    {"ne", EComparison::NotEqual},
    {"le", EComparison::LessEqual},
};

constexpr SName<ETestSelector> kTestSelectorNames[] = {
    {"z", ETestSelector::Zero},
    {"nz", ETestSelector::NonZero},
};

// Used for the brackets behind an opcode, as in `(2d)`, and for attributes of a declaration. There
// the words share one list with return kinds, interpolation modes and usages, so no two tables may
// have the same word.
constexpr SName<EResourceDimension> kDimensionNames[] = {
    {"buffer", EResourceDimension::Buffer},
    {"1d", EResourceDimension::Texture1D},
    {"1darray", EResourceDimension::Texture1DArray},
    {"2d", EResourceDimension::Texture2D},
    {"2darray", EResourceDimension::Texture2DArray},
    {"3d", EResourceDimension::Texture3D},
    {"cube", EResourceDimension::TextureCube},
    {"cubearray", EResourceDimension::TextureCubeArray},
};

constexpr SName<EResourceReturnKind> kReturnKindNames[] = {
    {"raw", EResourceReturnKind::Raw},
    {"structured", EResourceReturnKind::Structured},
};

// ReadAttribute strips the digits at the end before it looks here: `texcoord3` is
// TextureCoordinate with index 3, `quadedge2` is QuadEdgeFactor0 with index 2, and plain
// `position` has index 0. An entry that ends in a digit would not be found.
constexpr SName<EShaderUsage> kUsageNames[] = {
    {"position", EShaderUsage::Position},
    {"depth", EShaderUsage::Depth},
    {"blendweight", EShaderUsage::BlendWeight},
    {"blendindices", EShaderUsage::BlendIndices},
    {"normal", EShaderUsage::Normal},
    {"psize", EShaderUsage::PointSize},
    {"texcoord", EShaderUsage::TextureCoordinate},
    {"tangent", EShaderUsage::Tangent},
    {"binormal", EShaderUsage::Binormal},
    {"tessfactor", EShaderUsage::TessFactor},
    {"color", EShaderUsage::PrimaryColor},
    {"specular", EShaderUsage::SecondaryColor},
    {"fogcoord", EShaderUsage::FogCoordinate},
    {"fog", EShaderUsage::FogFactor},
    {"edgeflag", EShaderUsage::EdgeFlag},
    {"clip", EShaderUsage::ClipDistance},
    {"face", EShaderUsage::Face},
    {"cull", EShaderUsage::CullDistance},
    {"slice", EShaderUsage::RenderTargetSlice},
    {"viewport", EShaderUsage::Viewport},
    {"vertexid", EShaderUsage::VertexId},
    {"primitiveid", EShaderUsage::PrimitiveId},
    {"instanceid", EShaderUsage::InstanceId},
    {"sampleindex", EShaderUsage::SampleIndex},
    {"coverage", EShaderUsage::CoverageMask},
    {"quadedge", EShaderUsage::QuadEdgeFactor0},
    {"quadinside", EShaderUsage::QuadInsideFactor0},
    {"triedge", EShaderUsage::TriangleEdgeFactor0},
    {"triinside", EShaderUsage::TriangleInsideFactor},
    {"linefactor", EShaderUsage::LineFactor0},
    {"threadid", EShaderUsage::ThreadId},
    {"groupid", EShaderUsage::ThreadGroupId},
    {"threadidingroup", EShaderUsage::ThreadIdInGroup},
    {"threadindex", EShaderUsage::ThreadIndexInGroup},
    {"depthge", EShaderUsage::DepthGreaterEqual},
    {"depthle", EShaderUsage::DepthLessEqual},
};

constexpr SName<EInterpolationMode> kInterpolationModeNames[] = {
    {"default", EInterpolationMode::Default},
    {"constant", EInterpolationMode::Constant},
    {"linear", EInterpolationMode::Linear},
    {"centroid", EInterpolationMode::LinearCentroid},
    {"noperspective", EInterpolationMode::LinearNoPerspective},
    {"noperspective_centroid", EInterpolationMode::LinearNoPerspectiveCentroid},
    {"sample", EInterpolationMode::LinearSample},
    {"noperspective_sample", EInterpolationMode::LinearNoPerspectiveSample},
};

} // namespace

// constinit has the spans ready before dynamic initialisation, so static objects elsewhere can use
// them. The lookups deduce Value from a span, which a plain array argument would not allow.
constinit const std::span<const SName<ERegisterType>> kRegisterTypes = kRegisterTypeNames;
constinit const std::span<const SName<EComparison>> kComparisons = kComparisonNames;
constinit const std::span<const SName<ETestSelector>> kTestSelectors = kTestSelectorNames;
constinit const std::span<const SName<EResourceDimension>> kDimensions = kDimensionNames;
constinit const std::span<const SName<EResourceReturnKind>> kReturnKinds = kReturnKindNames;
constinit const std::span<const SName<EShaderUsage>> kUsages = kUsageNames;
constinit const std::span<const SName<EInterpolationMode>> kInterpolationModes =
    kInterpolationModeNames;

} // namespace il_text
