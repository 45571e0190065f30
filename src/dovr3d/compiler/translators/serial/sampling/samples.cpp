// Samples, gathers and loads of texels. The resource's swizzle picks from what is answered.

#include <algorithm>
#include <iterator>

#include "dovr3d/compiler/translators/serial/sampling/texel_filters.h"
#include "dovr3d/compiler/translators/serial/sampling/texture_coordinates.h"
#include "dovr3d/compiler/translators/serial/serial_handlers.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum EShaderOpcode;

// Where the level of detail or the bias comes from.
enum class ELevel : uint8_t { None, Zero, AddressW, Source3 };

// One row of the table below: how an opcode is put to the sampler. ChooseForm works on a copy, in
// which message and level may change while the opcode still tells what the shader asked for.
struct SSampleForm {
    EShaderOpcode opcode;
    EAluOpcode message;
    ELevel level = ELevel::None;
    // The source with the value to compare with; 0 for none.
    uint8_t reference = 0;
    bool isProjected = false;
};

// Projected forms have their divisor in the address's w, so a level or bias moves to source 3 and
// a reference value that would be there moves to source 4.
constexpr SSampleForm kForms[] = {
    {Sample, SAMPLE},
    {SampleBias, SAMPLE_B, ELevel::AddressW},
    {SampleLod, SAMPLE_L, ELevel::AddressW},
    {SampleProjected, SAMPLE, ELevel::None, 0, true},
    {SampleBiasProjected, SAMPLE_B, ELevel::Source3, 0, true},
    {SampleLodProjected, SAMPLE_L, ELevel::Source3, 0, true},
    {SampleCompare, SAMPLE_C, ELevel::None, 3},
    {SampleCompareLodZero, SAMPLE_LC, ELevel::Zero, 3},
    {SampleCompareBias, SAMPLE_BC, ELevel::AddressW, 3},
    {SampleCompareLod, SAMPLE_LC, ELevel::AddressW, 3},
    {SampleCompareProjected, SAMPLE_C, ELevel::None, 3, true},
    {SampleCompareBiasProjected, SAMPLE_BC, ELevel::Source3, 4, true},
    {SampleCompareLodProjected, SAMPLE_LC, ELevel::Source3, 4, true},
    {SampleKill, SAMPLE_KILLPIX},
    {LodQuery, LOD},
    {Gather, GATHER4},
    {GatherCompare, GATHER4_C, ELevel::None, 3},
    {GatherOffset, GATHER4_PO},
    {GatherOffsetCompare, GATHER4_PO_C, ELevel::None, 4},
};

const SSampleForm* FindForm(EShaderOpcode opcode) {
    // Null for an opcode outside the table, which FindSampleHandler uses to turn it down.
    const auto* form = std::ranges::find(kForms, opcode, &SSampleForm::opcode);
    return form == std::end(kForms) ? nullptr : form;
}

SSourceToken GetSampler(const CSerialEmitter& e) {
    return e.GetInstruction().GetSourceOperand(GetSamplerSlot(e.GetOpcode()));
}

// ---- What is sent

// The form in which the opcode samples, as the sampler's state changes it.
SSampleForm ChooseForm(const CSerialEmitter& e, bool emulatesComparison) {
    // The pointer needs no test: FindSampleHandler gives out TranslateSample just for opcodes that
    // are in the table.
    SSampleForm form = *FindForm(e.GetOpcode());
    const uint32_t sampler = GetSampler(e).number;
    const bool mayDropLevel =
        form.opcode == SampleBias || (form.opcode == SampleLod && e.IsGeneration6());
    // Chroma keying comes first, and concerns only forms that would send a plain SAMPLE.
    if (form.message == SAMPLE && e.GetStage().IsChromaKeySampler(sampler)) {
        form.message = SAMPLE_KILLPIX;
    } else if (mayDropLevel && e.GetStage().IgnoresSamplerLod(sampler)) {
        // Replaces the whole form, so the level or bias goes together with the message that would
        // carry it.
        form = *FindForm(Sample);
    } else if (emulatesComparison && (form.opcode == GatherCompare || BlendsComparisons(e))) {
        // The comparison is done in the shader, on the four texels that a gather brings. GATHER4
        // takes neither a reference value nor a level.
        form.message = GATHER4;
        form.level = ELevel::None;
    } else if (emulatesComparison) {
        form.message = form.level == ELevel::Zero ? SAMPLE_L : SAMPLE;
    }
    return form;
}

