// What a deinterlacer would measure of film that was spread over fields.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

class CTelecine {
public:
    // Each picture lasts so many fields, round and round. {1} is video.
    CTelecine(std::vector<int> fieldCounts, bool isBottomFirst)
        : counts_(std::move(fieldCounts)), isBottomFirst_(isBottomFirst) {}

    // The registers of the next frame.
    std::array<uint32_t, 13> Next() {
        const int oldTop = top_, oldBottom = bottom_;
        (isBottomFirst_ ? bottom_ : top_) = NextField();
        (isBottomFirst_ ? top_ : bottom_) = NextField();
        const auto differ = [](int a, int b) { return a == b ? 3000u : 400000u; };
        const uint32_t combed = IsCombed() ? 900 : 0;
        return {differ(top_, oldTop), differ(bottom_, oldBottom), differ(top_, bottom_),
            differ(top_, oldBottom), differ(bottom_, oldTop), differ(top_, bottom_), 0, 1000,
            combed, 900, 900};
    }
    // Whether the fields of the last frame are of two pictures.
    bool IsCombed() const { return top_ != bottom_; }

private:
    int NextField() {
        if (shown_++ == counts_[picture_ % counts_.size()]) {
            ++picture_;
            shown_ = 1;
        }
        return picture_;
    }

    std::vector<int> counts_;
    bool isBottomFirst_;
    int picture_ = 0, shown_ = 0, top_ = -1, bottom_ = -1;
};
