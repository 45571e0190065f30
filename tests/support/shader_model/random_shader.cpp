/*
 * Writes random shaders as lines of assembly and shrinks those that fail a test. A writer first
 * draws what the shader has, then writes declarations, starting values, a block of statements, the
 * results and the functions. A statement draws its operands before its kind, and the instruction
 * writers share them; a nested block gets its own copy of the place in the flow, which bounds the
 * nesting. Registers get values before random statements read them. Shrinking works on the text
 * alone: it cuts out a line or a block and keeps the cut if the failure remains.
 */
#include "support/shader_model/random_shader.h"

#include <algorithm>
#include <utility>

#include "support/shader_model/chance.h"
#include "support/shader_model/program.h"
#include "support/shader_model/random_old_shader.h"

namespace shader_model {
namespace {

using std::to_string;

// c28 to c31 are the shader's own. r0 is for values that the next instruction takes.
constexpr const char* kHalf = "c31.x";
constexpr const char* kEight = "c31.y";
// 1/1024, which moves a number off a rounding tie or off zero: 2.5 becomes 2.5009765625 and rounds
// to 3 whatever the rule for ties.
constexpr const char* kNoTie = "c31.z";
constexpr uint32_t kInputs = 4;
constexpr uint32_t kFunctions = 3;

// Where in the flow of control an instruction stands.
struct SPlace {
    // Branches and loops around it; at 4 no more are opened.
    uint32_t depth = 0;
    // Weight of the loops around it; at 2 no more are opened.
    uint32_t loops = 0;
    // The lowest label that may be called from here. Later ones may be called too.
    uint32_t firstCallable = 0;
    // Whether aL is in scope.
    bool hasCounter = false;
    bool mayBreak = false;
};

class CWriter : CChance {
public:
    // `model` must look like `vs_2_0`, since characters 0, 3 and 5 are read. The flags are set in
    // the order of their declaration, and later ones build on earlier ones.
    CWriter(std::string_view model, uint32_t seed)
        : CChance(seed), isPixel_(model[0] == 'p'), isFirst_(model[3] == '1'),
          isThird_(model[3] == '3'), isDynamic_(isThird_ || model[5] == 'x'),
          hasFlow_(isDynamic_ || (!isPixel_ && !isFirst_)), lines_{std::string(model)} {
        // r0 is not counted: 31 fill the 32 registers of model 3, and 11 the twelve of the older
        // models.
        temporaries_ = !OneIn(4) ? Between(2, 7) : isThird_ ? Between(24, 31) : 11;
        functions_ = hasFlow_ && OneIn(2) ? Between(1, kFunctions) : 0;
        // More than seven temporaries get all four outputs, among which `WriteEnd` deals them out.
        outputs_ = Between(temporaries_ > 7 ? 4 : 1, 4);
        hasAddress_ = !isPixel_ && OneIn(2);
        hasPredicate_ = isDynamic_ && OneIn(2);
        hasKills_ = isPixel_ && OneIn(3);
        hasTextures_ = (isPixel_ || isThird_) && !OneIn(3);
    }

    Lines Write() {
        WriteDeclarations();
        WriteBeginning();
        WriteBlock({}, Between(3, OneIn(8) ? 50 : 18));
        WriteEnd();
        // What follows the results may still kill, and must not disturb them.
        if (OneIn(4))
            WriteBlock({}, Between(1, 4));
        if (functions_)
            Add({"ret"});
        for (uint32_t i = 0; i < functions_; ++i) {
            Add({"label l", to_string(i)});
            // Depth 2 leaves room for two more levels. A function may call just later ones, which
            // rules out recursion: l0 may call l1 and l2, l1 only l2. Without dynamic flow the
            // first callable is 3, past the last label, so functions call nothing, and weight 2
            // bars loops. With it, l1 and l2 start at weight 1 and may still open a loop.
            WriteBlock(
                {2, isDynamic_ && i ? 1u : 2u, isDynamic_ ? i + 1 : kFunctions}, Between(1, 8));
            Add({"ret"});
        }
        return lines_;
    }

private:
    void Add(std::initializer_list<std::string> parts) { lines_.push_back(Text(parts)); }

