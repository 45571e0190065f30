/*
 * Turns a request into one or two sampler messages and splits the answer into components. A
 * handler describes the resource, lets MakeRequest put the address first, appends further
 * parameters in message order and calls AskSampler. That checks the message and its bindings, then
 * has Send build it for the whole row or for each half. Operands that are kNoOperand drop out of
 * the lists, so optional parameters can be added without a test. For SAMPLE_KILLPIX the answer
 * also drives a discard, once the halves are joined again.
 */
#include "dovr3d/compiler/translators/serial/sampling/sampler_request.h"

#include "dovr3d/compiler/lir/channel_serial/comparison.h"
#include "dovr3d/compiler/lir/channel_serial/sample.h"
#include "dovr3d/compiler/lir/channel_serial/sample_operations.h"
#include "dovr3d/shaders/shader_data.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

// With more parameters, a message for sixteen channels is longer than the sampler takes.
constexpr uint32_t kMostWideParameters = 5;

// SAMPLE_KILLPIX answers which pixels it keeps behind the texel's components.
constexpr uint32_t kKeptPixels = 4;

// The sampler answers a bit for each of eight pixels, in a register's first word: 1 for those that
// stay. What it says of pixels that have not asked means nothing.
SLirOperand SpreadKeptPixels(CSerialEmitter& e, const SLirOperand& kept) {
    const auto number = e.NewValue();
    e.GetBuilder().Move(ECommonOpcode::IRAMP_I, {number}, {});
    // Every channel reads the same word, shifts it by its own number and keeps the lowest bit. A
    // word of 5, binary 101, gives 1 to channels 0 and 2 and 0 to the others.
    return e.Alu(AND, e.Alu(SHR, kept.Element(0), number), Int(1));
}

// Compares a value for each pixel: only a discard that compares spares pixels that do not run.
void KillPixels(CSerialEmitter& e, SLirOperand kept, bool isInverted) {
    // The value that a surviving pixel has: 1 as a rule, 0 when inverted. The discard at the end
    // takes the pixels whose value differs from it.
    const SLirOperand stays = Int(!isInverted);
    if (e.GetInstruction().GetOpcodeToken().IsPredicated()) {
        const SSourceToken predicate = e.GetInstruction().GetPredicateOperand();
        const auto ofThoseThatTakeIt = e.NewValue();
        // Pixels whose predicate turns out false keep this value and so pass the comparison.
        // Without it they would be discarded by a sample they did not take.
        e.Move(ofThoseThatTakeIt, stays);
        // A predicate can differ by component. One written component whose flag holds is enough
        // for the pixel to take the sampler's verdict.
        e.ForEachWritten([&](uint32_t c) {
            const SLirOperand flag = e.GetPredicateFlag(predicate, c);
            e.GetBuilder()
                .If(flag.NegatedIf(predicate.IsNegated()))
                .Alu(IMOV, ofThoseThatTakeIt, kept);
        });
        kept = ofThoseThatTakeIt;
    }
    const SLirOperand header = Reg(e.GetSymbols().rowHeaders.Get(e.GetRow()));
    const CLirBuilder b = e.GetBuilder().NoMask();
    b.Report(e.GetStage().NotePixelKill());
    if (auto* discard = b.Add<CVorn6CSComparisonInstruction>({e.NewFlag(), header},
            {kept, stays, header}, DISCARD_UCMP, b.GetForm().width, e.GetRegisterCount(), false))
        discard->SetConditionalModifier(EComparison::NotEqual);
}

// Builds one message for the emitter's current width and takes its answer apart. The list of
// sources is a copy, as indices and a header are appended to it here.
COperandList Send(CSerialEmitter& e, const SSamplerRequest& request,
    const SSampleOperation& operation, COperandList sources) {
    const SSourceToken resource = e.GetInstruction().GetSourceOperand(request.resource.source);
    const SLirOperand resourceIndex = e.GetSharedValue(request.resource.source);
    const SLirOperand samplerIndex =
        request.sampler ? e.GetSharedValue(*request.sampler) : kNoOperand;
    const bool asksForAll = e.IsSet(EAdapterFlag::SampleAllComponents);
    const SSampleOptions options = {.registerCount = e.GetRegisterCount(),
        .coordinateCount = request.resource.GetAddressCount(),
        .isArray = request.resource.isArray,
        .hasResourceIndex = !resourceIndex.IsNone(),
        .hasSamplerIndex = !samplerIndex.IsNone(),
        .offsets = operation.coordinates.most ? request.resource.offsets : STexelOffsets{},
        .writeMask = asksForAll ? kAllChannels : static_cast<uint8_t>(request.writeMask),
        .gatherChannel = request.gatherChannel};
    // The indices follow the parameters, resource before sampler. Add skips an absent one, which
    // agrees with hasResourceIndex and hasSamplerIndex in the options.
    sources.Add(resourceIndex);
    sources.Add(samplerIndex);

    const SLirOperand answer = e.NewRegisters(operation.answerLength * e.GetRegisterCount());
    auto* sample = e.GetBuilder().Add<CVorn6CSSampleInstruction>(
        {}, {}, request.opcode, e.GetBuilder().GetForm().width, options);
    if (!sample)
        return {};
    // Whether there is a header is known only once the instruction exists, so its source is added
    // last.
    if (sample->HasMessageHeader())
        sources.Add(Reg(e.GetSymbols().threadHeader.Get()));
    e.GetBuilder().Fill(*sample, {answer}, sources, true);
    sample->SetResourceIndex(resource.number);
    sample->SetWritableResource(resource.GetType() == ERegisterType::WritableResource);
    if (request.sampler)
        sample->SetSamplerIndex(e.GetInstruction().GetSourceOperand(*request.sampler).number);
    // AskSampler raises this number once for a request, so both halves of a split one carry the
    // same group.
    sample->SetMessageGroup(e.GetContext().lastMessageGroup);

    COperandList parts;
    const auto takeApart = [&] {
        parts = e.TakeApart(answer, sample->HasMessageHeader() && e.GetRegisterCount() > 1);
    };
    if (request.opcode != SAMPLE_KILLPIX) {
        takeApart();
        return parts;
    }
    // The word with the kept pixels lies in the first channel, which may not be running. Copied
    // under the channel mask, it could be lost for the channels that do run.
    e.ForAllChannels(takeApart);
    // The bits cover eight pixels of this message, so they become a value for each channel here,
    // before the halves are joined.
    return {parts[kX], parts[kY], parts[kZ], parts[kW], SpreadKeptPixels(e, parts[kKeptPixels])};
}

