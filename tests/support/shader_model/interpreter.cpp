/*
 * Runs a shader for up to 64 lanes at once, with a bit mask for the lanes that take part at the
 * moment. RunBlock walks the instructions and hands branches, loops and calls to methods that
 * narrow `running_`, call it again and restore the mask. Execute has Evaluate compute a value for
 * each running lane; Write queues the results and CompleteWrites stores them. Lanes come in blocks
 * of four pixels, from which derivatives and texture levels are taken. Where a value is too
 * uncertain to decide a branch, the lane is marked as lost and goes on.
 */
#include "support/shader_model/interpreter.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

#include "support/shader_model/arithmetic.h"

namespace shader_model {
namespace {

using Lanes = uint64_t;                        // a bit for each
using Field = std::function<Vector(uint32_t)>; // a value for each lane

constexpr SRegister kLoopCounter = {D3DSPR_LOOP, 0};
constexpr SRegister kDepth = {D3DSPR_DEPTHOUT, 0};

Vector VectorOf(const auto& values) {
    return {double(values[0]), double(values[1]), double(values[2]), double(values[3])};
}

Vector Swizzled(const Vector& value, const SOperand& by) {
    return {value[by.swizzle[0]], value[by.swizzle[1]], value[by.swizzle[2]], value[by.swizzle[3]]};
}

Vector Projected(const Vector& at) {
    return {at[0] / at[3], at[1] / at[3], at[2] / at[3]};
}

// All lanes go through the program in step, as derivatives need them to.
class CInterpreter {
public:
    // The lanes hold the inputs when they arrive, and `inputs_` copies them before anything runs.
    // Program, state and lanes are only referred to and must outlive the interpreter.
    CInterpreter(const SProgram& program, const SState& state, std::span<SLane> lanes)
        : program_(program), code_(program.instructions), state_(state), lanes_(lanes),
          inputs_(lanes.begin(), lanes.end()),
          isOld_(program.isPixelShader && program.version < 0x200) {
        SetConstants();
    }

    void Run() {
        // Four lanes give 0xF. There must be 1 to 64 of them, as a shift by 64 is undefined.
        running_ = ~Lanes{0} >> (64 - lanes_.size());
        RunBlock(0);
        for (SLane& lane : lanes_) {
            // Pixel shaders before 2.0 have no colour output; what r0 holds at the end is the
            // colour, limited to 0 to 1.
            for (uint32_t i = 0; i < 4 && isOld_; ++i)
                lane.registers[{D3DSPR_COLOROUT, 0}][i] =
                    Clamp(lane.registers[{D3DSPR_TEMP, 0}][i], 0, 1);
        }
    }

private:
    struct SWrite {
        SValue* place;
        SValue value;
    };

    void SetConstants() {
        for (uint32_t i = 0; i < state_.floats.size(); ++i)
            constants_[{D3DSPR_CONST, i}] = VectorOf(state_.floats[i]);
        for (uint32_t i = 0; i < state_.integers.size(); ++i)
            constants_[{D3DSPR_CONSTINT, i}] = VectorOf(state_.integers[i]);
        for (uint32_t i = 0; i < state_.booleans.size(); ++i)
            constants_[{D3DSPR_CONSTBOOL, i}].fill(state_.booleans[i] != 0);
        // Runs after the state has been copied, so that a constant defined in the shader wins over
        // the state's value of the same number.
        for (const SInstruction& instruction : code_) {
            if (instruction.literals.empty() || instruction.opcode == D3DSIO_DCL)
                continue;
            for (uint32_t i = 0; i < 4; ++i) {
                // A single literal, as of defb, fills all four components; four literals go one to
                // each.
                const uint32_t bits = instruction.literals[i % instruction.literals.size()];
                constants_[instruction.destination][i] = instruction.opcode == D3DSIO_DEF
                                                             ? double{std::bit_cast<float>(bits)}
                                                             : static_cast<int32_t>(bits);
            }
        }
        // Comes last so that it covers the shader's own definitions too: in the old pixel shaders
        // a constant of 2.5 is read as 1.
        for (auto& [name, value] : constants_) {
            for (SValue& component : value)
                component = isOld_ ? Clamp(component, -1, 1) : component;
        }
    }

