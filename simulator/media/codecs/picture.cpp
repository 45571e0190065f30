#include "simulator/media/codecs/picture.h"

#include <algorithm>

#include "simulator/gpu/bits.h"

namespace sim {
namespace {

constexpr size_t kWidePipeBuffers = 58;

} // namespace

const SVideoCommand* SVideoPicture::Find(std::string_view name) const {
    const auto found =
        std::ranges::find(commands.rbegin(), commands.rend(), name, &SVideoCommand::name);
    return found == commands.rend() ? nullptr : &*found;
}

const SVideoCommand& SVideoPicture::Need(std::string_view name) const {
    const SVideoCommand* command = Find(name);
    if (!command)
        Refuse("a picture without ", name);
    return *command;
}

std::vector<const SVideoCommand*> SVideoPicture::FindAll(std::string_view name) const {
    std::vector<const SVideoCommand*> found;
    for (const SVideoCommand& command : commands) {
        if (command.name == name)
            found.push_back(&command);
    }
    return found;
}

uint32_t SVideoPicture::Target() const {
    const SVideoCommand& mode = Need("PipeMode");
    const SVideoCommand& buffers = Need("PipeBuffers");
    const bool isWide = buffers.words.size() == kWidePipeBuffers;
    if (Bit(mode[1], 9))
        return Above(buffers[isWide ? 4 : 2], 6);
    return Bit(mode[1], 8) ? Above(buffers[1], 6) : 0;
}

uint32_t SVideoPicture::Reference(uint32_t store) const {
    const SVideoCommand& buffers = Need("PipeBuffers");
    const bool isWide = buffers.words.size() == kWidePipeBuffers;
    return Above(buffers[isWide ? 19 + 2 * store : 7 + store], 6);
}

} // namespace sim
