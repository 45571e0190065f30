#include "dovr3d/compiler/backend/eu/message_descriptors.h"

#include <array>

#include "services/result.h"

namespace Dovr3D {

namespace {

// Puts the value's low bits at bits `first` to `last` of the descriptor.
constexpr uint32_t Bits(uint32_t first, uint32_t last, uint32_t value) {
    return (value & (~0u >> (31 - (last - first)))) << first;
}

// Packs the fields that all descriptors have in common. Messages that always or never have a header
// pass that as a constant.
constexpr uint32_t CommonBits(
    uint32_t messageLength, uint32_t responseLength, bool header, bool endOfThread) {
    return Bits(31, 31, endOfThread) | Bits(25, 28, messageLength) | Bits(20, 24, responseLength) |
           Bits(19, 19, header);
}

template <class Message>
constexpr uint32_t CommonBits(const Message& message) {
    return CommonBits(
        message.messageLength, message.responseLength, message.header, message.endOfThread);
}

constexpr uint32_t SpawnerBits(const SThreadSpawnerMessage& message) {
    return Bits(0, 0, message.bit0) | Bits(1, 1, message.bit1) | Bits(4, 4, message.bit4);
}

constexpr uint32_t UrbBits(const SUrbMessage& message) {
    return CommonBits(message.messageLength, message.responseLength, true, message.endOfThread) |
           Bits(3, 13, message.globalOffset) | Bits(14, 14, message.isForTwoObjects) |
           Bits(16, 16, message.hasObjectOffsets);
}

constexpr uint32_t OffsetBits(const SOffsetMessage& message) {
    return CommonBits(message) | Bits(0, 11, message.offset) | Bits(12, 13, message.bits12To13) |
           Bits(14, 15, message.bits14To15) | Bits(16, 16, message.bit16);
}

// The type of a message for which a generation has no other: its tables have this code for kinds
// that it lacks.
constexpr uint8_t kNone = 15;
constexpr uint32_t kNoSuchKind = ~0u;

constexpr std::array<uint8_t, 7> kVorn6RenderCacheReads = {0, 2, 4, 6, 1, 1, 5};
constexpr std::array<uint8_t, 7> kVorn6Reads = {0, 2, 4, 6, 1, 3, 5};
constexpr std::array<uint8_t, 9> kVorn6Writes = {8, 9, 10, 11, 12, 13, 14, 15, 7};

using Reads = std::array<uint8_t, 10>;
using Writes = std::array<uint8_t, 18>;

// The message type of each kind, with a row for each EUDataPort.
constexpr std::array<Reads, 4> kVorn7Reads = {{
    {0, 2, kNone, 3, kNone, kNone, 1, 4, 5, kNone},
    {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, 5},
    {kNone, kNone, kNone, kNone, kNone, kNone, 1, kNone, kNone, kNone},
    {0, 2, kNone, 3, kNone, kNone, 1, kNone, kNone, kNone},
}};
constexpr Writes kVorn7Writes = {
    8, 10, kNone, 11, 12, kNone, kNone, kNone, 12, 13, 13, 6, 6, 7, 0, 0, 0, 0};

constexpr std::array<Reads, 5> kVorn7_5Reads = {{
    {0, 2, kNone, 3, kNone, kNone, 1, 4, kNone, kNone},
    {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone},
    {kNone, kNone, kNone, kNone, kNone, kNone, 1, kNone, kNone, kNone},
    {0, 2, kNone, 3, kNone, kNone, 1, kNone, kNone, kNone},
    {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, 1, 5},
}};
constexpr Writes kVorn7_5Writes = {
    8, 10, kNone, 11, 12, kNone, kNone, kNone, 12, 9, 13, 2, 6, 7, 11, 12, 3, 7};

// Answers the message type of a kind, or kNoSuchKind beyond the table.
template <size_t Kinds, class Kind>
constexpr uint32_t FindType(const std::array<uint8_t, Kinds>& types, Kind kind) {
    const auto position = static_cast<uint32_t>(kind);
    return position < Kinds ? types[position] : kNoSuchKind;
}

template <size_t Targets>
constexpr uint32_t FindType(
    const std::array<Reads, Targets>& types, EUDataPort target, EUDataPortRead kind) {
    const auto row = static_cast<uint32_t>(target);
    return row < Targets ? FindType(types[row], kind) : kNoSuchKind;
}

} // namespace

uint32_t CVorn6MessageDescriptorKernelLibrary::Create(
    const SPlatformDescriptor& platform, CVorn6MessageDescriptorKernelLibrary*& library) {
    library = nullptr;
    switch (platform.renderCoreGeneration) {
    case kGeneration6:
        library = new CVorn6MessageDescriptorKernelLibrary;
        break;
    case kGeneration7:
        library = new CVorn7MessageDescriptorKernelLibrary;
        break;
    case kGeneration7_5:
        library = new CVorn7_5MessageDescriptorKernelLibrary;
        break;
    default:
        return kInvalidRequest;
    }
    if (!library)
        return kOutOfMemory;
    library->IncRefCount();
    return kSuccess;
}

uint32_t CVorn6MessageDescriptorKernelLibrary::BuildVorn6UrbWriteDescriptor(
    const SVorn6UrbMessage& message) const {
    return CommonBits(message.messageLength, message.responseLength, true, message.endOfThread) |
           Bits(0, 3, message.operation) | Bits(4, 9, message.globalOffset) |
           Bits(10, 11, message.swizzleControl) | Bits(13, 13, message.allocate) |
           Bits(14, 14, message.used) | Bits(15, 15, message.complete);
}

uint32_t CVorn6MessageDescriptorKernelLibrary::BuildUrbDescriptor(
    uint32_t messageLength, uint32_t responseLength, bool allocate, uint32_t operation) const {
    return BuildVorn6UrbWriteDescriptor({.messageLength = messageLength,
        .responseLength = responseLength,
        .allocate = allocate,
        .operation = operation});
}

uint32_t CVorn6MessageDescriptorKernelLibrary::BuildGatewayDescriptor(
    const SGatewayMessage& message) const {
    return CommonBits(message.messageLength, message.responseLength, false, false) |
           Bits(0, 2, message.subFunction) | Bits(14, 14, message.bit14) |
           Bits(15, 16, message.bits15To16);
}

uint32_t CVorn6MessageDescriptorKernelLibrary::BuildEndOfThreadDescriptor(
    const SThreadSpawnerMessage& message) const {
    return CommonBits(1, 0, message.header, message.endOfThread) | SpawnerBits(message);
}

uint32_t CVorn6MessageDescriptorKernelLibrary::BuildDataPortReadDescriptor(
    const SDataPortRead& message) const {
    if (message.target > EUDataPort::ConstantCache)
        return 0;
    const bool fromRenderCache = message.target == EUDataPort::RenderCache;
    const uint32_t type =
        FindType(fromRenderCache ? kVorn6RenderCacheReads : kVorn6Reads, message.kind);
    if (type == kNoSuchKind)
        return 0;
    return CommonBits(message.messageLength, message.responseLength, true, false) |
           Bits(0, 7, message.bindingTableIndex) | Bits(8, 12, message.control) |
           Bits(13, 16, type);
}

uint32_t CVorn6MessageDescriptorKernelLibrary::BuildDataPortWriteDescriptor(
    const SDataPortWrite& message) const {
    const uint32_t type = FindType(kVorn6Writes, message.kind);
    if (type == kNoSuchKind)
        return 0;
    return CommonBits(message) | Bits(0, 7, message.bindingTableIndex) |
           Bits(8, 12, message.control) | Bits(13, 16, type) | Bits(17, 17, message.commit);
}

uint32_t CVorn6MessageDescriptorKernelLibrary::BuildSamplerDescriptor(
    const SSamplerMessage& message) const {
    return CommonBits(message.messageLength, message.responseLength, message.header, false) |
           Bits(0, 7, message.bindingTableIndex) | Bits(8, 11, message.samplerIndex) |
           Bits(12, 15, message.messageType) | Bits(16, 17, message.simdMode);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildDataPortReadDescriptor(
    const SDataPortRead& message) const {
    const uint32_t type = GetReadType(message.target, message.kind);
    if (type == kNoSuchKind)
        return 0;
    return CommonBits(message.messageLength, message.responseLength, message.header, false) |
           Bits(0, 7, message.bindingTableIndex) | Bits(8, 13, message.control) |
           Bits(13, 13, message.controlFlag) | Bits(14, 17, type);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildDataPortWriteDescriptor(
    const SDataPortWrite& message) const {
    const uint32_t type = GetWriteType(message.kind);
    if (type == kNoSuchKind)
        return 0;
    return CommonBits(message) | Bits(0, 7, message.bindingTableIndex) |
           Bits(8, 13, message.control) | Bits(14, 17, type) | Bits(18, 18, message.commit);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildSamplerDescriptor(
    const SSamplerMessage& message) const {
    return CommonBits(message.messageLength, message.responseLength, message.header, false) |
           Bits(0, 7, message.bindingTableIndex) | Bits(8, 11, message.samplerIndex) |
           Bits(12, 16, message.messageType) | Bits(17, 18, message.simdMode);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildChannelSerialSamplerDescriptor(
    const SSamplerMessage& message) const {
    return BuildSamplerDescriptor(message);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildGatewayDescriptorWithEnd(
    const SGatewayMessage& message, bool endOfThread) const {
    return BuildGatewayDescriptor(message) | Bits(31, 31, endOfThread);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildThreadSpawnerDescriptor(
    const SThreadSpawnerMessage& message) const {
    return CommonBits(message) | SpawnerBits(message);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildUrbWriteDescriptor(
    const SUrbMessage& message) const {
    return UrbBits(message) | Bits(0, 2, message.unit == EUUrbUnit::Rows ? 1 : 0);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildUrbReadDescriptor(
    const SUrbMessage& message) const {
    return UrbBits(message) | Bits(0, 2, message.unit == EUUrbUnit::Rows ? 3 : 2) |
           Bits(15, 15, message.releasesEntry);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildUrbOperation4Descriptor(
    const SUrbAtomic& message) const {
    return CommonBits(message.messageLength, message.responseLength, true, message.endOfThread) |
           Bits(0, 2, message.operation == EUUrbAtomic::Increment ? 5 : 4) |
           Bits(3, 13, message.globalOffset) | Bits(14, 14, message.bit14);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildEvalDescriptor(
    const SEvalMessage& message) const {
    return CommonBits(message.messageLength, message.responseLength, false, false) |
           Bits(11, 11, message.channelGroup) | Bits(12, 13, static_cast<uint32_t>(message.place)) |
           Bits(14, 14, message.isLinear) | Bits(16, 16, message.simd16);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildEvalOffsetDescriptor(
    const SEvalMessage& message, uint32_t offsetX, uint32_t offsetY) const {
    return BuildEvalDescriptor(message) | Bits(0, 3, offsetX) | Bits(4, 7, offsetY);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildEvalSampleIndexDescriptor(
    const SEvalMessage& message, uint32_t sampleIndex) const {
    return BuildEvalDescriptor(message) | Bits(4, 7, sampleIndex);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildOffsetReadDescriptor(
    const SOffsetMessage& message) const {
    return OffsetBits(message) | Bits(17, 18, 2);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::BuildOffsetWriteDescriptor(
    const SOffsetMessage& message) const {
    return OffsetBits(message) | Bits(17, 18, 3);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::GetReadType(
    EUDataPort target, EUDataPortRead kind) const {
    return FindType(kVorn7Reads, target, kind);
}

uint32_t CVorn7MessageDescriptorKernelLibrary::GetWriteType(EUDataPortWrite kind) const {
    return FindType(kVorn7Writes, kind);
}

uint32_t CVorn7_5MessageDescriptorKernelLibrary::GetReadType(
    EUDataPort target, EUDataPortRead kind) const {
    return FindType(kVorn7_5Reads, target, kind);
}

uint32_t CVorn7_5MessageDescriptorKernelLibrary::GetWriteType(EUDataPortWrite kind) const {
    return FindType(kVorn7_5Writes, kind);
}

} // namespace Dovr3D
