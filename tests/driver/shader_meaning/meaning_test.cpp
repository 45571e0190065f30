/*
 * Runs an assembled shader on the simulated device and through the interpreter, then compares the
 * two results value by value. Try resets the outcome, loads the shared state into the device, and
 * hands over to the path for vertex or pixel shaders. Both paths fill the lanes' input registers,
 * interpret, draw with a generated shader at the other end, and read the targets back for Compare.
 * The interpreter and the device must see the same inputs and constants, so both take them from
 * the same state and the same seeded generators. Faults and failed calls end up in the outcome as
 * a refusal, after which the device is set up afresh.
 */
#include "driver/shader_meaning/meaning_test.h"

#include <sstream>

#include "support/shader_model/assembler.h"
#include "support/shader_model/chance.h"

using namespace shader_model;

namespace {

using std::to_string;

// Both sides are even, because PixelOf divides the target into blocks of two by two. The 32 pixels
// also leave room for one pixel per vertex.
constexpr uint32_t kWidth = 8, kHeight = 4;
constexpr uint32_t kVertices = 13; // an odd number leaves half a thread empty
// Attributes 0 to 7 travel as texture coordinates and 8 and 9 as colours when the shader is older
// than 3.0.
constexpr uint32_t kAttributes = 10, kFirstColour = 8;
// 0x33 is 51, and 51 / 255 is 0.2, so a cleared target reads back as kUntouchedValue in all four
// components. Change the two together.
constexpr D3DCOLOR kUntouched = 0x33333333;
constexpr D3DCOLOR kMissingColour = 0x01020305;
constexpr float kUntouchedValue = 0.2f, kUntouchedDepth = 0.75f;

// Maps pixel coordinates to clip space: x from 0 to 8 becomes -1 to 1, y from 0 to 4 becomes 1 to
// -1. The z of 0.5 is the depth that TryPixelShader expects where the shader writes none, and w of
// 1 keeps interpolation linear.
Float4 PositionOf(float x, float y) {
    return {2 * x / kWidth - 1, 1 - 2 * y / kHeight, 0.5f, 1};
}

// Blocks of two by two pixels follow one another.
uint32_t PixelOf(uint32_t lane) {
    const uint32_t block = lane / 4;
    return (block / (kWidth / 2) * 2 + lane / 2 % 2) * kWidth + block % (kWidth / 2) * 2 + lane % 2;
}

// Each component is a plane that crosses zero somewhere near; colours stay from 0 to 1.
Float4 AttributeAt(uint32_t attribute, int x, int y) {
    // Seeding with the attribute alone gives the same planes on each call. The values at the
    // corners, interpolated by the device, therefore agree with those computed here for a single
    // pixel.
    CChance chance(attribute);
    Float4 value;
    for (float& component : value) {
        const int alongX = chance.Between(-3, 3), alongY = chance.Between(-4, 4);
        const int steps = alongX * (x - 4) + alongY * (y - 2);
        // With x from 0 to 8 and y from 0 to 4, steps stays within 20 of zero, so a colour lies
        // within 20 / 64 of 0.5, from 0.1875 to 0.8125, and clamping cannot alter it.
        component = attribute >= kFirstColour ? 0.5f + steps / 64.0f
                                              : (steps + chance.Between(-4, 10)) / 16.0f;
    }
    return value;
}

Float4 RandomFloats(CChance& chance) {
    Float4 value;
    for (float& component : value)
        component = chance.Between(-16, 16) / 8.0f;
    return value;
}

Vector Exactly(const Float4& value) {
    return {value[0], value[1], value[2], value[3]};
}

// Spells the write mask with bit 0 as x: 0b1011 becomes ".xyw".
std::string MaskOf(const SOperand& operand) {
    std::string mask = ".";
    for (uint32_t i = 0; i < 4; ++i)
        mask += operand.mask >> i & 1 ? std::string(1, "xyzw"[i]) : "";
    return mask;
}

// The first literal of a declaration holds the usage in its low five bits and the usage index in
// bits 16 to 19: 0x80030005 is usage 5, index 3, or "dcl_texcoord3".
D3DDECLUSAGE UsageOf(const SInstruction& declaration) {
    return static_cast<D3DDECLUSAGE>(declaration.literals[0] & 0x1F);
}

BYTE UsageIndexOf(const SInstruction& declaration) {
    return declaration.literals[0] >> 16 & 0xF;
}

std::string MnemonicOf(const SInstruction& declaration) {
    return "dcl_" + std::string(kUsages[UsageOf(declaration)]) +
           to_string(UsageIndexOf(declaration));
}

// Keeps the order of the program, which TryVertexShader relies on to pair vertex elements with
// input registers.
std::vector<SInstruction> DeclarationsOf(const SProgram& program, uint32_t type) {
    std::vector<SInstruction> found;
    std::ranges::copy_if(
        program.instructions, std::back_inserter(found), [&](const SInstruction& i) {
            return i.opcode == D3DSIO_DCL && i.destination.type == type;
        });
    return found;
}

// A vertex shader that hands attribute n to input n of the pixel shader, from other registers.
std::string WriteFeeder(const SProgram& program, bool packs) {
    std::string declarations = "dcl_position v15;", moves;
    for (uint32_t i = 0; i < kAttributes; ++i) {
        declarations += "dcl_texcoord" + to_string(i) + " v" + to_string(i) + ";";
        moves += (i < kFirstColour ? "mov oT" : "mov oD") + to_string(i % 8) + ", v" +
                 to_string(i) + ";";
    }
    if (program.version < 0x300)
        return "vs_2_0;" + declarations + moves + "mov oPos, v15";
    // Version 3.0 links the stages by semantic, so the outputs must repeat the declarations of the
    // pixel shader instead of using oT and oD.
    moves.clear();
    uint32_t count = 0;
    for (const SInstruction& input : DeclarationsOf(program, D3DSPR_INPUT)) {
        const uint32_t number = input.destination.number;
        // o0 is taken by the position. When packing, inputs that share a register share an output
        // too, and the numbers are reversed: v0 goes to o10 and v9 to o1. Otherwise each
        // declaration gets the next output from o1 on.
        const std::string output =
            " o" + to_string(packs ? kAttributes - number : ++count) + MaskOf(input.destination);
        declarations += MnemonicOf(input) + output + ";";
        moves += "mov" + output + ", v" + to_string(number) + ";";
    }
    return "vs_3_0; dcl_position o0;" + declarations + moves + "mov o0, v15";
}

// An output of a vertex shader, and how a pixel shader gets at it.
struct SOutput {
    SOperand name;
    std::string declaration, input;
};

// Needs a lane that has already been interpreted, since outputs before 3.0 have no declarations
// and are found by the registers the lane holds.
std::vector<SOutput> OutputsOf(const SProgram& program, const SLane& lane, bool packs) {
    std::vector<SOutput> outputs;
    for (const SInstruction& output : DeclarationsOf(program, D3DSPR_OUTPUT)) {
        const auto first = std::ranges::find(outputs, output.destination.number,
            [](const SOutput& other) { return other.name.number; });
        // When packing, an output reuses the input of the first one in the same register. For
        // o1.xy, o1.zw and o2 the inputs are v0, v0 and v2; without packing they are v0, v1 and
        // v2. The remainder keeps the number below ten, and unpacked neighbours in a batch of four
        // still differ.
        const size_t input = packs ? first - outputs.begin() : outputs.size();
        if (UsageOf(output) != D3DDECLUSAGE_POSITION || UsageIndexOf(output))
            outputs.push_back(
                {output.destination, MnemonicOf(output), "v" + to_string(input % kAttributes)});
    }
    for (const auto& [name, value] : lane.registers) {
        // D3DSPR_TEXCRDOUT and D3DSPR_OUTPUT have the same value, so only the version tells them
        // apart. Without this check the outputs of 3.0 would be listed twice.
        if (program.version == 0x300 ||
            (name.type != D3DSPR_TEXCRDOUT && name.type != D3DSPR_ATTROUT))
            continue;
        outputs.push_back(
            {{}, "dcl", (name.type == D3DSPR_ATTROUT ? "v" : "t") + to_string(name.number)});
        // Assigns just the register part, so the mask remains that of a default operand.
        static_cast<SRegister&>(outputs.back().name) = name;
    }
    return outputs;
}

std::string WriteReader(const SProgram& program, std::span<const SOutput> outputs) {
    std::string text = program.version == 0x300 ? "ps_3_0;" : "ps_2_0;", moves;
    for (size_t i = 0; i < outputs.size(); ++i) {
        const std::string mask = MaskOf(outputs[i].name);
        text += outputs[i].declaration + " " + outputs[i].input + mask + ";";
        // r0 starts from zero so that all four components are defined before the whole register
        // goes to oC, even when the output's mask covers only some of them.
        moves += "mov r0, c0; mov r0" + mask + ", " + outputs[i].input + "; mov oC" + to_string(i) +
                 ", r0;";
    }
    return text + "def c0, 0, 0, 0, 0;" + moves;
}

} // namespace

