// What becomes of shaded pixels, by chance: tests, blending and masks on one to four targets of any
// format and number of samples, with each kind of depth buffer. A plain model knows every pixel.
#include <random>

#include "services/adapter_flag.h"
#include "simulator/eu/real.h"
#include "state_test.h"
#include "support/seeds.h"

namespace {

using Value4 = std::array<double, 4>;

double FromSrgb(double value) {
    return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
}
double ToSrgb(double value) {
    return value <= 0.0031308 ? value * 12.92 : 1.055 * std::pow(value, 1 / 2.4) - 0.055;
}

struct STargetFormat {
    // Of each field the channel, where it begins and how many bits it has.
    template <class Visit>
    void ForEachField(Visit visit) const {
        for (UINT at = 0, shift = 0; at < fields.size(); ++at) {
            const size_t channel = std::string_view("rgba").find(fields[at++]);
            UINT bits = 0;
            for (; at < fields.size() && fields[at] != ' '; ++at)
                bits = 10 * bits + fields[at] - '0';
            if (channel < 4)
                visit(channel, shift, bits);
            shift += bits;
        }
    }
    // Colours that it lacks are 0, and a missing alpha is 1.
    Value4 Decode(const BYTE* texel) const {
        Value4 value = {0, 0, 0, 1};
        ForEachField([&](size_t channel, UINT shift, UINT bits) {
            uint32_t word = 0;
            std::memcpy(&word, texel + shift / 32 * 4, std::min(4u, bytes));
            const uint32_t largest = ~0u >> (32 - bits), raw = word >> shift % 32 & largest;
            value[channel] = !isFloat     ? double(raw) / largest
                             : bits == 32 ? std::bit_cast<float>(raw)
                                          : eu::FromHalf(uint16_t(raw));
        });
        return value;
    }

    D3DDDIFORMAT format;
    UINT bytes;
    std::string_view fields; // from the lowest bit on
    bool isFloat = false;
};

constexpr STargetFormat kTargetFormats[] = {{D3DDDIFMT_R5G6B5, 2, "b5 g6 r5"},
    {D3DDDIFMT_A1R5G5B5, 2, "b5 g5 r5 a1"}, {D3DDDIFMT_A4R4G4B4, 2, "b4 g4 r4 a4"},
    {D3DDDIFMT_X8R8G8B8, 4, "b8 g8 r8 x8"}, {D3DDDIFMT_A8R8G8B8, 4, "b8 g8 r8 a8"},
    {D3DDDIFMT_A2R10G10B10, 4, "b10 g10 r10 a2"}, {D3DDDIFMT_A2B10G10R10, 4, "r10 g10 b10 a2"},
    {D3DDDIFMT_G16R16, 4, "r16 g16"}, {D3DDDIFMT_A16B16G16R16, 8, "r16 g16 b16 a16"},
    {D3DDDIFMT_R16F, 2, "r16", true}, {D3DDDIFMT_G16R16F, 4, "r16 g16", true},
    {D3DDDIFMT_A16B16G16R16F, 8, "r16 g16 b16 a16", true}, {D3DDDIFMT_R32F, 4, "r32", true},
    {D3DDDIFMT_G32R32F, 8, "r32 g32", true},
    {D3DDDIFMT_A32B32G32R32F, 16, "r32 g32 b32 a32", true}};

bool Holds(UINT function, double value, double other) {
    const UINT relation = value < other ? 1 : value == other ? 2 : 4;
    return (function - D3DCMP_NEVER) & relation;
}

class RandomOutput : public StateTest {
protected:
    static constexpr UINT kWidth = 7, kHeight = 6;

    struct STarget {
        const STargetFormat* format = nullptr;
        UINT operations = 0;
        sim::SResource* surface = nullptr;
        sim::SResource* copy = nullptr; // of what has several samples
        bool isWritten = true;          // by the shader, which may leave out any but the first
        std::vector<Value4> pixels = {}, before = {};
        sim::Float4 colour = {};
    };

    void SetUp() override {}
    UINT Pick(UINT count) { return chance_() % count; }
    template <class Value>
    Value PickOf(std::initializer_list<Value> values) {
        return values.begin()[Pick(values.size())];
    }
    UINT Get(UINT state) const { return states_.at(state); }

