/*
 * Strings the phases of a hull kernel together in one stream of native instructions. Append copies
 * finished phase code, and the other methods write the glue around it. BeginThread comes first,
 * because the later methods read the thread's fields from the header copy it makes. Forward jumps
 * are written without their distance and remembered as byte offsets into the stream; Land or
 * EndFourChannels fills the distance in once the target is reached. Failures gather in the
 * emitter's result, so a caller may write the whole kernel and ask once.
 */
#include "dovr3d/compiler/kernels/programs/hull/phase_linker.h"

#include <cstring>

#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "dovr3d/compiler/decomposers/hull/hull_decomposer.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EUOpcode;

namespace {

constexpr uint32_t kFieldsElement = 2;
constexpr uint32_t kFlag = 0;
constexpr SNativeOperand kInstructionPointer =
    ArchitectureRegister(EURegister::kInstructionPointer);

} // namespace

CPhaseLinker::CPhaseLinker(CVorn4CodeGeneratorContext& context, CKernelStream& kernel,
    uint32_t savedHeader, uint32_t instanceCount)
    : context_(context), kernel_(kernel), emitter_(context, kernel), savedHeader_(savedHeader),
      instanceCount_(instanceCount) {}

SNativeOperand CPhaseLinker::ThreadFields() const {
    return GeneralRegister(savedHeader_).Skip(kFieldsElement);
}

void CPhaseLinker::Compute(EUOpcode opcode, const SNativeOperand& result,
    const SNativeOperand& source, uint32_t immediate) {
    emitter_.Emit(opcode, kOnce, result, source.ForAllChannels(), Immediate(immediate));
}

void CPhaseLinker::AddEncoded(CVorn6EUInstructionEncoder& encoder) {
    void* place = kernel_.Reserve(kNativeInstructionSize);
    if (Report(place ? kSuccess : kOutOfMemory))
        std::memcpy(place, &encoder.GetNativeInstruction(), kNativeInstructionSize);
}

SEUInstruction* CPhaseLinker::Find(EJump jump) {
    uint8_t* code = kernel_.GetLinearBuffer();
    return Report(code ? kSuccess : kOutOfMemory)
               ? reinterpret_cast<SEUInstruction*>(code + static_cast<uint32_t>(jump))
               : nullptr;
}

void CPhaseLinker::BeginThread() {
    // The later methods need the header as the thread got it, so the copy is made before element 2
    // of register 0 is cleared.
    emitter_.Move(kWholeRegister, GeneralRegister(savedHeader_), GeneralRegister(0));
    emitter_.Move(kOnce, GeneralRegister(0).Skip(kFieldsElement), Immediate(0));
}

void CPhaseLinker::Append(CKernelStream& code) {
    // A phase without code ends here, since a null buffer further down is reported as a lack of
    // memory.
    if (!code.GetSize())
        return;
    const uint8_t* bytes = code.GetLinearBuffer();
    void* place = bytes ? kernel_.Reserve(code.GetSize()) : nullptr;
    if (Report(place ? kSuccess : kOutOfMemory))
        std::memcpy(place, bytes, code.GetSize());
}

// ---- Which threads run what

void CPhaseLinker::LoadInstance() {
    if (instanceCount_ == 1)
        return;
    Compute(Shr, Work(0), ThreadFields(), SHullPlan::GetInstanceShift(GetGeneration()));
    Compute(And, Work(0), Work(0), SHullPlan::kInstanceMask);
}

// A jump is an addition to the instruction pointer. Its distance counts in bytes from the addition
// itself, so the offset is taken before the instruction is emitted.
CPhaseLinker::EJump CPhaseLinker::Jump(EUPredicate predicate) {
    const EJump jump{kernel_.GetSize()};
    CNativeEmitter::SExecution execution = kOnce;
    execution.predicate = predicate;
    execution.flag = kFlag;
    emitter_.Emit(
        Add, execution, kInstructionPointer, kInstructionPointer.ForAllChannels(), Immediate(0));
    return jump;
}

CPhaseLinker::EJump CPhaseLinker::SkipIf(
    EUCondition condition, const SNativeOperand& value, uint32_t limit) {
    CNativeEmitter::SExecution execution = kOnce;
    execution.condition = condition;
    execution.flag = kFlag;
    emitter_.Emit(Cmp, execution, NullRegister(), value.ForAllChannels(), Immediate(limit));
    return Jump(EUPredicate::Normal);
}

