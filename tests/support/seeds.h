// Which random cases a test tries: its usual number, or what TESK_SEEDS in the environment says.
// "5000" stands for the first 5000 of them, "2583-2584" for the one with seed 2583.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <ranges>

inline auto GetSeeds(uint32_t usualCount) {
    uint32_t first = 0;
    uint32_t end = usualCount;
    if (const char* text = std::getenv("TESK_SEEDS")) {
        char* rest = nullptr;
        end = static_cast<uint32_t>(std::strtoul(text, &rest, 10));
        if (*rest == '-') {
            first = end;
            end = static_cast<uint32_t>(std::strtoul(rest + 1, nullptr, 10));
        }
    }
    return std::views::iota(first, end < first ? first : end);
}
