// Choices that are the same for a seed wherever the tests run.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <random>
#include <string>

namespace shader_model {

class CChance {
public:
    explicit CChance(uint32_t seed) : engine_(seed) {}

    uint32_t Below(uint32_t count) { return engine_() % count; }
    int Between(int least, int greatest) {
        return least + static_cast<int>(Below(greatest - least + 1));
    }
    bool OneIn(uint32_t count) { return Below(count) == 0; }
    std::string OneOf(std::initializer_list<const char*> words) {
        return words.begin()[Below(words.size())];
    }
    // "r3" for ("r", 4), or a lower one.
    std::string Register(const char* letter, uint32_t count, uint32_t first = 0) {
        return letter + std::to_string(first + Below(count));
    }

private:
    std::mt19937 engine_;
};

// Braces, unlike a sum of strings, fix the order in which the choices are made.
inline std::string Text(std::initializer_list<std::string> parts) {
    std::string text;
    for (const std::string& part : parts)
        text += part;
    return text;
}

} // namespace shader_model