MeaningTest::MeaningTest() {
    // Faults are reported through this callback and not as exceptions. Try looks at the refusal
    // afterwards to see whether one came.
    kernel.onFault = [this](const std::string& fault) { outcome_.refusal = fault; };
    CChance chance(1);
    for (uint32_t i = 0; i < 256; ++i)
        state.floats.push_back(RandomFloats(chance));
    // For a loop these are the count, the start and the step of aL: the first runs with 0, 1, 2,
    // the second with 3, 2, the third not at all, and the fourth with 1, 3. The remaining
    // registers run once.
    state.integers = {{3, 0, 1, 0}, {2, 3, -1, 0}, {0, 1, 1, 0}, {2, 1, 2, 0}};
    state.integers.resize(16, {1, 0, 0, 0});
    for (uint32_t i = 0; i < 16; ++i) {
        state.booleans.push_back(i % 2 == 0);
        state.textures[i] = {static_cast<ETexture>(std::max(i % 4, 1u) - 1), i % 4 != 0};
    }
    for (uint32_t i = 0; i < 8; ++i) {
        state.bumpMatrices[i] = RandomFloats(chance);
        state.luminanceScales[i] = 0.25f + i / 16.0f;
        state.luminanceOffsets[i] = 0.25f - i / 32.0f;
    }
}

