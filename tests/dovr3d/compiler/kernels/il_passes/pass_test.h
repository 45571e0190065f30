// Runs one pass over a shader that is written as text, and shows its functions as text again.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <string>

#include "dovr3d/compiler/kernels/il_passes/calls/call_graph.h"
#include "dovr3d/compiler/kernels/il_passes/function_split.h"
#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/shaders/vertex_shader.h"
#include "support/il_text/printer.h"
#include "support/il_text/shader.h"

namespace Dovr3D {

// Bars stand for line ends. r0 to r9 are declared, so the first fresh temporary is r10.
inline std::string Lines(std::string text) {
    for (size_t bar; (bar = text.find(" | ")) != text.npos;)
        text.replace(bar, 3, "\n");
    return text;
}

using CPass = std::function<uint32_t(CShader&)>;

class CPassTrial {
public:
    explicit CPassTrial(const std::string& text, const std::function<void(CShader&)>& prepare = {})
        : shader_(il_text::MakeShader<CVertexShader>(
              Lines("dcl r0-r9 | dcl v0 | dcl v1 | dcl v2 | dcl o0 | dcl c0-c3 | dcl cb0 | " +
                    text + " | end"))) {
        if (prepare)
            prepare(*shader_);
        EXPECT_EQ(shader_->Revalidate(), kSuccess) << text;
        for (const auto step : {BuildFunctions, BuildCallGraph})
            result_ = Succeeded(result_) ? step(*shader_) : result_;
    }

    // The first failure, from cutting the shader into functions on.
    uint32_t Run(const CPass& pass = {}) {
        return result_ = Succeeded(result_) && pass ? pass(*shader_) : result_;
    }
    CShader& operator*() const { return *shader_; }
    CShader* operator->() const { return shader_.get(); }

    // Those that the main program reaches, one behind the other.
    std::string Print() const {
        std::string text;
        ForEachFunction(*shader_, [&](const CShaderFunction& function) {
            if (function.GetCallGraph().isReachable)
                text += il_text::Print(*function.GetInstructions());
            return kSuccess;
        });
        return text;
    }

private:
    il_text::CShaderPtr<CVertexShader> shader_;
    uint32_t result_ = kSuccess;
};

struct SRewrite {
    const char* before;
    // Null when nothing may change.
    const char* after = nullptr;
};

inline void ExpectRewrites(const CPass& pass, std::initializer_list<SRewrite> cases,
    const std::function<void(CShader&)>& prepare = {}) {
    for (const auto& [before, after] : cases) {
        CPassTrial trial(before, prepare);
        const std::string unchanged = trial.Print();
        ASSERT_EQ(trial.Run(pass), kSuccess) << before;
        EXPECT_EQ(trial.Print(), after ? il_text::Normalize(Lines(after)) : unchanged) << before;
    }
}

} // namespace Dovr3D
