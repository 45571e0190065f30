// Which instructions of a block stay side by side.

#include <array>

#include "dovr3d/compiler/backend/eu/instruction_decoder.h"
#include "dovr3d/compiler/backend/isa_scheduler/dependence_dag.h"
#include "dovr3d/compiler/backend/isa_scheduler/operand_presence_table.h"

namespace Dovr3D::ISAScheduler {

namespace {

// The parts of registers that the instructions of a bundle write, to find out whether another one
// must wait for them.
class CBundleResults {
public:
    CBundleResults(CVorn6EUInstructionDecoder& decoder, uint32_t generation)
        : decoder_(decoder), operands_(GetOperandPresence(generation)) {}

    void Add(const CInstInfo& instruction);
    bool Touches(const CInstInfo& instruction) const;

private:
    // A register has sixteen lanes. A message takes and fills whole registers, which count apart:
    // they are met by register, not by lane.
    static constexpr uint32_t kAllLanes = 0xFFFF;
    static constexpr uint32_t kMessage = 0x10000;

    struct SFootprint {
        uint32_t slot = 0;
        uint32_t lanes = 0;
        uint32_t nextLanes = 0; // in the register behind
    };

    static bool IsRegister(const SRegisterAccess& access) {
        return access.range.registerClass == ERegisterClass::General ||
               access.range.registerClass == ERegisterClass::Message;
    }
    static uint32_t SpreadComponents(uint32_t components);
    SFootprint GetFootprint(const SEUInstruction& instruction, EURegisterFile file, uint32_t number,
        uint32_t lanes) const;
    SFootprint GetDestination(const SEUInstruction& instruction) const;
    SFootprint GetSource(const SEUInstruction& instruction, uint32_t source) const;
    bool Meets(const SFootprint& footprint) const {
        return (lanes_[footprint.slot] & footprint.lanes) ||
               (lanes_[footprint.slot + 1] & footprint.nextLanes);
    }

