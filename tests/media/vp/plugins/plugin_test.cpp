/*
 * Runs a scripted filter plugin inside a media context and checks what reaches the simulated
 * hardware. `Install` registers module names that share the exports of one test library, and
 * `SPackage` builds the signed kernel package that the plugin hands over. `Load` creates a
 * context, which goes through the list of plugins, and `Render` draws `request` and returns the
 * filters that ran before the compositor. Tests steer the plugin through `script`, which lives in
 * the library, and read the plugin's complaints back from it with `TakeFailures`. `TearDown`
 * checks that the context has released what it took.
 */
#include <deque>

#include "media/hw/hw_context.h"
#include "media/vp/plugins/plugin_context.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"
#include "support/media/video_test.h"
#include "support/plugin/script.h"

namespace Media {
namespace {

using Words = std::vector<uint32_t>;
using testing::ElementsAre;
using testing::IsEmpty;
using enum DpiType;

constexpr uint32_t kGeneral = 0, kSampler = 1, kSurface = 2;
constexpr uint32_t kBlocks = 0, kSampled = 1, kBoth = 2;
constexpr char kKey[] = "Software\\Filter";

struct SSlot {
    uint32_t kind;
    uint32_t size = 4;
    // Written to packages of version 5.0; older ones have no such word.
    uint32_t access = kSampled;
};

// Each filter has a kernel for NV12, whose code is the filter's id, and blocks of 32 by 16.
struct SPackage {
    // Where a package of version 5.0 with one filter has its words.
    enum EWord {
        // Indexes of words, not bytes. The header has 11 words, the filter's offset is word 11,
        // its record takes words 12 to 26, the kernel's 27 to 32 and the code 33 to 36; the first
        // slot starts at word 37.
        kFilterCount = 7,
        kTable,
        kFilter = 11,
        kChain = 13,
        kBlockWidth,
        kNameLength = 17,
        kName,
        kSlotCount,
        kSlots,
        kCode = 22,
        kKernelCount,
        kKernels,
        kExtraCount,
        kExtra,
        kKernelOffset = 29,
        kKernelSize,
        kSlotSize = 38,
        kSlotOffset
    };

    Words Build() const {
        const bool isFifth = version == 0x500;
        const uint32_t count = filters.size();
        const auto has = [&](uint32_t id) { return uint32_t(std::ranges::count(features, id)); };
        // The 44 and 40 are the byte offsets of the filter table, which follows directly after a
        // header of 11 or 10 words. The older header has no words for features 4 and 5.
        Words words =
            isFifth ? Words{0, version, has(2), has(3), has(1), has(4), has(5), count, 44, 0, 0}
                    : Words{0, version, 0, has(2), has(3), has(1), count, 40, 0, 0};
        // An index rather than an iterator, because the insertions below may move the words.
        uint32_t entry = words.size();
        words.resize(entry + count);
        for (const auto& [id, slots] : filters) {
            const uint32_t at = words[entry++] = 4 * words.size();
            // Offsets are in bytes from the start of the package. This record has 15 words, so the
            // kernel's record is at 60, its code six words later at 84, and the slots after 16
            // bytes of code at 100. The name is four bytes long and shares the bytes of the id.
            words.insert(words.end(), {id, 0, 32, 16, 0, 4, at, uint32_t(slots.size()), at + 100, 0,
                                          at + 84, 1, at + 60, 1, at});
            // The code is the id four times over, which is how `Render` tells from a dispatch
            // which filter has run.
            words.insert(words.end(), {0, 0, 0, 16, 1, 1, id, id, id, id});
            uint32_t offset = 0;
            for (const SSlot& slot : slots) {
                // Yields the offset before this slot and moves on past it: sizes 4 and 8 get
                // offsets 0 and 4.
                words.insert(
                    words.end(), {slot.kind, slot.size, std::exchange(offset, offset + slot.size)});
                if (isFifth)
                    words.push_back(slot.access);
            }
        }
        return words;
    }

