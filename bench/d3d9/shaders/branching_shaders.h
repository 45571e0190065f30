// Shaders with more branches than those of games, as a web page may bring them. They keep eight
// temporaries in use and read nearly all constants.
#pragma once

#include <algorithm>
#include <cstdint>
#include <sstream>
#include <string>
#include <string_view>

#include "game_shaders.h"

namespace branching_shaders {

class CWriter {
public:
    CWriter() {
        text_ << game_shaders::Declarations();
        for (uint32_t i = 0; i < kTemporaries; ++i)
            text_ << "mov r" << i << ", v" << i << '\n';
    }

    // Writes the lines with temporaries and a component of this branch in place of A, B and ?, and
    // the next constant in place of each #.
    void Add(uint32_t branch, std::string_view lines) {
        for (const char letter : lines) {
            if (letter == 'A')
                text_ << 'r' << branch * 5 % kTemporaries;
            else if (letter == 'B')
                text_ << 'r' << branch * 3 / kTemporaries % kTemporaries;
            else if (letter == '?')
                text_ << "xyzw"[branch % 4];
            else if (letter == '#')
                text_ << 'c' << constant_++ % kConstants;
            else
                text_ << letter;
        }
    }
    std::string Finish() {
        for (uint32_t i = 1; i < kTemporaries; ++i)
            text_ << "add r0, r0, r" << i << '\n';
        text_ << "mov oC0, r0\n";
        return text_.str();
    }

private:
    static constexpr uint32_t kTemporaries = 8;
    static constexpr uint32_t kConstants = 200;

    std::ostringstream text_;
    uint32_t constant_ = 0;
};

inline std::string WriteSideBySide(uint32_t branches) {
    CWriter writer;
    for (uint32_t i = 0; i < branches; ++i)
        writer.Add(i, "if_lt A.?, #.x\nadd B, A, #\nelse\nadd A, B, #\nendif\n");
    return writer.Finish();
}

inline std::string WriteNested(uint32_t branches) {
    constexpr uint32_t kDeepest = 20;
    CWriter writer;
    for (uint32_t first = 0; first < branches; first += kDeepest) {
        const uint32_t end = std::min(first + kDeepest, branches);
        for (uint32_t i = first; i < end; ++i)
            writer.Add(i, "if_lt A.?, #.x\nmad B, A, #, B\n");
        for (uint32_t i = first; i < end; ++i)
            writer.Add(i, "endif\n");
    }
    return writer.Finish();
}

inline std::string WriteBreaks(uint32_t breaks) {
    CWriter writer;
    writer.Add(0, "rep i0\n");
    for (uint32_t i = 0; i < breaks; ++i)
        writer.Add(i, "mad B, A, #, B\nbreak_lt A.?, #.x\n");
    writer.Add(0, "endrep\n");
    return writer.Finish();
}

} // namespace branching_shaders
