/*
 * Walks a token stream once and gathers what must be known before translation: literals go into
 * the constant map, and samplers, temporaries and relatively indexed inputs into STokenUsage.
 * CTokenReader decodes one instruction at a time and CUsageScan sorts it by opcode, then by the
 * register file of each operand. The walk stops at the first operand out of range, so after a
 * false answer the map and the usage may be partly filled.
 */
#include "d3d9/shaders/tokens/token_scan.h"

#include <algorithm>

#include "d3d9/shaders/constants/constant_map.h"
#include "d3d9/shaders/tokens/token_stream.h"

namespace D3d {

namespace {

using Dovr3D::EResourceDimension;

// Below model 2 an instruction samples the stage of its destination, and nothing is declared.
EResourceDimension GetImpliedDimension(EOpcode opcode) {
    switch (opcode) {
    case D3DSIO_TEX:
    case D3DSIO_TEXBEM:
    case D3DSIO_TEXBEML:
    case D3DSIO_TEXREG2AR:
    case D3DSIO_TEXREG2GB:
    case D3DSIO_TEXM3x2TEX:
    case D3DSIO_TEXDP3TEX:
        return EResourceDimension::Texture2D;
    case D3DSIO_TEXREG2RGB:
    case D3DSIO_TEXM3x3TEX:
    case D3DSIO_TEXM3x3SPEC:
    case D3DSIO_TEXM3x3VSPEC:
        return EResourceDimension::TextureCube;
    // None marks an instruction that samples nothing by its opcode, and the caller then notes no
    // sampler.
    default:
        return EResourceDimension::None;
    }
}

class CUsageScan {
public:
    CUsageScan(uint32_t version, CConstantMap& map, STokenUsage& usage)
        : version_(version), map_(map), usage_(usage) {}

    bool ScanInstructionUsage(const SInstruction& instruction) {
        const SParameter& destination = instruction.destination;
        const CConstantArray& own = map_.GetOwnConstants();
        // A defb carries one word. It is repeated in all four components because the map takes
        // whole four-component values.
        const uint32_t truth = instruction.values[0];
        switch (instruction.opcode) {
        case D3DSIO_DEF:
            // The map numbers all kinds of constants in one sequence, floats from 0, integers and
            // booleans from bases of their own. A defi of i3 thus defines entry GetIntegerBase() +
            // 3.
            return Define(0, own.GetFloatCount(), destination.number, instruction.values);
        case D3DSIO_DEFI:
            return Define(
                own.GetIntegerBase(), kIntegerCount, destination.number, instruction.values);
        case D3DSIO_DEFB:
            return Define(own.GetBooleanBase(), kBooleanCount, destination.number,
                {truth, truth, truth, truth});
        case D3DSIO_DCL:
            // Declarations of inputs and outputs pass unexamined. A sampler's declaration fixes
            // its dimension.
            return destination.file != D3DSPR_SAMPLER ||
                   NoteSampler(destination.number, instruction.GetDimension());
        default:
            break;
        }
        const EResourceDimension implied = GetImpliedDimension(instruction.opcode);
        // In these models the destination's number is also the sampler's: tex t2 notes sampler 2
        // as a 2D texture.
        if (IsPixelShader(version_) && GetMajorVersion(version_) < 2 &&
            implied != EResourceDimension::None && !NoteSampler(destination.number, implied))
            return false;
        // A matrix takes several registers, one for each row. All of them count as used, because
        // new temporaries must lie above them.
        const uint32_t rows = GetMatrixShape(instruction.opcode).rows;
        // Only the second source can stand for several registers. With m4x3 and r4 as second
        // source, r4 to r6 are counted, which makes seven temporaries.
        bool isValid = !instruction.hasDestination || Note(destination, 1);
        for (uint32_t i = 0; i < instruction.sourceCount; ++i)
            isValid &= Note(instruction.sources[i], i == 1 ? rows : 1);
        return isValid;
    }

private:
    bool Define(uint32_t base, uint32_t count, uint32_t number, const CConstant& value) {
        // The number is checked against the count of its own kind before the base is added, so a
        // literal can't land among constants of another kind.
        if (number < count)
            map_.DefineLiteral(base + number, value);
        return number < count;
    }

    // Notes the kind of texture that a sampler reads. Only the first call for a sampler counts.
    bool NoteSampler(uint32_t sampler, EResourceDimension dimension) {
        if (sampler >= kSamplerCount)
            return false;
        // A dcl comes ahead of the instructions that use its sampler. A cube sampler therefore
        // stays a cube when Note later passes Texture2D for the same sampler as a mere operand.
        if (usage_.dimensions[sampler] == EResourceDimension::None)
            usage_.dimensions[sampler] = dimension;
        usage_.sampled |= 1u << sampler;
        usage_.samplers |= 1u << sampler;
        return true;
    }

    bool Note(const SParameter& parameter, uint32_t registers) {
        switch (parameter.file) {
        case D3DSPR_TEMP:
            // The count is the highest register number plus one, not the number of distinct
            // registers: r5 alone gives 6. With a limit of 32, r31 is the last that fits, and a
            // four-row matrix at r29 would need 33 and fails.
            usage_.temporaryCount = std::max(usage_.temporaryCount, parameter.number + registers);
            return usage_.temporaryCount <= kTemporaryCount;
        case D3DSPR_CONST:
            // Which constants such an access reaches is known only when the shader runs, so the
            // map has to be told.
            if (parameter.isRelative)
                map_.MarkRelativeUse();
            return true;
        case D3DSPR_INPUT:
            usage_.indexesInputs |= parameter.isRelative;
            return true;
        case D3DSPR_TEXTURE:
            // Direct3D gives texture registers and the vertex shader's address register the same
            // file number, hence the test of the stage. A coordinate number without a sampler is
            // passed over, not refused.
            if (IsPixelShader(version_) && parameter.number < kSamplerCount)
                usage_.samplers |= 1u << parameter.number;
            return true;
        case D3DSPR_SAMPLER:
            // Texture2D is the assumption for a sampler that no dcl and no earlier instruction has
            // described.
            return NoteSampler(parameter.number, EResourceDimension::Texture2D);
        default:
            return true;
        }
    }

    uint32_t version_;
    CConstantMap& map_;
    STokenUsage& usage_;
};

} // namespace

bool ScanConstantUsage(std::span<const uint32_t> tokens, CConstantMap& map, STokenUsage& usage) {
    // What an earlier scan left must go, since the members are only ever raised or added to.
    usage = {};
    CTokenReader reader(tokens);
    CUsageScan scan(reader.GetVersion(), map, usage);
    for (SInstruction instruction; reader.Read(instruction);) {
        if (!scan.ScanInstructionUsage(instruction))
            return false;
    }
    // Read answers false both at the end token and at a fault. This tells the two apart.
    return !reader.IsMalformed();
}

} // namespace D3d
