/*
 * Appends native instructions to the attached stream and notes beside it where labels, block ends,
 * interface calls and function bodies lie. Such a position is derived from the stream's size at
 * the moment of the call, so each must be recorded at the right point between two AddInstruction
 * calls. BeginKernel attaches the stream and clears what the last kernel noted; the set of
 * function tables must be chosen before it, since only the selected set is cleared, filled and
 * later handed to compaction.
 */
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"

#include <cstring>

#include "containers/release.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/codegen/eu_register_allocator.h"
#include "dovr3d/compiler/backend/eu/compaction_block.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/backend/eu/mnemonic_tables.h"
#include "services/adapter_flag.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kTableSize = 53;
// The label of the call that InsertCallBeforeLastInstruction adds.
constexpr uint32_t kEntryCallLabel = 0xFFFF;

// The iterator moves on before its entry is removed, so the loop never has to step from an entry
// that is gone.
template <class Table>
void RemoveAll(Table& table) {
    for (auto entry = table.Begin(); entry != table.End();) {
        auto removed = entry;
        ++entry;
        table.Remove(removed);
    }
}

// Counts the sources of instructions that compute a value from registers; 0 for all others.
uint32_t GetSourceCount(EUOpcode opcode, uint32_t generation) {
    const SMnemonic* mnemonic = FindMnemonic(opcode, generation);
    if (!mnemonic)
        return 0;
    switch (mnemonic->operands) {
    case EUOperandClass::OneSource:
        return 1;
    case EUOperandClass::TwoSources:
    case EUOperandClass::Math:
        return 2;
    default:
        return 0;
    }
}

bool ReadsThroughAddress(const SEUInstruction& instruction, uint32_t generation) {
    // Limiting the loop to the sources that the opcode has keeps it from taking the bits of an
    // unused source for an indirect access.
    const uint32_t sources =
        GetSourceCount(instruction.Get<EUOpcode>(EUField::kOpcode), generation);
    for (uint32_t source = 0; source < sources; ++source) {
        if (instruction.Get(EUField::kSourceIndirect[source]))
            return true;
    }
    return false;
}

} // namespace

CVorn4CodeGeneratorContext::SFunctionTableSet::SFunctionTableSet()
    : callSites(kTableSize), bodies(kTableSize) {}

// The copied adapter flags still point into the adapter's information block, which must therefore
// outlive the context. Nothing that can report a failure is made here; that is left to Initialize.
CVorn4CodeGeneratorContext::CVorn4CodeGeneratorContext(const CAdapterFlags& adapter,
    const SPlatformDescriptor& descriptor, const SKernelCaps& caps,
    const SBindingTable& bindingTable)
    : adapter_(adapter), descriptor_(descriptor), caps_(caps), bindingTable_(bindingTable),
      labels_(kTableSize) {}

// Also runs when Initialize failed halfway, in which case the members after the failing step are
// still null.
CVorn4CodeGeneratorContext::~CVorn4CodeGeneratorContext() {
    SafeRelease(messageDescriptors_);
    SafeRelease(registerAllocator_);
    SafeRelease(align1Encoder_);
    SafeRelease(align16Encoder_);
}

uint32_t CVorn4CodeGeneratorContext::Create(const CAdapterFlags& adapter,
    const SPlatformDescriptor& descriptor, const SKernelCaps& caps,
    CVorn4CodeGeneratorContext*& out) {
    return CreateObject(out, adapter, descriptor, caps);
}

// The first failure skips all later steps and becomes the result, upon which CreateObject releases
// the half-made context.
uint32_t CVorn4CodeGeneratorContext::Initialize() {
    uint32_t result =
        CVorn6MessageDescriptorKernelLibrary::Create(descriptor_, messageDescriptors_);
    if (Succeeded(result))
        result = CVorn4EURegisterAllocator::Create(caps_.messageRegisterCount, registerAllocator_);
    if (Succeeded(result))
        result = CVorn6EUInstructionEncoder_Align1::Create(descriptor_, align1Encoder_);
    if (Succeeded(result))
        result = CVorn6EUInstructionEncoder_Align16::Create(descriptor_, align16Encoder_);
    return result;
}

void CVorn4CodeGeneratorContext::BeginKernel(
    CKernelStream& stream, EKernelKind kind, uint32_t simdWidth) {
    stream_ = &stream;
    kind_ = kind;
    simdWidth_ = simdWidth;
    hasDoublePrecisionControl_ = false;
    RemoveAll(labels_);
    ClearBlockEnds();
    // Empties the selected set only. The sets of other widths must survive, because
    // BuildFunctionTables reads them after all widths are compiled.
    DropKernel();
}

