#include "simulator/gpu/shader_stage.h"

namespace sim {
namespace {

struct SStageCommands {
    const char* name;
    uint32_t word; // the word with the stage's pointer in the pointer commands of generation 6
    ECommand constants, constantSpace, surfaces, samplers;
};

constexpr SStageCommands kStages[] = {
    {"vertex", 1, ECommand::PushVertexConstants, ECommand::ReserveVertexPush,
        ECommand::BindVertexSurfaces, ECommand::BindVertexSamplers},
    {"geometry", 2, ECommand::PushGeometryConstants, ECommand::ReserveGeometryPush,
        ECommand::BindGeometrySurfaces, ECommand::BindGeometrySamplers},
    {"pixel", 3, ECommand::PushPixelConstants, ECommand::ReservePixelPush,
        ECommand::BindPixelSurfaces, ECommand::BindPixelSamplers},
};

const SStageCommands& CommandsOf(EStage stage) {
    return kStages[static_cast<size_t>(stage)];
}

enum ESharedFunction : uint32_t {
    kSampler = 2,
    kSamplerCache = 4,
    kRenderCache = 5,
    kUrb = 6,
    kThreadEnd = 7,
    kConstantCache = 9,
    kDataCache = 10,
};

constexpr uint32_t kTargetWrite = 12;
constexpr uint32_t kRowBytes = 16;

} // namespace

uint32_t* CPayload::At(uint32_t number, uint32_t count) {
    if (number + count > eu::kGeneralCount)
        Refuse("a payload of more registers than there are");
    size_ = std::max(size_, number + count);
    return words_.data() + 8 * number;
}

void CPayload::SetRow(uint32_t number, uint32_t half, const Vector4& row) {
    std::memcpy(At(number) + 4 * half, row.data(), sizeof row);
}

Vector4 RowOf(const eu::SMessage& message, uint32_t number, uint32_t half) {
    return message.Get<Vector4>(number, half);
}

CShaderStage::CShaderStage(
    const SDrawContext& context, EStage stage, const SDrawContext::Words& words, bool hasConstants)
    : context_(context), stage_(stage), hasLegacyFloats_(Bit(words[2], 16)),
      dataPort_(context.Generation()) {
    if (hasConstants)
        ReadConstants();
    // Threads run one after the other, so they can share their scratch memory.
    std::vector<uint32_t>& memory = dataPort_.surfaces[eu::CDataPort::kScratch];
    const uint32_t scratch = words[3];
    if (const uint32_t offset = Above(scratch, 10)) {
        const uint32_t size = 1024 << Bits(scratch, 3, 0);
        context.memory.From(context.GeneralBase() + offset, "scratch memory").Read(0, size);
        memory.assign(size / sizeof(uint32_t), kUndefined);
    }
}

void CShaderStage::ReadConstants() {
    const SStageCommands& commands = CommandsOf(stage_);
    const SDrawContext::Words& w = context_.Get(commands.constants);
    const bool isSixth = context_.IsSixth();
    if (isSixth ? Bits(w[0], 15, 13) : Bits(w[1], 31, 16) | w[2])
        Refuse("the ", commands.name, " stage pushes constants from a bound buffer");
    const uint32_t registers = !isSixth        ? Bits(w[1], 15, 0)
                               : Bit(w[0], 12) ? Bits(w[1], 4, 0) + 1
                                               : 0;
    const uint32_t size = registers * eu::kRegisterSize;
    if (!size)
        return;
    if (!isSixth && size > Bits(context_.Get(commands.constantSpace)[1], 4, 0) * 1024)
        Refuse("the ", commands.name, " stage has no room for ", size, " bytes of constants");
    const uint32_t address = context_.DynamicBase() + Above(w[isSixth ? 1 : 3], 5);
    constants_.resize(size / sizeof(uint32_t));
    std::memcpy(
        constants_.data(), context_.memory.From(address, "pushed constants").Read(0, size), size);
}

SKernel& CShaderStage::Kernel(uint32_t pointer) const {
    if (!Above(pointer, 6))
        Refuse("the ", CommandsOf(stage_).name, " stage is on, but has no kernel");
    return context_.kernels.Find(
        context_.memory, context_.KernelBase() + Above(pointer, 6), CommandsOf(stage_).name);
}

uint32_t CShaderStage::PushConstants(CPayload& payload, uint32_t firstRegister) const {
    const uint32_t count = constants_.size() / 8;
    std::ranges::copy(constants_, payload.At(firstRegister, count));
    return firstRegister + count;
}

void CShaderStage::Run(
    SKernel& kernel, const CPayload& payload, uint32_t channels, const Output& output) {
    const char* name = CommandsOf(stage_).name;
    eu::CMachine& machine = kernel.machine;
    if (kernel.payloadRegisters > payload.Size()) {
        Refuse("the ", name, " kernel reads r", kernel.payloadRegisters - 1,
            ", but the state delivers ", payload.Size(), " registers\n",
            machine.GetKernel().List(kernel.farthestReader));
    }
    std::memcpy(
        machine.GetGeneralRegisters().data(), payload.Words().data(), payload.Words().size_bytes());
    machine.SetElement(eu::kControl, 0, hasLegacyFloats_ ? eu::kLegacyFloats : 0);
    machine.SetChannels(channels);
    machine.SetSendHandler(
        [this, &output](const eu::SMessage& message) { Receive(message, output); });
    ++context_.statistics.threads;
    if (const eu::COutcome ran = machine.RunLoaded(); !ran)
        Refuse("the ", name, " kernel, ", ran.message());
}

void CShaderStage::Receive(const eu::SMessage& message, const Output& output) {
    const uint32_t type =
        context_.IsSixth() ? Bits(message.descriptor, 16, 13) : Bits(message.descriptor, 17, 14);
    const bool isOutput = stage_ == EStage::Pixel
                              ? message.function == kRenderCache && type == kTargetWrite
                              : message.function == kUrb;
    if (isOutput)
        return output(message);
    switch (message.function) {
    case kSampler:
        return Sample(message);
    case kSamplerCache:
    case kRenderCache:
    case kConstantCache:
    case kDataCache:
        return AccessMemory(message);
    case kThreadEnd:
        return;
    default:
        Refuse("a message to shared function ", message.function);
    }
}

// Answers a message to the data port. That counts rows of 16 bytes in a buffer of constants,
// whatever the pitch says.
void CShaderStage::AccessMemory(const eu::SMessage& message) {
    const uint32_t entry = Bits(message.descriptor, 7, 0);
    if (!dataPort_.surfaces.contains(entry)) {
        const SSurface& buffer = Surface(entry, false);
        const size_t size = std::min<uint64_t>(
            uint64_t{buffer.width} * std::max(buffer.pitch, kRowBytes), buffer.memory.bytes.size());
        const auto* first = reinterpret_cast<const uint32_t*>(buffer.memory.bytes.data());
        dataPort_.surfaces[entry].assign(first, first + size / sizeof(uint32_t));
    }
    if (entry == eu::CDataPort::kScratch && dataPort_.surfaces[entry].empty())
        Refuse("the stage has no scratch memory");
    if (entry != eu::CDataPort::kScratch && message.response.empty())
        Refuse("a write to the buffer in entry ", entry);
    dataPort_(message);
}

const SSurface& CShaderStage::Surface(uint32_t entry, bool isTarget) {
    if (const auto found = surfaces_.find({entry, isTarget}); found != surfaces_.end())
        return found->second;
    if (context_.mayMeetOldSurfaces)
        Refuse("the state cache may hold a surface of the last batch");
    const SStageCommands& commands = CommandsOf(stage_);
    const uint32_t table =
        Above(context_.IsSixth() ? context_.Get(ECommand::BindSurfaces, commands.word)[0]
                                 : context_.Get(commands.surfaces)[1],
            5);
    const uint32_t base = context_.SurfaceBase();
    const uint32_t offset =
        table ? context_.memory.Words<1>(base + table + 4 * entry, "a table of surfaces")[0] : 0;
    if (!offset)
        Refuse("entry ", entry, " of the table at ", table, " names no surface");
    const auto state = context_.memory.Words<8>(base + Above(offset, 5), "a surface state");
    if (state == decltype(state){})
        Refuse(
            "entry ", entry, " names the surface at ", offset, ", which this batch has not staged");
    return surfaces_[{entry, isTarget}] =
               SSurface::Decode(state, isTarget, context_.Generation(), context_.memory);
}

const SSamplerState& CShaderStage::Sampler(uint32_t number) {
    if (const auto found = samplers_.find(number); found != samplers_.end())
        return found->second;
    const SStageCommands& commands = CommandsOf(stage_);
    const uint32_t table = context_.IsSixth()
                               ? context_.Get(ECommand::BindSamplers, commands.word)[0]
                               : context_.Get(commands.samplers)[1];
    SSamplerState state = SSamplerState::Decode(
        context_.DynamicState<4>(table, number, "the samplers"), context_.Generation());
    if (state.UsesBorder()) {
        const auto colour = context_.DynamicState<1>(state.borderOffset, 0, "the border colour");
        for (uint32_t i = 0; i < 4; ++i)
            state.border[i] = Bits(colour[0], 8 * i + 7, 8 * i) / 255.0f;
    }
    if (state.hasKey) {
        const SDrawContext::Words& key = context_.Get(ECommand::SetChromaKey, state.keyNumber);
        state.keyLow = key[2];
        state.keyHigh = key[3];
    }
    if (const SDrawContext::Words* palette = context_.state.Find(ECommand::LoadPalette0))
        state.palette = std::span(*palette).subspan(1);
    return samplers_[number] = state;
}

} // namespace sim
