/*
 * Reworks sample coordinates in the kernel before the sampler gets them. LoadAddress fetches the
 * vector, and the other functions replace its entries: cube directions are normalized or projected
 * onto a face, layers are clamped, and texel offsets are added. AddTexelOffsets may run only where
 * AddsTexelOffsets holds, because it reads symbols of the pixel stage.
 */
#include "dovr3d/compiler/translators/serial/sampling/texture_coordinates.h"

#include <iterator>

#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/compiler/translators/cube_faces.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EAluOpcode;
using enum EComparison;

namespace {

// The cast does not check the stage, so callers must have made sure that it is a pixel shader.
const CVorn4PixelShaderSymbolTable& GetPixelSymbols(const CSerialEmitter& e) {
    return static_cast<const CVorn4PixelShaderSymbolTable&>(e.GetSymbols());
}

// The fourth component stays unscaled, since ProjectOntoCubeFace passes it on unchanged.
void ScaleDirection(CSerialEmitter& e, CLirVector& direction, const SLirOperand& factor) {
    for (const uint32_t c : {kX, kY, kZ})
        direction[c] = e.Alu(FMUL, factor, direction[c]);
}

struct SMajorAxis {
    SLirOperand face;
    SLirOperand value;
};

// Faces are numbered in pairs, 2 * axis for the positive side and one more for the negative. (0.2,
// -0.9, 0.5) starts as face 4 with 0.5, becomes face 2 with -0.9 at Y, stays so at X, and ends as
// face 3. On a tie the later axis wins, so X goes before Y and Y before Z.
SMajorAxis SelectCubeMajorAxis(CSerialEmitter& e, const CLirVector& direction) {
    SMajorAxis major = {Int(2 * kZ), direction[kZ]};
    for (const uint32_t c : {kY, kX}) {
        const auto stays = e.Compare(FCMP, Greater, Abs(major.value), Abs(direction[c]));
        // Both selects read the old pair, which is replaced only when the new one is complete.
        major = {e.Select(USEL, stays, major.face, Int(2 * c)),
            e.Select(FSEL, stays, major.value, direction[c])};
    }
    const auto opposite = e.Alu(IADD, major.face, Int(1));
    major.face = e.Select(USEL, e.Compare(FCMP, Less, major.value, Float(0)), opposite, major.face);
    return major;
}

} // namespace

CLirVector LoadAddress(CSerialEmitter& e, const SSampledResource& resource) {
    CLirVector address;
    for (uint32_t c = 0; c < resource.GetAddressCount(); ++c)
        address[c] = e.Source(0, c);
    return address;
}

// For (0.5, -2, 1) the largest magnitude is 2, and the result is (0.25, -1, 0.5).
void NormalizeCubeCoordinates(CSerialEmitter& e, CLirVector& address) {
    const auto largest =
        e.Alu(FMAX, e.Alu(FMAX, Abs(address[kX]), Abs(address[kY])), Abs(address[kZ]));
    ScaleDirection(e, address, e.Alu(FRCP, largest));
}

void ClampArrayIndex(CSerialEmitter& e, const SSampledResource& resource, CLirVector& address) {
    constexpr float kLastLayer = 511;
    // The limit counts whole cubes: indices 0 to 84 make 85 cubes, or 510 faces, which fit into
    // the 512 layers that the other limit allows.
    constexpr float kLastCube = 84;
    if (!resource.isArray || !e.IsSet(EAdapterFlag::ClampArraySlice))
        return;
    // The layer comes right after the coordinates. It is limited from above only.
    SLirOperand& layer = address[resource.coordinateCount];
    layer = e.Alu(FMIN, layer, Float(resource.IsCube() ? kLastCube : kLastLayer));
}

bool AddsTexelOffsets(const CSerialEmitter& e, const SSampledResource& resource) {
    const SSourceToken token = e.GetInstruction().GetSourceOperand(resource.source);
    // The stage is tested first, as GetPixelSymbols depends on it. With a relative index, the
    // number alone does not tell which resource is meant.
    return e.IsPixelStage() && e.IsSet(EAdapterFlag::KernelAddsTexelOffsets) &&
           !token.HasRelativeIndex() && token.number == GetPixelSymbols(e).reciprocalSizeResource;
}

void AddTexelOffsets(CSerialEmitter& e, const CLirVector& offsets, CLirVector& address) {
    const SLirOperand sizes = Reg(GetPixelSymbols(e).reciprocalSize.Get());
    for (uint32_t c = 0; c < offsets.size(); ++c) {
        if (offsets[c].IsNone())
            continue;
        const auto texel = e.NewValue();
        e.GetBuilder().Move(ECommonOpcode::REPLICATECOMPONENT, {texel}, {sizes.Element(c)});
        // The reciprocal size turns texels into normalized units: an offset of 2 at a width of 256
        // adds 2 / 256 = 0.0078125.
        address[c] = e.Alu(FADD, e.Alu(FMUL, texel, offsets[c]), address[c]);
    }
}

void ProjectOntoCubeFace(CSerialEmitter& e, CLirVector& address, SGradients& gradients) {
    const SMajorAxis major = SelectCubeMajorAxis(e, address);
    const auto scale = e.Alu(FRCP, Abs(major.value));
    for (CLirVector* direction : {&address, &gradients.alongX, &gradients.alongY})
        ScaleDirection(e, *direction, scale);

    // All channels get the values for the first face. Those for each other face replace them where
    // the direction points to that face.
    const auto newPair = [&] { return CLirVector{e.NewValue(), e.NewValue()}; };
    // These registers are taken once and written again for each face, which the fresh values of
    // Alu would not allow.
    const auto [place, alongX, alongY] = std::array{newPair(), newPair(), newPair()};
    for (uint32_t number = 0; number < std::size(kCubeFaces); ++number) {
        const SCubeFace& face = kCubeFaces[number];
        const auto get = [](const CLirVector& direction, SCubeFace::SAxis axis) {
            return direction[axis.component].NegatedIf(axis.isNegated);
        };
        // Face 0 is written without a predicate, so each channel has a value. A channel on face 3
        // first gets the values of face 0, and the pass for number 3 replaces them.
        const CLirBuilder b = e.GetBuilder().If(
            number ? e.Compare(UCMP, Equal, major.face, Int(number)) : kNoOperand);
        for (const uint32_t c : {kX, kY}) {
            const SCubeFace::SAxis axis = c == kX ? face.s : face.t;
            const auto& [dx, dy] = gradients;
            b.Alu(FMOV, place[c], get(address, axis));
            // This is the derivative of a quotient, whose division was done by the scaling above.
            // FMAD only adds, so the sign of the major axis's term rests on face.major.
            b.Alu(FMAD, alongX[c], get(dx, face.major), get(address, axis), get(dx, axis));
            b.Alu(FMAD, alongY[c], get(dy, face.major), get(address, axis), get(dy, axis));
        }
    }
    // The address and gradients may be replaced only now, as the pass for each face reads them.
    address = {place[kX], place[kY], e.Alu(ITOF, major.face), address[kW]};
    // The message has room for a third gradient, which means nothing.
    gradients = {{alongX[kX], alongX[kY], alongX[kY]}, {alongY[kX], alongY[kY], alongY[kY]}};
}

} // namespace Dovr3D
