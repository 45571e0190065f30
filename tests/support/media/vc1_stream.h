// VC-1 streams by chance, for want of an encoder. The first bits of a picture say of what kind it
// is; all others are random, and the picture is kept when it passes its trial (vc1_trial.h).
#pragma once

#include <random>

#include "simulator/media/codecs/vc1/headers.h"

struct SVc1Frame {
    // In the order of the file, each with its start code. The main profile has none.
    std::vector<uint8_t> bytes;
    // What it looks like, in NV12.
    std::vector<uint8_t> pixels;
    sim::vc1::SFrameElements elements;
};

struct SVc1Stream {
    sim::vc1::SSequence sequence;
    std::vector<SVc1Frame> frames; // in the order of decoding
};

struct SVc1Wishes {
    bool isAdvanced = true; // or of the main profile
    bool isInterlaced = false;
    uint32_t frameCount = 8;
    uint32_t width = 64;
    uint32_t height = 64;
    // What an application that parses the headers can't hand on in full: DQUANT 2, and the main
    // profile's halved ranges.
    bool hasRareChoices = true;
};

SVc1Stream MakeVc1Stream(std::mt19937& random, const SVc1Wishes& wishes);
