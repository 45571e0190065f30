/*
 * Translates between Direct3D 9 shader tokens and SInstruction, in both directions, from one set
 * of bit fields and one table of parameter counts. The reader takes every word through Take, which
 * records a fault instead of running past the end, so the decoding steps need no checks of their
 * own and Read judges the result once. Words come in a fixed order: the instruction token, a dcl's
 * usage token, the destination, the predicate, the sources, then the literals. The writer keeps
 * that order without the predicate.
 */
#include "d3d9/shaders/tokens/token_stream.h"

#include <algorithm>

namespace D3d {

namespace {

// A run of bits within a token. With cuts off what doesn't fit, so a value can't spill into
// neighbouring fields; the width must stay below 32 for the mask to be valid.
struct SField {
    uint32_t shift;
    uint32_t width;

    constexpr uint32_t Of(uint32_t token) const { return token >> shift & ((1u << width) - 1); }
    constexpr uint32_t With(uint32_t value) const { return (value & ((1u << width) - 1)) << shift; }
};

// The fields of an instruction token.
constexpr SField kOpcode{0, 16};
constexpr SField kControls{16, 8};
// A comment token has a layout of its own: its length overlaps the fields for controls and length
// of other instructions.
constexpr SField kCommentLength{16, 15};
constexpr SField kLength{24, 4};
constexpr SField kPredicated{28, 1};
constexpr SField kCoIssued{30, 1};
// The fields of a parameter token.
constexpr SField kNumber{0, 11};
constexpr SField kFileHigh{11, 2};
constexpr SField kRelative{13, 1};
constexpr SField kFileLow{28, 3};
constexpr SField kIsParameter{31, 1};
constexpr SField kWriteMask{16, 4};
constexpr SField kResultModifier{20, 4};
constexpr SField kShift{24, 4};
constexpr SField kSwizzle{16, 8};
constexpr SField kSourceModifier{24, 4};

// Counts indexed by opcode. What isn't listed stays 0, which suits opcodes such as else and ret;
// sincos, texcoord and tex depend on the version and are settled in GetParameterCount. For dcl,
// def, defi and defb the 1 is the destination, as their other words are no parameters.
constexpr auto kParameterCounts = [] {
    std::array<uint8_t, D3DSIO_BREAKP + 1> counts{};
    const auto give = [&](uint8_t count, std::initializer_list<EOpcode> opcodes) {
        for (EOpcode opcode : opcodes)
            counts[opcode] = count;
    };
    give(1, {D3DSIO_CALL, D3DSIO_LABEL, D3DSIO_REP, D3DSIO_IF, D3DSIO_TEXKILL, D3DSIO_TEXDEPTH,
                D3DSIO_BREAKP, D3DSIO_DCL, D3DSIO_DEF, D3DSIO_DEFI, D3DSIO_DEFB});
    give(2, {D3DSIO_MOV, D3DSIO_RCP, D3DSIO_RSQ, D3DSIO_EXP, D3DSIO_LOG, D3DSIO_LIT, D3DSIO_FRC,
                D3DSIO_CALLNZ, D3DSIO_LOOP, D3DSIO_ABS, D3DSIO_NRM, D3DSIO_IFC, D3DSIO_BREAKC,
                D3DSIO_MOVA, D3DSIO_TEXBEM, D3DSIO_TEXBEML, D3DSIO_TEXREG2AR, D3DSIO_TEXREG2GB,
                D3DSIO_TEXM3x2PAD, D3DSIO_TEXM3x2TEX, D3DSIO_TEXM3x3PAD, D3DSIO_TEXM3x3TEX,
                D3DSIO_TEXM3x3VSPEC, D3DSIO_EXPP, D3DSIO_LOGP, D3DSIO_TEXREG2RGB, D3DSIO_TEXDP3TEX,
                D3DSIO_TEXM3x2DEPTH, D3DSIO_TEXDP3, D3DSIO_TEXM3x3, D3DSIO_DSX, D3DSIO_DSY});
    give(3, {D3DSIO_ADD, D3DSIO_SUB, D3DSIO_MUL, D3DSIO_DP3, D3DSIO_DP4, D3DSIO_MIN, D3DSIO_MAX,
                D3DSIO_SLT, D3DSIO_SGE, D3DSIO_DST, D3DSIO_M4x4, D3DSIO_M4x3, D3DSIO_M3x4,
                D3DSIO_M3x3, D3DSIO_M3x2, D3DSIO_POW, D3DSIO_CRS, D3DSIO_TEXM3x3SPEC, D3DSIO_BEM,
                D3DSIO_SETP, D3DSIO_TEXLDL});
    give(4, {D3DSIO_MAD, D3DSIO_LRP, D3DSIO_SGN, D3DSIO_CND, D3DSIO_CMP, D3DSIO_DP2ADD});
    give(5, {D3DSIO_TEXLDD});
    return counts;
}();

// The flow control opcodes lie in two unbroken runs, with breakp apart, and their parameters are
// all sources. The single parameter of texkill counts as a destination, although the instruction
// tests it.
constexpr bool HasDestination(EOpcode opcode) {
    return !(opcode >= D3DSIO_CALL && opcode <= D3DSIO_LABEL) &&
           !(opcode >= D3DSIO_REP && opcode <= D3DSIO_BREAKC) && opcode != D3DSIO_BREAKP;
}

// How many words behind the destination are no parameters.
constexpr uint32_t GetValueCount(EOpcode opcode) {
    // The comparison at the end gives 1 for defb and 0 for the rest.
    return opcode == D3DSIO_DEF || opcode == D3DSIO_DEFI ? 4 : opcode == D3DSIO_DEFB;
}

constexpr ERegisterFile GetRegisterType(uint32_t token) {
    // The file's five bits are split: the low three at bit 28, the high two at bit 11. File 10 is
    // stored as 2 and 1, and comes back as 2 | 1 << 3.
    return ERegisterFile{kFileLow.Of(token) | kFileHigh.Of(token) << kFileLow.width};
}

constexpr uint32_t EncodeRegister(const SParameter& parameter) {
    return kIsParameter.With(1) | kNumber.With(parameter.number) | kFileLow.With(parameter.file) |
           kFileHigh.With(parameter.file >> kFileLow.width);
}

} // namespace

uint32_t GetParameterCount(EOpcode opcode, uint32_t version) {
    switch (opcode) {
    case D3DSIO_SINCOS:
        // Before model 3, sincos takes two constants besides the angle.
        return GetMajorVersion(version) < 3 ? 4 : 2;
    case D3DSIO_TEXCOORD:
        return IsPixelShader(version) && version < D3DPS_VERSION(1, 4) ? 1 : 2;
    case D3DSIO_TEX:
        if (!IsPixelShader(version))
            return 0;
        // The forms of tex grew with the versions: the destination alone, then with coordinates,
        // then with a sampler too.
        return version >= D3DPS_VERSION(2, 0) ? 3 : version == D3DPS_VERSION(1, 4) ? 2 : 1;
    default:
        // The opcode comes straight from the stream and can be any 16-bit number, so it is checked
        // before it serves as an index.
        return opcode < kParameterCounts.size() ? kParameterCounts[opcode] : 0;
    }
}

// The constructor calls this to fill version_. That member is declared last, so rest_ and
// isMalformed_ are already set by then. An empty stream therefore yields version 0 and counts as
// malformed.
uint32_t CTokenReader::Take() {
    if (rest_.empty()) {
        isMalformed_ = true;
        return 0;
    }
    const uint32_t token = rest_.front();
    rest_ = rest_.subspan(1);
    return token;
}

SParameter CTokenReader::TakeRegister(uint32_t token) {
    // Bit 31 is set in each parameter token. A fault is only noted here; decoding runs on to the
    // end of the instruction, where Read reports it.
    isMalformed_ |= !kIsParameter.Of(token);
    SParameter parameter{.file = GetRegisterType(token), .number = kNumber.Of(token)};
    parameter.isRelative = kRelative.Of(token);
    // Model 1 has one address register and doesn't name it.
    if (parameter.isRelative && GetMajorVersion(version_) >= 2) {
        // The address token follows its register directly. Left unread, it would be taken for the
        // next parameter.
        const uint32_t address = Take();
        parameter.addressFile = GetRegisterType(address);
        parameter.addressSwizzle = kSwizzle.Of(address);
    }
    return parameter;
}

SParameter CTokenReader::TakeDestination() {
    const uint32_t token = Take();
    SParameter parameter = TakeRegister(token);
    parameter.mask = kWriteMask.Of(token);
    parameter.resultModifier = kResultModifier.Of(token);
    const int32_t shift = kShift.Of(token);
    // The shift is a signed number of four bits, of which -3 to 3 have a meaning. 1 doubles the
    // result, 15 becomes -1 and halves it, and 4 to 12 count as no shift.
    parameter.shift = shift <= 3 ? shift : shift >= 13 ? shift - 16 : 0;
    return parameter;
}

SParameter CTokenReader::TakeSource() {
    const uint32_t token = Take();
    SParameter parameter = TakeRegister(token);
    parameter.swizzle = kSwizzle.Of(token);
    parameter.modifier = ESourceModifier{kSourceModifier.Of(token)};
    return parameter;
}

void CTokenReader::TakeParameters(SInstruction& instruction) {
    const uint32_t count = GetParameterCount(instruction.opcode, version_);
    // The usage token stands before the declared register. GetValueCount is 0 for dcl, so the last
    // loop doesn't overwrite it.
    if (instruction.opcode == D3DSIO_DCL)
        instruction.values[0] = Take();
    // The count is tested too, because a tex in a vertex shader has no parameters at all.
    instruction.hasDestination = count > 0 && HasDestination(instruction.opcode);
    if (instruction.hasDestination)
        instruction.destination = TakeDestination();
    if (instruction.isPredicated)
        instruction.predicate = TakeSource();
    // At most four sources remain, those of texldd, and they fill the array exactly.
    instruction.sourceCount = count - instruction.hasDestination;
    for (uint32_t i = 0; i < instruction.sourceCount; ++i)
        instruction.sources[i] = TakeSource();
    for (uint32_t i = 0; i < GetValueCount(instruction.opcode); ++i)
        instruction.values[i] = Take();
}

bool CTokenReader::Read(SInstruction& instruction) {
    while (!hasEnded_ && !isMalformed_) {
        const uint32_t token = Take();
        const EOpcode opcode{kOpcode.Of(token)};
        if (opcode == D3DSIO_END) {
            hasEnded_ = true;
        } else if (opcode == D3DSIO_COMMENT) {
            // The length is cut to what is left. A comment that claims more empties the stream,
            // and the next Take then marks it as malformed.
            rest_ = rest_.subspan(std::min<size_t>(kCommentLength.Of(token), rest_.size()));
        } else if (opcode != D3DSIO_NOP && opcode != D3DSIO_PHASE) {
            // Assigning a whole new instruction clears the operands and values of the one before.
            instruction = {.opcode = opcode,
                .controls = kControls.Of(token),
                .isCoIssued = kCoIssued.Of(token) != 0,
                .isPredicated = kPredicated.Of(token) != 0};
            TakeParameters(instruction);
            return !isMalformed_;
        }
    }
    return false;
}

// The copy takes over the flags as well, and a fault that it meets doesn't mark the original. The
// original finds the same fault when it gets there.
SInstruction CTokenReader::Peek() const {
    SInstruction next;
    return CTokenReader(*this).Read(next) ? next : SInstruction{.opcode = D3DSIO_END};
}

// A destination is written unasked, so this suits only opcodes that have one. The sources must be
// as many as GetParameterCount says, or the length in the token is wrong.
void CTokenWriter::Write(const SInstruction& instruction) {
    const uint32_t valueCount = GetValueCount(instruction.opcode);
    const bool isDeclaration = instruction.opcode == D3DSIO_DCL;
    // The length counts all words behind this one: 5 for a def with its register and four values,
    // 2 for a dcl.
    Put(kOpcode.With(instruction.opcode) | kControls.With(instruction.controls) |
        kCoIssued.With(instruction.isCoIssued) |
        kLength.With(GetParameterCount(instruction.opcode, version_) + valueCount + isDeclaration));
    if (isDeclaration)
        Put(instruction.values[0]);
    const SParameter& destination = instruction.destination;
    // A negative shift is cut to four bits: -1 becomes 15, which the reader turns back into -1.
    Put(EncodeRegister(destination) | kWriteMask.With(destination.mask) |
        kResultModifier.With(destination.resultModifier) | kShift.With(destination.shift));
    for (const SParameter& source : instruction.GetSources())
        Put(EncodeRegister(source) | kSwizzle.With(source.swizzle) |
            kSourceModifier.With(source.modifier));
    for (uint32_t i = 0; i < valueCount; ++i)
        Put(instruction.values[i]);
}

// The span points into the writer's own array, so it must not outlive the writer. Call this once,
// after the last Write, because each call adds another end token.
std::span<const uint32_t> CTokenWriter::Finish() {
    Put(D3DSIO_END);
    return {tokens_.begin(), isComplete_ ? tokens_.GetSize() : 0};
}

} // namespace D3d
