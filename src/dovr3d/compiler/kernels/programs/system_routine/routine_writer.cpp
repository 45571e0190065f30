/*
 * Emits the single steps from which the breakpoint routines are put together: copying registers,
 * finding a thread's area in the buffer, moving blocks there and back, and changing the control
 * register. A call only appends instructions through emitter_; they take effect when a thread runs
 * the finished routine. The steps share one register at run time, Offset(): it is the usual base
 * of Write and the fixed base of Read, but Leave takes it as the reasons to stop. A routine must
 * therefore locate its area again after that register has held anything else.
 */
#include "dovr3d/compiler/kernels/programs/system_routine/routine_writer.h"

#include <algorithm>
#include <bit>

#include "dovr3d/compiler/backend/eu/message_descriptors.h"

namespace Dovr3D {

namespace {

using EMask = CNativeEmitter::EMask;

constexpr uint32_t kOffsetUnit = 16;
constexpr uint32_t kHeaderOffsetElement = 2;

constexpr SNativeOperand kControl = ArchitectureRegister(EURegister::kControl);
constexpr uint32_t kInRoutine = 0x2;
constexpr uint32_t kSuppressBreakpoint = 0x8000;
constexpr uint32_t kInException = 0x80000000;
constexpr uint32_t kAllReasons = 0x00FFFFFF;

constexpr SNativeOperand kChannelTest = GeneralRegister(4, EUType::UW);

// A word immediate carries its value in both halves of the doubleword, so Word(3) is 0x00030003.
// The value must fit in 16 bits.
constexpr SNativeOperand Word(uint32_t value) {
    return Immediate(value << 16 | value, EUType::UW);
}

// The code by which a message tells how many registers it moves: 2, 3 and 4 stand for one, two and
// four.
constexpr uint32_t GetBlockCode(uint32_t registers) {
    // Works for powers of two only: 4 gives 2 + 2 = 4, but 3 would give 2, the code for one
    // register.
    return 2 + std::countr_zero(registers);
}

} // namespace

SNativeOperand CRoutineWriter::Offset() const {
    const SKernelCaps& caps = context_.GetKernelCaps();
    return GeneralRegister(caps.routineOffsetRegister).Skip(caps.routineOffsetElement);
}

void CRoutineWriter::Compute(EUOpcode opcode, Operand result, Operand first, Operand second) {
    emitter_.Emit(opcode, kOnce, result, first.ForAllChannels(),
        second.IsImmediate() ? second : second.ForAllChannels());
}

void CRoutineWriter::Move(Operand to, Operand from, uint32_t count) {
    const uint32_t width = std::min(count, 8u);
    // Sixteen doublewords are read as two rows of eight, {8, 8, 1}, and a single one as a scalar.
    // EMask::All makes the copy reach the channels that are switched off, whose contents must be
    // saved too.
    const SEURegion region = count == 1 ? SEURegion::kScalar : SEURegion{width, width, 1};
    emitter_.Move(
        {.channels = count, .mask = EMask::All}, to, from.IsImmediate() ? from : from.In(region));
}

void CRoutineWriter::Enter() {
    emitter_.Emit(
        EUOpcode::Nop, {.channels = 1, .mask = EMask::Active}, NullRegister(), Immediate(0));
    Compute(EUOpcode::Or, kControl, kControl, Immediate(kInRoutine));
}

// Both routines copy r0 to the save area right after this, and read it back before Leave.
void CRoutineWriter::MarkAllReasons() {
    Move(Offset(), Immediate(kAllReasons), 1);
}

void CRoutineWriter::WaitForDebugger() {
    const SNativeOperand notification = ArchitectureRegister(EURegister::kNotification).Skip(1);
    emitter_.Emit(EUOpcode::Wait, {.channels = 1, .mask = EMask::Active}, notification,
        notification.ForAllChannels(), NullRegister());
}

void CRoutineWriter::Leave() {
    // Offset() is used up first, while the routine still runs. A reason bit that is clear there is
    // cleared in the second doubleword of the control register.
    Compute(EUOpcode::And, kControl.Skip(1), kControl.Skip(1), Offset());
    Compute(EUOpcode::Or, kControl, kControl, Immediate(kSuppressBreakpoint));
    // Clears the bit that Enter has set together with the exception bit, which ends the routine,
    // so nothing may come after it.
    Compute(EUOpcode::And, kControl, kControl, Immediate(~(kInException | kInRoutine)));
}

void CRoutineWriter::BeginChannelTest() {
    Move(kChannelTest, Word(0), 16);
    // The comparison writes flag bits only for channels that are switched on. The others keep what
    // they had, so they must start as zero.
    Move(ArchitectureRegister(EURegister::kFlag), Immediate(0), 1);
}

void CRoutineWriter::TestChannels(uint32_t half) {
    // Zero equals zero in each channel that takes part, so the flags become a picture of the
    // active mask: with only channels 0 to 3 on, f0.0 becomes 0x000F.
    emitter_.Emit(EUOpcode::Cmp,
        {.channels = 16,
            .isSecondPart = half != 0,
            .mask = EMask::Active,
            .condition = EUCondition::Zero,
            .flag = half},
        NullRegister(EUType::UW), kChannelTest.In({16, 16, 1}), Word(0));
}

// A thread's area is found by two numbers in the state register: that of the thread in the first
// byte, that of its execution unit in the second.
void CRoutineWriter::LocateArea(Operand place, uint32_t size) {
    const SNativeOperand state = ArchitectureRegister(EURegister::kState, EUType::UB);
    const SNativeOperand slot = place.As(EUType::UW);
    // With 6 threads per execution unit, thread 3 of unit 2 gets slot 2 * 6 + 3 = 15. For areas of
    // 4416 bytes the last step makes that 15 * 276 = 4140 units, or byte 66240. The slot shares
    // its register with the place, so no other register is lost.
    Compute(
        EUOpcode::Mul, slot, state.Skip(1), Word(context_.GetKernelCaps().threadsPerExecutionUnit));
    Compute(EUOpcode::Add, slot, state, slot);
    Compute(EUOpcode::Mul, place, slot, Word(size / kOffsetUnit));
}

void CRoutineWriter::LocateFillArea(uint32_t saveSize, uint32_t fillSize) {
    const SKernelCaps& caps = context_.GetKernelCaps();
    const uint32_t threads = caps.executionUnitNumbers * caps.threadsPerExecutionUnit;
    LocateArea(Offset(), fillSize);
    // The fill areas begin behind the save areas of all threads, not just of this one: 100 threads
    // with 4416 bytes each move them by 27600 units.
    Compute(
        EUOpcode::Add, Offset(), Offset(), Immediate(threads * saveSize / kOffsetUnit, EUType::D));
}

void CRoutineWriter::Send(
    Operand header, Operand base, uint32_t offset, Operand answer, uint32_t descriptor) {
    // The offset in the header is set anew for each message, so one header register serves many.
    // `offset` must be a multiple of 16, or the division drops the rest.
    Compute(
        EUOpcode::Add, header.Skip(kHeaderOffsetElement), base, Immediate(offset / kOffsetUnit));
    const bool isVorn6 = context_.GetPlatformDescriptor().renderCoreGeneration == kGeneration6;
    emitter_.SendToDataPort({.channels = 16, .mask = EMask::All},
        isVorn6 ? EUDataPort::RenderCache : EUDataPort::DataCache,
        {.payload = header.number,
            .response = answer.As(EUType::UW),
            .descriptor = Immediate(descriptor)});
}

void CRoutineWriter::Write(
    Operand header, uint32_t registers, uint32_t offset, Operand base, Operand commit) {
    // The data must stand in the registers right behind the header, as the length covers both:
    // four registers make a message of five. Without `commit` no answer is asked for, and nothing
    // tells the thread when the write is done.
    Send(header, base, offset, commit,
        context_.GetMessageDescriptors().BuildDataPortWriteDescriptor(
            {.messageLength = 1 + registers,
                .responseLength = !commit.IsNull(),
                .header = true,
                .commit = !commit.IsNull(),
                .kind = EUDataPortWrite::OWordBlock,
                .control = GetBlockCode(registers)}));
}

void CRoutineWriter::Read(Operand header, Operand first, uint32_t registers, uint32_t offset) {
    // Only the header is sent. The answer fills `registers` registers from `first` on.
    Send(header, Offset(), offset, first,
        context_.GetMessageDescriptors().BuildDataPortReadDescriptor({.messageLength = 1,
            .responseLength = registers,
            .header = true,
            .kind = EUDataPortRead::OWordBlock,
            .control = GetBlockCode(registers)}));
}

} // namespace Dovr3D