    // --- Operands

    std::string Temporary() { return Register("r", temporaries_, 1); }
    std::string Component() { return OneOf({".x", ".y", ".z", ".w"}); }
    // v0 is a vertex's position, so its other inputs start at v1.
    std::string Input(uint32_t number) const {
        return (isPixel_ && !isThird_ ? "t" : "v") + to_string(number + !isPixel_);
    }
    // In vertex shaders of model 3, o0 is the position, so output 0 is o1.
    std::string Output(uint32_t number) const {
        return (isPixel_      ? "oC"
                   : isThird_ ? "o"
                              : "oT") +
               to_string(number + (!isPixel_ && isThird_));
    }
    std::string Predicate() { return Text({OneOf({"p0", "!p0"}), Component()}); }
    std::string Comparison() { return "_" + std::string(kComparisons[Between(1, 6)]) + " "; }

    std::string Mask() {
        std::string mask = ".";
        // Bit 0 is x, so 5 gives `.xz`. All four are written as no mask.
        const uint32_t bits = OneIn(2) ? 15 : Between(1, 15);
        for (uint32_t i = 0; i < 4; ++i)
            mask += bits >> i & 1 ? std::string(1, "xyzw"[i]) : "";
        return bits == 15 ? "" : mask;
    }

    std::string Swizzle() {
        if (OneIn(2))
            return "";
        if (OneIn(3))
            return Component();
        // Pixel shaders 2.0 take only a few swizzles.
        if (isPixel_ && !isDynamic_)
            return OneOf({".yzxw", ".zxyw", ".wzyx"});
        return {'.', "xyzw"[Below(4)], "xyzw"[Below(4)], "xyzw"[Below(4)], "xyzw"[Below(4)]};
    }

    // Empty in pixel shaders, which have neither a0 nor an index by aL into constants.
    std::string Index(const SPlace& place) {
        if (place.hasCounter && !isPixel_ && OneIn(2))
            return "[aL]";
        return hasAddress_ && OneIn(2) ? "[a0" + (isFirst_ ? ".x" : Component()) + "]" : "";
    }

    // An instruction reads one constant and one input at most.
    void BeginInstruction(const SPlace& place) {
        // Drawn once for the whole instruction and shared by its sources, which keeps two of them
        // from naming different constants. It has to run before `Source` and `Operation`, which
        // also read `destination_`.
        constant_ = {OneIn(3) ? Register("c", 3, 28) : Register("c", 28), Index(place)};
        if (!isPixel_ && OneIn(8))
            constant_.name = Register("c", 200, 32);
        input_ = {Input(Below(kInputs)), ""};
        if (isThird_ && place.hasCounter && OneIn(2))
            input_ = {Input(0), "[aL]"};
        else if (isPixel_ && OneIn(8))
            input_.name = isThird_ ? "vPos" : Register("v", 2);
        destination_ = Temporary();
    }

    std::string Source(std::string swizzle, bool mayBeDestination = true) {
        SName name = OneIn(5) ? constant_ : OneIn(5) ? input_ : SName{Temporary(), ""};
        // The constant is the way out, as it can never be the destination.
        if (name.name == destination_ && !mayBeDestination)
            name = constant_;
        // Only x and y of vPos are declared. A single component stays single, because some
        // operands must be scalar.
        if (name.name == "vPos")
            swizzle = swizzle.size() == 2 ? OneOf({".x", ".y"}) : ".xyyx";
        return Text({", ", OneIn(4) ? "-" : "", name.name, isThird_ && OneIn(8) ? "_abs" : "",
            name.index, swizzle});
    }

    // With the predicate, the modifiers and the destination.
    std::string Operation(const std::string& name, const std::string& mask) {
        // Where the predicate is false the destination keeps its earlier value, which
        // `WriteBeginning` has supplied for the temporaries.
        const bool isPredicated = hasPredicate_ && OneIn(5);
        const bool maySaturate =
            (isPixel_ || isThird_) && !name.starts_with("tex") && name != "frc" && name != "sincos";
        return Text({!isPredicated ? ""
                     : OneIn(2)    ? OneOf({"(p0) ", "(!p0) "})
                                   : "(" + Predicate() + ") ",
            name, maySaturate && OneIn(7) ? "_sat" : "", isPixel_ && OneIn(60) ? "_pp " : " ",
            destination_, mask});
    }