    template <class Work>
    void ForEachRunning(Work work) {
        // Clears the lowest set bit each time: 0b1010 visits lane 1, then lane 3. The mask is
        // copied first, so a change of `running_` during the walk has no effect on it.
        for (Lanes rest = running_; rest; rest &= rest - 1)
            work(static_cast<uint32_t>(std::countr_zero(rest)));
    }

    // --- Operands

    std::optional<SRegister> Resolve(const SOperand& operand, uint32_t lane) {
        if (!operand.index)
            return operand;
        // Each lane has its own index: c5 with -2 is c3. An index that isn't known exactly, or is
        // too large to convert, gives no register; Read then returns an empty vector, while Write
        // throws.
        const SValue index = lanes_[lane].registers[*operand.index][operand.indexComponent];
        if (!index.IsExact() || index.Magnitude() > 0x1p20)
            return {};
        return SRegister{operand.type, operand.number + static_cast<int32_t>(index.low)};
    }

    Vector Read(const SOperand& source, uint32_t lane) {
        const std::optional<SRegister> name = Resolve(source, lane);
        if (!name)
            return {};
        Vector value;
        // Float, integer and boolean constants share this map, so they are found before the lane's
        // registers are looked at.
        if (const auto constant = constants_.find(*name); constant != constants_.end())
            value = constant->second;
        else if (name->type == D3DSPR_CONST)
            value.fill(0); // an index has left the constants
        else
            value = lanes_[lane].registers[*name];
        value = Swizzled(value, source);
        return source.modifier ? ModifySource(source.modifier, value) : value;
    }

    // Nothing is written before all lanes, and an instruction that is issued with this one, have
    // read.
    void Write(const SInstruction& instruction, const SOperand& to, const Field& result) {
        // Noted even when no lane runs. SkipBlock depends on this to mark the registers that
        // skipped code would have written.
        for (uint32_t i = 0; i < 4; ++i) {
            if (to.mask >> i & 1)
                lastWriters_[{to, i}] = running_;
        }
        ForEachRunning([&](uint32_t lane) {
            const Vector value = result(lane);
            const Vector allowed =
                instruction.predicate ? Read(*instruction.predicate, lane) : Vector{1, 1, 1, 1};
            // The target still has its old value here, as the write is only queued. That is what a
            // component keeps if its predicate is zero.
            Vector& target = lanes_[lane].registers[Resolve(to, lane).value()];
            for (uint32_t i = 0; i < 4; ++i) {
                if (to.mask >> i & 1) {
                    // Counts the raw result, before scaling and clamping and whatever the
                    // predicate says.
                    lanes_[lane].undefinedResults += !value[i].IsDefined();
                    writes_.push_back({&target[i], Choose(Compare(kUnequal, allowed[i], 0),
                                                       ModifyResult(to, value[i]), target[i])});
                }
            }
        });
    }

    void CompleteWrites() {
        // The list is emptied as it is taken, and its writes are stored in order, so of two to the
        // same place the later one stays.
        for (const SWrite& write : std::exchange(writes_, {}))
            *write.place = write.value;
    }

    // --- Flow control

    // The running lanes for which the sources from `first` on say yes.
    Lanes Where(const SInstruction& instruction, size_t first = 0) {
        // Compares x only, with the second source if the instruction has a comparison and with
        // zero otherwise. `first` is 1 for callnz, whose source 0 is the label. An undecided lane
        // counts as no and is marked as lost for good.
        Lanes holding = 0;
        ForEachRunning([&](uint32_t lane) {
            const SValue a = Read(instruction.sources[first], lane)[0];
            const Verdict verdict = instruction.control ? Compare(instruction.control, a,
                                                              Read(instruction.sources[1], lane)[0])
                                                        : Compare(kUnequal, a, 0);
            lanes_[lane].isLost |= !verdict;
            holding |= Lanes{verdict.value_or(false)} << lane;
        });
        return holding;
    }

