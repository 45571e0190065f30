/*
 * Translates between a macro, whose operands are packed, and a description whose values and
 * results are indexed by component. Of spreads the operands out by the component mask, and
 * AppendTo packs them again for a new macro. Both depend on the source order that SetUpOperands
 * lays out.
 */
#include "dovr3d/compiler/lir/compute/pointer_macro.h"

#include "dovr3d/compiler/lir/compute/pointer_instruction.h"

namespace Dovr3D {

SPointerMacro SPointerMacro::Of(const CVorn6ComputeShaderPointerInstruction& macro) {
    enum { Header, Surface, Offset, FirstValue };
    SPointerMacro described = {.opcode = macro.GetComputeOpcode(),
        .header = Regs(macro.SourceRegisters(Header)),
        .surface = Regs(macro.SourceRegisters(Surface)),
        .offset = Regs(macro.SourceRegisters(Offset)),
        .componentMask = macro.GetComponentMask(),
        .elementSize = macro.GetElementSize(),
        .isAligned = macro.IsAligned()};

    // An atomic operation has a single component but up to two values, so its component mask would
    // hide the second.
    const uint32_t valueMask = macro.IsAtomic() ? 0b11 : described.componentMask;
    uint32_t source = FirstValue;
    uint32_t destination = 0;
    for (uint32_t component = 0; component < kComponents; ++component) {
        if ((valueMask >> component & 1) && source < macro.GetSourceCount())
            described.values[component] = Regs(macro.SourceRegisters(source++));
        // A component that nobody reads has left the mask, but not its destination.
        while (destination < macro.GetDestinationCount() && !macro.Destination(destination).count)
            ++destination;
        // If the mask was 0b0111 and component 1 was dropped, destination 1 is skipped and
        // component 2 gets destination 2.
        if ((described.componentMask >> component & 1) && destination < macro.GetDestinationCount())
            described.results[component] = Regs(macro.DestinationRegisters(destination++));
    }
    return described;
}

void SPointerMacro::AppendTo(const CLirBuilder& b) const {
    auto* macro = b.Add<CVorn6ComputeShaderPointerInstruction>(CGivenOperands(results).Get(),
        CGivenOperands({header, surface, offset}, values).Get(), opcode, b.GetForm().width,
        SPointerOptions{.componentMask = componentMask});
    if (!macro)
        return;
    // A new macro starts with elements of 4 bytes and as unaligned, so both facts must be carried
    // over.
    macro->SetElementSize(elementSize);
    macro->SetAligned(isAligned);
}

} // namespace Dovr3D