    // --- Instructions

    void WritePlain() {
        const std::string name =
            OneIn(5) ? (isPixel_ ? "cmp" : OneOf({"slt", "sge", "dst"}))
                     : OneOf({"mov", "mov", "add", "add", "sub", "mul", "mad", "mad", "min", "max",
                           "dp3", "dp4", isFirst_ ? "add" : "frc", isFirst_ ? "mov" : "abs"});
        std::string line = Operation(name, Mask());
        const uint32_t count = name == "mad" || name == "cmp"                    ? 3
                               : name == "mov" || name == "frc" || name == "abs" ? 1
                                                                                 : 2;
        for (uint32_t i = 0; i < count; ++i)
            line += Source(Swizzle());
        lines_.push_back(line);
    }

    // Those that stand for several, and may not read what they write.
    void WriteMacro(const SPlace& place) {
        const auto source = [&] { return Source(Swizzle(), false); };
        switch (isFirst_ ? 0 : Below(5)) {
        case 0: {
            const std::string name = OneOf({"m4x4", "m4x3", "m3x4", "m3x3", "m3x2"});
            // The last digit is the number of rows and so of components written: `m3x2` writes
            // `.xy`. The rows are consecutive constants, so `m4x4` from c27 reads up to c30,
            // before any index is added.
            return Add({Operation(name, name[3] == '4'   ? ""
                                        : name[3] == '3' ? ".xyz"
                                                         : ".xy"),
                ", ", Input(Below(kInputs)), ", ", Register("c", 28), Index(place)});
        }
        case 1:
            return Add({Operation("lrp", Mask()), source(), source(), source()});
        case 2:
            return Add({Operation("crs", OneOf({".xyz", ".xz", ".y"})), Source("", false),
                Source("", false)});
        case 3:
            // A zero vector has no direction, and the small addition gives it one. r0 is never the
            // destination, as temporaries start at r1, so the macro does not read what it writes.
            Add({"add r0, ", Temporary(), ", ", kNoTie});
            return Add({Operation("nrm", OneOf({"", ".xyz"})), ", r0"});
        default:
            if (isPixel_)
                return Add(
                    {Operation("dp2add", Mask()), source(), source(), Source(Component(), false)});
            Add({"mov r0, ", Temporary(), Swizzle()});
            return Add({Operation("lit", Mask()), ", r0"});
        }
    }

    // Of a value for which the function is defined.
    void WriteFunction() {
        const std::string name = OneOf(
            {"rcp", "rsq", "log", "exp", isFirst_ ? "expp" : "pow", isThird_ ? "sincos" : "rcp"});
        const std::string value = Text({", ", Temporary(), Component()});
        if (name == "sincos") {
            Add({"frc r0.x", value});
            return Add({Operation(name, OneOf({".x", ".y", ".xy"})), ", r0.x"});
        }
        // An exponent is capped at 0.5. The others get v * v + 0.5, which is never below 0.5, so
        // `rcp` and `log` do not meet zero: v = -3 gives 9.5. The minus sign that may follow is no
        // obstacle to `rsq`, `log` and `pow`, which take the absolute value.
        if (name.starts_with("exp"))
            Add({"min r0.x", value, ", ", kHalf});
        else
            Add({"mad r0.x", value, value, ", ", kHalf});
        Add({Operation(name, Mask()), OneOf({", r0.x", ", -r0.x"}),
            name == "pow" ? Text({", ", Register("c", 31), Component()}) : ""});
    }

