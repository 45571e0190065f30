/*
 * Lays out the registers a pixel thread starts with, runs the kernel of one width on them and
 * turns its render target writes into one SPixel per pixel. FillRows writes the part that differs
 * from pixel to pixel, and FillConstantsAndPlanes carries on from the kernel's dispatch start
 * register with what the whole thread shares. Both ask the compiled program which parts it wants,
 * so their order and sizes must match what the program expects. During execution TakeWrite decodes
 * each target write, and several writes may add to the same pixel.
 */
#include "support/shader_run/pixel_kernel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace shader_run {

using namespace Dovr3D;

namespace {

constexpr uint32_t kHalf = 8;
constexpr uint32_t kRow = 16;
constexpr uint32_t kSquare = 4;
// Words of a row's header.
constexpr uint32_t kFirstCorner = 4;
constexpr uint32_t kPixelMask = 14;

// The message type is four bits wide and sits one bit higher after generation 6, hence the two
// shifts.
bool IsTargetWrite(const eu::SMessage& message, uint32_t generation) {
    constexpr uint32_t kRenderCache = 5;
    constexpr uint32_t kTargetWrite = 12;
    const uint32_t type = message.descriptor >> (generation == kGeneration6 ? 13 : 14) & 0xF;
    return message.function == kRenderCache && type == kTargetWrite;
}

// One used component that is interpolated is enough: the register then gets planes for all four
// components. Position, face and sample index don't count, so a register holding nothing else
// takes no room in the payload.
bool HasPlane(const SShaderInputDeclType& input) {
    using enum EShaderUsage;
    for (uint32_t c = 0; c < 4; ++c) {
        const EShaderUsage usage = input.usages[c];
        if (input.componentMask >> c & 1 && usage != Position && usage != Face &&
            usage != SampleIndex)
            return true;
    }
    return false;
}

} // namespace

CPixelKernel::CPixelKernel(std::string_view text, const SSetup& setup, CProgram::SKey key)
    : CKernelFixture(setup), shader_(il_text::MakeShader<CPixelShader>("")) {
    // On failure program_ stays empty, which is why GetProgram checks for success before it
    // dereferences.
    if (!Prepare(*shader_, text))
        return;
    key.shader = shader_.get();
    CProgram* program;
    result_ = CProgram::Create(GetTarget(), key, program);
    program_.reset(program);
}

CPixelKernel::CProgram& CPixelKernel::GetProgram() const {
    RequireSuccess();
    return *program_;
}

std::vector<uint32_t> CPixelKernel::GetWidths() const {
    std::vector<uint32_t> widths;
    for (const EPixelWidth width : kPixelWidths) {
        if (GetProgram().GetKernel(width).isPresent)
            widths.push_back(GetPixelCount(width));
    }
    return widths;
}

const SPixelKernel& CPixelKernel::GetKernel(uint32_t width) const {
    for (const EPixelWidth kind : kPixelWidths) {
        if (GetPixelCount(kind) == width && GetProgram().GetKernel(kind).isPresent)
            return GetProgram().GetKernel(kind);
    }
    throw std::runtime_error("there is no kernel of width " + std::to_string(width));
}

// The kernels of all widths share one binary, and each is a slice of it by offset and size.
std::span<const uint8_t> CPixelKernel::GetCode(uint32_t width) const {
    const SPixelKernel& kernel = GetKernel(width);
    return {GetProgram().GetKernelBinary().GetLinearBuffer() + kernel.offset, kernel.size};
}

