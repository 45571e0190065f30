/*
 * Drives overlays through the device's entries and checks what reaches the simulated kernel: the
 * overlay calls with their private words, the batches on the overlay's own node, and the
 * semaphores between the two. The fixture plays the kernel-mode driver by answering escapes about
 * rotation, outstanding commands and scaling. Tests set up the adapter block first, reopen the
 * device so that it takes effect, and only then create surfaces and an overlay. Without
 * synchronisation only overlay calls are made; with it, commands go to the overlay's node too.
 */
#include <functional>
#include <random>

#include "platform/timers.h"
#include "simulator/system/host.h"
#include "support/driver/driver_test.h"
#include "support/seeds.h"

namespace {

using Funcs = D3DDDI_DEVICEFUNCS;
using sim::ECallback;
using testing::ElementsAre;

// An array can be compared and printed by the matchers, which a RECT cannot.
std::array<LONG, 4> Edges(const RECT& r) {
    return {r.left, r.top, r.right, r.bottom};
}

// On a display of 108 x 192.
class Overlays : public DeviceTest {
protected:
    static constexpr RECT kWhole = {0, 0, 32, 16};
    static constexpr uint32_t kOverlayNode = 4; // of the GPU
    // Places in the private words of an overlay call.
    enum : size_t { kColorMask = 7, kHue = 11, kResource = 16, kMode = 19, kIsAnnouncement = 20 };

    Overlays() {
        kernel.adapterBlock.SetBit(13, 1);
        kernel.keepsSubmissions = true;
        // All questions have 46 words and are told apart by the fifth. Anything else is left as it
        // came and answered with success.
        kernel.answerEscape = [this](std::span<uint8_t> data) {
            auto* words = reinterpret_cast<uint32_t*>(data.data());
            if (data.size() == 184 && words[4] == 13)
                std::ranges::copy(std::array{UINT(rotation), 0u, 0u, 108u, 192u}, words + 34);
            if (data.size() == 184 && words[4] == 7) {
                const std::vector<uint64_t> commands = CommandsToRun();
                // The answer still counts the command that is run just after it, so a driver that
                // asks again finds one fewer. A number in pending never goes away and makes the
                // queue look full forever.
                words[32] = pending + commands.size();
                if (!commands.empty())
                    kernel.queues.RunUpTo(commands.front()); // before the next question
            }
            if (data.size() == 184 && words[4] == 6)
                scalingQuestion.assign(words + 20, words + 32);
            return S_OK;
        };
    }
    // The reopening replaces the device, so surfaces have to be created after this call.
    void Synchronise() {
        kernel.adapterBlock.SetBit(15, 12);
        Reopen();
    }
    sim::SResource* CreateSurface() {
        return device->CreateResource({.format = D3DDDIFMT_X8R8G8B8,
            .width = 32,
            .height = 16,
            .flags = D3DDDI_RESOURCEFLAGS::Overlay});
    }
    D3DKMT_HANDLE AllocationOf(sim::SResource* surface) { return kernel.AllocationsOf(surface)[0]; }

    HRESULT Create(sim::SResource* source, const RECT& destination) {
        // The colour keys and the flags are 1 to 5, all different, so that each can be recognised
        // in the private words.
        D3DDDIARG_CREATEOVERLAY arguments = {
            0, {source->handle, 0, destination, kWhole, 1, 2, 3, 4, 5}, nullptr};
        const HRESULT result = device->Call(&Funcs::pfnCreateOverlay, &arguments);
        // Overwritten even when the creation fails, and then null. A caller that still needs the
        // former overlay has to save its handle first.
        overlay = arguments.hOverlay;
        return result;
    }
    HRESULT Update(sim::SResource* source, const RECT& destination) {
        const D3DDDIARG_UPDATEOVERLAY arguments = {
            overlay, {source->handle, 0, destination, kWhole, 0, 0, 0, 0, 0}};
        return device->Call(&Funcs::pfnUpdateOverlay, &arguments);
    }
    HRESULT Flip(sim::SResource* source) {
        const D3DDDIARG_FLIPOVERLAY arguments = {overlay, source->handle, 0, {}};
        return device->Call(&Funcs::pfnFlipOverlay, &arguments);
    }
    // Leaves the member as it is, so it must not be used again until the next creation.
    void Destroy(HANDLE handle) {
        const D3DDDIARG_DESTROYOVERLAY arguments = {handle};
        EXPECT_EQ(device->Call(&Funcs::pfnDestroyOverlay, &arguments), S_OK);
    }

