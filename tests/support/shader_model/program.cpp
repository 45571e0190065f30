/*
 * Walks a shader's token stream once, front to back, and turns each instruction into a record with
 * its operands. The opcode table is asked just whether a destination follows; the number of
 * sources comes from the tokens themselves. Reading an operand moves a shared cursor, so the parts
 * must be taken in the order in which the format lays them down. An opcode that the table lacks
 * throws.
 */
#include "support/shader_model/program.h"

#include <algorithm>
#include <stdexcept>

namespace shader_model {
namespace {

// Names may share a code, as `texld` and `texldp` do, and a search by code finds the first.
// `false` marks the instructions whose first parameter, if they have one, is read as a source.
constexpr SOpcode kOpcodes[] = {{D3DSIO_NOP, "nop", false}, {D3DSIO_MOV, "mov"},
    {D3DSIO_ADD, "add"}, {D3DSIO_SUB, "sub"}, {D3DSIO_MAD, "mad"}, {D3DSIO_MUL, "mul"},
    {D3DSIO_RCP, "rcp"}, {D3DSIO_RSQ, "rsq"}, {D3DSIO_DP3, "dp3"}, {D3DSIO_DP4, "dp4"},
    {D3DSIO_MIN, "min"}, {D3DSIO_MAX, "max"}, {D3DSIO_SLT, "slt"}, {D3DSIO_SGE, "sge"},
    {D3DSIO_EXP, "exp"}, {D3DSIO_LOG, "log"}, {D3DSIO_LIT, "lit"}, {D3DSIO_DST, "dst"},
    {D3DSIO_LRP, "lrp"}, {D3DSIO_FRC, "frc"}, {D3DSIO_M4x4, "m4x4"}, {D3DSIO_M4x3, "m4x3"},
    {D3DSIO_M3x4, "m3x4"}, {D3DSIO_M3x3, "m3x3"}, {D3DSIO_M3x2, "m3x2"},
    {D3DSIO_CALL, "call", false}, {D3DSIO_CALLNZ, "callnz", false}, {D3DSIO_LOOP, "loop", false},
    {D3DSIO_RET, "ret", false}, {D3DSIO_ENDLOOP, "endloop", false}, {D3DSIO_LABEL, "label", false},
    {D3DSIO_DCL, "dcl"}, {D3DSIO_POW, "pow"}, {D3DSIO_CRS, "crs"}, {D3DSIO_SGN, "sgn"},
    {D3DSIO_ABS, "abs"}, {D3DSIO_NRM, "nrm"}, {D3DSIO_SINCOS, "sincos"}, {D3DSIO_REP, "rep", false},
    {D3DSIO_ENDREP, "endrep", false}, {D3DSIO_IF, "if", false}, {D3DSIO_IFC, "if", false},
    {D3DSIO_ELSE, "else", false}, {D3DSIO_ENDIF, "endif", false}, {D3DSIO_BREAK, "break", false},
    {D3DSIO_BREAKC, "break", false}, {D3DSIO_MOVA, "mova"}, {D3DSIO_DEFB, "defb"},
    {D3DSIO_DEFI, "defi"}, {D3DSIO_TEXCOORD, "texcoord"}, {D3DSIO_TEXCOORD, "texcrd"},
    {D3DSIO_TEXKILL, "texkill"}, {D3DSIO_TEX, "tex"}, {D3DSIO_TEX, "texld"}, {D3DSIO_TEX, "texldp"},
    {D3DSIO_TEX, "texldb"}, {D3DSIO_TEXBEM, "texbem"}, {D3DSIO_TEXBEML, "texbeml"},
    {D3DSIO_TEXREG2AR, "texreg2ar"}, {D3DSIO_TEXREG2GB, "texreg2gb"},
    {D3DSIO_TEXM3x2PAD, "texm3x2pad"}, {D3DSIO_TEXM3x2TEX, "texm3x2tex"},
    {D3DSIO_TEXM3x3PAD, "texm3x3pad"}, {D3DSIO_TEXM3x3TEX, "texm3x3tex"},
    {D3DSIO_TEXM3x3SPEC, "texm3x3spec"}, {D3DSIO_TEXM3x3VSPEC, "texm3x3vspec"},
    {D3DSIO_EXPP, "expp"}, {D3DSIO_LOGP, "logp"}, {D3DSIO_CND, "cnd"}, {D3DSIO_DEF, "def"},
    {D3DSIO_TEXREG2RGB, "texreg2rgb"}, {D3DSIO_TEXDP3TEX, "texdp3tex"},
    {D3DSIO_TEXM3x2DEPTH, "texm3x2depth"}, {D3DSIO_TEXDP3, "texdp3"}, {D3DSIO_TEXM3x3, "texm3x3"},
    {D3DSIO_TEXDEPTH, "texdepth"}, {D3DSIO_CMP, "cmp"}, {D3DSIO_BEM, "bem"},
    {D3DSIO_DP2ADD, "dp2add"}, {D3DSIO_DSX, "dsx"}, {D3DSIO_DSY, "dsy"}, {D3DSIO_TEXLDD, "texldd"},
    {D3DSIO_SETP, "setp"}, {D3DSIO_TEXLDL, "texldl"}, {D3DSIO_BREAKP, "breakp", false},
    {D3DSIO_PHASE, "phase", false}};

// The type is split: its low three bits are at 28 to 30, the upper two at 11 and 12. Type 19 is
// stored as 3 and 2, and 3 | 2 << 3 gives 19 again.
SRegister RegisterOf(uint32_t token) {
    return {(token >> 28 & 7) | (token >> 8 & 0x18), token & 0x7FF};
}

SOperand ReadOperand(const uint32_t*& next, uint32_t version, bool isDestination) {
    const uint32_t token = *next++;
    SOperand operand;
    static_cast<SRegister&>(operand) = RegisterOf(token);
    if (isDestination) {
        operand.mask = token >> 16 & 0xF;
        operand.modifier = token >> 20 & 0xF;
        // Sign-extends bits 24 to 27: 1 stays 1, for `_x2`, and 0xF becomes -1, for `_d2`.
        operand.shift = static_cast<int32_t>(token << 4) >> 28;
    } else {
        for (uint32_t i = 0; i < 4; ++i)
            operand.swizzle[i] = token >> (16 + 2 * i) & 3;
        operand.modifier = token >> 24 & 0xF;
    }
    // Before version 2.0 the bit alone means a0.x. Later the index has a token of its own, which
    // must be consumed here or it would be taken for the next operand.
    if ((token & kRelativeBit) && version < 0x200) {
        operand.index = SRegister{D3DSPR_ADDR, 0};
    } else if (token & kRelativeBit) {
        operand.index = RegisterOf(*next);
        operand.indexComponent = *next++ >> 16 & 3;
    }
    return operand;
}

} // namespace

std::span<const SOpcode> Opcodes() {
    return kOpcodes;
}

SProgram::SProgram(std::span<const uint32_t> tokens)
    : isPixelShader(tokens[0] >> 16 == 0xFFFF), version(tokens[0] & 0xFFFF) {
    for (const uint32_t* next = &tokens[1]; *next != D3DSIO_END;) {
        const uint32_t token = *next++;
        const uint32_t code = token & 0xFFFF;
        // The upper half is the comment's length in tokens.
        if (code == D3DSIO_COMMENT) {
            next += token >> 16;
            continue;
        }
        const SOpcode* opcode = std::ranges::find(kOpcodes, code, &SOpcode::code);
        if (opcode == std::end(kOpcodes))
            throw std::runtime_error("unknown opcode");
        SInstruction& instruction = instructions.emplace_back();
        instruction.opcode = code;
        instruction.control = token >> 16 & 0xFF;
        instruction.isCoissued = token & kCoissueBit;
        // The usage comes before the register, so it has to be read before the destination.
        if (code == D3DSIO_DCL)
            instruction.literals.push_back(*next++);
        if (opcode->hasDestination)
            instruction.destination = ReadOperand(next, version, true);
        // Constants are raw words: -1.0f is 0xBF800000, whose top bit is set, and the loop over
        // the sources would take it for an operand.
        if (code == D3DSIO_DEF || code == D3DSIO_DEFI || code == D3DSIO_DEFB) {
            instruction.literals.assign(next, next + (code == D3DSIO_DEFB ? 1 : 4));
            next += instruction.literals.size();
        }
        if (token & kPredicatedBit)
            instruction.predicate = ReadOperand(next, version, false);
        // Instruction tokens and the end token have the top bit clear, which ends the list.
        while (*next & kParameterBit)
            instruction.sources.push_back(ReadOperand(next, version, false));
    }
}

} // namespace shader_model
