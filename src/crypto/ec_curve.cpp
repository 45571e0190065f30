#include "crypto/ec_curve.h"

#include "crypto/ec_curve_parameters.h"

namespace crypto {

namespace {

std::span<const uint32_t> WordsOf(const BigNum& number) {
    return {number.digits, static_cast<size_t>(number.length)};
}

ArithmeticStatus SetParameters(EcCurveId id, const EcCurveOps& operations,
    const SEcCurveParameters& parameters, EcCurve& curve) {
    MontgomeryContext field;
    MontgomeryContext order;
    ArithmeticStatus status = MontgomerySetModulus(WordsOf(parameters.p), field);
    if (status == ArithmeticStatus::Success)
        status = MontgomerySetModulus(WordsOf(parameters.n), order);
    if (status != ArithmeticStatus::Success)
        return status;

    curve.id = id;
    curve.operations = &operations;
    curve.parameters = parameters;
    curve.field = field;
    curve.order = order;
    MontgomeryToForm(parameters.a, field, curve.a);
    MontgomeryToForm(parameters.b, field, curve.b);

    const BigNumHolder<1> three(3);
    EcNumber sum;
    BigNumMod(parameters.a, field.modulus, sum);
    BigNumAdd(sum, three, sum);
    curve.isAMinusThree = BigNumCompare(sum, field.modulus) == 0;

    EcPointFromAffine(parameters.generatorX, parameters.generatorY, curve.generator, curve);
    curve.keySlots = {};
    return ArithmeticStatus::Success;
}

} // namespace

ArithmeticStatus EcCurveSelect(EcCurveId id, EcCurve& curve) {
    const SStandardCurve* standard = FindStandardCurve(id);
    if (!standard)
        return ArithmeticStatus::UnknownCurve;
    SEcCurveParameters parameters;
    BigNumSetWords(false, standard->p, parameters.p);
    BigNumSetWords(false, standard->a, parameters.a);
    BigNumSetWords(false, standard->b, parameters.b);
    BigNumSetWords(false, standard->generatorX, parameters.generatorX);
    BigNumSetWords(false, standard->generatorY, parameters.generatorY);
    BigNumSetWords(false, standard->n, parameters.n);
    parameters.cofactor = standard->cofactor;
    return SetParameters(id, standard->operations(), parameters, curve);
}

ArithmeticStatus EcCurveSetCustom(const SEcCurveParameters& parameters, EcCurve& curve) {
    return SetParameters(EcCurveId::Custom, EcGenericOps(), parameters, curve);
}

void EcPointFromAffine(const BigNum& x, const BigNum& y, EcPoint& point, const EcCurve& curve) {
    const bool isBZero = BigNumIsZero(curve.parameters.b);
    if (BigNumIsZero(x) && BigNumIsZero(y) != isBZero)
        EcPointSetInfinity(point);
    else
        curve.operations->setAffine(x, y, point, curve);
}

void EcPointToAffine(BigNum* x, BigNum* y, const EcPoint& point, EcCurve& curve) {
    curve.operations->getAffine(x, y, point, curve, curve.Scratch());
    if (y && EcPointIsInfinity(point) && BigNumIsZero(curve.parameters.b))
        BigNumSetSmall(*y, 1);
}

EcPointState EcValidatePoint(const EcPoint& point, EcCurve& curve) {
    if (EcPointIsInfinity(point))
        return EcPointState::AtInfinity;
    return curve.operations->isOnCurve(point, curve, curve.Scratch()) ? EcPointState::OnCurve
                                                                      : EcPointState::NotOnCurve;
}

bool EcPointMatch(const EcPoint& p, const EcPoint& q, EcCurve& curve) {
    return curve.operations->areEqual(p, q, curve, curve.Scratch());
}

void EcNegatePoint(const EcPoint& p, EcPoint& result, const EcCurve& curve) {
    curve.operations->negate(p, result, curve);
}

void EcAddPoints(const EcPoint& p, const EcPoint& q, EcPoint& result, EcCurve& curve) {
    curve.operations->add(p, q, result, curve, curve.Scratch());
}

void EcMultiplyPoint(const EcPoint& p, const BigNum& k, EcPoint& result, EcCurve& curve) {
    curve.operations->scalarMul(p, k, result, curve, curve.Scratch());
}

} // namespace crypto
