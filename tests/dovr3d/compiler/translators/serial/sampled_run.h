// A run whose sampler notes what each pixel asks, and answers what the test tells it to.
#pragma once

#include <bit>
#include <map>

#include "dovr3d/compiler/lir/messages/sampler_message.h"
#include "dovr3d/compiler/translators/serial/pixel_run.h"

namespace shader_run {

struct SQuestion {
    Dovr3D::ESamplerMessage message;
    uint32_t surface;
    uint32_t sampler;
    // Offsets and the gathered component, as the header has them.
    uint32_t header;
    std::map<Dovr3D::ESampleParameter, uint32_t> parameters;

    // What is not sent is 0.
    uint32_t GetBits(Dovr3D::ESampleParameter parameter) const {
        return parameters.contains(parameter) ? parameters.at(parameter) : 0;
    }
    float Get(Dovr3D::ESampleParameter parameter) const {
        return std::bit_cast<float>(GetBits(parameter));
    }
};

class CSampledRun : public CPixelRun {
public:
    // t2 is declared with the dimension; s3 is its sampler.
    CSampledRun(const std::string& dimension, const std::string& piece, const SSetup& setup,
        CProgram::SKey key = MakeKey())
        : CPixelRun("dcl t2, " + dimension + "\ndcl s3\n" + piece, setup, key) {
        beforeRun = [this](uint32_t width) {
            width_ = width;
            questions = {};
            counts_.clear();
        };
        onMessage = [this](const eu::SMessage& message) { return Answer(message); };
    }

    std::array<std::vector<SQuestion>, kMostPixels> questions;
    std::function<SVector(uint32_t pixel, const SQuestion&)> answer =
        [](uint32_t pixel, const SQuestion&) { return GetUsualTexel(pixel); };
    // One bit a pixel, for the samples that kill.
    uint32_t keptPixels = ~0u;

    static SVector GetUsualTexel(uint32_t pixel) {
        return Floats(100.0f + pixel, 200.0f + pixel, 300.0f + pixel, 400.0f + pixel);
    }

private:
    bool Answer(const eu::SMessage& message) {
        using namespace Dovr3D;
        constexpr uint32_t kSampler = 2;
        constexpr uint32_t kDroppedComponents = 0xF000;
        const uint32_t descriptor = message.descriptor;
        if (message.function != kSampler ||
            (descriptor & 0xFF) == GetProgram().GetConstantBufferBindingIndex(0))
            return false;
        const bool isOld = setup_.generation == kGeneration6;
        const ESamplerMessage type{descriptor >> 12 & (isOld ? 0xF : 0x1F)};
        const uint32_t registers = descriptor >> (isOld ? 16 : 17) & 3;
        // A question for all pixels at once.
        if (!registers) {
            for (uint32_t c = 0; c < 4; ++c)
                message.Respond(0, c, answer(0, {type, descriptor & 0xFF, 0, 0, {}}).bits[c]);
            return true;
        }
        const uint32_t hasHeader = descriptor >> 19 & 1;
        const uint32_t header = hasHeader ? message.Get<uint32_t>(0, kSampleHeaderElement) : 0;
        const uint32_t count = ((descriptor >> 25 & 0xF) - hasHeader) / registers;
        const CSampleParameters& order = GetSampleParameters(
            type, isOld ? ESampleOrder::CoordinatesFirst : ESampleOrder::ValuesFirst);

        const uint32_t width = 8 * registers;
        // Both rows of 32 pixels run under the mask of the first. They ask in turn.
        const bool isSecondRow =
            width_ == 32 && counts_[{descriptor, header, message.channels}]++ % 2;
        const uint32_t channels = message.channels << (isSecondRow ? 16 : 0);
        const uint32_t first = std::countr_zero(channels) / width * width;
        for (uint32_t lane = 0; lane < width; ++lane) {
            if (!(channels >> (first + lane) & 1))
                continue;
            SQuestion& question = questions[first + lane].emplace_back(
                type, descriptor & 0xFF, descriptor >> 8 & 0xF, header & ~kDroppedComponents);
            for (uint32_t i = 0; i < count; ++i)
                question.parameters[order[i]] =
                    message.Get<uint32_t>(hasHeader + i * registers, lane);
            const SVector texel = answer(first + lane, question);
            // Those for sixteen pixels close up.
            for (uint32_t c = 0, place = 0; c < 4; ++c) {
                const bool isDropped = header >> (12 + c) & 1;
                if (!isDropped)
                    message.Respond(place * registers, lane, texel.bits[c]);
                place += !isDropped || registers == 1;
            }
        }
        if (type == ESamplerMessage::SampleAndKill)
            message.Respond(4, 0, keptPixels >> first & 0xFF);
        return true;
    }

    uint32_t width_ = 0;
    // By descriptor, header and channels.
    std::map<std::array<uint32_t, 3>, uint32_t> counts_;
};

} // namespace shader_run