    std::map<uint32_t, std::vector<SSlot>> filters = {{0x77, {{kGeneral}}}};
    Words features{};
    uint32_t version = 0x500;
};

// `index` is the number of the kernel's slot, counted from 1. Tests use 0 for arguments that
// belong to no slot, such as thread counts.
DpiArg Value(
    uint32_t index, uint32_t name, uint32_t value, DpiType type = Unsigned, uint32_t size = 4) {
    DpiArg argument = {name, type, size, index, {}};
    argument.value = value;
    return argument;
}
// An argument whose value the driver fills in, so it carries 0.
DpiArg Own(uint32_t index, uint32_t name) {
    return Value(index, name, 0, Internal);
}
// Stores the address and not the contents, so `data` has to outlive the renders that use it. The
// size is that of the whole array.
template <class Data>
DpiArg Pointer(uint32_t index, uint32_t name, const Data& data) {
    return {name, Buffer, sizeof data, index, {&data}};
}

class Plugin : public VideoTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(library);
        // The script is shared by all tests of the process, so what an earlier one left has to go.
        script = {};
        script.filters[0x77].arguments = {Value(1, kDpiConstant, 5)};
        // The flag and the list of plugins are in place before the device opens.
        SetFlag(EAdapterFlag::FilterPlugins);
        Install({"filter.dll"});
        Open();
        request.target = Layer(EMediaFormat::X8R8G8B8, 128, 64);
        SetVideo(EMediaFormat::NV12, 64, 48);
        // Counted once the device and the surfaces exist, so that `TearDown` sees only what a
        // context left open.
        handles = sim::CountOpenHandles();
    }
    void TearDown() override {
        // The checks below hold only once the context is gone, as it keeps the plugin loaded.
        context.reset();
        CloseProcessor();
        EXPECT_EQ(script.lent, 0);
        EXPECT_EQ(sim::CountOpenHandles(), handles);
        EXPECT_FALSE(GetModuleHandleA("filter.dll"));
    }

    void Install(const std::vector<std::string>& names) {
        std::vector<sim::SExport> exports;
        // All modules lead to the same functions and so to the same script. It serves them in
        // turn: the first package goes to the first module that is asked for one.
        for (const char* name : {"dpiSetInterfaceVersion", "dpiSetStatus", "dpiGetCFB",
                 "dpiFreeCfb", "dpiGetFilterOrder", "dpiGetResourceNeeds", "dpiFreeResourceData",
                 "dpiGetFilterSetup", "dpiFreeFilterSetup", "dpiSetParameters"})
            exports.emplace_back(name, sim::FindHostFunction(library, name));
        std::vector<BYTE> list;
        for (const std::string& name : names) {
            // A list of this registry type has a zero after each string and one more at the end,
            // hence the size plus 1 here and the extra zero below.
            list.insert(list.end(), name.c_str(), name.c_str() + name.size() + 1);
            // Stays in the list without a module behind it, so loading it fails.
            if (name != "missing.dll")
                sim::AddModule(name, exports);
        }
        list.push_back(0);
        sim::SetRegistryValue(
            HKEY_LOCAL_MACHINE, kPluginListPath, kPluginListName, REG_MULTI_SZ, list);
    }
    static std::vector<uint8_t> Signed(const Words& words) {
        return Sign({reinterpret_cast<const uint8_t*>(words.data()), 4 * words.size()});
    }
    void Load() {
        // The old context goes first, so whatever is reported while it ends is cleared too, and
        // `TakeFailures` sees this load alone.
        context.reset();
        script.statuses.clear();
        context = MediaHwContext::Create(GetMediaDevice(), {.loadPlugins = VpPlugin_LoadPlugins});
    }
    void Load(const SPackage& package) {
        script.packages = {Signed(package.Build())};
        Load();
    }

