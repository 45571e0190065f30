// Finds the instructions of a block that must stay side by side.

#include <algorithm>

#include "dovr3d/compiler/backend/isa_scheduler/bundle_results.h"
#include "dovr3d/compiler/backend/isa_scheduler/dependence_dag.h"

namespace Dovr3D::ISAScheduler {

namespace {

bool HasDependencyHint(const CInstInfo& instruction, EUDependencyControl hint) {
    return instruction.GetInstruction().Get(EUField::kDependencyControl) &
           static_cast<uint32_t>(hint);
}

// Whether an operand is the address register, whichever of its elements it names.
bool IsAddressRegister(uint32_t file, uint32_t number) {
    return file == static_cast<uint32_t>(EURegisterFile::Architecture) &&
           number == EURegister::kAddress;
}

bool TakesDescriptorFromAddress(const CInstInfo& instruction) {
    const SEUInstruction& send = instruction.GetInstruction();
    return instruction.IsSend() && IsAddressRegister(send.Get(EUField::kSourceRegisterFile[1]),
                                       send.Get(EUField::kSourceRegister[1]));
}

// Whether an instruction adds a constant to the address register, where a descriptor is put
// together. The first such addition may also bring the variable part there.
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

// Adds the next instruction of the block to the node.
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

// Collects pairs of an addition to the address register and the send that takes its descriptor from
// there.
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
    while (node.GetEnd() < instructions_.GetSize() &&
           IsAtomicSend(instructions_[node.GetEnd() - 1].GetInstruction()))
        AddInstruction(node, EBundleKind::AtomicSend);
}

} // namespace Dovr3D::ISAScheduler
