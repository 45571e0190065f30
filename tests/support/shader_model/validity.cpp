/*
 * Walks the instructions once, gathering the registers that are needed and those that are given,
 * and compares the two sets at the end. Order therefore does not count between them, and a call
 * may come before its label. Loops and matrix rows depend on order and are checked during the
 * walk.
 */
#include "support/shader_model/validity.h"

#include <algorithm>
#include <map>
#include <set>

namespace shader_model {

bool IsWhole(const SProgram& program) {
    const bool isOld = program.isPixelShader && program.version < 0x200;
    std::set<SRegister> given, needed;
    if (program.isPixelShader)
        needed.insert({isOld ? D3DSPR_TEMP : D3DSPR_COLOROUT, 0});
    std::map<SRegister, uint32_t> declared; // components
    std::vector<uint32_t> loops;
    uint32_t rows = 0;
    bool isInPlace = true;
    const auto need = [&](const SOperand& operand, bool isRead) {
        // Only `loop` has a counter, so an enclosing `rep` is not enough.
        if (operand.index && operand.index->type == D3DSPR_LOOP)
            isInPlace &= std::ranges::count(loops, D3DSIO_LOOP) > 0;
        else if (operand.index)
            needed.insert(*operand.index);
        const uint32_t type = operand.type;
        // The index may add 0 to 3, so v2 with an index needs v2 to v5.
        if (operand.index && (type == D3DSPR_INPUT || type == D3DSPR_OUTPUT)) {
            for (uint32_t i = 0; i < 4; ++i)
                needed.insert({type, operand.number + i});
        }
        // Constants come from outside the shader. The test for old pixel shaders matters because
        // D3DSPR_TEXTURE has the same value as D3DSPR_ADDR, which must be written first.
        const bool isAlwaysThere =
            type == D3DSPR_CONST || type == D3DSPR_CONSTINT || type == D3DSPR_CONSTBOOL ||
            type == D3DSPR_LOOP ||
            (isOld &&
                (type == D3DSPR_INPUT || (type == D3DSPR_TEXTURE && program.version == 0x104)));
        if (isRead ? !isAlwaysThere : type == D3DSPR_OUTPUT && program.version == 0x300)
            needed.insert(operand);
    };
    for (const SInstruction& instruction : program.instructions) {
        const uint32_t opcode = instruction.opcode;
        const SOperand& to = instruction.destination;
        const bool isLastRow = opcode == D3DSIO_TEXM3x3 ||
                               (opcode >= D3DSIO_TEXM3x3TEX && opcode <= D3DSIO_TEXM3x3VSPEC);
        // Two pads must come directly before a last row, and none before other instructions:
        // without one of them `rows` is 1 instead of 2.
        isInPlace &= opcode == D3DSIO_TEXM3x3PAD || rows == (isLastRow ? 2 : 0);
        rows = opcode == D3DSIO_TEXM3x3PAD ? rows + 1 : 0;
        // Relies on ends being paired with their starts, as the stack is popped unchecked.
        if (opcode == D3DSIO_LOOP || opcode == D3DSIO_REP)
            loops.push_back(opcode);
        else if (opcode == D3DSIO_ENDLOOP || opcode == D3DSIO_ENDREP)
            loops.pop_back();
        else if (opcode == D3DSIO_BREAK || opcode == D3DSIO_BREAKC || opcode == D3DSIO_BREAKP)
            isInPlace &= !loops.empty();
        else if (opcode == D3DSIO_LABEL)
            given.insert(instruction.sources[0]);
        if (std::ranges::find(Opcodes(), opcode, &SOpcode::code)->hasDestination) {
            // texkill keeps the register it tests in the destination's place, so a temporary there
            // is read and not given.
            const bool isTested = opcode == D3DSIO_TEXKILL && to.type == D3DSPR_TEMP;
            need(to, isTested);
            // Writing such an output does not replace its declaration.
            const bool needsDeclaration = to.type == D3DSPR_OUTPUT && program.version == 0x300;
            if (opcode == D3DSIO_DCL || (!needsDeclaration && !isTested))
                given.insert(to);
            // Several declarations may share a register: masks 0x3 and 0xC make 0xF, and losing
            // either leaves it incomplete.
            if (opcode == D3DSIO_DCL && to.type != D3DSPR_MISCTYPE)
                declared[to] |= to.mask;
        }
        for (const SOperand& source : instruction.sources)
            need(source, true);
        if (instruction.predicate)
            need(*instruction.predicate, true);
    }
    for (const SRegister& name : given) {
        // Colours must follow on without gaps: oC2 needs oC1, which in turn needs oC0.
        if (name.type == D3DSPR_COLOROUT && name.number)
            needed.insert({name.type, name.number - 1});
    }
    const bool isDeclaredWhole = std::ranges::all_of(
        declared, [](const auto& components) { return components.second == 0xF; });
    return isInPlace && isDeclaredWhole && std::ranges::includes(given, needed);
}

} // namespace shader_model