    VpLayer Layer(EMediaFormat format, uint32_t width, uint32_t height) {
        EXPECT_EQ(surfaces.emplace_back().Create(
                      GetMediaDevice(), format, width, height, kVideoTargetFlags),
            S_OK);
        VpLayer layer(surfaces.back());
        layer.kind = ELayerKind::Target;
        layer.colourSpace = IsRgb(format) ? EColourSpace::Rgb : EColourSpace::Bt601;
        return layer;
    }
    // Replaces the whole layer, so rectangles and modes set on the old one are lost.
    VpLayer& SetVideo(EMediaFormat format, uint32_t width, uint32_t height) {
        request.layers[0] = Layer(format, width, height);
        request.layers[0]->kind = ELayerKind::Primary;
        return *request.layers[0];
    }
    // The ids of the filters that have run before the compositor.
    Words Render() {
        kernel.mediaBatches.clear();
        EXPECT_EQ(context->Render(request), S_OK);
        Words ids;
        // The last batch is the compositor's. Adding to the index instead of subtracting from the
        // size keeps the loop from wrapping when there are no batches.
        for (size_t index = 0; index + 1 < kernel.mediaBatches.size(); ++index)
            ids.push_back(Dispatch(index).kernel[0]);
        return ids;
    }
    // The reference is valid until the next `Render`, which clears the batches.
    const sim::SMediaDispatch& Dispatch(size_t index) {
        return kernel.mediaBatches.at(index).dispatches.at(0);
    }
    const sim::SMediaDispatch& Composition() { return Dispatch(kernel.mediaBatches.size() - 1); }
    // As "code: message".
    std::vector<std::string> TakeFailures() {
        std::vector<std::string> failures;
        // Empties the list, so that each call returns what was reported since the one before.
        for (const DpiStatus& status : std::exchange(script.statuses, {})) {
            if (status.code != DpiStatusCode::Success)
                failures.push_back(std::to_string(int(status.code)) + ": " + status.message);
        }
        return failures;
    }
    // To another value each time: the system doesn't tell of one that stays the same.
    void ChangeSettings() {
        sim::SetRegistryValue(HKEY_CURRENT_USER, kKey, "strength", ++strength);
    }

    static inline const HMODULE library = sim::LoadHostLibrary(TESK_TEST_PLUGIN);
    SPluginScript& script = *reinterpret_cast<decltype(&GetPluginScript)>(
        sim::FindHostFunction(library, "GetPluginScript"))();
    // A deque leaves its elements in place as it grows, so the surfaces behind earlier layers
    // don't move.
    std::deque<COwnedSurface> surfaces;
    std::unique_ptr<MediaHwContext> context;
    VpRenderParams request;
    size_t handles = 0;
    DWORD strength = 0;
};
INSTANTIATE_TEST_SUITE_P(, Plugin, testing::Values(sim::kGeneration7), NameOfGeneration);

TEST_P(Plugin, RunsItsKernelOverTheVideoBeforeItIsComposed) {
    const std::array<uint32_t, 16> texels = {0xAB};
    const DpiListedSurface list[] = {{kDpiIntermediateSurface, 0}, {kDpiPluginSurface, 0}};
    const uint32_t constants[] = {11, 12};
    script.intermediateCount = 1;
    script.surfaces = {{4, 4, 1, DpiSurfaceFormat::A8R8G8B8, sizeof texels, false, &texels}};
    script.samplers = {{4, 2, {3, 3, 3}}};
    // Arguments 1 to 8 fill the eight slots of the package below, in the same order.
    script.filters[0x77].arguments = {Own(1, kDpiInputSurface), Own(2, kDpiOutputSurface),
        Own(3, kDpiThreadX), Own(4, kDpiThreadY), Own(5, kDpiSourceHeight),
        Pointer(6, kDpiConstant, constants), Value(7, kDpiSampler, 0),
        Pointer(8, kDpiSurfaceList, list)};
    Load({.filters = {
              {0x77, {{kSurface, 4, kBoth}, {kSurface, 4, kBlocks}, {kGeneral, 2}, {kGeneral, 2},
                         {kGeneral}, {kGeneral, 8}, {kSampler}, {kSurface, 8}}}}});
    EXPECT_TRUE(script.pluginList.starts_with(std::string("filter.dll\0\0", 12)));

    for (int frame = 0; frame < 6; ++frame) {
        const uint32_t allocations = kernel.Calls(sim::ECallback::Allocate);
        ASSERT_THAT(Render(), ElementsAre(0x77));
        const sim::SMediaDispatch& run = Dispatch(0);
        ASSERT_EQ(run.objects.size(), 2u * 3);
        // Blocks of 32 by 16 cover the 64 by 48 video in 2 columns and 3 rows. Object 5 is the
        // last, at x = 32 and y = 32, packed as two halves of one word. Around it stand the
        // entries of input and output, 0 and 4, then the height 48, the constants 11 and 12,
        // sampler 0, and the entries 6 and 8 of the listed surfaces.
        EXPECT_THAT(run.objects[5], ElementsAre(0, 4, 32 << 16 | 32, 48, 11, 12, 0, 6, 8));
        // The first slot asks for both kinds of access, and its surface is bound twice: 64 / 4 =
        // 16 wide at entry 0 and 64 wide at entry 2.
        EXPECT_EQ(run.surfaces.at(0).width, 64u / 4);
        EXPECT_EQ(run.surfaces.at(2).width, 64u);
        EXPECT_EQ(run.samplers[0] >> 14 & 0x3F, 1u << 3 | 6);
        // Wipes the texel after reading it, so a later frame that uses the same memory finds it
        // only if it has been written again.
        EXPECT_EQ(std::exchange(run.surfaces.at(8).memory[0], 0), 0xAB);
        // The compositor reads what the filter has written, not the original video.
        EXPECT_EQ(Composition().surfaces.at(0).address, run.surfaces.at(4).address);
        // The first two frames may allocate; from then on everything has to be reused.
        EXPECT_TRUE(frame < 2 || kernel.Calls(sim::ECallback::Allocate) == allocations);
    }
    // Six equal frames have asked for the order once.
    EXPECT_THAT(script.orderedFrames, ElementsAre(DpiFrameInfo{64, 48, 64, 48, 128, 64}));
    EXPECT_THAT(script.parameters, ElementsAre(Words{1, 1}, Words{2, 2}, Words{3, 1, 0}));

    SetVideo(EMediaFormat::NV12, 96, 16);
    ASSERT_THAT(Render(), ElementsAre(0x77));
    // 96 by 16 makes three columns and one row.
    EXPECT_EQ(Dispatch(0).objects.size(), 3u);
    EXPECT_EQ(Dispatch(0).surfaces.at(6).width, 96u);
    EXPECT_EQ(Dispatch(0).surfaces.at(6).words[5] >> 16 & 15, 3u) << "cached as usual";
    // The package has a kernel for NV12 alone. Other video is composed without the filter, and
    // that isn't reported as a failure.
    SetVideo(EMediaFormat::YUY2, 96, 16);
    EXPECT_THAT(Render(), IsEmpty());
    EXPECT_EQ(script.parameters.back(), (Words{3, 2, 0}));
    EXPECT_THAT(TakeFailures(), IsEmpty());
}

