// What a register between two stages stands for.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "dovr3d/il/shader_usage.h"

namespace D3d {

struct SShaderSemantic {
    bool isUsed = false;
    Dovr3D::EShaderUsage usage = Dovr3D::EShaderUsage::Unknown;
    uint32_t usageIndex = 0;

    bool operator==(const SShaderSemantic&) const = default;
};

// Below model 3 every vertex shader writes and every pixel shader reads these registers.
enum EFixedRegister : uint32_t {
    kPositionRegister,
    kPointSizeRegister,
    kFirstColorRegister,
    kFogRegister = kFirstColorRegister + 2,
    kFirstTexCoordRegister,
    kFixedRegisterCount = kFirstTexCoordRegister + 8,
};

constexpr SShaderSemantic GetFixedSemantic(uint32_t reg) {
    using enum Dovr3D::EShaderUsage;
    constexpr SShaderSemantic kLeading[kFirstTexCoordRegister] = {{true, Position},
        {true, PointSize}, {true, PrimaryColor}, {true, SecondaryColor, 1}, {true, FogFactor}};
    if (reg < kFirstTexCoordRegister)
        return kLeading[reg];
    if (reg < kFixedRegisterCount)
        return {true, TextureCoordinate, reg - kFirstTexCoordRegister};
    return {};
}

// A register as a shader declares it.
struct SDeclaredRegister : SShaderSemantic {
    uint32_t mask = 0;
    bool isCentroid = false;
};

struct SRegisterRange {
    uint32_t first = UINT32_MAX;
    uint32_t last = 0;

    bool IsEmpty() const { return first > last; }
};

// Visits each register that is declared, and answers from where to where they lie.
template <class Visit>
SRegisterRange ForEachDeclared(std::span<const SDeclaredRegister> registers, Visit visit) {
    SRegisterRange range;
    for (uint32_t reg = 0; reg < registers.size(); ++reg) {
        if (registers[reg].isUsed) {
            visit(reg, registers[reg]);
            range = {std::min(range.first, reg), reg};
        }
    }
    return range;
}

} // namespace D3d
