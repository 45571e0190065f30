// The tests of this folder say what each value of a state means, as plain arithmetic, and compare
// the pixels with that.
#pragma once

#include <algorithm>
#include <cmath>

#include "support/driver/driver_test.h"

struct SColour {
    SColour(float r, float g, float b, float a) : r(r), g(g), b(b), a(a) {}
    SColour(float all) : SColour(all, all, all, all) {}
    static SColour Of(D3DCOLOR colour) {
        const auto at = [&](int shift) { return (colour >> shift & 0xFF) / 255.0f; };
        return {at(16), at(8), at(0), at(24)};
    }

    D3DCOLOR Packed() const {
        const auto at = [](float value, int shift) {
            return D3DCOLOR(std::lround(255 * std::clamp(value, 0.0f, 1.0f))) << shift;
        };
        return at(r, 16) | at(g, 8) | at(b, 0) | at(a, 24);
    }
    SColour WithAlpha(float alpha) const { return {r, g, b, alpha}; }
    SColour Zip(const SColour& other, auto f) const {
        return {f(r, other.r), f(g, other.g), f(b, other.b), f(a, other.a)};
    }
    friend SColour operator+(const SColour& x, const SColour& y) { return x.Zip(y, std::plus()); }
    friend SColour operator-(const SColour& x, const SColour& y) { return x.Zip(y, std::minus()); }
    friend SColour operator*(const SColour& x, const SColour& y) {
        return x.Zip(y, std::multiplies());
    }

    float r, g, b, a;
};

// `one` where the weight is 1.
inline SColour Mix(const SColour& weight, const SColour& one, const SColour& other) {
    return weight * one + (1 - weight) * other;
}

class StateTest : public DeviceTest {
protected:
    static constexpr D3DCOLOR kWhite = 0xFFFFFFFF;

    void Set(std::initializer_list<D3DDDIARG_RENDERSTATE> states) {
        for (const auto [state, value] : states)
            device->SetRenderState(state, value);
    }
    void SetStage(UINT stage, std::initializer_list<std::pair<UINT, UINT>> states) {
        for (const auto& [state, value] : states)
            device->SetTextureStageState(stage, state, value);
    }
    sim::SResource* Texture(UINT width, UINT height, const std::vector<D3DCOLOR>& texels) {
        sim::SResource* texture = device->CreateTexture(width, height);
        device->Write(texture, texels);
        return texture;
    }
    void Draw(D3DPRIMITIVETYPE type, UINT count, const std::vector<SVertex>& vertices) {
        SetVertexFormat();
        device->DrawPrimitiveUP(type, count, vertices);
    }
    // One pixel, and what it is then.
    D3DCOLOR Dot(D3DCOLOR diffuse, D3DCOLOR specular = 0, float z = 0.5f, float rhw = 1) {
        Draw(D3DPT_POINTLIST, 1, {{0, 0, z, rhw, diffuse, specular, 0.5f, 0.5f}});
        return Pixel(0, 0);
    }
    // The upper left of the target, '#' for each pixel that is not 0, and a cleared target.
    std::string Sketch(UINT width, UINT height) {
        const sim::SImage image = Pixels();
        std::string sketch;
        for (UINT y = 0; y < height; ++y) {
            for (UINT x = 0; x < width; ++x)
                sketch += image.At(x, y) ? '#' : '.';
            sketch += y + 1 < height ? " " : "";
        }
        device->Clear(D3DCLEAR_TARGET, 0);
        return sketch;
    }
};