TEST_P(Plugin, LivesAsLongAsAnApplicationsProcessor) {
    using enum EInterface;
    script.packages = {Signed(SPackage{.filters = {{0x77, {{kSurface}}}}}.Build())};
    script.filters[0x77].arguments = {Own(1, kDpiOutputSurface)};
    for (const EInterface interface : {VideoProcess, HighDefinition, SubDevice}) {
        ASSERT_EQ(OpenProcessor(interface, ERenderer::Context), S_OK);
        ASSERT_EQ(Blt(), S_OK);
        ASSERT_EQ(dispatches.size(), 2u);
        EXPECT_EQ(dispatches[0].kernel[0], 0x77);
        // The output of the plugin is the input of the compositor, whichever interface opened the
        // processor.
        EXPECT_EQ(dispatches[1].surfaces.at(0).address, dispatches[0].surfaces.at(0).address);
        CloseProcessor();
        EXPECT_FALSE(GetModuleHandleA("filter.dll"));
    }
    // This interface doesn't load plugins at all.
    ASSERT_EQ(OpenProcessor(Variant, ERenderer::Context), S_OK);
    EXPECT_FALSE(GetModuleHandleA("filter.dll"));
}

TEST_P(Plugin, IsTheFirstOfTheListThatIsSound) {
    Install({"missing.dll", "new.dll", "unsigned.dll", "forged.dll", "empty.dll", "third.dll",
        "filter.dll", "later.dll"});
    const Words words = SPackage{.version = 0x402}.Build();
    // Flips one bit in the kernel's code after signing. The structure remains sound, so only the
    // signature can give it away.
    std::vector<uint8_t> forged = Signed(words);
    *std::ranges::search(forged, std::array{0x77, 0, 0, 0, 0x77}).begin() ^= 1;
    // The first version goes to new.dll and the second to unsigned.dll.
    script.versions = {4, 2};
    script.packages = {{reinterpret_cast<const uint8_t*>(&words[0]),
                           reinterpret_cast<const uint8_t*>(&words.back() + 1)},
        forged, {}, Signed(SPackage{.version = 0x300}.Build()), Signed(words)};
    Load();
    // Five failures and the success of filter.dll. The missing module reports nothing, and
    // later.dll isn't asked because the search ends at the first sound plugin.
    EXPECT_EQ(script.statuses.size(), 6u);
    EXPECT_THAT(TakeFailures(),
        ElementsAre("3: Driver does not support dpi version 4\n", "4: Unable to verify CFB",
            "4: Unable to verify CFB", "4: Unable to get CFB from plugin\n",
            "3: Driver does not support CFB Major version 3\n"));
    EXPECT_FALSE(GetModuleHandleA("forged.dll"));
    EXPECT_TRUE(GetModuleHandleA("filter.dll"));
    EXPECT_THAT(Render(), ElementsAre(0x77));
    EXPECT_THAT(script.parameters, IsEmpty());
}

