/*
 * Writes a random pixel shader as lines of assembly, with its choices drawn by chance from a seed.
 * One route serves 1.1 to 1.3, with their row of texture stages, and another the two phases of
 * 1.4; both mix in random arithmetic and end by folding the temporaries into r0. `readable_` ties
 * the steps together: it lists the registers that arithmetic may read and write, so they must hold
 * a value by the time it starts.
 */
#include "support/shader_model/random_old_shader.h"

#include "support/shader_model/chance.h"

namespace shader_model {
namespace {

class CWriter : CChance {
public:
    CWriter(std::string_view model, uint32_t seed)
        : CChance(seed), minor_(model.back() - '0'), lines_{std::string(model)} {}

    Lines Write() {
        // Both routes end with `mad r0, r0, c7, c7.a`. It maps red from -1..1 to 0.25..0.75 and
        // blue to 0.75..0.25, so that such values survive the clamp of the colour.
        lines_.push_back("def c7, 0.25, 0.5, -0.25, 0.5");
        if (minor_ < 4)
            WriteStages();
        else
            WritePhases();
        return lines_;
    }

private:
    void Add(std::initializer_list<std::string> parts) { lines_.push_back(Text(parts)); }

    std::string Source() {
        // `readable_` must not be empty here. A constant gets no modifier, just a choice of
        // channel, and below 1.4 that can only be alpha.
        std::string name = OneIn(4)                  ? Register("c", 8)
                           : OneIn(5) && hasColours_ ? Register("v", 2)
                                                     : readable_[Below(readable_.size())];
        if (name[0] != 'c' && OneIn(5))
            name = "1-" + name;
        else if (name[0] != 'c' && OneIn(2))
            name = Text(
                {OneOf({"", "-"}), name, OneOf({"", "_bias", "_bx2", minor_ < 4 ? "" : "_x2"})});
        return name + (!OneIn(4) ? "" : minor_ < 4 ? ".a" : OneOf({".r", ".g", ".b", ".a"}));
    }

    void WriteOperation(const std::string& start, const std::string& to, const std::string& mask) {
        std::string name =
            OneOf({"mov", "add", "sub", "mul", "mad", "lrp", "dp3", "dp4", "cmp", "cnd"});
        const bool isHalf = mask == ".a" || !start.empty();
        // What the model or the mask forbids becomes `mad`. This has to precede the count of
        // sources, which goes by the final name: a rejected `dp4` needs three, not two.
        if (name == "dp4"   ? minor_ < 2 || !mask.empty()
            : name == "cmp" ? minor_ < 2
                            : isHalf && (name == "dp3" || name == "cnd"))
            name = "mad";
        std::string line = Text({start, name,
            !OneIn(3)    ? ""
            : minor_ < 4 ? OneOf({"_x2", "_x4", "_d2"})
                         : OneOf({"_x2", "_x4", "_x8", "_d2", "_d4", "_d8"}),
            OneIn(4) ? "_sat " : " ", to, mask});
        const uint32_t count = name == "mov"                                      ? 1
                               : name == "mad" || name == "lrp" || name[0] == 'c' ? 3
                                                                                  : 2;
        // Below 1.4 the condition of `cnd` is r0.a, so r0 must be written before any arithmetic.
        for (uint32_t i = 0; i < count; ++i)
            line += ", " + (name == "cnd" && minor_ < 4 && i == 0 ? "r0.a" : Source());
        lines_.push_back(line);
    }

    void WriteArithmetic() {
        for (int count = Between(1, 5); count > 0; --count) {
            // Targets already hold a value, so a partial mask leaves no component undefined.
            const auto target = [&] { return readable_[Below(readable_.size())]; };
            if (OneIn(3)) {
                WriteOperation("", target(), ".rgb");
                WriteOperation("+", target(), ".a");
            } else {
                const std::string mask = OneOf({"", "", ".a", minor_ < 4 ? ".rgb" : ".rb"});
                WriteOperation("", target(), mask);
            }
        }
    }

