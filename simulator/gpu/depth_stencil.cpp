/*
 * Takes the state of a draw apart once, in the constructor, and then tests single samples against
 * the buffers in memory. A sample goes through the stencil test first and through the depth test
 * only if it passes; the two results choose what happens to the stencil. Where there is a
 * hierarchical depth, loads and stores of depth also go by the sample's clear bit, which outranks
 * the depth buffer. Resolves leave before either test.
 */
#include "simulator/gpu/depth_stencil.h"

namespace sim {
namespace {

enum EDepthFormat : uint32_t { kFloat = 1, k24WithStencil = 2, k24 = 3, k16 = 5 };

const SFormat& DepthFormat(uint32_t format, bool isSixth) {
    if (format == k24 || (format == k24WithStencil && isSixth))
        return FormatOf(217);
    if (format != kFloat && format != k16)
        Refuse("depth format ", format);
    return FormatOf(format == kFloat ? 216 : 266);
}

// Cases 5 to 7 may leave the low 8 bits; the caller's 8-bit write mask cuts them back, so that 255
// + 1 becomes 0, while case 3 stays at 255.
uint32_t Changed(uint32_t operation, uint32_t value, uint32_t reference) {
    switch (operation) {
    case 0:
        return value;
    case 1:
        return 0;
    case 2:
        return reference;
    case 3:
        return std::min(value + 1, 255u);
    case 4:
        return value ? value - 1 : 0;
    case 5:
        return value + 1;
    case 6:
        return value - 1;
    default:
        return ~value;
    }
}

} // namespace

CDepthStencil::CDepthStencil(const SDrawContext& context, EDepthOperation operation)
    : context_(context), operation_(operation) {
    const SDrawContext::Words& buffer = context.Get(ECommand::BindDepthBuffer);
    depth_.type = static_cast<ESurfaceType>(Bits(buffer[1], 31, 29));
    if (depth_.type == ESurfaceType::None)
        return;
    state_ = context.DepthStencilState();
    const bool isSixth = context.IsSixth();
    testsDepth_ = Bit(state_[2], 31);
    // Generation 6 goes by the depth-stencil state alone; otherwise the buffer must allow writing
    // as well.
    writesDepth_ = Bit(state_[2], 26) && (isSixth || Bit(buffer[1], 28));
    testsStencil_ = Bit(state_[0], 31);
    writesStencil_ = Bit(state_[0], 18) && (isSixth || Bit(buffer[1], 27));
    // This must come after the flags are set, because it takes the stencil ones back when no
    // stencil is found.
    DescribeBuffers();

    const uint32_t colourState = context.ColourState()[0];
    references_ = {Bits(colourState, 23, 16), Bits(colourState, 31, 24)};
    const uint32_t pointer = isSixth ? context.Get(ECommand::PointToViewports, 3)[0]
                                     : context.Get(ECommand::PointToDepthRanges)[1];
    range_ =
        std::bit_cast<std::array<float, 2>>(context.DynamicState<2>(pointer, 0, "the depth range"));
}

void CDepthStencil::DescribeBuffers() {
    const SDrawContext::Words& w = context_.Get(ECommand::BindDepthBuffer);
    const bool isSixth = context_.IsSixth();
    if (w[5] || w[2] % kTileBytes || (isSixth && Bits(w[1], 27, 26) != 3))
        Refuse("a depth buffer that is not tiled, or not at the start of a tile");
    depth_.format = &DepthFormat(Bits(w[1], 20, 18), isSixth);
    depth_.memory = context_.memory.From(w[2], "the depth buffer", ECache::Depth);
    depth_.tiling = ETiling::Y;
    depth_.pitch = Bits(w[1], 17, 0) + 1;
    depth_.width = (isSixth ? Bits(w[3], 18, 6) : Bits(w[3], 17, 4)) + 1;
    depth_.height = (isSixth ? Bits(w[3], 31, 19) : Bits(w[3], 31, 18)) + 1;
    depth_.firstLevel = depth_.lastLevel = isSixth ? Bits(w[3], 5, 2) : Bits(w[3], 3, 0);
    depth_.depth = Bits(w[4], 31, 21) + 1;
    depth_.firstSlice = Bits(w[4], 20, 10);
    depth_.samples = context_.Samples();
    depth_.alignment.x = !isSixth && depth_.format->bytes == 2 ? 8 : 4;
    depth_.LayOut(context_.Generation());

    if (Bit(w[1], 22)) {
        const SDrawContext::Words& hierarchy = context_.Get(ECommand::BindHierarchicalDepth);
        clearBits_ = context_.memory.From(hierarchy[2], "the hierarchical depth");
        clearBitsInRow_ = 2 * (Bits(hierarchy[1], 16, 0) + 1);
    }
    const SDrawContext::Words& separate = context_.Get(ECommand::BindStencilBuffer);
    if ((!isSixth || Bit(w[1], 21)) && separate[2]) {
        // The copy brings the size, levels and samples of the depth buffer; the layout has to be
        // computed anew for the stencil's own format, pitch and alignment.
        stencil_ = depth_;
        stencil_.format = &FormatOf(323);
        stencil_.memory = context_.memory.From(separate[2], "the stencil buffer", ECache::Depth);
        stencil_.tiling = ETiling::Stencil;
        stencil_.pitch = Bits(separate[1], 16, 0) + 1;
        stencil_.alignment = {8, isSixth ? 4u : 8u};
        stencil_.LayOut(context_.Generation());
    } else if (Bits(w[1], 20, 18) != k24WithStencil) {
        testsStencil_ = writesStencil_ = false;
    }
}

// On generation 6 each level has a stencil buffer and a hierarchical depth of its own.
uint64_t CDepthStencil::StencilOffset(STexel sample) const {
    // Without a separate buffer the stencil is the highest byte of the 4-byte texel, above the 24
    // bits of depth.
    if (!stencil_.format)
        return depth_.OffsetOf(sample) + 3;
    sample.level = context_.IsSixth() ? 0 : sample.level;
    return stencil_.OffsetOf(sample);
}

uint64_t CDepthStencil::ClearBitOf(STexel sample) const {
    sample.level = context_.IsSixth() ? 0 : sample.level;
    const SPoint at = depth_.PlaceOf(sample);
    return uint64_t{at.y} * clearBitsInRow_ + at.x;
}

uint32_t CDepthStencil::ClearValue() const {
    const SDrawContext::Words& w = context_.Get(ECommand::SetDepthClearValue);
    // Except on generation 6, a clear value of 0 is accepted even without its valid bit.
    if (context_.IsSixth() ? !Bit(w[0], 15) : !Bit(w[2], 0) && w[1])
        Refuse("the depth of a fast clear is needed, but is not valid");
    return w[1];
}

// The depth is answered as the buffer holds it. Floats that are not negative compare as their bits
// do.
uint32_t CDepthStencil::Quantise(double z) const {
    z = Clamp<double>(Clamp<double>(z, range_[0], range_[1]), 0, 1);
    if (depth_.format->number == ENumber::Float)
        return AsWord(z);
    // With 24 bits, 0.5 becomes 0.5 * 16777215 + 0.5 = 8388608. Floats have returned before, which
    // also keeps the shift below 32.
    return double{float(z)} * ((1u << depth_.format->fields[0].bits) - 1) + 0.5;
}

uint32_t CDepthStencil::LoadDepth(const STexel& sample) const {
    if (clearBitsInRow_ && clearBits_.IsSet(ClearBitOf(sample)))
        return ClearValue();
    // With 24 bits only 3 bytes are copied, so the highest stays 0 and a stencil there does not
    // disturb the comparison.
    const uint32_t size = depth_.format->fields[0].bits / 8;
    uint32_t value = 0;
    std::memcpy(&value, depth_.memory.Read(depth_.OffsetOf(sample), size), size);
    return value;
}

void CDepthStencil::StoreDepth(const STexel& sample, uint32_t value) const {
    const uint32_t size = depth_.format->fields[0].bits / 8;
    std::memcpy(depth_.memory.Write(depth_.OffsetOf(sample), size), &value, size);
    // Otherwise the next load would answer the clear value instead of what was just written.
    if (clearBitsInRow_)
        clearBits_.Set(ClearBitOf(sample), false);
}

bool CDepthStencil::TestDepth(const STexel& sample, double z) const {
    if (operation_ == EDepthOperation::FastClear) {
        if (Quantise(z) != ClearValue())
            Refuse("a fast clear to another depth than marked blocks stand for");
        // Marking the sample is enough: the depth buffer keeps its old contents, and loads answer
        // the clear value.
        if (writesDepth_ && clearBitsInRow_)
            clearBits_.Set(ClearBitOf(sample), true);
        else if (writesDepth_)
            StoreDepth(sample, Quantise(z));
        return true;
    }
    const uint32_t value = Quantise(z);
    if (testsDepth_ && !Holds(Bits(state_[2], 29, 27), value, LoadDepth(sample)))
        return false;
    if (writesDepth_)
        StoreDepth(sample, value);
    return true;
}

bool CDepthStencil::Test(STexel sample, double z, bool isBackFace) const {
    sample.level = depth_.firstLevel;
    if (depth_.type == ESurfaceType::None || sample.x >= depth_.Width(sample.level) ||
        sample.y >= depth_.Height(sample.level) || sample.slice >= depth_.Slices(sample.level))
        return true;
    if (operation_ == EDepthOperation::Resolve ||
        operation_ == EDepthOperation::HierarchicalResolve) {
        // Loading answers the clear value for a marked sample, and storing writes it out and drops
        // the mark. The hierarchical resolve drops the mark alone, so that the depth buffer counts
        // again.
        if (operation_ == EDepthOperation::Resolve)
            StoreDepth(sample, LoadDepth(sample));
        else if (clearBitsInRow_)
            clearBits_.Set(ClearBitOf(sample), false);
        return false;
    }
    if (!testsStencil_)
        return TestDepth(sample, z);

    // The rules for front faces lie in the upper halves, those for back faces in the lower, so a
    // shift by 16 lets one set of bit numbers serve both. With bit 15 off, back faces follow the
    // front rules.
    const bool isBack = isBackFace && Bit(state_[0], 15);
    const uint32_t rules = isBack ? state_[0] : state_[0] >> 16;
    const uint32_t masks = isBack ? state_[1] : state_[1] >> 16;
    const uint32_t testMask = Bits(masks, 15, 8), writeMask = Bits(masks, 7, 0);
    const SRegion& memory = stencil_.format ? stencil_.memory : depth_.memory;
    const uint64_t offset = StencilOffset(sample);
    const uint32_t value = *memory.Read(offset, 1);
    const uint32_t reference = references_[isBack];

    const bool passesStencil = Holds(Bits(rules, 14, 12), reference & testMask, value & testMask);
    // A sample that fails the stencil test must not reach TestDepth, which could write its depth.
    const bool passes = passesStencil && TestDepth(sample, z);
    const uint32_t operation = passes          ? Bits(rules, 5, 3)
                               : passesStencil ? Bits(rules, 8, 6)
                                               : Bits(rules, 11, 9);
    // With value 0xA5, write mask 0x0F and reference 0x3C, operation 2 gives 0xA0 | 0x0C = 0xAC.
    // Operation 0 keeps the value and needs no write.
    if (writesStencil_ && operation)
        *memory.Write(offset, 1) =
            (value & ~writeMask) | (Changed(operation, value, reference) & writeMask);
    return passes;
}

} // namespace sim
