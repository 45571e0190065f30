/*
 * Emits the instructions that put a message's descriptor into a0.0. Immediate indices are folded
 * into the descriptor while compiling; the others are gathered in the accumulator or used
 * directly, and the last instruction adds the constant part to them. With nothing left to compute,
 * a single move is enough.
 */
#include "dovr3d/compiler/lir/messages/computed_descriptor.h"

#include <algorithm>

namespace Dovr3D {

namespace {

constexpr uint32_t kSurfaceField = 0xFF;
constexpr uint32_t kSamplerField = 0xF00;

// Adds a value to one field; the sum never carries into the fields above.
uint32_t AddToField(uint32_t descriptor, uint32_t field, uint32_t value) {
    // With descriptor 0x12FE, field 0xFF and value 3, only the low byte of the sum 0x1301 is kept,
    // so the result is 0x1201.
    return (descriptor & ~field) | ((descriptor + value) & field);
}

} // namespace

void LoadComputedDescriptor(
    CNativeEmitter& emitter, uint32_t descriptor, const SComputedIndices& indices) {
    using EMask = CNativeEmitter::EMask;
    const SNativeOperand loaded = ArchitectureRegister(EURegister::kAddress);
    const SNativeOperand sum = ArchitectureRegister(EURegister::kAccumulator);

    // The sum of the computed indices, to which the descriptor is added last.
    std::optional<SNativeOperand> computed;
    if (const auto& surface = indices.surface; surface && surface->IsImmediate()) {
        descriptor = AddToField(
            descriptor, kSurfaceField, std::min(surface->element, indices.largestSurface));
    } else if (surface) {
        // A select on less keeps the smaller of index and limit.
        emitter.Emit(EUOpcode::Sel,
            {.channels = 1, .mask = EMask::All, .condition = EUCondition::Less}, sum, *surface,
            Immediate(indices.largestSurface));
        computed = sum;
    }
    if (const auto& sampler = indices.sampler; sampler && sampler->IsImmediate()) {
        descriptor = AddToField(descriptor, kSamplerField, sampler->element & kSamplerField);
    } else if (sampler) {
        // A sampler index alone needs no accumulator: it goes straight into the last add.
        if (computed)
            emitter.Emit(EUOpcode::Add, kOnce, sum, sum, *sampler);
        computed = computed ? sum : *sampler;
    }

    if (computed)
        emitter.Emit(EUOpcode::Add, kOnce, loaded, *computed, Immediate(descriptor));
    else
        emitter.Move(kOnce, loaded, Immediate(descriptor));
}

} // namespace Dovr3D
