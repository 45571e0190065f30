// VC-1 streams by chance, for want of an encoder: behind the first bits of a picture, which say of
// what kind it is, all are random, and kept when a software decoder takes them without complaint.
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
    // Those that an application which parses the headers can't tell in full: DQUANT 2, and the main
    // profile's halved ranges.
    bool hasRareChoices = true;
};

SVc1Stream MakeVc1Stream(std::mt19937& random, const SVc1Wishes& wishes);