    void Choose(UINT state, std::initializer_list<UINT> values) {
        if (states_.contains(state) && Pick(3))
            return;
        const UINT value = PickOf(values);
        states_[state] = value;
        device->SetRenderState(state, value);
    }
    void ChooseStates() {
        constexpr auto bits = [](float value) { return std::bit_cast<UINT>(value); };
        for (const UINT state :
            {D3DRS_SRCBLEND, D3DRS_DESTBLEND, D3DRS_SRCBLENDALPHA, D3DRS_DESTBLENDALPHA})
            Choose(state, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 14, 15});
        for (const UINT state : {D3DRS_BLENDOP, D3DRS_BLENDOPALPHA})
            Choose(state, {1, 1, 2, 3, 4, 5});
        for (const UINT state : {D3DRS_ALPHABLENDENABLE, D3DRS_SEPARATEALPHABLENDENABLE,
                 D3DRS_ZENABLE, D3DRS_ZWRITEENABLE, D3DRS_STENCILENABLE, D3DRS_TWOSIDEDSTENCILMODE,
                 D3DRS_SCISSORTESTENABLE})
            Choose(state, {FALSE, TRUE});
        Choose(D3DRS_ALPHATESTENABLE, {FALSE, FALSE, TRUE});
        Choose(D3DRS_SRGBWRITEENABLE, {FALSE, FALSE, FALSE, TRUE});
        Choose(D3DRS_BLENDFACTOR, {0x40C02080, 0xFF000000, 0x10FFFFFF});
        for (const UINT state : {D3DRS_COLORWRITEENABLE, D3DRS_COLORWRITEENABLE1,
                 D3DRS_COLORWRITEENABLE2, D3DRS_COLORWRITEENABLE3})
            Choose(state, {15, 15, 15, 7, 8, 5, 0});
        for (const UINT state :
            {D3DRS_ALPHAFUNC, D3DRS_ZFUNC, D3DRS_STENCILFUNC, D3DRS_CCW_STENCILFUNC})
            Choose(state, {1, 2, 3, 4, 5, 6, 7, 8, 8, 8, 4});
        Choose(D3DRS_ALPHAREF, {0x40, 0x80, 0xC0});
        for (const UINT state : {D3DRS_STENCILFAIL, D3DRS_STENCILZFAIL, D3DRS_STENCILPASS,
                 D3DRS_CCW_STENCILFAIL, D3DRS_CCW_STENCILZFAIL, D3DRS_CCW_STENCILPASS})
            Choose(state, {1, 2, 3, 4, 5, 6, 7, 8});
        Choose(D3DRS_STENCILREF, {0, 1, 0x55, 0xFF});
        Choose(D3DRS_STENCILMASK, {0xFF, 0xFF, 0x0F});
        Choose(D3DRS_STENCILWRITEMASK, {0xFF, 0xFF, 0xF0, 0});
        Choose(D3DRS_DEPTHBIAS, {0, 0, bits(0.0625f), bits(-0.0625f)});
    }

    // ---- The model

