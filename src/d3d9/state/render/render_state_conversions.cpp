#include "d3d9/state/render/render_state_conversions.h"

namespace D3d {
namespace {

// The table is indexed by Direct3D's value; 0 stands for no value.
template <class Value, size_t size>
Value LookUp(const Value (&table)[size], uint32_t value) {
    return table[value < size ? value : 0];
}

} // namespace

Dovr3D::ECompareFunction ConvertCompareFunction(uint32_t function) {
    using enum Dovr3D::ECompareFunction;
    return LookUp(
        {Never, Never, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always}, function);
}

Dovr3D::EBlendFactor ConvertBlendFactor(uint32_t factor) {
    using enum Dovr3D::EBlendFactor;
    return LookUp(
        {Zero, Zero, One, SourceColor, InverseSourceColor, SourceAlpha, InverseSourceAlpha,
            DestinationAlpha, InverseDestinationAlpha, DestinationColor, InverseDestinationColor,
            SourceAlphaSaturated, SourceAlpha, InverseSourceAlpha, BlendColor, InverseBlendColor},
        factor);
}

Dovr3D::EBlendOperation ConvertBlendOperation(uint32_t operation) {
    using enum Dovr3D::EBlendOperation;
    return LookUp({Add, Add, Subtract, ReverseSubtract, Minimum, Maximum}, operation);
}

Dovr3D::EStencilOperation ConvertStencilOperation(uint32_t operation) {
    using enum Dovr3D::EStencilOperation;
    return LookUp({Keep, Keep, Zero, Replace, IncrementSaturated, DecrementSaturated, Invert,
                      Increment, Decrement},
        operation);
}

Dovr3D::EFillMode ConvertFillMode(uint32_t mode) {
    using enum Dovr3D::EFillMode;
    return LookUp({Solid, Point, Wireframe}, mode);
}

Dovr3D::ECullMode ConvertCullMode(uint32_t mode) {
    using enum Dovr3D::ECullMode;
    return LookUp({CounterClockwise, None, Clockwise}, mode);
}

Dovr3D::EFogTableMode ConvertFogMode(uint32_t mode) {
    using enum Dovr3D::EFogTableMode;
    return LookUp({None, Exponential, ExponentialSquared, Linear}, mode);
}

Dovr3D::SFloat4 ConvertColor(D3DCOLOR color) {
    const auto channel = [color](uint32_t shift) { return float(color >> shift & 0xFF) / 255.0f; };
    return {channel(16), channel(8), channel(0), channel(24)};
}

// The oldest interfaces give the reference with 16 bits.
float ConvertAlphaReference(uint32_t reference) {
    reference &= 0xFFFF;
    if (reference > 0xFF)
        reference = (reference * 0xFF + 0x8000) >> 16;
    return float(reference) / 255.0f;
}

} // namespace D3d
