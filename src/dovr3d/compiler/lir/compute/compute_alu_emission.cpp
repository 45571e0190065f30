// Emits the computations that only compute shaders need.

#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"
#include "dovr3d/compiler/lir/compute/compute_alu.h"

namespace Dovr3D {

using enum EComputeOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;

// A shift from a channel's number to the byte distance of its doubleword: channel 5 is at byte 20.
constexpr uint32_t kDWordShift = 2;

// Emits one instruction. The accumulator carries partial results from method to method:
// MultiplyInAccumulator and FlattenPlace leave theirs in it, and AddPlaceToAccumulator adds the
// last term and writes the destination. Nothing else may write the accumulator in between.
class CComputeAluEmission {
public:
    CComputeAluEmission(
        CVorn4CodeGeneratorContext& context, const CVorn6ComputeShaderALUInstruction& instruction)
        : context_(context), instruction_(instruction), emitter_(context, instruction) {}

    uint32_t Emit();

private:
    void FlattenPlace(const SNativeOperand& width, const SNativeOperand& height);
    void MultiplyInAccumulator(
        const SExecution& execution, const SNativeOperand& first, const SNativeOperand& second);
    void AddPlaceToAccumulator(uint32_t source);
    void FindActiveChannel();
    void ReadActiveChannel();
    void DropChannels();
    void FindScratchMemory();

    SNativeOperand GetSize(uint32_t index) const {
        return Immediate(instruction_.GetImmediate(index));
    }
    SNativeOperand GetElement(uint32_t source) const {
        return emitter_.GetSource(source).ForAllChannels();
    }
    // Eight words fill half a register, so the second half of the channels begins 8 elements
    // further on in the same register. A scalar place has one element for all channels, and
    // skipping would leave it.
    SNativeOperand GetPlace(uint32_t source, uint32_t half) const {
        const SNativeOperand place = emitter_.GetSource(source).As(EUType::UW);
        return instruction_.Source(source).isScalar ? place : place.Skip(8 * half);
    }
    SNativeOperand KeepOtherElements();

