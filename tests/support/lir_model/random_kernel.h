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
    // Reads and writes single components of vectors.
    bool isChannelParallel = false;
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

    // The main program first.
    std::vector<CCode> functions_;
};

} // namespace lir_model