TEST_P(Plugin, IsRefusedWhenItsPackageLies) {
    Install({"liar.dll", "filter.dll"});
    const Words honest = SPackage().Build();
    const std::vector<uint8_t> good = Signed(honest);
    // One package ends within its header, the other lacks the last word of its only slot.
    std::vector<Words> lies = {
        {honest.begin(), honest.begin() + 5}, {honest.begin(), honest.end() - 1}};
    using enum SPackage::EWord;
    // The package has 41 words, or 164 bytes, so 0x400 points past its end, and 0xFFFFFFFF wraps
    // when anything is added to it. With 17 words and two values there are 36 lies, counting the
    // two short ones.
    for (const uint32_t word : {kFilterCount, kTable, kFilter, kChain, kNameLength, kName,
             kSlotCount, kSlots, kCode, kKernelCount, kKernels, kExtraCount, kExtra, kKernelOffset,
             kKernelSize, kSlotSize, kSlotOffset}) {
        for (const uint32_t value : {0x400u, 0xFFFFFFFFu})
            lies.emplace_back(honest)[word] = value;
    }
    for (const Words& lie : lies) {
        SCOPED_TRACE(&lie - lies.data());
        // The lie is signed correctly, so it is its contents that have to be refused. The next
        // plugin then gets the good package and has to run.
        script.packages = {Signed(lie), good};
        Load();
        EXPECT_THAT(TakeFailures(), ElementsAre("4: Unable to verify CFB"));
        EXPECT_THAT(Render(), ElementsAre(0x77));
    }
}

TEST_P(Plugin, IsRefusedWhenItsResourcesAreWrong) {
    constexpr auto kRgb = DpiSurfaceFormat::X8R8G8B8;
    static const uint8_t kData[256] = {};
    // The cases lie at the limits. 63 intermediates and one surface make exactly 64 and pass.
    // 0xFFFFFFFF and one sampler add up to 0 in 32 bits, which must be refused all the same. A
    // surface of 4 by 4 by 4 texels of four bytes needs 256 bytes, so 255 are too few.
    const struct {
        uint32_t intermediates;
        std::vector<DpiSurfaceDesc> surfaces;
        std::vector<DpiSamplerDesc> samplers;
        const char* failure;
    } kCases[] = {
        {63, {{4, 4, 4, kRgb, 256, true, kData}}, {}, nullptr},
        {65, {}, {}, "1: Total number of resource (65) must not exceed 64\n"},
        {0xFFFFFFFF, {}, {{1, 1, {1, 1, 1}}},
            "1: Total number of resource (0) must not exceed 64\n"},
        {0, {}, std::vector<DpiSamplerDesc>(17),
            "1: Number of Samplers 17 exceeds max supported 16"},
        {0, {}, {{5, 1, {1, 1, 1}}}, "2: Invalid Sampler Filter 5"},
        {0, {}, {{1, 1, {1, 0, 1}}}, "2: Invalid Address Control 0"},
        {0, {{4, 4, 1, {}, 0, false, nullptr}}, {}, "2: Invalid Surface Format 0"},
        {0, {{4, 4, 1, kRgb, 64, false, nullptr}}, {},
            "1: Surface 0: Invalid surface init values (NULL)"},
        {0, {{4, 4, 4, kRgb, 255, false, kData}}, {},
            "2: Surface 0: Invalid surface init value size 255. Must be >= 256"},
        {0, {{4, 4, 0, kRgb, 0, false, nullptr}}, {}, "1: Surface 0: Unable to allocate Surface"},
    };
    script.packages = {Signed(SPackage().Build())};
    for (const auto& each : kCases) {
        std::tie(script.intermediateCount, script.surfaces, script.samplers) =
            std::tie(each.intermediates, each.surfaces, each.samplers);
        Load();
        EXPECT_EQ(TakeFailures(),
            each.failure ? std::vector<std::string>{each.failure} : std::vector<std::string>());
        // A refused plugin leaves the compositor to draw the frame by itself.
        EXPECT_EQ(Render().size(), each.failure ? 0u : 1u);
    }
}

