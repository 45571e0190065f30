/*
 * Emits IL for the addressing instructions of ps_1_0 to ps_1_3, once the shared arithmetic code
 * has declined an instruction. The number of the destination register picks the stage, and with it
 * the coordinate input, the transform state and the sampler. A matrix operation spans several
 * instructions: its first one reads the rest from the reader, which replaces instruction_ and so
 * moves the current stage. kCoordinate gathers the address to sample at, and kWork holds
 * intermediate values.
 */
#include "d3d9/shaders/pixel/translator_1_3.h"

namespace D3d {

namespace {

using enum Dovr3D::EShaderOpcode;
using IL::Float;

// Stage n fills temporary n + 2, so t0 is register 2 and t3 is register 5. Stage 7 would be
// register 9, the last one below the cache of modified sources.
constexpr uint32_t kFirstStageRegister = 2;

} // namespace

SParameter CPixelTranslator1_3::ResolveDestination(const SParameter& destination) {
    SParameter resolved = destination;
    // A texture register beyond the stages keeps its file, and BeginDestination then refuses it
    // because it is no temporary.
    if (destination.file == D3DSPR_TEXTURE && destination.number < kTextureStageCount) {
        resolved.file = D3DSPR_TEMP;
        resolved.number += kFirstStageRegister;
    }
    return resolved;
}

bool CPixelTranslator1_3::HasStage() {
    const SParameter& destination = instruction_.destination;
    if (destination.file != D3DSPR_TEXTURE || destination.number >= kTextureStageCount)
        Refuse();
    return !HasFailed();
}

// Sources have to be expanded before this call. It drops the cached values that came from the
// register's old content, and one cached afterwards would outlive the write.
IL::SOperand CPixelTranslator1_3::WriteStageRegister() {
    NoteWrite(ResolveDestination(instruction_.destination));
    return IL::Temporary(kFirstStageRegister + GetStage());
}

IL::SOperand CPixelTranslator1_3::GetProjectiveCoordinate() {
    // The last coordinate that is given is the divisor.
    const uint32_t given = state_.transforms[GetStage()].coordinateMask;
    // The swizzle brings the divisor into w. Of two given coordinates (3, 4) the 4 is copied
    // there, so that the sample is taken at 3 / 4.
    const char* divisor = given == IL::Mask("xy")    ? "xyzy"
                          : given == IL::Mask("xyz") ? "xyzz"
                                                     : "xyzw";
    return GetCoordinate()[divisor];
}

void CPixelTranslator1_3::SampleStage(const IL::SOperand& coordinate, ESample kind) {
    EmitSample(kind, WriteStageRegister(), coordinate, GetStage());
}

void CPixelTranslator1_3::ConvertInstruction() {
    // Arithmetic goes first because it may write r0, which HasStage would refuse. Past this line
    // the stage is a valid index into the transforms.
    if (ConvertArithmetic1_x() || !HasStage())
        return;
    switch (instruction_.opcode) {
    case D3DSIO_TEXCOORD:
        return TranslateTexCoord();
    case D3DSIO_TEX:
        return IsProjected() ? SampleStage(GetProjectiveCoordinate(), ESample::Projected)
                             : SampleStage(GetCoordinate());
    case D3DSIO_TEXKILL:
        return TranslateTexKill(GetCoordinate(), IL::Mask("xyz"));
    case D3DSIO_TEXBEM:
    case D3DSIO_TEXBEML:
        return TranslateTexBem();
    case D3DSIO_TEXREG2AR:
        return SampleStage(ExpandSourceModifier(0)["wxyz"]);
    case D3DSIO_TEXREG2GB:
        return SampleStage(ExpandSourceModifier(0)["yzxw"]);
    case D3DSIO_TEXREG2RGB:
        return SampleStage(ExpandSourceModifier(0));
    case D3DSIO_TEXDP3:
    case D3DSIO_TEXDP3TEX:
        return TranslateTexDp3();
    // The method reads the other rows itself. A closing instruction that comes without its first
    // row therefore ends in the default case.
    case D3DSIO_TEXM3x2PAD:
        return TranslateTexM3x2();
    case D3DSIO_TEXM3x3PAD:
        return TranslateTexM3x3();
    default:
        Refuse();
    }
}

void CPixelTranslator1_3::TranslateTexCoord() {
    const IL::SOperand result = WriteStageRegister();
    if (IsProjected()) {
        il_.Emit(Reciprocal, kWork.Write("w"), GetProjectiveCoordinate()["w"]);
        il_.Emit(Multiply, result, GetCoordinate(), kWork["w"]);
    } else {
        // Without projection x, y and z are clamped, so 1.5 becomes 1, and w is 1 whatever the
        // input holds.
        il_.Emit(Move, result.Write("w"), Float(1));
        il_.Emit(Move, result.Write("xyz").Saturate(), GetCoordinate());
    }
}

void CPixelTranslator1_3::TranslateTexBem() {
    const IL::SOperand slopes = ExpandSourceModifier(0);
    // A fixed-function program names the stage of the bump matrix by its source register, so it
    // can differ from the stage that is sampled.
    const uint32_t bumpStage = state_.isFixedFunction ? instruction_.sources[0].number : GetStage();
    // The bump offset is added to the coordinate after its projection.
    if (IsProjected()) {
        il_.Emit(Reciprocal, kWork.Write("w"), GetProjectiveCoordinate()["w"]);
        il_.Emit(Multiply, kCoordinate, GetCoordinate(), kWork["w"]);
    } else {
        il_.Emit(Move, kCoordinate, GetCoordinate());
    }
    EmitBump(kCoordinate, kCoordinate, slopes, bumpStage);
    SampleStage(kCoordinate);
    // EmitBump refuses a bump stage out of range, and the luminance constants must not be read for
    // such a number.
    if (instruction_.opcode == D3DSIO_TEXBEML && !HasFailed()) {
        const IL::SOperand luminance =
            constants_.Read(GetLuminanceRegister(bumpStage), kIdentitySwizzle);
        const IL::SOperand texel = WriteStageRegister();
        // The factor is slope z * luminance x + luminance y, clamped to 0..1: 0.5 * 1 + 0.25 gives
        // 0.75.
        il_.Emit(
            MultiplyAdd, kWork.Write("z").Saturate(), slopes["z"], luminance["x"], luminance["y"]);
        il_.Emit(Multiply, texel, texel, kWork["z"]);
    }
}

void CPixelTranslator1_3::TranslateTexDp3() {
    EmitMatrixRow(0);
    if (instruction_.opcode == D3DSIO_TEXDP3)
        return il_.Emit(Move, WriteStageRegister(), kCoordinate["x"]);
    il_.Emit(Move, kCoordinate.Write("yzw"), Float(0, 0, 0, 1));
    SampleStage(kCoordinate);
}

void CPixelTranslator1_3::EmitMatrixRow(uint32_t row) {
    const IL::SOperand vector = ExpandSourceModifier(0);
    // Row 0 writes x, row 1 y and row 2 z. The coordinate is that of the present instruction, so
    // this must run before the next row is read.
    il_.Emit(DotProduct3, kCoordinate.Write(1u << row), vector, GetCoordinate());
}

bool CPixelTranslator1_3::ReadNextRow() {
    if (!reader_.Read(instruction_) || instruction_.sourceCount == 0)
        Refuse();
    return HasStage();
}

void CPixelTranslator1_3::TranslateTexM3x2() {
    EmitMatrixRow(0);
    if (!ReadNextRow())
        return;
    EmitMatrixRow(1);
    if (instruction_.opcode == D3DSIO_TEXM3x2TEX) {
        il_.Emit(Move, kCoordinate.Write("zw"), Float(0, 0, 0, 1));
        SampleStage(kCoordinate);
    } else if (instruction_.opcode == D3DSIO_TEXM3x2DEPTH) {
        EmitDepth(kCoordinate);
    } else {
        Refuse();
    }
}

void CPixelTranslator1_3::TranslateTexM3x3() {
    // Taken now because ReadNextRow changes the stage, while the eye vector may need the w of all
    // three rows.
    const IL::SOperand first = GetCoordinate();
    EmitMatrixRow(0);
    if (reader_.Peek().opcode != D3DSIO_TEXM3x3PAD || !ReadNextRow())
        return;
    const IL::SOperand second = GetCoordinate();
    EmitMatrixRow(1);
    if (!ReadNextRow())
        return;
    EmitMatrixRow(2);
    il_.Emit(Move, kCoordinate.Write("w"), Float(1));
    switch (instruction_.opcode) {
    case D3DSIO_TEXM3x3:
        return il_.Emit(Move, WriteStageRegister(), kCoordinate);
    case D3DSIO_TEXM3x3TEX:
        return SampleStage(kCoordinate);
    case D3DSIO_TEXM3x3SPEC:
        return EmitReflection(Source(1));
    case D3DSIO_TEXM3x3VSPEC:
        il_.Emit(ComponentMove, GetScratch(), first["w"], second["w"], GetCoordinate()["w"],
            Float(1, 1, 1, 1));
        return EmitReflection(GetScratch());
    default:
        Refuse();
    }
}

// Samples along 2 (N.E) N - (N.N) E, the normal N being in kCoordinate.
void CPixelTranslator1_3::EmitReflection(const IL::SOperand& eye) {
    // This is the register that the result overwrites, so both dot products must come first. N
    // need not have unit length: N = (0, 0, 2) and E = (0, 0, 1) give 2 * 2 * N - 4 * E = (0, 0,
    // 4), longer than the true reflection but of the same direction.
    const IL::SOperand normal = kCoordinate;
    il_.Emit(DotProduct3, kWork.Write("x"), normal, eye);
    il_.Emit(DotProduct3, kWork.Write("w"), normal, normal);
    il_.Emit(Multiply, kWork.Write("x"), kWork["x"], Float(2));
    il_.Emit(Multiply, kCoordinate.Write("xyz"), kWork["x"], normal);
    il_.Emit(MultiplyAdd, kCoordinate.Write("xyz"), -eye, kWork["w"], kCoordinate);
    SampleStage(kCoordinate);
}

} // namespace D3d
