// Loads the driver into a simulated machine, draws the scene and writes it to frame.png. Or lists a
// command buffer that a debugger has saved on a real one.
#include <png.h>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <optional>
#include <string_view>

#include "demo/scene.h"
#include "simulator/runtime/saved_batch.h"

namespace {

constexpr UINT kWidth = DEMO_WIDTH;
// 16 to 9, rounded down: a width of 1280 gives 720.
constexpr UINT kHeight = kWidth * 9 / 16;

// The views point into the arguments of main, which outlive them. The generation has to be a key
// of kGenerations, because Run and main look it up with at(), which throws otherwise.
struct SOptions {
    std::string_view generation = "7.5";
    bool lists = false;
    std::optional<std::filesystem::path> savedBatch; // the file to list instead of drawing
};

const std::map<std::string_view, uint32_t> kGenerations = {
    {"6", sim::kGeneration6}, {"7", sim::kGeneration7}, {"7.5", sim::kGeneration7_5}};

// Answers nothing as soon as an argument is unknown or incomplete; main then prints the usage.
std::optional<SOptions> ReadOptions(const std::vector<std::string_view>& arguments) {
    SOptions options;
    for (size_t i = 0; i < arguments.size(); ++i) {
        if (arguments[i] == "--listing") {
            options.lists = true;
            // The file is optional, so the next argument counts as one unless it begins with two
            // dashes. "--listing --generation 7" therefore draws, and "--listing batch.bin" lists
            // that file.
            if (i + 1 < arguments.size() && !arguments[i + 1].starts_with("--"))
                options.savedBatch = arguments[++i];
        } else if (arguments[i] == "--generation" && ++i < arguments.size() &&
                   kGenerations.contains(arguments[i])) {
            // The condition has already moved i on to the value. If that is missing or not a known
            // generation, the branch below rejects the arguments.
            options.generation = arguments[i];
        } else {
            return std::nullopt;
        }
    }
    return options;
}

void WritePng(const sim::SImage& picture, const std::filesystem::path& path) {
    std::vector<uint8_t> bytes;
    // Drops the top byte and puts red first: 0xFF4A63A6 becomes 4A, 63, A6.
    for (const uint32_t pixel : picture.pixels)
        bytes.insert(bytes.end(), {uint8_t(pixel >> 16), uint8_t(pixel >> 8), uint8_t(pixel)});
    // libpng's simplified interface wants the structure zeroed and its version set before anything
    // else.
    png_image file = {};
    file.version = PNG_IMAGE_VERSION;
    file.width = picture.width;
    file.height = picture.height;
    file.format = PNG_FORMAT_RGB;
    // A row stride of 0 means that the rows follow one another without padding. On failure libpng
    // leaves its reason in the message.
    if (!png_image_write_to_file(&file, path.string().c_str(), 0, bytes.data(), 0, nullptr))
        throw std::runtime_error("Can't write " + path.string() + ": " + file.message);
}

// Answers whether the file could be read to its end.
bool ListFile(const std::filesystem::path& path, uint32_t generation) {
    constexpr uintmax_t kMostBytes = 64 << 20; // far more than the driver ever asks for
    // Throws if there is no such file, which main reports. The size is checked before any memory
    // is taken for it.
    const uintmax_t size = std::filesystem::file_size(path);
    if (size > kMostBytes)
        throw std::runtime_error(path.string() + " is too large for a command buffer.");
    std::vector<uint8_t> bytes(size);
    // False if the file can't be opened as well as if it ends early.
    if (!std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(bytes.data()), size))
        throw std::runtime_error("Can't read " + path.string());
    const sim::SSavedBatch batch = sim::ListSavedBatch(bytes, generation);
    // What could be listed is printed even if there is a fault. The flush puts it ahead of the
    // complaint, which goes to another stream.
    std::cout << batch.listing << std::flush;
    if (!batch.fault.empty())
        std::cerr << path.string() << ", " << batch.fault << '\n';
    return batch.fault.empty();
}

// Answers whether the simulated machine had no complaint.
bool Run(const SOptions& options) {
    // Declared before the kernel, so that it still exists if the kernel reports a fault while it
    // is being destroyed.
    bool isSound = true;
    sim::CKernelMode kernel(kGenerations.at(options.generation));
    // A fault doesn't stop the drawing: it is printed, and the result of Run remembers it for the
    // exit code.
    kernel.onFault = [&](const std::string& fault) {
        std::cerr << fault << '\n';
        isSound = false;
    };
    if (options.lists)
        kernel.onListing = [](const std::string& text) { std::cout << text << '\n'; };

    const std::filesystem::path path = std::filesystem::absolute("frame.png");
    {
        // The block destroys the device and then the adapter before the statistics are read, so
        // that whatever they still send or provoke on their way out is counted.
        sim::CAdapter adapter(kernel);
        sim::CDevice device(adapter);
        WritePng(demo::DrawScene(device, kWidth, kHeight), path);
    }
    const sim::SStatistics& done = kernel.Statistics();
    std::cout << "Wrote " << path.string() << ", " << kWidth << " x " << kHeight << ".\n"
              << "For generation " << options.generation << " the driver sent " << done.draws
              << " draws in " << done.batches << " batches, " << done.commandBytes
              << " bytes of commands, and compiled " << done.kernels << " kernels.\n";
    return isSound;
}

} // namespace

int main(int count, char** arguments) {
    // The two pointers are the ends of a range, which leaves out the name of the program.
    const std::optional<SOptions> options = ReadOptions({arguments + 1, arguments + count});
    if (!options) {
        std::cerr
            << "Usage: ./run [--generation 6|7|7.5] [--listing [FILE]]\n"
               "Draws a scene through the driver on a simulated GPU and writes it to frame.png.\n"
               "  --generation    the GPU to simulate; 7.5 without it\n"
               "  --listing       print the commands of every batch, and every kernel\n"
               "  --listing FILE  print a command buffer instead that a debugger has saved on a\n"
               "                  machine with a GPU of that generation\n";
        // The exit code is 2 for wrong arguments, 1 for a fault or an exception, and 0 otherwise.
        return 2;
    }
    try {
        if (options->savedBatch)
            return ListFile(*options->savedBatch, kGenerations.at(options->generation)) ? 0 : 1;
        return Run(*options) ? 0 : 1;
    } catch (const std::exception& failure) {
        std::cerr << failure.what() << '\n';
        return 1;
    }
}