    Value4 Weight(UINT factor, const Value4& source, const Value4& background) const {
        const SColour constant = SColour::Of(Get(D3DRS_BLENDFACTOR));
        const auto all = [](double value) { return Value4{value, value, value, value}; };
        switch (factor) {
        case D3DBLEND_ZERO:
            return all(0);
        case D3DBLEND_SRCCOLOR:
            return source;
        case D3DBLEND_SRCALPHA:
            return all(source[3]);
        case D3DBLEND_DESTALPHA:
            return all(background[3]);
        case D3DBLEND_DESTCOLOR:
            return background;
        case D3DBLEND_SRCALPHASAT: {
            const double least = std::min(source[3], 1 - background[3]);
            return {least, least, least, 1};
        }
        case D3DBLEND_BLENDFACTOR:
            return {constant.r, constant.g, constant.b, constant.a};
        default: // each stands behind its opposite
            Value4 weight = Weight(factor - 1, source, background);
            for (double& value : weight)
                value = 1 - value;
            return weight;
        }
    }
    Value4 Blend(const Value4& source, const Value4& background) const {
        Value4 result;
        for (UINT i = 0; i < 4; ++i) {
            const bool isApart = i == 3 && Get(D3DRS_SEPARATEALPHABLENDENABLE);
            const UINT operation = Get(isApart ? D3DRS_BLENDOPALPHA : D3DRS_BLENDOP);
            const double x = source[i] * Weight(Get(isApart ? D3DRS_SRCBLENDALPHA : D3DRS_SRCBLEND),
                                             source, background)[i];
            const double y =
                background[i] * Weight(Get(isApart ? D3DRS_DESTBLENDALPHA : D3DRS_DESTBLEND),
                                    source, background)[i];
            result[i] = operation == D3DBLENDOP_ADD           ? x + y
                        : operation == D3DBLENDOP_SUBTRACT    ? x - y
                        : operation == D3DBLENDOP_REVSUBTRACT ? y - x
                        : operation == D3DBLENDOP_MIN         ? std::min(source[i], background[i])
                                                              : std::max(source[i], background[i]);
        }
        return result;
    }
    bool IsSrgb(UINT index) const {
        return index == 0 && Get(D3DRS_SRGBWRITEENABLE) &&
               targets_[0].operations & FORMATOP_SRGBWRITE;
    }
    Value4 Write(UINT index, Value4 source, Value4 background) const {
        const STarget& target = targets_[index];
        const Value4 before = background;
        const bool isSrgb = IsSrgb(index);
        if (isSrgb)
            std::transform(&background[0], &background[3], &background[0], FromSrgb);
        const auto clamp = [&](Value4& value) {
            for (double& channel : value)
                channel = target.format->isFloat ? channel : std::clamp(channel, 0.0, 1.0);
        };
        clamp(source);
        if (Get(D3DRS_ALPHABLENDENABLE))
            source = Blend(source, background);
        clamp(source);
        if (isSrgb)
            std::transform(&source[0], &source[3], &source[0], ToSrgb);
        const UINT mask =
            Get(index ? D3DRS_COLORWRITEENABLE1 + index - 1 : UINT{D3DRS_COLORWRITEENABLE});
        for (UINT i = 0; i < 4; ++i)
            source[i] = mask >> i & 1 ? source[i] : before[i];
        return source;
    }
    BYTE ChangeStencil(UINT operation, BYTE value) const {
        switch (operation) {
        case D3DSTENCILOP_ZERO:
            return 0;
        case D3DSTENCILOP_REPLACE:
            return Get(D3DRS_STENCILREF);
        case D3DSTENCILOP_INCRSAT:
            return value + (value < 255);
        case D3DSTENCILOP_DECRSAT:
            return value - (value > 0);
        case D3DSTENCILOP_INVERT:
            return ~value;
        case D3DSTENCILOP_INCR:
            return value + 1;
        case D3DSTENCILOP_DECR:
            return value - 1;
        default:
            return value;
        }
    }
    bool PassesDepthAndStencil(UINT pixel, double z, bool isClockwise) {
        if (!depth_)
            return true;
        BYTE& stencil = stencils_[pixel];
        const bool testsDepth = Get(D3DRS_ZENABLE);
        const auto testDepth = [&] {
            if (!givesDepth_)
                z = std::clamp(z + std::bit_cast<float>(Get(D3DRS_DEPTHBIAS)), 0.0, 1.0);
            if (testsDepth && !Holds(Get(D3DRS_ZFUNC), z, depths_[pixel]))
                return false;
            if (testsDepth && Get(D3DRS_ZWRITEENABLE))
                depths_[pixel] = z;
            return true;
        };
        if (!Get(D3DRS_STENCILENABLE) || !hasStencil_)
            return testDepth();
        const bool isOther = Get(D3DRS_TWOSIDEDSTENCILMODE) && !isClockwise;
        const UINT mask = Get(D3DRS_STENCILMASK), writeMask = Get(D3DRS_STENCILWRITEMASK);
        const bool passesStencil = Holds(Get(isOther ? D3DRS_CCW_STENCILFUNC : D3DRS_STENCILFUNC),
            Get(D3DRS_STENCILREF) & mask, stencil & mask);
        const bool passes = passesStencil && testDepth();
        const UINT operation = passes ? Get(isOther ? D3DRS_CCW_STENCILPASS : D3DRS_STENCILPASS)
                               : passesStencil
                                   ? Get(isOther ? D3DRS_CCW_STENCILZFAIL : D3DRS_STENCILZFAIL)
                                   : Get(isOther ? D3DRS_CCW_STENCILFAIL : D3DRS_STENCILFAIL);
        stencil = (stencil & ~writeMask) | (ChangeStencil(operation, stencil) & writeMask);
        return passes;
    }