// Checks the numbers against the sizes of the binding tables before Send uses them.
bool HasValidBindings(const CSerialEmitter& e, const SSamplerRequest& request) {
    const CShaderInstruction& instruction = e.GetInstruction();
    if (request.sampler) {
        const SSourceToken sampler = instruction.GetSourceOperand(*request.sampler);
        if (sampler.GetType() != ERegisterType::Sampler ||
            sampler.number >= SShaderData::kSamplerCount)
            return false;
    }
    const SSourceToken resource = instruction.GetSourceOperand(request.resource.source);
    switch (resource.GetType()) {
    case ERegisterType::Resource:
        return resource.number < SShaderData::kResourceCount;
    case ERegisterType::WritableResource:
        return resource.number < SShaderData::kWritableResourceCount &&
               !resource.HasRelativeIndex();
    default:
        // Other register types name no resource, which is acceptable just for the question about
        // the rasterizer.
        return request.opcode == SAMPLEINFO_RAST_UINT;
    }
}

} // namespace

SSampledResource DescribeResource(CSerialEmitter& e, uint32_t source) {
    const CShaderInstruction& instruction = e.GetInstruction();
    const SSourceToken token = instruction.GetSourceOperand(source);
    // With a relative index the slot is known only when the shader runs, so its declaration cannot
    // be looked up and the instruction's own dimension counts.
    const EResourceDimension dimension =
        token.HasRelativeIndex() ? instruction.GetResourceDimension()
                                 : e.GetStage().GetResourceDimension(token.number, token.GetType());
    const SResourceShape shape = GetResourceShape(dimension);
    e.Require(shape.coordinateCount != 0);
    return {source, dimension, shape.coordinateCount, shape.isArray,
        GetTexelOffsets(instruction, shape)};
}

SSamplerRequest MakeRequest(
    EAluOpcode opcode, const SSampledResource& resource, const CLirVector& address) {
    SSamplerRequest request = {.opcode = opcode, .resource = resource};
    // The layer of an array is included: two coordinates and a layer give three parameters.
    for (uint32_t c = 0; c < resource.GetAddressCount(); ++c)
        request.parameters.Add(address[c]);
    return request;
}

CLirVector AskSampler(CSerialEmitter& e, const SSamplerRequest& request) {
    // Null if there is no such operation for this generation, which fails the request below.
    const SSampleOperation* operation =
        FindSampleOperation(request.opcode, e.GetStage().GetGeneration());
    if (!e.Require(operation && HasValidBindings(e, request)))
        return {};
    // Raised before sending and not inside Send, which may run twice for one request.
    ++e.GetContext().lastMessageGroup;
    const auto send = [&](const COperandList& parameters) {
        return Send(e, request, *operation, parameters);
    };
    // Five parameters still go out in one message, while six make two of half the width.
    const bool isTooLong = request.parameters.size() > kMostWideParameters;
    const COperandList answer =
        operation->isForEightChannels || isTooLong
            ? e.InHalves(request.parameters, send, TakesLevelFromNeighbours(operation->message))
            : send(request.parameters);
    // Waits for the joined answer, as the discard covers the whole row.
    if (request.opcode == SAMPLE_KILLPIX)
        KillPixels(e, answer[kKeptPixels], request.invertsKill);
    return answer.ToVector();
}

CLirVector AskSize(CSerialEmitter& e, const SSampledResource& resource, const SLirOperand& level) {
    using enum EResourceDimension;
    CLirVector size =
        AskSampler(e, {.opcode = RESINFO_UINT32, .resource = resource, .parameters = {level}});
    // For these dimensions the sampler's answer in the unused component is replaced by 0. Arrays
    // are left alone, since that component holds their layers.
    if (!e.IsGeneration6() && e.IsSet(EAdapterFlag::ClearUnusedResourceSize)) {
        if (resource.dimension == Texture1D)
            size[kY] = Int(0);
        if (resource.dimension == Texture2D || resource.dimension == TextureCube)
            size[kZ] = Int(0);
    }
    return size;
}

} // namespace Dovr3D
