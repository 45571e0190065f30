// Cases of a pass as text in, text out. The code is in SSA form.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {

// The texts are views and are not copied, so they must outlive the check, as string literals do.
struct SRewrite {
    const char* name;
    std::string_view before;
    // Without what nobody reads any more. Empty when the code must stay as it is.
    std::string_view after = {};
};

using CPass = std::function<uint32_t(const lir_text::CKernel& kernel)>;

// Runs a pass on small kernels and compares the code it leaves with the expected text. A pass may
// leave instructions behind that nobody reads, so these are swept out before the comparison. What
// was unread before the pass is the result of the case and is kept.
class CRewriteChecker {
public:
    explicit CRewriteChecker(const lir_text::SSetup& setup, CPass pass)
        : setup_(setup), pass_(std::move(pass)) {}

    void Check(const std::vector<SRewrite>& rewrites) const {
        for (const SRewrite& rewrite : rewrites) {
            SCOPED_TRACE(
                testing::Message() << rewrite.name << ", generation " << setup_.generation);
            lir_text::CKernel kernel(rewrite.before, setup_);
            kernel.EnterSSAForm();
            // Must come before the pass. Afterwards a value that has lost its readers could not be
            // told from a result. In "r20 = FADD, r21 = FMOV_sat r20, r22 = FMUL r21, r21" only
            // r22 is one.
            const std::set<uint32_t> results = FindResults(kernel);
            // Leaves Check at once, so the cases behind a failing one are not run. A wrong text
            // below does not stop them.
            ASSERT_EQ(pass_(kernel), kSuccess);
            RemoveUnread(kernel, results);
            EXPECT_EQ(kernel.Print(),
                kernel.Normalize(rewrite.after.empty() ? rewrite.before : rewrite.after));
            CheckTable(kernel);
        }
    }

private:
    template <class Visit>
    static void ForEach(const lir_text::CKernel& kernel, Visit visit) {
        for (CVorn4LIRBasicBlock* block : kernel.GetGraph().GetBlocks()) {
            auto position = block->GetInstructions().Begin();
            // The position moves on before visit gets the old one, so visit may remove the
            // instruction it is given.
            while (position != block->GetInstructions().End())
                visit(*block, position++);
        }
    }

    // What a case ends with is its result.
    static std::set<uint32_t> FindResults(const lir_text::CKernel& kernel) {
        std::set<uint32_t> results;
        ForEach(kernel, [&](CVorn4LIRBasicBlock&, const auto& position) {
            const auto written = (*position)->WrittenRegisters();
            // One read register is enough to keep all registers of an instruction from being
            // results.
            const bool isRead = std::ranges::any_of(written,
                [&](uint32_t reg) { return kernel.GetSSAMappingTable().GetUseCount(reg) != 0; });
            if (!isRead)
                results.insert(written.begin(), written.end());
        });
        return results;
    }

    static void RemoveUnread(const lir_text::CKernel& kernel, const std::set<uint32_t>& results) {
        const CVorn4SSAMappingTable& table = kernel.GetSSAMappingTable();
        // Readers stand behind what they read, so a chain goes away from its end, one link a
        // sweep. With a split, a copy of one half and an unread join, the first sweep takes the
        // join, the second the copy and the third the split. The fourth finds nothing and ends the
        // loop.
        for (bool isRemoved = true; isRemoved;) {
            isRemoved = false;
            ForEach(
                kernel, [&](CVorn4LIRBasicBlock& block, CVorn4LIRBasicBlock::CPosition position) {
                    const auto written = (*position)->WrittenRegisters();
                    const bool isNeeded = std::ranges::any_of(written, [&](uint32_t reg) {
                        return results.contains(reg) || table.GetUseCount(reg);
                    });
                    // Instructions that write no register, such as flow control, have no use count
                    // to go by and stay.
                    if (written.empty() || isNeeded)
                        return;
                    block.RemoveInstruction(position);
                    isRemoved = true;
                });
        }
    }

    // The table must know what the instructions say, and nothing else.
    static void CheckTable(const lir_text::CKernel& kernel) {
        const CVorn4SSAMappingTable& table = kernel.GetSSAMappingTable();
        // A set, because the table counts reading instructions and not operands: "FMUL r21, r21"
        // is one use of r21.
        std::map<uint32_t, std::set<const CVorn4LIRInstruction*>> readers;
        ForEach(kernel, [&](CVorn4LIRBasicBlock&, const auto& position) {
            const CVorn4LIRInstruction* const instruction = *position;
            for (const uint32_t reg : instruction->WrittenRegisters())
                EXPECT_EQ(table.GetInstruction(reg), instruction) << "r" << reg;
            for (const uint32_t reg : instruction->ReadRegisters())
                readers[reg].insert(instruction);
        });
        // A register without readers gets an empty set here, so its use count must be zero.
        for (uint32_t reg = 0; reg < kernel.GetRegisterCount(); ++reg)
            EXPECT_EQ(table.GetUseCount(reg), readers[reg].size()) << "r" << reg;
    }

    lir_text::SSetup setup_;
    CPass pass_;
};

} // namespace Dovr3D
