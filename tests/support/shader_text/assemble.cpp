/*
 * Turns assembly text into Direct3D 9 tokens with MojoShader's assembler and completes the
 * declarations of ps_3_0 shaders. Assemble trims the text, throws on the first error and copies
 * the tokens out before the library's result is freed. AddUsages then walks text and tokens in
 * step.
 */
#include "support/shader_text/assemble.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>

#include <mojoshader/mojoshader.h>

namespace shader_text {
namespace {

// The assembler leaves the usages out of a pixel shader's declarations, though model 3 needs them.
void AddUsages(std::string_view source, std::vector<uint32_t>& tokens) {
    constexpr uint32_t kDeclaration = 31, kComment = 0xFFFE;
    // A name's position is its Direct3D usage number, so the order matters: texcoord is 5, color
    // is 10.
    constexpr std::string_view kUsages[] = {"position", "blendweight", "blendindices", "normal",
        "psize", "texcoord", "tangent", "binormal", "tessfactor", "positiont", "color", "fog",
        "depth", "sample"};
    // Only moves forward, so that the nth declaration token meets the nth dcl of the text.
    size_t place = 0;
    for (size_t i = 1; i + 1 < tokens.size(); ++i) {
        const uint32_t opcode = tokens[i] & 0xFFFF;
        if (opcode == kDeclaration) {
            place = source.find("dcl", place) + std::strlen("dcl_");
            const size_t end = source.find_first_not_of("abcdefghijklmnopqrstuvwxyz", place);
            const auto* usage = std::ranges::find(kUsages, source.substr(place, end - place));
            // Sampler declarations such as dcl_2d name no usage and keep their token.
            if (usage != std::end(kUsages)) {
                // "dcl_texcoord3 v0" adds 5 | 3 << 16 = 0x30005; without a digit the index is 0.
                const uint32_t index = source[end] == ' ' ? 0 : std::atoi(&source[end]);
                tokens[i + 1] |= (usage - kUsages) | index << 16;
            }
        }
        // Skips the operands, lest one be taken for an opcode. A comment keeps its length in the
        // upper half of the token, an instruction in bits 24 to 27.
        i += opcode == kComment ? tokens[i] >> 16 : tokens[i] >> 24 & 0xF;
    }
}

} // namespace

std::vector<uint32_t> Assemble(std::string_view text) {
    // The version must be the first thing in the text.
    const std::string source = std::string(text.substr(text.find_first_not_of(" \n"))) + "\n";
    const std::unique_ptr<const MOJOSHADER_parseData, decltype(&MOJOSHADER_freeParseData)> data(
        MOJOSHADER_assemble("shader", source.data(), source.size(), nullptr, 0, nullptr, 0, nullptr,
            0, nullptr, nullptr, nullptr, nullptr, nullptr),
        MOJOSHADER_freeParseData);
    if (data->error_count > 0) {
        throw std::runtime_error("line " + std::to_string(data->errors[0].error_position) + ": " +
                                 data->errors[0].error + "\n" + source);
    }
    std::vector<uint32_t> tokens(data->output_len / sizeof(uint32_t));
    std::memcpy(tokens.data(), data->output, tokens.size() * sizeof(uint32_t));
    if (source.starts_with("ps_3_0"))
        AddUsages(source, tokens);
    return tokens;
}

} // namespace shader_text
