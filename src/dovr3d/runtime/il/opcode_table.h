// The opcodes of the shader language and what each of them says about its instruction: how many
// operands there are, what type the sources have, which words follow. The one list behind it all is
// opcode_list.inc.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>

namespace Dovr3D {

enum class ShaderOpcode : uint32_t {
#define OPCODE(number, name, ...) name = number,
#include "dovr3d/runtime/il/opcode_list.inc"
#undef OPCODE
};

// An opcode is 9 bits wide and every table reaches that far, so that an opcode from outside needs
// no test. From the count on they are no instruction.
inline constexpr uint32_t kShaderOpcodeCount = static_cast<uint32_t>(ShaderOpcode::EndProgram) + 1;
inline constexpr uint32_t kShaderOpcodeSpace = 512;

// How an opcode reads the bits of a source.
enum class SourceDataType : uint8_t {
    None,
    Float,
    Signed,
    Unsigned, // also bit patterns, addresses and counts
    SignedShort,
    UnsignedShort,
    SignedByte,
    UnsignedByte,
    Double,
};

enum class OpcodeProperty : uint16_t {
    Compares = 0x1,     // the opcode token names a comparison
    Tests = 0x2,        // the opcode token says whether zero or non-zero passes
    Labelled = 0x4,     // a label number belongs to the instruction
    Streamed = 0x8,     // the number of an output stream does
    LoopFlag = 0x10,    // the loop flag does
    SourceCount = 0x20, // the instruction says itself how many sources it has
    FlowControl = 0x40,
    Samples = 0x80,      // one source is a sampler
    Predicable = 0x100,  // a short branch around the instruction may become a predicate
    SignedValue = 0x200, // source 0 is an address, source 1 a signed value
};

struct SOpcodeInfo {
    uint8_t destinationCount;
    uint8_t sourceCount; // 0 with OpcodeProperty::SourceCount
    SourceDataType sourceType;
    uint8_t minimumLevel; // lowest level of a shader that may use the opcode
    uint16_t properties;

    constexpr bool Has(OpcodeProperty property) const {
        return (properties & static_cast<uint16_t>(property)) != 0;
    }
};

inline constexpr std::array<SOpcodeInfo, kShaderOpcodeSpace> kOpcodeTable = [] {
    using enum SourceDataType;
    using enum OpcodeProperty;
    constexpr auto combine = [](std::initializer_list<OpcodeProperty> properties) {
        uint16_t bits = 0;
        for (OpcodeProperty property : properties)
            bits |= static_cast<uint16_t>(property);
        return bits;
    };
    std::array<SOpcodeInfo, kShaderOpcodeSpace> table{};
#define OPCODE(number, name, mnemonic, destinations, sources, type, level, ...) \
    table[number] = {destinations, sources, type, level, combine({__VA_ARGS__})};
#include "dovr3d/runtime/il/opcode_list.inc"
#undef OPCODE
    return table;
}();

constexpr const SOpcodeInfo& GetOpcodeInfo(ShaderOpcode opcode) {
    return kOpcodeTable[static_cast<uint32_t>(opcode) % kShaderOpcodeSpace];
}

constexpr bool HasComparisonFunction(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::Compares);
}
constexpr bool HasTestSelector(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::Tests);
}
constexpr bool HasLabelIndex(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::Labelled);
}
constexpr bool HasStreamIndex(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::Streamed);
}
constexpr bool HasLoopFlag(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::LoopFlag);
}
constexpr bool HasSourceCount(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::SourceCount);
}
constexpr bool IsFlowControlOpcode(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::FlowControl);
}
constexpr bool IsSampleOpcode(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::Samples);
}
constexpr bool IsPredicableOpcode(ShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(OpcodeProperty::Predicable);
}

// The type of one source. All sources of an opcode share it but for a few atomics.
constexpr SourceDataType GetSourceDataType(ShaderOpcode opcode, uint32_t source) {
    const SOpcodeInfo& info = GetOpcodeInfo(opcode);
    if (source == 0 || !info.Has(OpcodeProperty::SignedValue))
        return info.sourceType;
    return source == 1 ? SourceDataType::Signed : SourceDataType::None;
}

// The sources in which a sampling opcode takes its sampler and its resource; 0 for all others.
constexpr uint32_t GetSamplerSlot(ShaderOpcode opcode) {
    if (!IsSampleOpcode(opcode))
        return 0;
    const bool offsetsFirst =
        opcode == ShaderOpcode::GatherOffset || opcode == ShaderOpcode::GatherOffsetCompare;
    return offsetsFirst ? 3 : 2;
}
constexpr uint32_t GetResourceSlot(ShaderOpcode opcode) {
    return IsSampleOpcode(opcode) ? GetSamplerSlot(opcode) - 1 : 0;
}

// The mnemonic, or "" for what is no instruction.
const char* GetOpcodeName(ShaderOpcode opcode);

} // namespace Dovr3D