    // Answers where the block ends. Lanes that break are left out of `running_`.
    size_t RunBlock(size_t place) {
        // Stops on the instruction that ends the block, without stepping past it, so the caller
        // can tell else from endif. RunBranch and RunLoop return such a place too, and the loop's
        // own increment moves beyond it.
        for (; place < code_.size(); ++place) {
            const SInstruction& instruction = code_[place];
            switch (instruction.opcode) {
            case D3DSIO_ELSE:
            case D3DSIO_ENDIF:
            case D3DSIO_ENDLOOP:
            case D3DSIO_ENDREP:
            case D3DSIO_RET:
                return place;
            case D3DSIO_IF:
            case D3DSIO_IFC:
                place = RunBranch(place);
                break;
            case D3DSIO_LOOP:
            case D3DSIO_REP:
                place = RunLoop(place);
                break;
            case D3DSIO_CALL:
            case D3DSIO_CALLNZ:
                RunCall(instruction);
                break;
            case D3DSIO_BREAK:
            case D3DSIO_BREAKC:
            case D3DSIO_BREAKP:
                // Without a source all running lanes leave; otherwise those stay for which the
                // condition fails. RunLoop brings the others back after the loop.
                running_ &= instruction.sources.empty() ? 0 : ~Where(instruction);
                break;
            default:
                Execute(instruction);
                // The first of a pair leaves its writes queued, so that the second still reads the
                // old registers.
                if (place + 1 < code_.size() && code_[place + 1].isCoissued)
                    break;
                CompleteWrites();
            }
        }
        return place;
    }

    size_t RunBranch(size_t place) {
        const Lanes taking = Where(code_[place]);
        // With lanes 1111 running and 0011 taking the branch, 1100 wait for the other side.
        const Lanes others = std::exchange(running_, taking) & ~taking;
        place = RunBlock(place + 1);
        // May be fewer than `taking`, since lanes can break inside the branch. Joining `through`
        // with what is left of the others, rather than restoring the first mask, keeps those out
        // until the loop ends.
        const Lanes through = std::exchange(running_, others);
        // Each side is walked even if no lane takes it, because that is how its end is found.
        // Without an else the waiting lanes simply join again.
        if (code_.at(place).opcode == D3DSIO_ELSE)
            place = RunBlock(place + 1);
        running_ |= through;
        return place;
    }

    size_t RunLoop(size_t place) {
        const bool hasCounter = code_[place].opcode == D3DSIO_LOOP;
        // The last source is the integer constant for loop and rep alike; loop names aL before it.
        // Its x is the number of turns, y the first counter and z the step: (3, 5, 2) counts 5, 7,
        // 9.
        const Vector control = constants_.at(code_[place].sources.back());
        const Lanes entered = running_;
        const SValue outerCounter = counter_;
        const Lanes outerTurning = turning_;
        for (int turn = 0; turn < control[0].low && running_; ++turn) {
            if (hasCounter)
                SetCounter(control[1].low + turn * control[2].low);
            // A rep has no counter, so indexing by aL inside it still depends on who began the
            // turn of the loop around it.
            turning_ = hasCounter ? running_ : turning_;
            SkipBlock(place + 1); // its writes lie between one turn and the next
            RunBlock(place + 1);
        }
        SetCounter(outerCounter);
        turning_ = outerTurning;
        // Lanes that broke out go on behind the loop with the rest.
        running_ = entered;
        // Needed for the place of the end, which is unknown if there was no turn. It also marks
        // what the body writes as no longer shared between lanes.
        return SkipBlock(place + 1);
    }

    size_t SkipBlock(size_t place) {
        // Walking with no lanes changes no register, but Write still notes an empty set of writers
        // for each component. Inner loops make no turns, so the walk ends.
        const Lanes running = std::exchange(running_, 0);
        place = RunBlock(place);
        running_ = running;
        return place;
    }