void CPixelKernel::FillRows(eu::CMachine& machine, uint32_t width) const {
    // Widths 8 and 16 make one row, 32 makes two rows of 16.
    const uint32_t rowCount = (width + kRow - 1) / kRow;
    const uint32_t rowWidth = width / rowCount;
    const SPixelInputs& wanted = program_->GetInputs();
    // R0 and one header per row come first, so at width 32 the headers are R1 and R2 and the rest
    // starts at R3.
    uint32_t next = 1 + rowCount;
    for (uint32_t row = 0; row < rowCount; ++row) {
        const eu::SRegister header = eu::R(1 + row);
        machine.Fill(header, 0u);
        for (uint32_t square = 0; square < kRow / kSquare; ++square) {
            // Squares are numbered on through the rows: square 2 of row 1 is number 6, with its
            // corner at x = 100 + 12 = 112.
            const uint32_t x = kLeft + 2 * (row * kRow / kSquare + square);
            machine.SetElement(header, kFirstCorner + 2 * square, uint16_t(x));
            machine.SetElement(header, kFirstCorner + 2 * square + 1, uint16_t{kTop});
        }
        // Row 1 takes bits 16 to 31 of covered. At width 8 the upper half is cut off, since no
        // pixel stands behind those bits.
        const auto mask = uint16_t(covered >> row * kRow & ((1u << rowWidth) - 1));
        machine.SetElement(header, kPixelMask, mask);
        machine.SetElement(header, kPixelMask + 1, mask);

        for (uint32_t set = 0; set < kBarycentricModes.size(); ++set) {
            if (!wanted.barycentricModes[set])
                continue;
            // The coordinates alternate by halves of eight: x of pixels 0 to 7, their y, x of 8 to
            // 15, their y. Pixel 11 of a row thus has x in element 3 of the third register and y
            // in element 3 of the fourth.
            for (uint32_t i = 0; i < rowWidth; ++i) {
                const uint32_t pixel = row * kRow + i;
                const auto [x, y] = coordinates ? coordinates(pixel, kBarycentricModes[set])
                                                : std::array{float(pixel), 0.0f};
                machine.SetElement(eu::R(next + 2 * (i / kHalf)), i % kHalf, x);
                machine.SetElement(eu::R(next + 2 * (i / kHalf) + 1), i % kHalf, y);
            }
            // Four registers for a row of 16 pixels, two for a row of 8. A mode the program
            // doesn't want takes none, so later data moves up.
            next += 2 * rowWidth / kHalf;
        }
        // One float a pixel: two registers for 16 pixels, one for 8. An absent input writes
        // nothing and leaves next where it was.
        const auto fill = [&](bool isPresent, const std::vector<float>& values) {
            for (uint32_t i = 0, pixel = row * kRow; isPresent && i < rowWidth; ++i, ++pixel)
                machine.SetElement(eu::R(next), i, pixel < values.size() ? values[pixel] : 0.0f);
            next += isPresent * rowWidth / kHalf;
        };
        fill(wanted.usesSourceDepth, depths);
        fill(wanted.usesSourceW, ws);
        fill(program_->HasPayloadPerHalf(), {});
    }
    // Run places the constants from this register on, so a different end here means that the rows
    // and the compiled program disagree about the layout.
    EXPECT_EQ(next, GetKernel(width).dispatchStartRegister);
}

// The order is fixed: sample positions, fog parameters, pushed constants, then planes. Each
// optional part moves what follows it.
void CPixelKernel::FillConstantsAndPlanes(eu::CMachine& machine, uint32_t next) {
    const uint32_t prologue = program_->GetPushConstantFlags();
    if (prologue & CProgram::kPushesSamplePositions)
        machine.Set<uint8_t>(eu::R(next++), {0, 1, 2, 3});
    if (prologue & CProgram::kPushesFogParameters)
        machine.Set(eu::R(next++), std::span<float>(fogParameters));
    next = PushConstants(machine, *program_, next);

    const auto addPlanes = [&](uint32_t reg) {
        // A register the test hasn't set gets a plane of zeros by this lookup, which is also why
        // the method can't be const.
        const SPlane& plane = inputs[reg];
        for (uint32_t c = 0; c < 4; ++c) {
            // Each component takes four elements: the x slope, the y slope, one left alone, and
            // the value at the origin. Four components fill two registers, so component 2 begins
            // at element 8, the start of the second.
            machine.SetElement(eu::R(next), 4 * c, plane.perX.bits[c]);
            machine.SetElement(eu::R(next), 4 * c + 1, plane.perY.bits[c]);
            machine.SetElement(eu::R(next), 4 * c + 3, plane.at0.bits[c]);
        }
        next += 2;
    };
    const CShaderInputDecl& declared = shader_->GetData().inputs;
    for (const uint32_t reg : declared.GetDeclaredIndices()) {
        if (HasPlane(declared.GetRecord(reg)))
            addPlanes(reg);
    }
    const CProgram::SKey& key = program_->GetKey();
    // The fog register's planes go last, and only when the loop above hasn't met the register as a
    // declared one.
    if (key.ReadsFogInput() && !declared.IsDeclared(key.fogRegister))
        addPlanes(key.fogRegister);
}

