// What an adapter lacks or must be helped with changes the commands, and never the picture.
#include <fstream>
#include <regex>

#include "sample_test.h"

namespace {

struct SFlag {
    std::string name;
    uint32_t word, bit;
};

// From the driver's own list, so that a new flag is tried as soon as it has a name.
std::vector<SFlag> ReadFlags() {
    std::ifstream list(ADAPTER_FLAG_LIST);
    const std::regex enumerator(R"( *(\w+) = (\d+) \* 32 \+ (\d+),)");
    std::vector<SFlag> flags;
    std::smatch match;
    for (std::string line; std::getline(list, line);) {
        if (std::regex_match(line, match, enumerator))
            flags.push_back(
                {match[1], uint32_t(std::stoi(match[2])), uint32_t(std::stoi(match[3]))});
    }
    return flags;
}

bool IsForVideo(const SFlag& flag) {
    return (flag.word >= 18 && flag.word <= 23) || flag.word >= 48;
}

class AdapterFlags : public SampleTest {};
ON_EACH_GENERATION(AdapterFlags);

TEST_P(AdapterFlags, LeaveThePictureAsItIs) {
    const std::vector<SFlag> flags = ReadFlags();
    ASSERT_GT(flags.size(), 100u);
    EXPECT_EQ(expected.visiblePixels, 48u);
    for (const SFlag& flag : flags) {
        if (IsForVideo(flag) || kernel.adapterBlock.IsSet(flag.word, flag.bit))
            continue;
        sim::CKernelMode machine(GetParam());
        machine.onFault = [&](const std::string& fault) {
            ADD_FAILURE() << flag.name << ": " << fault;
        };
        machine.adapterBlock.SetBit(flag.word, flag.bit);
        SFrame frame;
        ASSERT_NO_THROW(frame = Live(machine)) << flag.name;
        EXPECT_EQ(frame.visiblePixels, expected.visiblePixels) << flag.name;
        const auto differs = std::ranges::mismatch(
            frame.picture.pixels, expected.picture.pixels, [](D3DCOLOR one, D3DCOLOR other) {
                return IsColour(other).Matches(one);
            }).in1;
        EXPECT_TRUE(differs == frame.picture.pixels.end())
            << flag.name << " changes pixel " << differs - frame.picture.pixels.begin();
    }
}

} // namespace
