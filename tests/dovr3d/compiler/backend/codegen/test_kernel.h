// A code generator context with a stream of its own, for tests that emit instructions and run what
// comes out.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>

#include "containers/release.h"
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"

namespace Dovr3D {

// What the kernel-mode driver says about the adapter: nothing but these flags.
class CTestAdapter {
public:
    explicit CTestAdapter(std::initializer_list<EAdapterFlag> flags = {}) {
        for (EAdapterFlag flag : flags) {
            const auto position = static_cast<uint32_t>(flag);
            block_[position / 8] |= 1 << position % 8;
        }
    }
    CAdapterFlags GetFlags() const { return CAdapterFlags(block_.data()); }

private:
    std::array<uint8_t, CAdapterFlags::kBlockSize> block_{};
};

constexpr SKernelCaps MakeTestCaps() {
    SKernelCaps caps = {};
    caps.generalRegisterCount = 128;
    caps.messageRegisterCount = 24;
    caps.registerSize = 32;
    caps.smallestJump = INT16_MIN;
    caps.largestJump = INT16_MAX;
    caps.directBlockSizeCount = caps.indexedBlockSizeCount = 1;
    caps.directBlockSizes[0] = 8;
    caps.indexedBlockSizes[0] = 4;
    return caps;
}

class CTestKernel {
public:
    explicit CTestKernel(uint32_t generation, uint32_t simdWidth = 8,
        std::initializer_list<EAdapterFlag> flags = {}, const SKernelCaps& caps = MakeTestCaps())
        : adapter_(flags) {
        EXPECT_EQ(CVorn4CodeGeneratorContext::Create(
                      adapter_.GetFlags(), PlatformOf(generation), caps, context_),
            kSuccess);
        context_->BeginKernel(stream_, EKernelKind::Pixel8, simdWidth);
    }
    // Takes over a stage's own context.
    CTestKernel(CVorn4CodeGeneratorContext* context, EKernelKind kind, uint32_t simdWidth)
        : context_(context) {
        context_->BeginKernel(stream_, kind, simdWidth);
    }
    ~CTestKernel() { SafeRelease(context_); }
    CTestKernel(const CTestKernel&) = delete;

    CVorn4CodeGeneratorContext* operator->() const { return context_; }
    CVorn4CodeGeneratorContext& operator*() const { return *context_; }

    // Adds the instruction that the encoder holds.
    void Add() { Add(context_->GetAlign1Encoder().GetNativeInstruction()); }
    void Add(SEUInstruction instruction) {
        EXPECT_EQ(context_->AddInstruction(instruction), kSuccess);
    }
    std::span<SEUInstruction> GetCode() const { return context_->GetInstructions(); }

private:
    CTestAdapter adapter_;
    CVorn4CodeGeneratorContext::CKernelStream stream_;
    CVorn4CodeGeneratorContext* context_ = nullptr;
};

// Adds a bit to r10 in all channels; so r10 tells which of them ran.
inline void AddMark(CTestKernel& kernel, uint32_t mark) {
    CVorn6EUInstructionEncoder_Align1& encoder = kernel->GetAlign1Encoder();
    encoder.Begin(EUOpcode::Or, 8);
    encoder.SetDestination(EURegisterFile::General, 10, 0, EUType::UD);
    encoder.SetSource(0, EURegisterFile::General, 10, 0, EUType::UD);
    encoder.SetImmediateSource(1, mark, EUType::UD);
    kernel.Add();
}

} // namespace Dovr3D