// With three instances, SkipFrom(1) sends instances 1 and 2 ahead, while SkipFrom(3) writes
// nothing and answers None, which Land accepts.
CPhaseLinker::EJump CPhaseLinker::SkipFrom(uint32_t instance) {
    return instance < instanceCount_ ? SkipIf(EUCondition::GreaterEqual, Work(0), instance)
                                     : EJump::None;
}

CPhaseLinker::EJump CPhaseLinker::Skip() {
    return Jump(EUPredicate::None);
}

// A jump at byte 64 that lands when the stream holds 160 bytes gets a distance of 96. Call it
// right before the target code is written.
void CPhaseLinker::Land(EJump jump) {
    if (SEUInstruction* add = jump == EJump::None ? nullptr : Find(jump))
        add->Set(EUField::kImmediate, kernel_.GetSize() - static_cast<uint32_t>(jump));
}

void CPhaseLinker::WaitForAllInstances() {
    // The message tells which barrier it is, which register is notified, and how many threads come.
    constexpr uint32_t kBarrierMask = 0x0F000000, kRegisterShift = 16;
    constexpr uint32_t kSetsCount = 0x8000, kCountShift = 9;
    constexpr uint32_t kBarrierMessage = 4;
    constexpr SNativeOperand kNotification = ArchitectureRegister(EURegister::kNotification);
    if (instanceCount_ == 1)
        return;
    const SNativeOperand fields = Work(0).Skip(kFieldsElement);
    // The barrier's number lies in bits 12 to 15 on generation 7 and in bits 13 to 16 otherwise.
    // Both shifts bring it to bits 24 to 27, which the mask keeps.
    Compute(Shl, fields, ThreadFields(), GetGeneration() == kGeneration7 ? 12 : 11);
    Compute(And, fields, fields, kBarrierMask);
    // With Work(1) at register 22 and three instances this adds 0x160000, 0x8000 and 0x600, so
    // 0x168600. The count must stay below 64, or it would run into bit 15.
    Compute(Or, fields, fields,
        Work(1).number << kRegisterShift | kSetsCount | instanceCount_ << kCountShift);
    emitter_.Send(kWholeRegister, EUSharedFunction::Gateway,
        {.payload = Work(0).number,
            .descriptor = Immediate(context_.GetMessageDescriptors().BuildGatewayDescriptorWithEnd(
                {.messageLength = 1, .bits15To16 = 1, .subFunction = kBarrierMessage}, false))});
    emitter_.Emit(Wait, kOnce, kNotification, kNotification);
}

CPhaseLinker::EJump CPhaseLinker::BeginFourChannels() {
    emitter_.Move(kOnce, emitter_.GetFlag(kFlag), Immediate(kAllChannels, EUType::UW));
    // The offset is that of the If and not of the move before it, for EndFourChannels measures the
    // distance from there.
    const EJump begin{kernel_.GetSize()};
    CVorn6EUInstructionEncoder_Align16& encoder = context_.GetAlign16Encoder();
    encoder.Begin(If, 8);
    encoder.SetFlagRegister(kFlag);
    encoder.SetPredicateControl(EUPredicate::Normal);
    AddEncoded(encoder);
    return begin;
}

void CPhaseLinker::EndFourChannels(EJump begin) {
    // Counted from the If to the Endif, which is about to be written, in units of a compact
    // instruction: at 8 bytes a unit, 192 bytes make 24.
    const auto distance = static_cast<int32_t>(
        (kernel_.GetSize() - static_cast<uint32_t>(begin)) / kCompactInstructionSize);
    // A distance out of range is recorded first; Find then answers null, so the branch is left
    // unpatched.
    Report(context_.IsJumpInRange(distance) ? kSuccess : kInvalidRequest);
    if (SEUInstruction* branch = Find(begin)) {
        branch->Set(EUField::kJumpTarget, distance);
        branch->Set(EUField::kUpdateTarget, distance);
    }
    CVorn6EUInstructionEncoder_Align16& encoder = context_.GetAlign16Encoder();
    encoder.Begin(Endif, 8);
    encoder.SetJumpTarget(kNativeInstructionUnits);
    AddEncoded(encoder);
}

// ---- The end

