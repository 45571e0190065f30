// Sets platforms up and makes records that free themselves.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "services/platform_descriptor.h"
#include "surface_layout/platform_context.h"
#include "surface_layout/resource_info.h"

// std::unique_ptr doesn't call this for null, so a refused record needs no special care.
struct SFreeRecord {
    void operator()(SarqResInfo* info) const { SarqResFree(info); }
};
using CRecord = std::unique_ptr<SarqResInfo, SFreeRecord>;

// Null when the description is refused, so callers check before they use it.
inline CRecord Create(const SarqResCreateParams& params) {
    return CRecord(SarqResCreate(&params));
}

inline constexpr uint32_t kGenerations[] = {Dovr3D::kGeneration5, Dovr3D::kGeneration5_75,
    Dovr3D::kGeneration6, Dovr3D::kGeneration7, Dovr3D::kGeneration7_5};

class LayoutTest : public testing::Test {
protected:
    // GoogleTest makes a new fixture for each test, so flags and generation left in the global
    // context by one test don't reach the next.
    LayoutTest() { SetUpPlatform(Dovr3D::kGeneration7); }

    // Flags that a test doesn't name are clear.
    static void SetUpPlatform(uint32_t generation, const SarqSecondFlagTable& secondFlags = {},
        const SarqFirstFlagTable& firstFlags = {}) {
        Dovr3D::SPlatformDescriptor platform{};
        platform.renderCoreGeneration = generation;
        EXPECT_EQ(SarqCreateGlobalContext(platform, firstFlags, secondFlags, 2), 0u);
    }
    // Offsets count bytes and the table holds 32-bit words: offset 8 and bit 3 set table[2] to 8.
    // The other flags stay clear.
    static SarqSecondFlagTable With(SarqSecondFlag flag) {
        SarqSecondFlagTable table{};
        table[flag.offset / 4] = 1u << flag.bit;
        return table;
    }
    // The type of the flag picks the overload, so a flag can't end up in the wrong table.
    static SarqFirstFlagTable With(SarqFirstFlag flag) {
        SarqFirstFlagTable table{};
        table[flag.offset / 4] = 1u << flag.bit;
        return table;
    }

    // A Y-tiled texture of 32 bits per pixel without further levels, laid out at once.
    static SarqResCreateParams Texture(uint32_t width, uint32_t height) {
        // Callers change single fields before they pass this to Create.
        SarqResCreateParams params{};
        params.type = SarqType::Texture2D;
        params.format = SarqFormat::kB8G8R8A8Unorm;
        params.flags = {SarqPlacement::kTileY, SarqUsage::kTexture, 0};
        params.width = width;
        params.height = height;
        params.depth = 1;
        params.arraySize = 1;
        params.layOutNow = 1;
        return params;
    }
};
