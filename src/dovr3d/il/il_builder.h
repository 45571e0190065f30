// Writes the shader language, one line an instruction:
//
//   using enum EShaderOpcode;
//   CILBuilder il(*shader);
//   il.Emit(Sample, IL::Temporary(0), IL::Input(2), IL::Resource(0), IL::Sampler(0));
//   il.Emit(Multiply, IL::Output(0).Write("xyz").Saturate(), -IL::Temporary(0)["zyx"],
//       IL::Float(2));
//   il.Emit(IL::Comparing(IfCompare, EComparison::Less), IL::Temporary(0)["w"], IL::Float(0.5f));
//   return il.Finish();
//
// The builder declares the temporaries that it has seen; all else the caller declares. After the
// first failure it appends nothing more and keeps that result.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>

#include "dovr3d/il/shader_instruction.h"
#include "services/result.h"

namespace Dovr3D::IL {

constexpr uint32_t GetComponent(char letter) {
    return letter == 'w' ? 3 : letter - 'x';
}
// The write mask that the letters stand for, bit 0 for x: "xz" is 5.
constexpr uint32_t Mask(std::string_view letters) {
    uint32_t mask = 0;
    for (char letter : letters)
        mask |= 1u << GetComponent(letter);
    return mask;
}
// A short swizzle repeats its last letter.
constexpr uint32_t Swizzle(std::string_view letters) {
    uint32_t swizzle = 0;
    for (size_t i = 0; i < 4; ++i)
        swizzle |= GetComponent(letters[std::min(i, letters.size() - 1)]) << 2 * i;
    return swizzle;
}
// The one swizzle that does what `first` and then `second` do.
constexpr uint32_t ComposeSwizzles(uint32_t first, uint32_t second) {
    uint32_t swizzle = 0;
    for (uint32_t i = 0; i < 4; ++i)
        swizzle |= (first >> 2 * (second >> 2 * i & 3) & 3) << 2 * i;
    return swizzle;
}

// A register or an immediate. It serves as destination and as source; each takes what concerns it.
struct SOperand {
    ERegisterType type = ERegisterType::Null;
    uint32_t number = 0; // of an immediate: how many values it has, 1 or 4
    uint32_t writeMask = SDestinationToken::kAllComponents;
    uint32_t swizzle = SSourceToken::kIdentitySwizzle;
    bool isSaturated = false;
    bool isNegated = false;
    bool isAbsolute = false;
    bool hasOffset = false;
    uint32_t offset = 0;
    bool hasVertex = false;
    uint32_t vertex = 0;
    SSourceToken index{}; // its type is None when there is no index register
    std::array<uint32_t, 4> values{};

    constexpr SOperand Write(uint32_t mask) const { return With(&SOperand::writeMask, mask); }
    constexpr SOperand Write(std::string_view letters) const { return Write(Mask(letters)); }
    constexpr SOperand Saturate(bool on = true) const { return With(&SOperand::isSaturated, on); }

    // Swizzles what the operand's own swizzle gives.
    constexpr SOperand Select(uint32_t second) const {
        return With(&SOperand::swizzle, ComposeSwizzles(swizzle, second));
    }
    constexpr SOperand operator[](std::string_view letters) const {
        return Select(Swizzle(letters));
    }
    constexpr SOperand operator-() const { return With(&SOperand::isNegated, !isNegated); }
    constexpr SOperand Absolute() const {
        return With(&SOperand::isAbsolute, true).With(&SOperand::isNegated, false);
    }