// Takes effect at the next Try. CreateResources has made both variants of each kind, so SetState
// merely binds the other one.
void MeaningTest::UseTexturesWithoutLevels() {
    for (STexture& texture : state.textures)
        texture.hasLevels = false;
}

// Also called by Try after a refusal, so it must replace all resources of the former device.
void MeaningTest::SetUp() {
    Reopen();
    CreateResources();
}

sim::SResource* MeaningTest::CreateTexture(const STexture& texture) {
    constexpr D3DDDIFORMAT kFormat = D3DDDIFMT_A32B32G32R32F;
    constexpr uint32_t kFull = STexture::kSide;
    const bool isCube = texture.kind == ETexture::Cube, isVolume = texture.kind == ETexture::Volume;
    const uint32_t levels = texture.Levels();
    sim::SResource* resource =
        isCube     ? device->CreateCubeTexture(kFull, levels, kFormat)
        : isVolume ? device->CreateVolumeTexture(kFull, kFull, kFull, levels, kFormat)
                   : device->CreateTexture(kFull, kFull, levels, kFormat);
    for (uint32_t subresource = 0; subresource < resource->subresources.size(); ++subresource) {
        const uint32_t level = subresource % levels, side = kFull >> level;
        std::vector<Float4> texels;
        // Subresources run through the levels of one face before the next: with 3 levels, number 7
        // is level 1 of face 2. The last coordinate is the slice in a volume and the face in a
        // cube, as the other term of the sum is then zero.
        for (uint32_t i = 0; i < side * side * (isVolume ? side : 1); ++i)
            texels.push_back(texture.Texel(
                level, i % side, i / side % side, i / side / side + subresource / levels));
        device->Write(resource, texels, subresource);
    }
    return resource;
}

void MeaningTest::CreateResources() {
    for (uint32_t i = 0; i < 4; ++i)
        targets_[i] = device->CreateRenderTarget(kWidth, kHeight, D3DDDIFMT_A32B32G32R32F);
    for (uint32_t i = 0; i < 6; ++i)
        textures_[i / 2][i % 2] = CreateTexture({static_cast<ETexture>(i / 2), i % 2 != 0});
    depths_ = device->CreateDepthStencil(kWidth, kHeight);
    lockableDepths_ = device->CreateResource({.format = D3DDDIFMT_D32F_LOCKABLE,
        .width = kWidth,
        .height = kHeight,
        .pool = D3DDDIPOOL_SYSTEMMEM});
    device->SetDepthStencil(depths_);
    // Drawn depths must replace the cleared 0.75 whatever they are; a test that rejected some
    // would leave pixels looking killed.
    device->SetRenderState(D3DRS_ZFUNC, D3DCMP_ALWAYS);
}

