#include "media/devices/films/picture.h"

#include <cstring>

namespace Media {

namespace {

struct SMark {
    static constexpr uint64_t kSign = 0x5AFE5AFE12344321;

    uint64_t sign = kSign;
    SShownPicture picture;
};

} // namespace

SShownPicture SShownPicture::ReadFrom(std::span<const uint8_t> memory) {
    SMark mark;
    if (memory.size() < sizeof mark)
        return {};
    std::memcpy(&mark, memory.last(sizeof mark).data(), sizeof mark);
    return mark.sign == SMark::kSign ? mark.picture : SShownPicture();
}

void SShownPicture::WriteInto(std::span<uint8_t> memory) const {
    const SMark mark = {.picture = *this};
    if (memory.size() >= sizeof mark)
        std::memcpy(memory.last(sizeof mark).data(), &mark, sizeof mark);
}

std::ostream& operator<<(std::ostream& out, const SShownPicture& picture) {
    if (picture.frame == SShownPicture::kUnwritten)
        return out << "what nobody wrote";
    if (picture.frame == SShownPicture::kNoVideo)
        return out << "no video";
    constexpr const char* kParts[] = {"", "'s first field", "'s later field"};
    out << "frame " << picture.frame << kParts[uint32_t(picture.part)];
    if (picture.film)
        out << " of the other film";
    for (const auto& [isTrue, word] : {std::pair(picture.isWoven, "woven"),
             {picture.isDenoised, "denoised"}, {picture.isEnhanced, "enhanced"},
             {picture.followsItself, "filtered as its own successor"}}) {
        if (isTrue)
            out << ", " << word;
    }
    if (picture.strength)
        out << " (" << picture.strength % 1000 << ")";
    return out;
}

} // namespace Media
