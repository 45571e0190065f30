// Runs a piece of a pixel shader in which every pixel has values of its own: r0 … r6 hold them when
// the piece begins, r9.x is the pixel's number, and r4 and r5 are what comes out.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "support/shader_run/pixel_kernel.h"

namespace shader_run {

// Wraps a piece of shader text into a whole pixel shader, runs it at each width from GetWidths and
// hands every pixel's r4 and r5 to the test. Values for each pixel travel through constant buffer
// 0: At and Fill write them there, and the prologue that Wrap puts before the piece loads them
// into registers. So a test fills the buffer and sets its hooks first, then calls Check or Expect.
inline constexpr uint32_t kMostPixels = 32;

inline SSetup AsWritten(uint32_t generation, std::vector<EAdapterFlag> flags = {}) {
    return {.generation = generation, .flags = flags, .options = kAsWritten, .wantsWidest = true};
}

class CPixelRun : public CPixelKernel {
public:
    // Functions follow the piece from their first `label` or `fbody` on.
    CPixelRun(const std::string& piece, const SSetup& setup, CProgram::SKey key = MakeKey())
        : CPixelKernel(Wrap(piece), setup, key), piece_(piece) {
        inputs[0].perX = Floats(1);
        constantBuffers[0].resize(kMostPixels * kStride);
    }

    // Pixel 3's r2 lies at 3 * 8 + 2 = 26, where the shader reads cb0[r9.y + 2] with r9.y = 24.
    SVector& At(uint32_t pixel, uint32_t reg) { return constantBuffers[0][pixel * kStride + reg]; }
    void Fill(uint32_t reg, const std::function<SVector(uint32_t pixel)>& get) {
        for (uint32_t pixel = 0; pixel < kMostPixels; ++pixel)
            At(pixel, reg) = get(pixel);
    }

    // At every width, until a pixel fails.
    void Check(const std::function<void(uint32_t pixel, SVector r4, SVector r5)>& check) {
        ASSERT_EQ(GetResult(), Dovr3D::kSuccess) << piece_;
        for (const uint32_t width : GetWidths()) {
            const int failures = CountFailures();
            if (beforeRun)
                beforeRun(width);
            std::vector<SPixel> pixels = Run(width);
            for (uint32_t i = 0; i < width; ++i) {
                check(i, pixels[i].colors[0], pixels[i].colors[1]);
                // A failed ASSERT in check returns from check alone, so the grown number of test
                // results is what stops the loop here.
                ASSERT_EQ(CountFailures(), failures)
                    << "pixel " << i << " of " << width << " on generation " << setup_.generation
                    << "\n"
                    << piece_ << "\n"
                    << List(width);
            }
        }
    }
    void Expect(const std::function<SVector(uint32_t pixel)>& get) {
        Check([&](uint32_t pixel, SVector r4, SVector) { EXPECT_EQ(r4, get(pixel)); });
    }

    std::function<void(uint32_t width)> beforeRun;

private:
    static constexpr uint32_t kValues = 7;
    // Must match the shift by 3 in Wrap and be at least kValues.
    static constexpr uint32_t kStride = 8;

    static int CountFailures() {
        return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
    }

    static std::string Wrap(const std::string& piece) {
        // A word that is not found gives npos, the largest size_t, so the piece's size wins when
        // there are no functions.
        const size_t functions =
            std::min({piece.find("label "), piece.find("fbody "), piece.size()});
        std::string text = R"(
            dcl r0-r9
            dcl cb0
            dcl v0.x, texcoord0, linear
            dcl o0, color0
            ftoi r9.x, v0.x
            shl r9.y, r9.x, 3
        )";
        std::string outputs = "\nmov o0, r4\n";
        if (piece.find("r5") != piece.npos)
            outputs += "dcl o1, color1\nmov o1, r5\n";
        for (uint32_t reg = 0; reg < kValues; ++reg) {
            const std::string n = std::to_string(reg);
            // A search in plain text: r1 is also found in r10, which costs a needless load. r4 is
            // loaded in any case, since o0 is written from it.
            if (reg == 4 || piece.find("r" + n) != piece.npos)
                text += "mov r" + n + ", cb0[r9.y + " + n + "]\n";
        }
        text += piece.substr(0, functions) + outputs;
        // The ret keeps the main program from running on into the functions.
        return functions == piece.size() ? text : text + "ret\n" + piece.substr(functions);
    }

    const std::string piece_;
};

class EachGeneration : public testing::TestWithParam<uint32_t> {
protected:
    bool IsGeneration6() const { return GetParam() == Dovr3D::kGeneration6; }
    SSetup GetSetup(std::vector<EAdapterFlag> flags = {}) const {
        return AsWritten(GetParam(), flags);
    }
};

} // namespace shader_run
