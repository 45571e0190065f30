/*
 * Works out which components of a source register an instruction really reads, and decodes the
 * usage token that a dcl keeps in values[0]. The declaration queries hold for a dcl alone, because
 * def, defi and defb store literals in the same array.
 */
#include "d3d9/shaders/tokens/instruction.h"

#include "d3d9/shaders/declared_usage.h"

namespace D3d {

namespace {

constexpr uint32_t kUsageMask = 0x1F;

} // namespace

uint32_t SInstruction::GetComponentsRead(uint32_t source) const {
    using Dovr3D::IL::Mask;
    // Most operations work component by component, so the write mask tells what they need. The
    // opcodes below read a fixed set whatever they write: a dp3 that writes x alone still reads
    // xyz.
    uint32_t components = destination.mask;
    if (opcode == D3DSIO_DP3 || opcode == D3DSIO_CRS || GetMatrixShape(opcode).columns == 3)
        components = Mask("xyz");
    else if (opcode == D3DSIO_NRM)
        components |= Mask("xyz");
    else if (opcode == D3DSIO_BEM || (opcode == D3DSIO_DP2ADD && source < 2))
        components = Mask("xy");
    else if (opcode == D3DSIO_DP4 || GetMatrixShape(opcode).columns == 4 || opcode == D3DSIO_TEX)
        components = kAllComponents;
    // The set so far is in terms of the operation. With the swizzle wzyx, a result of x alone
    // reads w of the register, mask 8.
    return ComponentsReadBySwizzle(components, sources[source].swizzle);
}

Dovr3D::EShaderUsage SInstruction::GetUsage() const {
    return ConvertDeclaredUsage(values[0] & kUsageMask, GetUsageIndex());
}

bool SInstruction::IsTransformedPosition() const {
    return (values[0] & kUsageMask) == D3DDECLUSAGE_POSITIONT;
}

Dovr3D::EResourceDimension SInstruction::GetDimension() const {
    switch (values[0] >> 27 & 0xF) {
    case D3DSTT_CUBE:
        return Dovr3D::EResourceDimension::TextureCube;
    case D3DSTT_VOLUME:
        return Dovr3D::EResourceDimension::Texture3D;
    default:
        return Dovr3D::EResourceDimension::Texture2D;
    }
}

} // namespace D3d
