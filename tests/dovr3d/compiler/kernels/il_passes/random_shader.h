// Writes shaders by chance that compute on integers, with all kinds of branches, loops, switches,
// calls, returns and indices. Every loop ends. They begin with r0 to r3 filled and leave their
// results there.
#pragma once

#include <random>
#include <string>

namespace Dovr3D {

// The constructor writes the whole text: a main program that calls l1, then the functions. Block,
// Construct and Jump call each other with an SPlace that says what is allowed at that point. Two
// rules make every shader end: calls go only to higher labels, and loop counters live in registers
// that no ordinary statement writes.
class CRandomShader {
public:
    // A reader must supply this many constants. Masked indices reach 7 and loop counters stay
    // lower.
    static constexpr uint32_t kConstantCount = 8;

    // `before` fills r0 to r3 and `after` takes them, each with its declarations.
    CRandomShader(uint32_t seed, const std::string& before, const std::string& after)
        : random_(seed) {
        text_ = "dcl r0-r63 \n dcl r0[4] \n dcl r1[2] \n dcl cb0 \n" + before + "\n";
        // The array elements are filled from r0 to r3, so none is read before it is written.
        for (const char* element : {"r0[0]", "r0[1]", "r0[2]", "r0[3]", "r1[0]", "r1[1]"})
            Line("mov ", element, ", ", Register());
        // The main program may return early; its results must still be taken.
        Line("call l1 \n", after, "\nret");
        // Own and Jump read function_, so it must hold the number of the function being written.
        for (function_ = 1; function_ <= kFunctionCount; ++function_) {
            Line("label l", function_);
            Block({}, function_ == 1 ? 5 : 2);
            Line("ret");
        }
    }
    const std::string& GetText() const { return text_; }

private:
    static constexpr uint32_t kFunctionCount = 3;
    static constexpr uint32_t kDeepest = 3;

    struct SPlace {
        uint32_t depth = 0;
        bool mayBreak = false;
        bool mayContinue = false;
        // Of the innermost loop, below kConstantCount; empty outside.
        std::string counter{};
    };

    // The limit must not be 0.
    uint32_t Below(uint32_t limit) { return random_() % limit; }
    template <class... Parts>
    void Line(const Parts&... parts) {
        (Add(parts), ...);
        text_ += '\n';
    }
    void Add(const std::string& part) { text_ += part; }
    void Add(uint32_t part) { text_ += std::to_string(part); }
    std::string Pick(std::initializer_list<const char*> choices) {
        return choices.begin()[Below(uint32_t(choices.size()))];
    }
    std::string Register() { return "r" + std::to_string(Below(4)); }
    std::string Scalar() { return Register() + Pick({".x", ".y"}); }
    // Three times in four a register, otherwise a number from 0 to 4.
    std::string Source() {
        return Below(4) ? Register() + Pick({"", ".yxwz", ".x"}) : std::to_string(Below(5));
    }
    std::string Destination() { return Register() + Pick({".x", ".y", ".xy", ""}); }
    std::string Test() { return Pick({"_z ", "_nz "}); }
    // A register for this function and depth alone.
    std::string Own(const SPlace& place, uint32_t use) const {
        // Each function and depth has three registers, for bits, counter and loop test. The last
        // is 4 + (3 * 4 + 3) * 3 + 2 = r51, within the declared r63; more functions or depth must
        // keep it there.
        return "r" + std::to_string(4 + (function_ * (kDeepest + 1) + place.depth) * 3 + use);
    }
    // The lowest bits of some value, in a register of its own.
    std::string Bits(const SPlace& place, uint32_t mask) {
        // The mask must be one less than a power of two, so that both ways give 0 up to the mask.
        // A second call at the same place overwrites the first result.
        const std::string bits = Own(place, 0) + ".x";
        Below(5) ? Line("and ", bits, ", ", Scalar(), ", ", mask)
                 : Line("mov ", bits, ", ", Below(mask + 1));
        return bits;
    }

    void Block(SPlace place, uint32_t most) {
        // At the greatest depth no further construct is opened, which ends the recursion.
        for (uint32_t count = 1 + Below(most); count--;)
            place.depth < kDeepest&& Below(2) ? Construct(place)
            : Below(4)                        ? Compute(place)
                                              : Jump(place);
    }

    void Compute(const SPlace& place) {
        const std::string destination = Destination();
        switch (Below(8)) {
        case 0:
            return Line("mov ", destination, ", ", Source());
        case 1:
            return Line(Pick({"not ", "ineg "}), destination, ", ", Source());
        case 2: {
            // Both kinds of index stay below kConstantCount.
            const std::string index = place.counter.empty() ? Bits(place, 7) : place.counter;
            return Line("iadd ", destination, ", ", Source(), ", cb0[", index, "]");
        }
        case 3: {
            const std::string element =
                Below(2) ? "r0[" + Bits(place, 3) + "]" : Pick({"r0[2]", "r1[0]", "r1[1]"});
            return Below(2) ? Line("iadd ", element, ", ", Source(), ", 1")
                            : Line("iadd ", destination, ", ", element, ", 1");
        }
        default:
            const std::string first = Register();
            return Line(Pick({"iadd ", "xor "}), destination, ", ", first, ", ", Source());
        }
    }

