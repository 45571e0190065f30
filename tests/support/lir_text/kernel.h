// A kernel of low-level instructions written as text, for tests of the passes. One instruction a
// line, named as GetOpcodeName names it:
//
//     lir_text::CKernel kernel(R"(
//         r20 = FADD r10, -|r11|
//         f30 = FCMP_gt r20, 1.0
//         if f30
//             (!f31) r21 = FMOV_sat r20
//         else
//             r21.xy = FMUL r20.yxxx, 0.5 | r21.zw
//         endif
//     )");
//     ASSERT_EQ(ThePass(kernel.GetGraph()), kSuccess);
//     EXPECT_EQ(kernel.Print(), kernel.Normalize("..."));
//
// Operands stand in the order of the instruction's slots, which its class explains; all of them
// must be there, and _ stands for one that is left empty. r20 names the first of as many registers
// as the operand has, r20-r23 and {r20 r25} name all. r20[3] is one element for all channels.
// Flags are registers like all others; that they are written f30 only helps the reader. Immediates
// that stand for no source follow the sources. cb2 names a constant buffer, cb2.y one component of
// its constants, res1 what a load or store of pixel and compute shaders is about. Behind | stand
// the old values that a partial write keeps, with the components that are still needed.
//
// In small letters behind an opcode: _w8 (width), _q1 (quarter), _nomask _pp (flags),
// _sat (_sat1 for destination 1), _gt _eq _ge _lt _ne _le, _all, _dual, _fixed (SetFixedRegisters).
//
// Words in small letters make an instruction with its labels, as the translators place them:
//
//     if f1, else, endif        loop, endloop, endloop f1, while f1
//     break, break f1           continue, continue f1
//     label 7                   for opcodes that name a label, such as IF_ICMP_I_eq r20, 3, 7
//     r22 = phi r20, r21        (r5) r22 = phi … for one that was made for register 5
//     call 3, ret               fcall r20, 5, 6   calls the body that r20 chooses
//     r20 = init, f30 = init    defines a register
//     end                       ends the thread
//
// Functions follow the main program, each under a heading: "function 3:" for call, "body 5:" for
// fcall. Registers below kFirstVirtualRegister belong to the payload. Comments begin with a
// semicolon.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/functions/shader_decomposer.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace lir_text {

inline constexpr uint32_t kFirstVirtualRegister = 16;

struct SSetup {
    uint32_t generation = Dovr3D::kGeneration7;
    uint32_t simdWidth = 8;
    // A kernel of vertex, geometry, hull or domain shaders: registers hold vectors.
    bool isChannelParallel = false;
    Dovr3D::SKernelCompileFlags flags{};
};

class CKernel {
public:
    // Throws when the text is wrong and when the compiler refuses it.
    explicit CKernel(std::string_view text, const SSetup& setup = {});
    ~CKernel();
    CKernel(const CKernel&) = delete;

    // The result word of the same, for texts that the compiler must refuse.
    static uint32_t TryCreate(std::string_view text, const SSetup& setup = {});
    // Has the compiler take in the same text once more, and drops what comes of it.
    uint32_t CompileAgain() const;

    Dovr3D::CVorn4KernelFunctionList& GetFunctions() const;
    // Of the main program, and of the function or body with this number.
    Dovr3D::CVorn4LIRControlFlowGraph& GetGraph() const;
    Dovr3D::CVorn4LIRControlFlowGraph& GetGraph(uint32_t function) const;
    Dovr3D::CVorn4LIRBasicBlock& GetBlock(uint32_t index) const;
    Dovr3D::CVorn4SSAMappingTable& GetSSAMappingTable() const;
    // Knows the registers that the text names.
    Dovr3D::CVorn4ShaderSymbolTable& GetSymbols() const;
    uint32_t GetRegisterCount() const;
    Dovr3D::IShaderDecomposer& GetDecomposer() const;

    // Enters all instructions into the SSA mapping table and keeps it up to date from then on: for
    // text that writes each register once.
    void EnterSSAForm();

    std::string Print() const;
    std::string PrintBlocks() const;
    // A text as Print would write it: what a test expects may so be written short.
    std::string Normalize(std::string_view text) const;

private:
    struct SState;

    std::unique_ptr<SState> state_;
};

} // namespace lir_text
