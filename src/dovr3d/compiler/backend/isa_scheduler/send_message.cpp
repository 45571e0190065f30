/*
 * Reads the descriptor of a send and tells which dependences it has beyond its registers. Parse
 * starts from a message of which nothing is known, fills in the lengths and flags if the
 * descriptor stands in the instruction, and then sets the memory and URB flags by shared function.
 * For the data caches, two bit masks indexed by message type decide.
 */
#include "dovr3d/compiler/backend/isa_scheduler/send_message.h"

#include "services/platform_descriptor.h"

namespace Dovr3D::ISAScheduler {

namespace {

// Makes a mask with one bit for each type: Types(1, 3) is 2 | 8 = 10. Types must be below 32.
constexpr uint32_t Types(auto... types) {
    return ((1u << types) | ...);
}

// The data port's message types that read memory and those that write it, one bit each.
struct SDataPortTypes {
    uint32_t reading;
    uint32_t writing;
};
// A type may stand in both masks and then both reads and writes, as 6 and 7 do here.
constexpr SDataPortTypes kDataCacheTypes = {
    Types(0, 1, 2, 3, 4, 5, 6, 7), Types(6, 7, 8, 9, 10, 11, 12, 13, 14, 15)};
constexpr SDataPortTypes kDataCache1Types = {
    Types(1, 2, 3, 4, 5, 6, 7, 11, 12), Types(2, 3, 6, 7, 9, 10, 11, 12, 13)};

} // namespace

SendMsgDescriptor SendMsgDescriptor::Parse(const SEUInstruction& send, uint32_t generation) {
    SendMsgDescriptor message;
    message.function = send.Get<EUSharedFunction>(EUField::kSharedFunction);
    // A descriptor in a register is known only when the kernel runs. Such a message, like one with
    // a descriptor of 0, is answered with isValid false and only its function set.
    const bool isImmediate =
        send.Get<EURegisterFile>(EUField::kSourceRegisterFile[1]) == EURegisterFile::Immediate;
    constexpr SEUField kUrbHandover = {3, 0, 0}; // generation 6
    constexpr auto kUnknownFunction = static_cast<EUSharedFunction>(14);
    if (!isImmediate || !send.Get(EUField::kImmediate) || message.function == kUnknownFunction)
        return message;

    message.isValid = true;
    message.endsThread = send.Get(EUField::kEndOfThread);
    message.messageLength = send.Get<uint8_t>(EUField::kMessageLength);
    message.responseLength = send.Get<uint8_t>(EUField::kResponseLength);
    message.isGateway = message.function == EUSharedFunction::Gateway;
    const uint32_t type = send.Get(EUField::kMessageType);
    // On the data cache of generation 7, type 0 only reads, type 8 only writes and type 6 does
    // both.
    const auto setAccess = [&](const SDataPortTypes& types) {
        message.readsMemory = types.reading >> type & 1;
        message.writesMemory = types.writing >> type & 1;
    };
    switch (message.function) {
    case EUSharedFunction::Urb:
        // From generation 7 on every URB message counts; on generation 6 a bit of the instruction
        // decides.
        message.accessesUrb = generation != kGeneration6 || send.Get(kUrbHandover);
        break;
    case EUSharedFunction::SamplerCache:
        message.readsMemory = true;
        break;
    case EUSharedFunction::RenderCache:
        message.writesMemory = true;
        break;
    case EUSharedFunction::DataCache:
        if (generation != kGeneration6)
            setAccess(kDataCacheTypes);
        break;
    case EUSharedFunction::DataCache1:
        if (generation == kGeneration7_5)
            setAccess(kDataCache1Types);
        break;
    default:
        break;
    }
    return message;
}

} // namespace Dovr3D::ISAScheduler