    // ---- The device

    std::vector<Value4> Read(const STarget& target) {
        if (target.copy)
            device->Blt(target.surface, target.copy);
        const std::vector<BYTE> bytes =
            device->ReadBytes(target.copy ? target.copy : target.surface);
        std::vector<Value4> pixels;
        for (size_t at = 0; at < bytes.size(); at += target.format->bytes)
            pixels.push_back(target.format->Decode(&bytes[at]));
        return pixels;
    }

    void MakeSurfaces() {
        targets_.clear();
        const UINT samples =
            PickOf<UINT>({0, 0, 0, 2, 4, GetParam() == sim::kGeneration6 ? 4u : 8u});
        const UINT count = 1 + (Pick(2) ? 0 : Pick(4));
        while (targets_.size() < count) {
            const STargetFormat& format = kTargetFormats[Pick(std::size(kTargetFormats))];
            const auto formats = adapter->Formats();
            const auto offered = std::ranges::find(formats, format.format, &FORMATOP::Format);
            if (offered == std::end(formats) ||
                !(offered->Operations & FORMATOP_OFFSCREEN_RENDERTARGET) ||
                (samples && !(offered->FlipMsTypes >> (samples - 1) & 1)))
                continue;
            STarget target = {&format, offered->Operations};
            target.surface = device->CreateRenderTarget(kWidth, kHeight, format.format, samples);
            if (samples)
                target.copy = device->CreateRenderTarget(kWidth, kHeight, format.format);
            targets_.push_back(target);
            Note("target of format", int(format.format), "with samples", samples);
        }
        for (UINT i = 0; i < 4; ++i)
            device->SetRenderTarget(i, i < count ? targets_[i].surface : nullptr);

        auto format = PickOf<D3DDDIFORMAT>({D3DDDIFORMAT(0), D3DDDIFMT_D16, D3DDDIFMT_X8D24,
            D3DDDIFMT_S8D24, D3DDDIFMT_S8D24, FourCc("INTZ"), FourCc("DF16"), FourCc("DF24")});
        if (samples && format > 0xFF)
            format = D3DDDIFMT_S8D24;
        hasStencil_ = format == D3DDDIFMT_S8D24 || format == FourCc("INTZ");
        depth_ = !format         ? nullptr
                 : format > 0xFF ? device->CreateTexture(
                                       kWidth, kHeight, 1, format, D3DDDI_RESOURCEFLAGS::ZBuffer)
                                 : device->CreateDepthStencil(kWidth, kHeight, format, samples);
        device->SetDepthStencil(depth_);
        Note("depth of format", int(format));
        depths_.resize(kWidth * kHeight);
        stencils_.resize(kWidth * kHeight);
        sampleCount_ = std::max(samples, 1u);
        Clear({0, 0, kWidth, kHeight}, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL);

        std::string text = "ps_3_0\n";
        for (UINT i = 0; i < count; ++i) {
            targets_[i].isWritten = !i || Pick(4);
            if (targets_[i].isWritten)
                text += "mov oC" + std::to_string(i) + ", c" + std::to_string(i) + "\n";
        }
        givesDepth_ = !Pick(4);
        if (givesDepth_)
            text += "mov oDepth, c4.x\n";
        UsePixelShader(text);
    }

    RECT PickArea() {
        const LONG left = Pick(kWidth), top = Pick(kHeight);
        return Pick(2) ? RECT{0, 0, LONG(kWidth), LONG(kHeight)}
                       : RECT{left, top, left + 1 + LONG(Pick(kWidth - left)),
                             top + 1 + LONG(Pick(kHeight - top))};
    }

