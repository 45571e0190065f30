// Opening an adapter, and what it tells of itself.
#include <cfloat>

#include "driver/open_adapter.h"
#include "services/debug_log.h"
#include "support/allocation_failures.h"
#include "support/driver/driver_test.h"

namespace {

using testing::Each;
using testing::ElementsAre;

// Holds HWVPOverride. The per-process flags live under a different key,
// sim::CAdapterBlock::kRegistryKey, which SetProcessFlags writes to.
constexpr char kDriverKey[] = R"(Software\Tavrik\ZUNO\UMD)";
// Offset in the adapter block of the bits that FollowsTheAbilitiesThatTheKernelModeDriverTells
// clears one by one.
constexpr uint32_t kAbilities = 16;

// Tests change the simulated adapter block or registry first and then ask. Caps() and Formats()
// each open a fresh sim::CAdapter, so they see whatever was set just before. A test whose
// questions must reach the same adapter keeps a named CAdapter instead.
class Adapter : public AdapterTest {
protected:
    // Opens through the driver's entry point and checks what must hold on both outcomes: the
    // handle and the function table are filled exactly when the result is S_OK. On failure the
    // handle has to come back null, whatever was passed in.
    HRESULT TryOpen() {
        // Zeroed, so that a non-null pfnGetCaps can only have been written by the driver.
        D3DDDI_ADAPTERFUNCS functions = {};
        D3DDDIARG_OPENADAPTER arguments = {
            kernel.AdapterHandle(), 9, 16, &kernel.AdapterCallbacks(), &functions, 0};
        const HRESULT result = sim::LoadDriver()(&arguments);
        EXPECT_EQ(arguments.hAdapter != nullptr, result == S_OK);
        EXPECT_EQ(functions.pfnGetCaps != nullptr, result == S_OK);
        // Closes with the handle that the driver returned, so that repeated calls leave no adapter
        // open. The count of open handles in FailsWithoutMemoryAndClosesItsKeys relies on this.
        if (result == S_OK)
            functions.pfnCloseAdapter(arguments.hAdapter);
        return result;
    }

    void SetGeneration(uint32_t code) { kernel.adapterBlock.SetValueAt(20, code); }
    void SetProcessFlags(const char* name, DWORD flags) {
        sim::SetRegistryValue(HKEY_LOCAL_MACHINE, sim::CAdapterBlock::kRegistryKey, name, flags);
    }
    D3DCAPS9 Caps() { return sim::CAdapter(kernel).Caps(); }
    std::vector<FORMATOP> Formats() { return sim::CAdapter(kernel).Formats(); }

