/*
 * Builds the three lists of formats that an adapter reports: one for Direct3D 9, one for older
 * runtimes and one of pixel formats for the oldest. BuildFormatTables fills them from the
 * adapter's features. The first two go through CTableWriter, which drops formats that aren't
 * offered and strips operations and sample counts that the adapter lacks. AllowDepth24Textures
 * later edits the finished entries in place, so it has to run after the build, and a rebuild
 * undoes its choice. Find searches the Direct3D 9 table alone.
 */
#include "d3d9/device/caps/format_tables.h"

#include <algorithm>
#include <initializer_list>

#include "d3d9/device/caps/adapter_features.h"

namespace {

constexpr UINT kAnyTexture = FORMATOP_TEXTURE | FORMATOP_VOLUMETEXTURE | FORMATOP_CUBETEXTURE;
constexpr UINT kPlain = FORMATOP_OFFSCREENPLAIN;
constexpr UINT kRendered = FORMATOP_OFFSCREEN_RENDERTARGET;
// Names vertex and volume textures for adapters that may have neither; CTableWriter removes those
// bits, so the constants below can include them freely.
constexpr UINT kSampled = kAnyTexture | FORMATOP_VERTEXTEXTURE | kPlain;
constexpr UINT kTarget = kSampled | kRendered | FORMATOP_AUTOGENMIPMAP;
constexpr UINT kBump = kSampled | FORMATOP_BUMPMAP;
constexpr UINT kArgb = FORMATOP_CONVERT_TO_ARGB | FORMATOP_MEMBEROFGROUP_ARGB;
constexpr UINT kDisplayed = FORMATOP_DISPLAYMODE | FORMATOP_3DACCELERATION;
constexpr UINT kDepth = FORMATOP_ZSTENCIL | FORMATOP_ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH;
constexpr UINT kConverted = kPlain | FORMATOP_CONVERT_TO_ARGB;
constexpr UINT kSubpicture = kPlain | kRendered | FORMATOP_PIXELSIZE;
constexpr UINT kVideo = kSubpicture | FORMATOP_CONVERT_TO_ARGB;

// Bit n-1 stands for n samples: 0x0B has bits 0, 1 and 3 set, for 1, 2 and 4 samples. In the same
// way 0x80 below is bit 7, for 8 samples.
constexpr UINT kSamples1To4 = 0x0B;
constexpr UINT kSamples8 = 0x80;

constexpr UINT If(bool condition, UINT operations) {
    return condition ? operations : 0;
}

using CFormats = std::initializer_list<D3DDDIFORMAT>;

// Appends entries to a format table, without the operations that the adapter can do with no format.
template <class List>
class CTableWriter {
public:
    // Works out once what the adapter can't do with any format and which sample counts it has.
    // With both multisampling features the samples are 0x0B | 0x80 = 0x8B.
    CTableWriter(const SAdapterFeatures& features, List& list)
        : list_(list), missing_(If(!features.vertexShader30, FORMATOP_VERTEXTEXTURE) |
                                If(!features.volumeTextures, FORMATOP_VOLUMETEXTURE)),
          samples_(
              If(features.multisample4x, kSamples1To4) | If(features.multisample8x, kSamples8)) {
        // Creating a writer empties the table, so that a rebuild replaces the entries instead of
        // adding to them. One writer must therefore serve a whole table: a second one would
        // discard what the first has added.
        list.count = 0;
    }

