// What a deinterlacer would measure of film that was spread over fields.
#pragma once

#include <array>
#include <cstdint>
#include <numeric>
#include <vector>

class CTelecine {
public:
    // The film's pictures that its fields show.
    struct SFrame {
        bool IsCombed() const { return top != bottom; }

        int top = -1;
        int bottom = -1;
    };

    // Each picture lasts so many fields, round and round. {1} is video.
    CTelecine(std::vector<int> fieldCounts, bool isBottomFirst)
        : counts_(std::move(fieldCounts)), isBottomFirst_(isBottomFirst) {}

    SFrame GetFrame(int number) const {
        if (number < 0)
            return {};
        const int first = GetPicture(2 * number), second = GetPicture(2 * number + 1);
        return isBottomFirst_ ? SFrame{second, first} : SFrame{first, second};
    }
    // The registers after a frame that has `before` as its reference.
    static std::array<uint32_t, 13> Measure(const SFrame& frame, const SFrame& before) {
        const auto differ = [](int a, int b) { return a == b ? 3000u : 400000u; };
        return {differ(frame.top, before.top), differ(frame.bottom, before.bottom),
            differ(frame.top, frame.bottom), differ(frame.top, before.bottom),
            differ(frame.bottom, before.top), differ(frame.top, frame.bottom), 0, 1000,
            frame.IsCombed() ? 900u : 0u, 900, 900};
    }

    // Those of the next frame.
    std::array<uint32_t, 13> Next() {
        ++last_;
        return Measure(GetFrame(last_), GetFrame(last_ - 1));
    }
    // Whether the fields of the last frame are of two pictures.
    bool IsCombed() const { return GetFrame(last_).IsCombed(); }

private:
    int GetPicture(int field) const {
        const int round = std::accumulate(counts_.begin(), counts_.end(), 0);
        int picture = field / round * int(counts_.size());
        int place = field % round;
        for (const int count : counts_) {
            if (place < count)
                break;
            place -= count;
            ++picture;
        }
        return picture;
    }

    std::vector<int> counts_;
    bool isBottomFirst_;
    int last_ = -1;
};
