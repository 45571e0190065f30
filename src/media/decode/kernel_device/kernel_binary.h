// A client's kernel with the values of its arguments, and where each goes.
//
// A binary is a header and its argument entries, then code and values in any order, then a trailer.
// Nothing in it is believed: what Parse and a layout have accepted lies inside the binary and
// inside the data that it is written to.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace Media {

enum class EKernelArgument : uint16_t {
    Value,
    // An argument of any other kind names an entry of the device's tables. The kernel doesn't get
    // that index, but one into its own binding table or samplers.
    Sampler,
    Surface2D, // by blocks
    Buffer,
    Surface3D,
    Nv12Group, // up to three, for a motion search
    Sampler8x8State,
    UserSurface2D,
    Sampler8x8Surface,
    Surface2DPair, // twice: by blocks, then sampled
    Surface2DRaw,
    Unbound,
};

struct SKernelBinaryHeader {
    uint32_t codeSize;
    uint32_t codeOffset;
    uint32_t threadCount;
    uint32_t argumentCount;
};

struct SKernelArgumentEntry {
    EKernelArgument kind;
    uint16_t count; // 1, or one for each thread
    uint16_t size;
    uint16_t offset; // in the thread's payload, of which the first register is the hardware's
    uint32_t valueOffset;
};
static_assert(sizeof(SKernelArgumentEntry) == 12);

#pragma pack(push, 4)
struct SKernelBinaryTrailer {
    static constexpr uint32_t kUsesConstants = 1; // for the arguments that all threads share
    static constexpr uint32_t kDoesNotStall = 2;

    uint32_t flags;
    // The client's promise: binaries with the same id have the same data for each thread.
    uint64_t id;
    uint32_t fixedBuffers[7];
};
#pragma pack(pop)
static_assert(sizeof(SKernelBinaryTrailer) == 40);

inline constexpr uint32_t kNoKernelResource = 0xFFFFFFFF;

struct SKernelArgument {
    std::span<const uint8_t> GetElement(uint32_t thread) const {
        return {values + (isPerThread ? thread * size : 0), size};
    }
    bool IsIndex() const { return kind != EKernelArgument::Value; }
    // Whether the argument binds the same for every thread.
    bool TakesFirstElement() const {
        using enum EKernelArgument;
        return kind == Nv12Group || kind == Sampler8x8State || kind == Sampler8x8Surface;
    }

    EKernelArgument kind;
    bool isPerThread;
    bool isConstant;
    uint32_t size;
    uint32_t offset; // once laid out: among the constants, or in the thread's own data
    const uint8_t* values;
};

struct SKernelBinary {
    // What a kernel is told of its group: the groups' counts and size, and the group's position.
    static constexpr uint32_t kGroupWordCount = 6;

    bool Parse(std::span<const uint8_t> binary);
    // One of the two layouts must be made after Parse, and only once.
    bool LayOutForThreads(uint32_t mostThreadBytes);
    bool LayOutForGroups();

    std::span<const SKernelArgument> GetArguments() const {
        return {arguments.data(), argumentCount};
    }

    std::span<const uint8_t> code;
    uint32_t threadCount = 0;
    uint32_t argumentCount = 0;
    std::array<SKernelArgument, 255> arguments;
    SKernelBinaryTrailer trailer{};

    uint32_t threadBytes = 0;   // in whole words
    uint32_t constantBytes = 0; // in whole registers; of one group
    uint32_t groupWordsOffset = 0;
};

} // namespace Media
