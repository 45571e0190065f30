// The shader language as text, in which tests of the compiler are written. One instruction a line:
//
//   mov r0.xyzw, -c1.xxxx
//   (!p0.x) mad_sat_pp r1.xy, v0, |r2|, cb0[r3.x + 5].yyyy
//   if_nz r0.x
//   ifc_gt r0.x, 1.0
//   sample_l(2darray) r0, v1.xyzz+(1, 0, -1), t0, s0
//
// Opcode. The mnemonic of the opcode table, then in any order _gt _eq _ge _lt _ne _le (comparison),
// _z _nz (which test passes), _sat (_sat1 for destination 1, and so on), _pp (partial precision),
// _flag (the loop flag), _sub5 (the sub-code); then the dimension of a resource that is picked by
// an index. A predicate stands before it.
//
// Operands. A label (l3) or a stream (m1) if the opcode has one, then the destinations, then the
// sources. A register is a file and a number: r temporary, v input, o output, s sampler, t
// resource, cb constant buffer, c direct constant, p predicate, u writable resource; names.cpp has
// the others.
// [...] is the first index and {...} the second: a number, an index register like r1.x, or both
// with a + between. r1[2].x is an index register that lies in an array. No mask means all
// components, no swizzle xyzw, and a short swizzle repeats its last letter. +(u, v, w) adds texels
// to an address. The sources of `append` begin with their parameter: 3:r0.
//
// Immediates. 1.5 and 1.0 are floats; 1, -1 and 0xFF are integers, whatever the opcode expects;
// (1.0, 0.0, 0.0, 1.0) has four values.
//
// Declarations. `dcl` with a register and what its file needs:
//
//   dcl r0-r7                        dcl v0.xy, texcoord1, linear
//   dcl r0[16]       an array        dcl v0-v3, texcoord0            a range to be indexed
//   dcl t0, 2d                       dcl o0, color0
//   dcl u0, buffer, structured, 16   dcl s0
//   dcl gm0[64], raw, 4              64 bytes, aligned to 4
//   dcl gm0[64], structured, 12      64 elements of 12 bytes
//
// shader.h declares them in a shader object.
//
// Comments begin with a semicolon. Nothing here checks what an instruction means: a test may write
// one that the product must refuse.
#pragma once

#include <stdexcept>
#include <string_view>
#include <vector>

#include "dovr3d/il/instruction_list.h"
#include "dovr3d/il/shader_instruction.h"
#include "dovr3d/il/shader_usage.h"

namespace il_text {

// what() tells the line, the mistake and the text around it.
class CSyntaxError : public std::runtime_error {
    using runtime_error::runtime_error;
};

struct SDeclaration {
    Dovr3D::ERegisterType file = Dovr3D::ERegisterType::None;
    uint32_t first = 0;
    uint32_t last = 0;      // the same for a single register
    uint32_t arraySize = 0; // 0 when it is no array
    uint32_t mask = 0xF;
    Dovr3D::EShaderUsage usage = Dovr3D::EShaderUsage::Unknown;
    uint32_t usageIndex = 0;
    Dovr3D::EInterpolationMode interpolation = Dovr3D::EInterpolationMode::None;
    Dovr3D::EResourceDimension dimension = Dovr3D::EResourceDimension::None;
    Dovr3D::EResourceReturnKind returnKind = Dovr3D::EResourceReturnKind::Typed;
    uint32_t stride = 0;
};

struct SProgram {
    std::vector<SDeclaration> declarations;
    std::vector<Dovr3D::CShaderInstruction> instructions;
};

SProgram ParseProgram(std::string_view text);
// For a single line.
Dovr3D::CShaderInstruction ParseInstruction(std::string_view line);
// Appends the instructions of a text and indexes the list. Throws when the list refuses one.
void AppendText(Dovr3D::CShaderInstructionList& list, std::string_view text);

} // namespace il_text
