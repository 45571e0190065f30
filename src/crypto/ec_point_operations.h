// The point operations, once for every form that coordinates can have (EcCurveOps describes the
// arguments).
//
// A Field calculates modulo the prime of the curve that it was made with:
//   Add, Sub, Mul (a, b, result), Sqr, Halve, Invert (a, result)
//   ToForm (plain, result) and FromForm (a, result)
//   A, B: the coefficients of the curve; One
#pragma once

#include <algorithm>

#include "crypto/ec_curve.h"
#include "crypto/joint_digits.h"

namespace crypto {

template <class Field>
void EcPointSetJacobian(
    const BigNum& x, const BigNum& y, const BigNum& z, EcPoint& point, const EcCurve& curve) {
    const Field field(curve);
    point.isAffine = BigNumIsOne(z);
    field.ToForm(x, point.x);
    field.ToForm(y, point.y);
    field.ToForm(z, point.z);
}

template <class Field>
void EcPointSetAffine(const BigNum& x, const BigNum& y, EcPoint& point, const EcCurve& curve) {
    EcPointSetJacobian<Field>(x, y, BigNumConstOne, point, curve);
}

template <class Field>
void EcPointGetJacobian(
    BigNum& x, BigNum& y, BigNum& z, const EcPoint& point, const EcCurve& curve) {
    const Field field(curve);
    field.FromForm(point.x, x);
    field.FromForm(point.y, y);
    field.FromForm(point.z, z);
}

// Gives the point the z of 1. It must not be the point at infinity.
template <class Field>
void MakeAffine(EcPoint& point, const EcCurve& curve, EcScratch scratch) {
    if (point.isAffine)
        return;
    const Field field(curve);
    BigNum& inverse = *scratch.Take();
    BigNum& power = *scratch.Take();
    field.Invert(point.z, inverse);
    field.Sqr(inverse, power);
    field.Mul(point.x, power, point.x);
    field.Mul(power, inverse, power);
    field.Mul(point.y, power, point.y);
    BigNumCopy(field.One(), point.z);
    point.isAffine = true;
}

template <class Field>
void EcPointGetAffine(
    BigNum* x, BigNum* y, const EcPoint& point, const EcCurve& curve, EcScratch scratch) {
    const Field field(curve);
    EcPoint affine = point;
    if (EcPointIsInfinity(point)) {
        BigNumSetZero(affine.x);
        BigNumSetZero(affine.y);
    } else {
        MakeAffine<Field>(affine, curve, scratch);
    }
    if (x)
        field.FromForm(affine.x, *x);
    if (y)
        field.FromForm(affine.y, *y);
}

template <class Field>
bool EcPointIsOnCurve(const EcPoint& point, const EcCurve& curve, EcScratch scratch) {
    if (EcPointIsInfinity(point))
        return true;
    // y^2 = (x^2 + a * z^4) * x + b * z^6
    const Field field(curve);
    BigNum& right = *scratch.Take();
    BigNum& term = *scratch.Take();
    BigNum& power = *scratch.Take();
    field.Sqr(point.z, power);
    field.Sqr(power, term);
    field.Mul(power, term, power);
    field.Mul(field.A(), term, term);
    field.Sqr(point.x, right);
    field.Add(right, term, right);
    field.Mul(right, point.x, right);
    field.Mul(field.B(), power, term);
    field.Add(right, term, right);
    field.Sqr(point.y, term);
    return BigNumCompare(right, term) == 0;
}

struct SCoordinates {
    const BigNum& x;
    const BigNum& y;
};

// Multiplies x and y of the point by the square and the cube of the other one's z. When both points
// are treated so, they have a common denominator, and their coordinates can be compared.
template <class Field>
SCoordinates ScaleByDenominator(
    const EcPoint& point, const EcPoint& other, const Field& field, EcScratch& scratch) {
    if (other.isAffine)
        return {point.x, point.y};
    BigNum& x = *scratch.Take();
    BigNum& y = *scratch.Take();
    field.Sqr(other.z, y);
    field.Mul(point.x, y, x);
    field.Mul(y, other.z, y);
    field.Mul(point.y, y, y);
    return {x, y};
}

template <class Field>
bool EcComparePoints(const EcPoint& p, const EcPoint& q, const EcCurve& curve, EcScratch scratch) {
    if (EcPointIsInfinity(p) || EcPointIsInfinity(q))
        return EcPointIsInfinity(p) && EcPointIsInfinity(q);
    const Field field(curve);
    const SCoordinates first = ScaleByDenominator(p, q, field, scratch);
    const SCoordinates second = ScaleByDenominator(q, p, field, scratch);
    return BigNumCompare(first.x, second.x) == 0 && BigNumCompare(first.y, second.y) == 0;
}

template <class Field>
void EcPointNegate(const EcPoint& p, EcPoint& result, const EcCurve& curve) {
    result = p;
    // A y of 0 stays 0: such a point is its own negative.
    Field(curve).Sub(BigNumHolder<kEcWords>(), result.y, result.y);
}

template <class Field>
void EcPointDouble(const EcPoint& p, EcPoint& result, const EcCurve& curve, EcScratch scratch) {
    if (EcPointIsInfinity(p)) {
        EcPointSetInfinity(result);
        return;
    }
    const Field field(curve);
    BigNum& slope = *scratch.Take();
    BigNum& s = *scratch.Take();
    BigNum& t = *scratch.Take();

    // slope = 3 * x^2 + a * z^4
    if (curve.isAMinusThree && !p.isAffine) {
        field.Sqr(p.z, t);
        field.Add(p.x, t, s);
        field.Sub(p.x, t, t);
        field.Mul(s, t, s);
        field.Add(s, s, slope);
        field.Add(slope, s, slope);
    } else {
        field.Sqr(p.x, s);
        field.Add(s, s, slope);
        field.Add(slope, s, slope);
        if (p.isAffine) {
            field.Add(slope, field.A(), slope);
        } else {
            field.Sqr(p.z, s);
            field.Sqr(s, s);
            field.Mul(s, field.A(), s);
            field.Add(slope, s, slope);
        }
    }

    // A coordinate of the result is written only when that of p is no longer needed, because both
    // may be the same point.
    field.Add(p.y, p.y, t);
    if (p.isAffine)
        BigNumCopy(t, result.z);
    else
        field.Mul(t, p.z, result.z);
    field.Sqr(t, t);
    field.Mul(t, p.x, s); // 4 * x * y^2
    field.Sqr(t, t);
    field.Halve(t, t); // 8 * y^4
    field.Sqr(slope, result.x);
    field.Sub(result.x, s, result.x);
    field.Sub(result.x, s, result.x);
    field.Sub(s, result.x, s);
    field.Mul(s, slope, s);
    field.Sub(s, t, result.y);
    result.isAffine = false;
}

template <class Field>
void EcPointAdd(
    const EcPoint& p, const EcPoint& q, EcPoint& result, const EcCurve& curve, EcScratch scratch) {
    if (EcPointIsInfinity(p)) {
        result = q;
        return;
    }
    if (EcPointIsInfinity(q)) {
        result = p;
        return;
    }
    const Field field(curve);
    const SCoordinates first = ScaleByDenominator(p, q, field, scratch);
    const SCoordinates second = ScaleByDenominator(q, p, field, scratch);
    BigNum& run = *scratch.Take();
    BigNum& rise = *scratch.Take();
    field.Sub(second.x, first.x, run);
    field.Sub(second.y, first.y, rise);
    if (BigNumIsZero(run)) {
        if (BigNumIsZero(rise))
            EcPointDouble<Field>(p, result, curve, scratch);
        else
            EcPointSetInfinity(result);
        return;
    }

    // The result may be the same point as p or q, so each of its coordinates is written only when
    // theirs is no longer needed.
    BigNum& s = *scratch.Take();
    BigNum& t = *scratch.Take();
    if (p.isAffine && q.isAffine) {
        BigNumCopy(run, result.z);
    } else if (p.isAffine || q.isAffine) {
        field.Mul(run, p.isAffine ? q.z : p.z, result.z);
    } else {
        field.Mul(run, p.z, t);
        field.Mul(t, q.z, result.z);
    }
    field.Sqr(run, t);
    field.Mul(first.x, t, s);
    field.Mul(run, t, t);
    field.Sqr(rise, result.x);
    field.Sub(result.x, t, result.x);
    field.Sub(result.x, s, result.x);
    field.Sub(result.x, s, result.x);
    field.Sub(s, result.x, s);
    field.Mul(rise, s, s);
    field.Mul(first.y, t, t);
    field.Sub(s, t, result.y);
    result.isAffine = false;
}

// Multiplies a point by k. It goes through the bits of k and 3 * k together: where only the latter
// has a bit, p is added, where only k has one, p is subtracted. That adds less often than k's own
// bits would.
template <class Field>
void EcPointScalarMul(
    const EcPoint& p, const BigNum& k, EcPoint& result, const EcCurve& curve, EcScratch scratch) {
    if (BigNumIsZero(k) || EcPointIsInfinity(p)) {
        EcPointSetInfinity(result);
        return;
    }
    const int count = k.length + 1;
    uint32_t once[kMostWords + 1] = {};
    uint32_t thrice[kMostWords + 1];
    std::copy_n(k.digits, k.length, once);
    AddWords(once, once, thrice, count);
    AddWords(thrice, once, thrice, count);

    EcPoint addend = p;
    MakeAffine<Field>(addend, curve, scratch);
    if (k.isNegative)
        EcPointNegate<Field>(addend, addend, curve);
    EcPoint subtrahend;
    EcPointNegate<Field>(addend, subtrahend, curve);

    result = addend;
    for (int bit = BitLengthOfWords(thrice, count) - 2; bit > 0; --bit) {
        EcPointDouble<Field>(result, result, curve, scratch);
        const int digit = IsBitSet(thrice, bit) - IsBitSet(once, bit);
        if (digit != 0)
            EcPointAdd<Field>(result, digit > 0 ? addend : subtrahend, result, curve, scratch);
    }
}

// Answers k1 * p + k2 * q. It goes through the joint digits of k1 and k2, and has p + q and p - q
// ready from the start.
template <class Field>
void EcPointTwinScalarMul(const EcPoint& p, const BigNum& k1, const EcPoint& q, const BigNum& k2,
    EcPoint& result, const EcCurve& curve, EcScratch scratch) {
    // a * p + b * q, for a and b from -1 to 1, lies in [a + 1][b + 1].
    EcPoint addends[3][3];
    addends[2][1] = p;
    addends[1][2] = q;
    if (k1.isNegative)
        EcPointNegate<Field>(p, addends[2][1], curve);
    if (k2.isNegative)
        EcPointNegate<Field>(q, addends[1][2], curve);
    EcPointNegate<Field>(addends[1][2], addends[1][0], curve);
    for (int b : {0, 2}) {
        EcPoint& sum = addends[2][b];
        EcPointAdd<Field>(addends[2][1], addends[1][b], sum, curve, scratch);
        // Many additions of this point follow, and they cost less when its z is 1. The sum has no
        // such form if it is the point at infinity.
        if (!EcPointIsInfinity(sum))
            MakeAffine<Field>(sum, curve, scratch);
    }
    for (int b : {0, 1, 2})
        EcPointNegate<Field>(addends[2][b], addends[0][2 - b], curve);

    const SJointDigits digits(k1, k2);
    EcPointSetInfinity(result);
    for (int i = digits.count - 1; i >= 0; --i) {
        EcPointDouble<Field>(result, result, curve, scratch);
        const auto [first, second] = digits.pairs[i];
        if (first != 0 || second != 0)
            EcPointAdd<Field>(result, addends[first + 1][second + 1], result, curve, scratch);
    }
}

} // namespace crypto