    CVorn4CodeGeneratorContext& context_;
    const CVorn6ComputeShaderALUInstruction& instruction_;
    CChannelEmitter emitter_;
    const SNativeOperand accumulator_ = CChannelEmitter::GetAccumulator(EUType::UD);
};

// The helpers return nothing. What became of their emissions is asked of the emitter once, at the
// end.
uint32_t CComputeAluEmission::Emit() {
    switch (instruction_.GetComputeOpcode()) {
    case THREAD_ID_I:
        // The result is group number times group size plus place: group 3 with 64 threads and
        // place 5 gives 3 * 64 + 5 = 197.
        MultiplyInAccumulator(emitter_.GetWhole(), emitter_.GetSource(0), GetSize(0));
        AddPlaceToAccumulator(1);
        break;
    case THREAD_ID:
        MultiplyInAccumulator(emitter_.GetWhole(), emitter_.GetSource(0), emitter_.GetSource(1));
        AddPlaceToAccumulator(2);
        break;
    case THREAD_ID_IN_GROUP:
        // The move widens words to doublewords. It goes half by half, because 16 results fill two
        // registers while their places fill one.
        emitter_.ForEachPart(true, [&](const SExecution& execution, uint32_t half) {
            emitter_.Move(
                execution, emitter_.GetResultPlace(0, EUType::UD, half), GetPlace(0, half));
        });
        break;
    case THREAD_ID_IN_GROUP_FLATTENED_I:
        FlattenPlace(GetSize(0), GetSize(1));
        break;
    case THREAD_ID_IN_GROUP_FLATTENED:
        FlattenPlace(emitter_.GetSource(3), emitter_.GetSource(4));
        break;
    case COMPUTE_TGSM_START_OFFSET: {
        // The destination's element has the size of a group's memory, and becomes the offset of
        // this group's.
        constexpr uint32_t kOffsetElement = 7;
        constexpr uint32_t kHighestByte = 3;
        // The old elements have to be in the destination before the multiplication, which reads
        // the size from the element that it overwrites. Only the low word of the size is a factor:
        // size 4096 and number 3 give the offset 12288.
        const SNativeOperand offset = KeepOtherElements().Skip(kOffsetElement);
        emitter_.Emit(EUOpcode::Mul, kOnce, offset, offset.As(EUType::UW).ForAllChannels(),
            GetElement(0).As(EUType::UB).Skip(kHighestByte));
        break;
    }
    case GET_ACTIVE_CHANNEL:
        FindActiveChannel();
        break;
    case INDEX_WITH_ACTIVE_CHANNEL:
        ReadActiveChannel();
        break;
    case UPDATE_ACTIVE_CHANNEL_MASK:
        DropChannels();
        break;
    case COMPUTE_SCRATCH_THREAD_ID: {
        constexpr uint32_t kNumberElement = 6;
        constexpr uint32_t kNumberBit = 10;
        // The shift drops the bits below the number: an element of 5120 gives 5.
        const SNativeOperand number = KeepOtherElements().Skip(kNumberElement);
        emitter_.Emit(EUOpcode::Shr, kOnce, number, GetElement(0), Immediate(kNumberBit));
        break;
    }
    case COMPUTE_SURFACE_SCRATCH_BASE:
        FindScratchMemory();
        break;
    case ZERO_GLOBAL_OFFSET: {
        constexpr uint32_t kGlobalOffsetElement = 2;
        emitter_.Move(kOnce, KeepOtherElements().Skip(kGlobalOffsetElement), Immediate(0));
        break;
    }
    default:
        return kInvalidRequest;
    }
    return emitter_.GetResult();
}

// ---- Thread numbers

// "mul" begins a product of doublewords, "mach" completes it in the accumulator.
void CComputeAluEmission::MultiplyInAccumulator(
    const SExecution& execution, const SNativeOperand& first, const SNativeOperand& second) {
    // Only "mach" needs the extra switch: its destination is the null register, so the accumulator
    // is the one place where the product is kept. "mul" names the accumulator as its destination.
    SExecution completion = execution;
    completion.writesAccumulator = true;
    emitter_.Emit(EUOpcode::Mul, execution, accumulator_, first, second);
    emitter_.Emit(EUOpcode::Mach, completion, NullRegister(), first, second);
}

// Expects the rest of the thread's number in the accumulator. Each half of the channels adds its
// own half of the accumulator and of the places, and writes its own register of the result.
void CComputeAluEmission::AddPlaceToAccumulator(uint32_t source) {
    emitter_.ForEachPart(true, [&](const SExecution& execution, uint32_t half) {
        emitter_.Emit(EUOpcode::Add, execution, emitter_.GetResultPlace(0, EUType::UD, half),
            CChannelEmitter::GetAccumulator(EUType::UD, half), GetPlace(source, half));
    });
}

// Plain "mul" is enough: a group has so few threads that no product needs more than 16 bits of a
// factor.
void CComputeAluEmission::FlattenPlace(const SNativeOperand& width, const SNativeOperand& height) {
    // Computes (z * height + y) * width + x, where the last addition is left to
    // AddPlaceToAccumulator. With width 4, height 2 and the place x = 3, y = 1, z = 2 this is (2 *
    // 2 + 1) * 4 + 3 = 23.
    const SExecution execution = emitter_.GetWhole();
    emitter_.Emit(EUOpcode::Mul, execution, accumulator_, GetPlace(2, 0), height);
    emitter_.Emit(EUOpcode::Add, execution, accumulator_, accumulator_, GetPlace(1, 0));
    emitter_.Emit(EUOpcode::Mul, execution, accumulator_, accumulator_, width);
    AddPlaceToAccumulator(0);
}

// ---- One element of a register

// Copies the old values of the destination's elements, and answers the destination.
SNativeOperand CComputeAluEmission::KeepOtherElements() {
    const SNativeOperand destination = emitter_.GetDestination(0);
    // The old values are the first of the sources added behind the opcode's own. With one own
    // source and one added, 2 - 1 = 1 is their index.
    if (instruction_.GetAddedSourceCount()) {
        const uint32_t old = instruction_.GetSourceCount() - instruction_.GetAddedSourceCount();
        const auto registers = instruction_.SourceRegisters(old);
        // If both have the same register, the old values are already in place and the copy is left
        // out.
        if (!registers.empty() && registers[0] != instruction_.DestinationRegisters(0)[0])
            emitter_.Move(kWholeRegister, destination, emitter_.GetSource(old));
    }
    return destination;
}

// Multiplies the thread's number by the scratch space of one thread. The answer goes into an
// element of source 1, which is why the opcode has no destination and must count as having side
// effects. Without scratch space no code is emitted.
void CComputeAluEmission::FindScratchMemory() {
    const auto size = static_cast<int32_t>(context_.GetScratchSpacePerThread());
    if (!size)
        return;
    // The offset is counted in rows of 16 bytes: with 2048 bytes for each thread there are 128
    // rows, and thread 3 begins at row 384.
    const auto rows = static_cast<uint32_t>(
        CVorn6EUInstructionEncoder::ConvertByteOffset(size, EUOffsetUnit::OWords));
    const SNativeOperand begin = emitter_.GetSource(1);
    MultiplyInAccumulator(kWholeRegister, GetElement(0), Immediate(rows));
    // All elements of the accumulator hold the same product, since both factors are the same for
    // all channels. The one at the position of the target is taken.
    emitter_.Move(kOnce, begin, accumulator_.Skip(begin.element));
}

// ---- One of the channels that run

// Finds a channel that runs and answers the distance of its value from the first channel's, in
// bytes.
void CComputeAluEmission::FindActiveChannel() {
    // The channel is the highest one in the flag: for 0b00101000, "lzd" counts 26 zeros, 31 - 26 =
    // 5 is the channel, and the shift makes it 20 bytes.
    constexpr uint32_t kHighestBit = 31;
    constexpr uint32_t kChannelsBelow = 8;
    const SNativeOperand element = emitter_.GetDestination(0).ForAllChannels();
    emitter_.Move(
        kOnce, element, emitter_.GetFlag(instruction_.FixedSourceRegister(0)).ForAllChannels());
    // In the upper half, channel 8 is the first of the instruction and has to count as 0, so the
    // bits of the lower channels are shifted out.
    if (instruction_.IsUpperHalf())
        emitter_.Emit(EUOpcode::Shr, kOnce, element, element, Immediate(kChannelsBelow));
    emitter_.Emit(EUOpcode::Lzd, kOnce, element, element);
    // The count is negated as a signed operand, so that one addition gives 31 - zeros.
    SNativeOperand zeros = element.As(EUType::D);
    zeros.isNegated = true;
    emitter_.Emit(EUOpcode::Add, kOnce, element, zeros, Immediate(kHighestBit, EUType::D));
    emitter_.Emit(EUOpcode::Shl, kOnce, element, element, Immediate(kDWordShift));
}

void CComputeAluEmission::ReadActiveChannel() {
    const SNativeOperand element = emitter_.GetDestination(0).ForAllChannels();
    // A scalar or a source without registers has one value for all channels, so there is nothing
    // to choose and the distance isn't read.
    if (instruction_.Source(0).isScalar || !instruction_.Source(0).count)
        return emitter_.Move(kOnce, element, emitter_.GetSource(0));
    // Only the address of the first register is used, so the registers of the values must follow
    // one another. If they begin at byte 320 and the distance is 20, the element is read at byte
    // 340.
    const uint32_t first = emitter_.GetByteAddress(instruction_.SourceRegisters(0)[0]);
    emitter_.Emit(EUOpcode::Add, kOnce, ArchitectureRegister(EURegister::kAddress, EUType::UW),
        GetElement(1).As(EUType::UW), Immediate(first, EUType::UW));
    emitter_.Move(kOnce, element, AddressedBy(0, 0, EUType::UD).ForAllChannels());
}

// Channels that were left out before stay so: only those in the mask are compared.
void CComputeAluEmission::DropChannels() {
    const uint32_t flag = instruction_.FixedDestinationRegister(0);
    // An added fixed source is the mask from before. It has to be in the destination's flag before
    // the comparison, which uses that flag both as predicate and as result.
    if (instruction_.GetAddedFixedSourceCount()) {
        const uint32_t old = instruction_.FixedSourceRegister(
            instruction_.GetFixedSourceCount() - instruction_.GetAddedFixedSourceCount());
        if (old != flag)
            emitter_.Move(kOnce, emitter_.GetFlag(flag), emitter_.GetFlag(old).ForAllChannels());
    }
    // The predicate limits the comparison to channels still in the mask, and "not equal" keeps
    // their bits. With the values 7, 9, 7, 4, the element 7 and the mask 0b1111, channels 1 and 3
    // remain: 0b1010.
    SExecution execution = emitter_.GetWhole();
    execution.condition = EUCondition::NotZero;
    execution.predicate = EUPredicate::Normal;
    execution.flag = flag;
    emitter_.Emit(EUOpcode::Cmp, execution, NullRegister(), emitter_.GetSource(0), GetElement(1));
}

} // namespace

uint32_t CVorn6ComputeShaderALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return CComputeAluEmission(context, *this).Emit();
}

} // namespace Dovr3D