TEST_P(Plugin, OrdersItsFilters) {
    // 0x7A gets no script of its own, so asking for its setup fails in the last case below.
    script.filters[0x78] = script.filters[0x79] = script.filters[0x77];
    // The count for X is in the low half and that for Y in the high half: 0x10001 is one thread,
    // whatever the size of the video.
    script.filters[0x78].arguments.push_back(Value(0, kDpiThreadCounts, 0x10001, Pair));
    Load({.filters = {{0x77, {{kGeneral}}}, {0x78, {{kGeneral}}}, {0x79, {{kGeneral}}},
              {0x7A, {{kGeneral}}}}});
    // One position for each filter of the package, counted from 1, with 0 for a filter that
    // doesn't run. Here 0x78 comes first and 0x77 second.
    script.positions = {2, 1, 0, 0};
    ASSERT_THAT(Render(), ElementsAre(0x78, 0x77));
    EXPECT_EQ(Dispatch(0).objects.size(), 1u);

    const std::pair<Words, const char*> kCases[] = {
        {{1, 3, 0, 0}, "4: Invalid Filter found at index 1. Numbers need to be contiguous"},
        {{1, 1, 0, 0}, "4: Invalid Filter sequence 1. Already found in the list"},
        {{5, 0, 0, 0}, "4: Invalid Filter sequence 5. Valid [1 - 4]"},
        {{1, 0, 0, 2}, "2: Filter ID: 122, Unable to get Filter Setup"},
    };
    for (const auto& [positions, failure] : kCases) {
        script.positions = positions;
        // Another source width makes the context ask for the order again.
        --request.layers[0]->sourceRect.right;
        EXPECT_THAT(Render(), IsEmpty());
        // Nothing has changed since the last frame, so the failure isn't reported twice, but the
        // filters still don't run.
        EXPECT_THAT(Render(), IsEmpty());
        EXPECT_THAT(TakeFailures(), ElementsAre(failure));
    }
}

TEST_P(Plugin, NeedsNoBlocksWhereItsThreadCountsAreFixed) {
    Words words = SPackage().Build();
    words[SPackage::kBlockWidth] = 0x10000; // only the low half counts
    script.packages = {Signed(words)};
    Load();
    // A block width of 0 gives no objects, so the filter is left out without a complaint.
    EXPECT_THAT(Render(), IsEmpty());
    // X = 3 and Y = 2 give the six objects below and replace the count derived from the blocks.
    script.filters[0x77].arguments.push_back(Value(0, kDpiThreadCounts, 0x20003, Pair));
    // A changed source makes the context fetch the arguments again.
    --request.layers[0]->sourceRect.right;
    ASSERT_THAT(Render(), ElementsAre(0x77));
    EXPECT_EQ(Dispatch(0).objects.size(), 6u);
    EXPECT_THAT(TakeFailures(), IsEmpty());
}

TEST_P(Plugin, GoesOnWithItsArgumentsWhenItsSettingsCannotBeWatched) {
    // The key has to exist before the first frame, so that it can be watched.
    sim::CreateRegistryKey(HKEY_CURRENT_USER, kKey);
    script.filters[0x77].key = std::string("HKEY_CURRENT_USER\\") + kKey;
    Load(SPackage());
    ASSERT_THAT(Render(), ElementsAre(0x77));
    ASSERT_THAT(Render(), ElementsAre(0x77));
    ChangeSettings();
    // Hits the first allocation after the settings have changed. That frame may come out either
    // way; the one after it has to run the filter.
    sim::FailAllocation(1);
    Render();
    // Confirms that an allocation did fail, without which the test would show nothing.
    ASSERT_TRUE(sim::StopFailingAllocations());
    EXPECT_THAT(Render(), ElementsAre(0x77));
}

