// The tables of operations through which all curves work.
#pragma once

#include "crypto/ec_point.h"

namespace crypto {

struct EcCurve;

// How a curve's points are calculated with. One table keeps coordinates in Montgomery form and
// serves every curve, the others keep plain residues and serve the curves of one prime. A result
// may be an operand. Scratch numbers that the caller still needs must have been taken from the pool
// that is passed.
struct EcCurveOps {
    void (*setJacobian)(
        const BigNum& x, const BigNum& y, const BigNum& z, EcPoint& point, const EcCurve& curve);
    void (*setAffine)(const BigNum& x, const BigNum& y, EcPoint& point, const EcCurve& curve);
    void (*getJacobian)(
        BigNum& x, BigNum& y, BigNum& z, const EcPoint& point, const EcCurve& curve);
    // Answers a point's coordinates, which are both 0 for the point at infinity. Either pointer may
    // be null.
    void (*getAffine)(
        BigNum* x, BigNum* y, const EcPoint& point, const EcCurve& curve, EcScratch scratch);
    // The point at infinity is on every curve.
    bool (*isOnCurve)(const EcPoint& point, const EcCurve& curve, EcScratch scratch);
    bool (*areEqual)(const EcPoint& p, const EcPoint& q, const EcCurve& curve, EcScratch scratch);
    void (*negate)(const EcPoint& p, EcPoint& result, const EcCurve& curve);
    void (*doublePoint)(const EcPoint& p, EcPoint& result, const EcCurve& curve, EcScratch scratch);
    void (*add)(const EcPoint& p, const EcPoint& q, EcPoint& result, const EcCurve& curve,
        EcScratch scratch);
    void (*scalarMul)(const EcPoint& p, const BigNum& k, EcPoint& result, const EcCurve& curve,
        EcScratch scratch);
    // k1 * p + k2 * q
    void (*twinScalarMul)(const EcPoint& p, const BigNum& k1, const EcPoint& q, const BigNum& k2,
        EcPoint& result, const EcCurve& curve, EcScratch scratch);
};

const EcCurveOps& EcGenericOps();
const EcCurveOps& GetEcCurveOpsP521();
const EcCurveOps& GetEcCurveOpsP384();
const EcCurveOps& GetEcCurveOpsP256();
const EcCurveOps& GetEcCurveOpsP224();
const EcCurveOps& GetEcCurveOpsP192();
// Serves secp128r1 and secp128r2.
const EcCurveOps& GetEcCurveOpsSecp128();

} // namespace crypto
