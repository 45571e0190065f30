// Reads what a kernel asks of the sampler, and puts the texels into the registers that wait for
// them.
#include <string_view>

#include "simulator/gpu/shader_stage.h"

namespace sim {
namespace {

enum EType : uint32_t {
    kSample,
    kWithBias,
    kWithLevel,
    kCompare,
    kWithGradients,
    kCompareWithBias,
    kCompareWithLevel,
    kLoad,
    kGather,
    kLevelQuery,
    kSizeQuery,
    kSampleInfo,
    kSampleAndKill,
    kGatherCompare = 16,
    kCompareWithGradients = 20,
    kLoadControl = 29,
    kLoadSample = 30,
};

// The parameters of a message in their order. u, v, r, a: coordinates; b: bias; l: level;
// c: reference; s: sample; m: its control word; 0 to 5: du/dx, du/dy, dv/dx and so on.
struct SLayout {
    EType type;
    // The order on generation 6, and for two vertices on all generations.
    std::string_view coordinatesFirst;
    std::string_view coordinatesLast;
};

constexpr SLayout kLayouts[] = {
    {kSample, "uvra", "uvra"},
    {kWithBias, "uvrab", "buvra"},
    {kWithLevel, "uvral", "luvra"},
    {kCompare, "uvrac", "cuvra"},
    {kWithGradients, "uvra012345", "u01v23r45a"},
    {kCompareWithBias, "uvracb", "cbuvra"},
    {kCompareWithLevel, "uvracl", "cluvra"},
    {kLoad, "uvrls", "ulvr"},
    {kGather, "uvra", "uvra"},
    {kLevelQuery, "uvra", "uvra"},
    {kSizeQuery, "l", "l"},
    {kSampleInfo, "", ""},
    {kSampleAndKill, "uvra", "uvra"},
    {kGatherCompare, "uvrac", "cuvra"},
    {kCompareWithGradients, "uvra012345c", "cu01v23r45a"},
    {kLoadControl, "uvr", "uvr"},
    {kLoadSample, "uvrlsm", "smuvr"},
};

// A message to the sampler. A "lane" is a pixel, or one of two vertices.
class CRequest {
public:
    CRequest(const eu::SMessage& message, bool isSixth)
        : message_(message), hasHeader_(Bit(message.descriptor, 19)) {
        const uint32_t d = message.descriptor;
        type = static_cast<EType>(isSixth ? Bits(d, 15, 12) : Bits(d, 16, 12));
        registersEach_ = isSixth ? Bits(d, 17, 16) : Bits(d, 18, 17);
        const SLayout* layout = std::ranges::find(kLayouts, type, &SLayout::type);
        if (layout == std::end(kLayouts) || registersEach_ > 2)
            Refuse("sampler message ", std::hex, d);
        order_ = isSixth || !registersEach_ ? layout->coordinatesFirst : layout->coordinatesLast;
        options = hasHeader_ ? message.Get<uint32_t>(0, 2) : 0;
    }

    uint32_t Lanes() const { return registersEach_ ? 8 * registersEach_ : 2; }

    bool TakesPart(uint32_t lane) const {
        const uint32_t channels = message_.channels >> message_.firstChannel;
        return registersEach_ ? Bit(channels, lane) : Bits(channels, 4 * lane + 3, 4 * lane);
    }

    // Answers a parameter by its letter. A parameter that the message leaves out is 0.
    uint32_t Word(char name, uint32_t lane) const {
        const size_t index = order_.find(name);
        if (index == order_.npos)
            return 0;
        const uint32_t number =
            hasHeader_ + (registersEach_ ? index * registersEach_ + lane / 8 : index / 4);
        if (number >= message_.payload.size() / eu::kRegisterSize)
            return 0;
        return message_.Get<uint32_t>(number, registersEach_ ? lane % 8 : 4 * lane + index % 4);
    }

    float Value(char name, uint32_t lane) const { return AsFloat(Word(name, lane)); }

    std::array<int32_t, 3> Offset() const {
        return {SignExtend(Bits(options, 11, 8), 4), SignExtend(Bits(options, 7, 4), 4),
            SignExtend(Bits(options, 3, 0), 4)};
    }

    SLookup Lookup(uint32_t lane) const {
        SLookup lookup = {.bias = Value('b', lane), .offset = Offset(), .namesFace = Has('0')};
        const uint32_t corner = lane & ~3u; // the first of the two by two pixels
        for (uint32_t i = 0; i < 3; ++i) {
            const char name = "uvr"[i];
            lookup.at[i] = Value(name, lane);
            if (Has('0')) {
                lookup.alongX[i] = Value('0' + 2 * i, lane);
                lookup.alongY[i] = Value('1' + 2 * i, lane);
            } else if (registersEach_ && !Has('l')) {
                lookup.alongX[i] = Value(name, corner + 1) - Value(name, corner);
                lookup.alongY[i] = Value(name, corner + 2) - Value(name, corner);
            }
        }
        if (Has('l'))
            lookup.lod = Value('l', lane);
        if (Has('c'))
            lookup.reference = Value('c', lane);
        return lookup;
    }

