// How many random cases a test tries. The environment may ask for more of them, or for the one that
// failed: "5000" stands for the first 5000 seeds, "2583-2584" for those from 2583 on.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <ranges>

inline auto GetSeeds(const char* variable, uint32_t usualCount) {
    uint32_t first = 0;
    uint32_t end = usualCount;
    if (const char* text = std::getenv(variable)) {
        char* rest = nullptr;
        end = static_cast<uint32_t>(std::strtoul(text, &rest, 10));
        if (*rest == '-') {
            first = end;
            end = static_cast<uint32_t>(std::strtoul(rest + 1, nullptr, 10));
        }
    }
    return std::views::iota(first, end < first ? first : end);
}
