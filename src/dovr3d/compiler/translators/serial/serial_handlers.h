// A handler translates the instructions of one opcode or a few. Each family of opcodes keeps its
// handlers to itself and answers the one for an opcode, or null.
#pragma once

#include <algorithm>
#include <span>

#include "dovr3d/compiler/translators/serial/serial_emitter.h"

namespace Dovr3D {

using CSerialHandler = void (*)(CSerialEmitter&);

struct SSerialHandler {
    EShaderOpcode opcode;
    CSerialHandler translate;
};

inline CSerialHandler FindIn(std::span<const SSerialHandler> family, EShaderOpcode opcode) {
    const auto found = std::ranges::find(family, opcode, &SSerialHandler::opcode);
    return found == family.end() ? nullptr : found->translate;
}

// Makes a handler for the whole dispatch of one that serves a single row of channels.
template <CSerialHandler kTranslate>
void EachRow(CSerialEmitter& e) {
    e.ForEachRow([&] { kTranslate(e); });
}

// Makes a handler of a formula for one component.
template <CSerialHandler kFormula>
void EachComponent(CSerialEmitter& e) {
    e.ForEachRow([&] { e.ForEachWritten([&](uint32_t) { kFormula(e); }); });
}

// Handlers for all generations.
CSerialHandler FindDirectHandler(EShaderOpcode opcode);
CSerialHandler FindSelectionHandler(EShaderOpcode opcode);
CSerialHandler FindFloatHandler(EShaderOpcode opcode);
CSerialHandler FindInverseTrigonometryHandler(EShaderOpcode opcode);
CSerialHandler FindIntegerHandler(EShaderOpcode opcode);
CSerialHandler FindConversionHandler(EShaderOpcode opcode);
CSerialHandler FindSampleHandler(EShaderOpcode opcode);
CSerialHandler FindResourceQueryHandler(EShaderOpcode opcode);
CSerialHandler FindFlowControlHandler(EShaderOpcode opcode);

CSerialHandler FindGeneration6MemoryHandler(EShaderOpcode opcode);

// Handlers from generation 7 on.
CSerialHandler FindDoubleHandler(EShaderOpcode opcode);
CSerialHandler FindGeneration7MemoryHandler(EShaderOpcode opcode);

} // namespace Dovr3D
