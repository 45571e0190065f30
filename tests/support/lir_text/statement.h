// One line of the text form, taken apart. kernel.h explains the form.
#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace lir_text {

// what() tells the line and the mistake.
class CSyntaxError : public std::runtime_error {
    using runtime_error::runtime_error;
};

struct SOperand {
    enum class EKind { Nothing, Register, Flag, Immediate, ConstantBuffer, Resource };

    EKind kind = EKind::Nothing;
    // r10 alone names the first of as many as the instruction takes; r10-r12 and {r10 r15} name
    // all.
    std::vector<uint32_t> registers;
    bool namesAll = false;
    uint32_t value = 0;     // of an immediate; the number of a buffer
    bool isNegated = false; // of a flag: inverted
    bool isAbsolute = false;
    std::string components;          // letters behind the point
    std::optional<uint32_t> element; // r10[3]

    bool IsRegister() const { return kind == EKind::Register || kind == EKind::Flag; }
};

struct SStatement {
    std::string text;
    std::string word; // the opcode, or one of the words in small letters
    std::vector<std::string> suffixes;
    std::optional<SOperand> predicate;
    std::vector<SOperand> destinations;
    std::vector<SOperand> sources;
    std::vector<SOperand> oldValues; // behind a |
};

[[noreturn]] void Fail(const SStatement& statement, const std::string& mistake);

// The lines that stand under one heading.
struct SFunction {
    enum class EKind { Main, Subroutine, InterfaceBody };

    EKind kind = EKind::Main;
    uint32_t number = 0;
    std::vector<SStatement> statements;
};

// The main program first.
std::vector<SFunction> ParseText(std::string_view text);

// Two bits a component; a short swizzle repeats its last letter.
uint8_t GetSwizzle(std::string_view components);
uint8_t GetMask(std::string_view components);
std::string PrintSwizzle(uint8_t swizzle);
std::string PrintMask(uint8_t mask);

} // namespace lir_text
