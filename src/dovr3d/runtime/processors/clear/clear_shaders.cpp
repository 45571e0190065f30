/*
 * Writes the clear processor's pixel and geometry shaders in IL and binds them. Bind looks up the
 * slot of the kind it is asked for. If the slot is empty, Make creates a shader, has a writer
 * class emit its body and stores the handle that the state processor gives back. The geometry
 * shaders turn one incoming rectangle into one for each target slice and hand register 1 on, which
 * the pixel shaders read as a colour or as a place in the source. Handles stay in their slots
 * until the destructor gives them back.
 */
#include "dovr3d/runtime/processors/clear/clear_shaders.h"

#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/shaders/geometry_shader.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace Dovr3D {
namespace {

using enum EShaderOpcode;
using IL::Input;
using IL::Output;
using IL::Temporary;

constexpr uint32_t kAll = IL::Mask("xyzw"), kX = IL::Mask("x");

class CPixelShaderWriter {
public:
    explicit CPixelShaderWriter(CPixelShader& shader) : shader_(shader), il_(shader) {}

    uint32_t Write(EClearPixelShader kind) {
        using enum EClearPixelShader;
        using enum EResourceDimension;
        // Both depth kinds output a single channel with the Depth usage. Their bodies are
        // otherwise those of the colour copies and share the cases below.
        const bool writesDepth = kind == CopyToDepth || kind == CopyFirstSampleToDepth;
        shader_.DeclareOutput(0, writesDepth ? EShaderUsage::Depth : EShaderUsage::RenderTarget, 0,
            writesDepth ? kX : kAll);
        const IL::SOperand result = Output(0).Write(writesDepth ? kX : kAll);
        switch (kind) {
        case Color:
            WriteColor(EPixelShaderKind::Ordinary);
            break;
        case ReplicatedColor:
            WriteColor(EPixelShaderKind::ReplicatedColor);
            break;
        case FastClear:
            shader_.GetInfo().kind = EPixelShaderKind::FastClear;
            // The output is all one bits, and register 1 is not even declared, so a colour in the
            // vertices has no effect here.
            il_.Emit(Move, result, IL::Integer(~0u));
            break;
        case CopyLine:
        case CopyPlane:
        case CopyToDepth:
            il_.Emit(Load, result, FindTexel(kind == CopyLine ? Texture1DArray : Texture2DArray),
                IL::Resource(0));
            break;
        case CopyEachSample:
            // The index of the target's sample picks the sample to load, so source and target must
            // have equally many. CopySurface and CopyMultisampledRectangle compare the counts
            // before they choose this kind.
            shader_.DeclareInput(2, EShaderUsage::SampleIndex, 0, kX, EInterpolationMode::Constant);
            il_.Emit(LoadMultisampled, result, FindTexel(Texture2DArray), IL::Resource(0),
                Input(2)["x"]);
            break;
        case CopyFirstSample:
        case CopyFirstSampleToDepth:
            il_.Emit(LoadMultisampled, result, FindTexel(Texture2DArray), IL::Resource(0),
                IL::Integer(0));
            break;
        case Resolve2:
        case Resolve4:
        case Resolve8:
            WriteResolve(kind == Resolve2 ? 2 : kind == Resolve4 ? 4 : 8);
            break;
        case SamplePlane:
        case SampleCube:
            DeclareSource(kind == SampleCube ? TextureCube : Texture2DArray);
            shader_.DeclareSampler(0);
            il_.Emit(Sample, result, Input(1), IL::Resource(0), IL::Sampler(0));
            break;
        default:
            // The stencil kinds still rely on output 0 being declared above and on Finish below;
            // the callee adds the rest.
            WriteStencilShader(kind, shader_, il_);
        }
        return il_.Finish();
    }

private:
    void WriteColor(EPixelShaderKind kind) {
        shader_.GetInfo().kind = kind;
        // Constant interpolation hands the colour on with its bits untouched. That matters for
        // integer formats, whose values travel as floats with the same bits.
        shader_.DeclareInput(1, EShaderUsage::PrimaryColor, 0, kAll, EInterpolationMode::Constant);
        il_.Emit(Move, Output(0), Input(1));
    }

