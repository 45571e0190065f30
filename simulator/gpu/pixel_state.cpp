/*
 * Reads the command words of either layout into the same fields, so that the pixel stage need not
 * ask for the generation. In generation 6 one command holds everything; otherwise the flags are
 * spread over the commands for the stage, the tests and the inputs. Fields that a layout does not
 * mention keep their defaults. What both share is worked out at the end, from `operations`.
 */
#include "simulator/gpu/pixel_state.h"

namespace sim {
namespace {

// Answers the widths in which the pixel stage can run. A single kernel has the command's first
// address. Among several, the kernel for 32 pixels has the second address, and that for 16 the
// third.
std::vector<SPixelState::SDispatch> DispatchesOf(
    uint32_t widths, const std::array<uint32_t, 3>& kernels, uint32_t firstData) {
    if (!widths)
        Refuse("pixels are to be dispatched, but in no width");
    constexpr uint32_t kPlaces[] = {0, 2, 1};
    std::vector<SPixelState::SDispatch> dispatches;
    for (uint32_t i = 0; i < 3; ++i) {
        // The place picks both the kernel's address and its first data register, which stand in
        // bits 22 to 16, 14 to 8 and 6 to 0. With widths 0b011, the kernel for 8 pixels uses place
        // 0 and that for 16 place 2; with 0b010, the one for 16 uses place 0.
        const uint32_t place = std::has_single_bit(widths) ? 0 : kPlaces[i];
        if (Bit(widths, i))
            dispatches.push_back(
                {8u << i, kernels[place], Bits(firstData >> (16 - 8 * place), 6, 0)});
    }
    return dispatches;
}

SPixelState::ELocation LocationOf(uint32_t mode) {
    // Modes 0 and 1 both mean the centre.
    return mode == 2   ? SPixelState::kCentroid
           : mode == 3 ? SPixelState::kSample
                       : SPixelState::kCentre;
}

} // namespace

SPixelState::SPixelState(const SDrawContext& context) {
    const SDrawContext::Words& w = context.Get(ECommand::ConfigurePixelStage);
    uint32_t operations = 0;
    if (context.IsSixth()) {
        operations = w[4];
        if (Bit(w[5], 19))
            dispatches = DispatchesOf(Bits(w[5], 2, 0), {w[1], w[7], w[8]}, w[4]);
        mayDiscard = Bit(w[5], 22);
        writesDepth = Bit(w[5], 21);
        needsDepth = Bit(w[5], 20);
        writesCoverage = Bit(w[5], 9);
        needsW = Bit(w[5], 8);
        attributeCount = Bits(w[6], 25, 20);
        depthLocation = LocationOf(Bits(w[6], 17, 16));
        barycentricSets = Bits(w[6], 15, 10);
        // The bit asks for one run for each pixel, so it is the clear bit that means a run for
        // each sample.
        isPerSample = !Bit(w[6], 0);
    } else {
        const SDrawContext::Words& tests = context.Get(ECommand::ConfigurePixelTests);
        operations = tests[1];
        if (Bit(tests[1], 29))
            dispatches = DispatchesOf(Bits(w[4], 2, 0), {w[1], w[6], w[7]}, w[5]);
        mayDiscard = Bit(tests[1], 25);
        // Either of the two bits is enough to say that the kernel writes depth.
        writesDepth = Bits(tests[1], 24, 23);
        needsDepth = Bit(tests[1], 20);
        needsW = Bit(tests[1], 19);
        depthLocation = LocationOf(Bits(tests[1], 18, 17));
        barycentricSets = Bits(tests[1], 16, 11);
        needsCoverage = Bit(tests[1], 10);
        isPerSample = !Bit(tests[2], 31);
        hasConstants = Bit(w[4], 11);
        // The command for the inputs is consulted only if this bit turns attributes on.
        attributeCount = Bit(w[4], 10) ? Bits(context.Get(ECommand::MapPixelInputs)[1], 27, 22) : 0;
        writesCoverage = Bit(w[4], 9);
        clearsFast = Bit(w[4], 8);
        resolvesColour = Bit(w[4], 6);
    }
    // This must follow both branches, as it needs clearsFast. With one sample, shading by samples
    // would be the same as by pixels.
    isPerSample &= context.Samples() > 1 && !clearsFast;
    counts = Bit(operations, 31);
    // If several bits are set, the first in this order wins.
    depthOperation = Bit(operations, 30)   ? EDepthOperation::FastClear
                     : Bit(operations, 28) ? EDepthOperation::Resolve
                     : Bit(operations, 27) ? EDepthOperation::HierarchicalResolve
                                           : EDepthOperation::Test;
}

} // namespace sim