    void WriteTexture() {
        const std::string name =
            !isPixel_ ? "texldl"
                      : OneOf({"texld", "texld", "texldp", "texldb", isThird_ ? "texldl" : "texld",
                            isDynamic_ ? "texldd" : "texld"});
        const bool isOfInput = OneIn(name == "texldp" ? 2 : 3);
        // Samplers 12 to 15 are declared with the same kinds as 0 to 3, so adding 12 keeps the
        // kind: 2 and 14 are both cubes.
        const uint32_t sampler = Below(4);
        const std::string source = isThird_ && OneIn(8)    ? Register("c", 28)
                                   : !isOfInput            ? Temporary()
                                   : !input_.index.empty() ? input_.name + input_.index
                                                           : Input(Below(kInputs));
        std::string line = Text({Operation(name, isThird_ ? Mask() : ""), ", ", source,
            isThird_ && OneIn(3) ? Swizzle() : "", ", s",
            to_string(sampler + (isPixel_ && OneIn(4) ? 12 : 0)),
            isThird_ && OneIn(4) ? Swizzle() : ""});
        // The gradients are made in r0, so this instruction has to go out before the one that
        // waits in `line`.
        if (name == "texldd") {
            Add({"mul r0, ", Temporary(), ", c31.w"});
            line += OneOf({", r0, r0.yzxw", ", r0.zxyw, r0"});
        }
        lines_.push_back(line);
    }

    void WriteDerivative(const SPlace& place) {
        Add({Operation(OneOf({"dsx", "dsy"}), Mask()), OneOf({", ", ", -"}),
            OneIn(4) ? Temporary() : Input(Below(kInputs)), Swizzle()});
        // At the top level only: a function's body starts at depth 2 and gets just the first form.
        if (!place.depth && OneIn(2)) {
            Add({"mad r0, ", Input(Below(kInputs)), ", ", Register("c", 31), Swizzle(), ", ",
                Temporary()});
            Add({Operation(OneOf({"dsx", "dsy"}), Component()), ", r0"});
        }
    }

    // The fraction times 8 plus 1/1024 gives an index from 0 to 8. In model 1 `mov` rounds it
    // down, later `mova` rounds to the nearest: 0.3125 becomes 2.5009765625, hence 2 or 3. Model 1
    // writes a0.x whatever the mask, and takes the fraction from y.
    void WriteAddress(const std::string& mask) {
        Add({isFirst_ ? "frc r0.xy, " : "frc r0, ",
            OneIn(2) ? Temporary() : Input(Below(kInputs))});
        Add({isFirst_ ? "mad r0.x, r0.y, " : "mad r0, r0, ", kEight, ", ", kNoTie});
        Add({isFirst_ ? "mov a0.x, r0.x" : "mova a0" + mask + ", r0"});
    }

    void WritePredicate(const std::string& mask) {
        Add({"setp", Comparison(), "p0", mask, Source(Swizzle()), Source(Swizzle())});
    }

    // `texkill` tests for less than zero, so the lane dies where the chosen component is below
    // -0.5: -0.75 becomes -0.25.
    void WriteKill() {
        Add({"add r0, ", OneIn(2) ? Temporary() : Input(Below(kInputs)), Component(), ", ", kHalf});
        Add({hasPredicate_ && OneIn(3) ? "(" + Predicate() + ") " : "", "texkill r0"});
    }

    // --- Flow control

    // With the end of the mnemonic.
    std::string Condition(bool mayBeConstant, bool mayCompare) {
        // The result starts with a space before a register and with `_` before a comparison;
        // `WriteStatement` tells `breakp` from `break` by that. Without dynamic flow it is always
        // a boolean constant.
        if (!isDynamic_ || (mayBeConstant && OneIn(4)))
            return Text({" ", isDynamic_ && OneIn(3) ? "!" : "", Register("b", 6)});
        if (hasPredicate_ && (!mayCompare || OneIn(3)))
            return " " + Predicate();
        if (!mayCompare)
            return " " + Register("b", 6);
        return Text({Comparison(), OneIn(2) ? Temporary() : Input(Below(kInputs)), Component(),
            Source(Component())});
    }

    void WriteBranch(SPlace place) {
        ++place.depth;
        Add({"if", Condition(true, true)});
        WriteBlock(place, Between(1, 4));
        // It comes last in the arm, so that it cuts off none of the arm's statements.
        if (place.mayBreak && OneIn(4))
            Add({"break"});
        if (OneIn(2)) {
            Add({"else"});
            WriteBlock(place, Between(1, 4));
        }
        Add({"endif"});
    }

