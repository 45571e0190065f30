// What coded pictures leave in memory for later ones, such as motion vectors. How the engine lays
// that out is its own affair. Here a picture marks the memory with its number, line by line, and
// whoever reads it learns which picture it was, or is refused: nothing was left there, or another
// picture has overwritten some of it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "simulator/gpu/memory.h"

namespace sim {

// The base of what is remembered of a picture. Each codec adds what its later pictures need to
// know.
struct SCodedPicture {
    virtual ~SCodedPicture() = default;
};

class CLeftData {
public:
    void Leave(const SRegion& memory, uint32_t size, std::shared_ptr<const SCodedPicture> picture);

    // Answers the picture that has left its data in this memory. Throws eu::CRefusal if nothing was
    // left, or if another picture has overwritten some of it.
    template <class Picture>
    std::shared_ptr<const Picture> Find(const SRegion& memory, uint32_t size) const {
        const auto picture = std::dynamic_pointer_cast<const Picture>(FindAny(memory, size));
        if (!picture)
            RefuseKind(memory);
        return picture;
    }

    // Answers the picture whose data lie at the start of this memory, whole or not, and null if
    // there is none.
    template <class Picture>
    std::shared_ptr<const Picture> Peek(const SRegion& memory) const {
        return std::dynamic_pointer_cast<const Picture>(PeekAny(memory));
    }

    // The picture that was decoded last to each surface, by address. A second field belongs to the
    // first one's picture.
    std::map<uint32_t, std::shared_ptr<SCodedPicture>> targets;

private:
    std::shared_ptr<const SCodedPicture> PeekAny(const SRegion& memory) const;
    std::shared_ptr<const SCodedPicture> FindAny(const SRegion& memory, uint32_t size) const;
    [[noreturn]] static void RefuseKind(const SRegion& memory);

    uint64_t last_ = 0;
    std::map<uint64_t, std::shared_ptr<const SCodedPicture>> pictures_;
};

} // namespace sim