    void SetCounter(SValue value) {
        counter_ = value;
        // Set in waiting lanes as well; `turning_` tells which of them may be taken to share it.
        for (SLane& lane : lanes_)
            lane.registers[kLoopCounter].fill(value);
    }

    void RunCall(const SInstruction& call) {
        const auto label = std::ranges::find_if(code_, [&](const SInstruction& instruction) {
            return instruction.opcode == D3DSIO_LABEL &&
                   instruction.sources[0].number == call.sources[0].number;
        });
        // Restored after the call, so lanes that callnz left out continue together with those that
        // return.
        const Lanes before = running_;
        if (call.opcode == D3DSIO_CALLNZ)
            running_ = Where(call, 1);
        RunBlock(label - code_.begin() + 1);
        running_ = before;
    }

    // --- Textures

    // The source as the block of `lane` sees it. A neighbour that waits counts only for inputs,
    // constants, and what both computed together with no write in the code between. It has the same
    // loop counter if it has begun this turn.
    Field AcrossBlock(const SOperand& source, uint32_t lane) {
        // Keeps a reference to `source`, so the field must not outlive the instruction. A lane
        // that is lost, or that waits and doesn't share the index, yields an empty vector.
        return [this, &source, lane](uint32_t other) {
            const bool isRunning = running_ >> other & 1;
            const bool hasCounter = source.index && source.index->type == D3DSPR_LOOP;
            const bool sharesIndex = !source.index || (hasCounter && turning_ >> other & 1);
            if (lanes_[other].isLost || !(isRunning || sharesIndex))
                return Vector{};
            Vector value = Read(source, other);
            for (uint32_t i = 0; i < 4 && !isRunning; ++i) {
                // Looks up the component actually read, after the swizzle. With writers 0011,
                // lanes 0 and 1 can use each other's value, but lane 2 gets nothing from them. No
                // entry means that no write has been passed, so it is still an input or a
                // constant.
                const auto writers = lastWriters_.find({source, source.swizzle[i]});
                if (writers != lastWriters_.end() &&
                    !(writers->second >> other & writers->second >> lane & 1))
                    value[i] = {};
            }
            return value;
        };
    }

    // Either row or column of the block may serve.
    static Vector Derivative(const Field& field, uint32_t lane, bool isAlongY) {
        // Lanes 0 and 1 are the upper row of a block, 2 and 3 the lower. For lane 6 along y the
        // corner is 4, and the result is 6 minus 4 or 7 minus 5.
        const uint32_t corner = lane & ~3u, step = isAlongY ? 2 : 1, beside = 3 - step;
        const Vector a = field(corner), b = field(corner + step);
        const Vector c = field(corner + beside), d = field(corner + 3);
        Vector result;
        for (uint32_t i = 0; i < 4; ++i)
            result[i] = Either(b[i] - a[i], d[i] - c[i]);
        return result;
    }

    Vector Sample(uint32_t sampler, const Field& field, uint32_t lane, SValue bias = 0) {
        const STexture& texture = state_.textures[sampler];
        // With no level to choose, the neighbours aren't needed, and their being lost or waiting
        // can't spoil the result.
        if (!texture.hasLevels)
            return texture.Sample(field(lane), 0);
        const uint32_t corner = lane & ~3u;
        // Read once here, since the level needs each pixel several times; `at` maps a lane's
        // number to its place in the block.
        const Vector block[] = {
            field(corner), field(corner + 1), field(corner + 2), field(corner + 3)};
        const Field at = [&](uint32_t other) { return block[other % 4]; };
        // Any pixel of the block may stand for it.
        Vector around = block[0];
        for (const Vector& other : block)
            std::ranges::transform(around, other, around.begin(), Either);
        const SValue level =
            texture.LevelOfDetail(around, Derivative(at, lane, false), Derivative(at, lane, true));
        return texture.Sample(at(lane), level + bias);
    }

