// The driver's formats beside the simulator's, which knows by itself what each hardware number
// means.
#include "dovr3d/runtime/resources/surface_format.h"

#include <gmock/gmock.h>

#include <map>
#include <optional>
#include <string>

#include "simulator/eu/refusal.h"
#include "simulator/gpu/format.h"

namespace {

using sim::ENumber;

constexpr std::pair<Dovr3D::ESurfaceFormat, const char*> kNames[] = {
#define SURFACE_FORMAT(name, ...) {Dovr3D::ESurfaceFormat::name, #name},
#include "commands/surface_format_list.inc"
#undef SURFACE_FORMAT
};

// Where a texel has its red, green, blue and alpha, and as what numbers.
using Fields = std::array<std::tuple<uint32_t, uint32_t, ENumber>, 4>;

Fields ReadFields(const sim::SFormat& format) {
    Fields fields;
    for (uint32_t i = 0; i < 4; ++i)
        fields[i] = {format.fields[i].shift, format.fields[i].bits, format.fields[i].number};
    return fields;
}

// Takes a name apart: "R10G10B10SnormA2Unorm" has three channels with a sign and one without. Null
// for a name that says no more than how the texels are compressed or which planes there are.
std::optional<Fields> ReadFields(const std::string& name) {
    static const std::map<std::string, ENumber> kNumbers = {{"Float", ENumber::Float},
        {"Unorm", ENumber::Unorm}, {"Snorm", ENumber::Snorm}, {"Srgb", ENumber::Srgb},
        {"Uint", ENumber::Uint}, {"Sint", ENumber::Sint}, {"Uscaled", ENumber::Uscaled},
        {"Sscaled", ENumber::Sscaled}};
    // Luminance and the colours of a palette are three channels in one, intensity is all four.
    static const std::map<char, std::string> kChannels = {{'R', "0"}, {'G', "1"}, {'B', "2"},
        {'A', "3"}, {'L', "012"}, {'P', "012"}, {'I', "0123"}, {'X', ""}};
    Fields fields;
    fields.fill({0, 0, ENumber::Unorm});
    uint32_t shift = 0;
    std::string unnumbered;
    for (size_t at = 0, end; at < name.size(); at = end) {
        end = std::min(name.find_first_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ", at + 1), name.size());
        const std::string part = name.substr(at, end - at);
        if (const auto number = kNumbers.find(part); number != kNumbers.end()) {
            for (const char channel : unnumbered) {
                const bool isLinear = number->second == ENumber::Srgb && channel == '3';
                std::get<ENumber>(fields[channel - '0']) =
                    isLinear ? ENumber::Unorm : number->second;
            }
            unnumbered.clear();
            continue;
        }
        const auto channels = kChannels.find(part[0]);
        if (channels == kChannels.end() || part.size() < 2 || !std::isdigit(part[1]))
            return std::nullopt;
        const uint32_t bits = std::stoul(part.substr(1));
        for (const char channel : channels->second)
            fields[channel - '0'] = {shift, bits, ENumber::Unorm};
        unnumbered += channels->second;
        shift += bits;
    }
    return fields;
}

// Null for a number that no program can have the driver use.
const sim::SFormat* FindMeaning(uint32_t hardwareFormat) {
    try {
        return &sim::FormatOf(hardwareFormat);
    } catch (const eu::CRefusal&) {
        return nullptr;
    }
}

TEST(SurfaceFormat, IsWhatItsNameSaysToTheHardware) {
    for (uint32_t number = 0; number < 512; ++number) {
        const sim::SFormat* meant = FindMeaning(number);
        if (!meant)
            continue;
        bool isNamed = false;
        for (const auto& [format, name] : kNames) {
            const Dovr3D::SFormatDescription description = Dovr3D::DescribeFormat(format);
            if (description.hardwareFormat != number)
                continue;
            isNamed = true;
            if (const std::optional<Fields> fields = ReadFields(std::string(name))) {
                EXPECT_EQ(*fields, ReadFields(*meant)) << name;
                EXPECT_EQ(description.bitsPerElement, 8 * meant->bytes) << name;
                EXPECT_EQ(description.isInteger, meant->IsInteger()) << name;
            }
        }
        EXPECT_TRUE(isNamed) << number;
    }
}

} // namespace
