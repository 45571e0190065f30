// How generation 7 shares its URB, the memory through which vertices pass from stage to stage, and
// the room for push constants in front of it. Arithmetic only.
#pragma once

#include <array>
#include <cstdint>

namespace Dovr3D {

// The stages that write URB entries, in the order in which their parts follow each other.
enum EUrbStage : uint32_t { kVertexUrb, kHullUrb, kDomainUrb, kGeometryUrb, kUrbStageCount };

inline constexpr uint32_t kUrbRowSize = 64;
// A stage's part of the URB begins at a multiple of this size.
inline constexpr uint32_t kUrbBlockSize = 0x2000;

struct SUrbStageRequest {
    bool isPresent = false;
    uint32_t entrySize = 1; // in rows
    uint32_t minEntryCount = 0;
    uint32_t maxEntryCount = 0;
};

struct SUrbRequest {
    uint32_t urbSize = 0;
    // Rows at the end of the URB that are no stage's entries.
    uint32_t tailRows = 0;
    std::array<SUrbStageRequest, kUrbStageCount> stages;
};

struct SUrbPart {
    uint32_t entryCount = 0;
    uint32_t startBlock = 0;
};

std::array<SUrbPart, kUrbStageCount> PartitionUrb(const SUrbRequest& request);

// A stage's room for push constants, in KiB.
struct SPushSpace {
    uint32_t start = 0;
    uint32_t size = 0;

    bool operator==(const SPushSpace&) const = default;
};

// The room of the stage that comes at `position` among the 1 to 5 stages that push constants.
SPushSpace GetPushSpace(uint32_t stageCount, uint32_t position);

} // namespace Dovr3D