    Vector Load(const SInstruction& instruction, uint32_t lane) {
        const std::vector<SOperand>& sources = instruction.sources;
        const STexture& texture = state_.textures[sources[1].number];
        const Vector at = Read(sources[0], lane);
        if (instruction.opcode == D3DSIO_TEXLDL)
            return texture.Sample(at, at[3]);
        // The shader brings its own derivatives, so no other lane is read, and texldl above takes
        // its level from w. Only the loads below depend on the block.
        if (instruction.opcode == D3DSIO_TEXLDD) {
            return texture.Sample(
                at, texture.LevelOfDetail(at, Read(sources[2], lane), Read(sources[3], lane)));
        }
        // The driver doesn't divide a direction, not even by a negative number.
        const bool isProjected =
            instruction.control == D3DSI_TEXLD_PROJECT && texture.kind != ETexture::Cube;
        const Field plain = AcrossBlock(sources[0], lane);
        const Field projected = [&](uint32_t other) { return Projected(plain(other)); };
        return Sample(sources[1].number, isProjected ? projected : plain, lane,
            instruction.control == D3DSI_TEXLD_BIAS ? at[3] : 0);
    }

    void Kill(const SInstruction& instruction) {
        const SOperand& tested = instruction.destination;
        ForEachRunning([&](uint32_t lane) {
            // In texkill t0 the coordinate that came in is tested, even if a texture load has
            // since overwritten t0.
            const Vector& value =
                (tested.type == D3DSPR_TEXTURE ? inputs_[lane] : lanes_[lane]).registers[tested];
            // Starts at zero, and a component that is masked out or not allowed by the predicate
            // adds zero, so only a value below zero can kill: (1, -0.2, 3, 0) does.
            SValue least = 0;
            for (uint32_t i = 0; i < (isOld_ ? 3 : 4); ++i) {
                const SValue allowed =
                    instruction.predicate ? Read(*instruction.predicate, lane)[i] : 1;
                if (tested.mask >> i & 1)
                    least = Min(least, Choose(Compare(kUnequal, allowed, 0), value[i], 0));
            }
            const Verdict verdict = Compare(kLess, least, 0);
            lanes_[lane].isLost |= !verdict;
            lanes_[lane].isKilled |= verdict.value_or(false);
        });
    }

    // --- The texture instructions of the old pixel shaders

    Vector Coordinates(uint32_t stage, uint32_t lane) {
        return inputs_[lane].registers[{D3DSPR_TEXTURE, stage}];
    }

    Vector Bumped(uint32_t stage, const Vector& at, const Vector& by) const {
        // The matrix is applied by columns: x gains m[0] * by.x + m[2] * by.y, and y gains m[1] *
        // by.x + m[3] * by.y.
        const Float4& m = state_.bumpMatrices[stage];
        return {Dot({m[0], m[2]}, by, 2, at[0]), Dot({m[1], m[3]}, by, 2, at[1])};
    }

    // The source times the coordinates of the last `rows` stages.
    Vector Transformed(const SInstruction& instruction, uint32_t rows, uint32_t lane) {
        Vector result = {0, 0, 0, 1};
        for (uint32_t row = 0; row < rows; ++row) {
            // The last row belongs to the instruction's own stage: three rows at stage 3 use the
            // coordinates of 1, 2 and 3. Rows that aren't asked for stay 0, and w is 1.
            const uint32_t stage = instruction.destination.number + 1 - rows + row;
            result[row] = Dot(Coordinates(stage, lane), Read(instruction.sources[0], lane), 3);
        }
        return result;
    }

    static Vector Reflected(const Vector& normal, const Vector& eye) {
        // Dividing by the normal's squared length spares normalizing it: normal (0, 0, 2) and eye
        // (1, 0, 1) give factor 1 and the reflection (-1, 0, 1).
        const SValue factor = 2 * Dot(normal, eye, 3) / Dot(normal, normal, 3);
        Vector result;
        for (uint32_t i = 0; i < 3; ++i)
            result[i] = Widen(factor * normal[i], 4 * kFullPrecision) - eye[i];
        return result;
    }