    void WriteLoop(SPlace place) {
        const bool hasCounter = (!isPixel_ || isThird_) && OneIn(2);
        ++place.depth;
        // With dynamic flow two loops may nest; otherwise the first uses up the whole weight.
        place.loops += isDynamic_ ? 1 : 2;
        // A `rep` inside a `loop` leaves the outer counter in scope.
        place.hasCounter |= hasCounter;
        place.mayBreak = isDynamic_;
        Add({hasCounter ? "loop aL, " : "rep ", Register("i", 6)});
        WriteBlock(place, Between(1, 5));
        Add({hasCounter ? "endloop" : "endrep"});
    }

    void WriteCall(const SPlace& place) {
        // Needs `firstCallable` below `functions_`. With 1 and 3 the choice is l1 or l2.
        const std::string label =
            Register("l", functions_ - place.firstCallable, place.firstCallable);
        Add({OneIn(2) ? "call " + label : "callnz " + label + "," + Condition(true, false)});
    }

    void WriteStatement(const SPlace& place) {
        BeginInstruction(place);
        // A kind whose conditions are not met falls through the later tests and ends as a plain
        // instruction, as 10 does outside a loop. The order matters where a number is tested
        // twice.
        const uint32_t kind = Below(32);
        if (kind < 4 && hasFlow_ && place.depth < 4)
            return WriteBranch(place);
        if (kind < 6 && hasFlow_ && place.depth < 4 && place.loops < 2)
            return WriteLoop(place);
        if (kind >= 6 && kind < 9 && place.firstCallable < functions_)
            return WriteCall(place);
        if (kind >= 9 && kind < 12 && place.mayBreak) {
            const std::string condition = Condition(false, true);
            return Add({condition[0] == ' ' ? "breakp" : "break", condition});
        }
        if (kind >= 12 && kind < 16 && hasTextures_)
            return WriteTexture();
        if (kind == 16 && hasKills_)
            return WriteKill();
        if (kind == 16 && hasAddress_)
            return WriteAddress(Mask());
        if (kind == 17 && hasPredicate_)
            return WritePredicate(Mask());
        if (kind == 18 && isPixel_ && isDynamic_)
            return WriteDerivative(place);
        if (kind == 18 && !isPixel_) {
            // Replaces the temporary drawn before. Outputs from 4 on are used because `WriteEnd`
            // writes 0 to 3 at most, so the results stay apart.
            destination_ = isThird_ && place.hasCounter && OneIn(2) ? Output(4) + "[aL]"
                                                                    : Output(4 + Below(4));
            return WritePlain();
        }
        if (kind == 19 || kind == 20)
            return WriteFunction();
        if (kind == 21 || kind == 22)
            return WriteMacro(place);
        WritePlain();
    }

    void WriteBlock(const SPlace& place, int count) {
        while (count--)
            WriteStatement(place);
    }

    // --- The frame

    // Two semantics may share the register.
    void DeclareSemantics(uint32_t number, const std::string& name) {
        const std::string usage = "dcl_texcoord" + to_string(number) + " " + name;
        if (!isThird_ || !OneIn(4))
            return Add({usage});
        // Together the two masks cover each component once. The second number is 8 higher, which
        // keeps it clear of the first ones, 0 to 7.
        const bool isSplitInHalves = OneIn(2);
        Add({usage, isSplitInHalves ? ".xy" : ".xyz"});
        Add({"dcl_", OneOf({"texcoord", "color", "tangent"}), to_string(number + 8), " ", name,
            isSplitInHalves ? ".zw" : ".w"});
    }

