// A separate stencil buffer is tiled in a way that neither the sampler nor the render target knows.
// Seen as an ordinary tiled surface of bytes, each square of 8 x 8 stencil values is 16 x 4 bytes,
// with the bits of the two coordinates dealt out anew:
//
//   column of the byte:  x / 8, y1, x1, y0, x0         row of the byte:  y / 8, y2, x2
#include "dovr3d/runtime/processors/clear/clear_shaders.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace Dovr3D {
namespace {

using enum EShaderOpcode;
using IL::Integer;
using IL::Output;
using IL::Temporary;

constexpr IL::SOperand kPixel = Temporary(0), kFrom = Temporary(1), kTo = Temporary(2),
                       kBit = Temporary(3), kStencil = Temporary(4), kDepth = Temporary(5);

struct SMovedBit {
    char stencilAxis;
    uint32_t stencilBit;
    char byteAxis;
    uint32_t byteBit;
};

constexpr SMovedBit kMovedBits[] = {{'x', 0, 'x', 0}, {'y', 0, 'x', 1}, {'x', 1, 'x', 2},
    {'y', 1, 'x', 3}, {'x', 2, 'y', 0}, {'y', 2, 'y', 1}};
constexpr IL::SOperand kStencilSquareBits = Integer(3, 3, 0, 0),
                       kByteSquareBits = Integer(4, 2, 0, 0);

class CStencilShaderWriter {
public:
    CStencilShaderWriter(CPixelShader& shader, CILBuilder<CPixelShader>& il)
        : shader_(shader), il_(il) {
        shader.DeclareInput(
            1, EShaderUsage::TextureCoordinate, 0, IL::Mask("xyzw"), EInterpolationMode::Linear);
        for (const uint32_t reg : {2, 3})
            shader.DeclareInput(
                reg, EShaderUsage::Unknown, 0, IL::Mask("x"), EInterpolationMode::Constant);
        il.Emit(FloatToSigned, kPixel, IL::Input(1));
    }

    // Joins depth and stencil in one texel.
    void WriteMerge(bool isWide) {
        LoadStencil(1);
        LoadTexel(kDepth, kPixel, 0);
        if (isWide) {
            il_.Emit(Move, Output(0), kStencil["x"]);
            il_.Emit(Move, Output(0).Write("x"), kDepth["x"]);
        } else {
            il_.Emit(And, kDepth.Write("x"), kDepth, Integer(0x00FFFFFF));
            il_.Emit(ShiftLeft, kStencil.Write("x"), kStencil, Integer(24));
            il_.Emit(Or, Output(0), kDepth["x"], kStencil["x"]);
        }
    }

    // Writes the stencil into every channel; the write mask picks the right one.
    void WriteExpand() {
        LoadStencil(0);
        il_.Emit(Move, Output(0), kStencil["x"]);
    }

    // Writes the stencil of combined texels into the separate stencil buffer, which is the target.
    void WriteTile(bool isWide) {
        il_.Emit(Move, kFrom, kPixel);
        MoveBits(false);
        il_.Emit(SignedAdd, kTo.Write("x"), kTo, -IL::Input(2)["x"]);
        il_.Emit(SignedAdd, kTo.Write("y"), kTo, -IL::Input(3)["x"]);
        LoadTexel(kDepth, kTo, 0);
        il_.Emit(And, Output(0), kDepth[isWide ? "y" : "w"], Integer(0xFF));
    }

private:
    void LoadTexel(const IL::SOperand& result, const IL::SOperand& place, uint32_t texture) {
        shader_.DeclareResource(
            texture, EResourceDimension::Texture2DArray, EResourceReturnKind::Typed);
        il_.Emit(Load, result, place, IL::Resource(texture));
    }

    void LoadStencil(uint32_t texture) {
        il_.Emit(Move, kFrom, kPixel);
        il_.Emit(SignedAdd, kFrom.Write("x"), kFrom, IL::Input(2)["x"]);
        il_.Emit(SignedAdd, kFrom.Write("y"), kFrom, IL::Input(3)["x"]);
        MoveBits(true);
        LoadTexel(kStencil, kTo, texture);
    }

    // Turns the place in kFrom into that in kTo: from stencil values to bytes, or back.
    void MoveBits(bool toBytes) {
        il_.Emit(ShiftRight, kTo, kFrom, toBytes ? kStencilSquareBits : kByteSquareBits);
        il_.Emit(ShiftLeft, kTo, kTo, toBytes ? kByteSquareBits : kStencilSquareBits);
        for (SMovedBit bit : kMovedBits) {
            if (!toBytes)
                bit = {bit.byteAxis, bit.byteBit, bit.stencilAxis, bit.stencilBit};
            const IL::SOperand moved = kBit["x"].Write("x");
            il_.Emit(ShiftRight, moved, kFrom[{&bit.stencilAxis, 1}], Integer(bit.stencilBit));
            il_.Emit(And, moved, moved, Integer(1));
            il_.Emit(ShiftLeft, moved, moved, Integer(bit.byteBit));
            il_.Emit(Or, kTo.Write({&bit.byteAxis, 1}), kTo, moved);
        }
    }

    CPixelShader& shader_;
    CILBuilder<CPixelShader>& il_;
};

} // namespace

void WriteStencilShader(
    EClearPixelShader kind, CPixelShader& shader, CILBuilder<CPixelShader>& il) {
    using enum EClearPixelShader;
    CStencilShaderWriter writer(shader, il);
    if (kind == MergeStencil32 || kind == MergeStencil64)
        writer.WriteMerge(kind == MergeStencil64);
    else if (kind == ExpandStencil)
        writer.WriteExpand();
    else
        writer.WriteTile(kind == TileStencil64);
}

} // namespace Dovr3D
