// Emits the computations that only pixel shaders need. A header of the thread has words and bytes
// for squares of four pixels, of which a register's channels are two.

#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"
#include "dovr3d/compiler/lir/pixel/pixel_alu.h"

namespace Dovr3D {

using enum EPixelOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

constexpr SEURegion kBytesOfTwoSquares = {1, 4, 0};

class CPixelAluEmission {
public:
    CPixelAluEmission(
        CVorn4CodeGeneratorContext& context, const CVorn6PSALUInstruction& instruction)
        : instruction_(instruction), emitter_(context, instruction),
          isGeneration6_(context.GetAlign1Encoder().IsPlatform(kGeneration6)) {}

    uint32_t Emit();

private:
    void LocatePixels(uint32_t corner, uint32_t distances);
    void ComputeLinearFog();
    void ComputeExponentialFog();
    void Blend();
    void TestFrontFacing();
    void ClampNaN();
    void ReadPixelMask();

    uint32_t GetFlag() const { return instruction_.FixedDestinationRegister(0); }
    SNativeOperand GetFogConstant(uint32_t element) const {
        return emitter_.GetSource(1).As(EUType::F).Skip(element).ForAllChannels();
    }

    const CVorn6PSALUInstruction& instruction_;
    CChannelEmitter emitter_;
    const bool isGeneration6_;
};

uint32_t CPixelAluEmission::Emit() {
    // The distances of a square's four pixels from its corner, row by row. A packed vector is made
    // of words, so channels of 32 bits take every other one.
    constexpr uint32_t kColumns = 0x01000100;
    constexpr uint32_t kRows = 0x01010000;
    constexpr uint32_t kFirstCorner = 4; // the corners begin at this word: x and y of each square
    switch (instruction_.GetPixelOpcode()) {
    case FX:
        LocatePixels(kFirstCorner, kColumns);
        break;
    case FY:
        LocatePixels(kFirstCorner + 1, kRows);
        break;
    case PIXELFOGLINEAR:
        ComputeLinearFog();
        break;
    case PIXELFOGEXP:
    case PIXELFOGEXP2:
        ComputeExponentialFog();
        break;
    case LRP:
        Blend();
        break;
    case FRONTFACING:
        TestFrontFacing();
        break;
    case SIMD_CLAMP_NAN:
        ClampNaN();
        break;
    case PIXELMASK:
        ReadPixelMask();
        break;
    default:
        return kInvalidRequest;
    }
    return emitter_.GetResult();
}

void CPixelAluEmission::LocatePixels(uint32_t corner, uint32_t distances) {
    constexpr SEURegion kTwoSquares = {2, 4, 0};
    constexpr uint32_t kWordsOfTwoSquares = 4;
    const SNativeOperand header = emitter_.GetSource(0).As(EUType::UW).Skip(corner);
    emitter_.ForEachPart(false, [&](SExecution execution, uint32_t half) {
        execution.mask = EMask::All;
        emitter_.Emit(EUOpcode::Add, execution, emitter_.GetResultPlace(0, EUType::F, half),
            header.Skip(half * kWordsOfTwoSquares).In(kTwoSquares),
            Immediate(distances, EUType::V));
    });
}

// Computes what is left of a pixel's own colour: 1 up to the fog's start, 0 from its end on.
void CPixelAluEmission::ComputeLinearFog() {
    SNativeOperand slope = GetFogConstant(5);
    slope.isNegated = true;
    // The "mac" below adds to the accumulator, which this loads. An addition of 0 is known to serve
    // for that; a plain move only where it moves an immediate.
    emitter_.Emit(EUOpcode::Add, emitter_.GetWhole(), CChannelEmitter::GetAccumulator(EUType::F),
        GetFogConstant(4), Immediate(0, EUType::F));
    emitter_.ForEachPart(true, [&](SExecution execution, uint32_t half) {
        SNativeOperand distance = emitter_.GetValue(0, EUType::F, half);
        distance.isAbsolute = true;
        execution.saturates = true;
        emitter_.Emit(
            EUOpcode::Mac, execution, emitter_.GetResultPlace(0, EUType::F, half), distance, slope);
    });
}

void CPixelAluEmission::ComputeExponentialFog() {
    const bool isSquared = instruction_.Is(PIXELFOGEXP2);
    emitter_.ForEachPart(!isGeneration6_, [&](const SExecution& execution, uint32_t half) {
        const SNativeOperand result = emitter_.GetResultPlace(0, EUType::F, half);
        SNativeOperand distance = emitter_.GetValue(0, EUType::F, half);
        SNativeOperand density = GetFogConstant(isSquared ? 7 : 6);
        SNativeOperand negated = result;
        negated.isNegated = true;
        distance.isAbsolute = !isSquared;
        density.isNegated = !isSquared;
        emitter_.Emit(EUOpcode::Mul, execution, result, distance, density);
        if (isSquared)
            emitter_.Emit(EUOpcode::Mul, execution, result, result, negated);
        SExecution power = execution;
        power.function = EUMathFunction::Exp2;
        power.saturates = true;
        emitter_.Emit(EUOpcode::Math, power, result, result, NullRegister(EUType::F));
    });
}

void CPixelAluEmission::Blend() {
    emitter_.ForEachPart(false, [&](const SExecution& execution, uint32_t half) {
        emitter_.Emit(EUOpcode::Lrp, execution, emitter_.GetResultPlace(0, EUType::F, half),
            emitter_.GetValue(0, EUType::F, half), emitter_.GetValue(1, EUType::F, half),
            emitter_.GetValue(2, EUType::F, half));
    });
}

void CPixelAluEmission::TestFrontFacing() {
    // The sign of the first word tells that the triangle is seen from behind.
    SExecution execution = emitter_.GetWhole();
    execution.condition = EUCondition::GreaterEqual;
    execution.flag = GetFlag();
    emitter_.Emit(EUOpcode::Cmp, execution, NullRegister(EUType::W),
        emitter_.GetSource(0).As(EUType::W).ForAllChannels(), Immediate(0, EUType::W));
}

void CPixelAluEmission::ClampNaN() {
    constexpr uint32_t kMask = 4;
    const SExecution execution = emitter_.GetWhole();
    const SNativeOperand flag = emitter_.GetFlag(GetFlag());
    const SNativeOperand mask = emitter_.GetSource(kMask).As(EUType::UW).ForAllChannels();
    for (uint32_t i = 0; i < kMask; ++i) {
        SExecution test = execution;
        test.condition = EUCondition::Unordered;
        test.flag = GetFlag();
        emitter_.Move(test, NullRegister(EUType::F), emitter_.GetValue(i, EUType::F));
        emitter_.Emit(EUOpcode::And, kOnce, flag, flag.ForAllChannels(), mask);
        SExecution choice = execution;
        choice.predicate = EUPredicate::Normal;
        choice.isPredicateInverted = true;
        choice.flag = GetFlag();
        emitter_.Emit(EUOpcode::Sel, choice, emitter_.GetResultPlace(i, EUType::UD),
            emitter_.GetValue(i, EUType::UD), Immediate(0));
    }
}

void CPixelAluEmission::ReadPixelMask() {
    emitter_.Move(kOnce, emitter_.GetFlag(GetFlag()),
        CChannelEmitter::GetPixelMask(emitter_.GetSource(0)).ForAllChannels());
}

} // namespace