void MeaningTest::SetState(bool isForPixels) {
    if (isForPixels) {
        // Pixel shaders have 224 float registers, fewer than the 256 that the state holds for
        // vertex shaders.
        device->SetPixelShaderConstantF(0, {state.floats.begin(), state.floats.begin() + 224});
        device->SetPixelShaderConstantI(0, state.integers);
        device->SetPixelShaderConstantB(0, state.booleans);
    } else {
        device->SetVertexShaderConstantF(0, state.floats);
        device->SetVertexShaderConstantI(0, state.integers);
        device->SetVertexShaderConstantB(0, state.booleans);
    }
    for (uint32_t i = 0; i < (isForPixels ? 16 : 4); ++i) {
        const uint32_t sampler = isForPixels ? i : D3DVERTEXTEXTURESAMPLER0 + i;
        device->SetTexture(sampler,
            textures_[static_cast<size_t>(state.textures[i].kind)][state.textures[i].hasLevels]);
        device->SetTextureStageState(sampler, D3DTSS_MIPFILTER, D3DDDITEXF_POINT);
        if (isForPixels && hasColourKeys)
            device->SetTextureStageState(sampler, D3DTSS_TEXTURECOLORKEYVAL, kMissingColour);
    }
    device->SetRenderState(D3DRS_COLORKEYENABLE, hasColourKeys);
    for (uint32_t stage = 0; stage < 8; ++stage) {
        // Stage states are integers, so a float is passed as its bit pattern.
        const auto set = [&](UINT which, float value) {
            device->SetTextureStageState(stage, which, std::bit_cast<UINT>(value));
        };
        for (uint32_t i = 0; i < 4; ++i)
            set(D3DTSS_BUMPENVMAT00 + i, state.bumpMatrices[stage][i]);
        set(D3DTSS_BUMPENVLSCALE, state.luminanceScales[stage]);
        set(D3DTSS_BUMPENVLOFFSET, state.luminanceOffsets[stage]);
        device->SetTextureStageState(
            stage, D3DTSS_TEXTURETRANSFORMFLAGS, state.areStagesProjected ? D3DTTFF_PROJECTED : 0);
    }
}

// The handles are kept so that Try can delete them after the draw, whether or not it succeeded.
void MeaningTest::UseShader(const std::vector<uint32_t>& tokens) {
    if (SProgram(tokens).isPixelShader)
        device->SetPixelShader(pixelShaders_.emplace_back(device->CreatePixelShader(tokens)));
    else
        device->SetVertexShader(vertexShaders_.emplace_back(device->CreateVertexShader(tokens)));
}

// Unbinds the targets from count on, so that none left from an earlier draw stays bound, then
// clears to the values that killed pixels are expected to keep.
void MeaningTest::ClearTargets(uint32_t count) {
    for (uint32_t i = 0; i < targets_.size(); ++i)
        device->SetRenderTarget(i, i < count ? targets_[i] : nullptr);
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kUntouched, kUntouchedDepth);
}

// Counts the value even after a difference was found, but keeps only the first difference. A value
// is sharp if its range is at most a hundredth of its magnitude, or 0.01 for magnitudes below 1.
// Nine digits are enough to tell any two floats apart.
void MeaningTest::Compare(const std::string& what, uint32_t lane, float actual, SValue meant) {
    ++outcome_.values;
    outcome_.sharpValues += meant.high - meant.low <= 0.01 * std::max(meant.Magnitude(), 1.0);
    if (Widen(meant, kFullPrecision).Admits(actual) || !outcome_.difference.empty())
        return;
    std::ostringstream text;
    text.precision(9);
    text << what << " of lane " << lane << " is " << actual << ", not " << meant.low;
    if (!meant.IsExact())
        text << " to " << meant.high;
    outcome_.difference = text.str();
}