// Leaves the stream attached and keeps labels and block ends; those go with the next BeginKernel.
void CVorn4CodeGeneratorContext::DropKernel() {
    SFunctionTableSet& tables = functionTables_[functionTableSet_];
    RemoveAll(tables.callSites);
    RemoveAll(tables.bodies);
}

// Only detaches the stream. The recorded positions stay, but GetInstructions is empty from here
// on.
void CVorn4CodeGeneratorContext::EndKernel() {
    stream_ = nullptr;
    kind_ = {};
}

void CVorn4CodeGeneratorContext::SetFunctionTableSet(uint32_t set) {
    if (set < kFunctionTableSets)
        functionTableSet_ = set;
}

// Divides by the full size of an instruction, so the number is right only as long as none has been
// compacted.
uint32_t CVorn4CodeGeneratorContext::GetInstructionCount() const {
    return stream_ ? stream_->GetSize() / kNativeInstructionSize : 0;
}

std::span<SEUInstruction> CVorn4CodeGeneratorContext::GetInstructions() const {
    auto* code = stream_ ? reinterpret_cast<SEUInstruction*>(stream_->GetLinearBuffer()) : nullptr;
    return {code, code ? GetInstructionCount() : 0};
}

// The adjustments are made in the caller's instruction itself and must all come before the copy at
// the end.
uint32_t CVorn4CodeGeneratorContext::AddInstruction(SEUInstruction& instruction) {
    if (!stream_)
        return kInvalidRequest;
    const auto opcode = instruction.Get<EUOpcode>(EUField::kOpcode);
    const bool isThreeSource = IsThreeSource(opcode);

    // Three-source instructions arrange their fields differently, so the destination is looked at
    // only in the others.
    const bool writesControlRegister =
        !isThreeSource &&
        instruction.Get<EURegisterFile>(EUField::kDestinationRegisterFile) ==
            EURegisterFile::Architecture &&
        (instruction.Get(EUField::kDestinationRegister) & EURegister::kKindMask) ==
            EURegister::kControl;
    // The thread switch makes the instructions that follow run under the new control settings.
    if (writesControlRegister)
        instruction.Set(EUField::kThreadControl, EUThreadControl::Switch);

    // Has to happen before Reserve, while the last instruction in the stream is still the one
    // before the send.
    if (IsSend(opcode) && adapter_.IsSet(EAdapterFlag::SwitchAfterIndirectPayload))
        SwitchAfterIndirectPayload(instruction);

    // Quarters 2 and 3 already make the GPU use the flag's upper half, so the instruction must not
    // name that half again.
    const bool isUpperHalf = instruction.Get(EUField::kCompressionControl) >= 2;
    // Generation 6 keeps the flag's half as it was encoded. Three-source instructions hold it in a
    // field of their own.
    if (isUpperHalf && descriptor_.renderCoreGeneration != kGeneration6) {
        if (isThreeSource)
            instruction.Set(EUField::kThreeSourceFlagSubRegister, 0);
        else if (opcode != EUOpcode::Dim) // "dim" has a value in this field
            instruction.Set(EUField::kFlagSubRegister, 0);
    }

    void* place = stream_->Reserve(kNativeInstructionSize);
    if (!place)
        return kOutOfMemory;
    std::memcpy(place, &instruction, kNativeInstructionSize);
    return kSuccess;
}

// Lets the thread switch after an indirect write to the payload, which must have arrived before the
// message leaves.
void CVorn4CodeGeneratorContext::SwitchAfterIndirectPayload(const SEUInstruction& send) {
    if (send.Get<EURegisterFile>(EUField::kSourceRegisterFile[0]) != EURegisterFile::Message)
        return;
    // Only the instruction directly before the send is examined; one further back is left as it
    // is.
    auto* previous = static_cast<SEUInstruction*>(stream_->GetLast(kNativeInstructionSize));
    if (!previous ||
        previous->Get<EURegisterFile>(EUField::kDestinationRegisterFile) != EURegisterFile::Message)
        return;
    // The difference wraps round for a register before the payload.
    const uint32_t position =
        previous->Get(EUField::kDestinationRegister) - send.Get(EUField::kSourceRegister[0]);
    // For a payload of 3 registers from 2 on, a write to register 4 gives 2 and counts, one to 5
    // gives 3 and doesn't, and one to 1 wraps to a huge number and doesn't either.
    if (position < send.Get(EUField::kMessageLength) &&
        ReadsThroughAddress(*previous, descriptor_.renderCoreGeneration))
        previous->Set(EUField::kThreadControl, EUThreadControl::Switch);
}

uint32_t CVorn4CodeGeneratorContext::AddLabel(uint32_t label) {
    // A jump has 16 bits for the label's number.
    if (!stream_ || label > EUField::kJumpTarget.Mask())
        return kInvalidRequest;
    // The count is the index that the next instruction will get, so a label is added before the
    // instruction it marks.
    return labels_.Add(label, GetInstructionCount()) ? kSuccess : kOutOfMemory;
}

