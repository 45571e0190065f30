/*
 * Replaces pointer macros with the messages that a hardware generation has. ExpandUnalignedLoad
 * and SplitComponents turn a macro into simpler macros, while WriteMessages takes one with what is
 * known of its surface and offset and sends it. That is one block read for all channels where
 * possible, and otherwise a message between BeginMessages and EndMessages. As a message reaches
 * one surface, these two put a loop around it when the channels may name different ones, and
 * STarget carries the surface, the flag and the loop's start between them.
 */
#include "dovr3d/compiler/decomposers/compute/pointer_messages.h"

#include <bit>
#include <utility>

#include "dovr3d/compiler/backend/symbols/channel_serial_symbol_table.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/compute/compute_alu.h"
#include "dovr3d/compiler/lir/compute/pointer_instruction.h"
#include "dovr3d/compiler/translators/shader_decomposer.h"

namespace Dovr3D {

namespace {

using CMessage = CVorn6ComputeShaderPointerInstruction;
using CSymbols = CVorn4ChannelSerialShaderSymbolTable;
using ESharing = SPointerPart::ESharing;
using enum EAluOpcode;
using enum EComputeOpcode;

// The bits of an address that tell the byte within a doubleword.
constexpr uint32_t kByteMask = SPointerMacro::kComponentSize - 1;

} // namespace

// ---- Values

SLirOperand CPointerMessages::NewRegisters(uint32_t count) {
    SLirOperand value;
    for (uint32_t i = 0; i < count; ++i)
        value.AddRegister(decomposer_.GetSymbolTable().TakeVirtualRegisters());
    return value;
}

SLirOperand CPointerMessages::Compute(Builder b, EAluOpcode opcode, Operand first, Operand second) {
    const SLirOperand result = NewValue(b);
    b.Alu(opcode, result, first, second);
    return result;
}

// Counts on the atomic messages of a generation following the first in the order of the
// operation's atomic number. The macro's opcode has to be one that GetPointerOperation knows, as
// its answer is used untested.
EComputeOpcode CPointerMessages::GetAtomicMessage(Macro macro, EComputeOpcode first) {
    return static_cast<EComputeOpcode>(
        static_cast<uint32_t>(first) + GetPointerOperation(macro.opcode)->atomic);
}

SLirOperand CPointerMessages::GetAddress(Macro macro, Part offset) {
    // An atomic message gets its offset from the register even where it is constant.
    return offset.constant && !macro.IsAtomic() ? Int(*offset.constant) : macro.offset;
}

// ---- One surface at a time

SLirOperand CPointerMessages::FindRunningChannels(Builder b) {
    const SLirOperand running = NewRegisters(1);
    b.Move(ECommonOpcode::ACTIVE_CHANNEL_MASK, {running}, {});
    return running;
}

SLirOperand CPointerMessages::ReadRunningChannel(Builder b, Operand value) {
    using CAlu = CVorn6ComputeShaderALUInstruction;
    // Takes the mask of the running channels, turns it into the number of one of them, and picks
    // that channel's element of the value. Both steps go without the channel mask, as the single
    // element answered is for all channels, whichever of them run.
    const SLirOperand running = FindRunningChannels(b);
    const SLirOperand channel = NewRegisters(1);
    const SLirOperand chosen = NewRegisters(1);
    b.NoMask().Add<CAlu>({channel}, {running}, GET_ACTIVE_CHANNEL, 1u);
    b.NoMask().Add<CAlu>(
        {chosen}, {value, channel.Element(0)}, INDEX_WITH_ACTIVE_CHANNEL, b.GetForm().width);
    return chosen.Element(0);
}

CLirBuilder CPointerMessages::ForAllRows(Builder b) const {
    const auto& symbols = static_cast<const CSymbols&>(decomposer_.GetSymbolTable());
    return b.With({.width = b.GetForm().width * symbols.rows.GetCount()});
}

CPointerMessages::STarget CPointerMessages::BeginMessages(Builder b, Macro macro, Part surface) {
    // The first three cases need no loop and leave the flag none, by which EndMessages and the
    // senders tell.
    if (surface.constant)
        return {Int(*surface.constant)};
    if (surface.sharing == ESharing::AllChannels)
        return {macro.surface.Element(0)};
    // The running channels agree, but channel 0 may not be one of them, so element 0 cannot be
    // taken.
    if (surface.sharing == ESharing::RunningChannels)
        return {ReadRunningChannel(b, macro.surface)};

    // Each pass takes the surface of one running channel and flags all that share it. With
    // surfaces 5, 5, 9, 5 and a first pass for 5, three channels are served at once and the last
    // by a second pass for 9.
    STarget target;
    b.Report(decomposer_.GetLabels().AllocateLabel(target.loopStart));
    if (auto* loop = ForAllRows(b).Branch(ECommonOpcode::LOOP, {}))
        loop->SetLoopFlag(true);
    // Placed behind LOOP, so that a jump back does not begin the loop anew.
    b.Label(target.loopStart);
    target.surface = ReadRunningChannel(b, macro.surface);
    target.flag = NewRegisters(1);
    b.Compare(UCMP, EComparison::Equal, target.flag, macro.surface, target.surface);
    return target;
}

// Channels that were served leave the loop, and so keep what they have read.
void CPointerMessages::EndMessages(Builder b, const STarget& target) {
    if (target.flag.IsNone())
        return;
    const CLirBuilder all = ForAllRows(b);
    SLirOperand leaving = target.flag;
    // The loop spans all rows but the flag covers this row only, so a flag for both is joined, the
    // first row's half in front.
    if (all.GetForm().width != b.GetForm().width) {
        // The channels of the other row have nothing to do here and leave as well.
        const bool isFirstRow = b.GetForm().quarter == 0;
        const SLirOperand others = FindRunningChannels(b.Quarter(isFirstRow * CSymbols::kHalves));
        leaving = NewRegisters(CSymbols::kRows);
        b.Quarter(0).Join(ECommonOpcode::JOINFLAG, leaving,
            {isFirstRow ? target.flag : others, isFirstRow ? others : target.flag});
    }
    // Channels that are not leaving go round again; the loop ends once none is left.
    all.Branch(ECommonOpcode::ENDLOOP_F, {target.loopStart}, !leaving);
    uint32_t behind = 0;
    b.Report(decomposer_.GetLabels().AllocateLabel(behind));
    b.Label(behind);
}

// Answers true when a single read has served the macro, so the caller must not send another
// message. That takes a load of aligned doublewords from a constant surface, at an offset that all
// channels share.
bool CPointerMessages::ReadAsBlock(
    Builder b, EComputeOpcode opcode, Macro macro, Part surface, Part offset) {
    if (!macro.IsLoad() || !macro.isAligned || macro.elementSize != macro.kComponentSize ||
        !surface.constant || offset.sharing != ESharing::AllChannels)
        return false;
    const SLirOperand block = NewRegisters(1);
    const SLirOperand address = offset.constant ? Int(*offset.constant) : macro.offset.Element(0);
    b.With({.flags = kNoMask})
        .Add<CMessage>({block}, {macro.header, Int(*surface.constant), address}, opcode,
            macro.kComponents, SPointerOptions{});
    // Component c of the macro is element c of the block, copied to the channels of its result.
    for (uint32_t component = 0; component < macro.kComponents; ++component) {
        if (Operand result = macro.results[component]; !result.IsNone())
            b.Move(ECommonOpcode::REPLICATECOMPONENT, {result}, {block.Element(component)});
    }
    return true;
}

// ---- Generation 6

// Loads the doublewords of the first and of the last byte, which may be the same one.
void CVorn6PointerMessages::ExpandUnalignedLoad(Builder b, Macro macro) {
    constexpr uint32_t kBytesToBits = 3;
    constexpr uint32_t kHighestBit = 31;
    const auto loadAround = [&](Operand byte) {
        SPointerMacro load = macro;
        load.offset = Compute(b, AND, byte, Int(~kByteMask));
        load.results[0] = NewValue(b);
        load.isAligned = true;
        load.AppendTo(b);
        return load.results[0];
    };
    // For offset 6 the doublewords at 4 and, from 6 + 3 = 9, at 8 are loaded. Skipped is (6 & 3) *
    // 8 = 16 bits, so the low half of the result is the first one shifted right by 16.
    const SLirOperand first = loadAround(macro.offset);
    const SLirOperand last = loadAround(Compute(b, IADD, macro.offset, Int(kByteMask)));
    const SLirOperand skipped =
        Compute(b, SHL, Compute(b, AND, macro.offset, Int(kByteMask)), Int(kBytesToBits));
    const SLirOperand lower = Compute(b, SHR, first, skipped);
    // Shifts in two steps, as a shift by 32 would be none.
    const SLirOperand rest = Compute(b, XOR, skipped, Int(kHighestBit));
    // For offset 6 the rest is 16 ^ 31 = 15, which with the shift by 1 makes 16, that is 32 -
    // skipped. For an aligned offset skipped is 0, the steps shift by 1 and 31, the last
    // doubleword becomes 0 and the first stays as it is.
    b.Alu(OR, macro.results[0], lower, Compute(b, SHL, Compute(b, SHL, last, Int(1)), rest));
}

void CVorn6PointerMessages::ExpandUnalignedStore(Builder b, Macro) {
    b.Report(kInvalidRequest);
}

void CVorn6PointerMessages::WriteMessages(Builder b, Macro macro, Part surface, Part offset) {
    if (!b.Report(macro.componentMask == 1 ? kSuccess : kInvalidRequest) ||
        ReadAsBlock(b, POINTER_BLOCKREAD, macro, surface, offset))
        return;
    // More than one register for a value means more than eight channels, too many for one atomic
    // message.
    if (macro.IsAtomic() && GetRegisterCount(b) > 1)
        return WriteAtomicInHalves(b, macro, surface);
    const EComputeOpcode opcode = macro.IsLoad()    ? POINTER_SCATTERED_READ
                                  : macro.IsStore() ? POINTER_SCATTERED_WRITE
                                                    : GetAtomicMessage(macro, POINTER_ATOMIC_IADD);
    const STarget target = BeginMessages(b, macro, surface);
    const CGivenOperands sources(
        {target.flag, macro.header, target.surface, GetAddress(macro, offset)}, macro.values);
    // Inside a loop the flag limits the message to the channels of the current surface; without
    // one it is none and drops out of the sources.
    b.Add<CMessage>({macro.results[0]}, sources.Get(), opcode, b.GetForm().width,
        SPointerOptions{.isPredicated = !target.flag.IsNone()});
    EndMessages(b, target);
}

// Sends a message for each half of the row, as atomic messages serve eight channels.
void CVorn6PointerMessages::WriteAtomicInHalves(Builder b, Macro macro, Part surface) {
    using CHalves = std::array<SLirOperand, CSymbols::kHalves>;
    const auto split = [&](Operand value) {
        // An operand that the atomic lacks stays none in both halves, and so drops out of the
        // sources.
        if (value.IsNone())
            return CHalves();
        const CHalves halves = {NewRegisters(1), NewRegisters(1)};
        b.Split(ECommonOpcode::SIMDSPLITREG, halves, value);
        return halves;
    };
    // Split before the loop begins, so that a pass repeats only the messages.
    const CHalves offsets = split(macro.offset);
    const CHalves operands = split(macro.values[0]);
    const CHalves compared = split(macro.values[1]);
    const CHalves results = {NewRegisters(1), NewRegisters(1)};

    const STarget target = BeginMessages(b, macro, surface);
    for (uint32_t half = 0; half < results.size(); ++half) {
        const CGivenOperands sources({target.flag, macro.header, target.surface, offsets[half],
            operands[half], compared[half]});
        b.With({.quarter = half})
            .Add<CMessage>({results[half]}, sources.Get(),
                GetAtomicMessage(macro, POINTER_ATOMIC_IADD), 8u,
                SPointerOptions{.isPredicated = !target.flag.IsNone()});
    }
    EndMessages(b, target);
    b.Join(ECommonOpcode::JOINREG, macro.results[0], results);
}

// ---- From generation 7 on

void CVorn7PointerMessages::SplitComponents(Builder b, Macro macro) {
    if (macro.componentMask == 1)
        return;
    for (uint32_t component = 0; component < macro.kComponents; ++component) {
        if (!(macro.componentMask >> component & 1))
            continue;
        // For a mask of x and z two macros follow: x at the offset itself, z at 2 * 4 = 8 bytes
        // behind it. Each has its value or result in slot 0 and a mask of 1, which is not split
        // again.
        SPointerMacro one = macro;
        one.componentMask = 1;
        one.values = {macro.values[component]};
        one.results = {macro.results[component]};
        if (component)
            one.offset = Compute(b, IADD, macro.offset, Int(component * macro.kComponentSize));
        one.AppendTo(b);
    }
}

void CVorn7PointerMessages::WriteMessages(Builder b, Macro macro, Part surface, Part offset) {
    if (ReadAsBlock(b, POINTER_BLOCKREAD_VORN7, macro, surface, offset))
        return;
    // Untyped messages take whole, aligned doublewords; loads and stores that are smaller or
    // unaligned go by the scattered ones.
    const bool isWhole = macro.isAligned && macro.elementSize == macro.kComponentSize;
    const EComputeOpcode opcode =
        macro.IsLoad() ? (isWhole ? POINTER_ALIGNED_UNTYPED_READ : POINTER_SCATTERED_READ_VORN7)
        : macro.IsStore()
            ? (isWhole ? POINTER_ALIGNED_UNTYPED_WRITE : POINTER_SCATTERED_WRITE_VORN7)
            : GetAtomicMessage(macro, POINTER_ATOMIC_IADD_VORN7);
    auto values = macro.values;
    // The message wants the value to compare with before the new one.
    if (opcode == POINTER_ATOMIC_CMPXCHG_VORN7)
        std::swap(values[0], values[1]);

    // A message answers several components as one value.
    const CGivenOperands results(macro.results);
    const auto count = static_cast<uint32_t>(results.Get().size());
    // Three results of two registers each need 3 * 2 = 6 registers; a single result is written
    // directly, and a store has none.
    const SLirOperand answer = count > 1 ? NewRegisters(count * GetRegisterCount(b))
                               : count   ? results.Get()[0]
                                         : kNoOperand;

    const STarget target = BeginMessages(b, macro, surface);
    auto* message = b.Add<CMessage>(CGivenOperands({answer}).Get(),
        CGivenOperands({target.flag, target.surface, GetAddress(macro, offset)}, values).Get(),
        opcode, b.GetForm().width,
        SPointerOptions{
            .isPredicated = !target.flag.IsNone(), .componentMask = macro.componentMask});
    if (message)
        message->SetElementSize(macro.elementSize);
    EndMessages(b, target);
    if (count < 2)
        return;
    // The split follows the loop, as the answer is complete only after the last pass.
    if (auto* split =
            b.Split(ECommonOpcode::CHANNELSPLITREG, results.Get(), answer, GetRegisterCount(b)))
        split->SetDropsUnusedParts(true);
}

} // namespace Dovr3D