    // A format that isn't listed comes back as an all-zero FORMATOP, so its Operations read 0. The
    // check that ATOC is absent on generation 7 uses this.
    static FORMATOP Find(const std::vector<FORMATOP>& formats, D3DDDIFORMAT format) {
        const auto found = std::ranges::find(formats, format, &FORMATOP::Format);
        return found == formats.end() ? FORMATOP{} : *found;
    }
    // Asks for the count first and sizes the buffer by it: six queries make 24 bytes. Both calls
    // go to the adapter passed in, because the list can change during an adapter's life, as
    // NarrowsItsCapsForOneExecutable shows.
    static std::vector<UINT> Queries(const sim::CAdapter& adapter) {
        UINT count = 0;
        adapter.GetCaps(D3DDDICAPS_GETD3DQUERYCOUNT, &count, sizeof count);
        std::vector<UINT> queries(count);
        adapter.GetCaps(D3DDDICAPS_GETD3DQUERYDATA, queries.data(), 4 * count);
        return queries;
    }
};
INSTANTIATE_TEST_SUITE_P(, Adapter, testing::Values(sim::kGeneration7), NameOfGeneration);

TEST_P(Adapter, RefusesAnotherBuildAndMissingArguments) {
    EXPECT_EQ(sim::LoadDriver()(nullptr), E_OUTOFMEMORY);
    // The failure strikes once: the first TryOpen meets it, the second succeeds with nothing reset
    // in between.
    kernel.FailCallback(1);
    EXPECT_EQ(TryOpen(), E_OUTOFMEMORY);
    EXPECT_EQ(TryOpen(), S_OK);

    const sim::CAdapter adapter(kernel);
    EXPECT_EQ(adapter.DriverVersion(), 0x2003u);
    EXPECT_EQ(adapter.Functions().pfnGetCaps(adapter.Handle(), nullptr), E_INVALIDARG);
    EXPECT_EQ(adapter.Functions().pfnCloseAdapter(nullptr), S_OK);

    // One above the library's own build, 2795. A newer kernel-mode driver is refused just as a
    // failed query is, with E_OUTOFMEMORY.
    kernel.adapterBlock.SetBuildNumber(2796);
    EXPECT_EQ(TryOpen(), E_OUTOFMEMORY);
}

// The log is silent when OpenAdapter begins. Whoever debugs it switches the log on from there.
TEST_P(Adapter, TellsADebuggerWhyItFails) {
    // The driver calls this back while OpenAdapter runs, which is early enough for the log to
    // catch the failure that follows. The lambda captures nothing, since it must convert to a
    // plain function pointer, and so it forwards to the static AdapterCallbacks().
    const D3DDDI_ADAPTERCALLBACKS callbacks = {
        [](HANDLE adapter, const D3DDDICB_QUERYADAPTERINFO* query) {
            SDebugSettings& settings = *debugSettings;
            // enabledComponents has one bit for each component, while levelMasks is indexed by the
            // component's number. Both must be set before the component's messages show.
            settings.enabledComponents = 1 << int(EDebugComponent::UserModeDriver);
            settings.levelMasks[int(EDebugComponent::UserModeDriver)] = kDebugUrgent;
            return sim::CKernelMode::AdapterCallbacks().pfnQueryAdapterInfoCb(adapter, query);
        },
        nullptr};
    // Calls OpenAdapter directly with the wrapping callbacks, since TryOpen would pass the plain
    // ones. Taking the output also empties it, so each expectation sees the lines of its own
    // attempt.
    const auto explain = [&] {
        D3DDDI_ADAPTERFUNCS functions = {};
        D3DDDIARG_OPENADAPTER arguments = {
            kernel.AdapterHandle(), 9, 16, &callbacks, &functions, 0};
        EXPECT_EQ(OpenAdapter(&arguments), E_OUTOFMEMORY);
        return sim::TakeDebuggerOutput();
    };
    kernel.adapterBlock.SetBuildNumber(2796);
    EXPECT_THAT(explain(), ElementsAre("TVRK UMD:  OpenAdapter: the kernel-mode driver is of build "
                                       "2796, this library of 2795\n"));
    // The build number is still wrong here, yet the message is about the query: its failure is
    // reported before builds are compared. The match stops after 0x8, the leading digit of a
    // failing HRESULT, and leaves the rest of the code open.
    kernel.FailCallback(1);
    EXPECT_THAT(explain(), ElementsAre(testing::HasSubstr("tells nothing: 0x8")));
}

TEST_P(Adapter, FailsWithoutMemoryAndClosesItsKeys) {
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kDriverKey, "HWVPOverride", 2);
    SetProcessFlags("DefaultD3dPerProcessFlags", 0);
    std::vector<HRESULT> results;
    // Results are collected rather than checked in place, because a run may fail or succeed
    // depending on which allocation is hit. What must hold is that some run reports E_OUTOFMEMORY
    // and that the last one succeeds.
    WithEachAllocationFailing([&] { results.push_back(TryOpen()); });
    EXPECT_THAT(results, testing::Contains(E_OUTOFMEMORY));
    EXPECT_EQ(results.back(), S_OK);
    // One more adapter, opened and asked with memory available, so that the count below covers the
    // successful path as well as the failed ones.
    Caps();
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

// The values stand in the order of D3DCAPS9's fields. The other tests state their differences
// against this table, so a change here usually concerns them too.
TEST_P(Adapter, HasTheReferenceCaps) {
    const D3DCAPS9 expected = {1, 0, 0x80020900, 0x60428800, 0x320, 0, 1, 0xE19AE51, 0x2EECF2,
        0xF7361B1, 0xFF, 0x3FFF, 0x27FF, 0xFF, 0xC528A, 0x21EC55, 0x703073F, 0x703073F, 0x703073F,
        0x3F, 0x3F, 0x1F, 8192, 8192, 2048, 8192, 8192, 16, 1e10f, -16384, -16384, 16383, 16383, 0,
        0x1FF, 0x180008, 0x3FFFFFF, 8, 8, 0x17B, 8, 6, 4, 8, 256, 0xFFFFF, 0xFFFFFF, 16, 255,
        0xFFFE0300, 256, 0xFFFF0300, FLT_MAX, 0x41, 0, 0, 0, 0, 1, 0x37F, 4, 0x3000300,
        {1, 24, 32, 4}, {0x1F, 24, 32, 4, 512}, 0x3030300, ~0u, ~0u, 32768, 32768};
    using Words = std::array<DWORD, sizeof expected / 4>;
    // D3DCAPS9 has no comparison of its own. As an array of 76 words, a mismatch is reported by
    // its index, and the float fields are compared bit for bit.
    EXPECT_EQ(std::bit_cast<Words>(Caps()), std::bit_cast<Words>(expected));
    EXPECT_THAT(Queries(sim::CAdapter(kernel)), ElementsAre(8, 9, 10, 11, 12, 4));

    // Adds 0x400 to the reference value of Caps3: 0x320 becomes 0x720.
    kernel.adapterBlock.SetBit(22, 4);
    EXPECT_EQ(Caps().Caps3, 0x720u);
}

TEST_P(Adapter, OffersLessOnOlderGenerations) {
    SetGeneration(8);
    EXPECT_EQ(Caps().GuardBandRight, 8192);
    // The reference mask is 0x8B; generation 8 loses bit 7, which is 0x80.
    EXPECT_EQ(Find(Formats(), D3DDDIFMT_A8R8G8B8).BltMsTypes, 0x0Bu);

    SetGeneration(7);
    EXPECT_EQ(Caps().RasterCaps, 0x77361B1u);
    // Here the older generation has more: 0x3F contains D3DLINECAPS_ANTIALIAS, 0x20, which the
    // reference value 0x1F lacks.
    EXPECT_EQ(Caps().LineCaps, 0x3Fu);
    EXPECT_EQ(Find(Formats(), FourCc("ATOC")).Operations, 0u);

    SetGeneration(1);
    const D3DCAPS9 caps = Caps();
    EXPECT_THAT((std::array{caps.DevCaps, caps.PrimitiveMiscCaps, caps.TextureCaps,
                    caps.TextureFilterCaps, caps.MaxAnisotropy, caps.MaxVertexIndex}),
        ElementsAre(0x819AE51, 0x22ACF2, 0x23EC55, 0x1F031F3F, 4, 0xFFFE));
    EXPECT_EQ(Find(Formats(), D3DDDIFMT_G16R16).Operations, 0xC44007u);
    EXPECT_EQ(Find(Formats(), D3DDDIFMT_X8L8V8U8).Operations, 0x14007u);
    EXPECT_EQ(Find(Formats(), D3DDDIFMT_D16).Operations, 0xC0u);

    D3DHAL_D3DEXTENDEDCAPS old;
    ASSERT_EQ(sim::CAdapter(kernel).GetCaps(D3DDDICAPS_GETD3D7CAPS, &old, sizeof old), S_OK);
    // Both ranges span 4096 pixels: -1536 to 2559 across and -1664 to 2431 down. They are centred
    // on 512 and 384, the middle of a 1024 by 768 screen.
    EXPECT_THAT((std::array{old.dvGuardBandLeft, old.dvGuardBandTop, old.dvGuardBandRight,
                    old.dvGuardBandBottom}),
        ElementsAre(-1536, -1664, 2559, 2431));
}

// The changes add up, as no bit is restored between the steps. Inserting a step or reordering them
// alters the later expectations. The format count falls from 79 by 7 and then by 4.
TEST_P(Adapter, FollowsTheAbilitiesThatTheKernelModeDriverTells) {
    kernel.adapterBlock.SetBit(kAbilities, 3, false);
    EXPECT_EQ(Caps().PixelShaderVersion, 0xFFFF0200u);
    EXPECT_EQ(Caps().PS20Caps.NumTemps, 12);
    kernel.adapterBlock.SetBit(kAbilities, 5, false);
    EXPECT_EQ(Caps().NumSimultaneousRTs, 1u);

    EXPECT_EQ(Formats().size(), 79u);
    kernel.adapterBlock.SetBit(kAbilities, 4, false);
    EXPECT_EQ(Formats().size(), 72u);
    kernel.adapterBlock.SetBit(32, 1);
    EXPECT_EQ(Formats().size(), 68u);
}

TEST_P(Adapter, ListsItsFormatsInOrder) {
    // A sample of the 79 entries, each with its index in the list. The samples value is expected
    // twice, once for flips and once for blits.
    const struct {
        size_t place;
        D3DDDIFORMAT format;
        UINT operations, samples, bits;
    } kEntries[] = {{0, D3DDDIFMT_R5G6B5, 0xD8EC0F, 0x8B, 0},
        {2, D3DDDIFMT_A4R4G4B4, 0xD0C00F, 0x8B, 0}, {4, D3DDDIFMT_A8R8G8B8, 0x4D8E00F, 0x8B, 0},
        {6, D3DDDIFMT_A2B10G10R10, 0xC8EC0F, 0x8B, 0}, {8, D3DDDIFMT_L8, 0x80C007, 0, 0},
        {15, D3DDDIFMT_Q16W16V16U16, 0x814007, 0x8B, 0}, {19, FourCc("UYVY"), 0x4006009, 0, 16},
        {20, FourCc("AYUV"), 0x5009, 0, 32}, {21, FourCc("YV12"), 0x7009, 0, 16},
        {24, D3DDDIFMT_P8, 0x4008, 0, 0}, {33, FourCc("YVU9"), 0x7008, 0, 9},
        {41, FourCc("400P"), 0x7008, 0, 8}, {46, FourCc("DXT5"), 0x808007, 0, 0},
        {48, FourCc("ATI2"), 0x801005, 0, 8}, {49, FourCc("NULL"), 0x101009, 0, 0},
        {52, D3DDDIFMT_S8D24, 0xC1, 0x8B, 0}, {56, FourCc("RESZ"), 0x4009, 0, 0},
        {59, D3DDDIFMT_A16B16G16R16, 0xC8600F, 0x8B, 0}, {63, D3DDDIFMT_R32F, 0xC0400F, 0x8B, 0},
        {65, D3DDDIFMT_A32B32G32R32F, 0xC0400F, 0xB, 0}, {72, FourCc("KVXV"), 1, 0, 0},
        {78, FourCc("QWOC"), 1, 0, 0}};
    const std::vector<FORMATOP> formats = Formats();
    for (const auto& [place, format, operations, samples, bits] : kEntries) {
        EXPECT_THAT(
            formats.at(place), testing::FieldsAre(format, operations, samples, samples, bits))
            << place;
    }

    // An older runtime counts them all, gets fewer, and must not find in the rest what lay there.
    std::vector<FORMATOP> older = formats;
    // The buffer starts out full of valid entries, so whatever the driver leaves alone would show.
    // It writes 39 formats, places 0 to 38, and must zero the other 40. Entries that stay also
    // lose operations: place 0 keeps 0x86C0F of 0xD8EC0F.
    EXPECT_EQ(sim::CAdapter(kernel, {.interface = 8})
                  .GetCaps(D3DDDICAPS_GETFORMATDATA, older.data(), 79 * sizeof(FORMATOP)),
        S_OK);
    EXPECT_EQ(older[0].Operations, 0x86C0Fu);
    EXPECT_EQ(older[19].Operations, 0x4006000u);
    EXPECT_EQ(older[38].Format, D3DDDIFMT_S8D24);
    EXPECT_THAT(std::span(older).subspan(39), Each(testing::FieldsAre(0, 0, 0, 0, 0)));

    // The answer holds a pointer to the texture formats, not the formats themselves, so the
    // adapter stays open while they are read.
    const sim::CAdapter adapter(kernel);
    D3DHAL_GLOBALDRIVERDATA oldest;
    ASSERT_EQ(adapter.GetCaps(D3DDDICAPS_GETD3D3CAPS, &oldest, sizeof oldest), S_OK);
    // An assertion that stops the test, because index 17 below would read past the end of a
    // shorter list.
    ASSERT_EQ(oldest.dwNumTextureFormats, 18u);
    EXPECT_EQ(oldest.hwCaps.dpcTriCaps.dwTextureCaps, 0x185Du);
    EXPECT_EQ(
        static_cast<const DDSURFACEDESC*>(oldest.lpTextureFormats)[17].ddpfPixelFormat.dwFourCC,
        FourCc("DXT5"));
}

TEST_P(Adapter, WritesExactlyTheAnswerOrNothing) {
    // Exact answer sizes in bytes. Those of the lists follow from their lengths: 79 formats of 20
    // bytes, and six queries of 4. Adding a format or a query changes them.
    const std::pair<D3DDDICAPS_TYPE, UINT> kSizes[] = {{D3DDDICAPS_DDRAW, 20},
        {D3DDDICAPS_DDRAW_MODE_SPECIFIC, 28}, {D3DDDICAPS_GETFORMATCOUNT, 4},
        {D3DDDICAPS_GETFORMATDATA, 79 * 20}, {D3DDDICAPS_GETMULTISAMPLEQUALITYLEVELS, 16},
        {D3DDDICAPS_GETD3DQUERYCOUNT, 4}, {D3DDDICAPS_GETD3DQUERYDATA, 24},
        {D3DDDICAPS_GETD3D3CAPS, 200}, {D3DDDICAPS_GETD3D6CAPS, 84}, {D3DDDICAPS_GETD3D7CAPS, 116},
        {D3DDDICAPS_GETD3D8CAPS, 212}, {D3DDDICAPS_GETD3D9CAPS, 304},
        {D3DDDICAPS_GETGAMMARAMPCAPS, 4}};
    const sim::CAdapter adapter(kernel);
    for (const auto& [type, size] : kSizes) {
        SCOPED_TRACE(type);
        std::vector<BYTE> bytes(size + 8, 0xAB);
        EXPECT_EQ(adapter.GetCaps(type, bytes.data(), size - 1), E_OUTOFMEMORY);
        EXPECT_EQ(adapter.GetCaps(type, nullptr, size), E_INVALIDARG);
        // This type succeeds without writing anything. The check after it therefore covers three
        // calls at once: too small a buffer, a null buffer and this one must all leave the fill
        // untouched.
        EXPECT_EQ(adapter.GetCaps(D3DDDICAPS_GETD3D5CAPS, bytes.data(), size), S_OK);
        EXPECT_THAT(bytes, Each(0xAB));
        // The buffer is 8 bytes larger than the answer. The last byte of the answer must have
        // changed and the 8 behind it must not, which pins the written length from both sides.
        EXPECT_EQ(adapter.GetCaps(type, bytes.data(), bytes.size()), S_OK);
        EXPECT_NE(bytes[size - 1], 0xAB);
        EXPECT_THAT(std::span(bytes).last(8), Each(0xAB));
    }
}

TEST_P(Adapter, ProtectsNoContent) {
    const sim::CAdapter adapter(kernel);
    std::array<BYTE, 64> answer;
    // Unlike GETD3D5CAPS, which succeeds with no data, these types are refused outright.
    for (const D3DDDICAPS_TYPE type : {D3DDDICAPS_GETCONTENTPROTECTIONCAPS,
             D3DDDICAPS_GETCERTIFICATESIZE, D3DDDICAPS_GETCERTIFICATE})
        EXPECT_EQ(adapter.GetCaps(type, answer.data(), answer.size()), D3DERR_NOTAVAILABLE);
}

TEST_P(Adapter, LetsTheRegistryTakeVertexProcessingAway) {
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kDriverKey, "HWVPOverride", 1);
    const D3DCAPS9 caps = Caps();
    // Against the reference, the vertex shader version drops to 0.0, DevCaps loses 0x110000
    // (hardware transform and lighting, and the pure device), RasterCaps loses range fog, 0x10000,
    // and no user clip planes remain. MaxStreams stays at 16.
    EXPECT_THAT((std::array{caps.VertexShaderVersion, caps.DevCaps, caps.RasterCaps, caps.DevCaps2,
                    caps.MaxStreams, caps.MaxUserClipPlanes}),
        ElementsAre(0xFFFE0000, 0xE08AE51, 0xF7261B1, 1, 16, 0));