    void Clear(const RECT& area, UINT flags) {
        const SColour colour =
            SColour::Of(PickOf<D3DCOLOR>({0x60C04080, 0, 0xFFFFFFFF, 0xFF00FF00}));
        const float z = Pick(9) / 8.0f;
        const UINT stencil = PickOf<UINT>({0, 1, 0x55});
        if (!depth_)
            flags &= ~(D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL);
        if (!hasStencil_)
            flags &= ~D3DCLEAR_STENCIL;
        if (!flags)
            return;
        Note("clear", area, flags);
        device->SetViewport(0, 0, kWidth, kHeight);
        for (const UINT state : {D3DRS_SCISSORTESTENABLE, D3DRS_SRGBWRITEENABLE}) {
            states_.erase(state);
            device->SetRenderState(state, FALSE);
        }
        for (STarget& target : targets_)
            target.before = target.pixels = Read(target);
        device->Clear(flags, colour.Packed(), z, stencil, {area});
        for (LONG y = area.top; y < area.bottom; ++y) {
            for (LONG x = area.left; x < area.right; ++x) {
                const UINT pixel = y * kWidth + x;
                for (STarget& target : targets_) {
                    if (flags & D3DCLEAR_TARGET)
                        target.pixels[pixel] = {colour.r, colour.g, colour.b, colour.a};
                }
                if (flags & D3DCLEAR_ZBUFFER)
                    depths_[pixel] = z;
                if (flags & D3DCLEAR_STENCIL)
                    stencils_[pixel] = stencil;
            }
        }
        for (UINT i = 0; i < targets_.size(); ++i)
            Compare(i);
    }

