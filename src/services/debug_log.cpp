#include "services/debug_log.h"

#include <array>
#include <bit>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "platform/debugger.h"
#include "platform/text_files.h"
#include "services/os_file.h"
#include "services/program_allocator.h"

constinit std::atomic<SDebugSettings*> debugSettings = nullptr;

namespace {

constexpr char kLogFile[] = "tesk.log";
constexpr char16_t kObjectLogFile[] = u"orbin.log";
constexpr char kOwnPrefix[] = "TVRK DEBUG: ";

// What messages begin with, by the number of their component. Components without a print function
// belong to the adapter's other drivers.
constexpr const char* kPrefixes[SDebugSettings::kComponentCount] = {
    "TVRK KMD: ",
    "TVRK UMD: ",
    "TVRK MINIPORT: ",
    "TVRK SARQ: ",
    "TVRK D3D: ",
    "TVRK DXVA: ",
    "TVRK OGL: ",
    "TVRK Ruxo: ",
    "TVRK RESOURCEMANAGER: ",
    "TVRK Narvek: ",
    "TVRK Oxel: ",
    "TVRK Dovr3D: ",
    "TVRK PWRCONS: ",
};

// The text that printf makes of its arguments, in a block of its own.
class CPrintedText {
public:
    CPrintedText(const char* format, va_list arguments) {
        va_list measured;
        va_copy(measured, arguments);
        length_ = std::vsnprintf(nullptr, 0, format, measured);
        va_end(measured);
        if (length_ < 0)
            return;
        const size_t size = static_cast<size_t>(length_) + 1;
        text_ = static_cast<char*>(AllocateMemory(0, size));
        if (text_)
            std::vsnprintf(text_, size, format, arguments);
    }
    ~CPrintedText() { FreeMemory(text_); }

    CPrintedText(const CPrintedText&) = delete;
    CPrintedText& operator=(const CPrintedText&) = delete;

    // Null when there was no memory, or when the arguments can't be printed.
    const char* Get() const { return text_; }
    size_t GetLength() const { return static_cast<size_t>(length_); }

private:
    char* text_ = nullptr;
    int length_;
};

uint32_t ReadSwitch(uint32_t& word) {
    return std::atomic_ref(word).load(std::memory_order_relaxed);
}

// A message passes when its own level or one below that is switched on.
constexpr uint32_t ExpandLevel(uint32_t level) {
    if (level & kDebugUrgent)
        return level | kDebugNormal | kDebugDetail;
    return level & kDebugNormal ? level | kDebugDetail : level;
}

bool IsPrinted(EDebugComponent component, uint32_t level) {
    SDebugSettings* settings = debugSettings;
    if (!settings)
        return true;
    const auto index = static_cast<uint32_t>(component);
    return (ReadSwitch(settings->enabledComponents) >> index & 1) &&
           (ReadSwitch(settings->levelMasks[index]) & ExpandLevel(level));
}

void Print(EDebugComponent component, uint32_t level, const char* format, va_list arguments) {
    if (!IsPrinted(component, level))
        return;
    const CPrintedText text(format, arguments);
    if (text.Get())
        DebugOutput(kPrefixes[static_cast<uint32_t>(component)], text.Get());
    else
        DebugOutput(kOwnPrefix, "Can not allocate print buffer\n");
}

void AppendToFile(const char* fileName, const char* text, size_t length) {
    std::FILE* file = _fsopen(fileName, "a", _SH_DENYNO);
    if (!file)
        return;
    std::fwrite(text, 1, length, file);
    std::fclose(file);
}

} // namespace

void ResetDebugSettings() {
    static constinit SDebugSettings settings{};
    SDebugSettings silent{};
    silent.size = sizeof silent;
    auto* word = reinterpret_cast<uint32_t*>(&settings);
    for (const uint32_t value : std::bit_cast<std::array<uint32_t, sizeof silent / 4>>(silent))
        std::atomic_ref(*word++).store(value, std::memory_order_relaxed);
    debugSettings = &settings;
}

void DebugPrintUmd(uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Print(EDebugComponent::UserModeDriver, level, format, arguments);
    va_end(arguments);
}

void DebugPrintSarq(uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Print(EDebugComponent::SurfaceLayout, level, format, arguments);
    va_end(arguments);
}

void DebugPrintD3d(uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Print(EDebugComponent::D3d, level, format, arguments);
    va_end(arguments);
}

void DebugPrintDxva(uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Print(EDebugComponent::Video, level, format, arguments);
    va_end(arguments);
}

void DebugPrintDovr3D(uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Print(EDebugComponent::HardwareLayer, level, format, arguments);
    va_end(arguments);
}

void DebugOutput(const char* prefix, const char* message) {
    const size_t size = std::strlen(prefix) + std::strlen(message) + 2;
    auto* line = static_cast<char*>(AllocateMemory(0, size));
    if (!line)
        return;
    std::snprintf(line, size, "%s %s", prefix, message);
    SDebugSettings* settings = debugSettings;
    if (settings && ReadSwitch(settings->toFile))
        AppendToFile(kLogFile, line, size - 1);
    else
        OutputDebugStringA(line);
    FreeMemory(line);
}

void LogToFile(const char* fileName, const char* format, ...) {
    if (!format)
        return;
    va_list arguments;
    va_start(arguments, format);
    const CPrintedText text(format, arguments);
    va_end(arguments);
    if (text.Get())
        AppendToFile(fileName, text.Get(), text.GetLength());
}

void LogToOsFile(const char* format, ...) {
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (length < 0)
        return;
    D3d::OsFileNT file(kObjectLogFile);
    file.Write(text, static_cast<uint32_t>(std::strlen(text)));
    file.Close();
}