    // Not on a generation that the driver doesn't know.
    SetGeneration(12);
    EXPECT_EQ(Caps().VertexShaderVersion, 0xFFFE0300u);
}

TEST_P(Adapter, NarrowsItsCapsForOneExecutable) {
    sim::SetExecutable(R"(C:\Games\game.exe)");
    // The default flags apply as long as no value is named after the executable, here "_game.exe".
    SetProcessFlags("DefaultD3dPerProcessFlags", 0x11);
    {
        const sim::CAdapter adapter(kernel);
        const D3DCAPS9 caps = adapter.Caps();
        EXPECT_EQ(caps.VertexShaderVersion, 0xFFFE0000u);
        EXPECT_EQ(caps.DevCaps, 0x808AE51u);
        // The flags leave the clip planes at 6, whereas HWVPOverride set to 1 brings them down to
        // 0.
        EXPECT_EQ(caps.MaxUserClipPlanes, 6u);
        EXPECT_EQ(Find(adapter.Formats(), D3DDDIFMT_X8D24).Operations, 0xC0u);
        EXPECT_EQ(Find(adapter.Formats(), D3DDDIFMT_D16).Operations, 0xC1u);
        EXPECT_EQ(Queries(adapter).back(), D3DDDIQUERYTYPE_VCACHE);
        // Asking the same adapter for its caps a second time changes its query list: VCACHE drops
        // off the end. Both questions must therefore go to one CAdapter; the Caps() helper would
        // open a new one.
        adapter.Caps();
        EXPECT_EQ(Queries(adapter).back(), D3DDDIQUERYTYPE_TIMESTAMPFREQ);
    }
    // A value for the executable replaces the default even when it is 0, so the 0x11 set above no
    // longer counts.
    SetProcessFlags("_game.exe", 0);
    EXPECT_EQ(Caps().VertexShaderVersion, 0xFFFE0300u);

    SetProcessFlags("_game.exe", 1);
    // Flag 1 alone would take the vertex shaders away, but a HWVPOverride of 0 outranks it.
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kDriverKey, "HWVPOverride", 0);
    EXPECT_EQ(Caps().VertexShaderVersion, 0xFFFE0300u);
}