// Changes the count of the patch's threads: a doubleword of the URB, whose handle and place the
// payload brings. The operation Move sets it to 0.
void CPhaseLinker::CountThreads(EUUrbAtomic operation, const SNativeOperand& answer) {
    constexpr uint32_t kPlaceShift = 21, kPlaceMask = 0x3FF8;
    constexpr SNativeOperand kDescriptor = ArchitectureRegister(EURegister::kAddress);
    const SNativeOperand header = Work(0), place = Work(1);
    emitter_.Move(kWholeRegister, header, GeneralRegister(0));
    emitter_.Move(kOnce, header, ThreadFields().ForAllChannels());
    // The top byte of the fields gives the place in units of 8: 0x05000000 shifted right by 21 is
    // 40, which is 5 times 8. The mask drops the bits below.
    Compute(Shr, place, ThreadFields(), kPlaceShift);
    Compute(And, place, place, kPlaceMask);
    // The place is known only when the thread runs, so the descriptor is put together in the
    // address register. A null answer asks for no response.
    Compute(Or, kDescriptor, place,
        context_.GetMessageDescriptors().BuildUrbOperation4Descriptor(
            {.messageLength = 1, .responseLength = !answer.IsNull(), .operation = operation}));
    emitter_.Send(kWholeRegister, EUSharedFunction::Urb,
        {.payload = header.number, .response = answer, .descriptor = kDescriptor});
}

// Reading from an entry for the last time gives it back; two entries are read at a time.
void CPhaseLinker::ReleaseInputs(uint32_t count) {
    const SNativeOperand handles = GeneralRegister(1), answer = Work(2), header = Work(3);
    constexpr uint32_t kHandlesPerRegister = 8;
    EJump notLast = EJump::None;
    if (instanceCount_ > 1) {
        CountThreads(EUUrbAtomic::Increment, answer);
        // With three instances, a thread that is answered less than 2 skips both the release and
        // the reset of the count; the thread that is answered 2 does both.
        notLast = SkipIf(EUCondition::Less, answer, instanceCount_ - 1);
    }
    emitter_.Move(kWholeRegister, header, Immediate(0));
    emitter_.Move(kOnce, header.Skip(CUrbMessages::kChannels),
        Immediate(CUrbMessages::kBothVectors << CUrbMessages::kFirstChannelBit));
    // Point 10 has its handle in register 2, element 2. Points go up by two and a register holds
    // eight, so a pair never straddles two registers.
    for (uint32_t point = 0; point < count; point += 2) {
        const bool isPair = point + 1 < count;
        const SNativeOperand first = GeneralRegister(handles.number + point / kHandlesPerRegister)
                                         .Skip(point % kHandlesPerRegister);
        // isPair counts as 0 or 1: with five points the last round copies one handle, and its
        // message is marked as being for a single object.
        for (uint32_t i = 0; i <= isPair; ++i)
            emitter_.Move(kOnce, header.Skip(i), first.Skip(i).ForAllChannels());
        emitter_.Send(kWholeRegister, EUSharedFunction::Urb,
            {.payload = header.number,
                .response = answer,
                .descriptor = Immediate(
                    context_.GetMessageDescriptors().BuildUrbReadDescriptor({.messageLength = 1,
                        .responseLength = 1,
                        .unit = EUUrbUnit::Rows,
                        .hasObjectOffsets = true,
                        .releasesEntry = true,
                        .isForTwoObjects = isPair}))});
    }
    if (instanceCount_ > 1)
        CountThreads(EUUrbAtomic::Move, NullRegister());
    Land(notLast);
}

void CPhaseLinker::EndThread(bool hasCalls) {
    // The last message leaves from one of the last registers.
    constexpr SNativeOperand kHeader = GeneralRegister(120);
    // The saved copy is sent and not register 0, whose element 2 BeginThread has cleared.
    emitter_.Move(kWholeRegister, kHeader, GeneralRegister(savedHeader_));
    if (hasCalls && context_.GetAdapterFlags().IsSet(EAdapterFlag::CallBeforeLastInstruction))
        AddEncoded(context_.EncodeEntryCall(kNativeInstructionUnits));
    // The thread stops with this message, so jumps past the last phase must land before EndThread
    // is called.
    emitter_.Send({.mask = CNativeEmitter::EMask::Active}, EUSharedFunction::Urb,
        {.payload = kHeader.number,
            .descriptor = Immediate(context_.GetMessageDescriptors().BuildUrbWriteDescriptor(
                {.messageLength = 1, .endOfThread = true}))});
}

} // namespace Dovr3D