TEST_P(Plugin, IsToldOfWrongArgumentsWhenItsSettingsChange) {
    static const DpiListedSurface kList[] = {{kDpiInputSurface, 0}, {kDpiOutputSurface, 0}};
    static const DpiListedSurface kWrongList[] = {{kDpiInputSurface, 0}, {kDpiSourceWidth, 0}};
    static const uint32_t kWords[] = {3, 4};
    sim::CreateRegistryKey(HKEY_CURRENT_USER, kKey);
    SPluginScript::SFilter& filter = script.filters[0x77];
    filter = {true,
        {Value(1, kDpiConstant, 1, Float, 8), Own(2, kDpiInputSurface),
            Pointer(3, kDpiSurfaceList, kList)},
        std::string("HKEY_CURRENT_USER\\") + kKey};
    // Slot 1 takes 8 bytes of constants, slot 2 one surface and slot 3 a list of two.
    Load({.filters = {{0x77, {{kGeneral, 8}, {kSurface}, {kSurface, 8}}}}});
    ASSERT_THAT(Render(), ElementsAre(0x77));

    filter.key = std::string(256, 'x'); // the first stays
    // Each case breaks one rule against these slots. The list of two surfaces, for instance, has 8
    // bytes where slot 2 holds 4, hence 2 elements instead of 1. Thread counts of 7 have X = 7 in
    // the low half and Y = 0 in the high one.
    const std::pair<DpiArg, const char*> kCases[] = {
        {Value(4, kDpiConstant, 0), "2: Filter ID 119: Invalid entry 4. Must be between 1 and 3"},
        {Value(1, 8, 0), "2: Filter ID: 119, Arg 0, Invalid Arg name 8"},
        {Value(1, kDpiConstant, 0), "2: Filter ID: 119, Arg 0: Parameter size must be 8"},
        {{kDpiConstant, Buffer, 8, 1, {}}, "1: Filter ID: 119, Arg 0: pBuffer cannot be NULL"},
        {Own(1, kDpiThreadX), "2: Filter ID: 119, Arg 0: Arg size in kernel 8 exceeds 4"},
        {Value(2, kDpiSampler, 0), "2: Filter ID: 119, Arg 0: Expected to be of Sampler type"},
        {Value(2, kDpiPluginSurface, 0),
            "2: Filter ID: 119, Arg 0: Invalid Surface Index 0, must be < 0"},
        {Pointer(2, kDpiSurfaceList, kList),
            "2: Filter ID: 119, Arg 0: Invalid number of elements 2. Expected 1"},
        {Pointer(3, kDpiSurfaceList, kWrongList),
            "2: Filter ID: 119, Arg 0: Invalid filter Name 6"},
        {Value(0, kDpiThreadCounts, 7, Pair),
            "2: Filter ID: 119, Arg 0: Invalid value X = 7, Y = 0. Must be > 0"},
    };
    for (const auto& [argument, failure] : kCases) {
        filter.arguments = {argument};
        ChangeSettings();
        EXPECT_THAT(Render(), IsEmpty());
        // Without another change the wrong arguments aren't reported again, but they still keep
        // the filter from running.
        EXPECT_THAT(Render(), IsEmpty());
        EXPECT_THAT(TakeFailures(), ElementsAre(failure));
    }
    // A buffer where there was none, beside the arguments from before.
    filter.arguments = {Pointer(1, kDpiConstant, kWords)};
    ChangeSettings();
    ASSERT_THAT(Render(), ElementsAre(0x77));
    // 3 and 4 come from the new buffer. Entry 0 is the surface of slot 2, and 2 and 4 are those of
    // the list in slot 3, although this setup named neither slot.
    EXPECT_THAT(Dispatch(0).objects[0], ElementsAre(3, 4, 0, 2, 4));
}

