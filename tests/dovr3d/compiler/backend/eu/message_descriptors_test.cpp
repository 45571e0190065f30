#include "dovr3d/compiler/backend/eu/message_descriptors.h"

#include <gtest/gtest.h>

#include <functional>

#include "dovr3d/compiler/backend/eu/created.h"

namespace Dovr3D {
namespace {

using Library = CVorn6MessageDescriptorKernelLibrary;
using CLibrary = CCreated<Library>;

constexpr uint32_t kEach = 0;

// Where a word is the same on every generation that has the message, one case stands for all.
struct SDescriptorCase {
    const char* name;
    uint32_t generation;
    std::function<uint32_t(const Library&)> build;
    uint32_t expected;
};

TEST(MessageDescriptors, PackWhatTheSharedFunctionsRead) {
    const SDescriptorCase cases[] = {
        {"URB control", kEach, [](const Library& l) { return l.BuildUrbDescriptor(1, 1, true, 1); },
            0x02182001},
        {"URB write of generation 6", kGeneration6,
            [](const Library& l) {
                return l.BuildVorn6UrbWriteDescriptor({.messageLength = 3,
                    .globalOffset = 0x7F,
                    .endOfThread = true,
                    .complete = true,
                    .used = true,
                    .swizzleControl = 1});
            },
            0x8608C7F0},
        {"gateway", kEach,
            [](const Library& l) {
                return l.BuildGatewayDescriptor(
                    {.messageLength = 1, .responseLength = 1, .bit14 = true, .subFunction = 4});
            },
            0x02104004},
        {"end of thread", kEach,
            [](const Library& l) { return l.BuildEndOfThreadDescriptor({.endOfThread = true}); },
            0x82000000},
        {"a length beyond its field", kEach,
            [](const Library& l) { return l.BuildUrbDescriptor(16, 33, false, 0); }, 0x00180000},

        {"scattered read of generation 6", kGeneration6,
            [](const Library& l) {
                return l.BuildDataPortReadDescriptor({.messageLength = 2,
                    .responseLength = 1,
                    .header = true,
                    .kind = EUDataPortRead::DWordScattered,
                    .control = 2,
                    .target = EUDataPort::RenderCache,
                    .bindingTableIndex = 7});
            },
            0x0418C207},
        {"render-target write of generation 6", kGeneration6,
            [](const Library& l) {
                return l.BuildDataPortWriteDescriptor({.messageLength = 4,
                    .header = true,
                    .commit = true,
                    .endOfThread = true,
                    .kind = EUDataPortWrite::RenderTarget,
                    .control = 0x14,
                    .bindingTableIndex = 3});
            },
            0x880B9403},
        {"sampler of generation 6", kGeneration6,
            [](const Library& l) {
                return l.BuildSamplerDescriptor({.messageLength = 2,
                    .responseLength = 4,
                    .header = true,
                    .simdMode = 1,
                    .messageType = 17,
                    .samplerIndex = 5,
                    .bindingTableIndex = 9});
            },
            0x04491509},

        {"untyped read", kGeneration7,
            [](const Library& l) {
                return l.BuildDataPortReadDescriptor({.messageLength = 1,
                    .responseLength = 1,
                    .kind = EUDataPortRead::UntypedSurface,
                    .target = EUDataPort::DataCache});
            },
            0x02114000},
        {"untyped read of generation 7.5", kGeneration7_5,
            [](const Library& l) {
                return l.BuildDataPortReadDescriptor({.messageLength = 1,
                    .responseLength = 1,
                    .kind = EUDataPortRead::UntypedSurface,
                    .target = EUDataPort::DataCache1});
            },
            0x02104000},
        {"memory fence", kGeneration7,
            [](const Library& l) {
                return l.BuildDataPortWriteDescriptor({.messageLength = 1,
                    .responseLength = 1,
                    .header = true,
                    .kind = EUDataPortWrite::MemoryFence,
                    .control = 32});
            },
            0x0219E000},
        {"sampler", kGeneration7,
            [](const Library& l) {
                return l.BuildChannelSerialSamplerDescriptor({.messageLength = 2,
                    .responseLength = 4,
                    .header = true,
                    .simdMode = 1,
                    .messageType = 17,
                    .samplerIndex = 5,
                    .bindingTableIndex = 9});
            },
            0x044B1509},
        {"gateway that ends the thread", kGeneration7,
            [](const Library& l) {
                return l.BuildGatewayDescriptorWithEnd(
                    {.messageLength = 1, .bits15To16 = 1, .subFunction = 4}, true);
            },
            0x82008004},
        {"thread spawner", kGeneration7,
            [](const Library& l) {
                return l.BuildThreadSpawnerDescriptor(
                    {.messageLength = 1, .endOfThread = true, .bit4 = true});
            },
            0x82000010},
        {"URB write of registers", kGeneration7,
            [](const Library& l) {
                return l.BuildUrbWriteDescriptor({.messageLength = 2,
                    .globalOffset = 0x801,
                    .hasObjectOffsets = true,
                    .releasesEntry = true});
            },
            0x04090008},
        {"URB write of rows", kGeneration7,
            [](const Library& l) {
                return l.BuildUrbWriteDescriptor({.messageLength = 2, .unit = EUUrbUnit::Rows});
            },
            0x04080001},
        {"URB read of rows", kGeneration7,
            [](const Library& l) {
                return l.BuildUrbReadDescriptor(
                    {.messageLength = 1, .endOfThread = true, .unit = EUUrbUnit::Rows});
            },
            0x82080003},
        {"URB increment", kGeneration7,
            [](const Library& l) {
                return l.BuildUrbOperation4Descriptor(
                    {.messageLength = 1, .responseLength = 1, .operation = EUUrbAtomic::Increment});
            },
            0x02180005},
        {"URB move", kGeneration7,
            [](const Library& l) { return l.BuildUrbOperation4Descriptor({.messageLength = 1}); },
            0x02080004},
        {"evaluation at the centroid", kGeneration7,
            [](const Library& l) {
                return l.BuildEvalDescriptor({.messageLength = 1,
                    .responseLength = 4,
                    .simd16 = true,
                    .place = EUEvalPlace::Centroid});
            },
            0x02412000},
        {"evaluation at a sample", kGeneration7,
            [](const Library& l) {
                return l.BuildEvalSampleIndexDescriptor(
                    {.messageLength = 1, .responseLength = 2, .place = EUEvalPlace::Sample}, 3);
            },
            0x02201030},
        {"evaluation at an offset", kGeneration7,
            [](const Library& l) {
                return l.BuildEvalOffsetDescriptor(
                    {.messageLength = 1, .responseLength = 4, .channelGroup = true, .simd16 = true},
                    4, 12);
            },
            0x024108C4},
        {"read at an offset", kGeneration7,
            [](const Library& l) {
                return l.BuildOffsetReadDescriptor({.messageLength = 1,
                    .responseLength = 2,
                    .header = true,
                    .bits12To13 = 1,
                    .offset = 0x123});
            },
            0x022C1123},
        {"write at an offset", kGeneration7,
            [](const Library& l) {
                return l.BuildOffsetWriteDescriptor(
                    {.messageLength = 3, .header = true, .bit16 = true, .bits14To15 = 2});
            },
            0x060F8000},
    };
    for (const SDescriptorCase& test : cases) {
        for (const uint32_t generation : kEUGenerations) {
            if (test.generation == kEach || test.generation == generation) {
                EXPECT_EQ(test.build(*CLibrary(generation)), test.expected)
                    << test.name << " of generation code " << generation;
            }
        }
    }
}

// The message type that a kind becomes; 15 where the generation lacks it.
TEST(MessageDescriptors, DataPortKindsDependOnTargetAndGeneration) {
    constexpr uint32_t kNoDescriptor = ~0u;
    struct SCase {
        uint32_t generation;
        uint32_t target;
        uint32_t kind;
        uint32_t type;
    };
    constexpr SCase kReads[] = {
        {kGeneration6, 1, 5, 1},
        {kGeneration6, 0, 5, 3},
        {kGeneration6, 1, 7, kNoDescriptor},
        {kGeneration6, 4, 0, kNoDescriptor},
        {kGeneration7, 0, 2, 15},
        {kGeneration7, 1, 9, 5},
        {kGeneration7, 4, 9, kNoDescriptor},
        {kGeneration7, 0, 10, kNoDescriptor},
        {kGeneration7_5, 1, 9, 15},
        {kGeneration7_5, 4, 9, 5},
        {kGeneration7_5, 5, 0, kNoDescriptor},
    };
    constexpr SCase kWrites[] = {
        {kGeneration6, 0, 8, 7},
        {kGeneration6, 0, 9, kNoDescriptor},
        {kGeneration7, 0, 11, 6},
        {kGeneration7_5, 0, 11, 2},
        {kGeneration7_5, 0, 17, 7},
        {kGeneration7_5, 0, 18, kNoDescriptor},
    };
    const auto getType = [](uint32_t generation, uint32_t descriptor) {
        const uint32_t shift = generation == kGeneration6 ? 13 : 14;
        return descriptor ? descriptor >> shift & 0xF : kNoDescriptor;
    };
    for (const SCase& test : kReads) {
        const uint32_t descriptor = CLibrary(test.generation)
                                        ->BuildDataPortReadDescriptor({.messageLength = 1,
                                            .kind = EUDataPortRead{test.kind},
                                            .target = EUDataPort{test.target}});
        EXPECT_EQ(getType(test.generation, descriptor), test.type)
            << test.generation << ": read " << test.kind << " from " << test.target;
    }
    for (const SCase& test : kWrites) {
        const uint32_t descriptor = CLibrary(test.generation)
                                        ->BuildDataPortWriteDescriptor({.messageLength = 1,
                                            .kind = EUDataPortWrite{test.kind}});
        EXPECT_EQ(getType(test.generation, descriptor), test.type)
            << test.generation << ": write " << test.kind;
    }
}

} // namespace
} // namespace Dovr3D
