// The two forms in which coordinates of points are kept, and for each form the tables of operations
// on points.
#include "crypto/ec_curve.h"
#include "crypto/ec_point_operations.h"
#include "crypto/special_prime_fields.h"

namespace crypto {

namespace {

// Inverts what is not 0; 0 stays as it is.
void Invert(const BigNum& a, const EcCurve& curve, BigNum& inverse) {
    // Zero has no inverse, so the failure is turned into a result of 0 and callers need no error
    // path of their own.
    if (BigNumModInverse(a, curve.field.modulus, inverse) != ArithmeticStatus::Success)
        BigNumSetZero(inverse);
}

// Plain residues, for curves whose prime has a fast reduction of its own.
template <class Special>
class CPlainField {
public:
    // Only a reference is kept, so the curve has to outlive the field. The point operations make a
    // field anew for each call.
    explicit CPlainField(const EcCurve& curve) : curve_(curve) {}

    // The coefficients are taken from the parameters as they stand, since here a plain residue
    // already is the form that Mul expects.
    const BigNum& A() const { return curve_.parameters.a; }
    const BigNum& B() const { return curve_.parameters.b; }
    const BigNum& One() const { return BigNumConstOne; }

    void Add(const BigNum& a, const BigNum& b, BigNum& sum) const { Special::Add(a, b, sum); }
    void Sub(const BigNum& a, const BigNum& b, BigNum& difference) const {
        Special::Sub(a, b, difference);
    }
    void Mul(const BigNum& a, const BigNum& b, BigNum& product) const {
        Special::Mul(a, b, product);
    }
    void Sqr(const BigNum& a, BigNum& square) const { Special::Sqr(a, square); }
    void Halve(const BigNum& a, BigNum& half) const { Special::Halve(a, half); }
    void Invert(const BigNum& a, BigNum& inverse) const { crypto::Invert(a, curve_, inverse); }
    // Reduces first, so a number at or above the modulus is accepted too. The way back needs no
    // arithmetic.
    void ToForm(const BigNum& plain, BigNum& form) const {
        BigNumMod(plain, curve_.field.modulus, form);
    }
    void FromForm(const BigNum& form, BigNum& plain) const { BigNumCopy(form, plain); }

private:
    const EcCurve& curve_;
};

// Residues in Montgomery form, for any prime.
class CMontgomeryField {
public:
    explicit CMontgomeryField(const EcCurve& curve) : curve_(curve), context_(curve.field) {}

    // These are the curve's own a and b, not those of its parameters: they have to be in
    // Montgomery form, as Mul divides each product by R.
    const BigNum& A() const { return curve_.a; }
    const BigNum& B() const { return curve_.b; }
    const BigNum& One() const { return context_.one; }

    // Both operands are below the modulus, so the sum is below twice the modulus and one
    // subtraction is enough. Modulo 7, 5 + 4 gives 9 and then 2.
    void Add(const BigNum& a, const BigNum& b, BigNum& sum) const {
        BigNumAdd(a, b, sum);
        if (BigNumCompare(sum, context_.modulus) >= 0)
            BigNumSubtract(sum, context_.modulus, sum);
    }
    void Sub(const BigNum& a, const BigNum& b, BigNum& difference) const {
        BigNumSubtract(a, b, difference);
        // The difference of two residues lies above minus the modulus, so adding it once suffices.
        // Modulo 7, 2 - 5 gives -3 and then 4.
        if (difference.isNegative)
            BigNumAdd(difference, context_.modulus, difference);
    }
    void Mul(const BigNum& a, const BigNum& b, BigNum& product) const {
        MontgomeryMultiply(a, b, context_, product);
    }
    void Sqr(const BigNum& a, BigNum& square) const { Mul(a, a, square); }
    // An odd number becomes even by adding the odd modulus, which leaves its residue unchanged.
    // Modulo 7, 3 becomes 10 and then 5, and 5 + 5 is 3 again. The factor R is not affected, so
    // the result keeps its form.
    void Halve(const BigNum& a, BigNum& half) const {
        if (BigNumIsOdd(a))
            BigNumAdd(a, context_.modulus, half);
        else
            BigNumCopy(a, half);
        half.length = ShiftWordsRight(half.digits, half.length, 1, half.digits);
    }
    void Invert(const BigNum& a, BigNum& inverse) const {
        // The form a * R has the inverse 1 / (a * R); R^3 makes R / a of it.
        crypto::Invert(a, curve_, inverse);
        Mul(inverse, context_.rCubed, inverse);
    }
    void ToForm(const BigNum& plain, BigNum& form) const {
        MontgomeryToForm(plain, context_, form);
    }
    // Multiplying by a plain 1 leaves just the division by R: a * R * 1 / R = a.
    void FromForm(const BigNum& form, BigNum& plain) const { Mul(form, BigNumConstOne, plain); }

private:
    const EcCurve& curve_;
    const MontgomeryContext& context_;
};

// One table for each field. A point has to be written and read through the same table, because its
// coordinates mean different numbers in the two forms.
template <class Field>
constexpr EcCurveOps kOperations = {
    .setJacobian = EcPointSetJacobian<Field>,
    .setAffine = EcPointSetAffine<Field>,
    .getJacobian = EcPointGetJacobian<Field>,
    .getAffine = EcPointGetAffine<Field>,
    .isOnCurve = EcPointIsOnCurve<Field>,
    .areEqual = EcComparePoints<Field>,
    .negate = EcPointNegate<Field>,
    .doublePoint = EcPointDouble<Field>,
    .add = EcPointAdd<Field>,
    .scalarMul = EcPointScalarMul<Field>,
    .twinScalarMul = EcPointTwinScalarMul<Field>,
};

} // namespace

// The table has static storage, so the reference stays valid for the whole run. The getters share
// the signature that SStandardCurve::operations points to.
const EcCurveOps& EcGenericOps() {
    return kOperations<CMontgomeryField>;
}

const EcCurveOps& GetEcCurveOpsP521() {
    return kOperations<CPlainField<P521Field>>;
}

const EcCurveOps& GetEcCurveOpsP384() {
    return kOperations<CPlainField<P384Field>>;
}

const EcCurveOps& GetEcCurveOpsP256() {
    return kOperations<CPlainField<P256Field>>;
}

const EcCurveOps& GetEcCurveOpsP224() {
    return kOperations<CPlainField<P224Field>>;
}

const EcCurveOps& GetEcCurveOpsP192() {
    return kOperations<CPlainField<P192Field>>;
}

const EcCurveOps& GetEcCurveOpsSecp128() {
    return kOperations<CPlainField<Secp128Field>>;
}

} // namespace crypto
