// What pixel and compute shaders of generation 6 read from buffers and write to textures.
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_serial/load_vorn6.h"
#include "dovr3d/compiler/lir/channel_serial/message_fixture.h"
#include "dovr3d/compiler/lir/channel_serial/store_vorn6.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;

constexpr uint32_t kResource = 2;

// Makes a load of resource 2 and hands its ownership to the holder. The second index is out of
// range and must leave the first in place, which the descriptor checked in
// ReadsWhereTheChannelsSay shows.
CHolder<CVorn6CSLdInstruction> MakeLoad(CLIRPool& pool, EAluOpcode opcode, uint32_t width) {
    CVorn6CSLdInstruction* load;
    EXPECT_EQ(CVorn6CSLdInstruction::Create(pool, opcode, width, load), kSuccess);
    NumberMessageRegisters(*load);
    load->SetResourceIndex(kResource);
    load->SetResourceIndex(128); // there is none
    return CHolder<CVorn6CSLdInstruction>(load);
}

TEST(Vorn6Load, ReadsWhereTheChannelsSay) {
    CLIRPool pool;
    for (const uint32_t width : {8u, 16u}) {
        for (const EAluOpcode opcode : {LD_RAW_SRV_VORN6, LD_STRUCTURED_SRV_VORN6}) {
            CEmission emission(kGeneration6, width);
            std::vector<uint32_t>& words = emission.memory.surfaces[kResource];
            for (uint32_t i = 0; i < 100; ++i)
                words.push_back(1000 + i);
            const auto load = MakeLoad(pool, opcode, width);
            // Addresses are in bytes. Channel 2 asks for byte 28, which is word 7 and holds 1007.
            // Channel 15 reaches word 46, well within the 100 words.
            for (uint32_t channel = 0; channel < width; ++channel)
                emission.machine.SetElement(eu::R(kFirstSource), channel, 4 * (3 * channel + 1));
            uint32_t descriptor = 0;
            // The handler notes the descriptor and passes the message on to the memory, which
            // still has to answer the load.
            emission.machine.SetSendHandler([&](const eu::SMessage& message) {
                descriptor = message.descriptor;
                emission.memory(message);
            });
            ASSERT_TRUE(emission.Run(CMessageInstructions{load.get()}));
            // The resource index is added into the low bits, so width 8 gives 0x418C202.
            EXPECT_EQ(descriptor, (width == 8 ? 0x418C200 : 0x628C300) + kResource);
            for (uint32_t channel = 0; channel < width; ++channel) {
                EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kAnswer), channel),
                    1001 + 3 * channel);
            }

            // The same load now has one address for all channels: byte 28 is word 7, hence 1007
            // everywhere.
            load->SetSourceImmediate(0, 28);
            ASSERT_TRUE(emission.Run(CMessageInstructions{load.get()}));
            EXPECT_THAT(
                emission.machine.Get<uint32_t>(eu::R(kAnswer), width), testing::Each(1007u));
        }
    }
}

TEST(Vorn6Load, IsTheSameOnlyAtTheSamePlace) {
    using CKey = SVorn6CSLdValueNumberingHashKey;
    CLIRPool pool;
    const auto first = MakeLoad(pool, LD_RAW_SRV_VORN6, 8);
    const auto second = MakeLoad(pool, LD_RAW_SRV_VORN6, 8);
    EXPECT_TRUE(first->IsValueNumberingCandidate());
    EXPECT_TRUE(HaveEqualKeys<CKey>(*first, *second));
    second->SetResourceIndex(1);
    EXPECT_FALSE(HaveEqualKeys<CKey>(*first, *second));
    // The resource is made equal again, so that the immediates are the one difference left.
    second->SetResourceIndex(kResource);
    first->SetSourceImmediate(0, 4);
    second->SetSourceImmediate(0, 8);
    EXPECT_FALSE(HaveEqualKeys<CKey>(*first, *second));

    // This class refuses the opcode LD_RAW_SRV and sets the pointer to null when it fails.
    CVorn6CSLdInstruction* load;
    EXPECT_EQ(CVorn6CSLdInstruction::Create(pool, LD_RAW_SRV, 8, load), kInvalidRequest);
    EXPECT_EQ(load, nullptr);
}

TEST(Vorn6Store, WritesTheTexelsOfItsHalf) {
    constexpr uint32_t kActive = 0xA53C;
    constexpr uint32_t kFlag = 1;
    CLIRPool pool;
    for (const bool isUpperHalf : {false, true}) {
        CEmission emission(kGeneration6, 16, {}, CEmission::EStage::Compute);
        // The shift puts the mask into the upper 16 bits, which are flag 1, and leaves flag 0
        // empty. Reading the wrong flag would give a mask of 0.
        emission.machine.SetElement(eu::kFlag0, 0, kActive << 16);
        CVorn6CSStoreInstruction* created;
        ASSERT_EQ(CVorn6CSStoreInstruction::Create(pool, STORE_UAV_TYPED, 16, created), kSuccess);
        const CHolder<CVorn6CSStoreInstruction> store(created);
        NumberMessageRegisters(*store);
        store->FixedSourceRegister(0) = kFlag;
        store->SetQuarter(isUpperHalf);
        // The address is there already. The flag is the first register read, the header the second.
        store->passState.preloadedPayload = 1 << 2;
        store->DropPreloadedRegisters();
        // This is where the address would have been moved to. Finding 77 in the message shows that
        // the preloaded register was not overwritten.
        emission.machine.Fill(eu::M(kMessageRegister + 1), 77u);

        uint32_t messages = 0;
        emission.machine.SetSendHandler([&](const eu::SMessage& message) {
            ++messages;
            EXPECT_EQ(message.function, 5u);
            EXPECT_EQ(message.descriptor, 0xC098500 + CEmission::kFirstWritableResource);
            EXPECT_EQ(message.channels, isUpperHalf ? 0xFF00u : 0xFFu);
            // The mask starts at the first channel of the half: the upper half sends 0xA53C >> 8,
            // which is 0xA5, while the lower sends all 16 bits.
            EXPECT_EQ(message.Get<uint16_t>(0, 0), isUpperHalf ? kActive >> 8 : kActive);
            // Apart from the mask the header keeps what its source register held.
            EXPECT_EQ(message.Get<uint32_t>(0, 5), CEmission::GetInitial(kFirstSource, 5));
            EXPECT_EQ(message.Get<uint32_t>(1, 3), 77u);
            // The four registers after header and address are the values to write. Each comes from
            // its own source, so register 2 is read from kFirstSource + 4.
            for (uint32_t i = 2; i < 6; ++i) {
                EXPECT_EQ(
                    message.Get<uint32_t>(i, 3), CEmission::GetInitial(kFirstSource + 2 * i, 3));
            }
        });
        ASSERT_TRUE(emission.Run(CMessageInstructions{store.get()}));
        // Without this count the test would pass if no message were sent, since the checks above
        // sit in the handler.
        EXPECT_EQ(messages, 1u);
    }
}

} // namespace
} // namespace Dovr3D