SLirOperand GetLevel(CSerialEmitter& e, ELevel level) {
    switch (level) {
    case ELevel::Zero:
        return Float(0);
    case ELevel::AddressW:
        return e.Source(0, kW);
    case ELevel::Source3:
        return e.Source(3, kX);
    // Add drops kNoOperand, so forms without a level need no case of their own where the message
    // is put together.
    default:
        return kNoOperand;
    }
}

// Divides the coordinates and the reference value by the divisor. The coordinates of a cube stay,
// as a direction is the same at any length.
void Project(CSerialEmitter& e, const SSampledResource& resource, const SLirOperand& divisor,
    CLirVector& address, SLirOperand& reference) {
    // A cube's direction needs no division, so without a reference value there is nothing to do.
    if (resource.IsCube() && reference.IsNone())
        return;
    const auto scale = e.Alu(FRCP, divisor);
    // Stops before the layer of an array, which is an index and must not be scaled. With a divisor
    // of 2, coordinates (2, 4) become (1, 2) and a reference of 0.5 becomes 0.25.
    for (uint32_t c = 0; !resource.IsCube() && c < resource.coordinateCount; ++c)
        address[c] = e.Alu(FMUL, scale, address[c]);
    if (!reference.IsNone())
        reference = e.Alu(FMUL, scale, reference);
}

// Goes by the message and not the opcode, so the answer changes to false once
// MoveOffsetsIntoAddress has rewritten the message.
bool HasOffsetSource(const SSampleForm& form) {
    return form.message == GATHER4_PO || form.message == GATHER4_PO_C;
}

// Moves texel offsets that the sampler would add wrongly out of the message and into the address.
void MoveOffsetsIntoAddress(
    CSerialEmitter& e, SSampleForm& form, SSampledResource& resource, CLirVector& address) {
    // Leaves the low 6 bits of an offset, a signed number from -32 to 31. Shifting up and
    // arithmetically back extends the sign: 63 becomes -1, and 33 becomes -31.
    constexpr uint32_t kUnusedBits = 26;
    const bool isConcerned = form.message == GATHER4 || form.message == GATHER4_C ||
                             HasOffsetSource(form) || form.opcode == SampleCompareLodZero;
    if (!isConcerned || !AddsTexelOffsets(e, resource))
        return;
    const int32_t fixed[] = {resource.offsets.u, resource.offsets.v, resource.offsets.r};
    // Components without an offset stay kNoOperand.
    CLirVector offsets;
    for (uint32_t c = 0; c < resource.coordinateCount; ++c) {
        if (HasOffsetSource(form)) {
            const auto raised = e.Alu(SHL, e.Source(1, c), Int(kUnusedBits));
            offsets[c] = e.Alu(ITOF, e.Alu(ASR, raised, Int(kUnusedBits)));
        } else if (fixed[c]) {
            offsets[c] = Float(static_cast<float>(fixed[c]));
        }
    }
    AddTexelOffsets(e, offsets, address);
    // The address holds the offsets now; left here, they would be applied a second time through
    // the message's options.
    resource.offsets = {};
    // For the same reason the message becomes the one without offset parameters, and
    // TranslateSample then adds none.
    if (HasOffsetSource(form))
        form.message = form.reference ? GATHER4_C : GATHER4;
}

