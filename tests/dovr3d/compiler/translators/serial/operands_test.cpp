// The ways from a pixel shader's operands to their registers and memory.
#include "dovr3d/compiler/translators/serial/pixel_run.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using namespace shader_run;

using PixelOperands = EachGeneration;
// Each test below compiles a short piece, sets the inputs, constants or buffers that it reads, and
// compares the results with values worked out from the pixel's number i, on each generation. Where
// a generation lacks a way of addressing, the test expects a refusal and stops.
INSTANTIATE_TEST_SUITE_P(Generations, PixelOperands, testing::ValuesIn(kGenerations));

// Fills a buffer with consecutive numbers, four to a vector, so that a value read tells its place:
// in Count(100, 40), element 7 is 128 to 131.
std::vector<SVector> Count(uint32_t first, uint32_t count) {
    std::vector<SVector> vectors;
    for (uint32_t n = first; vectors.size() < count; n += 4)
        vectors.push_back(Ints(n, n + 1, n + 2, n + 3));
    return vectors;
}

TEST_P(PixelOperands, ConstantsComeFromThePayloadAndFromBuffers) {
    CPixelRun run(R"(
        dcl c2
        dcl c5
        dcl cb3
        iadd r4.x, c2.w, c5.y
        mov r4.y, cb3[7].z
        mov r4.z, cb3[r9.x + 2].w
        and r0.x, r9.x, 1
        if_nz r0.x
            mov r4.w, cb3[1].y
        endif)",
        GetSetup());
    run.constants = {{2, Ints(1, 2, 3, 4)}, {5, Ints(10, 20, 30, 40)}};
    run.constantBuffers[3] = Count(100, 40);
    // 4 + 20 from the constants, then element 7, then element i + 2, which for pixel 5 is 128 to
    // 131 and gives 131. The last read stands in a block that only odd pixels enter; the others
    // keep 0.
    run.Expect([](uint32_t i) { return Ints(24, 130, 111 + 4 * i, i % 2 * 105); });
}

TEST_P(PixelOperands, EachPixelHasArraysOfItsOwn) {
    CPixelRun run(R"(
        dcl r10[4]
        dcl r11[2]
        rep r0.x, 0, 4, 1
            imad r10[r0.x], r0.x, (1, 2, 3, 4), r9.x
        endrep
        and r0.x, r9.x, 3
        mov r10[r0.x].y, 777
        and r11[1].z, r9.x, 1
        isetp_gt p0, r9.x, 5
        (p0.x) mov r10[2].w, 888
        mov r4, r10[r11[1].z + 2])",
        GetSetup());
    // The loop's index is the same for all pixels, the later ones are not, and the last comes from
    // another array. Pixel 6 reads element 2, where both single writes have gone: 8, 777, 12, 888.
    // Pixel 7 reads element 3: 10, 777, 16, 19.
    run.Expect([](uint32_t i) {
        const uint32_t k = 2 + i % 2;
        return Ints(
            k + i, i % 4 == k ? 777 : 2 * k + i, 3 * k + i, i > 5 && k == 2 ? 888 : 4 * k + i);
    });
}

TEST_P(PixelOperands, ArraysWorkWithoutBlocksToo) {
    CPixelRun run(R"(
        dcl r10[2]
        mov r10[0].x, r9.x
        ineg r10[1].x, r9.x
        and r0.x, r9.x, 1
        mov r4, r10[r0.x].x)",
        GetSetup());
    // The index of the read still differs from pixel to pixel here, but no loop or branch
    // surrounds it.
    run.Expect([](uint32_t i) { return Ints(i % 2 ? -int(i) : int(i)); });
}

