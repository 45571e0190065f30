// Runs the native code of a kernel that samples and stores, on the EU machine with a memory and a
// sampler.
#pragma once

#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "dovr3d/compiler/backend/codegen/pixel_context.h"
#include "dovr3d/compiler/kernels/kernel_run.h"
#include "dovr3d/compiler/lir/channel_serial/surface_memory.h"
#include "support/lir_model/random_kernel.h"

namespace Dovr3D {

// Answers four numbers that depend on the coordinates and, where the sampler finds the level of
// detail by itself, on those of the neighbours.
inline void AnswerSample(const eu::SMessage& message, bool isGeneration6) {
    const bool hasHeader = message.descriptor >> 19 & 1;
    const uint32_t type = message.descriptor >> 12 & 0xF;
    const uint32_t registers = (message.descriptor >> (isGeneration6 ? 16 : 17) & 3) == 2 ? 2 : 1;
    const uint32_t first = hasHeader + (type && !isGeneration6 ? registers : 0); // coordinate
    // What is missing at the end is 0.
    const uint32_t length = message.descriptor >> 25 & 0xF;
    const auto get = [&](uint32_t coordinate, uint32_t lane) {
        const uint32_t reg = first + coordinate * registers + lane / 8;
        return reg < length ? message.Get<uint32_t>(reg, lane % 8) : 0;
    };
    for (uint32_t lane = 0; lane < 8 * registers; ++lane) {
        if (!(message.channels >> lane & 1))
            continue;
        uint32_t value = get(0, lane) + 3 * get(1, lane);
        if (!type)
            value += get(0, lane / 4 * 4) + 5 * get(0, lane / 4 * 4 + 1);
        const uint32_t mask = hasHeader ? message.Get<uint32_t>(0, 2) >> 12 & 0xF : 0;
        for (uint32_t component = 0, place = 0; component < 4; ++component) {
            if (!(mask >> component & 1))
                message.Respond(place++ * registers + lane / 8, lane % 8, value * (component + 1));
        }
    }
}

// The kernel has the hardware's registers. Answers what its stores left in the memory, and behind
// it what its last message holds and the registers shown; `inputs` fill the
// payload registers, for each channel another one. Throws when the kernel cannot run.
inline std::vector<uint32_t> RunMessageKernel(const lir_text::CKernel& kernel,
    const lir_text::SSetup& setup, const std::vector<uint32_t>& inputs) {
    constexpr uint32_t kSamplerFunction = 2;
    constexpr uint32_t kRenderCacheFunction = 5;
    constexpr uint32_t kMemorySize = 16384; // words
    const auto require = [](uint32_t result) {
        if (!Succeeded(result))
            throw std::runtime_error("result " + std::to_string(result));
    };
    const CTestAdapter adapter;
    const SStageSetup stage = {.adapter = adapter.GetFlags(),
        .descriptor = PlatformOf(setup.generation),
        .caps = MakeTestCaps(),
        .bindings = {.writableResources = setup.generation != kGeneration6}};
    CShaderInputDecl declaredInputs{32};
    require(declaredInputs.Initialize());
    CVorn4PixelShaderCodeGeneratorContext* context;
    require(CVorn4PixelShaderCodeGeneratorContext::Create(stage, declaredInputs, context));
    const CTestKernel native(context, EKernelKind::Pixel8, setup.simdWidth);
    require(kernel.GetFunctions().EmitCode(*native));
    require(native->ResolveLabels());

    eu::CMachine machine(setup.generation, setup.simdWidth);
    machine.SetInstructionLimit(1'000'000); // without passes a loop is long
    CSurfaceMemory memory(setup.generation);
    memory.surfaces[0].words.resize(kMemorySize);
    eu::CDataPort scratch(setup.generation);
    scratch.surfaces[eu::CDataPort::kScratch].resize(kMemorySize, 0xDEADBEEF);
    std::vector<uint32_t> last;
    machine.SetSendHandler([&](const eu::SMessage& message) {
        if (message.endsThread) {
            // Other last messages only say that the thread is done.
            if (message.function != kRenderCacheFunction)
                return;
            last.resize(message.payload.size() / sizeof(uint32_t));
            std::memcpy(last.data(), message.payload.data(), message.payload.size());
        } else if (message.function == kSamplerFunction)
            AnswerSample(message, setup.generation == kGeneration6);
        else if ((message.descriptor & 0xFF) == eu::CDataPort::kScratch)
            scratch(message);
        else
            memory(message);
    });
    const uint32_t perValue = setup.simdWidth / 8;
    for (uint32_t reg = 0; reg < lir_text::kFirstVirtualRegister; ++reg) {
        for (uint32_t element = 0; element < 8; ++element) {
            const uint32_t lane = reg % perValue * 8 + element;
            const uint32_t value = reg / perValue * perValue == lir_model::SKernelWishes::kAddress
                                       ? 4 * lane
                                       : inputs[(reg * 7 + lane * 3) % inputs.size()];
            machine.SetElement(eu::R(reg), element, value);
        }
    }
    if (const auto result = machine.Run(native.GetCode()); !result)
        throw std::runtime_error(result.message());
    std::vector<uint32_t>& shown = memory.surfaces[0].words;
    shown.insert(shown.end(), last.begin(), last.end());
    const std::vector<uint32_t> registers = ReadShownRegisters(kernel, machine);
    shown.insert(shown.end(), registers.begin(), registers.end());
    return shown;
}

} // namespace Dovr3D
