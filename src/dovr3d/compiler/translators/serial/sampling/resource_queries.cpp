// What a shader asks about a resource: its size, its samples and where they lie.

#include "dovr3d/compiler/translators/sample_positions.h"
#include "dovr3d/compiler/translators/serial/sampling/sampler_request.h"
#include "dovr3d/compiler/translators/serial/serial_handlers.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum EComparison;
using Operand = const SLirOperand&;

// How many components of a size have a reciprocal: not layers and levels, and a cube has no depth.
uint32_t CountExtents(const SSampledResource& resource) {
    // With no extents, a buffer's length takes the plain integer-to-float path in
    // TranslateResourceInfo.
    if (resource.dimension == EResourceDimension::Buffer)
        return 0;
    return resource.IsCube() ? 2 : resource.coordinateCount;
}

// Serves three opcodes: sizes as integers, as floats, or as floats with reciprocal extents. Source
// 0's x is the level and source 1 the resource.
void TranslateResourceInfo(CSerialEmitter& e) {
    constexpr uint32_t kResource = 1;
    const SSampledResource resource = DescribeResource(e, kResource);
    const CLirVector size = AskSize(e, resource, e.Source(0, kX));
    // Stays 0 for the other two opcodes, so no component passes the test for a reciprocal below.
    // With a coordinateCount of 2, a size of (256, 128, 1, 9) is answered as (1/256, 1/128, 1.0,
    // 9.0).
    const uint32_t reciprocals =
        e.GetOpcode() == EShaderOpcode::ResourceInfoReciprocal ? CountExtents(resource) : 0;
    e.ForEachWritten([&](uint32_t c) {
        // The swizzle is resolved by hand, because whether a reciprocal is due depends on the
        // component that is picked and not on where it is written.
        const uint32_t selected = e.GetInstruction().GetSourceOperand(kResource).GetSelector(c);
        if (e.GetOpcode() == EShaderOpcode::ResourceInfoUnsigned)
            e.WriteBits(size[selected]);
        else if (selected < reciprocals)
            e.Write(FRCP, e.Alu(UTOF, size[selected]));
        else
            e.Write(UTOF, size[selected]);
    });
}

void TranslateBufferInfo(CSerialEmitter& e) {
    e.Require(!e.IsGeneration6());
    // A buffer has one level, 0, and its length comes back in x. The same value goes to every
    // written component.
    const auto length = AskSize(e, {0, EResourceDimension::Buffer}, Int(0))[kX];
    e.ForEachWritten([&](uint32_t) { e.WriteBits(length); });
}

// ---- Samples, of the resource or the rasterizer in source 0

CLirVector AskSampleInfo(CSerialEmitter& e) {
    // The rasterizer is no bound resource, so it needs its own opcode, the one that
    // HasValidBindings lets through for other register types.
    const bool isRasterizer =
        e.GetInstruction().GetSourceOperand(0).GetType() == ERegisterType::Rasterizer;
    return AskSampler(e, {.opcode = isRasterizer ? SAMPLEINFO_RAST_UINT : SAMPLEINFO_UINT,
                             .resource = {0, EResourceDimension::None}});
}

// The value where the comparison with `with` fails, else the replacement.
SLirOperand Replace(CSerialEmitter& e, Operand value, Operand compared, EComparison comparison,
    uint32_t with, Operand replacement) {
    // The flag is negated so that USEL takes its first operand, the value, where the comparison
    // fails.
    return e.Select(USEL, !e.Compare(ICMP, comparison, compared, Int(with)), value, replacement);
}

void TranslateSampleInfo(CSerialEmitter& e) {
    // The lowest code that stands for two samples: 3, or 4 on adapters whose codes start one
    // higher.
    const uint32_t codeOfTwo = 3 + e.IsSet(EAdapterFlag::SampleCodesFromOne);
    const CLirVector info = AskSampleInfo(e);
    const SLirOperand& code = info[kW];
    auto count = info[kX];
    // Must come before the next replacement, which itself writes 2: in the other order a real
    // count of two would turn into 4.
    if (e.IsSet(EAdapterFlag::SampleCodeTwoMeansFour))
        count = Replace(e, count, count, Equal, 2, Int(4));
    count = Replace(e, count, code, GreaterEqual, codeOfTwo, Int(2));
    // The code just below that of two samples, 2 or 3 depending on the adapter, is answered with a
    // count of 0.
    if (e.IsSet(EAdapterFlag::UnusedSampleCodeMeansNone))
        count = Replace(e, count, code, Equal, codeOfTwo - 1, Int(0));
    if (e.GetOpcode() == EShaderOpcode::SampleCount)
        count = e.Alu(UTOF, count);
    // Integer 0 and float 0.0 have the same bits, so the padding suits both opcodes.
    e.WriteSwizzled({count, Int(0), Int(0), Int(0)}, 0);
}

// Answers the pixel's centre for a sample that the surface does not have.
void TranslateSamplePosition(CSerialEmitter& e) {
    // Equals no index in the loops below, so the position chosen so far survives.
    constexpr SLirOperand kNoSample = Int(-1);
    const CLirVector info = AskSampleInfo(e);
    const auto wanted = e.Alu(IMOV, e.Source(1, kX));
    CLirVector position = {Float(0), Float(0), Float(0), Float(0)};
    // The sample count is known only when the shader runs, so selects for every pattern of the
    // generation are emitted, and the surface's code decides which of them can match.
    for (const SSamplePattern& pattern : kSamplePatterns) {
        if (e.IsGeneration6() && !pattern.existsOnGeneration6)
            continue;
        const auto count = static_cast<uint32_t>(pattern.positions.size());
        const uint32_t code = pattern.code + e.IsSet(EAdapterFlag::SampleCodesFromOne);
        auto sample = Replace(e, wanted, info[kW], NotEqual, code, kNoSample);
        // Patterns with the same code are told apart by the number of samples in x.
        if (pattern.sharesCode && !e.IsGeneration6())
            sample = Replace(e, sample, info[kX], NotEqual, count, kNoSample);
        // A chain of selects: sample 2 of a pattern of four keeps the old position at i = 0, 1 and
        // 3 and takes positions[2] at i = 2. An index of 7 matches nothing and leaves the centre.
        for (uint32_t i = 0; i < count; ++i) {
            const auto isOther = e.Compare(ICMP, NotEqual, sample, Int(i));
            position[kX] = e.Select(USEL, isOther, position[kX], Float(pattern.positions[i].x));
            position[kY] = e.Select(USEL, isOther, position[kY], Float(pattern.positions[i].y));
        }
    }
    e.WriteSwizzled(position, 0);
}

} // namespace

CSerialHandler FindResourceQueryHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // Opcodes with a common handler are told apart inside it by GetOpcode(), so a new entry must
    // also fit the branches there.
    static constexpr SSerialHandler kHandlers[] = {
        {ResourceInfo, EachRow<TranslateResourceInfo>},
        {ResourceInfoUnsigned, EachRow<TranslateResourceInfo>},
        {ResourceInfoReciprocal, EachRow<TranslateResourceInfo>},
        {BufferInfo, EachRow<TranslateBufferInfo>},
        {SampleCount, EachRow<TranslateSampleInfo>},
        {SampleCountUnsigned, EachRow<TranslateSampleInfo>},
        {SamplePosition, EachRow<TranslateSamplePosition>},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