    CVorn6EUInstructionDecoder& decoder_;
    const COperandPresence& operands_;
    std::array<uint32_t, kSlotCount + 1> lanes_{};
};

uint32_t CBundleResults::SpreadComponents(uint32_t components) {
    uint32_t lanes = 0;
    for (uint32_t component = 0; component < 4; ++component)
        lanes |= (components >> component & 1) * 0xF << 4 * component;
    return lanes;
}

CBundleResults::SFootprint CBundleResults::GetFootprint(
    const SEUInstruction& instruction, EURegisterFile file, uint32_t number, uint32_t lanes) const {
    constexpr uint32_t kSixteenChannels = 4;
    const bool fillsTwo = !instruction.Get(EUField::kAccessMode) &&
                          instruction.Get(EUField::kExecutionSize) == kSixteenChannels;
    const auto make = [&](ERegisterClass registerClass, uint32_t index) -> SFootprint {
        const SRegisterRange range = MakeRange(registerClass, index, 1);
        if (!range.count)
            return {};
        return {range.firstSlot, lanes, fillsTwo ? kAllLanes : 0};
    };
    constexpr uint32_t kMessageNumbers = 0x7F;
    constexpr uint32_t kKindShift = 4;
    switch (file) {
    case EURegisterFile::General:
        return make(ERegisterClass::General, number);
    case EURegisterFile::Message:
        return make(ERegisterClass::Message, number & kMessageNumbers);
    case EURegisterFile::Architecture:
        if ((number & EURegister::kKindMask) == EURegister::kNull ||
            (number & EURegister::kKindMask) == EURegister::kAccumulator)
            return {};
        return make(ERegisterClass::OtherArchitecture, number >> kKindShift);
    default:
        return {};
    }
}

CBundleResults::SFootprint CBundleResults::GetDestination(const SEUInstruction& instruction) const {
    if (decoder_.IsThreeSourceMode())
        return GetFootprint(instruction, decoder_.GetDestinationRegisterFile(),
            decoder_.GetThreeSourceDestinationRegister(),
            SpreadComponents(decoder_.GetThreeSourceWriteMask()));
    const uint32_t lanes = instruction.Get(EUField::kAccessMode)
                               ? SpreadComponents(instruction.Get(EUField::kDestinationWriteMask))
                               : kAllLanes;
    return GetFootprint(instruction, decoder_.GetDestinationRegisterFile(),
        instruction.Get(EUField::kDestinationRegister), lanes);
}

CBundleResults::SFootprint CBundleResults::GetSource(
    const SEUInstruction& instruction, uint32_t source) const {
    uint32_t lanes = kAllLanes;
    if (instruction.Get(EUField::kAccessMode)) {
        const uint32_t swizzle = instruction.Get(EUField::kSourceSwizzleXY[source]) |
                                 instruction.Get(EUField::kSourceSwizzleZW[source]) << 4;
        const uint32_t written = instruction.Get(EUField::kDestinationWriteMask);
        uint32_t components = 0;
        for (uint32_t channel = 0; channel < 4; ++channel)
            components |= (written >> channel & 1) << (swizzle >> 2 * channel & 3);
        lanes = SpreadComponents(components);
    }
    return GetFootprint(instruction, decoder_.GetSourceRegisterFile(source),
        instruction.Get(EUField::kSourceRegister[source]), lanes);
}

void CBundleResults::Add(const CInstInfo& instruction) {
    if (!instruction.IsSend()) {
        decoder_.Attach(instruction.GetInstruction());
        const SFootprint written = GetDestination(instruction.GetInstruction());
        lanes_[written.slot] |= written.lanes;
        lanes_[written.slot + 1] |= written.nextLanes;
        return;
    }
    for (const SRegisterAccess& access : instruction.GetAccesses()) {
        if (!IsRegister(access) || access.access == EAccess::Read)
            continue;
        for (uint32_t i = 0; i < access.range.count; ++i)
            lanes_[access.range.firstSlot + i] |= kMessage;
    }
}

// Of one that reads the accumulator, which neither a send nor an instruction with three sources
// can.
bool CBundleResults::Touches(const CInstInfo& instruction) const {
    for (const SRegisterAccess& access : instruction.GetAccesses()) {
        for (uint32_t i = 0; IsRegister(access) && i < access.range.count; ++i) {
            if (lanes_[access.range.firstSlot + i * access.range.step] & kMessage)
                return true;
        }
    }
    const SEUInstruction& fields = instruction.GetInstruction();
    decoder_.Attach(fields);
    const uint8_t operands = operands_[fields.Get(EUField::kOpcode)];
    return Meets(GetDestination(fields)) || Meets(GetSource(fields, 0)) ||
           (operands & kSource1 && Meets(GetSource(fields, 1)));
}

bool HasDependencyHint(const CInstInfo& instruction, EUDependencyControl hint) {
    return instruction.GetInstruction().Get(EUField::kDependencyControl) &
           static_cast<uint32_t>(hint);
}

// The address register as a whole, without regard to its elements.
bool IsAddressRegister(uint32_t file, uint32_t number) {
    return file == static_cast<uint32_t>(EURegisterFile::Architecture) &&
           number == EURegister::kAddress;
}

bool TakesDescriptorFromAddress(const CInstInfo& instruction) {
    const SEUInstruction& send = instruction.GetInstruction();
    return instruction.IsSend() && IsAddressRegister(send.Get(EUField::kSourceRegisterFile[1]),
                                       send.Get(EUField::kSourceRegister[1]));
}

// Whether an instruction adds a constant to what will be the descriptor. The first one may also
// bring the variable part there.
bool ComputesDescriptor(const CInstInfo& instruction, bool isFirst) {
    const SEUInstruction& add = instruction.GetInstruction();
    if (add.Get<EUOpcode>(EUField::kOpcode) != EUOpcode::Add || instruction.GetChannels() != 1 ||
        !IsAddressRegister(
            add.Get(EUField::kDestinationRegisterFile), add.Get(EUField::kDestinationRegister)) ||
        add.Get<EURegisterFile>(EUField::kSourceRegisterFile[1]) != EURegisterFile::Immediate)
        return false;
    const uint32_t file = add.Get(EUField::kSourceRegisterFile[0]);
    const uint32_t number = add.Get(EUField::kSourceRegister[0]);
    const uint32_t size = ElementOffset(1, add.Get<EUType>(EUField::kSourceType[0]));
    if (IsAddressRegister(file, number))
        return size == 4;
    if (!isFirst)
        return false;
    if (file == static_cast<uint32_t>(EURegisterFile::General))
        return size == 1;
    return file == static_cast<uint32_t>(EURegisterFile::Architecture) &&
           (number & EURegister::kKindMask) == EURegister::kAccumulator && size == 4;
}

} // namespace

uint32_t CDependenceDAG::FormNode(uint32_t first) {
    nodes_.Append({.first = first});
    SDagNode& node = nodes_[nodes_.GetSize() - 1];
    AddInstruction(node, EBundleKind::None);
    const CInstInfo& instruction = instructions_[first];
    if (instruction.IsAnalyzable() && instruction.WritesAccumulator()) {
        FormAccBundle(node);
    } else if (instruction.IsAnalyzable()) {
        FormWawBundle(node);
        if (node.count == 1)
            FormA0SendBundle(node);
        if (node.count == 1)
            FormAtomicSendBundle(node);
    }
    return node.GetEnd();
}

// Adds the instruction that follows those of the node.
void CDependenceDAG::AddInstruction(SDagNode& node, EBundleKind bundle) {
    const CInstInfo& instruction = instructions_[node.GetEnd()];
    node.bundle = bundle;
    node.occupancy += instruction.GetIssueCycles(model_);
    node.barrier = std::max(node.barrier, instruction.GetBarrier());
    ++node.count;
}

// A value in the accumulator is read under the mask that it was written under, and never after the
// end of its block. So these bundles need no order among themselves, except where registers ask for
// one.
void CDependenceDAG::FormAccBundle(SDagNode& node) {
    const uint32_t count = instructions_.GetSize();
    uint32_t reader = node.GetEnd();
    const auto findReader = [&] {
        while (reader < count && !instructions_[reader].ReadsAccumulator() &&
               !instructions_[reader].WritesAccumulator())
            ++reader;
        return reader < count && instructions_[reader].ReadsAccumulator();
    };
    if (!findReader())
        return;

    CBundleResults results(decoder_, generation_);
    results.Add(instructions_[node.first]);
    do {
        while (node.GetEnd() < reader) {
            results.Add(instructions_[node.GetEnd()]);
            AddInstruction(node, EBundleKind::Accumulator);
            node.occupancy += kDefaultLatency;
        }
        const uint32_t occupancy = node.occupancy;
        const bool waits = results.Touches(instructions_[reader]);
        results.Add(instructions_[reader]);
        AddInstruction(node, EBundleKind::Accumulator);
        if (waits)
            node.occupancy = occupancy + model_.accumulatorStep;
        ++reader;
    } while (findReader());
}

void CDependenceDAG::FormWawBundle(SDagNode& node) {
    while (node.GetEnd() < instructions_.GetSize() &&
           HasDependencyHint(instructions_[node.GetEnd() - 1], EUDependencyControl::NoDDClr) &&
           HasDependencyHint(instructions_[node.GetEnd()], EUDependencyControl::NoDDChk))
        AddInstruction(node, EBundleKind::WriteAfterWrite);
}

// Pairs of an addition to the address register and the send that takes its descriptor from there.
void CDependenceDAG::FormA0SendBundle(SDagNode& node) {
    uint32_t add = node.first;
    while (add + 1 < instructions_.GetSize() &&
           TakesDescriptorFromAddress(instructions_[add + 1]) &&
           ComputesDescriptor(instructions_[add], add == node.first)) {
        while (node.GetEnd() < add + 2)
            AddInstruction(node, EBundleKind::AddressedSend);
        add += 2;
    }
}

void CDependenceDAG::FormAtomicSendBundle(SDagNode& node) {
    const auto isAtomicSend = [&](const CInstInfo& instruction) {
        return instruction.IsSend() && instruction.GetInstruction().Get<EUThreadControl>(
                                           EUField::kThreadControl) == EUThreadControl::Atomic;
    };
    while (
        node.GetEnd() < instructions_.GetSize() && isAtomicSend(instructions_[node.GetEnd() - 1]))
        AddInstruction(node, EBundleKind::AtomicSend);
}

} // namespace Dovr3D::ISAScheduler
