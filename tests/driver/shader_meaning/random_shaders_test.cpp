// Shaders by chance give the same values through the whole driver as in the interpreter.
#include <iostream>

#include "driver/shader_meaning/meaning_test.h"
#include "support/seeds.h"
#include "support/shader_model/assembler.h"
#include "support/shader_model/random_shader.h"
#include "support/shader_model/validity.h"

namespace {

using namespace shader_model;

class RandomShaders : public MeaningTest {
protected:
    // The models take turns.
    void TrySeeds(std::vector<std::string_view> models, uint32_t usualCount) {
        uint64_t values = 0, sharpValues = 0;
        int failures = 0;
        for (const uint32_t seed : GetSeeds(usualCount)) {
            if (std::getenv("TESK_SEEDS"))
                std::cerr << "seed " << seed << "\r"; // for when the driver crashes
            const Lines lines = WriteRandomShader(models[seed % models.size()], seed);
            packsBothEnds = seed % 2;
            const SOutcome outcome = Try(Join(lines));
            values += outcome.values;
            sharpValues += outcome.sharpValues;
            if (outcome.refusal.empty() && outcome.difference.empty())
                continue;
            Report(seed, lines, outcome);
            ASSERT_LT(++failures, 3);
        }
        RecordProperty("percent_sharp", 100 * sharpValues / std::max<uint64_t>(values, 1));
        EXPECT_GT(sharpValues, values * 2 / 3) << "the meaning leaves too much open to judge by";
    }

private:
    void Report(uint32_t seed, const Lines& lines, SOutcome outcome) {
        const Lines smallest = Shrink(lines, [&](const Lines& smaller) {
            if (!IsWhole(SProgram(Assemble(Join(smaller)))))
                return false;
            const SOutcome now = Try(Join(smaller));
            const bool failsAlike = now.doubts <= outcome.doubts &&
                                    now.refusal.empty() == outcome.refusal.empty() &&
                                    !(now.refusal + now.difference).empty();
            if (failsAlike)
                outcome = now;
            return failsAlike;
        });
        ADD_FAILURE() << "seed " << seed << ": " << outcome.refusal << outcome.difference << "\n"
                      << Join(smallest);
    }
};
ON_EACH_GENERATION(RandomShaders);

TEST_P(RandomShaders, ForVerticesBelowModel3) {
    TrySeeds({"vs_1_1", "vs_2_0", "vs_2_x"}, 30);
}

TEST_P(RandomShaders, ForVerticesOfModel3) {
    TrySeeds({"vs_3_0"}, 60);
}

TEST_P(RandomShaders, ForPixelsOfModel1) {
    UseTexturesWithoutLevels();
    std::swap(state.textures[2], state.textures[3]);
    TrySeeds({"ps_1_1", "ps_1_2", "ps_1_3", "ps_1_4", "ps_1_4"}, 40);
}

TEST_P(RandomShaders, ForPixelsOfModel2) {
    TrySeeds({"ps_2_0", "ps_2_x"}, 40);
}

TEST_P(RandomShaders, ForPixelsOfModel3) {
    TrySeeds({"ps_3_0"}, 100);
}

TEST_P(RandomShaders, ForPixelsOfModel3WithColourKeys) {
    hasColourKeys = true;
    TrySeeds({"ps_3_0"}, 120);
}

} // namespace
