// Which channels of a thread run, and at which instruction the others wait.
//
// The thread has one place where it executes, each channel one of its own. Channels that a branch
// sends elsewhere wait there until the thread comes by.
#pragma once

#include <array>
#include <cstdint>

namespace eu {

class CChannels {
public:
    void Start(uint32_t running) {
        running_ = running;
        waiting_ = 0;
    }

    uint32_t GetRunning() const { return running_; }
    uint32_t GetWaiting() const { return waiting_; }

    // Wakes the channels that wait at the instruction which the thread has reached.
    void Arrive(size_t instruction) {
        if (waiting_) {
            const uint32_t woken = GetWaitingAt(instruction);
            waiting_ &= ~woken;
            running_ |= woken;
        }
    }

    void Park(uint32_t channels, size_t instruction) {
        running_ &= ~channels;
        waiting_ |= channels;
        for (size_t channel = 0; channel < place_.size(); ++channel) {
            if (channels >> channel & 1) {
                place_[channel] = instruction;
            }
        }
    }

    uint32_t GetWaitingAt(size_t instruction) const {
        uint32_t found = 0;
        for (size_t channel = 0; channel < place_.size(); ++channel) {
            found |= uint32_t{place_[channel] == instruction} << channel;
        }
        return found & waiting_;
    }

private:
    uint32_t running_ = 0;
    uint32_t waiting_ = 0;
    std::array<size_t, 32> place_{};
};

} // namespace eu