    Vector OldCoordinates(const SInstruction& instruction, uint32_t lane) {
        const uint32_t stage = instruction.destination.number;
        const Vector own = Coordinates(stage, lane);
        // Without a source the stage's own coordinates are used, divided by w if the state asks
        // for it. A register given as source is taken as it is.
        if (instruction.sources.empty())
            return state_.areStagesProjected ? Projected(own) : own;
        const Vector a = Read(instruction.sources[0], lane);
        switch (instruction.opcode) {
        case D3DSIO_TEXBEM:
        case D3DSIO_TEXBEML:
            return Bumped(stage, state_.areStagesProjected ? Projected(own) : own, a);
        case D3DSIO_TEXREG2AR:
            return {a[3], a[0]};
        case D3DSIO_TEXREG2GB:
            return {a[1], a[2]};
        case D3DSIO_TEXDP3TEX:
            return Transformed(instruction, 1, lane);
        case D3DSIO_TEXM3x2TEX:
            return Transformed(instruction, 2, lane);
        case D3DSIO_TEXM3x3TEX:
            return Transformed(instruction, 3, lane);
        case D3DSIO_TEXM3x3SPEC:
            return Reflected(Transformed(instruction, 3, lane), Read(instruction.sources[1], lane));
        case D3DSIO_TEXM3x3VSPEC:
            // The eye vector is put together from the w of the three stages whose x, y and z made
            // the matrix.
            return Reflected(Transformed(instruction, 3, lane),
                {Coordinates(stage - 2, lane)[3], Coordinates(stage - 1, lane)[3], own[3]});
        default:
            return a;
        }
    }

    Vector OldLoad(const SInstruction& instruction, uint32_t lane) {
        // The destination's number selects the sampler as well as the coordinates.
        const uint32_t stage = instruction.destination.number;
        Vector value = Sample(
            stage, [&](uint32_t other) { return OldCoordinates(instruction, other); }, lane);
        if (instruction.opcode != D3DSIO_TEXBEML)
            return value;
        // The third component of the source carries the luminance; scaled and offset, it
        // multiplies all four components, alpha included.
        const SValue luminance =
            Read(instruction.sources[0], lane)[2] * state_.luminanceScales[stage] +
            state_.luminanceOffsets[stage];
        for (SValue& component : value)
            component = component * luminance;
        return value;
    }

    Vector OldDepth(const SInstruction& instruction, uint32_t lane) {
        const Vector a = instruction.opcode == D3DSIO_TEXDEPTH
                             ? lanes_[lane].registers[instruction.destination]
                             : Transformed(instruction, 2, lane);
        // Depth is x over y, so (1, 4) gives 0.25; a y of zero gives 1 in place of a division.
        return {Choose(Compare(kEqual, a[1], 0), 1, a[0] / a[1])};
    }

    // --- Instructions

