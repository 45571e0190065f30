#include "media/decode/kernel_device/thread_space.h"

#include <algorithm>

#include "dovr3d/base/rounding.h"

namespace Media {

using enum EDependencyPattern;

namespace {

// The offset to a neighbour, as the scoreboard takes it.
constexpr uint32_t Delta(int32_t x, int32_t y) {
    return (x & 0xF) | (y & 0xF) << 4;
}

constexpr uint32_t Pair(int32_t first, int32_t second) {
    return uint16_t(first) | uint32_t{uint16_t(second)} << 16;
}

// The outer loop steps from line to line of threads, the inner along one.
struct SLocalWalk {
    int32_t lastLine;
    uint32_t end;
    uint32_t outerStep;
    uint32_t innerStep;
};

SLocalWalk GetLocalWalk(EDependencyPattern pattern, int32_t width, int32_t height) {
    switch (pattern) {
    case LeftAndAbove:
        return {width + height - 2, Pair(0, 0), Pair(1, 0), Pair(-1, 1)};
    case LeftAndAboveRight:
        return {2 * (height - 1) + width - 1, Pair(0, 0), Pair(1, 0), Pair(-2, 1)};
    case Left:
        return {width - 1, Pair(0, height - 1), Pair(1, 0), Pair(0, 1)};
    default:
        return {height - 1, Pair(width - 1, 0), Pair(0, 1), Pair(1, 0)};
    }
}

} // namespace

SScoreboard GetScoreboard(EDependencyPattern pattern) {
    switch (pattern) {
    case LeftAndAbove:
        return {.isEnabled = true, .mask = 3, .deltas = {Delta(-1, 0) | Delta(0, -1) << 8}};
    case LeftAndAboveRight:
        return {.isEnabled = true, .mask = 3, .deltas = {Delta(-1, 0) | Delta(1, -1) << 8}};
    case Left:
        return {.isEnabled = true, .mask = 1, .deltas = {Delta(-1, 0)}};
    case Above:
        return {.isEnabled = true, .mask = 1, .deltas = {Delta(0, -1)}};
    default:
        return {};
    }
}

std::optional<WalkerLoops> GetWalkerLoops(const STaskRequest& task, uint32_t threadCount) {
    constexpr uint32_t kLongestRow = 511;
    constexpr uint32_t kLargestExtent = 16384;
    uint32_t width = task.width;
    uint32_t height = task.height;
    const bool walksByRows = task.pattern == None || task.pattern >= Above;
    if (walksByRows && width == threadCount && height == 1) {
        width = std::min(threadCount, kLongestRow);
        height = Dovr3D::DivideRoundingUp(threadCount, kLongestRow);
    }
    if (width == 0 || height == 0 || std::max(width, height) > kLargestExtent)
        return std::nullopt;
    const SLocalWalk local = GetLocalWalk(task.pattern, width, height);
    const uint32_t size = Pair(width, height);
    // The whole space is one block of the global loops.
    return WalkerLoops{Pair(local.lastLine, 1), size, Pair(0, 0), local.end, local.outerStep,
        local.innerStep, size, Pair(0, 0), Pair(width, 0), Pair(0, height)};
}

} // namespace Media