TEST_P(Plugin, SetsTheScalerAndSwitchesFeaturesOff) {
    std::array<int32_t, 272> luma{};
    const std::array<int32_t, 136> chroma{};
    // The second half of the table is for the vertical direction, so this is coefficient 3 of its
    // first phase.
    luma[136 + 3] = 33;
    script.positions = {0};
    script.filters[kDpiScalerFilter].arguments = {Pointer(0, kDpiLumaCoefficients, luma),
        Pointer(0, kDpiChromaCoefficients, chroma), Value(0, kDpiSharpness, 200)};
    script.filters[kDpiProcAmpFilter].isEnabled = true;
    Load({.features = {kDpiScalerFilter, kDpiProcAmpFilter}});
    VpLayer& video = *request.layers[0];
    // Adaptive scaling to the whole target makes the compositor use the scaler's table, which the
    // plugin is to replace.
    video.scalingMode = EScalingMode::Adaptive;
    video.destinationRect = request.target.destinationRect;
    Render();
    // A copy, because the next `Render` clears the batches.
    const auto plain = Composition().constants;
    AvsState table;
    // The second word of sampler 4 holds the table's offset in the heap; its low five bits aren't
    // part of it.
    std::memcpy(
        &table, &Composition().heap[Composition().samplers[4 * 4 + 1] & ~31u], sizeof table);
    EXPECT_EQ(table.phases[0].verticalLuma[3], 33);
    EXPECT_EQ(table.adaptiveValue, 200);

    video.procAmp.emplace().brightness = 50;
    Render();
    EXPECT_NE(Composition().constants, plain);
    script.filters[kDpiProcAmpFilter].isEnabled = false;
    Render();
    // The brightness is still set on the layer, but with the feature switched off the constants
    // are those from before it.
    EXPECT_EQ(Composition().constants, plain);

    // Luma and chroma have to come together. The luma table takes 272 values of four bytes, 1088
    // in all, so the chroma table with its 544 is too short for it.
    const std::pair<std::vector<DpiArg>, const char*> kCases[] = {
        {{Value(0, kDpiSharpness, 256)}, "2: AVS Filter: Invalid sharp factor 256. Must be < 256"},
        {{Pointer(0, kDpiLumaCoefficients, luma)},
            "2: AVS Filter:  Some coefficients are missing "},
        {{Pointer(0, kDpiLumaCoefficients, chroma)},
            "2: AVS Filter: Invalid size 544. Expected 1088"},
    };
    for (const auto& [arguments, failure] : kCases) {
        script.filters[kDpiScalerFilter].arguments = arguments;
        // The source becomes one pixel narrower each time, so the arguments are fetched anew.
        --video.sourceRect.right;
        Render();
        EXPECT_THAT(TakeFailures(), ElementsAre(failure));
    }
}

TEST_P(Plugin, LeavesNothingWhenMemoryRunsOut) {
    const uint32_t texel = 1;
    script.intermediateCount = 1;
    script.surfaces = {{1, 1, 1, DpiSurfaceFormat::A8R8G8B8, sizeof texel, false, &texel}};
    script.packages = {Signed(SPackage().Build())};
    WithEachAllocationFailing([&] {
        Load();
        // There is no context when `Load` itself ran out of memory. What a failed attempt left
        // behind would show up in `TearDown`.
        if (context)
            context->Render(request);
    });
    EXPECT_THAT(Render(), ElementsAre(0x77));
}

TEST_P(Plugin, TriesAgainAfterMemoryHasRunOutInAFrameOfAnotherSize) {
    script.intermediateCount = 1;
    Load(SPackage());
    bool hasFailed = true;
    // Lets the first allocation of a frame fail, then the second, and so on until a frame needs
    // fewer than `number` and nothing fails.
    for (uint32_t number = 1; hasFailed; ++number) {
        // A new width each time, 80 for the first, so that what depends on the size has to be made
        // again.
        SetVideo(EMediaFormat::NV12, 64 + 16 * number, 48);
        sim::FailAllocation(number);
        context->Render(request);
        hasFailed = sim::StopFailingAllocations();
        // The same size once more, now with memory: the failed frame mustn't have left the filter
        // switched off.
        EXPECT_THAT(Render(), ElementsAre(0x77)) << number;
    }
}

class PluginWithoutCheck : public Plugin {};
INSTANTIATE_TEST_SUITE_P(, PluginWithoutCheck,
    testing::Values(sim::kGeneration6, sim::kGeneration7_5), NameOfGeneration);

// The package is the one that the tests above load with success, so the refusal depends on the
// generation alone.
TEST_P(PluginWithoutCheck, IsRefusedEvenWhenSigned) {
    Load(SPackage());
    EXPECT_THAT(TakeFailures(), ElementsAre("4: Unable to verify CFB"));
}

} // namespace
} // namespace Media
