// Inside the stand-in: text as names are made of it.
#pragma once

#include <string>
#include <string_view>

namespace sim {

// From the system's code page.
std::u16string WideText(std::string_view text);

template <class Character>
constexpr Character LowerCase(Character character) {
    return character >= 'A' && character <= 'Z' ? static_cast<Character>(character + ('a' - 'A'))
                                                : character;
}

bool EqualWithoutCase(std::string_view a, std::string_view b);

} // namespace sim