    // Pixel by pixel; their centres lie on whole numbers.
    void DrawArea(
        const RECT& area, const RECT& viewport, float z, bool isClockwise, bool isTransformed) {
        const float w = isTransformed ? 1 : PickOf<float>({0.5f, 1, 4});
        std::vector<sim::Float4> corners;
        for (UINT i = 0; i < 4; ++i) {
            const bool isRight = isClockwise ? i & 1 : i & 2, isLow = isClockwise ? i & 2 : i & 1;
            const float x = (isRight ? area.right : area.left) - 0.5f,
                        y = (isLow ? area.bottom : area.top) - 0.5f;
            if (isTransformed) {
                corners.push_back({x, y, z, 1});
            } else {
                corners.push_back({w * (2 * (x - viewport.left) / (viewport.right - viewport.left) -
                                           1),
                    w * (1 - 2 * (y - viewport.top) / (viewport.bottom - viewport.top)), w * z, w});
            }
        }
        device->SetVertexFormat(
            {{D3DDECLTYPE_FLOAT4, isTransformed ? D3DDECLUSAGE_POSITIONT : D3DDECLUSAGE_POSITION}});
        device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners);
    }

    void Step() {
        if (!Pick(4)) {
            const UINT flags = 1 + Pick(7);
            Clear(PickArea(), flags);
        }
        ChooseStates();
        std::vector<sim::Float4> colours;
        for (const STarget& target : targets_) {
            sim::Float4& colour = colours.emplace_back();
            for (float& value : colour)
                value = target.format->isFloat ? float(Pick(97)) / 32 - 1
                                               : float(Pick(40)) / 32 - 0.125f;
        }
        // Never the reference itself.
        colours[0][3] = float(PickOf<UINT>({0, 0x20, 0x60, 0xA0, 0xE0, 0xFF})) / 255;
        device->SetPixelShaderConstantF(0, colours);

        for (STarget& target : targets_)
            target.before = target.pixels = Read(target);

        const RECT viewport = PickArea(), scissor = PickArea(), area = PickArea();
        const float nearest = Pick(2) / 4.0f, farthest = 1 - Pick(2) / 4.0f;
        device->SetViewport(viewport.left, viewport.top, viewport.right - viewport.left,
            viewport.bottom - viewport.top, nearest, farthest);
        device->SetScissorRect(scissor);
        const double z = Pick(9) / 8.0;
        const bool isClockwise = Pick(2), isTransformed = Pick(2);
        const double given = Pick(9) / 8.0;
        const double depth = givesDepth_     ? given
                             : isTransformed ? z
                                             : nearest + z * (farthest - nearest);
        device->SetPixelShaderConstantF(4, {{float(given), 0, 0, 0}});
        const HANDLE query = device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION);
        const bool counts = Pick(2);
        Note("draw", area, "at", z, isTransformed ? "transformed" : "", "viewport", viewport,
            "scissor", scissor);
        if (counts)
            device->BeginQuery(query);
        DrawArea(area, viewport, z, isClockwise, isTransformed);
        if (counts)
            device->EndQuery(query);

        UINT passed = 0;
        const bool passesAlpha =
            !Get(D3DRS_ALPHATESTENABLE) ||
            Holds(Get(D3DRS_ALPHAFUNC), std::lround(colours[0][3] * 255), Get(D3DRS_ALPHAREF));
        const auto contains = [](const RECT& r, LONG x, LONG y) {
            return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
        };
        for (LONG y = 0; y < LONG(kHeight); ++y) {
            for (LONG x = 0; x < LONG(kWidth); ++x) {
                const UINT pixel = y * kWidth + x;
                if (!contains(area, x, y) || !contains(viewport, x, y) ||
                    (Get(D3DRS_SCISSORTESTENABLE) && !contains(scissor, x, y)) || !passesAlpha ||
                    !PassesDepthAndStencil(pixel, depth, isClockwise))
                    continue;
                passed += sampleCount_;
                for (UINT i = 0; i < targets_.size(); ++i) {
                    const sim::Float4& c = colours[i];
                    if (targets_[i].isWritten) {
                        targets_[i].pixels[pixel] =
                            Write(i, {c[0], c[1], c[2], c[3]}, targets_[i].pixels[pixel]);
                    }
                }
            }
        }
        if (counts) {
            EXPECT_EQ(device->QueryResult<UINT>(query), passed) << "samples";
        }
        for (UINT i = 0; i < targets_.size(); ++i) {
            targets_[i].colour = colours[i];
            Compare(i);
        }
    }

    void Compare(UINT index) {
        const STarget& target = targets_[index];
        const std::vector<Value4> found = Read(target);
        for (UINT pixel = 0; pixel < found.size(); ++pixel) {
            target.format->ForEachField([&](size_t channel, UINT, UINT bits) {
                const double expected = target.pixels[pixel][channel], is = found[pixel][channel];
                const double tolerance =
                    target.format->isFloat
                        ? std::max(std::abs(expected), 0.25) * (bits == 32 ? 1e-5 : 4e-3)
                        : 1.02 / ((1ull << bits) - 1) + 1e-5;
                if (!(std::abs(is - expected) <= tolerance) && !HasFailure())
                    ADD_FAILURE() << "target " << index << ", pixel " << pixel % kWidth << ", "
                                  << pixel / kWidth << ", channel " << channel << ": " << is
                                  << " for " << expected << "; "
                                  << testing::PrintToString(target.colour) << " over "
                                  << testing::PrintToString(target.before[pixel]);
            });
        }
    }

    template <class... Values>
    void Note(const Values&... values) {
        const auto print = [](const auto& value) {
            if constexpr (std::is_same_v<decltype(value), const RECT&>)
                return testing::PrintToString(
                    std::tuple{value.left, value.top, value.right, value.bottom});
            else
                return testing::PrintToString(value);
        };
        ((history_ += print(values) + " "), ...);
        history_ += "\n";
    }
    std::string Describe() const {
        std::string text = history_;
        for (const auto& [state, value] : states_)
            text += std::to_string(state) + ": " + std::to_string(value) + "  ";
        return text;
    }

    std::mt19937 chance_;
    std::string history_;
    std::map<UINT, UINT> states_;
    std::vector<STarget> targets_;
    sim::SResource* depth_ = nullptr;
    bool hasStencil_ = false;
    bool givesDepth_ = false; // by the shader
    UINT sampleCount_ = 1;
    std::vector<double> depths_;
    std::vector<BYTE> stencils_;
};
ON_EACH_GENERATION(RandomOutput);

TEST_P(RandomOutput, IsThatOfAPlainModel) {
    for (const uint32_t seed : GetSeeds(12)) {
        chance_.seed(seed * 16 + GetParam());
        history_.clear();
        states_.clear();
        using enum EAdapterFlag;
        for (const EAdapterFlag flag : {AlwaysBindDepthView, BlockAbsentChannels, StrictBlendStates,
                 ClipTransformedVerticesByShader}) {
            const auto position = static_cast<uint32_t>(flag);
            kernel.adapterBlock.SetBit(position / 32, position % 32, !Pick(4));
        }
        Reopen();
        device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
        MakeSurfaces();
        for (UINT step = 0; step < 8 && !HasFailure(); ++step)
            Step();
        ASSERT_FALSE(HasFailure()) << "seed " << seed << "\n" << Describe();
    }
}

} // namespace
