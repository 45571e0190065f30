#include "media/devices/films/stand_in_kernels.h"

#include <array>
#include <cstring>

#include "commands/vebox.h"
#include "media/hw/common/compositing_kernel.h"
#include "media/hw/common/dndi_kernel.h"
#include "media/vp/passes/surface_binding.h"

namespace Media {

namespace {

using Memory = std::span<uint8_t>;
using V6HDL::BindVeboxTables;
using V6HDL::RunVebox;

const sim::SBoundSurface* FindSurface(
    const sim::SMediaDispatch& kernel, uint32_t entry, bool isWritten) {
    const auto found = kernel.surfaces.find(entry);
    return found != kernel.surfaces.end() && found->second.isWritten == isWritten ? &found->second
                                                                                  : nullptr;
}

Memory FindMemory(const sim::SMediaDispatch& kernel, uint32_t entry, bool isWritten) {
    const sim::SBoundSurface* surface = FindSurface(kernel, entry, isWritten);
    return surface ? surface->memory : Memory();
}

bool IsResultOf(const SShownPicture& picture, const SShownPicture& frame) {
    return picture.frame == frame.frame && picture.film == frame.film && picture != frame;
}

// A state may leave out every second row.
SShownPicture ReadThrough(const sim::SBoundSurface& surface) {
    constexpr uint32_t kTopField = 1, kBottomField = 3;
    const uint32_t field = surface.isMediaForm
                               ? surface.words[1] & 3
                               : (surface.words[0] >> 12 & 1) | (surface.words[0] >> 11 & 1) << 1;
    SShownPicture picture = SShownPicture::ReadFrom(surface.memory);
    if (field == kTopField || field == kBottomField)
        picture.part = (field == kBottomField) == picture.isBottomFieldFirst ? EPart::FirstField
                                                                             : EPart::LaterField;
    return picture;
}

} // namespace

struct CStandInKernels::SFilterRun {
    static bool IsOne(const sim::SMediaDispatch& kernel, const SDndiEntries& entries) {
        const sim::SBoundSurface* history = FindSurface(kernel, entries.history, false);
        return history && history->isMediaForm && FindSurface(kernel, entries.newHistory, true);
    }
    SFilterRun(const sim::SMediaDispatch& kernel, const SDndiEntries& entries);
    explicit SFilterRun(const sim::SMediaBatch& engineBatch);

    void ReadSettings(std::span<const uint32_t> words) {
        isBottomFieldFirst = ~words[6] >> 3 & 1;
        isWoven = words[7] >> 8 & 3;
        for (const uint32_t word : words.first(3))
            strength = strength * 31 + (word & (&word == words.data() ? 0xFFFF0FFF : 0x3FFFFFFF));
    }

