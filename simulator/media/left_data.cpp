#include "simulator/media/left_data.h"

#include <cstring>

#include "simulator/gpu/bits.h"

namespace sim {
namespace {

constexpr uint64_t kMagic = 0x6C65667420627920;

struct SMark {
    bool operator==(const SMark&) const = default;

    uint64_t magic = kMagic;
    uint64_t picture = 0;
    uint64_t line = 0;
    uint64_t unused = 0;
};
constexpr uint32_t kLine = 64;

SMark MarkAt(const SRegion& memory, uint32_t line) {
    SMark mark;
    std::memcpy(&mark, memory.Read(uint64_t{line} * kLine, kLine), sizeof mark);
    return mark;
}

} // namespace

void CLeftData::Leave(
    const SRegion& memory, uint32_t size, std::shared_ptr<const SCodedPicture> picture) {
    pictures_[++last_] = std::move(picture);
    for (uint32_t line = 0; line < size / kLine; ++line) {
        uint8_t* bytes = memory.Write(uint64_t{line} * kLine, kLine);
        SMark old;
        std::memcpy(&old, bytes, sizeof old);
        // Nobody finds a picture any more whose first line is overwritten.
        if (old.magic == kMagic && !old.line)
            pictures_.erase(old.picture);
        const SMark mark{kMagic, last_, line};
        std::memcpy(bytes, &mark, sizeof mark);
    }
}

std::shared_ptr<const SCodedPicture> CLeftData::PeekAny(const SRegion& memory) const {
    const SMark mark = MarkAt(memory, 0);
    const auto found = pictures_.find(mark.picture);
    return mark.magic == kMagic && found != pictures_.end() ? found->second : nullptr;
}

std::shared_ptr<const SCodedPicture> CLeftData::FindAny(
    const SRegion& memory, uint32_t size) const {
    const SMark first = MarkAt(memory, 0);
    const auto found = pictures_.find(first.picture);
    if (first.magic != kMagic || first.line || found == pictures_.end())
        Refuse(
            memory.name, " at ", std::hex, memory.address, ": no picture has left anything there");
    for (uint32_t line = 1; line < size / kLine; ++line) {
        if (MarkAt(memory, line) != SMark{kMagic, first.picture, line})
            Refuse(memory.name, " at ", std::hex, memory.address,
                " have been overwritten from byte ", std::dec, line * kLine, " on");
    }
    return found->second;
}

void CLeftData::RefuseKind(const SRegion& memory) {
    Refuse(memory.name, " at ", std::hex, memory.address, " are those of another codec");
}

} // namespace sim
