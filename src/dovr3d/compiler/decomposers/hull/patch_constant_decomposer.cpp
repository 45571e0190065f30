/*
 * Emits the kernel of a phase that computes patch constants, from its instance number to the
 * writes into the patch's entry. Outputs stay in registers until EndKernel, which writes them as
 * constants and then gathers the tessellation factors for the header row. When several instances
 * share the outputs, a mask register notes each write ahead of its instruction, and CChannels
 * turns these bits into the channel enables of the messages. With one instance the enables come
 * from the declarations alone, and neighbouring outputs with equal masks can share a message.
 */
#include "dovr3d/compiler/decomposers/hull/patch_constant_decomposer.h"

#include <array>

#include "dovr3d/compiler/decomposers/hull/tessellation_factors.h"

namespace Dovr3D {

using enum EParallelOpcode;
using CDecomposer = CVorn7_0HullShaderPatchConstantDecomposer;

namespace {

constexpr uint32_t kComponents = 4;
constexpr uint32_t kVectorsPerRow = SPatchLayout::kVectorsPerRow;

} // namespace

// Collects the channels of one message, each of which carries a component of an output.
class CDecomposer::CChannels {
public:
    CChannels(CVectorTranslation& t, const CDecomposer& owner) : t_(t), owner_(owner) {}

    // For shared outputs the enable is computed at run time: the output's bit is isolated and
    // moved to the channel's place in the header. Component y of output 3 in channel 5 takes bit 3
    // of y and shifts it up by kFirstChannelBit + 5.
    void Add(uint32_t channel, uint32_t reg, uint32_t component) {
        known_ |= 1u << channel;
        if (!owner_.SharesOutputs())
            return;
        const SLirOperand written = owner_.WrittenOutputs().Component(component);
        const SLirOperand isWritten = t_.Value(UAND_I, t_.Value(SHR_I, written, Int(reg)), Int(1));
        const SLirOperand bit =
            t_.Value(SHL_I, isWritten, Int(CUrbMessages::kFirstChannelBit + channel));
        computed_ = computed_.IsNone() ? bit : t_.Value(OR, computed_, bit);
    }

    // Belongs after the last Add, as the header holds only the channels collected so far.
    SLirOperand MakeHeader() const {
        const SLirOperand header = MakePatchHeader(t_);
        return computed_.IsNone()
                   ? Urb(t_).WithChannels(header, known_)
                   : Urb(t_).WithValue(header, computed_, {.element = CUrbMessages::kChannels});
    }

private:
    CVectorTranslation& t_;
    const CDecomposer& owner_;
    uint32_t known_ = 0;
    SLirOperand computed_;
};

CDecomposer::CVorn7_0HullShaderPatchConstantDecomposer(
    const SDecomposerSetup& setup, CPatchConstantShader& phase, const SHullPlan& plan)
    : CHullShaderDecomposer(setup, phase, plan), info_(phase.GetInfo()) {}

void CDecomposer::BeginKernel(CVectorTranslation& t) {
    BeginPatchKernel(t);
    EmitDefaultVectors(t, GetShaderData(), symbols_);
    ReadPrimitiveId(t);
    const SLirOperand instance = Reg(symbols_.phaseInstance.Get());
    if (SharesOutputs()) {
        // The phase counts its instances from 0: with a first instance of 2, thread 5 runs
        // instance 3.
        t.Alu(IADD_I, instance, ReadInstance(t), -Int(info_.firstInstance));
        // NoteWrittenOutputs only sets bits, so the register must start empty.
        t.Alu(MOV_I, WrittenOutputs(), Int(0));
    } else {
        t.Alu(MOV_I, instance, Int(0));
    }
}

// ---- Instructions

uint32_t CDecomposer::DecomposeInstruction(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    // The note goes ahead of the instruction, which might change the registers of its own index or
    // predicate. If it fails, the instruction isn't decomposed.
    const uint32_t result =
        SharesOutputs()
            ? Translate(list, [&](CVectorTranslation& t) { NoteWrittenOutputs(t, instruction); })
            : kSuccess;
    return Succeeded(result) ? CHullShaderDecomposer::DecomposeInstruction(instruction, list)
                             : result;
}

void CDecomposer::NoteWrittenOutputs(
    CVectorTranslation& t, const CShaderInstruction& instruction) const {
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        const auto address = SRegisterAddress::OfDestination(instruction, slot);
        if (address.type != ERegisterType::Output)
            continue;
        const uint32_t reg = address.GetFlatNumber();
        // A write to xy of output 3 sets bit 3 in x and y of the mask register. With a relative
        // index the bit is shifted into place at run time.
        const SLirOperand index = t.ReadElement(address.first, reg, kPatchRegisterCount);
        const SLirOperand bit = index.IsNone() ? t.Value(MOV_I, Int(1u << reg))
                                               : t.Value(SHL, t.Value(MOV_I, Int(1)), index);
        // A predicated write counts only where its predicate holds.
        const SLirOperand predicate = instruction.GetOpcodeToken().IsPredicated()
                                          ? t.ReadPredicate(instruction.GetPredicateOperand())
                                          : kNoOperand;
        t.If(predicate).Alu(OR,
            WrittenOutputs().Masked(instruction.GetDestinationOperand(slot).GetWriteMask()),
            WrittenOutputs(), bit);
    }
}

