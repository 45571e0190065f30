/*
 * Shade takes the blocks of one primitive, tests them at once where the kernel cannot change the
 * outcome, and packs what is left into threads. RunThread lays out the payload and runs the
 * kernel, whose target writes Receive gathers in an SThread. Merge then applies alpha, the late
 * tests and the blenders, so colours are blended after the kernel has ended. Shade must set setup_
 * first, because the other steps read the primitive's gradients and attributes through it. If no
 * kernel is dispatched, stage_ stays empty and only the tests take place.
 */
#include "simulator/gpu/pixel_stage.h"

namespace sim {
namespace {

// These are values of bits 8 to 10 in a write's descriptor: kSixteen is 0 and kReplicated is 1.
enum EWrite : uint32_t { kSixteen, kReplicated, kEight = 4 };

constexpr uint32_t kPixelMaskWord = 7; // the word of a pixel header that has the mask
constexpr uint32_t kBackFace = 1 << 15;

} // namespace

CPixelStage::CPixelStage(const SDrawContext& context, const SSamplePattern& pattern)
    : context_(context), pattern_(pattern), state_(context),
      depthStencil_(context, state_.depthOperation) {
    const EDepthOperation operation = state_.depthOperation;
    context.statistics.fastClears += state_.clearsFast || operation == EDepthOperation::FastClear;
    context.statistics.resolves += state_.resolvesColour || operation >= EDepthOperation::Resolve;
    if (state_.dispatches.empty())
        return;
    stage_.emplace(
        context, EStage::Pixel, context.Get(ECommand::ConfigurePixelStage), state_.hasConstants);
    for (const SPixelState::SDispatch& dispatch : state_.dispatches)
        kernels_.push_back(&stage_->Kernel(dispatch.kernel));
}

// Takes the samples that fail out of the pixel's coverage. A depth from the kernel holds for all
// samples of the pixel; without one, depth is interpolated at each sample's own place.
void CPixelStage::Test(SBlock& block, uint32_t pixel, std::optional<float> depth) {
    const uint32_t x = block.X(pixel), y = block.Y(pixel);
    for (uint32_t i = 0; i < pattern_.samples.size(); ++i) {
        if (!Bit(block.coverage[pixel], i))
            continue;
        const double z =
            depth ? *depth : setup_->z.At({x + pattern_.samples[i].x, y + pattern_.samples[i].y});
        if (depthStencil_.Test({x, y, setup_->slice, 0, i}, z, setup_->isBackFace))
            context_.counters.passedSamples += state_.counts;
        else
            block.coverage[pixel] &= ~(1 << i);
    }
}

// Of the kernels for 8, 16 and 32 pixels, each thread takes the widest that it more than half
// fills, so that all of them get to run.
void CPixelStage::Shade(const SSetup& setup, std::span<const SBlock> blocks) {
    setup_ = &setup;
    slots_.clear();
    // The block is copied because the tests cut its coverage, while the caller's blocks are const.
    for (SBlock block : blocks) {
        for (uint32_t pixel = 0; pixel < 4 && TestsEarly(); ++pixel)
            Test(block, pixel, {});
        if (!stage_ || block.IsEmpty())
            continue;
        if (state_.isPerSample)
            ShadeSamples(block);
        else
            slots_.push_back({block});
    }
    for (std::span<SSlot> rest = slots_; !rest.empty();) {
        uint32_t dispatch = kernels_.size() - 1;
        // Eight times the blocks is twice the pixels. With kernels for 8, 16 and 32 pixels, five
        // blocks give 40 > 32 and take the widest; three give 24 and take 16; two give 16, which
        // is not more than 16, and take 8. The narrowest kernel takes whatever is left, so the
        // loop ends.
        while (dispatch && 8 * rest.size() <= state_.dispatches[dispatch].width)
            --dispatch;
        const size_t count = std::min<size_t>(rest.size(), state_.dispatches[dispatch].width / 4);
        RunThread(dispatch, rest.first(count));
        rest = rest.subspan(count);
    }
}

// Makes a copy of the block for each sample, with coverage cut to that sample, and runs them with
// the narrowest kernel. At 4 samples and 8 pixels to a thread, this makes two threads of two
// copies each. The array limits this to eight samples.
void CPixelStage::ShadeSamples(const SBlock& block) {
    const uint32_t count = pattern_.samples.size();
    const uint32_t each = std::min(state_.dispatches[0].width / 4, count);
    std::array<SSlot, 8> slots;
    for (uint32_t sample = 0; sample < count; ++sample) {
        slots[sample] = {block, sample};
        for (uint8_t& coverage : slots[sample].coverage)
            coverage &= 1 << sample;
    }
    for (uint32_t first = 0; first < count; first += each)
        RunThread(0, std::span(slots).subspan(first, each));
}

// Answers where in a pixel an input is computed. The centroid is the centre unless the pixel is
// partly covered; then it is the lowest covered sample, such as sample 2 for coverage 0b1100.
SPlace CPixelStage::PlaceOf(const SSlot& slot, uint32_t pixel, uint32_t location) const {
    const uint32_t coverage = slot.coverage[pixel];
    const bool isPartial = coverage && std::popcount(coverage) < int(pattern_.samples.size());
    SPlace within = pattern_.centre;
    if (location == SPixelState::kSample)
        within = pattern_.samples[slot.sample];
    else if (location == SPixelState::kCentroid && isPartial)
        within = pattern_.samples[std::countr_zero(coverage)];
    return {slot.X(pixel) + within.x, slot.Y(pixel) + within.y};
}

// Fills the registers in which a thread gets the inputs of up to sixteen pixels. Answers the number
// of the first register behind them.
uint32_t CPixelStage::FillHalf(CPayload& payload, uint32_t header, uint32_t next,
    std::span<const SSlot> slots, uint32_t pixels) const {
    uint32_t* words = payload.At(header);
    std::fill_n(words, 8, 0);
    for (uint32_t i = 0; i < 4 * slots.size(); ++i) {
        // Words 2 to 5 hold the corner of each block, with x in the low half and y in the high
        // half.
        words[2 + i / 4] = slots[i / 4].x | slots[i / 4].y << 16;
        // The mask stands in both halves of the word: pixel 3 sets bits 3 and 19.
        words[kPixelMaskWord] |= slots[i / 4].coverage[i % 4] ? 0x10001 << i : 0;
    }

    const auto fill = [&](uint32_t count, uint32_t location, auto write) {
        // Registers are taken for the full width of the thread, even where blocks are missing,
        // since the kernel expects its data at fixed places. Two values for 16 pixels take four
        // registers.
        uint32_t* values = payload.At(next, count * pixels / 8);
        // Values lie in groups of eight pixels, one register for each value. With two values to a
        // pixel, pixel 9 has its first at word 17 and its second eight words on, at 25.
        for (uint32_t i = 0; i < 4 * slots.size(); ++i)
            write(&values[i / 8 * 8 * count + i % 8], PlaceOf(slots[i / 4], i % 4, location), i);
        next += count * pixels / 8;
    };
    const SSetup& s = *setup_;
    for (uint32_t set = 0; set < 6; ++set) {
        if (!Bit(state_.barycentricSets, set))
            continue;
        fill(2, set % 3, [&](uint32_t* value, SPlace at, uint32_t) {
            // The gradients of u and v hold products with rhw, which are linear on the screen.
            // Dividing by rhw at the same place gives the value with perspective; multiplying by
            // the fixed w of a vertex keeps it linear.
            const double w = 1 / s.rhw.At(at);
            value[0] = AsWord(s.u.At(at) * (set < 3 ? w : s.w[0]));
            value[8] = AsWord(s.v.At(at) * (set < 3 ? w : s.w[1]));
        });
    }
    if (state_.needsDepth)
        fill(1, state_.depthLocation,
            [&](uint32_t* value, SPlace at, uint32_t) { *value = AsWord(s.z.At(at)); });
    if (state_.needsW)
        fill(1, state_.depthLocation,
            [&](uint32_t* value, SPlace at, uint32_t) { *value = AsWord(1 / s.rhw.At(at)); });
    if (state_.needsCoverage)
        fill(1, 0,
            [&](uint32_t* value, SPlace, uint32_t i) { *value = slots[i / 4].coverage[i % 4]; });
    return next;
}

void CPixelStage::FillAttributes(CPayload& payload, uint32_t next) const {
    if (state_.attributeCount > setup_->attributes.size())
        Refuse("the pixel stage takes ", state_.attributeCount, " attributes of ",
            setup_->attributes.size());
    // An attribute takes two registers, with one channel in each half: channel 3 of attribute 1
    // has i = 7 and goes to the second half of register next + 3.
    for (uint32_t i = 0; i < 4 * state_.attributeCount; ++i) {
        const SAttribute& attribute = setup_->attributes[i / 4];
        payload.SetRow(next + i / 2, i % 2,
            {attribute.alongU[i % 4], attribute.alongV[i % 4], 0, attribute.base[i % 4]});
    }
}

// Lays out the payload in the order the kernel relies on: the thread's header, a header for each
// half, the inputs of each half, the constants, and last the attributes. The slots are changed on
// the way, as Receive and Merge cut their coverage.
void CPixelStage::RunThread(uint32_t dispatch, std::span<SSlot> slots) {
    const SPixelState::SDispatch& form = state_.dispatches[dispatch];
    const uint32_t halves = form.width == 32 ? 2 : 1;
    CPayload payload;
    uint32_t* header = payload.At(0);
    std::fill_n(header, 8, 0);
    header[0] = (setup_->isBackFace ? kBackFace : 0) | slots[0].sample << 5;
    uint32_t next = 1 + halves;
    for (uint32_t half = 0; half < halves; ++half) {
        // The second half can be empty when a kernel for 32 pixels gets four blocks or fewer. Its
        // start is held at the end of the slots, as subspan must not begin behind it.
        const std::span<const SSlot> rest = slots.subspan(std::min<size_t>(4 * half, slots.size()));
        next = FillHalf(payload, 1 + half, next, rest.first(std::min<size_t>(4, rest.size())),
            form.width / halves);
    }
    // The registers filled so far follow from the state's flags, so a mismatch here means that
    // kernel and state disagree about the inputs.
    if (next != form.firstData) {
        Refuse("the state delivers ", next, " registers to ", form.width,
            " pixels, but their kernel expects its data at register ", form.firstData);
    }
    FillAttributes(payload, stage_->PushConstants(payload, next));

    SThread thread = {slots};
    // The shift is made in 64 bits because eight slots shift by 32. Three slots give the mask
    // 0xFFF, eight give 0xFFFFFFFF.
    stage_->Run(*kernels_[dispatch], payload, uint32_t((1ull << 4 * slots.size()) - 1),
        [&](const eu::SMessage& message) { Receive(message, thread); });
    // Pixels count by whole blocks, including those that are not covered.
    context_.counters.pixelRuns += state_.counts ? 4 * slots.size() : 0;
    Merge(thread);
}

const CBlender& CPixelStage::Blender(uint32_t entry, uint32_t number) {
    if (number >= 8)
        Refuse("target number ", number);
    // The map keeps its elements in place when it grows, so the pointers that SWritten holds to
    // blenders stay valid.
    return blenders_.try_emplace({entry, number}, context_, number, stage_->Surface(entry, true))
        .first->second;
}

// Takes one target write apart and keeps it for Merge. A thread may send several, for different
// targets or for different halves of its pixels.
void CPixelStage::Receive(const eu::SMessage& message, SThread& thread) {
    const uint32_t d = message.descriptor;
    const uint32_t form = Bits(d, 10, 8);
    if (form != kSixteen && form != kReplicated && form != kEight)
        Refuse("a target is written in form ", form);
    const uint32_t each = form == kEight ? 1 : 2; // how many registers each value takes
    const bool hasHeader = Bit(d, 19);
    const bool hasFirstAlpha = hasHeader && Bit(message.Get<uint32_t>(0, 0), 11);
    const uint32_t alphaAt = hasHeader ? 2 : 0;
    // The parts follow one another, and those that the state or the header leaves out take no
    // room. Sixteen pixels with a header and depth have colours at register 2, depth at 10 and a
    // length of 12.
    const uint32_t coverageAt = alphaAt + (hasFirstAlpha ? each : 0);
    const uint32_t colourAt = coverageAt + state_.writesCoverage;
    const uint32_t depthAt = colourAt + (form == kReplicated ? 1 : 4 * each);
    const uint32_t length = depthAt + (state_.writesDepth ? each : 0);
    if (message.payload.size() != length * eu::kRegisterSize)
        Refuse("a target write of ", message.payload.size() / eu::kRegisterSize,
            " registers, where the state expects ", length);

    const uint32_t number = hasHeader ? message.Get<uint32_t>(0, 2) : 0;
    // Bit 11 moves the write to pixels 16 and up, the upper half of a thread of 32.
    const uint32_t first = Bit(d, 11) ? 16 : 0;
    const uint32_t alive = hasHeader ? message.Get<uint32_t>(1, kPixelMaskWord) : ~0u;
    const uint32_t all = ((1u << 8 * each) - 1) << first;
    SWritten& written = thread.targets.emplace_back();
    written.blender = &Blender(Bits(d, 7, 0), number);
    written.pixels = (alive & message.channels >> message.firstChannel) << first & all;
    // Just the pixels that this message can speak for are replaced, so the last write for a pixel
    // decides whether it survives. A pixel that no message names does not, as survivors starts at
    // 0.
    thread.survivors = (thread.survivors & ~all) | written.pixels;
    // The alpha that is judged comes from target 0, or from a message that carries it separately.
    // Where several do, the last one counts.
    const bool givesAlpha = hasFirstAlpha || !number;
    if (givesAlpha)
        thread.alphaJudge = written.blender;
    // The second bound stops at the blocks the thread really has, which may be fewer than the
    // message has room for.
    for (uint32_t i = 0; i < 8 * each && first + i < 4 * thread.slots.size(); ++i) {
        Vector4& colour = written.colours[first + i];
        for (uint32_t channel = 0; channel < 4; ++channel) {
            colour[channel] = form == kReplicated
                                  ? message.Get<float>(colourAt, channel)
                                  : message.Get<float>(colourAt + channel * each, i);
        }
        if (givesAlpha)
            thread.alphas[first + i] = hasFirstAlpha ? message.Get<float>(alphaAt, i) : colour[3];
        if (state_.writesDepth)
            thread.depths[first + i] = message.Get<float>(depthAt, i);
        // The kernel's mask can only take samples away from those that are covered.
        if (state_.writesCoverage)
            thread.slots[(first + i) / 4].coverage[i % 4] &= message.Get<uint16_t>(coverageAt, i);
    }
}

// The order matters: alpha cuts the coverage before the late tests, so samples it drops are
// neither tested nor counted as passed, and the targets get what both have left.
void CPixelStage::Merge(SThread& thread) {
    const uint32_t samples = pattern_.samples.size();
    for (uint32_t i = 0; i < 4 * thread.slots.size(); ++i) {
        SSlot& slot = thread.slots[i / 4];
        uint8_t& coverage = slot.coverage[i % 4];
        if (!coverage || !Bit(thread.survivors, i))
            continue;
        if (thread.alphaJudge)
            coverage &= thread.alphaJudge->CoverageOf(thread.alphas[i], samples);
        if (!TestsEarly())
            Test(slot, i % 4, state_.writesDepth ? std::optional(thread.depths[i]) : std::nullopt);
        const uint32_t x = slot.X(i % 4), y = slot.Y(i % 4);
        // Targets are served in the order in which the kernel wrote them.
        for (const SWritten& written : thread.targets) {
            if (!coverage || !Bit(written.pixels, i))
                continue;
            if (state_.clearsFast) {
                if (coverage != 1)
                    Refuse("a fast clear of more than the first sample");
                written.blender->FastClear(x, y);
            } else if (state_.resolvesColour) {
                written.blender->Resolve(x, y);
            } else {
                // Each round clears the lowest bit that is set: coverage 0b1010 writes sample 1,
                // then sample 3.
                for (uint32_t left = coverage; left; left &= left - 1)
                    written.blender->Write(
                        {x, y, setup_->slice, 0, uint32_t(std::countr_zero(left))},
                        written.colours[i]);
            }
        }
    }
}

} // namespace sim
