// A Direct3D 9 shader's tokens taken apart, for the interpreter. It shares nothing with the front
// end but the numbers of the format, and expects a valid shader.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "platform/shader_tokens.h"

namespace shader_model {

// The bits of the tokens.
inline constexpr uint32_t kParameterBit = 1u << 31;
inline constexpr uint32_t kCoissueBit = 1u << 30;
inline constexpr uint32_t kPredicatedBit = 1u << 28;
inline constexpr uint32_t kRelativeBit = 1u << 13;

enum EComparison : uint32_t { kGreater = 1, kEqual, kNotLess, kLess, kUnequal, kNotGreater };
inline constexpr std::string_view kComparisons[] = {"", "gt", "eq", "ge", "lt", "ne", "le"};
inline constexpr std::string_view kUsages[] = {"position", "blendweight", "blendindices", "normal",
    "psize", "texcoord", "tangent", "binormal", "tessfactor", "positiont", "color", "fog"};

struct SOpcode {
    uint32_t code;
    std::string_view name;
    bool hasDestination = true;
};
std::span<const SOpcode> Opcodes();

struct SRegister {
    uint32_t type = 0;
    uint32_t number = 0;

    friend auto operator<=>(const SRegister&, const SRegister&) = default;
};

struct SOperand : SRegister {
    std::optional<SRegister> index; // a0 or aL
    uint32_t indexComponent = 0;
    uint32_t modifier = 0;                          // of a source or of a result
    std::array<uint32_t, 4> swizzle = {0, 1, 2, 3}; // of a source
    uint32_t mask = 0xF;                            // of a destination
    int shift = 0;                                  // of a destination
};

struct SInstruction {
    uint32_t opcode = 0;
    uint32_t control = 0;
    bool isCoissued = false;
    SOperand destination;
    std::optional<SOperand> predicate;
    std::vector<SOperand> sources;
    std::vector<uint32_t> literals; // what a definition or a declaration says
};

struct SProgram {
    explicit SProgram(std::span<const uint32_t> tokens);

    bool isPixelShader;
    uint32_t version; // 0x104 for 1.4
    std::vector<SInstruction> instructions;
};

} // namespace shader_model
