// One instruction of a Direct3D 9 shader, taken out of its tokens.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "dovr3d/il/il_builder.h"
#include "dovr3d/il/shader_usage.h"
#include "platform/shader_tokens.h"

namespace D3d {

using EOpcode = D3DSHADER_INSTRUCTION_OPCODE_TYPE;
using ERegisterFile = D3DSHADER_PARAM_REGISTER_TYPE;
using ESourceModifier = D3DSHADER_PARAM_SRCMOD_TYPE;

inline constexpr uint32_t kTemporaryCount = 32;
inline constexpr uint32_t kAllComponents = Dovr3D::SDestinationToken::kAllComponents;
inline constexpr uint32_t kIdentitySwizzle = Dovr3D::SSourceToken::kIdentitySwizzle;

constexpr bool IsPixelShader(uint32_t version) {
    return version >= D3DPS_VERSION(0, 0);
}
constexpr uint32_t GetMajorVersion(uint32_t version) {
    return version >> 8 & 0xFF;
}

// A destination or a source; each has the fields that concern it.
struct SParameter {
    ERegisterFile file = D3DSPR_TEMP;
    uint32_t number = 0;

    uint32_t mask = kAllComponents;
    uint32_t resultModifier = 0;
    int32_t shift = 0; // the result is multiplied by this power of two

    uint32_t swizzle = kIdentitySwizzle;
    ESourceModifier modifier = D3DSPSM_NONE;

    bool isRelative = false;
    ERegisterFile addressFile = D3DSPR_ADDR;
    uint32_t addressSwizzle = 0;

    bool operator==(const SParameter&) const = default;
};

constexpr bool IsSameRegister(const SParameter& a, const SParameter& b) {
    return a.file == b.file && a.number == b.number;
}

// Which components of its register a source gives for these components of the result.
constexpr uint32_t ComponentsReadBySwizzle(uint32_t mask, uint32_t swizzle) {
    uint32_t read = 0;
    for (uint32_t i = 0; i < 4; ++i)
        read |= (mask >> i & 1) << (swizzle >> 2 * i & 3);
    return read;
}

struct SMatrixShape {
    uint32_t columns = 0;
    uint32_t rows = 1; // registers that the second source stands for
};

constexpr SMatrixShape GetMatrixShape(EOpcode opcode) {
    constexpr SMatrixShape kShapes[] = {{4, 4}, {4, 3}, {3, 4}, {3, 3}, {3, 2}};
    return opcode >= D3DSIO_M4x4 && opcode <= D3DSIO_M3x2 ? kShapes[opcode - D3DSIO_M4x4]
                                                          : SMatrixShape{};
}

struct SInstruction {
    EOpcode opcode = D3DSIO_NOP;
    uint32_t controls = 0; // a comparison, or the kind of texld
    bool isCoIssued = false;
    bool isPredicated = false;
    bool hasDestination = false;
    SParameter destination{};
    SParameter predicate{};
    uint32_t sourceCount = 0;
    std::array<SParameter, 4> sources{};
    // What def, defi and defb define; for dcl the first value is its usage token.
    std::array<uint32_t, 4> values{};

    std::span<const SParameter> GetSources() const { return {sources.data(), sourceCount}; }
    // Which components of its register the source reads. Samples count as reading all.
    uint32_t GetComponentsRead(uint32_t source) const;

    // What a dcl declares.
    Dovr3D::EShaderUsage GetUsage() const;
    bool IsTransformedPosition() const;
    uint32_t GetUsageIndex() const { return values[0] >> 16 & 0xF; }
    Dovr3D::EResourceDimension GetDimension() const;
};

} // namespace D3d