    // Adds formats without multisampling. A bit count of 0 is what formats get for which the
    // caller names no size.
    void Add(bool isOffered, CFormats formats, UINT operations, UINT bitCount = 0) {
        Append(isOffered, formats, {{}, operations & ~missing_, 0, 0, bitCount});
    }
    // The same samples go into both sample fields of the entry. `possibleSamples` narrows them for
    // one format: a mask of 0x0B cuts 0x8B down to 0x0B, and a mask of 0 leaves no multisampling
    // at all.
    void AddMultisampled(
        bool isOffered, CFormats formats, UINT operations, UINT possibleSamples = ~0u) {
        const UINT samples = samples_ & possibleSamples;
        Append(isOffered, formats, {{}, operations & ~missing_, samples, samples, 0});
    }

private:
    // `entry` is a copy that serves all formats of the call, with only its Format changing. A
    // format that isn't offered takes no place in the table.
    void Append(bool isOffered, CFormats formats, FORMATOP entry) {
        for (const D3DDDIFORMAT format : formats) {
            entry.Format = format;
            if (isOffered)
                list_.Append(entry);
        }
    }

    List& list_;
    const UINT missing_;
    const UINT samples_;
};

using CD3d9Writer = CTableWriter<decltype(SFormatTables::d3d9)>;

void AddColorFormats(const SAdapterFeatures& f, CD3d9Writer& table) {
    // Reading and writing sRGB are kept apart because some formats below, such as A2B10G10R10 and
    // the luminance formats, get only the reading half.
    const UINT srgbRead = If(f.srgb, FORMATOP_SRGBREAD);
    const UINT srgb = srgbRead | If(f.srgb, FORMATOP_SRGBWRITE);
    const UINT overlay = If(f.overlayRgb, FORMATOP_OVERLAY);
    const UINT deep = kTarget | kArgb | If(f.display10BitRgb, kDisplayed);
    table.AddMultisampled(true, {D3DDDIFMT_R5G6B5}, kTarget | kArgb | srgb | kDisplayed);
    table.AddMultisampled(true, {D3DDDIFMT_A1R5G5B5}, kTarget | kArgb | srgb);
    table.AddMultisampled(true, {D3DDDIFMT_A4R4G4B4}, kTarget | srgb);
    table.AddMultisampled(
        true, {D3DDDIFMT_X8R8G8B8}, kTarget | kArgb | srgb | kDisplayed | overlay);
    table.AddMultisampled(true, {D3DDDIFMT_A8R8G8B8}, kTarget | kArgb | srgb | overlay);
    table.AddMultisampled(f.fmt10BitRgb, {D3DDDIFMT_A2R10G10B10}, deep | srgb);
    table.AddMultisampled(f.fmt10BitRgb, {D3DDDIFMT_A2B10G10R10}, deep | srgbRead);
    // Needs both features: srgbRead is already 0 when the adapter has no sRGB at all.
    table.Add(true, {D3DDDIFMT_A8L8, D3DDDIFMT_L8}, kSampled | If(f.srgbLuminance, srgbRead));
    table.Add(f.fmtA8, {D3DDDIFMT_A8}, kSampled);
    table.Add(true, {D3DDDIFMT_A4L4}, kSampled);
    table.Add(f.fmtL16, {D3DDDIFMT_L16}, kSampled);
}

void AddBumpFormats(const SAdapterFeatures& f, CD3d9Writer& table) {
    table.Add(f.fmtV8U8 && f.fmtBump, {D3DDDIFMT_V8U8}, kBump);
    table.Add(f.fmtBump, {D3DDDIFMT_L6V5U5}, kBump);
    // This format alone among the bump formats loses the vertex texture bit, even on adapters with
    // vertex shader 3.0.
    table.Add(f.fmtX8L8V8U8, {D3DDDIFMT_X8L8V8U8}, kBump & ~FORMATOP_VERTEXTEXTURE);
    table.Add(f.fmtQ8W8V8U8, {D3DDDIFMT_Q8W8V8U8}, kBump);
    table.AddMultisampled(f.fmtQ16W16V16U16, {D3DDDIFMT_Q16W16V16U16},
        kBump | If(!f.filterQ16W16V16U16, FORMATOP_NOFILTER));
    table.Add(f.fmtA2W10V10U10, {D3DDDIFMT_A2W10V10U10}, kBump);
    // FORMATOP_NOFILTER is a restriction, so it is set when the feature is missing. The same goes
    // for FORMATOP_NOALPHABLEND further down.
    table.Add(f.fmtV16U16, {D3DDDIFMT_V16U16}, kBump | If(!f.filterV16U16, FORMATOP_NOFILTER));
}

// Serves both tables. It is a template because the capacity is part of the list's type, which
// gives each table a writer type of its own.
template <class Writer>
void AddPackedVideoTextures(Writer& table) {
    constexpr UINT kPacked = kConverted | FORMATOP_TEXTURE | FORMATOP_OVERLAY;
    table.Add(true, {FourCc("YUY2")}, kPacked);
    table.Add(true, {FourCc("UYVY")}, kPacked | kRendered, 16);
}

void AddVideoFormats(const SAdapterFeatures& f, CD3d9Writer& table) {
    // The feature says what is missing, so the overlay bit is added when it is not set.
    const UINT planar = kVideo | If(!f.noPlanarOverlay, FORMATOP_OVERLAY);
    AddPackedVideoTextures(table);
    table.Add(true, {FourCc("AYUV")}, kSubpicture | FORMATOP_TEXTURE, 32);
    // The packed formats and AYUV above are offered everywhere; everything below needs fmtVideo.
    // The formats that depend on fmtJpegPlanes therefore need both features.
    if (!f.fmtVideo)
        return;
    table.Add(true, {FourCc("YV12")}, planar | FORMATOP_TEXTURE, 16);
    table.Add(true, {FourCc("AI44"), FourCc("IA44")}, kSubpicture, 8);
    table.Add(true, {D3DDDIFMT_P8}, kPlain | kRendered);
    table.Add(true, {FourCc("YVYU"), FourCc("VYUY")}, kVideo | FORMATOP_OVERLAY, 16);
    // 12 bits per pixel are 8 of luma and 4 of chroma: two 8-bit chroma samples for each block of
    // 2x2 pixels are 16 bits over 4 pixels.
    table.Add(true,
        {FourCc("IYUV"), FourCc("I420"), FourCc("IMC1"), FourCc("IMC2"), FourCc("IMC3"),
            FourCc("IMC4")},
        planar, 12);
    // Here a block of 4x4 pixels shares the two chroma samples: 16 bits over 16 pixels add 1 to
    // the 8 bits of luma.
    table.Add(true, {FourCc("YVU9")}, planar, 9);
    table.Add(true, {FourCc("NV12")}, kVideo, 16);
    table.Add(true, {FourCc("NV11")}, planar | FORMATOP_TEXTURE, 16);
    table.Add(true, {FourCc("P208")}, kVideo, 12);
    table.Add(f.fmtJpegPlanes, {FourCc("422H"), FourCc("422V")}, kVideo, 16);
    table.Add(f.fmtJpegPlanes, {FourCc("411P")}, kVideo, 12);
    table.Add(f.fmtJpegPlanes, {FourCc("444P")}, kVideo, 24);
    table.Add(true, {FourCc("400P")}, kVideo, 8);
}

template <class Writer>
void AddBlockFormats(Writer& table, UINT operations) {
    table.Add(true,
        {FourCc("DXT1"), FourCc("DXT2"), FourCc("DXT3"), FourCc("DXT4"), FourCc("DXT5")},
        operations);
}

template <class Writer>
void AddDepthBuffers(const SAdapterFeatures& f, Writer& table) {
    table.AddMultisampled(true, {D3DDDIFMT_D16, D3DDDIFMT_X8D24, D3DDDIFMT_S8D24},
        kDepth | If(f.depthTextures, FORMATOP_TEXTURE));
}

// Adds compressed and depth formats, and those that only tell an application of a feature.
void AddCompressedAndDepthFormats(const SAdapterFeatures& f, CD3d9Writer& table) {
    constexpr UINT kMarker = FORMATOP_TEXTURE | kRendered | kPlain;
    AddBlockFormats(table, kAnyTexture | FORMATOP_VERTEXTEXTURE | If(f.srgb, FORMATOP_SRGBREAD));
    table.Add(true, {FourCc("ATI1"), FourCc("ATI2")},
        FORMATOP_TEXTURE | FORMATOP_CUBETEXTURE | FORMATOP_VERTEXTEXTURE | FORMATOP_PIXELSIZE, 8);
    // FORMATOP_PIXELSIZE comes with the default bit count, so the format is reported as taking 0
    // bits per pixel.
    table.Add(true, {FourCc("NULL")},
        FORMATOP_TEXTURE | kRendered | FORMATOP_PIXELSIZE | FORMATOP_SRGBWRITE);
    // These entries must carry just the operations that AllowDepth24Textures writes, because that
    // function replaces the whole value.
    AddDepthBuffers(f, table);
    // The operations are those of the ordinary depth buffers, but without multisampling.
    // AllowDepth24Textures doesn't touch these formats, so their texture bit keeps following the
    // feature.
    table.Add(true, {FourCc("INTZ"), FourCc("DF16"), FourCc("DF24")},
        kDepth | If(f.depthTextures, FORMATOP_TEXTURE));
    table.Add(true, {FourCc("RESZ")}, kMarker);
    table.Add(f.fmtAlphaToCoverage, {FourCc("ATOC")}, kMarker);
}

void AddWideFormats(const SAdapterFeatures& f, CD3d9Writer& table) {
    // A format that can't be filtered loses automatic mipmaps along with filtering: kTarget
    // includes FORMATOP_AUTOGENMIPMAP, and the other branch is built from kSampled and kRendered
    // only.
    const auto fullFloat = [](bool isFiltered) {
        return isFiltered ? kTarget : kSampled | kRendered | FORMATOP_NOFILTER;
    };
    // There are three cases: a full target, a target without blending, or a format that can only
    // be sampled. The last still keeps automatic mipmaps, as only the render target bit is taken
    // out.
    const UINT g16r16 =
        f.renderG16R16 ? kTarget | If(!f.blendG16R16, FORMATOP_NOALPHABLEND) : kTarget & ~kRendered;
    table.AddMultisampled(
        f.fmtG16R16, {D3DDDIFMT_G16R16}, g16r16 | If(!f.filterG16R16, FORMATOP_NOFILTER));
    table.AddMultisampled(f.fmtA16B16G16R16, {D3DDDIFMT_A16B16G16R16},
        kTarget | kArgb | If(!f.blendA16B16G16R16, FORMATOP_NOALPHABLEND));
    table.AddMultisampled(f.fmtR16F, {D3DDDIFMT_R16F}, kTarget);
    table.AddMultisampled(f.fmtG16R16F, {D3DDDIFMT_G16R16F}, kTarget);
    table.AddMultisampled(f.fmtA16B16G16R16F, {D3DDDIFMT_A16B16G16R16F}, kTarget | kArgb);
    table.AddMultisampled(f.fmtR32F, {D3DDDIFMT_R32F}, fullFloat(f.filterR32F));
    table.AddMultisampled(f.fmtG32R32F, {D3DDDIFMT_G32R32F}, fullFloat(f.filterG32R32F));
    // Texels of this format are so large that a pixel has room for four samples at most.
    table.AddMultisampled(f.fmtA32B32G32R32F, {D3DDDIFMT_A32B32G32R32F},
        fullFloat(f.filterA32B32G32R32F), If(f.multisample8x, kSamples1To4));
}

// With every feature on, the steps below add 12, 7, 24, 16 and 8 formats, and the last call 13.
// That makes 80, the full capacity of the table, so another format needs a larger one.
void BuildD3d9Table(const SAdapterFeatures& f, SFormatTables& tables) {
    CD3d9Writer table(f, tables.d3d9);
    AddColorFormats(f, table);
    AddBumpFormats(f, table);
    AddVideoFormats(f, table);
    AddCompressedAndDepthFormats(f, table);
    AddWideFormats(f, table);
    // A performance tool makes its queries as textures of these formats.
    table.Add(f.fmtInstrumentation,
        {FourCc("KVXP"), FourCc("KVXI"), FourCc("KVXG"), FourCc("KX01"), FourCc("KX02"),
            FourCc("KX03"), FourCc("KVXV"), FourCc("QW01"), FourCc("QW02"), FourCc("QW03"),
            FourCc("KXKI"), FourCc("KXOC"), FourCc("QWOC")},
        FORMATOP_TEXTURE);
}

// Each format here is also in the Direct3D 9 table under the same condition, and that has to stay
// so: older runtimes are told the count of that table, and AnswerFormats fits this shorter list
// into it. At most 40 entries are used.
void BuildPre9Table(const SAdapterFeatures& f, SFormatTables& tables) {
    // Unlike kTarget this has no vertex textures, automatic mipmaps or sRGB.
    constexpr UINT kColor = kAnyTexture | kRendered | kPlain;
    CTableWriter table(f, tables.pre9);
    table.AddMultisampled(true, {D3DDDIFMT_R5G6B5}, kColor | kArgb | kDisplayed);
    table.AddMultisampled(true, {D3DDDIFMT_A1R5G5B5}, kColor | kArgb);
    table.AddMultisampled(true, {D3DDDIFMT_A4R4G4B4}, kColor);
    table.AddMultisampled(true, {D3DDDIFMT_X8R8G8B8}, kColor | kArgb | kDisplayed);
    table.AddMultisampled(true, {D3DDDIFMT_A8R8G8B8}, kColor | kArgb);
    table.Add(true, {D3DDDIFMT_A8L8, D3DDDIFMT_L8}, kAnyTexture);
    table.Add(f.fmtA8, {D3DDDIFMT_A8}, kAnyTexture);
    table.Add(true, {D3DDDIFMT_A4L4}, kAnyTexture);
    table.Add(f.fmtV8U8 && f.fmtBump, {D3DDDIFMT_V8U8}, kAnyTexture);
    table.Add(f.fmtBump, {D3DDDIFMT_L6V5U5}, kAnyTexture);
    table.Add(f.fmtX8L8V8U8, {D3DDDIFMT_X8L8V8U8}, kAnyTexture);
    table.Add(f.fmtQ8W8V8U8, {D3DDDIFMT_Q8W8V8U8}, kAnyTexture);

    const UINT planar = kConverted | If(!f.noPlanarOverlay, FORMATOP_OVERLAY);
    AddPackedVideoTextures(table);
    table.Add(true, {FourCc("AYUV")}, FORMATOP_TEXTURE | kRendered | kPlain, 32);
    table.Add(f.fmtVideo, {FourCc("YV12")}, planar);
    table.Add(f.fmtVideo, {FourCc("AI44"), FourCc("IA44"), D3DDDIFMT_P8}, kPlain);
    table.Add(f.fmtVideo, {FourCc("YVYU"), FourCc("VYUY")}, kConverted | FORMATOP_OVERLAY);
    table.Add(f.fmtVideo,
        {FourCc("IYUV"), FourCc("I420"), FourCc("IMC1"), FourCc("IMC2"), FourCc("IMC3"),
            FourCc("IMC4"), FourCc("YVU9")},
        planar);
    table.Add(f.fmtVideo, {FourCc("NV12"), FourCc("NV11"), FourCc("P208")}, kConverted);

    AddBlockFormats(table, kAnyTexture);
    AddDepthBuffers(f, table);
}

// Describes texture formats by bit masks or four-character codes instead of FORMATOP entries. With
// X8L8V8U8 there are 12 masked formats and 7 codes, which fill all 19 places.
void BuildD3d3List(const SAdapterFeatures& f, SFormatTables& tables) {
    tables.d3d3.count = 0;
    const auto add = [&](DDPIXELFORMAT format) {
        // Set here for every entry, which is why the callers below pass 0 as the first member.
        format.dwSize = sizeof format;
        tables.d3d3.Append({{}, format, {}});
    };
    // What the three masks mean depends on the flags: red, green and blue, or luminance in the
    // first, or du, dv and luminance. Alpha has its own mask, which is 0 if left out.
    const auto addMasks = [&](DWORD flags, DWORD bitCount, DWORD first, DWORD second, DWORD third,
                              DWORD alpha = 0) {
        add({0, flags, 0, bitCount, {first, second, third}, alpha});
    };
    // 0xF800, 0x7E0 and 0x1F are 5, 6 and 5 bits, which makes R5G6B5.
    addMasks(DDPF_RGB, 16, 0xF800, 0x7E0, 0x1F);
    addMasks(DDPF_RGB | DDPF_ALPHAPIXELS, 16, 0x7C00, 0x3E0, 0x1F, 0x8000);
    addMasks(DDPF_RGB | DDPF_ALPHAPIXELS, 16, 0xF00, 0xF0, 0xF, 0xF000);
    addMasks(DDPF_RGB, 32, 0xFF0000, 0xFF00, 0xFF);
    addMasks(DDPF_RGB | DDPF_ALPHAPIXELS, 32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000);
    addMasks(DDPF_LUMINANCE | DDPF_ALPHAPIXELS, 16, 0xFF, 0, 0, 0xFF00);
    addMasks(DDPF_LUMINANCE, 8, 0xFF, 0, 0);
    addMasks(DDPF_ALPHA, 8, 0, 0, 0, 0xFF);
    addMasks(DDPF_LUMINANCE | DDPF_ALPHAPIXELS, 8, 0xF, 0, 0, 0xF0);
    addMasks(DDPF_BUMPDUDV, 16, 0xFF, 0xFF00, 0);
    // 5 bits each for du and dv, and the upper 6 bits, 0xFC00, for luminance.
    addMasks(DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE, 16, 0x1F, 0x3E0, 0xFC00);
    if (f.fmtX8L8V8U8)
        addMasks(DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE, 32, 0xFF, 0xFF00, 0xFF0000);
    // A format with a code carries no masks and a bit count of 0; the code alone identifies it.
    for (const D3DDDIFORMAT code : {FourCc("YUY2"), FourCc("UYVY"), FourCc("DXT1"), FourCc("DXT2"),
             FourCc("DXT3"), FourCc("DXT4"), FourCc("DXT5")})
        add({0, DDPF_FOURCC, code, 0, {}, 0});
}

} // namespace

