// A set of the enumerators of one enumeration, which ends with `Count`. A set that is written out
// in the code costs nothing: asking for it is an AND or two.
#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>

namespace Dovr3D {

template <typename Enum>
class CFlagSet {
public:
    static constexpr uint32_t kCount = static_cast<uint32_t>(Enum::Count);

    constexpr CFlagSet() = default;
    constexpr CFlagSet(std::initializer_list<Enum> flags) {
        for (const Enum flag : flags)
            Add(flag);
    }
    // `count` enumerators from `first` on.
    static constexpr CFlagSet Range(Enum first, uint32_t count) {
        CFlagSet set;
        for (uint32_t index = 0; index < count; ++index)
            set.Add(static_cast<Enum>(static_cast<uint32_t>(first) + index));
        return set;
    }
    // The enumerators from `first` to `last`, both included.
    static constexpr CFlagSet Between(Enum first, Enum last) {
        return Range(first, static_cast<uint32_t>(last) - static_cast<uint32_t>(first) + 1);
    }
    static consteval CFlagSet All() { return Range(Enum{}, kCount); }

    constexpr bool Has(Enum flag) const { return words_[WordOf(flag)] & BitOf(flag); }
    template <typename... More>
    [[gnu::always_inline]] constexpr bool HasAny(Enum flag, More... more) const {
        return (Has(flag) || ... || Has(more));
    }
    [[gnu::always_inline]] constexpr bool HasAny(const CFlagSet& other) const {
        return !(*this & other).IsEmpty();
    }
    constexpr bool IsEmpty() const {
        uint64_t any = 0;
        for (const uint64_t word : words_)
            any |= word;
        return !any;
    }

    template <typename... More>
    constexpr void Add(Enum flag, More... more) {
        words_[WordOf(flag)] |= BitOf(flag);
        (Add(more), ...);
    }
    constexpr void Add(const CFlagSet& other) { *this = *this | other; }
    constexpr void Remove(Enum flag) { words_[WordOf(flag)] &= ~BitOf(flag); }
    constexpr void Remove(const CFlagSet& other) {
        for (uint32_t index = 0; index < kWordCount; ++index)
            words_[index] &= ~other.words_[index];
    }
    constexpr void Clear() { *this = {}; }

    friend constexpr CFlagSet operator|(CFlagSet left, const CFlagSet& right) {
        for (uint32_t index = 0; index < kWordCount; ++index)
            left.words_[index] |= right.words_[index];
        return left;
    }
    friend constexpr CFlagSet operator&(CFlagSet left, const CFlagSet& right) {
        for (uint32_t index = 0; index < kWordCount; ++index)
            left.words_[index] &= right.words_[index];
        return left;
    }
    constexpr bool operator==(const CFlagSet&) const = default;

    // Visits the members in rising order.
    template <typename Visitor>
    void ForEach(Visitor visit) const {
        for (uint32_t index = 0; index < kWordCount; ++index)
            for (uint64_t rest = words_[index]; rest; rest &= rest - 1)
                visit(static_cast<Enum>(index * 64 + std::countr_zero(rest)));
    }

private:
    static constexpr uint32_t kWordCount = (kCount + 63) / 64;

    static constexpr uint32_t WordOf(Enum flag) { return static_cast<uint32_t>(flag) / 64; }
    static constexpr uint64_t BitOf(Enum flag) {
        return uint64_t{1} << static_cast<uint32_t>(flag) % 64;
    }

    uint64_t words_[kWordCount] = {};
};

} // namespace Dovr3D
