/*
 * Writes a pixel shader that does the work of the fixed texture blending stages. Write goes
 * through the stages in order; WriteFunction picks the result register, and WriteOperation turns
 * the operation into one instruction. Resolving an argument can itself write an instruction that
 * samples a texture, so arguments are resolved before the instruction that uses them. The flags
 * for written registers and sampled textures last across stages: they supply the starting colours
 * and keep a texture from being sampled twice.
 */
#include "d3d9/shaders/pixel/blend_program.h"

#include <algorithm>
#include <utility>

namespace D3d {

namespace {

using Dovr3D::IL::Mask;

constexpr SParameter kCurrent{.file = D3DSPR_TEMP, .number = 0};
constexpr SParameter kTemporary{.file = D3DSPR_TEMP, .number = 1};
constexpr SParameter kDiffuse{.file = D3DSPR_INPUT, .number = 0};
constexpr SParameter kSpecular{.file = D3DSPR_INPUT, .number = 1};
constexpr SParameter kTextureFactor{.file = D3DSPR_CONST, .number = kTextureFactorRegister};
constexpr SParameter kZero{.file = D3DSPR_CONST, .number = kZeroRegister};

constexpr SParameter AlphaOf(SParameter source) {
    source.swizzle = Dovr3D::IL::Swizzle("w");
    return source;
}

constexpr SParameter Modified(SParameter source, ESourceModifier modifier) {
    source.modifier = modifier;
    return source;
}

constexpr bool IsComplemented(const SParameter& source) {
    return source.modifier == D3DSPSM_COMP;
}

// Complementing twice gives the plain source back. This helper and the two below expect a source
// that is plain or complemented; another modifier would be lost.
constexpr SParameter OneMinus(const SParameter& source) {
    return Modified(source, IsComplemented(source) ? D3DSPSM_NONE : D3DSPSM_COMP);
}

// The source less 0.5. For a source that is read as 1 - x, this is 0.5 - x.
constexpr SParameter Biased(const SParameter& source) {
    return Modified(source, IsComplemented(source) ? D3DSPSM_BIASNEG : D3DSPSM_BIAS);
}

// 2 x - 1
constexpr SParameter Signed(const SParameter& source) {
    // For a complemented source, 2 (1 - x) - 1 equals -(2 x - 1), hence the negated form: x = 0.75
    // gives -0.5.
    return Modified(source, IsComplemented(source) ? D3DSPSM_SIGNNEG : D3DSPSM_SIGN);
}

// The shift scales the result by a power of two: 1 doubles it and 2 makes it four times as large.
constexpr SParameter Saturated(SParameter destination, uint32_t mask, int32_t shift = 0) {
    destination.mask = mask;
    destination.resultModifier = D3DSPDM_SATURATE;
    destination.shift = shift;
    return destination;
}

class CBlendProgram {
public:
    CBlendProgram(const STexBlendState& key, CTokenWriter& writer) : key_(key), writer_(writer) {}

    void Write() {
        // The loop ends at the stage marked as last, so the key must have one.
        for (stage_ = 0;; ++stage_) {
            const SBlendStage& stage = key_.stages[stage_];
            // Equal functions for colour and alpha need just one instruction, for all four
            // components.
            if (stage.color == stage.alpha)
                WriteFunction(stage.color, kAllComponents);
            else
                WriteApart(stage);
            if (stage.isLast)
                break;
        }
        // If no stage has written the current colour, this moves the diffuse one into it, so that
        // the shader has a result and the addition below a valid source.
        Initialize(kCurrent);
        if (key_.addsSpecular)
            Put(D3DSIO_ADD, Saturated(kCurrent, Mask("xyz")), {kCurrent, kSpecular});
    }

private:
    void Put(
        EOpcode opcode, const SParameter& destination, std::initializer_list<SParameter> sources) {
        SInstruction instruction{
            .opcode = opcode, .hasDestination = true, .destination = destination};
        // The flag applies to the very next instruction and is then reset, so nothing may be
        // written between the two halves of a pair.
        instruction.isCoIssued = std::exchange(isNextCoIssued_, false);
        instruction.sourceCount = sources.size();
        std::ranges::copy(sources, instruction.sources.begin());
        writer_.Write(instruction);
    }