std::optional<uint32_t> GetGatherChannel(const CSerialEmitter& e, const SSampleForm& form) {
    const bool isChosen =
        form.opcode == Gather || form.opcode == GatherOffset || form.opcode == GatherOffsetCompare;
    // The swizzle of the sampler operand names the channel to gather. Generation 6 gets no choice.
    if (isChosen && !e.IsGeneration6())
        return GetSampler(e).GetSelector(kX);
    return std::nullopt;
}

void WriteTexel(CSerialEmitter& e, CLirVector texel) {
    // Comes before the swizzle, because the conversion needs the components in the order in which
    // the sampler answers them.
    ConvertYuvToRgb(e, GetSampler(e).number, texel);
    e.WriteSwizzled(texel, GetResourceSlot(e.GetOpcode()));
}

// Translates every opcode of the table. The form is settled first, then the address, then the
// parameters, and the answer is reworked before it is written.
void TranslateSample(CSerialEmitter& e) {
    constexpr uint32_t kInvertedKill = 1;
    SSampledResource resource = DescribeResource(e, GetResourceSlot(e.GetOpcode()));
    const bool emulatesComparison = UsesCompareEmulation(e, resource);
    SSampleForm form = ChooseForm(e, emulatesComparison);
    e.Require(!e.IsGeneration6() || !HasOffsetSource(form));

    CLirVector address;
    SLirOperand reference;
    // Loads the address and reference value and brings them into the shape that the sampler
    // expects. It is a lambda so that it can run for a wider set of channels than those that are
    // active.
    const auto prepare = [&] {
        address = LoadAddress(e, resource);
        reference = form.reference ? e.Source(form.reference, kX) : kNoOperand;
        if (resource.IsCube())
            NormalizeCubeCoordinates(e, address);
        if (form.isProjected)
            Project(e, resource, e.Source(0, kW), address, reference);
    };
    // These messages state their level, so the values of neighbouring pixels do not matter.
    if (form.message == SAMPLE_L || form.message == SAMPLE_LC)
        prepare();
    else
        e.ForNeighboursToo(prepare); // the sampler takes the level from them
    ClampArrayIndex(e, resource, address);
    // Must precede MakeRequest, as it can change the message, the offsets and the address alike.
    MoveOffsetsIntoAddress(e, form, resource, address);

    SSamplerRequest request = MakeRequest(form.message, resource, address);
    // The parameters go in as address, offsets, reference value and level. Those that do not apply
    // are skipped, so this order serves all forms.
    for (uint32_t c = 0; HasOffsetSource(form) && c <= kY; ++c)
        request.parameters.Add(e.Source(1, c).Plain());
    // An emulated comparison keeps the reference value back for CompareTexels.
    request.parameters.Add(emulatesComparison ? kNoOperand : reference);
    request.parameters.Add(GetLevel(e, form.level));
    request.sampler = GetSamplerSlot(form.opcode);
    // CompareTexels may need texels that the shader does not write, so the destination's mask
    // cannot limit the answer then.
    request.writeMask = emulatesComparison ? kAllChannels : e.GetWriteMask(0);
    request.gatherChannel = GetGatherChannel(e, form);
    // Here the kill comes from the sampler's chroma key and not from the shader, and the key's
    // index decides which side dies.
    if (form.message == SAMPLE_KILLPIX && form.opcode != SampleKill)
        request.invertsKill = e.GetStage().GetChromaKeyIndex(GetSampler(e).number) == kInvertedKill;

    CLirVector texel = AskSampler(e, request);
    // The query has two results; the rest reads as 0.
    if (form.opcode == LodQuery)
        texel[kZ] = texel[kW] = Float(0);
    // Turns texels into results of the comparison, which the conversion and the swizzle in
    // WriteTexel then work on.
    if (emulatesComparison)
        CompareTexels(e, resource, address, reference, texel);
    WriteTexel(e, texel);
}

// ---- With gradients