    // The textures of stages 2 and 3 have three coordinates.
    void WriteStages() {
        const std::string source = OneOf({", t0", ", t0_bx2"});
        Add({OneOf({"tex", "tex", "texcoord"}), " t0"});
        // Both branches below write t3, and nothing draws from the list before that. The rows in
        // t1 and t2 yield no value of their own and stay off it.
        readable_ = {"t0", "t3"};
        if (OneIn(3)) {
            Add({"texm3x3pad t1", source});
            Add({"texm3x3pad t2", source});
            const std::string last = OneOf({"tex", "spec", "vspec", minor_ < 2 ? "tex" : ""});
            Add({"texm3x3", last, " t3", source, last == "spec" ? ", c0" : ""});
        } else {
            Add({OneOf({"tex t1", "texbem t1, t0", "texbeml t1, t0", "texreg2ar t1, t0",
                "texreg2gb t1, t0", minor_ < 2 ? "texcoord t1" : "texdp3tex t1, t0"})});
            Add({OneOf({"tex t2", "texkill t2", minor_ < 2 ? "texcoord t2" : "texdp3 t2, t1"})});
            if (lines_.back() != "texkill t2")
                readable_.push_back("t2");
            Add({OneOf({"tex t3", minor_ < 2 ? "texcoord t3" : "texreg2rgb t3, t1"})});
            readable_.push_back("t1");
        }
        // Each is listed after its own `mov`: r1 may start from r0, but neither from itself.
        for (const char* temporary : {"r0", "r1"}) {
            Add({"mov ", temporary, ", ", Source()});
            readable_.push_back(temporary);
        }
        WriteArithmetic();
        Add({"add_d2 r0, r1, r0"});
        Add({"mad r0, r0, c7, c7.a"});
    }

    void WritePhases() {
        for (uint32_t i = 0; i < 4; ++i) {
            readable_.push_back("r" + std::to_string(i));
            Add({"texld ", readable_.back(), ", ", Register("t", 6),
                i < 2 && OneIn(3) ? "_dw.xyw" : ""});
        }
        Add({"texcrd r4.rgb, ", Register("t", 6)});
        // 1.4 has no colours in its first phase.
        hasColours_ = false;
        Add({"mov r4.a, c1"});
        readable_.push_back("r4");
        if (OneIn(3))
            Add({"bem r1.rg, ", Register("r", 5), ", ", Register("r", 5)});
        WriteArithmetic();
        // No alpha lives through the change of phase.
        Add({"phase"});
        hasColours_ = true;
        if (OneIn(4))
            Add({"texkill ", Register("r", 5)});
        std::vector<std::string> withoutAlpha;
        // A load writes alpha too; the other registers get theirs from green, in moves that wait
        // because a phase has its loads before its arithmetic. The source is register `i` or a
        // later one, which no load of this phase has overwritten: r2 loads from r2, r3 or r4.
        for (uint32_t i = 0; i < 5; ++i) {
            if (OneIn(2))
                Add({"texld ", readable_[i], ", ", Register("r", 5 - i, i)});
            else
                withoutAlpha.push_back(readable_[i]);
        }
        for (const std::string& name : withoutAlpha)
            Add({"mov ", name, ".a, ", name, ".g"});
        WriteArithmetic();
        // All five registers reach the colour: r0 = (r1 * r2 + r0 + r3 * r4) / 2.
        Add({"mad r0, r1, r2, r0"});
        Add({"mad_d2 r0, r3, r4, r0"});
        Add({"mad r0, r0, c7, c7.a"});
    }

    const int minor_;
    Lines lines_;
    std::vector<std::string> readable_;
    bool hasColours_ = true;
};

} // namespace

Lines WriteRandomOldPixelShader(std::string_view model, uint32_t seed) {
    return CWriter(model, seed).Write();
}

} // namespace shader_model