    // Until a stage has written them, the current colour is the diffuse one and the temporary
    // black.
    SParameter Read(const SParameter& reg) const {
        // The register number is the index of the flag: 0 for the current colour, 1 for the
        // temporary. Other registers must not be passed here.
        return isWritten_[reg.number] ? reg : IsSameRegister(reg, kCurrent) ? kDiffuse : kZero;
    }
    // Gives the whole register its starting value before an instruction writes some of its
    // components; otherwise the rest would be undefined. Read still sees the flag unset here and
    // returns that starting value.
    void Initialize(const SParameter& reg) {
        if (!isWritten_[reg.number])
            Put(D3DSIO_MOV, Saturated(reg, kAllComponents), {Read(reg)});
        isWritten_[reg.number] = true;
    }

    // Returns the register with the stage's texture colour and writes the sampling instruction at
    // the first request. A stage without a texture reads the diffuse colour.
    SParameter Sample(uint32_t stage) {
        if (!key_.hasTexture[stage])
            return kDiffuse;
        const SParameter texture{.file = D3DSPR_TEXTURE, .number = stage};
        if (!std::exchange(isSampled_[stage], true))
            Put(D3DSIO_TEX, texture, {});
        return texture;
    }

    SParameter Select(uint32_t argument) {
        switch (argument & D3DTA_SELECTMASK) {
        case D3DTA_DIFFUSE:
            return kDiffuse;
        case D3DTA_TEXTURE:
            return Sample(stage_);
        case D3DTA_TFACTOR:
            return kTextureFactor;
        case D3DTA_SPECULAR:
            return kSpecular;
        case D3DTA_TEMP:
            return Read(kTemporary);
        case D3DTA_CONSTANT:
            // Each stage's own constant lies in the register with the stage's number.
            return {.file = D3DSPR_CONST, .number = stage_};
        default:
            return Read(kCurrent);
        }
    }

    SParameter Argument(uint32_t argument) {
        // The swizzle and the modifier are separate fields, so an argument with both flags reads 1
        // - alpha.
        const SParameter source =
            argument & D3DTA_ALPHAREPLICATE ? AlphaOf(Select(argument)) : Select(argument);
        return argument & D3DTA_COMPLEMENT ? OneMinus(source) : source;
    }

    // Writes one instruction for the stage's colour and one for its alpha. An alpha that is a dot
    // product reads colours, but must not see the new one: so the two instructions run at once, as
    // a pair, and the texture is sampled before them.
    void WriteApart(const SBlendStage& stage) {
        const bool isPair = stage.alpha.operation == D3DTOP_DOTPRODUCT3;
        if (isPair)
            Sample(stage_);
        // If the colour wrote nothing, the alpha has no partner and stands alone. If it did, it
        // has also initialized the result register, so the alpha's call puts no move between the
        // two.
        isNextCoIssued_ = WriteFunction(stage.color, Mask("xyz")) && isPair;
        WriteFunction(stage.alpha, Mask("w"));
    }

    // Writes the stage's function for these components. Answers false when the stage's result
    // register stays as it was.
    bool WriteFunction(const SBlendFunction& function, uint32_t mask) {
        const uint32_t operation = function.operation;
        if (operation == D3DTOP_DISABLE)
            return false;
        if (operation == D3DTOP_BUMPENVMAP || operation == D3DTOP_BUMPENVMAPLUMINANCE) {
            Put(operation == D3DTOP_BUMPENVMAP ? D3DSIO_TEXBEM : D3DSIO_TEXBEML,
                {.file = D3DSPR_TEXTURE, .number = stage_ + 1}, {Sample(stage_)});
            // The instruction has filled the next stage's texture register with a displaced
            // sample. The flag keeps Sample from overwriting it with a plain one.
            isSampled_[stage_ + 1] = true;
            return false;
        }
        const SParameter& reg =
            key_.stages[stage_].resultArgument == D3DTA_TEMP ? kTemporary : kCurrent;
        if (mask != kAllComponents)
            Initialize(reg);
        WriteOperation(function, Saturated(reg, mask));
        // Set after the operation is written, so that a first stage which reads the current colour
        // still gets the diffuse one.
        isWritten_[reg.number] = true;
        return true;
    }