// Searches linearly and returns a pointer into the table, not a copy. A later AllowDepth24Textures
// shows through it, and a rebuild may put another format in its place.
const FORMATOP* SFormatTables::Find(D3DDDIFORMAT format) const {
    const auto entries = d3d9.Get();
    const auto entry = std::ranges::find(entries, format, &FORMATOP::Format);
    return entry == entries.end() ? nullptr : &*entry;
}

void BuildFormatTables(const SAdapterFeatures& features, SFormatTables& tables) {
    BuildD3d9Table(features, tables);
    BuildPre9Table(features, tables);
    BuildD3d3List(features, tables);
}

// `isAllowed` takes the place of the depthTextures feature for the two 24-bit formats; D16 stays
// as it was built. The value is composed anew, so an operation added in AddDepthBuffers has to be
// added here too, or this function would erase it.
void AllowDepth24Textures(bool isAllowed, SFormatTables& tables) {
    const UINT operations = kDepth | If(isAllowed, FORMATOP_TEXTURE);
    // The list for the oldest runtime is left out because it holds no depth formats.
    for (const std::span<FORMATOP> table : {tables.d3d9.Get(), tables.pre9.Get()}) {
        for (FORMATOP& entry : table) {
            // Devices on other threads read the table: it is written only when it changes.
            const bool isDepth24 =
                entry.Format == D3DDDIFMT_X8D24 || entry.Format == D3DDDIFMT_S8D24;
            if (isDepth24 && entry.Operations != operations)
                entry.Operations = operations;
        }
    }
}