uint32_t CVorn4CodeGeneratorContext::RecordBlockEnd() {
    const uint32_t count = GetInstructionCount();
    const uint32_t recorded = blockEnds_.GetSize();
    // A block without instructions adds no end. After five instructions the first call records 4;
    // a second call finds 4 already there and succeeds without a change, which keeps the indices
    // strictly ascending.
    const bool isEmpty =
        count == 0 || (recorded && blockEnds_.GetElement(recorded - 1) == count - 1);
    return isEmpty || blockEnds_.Append(count - 1) ? kSuccess : kOutOfMemory;
}

uint32_t CVorn4CodeGeneratorContext::RecordCallSite(uint32_t interfaceIndex, uint32_t callSite) {
    if (!stream_)
        return kInvalidRequest;
    // Is the position of the next instruction, so the call site must be recorded before its call
    // is added. Call site 2 of interface 3 gets the key 0x20003.
    const uint32_t position = GetInstructionCount() * kNativeInstructionUnits;
    SFunctionTableSet& tables = functionTables_[functionTableSet_];
    return tables.callSites.Add(MakeCallSiteKey(interfaceIndex, callSite), position) ? kSuccess
                                                                                     : kOutOfMemory;
}

uint32_t CVorn4CodeGeneratorContext::RecordFunctionBody(uint32_t body) {
    if (!stream_)
        return kInvalidRequest;
    // Marks the body's first instruction, which must not have been added yet.
    const uint32_t position = GetInstructionCount() * kNativeInstructionUnits;
    return functionTables_[functionTableSet_].bodies.Add(body, position) ? kSuccess : kOutOfMemory;
}

// Overwrites whatever the shared align1 encoder held, although the method is const; the answer is
// good only until the encoder is used again. Mask control lets the call run whichever channels are
// enabled, and the null registers keep it from touching any general register.
CVorn6EUInstructionEncoder_Align1& CVorn4CodeGeneratorContext::EncodeEntryCall(
    int32_t target) const {
    CVorn6EUInstructionEncoder_Align1& encoder = *align1Encoder_;
    encoder.Begin(EUOpcode::Call, 2);
    encoder.SetMaskControl(true);
    encoder.SetDestination(EURegisterFile::Architecture, EURegister::kNull, 0, EUType::D);
    encoder.SetSource(0, EURegisterFile::Architecture, EURegister::kNull, 0, EUType::D);
    encoder.SetJumpTarget(target);
    return encoder;
}

uint32_t CVorn4CodeGeneratorContext::InsertCallBeforeLastInstruction() {
    if (!stream_)
        return kInvalidRequest;
    void* last = stream_->GetLast(kNativeInstructionSize);
    if (!last)
        return kInvalidRequest;
    // The label is added before the stream grows. With 10 instructions it gets index 10, which is
    // where the last instruction is about to move. As 0xFFFF is the highest number that AddLabel
    // takes, no other label of the kernel may use it.
    if (const uint32_t result = AddLabel(kEntryCallLabel); !Succeeded(result))
        return result;
    void* place = stream_->Reserve(kNativeInstructionSize);
    if (!place)
        return kOutOfMemory;
    // The last instruction moves from index 9 to 10 and the call takes its place at 9. A label
    // that stood before the last instruction now leads to the call.
    std::memcpy(place, last, kNativeInstructionSize);

    std::memcpy(
        last, &EncodeEntryCall(kEntryCallLabel).GetNativeInstruction(), kNativeInstructionSize);

    // The last recorded end must be that of the final instruction, which has moved up by one; so
    // this is to be called after the final RecordBlockEnd, or when no ends were recorded.
    if (const uint32_t recorded = blockEnds_.GetSize())
        ++blockEnds_.GetElement(recorded - 1);
    return kSuccess;
}

uint32_t CVorn4CodeGeneratorContext::CompactInstructions() {
    if (!stream_)
        return kInvalidRequest;
    // An empty stream may have no buffer and is no error; a missing buffer for a stream with
    // contents means that memory ran out.
    if (stream_->GetSize() && !stream_->GetLinearBuffer())
        return kOutOfMemory;
    CVorn6InstCompactBlock block(
        descriptor_.renderCoreGeneration, stream_->GetLinearBuffer(), stream_->GetSize());
    SFunctionTableSet& tables = functionTables_[functionTableSet_];
    // Compaction shortens instructions and so shifts what follows them, hence the recorded
    // positions must be attached before Compact runs. The set selected at BeginKernel must still
    // be selected. Labels are not handed over, so jumps must have their distances by now.
    block.AttachPositionTables(tables.callSites, tables.bodies);
    return block.Compact();
}

} // namespace Dovr3D
