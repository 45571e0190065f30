/*
 * Chooses banks greedily. AssignRegisterBanks first fixes the registers below the first virtual
 * one, whose number decides their bank, and marks the others as having none. Then, function by
 * function, it hands the values that CVorn4ThreeSourcePairGraph lists to a CBankChooser, which
 * scores the banks against those of the value's partners and takes the best. The choices lie in
 * the nodes of the interference graph, so earlier ones influence later ones.
 */
#include "dovr3d/compiler/kernels/register_banks.h"

#include <array>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/registers/three_source_pairs.h"

namespace Dovr3D {

namespace {

using CNode = CVorn4LIRInterferenceGraphNode;

class CBankChooser {
public:
    explicit CBankChooser(CVorn4LIRInterferenceGraph& interference)
        : interference_(interference),
          bankCount_(
              interference.GetPlatformDescriptor().renderCoreGeneration == kGeneration6 ? 2 : 4) {}

    void Choose(uint32_t head, std::span<const uint32_t> partners);

private:
    static constexpr uint32_t kMostBanks = 4;

    // The registers of a value lie in a bank and its neighbour by turns.
    static uint32_t GetBankOf(uint32_t index, uint32_t bank) { return bank ^ (index & 1); }
    uint32_t GetScore(uint32_t width, uint32_t bank, std::span<const uint32_t> partners) const;

    CVorn4LIRInterferenceGraph& interference_;
    const uint32_t bankCount_;
    std::array<uint32_t, kMostBanks> usage_{};
};

// How badly the bank suits the value: it should not be the bank of a partner, a value that the same
// instruction reads, and better lie in the other half of the file.
uint32_t CBankChooser::GetScore(
    uint32_t width, uint32_t bank, std::span<const uint32_t> partners) const {
    uint32_t score = 0;
    // The sum runs over registers and partners, so a value without partners scores 0 in each bank
    // and usage alone decides. Example for one register with a partner in bank 0: four banks score
    // 4, 3, 0 and 2, and bank 2 wins; two banks score 3 and 2, and bank 1 wins although it is odd.
    for (uint32_t i = 0; i < width; ++i) {
        for (uint32_t partner : partners) {
            const uint32_t other = interference_.GetNode(partner).bank;
            if (GetBankOf(i, bank) == other)
                score += 3;
            // Odd banks are for the second registers of pairs.
            if (width % 2 && bank % 2)
                score += 2;
            if (bankCount_ == kMostBanks && (bank >= 2) == (other >= 2))
                score += 1;
        }
    }
    return score;
}

void CBankChooser::Choose(uint32_t head, std::span<const uint32_t> partners) {
    const uint32_t width = interference_.GetNode(head).width;
    uint32_t chosen = 0;
    uint32_t lowest = GetScore(width, chosen, partners);
    for (uint32_t bank = 1; bank < bankCount_; ++bank) {
        const uint32_t score = GetScore(width, bank, partners);
        // The score counts first; a tie goes to the bank less used so far, looking only at the
        // bank in which the value would begin. If that is equal too, the lower bank stays.
        if (std::pair(score, usage_[bank]) < std::pair(lowest, usage_[chosen])) {
            chosen = bank;
            lowest = score;
        }
    }
    for (uint32_t i = 0; i < width; ++i) {
        // A value of three registers that begins in bank 2 gets 2, 3, 2, and each register counts
        // towards the usage of its own bank.
        const uint32_t bank = GetBankOf(i, chosen);
        interference_.GetNode(head + i).bank = static_cast<uint8_t>(bank);
        ++usage_[bank];
    }
}

} // namespace

uint32_t AssignRegisterBanks(CVorn4KernelFunctionList& kernel,
    const CVorn4ShaderSymbolTable& symbols, ERegisterFile file,
    CVorn4LIRInterferenceGraph& interference) {
    const SPlatformDescriptor& descriptor = interference.GetPlatformDescriptor();
    const uint32_t firstVirtual = symbols.GetFirstVirtualRegister();
    // This also wipes the choices of an earlier call. Values that appear in no pair still have
    // kNoBank on return.
    for (uint32_t reg = 0; reg < interference.GetRegisterCount(); ++reg) {
        interference.GetNode(reg).bank =
            reg < firstVirtual ? GetRegisterBank(reg, descriptor, file) : CNode::kNoBank;
    }

    CVorn4ThreeSourcePairGraph pairs;
    for (const CVorn4KernelFunction* function : kernel.GetFunctions()) {
        if (!function)
            continue;
        const uint32_t result = pairs.Build(
            function->GetGraph(), descriptor, firstVirtual, interference.GetRegisterCount());
        if (!Succeeded(result))
            return result;
        // Usage is counted anew for each function, while the banks already chosen stay in the
        // graph.
        CBankChooser chooser(interference);
        for (uint32_t reg : pairs.GetRegisters()) {
            const uint32_t head = interference.GetNode(reg).head;
            // Skips values that have a bank already, be it from the payload, through another of
            // their registers or from an earlier function.
            if (interference.IsHead(head) && interference.GetNode(head).bank == CNode::kNoBank)
                chooser.Choose(head, pairs.GetPartners(reg));
        }
    }
    return kSuccess;
}

} // namespace Dovr3D