    void WriteResolve(uint32_t sampleCount) {
        const IL::SOperand texel = FindTexel(EResourceDimension::Texture2DArray);
        const IL::SOperand sample = Temporary(1), sum = Temporary(2);
        il_.Emit(Move, sum, IL::Float(0));
        // This loop runs while the shader is written, so the shader itself has no loop but one
        // load and one addition per sample. With four samples each weighs 0.25, so samples of 0,
        // 0, 1 and 1 give 0.5.
        for (uint32_t index = 0; index < sampleCount; ++index) {
            il_.Emit(LoadMultisampled, sample, texel, IL::Resource(0), IL::Integer(index));
            il_.Emit(MultiplyAdd, sum, sample, IL::Float(1.0f / sampleCount), sum);
        }
        il_.Emit(Move, Output(0), sum);
    }

    void DeclareSource(EResourceDimension dimension) {
        shader_.DeclareInput(
            1, EShaderUsage::TextureCoordinate, 0, kAll, EInterpolationMode::Linear);
        shader_.DeclareResource(0, dimension, EResourceReturnKind::Typed);
    }

    IL::SOperand FindTexel(EResourceDimension dimension) {
        DeclareSource(dimension);
        // Interpolated places lie at the middle of a texel, and the conversion cuts off the
        // fraction: 10.5 becomes texel 10. The result stays in temporary 0, which WriteResolve
        // therefore leaves alone.
        il_.Emit(FloatToSigned, Temporary(0), Input(1));
        return Temporary(0);
    }

    CPixelShader& shader_;
    CILBuilder<CPixelShader> il_;
};

class CGeometryShaderWriter {
public:
    CGeometryShaderWriter(CGeometryShader& shader, EClearGeometryShader kind)
        : shader_(shader), kind_(kind), il_(shader) {}

    uint32_t Write(uint32_t maxOutputVertices) {
        const bool isCube = kind_ == EClearGeometryShader::Cube;
        // The cube shader has a fixed size of 6 faces with 3 vertices, 18 in all, and ignores the
        // limit that is passed in.
        Declare(isCube ? 3 * std::size(kCubeFaceCorners) : maxOutputVertices);
        if (isCube) {
            for (uint32_t face = 0; face < std::size(kCubeFaceCorners); ++face)
                EmitRectangle(IL::Integer(face), face);

        } else {
            // The test comes after the rectangle, so the last slice is included and at least one
            // rectangle is written: 2 and 4 give slices 2, 3 and 4, and 5 ends the loop. Nothing
            // here compares the number of slices with the declared vertex limit, so a draw must
            // ask for no more than GetSlicesPerDraw, which is 10 for a limit of 30.
            const IL::SOperand slice = Temporary(0)["x"].Write(kX);
            il_.Emit(Move, slice, Input(2).OfVertex(0)["x"]);
            il_.Emit(Loop);
            EmitRectangle(slice);
            il_.Emit(SignedAdd, slice, slice, IL::Integer(1));
            il_.Emit(IL::Comparing(IfUnsignedCompare, EComparison::Greater), slice,
                Input(3).OfVertex(0)["x"]);
            il_.Emit(Break);
            il_.Emit(EndIf);
            il_.Emit(EndLoop);
        }
        return il_.Finish();
    }

private:
    void Declare(uint32_t maxOutputVertices) {
        constexpr uint32_t kRectangleInput = 6;
        SGeometryShaderInfo& info = shader_.GetInfo();
        info.inputPrimitive = kRectangleInput;
        info.outputTopology = static_cast<uint32_t>(EPrimitiveTopology::RectangleList);
        info.maxOutputVertexCount = maxOutputVertices;

        // The usage has to agree with what the pixel shader declares for its input 1: PrimaryColor
        // in WriteColor, TextureCoordinate in DeclareSource.
        const EShaderUsage second = kind_ == EClearGeometryShader::LayeredClear
                                        ? EShaderUsage::PrimaryColor
                                        : EShaderUsage::TextureCoordinate;
        shader_.DeclareInput(0, EShaderUsage::Position, kAll);
        shader_.DeclareInput(1, second, kAll);
        shader_.DeclareInput(2, EShaderUsage::Unknown, kX);
        shader_.DeclareInput(3, EShaderUsage::Unknown, kX);
        shader_.DeclareOutput(0, EShaderUsage::Position, 0, kAll);
        shader_.DeclareOutput(1, second, 0, kAll);
        shader_.DeclareOutput(2, EShaderUsage::RenderTargetSlice, 0, kX);
    }

