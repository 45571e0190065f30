// Elliptic curves y^2 = x^3 + a * x + b over prime fields, and what can be done with their points.
#pragma once

#include <array>
#include <cstdint>

#include "crypto/ec_curve_ops.h"
#include "crypto/ec_point.h"

namespace crypto {

enum class EcCurveId : uint32_t {
    Custom = 0,
    Secp112r1 = 0x10000,
    Secp112r2,
    Secp128r1,
    Secp128r2,
    Secp160r1,
    Secp160r2,
    P192,
    P224,
    P256,
    P384,
    P521,
};

// The numbers that define a curve, all in plain form.
struct SEcCurveParameters {
    EcNumber p;
    EcNumber a;
    EcNumber b;
    EcNumber generatorX;
    EcNumber generatorY;
    EcNumber n;
    uint32_t cofactor = 1;
};

// A private key, a public key, or both.
struct SEcKeySlot {
    EcNumber scalar;
    EcPoint point;
};

// A curve with room for two keys and for calculations: one thread at a time uses it.
struct EcCurve {
    // How many scratch numbers an operation on the curve takes at most.
    static constexpr int kScratchNumbers = 32;

    EcCurveId id = EcCurveId::Custom;
    const EcCurveOps* operations = &EcGenericOps();
    SEcCurveParameters parameters;
    MontgomeryContext field;
    MontgomeryContext order;
    // The coefficients of the curve, in Montgomery form.
    EcNumber a;
    EcNumber b;
    bool isAMinusThree = false;
    EcPoint generator;
    std::array<SEcKeySlot, 2> keySlots;
    std::array<EcNumber, kScratchNumbers> scratchNumbers;

    EcScratch Scratch() { return EcScratch(scratchNumbers); }
};

// What point a key's or a parameter's coordinates stand for.
enum class EcPointState { AtInfinity, NotOnCurve, OnCurve };

// EcCurveSelect and EcCurveSetCustom leave the curve as it was when they fail: for an identifier
// that is not in the table, an even p or n, and numbers beyond the largest curve.
ArithmeticStatus EcCurveSelect(EcCurveId id, EcCurve& curve);
// No caller reaches this.
ArithmeticStatus EcCurveSetCustom(const SEcCurveParameters& parameters, EcCurve& curve);

// No caller reaches this.
inline int EcCurveGetOrderBits(const EcCurve& curve) {
    return BigNumBitLength(curve.parameters.n);
}

// The point at infinity has no coordinates, so a pair that belongs to no point stands for it: (0,
// 0), or with b = 0 any (0, y) but (0, 0). EcPointToAffine answers (0, 0) for it, or (0, 1) with b
// = 0.
void EcPointFromAffine(const BigNum& x, const BigNum& y, EcPoint& point, const EcCurve& curve);
// Answers a point's coordinates. Either pointer may be null.
void EcPointToAffine(BigNum* x, BigNum* y, const EcPoint& point, EcCurve& curve);

EcPointState EcValidatePoint(const EcPoint& point, EcCurve& curve);
bool EcPointMatch(const EcPoint& p, const EcPoint& q, EcCurve& curve); // No caller reaches this.
// No caller reaches this.
void EcNegatePoint(const EcPoint& p, EcPoint& result, const EcCurve& curve);
// No caller reaches this.
void EcAddPoints(const EcPoint& p, const EcPoint& q, EcPoint& result, EcCurve& curve);
void EcMultiplyPoint(const EcPoint& p, const BigNum& k, EcPoint& result, EcCurve& curve);

} // namespace crypto