uint32_t CDecomposer::EmitPatchConstantRead(
    const SPatchRead& read, CVorn4LIRInstructionList& list) {
    // Constants are read back from the patch's entry, not from this kernel's output registers.
    return ReadPatch(read, SPatchLayout::LocateConstant(0), list);
}

// ---- End

void CDecomposer::EndKernel(CVectorTranslation& t) {
    WritePatchConstants(t);
    WritePatchHeader(t);
    KeepPayload(t);
}

uint32_t CDecomposer::GetOutputMask(uint32_t reg) const {
    return GetShaderData().outputs.GetRecord(reg).componentMask;
}

// Outputs go together only if their masks agree, since one set of enables serves the whole
// message, and only from the start of a row, since the offset then counts rows. The first mask
// must not be 0, or holes would match it and lengthen the run. From output 0 on, 5 equal masks
// give 4 and 3 give 2.
uint32_t CDecomposer::CountBlock(uint32_t first) const {
    if (SharesOutputs() || first % kVectorsPerRow)
        return 1;
    uint32_t count = 1;
    while (GetOutputMask(first + count) == GetOutputMask(first))
        ++count;
    return std::max(count - count % kVectorsPerRow, 1u);
}

void CDecomposer::WritePatchConstants(CVectorTranslation& t) const {
    for (uint32_t first = 0, count; first <= GetHighestOutputIndex(); first += count) {
        const uint32_t mask = GetOutputMask(first);
        // Set before the skip, because the loop steps by it; a hole counts as 1.
        count = mask ? CountBlock(first) : 1;
        if (!mask)
            continue;
        CChannels channels(t, *this);
        // The register number matters only for shared outputs, whose count is 1, so the first
        // output can stand for the whole block.
        for (uint32_t channel = 0; channel < std::min(count, kVectorsPerRow) * kComponents;
             ++channel) {
            if (mask & MaskOf(channel % kComponents))
                channels.Add(channel, first, channel % kComponents);
        }
        std::array<SLirOperand, kPatchRegisterCount> outputs;
        for (uint32_t i = 0; i < count; ++i)
            outputs[i] = Reg(symbols_.outputs.Get(first + i));

        // The place counts vectors, but WriteCopies wants rows: output 4 lies at vector 6, which
        // is row 3. The division leaves no remainder, as a longer block starts at an even output.
        const uint32_t place = SPatchLayout::LocateConstant(first);
        if (count == 1) {
            Urb(t).WriteVector(channels.MakeHeader(), outputs[0], {.globalOffset = place});
        } else {
            Urb(t).WriteCopies(channels.MakeHeader(), std::span(outputs).first(count),
                {.globalOffset = place / kVectorsPerRow});
        }
    }
}

void CDecomposer::WritePatchHeader(CVectorTranslation& t) const {
    const CTessellationFactors factors(GetShaderData().outputs);
    if (!factors.GetMask())
        return;
    CChannels channels(t, *this);
    // Gather puts 0 where a doubleword has no source. Those channels aren't added, so the zeros
    // don't overwrite factors from another phase.
    for (uint32_t channel = 0; channel < CTessellationFactors::kDoublewords; ++channel) {
        if (const auto& source = factors.GetSource(channel))
            channels.Add(channel, source->reg, source->component);
    }
    const std::array vectors = factors.Gather(t, symbols_.outputs);
    Urb(t).WriteCopies(channels.MakeHeader(), vectors, {});
}

} // namespace Dovr3D
