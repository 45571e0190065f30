// Reads the addresses in the command PipeBuffers, which has two forms. An absent buffer has address
// 0.
#pragma once

#include "simulator/gpu/bits.h"
#include "simulator/media/video_reader.h"

namespace sim {

class CPipeBuffers {
public:
    static constexpr uint32_t kReferences = 16;

    explicit CPipeBuffers(const SVideoCommand& command)
        : command_(command), isWide_(command.words.size() == kWideSize) {}

    uint32_t BeforeDeblocking() const { return At(1, 1); }
    uint32_t AfterDeblocking() const { return At(2, 4); }
    uint32_t PictureToEncode() const { return At(3, 7); }
    // The buffers with a status of each macroblock: the one that this pass writes for the next, and
    // the one that it reads.
    uint32_t WrittenStatus() const { return At(4, 10); }
    uint32_t ReadStatus() const { return At(23, 52); }
    uint32_t Reference(uint32_t store) const { return At(7 + store, 19 + 2 * store); }

private:
    static constexpr size_t kWideSize = 58;

    uint32_t At(uint32_t word, uint32_t wideWord) const {
        return Above(command_[isWide_ ? wideWord : word], 6);
    }

    const SVideoCommand& command_;
    const bool isWide_;
};

} // namespace sim
