// Inside the host: converts and compares names.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace sim {

// Converts text from the system's code page.
std::u16string WideText(std::string_view text);

template <class Character>
constexpr Character LowerCase(Character character) {
    return character >= 'A' && character <= 'Z' ? static_cast<Character>(character + ('a' - 'A'))
                                                : character;
}

constexpr bool EqualWithoutCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, LowerCase<char>, LowerCase<char>);
}

} // namespace sim