    // The numbers of the overlay's batches that the GPU has yet to run.
    std::vector<uint64_t> CommandsToRun() const {
        std::vector<uint64_t> commands;
        // Batches sent before the kernel began to keep them have numbers too. With 12 submitted
        // and 5 kept, the count starts at 7 and the first kept batch is number 8.
        uint64_t number = kernel.queues.SubmittedCount() - kernel.Submissions().size();
        for (const sim::SSubmission& batch : kernel.Submissions()) {
            // The number has to advance for each batch, so it is raised in the first condition,
            // ahead of the test of the node.
            if (!kernel.queues.HasRun(++number) && batch.node == kOverlayNode)
                commands.push_back(number);
        }
        return commands;
    }

    const sim::SOverlayCall& LastCall() { return kernel.OverlayCalls().back(); }
    // Their kinds and their surfaces.
    std::vector<std::pair<uint32_t, D3DKMT_HANDLE>> Commands() {
        std::vector<std::pair<uint32_t, D3DKMT_HANDLE>> commands;
        for (const sim::SSubmission& batch : kernel.Submissions()) {
            if (batch.node == kOverlayNode)
                commands.emplace_back(batch.words.at(2), batch.allocations.at(1).hAllocation);
        }
        return commands;
    }

    D3DDDI_ROTATION rotation = D3DDDI_ROTATION_IDENTITY;
    uint32_t pending = 0;
    std::vector<uint32_t> scalingQuestion;
    HANDLE overlay = nullptr;
};
INSTANTIATE_TEST_SUITE_P(, Overlays, testing::Values(sim::kGeneration7), NameOfGeneration);

// The kinds of command, found in the third word of an overlay's batch.
constexpr uint32_t kFlip = 0x20000000, kCreate = 0x40000000, kUpdate = 0x80000000;

TEST_P(Overlays, AnAdapterWithoutOneHasNoEntries) {
    kernel.adapterBlock.SetBit(13, 1, false);
    Reopen();
    EXPECT_EQ(device->Functions().pfnCreateOverlay, nullptr);
}

TEST_P(Overlays, WithoutSynchronisationTheKernelGetsTheSourceHoweverItIsStretched) {
    sim::SResource *first = CreateSurface(), *second = CreateSurface();
    ASSERT_EQ(Create(first, {10, 20, 74, 52}), S_OK);
    // One creation takes several calls. The third only announces the overlay and names no
    // resource; the last one shows the surface. The destination of 64 x 32 is twice the source,
    // and still the surface itself is passed, not a copy.
    ASSERT_EQ(kernel.OverlayCalls().size(), 4u);
    EXPECT_EQ(kernel.OverlayCalls()[2].privateWords[kIsAnnouncement], 1u);
    EXPECT_EQ(kernel.OverlayCalls()[2].privateWords[kResource], 0u);
    EXPECT_NE(LastCall().privateWords[kResource], 0u);
    EXPECT_EQ(LastCall().allocation, AllocationOf(first));
    EXPECT_THAT(Edges(LastCall().destination), ElementsAre(10, 20, 74, 52));
    EXPECT_THAT(std::span(LastCall().privateWords).first(7), ElementsAre(5, 0, 1, 2, 3, 4, 1));
    EXPECT_EQ(LastCall().privateWords[kMode], 4u);
    EXPECT_EQ(LastCall().privateWords[kIsAnnouncement], 0u);

    EXPECT_EQ(Flip(second), S_OK);
    EXPECT_EQ(LastCall().kind, ECallback::FlipOverlay);
    EXPECT_EQ(LastCall().allocation, AllocationOf(second));
    EXPECT_THAT(Commands(), testing::IsEmpty());
    Destroy(overlay);
}

TEST_P(Overlays, SynchronisedOnesSendACommandForAllButAFlipToWhatIsShown) {
    Synchronise();
    sim::SResource *first = CreateSurface(), *second = CreateSurface();
    const D3DKMT_HANDLE a = AllocationOf(first), b = AllocationOf(second);
    ASSERT_EQ(Create(first, kWhole), S_OK);
    // This surface is already shown, so the flip succeeds without a command and is absent from the
    // list below.
    EXPECT_EQ(Flip(first), S_OK);
    EXPECT_EQ(Flip(second), S_OK);
    EXPECT_EQ(Update(second, kWhole), S_OK);
    // The surface that is shown may go, and so may another overlay.
    device->Destroy(second);
    // The second creation overwrites the member. The exchange then destroys the newer overlay and
    // puts the older one back for the update.
    const HANDLE kept = overlay;
    ASSERT_EQ(Create(first, kWhole), S_OK);
    Destroy(std::exchange(overlay, kept));
    EXPECT_EQ(Update(first, kWhole), S_OK);

    using testing::Pair;
    EXPECT_THAT(Commands(), ElementsAre(Pair(kCreate, a), Pair(kFlip, b), Pair(kUpdate, b),
                                Pair(kCreate, a), Pair(kUpdate, a)));
    Destroy(overlay);
}

TEST_P(Overlays, AFlipAwayFromASurfaceGivesItBackWhoeverWroteIt) {
    Synchronise();
    for (const bool isDrawn : {true, false}) {
        sim::SResource *first = CreateSurface(), *second = CreateSurface();
        const D3DDDIARG_COLORFILL fill = {first->handle, 0, kWhole, 0xFF102030, 0};
        if (isDrawn)
            device->Call(&Funcs::pfnColorFill, &fill);
        ASSERT_EQ(Create(first, kWhole), S_OK);
        // Of the flip's three signals, one gives the first surface back. It has to come even when
        // the GPU never wrote that surface, because the fill below waits for it in both rounds.
        const uint32_t signals = kernel.Calls(ECallback::SignalSemaphores);
        EXPECT_EQ(Flip(second), S_OK);
        // The others say that the second is written and that the command is done.
        EXPECT_EQ(kernel.Calls(ECallback::SignalSemaphores), signals + 3) << isDrawn;
        const uint32_t waits = kernel.Calls(ECallback::WaitForSemaphores);
        device->Call(&Funcs::pfnColorFill, &fill);
        EXPECT_EQ(kernel.Calls(ECallback::WaitForSemaphores), waits + 1) << isDrawn;
        Destroy(overlay);
    }
}

TEST_P(Overlays, ATurnedDisplayShowsCopiesInTurn) {
    rotation = D3DDDI_ROTATION_90;
    // A turned display needs copies, which are not made without synchronisation.
    EXPECT_EQ(Create(CreateSurface(), kWhole), E_INVALIDARG);

    Synchronise();
    sim::SResource* source = CreateSurface();
    ASSERT_EQ(Create(source, {10, 20, 42, 36}), S_OK);
    // The rectangle is given for the turned desktop, 192 wide, but the display is 108 x 192. Top
    // and bottom, 20 and 36, become left and right, while left and right, 10 and 42, become 192 -
    // 42 = 150 and 192 - 10 = 182. The source of 32 x 16 turns into 16 x 32.
    EXPECT_THAT(Edges(LastCall().destination), ElementsAre(20, 150, 36, 182));
    EXPECT_THAT(Edges(LastCall().source), ElementsAre(0, 0, 16, 32));
    const uint64_t draws = kernel.Statistics().draws;
    const uint32_t waits = kernel.Calls(ECallback::WaitForSemaphores);
    // Flips to the same source are not dropped here, since each one shows a fresh copy of it.
    for (int flip = 0; flip < 3; ++flip)
        EXPECT_EQ(Flip(source), S_OK);
    // Each copy waits for the flip that gave it back, and each command for its copy and for the
    // command before.
    EXPECT_EQ(kernel.Calls(ECallback::WaitForSemaphores), waits + 9);
    EXPECT_EQ(kernel.Statistics().draws, draws + 3);

    const auto commands = Commands();
    ASSERT_EQ(commands.size(), 4u);
    // There are three copies, so the third flip is back at the one that the creation showed. The
    // set then has these three and the source, which is itself never shown.
    EXPECT_EQ(commands[3].second, commands[0].second);
    const std::set shown{
        commands[0].second, commands[1].second, commands[2].second, AllocationOf(source)};
    EXPECT_EQ(shown.size(), 4u);
    Destroy(overlay);
}

TEST_P(Overlays, ADisplayThatTellsNoRotationIsUpright) {
    // Zero is no rotation at all; the upright one has the value 1.
    rotation = D3DDDI_ROTATION{};
    ASSERT_EQ(Create(CreateSurface(), {10, 20, 42, 36}), S_OK);
    EXPECT_THAT(Edges(LastCall().destination), ElementsAre(10, 20, 42, 36));
    Destroy(overlay);
}

TEST_P(Overlays, TheKernelIsAskedWhetherAWideSourceNeedsAScaledCopy) {
    // Byte 1307 is the last byte of word 326, so its lowest bit is bit 24 there.
    kernel.adapterBlock.SetBit(1307 / 4, 1307 % 4 * 8);
    Synchronise();
    sim::SResource* source = CreateSurface();
    ASSERT_EQ(Create(source, {10, 20, 74, 52}), S_OK);
    // The question holds both rectangles. A row of 32 pixels with four bytes each needs 128 bytes,
    // and padding may make it longer.
    EXPECT_THAT(
        scalingQuestion, ElementsAre(0, 0, 0, 32, 16, 10, 20, 74, 52, 1, testing::Ge(128u), 32));
    EXPECT_NE(LastCall().allocation, AllocationOf(source));
    EXPECT_THAT(Edges(LastCall().source), ElementsAre(0, 0, 32, 16));
    Destroy(overlay);
}

TEST_P(Overlays, AQueueThatNeverEmptiesDoesNotHangTheProgram) {
    Synchronise();
    sim::SResource* source = CreateSurface();
    ASSERT_EQ(Create(source, kWhole), S_OK);
    // The clock starts at 0, so its reading at the end is the time that the flip and the update
    // took together: about five seconds, after which the driver gives up.
    sim::StopClock(0);
    pending = 4;
    EXPECT_EQ(Flip(source), S_OK);
    EXPECT_EQ(Update(source, kWhole), D3DERR_WASSTILLDRAWING);
    LARGE_INTEGER time;
    QueryPerformanceCounter(&time);
    EXPECT_NEAR(time.QuadPart * 1.0 / sim::kClockFrequency, 5, 0.1);
    Destroy(overlay);
}

// The simulator refuses a wait whose signal nobody has asked for, and a signal too many.
TEST_P(Overlays, NobodyWaitsForeverForASurfaceWhateverWasShownAndRefused) {
    Synchronise();
    sim::StopClock(0);
    const std::array surfaces{CreateSurface(), CreateSurface(), CreateSurface()};
    const std::pair<const char*, std::function<void(sim::SResource*)>> kSteps[] = {
        {"draw",
            [&](sim::SResource* surface) {
                const D3DDDIARG_COLORFILL fill = {surface->handle, 0, kWhole, 0xFF102030, 0};
                device->Call(&Funcs::pfnColorFill, &fill);
            }},
        {"flip", [&](sim::SResource* surface) { Flip(surface); }},
        {"update", [&](sim::SResource* surface) { Update(surface, kWhole); }},
        {"create", [&](sim::SResource* surface) {
             if (overlay)
                 Destroy(overlay);
             Create(surface, kWhole);
         }}};
    constexpr std::pair<const char*, ECallback> kRefusals[] = {{"render", ECallback::Render},
        {"signal", ECallback::SignalSemaphores}, {"wait", ECallback::WaitForSemaphores}};
    for (const uint32_t seed : GetSeeds(100)) {
        std::minstd_rand random(seed);
        std::string steps = "seed " + std::to_string(seed) + ":";
        // Either the GPU contexts run in any order, or the runtime refuses something.
        const bool refuses = seed % 2;
        kernel.queues.seed = refuses ? 1 : seed;
        kernel.execution = refuses ? sim::EExecution::AtOnce : sim::EExecution::Lagging;
        for (int i = 0; i < 12; ++i) {
            const size_t index = random() % surfaces.size();
            // The other steps need an overlay, so after a refused creation the next step is
            // another creation. The overlay and the surfaces carry over from one seed to the next.
            const auto& [name, run] = overlay ? kSteps[random() % 4] : kSteps[3];
            steps += std::string(" ") + name + " " + std::to_string(index);
            if (refuses && random() % 4 == 0) {
                const auto& [refused, kind] = kRefusals[random() % 3];
                // Refuses the first or the second such callback of the step, so that a failure can
                // also come when part of the work is done.
                kernel.FailCallback(1 + random() % 2, kind);
                steps += std::string(" without ") + refused;
            }
            SCOPED_TRACE(steps);
            run(surfaces[index]);
            // A step may not have reached its refusal, which must not be left to hit the next one.
            kernel.StopFailingCallbacks();
        }
    }
    if (overlay)
        Destroy(overlay);
}

TEST_P(Overlays, ACreationThatFailsLeavesNothing) {
    Synchronise();
    sim::SResource* source = CreateSurface();
    // Counted after the source exists, so that only what the creation itself opens can make a
    // difference.
    const size_t objects = kernel.CountOpenObjects();
    for (const ECallback kind :
        {ECallback::Allocate, ECallback::CreateContext, ECallback::CreateOverlay}) {
        // Two allocations are let through, so the failure comes halfway through the creation. Ten
        // refusals in a row outlast a second try.
        kernel.FailCallback(kind == ECallback::Allocate ? 3 : 1, kind, E_OUTOFMEMORY, 10);
        EXPECT_LT(Create(source, kWhole), 0);
        EXPECT_TRUE(kernel.StopFailingCallbacks());
        EXPECT_EQ(overlay, nullptr);
        EXPECT_EQ(kernel.CountOpenObjects(), objects);
    }
}

TEST_P(Overlays, ColourControlsComeFromTheRegistryUntilThereIsAnOverlay) {
    using Flags = D3DDDI_OVERLAYCOLORCONTROLSFLAGS;
    sim::SetRegistryValue(
        HKEY_LOCAL_MACHINE, sim::CAdapterBlock::kRegistryKey, "PNXOverlayGamma", 7);
    kernel.adapterBlock.SetBit(264 / 4, 5); // "\rEGISTRY\MACHINE\"
    Reopen();
    sim::SResource* source = CreateSurface();
    // Without an overlay the answer comes from the registry.
    D3DDDIARG_GETOVERLAYCOLORCONTROLS get = {nullptr, source->handle, {}};
    EXPECT_EQ(device->Call(&Funcs::pfnGetOverlayColorControls, &get), S_OK);
    EXPECT_EQ(get.ColorControls.Gamma, 7);
    // The bits stand for brightness, contrast, hue, saturation and gamma; the one for sharpness is
    // absent.
    EXPECT_EQ(get.ColorControls.Flags.Value, 0x2Fu);

    ASSERT_EQ(Create(source, kWhole), S_OK);
    // Only the hue is flagged, so the zeros beside it are not to be taken as settings.
    const D3DDDIARG_SETOVERLAYCOLORCONTROLS set = {
        overlay, source->handle, {0, 0, 30, 0, 0, 0, 0, {Flags::Hue}}};
    EXPECT_EQ(device->Call(&Funcs::pfnSetOverlayColorControls, &set), S_OK);
    get.hOverlay = overlay;
    device->Call(&Funcs::pfnGetOverlayColorControls, &get);
    EXPECT_EQ(get.ColorControls.Hue, 30);
    // The new hue is looked for in the private words of this update, where the mask marks it as
    // the only control that was set.
    EXPECT_EQ(Update(source, kWhole), S_OK);
    EXPECT_EQ(LastCall().privateWords[kColorMask], 0x8u);
    EXPECT_EQ(LastCall().privateWords[kHue], 30u);
    Destroy(overlay);
}

} // namespace
