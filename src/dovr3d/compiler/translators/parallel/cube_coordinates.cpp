/*
 * Emits the arithmetic that turns a cube direction into what the sampler takes.
 * NormalizeCubeCoordinates scales the direction in place. ProjectOntoCubeFace finds the face with
 * FindMajorAxis, then branches on its number and writes the place and both gradients with the axes
 * that kCubeFaces gives for that face.
 */
#include "dovr3d/compiler/translators/parallel/cube_coordinates.h"

#include "dovr3d/compiler/translators/cube_faces.h"

namespace Dovr3D {

using enum EParallelOpcode;
using enum EComparison;

namespace {

struct SMajorAxis {
    SLirOperand face;
    SLirOperand value;
};

// Of equal magnitudes the first wins.
SMajorAxis FindMajorAxis(CVectorTranslation& t, const SLirOperand& direction) {
    // Faces are numbered 2 * axis, plus 1 for the negative side. For (1, -3, 2) the search starts
    // with face 4 and value 2, goes over to y with face 2 and value -3, keeps that against x, and
    // ends with face 3 as the value is negative.
    SMajorAxis axis = {t.Value(MOV_I, Int(2 * kZ)), direction.Component(kZ)};
    for (const uint32_t component : {kY, kX}) {
        const SLirOperand other = direction.Component(component);
        const SLirOperand stays = t.Test(FCMP, Greater, Abs(axis.value), Abs(other));
        axis = {t.Choose(USEL_I, stays, axis.face, Int(2 * component)),
            t.Choose(FSEL, stays, axis.value, other)};
    }
    t.If(t.Test(FCMP, Less, axis.value, Float(0))).Alu(IADD_I, axis.face, axis.face, Int(1));
    return axis;
}

SLirOperand Along(const SLirOperand& vector, const SCubeFace::SAxis& axis) {
    return vector.Component(axis.component).NegatedIf(axis.isNegated);
}

} // namespace

void NormalizeCubeCoordinates(
    CVectorTranslation& t, const SLirOperand& direction, bool isProjective) {
    const auto magnitude = [&](uint32_t component) { return Abs(direction.Component(component)); };
    SLirOperand largest = t.Value(FMAX, t.Value(FMAX, magnitude(kX), magnitude(kY)), magnitude(kZ));
    if (isProjective) {
        const SLirOperand keeps = t.Test(FCMP, GreaterEqual, direction.Component(kW), Float(0));
        largest = t.Choose(FSEL, keeps, largest, -largest);
    }
    // The mask leaves w as it was, so a caller can still read it afterwards.
    t.Alu(FMUL, direction.Masked(MaskOfFirst(3)), direction, t.Value(FRCP, largest).Component(kX));
}

SOnCubeFace ProjectOntoCubeFace(CVectorTranslation& t, const SLirOperand& direction,
    const SLirOperand& alongX, const SLirOperand& alongY) {
    const SMajorAxis major = FindMajorAxis(t, direction);
    const SLirOperand scale = t.Value(FRCP, Abs(major.value)).Component(kX);
    const SLirOperand p = t.Value(FMUL, direction, scale);
    const SLirOperand dx = t.Value(FMUL, alongX, scale), dy = t.Value(FMUL, alongY, scale);

    // The results are given values before the branches, since those write x and y alone; z and w
    // of the gradients stay 0.
    const SOnCubeFace projected = {
        t.Value(FMOV, direction), t.Value(MOV_I, Float(0)), t.Value(MOV_I, Float(0))};
    t.Alu(ITOF, projected.place.Masked(MaskOf(kZ)), major.face);
    uint32_t number = 0;
    for (const SCubeFace& face : kCubeFaces) {
        // The count follows the order of kCubeFaces, which therefore has to match the numbering of
        // FindMajorAxis.
        t.GetBlocks().If(
            t, t.Test(UCMP, Equal, major.face.Component(kX), Int(number++)).Component(kX));
        for (const uint32_t component : {kX, kY}) {
            const SCubeFace::SAxis& axis = component == kX ? face.s : face.t;
            const uint32_t mask = MaskOf(component);
            const SLirOperand s = Along(p, axis);
            t.Alu(FMOV, projected.place.Masked(mask), s);
            // The quotient rule for s = u / |m|: ds = du / |m| - s * d|m| / |m|. FMAD adds, so the
            // minus has to come from the sign of face.major.
            t.Alu(FMAD, projected.alongX.Masked(mask), Along(dx, face.major), s, Along(dx, axis));
            t.Alu(FMAD, projected.alongY.Masked(mask), Along(dy, face.major), s, Along(dy, axis));
        }
        t.GetBlocks().EndIf(t);
    }
    return projected;
}

} // namespace Dovr3D