// The logarithm of the longer gradient, in texels. A face reaches from -1 to 1.
SLirOperand ComputeLevel(
    CSerialEmitter& e, const SSampledResource& resource, const SGradients& gradients) {
    // Gradients of a cube have been projected onto a face by now, which leaves two components.
    const uint32_t count = resource.IsCube() ? 2 : resource.coordinateCount;
    CLirVector size = AskSize(e, resource, Int(0));
    // A face is 2 units wide, so a step of 1 crosses half its texels: 128 on a face of 256.
    for (uint32_t c = 0; c < count; ++c)
        size[c] = e.Alu(FMUL, e.Alu(UTOF, size[c]), Float(resource.IsCube() ? 0.5f : 1));
    // The squared length, summed component by component. Squares suffice to find the longer
    // gradient and spare a root.
    const auto getSquare = [&](const CLirVector& gradient) {
        SLirOperand sum;
        for (uint32_t c = 0; c < count; ++c) {
            const auto step = e.Alu(FMUL, size[c], gradient[c]);
            sum = c ? e.Alu(FMAD, step, step, sum) : e.Alu(FMUL, step, step);
        }
        return sum;
    };
    const auto alongX = getSquare(gradients.alongX);
    const auto longer = e.Alu(FMAX, alongX, getSquare(gradients.alongY));
    // Half the logarithm of a square is the logarithm of the length. Steps of 3 and 4 texels give
    // 25, and log2(25) / 2 is about 2.32, which is log2(5).
    return e.Alu(FMUL, e.Alu(FLOG2, longer), Float(0.5f));
}

// Plain sampling sends the gradients themselves. With a comparison, a level is computed from them
// and sent instead.
void TranslateSampleGradient(CSerialEmitter& e) {
    enum { AlongX = 3, AlongY, Reference };
    const SSampledResource resource = DescribeResource(e, GetResourceSlot(e.GetOpcode()));
    e.Require(resource.dimension != EResourceDimension::Buffer);
    CLirVector address = LoadAddress(e, resource);
    SGradients gradients;
    // Components past the coordinates stay kNoOperand and fall out of the message.
    for (uint32_t c = 0; c < resource.coordinateCount; ++c) {
        gradients.alongX[c] = e.Source(AlongX, c);
        gradients.alongY[c] = e.Source(AlongY, c);
    }
    ClampArrayIndex(e, resource, address);
    // Copied after the layer is clamped, so both addresses have it. The projection changes the
    // copy, while the comparison still needs the original direction.
    CLirVector onFace = address;
    if (resource.IsCube())
        ProjectOntoCubeFace(e, onFace, gradients);

    SSamplerRequest request = MakeRequest(SAMPLE_G, resource, onFace);
    if (e.GetOpcode() == SampleCompareGradient) {
        if (resource.IsCube())
            NormalizeCubeCoordinates(e, address);
        // Starts the request afresh, with the direction in place of the point on the face. The
        // gradients, already on the face, serve only for the level.
        request = MakeRequest(SAMPLE_LC, resource, address);
        request.parameters.Add(e.Source(Reference, kX));
        request.parameters.Add(ComputeLevel(e, resource, gradients));
    } else if (resource.dimension == EResourceDimension::TextureCubeArray) {
        // This dimension takes the gradients in pairs, along x and along y for one component after
        // the other.
        for (uint32_t c = 0; c < resource.coordinateCount; ++c) {
            request.parameters.Add(gradients.alongX[c]);
            request.parameters.Add(gradients.alongY[c]);
        }
    } else {
        // Here all of the gradient along x comes before the one along y. Two coordinates and a
        // layer make 3 + 2 + 2 = 7 parameters, so AskSampler sends the request in halves.
        for (const CLirVector& gradient : {gradients.alongX, gradients.alongY}) {
            for (const SLirOperand& component : gradient)
                request.parameters.Add(component);
        }
    }
    request.sampler = GetSamplerSlot(e.GetOpcode());
    request.writeMask = e.GetWriteMask(0);
    WriteTexel(e, AskSampler(e, request));
}

