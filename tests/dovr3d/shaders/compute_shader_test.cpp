/*
 * Checks what a compute shader must meet to be accepted and which facts it gathers about itself.
 * The tests build a shader from text, add what they need by direct calls, and then ask Revalidate
 * for a verdict or read the info record. A missing thread group size is itself a reason for
 * refusal, so tests about other rules call DeferThreadGroupSize before they revalidate.
 */
#include "dovr3d/shaders/compute_shader.h"

#include <gtest/gtest.h>

#include "support/il_text/shader.h"

namespace {

using namespace Dovr3D;
using il_text::CShaderPtr;
using il_text::MakeShader;

// A group may hold 1024 threads: 32 * 32 * 1 passes and 32 * 32 * 2 = 2048 does not. Two sides of
// 0x10000 multiply to 2^32, which is 0 in 32 bits, and must still be refused as too many.
TEST(ComputeShader, ChecksTheSizeOfItsGroups) {
    const struct {
        uint32_t x, y, z;
        uint32_t result;
    } cases[] = {
        {32, 32, 1, kSuccess},
        {1, 1, 1024, kSuccess},
        {32, 32, 2, kInvalidRequest},
        {0, 1, 1, kInvalidRequest},
        {1025, 1, 1, kInvalidRequest},
        {0x10000, 0x10000, 1, kInvalidRequest},
    };
    for (const auto& [x, y, z, result] : cases) {
        const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>("end");
        shader->SetThreadGroupSize(x, y, z);
        // The first size counts. 4 * 4 * 4 would be valid, so the refused rows would pass if this
        // call replaced it.
        shader->SetThreadGroupSize(4, 4, 4);
        EXPECT_EQ(shader->Revalidate(), result) << x << " " << y << " " << z;
    }

    const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>("end");
    EXPECT_EQ(shader->Revalidate(), kInvalidRequest);
    // Once the size is deferred, even a group of zeros is no reason to refuse.
    shader->DeferThreadGroupSize();
    shader->SetThreadGroupSize(0, 0, 0);
    EXPECT_EQ(shader->Revalidate(), kSuccess);
}

// A block starts where the one before ends, rounded up to its own alignment: after 6 bytes an
// alignment of 4 gives offset 8, and 8 more bytes make 16. A structured block takes count times
// stride, 3 * 12 = 36. The total may reach 32768 bytes but not 32769, and 65536 * 65536 must be
// refused although it wraps to 0 in 32 bits. After a refusal, offset and size read 0.
TEST(ComputeShader, LaysOutItsMemory) {
    const struct {
        const char* declarations;
        uint32_t result;
        uint32_t secondOffset;
        uint32_t size;
    } cases[] = {
        {"dcl gm0[6], raw, 4\ndcl gm1[8], raw, 4", kSuccess, 8, 16},
        {"dcl gm0[6], raw, 3\ndcl gm1[8], raw, 16", kSuccess, 16, 24},
        {"dcl gm0[6], raw, 6\ndcl gm1[8], raw, 4", kInvalidRequest, 0, 0},
        {"dcl gm0[3], structured, 12\ndcl gm1[8], raw, 4", kSuccess, 36, 44},
        {"dcl gm0[32764], raw, 4\ndcl gm1[4], raw, 4", kSuccess, 32764, 32768},
        {"dcl gm0[32764], raw, 4\ndcl gm1[5], raw, 4", kInvalidRequest, 0, 0},
        {"dcl gm0[65536], structured, 65536\ndcl gm1[4], raw, 4", kInvalidRequest, 0, 0},
    };
    for (const auto& [declarations, result, secondOffset, size] : cases) {
        const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>(declarations);
        shader->DeferThreadGroupSize();
        // The second time it is the same.
        for (uint32_t round = 0; round < 2; ++round) {
            EXPECT_EQ(shader->Revalidate(), result) << declarations;
            EXPECT_EQ(shader->GetInfo().groupMemory.GetRecord(1).offset, secondOffset);
            EXPECT_EQ(shader->GetInfo().groupMemorySize, size) << declarations;
        }
    }

    const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>("dcl tm0[6], raw, 4");
    shader->DeferThreadGroupSize();
    shader->DeclareExternalGroupMemory(0, 4);
    shader->DeclareRawGroupMemory(1, 12, 4);
    // The external block adds nothing to the 12 bytes of block 1. Thread memory is counted apart,
    // and its 6 bytes are not rounded up.
    EXPECT_EQ(shader->Revalidate(), kSuccess);
    EXPECT_EQ(shader->GetInfo().groupMemorySize, 12u);
    EXPECT_EQ(shader->GetInfo().threadMemorySize, 6u);
}

TEST(ComputeShader, ReadsThreadNumbersAlone) {
    const struct {
        const char* declaration;
        uint32_t result;
    } cases[] = {
        {"dcl v0.xyz, threadid", kSuccess},
        {"dcl v0.xyzw, groupid", kInvalidRequest},
        {"dcl v0.x, threadindex", kSuccess},
        {"dcl v0.xy, threadindex", kInvalidRequest},
        {"dcl v0.x, texcoord", kInvalidRequest},
    };
    for (const auto& [declaration, result] : cases) {
        const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>(declaration);
        shader->DeferThreadGroupSize();
        EXPECT_EQ(shader->Revalidate(), result) << declaration;
    }

    const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>(R"(
        dcl v0.x, threadid
        dcl v1.z, threadid
        dcl v2.y, threadidingroup)");
    // The masks collect components over several declarations, with x as bit 0: x and z of the
    // thread id give 1 + 4 = 5.
    EXPECT_EQ(shader->GetInfo().threadIdMask, 5u);
    EXPECT_EQ(shader->GetInfo().threadIdInGroupMask, 2u);
    EXPECT_EQ(shader->GetInfo().threadGroupIdMask, 0u);
}

TEST(ComputeShader, NotesWhenItsThreadsWait) {
    const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>("");
    shader->AnalyzeInstruction(il_text::ParseInstruction("sync_sub10"));
    // Both instructions go to the same shader, so the one that must not set the flag has to come
    // first.
    EXPECT_FALSE(shader->GetInfo().synchronizesThreads);
    shader->AnalyzeInstruction(il_text::ParseInstruction("sync_sub11"));
    EXPECT_TRUE(shader->GetInfo().synchronizesThreads);
}

TEST(ComputeShader, ExistsFromTheSecondLevelOn) {
    for (uint32_t level = 0; level < 4; ++level) {
        const CShaderPtr<CComputeShader> shader = MakeShader<CComputeShader>("end", level);
        shader->DeferThreadGroupSize();
        EXPECT_EQ(shader->Revalidate(), level >= 2 ? kSuccess : kInvalidRequest) << level;
    }
}

} // namespace
