// The first bytes of every media batch, which the kernel-mode driver reads before it schedules it.
#pragma once

#include "commands/field.h"
#include "services/build_number.h"

namespace V6HDL {

enum class EWorkload : uint32_t {
    Decode = 3,
    VideoProcessing = 4,
    HighDefinitionProcessing = 5,
    Encode = 6,
    Composition = 11,
};

// Tells whose work a batch is. The device keeps one, and each header carries a copy.
struct MediaWorkloadTag {
    uint16_t tag = 0;
    uint8_t pictureCount = 0;
    uint8_t submissionCount = 0;

    // Names the family to which the work belongs, and a value of 12 bits whose meaning depends on
    // the family.
    void Set(EWorkload family, uint32_t value) {
        tag = static_cast<uint32_t>(family) << 12 | (value & 0xFFF);
    }
    EWorkload GetFamily() const { return EWorkload{uint32_t{tag} >> 12}; }
    void BeginPicture() {
        ++pictureCount;
        submissionCount = 0;
    }
};
static_assert(sizeof(MediaWorkloadTag) == 4);

struct MediaCommandBufferHeader : Record<4> {
    static constexpr uint32_t kHeader = 0x00010000 | kDriverBuildNumber;
    // Says that the header has the size of the batch's tail twice, as the adapters of one product
    // want it.
    static constexpr Flag kRepeatsTail{0, 20};
    static constexpr Field<> kTailKiB{1, 9, 0};
    static constexpr Field<> kRepeatedTailKiB{1, 19, 10};
    static constexpr Flag kLargePicture{2, 13};
    static constexpr Flag kMediaReset{2, 15};
    static constexpr Flag kThirdFlag{2, 17};
    static constexpr Word<> kWorkloadTag{3};

    constexpr MediaCommandBufferHeader() { words[0] = kHeader; }
};
static_assert(sizeof(MediaCommandBufferHeader) == 16);

} // namespace V6HDL