    // Writes every output anew for each vertex: an emit leaves none of them valid.
    void EmitRectangle(const IL::SOperand& slice, uint32_t face = 0) {
        for (uint32_t vertex = 0; vertex < 3; ++vertex) {
            il_.Emit(Move, Output(0), Input(0).OfVertex(vertex));
            il_.Emit(Move, Output(1), Input(1).OfVertex(vertex));
            il_.Emit(Move, Output(2).Write(kX), slice);
            if (kind_ == EClearGeometryShader::LayeredLineCopy) {
                // An array of lines takes its slice in y, an array of planes in z. The slice is
                // written as a float because FindTexel turns the whole place back into integers,
                // and after the move above, which would overwrite it.
                il_.Emit(SignedToFloat, Output(1).Write("y"), slice);
            } else if (kind_ == EClearGeometryShader::LayeredPlaneCopy) {
                il_.Emit(SignedToFloat, Output(1).Write("z"), slice);
            } else if (kind_ == EClearGeometryShader::Cube) {
                const auto& [x, y, z] = kCubeFaceCorners[face][vertex];
                il_.Emit(Move, Output(1).Write("xyz"), IL::Float(x, y, z, 1));
            }
            il_.Emit(Emit);
        }
        // Ends the strip, so that the next slice's rectangle does not continue from these
        // vertices.
        il_.Emit(Cut);
    }

    CGeometryShader& shader_;
    const EClearGeometryShader kind_;
    CILBuilder<CGeometryShader> il_;
};

// `write` fills a new shader, and `create` makes the state processor's handle of it.
template <class Shader, class Write, class Create>
uint32_t Make(Shader*& handle, uint32_t level, Write write, Create create) {
    if (handle)
        return kSuccess;
    Shader* shader = nullptr;
    uint32_t result = Shader::Create(level, shader);
    if (Succeeded(result))
        result = write(*shader);
    // A missing handle counts as lack of memory. The slot then stays null, which is what makes the
    // next Bind try again.
    if (Succeeded(result) && !(handle = create(*shader)))
        result = kOutOfMemory;
    SafeRelease(shader);
    return result;
}

} // namespace

// Slots of kinds that were not asked for are still null and are handed over as well. The state
// processor must outlive this object.
CClearShaders::~CClearShaders() {
    for (CGeometryShader* shader : geometryShaders_)
        state_.DestroyGeometryShader(shader);
    for (CPixelShader* shader : pixelShaders_)
        state_.DestroyPixelShader(shader);
}

uint32_t CClearShaders::Bind(EClearPixelShader kind) {
    CPixelShader*& handle = pixelShaders_[static_cast<uint32_t>(kind)];
    const uint32_t result = Make(
        handle, state_.GetCapabilities().shaderLevel,
        [&](CPixelShader& shader) { return CPixelShaderWriter(shader).Write(kind); },
        [&](CPixelShader& shader) { return state_.CreatePixelShader(shader); });
    // After a failure this binds null, so the caller has to check the result before it draws.
    state_.SetPixelShader(handle);
    return result;
}

uint32_t CClearShaders::Bind(EClearGeometryShader kind) {
    CGeometryShader*& handle = geometryShaders_[static_cast<uint32_t>(kind)];
    const uint32_t result = Make(
        handle, state_.GetCapabilities().shaderLevel,
        [&](CGeometryShader& shader) {
            return CGeometryShaderWriter(shader, kind).Write(maxOutputVertices_);
        },
        [&](CGeometryShader& shader) { return state_.CreateGeometryShader(shader); });
    state_.SetGeometryShader(handle);
    return result;
}

} // namespace Dovr3D