    // Names an element of a constant buffer or an array.
    constexpr SOperand At(uint32_t element) const {
        return With(&SOperand::offset, element).With(&SOperand::hasOffset, true);
    }
    // Names the vertex that an input of a geometry shader belongs to.
    constexpr SOperand OfVertex(uint32_t which) const {
        return With(&SOperand::vertex, which).With(&SOperand::hasVertex, true);
    }
    // Adds an index register: the first component that the operand reads counts.
    constexpr SOperand IndexedBy(const SOperand& indexRegister) const {
        return With(&SOperand::index,
            SSourceToken(indexRegister.type, indexRegister.number, indexRegister["x"].swizzle));
    }

private:
    template <class Field>
    constexpr SOperand With(Field SOperand::*field, Field value) const {
        SOperand changed = *this;
        changed.*field = value;
        return changed;
    }
};

constexpr SOperand Register(ERegisterType type, uint32_t number) {
    return {.type = type, .number = number};
}
constexpr SOperand Temporary(uint32_t number) {
    return Register(ERegisterType::Temporary, number);
}
constexpr SOperand Input(uint32_t number) {
    return Register(ERegisterType::Input, number);
}
constexpr SOperand Output(uint32_t number) {
    return Register(ERegisterType::Output, number);
}
constexpr SOperand Sampler(uint32_t number) {
    return Register(ERegisterType::Sampler, number);
}
constexpr SOperand Resource(uint32_t number) {
    return Register(ERegisterType::Resource, number);
}
constexpr SOperand DirectConstant(uint32_t number) {
    return Register(ERegisterType::DirectConstant, number);
}
constexpr SOperand BufferConstant(uint32_t buffer, uint32_t element) {
    return Register(ERegisterType::ConstantBuffer, buffer).At(element);
}
constexpr SOperand Predicate(uint32_t number = 0) {
    return Register(ERegisterType::Predicate, number);
}

constexpr SOperand Integer(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    return {.type = ERegisterType::Immediate, .number = 4, .values = {x, y, z, w}};
}
constexpr SOperand Integer(uint32_t value) {
    return {.type = ERegisterType::Immediate, .number = 1, .values = {value, value, value, value}};
}
constexpr SOperand Float(float x, float y, float z, float w) {
    return Integer(std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y),
        std::bit_cast<uint32_t>(z), std::bit_cast<uint32_t>(w));
}
constexpr SOperand Float(float value) {
    return Integer(std::bit_cast<uint32_t>(value));
}

constexpr SOpcodeToken Comparing(SOpcodeToken token, EComparison comparison) {
    token.SetComparison(comparison);
    return token;
}
constexpr SOpcodeToken Testing(SOpcodeToken token, ETestSelector selector) {
    token.SetTestSelector(selector);
    return token;
}

// Destinations first, as many as the opcode has, then the sources.
void FillInstruction(
    CShaderInstruction& instruction, SOpcodeToken token, std::span<const SOperand> operands);
void SetPredicate(CShaderInstruction& instruction, const SOperand& predicate);

} // namespace Dovr3D::IL

namespace Dovr3D {

// `Shader` is CShader or one of its stages.
template <class Shader>
class CILBuilder {
public:
    explicit CILBuilder(Shader& shader) : shader_(shader) {}

    template <class... Operands>
    void Emit(SOpcodeToken token, const Operands&... operands) {
        const std::array<IL::SOperand, sizeof...(operands)> list{operands...};
        Append(Prepare(token, list));
    }

    // For an instruction with a predicate, a label or texel offsets: the caller adds them to the
    // builder's one record and appends it.
    CShaderInstruction& Prepare(SOpcodeToken token, std::span<const IL::SOperand> operands) {
        for (const IL::SOperand& operand : operands) {
            if (operand.type == ERegisterType::Temporary)
                temporaryCount_ = std::max(temporaryCount_, operand.number + 1);
            if (operand.index.GetType() == ERegisterType::Temporary)
                temporaryCount_ = std::max(temporaryCount_, operand.index.number + 1);
        }
        IL::FillInstruction(instruction_, token, operands);
        return instruction_;
    }
    void Append(CShaderInstruction& instruction) {
        if (Succeeded(result_))
            result_ = shader_.AppendInstruction(instruction);
    }

    void Fail(uint32_t result) {
        if (Succeeded(result_))
            result_ = result;
    }
    uint32_t GetResult() const { return result_; }

    // Ends the program.
    uint32_t Finish() {
        Emit(EShaderOpcode::EndProgram);
        if (temporaryCount_)
            shader_.DeclareTemporaryCount(temporaryCount_);
        return Succeeded(result_) ? shader_.PrepareDeclarations() : result_;
    }

private:
    Shader& shader_;
    CShaderInstruction instruction_;
    uint32_t temporaryCount_ = 0;
    uint32_t result_ = kSuccess;
};

} // namespace Dovr3D
