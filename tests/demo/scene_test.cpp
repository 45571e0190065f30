/*
 * Draws the demo scene on a simulated adapter and checks it in two ways. The command words kept
 * from a run, listed afterwards, must give the same commands as the listing made while running.
 * The pictures of three generations must agree within a small tolerance, and with a stored PNG
 * when both are averaged over a coarse grid.
 */
#include "demo/scene.h"

#include <png.h>

#include <sstream>

#include "simulator/runtime/saved_batch.h"
#include "support/driver/driver_test.h"

namespace {

constexpr UINT kWidth = 256, kHeight = 144;

class Scene : public MachineTest {
protected:
    static sim::SImage Draw(uint32_t generation, sim::EExecution execution) {
        // Kernel, adapter and device are new for each picture, so nothing carries over. The fault
        // handler is set before the adapter exists, and a fault fails the test without stopping
        // the drawing.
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
    // libpng has filled in width and height by now; the format chosen here decides the layout it
    // writes. BGRA bytes are 0xAARRGGBB in a little-endian word, so Means can leave out alpha as
    // the top byte.
    file.format = PNG_FORMAT_BGRA;
    EXPECT_TRUE(png_image_finish_read(&file, nullptr, image.pixels.data(), 0, nullptr));
    return image;
}

// The mean of each colour in each cell of a grid over the picture.
std::vector<float> Means(const sim::SImage& image, UINT columns, UINT rows) {
    std::vector<float> means(3 * columns * rows);
    // Cells are square and sized by the picture's own width, so pictures of different sizes can
    // share a grid if its proportions fit: 256 by 144 on 16 by 9 gives a side of 16.
    const UINT side = image.width / columns;
    for (UINT i = 0; i < image.pixels.size(); ++i) {
        // Pixel 4385 of a picture 256 wide is column 33 of row 17, which with side 16 is cell 1 *
        // 16 + 2 = 18.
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

// The offset, name and first word of each command. In the other words a batch that runs has
// addresses.
std::vector<std::string> OpeningsOf(const std::string& listing) {
    constexpr size_t kLastDigit = 5, kLength = 41;
    std::vector<std::string> openings;
    std::istringstream lines(listing);
    for (std::string line; std::getline(lines, line);) {
        if (line.size() >= kLength && line[kLastDigit] != ' ')
            openings.push_back(line.substr(0, kLength));
    }
    return openings;
}

TEST_F(Scene, IsListedFromSavedCommandBuffersAsWhenItRuns) {
    std::vector<std::string> run;
    sim::CKernelMode kernel(sim::kGeneration7);
    kernel.keepsSubmissions = true;
    kernel.onListing = [&](const std::string& text) {
        if (text.starts_with("batch"))
            run.push_back(text);
    };
    {
        sim::CAdapter adapter(kernel);
        sim::CDevice device(adapter);
        demo::DrawScene(device, kWidth / 4, kHeight / 4);
    }
    // The listings are paired with the submissions by position, so their counts must match first.
    ASSERT_EQ(run.size(), kernel.Submissions().size());
    for (size_t i = 0; i < run.size(); ++i) {
        const std::vector<uint32_t>& words = kernel.Submissions()[i].words;
        const sim::SSavedBatch saved = sim::ListSavedBatch(
            {reinterpret_cast<const uint8_t*>(words.data()), 4 * words.size()}, sim::kGeneration7);
        EXPECT_EQ(saved.fault, "");
        std::vector<std::string> openings = OpeningsOf(saved.listing);
        ASSERT_FALSE(openings.empty());
        openings.erase(openings.begin()); // the header
        EXPECT_EQ(openings, OpeningsOf(run[i]));
    }
}

TEST_F(Scene, IsTheSameOnEachGenerationAndAsTheReadmeShowsIt) {
    const sim::SImage picture = Draw(sim::kGeneration6, sim::EExecution::AtOnce);
    // With one cell for each pixel this bounds every colour of every pixel, not a mean.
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
