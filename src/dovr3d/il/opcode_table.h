// The opcodes of the shader language and what each of them says about its instruction: how many
// operands there are, what type the sources have, which words follow. The one list behind it all is
// opcode_list.inc.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>

namespace Dovr3D {

enum class EShaderOpcode : uint32_t {
#define OPCODE(number, name, ...) name = number,
#include "dovr3d/il/opcode_list.inc"
#undef OPCODE
};

// An opcode is 9 bits wide and every table reaches that far, so that an opcode from outside needs
// no test. Numbers from kShaderOpcodeCount on stand for no instruction.
inline constexpr uint32_t kShaderOpcodeCount = static_cast<uint32_t>(EShaderOpcode::EndProgram) + 1;
inline constexpr uint32_t kShaderOpcodeSpace = 512;

// How an opcode reads the bits of a source.
enum class ESourceDataType : uint8_t {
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

enum class EOpcodeProperty : uint16_t {
    Compares = 0x1,     // the opcode token names a comparison
    Tests = 0x2,        // the opcode token says whether zero or non-zero passes
    Labelled = 0x4,     // a label number belongs to the instruction
    Streamed = 0x8,     // the number of an output stream belongs to it
    LoopFlag = 0x10,    // the loop flag belongs to it
    SourceCount = 0x20, // the instruction says itself how many sources it has
    FlowControl = 0x40,
    Samples = 0x80,      // one source is a sampler
    Predicable = 0x100,  // a short branch around the instruction may become a predicate
    SignedValue = 0x200, // source 0 is an address, source 1 a signed value
};

struct SOpcodeInfo {
    uint8_t destinationCount;
    uint8_t sourceCount; // 0 with EOpcodeProperty::SourceCount
    ESourceDataType sourceType;
    uint8_t minimumLevel; // lowest level of a shader that may use the opcode
    uint16_t properties;

    constexpr bool Has(EOpcodeProperty property) const {
        return (properties & static_cast<uint16_t>(property)) != 0;
    }
};

inline constexpr std::array<SOpcodeInfo, kShaderOpcodeSpace> kOpcodeTable = [] {
    using enum ESourceDataType;
    using enum EOpcodeProperty;
    constexpr auto combine = [](std::initializer_list<EOpcodeProperty> properties) {
        uint16_t bits = 0;
        for (EOpcodeProperty property : properties)
            bits |= static_cast<uint16_t>(property);
        return bits;
    };
    std::array<SOpcodeInfo, kShaderOpcodeSpace> table{};
#define OPCODE(number, name, mnemonic, destinations, sources, type, level, ...) \
    table[number] = {destinations, sources, type, level, combine({__VA_ARGS__})};
#include "dovr3d/il/opcode_list.inc"
#undef OPCODE
    return table;
}();

constexpr const SOpcodeInfo& GetOpcodeInfo(EShaderOpcode opcode) {
    return kOpcodeTable[static_cast<uint32_t>(opcode) % kShaderOpcodeSpace];
}

constexpr bool HasComparisonFunction(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::Compares);
}
constexpr bool HasTestSelector(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::Tests);
}
constexpr bool HasLabelIndex(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::Labelled);
}
constexpr bool HasStreamIndex(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::Streamed);
}
constexpr bool HasLoopFlag(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::LoopFlag);
}
constexpr bool HasSourceCount(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::SourceCount);
}
constexpr bool IsFlowControlOpcode(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::FlowControl);
}
constexpr bool IsSampleOpcode(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::Samples);
}
constexpr bool IsPredicableOpcode(EShaderOpcode opcode) {
    return GetOpcodeInfo(opcode).Has(EOpcodeProperty::Predicable);
}

// The type of one source. All sources of an opcode share it but for a few atomics.
constexpr ESourceDataType GetSourceDataType(EShaderOpcode opcode, uint32_t source) {
    const SOpcodeInfo& info = GetOpcodeInfo(opcode);
    if (source == 0 || !info.Has(EOpcodeProperty::SignedValue))
        return info.sourceType;
    return source == 1 ? ESourceDataType::Signed : ESourceDataType::None;
}

// The sources in which a sampling opcode takes its sampler and its resource; 0 for all others.
constexpr uint32_t GetSamplerSlot(EShaderOpcode opcode) {
    if (!IsSampleOpcode(opcode))
        return 0;
    const bool offsetsFirst =
        opcode == EShaderOpcode::GatherOffset || opcode == EShaderOpcode::GatherOffsetCompare;
    return offsetsFirst ? 3 : 2;
}
constexpr uint32_t GetResourceSlot(EShaderOpcode opcode) {
    return IsSampleOpcode(opcode) ? GetSamplerSlot(opcode) - 1 : 0;
}

} // namespace Dovr3D