// ---- Loads: integer coordinates, no sampler

constexpr uint32_t kLoadedResource = 1;

void WriteLoaded(CSerialEmitter& e, SSamplerRequest& request) {
    request.writeMask = e.GetWriteMask(0);
    e.WriteSwizzled(AskSampler(e, request), kLoadedResource);
}

void TranslateLoad(CSerialEmitter& e) {
    const SSampledResource resource = DescribeResource(e, kLoadedResource);
    const bool isBuffer = resource.dimension == EResourceDimension::Buffer;
    SSamplerRequest request =
        MakeRequest(isBuffer ? LOAD_BUFFER : LOAD, resource, LoadAddress(e, resource));
    // Source 0's w is the level to load from, which buffers do not have.
    request.parameters.Add(isBuffer ? kNoOperand : e.Source(0, kW));
    WriteLoaded(e, request);
}

// The sampler would read layer 0 of a surface without layers, whichever is asked for: other layers
// get a coordinate outside.
void GuardLayer(CSerialEmitter& e, const SSampledResource& resource, CLirVector& address) {
    using enum EComparison;
    constexpr SLirOperand kOutside = Int(-1);
    // The number of layers at the level asked for; a surface without layers answers 0.
    const auto layers = AskSize(e, resource, e.Source(0, kW))[kZ];
    const auto x = e.Alu(IMOV, address[kX]);
    const auto guarded = e.Select(USEL, e.Compare(UCMP, NotEqual, layers, Int(0)), x, kOutside);
    // Layer 0 is valid in either case and keeps its x. With 0 layers, layer 3 gets x = -1; with 4
    // layers it keeps x, and the sampler deals with it as usual.
    address[kX] = e.Select(USEL, e.Compare(UCMP, Equal, address[kZ].Plain(), Int(0)), x, guarded);
}

void TranslateMultisampledLoad(CSerialEmitter& e) {
    SSampledResource resource = DescribeResource(e, kLoadedResource);
    // Done before LoadAddress and MakeRequest, so that neither sees the offsets.
    if (e.IsSet(EAdapterFlag::NoMultisampledOffsets))
        resource.offsets = {};
    CLirVector address = LoadAddress(e, resource);
    if (e.IsGeneration6() && resource.dimension == EResourceDimension::Texture2DArray &&
        e.IsSet(EAdapterFlag::GuardMultisampledArrays))
        GuardLayer(e, resource, address);

    SSamplerRequest request = MakeRequest(LOAD2DMS, resource, address);
    // Generation 6 expects a level in the message; later ones leave it out.
    request.parameters.Add(e.IsGeneration6() ? e.Source(0, kW) : kNoOperand);
    request.parameters.Add(e.Source(2, kW));
    // From generation 7 on a word for each pixel tells where its samples are kept.
    if (!e.IsGeneration6()) {
        // Asked with the same address and ahead of the load, because its answer is the load's last
        // parameter.
        SSamplerRequest control = MakeRequest(LD_MCS, resource, address);
        control.writeMask = 1 << kX;
        request.parameters.Add(AskSampler(e, control)[kX]);
    }
    WriteLoaded(e, request);
}

} // namespace

// Loads and gradients have handlers of their own; the form table decides about the remaining
// opcodes, with null for one that is not a sample.
CSerialHandler FindSampleHandler(EShaderOpcode opcode) {
    switch (opcode) {
    case Load:
        return EachRow<TranslateLoad>;
    case LoadMultisampled:
        return EachRow<TranslateMultisampledLoad>;
    case SampleGradient:
    case SampleCompareGradient:
        return EachRow<TranslateSampleGradient>;
    default:
        return FindForm(opcode) ? EachRow<TranslateSample> : nullptr;
    }
}

} // namespace Dovr3D