uint32_t CVorn6PSALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    if (!Is(SIMD_VORN6_SAMPLEINDEX))
        return CPixelAluEmission(context, *this).Emit();
    constexpr uint32_t kSecondPair = 0x40;
    return GetSimdWidth() == 8 ? EmitSampleIndex(context, kSecondPair) : EmitSquareIndex(context);
}

// With sixteen pixels, each of their four squares has a sample number of its own.
uint32_t CVorn6PSALUInstruction::EmitSquareIndex(CVorn4CodeGeneratorContext& context) const {
    CChannelEmitter emitter(context, *this);
    for (uint32_t half = 0; half < 2; ++half) {
        emitter.Move(kWholeRegister, emitter.GetDestination(0, half),
            emitter.GetSource(0).As(EUType::UB).Skip(2 * half).In(kBytesOfTwoSquares));
    }
    return emitter.GetResult();
}

uint32_t CVorn6PSALUInstruction::EmitSampleIndex(
    CVorn4CodeGeneratorContext& context, uint32_t pairMask) const {
    constexpr uint32_t kPairToSample = 5; // its bits begin at 6, and a pair has two samples
    constexpr uint32_t kPixelsOfSquare = 4;
    CChannelEmitter emitter(context, *this);
    const SNativeOperand first = emitter.GetDestination(0);
    const SNativeOperand second = first.Skip(kPixelsOfSquare);
    const SNativeOperand distances = emitter.GetSource(0).As(EUType::UB).Skip(1);
    emitter.Emit(EUOpcode::And, kWholeRegister, first, emitter.GetSource(1).ForAllChannels(),
        Immediate(pairMask));
    emitter.Emit(EUOpcode::Shr, kWholeRegister, first, first, Immediate(kPairToSample));
    emitter.Emit(EUOpcode::Add, {.channels = kPixelsOfSquare, .mask = EMask::All}, second, first,
        distances.ForAllChannels());
    if (GetSimdWidth() == 16) {
        emitter.Emit(EUOpcode::Add, kWholeRegister, emitter.GetDestination(0, 1),
            second.ForAllChannels(), distances.In(kBytesOfTwoSquares));
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