    void WriteDeclarations() {
        const auto value = [&] {
            return OneOf({", 0", ", 1", ", -1", ", 0.5", ", 2", ", -0.375", ", 1.25"});
        };
        for (const char* name : {"c28", "c29", "c30"})
            Add({"def ", name, value(), value(), value(), value()});
        // x, y and z are the named constants above; w, 0.25, scales gradients and vertex colours.
        Add({"def c31, 0.5, 8, 0.0009765625, 0.25"});
        if (hasFlow_) {
            // Trips, first value and step. Both registers keep the counter within 0 to 3, so
            // `Input(0)` with aL stays among the four inputs: `2, 3, -2` gives 3, then 1. `0, 0,
            // 0` is a loop that never runs.
            Add({"defi i4, ", OneOf({"0, 0, 0", "1, 2, 1", "4, 0, 1"}), ", 0"});
            Add({"defi i5, ", OneOf({"2, 3, -2", "3, 1, 1", "3, 2, 0"}), ", 0"});
            Add({"defb b4, true"});
            Add({"defb b5, false"});
        }
        if (!isPixel_)
            Add({"dcl_position v0"});
        for (uint32_t i = 0; i < kInputs; ++i) {
            if (!isPixel_)
                Add({"dcl_texcoord", to_string(i), " ", Input(i)});
            else if (isThird_)
                DeclareSemantics(i, Input(i));
            else
                Add({"dcl ", Input(i)});
        }
        if (isPixel_ && isThird_) {
            Add({"dcl vPos.xy"});
        } else if (isPixel_) {
            Add({"dcl v0"});
            Add({"dcl v1"});
        } else if (isThird_) {
            Add({"dcl_position o0"});
            for (uint32_t i = 0; i < 8; ++i) {
                // Declares what is written: the first `outputs_` by `WriteEnd`, and 4 to 7 by
                // `WriteBeginning`.
                if (i < outputs_ || i >= 4)
                    DeclareSemantics(i, Output(i));
            }
        }
        for (uint32_t i = 0; hasTextures_ && i < (isPixel_ ? 8 : 4); ++i)
            Add({i % 4 < 2    ? "dcl_2d s"
                 : i % 4 == 2 ? "dcl_cube s"
                              : "dcl_volume s",
                to_string(i < 4 ? i : i + 8)});
    }

    void WriteBeginning() {
        if (!isPixel_)
            Add({isThird_ ? "mov o0, v0" : "mov oPos, v0"});
        // These read only inputs and constants, so no temporary is read before it has a value. The
        // address and the predicate come later because they may read temporaries.
        for (uint32_t i = 1; i <= temporaries_; ++i) {
            const std::string to = " r" + to_string(i) + ", ";
            if (OneIn(4))
                Add({"mov", to, OneIn(2) ? Register("c", 31) : Input(Below(kInputs)), Swizzle()});
            else
                Add({OneOf({"add", "mul"}), to, Input(Below(kInputs)), Swizzle(), ", ",
                    Register("c", 28)});
        }
        for (uint32_t i = 4; i < 8 && !isPixel_; ++i)
            Add({"mov ", Output(i), ", ", Register("c", 31)});
        if (hasAddress_)
            WriteAddress("");
        // `WritePredicate` takes the shared operands, which nothing has drawn yet.
        BeginInstruction({});
        if (hasPredicate_)
            WritePredicate("");
    }

    // Most values live to the end.
    void WriteEnd() {
        // Deals the temporaries out in strides of `outputs_`: with 7 temporaries and 3 outputs,
        // output 0 sums r1, r4 and r7, and output 1 sums r2 and r5. The remainder serves outputs
        // beyond the temporaries: with 2 of them, output 2 takes r1 again. One addition in six is
        // left out.
        for (uint32_t output = 0; output < outputs_; ++output) {
            Add({"mov r0, ", Register("r", 1, 1 + output % temporaries_)});
            for (uint32_t i = 1 + output + outputs_; i <= temporaries_; i += outputs_) {
                if (!OneIn(6))
                    Add({"add r0, r0, r", to_string(i)});
            }
            if ((!isPixel_ || isThird_) && OneIn(4)) {
                Add({"mov ", Output(output), ".xz, r0"});
                // Of a colour, model 3 may leave something out.
                if (!isPixel_ || OneIn(2))
                    Add({"mov ", Output(output), ".yw, ", Temporary()});
            } else {
                Add({"mov ", Output(output), ", r0"});
            }
        }
        if (!isPixel_ && !isThird_ && OneIn(3))
            Add({"mad ", Register("oD", 2), ", ", Temporary(), ", c31.w, ", kHalf});
        if (isPixel_ && OneIn(6)) {
            // The fraction keeps the depth from 0 to 1.
            Add({"frc r0, ", Temporary()});
            Add({"mov oDepth, r0", Component()});
        }
    }

