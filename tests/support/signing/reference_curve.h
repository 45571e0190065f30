// Curves and points of the other library.
#pragma once

#include <vector>

#include "support/signing/reference.h"

namespace reference {

// Point is built from a Curve and Curve returns Points, so Point's constructors are defined at the
// end, where both are complete.
class Curve;

// A point that owns its value but only borrows the curve's group. The Curve must outlive it, since
// copying the point uses the group again.
class Point {
public:
    explicit Point(const Curve& curve);
    Point(const Point& other);
    Point& operator=(const Point& other) {
        // Copies the value but not group_, so both points must belong to the same curve.
        EC_POINT_copy(*this, other);
        return *this;
    }

    operator EC_POINT*() { return point_.get(); }
    operator const EC_POINT*() const { return point_.get(); }

private:
    const EC_GROUP* group_;
    std::unique_ptr<EC_POINT, Free<EC_POINT_free>> point_;
};

class Curve {
public:
    // Custom has no name in the library, so no group comes of it.
    explicit Curve(crypto::EcCurveId id) : group_(EC_GROUP_new_by_curve_name(NameOf(id))) {}

    operator const EC_GROUP*() const { return group_.get(); }

    // k * G
    Point Multiple(const Number& k) const {
        Point point(*this);
        // The scalar in this place multiplies the generator; the null pair leaves out the second
        // term.
        EC_POINT_mul(*this, point, k, nullptr, nullptr, Context());
        return point;
    }
    Point Generator() const { return Multiple(Number(1)); }

    // k1 * p + k2 * q
    Point Sum(const Number& k1, const Point& p, const Number& k2, const Point& q) const {
        Point first(*this), second(*this);
        // EC_POINT_mul can add two products only if one is of the generator, so each product is
        // made alone and the two are added.
        EC_POINT_mul(*this, first, nullptr, p, k1, Context());
        EC_POINT_mul(*this, second, nullptr, q, k2, Context());
        EC_POINT_add(*this, first, first, second, Context());
        return first;
    }

    // (0, 0) for the point at infinity.
    std::pair<Number, Number> Affine(const Point& point) const {
        std::pair<Number, Number> coordinates;
        // The point at infinity has no affine coordinates and the call would fail, so the new
        // Numbers keep their 0.
        if (!EC_POINT_is_at_infinity(*this, point)) {
            EC_POINT_get_affine_coordinates(
                *this, point, coordinates.first, coordinates.second, Context());
        }
        return coordinates;
    }

private:
    // P192 and P256 go by their X9.62 names in the library, the others by their secp names.
    static int NameOf(crypto::EcCurveId id) {
        using enum crypto::EcCurveId;
        switch (id) {
        case Secp112r1:
            return NID_secp112r1;
        case Secp112r2:
            return NID_secp112r2;
        case Secp128r1:
            return NID_secp128r1;
        case Secp128r2:
            return NID_secp128r2;
        case Secp160r1:
            return NID_secp160r1;
        case Secp160r2:
            return NID_secp160r2;
        case P192:
            return NID_X9_62_prime192v1;
        case P224:
            return NID_secp224r1;
        case P256:
            return NID_X9_62_prime256v1;
        case P384:
            return NID_secp384r1;
        case P521:
            return NID_secp521r1;
        case Custom:
            break;
        }
        return NID_undef;
    }

    std::unique_ptr<EC_GROUP, Free<EC_GROUP_free>> group_;
};

// The curve converts to its group here, which needs the complete Curve.
inline Point::Point(const Curve& curve) : group_(curve), point_(EC_POINT_new(curve)) {}
inline Point::Point(const Point& other)
    : group_(other.group_), point_(EC_POINT_dup(other, other.group_)) {}

} // namespace reference
