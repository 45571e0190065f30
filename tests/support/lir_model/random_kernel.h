// Writes a kernel by chance, as text for lir_text::CKernel: arithmetic on whole and on partly
// written registers, predicates, copies in all directions, nested ifs and loops of every form with
// breaks and continues, and subroutines. All of it ends, and most of it is shown.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace lir_model {

struct SKernelWishes {
    bool hasSubroutines = true;
    bool hasBranches = true;
    // Reads and writes single components of vectors.
    bool isChannelParallel = false;
    // 2 for sixteen channels.
    uint32_t registersPerValue = 1;
    // Samples, and shows values by storing them: each at the byte address that the payload's
    // register kAddress has for its channel, which goes up by kStride. The model cannot run such a
    // kernel.
    bool hasMessages = false;
    // The machine can run it, too: nothing is undefined, and labels stand where it needs them.
    bool isForMachine = false;
    // More instructions, a line or several: "r$v = IADD r$s, $n". $v and $s are variables, $n is a
    // number below 9, and $a to $d are registers that nothing else uses, each with seven behind it
    // that $a+1 and so on name. The model need not know them.
    std::vector<std::string> patterns{};
    // There are no stores there: only what the variables hold in the end is shown.
    bool isForGeneration6 = false;

    static constexpr uint32_t kAddress = 14;
    static constexpr uint32_t kStride = 64;
};

class CRandomKernel {
public:
    explicit CRandomKernel(uint32_t seed, const SKernelWishes& wishes = {});

    std::string Print() const;
    // Takes out all that can go while the kernel still fails. The test gets the text.
    void Shrink(const std::function<bool(const std::string&)>& fails);

private:
    // An instruction, or a region with what opens, divides and closes it.
    struct SCode {
        std::string text{};
        std::vector<SCode> body{};
        std::string divider{};
        std::vector<SCode> otherwise{};
        std::string end{};
    };
    using CCode = std::vector<SCode>;
    class CWriter;

    static void Print(const CCode& code, std::string& text, size_t depth);
    static bool ShrinkOnce(CCode& code, const std::function<bool()>& fails);

    std::string definitions_;
    // The main program first.
    std::vector<CCode> functions_;
};

} // namespace lir_model
