// The writers of the state in the dynamic heap.
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "dovr3d/compiler/kernels/programs/kernel_program.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"

namespace Dovr3D {
namespace {

using V6HDL::SamplerState;

constexpr uint32_t kRegisterSize = 32;

// The fog constants are scaled because the kernel raises 2, not e, to the power of the distance.
constexpr float kLn2 = 0.6931471f;
// Where the distance is squared together with the density, the factor stands inside the square and
// its root is needed: (d / 0.8325546)^2 is d^2 / 0.6931471.
constexpr float kRootOfLn2 = 0.8325546f;

// The kernel reads this as one register: 16 bytes of color, then four floats. The order of the
// members is therefore fixed.
struct SFogConstants {
    SFloat4 color;
    float scaledEnd;
    float inverseRange;
    float density;
    float densityToSquare;
};
static_assert(sizeof(SFogConstants) == kRegisterSize);

bool HasBorder(const SSamplerDescription& sampler) {
    return sampler.addressU == EAddressMode::Border || sampler.addressV == EAddressMode::Border ||
           sampler.addressW == EAddressMode::Border;
}

} // namespace

std::span<const EShaderStage> CVorn6StateProcessorStream::GetDrawingStages() const {
    using enum EShaderStage;
    // Static, because the span that is returned must outlive the call.
    static constexpr EShaderStage kStages[] = {Vertex, Geometry, Pixel};
    return kStages;
}

// Copies states that are encoded already. The pointer is set after the copy and only on success,
// so a failed allocation leaves the previous pointer in force.
uint32_t CVorn6StateProcessorStream::WriteBytes(
    EKind kind, EStatePointer pointer, std::span<const std::byte> bytes) {
    SStateSpace space;
    const uint32_t result = AllocateIndirectState(kind, static_cast<uint32_t>(bytes.size()), space);
    if (Succeeded(result)) {
        std::memcpy(space.data, bytes.data(), bytes.size());
        owner_.SetStatePointer(pointer, space.offset);
    }
    return result;
}

uint32_t CVorn6StateProcessorStream::WriteUnitStates() {
    const SStateRecord& record = owner_.GetRecord();
    const SIndirectState& state = record.indirect;
    uint32_t result = kSuccess;
    if (record.derive.Has(EDerive::Blend))
        result = WriteStates<V6HDL::BlendState>(EKind::Blend, EStatePointer::Blend, state.blend);
    // A change of the depth buffer alone is enough to write the depth-stencil state again.
    if (Succeeded(result) && record.derive.HasAny(EDerive::DepthStencil, EDerive::DepthBuffer)) {
        result = WriteStates(
            EKind::DepthStencil, EStatePointer::DepthStencil, std::span(&state.depthStencil, 1));
    }
    if (Succeeded(result) && record.derive.Has(EDerive::ColorCalculator)) {
        result = WriteStates(EKind::ColorCalculator, EStatePointer::ColorCalculator,
            std::span(&state.colorCalculator, 1));
    }
    return result;
}

uint32_t CVorn6StateProcessorStream::WriteViewportStates() {
    const SStateRecord& record = owner_.GetRecord();
    // One count serves scissors, viewports and depth ranges, so that the same index means the same
    // viewport in each array.
    const uint32_t count = owner_.GetViewportCount();
    uint32_t result = kSuccess;
    if (record.derive.Has(EDerive::Scissors)) {
        result = WriteStates(EKind::Scissors, EStatePointer::Scissors,
            std::span(record.indirect.scissors.data(), count));
    }
    if (Succeeded(result))
        result = WriteTransformViewports();
    if (Succeeded(result) && record.derive.Has(EDerive::DepthRanges)) {
        result = WriteStates(EKind::DepthRanges, EStatePointer::DepthRanges,
            std::span(record.indirect.depthRanges.data(), count));
    }
    return result;
}

// Virtual on its own, so that a derived stream can replace the two viewport arrays and keep the
// scissors and depth ranges around them.
uint32_t CVorn6StateProcessorStream::WriteTransformViewports() {
    const SStateRecord& record = owner_.GetRecord();
    const uint32_t count = owner_.GetViewportCount();
    uint32_t result = kSuccess;
    if (record.derive.Has(EDerive::ClipViewports)) {
        result = WriteStates(EKind::ClipViewports, EStatePointer::ClipViewports,
            std::span(record.indirect.clipViewports.data(), count));
    }
    if (Succeeded(result) && record.derive.Has(EDerive::SetupViewports)) {
        result = WriteStates(EKind::SetupViewports, EStatePointer::SetupViewports,
            std::span(record.indirect.setupViewports.data(), count));
    }
    return result;
}

uint32_t CVorn6StateProcessorStream::WriteSamplerStates() {
    for (const EShaderStage stage : GetDrawingStages()) {
        // A stage that is skipped keeps the sampler pointer it was given before.
        if (!owner_.GetRecord().derive.Has(Nth(EDerive::Samplers, stage)))
            continue;
        if (const uint32_t result = WriteStageSamplers(stage); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

// Writes one array that is indexed by slot, so it reaches from slot 0 to the highest declared one.
// If a shader declares slots 0 and 3, four states are written and those of 1 and 2 are empty.
uint32_t CVorn6StateProcessorStream::WriteStageSamplers(EShaderStage stage) {
    const EKind kind = Nth(EKind::Samplers, stage);
    const SStageState& state = owner_.GetRecord().Stage(stage);
    // This comes before the early return, so that a stage without samplers leaves its block marked
    // as unused and ReleaseUnusedStateBlocks can give it back.
    BeginKind(kind);
    if (!state.shader || state.shader->GetSharedData().samplers.GetCount() == 0) {
        owner_.SetSamplerStatePointer(stage, 0);
        return kSuccess;
    }

    const SShaderData& shader = state.shader->GetSharedData();
    const uint32_t count = shader.samplers.GetHighestIndex() + 1;
    SStateSpace space;
    uint32_t result = AllocateIndirectState(kind, count * SamplerState::kBytes, space);
    // If the allocation failed, the loop does not run and its result is returned as it is.
    for (uint32_t slot = 0; slot < count && Succeeded(result); ++slot) {
        uint8_t* destination = space.data + slot * SamplerState::kBytes;
        const bool isDeclared = shader.samplers.IsDeclared(slot);
        if (const CSamplerState* sampler = state.samplers[slot]; isDeclared && sampler) {
            // A sampler that the shader marks in cubeSamplers gets a border color even when none
            // of its address modes asks for one.
            const bool needsBorder = HasBorder(*sampler) || (shader.cubeSamplers >> slot & 1);
            // The border color comes from the same kind of supply, which may move on to another
            // block here. The array being filled stays where it is, so destination remains valid.
            result = WriteSampler(kind, *sampler, needsBorder, destination);
        } else if (isDeclared && !shader.indexesSamplers) {
            // A declared slot without a sampler fails the request, unless the shader indexes its
            // samplers; then the slot gets an empty state.
            result = kInvalidRequest;
        } else {
            V6HDL::Emit(destination, SamplerState{});
        }
    }
    if (Succeeded(result))
        owner_.SetSamplerStatePointer(stage, space.offset);
    return result;
}

uint32_t CVorn6StateProcessorStream::WriteSampler(
    EKind kind, const CSamplerState& sampler, bool needsBorder, uint8_t* destination) {
    // Without a border the offset stays 0, and that is what the sampler state receives below.
    SStateSpace border;
    if (needsBorder) {
        const uint32_t size = owner_.GetBorderColorSize();
        if (const uint32_t result = AllocateIndirectState(kind, size, border); !Succeeded(result))
            return result;
        // A color that was encoded beforehand must hold as many bytes as GetBorderColorSize
        // answers, since it is copied unconverted.
        if (sampler.encodedBorderColor)
            std::memcpy(border.data, sampler.encodedBorderColor, size);
        else
            owner_.ConvertBorderColor(sampler.borderColor, border.data);
    }
    // Works on a copy, because the offset of the border color belongs to this one write and must
    // not end up in the sampler's own encoded state.
    SamplerState state = sampler.encodedState
                             ? *static_cast<const SamplerState*>(sampler.encodedState)
                             : owner_.EncodeSamplerState(sampler);
    state.Set(SamplerState::kBorderColor, border.offset);
    V6HDL::Emit(destination, state);
    return kSuccess;
}

// Piece 0 is copied into the dynamic heap; the further pieces point straight into constant buffers
// that are bound to the stage. The lengths of all pieces add up in pushConstantLength, counted in
// registers.
uint32_t CVorn6StateProcessorStream::WritePushConstants(EShaderStage stage) {
    const EKind kind = Nth(EKind::Constants, stage);
    SStageState& state = owner_.GetRecord().Stage(stage);
    const CVorn6KernelProgram* program = owner_.GetCache().GetProgram(stage);
    BeginKind(kind);

    // A prologue of 1 register and 3 registers of constants give a length of 4, or 128 bytes.
    const uint32_t length =
        program ? program->GetPushConstantPrologueCount() + program->GetPushConstantRegisterCount()
                : 0;
    SStateSpace space;
    if (length != 0) {
        const uint32_t result = AllocateIndirectState(kind, length * kRegisterSize, space);
        if (!Succeeded(result))
            return result;
        // The fixed-function constants come first and the program's own follow directly. The
        // prologue count must agree with the flags, or the constants would land in the wrong
        // registers and could pass the end of the room.
        CopyConstants(stage, *program,
            WriteFixedFunctionConstants(program->GetPushConstantFlags(), space.data));
    }
    // With a length of 0 nothing was allocated, and piece 0 is sent with offset 0 and length 0.
    owner_.SetPushConstantBuffer(stage, 0, space.offset, length);
    state.pushConstantLength = length;

    for (uint32_t piece = 1; piece < kPushConstantPieceCount; ++piece) {
        const auto pushed =
            program ? program->GetPushedBuffer(piece - 1) : CVorn6KernelProgram::SPushedBuffer{};
        // The previous length is kept to notice a piece that was in use and no longer is: it must
        // be sent once more, with length 0, while one that was and stays empty needs no command.
        const uint32_t previous =
            std::exchange(state.pushedBufferLengths[piece], pushed.readLength);
        if (previous == 0 && pushed.readLength == 0) [[likely]]
            continue;
        uint32_t offset = 0;
        if (pushed.readLength != 0) {
            if (pushed.slot >= kStageConstantBufferCount || !state.constantBuffers[pushed.slot])
                return kInvalidRequest;
            // The read offset counts from the start of the bound range, not from that of the heap.
            offset = state.constantBuffers[pushed.slot]->offset + pushed.readOffset;
        }
        owner_.SetPushConstantBuffer(stage, piece, offset, pushed.readLength);
        state.pushConstantLength += pushed.readLength;
    }
    return kSuccess;
}

// The order is fixed: sample positions, then fog. Answers the place behind what was written, which
// is the destination itself when no flag is set.
uint8_t* CVorn6StateProcessorStream::WriteFixedFunctionConstants(
    uint32_t flags, uint8_t* destination) const {
    if (flags & CVorn6KernelProgram::kPushesSamplePositions) {
        WriteSamplePositions(destination);
        // WriteSamplePositions answers nothing, so the step is taken here, and an override must
        // keep to exactly one register.
        destination += kRegisterSize;
    }
    if (flags & CVorn6KernelProgram::kPushesFogParameters) {
        const SFogState& fog = owner_.GetRecord().fog;
        destination =
            V6HDL::Emit(destination, SFogConstants{fog.color, fog.scaledEnd, fog.inverseRange,
                                         fog.density / kLn2, fog.density / kRootOfLn2});
    }
    return destination;
}

// Writes the numbers of a pixel's samples, one a byte.
void CVorn6StateProcessorStream::WriteSamplePositions(uint8_t* destination) const {
    const bool hasSamples = owner_.GetRecord().multisample.sampleCount > 1;
    // In memory the first word reads 0, 1, 2, 3 byte by byte; the other seven words are 0. With a
    // single sample the whole register is 0.
    V6HDL::Emit(destination, std::array<uint32_t, 8>{hasSamples ? 0x03020100u : 0});
}

// Packs the constants in the order of the program's list, not of their indices: a list of 9 and 4
// puts constant 9 first. Each takes 16 bytes, so two fill a register. An index past the record's
// constants yields zeros.
uint8_t* CVorn6StateProcessorStream::CopyConstants(
    EShaderStage stage, const CVorn6KernelProgram& program, uint8_t* destination) const {
    const auto& constants = owner_.GetRecord().Stage(stage).constants;
    for (const uint32_t index : program.GetPushConstants()) {
        destination = V6HDL::Emit(
            destination, index < constants.size() ? constants[index] : std::array<uint32_t, 4>{});
    }
    return destination;
}

} // namespace Dovr3D
