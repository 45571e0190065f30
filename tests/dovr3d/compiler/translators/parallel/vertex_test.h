// What the tests of the vertex side's translator begin with: a shader with the inputs v0 and v1,
// the temporaries r0 to r7 and the result o1, on each generation.
#pragma once

#include <gmock/gmock.h>

#include <memory>

#include "support/shader_run/vertex_kernel.h"

namespace Dovr3D {

using shader_run::CRegisters;
using shader_run::CVertexKernel;
using shader_run::Floats;
using shader_run::Ints;
using shader_run::SVector;

class VertexTranslation : public testing::TestWithParam<uint32_t> {
protected:
    std::unique_ptr<CVertexKernel> Compile(const std::string& text) const {
        return std::make_unique<CVertexKernel>(
            "dcl v0, texcoord0 \n dcl v1, texcoord1 \n dcl r0-r7 \n dcl o0, position0 \n"
            "dcl o1, texcoord0 \n mov o0, v1 \n" +
                text,
            setup);
    }

    // Every value of v0 runs alone and beside every other one.
    template <class Expect>
    static void ExpectForEachPair(
        CVertexKernel& kernel, std::initializer_list<int> values, Expect expect) {
        ASSERT_EQ(kernel.GetResult(), kSuccess);
        for (const int first : values) {
            ASSERT_EQ(kernel.Run({{0, Ints(first)}}).outputs[1], expect(first)) << first << "\n"
                                                                                << kernel.List();
            for (const int second : values) {
                auto pair = kernel.RunPair({{0, Ints(first)}}, {{0, Ints(second)}});
                ASSERT_EQ(std::pair(pair[0].outputs[1], pair[1].outputs[1]),
                    std::pair(expect(first), expect(second)))
                    << first << " beside " << second << "\n"
                    << kernel.List();
            }
        }
    }

    const bool isGeneration6 = GetParam() == kGeneration6;
    shader_run::SSetup setup = {.generation = GetParam(), .options = shader_run::kAsWritten};
};

inline const auto kAllGenerations = testing::ValuesIn(shader_run::kGenerations);

} // namespace Dovr3D