TEST_P(Adapter, ReadsARegistryPathThatFillsItsField) {
    // Names of keys have at most 255 characters.
    std::string path;
    // Writes four characters at a time and runs 28 past the 1028 that the path keeps, so no zero
    // ends the string inside the field. The driver has to stop at the field's length.
    for (uint32_t offset = 263; offset < 1319; offset += 4) {
        // True at offset 263, as 263 = 2 * 128 + 7, and again every 128 characters. The
        // backslashes thus leave names of at most 127 characters, within the registry's limit.
        const bool endsName = offset % 128 == 7;
        kernel.adapterBlock.SetValueAt(offset, endsName ? FourCc("a\\aa") : FourCc("aaaa"));
        path += endsName ? "a\\aa" : "aaaa";
    }
    path.resize(1028);
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, path, "DefaultD3dPerProcessFlags", 1);
    EXPECT_EQ(Caps().VertexShaderVersion, 0xFFFE0000u);
}

TEST_P(Adapter, ChecksOverlays) {
    // This value comes back as caps.Caps once an overlay is accepted, at the end of the overlay
    // checks.
    kernel.adapterBlock.SetValueAt(1295, 0x77);
    kernel.adapterBlock.SetBit(13, 1);
    kernel.adapterBlock.SetBit(13, 23);
    const sim::CAdapter adapter(kernel);
    D3DOVERLAYCAPS caps = {};
    // Varies width, format and rotation against a fixed 1280 by 1024 display. All calls write into
    // the same caps, so an expectation on it sees what the calls before it left.
    const auto check = [&](UINT width, D3DDDIFORMAT format, D3DDDI_ROTATION rotation) {
        const DDICHECKOVERLAYSUPPORTINPUT input = {
            width, 720, format, 1280, 1024, 60, D3DDDIFMT_X8R8G8B8, 0, rotation};
        return adapter.GetCaps(D3DDDICAPS_CHECKOVERLAYSUPPORT, &caps, sizeof caps, &input);
    };
    constexpr auto kUpright = D3DDDI_ROTATION_IDENTITY;
    EXPECT_EQ(check(640, FourCc("NV12"), kUpright), D3DERR_UNSUPPORTEDOVERLAYFORMAT);
    EXPECT_EQ(check(1920, FourCc("YUY2"), kUpright), D3DERR_UNSUPPORTEDOVERLAY);
    EXPECT_EQ(check(640, FourCc("YUY2"), D3DDDI_ROTATION_90), D3DERR_UNSUPPORTEDOVERLAY);
    // Even refusals report the largest overlay, 1280 by 1024, but with Caps at 0. The limit is
    // inclusive: 1920 was refused above, 1280 is accepted below.
    EXPECT_THAT(caps, testing::FieldsAre(0, 1280, 1024));
    EXPECT_EQ(check(1280, FourCc("YUY2"), kUpright), S_OK);
    EXPECT_EQ(caps.Caps, 0x77u);

    // The structure is both question and answer: the 5 in its first field goes in and must come
    // back unchanged, while the driver fills the other six.
    DDRAW_MODE_SPECIFIC_CAPS mode = {5, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(adapter.GetCaps(D3DDDICAPS_DDRAW_MODE_SPECIFIC, &mode, sizeof mode), S_OK);
    EXPECT_THAT(mode, testing::FieldsAre(5, 63, 63, 79, 1, 32, 2048000));
}

} // namespace
