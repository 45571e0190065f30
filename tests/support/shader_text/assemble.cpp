#include "support/shader_text/assemble.h"

#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>

#include <mojoshader/mojoshader.h>

namespace shader_text {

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
    return tokens;
}

} // namespace shader_text