    struct SName {
        std::string name, index;
    };

    const bool isPixel_, isFirst_, isThird_, isDynamic_, hasFlow_;
    uint32_t temporaries_, functions_, outputs_;
    bool hasAddress_, hasPredicate_, hasKills_, hasTextures_;
    Lines lines_;
    SName constant_, input_;
    std::string destination_;
};

bool Begins(const std::string& line, std::initializer_list<std::string_view> starts) {
    return std::ranges::any_of(
        starts, [&](std::string_view start) { return line.starts_with(start); });
}

// A function counts as a block too, from its label to its `ret`.
bool Opens(const std::string& line) {
    return Begins(line, {"if", "loop", "rep", "label"});
}

// The shaders without the instruction at `place`, or without its block, or with an arm in its
// place.
std::vector<Lines> Reductions(const Lines& lines, size_t place) {
    // These belong to a block or to the frame and are not taken out alone.
    if (Begins(
            lines[place], {"else", "end", "ret", "phase", "dcl_position", "mov o0,", "mov oPos"}))
        return {};
    size_t middle = 0, last = place;
    for (int depth = Opens(lines[place]); depth;) {
        ++last;
        depth += Opens(lines[last]) - Begins(lines[last], {"end", "ret"});
        middle = depth == 1 && lines[last] == "else" ? last : middle;
    }
    const auto keeping = [&](size_t from, size_t to) {
        Lines result(lines.begin(), lines.begin() + place);
        result.insert(result.end(), lines.begin() + from, lines.begin() + to);
        result.insert(result.end(), lines.begin() + last + 1, lines.end());
        return result;
    };
    // The largest cut comes first. The example yields nothing, then a, then b. A function's body
    // is not unwrapped, since without its label it would merely follow a `ret`.
    std::vector<Lines> reductions = {keeping(0, 0)};
    if (last > place && !lines[place].starts_with("label"))
        reductions.push_back(keeping(place + 1, middle ? middle : last));
    if (middle)
        reductions.push_back(keeping(middle + 1, last));
    // Drops the predicate alone: `(p0) add r1, r2, r3` becomes `add r1, r2, r3`.
    if (lines[place].starts_with("("))
        reductions.emplace_back(lines)[place].erase(0, lines[place].find(' ') + 1);
    return reductions;
}

} // namespace

// Pixel shaders 1.x have their own writer, so in `CWriter` model 1 means a vertex shader.
Lines WriteRandomShader(std::string_view model, uint32_t seed) {
    return model.starts_with("ps_1") ? WriteRandomOldPixelShader(model, seed)
                                     : CWriter(model, seed).Write();
}

// Repeats passes until one finds nothing to cut. It ends because each accepted reduction is
// shorter than what it replaces. `lines` needs at least the model line, which is kept. A candidate
// may be invalid, as a call can outlive its label, so `fails` has to tell the failure sought from
// that.
Lines Shrink(Lines lines, const std::function<bool(const Lines&)>& fails) {
    for (bool hasShrunk = true; std::exchange(hasShrunk, false);) {
        // From the end backwards, so that a cut leaves the places still to be visited where they
        // were.
        for (size_t place = lines.size() - 1; place > 0; --place) {
            for (Lines& smaller : Reductions(lines, place)) {
                if (!fails(smaller))
                    continue;
                lines = std::move(smaller);
                hasShrunk = true;
                // The other candidates were made from the lines just replaced, and taking one
                // would undo the cut.
                break;
            }
        }
    }
    return lines;
}

std::string Join(const Lines& lines) {
    std::string text;
    for (const std::string& line : lines)
        text += line + "\n";
    return text;
}

} // namespace shader_model
