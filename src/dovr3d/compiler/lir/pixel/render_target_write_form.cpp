/*
 * Translates between the opcode of a render-target write and the form of its message, in both
 * directions, from one table. An opcode's distance from the start of its run is read as bits, one
 * for each optional part. The reverse search adds those bits to the start of a run and has the
 * forward lookup confirm the result, so the two directions cannot disagree.
 */
#include "dovr3d/compiler/lir/pixel/render_target_write_form.h"

#include <iterator>

namespace Dovr3D {

namespace {

using enum EPixelOpcode;
using Message = ERenderTargetMessage;
using CPart = bool SRenderTargetWriteForm::*;

constexpr CPart kAlpha = &SRenderTargetWriteForm::hasSourceZeroAlpha;
constexpr CPart kDepth = &SRenderTargetWriteForm::hasSourceDepth;
constexpr CPart kMask = &SRenderTargetWriteForm::hasOutputMask;

// A run of neighbouring opcodes that differ in their optional parts. Each bit of an opcode's place
// in the run stands for one part.
struct SRun {
    EPixelOpcode first;
    EPixelOpcode last;
    SRenderTargetWriteForm common;
    CPart parts[3];
};

// The order of the parts must follow the opcode numbers: the first part is worth 1, the second 2,
// the third 4. In the first run, the opcode 5 places after WRITERT_SIMD16 has source-zero alpha
// and the output mask, but no depth.
constexpr SRun kRuns[] = {
    {WRITERT_SIMD16, WRITERT_SIMD16_S0A_SD_OM, {Message::SixteenPixels}, {kAlpha, kDepth, kMask}},
    {WRITERT_SIMD16_REPDATA, WRITERT_SIMD16_REPDATA_OM, {Message::Replicated}, {kMask}},
    {WRITERT_SIMD8_DUALSRC_LO, WRITERT_SIMD8_DUALSRC_LO_SD_OM, {Message::DualSourceLow},
        {kDepth, kMask}},
    {WRITERT_SIMD8_DUALSRC_HI, WRITERT_SIMD8_DUALSRC_HI_SD_OM, {Message::DualSourceHigh},
        {kDepth, kMask}},
    {WRITERT_SIMD8_LO, WRITERT_SIMD8_LO_S0A_SD_OM, {Message::EightPixels}, {kAlpha, kDepth, kMask}},
    {WRITERT_SIMD16_REPDATA_FASTCLEAR, WRITERT_SIMD16_REPDATA_FASTCLEAR,
        {.message = Message::Replicated, .isFastClear = true}, {}},
    {WRITERT_SIMD16_NOCOLOR, WRITERT_SIMD16_S0A_SD_OM_NOCOLOR,
        {.message = Message::SixteenPixels, .hasColor = false}, {kAlpha, kDepth, kMask}},
    {WRITERT_SIMD16_REPDATA_NOCOLOR, WRITERT_SIMD16_REPDATA_OM_NOCOLOR,
        {.message = Message::Replicated, .hasColor = false}, {kMask}},
    {WRITERT_SIMD8_LO_NOCOLOR, WRITERT_SIMD8_LO_S0A_SD_OM_NOCOLOR,
        {.message = Message::EightPixels, .hasColor = false}, {kAlpha, kDepth, kMask}},
};

} // namespace

std::optional<SRenderTargetWriteForm> GetRenderTargetWriteForm(EPixelOpcode opcode) {
    for (const SRun& run : kRuns) {
        if (!IsBetween(opcode, run.first, run.last))
            continue;
        SRenderTargetWriteForm form = run.common;
        uint32_t place = static_cast<uint32_t>(opcode) - static_cast<uint32_t>(run.first);
        // The loop stops only when no bits are left, so a run must not reach past the places that
        // its parts can number.
        for (const CPart* part = run.parts; place; ++part, place >>= 1)
            form.*(*part) = place & 1;
        return form;
    }
    return {};
}

std::optional<EPixelOpcode> FindRenderTargetWrite(const SRenderTargetWriteForm& form) {
    for (const SRun& run : kRuns) {
        auto number = static_cast<uint32_t>(run.first);
        for (uint32_t bit = 0; bit < std::size(run.parts) && run.parts[bit]; ++bit)
            number += uint32_t{form.*run.parts[bit]} << bit;
        // The sum ignores parts that the run doesn't list, and the comparison catches them: a
        // replicated form with source depth matches no run.
        if (GetRenderTargetWriteForm(EPixelOpcode{number}) == form)
            return EPixelOpcode{number};
    }
    return {};
}

} // namespace Dovr3D
