// Writes blocks of a shader's text from patterns by chance. In a pattern D stands for a
// destination, S for a source, X for one of its components, L for the counter of a loop, B for a
// block of further statements and F for the number of a function. Destinations and sources are r0
// to r5.
#pragma once

#include <cctype>
#include <cstdint>
#include <random>
#include <span>
#include <string>
#include <string_view>

namespace il_text {

struct SStatementLimits {
    uint32_t deepest = 2;
    // Of the counters, which each function has for itself.
    uint32_t firstCounter = 0;
    uint32_t functions = 0;
};

class CRandomStatements {
public:
    CRandomStatements(
        std::span<const char* const> patterns, const SStatementLimits& limits, uint32_t seed)
        : patterns_(patterns), limits_(limits), random_(seed) {}

    uint32_t Below(size_t count) { return uint32_t(random_() % count); }
    // Functions call only those behind them. The main one is 0.
    void BeginFunction(uint32_t function) { function_ = function; }

    std::string WriteBlock(uint32_t count, uint32_t depth = 0) {
        std::string text;
        while (count) {
            const std::string_view pattern = patterns_[Below(patterns_.size())];
            if ((depth == limits_.deepest && pattern.find('B') != pattern.npos) ||
                (function_ == limits_.functions && pattern.find('F') != pattern.npos))
                continue;
            for (const char letter : pattern) {
                if (letter == 'B')
                    text += WriteBlock(1 + Below(3), depth + 1);
                else
                    text +=
                        std::isupper(letter) ? WriteOperand(letter, depth) : std::string{letter};
            }
            text += '\n';
            --count;
        }
        return text;
    }

private:
    std::string WriteOperand(char kind, uint32_t depth) {
        if (kind == 'L')
            return "r" + std::to_string(limits_.firstCounter + function_ * limits_.deepest + depth);
        if (kind == 'F')
            return std::to_string(function_ + 1 + Below(limits_.functions - function_));
        std::string text = "r" + std::to_string(Below(6)) + ".";
        const uint32_t mask = 1 + Below(15);
        for (uint32_t c = 0; c < (kind == 'X' ? 1u : 4u); ++c) {
            if (kind != 'D' || mask >> c & 1)
                text += "xyzw"[kind == 'D' ? c : Below(4)];
        }
        return text;
    }

    const std::span<const char* const> patterns_;
    const SStatementLimits limits_;
    std::mt19937 random_;
    uint32_t function_ = 0;
};

} // namespace il_text
