/*
 * Emits IL for ps_1_4 and puts off copying a texture coordinate while a register merely repeats
 * it. ConvertTexCrd records such a register in aliases_, ResolveSource sends reads of it to the
 * coordinate input, and EndAlias makes the copy once a read mixes aliased components with others.
 * NoteWrite takes overwritten components out of the alias, so a write that isn't reported would
 * leave later reads with the old coordinate.
 */
#include "d3d9/shaders/pixel/translator_1_4.h"

namespace D3d {

using enum Dovr3D::EShaderOpcode;

void CPixelTranslator1_4::ConvertInstruction() {
    switch (instruction_.opcode) {
    case D3DSIO_TEXCOORD:
        return ConvertTexCrd();
    case D3DSIO_TEX:
        return ConvertSample();
    case D3DSIO_TEXKILL:
        // The tested register is named as the destination but is read, so it is resolved like a
        // source.
        return TranslateTexKill(
            ConvertSourceOperand(ResolveSource(instruction_.destination, IL::Mask("xyz"))),
            IL::Mask("xyz"));
    case D3DSIO_TEXDEPTH:
        return ConvertTexDepth();
    default:
        if (!ConvertArithmetic1_x())
            Refuse();
    }
}

SParameter CPixelTranslator1_4::ResolveSource(const SParameter& source, uint32_t componentsRead) {
    if (source.file != D3DSPR_TEMP)
        return source;
    const SAlias& alias = aliases_[source.number];
    // With xyz aliased, a read of xy goes to the coordinate and a read of w to the register, while
    // a read of xw needs the copy first.
    if ((componentsRead & ~alias.components) == 0) {
        SParameter coordinate = source;
        coordinate.file = D3DSPR_TEXTURE;
        coordinate.number = alias.stage;
        return coordinate;
    }
    if (componentsRead & alias.components)
        EndAlias(source.number);
    return source;
}

// Makes the copy that the alias has saved so far.
void CPixelTranslator1_4::EndAlias(uint32_t reg) {
    const SAlias alias = aliases_[reg];
    if (alias.components == 0)
        return;
    il_.Emit(Move, IL::Temporary(reg).Write(alias.components), DeclareTexCoordInput(alias.stage));
    NoteWrite({.number = reg, .mask = alias.components});
}

void CPixelTranslator1_4::NoteWrite(const SParameter& destination) {
    CPixelTranslator1_x::NoteWrite(destination);
    if (destination.file == D3DSPR_TEMP)
        aliases_[destination.number].components &= ~destination.mask;
}

void CPixelTranslator1_4::ConvertTexCrd() {
    const SParameter& destination = instruction_.destination;
    const SParameter& source = instruction_.sources[0];
    const IL::SOperand result = BeginDestination(destination);
    if (source.file != D3DSPR_TEXTURE || HasFailed()) {
        Refuse();
        return;
    }
    const IL::SOperand coordinate = DeclareTexCoordInput(source.number);
    if (source.modifier == D3DSPSM_DZ || source.modifier == D3DSPSM_DW) {
        il_.Emit(
            Reciprocal, kWork.Write("x"), coordinate[source.modifier == D3DSPSM_DZ ? "z" : "w"]);
        il_.Emit(Multiply, result, kWork["x"], coordinate.Select(source.swizzle));
    } else if (source.swizzle != kIdentitySwizzle) {
        // An alias can't reorder components, so a swizzled copy is made at once.
        il_.Emit(Move, result, coordinate.Select(source.swizzle));
    } else {
        // The order matters. If r0 stands for xyz of stage 1 and now takes xy of stage 2,
        // NoteWrite leaves z, EndAlias copies that z, and only then is xy recorded.
        NoteWrite(destination);
        EndAlias(destination.number);
        aliases_[destination.number] = {destination.mask, source.number};
        // FinishDestination would report a write and so end the new alias.
        return;
    }
    FinishDestination(destination);
}

void CPixelTranslator1_4::ConvertSample() {
    const SParameter& destination = instruction_.destination;
    SParameter source = instruction_.sources[0];
    // A projected sample divides by w.
    if (source.modifier == D3DSPSM_DZ)
        source.swizzle = IL::Swizzle("xyzz");
    else if (source.modifier == D3DSPSM_DW)
        source.swizzle = kIdentitySwizzle;
    const bool isProjected = source.modifier == D3DSPSM_DZ || source.modifier == D3DSPSM_DW;
    // A plain sample asks for three components, so an alias of xyz is enough for it. The swizzle
    // xyzz doesn't read w either.
    const uint32_t read =
        ComponentsReadBySwizzle(isProjected ? kAllComponents : IL::Mask("xyz"), source.swizzle);
    // This may emit the copy that the sample reads, so it comes before the sample.
    const IL::SOperand coordinate = ConvertSourceOperand(ResolveSource(source, read));
    EmitSample(isProjected ? ESample::Projected : ESample::Plain, BeginDestination(destination),
        coordinate, destination.number);
    FinishDestination(destination);
}

void CPixelTranslator1_4::ConvertTexDepth() {
    const IL::SOperand value =
        ConvertSourceOperand(ResolveSource(instruction_.destination, IL::Mask("xy")));
    EmitDepth(value);
}

} // namespace D3d
