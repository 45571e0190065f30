#include "platform/text.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "platform/errors.h"
#include "simulator/system/text.h"

namespace sim {

namespace {

// The characters of the 32 bytes in which code page 1252 differs from Latin-1. The five bytes that
// have no character keep their number.
constexpr unsigned char kFirstSpecial = 0x80;
constexpr char16_t kSpecials[32] = {0x20AC, 0x81, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
    0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D, 0x017D, 0x8F, 0x90, 0x2018, 0x2019, 0x201C,
    0x201D, 0x2022, 0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D, 0x017E, 0x0178};

char16_t Widen(char character) {
    const auto byte = static_cast<unsigned char>(character);
    const bool special = byte >= kFirstSpecial && byte < kFirstSpecial + std::size(kSpecials);
    return special ? kSpecials[byte - kFirstSpecial] : char16_t{byte};
}

} // namespace

std::u16string WideText(std::string_view text) {
    std::u16string wide(text.size(), u'\0');
    std::ranges::transform(text, wide.begin(), Widen);
    return wide;
}

} // namespace sim

int MultiByteToWideChar(
    UINT codePage, DWORD, const char* text, int length, char16_t* wideText, int capacity) noexcept {
    if (codePage != CP_ACP || !text || length < -1 || length == 0 || capacity < 0 ||
        (capacity > 0 && !wideText)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    const size_t needed = length == -1 ? std::strlen(text) + 1 : static_cast<size_t>(length);
    if (needed > INT_MAX) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    if (capacity == 0)
        return static_cast<int>(needed);
    // When the converted text is too long for the buffer, as much as fits is written.
    const size_t written = std::min(needed, static_cast<size_t>(capacity));
    std::transform(text, text + written, wideText, sim::Widen);
    if (written < needed) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }
    return static_cast<int>(needed);
}