TEST_P(PixelOperands, AnIndexPicksAmongInputs) {
    // The indexed inputs are tried alone, with other declarations behind them, and as part of a
    // long range; what is picked must be the same.
    for (const char* declarations :
        {"dcl v1-v3, texcoord1, linear",
            "dcl v1-v3, texcoord1, linear\ndcl v4, texcoord4, linear\ndcl v5-v6, texcoord5, linear",
            "dcl v1-v20, texcoord1, linear"}) {
        CPixelRun run(declarations + std::string(R"(
            udiv r0.y, r0.x, r9.x, 3
            mov r4, v1[r0.x].wzyx)"),
            GetSetup());
        for (uint32_t input = 1; input <= 3; ++input)
            run.inputs[input] = {.at0 = Floats(100.0f * input), .perX = Floats(1, 2, 3, 4)};
        // r0.x is the remainder. Pixel 4 therefore reads v2, whose channels start at 200 and grow
        // by 1 to 4 per pixel: reversed, 216, 212, 208, 204.
        run.Expect([](uint32_t i) {
            const float base = 100.0f * (1 + i % 3);
            return Floats(base + 4 * i, base + 3 * i, base + 2 * i, base + i);
        });
    }
}

TEST_P(PixelOperands, AnIndexPicksAmongOutputs) {
    CPixelKernel kernel(R"(
        dcl r0
        dcl v0.x, texcoord0, linear
        dcl o0-o1, color0
        ftoi r0.y, v0.x
        and r0.x, r0.y, 1
        mov o0, 7
        mov o1, 8
        mov o0[r0.x].yz, r0.y)",
        GetSetup());
    kernel.inputs[0].perX = Floats(1);
    for (const uint32_t width : kernel.GetWidths()) {
        std::vector<SPixel> pixels = kernel.Run(width);
        for (uint32_t i = 0; i < width; ++i) {
            // Even pixels write into o0 and odd ones into o1. The output not picked must keep all
            // of its 7s or 8s, and x and w are outside the write mask in both.
            EXPECT_EQ(pixels[i].colors[0], i % 2 ? Ints(7) : Ints(7, i, i, 7)) << width;
            EXPECT_EQ(pixels[i].colors[1], i % 2 ? Ints(8, i, i, 8) : Ints(8)) << width;
        }
    }
}

TEST_P(PixelOperands, AnIndexPicksAConstantBufferFromGeneration7On) {
    CPixelRun run(R"(
        dcl cb1-cb3
        mov r4.x, cb0[2]{r0.x + 1}.y
        mov r4.y, cb0[r9.x]{r0.x + 2}.z)",
        GetSetup());
    if (IsGeneration6()) {
        EXPECT_EQ(run.GetResult(), kInvalidRequest);
        return;
    }
    // r0.x is 1 for all pixels, so the buffer is the same for the whole run while the element in
    // the second read varies. The first read goes to buffer 2, element 2: 2000 + 8 + 1.
    run.Fill(0, [](uint32_t) { return Ints(1); });
    for (uint32_t buffer = 1; buffer <= 3; ++buffer)
        run.constantBuffers[buffer] = Count(1000 * buffer, 32);
    run.Expect([](uint32_t i) { return Ints(2009, 3002 + 4 * i, 0, 0); });
}

TEST_P(PixelOperands, AnIndexOutsideItsTableIsRefused) {
    // Some numbers lie beyond a table, r10[2] being one past the end of an array of two. Others
    // are small enough but undeclared, such as t1, or index a register that is no array. In
    // cb0[r4000.x] it is the index itself that does not exist.
    for (const char* piece :
        {"mov r4, r4000", "mov r4000, r4", "mov r4, v40", "mov o40, r4", "mov r4, c900",
            "mov r4, cb90[0]", "dcl r10[2]\nmov r4, r10[2]", "dcl r10[2]\nmov r10[2], r4",
            "mov r4, r12[r9.x]", "mov r4, v0[r9.x]", "mov r4, cb0[r4000.x]", "isetp_eq p1, r4, 0",
            "dcl s0\nsample r4, r4, t300, s0", "dcl t0, 2d\nsample r4, r4, t0, s40",
            "dcl s0\nsample r4, r4, t1, s0", "store_raw u200.x, r4, r4"})
        EXPECT_EQ(CPixelRun(piece, GetSetup()).GetResult(), kInvalidRequest) << piece;
}

