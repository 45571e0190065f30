#include "d3d9/resources/blit/transfer_shaders.h"

#include "dovr3d/il/il_builder.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace D3d {

using namespace Dovr3D;

namespace {

using enum EShaderOpcode;

constexpr IL::SOperand kSampler = IL::Sampler(0);
constexpr IL::SOperand kColor = IL::Output(0);
// What the sampler reads of packed video formats: red chroma, luma and blue chroma.
constexpr IL::SOperand kTexel = IL::Temporary(0);
constexpr IL::SOperand kScratch = IL::Temporary(1);

template <EResourceDimension kDimension>
uint32_t WriteSampleShader(CPixelShader& shader) {
    const IL::SOperand coordinate = DeclareBlitShader(shader, 1, kDimension);
    shader.DeclareSampler(0);
    CILBuilder il(shader);
    il.Emit(Sample, kColor, coordinate, IL::Resource(0), kSampler);
    return il.Finish();
}

void ReadTexel(CILBuilder<CPixelShader>& il, const IL::SOperand& coordinate, uint32_t planeCount) {
    const auto read = [&](uint32_t plane, std::string_view into, std::string_view channels) {
        il.Emit(Sample, kScratch, plane == kLumaPlane ? coordinate : coordinate["zw"],
            IL::Resource(plane), kSampler);
        il.Emit(Move, kTexel.Write(into), kScratch[channels]);
    };
    il.Emit(Move, kTexel.Write("w"), IL::Float(1));
    if (planeCount == 1)
        return read(0, "xyz", "xyz");
    read(kLumaPlane, "y", "x");
    if (planeCount == 2)
        return read(kBlueChromaPlane, "xz", "yyx");
    read(kBlueChromaPlane, "z", "x");
    read(kRedChromaPlane, "x", "x");
}

// Converts standard-definition video, whose luma leaves room at both ends.
void WriteRgb(CILBuilder<CPixelShader>& il) {
    il.Emit(Add, kTexel, kTexel, IL::Float(-0.5f, -0.0625f, -0.5f, 0));
    il.Emit(DotProduct3, kScratch.Write("x"), kTexel, IL::Float(1.596f, 1.164f, 0, 0));
    il.Emit(DotProduct3, kScratch.Write("y"), kTexel, IL::Float(-0.813f, 1.164f, -0.391f, 0));
    il.Emit(DotProduct3, kScratch.Write("z"), kTexel, IL::Float(0, 1.164f, 2.018f, 0));
    il.Emit(Move, kScratch.Write("w"), kTexel);
    il.Emit(Move, kColor, kScratch);
}

uint32_t WriteVideoShader(CPixelShader& shader, uint32_t planeCount, EVideoOutput output) {
    // The channels that each EVideoOutput writes.
    constexpr std::string_view kChannels[] = {"", "xyzw", "y", "z", "x", "zx"};
    const IL::SOperand coordinate = DeclareBlitShader(shader, planeCount);
    shader.DeclareSampler(0);
    CILBuilder il(shader);
    ReadTexel(il, coordinate, planeCount);
    if (output == EVideoOutput::Rgb)
        WriteRgb(il);
    else
        il.Emit(Move, kColor, kTexel[kChannels[static_cast<uint32_t>(output)]]);
    return il.Finish();
}

template <uint32_t kPlaneCount, EVideoOutput... kOutputs>
constexpr std::array<ShaderWriter, sizeof...(kOutputs)> kWritersOf = {
    [](CPixelShader& shader) { return WriteVideoShader(shader, kPlaneCount, kOutputs); }...};

template <uint32_t kPlaneCount>
constexpr auto kVideoWriters =
    kWritersOf<kPlaneCount, EVideoOutput::Rgb, EVideoOutput::Packed, EVideoOutput::Luma,
        EVideoOutput::BlueChroma, EVideoOutput::RedChroma, EVideoOutput::ChromaPair>;

} // namespace

ShaderWriter FindSampleShader(EResourceDimension dimension) {
    if (dimension == EResourceDimension::TextureCube)
        return WriteSampleShader<EResourceDimension::TextureCube>;
    return dimension == EResourceDimension::Texture3D
               ? WriteSampleShader<EResourceDimension::Texture3D>
               : WriteSampleShader<EResourceDimension::Texture2D>;
}

ShaderWriter FindVideoShader(EFormatLayout source, EVideoOutput output) {
    const auto& writers = source == EFormatLayout::ThreePlanes ? kVideoWriters<3>
                          : source == EFormatLayout::TwoPlanes ? kVideoWriters<2>
                                                               : kVideoWriters<1>;
    return writers[static_cast<uint32_t>(output)];
}

} // namespace D3d