    Memory frame, before;
    Memory motion, newMotion;
    Memory fieldBefore, firstField, denoised, enhanced;
    bool denoises = false;
    bool deinterlaces = false;
    bool enhances = false;
    bool isWoven = false;
    bool isBottomFieldFirst = false;
    uint32_t strength = 0;
};

CStandInKernels::SFilterRun::SFilterRun(
    const sim::SMediaDispatch& kernel, const SDndiEntries& entries)
    : frame(FindMemory(kernel, entries.current, false)),
      before(FindMemory(kernel, entries.previous, false)),
      motion(FindMemory(kernel, entries.history, false)),
      newMotion(FindMemory(kernel, entries.newHistory, true)) {
    constexpr size_t kEnhancementWord = 12;
    ReadSettings(kernel.samplers);
    denoises = kernel.samplers[6] & 1;
    deinterlaces = FindSurface(kernel, entries.secondField, true);
    uint32_t enhancement = 0;
    if (&entries == &kDndiEntries)
        std::memcpy(&enhancement, &kernel.constants.at(4 * kEnhancementWord), sizeof enhancement);
    enhances = enhancement & 1;
    if (deinterlaces) {
        fieldBefore = FindMemory(kernel, entries.firstField, true);
        firstField = FindMemory(kernel, entries.secondField, true);
    } else if (enhances) {
        enhanced = FindMemory(kernel, denoises ? entries.enhanced : entries.denoised, true);
    }
    if (denoises)
        denoised = FindMemory(kernel, entries.denoised, true);
}

CStandInKernels::SFilterRun::SFilterRun(const sim::SMediaBatch& batch) {
    const std::vector<uint32_t> tables = batch.Find("BindVeboxTables").at(0).words;
    const std::vector<uint32_t> run = batch.Find("RunVebox").at(0).words;
    const auto memoryOf = [&](RunVebox::ESurface surface) {
        const uint32_t address = run[RunVebox::kFirstAddressWord + surface];
        return address ? batch.MemoryAt(address) : Memory();
    };
    // The engine's words lie one later than the sampler's.
    std::array<uint32_t, 8> settings;
    std::memcpy(
        &settings, &batch.MemoryAt(tables[BindVeboxTables::kFirstAddressWord])[4], sizeof settings);
    ReadSettings(settings);
    denoises = tables[1] & BindVeboxTables::kDenoise;
    deinterlaces = tables[1] & BindVeboxTables::kDeinterlace;
    enhances = tables[1] & BindVeboxTables::kEnhance;
    frame = memoryOf(RunVebox::kCurrent);
    before = memoryOf(RunVebox::kPrevious);
    motion = memoryOf(RunVebox::kMotionHistory);
    newMotion = memoryOf(RunVebox::kMotionHistoryOutput);
    fieldBefore = deinterlaces ? memoryOf(RunVebox::kPreviousOutput) : Memory();
    (deinterlaces ? firstField : enhanced) = memoryOf(RunVebox::kCurrentOutput);
    denoised = memoryOf(RunVebox::kDenoised);
}

void CStandInKernels::Filter(const SFilterRun& run) const {
    const SShownPicture frame = SShownPicture::ReadFrom(run.frame);
    const SShownPicture before =
        run.before.empty() ? SShownPicture() : SShownPicture::ReadFrom(run.before);
    if (onFilter)
        onFilter(frame, before);

    SShownPicture result = frame;
    result.isDenoised |= run.denoises;
    result.strength = run.denoises ? run.strength : 0;
    // What is denoised in place may take several batches.
    result.followsItself |= IsResultOf(before, frame) && run.before.data() != run.denoised.data();
    if (const SShownPicture moved = SShownPicture::ReadFrom(run.motion); run.deinterlaces)
        result.followsItself |= moved.frame == frame.frame && moved.film == frame.film;
    frame.WriteInto(run.newMotion);
    result.WriteInto(run.denoised);
    result.isEnhanced |= run.enhances;
    result.WriteInto(run.enhanced);

    // Who is told the wrong order of the fields takes the one for the other.
    const bool isOrderKnown = run.isBottomFieldFirst == frame.isBottomFieldFirst;
    result.isWoven = run.isWoven;
    result.part = isOrderKnown ? EPart::FirstField : EPart::LaterField;
    result.WriteInto(run.firstField);
    result.frame = before.frame;
    result.film = before.film;
    result.part = isOrderKnown ? EPart::LaterField : EPart::FirstField;
    result.WriteInto(run.fieldBefore);
}

void CStandInKernels::DenoiseChroma(const sim::SMediaDispatch& kernel) const {
    constexpr uint32_t kPrevious = 0, kCurrent = 3, kOutput = 24;
    SShownPicture frame = SShownPicture::ReadFrom(FindMemory(kernel, kCurrent, false));
    const SShownPicture before = SShownPicture::ReadFrom(FindMemory(kernel, kPrevious, false));
    frame.followsItself |= IsResultOf(before, frame);
    frame.isDenoised = true;
    frame.WriteInto(FindMemory(kernel, kOutput, true));
}

void CStandInKernels::Run(const sim::SMediaDispatch& kernel) const {
    constexpr uint32_t kChromaHistory = 34, kChromaStatistics = 35;
    for (const SDndiEntries* entries : {&kDndiEntries, &kOlderDndiEntries}) {
        if (SFilterRun::IsOne(kernel, *entries))
            return Filter({kernel, *entries});
    }
    if (kernel.surfaces.contains(kChromaHistory) && kernel.surfaces.contains(kChromaStatistics))
        return DenoiseChroma(kernel);

    // The first layer is the video. What only fills has none.
    for (const auto& [source, target] : {std::pair(0u, kCompositionTargetEntry),
             {uint32_t{kSourceEntry}, uint32_t{kTargetEntry}}}) {
        const sim::SBoundSurface* read = FindSurface(kernel, source, false);
        const sim::SBoundSurface* written = FindSurface(kernel, target, true);
        if (!read || !written)
            continue;
        if (const SShownPicture picture = ReadThrough(*read);
            picture.frame != SShownPicture::kNoVideo)
            picture.WriteInto(written->memory);
        return;
    }
}

void CStandInKernels::Run(const sim::SMediaBatch& batch) const {
    if (!batch.Find("RunVebox").empty())
        return Filter(SFilterRun(batch));
    for (const sim::SMediaDispatch& kernel : batch.dispatches)
        Run(kernel);
}

} // namespace Media
