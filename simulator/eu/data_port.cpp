#include "simulator/eu/data_port.h"

namespace eu {

namespace {

constexpr uint32_t kSampler = 2;
constexpr uint32_t kElements = 8; // how many doublewords a register has
constexpr uint32_t kRow = 4;      // doublewords

constexpr uint32_t Extract(uint32_t value, uint32_t first, uint32_t last) {
    return value >> first & ((1u << (last - first + 1)) - 1);
}

enum class EKind { Block, Dual, Scattered };

} // namespace

struct CDataPort::SRequest {
    EKind kind;
    bool isWrite;
    uint32_t control;
    uint32_t surface;
    uint32_t firstOffset; // the register with the offsets that the message reads or writes
    uint32_t firstData;   // the first register with the data that a message writes
    // How many channels the message has, and which of them take part.
    uint32_t channelCount;
    uint32_t channels;
};

CDataPort::SRequest CDataPort::Decode(const SMessage& message) const {
    const uint32_t descriptor = message.descriptor;
    const bool isOld = generation_ == kGeneration6;
    const uint32_t type = isOld ? Extract(descriptor, 13, 16) : Extract(descriptor, 14, 17);
    const uint32_t scatteredRead = isOld ? 6 : 3;
    const uint32_t dualWrite = isOld ? 9 : 10;
    constexpr uint32_t kDualRead = 2, kScatteredWrite = 11, kBlockRead = 0, kBlockWrite = 8;

    SRequest request = {};
    request.isWrite = type >= kBlockWrite;
    request.control = isOld ? Extract(descriptor, 8, 12) : Extract(descriptor, 8, 13);
    request.surface = Extract(descriptor, 0, 7);
    request.firstOffset = Extract(descriptor, 19, 19);
    request.channelCount = kElements;
    if (type == kDualRead || type == dualWrite) {
        request.kind = EKind::Dual;
    } else if (type == scatteredRead || type == kScatteredWrite) {
        request.kind = EKind::Scattered;
        request.channelCount = request.control == 3 ? 2 * kElements : kElements;
    } else if (type == kBlockRead || type == kBlockWrite) {
        request.kind = EKind::Block;
        request.firstOffset = 0;
        request.channelCount = request.control > 2 ? 2 * kElements : kElements;
    } else {
        Refuse("message type ", type, " of the data port");
    }
    request.firstData = request.firstOffset +
                        (request.kind == EKind::Scattered ? request.channelCount / kElements : 1);
    request.channels = message.channels;
    const uint32_t all = (1u << request.channelCount) - 1;
    while (request.channels && !(request.channels & all))
        request.channels >>= request.channelCount;
    return request;
}

void CDataPort::Move(const SMessage& message, const SRequest& request, uint32_t dataRegister,
    uint32_t element, uint64_t offset) {
    const uint32_t channel = (dataRegister * kElements + element) % request.channelCount;
    if (!(request.channels >> channel & 1))
        return;
    std::vector<uint32_t>& surface = surfaces[request.surface];
    if (!request.isWrite)
        message.Respond(dataRegister, element, offset < surface.size() ? surface[offset] : 0u);
    else if (offset < surface.size())
        surface[offset] = message.Get<uint32_t>(request.firstData + dataRegister, element);
    else
        Refuse("writes doubleword ", offset, " of surface ", request.surface);
}

void CDataPort::operator()(const SMessage& message) {
    if (message.function == kSampler)
        return Sample(message);
    const SRequest request = Decode(message);
    switch (request.kind) {
    case EKind::Block: {
        const uint64_t first = uint64_t{message.Get<uint32_t>(0, 2)} * kRow;
        // The codes of a block's size: one row in the lower or the upper half of a register, then
        // two rows and their multiples.
        const uint32_t begin = request.control == 1 ? kRow : 0;
        const uint32_t count = request.control < 2 ? kRow : kRow << (request.control - 1);
        for (uint32_t i = 0; i < count; ++i)
            Move(message, request, (begin + i) / kElements, (begin + i) % kElements, first + i);
        break;
    }
    case EKind::Dual: {
        const uint32_t rows = request.control == 2 ? 4 : 1;
        for (uint32_t half = 0; half < 2; ++half) {
            const uint64_t first =
                uint64_t{message.Get<uint32_t>(request.firstOffset, half * kRow)} * kRow;
            for (uint32_t i = 0; i < rows * kRow; ++i)
                Move(message, request, i / kRow, half * kRow + i % kRow, first + i);
        }
        break;
    }
    case EKind::Scattered:
        for (uint32_t i = 0; i < request.channelCount; ++i) {
            const uint32_t place = i / kElements;
            const uint32_t element = i % kElements;
            Move(message, request, place, element,
                message.Get<uint32_t>(request.firstOffset + place, element));
        }
        break;
    }
}

// Loads a row of the buffer for each of two vertices, or for each of eight channels.
void CDataPort::Sample(const SMessage& message) {
    constexpr uint32_t kLoad = 7;
    const uint32_t mode = Extract(message.descriptor, 17, 18);
    if (Extract(message.descriptor, 12, 16) != kLoad)
        Refuse("a message to the sampler that is no load");
    const std::vector<uint32_t>& surface = surfaces[Extract(message.descriptor, 0, 7)];
    const auto read = [&](uint32_t channel, uint32_t component) {
        const uint64_t offset = uint64_t{message.Get<uint32_t>(0, channel)} * kRow + component;
        return offset < surface.size() ? surface[offset] : 0;
    };
    for (uint32_t channel = 0; channel < kElements; ++channel) {
        if (!(message.channels >> channel & 1))
            continue;
        if (mode == 0) {
            message.Respond(0, channel, read(channel & ~3u, channel & 3));
            continue;
        }
        for (uint32_t component = 0; component < 4; ++component)
            message.Respond(component, channel, read(channel, component));
    }
}

} // namespace eu
