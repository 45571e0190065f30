// Compiles a pixel shader and runs its kernels (see kernel_fixture.h):
//
//     CPixelKernel kernel("dcl v0, texcoord0, linear \n dcl o0, color0 \n mov o0, v0");
//     kernel.inputs[0] = {.at0 = Floats(5), .perX = Floats(1, 2, 0, 0)};
//     for (const uint32_t width : kernel.GetWidths())
//         EXPECT_EQ(kernel.Run(width)[3].colors[0], Floats(8, 11, 5, 5));
//
// An input is a plane over two coordinates that each pixel has; unless the test says otherwise, x is
// the pixel's number and y is 0. Values that must reach the shader bit for bit go through an input of
// `constant` interpolation (its `at0`), through a constant buffer that the pixel's number indexes, or
// through z and w of the position.
#pragma once

#include <optional>

#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "support/shader_run/kernel_fixture.h"

namespace shader_run {

struct SPlane {
    SVector at0{};
    SVector perX{};
    SVector perY{};
};

// What the writes to the render targets said about one pixel.
struct SPixel {
    // It was written, and the mask had it still.
    bool isAlive = false;
    // By position among the shader's targets.
    CRegisters colors;
    std::optional<float> depth;
    std::optional<uint16_t> coverage;
    // What came with the later targets as the alpha of the first.
    std::optional<float> firstAlpha;

    bool operator==(const SPixel&) const = default;
};

class CPixelKernel : public CKernelFixture {
public:
    using CProgram = Dovr3D::CVorn6PixelShaderKernelProgram;

    // Inputs that leave it open are interpolated linearly.
    static constexpr CProgram::SKey MakeKey() {
        CProgram::SKey key;
        key.colorInterpolation = key.fogInterpolation = key.textureInterpolation =
            Dovr3D::EInterpolationMode::Linear;
        return key;
    }
    // The key's shader is filled in.
    explicit CPixelKernel(
        std::string_view text, const SSetup& setup = {}, CProgram::SKey key = MakeKey());

    Dovr3D::CPixelShader& GetShader() const { return *shader_; }
    CProgram& GetProgram() const;
    // Those of 8, 16 and 32 that the program has a kernel for.
    std::vector<uint32_t> GetWidths() const;
    std::span<const uint8_t> GetCode(uint32_t width) const;
    std::string List(uint32_t width) const { return CKernelFixture::List(GetCode(width)); }

    // ---- What a run finds

    std::map<uint32_t, SPlane> inputs;
    // A pixel's x and y for the planes, in that mode of interpolation.
    std::function<std::array<float, 2>(uint32_t pixel, Dovr3D::EInterpolationMode)> coordinates;
    // Of each pixel; missing ones are 0.
    std::vector<float> depths;
    std::vector<float> ws;
    // One bit a pixel. A square of four runs when any of them is covered.
    uint32_t covered = 0xFFFFFFFF;
    bool isBackFacing = false;
    // The colour, and in elements 4 to 7 the end, the slope and the two densities.
    std::array<float, 8> fogParameters{};

    // Square n of four pixels has its corner at (kLeft + 2 n, kTop).
    static constexpr uint32_t kLeft = 100;
    static constexpr uint32_t kTop = 40;
    std::vector<SPixel> Run(uint32_t width);

private:
    const Dovr3D::SPixelKernel& GetKernel(uint32_t width) const;
    void FillRows(eu::CMachine& machine, uint32_t width) const;
    void FillConstantsAndPlanes(eu::CMachine& machine, uint32_t first);
    void TakeWrite(const eu::SMessage& message, std::vector<SPixel>& pixels) const;

    il_text::CShaderPtr<Dovr3D::CPixelShader> shader_;
    CProgramPtr<CProgram> program_;
};

} // namespace shader_run
