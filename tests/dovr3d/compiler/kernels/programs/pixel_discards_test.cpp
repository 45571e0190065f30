// Discards in loops that other pixels leave, or in which they skip a pass. The mask of the pixels
// that are left must stay whole, also where few of them are covered.
#include <gtest/gtest.h>

#include "support/shader_run/pixel_kernel.h"

namespace shader_run {
namespace {

using namespace Dovr3D;

// Each parameter is a generation from `kGenerations`, so every loop below is compiled for all of
// them.
class PixelDiscards : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Generations, PixelDiscards, testing::ValuesIn(kGenerations));

// r0.x holds the pixel's number and r1.x is nonzero for odd pixels. In the first case the odd
// pixels above 1 leave the loop, then the discard names pixel 10. A mask put together wrongly
// would show as a second pixel missing or an uncovered one alive.
TEST_P(PixelDiscards, InLoopsKillNobodyElse) {
    constexpr uint32_t kCovered = 0x6605; // pixels 0, 2, 9, 10, 13 and 14
    const struct {
        const char* text;
        // Covered in each case, but 10 and 13 exist only at width 16.
        uint32_t killed;
    } kCases[] = {
        {R"(rep r2.x, 0, 3, 1
                iifc_gt r0.x, 1
                    breakp_nz r1.x
                    idiscardc_eq r0.x, 10
                endif
            endrep)",
            10},
        {R"(rep r2.x, 0, 3, 1
                if_nz r1.x
                    idiscardc_eq r0.x, 13
                else
                    break
                endif
            endrep)",
            13},
        {R"(rep r2.x, 0, 2, 1
                iifc_eq r0.x, 14
                    break
                endif
                rep r2.y, 0, 2, 1
                    breakp_nz r1.x
                    idiscardc_eq r0.x, 2
                endrep
            endrep)",
            2},
        {R"(rep r2.x, 0, 3, 1
                continuec_nz r1.x
                idiscardc_eq r0.x, 0
                iifc_gt r0.x, 9
                    break
                endif
            endrep)",
            0},
    };
    for (const auto& [text, killed] : kCases) {
        // Tried with the default options and as written, since both forms of the loops must keep
        // the mask.
        for (const SShaderCompileOptions& options : {SShaderCompileOptions{}, kAsWritten}) {
            CPixelKernel kernel(std::string(R"(
                dcl v0, texcoord0, linear
                dcl o0, color0
                dcl r0-r2
                ftoi r0, v0
                and r1, r0, 1
                )") + text + "\n mov o0, v0",
                {.generation = GetParam(), .options = options});
            // v0 grows by one per pixel, so `ftoi` yields the pixel's number.
            kernel.inputs[0] = {.perX = Floats(1)};
            kernel.covered = kCovered;
            for (const uint32_t width : kernel.GetWidths()) {
                const std::vector<SPixel> pixels = kernel.Run(width);
                uint32_t alive = 0;
                for (uint32_t i = 0; i < width; ++i)
                    alive |= uint32_t{pixels[i].isAlive} << i;
                // Width 8 has only pixels 0 and 2 of the covered ones. Killing 10 thus leaves 0x05
                // there and 0x6205 at width 16.
                const uint32_t all = width == 8 ? 0xFF : 0xFFFF;
                EXPECT_EQ(alive, kCovered & all & ~(1u << killed)) << width << '\n' << text;
            }
        }
    }
}

} // namespace
} // namespace shader_run
