// A context whose state processor is ready to draw: a textured triangle into a target of 64 x 64
// with depth. Nothing runs; tests read the commands and the heaps.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <optional>
#include <vector>

#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/processors/primitive_processor.h"
#include "dovr3d/runtime/resources/private_resource.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "simulator/gpu/pipeline_state.h"
#include "support/host_device.h"
#include "support/il_text/shader.h"

class PipelineTest : public ContextTest {
protected:
    using Words = std::vector<uint32_t>;
    using EStage = Dovr3D::EShaderStage;
    using EFormat = Dovr3D::ESurfaceFormat;

    static constexpr uint32_t kSide = 64;
    static constexpr std::string_view kVertexShader = R"(
        dcl v0, position0
        dcl v1, texcoord0
        dcl o0, position0
        dcl o1, texcoord0
        mov o0, v0
        mov o1, v1
        end)";
    static constexpr std::string_view kPixelShader = R"(
        dcl v0, texcoord0, linear
        dcl t0, 2d
        dcl s0
        dcl o0, color0
        sample o0, v0, t0, s0
        end)";

    void SetUp() override { Reopen(); }
    ~PipelineTest() override { ReleaseObjects(); }

    // After flags of the adapter were set.
    void Reopen(const Dovr3D::SContextOptions& options = {}) {
        using namespace Dovr3D;
        ReleaseObjects();
        Open(options);
        state = &CVorn6PrivateStateProcessor::Of(*context);
        state->SetVertexShader(vertexShader = MakeVertexShader(kVertexShader));
        state->SetPixelShader(pixelShader = MakePixelShader(kPixelShader));
        state->SetRenderTarget(target = MakeView(ResourceUsage::kRenderTarget), 0);
        state->SetDepthStencilView(depth = MakeView(ResourceUsage::kDepthBuffer, EFormat::D24S8));
        state->SetStageTexture(texture = MakeView(ResourceUsage::kShaderRead), EStage::Pixel, 0);
        state->SetSamplerState(MakeSampler({}), EStage::Pixel, 0);
        state->SetVertexBufferResource(
            0, vertices = MakeBuffer(4096, ResourceUsage::kVertexBuffer));
        state->SetVertexBufferStride(0, 24);
        state->SetVertexElement(
            0, {EShaderUsage::Position, 0, EFormat::R32G32B32A32Float, 0, 0, true});
        state->SetVertexElement(
            1, {EShaderUsage::TextureCoordinate, 0, EFormat::R32G32Float, 0, 16, true});
        state->SetViewport(0, 0, 0, kSide, kSide, 0, 1);
        state->SetPrimitiveTopology(EPrimitiveTopology::TriangleList);
    }

    // ---- Objects, which the fixture destroys

    template <class Shader>
    il_text::CShaderPtr<Shader> Parse(std::string_view text) {
        return il_text::MakeShader<Shader>(text, state->GetCapabilities().shaderLevel);
    }
    Dovr3D::CVertexShader* MakeVertexShader(std::string_view text) {
        auto* shader = state->CreateVertexShader(*Parse<Dovr3D::CVertexShader>(text));
        return Keep(shader, [=, this] { state->DestroyVertexShader(shader); });
    }
    Dovr3D::CPixelShader* MakePixelShader(std::string_view text) {
        auto* shader = state->CreatePixelShader(*Parse<Dovr3D::CPixelShader>(text));
        return Keep(shader, [=, this] { state->DestroyPixelShader(shader); });
    }

    Dovr3D::CSurfaceState* MakeView(uint32_t usage, EFormat format = EFormat::B8G8R8A8Unorm,
        uint32_t side = kSide, uint32_t sampleCount = 1) {
        using namespace Dovr3D;
        CPrivate2DResource* surface = nullptr;
        CPrivate2DResource::Create(device,
            {.width = side,
                .height = side,
                .sampleCount = sampleCount,
                .bitsPerElement = GetBitsPerElement(format),
                .usageFlags = usage,
                .tileMode = ETileMode::Y},
            surface);
        CSurface2DState* view = nullptr;
        CSurface2DState::Create({.format = format, .width = side, .height = side}, surface, view);
        SafeRelease(surface);
        return Adopt(view);
    }
    // Takes over the reference.
    Dovr3D::CSurfaceState* Adopt(Dovr3D::CSurfaceState* view) {
        Dovr3D::CSurfaceState* handle = state->CreateSurfaceState(*view);
        Dovr3D::SafeRelease(view);
        return Keep(handle, [=, this] { state->DestroySurfaceState(handle); });
    }

    Dovr3D::CPrivateResource* MakeBuffer(uint32_t size, uint32_t usage) {
        Dovr3D::CPrivateResource* buffer = nullptr;
        Dovr3D::CPrivateResource::Create(
            device, Dovr3D::EPrivateBufferKind::Vertices, size, usage, buffer);
        return Keep(buffer, [buffer]() mutable { Dovr3D::SafeRelease(buffer); });
    }

    Dovr3D::CSamplerState* MakeSampler(const Dovr3D::SSamplerDescription& description) {
        Dovr3D::CSamplerState* sampler = nullptr;
        Dovr3D::CSamplerState::Create(description, sampler);
        Dovr3D::CSamplerState* handle = state->CreateSamplerState(*sampler);
        Dovr3D::SafeRelease(sampler);
        return Keep(handle, [=, this] { state->DestroySamplerState(handle); });
    }

    template <class Object>
    Object* Keep(Object* object, std::function<void()> release) {
        if (!object)
            throw std::runtime_error("the state processor refuses the object");
        releases_.push_back(std::move(release));
        return object;
    }

    // ---- Drawing

    // As a client does: it repeats what a full heap or batch has cut short.
    uint32_t Validate() {
        using namespace Dovr3D;
        uint32_t result = 0;
        for (int attempt = 0; attempt < 4; ++attempt) {
            context->GetCommandTransport()->AcquireCommandBuffer();
            result = state->ValidateState();
            if (result & kOutOfBatchSpace)
                Flush();
            else if (!(result & kHeapFull))
                break;
        }
        return result;
    }

    // The state's commands, which must be no longer than was announced.
    Words Emit(bool isFull = false) {
        for (int attempt = 0; attempt < 2; ++attempt, Flush()) {
            EXPECT_EQ(Validate(), Dovr3D::kSuccess);
            state->DropUnchangedDirtyBlocks();
            const uint32_t size = isFull ? state->GetFullStateSize() : state->GetStateSize();
            uint8_t* cursor = nullptr;
            if (!Dovr3D::Succeeded(context->GetCommandTransport()->ReserveSpace(size, cursor)))
                continue;
            const auto* start = reinterpret_cast<const uint32_t*>(cursor);
            EXPECT_TRUE(isFull ? state->EmitFullState(cursor) : state->EmitState(cursor));
            const Words words(start, reinterpret_cast<const uint32_t*>(cursor));
            EXPECT_LE(words.size() * 4, size);
            context->GetCommandTransport()->ReleaseSpace(size - words.size() * 4);
            gpu.Read(words);
            batch.insert(batch.end(), words.begin(), words.end());
            return words;
        }
        ADD_FAILURE() << "the state does not fit an empty batch";
        return {};
    }

    void Flush() {
        context->GetCommandTransport()->Flush();
        batch.clear();
    }

    // What `write` puts behind the state, in no more than so many bytes.
    template <class Write>
    Words Append(uint32_t size, Write write) {
        uint8_t* start = nullptr;
        EXPECT_EQ(context->GetCommandTransport()->ReserveSpace(size, start), Dovr3D::kSuccess);
        uint8_t* cursor = start;
        write(cursor);
        EXPECT_LE(cursor - start, size);
        std::fill(cursor, start + size, 0);
        context->GetCommandTransport()->ReleaseSpace();
        return {reinterpret_cast<uint32_t*>(start), reinterpret_cast<uint32_t*>(cursor)};
    }

    // ---- Reading

    // The commands of one kind, as the kernel-mode driver leaves them.
    std::vector<Words> FindAll(const Words& words, sim::ECommand kind) const {
        std::vector<Words> found;
        for (const sim::SCommand& command : sim::ReadCommands(words, GetParam()).commands) {
            if (command.kind == kind)
                found.push_back(command.words);
        }
        return found;
    }

    // What was sent last, as the record of that command.
    template <class Record>
    Record Sent(sim::ECommand kind, Record record = {}, uint32_t index = 0) const {
        const Words& words = gpu.Get(kind, index);
        std::copy_n(
            words.begin(), std::min<size_t>(words.size(), Record::kWordCount), record.words);
        return record;
    }

    std::vector<sim::ECommand> KindsOf(const Words& words) const {
        std::vector<sim::ECommand> kinds;
        for (const sim::SCommand& command : sim::ReadCommands(words, GetParam()).commands) {
            if (!command.IsRecord())
                kinds.push_back(command.kind);
        }
        return kinds;
    }

    Words ReadHeap(Dovr3D::EStatePool pool, uint32_t offset, uint32_t bytes) const {
        const auto* start = reinterpret_cast<const uint32_t*>(
            state->GetCache().GetMemoryManager().GetHeap(pool)->GetCpuPointer() + offset);
        return {start, start + bytes / 4};
    }

    // Where the stage's pointer of one of the two kinds points.
    uint32_t GetSamplerOffset(EStage stage) const {
        const auto& image = state->GetRecord().image;
        return GetPointer(image.vorn6.samplerPointers, image.vorn7.samplerPointers, stage);
    }
    uint32_t GetTableOffset(EStage stage) const {
        const auto& image = state->GetRecord().image;
        return GetPointer(
            image.vorn6.bindingTablePointers, image.vorn7.bindingTablePointers, stage);
    }

    // The surfaces that the stage's table names, as the kernel-mode driver leaves them in this
    // batch. An entry that names none is empty.
    std::vector<std::optional<V6HDL::SurfaceState>> ReadTable(EStage stage, uint32_t count) const {
        const std::vector<uint8_t> area = sim::ReadCommands(batch, GetParam()).localArea;
        std::vector<std::optional<V6HDL::SurfaceState>> surfaces(count);
        for (uint32_t entry = 0; entry < count; ++entry) {
            uint32_t offset = 0;
            std::memcpy(&offset, &area.at(GetTableOffset(stage) + 4 * entry), sizeof offset);
            if (offset)
                std::memcpy(
                    surfaces[entry].emplace().words, &area.at(offset), V6HDL::SurfaceState::kBytes);
        }
        return surfaces;
    }

    Words ReadPushConstants(EStage stage) const {
        const auto& record = state->GetRecord();
        const auto index = static_cast<uint32_t>(stage);
        const uint32_t offset = IsVorn6() ? record.image.vorn6.pushConstants[index].Get(
                                                V6HDL::Vorn6::PushConstants::Start(0))
                                          : record.image.vorn7.pushConstants[index].Get(
                                                V6HDL::Vorn7::PushConstants::Start(0));
        return ReadHeap(
            Dovr3D::EStatePool::Dynamic, offset, 32 * record.Stage(stage).pushConstantLength);
    }

    bool IsVorn6() const { return GetParam() == Dovr3D::kGeneration6; }

    Dovr3D::CVorn6PrivateStateProcessor* state = nullptr;
    Dovr3D::CVertexShader* vertexShader = nullptr;
    Dovr3D::CPixelShader* pixelShader = nullptr;
    Dovr3D::CSurfaceState* target = nullptr;
    Dovr3D::CSurfaceState* depth = nullptr;
    Dovr3D::CSurfaceState* texture = nullptr;
    Dovr3D::CResource* vertices = nullptr;
    // After all that Emit has written; and its words in this batch.
    sim::CPipelineState gpu{GetParam()};
    Words batch;

private:
    template <class Vorn6, class Vorn7>
    uint32_t GetPointer(const Vorn6& together, const Vorn7& apart, EStage stage) const {
        const auto index = static_cast<uint32_t>(stage);
        return IsVorn6() ? together.Get(Vorn6::kStages[index].offset)
                         : apart[index].Get(Vorn7::value_type::kOffset);
    }

    void ReleaseObjects() {
        for (uint32_t index = 0; state && index < Dovr3D::kRenderTargetCount; ++index)
            state->SetRenderTarget(nullptr, index);
        for (; !releases_.empty(); releases_.pop_back())
            releases_.back()();
        gpu = sim::CPipelineState(GetParam());
        batch.clear();
    }

    std::vector<std::function<void()>> releases_;
};

#define FROM_GENERATION_7(Fixture) \
    INSTANTIATE_TEST_SUITE_P(      \
        , Fixture, testing::Values(Dovr3D::kGeneration7, Dovr3D::kGeneration7_5))
