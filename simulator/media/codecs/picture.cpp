#include "simulator/media/codecs/picture.h"

#include <algorithm>

#include "simulator/gpu/bits.h"

namespace sim {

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
    if (Bit(mode[1], 9))
        return Buffers().AfterDeblocking();
    return Bit(mode[1], 8) ? Buffers().BeforeDeblocking() : 0;
}

} // namespace sim