void MeaningTest::Interpret(const SProgram& program, Lanes& lanes) {
    shader_model::Interpret(program, state, lanes);
    for (const SLane& lane : lanes)
        outcome_.doubts += lane.undefinedResults + lane.isLost;
}

void MeaningTest::TryVertexShader(const std::vector<uint32_t>& tokens) {
    const SProgram program(tokens);
    const std::vector<SInstruction> inputs = DeclarationsOf(program, D3DSPR_INPUT);
    std::vector<sim::SElement> elements;
    for (const SInstruction& input : inputs)
        elements.push_back({D3DDECLTYPE_FLOAT4, UsageOf(input), UsageIndexOf(input)});
    Lanes lanes(kVertices);
    std::vector<std::array<Float4, 16>> vertices(kVertices);
    for (uint32_t lane = 0; lane < kVertices; ++lane) {
        for (size_t i = 0; i < inputs.size(); ++i) {
            const uint32_t number = inputs[i].destination.number;
            // With register numbers below 16 no two inputs of any lanes share a seed.
            CChance chance(16 * lane + number);
            // Stored by order of declaration, as the elements are, while the lane is keyed by
            // register. v0 puts vertex 12 at column 4 of row 1, which is pixel 12, so results are
            // read back by lane without PixelOf.
            vertices[lane][i] =
                number ? RandomFloats(chance) : PositionOf(lane % kWidth, lane / kWidth);
            lanes[lane].registers[inputs[i].destination] = Exactly(vertices[lane][i]);
        }
    }
    Interpret(program, lanes);

    UseShader(tokens);
    device->SetVertexFormat(elements);
    const std::vector<SOutput> all = OutputsOf(program, lanes[0], packsBothEnds);
    // There are four targets, so ten outputs take three draws, of 4, 4 and 2, each with its own
    // reader.
    for (size_t first = 0; first < all.size(); first += targets_.size()) {
        const auto outputs =
            std::span(all).subspan(first, std::min(all.size() - first, targets_.size()));
        UseShader(Assemble(WriteReader(program, outputs)));
        ClearTargets(outputs.size());
        device->DrawPrimitiveUP(D3DPT_POINTLIST, kVertices, vertices);
        for (size_t i = 0; i < outputs.size(); ++i) {
            const SOperand& name = outputs[i].name;
            const bool isColour = name.type == D3DSPR_ATTROUT;
            const bool isClamped = isColour && program.version <= 0x200; // as the driver has it
            const std::vector<Float4> pixels = device->Read<Float4>(targets_[i]);
            for (uint32_t lane = 0; lane < kVertices; ++lane) {
                for (uint32_t c = 0; c < 4; ++c) {
                    const SValue meant =
                        lanes[lane].isLost ? SValue() : lanes[lane].registers[name][c];
                    if (name.mask >> c & 1) {
                        Compare((isColour ? "oD" : "output ") + to_string(name.number) + "." +
                                    "xyzw"[c],
                            lane, pixels[lane][c], isClamped ? Clamp(meant, 0, 1) : meant);
                    }
                }
            }
        }
    }
}

