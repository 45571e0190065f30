// Sums over the channels of a thread. With them one atomic message adds what all channels have to
// add, and each channel still learns what it alone would have found.

#include "dovr3d/compiler/lir/channel_serial/alu_vorn7.h"
#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

constexpr uint32_t kRegisterChannels = 8;

} // namespace

uint32_t CVorn7CSALUInstruction::EmitChannelSum(CVorn4CodeGeneratorContext& context) const {
    enum { Sum, Temporary, IsDrawn };
    CChannelEmitter emitter(context, *this);
    const uint32_t width = GetSimdWidth();
    const SExecution everywhere = {.channels = width, .mask = EMask::All};
    const SExecution active = {.channels = width, .mask = EMask::Active};
    const SNativeOperand sum = emitter.GetDestination(Sum);
    const SNativeOperand temporary = emitter.GetDestination(Temporary);

    // Channels that are switched off add nothing.
    emitter.Move(everywhere, sum, Immediate(0));
    const uint32_t value = Is(SCALAR_ATOMIC_ALLOC_PSMASK) ? 2 : 0;
    emitter.Move(active, sum,
        GetSourceCount() ? emitter.GetValue(value, EUType::UD) : Immediate(GetImmediate(0)));
    if (GetDestinationCount() > IsDrawn) {
        const bool isAdd = Is(SCALAR_ATOMIC_IADD_PSMASK);
        const uint32_t numbers = isAdd ? 1 : 0;
        const uint32_t header = SourceRegisters(isAdd ? 2 : 1)[0];
        const SNativeOperand isDrawn = emitter.GetDestination(IsDrawn);
        SNativeOperand mask = isDrawn.As(EUType::D);
        mask.isNegated = true;
        // The mask has the bits of all channels of the dispatch in a row; `own` begins with those
        // of this instruction's channels.
        const SNativeOperand pixels = emitter.GetPixelMask(header);
        const SNativeOperand own = width == kRegisterChannels
                                       ? pixels.As(EUType::UB).Skip(GetQuarter())
                                       : pixels.Skip(GetQuarter() / 2);
        emitter.Emit(EUOpcode::Shr, everywhere, isDrawn, own.ForAllChannels(),
            emitter.GetValue(numbers, EUType::UD));
        emitter.Emit(EUOpcode::And, everywhere, isDrawn, isDrawn, Immediate(1));
        emitter.Move(everywhere, temporary.As(EUType::D), mask);
        emitter.Emit(EUOpcode::And, everywhere, sum, sum, temporary);
    }

    // Adds to each channel what the one `distance` before it has: after three rounds each has the
    // sum of the eight channels that end with it.
    constexpr uint32_t kHalfRegister = 4;
    const uint32_t registers = width / kRegisterChannels;
    for (uint32_t distance = 1; distance < kRegisterChannels; distance *= 2) {
        const SExecution first = {.channels = distance, .mask = EMask::All};
        const SExecution four = {.channels = kHalfRegister, .mask = EMask::All};
        emitter.Move(first, temporary, Immediate(0));
        for (uint32_t i = 0; i < registers; ++i) {
            const SNativeOperand from = emitter.GetDestination(Sum, i);
            const SNativeOperand to = emitter.GetDestination(Temporary, i);
            if (i)
                emitter.Move(first, to, sum.Skip(kRegisterChannels - distance));
            emitter.Move(four, to.Skip(distance), from);
            if (distance < kHalfRegister)
                emitter.Move(four, to.Skip(kHalfRegister), from.Skip(kHalfRegister - distance));
        }
        emitter.Emit(EUOpcode::Add, everywhere, sum, sum, temporary);
    }
    if (registers == 2) {
        const SNativeOperand second = emitter.GetDestination(Sum, 1);
        emitter.Emit(EUOpcode::Add, kWholeRegister, second, sum, second);
    }
    return emitter.GetResult();
}

uint32_t CVorn7CSALUInstruction::EmitChannelSumRest(CVorn4CodeGeneratorContext& context) const {
    CChannelEmitter emitter(context, *this);
    const uint32_t width = GetSimdWidth();
    SExecution active = {.channels = width, .mask = EMask::Active};
    const SNativeOperand result = emitter.GetDestination(0);

    // Pixels that are not drawn keep their values. The flag register that tells them apart is
    // borrowed, and restored below.
    const SNativeOperand flags = ArchitectureRegister(EURegister::kFlag);
    const bool isMasked = !Is(SCALAR_ATOMIC_IADD_POST);
    if (isMasked) {
        const uint32_t flag = GetQuarter() / 2;
        const uint32_t isDrawn = Is(SCALAR_ATOMIC_ALLOC_POST_PSMASK) ? 2 : 3;
        emitter.Move(kOnce, emitter.GetDestination(1), flags);
        emitter.WriteFlag({.channels = width, .mask = EMask::All}, flag,
            emitter.GetRegister(SourceRegisters(isDrawn)[0]));
        active.predicate = EUPredicate::Normal;
        active.flag = flag;
    }

    emitter.Emit(EUOpcode::Add, active, result, emitter.GetValue(0, EUType::UD),
        emitter.GetRegister(SourceRegisters(1)[0]).ForAllChannels());
    if (IsImmediate(2)) {
        emitter.Emit(EUOpcode::Add, active, result, result, Immediate(0u - GetImmediate(2)));
    } else {
        SNativeOperand own = emitter.GetValue(2, EUType::UD);
        own.isNegated = true;
        emitter.Emit(EUOpcode::Add, active, result, result, own);
    }

    if (isMasked)
        emitter.Move(kOnce, flags, emitter.GetDestination(1));
    return emitter.GetResult();
}

} // namespace Dovr3D
