// A point together with its curve.
#pragma once

#include "crypto/ec_curve.h"

namespace crypto {

// Owns the point, not the curve, which has to outlive it and does all calculations. Points that are
// assigned to each other may belong to different holders of one curve only.
class EcPointHolder {
public:
    // The point at infinity.
    explicit EcPointHolder(EcCurve& curve) : curve_(&curve) {}
    EcPointHolder(const BigNum& x, const BigNum& y, EcCurve& curve) : curve_(&curve) {
        EcPointFromAffine(x, y, point_, curve);
    }

    const EcPoint& Point() const { return point_; }
    EcCurve& Curve() const { return *curve_; }
    EcPointState Validate() const { return EcValidatePoint(point_, *curve_); }

    // No caller reaches this.
    void GetAffine(BigNum& x, BigNum& y) const { EcPointToAffine(&x, &y, point_, *curve_); }

    // k times this point. No caller reaches this.
    EcPointHolder Multiply(const BigNum& k) const {
        EcPointHolder product(*curve_);
        EcMultiplyPoint(point_, k, product.point_, *curve_);
        return product;
    }

private:
    EcCurve* curve_;
    EcPoint point_;
};

} // namespace crypto
