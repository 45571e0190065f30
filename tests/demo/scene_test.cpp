#include "demo/scene.h"

#include <png.h>

#include "support/driver/driver_test.h"

namespace {

constexpr UINT kWidth = 256, kHeight = 144;

class Scene : public MachineTest {
protected:
    static sim::SImage Draw(uint32_t generation, sim::EExecution execution) {
        sim::CKernelMode kernel(generation);
        kernel.execution = execution;
        kernel.onFault = [](const std::string& fault) { ADD_FAILURE() << fault; };
        sim::CAdapter adapter(kernel);
        sim::CDevice device(adapter);
        return demo::DrawScene(device, kWidth, kHeight);
    }
};

sim::SImage ReadPng(const char* path) {
    png_image file = {};
    file.version = PNG_IMAGE_VERSION;
    EXPECT_TRUE(png_image_begin_read_from_file(&file, path)) << file.message;
    sim::SImage image = {file.width, file.height, std::vector<uint32_t>(file.width * file.height)};
    file.format = PNG_FORMAT_BGRA;
    EXPECT_TRUE(png_image_finish_read(&file, nullptr, image.pixels.data(), 0, nullptr));
    return image;
}

// The mean of each colour in each cell of a grid over the picture.
std::vector<float> Means(const sim::SImage& image, UINT columns, UINT rows) {
    std::vector<float> means(3 * columns * rows);
    const UINT side = image.width / columns;
    for (UINT i = 0; i < image.pixels.size(); ++i) {
        const UINT cell = i / image.width / side * columns + i % image.width / side;
        for (UINT colour = 0; colour < 3; ++colour)
            means.at(3 * cell + colour) +=
                float(image.pixels[i] >> 8 * colour & 0xFF) / (side * side);
    }
    return means;
}

float GreatestDifference(
    const sim::SImage& one, const sim::SImage& other, UINT columns, UINT rows) {
    const std::vector<float> ones = Means(one, columns, rows), others = Means(other, columns, rows);
    float greatest = 0;
    for (size_t i = 0; i < ones.size(); ++i)
        greatest = std::max(greatest, std::abs(ones[i] - others[i]));
    return greatest;
}

TEST_F(Scene, IsTheSameOnEachGenerationAndAsTheReadmeShowsIt) {
    const sim::SImage picture = Draw(sim::kGeneration6, sim::EExecution::AtOnce);
    EXPECT_LE(GreatestDifference(
                  picture, Draw(sim::kGeneration7, sim::EExecution::AtOnce), kWidth, kHeight),
        2);
    EXPECT_LE(GreatestDifference(
                  picture, Draw(sim::kGeneration7_5, sim::EExecution::Lagging), kWidth, kHeight),
        2);
    // That one is larger: it shows finer levels, and its pixels lie less to the upper left.
    EXPECT_LE(GreatestDifference(picture, ReadPng(README_PICTURE), 16, 9), 10);
}

} // namespace
