/*
 * Checks a client's kernel binary and works out where its arguments go. Parse keeps a span and
 * pointers into the binary, which must therefore outlive the result. A layout then splits the
 * arguments between constants and thread data, finds the size of both, and makes the offsets count
 * from the start of their part. It changes them in place, so a second layout would start from
 * wrong offsets.
 */
#include "media/decode/kernel_device/kernel_binary.h"

#include <algorithm>

#include "dovr3d/base/rounding.h"
#include "media/decode/kernel_device/client_records.h"
#include "media/os/decode_device.h"

namespace Media {

namespace {

constexpr uint32_t kWordBytes = 4;
constexpr uint32_t kRegisterBytes = 32;

// The size that the layout reckons with for an argument.
uint32_t GetSlotSize(const SKernelArgument& argument) {
    const bool isOneIndex = argument.kind == EKernelArgument::Nv12Group ||
                            argument.kind == EKernelArgument::Sampler8x8Surface;
    return isOneIndex ? kWordBytes : argument.size;
}

// An argument that begins inside an earlier one doesn't count.
void Extend(uint32_t& end, uint32_t offset, uint32_t size) {
    if (offset >= end)
        end = offset + size;
}

// Makes the argument's offset count from `start`. False unless the argument then lies within
// `size`.
bool Place(SKernelArgument& argument, uint32_t start, uint32_t size) {
    // An offset below `start` wraps to a huge number, so the first test refuses it too. The
    // subtraction in the second test then can't wrap.
    argument.offset -= start;
    return argument.offset < size &&
           (argument.IsIndex() ? kWordBytes : argument.size) <= size - argument.offset;
}

} // namespace

bool SKernelBinary::Parse(std::span<const uint8_t> binary) {
    const auto holds = [&](uint64_t offset, uint64_t size) {
        return offset + size <= binary.size();
    };
    SKernelBinaryHeader header;
    if (!ReadRecord(binary, header) || header.codeSize == 0 ||
        header.codeSize > kKernelLimits.codeBytes || !holds(header.codeOffset, header.codeSize) ||
        header.threadCount == 0 || header.argumentCount > arguments.size())
        return false;
    code = binary.subspan(header.codeOffset, header.codeSize);
    threadCount = header.threadCount;
    argumentCount = header.argumentCount;

    // The trailer's place follows from sizes alone, wherever the code lies. Two arguments of 4
    // bytes, one shared and one for 10 threads, with 100 bytes of code give 16 + 24 + 100 + 4 + 40
    // = 184.
    uint64_t trailerOffset =
        sizeof header + argumentCount * sizeof(SKernelArgumentEntry) + header.codeSize;
    if (!holds(trailerOffset, 0))
        return false;
    for (uint32_t index = 0; index < argumentCount; ++index) {
        SKernelArgumentEntry entry;
        ReadRecord(binary.subspan(sizeof header + index * sizeof entry), entry);
        const uint32_t valueBytes = uint32_t{entry.count} * entry.size;
        // Even an empty value needs an offset inside the binary, because the address of its first
        // byte is taken below.
        if (entry.kind > EKernelArgument::Unbound ||
            (entry.count != 1 && entry.count != threadCount) ||
            !holds(entry.valueOffset, std::max(valueBytes, 1u)) || entry.offset < kRegisterBytes ||
            (entry.kind != EKernelArgument::Value && entry.size < kWordBytes))
            return false;
        // In a kernel of one thread, a count of 1 equals the thread count, so the argument counts
        // as per thread.
        arguments[index] = {entry.kind, entry.count == threadCount, false, entry.size, entry.offset,
            &binary[entry.valueOffset]};
        trailerOffset += valueBytes;
    }
    return holds(trailerOffset, 0) && ReadRecord(binary.subspan(trailerOffset), trailer);
}

bool SKernelBinary::LayOutForThreads(uint32_t mostThreadBytes) {
    constexpr uint32_t kLatestStart = 1024;
    const std::span used(arguments.data(), argumentCount);
    uint32_t start = kLatestStart, end = 0, constantEnd = 0;
    for (SKernelArgument& argument : used) {
        argument.isConstant = trailer.flags & trailer.kUsesConstants && !argument.isPerThread;
        if (argument.isConstant) {
            Extend(constantEnd, argument.offset - kRegisterBytes, GetSlotSize(argument));
        } else {
            start = std::min(start, argument.offset);
            Extend(end, argument.offset, GetSlotSize(argument));
        }
    }
    // Without thread arguments `start` is still kLatestStart, and the difference would wrap.
    threadBytes = end ? Dovr3D::AlignUp(end - start, kWordBytes) : 0;
    constantBytes = Dovr3D::AlignUp(constantEnd, kRegisterBytes);
    // Thread data is counted from the end of the constants' registers. A shared word at 32 and a
    // thread's word at 64 give 32 constant bytes and 4 thread bytes, and both offsets become 0.
    return threadBytes <= mostThreadBytes &&
           std::ranges::all_of(used, [&](SKernelArgument& argument) {
               return argument.isConstant
                          ? Place(argument, kRegisterBytes, constantBytes)
                          : Place(argument, kRegisterBytes + constantBytes, threadBytes);
           });
}

bool SKernelBinary::LayOutForGroups() {
    constexpr uint32_t kMostArguments = 256 - kGroupWordCount;
    const std::span used(arguments.data(), argumentCount);
    uint32_t end = 0;
    for (SKernelArgument& argument : used) {
        argument.isConstant = true;
        Extend(end, argument.offset - kRegisterBytes, argument.size);
    }
    // The group's words follow the arguments. If those end at 20, the words take bytes 20 to 44,
    // and the constants are rounded up to 64.
    groupWordsOffset = Dovr3D::AlignUp(end, kWordBytes);
    threadBytes = 0;
    constantBytes =
        Dovr3D::AlignUp(groupWordsOffset + kGroupWordCount * kWordBytes, kRegisterBytes);
    return argumentCount <= kMostArguments &&
           std::ranges::all_of(used, [&](SKernelArgument& argument) {
               return Place(argument, kRegisterBytes, groupWordsOffset);
           });
}

} // namespace Media