void MeaningTest::TryPixelShader(const std::vector<uint32_t>& tokens) {
    const SProgram program(tokens);
    Lanes lanes(kWidth * kHeight);
    for (uint32_t lane = 0; lane < lanes.size(); ++lane) {
        const int x = PixelOf(lane) % kWidth, y = PixelOf(lane) / kWidth;
        for (uint32_t i = 0; i < kAttributes; ++i) {
            const SRegister name =
                program.version == 0x300
                    ? SRegister{D3DSPR_INPUT, i}
                    : SRegister{i < kFirstColour ? D3DSPR_TEXTURE : D3DSPR_INPUT, i % 8};
            lanes[lane].registers[name] = Exactly(AttributeAt(i, x, y));
        }
        // The face is known only to be positive, hence the huge range: a shader may rely on its
        // sign but not on its size.
        lanes[lane].registers[{D3DSPR_MISCTYPE, D3DSMO_POSITION}] = {x, y};
        lanes[lane].registers[{D3DSPR_MISCTYPE, D3DSMO_FACE}].fill({1e-30, 1e30});
    }
    Interpret(program, lanes);

    std::vector<sim::SElement> elements;
    std::array<std::array<Float4, kAttributes + 1>, 4> corners;
    for (BYTE i = 0; i <= kAttributes; ++i) {
        const bool isPosition = i == kAttributes;
        // The position comes last, as element 10, and the remainder turns its usage index into 0.
        elements.push_back({D3DDECLTYPE_FLOAT4,
            isPosition ? D3DDECLUSAGE_POSITION : D3DDECLUSAGE_TEXCOORD, BYTE(i % kAttributes)});
        for (uint32_t corner = 0; corner < 4; ++corner) {
            const int x = corner % 2 * kWidth, y = corner / 2 * kHeight;
            corners[corner][i] = isPosition ? PositionOf(x, y) : AttributeAt(i, x, y);
        }
    }
    uint32_t targetCount = 1;
    // Counts the colours that lane 0 holds without a gap, and at least one. This must come before
    // the comparison, where indexing the registers would add missing ones.
    while (lanes[0].registers.contains({D3DSPR_COLOROUT, targetCount}))
        ++targetCount;
    UseShader(Assemble(WriteFeeder(program, packsBothEnds)));
    UseShader(tokens);
    device->SetVertexFormat(elements);
    ClearTargets(targetCount);
    device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners);

    const auto result = [&](uint32_t lane, SValue ifDrawn, float ifKilled) {
        // A lost lane comes first, since whether it was killed is not known either.
        return lanes[lane].isLost ? SValue() : lanes[lane].isKilled ? ifKilled : ifDrawn;
    };
    for (uint32_t i = 0; i < targetCount; ++i) {
        const std::vector<Float4> pixels = device->Read<Float4>(targets_[i]);
        for (uint32_t lane = 0; lane < lanes.size(); ++lane) {
            for (uint32_t c = 0; c < 4; ++c) {
                Compare("oC" + to_string(i) + "." + "xyzw"[c], lane, pixels[PixelOf(lane)][c],
                    result(lane, lanes[lane].registers[{D3DSPR_COLOROUT, i}][c], kUntouchedValue));
            }
        }
    }
    // The depth buffer is read by way of a lockable copy in system memory.
    device->Blt(depths_, lockableDepths_);
    const std::vector<float> depths = device->Read<float>(lockableDepths_);
    for (uint32_t lane = 0; lane < lanes.size(); ++lane) {
        const auto depth = lanes[lane].registers.find({D3DSPR_DEPTHOUT, 0});
        const SValue meant =
            depth == lanes[lane].registers.end() ? 0.5 : Clamp(depth->second[0], 0, 1);
        Compare("the depth", lane, depths[PixelOf(lane)],
            Widen(result(lane, meant, kUntouchedDepth), 0, 0x1p-23));
    }
}

MeaningTest::SOutcome MeaningTest::Try(std::string_view text) {
    outcome_ = {};
    const std::vector<uint32_t> tokens = Assemble(text);
    try {
        const bool isPixelShader = SProgram(tokens).isPixelShader;
        SetState(isPixelShader);
        isPixelShader ? TryPixelShader(tokens) : TryVertexShader(tokens);
    } catch (const sim::CCallFailed& failure) {
        // Appends, so that a fault reported just before the call failed is kept.
        outcome_.refusal += failure.what();
    }
    for (const HANDLE shader : std::exchange(vertexShaders_, {}))
        device->DeleteVertexShader(shader);
    for (const HANDLE shader : std::exchange(pixelShaders_, {}))
        device->DeletePixelShader(shader);
    // Copied after the shaders are deleted, so that a fault from that still counts, and before
    // SetUp, whose own faults would overwrite it.
    const SOutcome outcome = outcome_;
    if (!outcome.refusal.empty())
        SetUp();
    return outcome;
}

void MeaningTest::ExpectMeaning(std::string_view text) {
    const SOutcome outcome = Try(text);
    if (!outcome.refusal.empty() || !outcome.difference.empty())
        ADD_FAILURE() << text << "\n" << outcome.refusal << outcome.difference;
    else if (2 * outcome.sharpValues <= outcome.values)
        ADD_FAILURE() << text << "\ntells only " << outcome.sharpValues << " of " << outcome.values
                      << " values";
}