    // Writes a lane's answer. For sixteen pixels, channels that are not wanted leave no gap.
    void Respond(uint32_t lane, const Vector4& value) const {
        uint32_t number = lane / 8;
        for (uint32_t channel = 0; channel < 4; ++channel) {
            const bool isWanted = !Bit(options, 12 + channel);
            if (isWanted && registersEach_)
                message_.Respond(number, lane % 8, value[channel]);
            else if (isWanted &&
                     Bit(message_.channels >> message_.firstChannel, 4 * lane + channel))
                message_.Respond(0, 4 * lane + channel, value[channel]);
            number += isWanted || registersEach_ == 1 ? registersEach_ : 0;
        }
    }

    EType type;
    uint32_t options;

private:
    bool Has(char name) const { return order_.find(name) != order_.npos; }

    const eu::SMessage& message_;
    const bool hasHeader_;
    uint32_t registersEach_; // how many registers a parameter has; 0 for two vertices
    std::string_view order_;
};

Vector4 Integers(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    return {AsFloat(x), AsFloat(y), AsFloat(z), AsFloat(w)};
}

// Reads a texel without filtering. Texels outside the surface are 0. The sampler knows of a fast
// clear only in surfaces with several samples.
Vector4 Load(const SSurface& surface, const CRequest& request, uint32_t lane) {
    const std::array<int32_t, 3> offset = request.Offset();
    STexel texel = {request.Word('u', lane) + offset[0]};
    if (surface.type >= ESurfaceType::Buffer)
        return texel.x < surface.width ? surface.Load(texel) : Vector4{};
    if (request.Word('l', lane) > surface.lastLevel - surface.firstLevel)
        return {};
    texel.level = surface.firstLevel + request.Word('l', lane);
    const bool isLine = surface.type == ESurfaceType::Line;
    texel.y = isLine ? 0 : request.Word('v', lane) + offset[1];
    texel.slice = surface.Slices(0) > 1 ? request.Word(isLine ? 'v' : 'r', lane) : 0;
    texel.sample = request.Word('s', lane) % surface.samples;
    if (texel.x >= surface.Width(texel.level) || texel.y >= surface.Height(texel.level) ||
        texel.slice >= surface.Slices(texel.level))
        return {};
    const bool isCleared = surface.samples > 1 && surface.IsFastCleared(texel.x, texel.y);
    return isCleared ? surface.clearColour : surface.Load(texel);
}

Vector4 SizeOf(const SSurface& surface, uint32_t lod) {
    const uint32_t levels = surface.lastLevel - surface.firstLevel + 1;
    const uint32_t level = surface.firstLevel + lod;
    return lod < levels ? Integers(surface.Width(level), surface.Height(level),
                              surface.Slices(level), levels)
                        : Integers(0, 0, 0, levels);
}

} // namespace

void CShaderStage::Sample(const eu::SMessage& message) {
    const CRequest request(message, context_.IsSixth());
    const SSurface& surface = Surface(Bits(message.descriptor, 7, 0), false);
    uint32_t survivors = 0xFFFF;
    const auto answer = [&](uint32_t lane) -> Vector4 {
        if (surface.type == ESurfaceType::None)
            return {};
        switch (request.type) {
        case kLoad:
        case kLoadSample:
            return Load(surface, request, lane);
        case kLoadControl:
            return {};
        case kSizeQuery:
            return SizeOf(surface, request.Word('l', lane));
        case kSampleInfo:
            return Integers(surface.samples, 0, 0, 0);
        default:
            break;
        }
        if (surface.type >= ESurfaceType::Buffer)
            return Load(surface, request, lane);
        const SLookup lookup = request.Lookup(lane);
        CSampler sampler(surface, Sampler(Bits(message.descriptor, 11, 8)), lookup);
        if (request.type == kLevelQuery)
            return {Clamp<float>(sampler.Lod(), 0, surface.lastLevel - surface.firstLevel),
                sampler.Lod(), 0, 0};
        if (request.type == kGather || request.type == kGatherCompare)
            return sampler.Gather(Bits(request.options, 17, 16));
        const Vector4 value = sampler.Sample();
        survivors &= ~(uint32_t{sampler.HasMetKey()} << lane);
        return value;
    };
    for (uint32_t lane = 0; lane < request.Lanes(); ++lane) {
        if (request.TakesPart(lane))
            request.Respond(lane, answer(lane));
    }
    if (request.type == kSampleAndKill)
        message.Respond(4, 0, survivors);
}

} // namespace sim
