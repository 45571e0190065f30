// Text in a buffer of fixed size, for paths and names where nothing may be allocated.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// The text of a field of fixed size, which need not be terminated.
template <class Character, size_t size>
constexpr std::basic_string_view<Character> FieldText(const Character (&field)[size]) {
    const std::basic_string_view<Character> whole(field, size);
    return whole.substr(0, whole.find(Character{}));
}

// Holds up to capacity - 1 characters and a terminator. What doesn't fit is left out, and IsWhole
// tells of it: half a path leads to another file.
template <class Character, size_t capacity>
class CBoundedText {
public:
    using View = std::basic_string_view<Character>;

    constexpr CBoundedText& operator+=(View text) {
        const size_t room = capacity - 1 - length_;
        isWhole_ &= text.size() <= room;
        for (const Character character : text.substr(0, room))
            text_[length_++] = character;
        text_[length_] = {};
        return *this;
    }

    constexpr CBoundedText& operator+=(uint32_t number) {
        Character digits[10];
        size_t first = std::size(digits);
        do {
            digits[--first] = static_cast<Character>('0' + number % 10);
            number /= 10;
        } while (number);
        return *this += View(digits + first, std::size(digits) - first);
    }

    constexpr void Clear() { *this = {}; }

    constexpr const Character* Terminated() const { return text_; }
    constexpr View GetView() const { return {text_, length_}; }
    constexpr bool IsWhole() const { return isWhole_; }

private:
    Character text_[capacity] = {};
    size_t length_ = 0;
    bool isWhole_ = true;
};