TEST_P(PixelOperands, ValuesThatFindNoRegisterWaitInMemory) {
    constexpr uint32_t kVectors = 40;
    std::string piece = "dcl r10-r49\n";
    // All forty vectors are set before the loop, and each is read and raised in every round, so
    // they are needed at the same time.
    for (uint32_t i = 0; i < kVectors; ++i)
        piece += "imad r" + std::to_string(10 + i) + ", r0, r9.x, " + std::to_string(i) + "\n";
    piece += "rep r1.x, 0, r9.x, 4\n";
    for (uint32_t i = 0; i < kVectors; ++i) {
        const std::string reg = "r" + std::to_string(10 + i);
        piece += "iadd " + reg + ", " + reg + ", 1\niadd r4, r4, " + reg + "\n";
    }
    CPixelRun run(piece + "endrep", GetSetup());
    // Without scratch space the values would have stayed in registers and the test would show
    // nothing.
    ASSERT_NE(run.GetProgram().GetScratchSpaceSize(), 0u);
    run.Fill(0, [](uint32_t) { return Ints(1, 2, 3, 4); });
    run.Expect([](uint32_t i) {
        const uint32_t rounds = (i + 3) / 4;
        const auto get = [&](uint32_t factor) {
            // The sum of factor * i + k + t over vectors k and rounds t from 1. Pixel 5 makes 2
            // rounds, so x is 2 * 40 * (10 + 39 + 3) / 2 = 2080; pixel 0 makes none.
            return rounds * kVectors * (2 * factor * i + kVectors - 1 + rounds + 1) / 2;
        };
        return Ints(get(1), get(2), get(3), get(4));
    });
}

TEST_P(PixelOperands, WithoutMemoryAKernelIsWholeOrAbsent) {
    class CKernel : public CPixelKernel {
    public:
        using CPixelKernel::CPixelKernel, CPixelKernel::GetTarget;
    };
    const CKernel whole(R"(
        dcl r0
        dcl r1[2]
        dcl v0, texcoord0, linear
        dcl t0, cube
        dcl s0
        dcl cb0
        dcl o0, color0
        sample r0, v0, t0, s0
        mov r1[r0.x].x, cb0[r0.y]
        loop
            breakc_gt r0.z, 1.0
            if_nz r0.w
                sgn r0.z, r1[1].x
            endif
        endloop
        mov o0, r0.z)",
        GetSetup());
    // The code of each width is copied while memory is plentiful, as the measure for what is made
    // below. Dividing by 16 turns the widths 8, 16 and 32 into the indices 0, 1 and 2.
    std::map<EPixelWidth, std::vector<uint8_t>> codes;
    for (const uint32_t width : whole.GetWidths()) {
        const std::span code = whole.GetCode(width);
        codes[kPixelWidths[width / 16]].assign(code.begin(), code.end());
    }
    WithEachAllocationFailing([&] {
        CKernel::CProgram* made;
        const uint32_t result =
            CKernel::CProgram::Create(whole.GetTarget(), whole.GetProgram().GetKey(), made);
        // Taken over before the result is looked at, so that the program is released on each way
        // out. This counts on Create setting the pointer when it fails, too.
        const CProgramPtr<CKernel::CProgram> program(made);
        // Reading the code may allocate, too.
        if (!Succeeded(result) || !program->GetKernelBinary().GetLinearBuffer())
            return;
        for (const EPixelWidth width : kPixelWidths) {
            const SPixelKernel& kernel = program->GetKernel(width);
            // A width may be missing after a failed allocation, but one that claims to be present
            // must match byte for byte.
            if (!kernel.isPresent)
                continue;
            const uint8_t* code = program->GetKernelBinary().GetLinearBuffer() + kernel.offset;
            EXPECT_TRUE(std::ranges::equal(std::span(code, kernel.size), codes[width]));
        }
    });
}

} // namespace
} // namespace Dovr3D