    void WriteOperation(const SBlendFunction& function, const SParameter& result) {
        const SParameter a1 = Argument(function.arguments[1]);
        const SParameter a2 = Argument(function.arguments[2]);
        const SParameter a0 = Argument(function.arguments[0]);
        const SParameter twice = Saturated(result, result.mask, 1);
        switch (function.operation) {
        case D3DTOP_SELECTARG1:
            return Put(D3DSIO_MOV, result, {a1});
        case D3DTOP_MODULATE:
            return Put(D3DSIO_MUL, result, {a1, a2});
        case D3DTOP_MODULATE2X:
            return Put(D3DSIO_MUL, twice, {a1, a2});
        case D3DTOP_MODULATE4X:
            return Put(D3DSIO_MUL, Saturated(result, result.mask, 2), {a1, a2});
        case D3DTOP_ADD:
            return Put(D3DSIO_ADD, result, {a1, a2});
        case D3DTOP_ADDSIGNED:
            // Biasing one argument is enough for a1 + a2 - 0.5: 0.75 and 0.5 give 0.75.
            return Put(D3DSIO_ADD, result, {Biased(a1), a2});
        case D3DTOP_ADDSIGNED2X:
            return Put(D3DSIO_ADD, twice, {Biased(a1), a2});
        case D3DTOP_SUBTRACT:
            return Put(D3DSIO_SUB, result, {a1, a2});
        case D3DTOP_ADDSMOOTH:
            // a1 + a2 - a1 a2, rearranged to fit one instruction: 0.5 and 0.5 give 0.5 * 0.5 + 0.5
            // = 0.75.
            return Put(D3DSIO_MAD, result, {OneMinus(a1), a2, a1});
        case D3DTOP_BLENDDIFFUSEALPHA:
            // The first source is the weight of the second, and the third gets the rest. An alpha
            // of 0.25 takes a quarter of a1 and three quarters of a2.
            return Put(D3DSIO_LRP, result, {AlphaOf(kDiffuse), a1, a2});
        case D3DTOP_BLENDTEXTUREALPHA:
            return Put(D3DSIO_LRP, result, {AlphaOf(Sample(stage_)), a1, a2});
        case D3DTOP_BLENDFACTORALPHA:
            return Put(D3DSIO_LRP, result, {AlphaOf(kTextureFactor), a1, a2});
        case D3DTOP_BLENDTEXTUREALPHAPM:
            // Here a1 is added in full, for a colour that has been multiplied by its alpha
            // already; just a2 is weighted, by 1 - alpha.
            return Put(D3DSIO_MAD, result, {OneMinus(AlphaOf(Sample(stage_))), a2, a1});
        case D3DTOP_BLENDCURRENTALPHA:
            return Put(D3DSIO_LRP, result, {AlphaOf(Read(kCurrent)), a1, a2});
        case D3DTOP_PREMODULATE:
            // Samples the next stage's texture ahead of its turn; that stage then reuses the
            // register.
            return Put(D3DSIO_MUL, result, {a1, Sample(stage_ + 1)});
        case D3DTOP_MODULATEALPHA_ADDCOLOR:
            return Put(D3DSIO_MAD, result, {a2, AlphaOf(a1), a1});
        case D3DTOP_MODULATECOLOR_ADDALPHA:
            return Put(D3DSIO_MAD, result, {a1, a2, AlphaOf(a1)});
        case D3DTOP_MODULATEINVALPHA_ADDCOLOR:
            return Put(D3DSIO_MAD, result, {a2, AlphaOf(OneMinus(a1)), a1});
        case D3DTOP_MODULATEINVCOLOR_ADDALPHA:
            return Put(D3DSIO_MAD, result, {a2, OneMinus(a1), AlphaOf(a1)});
        case D3DTOP_DOTPRODUCT3:
            return Put(D3DSIO_DP3, result, {Signed(a1), Signed(a2)});
        case D3DTOP_MULTIPLYADD:
            return Put(D3DSIO_MAD, result, {a1, a2, a0});
        case D3DTOP_LERP:
            return Put(D3DSIO_LRP, result, {a0, a1, a2});
        }
    }

    const STexBlendState& key_;
    CTokenWriter& writer_;
    uint32_t stage_ = 0;
    bool isNextCoIssued_ = false;
    // Indexed by register number, while the flags below are indexed by stage.
    std::array<bool, 2> isWritten_{};
    std::array<bool, kTextureStageCount> isSampled_{};
};

} // namespace

void WriteBlendProgram(const STexBlendState& key, CTokenWriter& writer) {
    // The object serves for one program, since its flags are not reset.
    CBlendProgram(key, writer).Write();
}

} // namespace D3d