    Vector Evaluate(const SInstruction& instruction, uint32_t lane) {
        const uint32_t opcode = instruction.opcode, stage = instruction.destination.number;
        const std::vector<SOperand>& sources = instruction.sources;
        // Five is the most an instruction needs: a vector and four matrix rows. Compute also
        // relies on at least three being there, used or not.
        std::array<Vector, 5> values;
        switch (opcode) {
        case D3DSIO_TEX:
        case D3DSIO_TEXLDL:
        case D3DSIO_TEXLDD:
            return isOld_ ? OldLoad(instruction, lane)
                          : Swizzled(Load(instruction, lane), sources[1]);
        case D3DSIO_TEXBEM:
        case D3DSIO_TEXBEML:
        case D3DSIO_TEXREG2AR:
        case D3DSIO_TEXREG2GB:
        case D3DSIO_TEXREG2RGB:
        case D3DSIO_TEXDP3TEX:
        case D3DSIO_TEXM3x2TEX:
        case D3DSIO_TEXM3x3TEX:
        case D3DSIO_TEXM3x3SPEC:
        case D3DSIO_TEXM3x3VSPEC:
            return OldLoad(instruction, lane);
        case D3DSIO_TEXCOORD:
            if (!sources.empty())
                return Read(sources[0], lane);
            values[0] = Coordinates(stage, lane);
            return {
                Clamp(values[0][0], 0, 1), Clamp(values[0][1], 0, 1), Clamp(values[0][2], 0, 1), 1};
        case D3DSIO_TEXDP3:
            values[0].fill(Transformed(instruction, 1, lane)[0]);
            return values[0];
        case D3DSIO_TEXM3x3:
            return Transformed(instruction, 3, lane);
        case D3DSIO_TEXM3x2PAD:
        case D3DSIO_TEXM3x3PAD:
            // The pads compute nothing for later: the instruction that ends the sequence goes back
            // to the coordinates of their stages through Transformed.
            return {};
        case D3DSIO_BEM:
            return Bumped(stage, Read(sources[0], lane), Read(sources[1], lane));
        case D3DSIO_DSX:
        case D3DSIO_DSY:
            return Derivative(AcrossBlock(sources[0], lane), lane, opcode == D3DSIO_DSY);
        default:
            break;
        }
        for (size_t i = 0; i < sources.size(); ++i)
            values[i] = Read(sources[i], lane);
        // Only the first row is named in the code; the others are the registers after it. An m4x4
        // with c4 puts c4 to c7 into values[1] to values[4]. CountRows is 0 for other
        // instructions, so the loop is skipped.
        for (uint32_t i = 1; i < CountRows(opcode); ++i) {
            SOperand row = sources[1];
            row.number += i;
            values[1 + i] = Read(row, lane);
        }
        // In vertex shaders a mov to the address register rounds down, 2.7 to 2, unlike mova,
        // which Compute rounds to the nearest.
        if (!program_.isPixelShader && instruction.destination.type == D3DSPR_ADDR &&
            opcode == D3DSIO_MOV)
            return {Floor(values[0][0])};
        return Compute(instruction, program_.version, values);
    }

    void Execute(const SInstruction& instruction) {
        const uint32_t opcode = instruction.opcode;
        // Definitions and declarations have literals and nothing left to do here; SetConstants
        // took the definitions in before the run.
        if (opcode == D3DSIO_NOP || opcode == D3DSIO_PHASE || !instruction.literals.empty())
            return;
        if (opcode == D3DSIO_TEXKILL)
            return Kill(instruction);
        if (opcode == D3DSIO_TEXDEPTH || opcode == D3DSIO_TEXM3x2DEPTH) {
            // These two write the depth output, not the register they name as destination.
            SOperand depth;
            static_cast<SRegister&>(depth) = kDepth;
            return Write(
                instruction, depth, [&](uint32_t lane) { return OldDepth(instruction, lane); });
        }
        Write(instruction, instruction.destination,
            [&](uint32_t lane) { return Evaluate(instruction, lane); });
    }

    const SProgram& program_;
    const std::vector<SInstruction>& code_;
    const SState& state_;
    std::span<SLane> lanes_;
    std::vector<SLane> inputs_; // the old pixel shaders overwrite their coordinates
    const bool isOld_;
    std::map<SRegister, Vector> constants_;
    // Pointers into the lanes' registers, pending until CompleteWrites; between two instructions
    // issued together the list isn't empty.
    std::vector<SWrite> writes_;
    // For each component, the lanes that ran when the code last came past a write to it.
    std::map<std::pair<SRegister, uint32_t>, Lanes> lastWriters_;
    Lanes running_ = 0;
    Lanes turning_ = 0; // those that have begun this turn of the innermost loop with a counter
    // The value aL has now, kept so that RunLoop can put back that of the outer loop.
    SValue counter_;
};

} // namespace

// Results are left in `lanes`, over the inputs. A program with derivatives or with textures that
// have levels needs complete blocks of four lanes.
void Interpret(const SProgram& program, const SState& state, std::span<SLane> lanes) {
    CInterpreter(program, state, lanes).Run();
}

} // namespace shader_model