    void Jump(const SPlace& place) {
        const uint32_t kind = Below(6);
        // The condition is written first, even if no jump follows because none is allowed here.
        const std::string condition = Bits(place, 1);
        if (kind < 2 && function_ < kFunctionCount) {
            // Only higher labels are called, so there is no recursion: l1 may call l2 or l3, l2
            // only l3, and l3 nothing.
            const uint32_t callee = function_ + 1 + Below(kFunctionCount - function_);
            kind ? Line("call l", callee) : Line("callnz", Test(), "l", callee, ", ", condition);
        } else if (kind == 2) {
            // A plain ret appears only inside a construct; at depth 0 it would cut off the rest of
            // the function.
            place.depth&& Below(2) ? Line("ret") : Line("retc", Test(), condition);
        } else if (kind == 3 && place.mayContinue) {
            Below(2) ? Line("continue") : Line("continuec", Test(), condition);
        } else if (place.mayBreak) {
            Below(2) ? Line("break") : Line("breakp", Test(), condition);
        }
    }

    void Construct(const SPlace& place) {
        SPlace inner = place;
        ++inner.depth;
        const uint32_t kind = Below(7);
        // Of seven kinds, three are branches, one is a switch and three are loops.
        if (kind >= 3)
            return kind == 3 ? Switch(place, inner) : Loop(place, inner, kind - 4);
        const std::string condition = Bits(place, 1);
        kind ? Line("if", Test(), condition)
             : Line(Pick({"iifc_eq ", "uifc_ne "}), condition, ", 1");
        Block(inner, 2);
        if (Below(2)) {
            Line("else");
            Block(inner, 2);
        }
        Line("endif");
    }

    void Switch(const SPlace& place, SPlace inner) {
        inner.mayBreak = true;
        const std::string selector = Bits(place, 3);
        Line("switch ", selector);
        const uint32_t count = 1 + Below(3);
        // When this equals count, there is no default. Otherwise the default replaces the case of
        // that number, and a selector with that value reaches it all the same.
        const uint32_t defaultPlace = Below(count + 1);
        for (uint32_t i = 0; i < count; ++i) {
            i == defaultPlace ? Line("default") : Line("case ", i);
            // It shares the next one's code.
            if (i + 1 < count && !Below(4))
                continue;
            Block(inner, 2);
            // The last block always breaks; an earlier one falls through one time in four.
            if (Below(4) || i + 1 == count)
                Line("break");
        }
        Line("endswitch");
    }

    void Loop(const SPlace& place, SPlace inner, uint32_t kind) {
        inner.mayBreak = true;
        // Only rep steps its counter by itself. In an open loop a continue would skip the iadd at
        // the end, and the loop might never finish; this also withdraws the permission given by a
        // rep further out.
        inner.mayContinue = kind == 0;
        const std::string counter = Own(place, 1) + ".y";
        // The bound's register belongs to this depth and the body writes only deeper ones, so the
        // bound stays fixed while the loop runs.
        const std::string bound = Below(3) ? std::to_string(Below(5)) : Bits(place, 3);
        // The loop without a counter leaves its body the counter of the loop around it, if there
        // is one.
        if (kind != 2)
            inner.counter = counter;
        if (kind == 0) {
            const uint32_t start = Below(2);
            Line("rep ", counter, ", ", start, ", ", bound, ", ", 1 + Below(2));
            Block(inner, 3);
            return Line("endrep");
        }
        if (kind == 1) {
            const std::string isDone = Own(place, 2) + ".x";
            Line("mov ", counter, ", ", Below(2), "\nloop");
            // The second form runs on while the counter equals the bound: from 0 to a bound of 2
            // in steps of 1, it makes three passes instead of two.
            Below(2) ? Line(Pick({"isetp_ge ", "usetp_ge "}), isDone, ", ", counter, ", ", bound)
                     : Line("isetp_lt ", isDone, ", ", bound, ", ", counter);
            Line("breakp_nz ", isDone);
            Block(inner, 3);
            return Line("iadd ", counter, ", ", counter, ", ", 1 + Below(2), "\nendloop");
        }
        Line("loop");
        Block(inner, 2);
        // The closing break keeps this loop to a single pass.
        Line("break \nendloop");
    }

    // Some draws stand side by side in one call, where the language leaves their order open, so a
    // seed may give another text under another compiler.
    std::mt19937 random_;
    std::string text_;
    uint32_t function_ = 0;
};

} // namespace Dovr3D
