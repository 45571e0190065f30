// src/platform/record_layout.cpp holds the layout. Here stands what needs a value.
#include "platform/d3dddi.h"

#include <gtest/gtest.h>

#include "platform/d3dddi_callbacks.h"
#include "platform/d3dddi_caps.h"
#include "platform/d3dddi_resources.h"
#include "platform/d3dddi_state.h"
#include "platform/d3dddi_video.h"
#include "platform/d3dddi_video_hd.h"

namespace {

TEST(D3dddi, AFourCharacterFormatBeginsInTheLowByte) {
    EXPECT_EQ(FourCc("NULL"), 0x4C4C554Eu);
    EXPECT_EQ(FourCc("DXT1"), 0x31545844u);
}

} // namespace