void CPixelKernel::TakeWrite(const eu::SMessage& message, std::vector<SPixel>& pixels) const {
    enum : uint32_t { kReplicated = 1, kEightPixels = 4 };
    constexpr uint32_t kHasFirstAlpha = 1 << 11;
    const uint32_t kind = message.descriptor >> 8 & 7;
    // A thread of 32 pixels writes in two messages, and this bit marks the one for pixels 16 to
    // 31.
    const uint32_t first = (message.descriptor >> 11 & 1) * kRow;
    const bool hasHeader = message.descriptor >> 19 & 1;
    const uint32_t target = (message.descriptor & 0xFF) - program_->GetRenderTargetBindingIndex(0);
    const uint32_t halves = kind == kEightPixels ? 1 : 2;
    // Without a header the message carries no mask, so the pixels covered at the start count as
    // written.
    const uint32_t mask = hasHeader ? message.Get<uint16_t>(1, kPixelMask) : covered >> first;

    for (uint32_t i = 0; i < halves * kHalf; ++i) {
        SPixel& pixel = pixels.at(first + i);
        uint32_t next = hasHeader ? 2 : 0;
        // Reads this pixel's value and steps past it for all pixels: one register for eight
        // pixels, two for sixteen. The calls below must therefore keep the order of the payload.
        const auto take = [&] {
            return message.Get<uint32_t>(std::exchange(next, next + halves), i);
        };
        if (hasHeader && message.Get<uint32_t>(0, 0) & kHasFirstAlpha)
            pixel.firstAlpha = std::bit_cast<float>(take());
        // Coverage is 16 bits a pixel, so sixteen pixels fit one register and next moves by one
        // whatever the width.
        if (program_->WritesCoverage())
            pixel.coverage = message.Get<uint16_t>(next++, i);
        for (uint32_t c = 0; c < 4; ++c)
            pixel.colors[target].bits[c] =
                kind == kReplicated ? message.Get<uint32_t>(next, c) : take();
        if (program_->GetInputs().computesDepth)
            pixel.depth = std::bit_cast<float>(take());
        pixel.isAlive = mask >> i & 1;
        // Drops also what earlier writes said of the pixel, so that all dead pixels compare equal.
        if (!pixel.isAlive)
            pixel = {};
    }
}

std::vector<SPixel> CPixelKernel::Run(uint32_t width) {
    constexpr uint16_t kIsBackFacing = 0x8000;
    // The kernels of generation 7 don't ask for them: their threads begin so.
    constexpr uint32_t kKeepDoubleDenormals = 0x40;
    // Throws before anything is set up if the shader didn't compile or has no kernel of this
    // width.
    const SPixelKernel& kernel = GetKernel(width);
    eu::CMachine machine(setup_.generation, width);
    SetUpMachine(machine);
    if (setup_.generation == kGeneration7)
        machine.SetElement(eu::kControl, 0, kKeepDoubleDenormals);
    uint32_t channels = 0;
    for (uint32_t first = 0; first < width; first += kSquare)
        channels |= covered >> first & 0xF ? 0xFu << first : 0;
    machine.SetChannels(channels);
    machine.SetElement<uint16_t>(eu::R(0), 0, isBackFacing ? kIsBackFacing : 0);
    FillRows(machine, width);
    FillConstantsAndPlanes(machine, kernel.dispatchStartRegister);

    std::vector<SPixel> pixels(width);
    Execute(machine, *program_, GetCode(width), [&](const eu::SMessage& message) {
        const bool isOwn = IsTargetWrite(message, setup_.generation);
        if (isOwn)
            TakeWrite(message, pixels);
        // The answer tells Execute whether the message was taken here.
        return isOwn;
    });
    return pixels;
}

} // namespace shader_run
