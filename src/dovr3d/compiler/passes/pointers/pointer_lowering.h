// Replaces the pointer macros of a compute kernel by messages, in SSA form and in two walks. The
// first tells each load and store whether its addresses are those of doublewords, and has the
// others taken apart. The second finds out how far surface and address are the same in all
// channels, and has the messages written that suit that.
//
// What the macros become is the stage decomposer's to say. Both walks keep the mapping table up to
// date, and leave the liveness stale.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CLirBuilder;
class CVorn4LIRControlFlowGraph;
struct SPointerMacro;

// What is known of the surface or the offset of a pointer.
struct SPointerPart {
    enum class ESharing : uint8_t {
        None,
        // The channels that run have one value.
        RunningChannels,
        // The first channel has it too, whether it runs or not.
        AllChannels,
    };
    ESharing sharing = ESharing::None;
    std::optional<uint32_t> constant{};
};

// Each function appends what is to stand in the macro's place and reports to the builder, which has
// the macro's form. Every register that it writes but the macro's results is a fresh one.
class IPointerLowering {
public:
    // Replaces an unaligned access by macros for aligned ones. When nothing is appended, the macro
    // stays.
    virtual void ExpandUnalignedLoad(const CLirBuilder& b, const SPointerMacro& macro) = 0;
    virtual void ExpandUnalignedStore(const CLirBuilder& b, const SPointerMacro& macro) = 0;
    // The messages may stand in a loop that has no other branch.
    virtual void WriteMessages(const CLirBuilder& b, const SPointerMacro& macro,
        const SPointerPart& surface, const SPointerPart& offset) = 0;

protected:
    ~IPointerLowering() = default;
};

bool HasPointerMacros(const CVorn4LIRControlFlowGraph& graph);

// `unaligned` holds the registers whose values may not be multiples of four.
uint32_t ExpandUnalignedAccesses(CVorn4LIRControlFlowGraph& graph, const CRegisterSet& unaligned,
    IPointerLowering& lowering, CVorn4ShaderSymbolTable& symbols);

// Needs the findings of AnalyzeUniformValues. Sets `hasNewBlocks` when it has put a loop in: the
// graph's orders are then renewed, and its dominators stale.
uint32_t ReplacePointerMacros(CVorn4LIRControlFlowGraph& graph, IPointerLowering& lowering,
    CVorn4ShaderSymbolTable& symbols, bool& hasNewBlocks);

} // namespace Dovr3D
